/*
 * Holds the MIDI message that a mapping sends to and answers questions about value, limits and
 * texts from it. Accessors fetch their own copy through controller(), which is virtual, so a
 * derived class that builds its message on demand gets matching answers without storing one. New,
 * copied and decoded mappings normally start with the message at rest; initWithCoder() makes an
 * exception for some translated control changes and then aligns the input controller with the
 * message.
 */
#include "corvina/Source/Mappings/WsMIDIParameterMapping.h"

#include <typeinfo>

#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/Coder.h"

namespace {

// Works on its own copy, so the caller's controller keeps its value. An empty one passes through
// unchanged.
std::optional<WsController> atRest(std::optional<WsController> controller)
{
    if (controller)
        controller->setValue(-1);
    return controller;
}

// Pedals and wheels may have moved since the concert was saved. A fader is taken to stand where it stood.
bool staysWherePut(const WsController& message)
{
    // The modulation wheel sends control changes just as a fader does, so it needs its own
    // exclusion. Pitch bend has another status and already fails the first test.
    return message.midiStatus() == midi::ControlChange && !midi::isPedal(message.controllerID())
        && message.controllerID() != midi::Modulation;
}

}  // namespace

WsMIDIParameterMapping::WsMIDIParameterMapping(const WsMIDIParameterMapping& other)
    : WsParameterMapping(other), m_controller(atRest(other.controller()))
{
}

void WsMIDIParameterMapping::init()
{
    WsParameterMapping::init();
    setController(atRest(m_controller));
}

std::optional<WsController> WsMIDIParameterMapping::controller() const
{
    // The copy is made under the lock, and callers then work on it without holding anything. The
    // mutex is not recursive: calling this while holding m_valueLock would deadlock.
    const std::lock_guard lock(m_valueLock);
    return m_controller;
}

void WsMIDIParameterMapping::setController(const std::optional<WsController>& controller)
{
    const std::lock_guard lock(m_valueLock);
    m_controller = controller;
}

int32_t WsMIDIParameterMapping::midiStatus() const
{
    // One copy serves both the test and the read, so a change on another thread cannot come
    // between them. The accessors below follow the same pattern.
    const auto message = controller();
    return message ? message->midiStatus() : 0;
}

int32_t WsMIDIParameterMapping::longValue() const
{
    const auto message = controller();
    return message ? message->value() : 0;
}

int32_t WsMIDIParameterMapping::defaultLongValue() const
{
    const auto message = controller();
    return message ? message->defaultValue() : 0;
}

int32_t WsMIDIParameterMapping::minLongValue() const
{
    const auto message = controller();
    return message ? message->minValue() : 0;
}

int32_t WsMIDIParameterMapping::maxLongValue() const
{
    const auto message = controller();
    // Without a message the limits are 0 and 127, so the range still has a width to divide by.
    return message ? message->maxValue() : 127;
}

uint32_t WsMIDIParameterMapping::controlFlags() const
{
    const auto message = controller();
    return message && message->autoCenters() ? uint32_t(ControlFlag::Centred) : 0;
}

bool WsMIDIParameterMapping::isNoteMapping() const
{
    const auto message = controller();
    return message && message->type() == WsController::Note;
}

QString WsMIDIParameterMapping::stringForLongValue(int32_t value) const
{
    const auto message = controller();
    return message ? message->stringValueForLongValue(value) : QString();
}

QString WsMIDIParameterMapping::stringValue() const
{
    const auto message = controller();
    return message ? message->displayValue() : QString();
}

QString WsMIDIParameterMapping::name() const
{
    const auto message = controller();
    return message ? message->controllerName() : QString();
}

QString WsMIDIParameterMapping::description() const
{
    const auto message = controller();
    return WsParameterMapping::description() + " / " + (message ? message->description() : QString());
}

bool WsMIDIParameterMapping::isEqual(const Object& other) const
{
    // The exact type check comes first, as it makes the cast valid. Two mappings without a message
    // compare equal.
    return typeid(*this) == typeid(other)
        && controller() == static_cast<const WsMIDIParameterMapping&>(other).controller();
}

void WsMIDIParameterMapping::encodeWithCoder(Coder& coder) const
{
    // The qualified call bypasses overrides and saves the stored message, not one that a derived
    // class such as the keyboard mapping makes up on demand.
    const auto message = WsMIDIParameterMapping::controller();
    coder.encodeObjectForKey(message ? QVariant::fromValue(*message) : QVariant(), "Controller");
    WsParameterMapping::encodeWithCoder(coder);
}

std::shared_ptr<Object> WsMIDIParameterMapping::initWithCoder(Coder& coder)
{
    auto message = controllerIn(coder.decodeObjectForKey("Controller"));
    if (message && !(kind() == Kind::TranslatingMIDI && staysWherePut(*message)))
        message = atRest(message);
    // This must precede the base class's decoding, which may generate the input controller from
    // this message if the archive has none.
    setController(message);
    const auto decoded = WsParameterMapping::initWithCoder(coder);
    // The control stands where the message has it, not where it was when the concert was saved.
    if (auto input = inputController(); input && message) {
        // Computed after the base class has decoded, since inverseFloatValue() depends on the
        // range, flip and graph read there. For an unflipped range of 0 to 127 without a graph, a
        // message at 127 gives position 1. The input controller is a copy and has to be stored
        // back.
        input->setObjectValue(inverseFloatValue());
        setInputController(input);
    }
    return decoded;
}
