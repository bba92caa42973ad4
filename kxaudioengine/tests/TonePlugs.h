// Test plug-ins whose effect can be measured in a recorded file.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

inline namespace engine_tests {

// An instrument that plays a 441 Hz sine at half of full scale, without any note.
class TonePlug : public MDPlug {
public:
    TonePlug() { isGenerator = 1; }
    void Process(const MDPlugInputBusList*, const MDPlugOutputBusList* outputs, Long, Long frames, Long, const float*,
                 eProcessLevel) override
    {
        for (Long i = 0; i < frames; ++i, ++m_frame) {
            const auto sample = amplitude * float(std::sin(2 * std::numbers::pi * frequency * m_frame / 44100));
            for (int side = 0; side < int(outputBusFormat[0]); ++side)
                outputs->buses[0].channels[side][i] = sample;
        }
    }

    double frequency = 441;
    std::atomic<float> amplitude = 0.5F;

private:
    Long m_frame = 0;
};

// An effect that applies a gain, and delays the signal by its latency.
class GainPlug : public MDPlug {
public:
    explicit GainPlug(float gain, Long latency = 0) : m_gain(gain), m_delayed(2, std::vector<float>(size_t(latency))) {}
    Long PlugInfo(short selector) override
    {
        return selector == kInfoLatency ? Long(m_delayed[0].size()) : MDPlug::PlugInfo(selector);
    }
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
                 const float*, eProcessLevel) override
    {
        const size_t latency = m_delayed[0].size();
        for (int side = 0; side < int(outputBusFormat[0]); ++side) {
            const float* from = inputs->buses[0].channels[side];
            float* to = outputs->buses[0].channels[side];
            for (Long i = 0; i < frames; ++i) {
                float sample = from[i];
                if (latency > 0)
                    std::swap(sample, m_delayed[size_t(side)][(m_frame + size_t(i)) % latency]);
                to[i] = sample * m_gain;
            }
        }
        m_frame += size_t(frames);
    }

private:
    const float m_gain;
    std::vector<std::vector<float>> m_delayed;
    size_t m_frame = 0;
};

// An instrument with a stereo, a mono and a stereo output bus. Its channels have constant levels of 0.1, 0.2, 0.3 and
// so on.
class DrumPlug : public MDPlug {
public:
    DrumPlug() { isGenerator = 1; }
    Long PlugInfo(short selector) override
    {
        return selector == kInfoNumConfigurations ? 1 : MDPlug::PlugInfo(selector);
    }
    Long GetNumBuses(Long, Long ofInput) override { return ofInput ? 1 : 3; }
    Long GetBusFormat(Long, Long, Long bus) override { return bus == 1 ? kBusMono : kBusStereo; }
    void Process(const MDPlugInputBusList*, const MDPlugOutputBusList* outputs, Long, Long frames, Long, const float*,
                 eProcessLevel) override
    {
        int channel = 0;
        for (Long bus = 0; bus < outputs->numBuses; ++bus) {
            for (int side = 0; side < outputs->buses[size_t(bus)].format; ++side)
                std::fill_n(outputs->buses[size_t(bus)].channels[side], frames, 0.1F * float(++channel));
        }
    }
};

// Outputs the signal of its side chain.
class ListenPlug : public MDPlug {
public:
    Long PlugInfo(short selector) override
    {
        return selector == kInfoNumConfigurations ? 1 : MDPlug::PlugInfo(selector);
    }
    Long GetNumBuses(Long, Long ofInput) override { return ofInput ? 2 : 1; }
    Long GetBusFormat(Long, Long, Long) override { return kBusStereo; }
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
                 const float*, eProcessLevel) override
    {
        for (int side = 0; side < 2; ++side) {
            const float* from = inputs->buses[1].channels[side];
            float* to = outputs->buses[0].channels[side];
            for (Long i = 0; i < frames; ++i)
                to[i] = from ? from[i] / 2 : 0;
        }
    }
};

// An effect with a long tail: its output decays to a tenth within 115,000 frames.
class RingPlug : public MDPlug {
public:
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
                 const float*, eProcessLevel) override
    {
        for (Long i = 0; i < frames; ++i) {
            m_ring = std::max(m_ring * 0.99998F, std::abs(inputs->buses[0].channels[0][i]));
            for (int side = 0; side < 2; ++side)
                outputs->buses[0].channels[side][i] = m_ring;
        }
    }

private:
    float m_ring = 0;
};

// An effect that repeats its input once, after so many frames.
class EchoPlug : public MDPlug {
public:
    explicit EchoPlug(Long delay) : m_line(size_t(delay)) {}
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
        const float*, eProcessLevel) override
    {
        for (Long i = 0; i < frames; ++i, m_next = (m_next + 1) % m_line.size()) {
            const float repeated = std::exchange(m_line[m_next], inputs->buses[0].channels[0][i]);
            for (int side = 0; side < int(outputBusFormat[0]); ++side)
                outputs->buses[0].channels[side][i] = repeated;
        }
    }

private:
    std::vector<float> m_line;
    size_t m_next = 0;
};

}  // namespace engine_tests
