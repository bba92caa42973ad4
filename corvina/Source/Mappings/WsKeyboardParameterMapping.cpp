/*
 * Ties a screen control to one transposition step of one keyboard. The current transposition is
 * not kept here: longValue() asks the engine's configuration for it, and boolValue() compares its
 * direction with that of the step. The engine is held weakly and comes from the coder on reading,
 * so this class adds just the keyboard's index and the step to the archive.
 */
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"

#include <QCoreApplication>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "platform/model/archives/Coder.h"

namespace {

// QString::number() writes the minus itself, so just the plus is added. Zero becomes "+0", which
// stringForLongValue() avoids by handling it first.
QString withSign(int32_t offset) { return (offset < 0 ? "" : "+") + QString::number(offset); }

}  // namespace

std::shared_ptr<WsKeyboardParameterMapping> WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(
    const std::shared_ptr<WsCorvinaEngine>& engine, int32_t keyboardIndex, int32_t offset)
{
    return make<WsKeyboardParameterMapping>(engine, keyboardIndex, offset);
}

WsKeyboardParameterMapping::WsKeyboardParameterMapping(const std::shared_ptr<WsCorvinaEngine>& engine,
    int32_t keyboardIndex, int32_t offset)
    : m_corvinaEngine(engine), m_keyboardIndex(keyboardIndex), m_offset(offset)
{
}

std::optional<WsController> WsKeyboardParameterMapping::controller() const
{
    return WsController(WsMIDIPortReference::none(), 0, m_offset, WsController::Internal, 0, 0);
}

int32_t WsKeyboardParameterMapping::longValue() const
{
    // The lock is taken once and kept in a local, so the engine cannot go away between the test
    // and the call. Without an engine the transposition reads as 0.
    const auto engine = corvinaEngine();
    return engine ? engine->corvinaConfiguration().getTransposeOffsetForKeyboardIndex(m_keyboardIndex) : 0;
}

bool WsKeyboardParameterMapping::boolValue() const
{
    const int32_t value = longValue();
    // With a step of 12, a transposition of 5 gives true and one of -5 gives false. A step or a
    // transposition of 0 gives false.
    return (value > 0 && m_offset > 0) || (value < 0 && m_offset < 0);
}

QString WsKeyboardParameterMapping::stringForLongValue(int32_t value) const
{
    return value == 0 ? "0" : withSign(value);
}

QString WsKeyboardParameterMapping::name() const
{
    return QCoreApplication::translate("WsKeyboardParameterMapping", "Transpose %1").arg(withSign(m_offset));
}

bool WsKeyboardParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsKeyboardParameterMapping*>(&other);
    return mapping && m_keyboardIndex == mapping->m_keyboardIndex;
}

void WsKeyboardParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsMIDIParameterMapping::encodeWithCoder(coder);
    encodeLongForKey(coder, m_keyboardIndex, "keyboardIndex");
    coder.encodeIntForKey(m_offset, "keyboardOffset");
}

std::shared_ptr<Object> WsKeyboardParameterMapping::initWithCoder(Coder& coder)
{
    // The members are read before the base class runs, because it may build the input controller
    // from controller(), which uses m_offset.
    m_corvinaEngine = engineOfCoder(coder);
    m_keyboardIndex = decodeLongForKey(coder, "keyboardIndex");
    m_offset = coder.decodeIntForKey("keyboardOffset");
    return WsMIDIParameterMapping::initWithCoder(coder);
}
