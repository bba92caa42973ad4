/*
 * Converts an incoming event into a plain record, stamped with the time of the conversion.
 */
#include "corvina/Source/Mappings/MappingEvents.h"

#include "platform/base/Clock.h"
#include "platform/midi/MidiMessage.h"

MIDIActivity MIDIActivity::of(WsMIDIPortReference port, const CEv& event)
{
    std::array<uint8_t, 3> room {};
    const auto bytes = messageFromEvent(event, room);
    // A message may have fewer bytes; a missing one reads as 0.
    const auto byte = [&](size_t index) { return index < bytes.size() ? bytes[index] : uint8_t(0); };
    return {port, event.status, byte(1), event.value7(), WsController::controllerWithPortMidiEvent(port, event),
        microsecondsNow()};
}
