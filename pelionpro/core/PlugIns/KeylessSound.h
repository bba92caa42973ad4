// Ends what an instrument sounds by itself, as a drone, a sequencer or a latched arpeggiator does: at a panic, until
// something is played again, and some seconds after its patch has ended. Its notes ring out: they become softer.
// Real-time thread.
#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <limits>

#include "kxaudioengine/Engine/Host/HostRecords.h"

namespace pelion {

class KeylessSound {
public:
    // Whether the instrument's patch is played. Any thread.
    std::atomic<bool> isInPlay = true;

    // Call it with each event that the instrument gets, and when the song that it follows starts.
    void play(const MidiRegion& event);
    void startSong() { m_isEnded = false; }

    // Call it after each block with its peak. Returns the level of its sound at the end of the block, from 0 to 1;
    // `gain` is that at its beginning.
    float update(float peak, Long frames, Long rate);
    float gain() const { return m_gain; }

private:
    // Compares the loudness of parts of the time since the patch has ended, which are all equally long.
    class Comparison {
    public:
        explicit Comparison(double length) : m_length(length) {}
        // Returns true if three parts were equally loud.
        bool add(float peak, double time);
        void restart() { *this = Comparison(m_length); }

    private:
        double m_length;  // in seconds, as is the next one
        double m_time = 0;
        float m_loudest = 0;        // of this part
        float m_loudestBefore = 0;  // of the last one that was not silent
        bool m_wasAlike = false;    // the last one and the one before it
    };

    std::bitset<128> m_keys;  // that are pressed
    std::bitset<3> m_pedals;  // that are down, from sustain to sostenuto
    bool m_wasInPlay = true;
    // In seconds, since what was played has sounded or been held. What begins much later is no echo of it.
    double m_silentTime = std::numeric_limits<double>::infinity();
    bool m_soundsByItself = false;
    bool m_isEnded = false;  // by a panic
    double m_restTime = 0;   // in seconds, since the patch has ended and all keys are released
    bool m_isOver = false;   // it goes on and on since then
    // The longer ones find slow beats and swells: a part has to be longer than one of these.
    std::array<Comparison, 4> m_comparisons {Comparison(4), Comparison(8), Comparison(16), Comparison(32)};
    float m_gain = 1;
};

}  // namespace pelion
