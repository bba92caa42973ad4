// Moves a project's transport on with the sound, and clicks on its beats.
#pragma once

#include <array>
#include <atomic>
#include <span>
#include <vector>

#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class Transport;

struct MetronomeSettings {
    bool isOn = false;
    int32_t outputPair = 0;
    int32_t volume = 0;
};

class ClickNode final : public OwnNode {
public:
    ClickNode();

    Transport* transport = nullptr;  // set before it plays
    std::atomic<float> gain = 0;     // from the next beat on

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long PlugInfo(short selector) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    void sound(float* samples, Long frames);

    double m_rate = 44100;
    // By whether it begins a bar.
    std::array<std::vector<float>, 2> m_clicks;
    std::span<const float> m_rest;  // of the click that sounds
    float m_gainOfClick = 0;
};

// The click node on an aux stream of its own, after all that strips can have. Main thread.
class Metronome {
public:
    // Both outlive it.
    Metronome(CDriver& engine, Transport& transport);
    ~Metronome();
    Metronome(const Metronome&) = delete;
    Metronome& operator=(const Metronome&) = delete;

    void apply(const MetronomeSettings& settings);

private:
    CDriver& m_engine;
    const short m_stream;
    ClickNode* const m_node;
};

}  // namespace pelion
