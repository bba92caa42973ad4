/*
 * Holds one MIDI message for a channel and answers for its value, range, texts and archive. Values
 * come from one of two places: valueOfStrip() asks the strip when the message is its volume or
 * pan, and otherwise the stored controller has the last value. The flag m_wasSent records whether
 * that stored value may be saved. setController() sets it, forgetValue() and restoreExpression()
 * clear it, and currentValueToSave() reads it. Methods take a copy of the guarded controller first
 * and work on that, so a change has to be written back to last.
 */
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/PnTypes.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/Coder.h"

std::shared_ptr<WsDirectToChannelMIDIParameterMapping> WsDirectToChannelMIDIParameterMapping::
    midiMappingWithChannelStatusData(const std::shared_ptr<WsAbstractChannel>& channel, int status, int data)
{
    const auto controller = WsController::controllerFromStatusData(status, data);
    auto mapping = midiMappingWithChannelAndController(channel, controller);
    mapping->setInputController(controller);
    return mapping;
}

std::shared_ptr<WsDirectToChannelMIDIParameterMapping> WsDirectToChannelMIDIParameterMapping::
    midiMappingWithChannelAndController(
        const std::shared_ptr<WsAbstractChannel>& channel, const WsController& controller)
{
    return make<WsDirectToChannelMIDIParameterMapping>(channel, controller);
}

WsDirectToChannelMIDIParameterMapping::WsDirectToChannelMIDIParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, const WsController& controller)
    : WsAbstractChannelParameterMapping(channel, controller.midiByte1()), m_controller(controller)
{
    setMomentaryType(true);
}

// Takes the controller through controller(), so a copy for an external instrument stores the port
// and MIDI channel that are current at this moment. The atomic flag cannot be copied implicitly
// and is loaded explicitly.
WsDirectToChannelMIDIParameterMapping::WsDirectToChannelMIDIParameterMapping(
    const WsDirectToChannelMIDIParameterMapping& other)
    : WsAbstractChannelParameterMapping(other), m_controller(other.controller()), m_wasSent(other.m_wasSent.load())
{
}

std::shared_ptr<WsMapping> WsDirectToChannelMIDIParameterMapping::distinctCopy() const
{
    return construct<WsDirectToChannelMIDIParameterMapping>(*this);
}

std::shared_ptr<WsMutableDirectToChannelMIDIParameterMapping> WsDirectToChannelMIDIParameterMapping::mutableCopy() const
{
    return construct<WsMutableDirectToChannelMIDIParameterMapping>(*this);
}

// ---- The message ----

std::optional<WsController> WsDirectToChannelMIDIParameterMapping::controller() const
{
    // This is a copy, so the port and channel filled in below reach the caller without altering
    // the stored message.
    auto message = m_controller.get();
    if (const auto target = channel(); message && target && target->isExtInst()) {
        message->setPort(target->MIDIOutputPort());
        message->setChannelID(target->MIDIOutputChannel());
    }
    return message;
}

// With no controller stored yet, whatever is passed is accepted. After that, status and first data
// byte must both match, so an empty controller is refused as well. An accepted one counts as sent,
// which lets currentValueToSave() return its value.
void WsDirectToChannelMIDIParameterMapping::setController(const std::optional<WsController>& controller)
{
    const bool hasSameStatus = controller && controller->midiStatus() == midiStatus();
    const bool hasSameData = controller && controller->midiByte1() == midiData();
    if (m_controller.get() && !(hasSameStatus && hasSameData)) {
        logMessage("Setting controller to invalid value, mb0 and mb1 should be identical. mb0 equal:%d, mb1 equal%d",
            hasSameStatus, hasSameData);
        return;
    }
    m_controller = controller;
    m_wasSent = true;
}

int32_t WsDirectToChannelMIDIParameterMapping::midiStatus() const
{
    const auto message = m_controller.get();
    return message ? message->midiStatus() : 0;
}

int32_t WsDirectToChannelMIDIParameterMapping::midiData() const
{
    const auto message = m_controller.get();
    return message ? message->midiByte1() : 0;
}

bool WsDirectToChannelMIDIParameterMapping::isNoteMapping() const
{
    const auto message = m_controller.get();
    return message && message->type() == WsController::Note;
}

uint32_t WsDirectToChannelMIDIParameterMapping::controlFlags() const
{
    const auto message = m_controller.get();
    return message && message->autoCenters() ? uint32_t(ControlFlag::Centred) : 0;
}

// ---- Values ----

bool WsDirectToChannelMIDIParameterMapping::setsStrip(const WsController& message, int32_t strip)
{
    const bool isOwn = message.midiByte1() == midi::Volume || message.midiByte1() == midi::Pan;
    // The test for a negative number has to come before PnTypeOfInstance(), which is then asked
    // only about strips of the engine.
    return isOwn && message.midiStatus() == midi::ControlChange && strip >= 0
        && PnTypeOfInstance(strip) != kPnExtInstStrip;
}

std::optional<int32_t> WsDirectToChannelMIDIParameterMapping::valueOfStrip() const
{
    const auto message = m_controller.get();
    const auto strip = channel();
    if (!message || !strip || !setsStrip(*message, strip->instID()))
        return {};
    // Brings both values to the 7-bit scale of the message. The top byte of the volume is kept, so
    // 0x7F000000 becomes 127; the strip's pan is counted from the centre and is shifted up by the
    // middle value.
    return midiData() == midi::Volume ? strip->longVolume() >> 24 : strip->intPan() + midi::middleValue;
}

