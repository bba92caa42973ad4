// A sampler that plays by itself, without an engine, and what it played.
#pragma once

#include <cmath>
#include <filesystem>
#include <vector>

#include "kxaudioengine/Sampler/MDSampler.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "platform/testing/Sound.h"

class PlayedSampler {
public:
    explicit PlayedSampler(Long outputs = 2, Long configuration = -1, Long rate = 44100) : m_rate(rate)
    {
        sampler.SetIO(0, outputs, configuration);
        EXPECT_EQ(sampler.Load(1024, rate, 1024), 0);
        sound.resize(size_t(sampler.outputChannels));
    }

    // MIDI messages take effect so many frames from now.
    void send(uint8_t status, int data1, int data2, Long later = 0)
    {
        const MidiRegion event { position + later, 0, status, uint8_t(data1), uint8_t(data2), 0 };
        sampler.MidiEvent(&event, false);
    }
    void press(int key, int velocity = 127, Long later = 0) { send(0x90, key, velocity, later); }
    void release(int key, Long later = 0) { send(0x80, key, 64, later); }

    // Plays on, in blocks as an engine does, and keeps the sound in place of the last.
    void play(double seconds, const float* tuning = nullptr)
    {
        constexpr Long kBlock = 300;
        const Long frames = Long(seconds * m_rate);
        for (auto& channel : sound)
            channel.assign(size_t(frames), 99);
        for (Long done = 0; done < frames; done += kBlock) {
            const Long count = std::min(kBlock, frames - done);
            std::vector<float*> pointers;
            for (auto& channel : sound)
                pointers.push_back(channel.data() + done);
            MDPlugOutputBusList outputs { .numBuses = std::max(sampler.numOutputBuses, 1), .buses = {} };
            size_t first = 0;
            for (Long bus = 0; bus < outputs.numBuses; ++bus) {
                const auto format = sampler.outputBusFormat[size_t(bus)];
                outputs.buses[size_t(bus)] = { format, pointers.data() + first };
                first += size_t(channelCount(format));
            }
            sampler.Process(nullptr, &outputs, position, count, 0, tuning, kDeviceLevel);
            position += count;
        }
    }
    float peak(size_t channel = 0, double from = 0, double to = 1e9) const
    {
        float largest = 0;
        for (size_t i = size_t(from * m_rate); i < std::min(size_t(to * m_rate), sound[channel].size()); ++i)
            largest = std::max(largest, std::abs(sound[channel][i]));
        return largest;
    }
    // By the zero crossings of a simple wave.
    double frequency(size_t channel = 0, double from = 0, double to = 1e9) const
    {
        std::vector<double> crossings;
        const auto& samples = sound[channel];
        const auto end = std::min(size_t(to * m_rate), samples.size());
        for (size_t i = std::max<size_t>(size_t(from * m_rate), 1); i < end; ++i) {
            if (samples[i - 1] < 0 && samples[i] >= 0)
                crossings.push_back(double(i) - samples[i] / (samples[i] - samples[i - 1]));
        }
        if (crossings.size() < 2)
            return 0;
        return double(crossings.size() - 1) * m_rate / (crossings.back() - crossings.front());
    }
    // The largest step between two samples: what clicks.
    float largestStep(size_t channel = 0) const
    {
        float largest = 0;
        for (size_t i = 1; i < sound[channel].size(); ++i)
            largest = std::max(largest, std::abs(sound[channel][i] - sound[channel][i - 1]));
        return largest;
    }
    void set(int control, Long value) { sampler.SetAbsControlValue(control, value); }

    MDSampler sampler;
    std::vector<std::vector<float>> sound;
    Long position = 1000;

private:
    Long m_rate;
};
