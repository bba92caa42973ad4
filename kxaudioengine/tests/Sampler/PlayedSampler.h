// Runs a sampler without an engine, and records its output.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numbers>
#include <vector>

#include "kxaudioengine/Sampler/MDSampler.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "platform/testing/Sound.h"

inline namespace engine_tests {

class PlayedSampler {
public:
    explicit PlayedSampler(Long configuration = -1, Long rate = 44100, int category = 0)
        : sampler(0, category), m_rate(rate)
    {
        sampler.SetIO(0, 2, configuration);
        EXPECT_EQ(sampler.Load(1024, rate, 1024), 0);
        sound.resize(size_t(isSurround() ? kNumChannelSlots : sampler.outputChannels));
    }

    // Sends a MIDI message that takes effect after `later` seconds.
    void send(uint8_t status, int data1, int data2, double later = 0)
    {
        const MidiRegion event { position + Long(later * m_rate), 0, status, uint8_t(data1), uint8_t(data2), 0 };
        sampler.MidiEvent(&event, false);
    }
    void press(int key, int velocity = 127, double later = 0) { send(0x90, key, velocity, later); }
    void release(int key, double later = 0) { send(0x80, key, 64, later); }
    void control(int number, int value) { send(0xB0, number, value); }

    // Renders the next `seconds` in blocks, like an engine, and replaces the recorded sound.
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
                first += size_t(isSurround() ? kNumChannelSlots : channelCount(format));
            }
            sampler.Process(nullptr, &outputs, position, count, 0, tuning, kDeviceLevel);
            position += count;
        }
    }

    // A part of a channel of the recorded sound; `from` and `to` are in seconds.
    std::vector<float> part(double from = 0, double to = 1e6, size_t channel = 0) const
    {
        const auto& all = sound[channel];
        const auto at = [&](double seconds) {
            return all.begin() + Long(std::min(seconds * m_rate, double(all.size())));
        };
        return { at(from), at(to) };
    }
    double peak(double from = 0, double to = 1e6, size_t channel = 0) const
    {
        double largest = 0;
        for (const float sample : part(from, to, channel))
            largest = std::max<double>(largest, std::abs(sample));
        return largest;
    }
    // The frequency of a simple wave, measured by zero crossings.
    double frequency(double from = 0, double to = 1e6, size_t channel = 0) const
    {
        return frequencyOf(part(from, to, channel), m_rate);
    }
    // The largest difference between two consecutive samples, to detect clicks.
    double largestStep(double from = 0, double to = 1e6, size_t channel = 0) const
    {
        const auto samples = part(from, to, channel);
        double largest = 0;
        for (size_t i = 1; i < samples.size(); ++i)
            largest = std::max<double>(largest, std::abs(samples[i] - samples[i - 1]));
        return largest;
    }
    Long numVoices() { return sampler.PlugInfo(MDSampler::kInfoNumVoices); }
    // True if the outputs are the channel slots of one surround signal.
    bool isSurround() const { return sampler.outputBusFormat[0] > kBusStereo; }
    void set(int number, Long value) { sampler.SetAbsControlValue(number, value); }
    void setSlot(int slot, std::initializer_list<std::pair<SlotControl, Long>> values)
    {
        for (const auto& [number, value] : values)
            set(slotControl(slot, number), value);
    }

    MDSampler sampler;
    std::vector<std::vector<float>> sound;
    Long position = 1000;

private:
    Long m_rate;
};

// An instrument with sine samples, and a sampler that plays it.
class SineInstrument {
public:
    static constexpr Long kLength = 44100;
    explicit SineInstrument(Long configuration = -1) : instrument(true), played(configuration)
    {
        sample = addSine("sine.wav", 441, kLength);
        zone = &addZone();
    }
    ~SineInstrument() { played.sampler.SetControlValue(kControlInstrument, 0); }

    // Adds a sample with a sine, by default at half of full scale. Key 60 plays it at its original pitch.
    CSamplerFile* addSine(const char* name, double frequency, Long length, double level = 0.5)
    {
        std::vector<float> samples;
        for (Long i = 0; i < length; ++i)
            samples.push_back(float(level * std::sin(2 * std::numbers::pi * frequency * i / 44100)));
        const auto file = writeSound(m_folder.path() / name, samples, 32);
        return instrument.AddObject(std::make_unique<CSamplerFile>(&file));
    }
    // Adds a stereo sample with different sines on the left and right.
    CSamplerFile* addSines(const char* name, double left, double right, Long length)
    {
        std::vector<float> samples;
        for (Long i = 0; i < length; ++i) {
            for (const double frequency : { left, right })
                samples.push_back(float(0.5 * std::sin(2 * std::numbers::pi * frequency * i / 44100)));
        }
        const auto file = writeSound(m_folder.path() / name, samples, 24, bytes::fourCC("WAVE"), kBusStereo);
        return instrument.AddObject(std::make_unique<CSamplerFile>(&file));
    }
    CSamplerZone& addZone(CSamplerGroup* group = nullptr)
    {
        auto* added = instrument.AddObject(std::make_unique<CSamplerZone>(instrument.GetNextIndex(kSamplerZone)));
        added->file = sample;
        added->group = group;
        added->data.sampleEnd = sample->data.length;
        added->data.loopStart = 100;  // a whole number of periods
        added->data.loopEnd = 4100;
        added->data.loopFlags = kLoopOn;
        return *added;
    }
    CSamplerGroup& addGroup()
    {
        return *instrument.AddObject(std::make_unique<CSamplerGroup>(instrument.GetNextIndex(kSamplerGroup)));
    }
    // Loads the instrument into the sampler, with levels that are easy to check.
    void begin()
    {
        played.sampler.GetControlValueLimit(kControlInstrument);
        EXPECT_EQ(played.sampler.SetControlValue(kControlInstrument, 1), 0);
        played.set(kControlVolume, 0);
        played.set(kControlLevelVelocity, 0);
        played.set(kControlLevelFixed, 0);
    }

    SamplerHost host;
    CSamplerInst instrument;
    PlayedSampler played;
    CSamplerFile* sample;
    CSamplerZone* zone;

private:
    TemporaryFolder m_folder;
};

}  // namespace engine_tests
