#include "pelionpro/core/PlugIns/KeylessSound.h"

#include <algorithm>
#include <utility>

namespace pelion {

void KeylessSound::play(const MidiRegion& event)
{
    const auto key = size_t(event.data1 & 0x7F);
    if (event.kind() == midi::EngineCommand) {  // a panic
        m_keys.reset();
        m_pedals.reset();
        m_isEnded = true;
        m_wasInPlay = isInPlay;
    } else if (event.isNoteOn()) {
        m_keys.set(key);
        m_silentTime = 0;
        if (std::exchange(m_isEnded, false) && !m_soundsByItself)
            m_gain = 1;  // the attack comes in full
    } else if (event.isNoteOff()) {
        m_keys.reset(key);
    } else if (event.kind() == midi::ControlChange && event.data1 >= midi::AllNotesOff) {
        m_keys.reset();
    } else if (event.isController(midi::Sustain) || event.isController(midi::Sostenuto)) {
        m_pedals.set(event.data1 - midi::Sustain, event.data2 >= midi::middleValue);
    }
}

// Two parts can also be alike at the climax of what leads into the next patch, as a cymbal does that is played
// backwards.
bool KeylessSound::Comparison::add(float peak, double time)
{
    constexpr float softer = 0.95F;
    constexpr float louder = 1.05F;
    m_loudest = std::max(m_loudest, peak);
    m_time += time;
    if (m_time < m_length)
        return false;
    m_time = 0;
    const float loudest = std::exchange(m_loudest, 0);
    if (loudest == 0)  // the next echo or beat is compared with the last one
        return false;
    const float before = std::exchange(m_loudestBefore, loudest);
    const bool isAlike = loudest > softer * before && loudest < louder * before;
    return std::exchange(m_wasAlike, isAlike) && isAlike;
}

float KeylessSound::update(float peak, Long frames, Long rate)
{
    constexpr float audible = 1e-3F;  // some instruments hiss
    constexpr double longestGap = 2;  // before a slow attack, or between echoes; in seconds, as are the next three
    constexpr double ringOut = 3;     // for the reverb of the last notes
    constexpr double fadeOfPatch = 2;
    constexpr double shortFade = 0.02;
    const double time = double(frames) / rate;
    const bool isPatchPlayed = isInPlay;
    if (isPatchPlayed && !m_wasInPlay)
        m_isEnded = false;
    m_wasInPlay = isPatchPlayed;
    const bool isHeld = m_keys.any() || m_pedals.any();
    const bool isSounding = peak > audible;
    const bool wasPlayed = m_silentTime < longestGap;
    if (!isSounding) {
        m_silentTime += isHeld ? 0 : time;
        m_soundsByItself = false;
    } else if (wasPlayed) {
        m_silentTime = 0;
    } else if (!m_isEnded) {
        m_soundsByItself = true;
    }
    if (isPatchPlayed || isHeld) {
        if (m_restTime > 0)
            std::ranges::for_each(m_comparisons, &Comparison::restart);
        m_restTime = 0;
        m_isOver = false;
    } else {
        m_restTime += time;
        for (auto& comparison : m_comparisons)
            m_isOver |= comparison.add(isSounding ? peak : 0, time);
    }
    const bool fadesWithPatch = m_isOver || (m_soundsByItself && m_restTime > ringOut);
    const bool isOpen = !m_isEnded && !fadesWithPatch;
    const auto step = float(time / (fadesWithPatch && !m_isEnded ? fadeOfPatch : shortFade));
    m_gain = std::clamp(m_gain + (isOpen ? step : -step), 0.0F, 1.0F);
    return m_gain;
}

}  // namespace pelion
