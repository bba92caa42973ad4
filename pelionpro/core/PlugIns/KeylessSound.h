// Ends what an instrument sounds by itself, without a key, as a drone or a sequencer does: at a panic, until something
// is played again, and some seconds after its patch has ended. Other instruments ring out. Real-time thread.
#pragma once

#include <atomic>
#include <bitset>

#include "kxaudioengine/Engine/Host/HostRecords.h"

namespace pelion {

class KeylessSound {
public:
    // Whether the instrument's patch is played. Any thread.
    std::atomic<bool> isInPlay = true;

    // Call it with each event that the instrument gets, and when the song that it follows starts.
    void play(const MidiRegion& event);
    void startSong() { m_isEnded = false; }

    // Call it after each block. Returns the level of its sound at the end of the block, from 0 to 1; `gain` is that at
    // its beginning.
    float update(bool isSounding, Long frames, Long rate);
    float gain() const { return m_gain; }

private:
    std::bitset<128> m_keys;  // that are pressed
    bool m_isPedalDown = false;
    bool m_wasInPlay = true;
    bool m_hasPlayed = false;  // since the instrument was last silent with no key held
    bool m_soundsByItself = false;
    bool m_isEnded = false;  // by a panic
    double m_restTime = 0;   // in seconds, since the patch has ended and all keys are released
    float m_gain = 1;
};

}  // namespace pelion
