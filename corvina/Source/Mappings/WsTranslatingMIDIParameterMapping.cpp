/*
 * Ties a MIDI mapping to a keyboard index, which takes part in comparison, copies and archives.
 * Decoding also notes whether the stored message carries a value; takeIsUnsent() then reports this
 * once and clears it.
 */
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"

#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

std::shared_ptr<WsTranslatingMIDIParameterMapping> WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
    uint32_t keyboardIndex, const WsController& controller)
{
    return make<WsTranslatingMIDIParameterMapping>(keyboardIndex, controller);
}

WsTranslatingMIDIParameterMapping::WsTranslatingMIDIParameterMapping(uint32_t keyboardIndex,
    const WsController& controller)
    : WsMIDIParameterMapping(controller), m_keyboardIndex(static_cast<int32_t>(keyboardIndex))
{
    setInputController(controller);
}

void WsTranslatingMIDIParameterMapping::convertToV2MappingWithChannel(const WsAbstractChannel& channel)
{
    // A channel without a keyboard layer leaves the index as it was.
    if (const auto layer = channel.keyboardLayer())
        m_keyboardIndex = layer->keyboardIndex();
}

std::shared_ptr<WsMapping> WsTranslatingMIDIParameterMapping::copyForKeyboard(int32_t keyboardIndex) const
{
    // The copy constructor leaves out m_isUnsent, so a copy starts with false.
    auto mapping = construct<WsTranslatingMIDIParameterMapping>(*this);
    mapping->m_keyboardIndex = keyboardIndex;
    return mapping;
}

bool WsTranslatingMIDIParameterMapping::isEqual(const Object& other) const
{
    // The base comparison has to come first: the cast is valid only if that has ruled out other
    // classes.
    return WsMIDIParameterMapping::isEqual(other)
        && m_keyboardIndex == static_cast<const WsTranslatingMIDIParameterMapping&>(other).m_keyboardIndex;
}

void WsTranslatingMIDIParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsMIDIParameterMapping::encodeWithCoder(coder);
    encodeLongForKey(coder, m_keyboardIndex, "keyboardIndex");
}

std::shared_ptr<Object> WsTranslatingMIDIParameterMapping::initWithCoder(Coder& coder)
{
    m_keyboardIndex = decodeLongForKey(coder, "keyboardIndex");
    const auto decoded = WsMIDIParameterMapping::initWithCoder(coder);
    const auto message = controller();
    auto atRest = message;
    if (atRest)
        atRest->setValue(-1);
    // Compares with what value() returns after setValue(-1), not with -1 itself. Without a
    // controller both optionals are empty, and the && avoids reading them.
    m_isUnsent = message && message->value() != atRest->value();
    return decoded;
}
