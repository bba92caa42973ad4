#include "pelionpro/core/PlugIns/KeylessSound.h"

#include <algorithm>
#include <utility>

namespace pelion {

void KeylessSound::play(const MidiRegion& event)
{
    const auto key = size_t(event.data1 & 0x7F);
    if (event.kind() == midi::EngineCommand) {  // a panic
        m_keys.reset();
        m_isPedalDown = false;
        m_isEnded = true;
    } else if (event.isNoteOn()) {
        m_keys.set(key);
        m_hasPlayed = true;
        if (std::exchange(m_isEnded, false) && !m_soundsByItself)
            m_gain = 1;  // the attack comes in full
    } else if (event.isNoteOff()) {
        m_keys.reset(key);
    } else if (event.kind() == midi::ControlChange && event.data1 >= midi::AllNotesOff) {
        m_keys.reset();
    } else if (event.isController(midi::Sustain)) {
        m_isPedalDown = event.data2 >= midi::middleValue;
    }
}

float KeylessSound::update(bool isSounding, Long frames, Long rate)
{
    constexpr double ringOut = 3;  // for the reverb of the last notes; in seconds, as are the next two
    constexpr double fadeOfPatch = 2;
    constexpr double shortFade = 0.02;
    const double time = double(frames) / rate;
    const bool isPatchPlayed = isInPlay;
    if (isPatchPlayed && !m_wasInPlay)
        m_isEnded = false;
    m_wasInPlay = isPatchPlayed;
    const bool isHeld = m_keys.any() || m_isPedalDown;
    if (!isSounding) {
        m_hasPlayed = m_hasPlayed && isHeld;  // a slow attack begins with silence
        m_soundsByItself = false;
    } else if (!m_hasPlayed && !m_isEnded) {
        m_soundsByItself = true;
    }
    m_restTime = isPatchPlayed || isHeld ? 0 : m_restTime + time;
    const bool fadesWithPatch = m_soundsByItself && m_restTime > ringOut;
    const bool isOpen = !m_isEnded && !fadesWithPatch;
    const auto step = float(time / (fadesWithPatch && !m_isEnded ? fadeOfPatch : shortFade));
    m_gain = std::clamp(m_gain + (isOpen ? step : -step), 0.0F, 1.0F);
    return m_gain;
}

}  // namespace pelion
