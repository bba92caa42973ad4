// Ballistics of a level meter. The engine reports peaks only at intervals; this interpolates the fall between them.
#pragma once

#include <cstdint>

namespace pelion {

class MeterFall {
public:
    // Processes a reading; 0 may mean that there was no new one. `now` is in microseconds.
    void read(float value, uint64_t now);

    float level() const { return m_level; }  // held briefly, then falls by 20 dB per second
    float peak() const { return m_peak; }    // held for two seconds

private:
    float m_level = 0;
    float m_peak = 0;
    uint64_t m_lastRead = 0;   // time of the last reading that set the level
    uint64_t m_lastFall = 0;
    uint64_t m_lastPeak = 0;
};

}  // namespace pelion
