// Advances a project's transport with the audio clock, and plays the metronome clicks.
#pragma once

#include <array>
#include <atomic>
#include <span>
#include <vector>

#include "pelionpro/core/Engine/OwnNodes.h"

namespace pelion {

class Transport;

struct MetronomeSettings {
    bool isOn = false;  // as last set by the program: songs switch the transport's metronome, too
    int32_t outputPair = 0;
    int32_t volume = 0;
};

class ClickNode final : public OwnNode {
public:
    ClickNode();

    Transport* transport = nullptr;  // set before it plays
    std::atomic<float> gain = 0;     // takes effect on the next click

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long PlugInfo(short selector) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    void sound(float* samples, Long frames);

    double m_rate = 44100;
    // Index 1: first beat of a bar.
    std::array<std::vector<float>, 2> m_clicks;
    std::span<const float> m_rest;  // rest of the current click
    float m_gainOfClick = 0;
};

// Runs the click node in its own aux stream, whose number is above those of all strips. Main thread only.
class Metronome {
public:
    // `engine` and `transport` must outlive this object.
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
