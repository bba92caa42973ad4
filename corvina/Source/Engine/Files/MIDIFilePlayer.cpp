#include "corvina/Source/Engine/Files/MIDIFilePlayer.h"

#include "corvina/Source/Engine/LiveMIDI.h"

MIDIFilePlayer::MIDIFilePlayer() : m_song(midiGracePeriod()) {}

void MIDIFilePlayer::play(std::unique_ptr<const Song> song)
{
    const bool isSong = song != nullptr;
    m_song.publish(std::make_unique<NumberedSong>(std::move(song), ++m_lastNumber));
    m_isPlaying = isSong;  // only now: the end of the previous song must not reset this
}