int32_t WsDirectToChannelMIDIParameterMapping::longValue() const
{
    if (const auto value = valueOfStrip())
        return *value;
    const auto message = m_controller.get();
    if (!message)
        return 0;
    return message->type() == WsController::Note ? message->noteNumber() : message->value();
}

int32_t WsDirectToChannelMIDIParameterMapping::defaultLongValue() const
{
    const auto message = m_controller.get();
    return message ? message->defaultValue() : 0;
}

int32_t WsDirectToChannelMIDIParameterMapping::minLongValue() const
{
    const auto message = m_controller.get();
    return message ? message->minValue() : 0;
}

int32_t WsDirectToChannelMIDIParameterMapping::maxLongValue() const
{
    const auto message = m_controller.get();
    return message ? message->maxValue() : 127;
}

int32_t WsDirectToChannelMIDIParameterMapping::currentValueToSave() const
{
    // The held value is on the strip's scale, not the message's: a volume of 0x40000000 is saved
    // as 64, while a pan is taken unchanged. It is only asked for when the strip owns the value.
    if (const auto ofStrip = valueOfStrip() ? heldValueReturnsTo() : std::nullopt)
        return midiData() == midi::Volume ? *ofStrip >> 24 : *ofStrip;
    return m_wasSent || savedValue() >= 0 || valueOfStrip() ? longValue() : -1;
}

// Both steps are needed, because currentValueToSave() accepts a saved value as well as a sent one.
void WsDirectToChannelMIDIParameterMapping::forgetValue()
{
    m_wasSent = false;
    setHasSavedValue(false);
}

void WsDirectToChannelMIDIParameterMapping::restoreExpression()
{
    auto message = m_controller.get();
    const auto strip = channel();
    const auto* document = strip && !strip->isExtInst() ? strip->document() : nullptr;
    if (!message || !document || midiStatus() != midi::ControlChange || midiData() != midi::Expression)
        return;
    // The engine has to restore the expression first, as the next call reads the result back into
    // the message.
    PnRestoreExpression(document->pelionDocument(), strip->instID());
    message->setValue(PnOwnExpression(document->pelionDocument(), strip->instID()));
    // Stored directly and not through setController(), which would mark the value as sent. It is
    // shown, but by itself does not become a value to save.
    m_controller = message;
    m_wasSent = false;
}

// Gives the position within the mapping's range: with a range of 20 to 120, a value of 70 gives
// 0.5. It uses the message's value where longValue() would return the number of a note. An empty
// range gives 0 instead of a division by zero.
float WsDirectToChannelMIDIParameterMapping::floatValue() const
{
    const auto message = m_controller.get();
    const auto low = float(rangeLow());
    const float span = float(rangeHigh()) - low;
    return message && span != 0 ? (float(valueOfStrip().value_or(message->value())) - low) / span : 0;
}

// ---- Texts ----

QString WsDirectToChannelMIDIParameterMapping::name() const
{
    const auto message = m_controller.get();
    return message ? message->controllerName() : QString();
}

QString WsDirectToChannelMIDIParameterMapping::description() const
{
    return QString::asprintf("MIDI 0x%02x 0x%02x", midiStatus(), midiData());
}

QString WsDirectToChannelMIDIParameterMapping::stringForLongValue(int32_t value) const
{
    const auto message = m_controller.get();
    return message ? message->stringValueForLongValue(value) : QString();
}

// ---- Equality and archives ----

bool WsDirectToChannelMIDIParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsDirectToChannelMIDIParameterMapping*>(&other);
    // The value, port and sent flag do not take part, so two mappings to one message stay equal
    // while their values differ. hash() must use nothing beyond what is compared here.
    return mapping && midiStatus() == mapping->midiStatus() && midiData() == mapping->midiData()
        && hasSameChannelID(*mapping);
}

size_t WsDirectToChannelMIDIParameterMapping::hash() const
{
    // Status 0xB0 with data 7 contributes 0xB0 << 7 | 7, which is 0x5807. The parts may overlap,
    // which costs only collisions.
    return hashOfChannelID() << 14 | size_t(midiStatus()) << 7 | size_t(midiData());
}

void WsDirectToChannelMIDIParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsAbstractChannelParameterMapping::encodeWithCoder(coder);
    // Archives the stored message, without the port and channel that controller() would fill in.
    const auto message = m_controller.get();
    coder.encodeObjectForKey(message ? QVariant::fromValue(*message) : QVariant(), "controlEvent");
    coder.encodeBoolForKey(m_wasSent, "wasSent");
}

std::shared_ptr<Object> WsDirectToChannelMIDIParameterMapping::initWithCoder(Coder& coder)
{
    m_controller = controllerIn(coder.decodeObjectForKey("controlEvent"));
    const auto decoded = WsAbstractChannelParameterMapping::initWithCoder(coder);
    // Must follow the base class's decoding, since savedValue() is consulted here. A saved value
    // implies that one was sent.
    m_wasSent = savedValue() >= 0 || coder.decodeBoolForKey("wasSent");  // older concerts do not have the key
    return decoded;
}
