// Ends what a plug-in sounds by itself, as a drone, a sequencer or a test tone does: at a panic, until something is
// played again, and that of an instrument also some seconds after its patch has ended. Its notes ring out: they become
// softer. Effects go on: nothing tells a looper or a long reverb from a tone. Real-time thread.
#pragma once

#include <atomic>
#include <bitset>
#include <limits>

#include "kxaudioengine/Engine/Host/HostRecords.h"

namespace pelion {

class KeylessSound {
public:
    explicit KeylessSound(bool isOfInstrument) : m_isOfInstrument(isOfInstrument) {}

    // Whether the plug-in's patch is played. Any thread.
    std::atomic<bool> isInPlay = true;

    // Call it with each event that an instrument gets, and when the song that it follows starts.
    void play(const MidiRegion& event);
    void startSong() { m_isEnded = false; }
    // Call it with each block of an effect, before update().
    void hearInput(bool isSounding);

    // Call it after each block with its peak. Returns the level of its sound at the end of the block, from 0 to 1;
    // `gain` is that at its beginning.
    float update(float peak, Long frames, Long rate);
    float gain() const { return m_gain; }
    // Whether nothing would happen: an effect needs neither hearInput() nor update() then.
    bool isAtRest() const { return !m_isOfInstrument && !m_isEnded && m_gain == 1; }
    // Call it when the plug-in was reset after a panic, and so has faded out.
    void skipFade() { m_gain = m_isEnded ? 0 : m_gain; }

private:
    bool goesOnAndOn(float peak, double time);

    const bool m_isOfInstrument;
    std::bitset<128> m_keys;  // that are pressed
    std::bitset<3> m_pedals;  // that are down, from sustain to sostenuto
    bool m_hasInput = false;
    bool m_wasInPlay = true;
    bool m_wasSounding = false;  // in the last block
    // In seconds, since what was played has sounded or been held. What begins much later is no echo of it.
    double m_silentTime = std::numeric_limits<double>::infinity();
    bool m_soundsByItself = false;
    bool m_isEnded = false;  // by a panic
    double m_restTime = 0;   // in seconds, since the patch has ended and all keys are released
    bool m_isOver = false;   // it goes on and on since then
    // The loudest sample of this part of the rest time, and of the last one that was not silent.
    float m_loudest = 0;
    float m_loudestBefore = 0;
    bool m_wasAlike = false;  // the last one and the one before it
    double m_partTime = 0;
    float m_gain = 1;
};

}  // namespace pelion
