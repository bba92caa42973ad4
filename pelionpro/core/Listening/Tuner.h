// Analyses a device input or a bus through its own engine stream, which is not audible. Main thread only, unless noted.
#pragma once

#include <atomic>

#include "pelionpro/core/Strips/PnStrip.h"

class CDriver;

namespace pelion {

class TapNode;

struct TunerSettings {
    bool isOn = false;
    int32_t numChannels = 1;
    PnStripInput input;
    friend bool operator==(const TunerSettings&, const TunerSettings&) = default;
};

class Tuner {
public:
    // The engine must outlive this object. `frequency` is updated 30 times a second.
    Tuner(CDriver& engine, const TunerSettings& settings, std::atomic<float>& frequency);
    ~Tuner();
    Tuner(const Tuner&) = delete;
    Tuner& operator=(const Tuner&) = delete;

private:
    CDriver& m_engine;
    const short m_stream;
    std::atomic<float>& m_frequency;
    TapNode* const m_node;
};

}  // namespace pelion
