#include "corvina/Source/Engine/Files/MIDIFilePlayer.h"

#include <algorithm>

#include "corvina/Source/Engine/WsMIDILayer.h"

namespace {

constexpr size_t mostHeld = 4096;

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

MIDIFilePlayer::MIDIFilePlayer() : m_song(WsMIDIEvents()) { m_held.reserve(mostHeld); }

void MIDIFilePlayer::play(std::unique_ptr<const Song> song)
{
    m_isPlaying = song != nullptr;
    m_song.publish(std::make_unique<NumberedSong>(std::move(song), ++m_lastNumber));
}

bool MIDIFilePlayer::note(const Held& held)
{
    if (!held.event.isChannelMessage())
        return true;
    std::erase_if(m_held, [&](const Held& other) {
        return other.port == held.port && isOfSameControl(other.event, held.event);
    });
    if (!isHeld(held.event))
        return true;
    if (m_held.size() == mostHeld)
        return false;
    m_held.push_back(held);
    return true;
}

CEv MIDIFilePlayer::restOf(const CEv& event)
{
    const int channel = midi::channelIndexOf(event.status);
    if (event.isNoteOn())
        return eventFromMessage(midi::statusOf(midi::NoteOff, channel), uint8_t(event.data1), midi::middleValue);
    const bool isWheel = event.kind() == midi::PitchBend;
    return eventFromMessage(event.status, uint8_t(isWheel ? 0 : event.data1), isWheel ? midi::middleValue : 0);
}
