// How a level meter moves. The engine tells a peak now and then, and nothing in between.
#pragma once

#include <cstdint>

namespace pelion {

class MeterFall {
public:
    // Takes over a reading; 0 may mean that none was due. `now` counts microseconds.
    void read(float value, uint64_t now);

    float level() const { return m_level; }  // held shortly, then falling by 20 dB a second
    float peak() const { return m_peak; }    // held for two seconds

private:
    float m_level = 0;
    float m_peak = 0;
    uint64_t m_lastRead = 0;   // a reading that set the level
    uint64_t m_lastFall = 0;
    uint64_t m_lastPeak = 0;
};

}  // namespace pelion
