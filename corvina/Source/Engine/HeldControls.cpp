#include "corvina/Source/Engine/HeldControls.h"

namespace {

bool isOfSameControl(const CEv& a, const CEv& b)
{
    const bool areNotes = (a.isNoteOn() || a.isNoteOff()) && (b.isNoteOn() || b.isNoteOff());
    return a.channel() == b.channel() && (areNotes || a.kind() == b.kind())
        && (a.kind() == midi::PitchBend || a.data1 == b.data1);
}

bool isHeld(const CEv& event)
{
    return event.isNoteOn() || (event.kind() == midi::PitchBend && event.value != CEv::fromValue7(midi::middleValue))
        || (event.kind() == midi::ControlChange && midi::isPedal(event.data1) && event.value != 0);
}

}  // namespace

bool HeldControls::note(WsMIDIPortReference port, const CEv& event)
{
    if (!event.isChannelMessage())
        return true;
    std::erase_if(m_held,
        [&](const Held& other) { return other.port == port && isOfSameControl(other.event, event); });
    if (!isHeld(event))
        return true;
    if (m_held.size() == most)
        return false;
    m_held.push_back({port, event});
    return true;
}

CEv HeldControls::restOf(const CEv& event)
{
    const int channel = midi::channelIndexOf(event.status);
    if (event.isNoteOn())
        return eventFromMessage(midi::statusOf(midi::NoteOff, channel), uint8_t(event.data1), midi::middleValue);
    const bool isWheel = event.kind() == midi::PitchBend;
    return eventFromMessage(event.status, uint8_t(isWheel ? 0 : event.data1), isWheel ? midi::middleValue : 0);
}
