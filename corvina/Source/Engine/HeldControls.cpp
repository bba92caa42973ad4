/*
 * Keeps one entry for each control that is held at a port, from which the event that releases it
 * can be made. note() first removes the control's old entry and adds a new one only if it is still
 * held, so a release simply leaves none.
 */
#include "corvina/Source/Engine/HeldControls.h"

#include <algorithm>
#include <cstdlib>

#include "corvina/Source/Engine/ChannelControls.h"

namespace {

// Note-on and note-off differ in kind but belong to one key. A wheel has no number to compare: its
// data1 is part of the value.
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

bool HeldControls::note(WsMIDIPortReference port, const CEv& event, uint64_t time)
{
    if (!event.isChannelMessage())
        return true;
    std::erase_if(m_held,
        [&](const Held& other) { return other.port == port && isOfSameControl(other.event, event); });
    if (!isHeld(event))
        return true;
    // One more entry would allocate memory. As the control's old entry is already gone, a change
    // to a held control always finds room.
    if (m_held.size() == most)
        return false;
    m_held.push_back({port, event, time});
    return true;
}

std::optional<CEv> HeldControls::restOfSamePedal(WsMIDIPortReference port, const CEv& event) const
{
    // On a MIDI cable, the message for each channel takes a millisecond. Other players are seldom so close.
    constexpr uint64_t timeOfChannel = 1'500;
    if (!event.isController(midi::Sustain) || isSustainDown(event))
        return {};
    // Nothing is released unless the pedal was down on this channel, as the time of that event is
    // what the others are compared with.
    const auto own = std::ranges::find_if(
        m_held, [&](const Held& held) { return held.port == port && isOfSameControl(held.event, event); });
    if (own == m_held.end())
        return {};
    const auto same = std::ranges::find_if(m_held, [&](const Held& held) {
        const uint64_t distance = std::max(held.time, own->time) - std::min(held.time, own->time);
        const auto channels = uint64_t(std::abs(held.event.channel() - event.channel()));
        // Excludes the own entry. Channels 1 and 2 may be almost 3 ms apart, channels 1 and 4
        // almost 6 ms.
        return held.port == port && channels > 0 && isSustainDown(held.event)
            && distance < timeOfChannel * (channels + 1);
    });
    return same == m_held.end() ? std::nullopt : std::optional(restOf(same->event));
}

// Expects an event that passed isHeld(): what is neither key nor wheel is a pedal and goes to 0.
CEv HeldControls::restOf(const CEv& event)
{
    const int channel = midi::channelIndexOf(event.status);
    if (event.isNoteOn())
        return eventFromMessage(midi::statusOf(midi::NoteOff, channel), uint8_t(event.data1), midi::middleValue);
    const bool isWheel = event.kind() == midi::PitchBend;
    return eventFromMessage(event.status, uint8_t(isWheel ? 0 : event.data1), isWheel ? midi::middleValue : 0);
}
