// As many voices as a large stage set plays at once, all from the disk.
#include <gtest/gtest.h>

#include "kxaudioengine/Sampler/Samples/SampleOnDisk.h"
#include "kxaudioengine/tests/Sampler/PlayedSampler.h"
#include "platform/base/Clock.h"
#include "platform/base/Settings.h"
#include "platform/testing/Benchmark.h"

namespace {

constexpr Long kRate = 44100;
constexpr int kNumSamples = 16;
constexpr int kNumKeys = 64;
constexpr int kNumSamplers = 4;
constexpr Long kSeconds = 10;

TEST(StreamingSpeed, twoHundredFiftySixStereoVoicesHaveNoGap)
{
    // The host has to be there before any sampler is made, with one stream to play on.
    SamplerHost host;
    host.streams = 1;
    TemporaryFolder folder;
    // 56 MB of samples, and memory for a quarter of them.
    settings::setValue("SampleMemoryMB", 14);
    MDInitDDS();
    CSamplerInst instrument(true);
    // Both channels interleaved: 2 × 10 × 44100 = 882,000 values.
    std::vector<float> samples(size_t(2 * kSeconds * kRate));
    for (int i = 0; i < kNumSamples; ++i) {
        // The step i + 3 gives each file a sawtooth of its own, between -0.25 and just under 0.25.
        for (size_t frame = 0; frame < samples.size(); ++frame)
            samples[frame] = float((frame * size_t(i + 3)) % 200) / 400 - 0.25F;
        const auto file =
            writeSound(folder.path() / (std::to_string(i) + ".wav"), samples, 24, bytes::fourCC("WAVE"), kBusStereo);
        auto& zone = addSample(instrument, file);
        // Each sample covers four keys, the first 32 to 35 and the last 92 to 95, so each of the
        // 64 keys pressed below finds exactly one zone.
        zone.data.rootKey = int8_t(32 + 4 * i);
        zone.data.keyLow = int8_t(32 + 4 * i);
        zone.data.keyHigh = int8_t(35 + 4 * i);
        zone.data.sampleEnd = kSeconds * kRate;
        zone.data.loopFlags = 0;
    }
    std::vector<std::unique_ptr<PlayedSampler>> samplers;
    MDSampler::UpdateNumInstruments();
    for (int i = 0; i < kNumSamplers; ++i) {
        auto& played = *samplers.emplace_back(std::make_unique<PlayedSampler>());
        ASSERT_EQ(played.sampler.SetControlValue(kControlInstrument, 1), 0);
        // One voice for each key: with fewer, the 64 held keys would have to take voices from each
        // other. Four samplers make 256.
        played.set(kControlVoices, 64);
        for (int key = 0; key < kNumKeys; ++key)
            played.press(32 + key);
    }

    const bool measures = std::getenv("CORVINA_BENCHMARKS") != nullptr;
    // The count is shared by all readers, so only its growth from here on belongs to the
    // measurement.
    const int64_t missedBefore = ReadAhead::numMissed();
    const double seconds = measures ? 7 : 2;
    constexpr double kStep = 0.01;
    Milliseconds busy {};
    const uint64_t start = microsecondsNow();
    for (double time = 0; time < seconds; time += kStep) {
        busy += timeOf([&] {
            for (const auto& played : samplers)
                played->play(kStep);
        });
        // Keeps to real time, so the disk gets no longer than it would on stage. The first step is
        // due at 10,000 µs; a late step isn't followed by a sleep, so the loop catches up.
        const auto now = microsecondsNow() - start;
        if (const auto due = uint64_t((time + kStep) * 1e6); due > now)
            sleepMicroseconds(due - now);
    }
    EXPECT_EQ(samplers.front()->numVoices(), 64);
    // From frames to milliseconds of sound: 441 missed frames are 10 ms.
    const double missed = double(ReadAhead::numMissed() - missedBefore) / kRate * 1000;
    reportTime("What 256 streamed voices lacked", Milliseconds(missed), Milliseconds(0));
    reportTime("256 streamed voices, of a core for a second", busy / seconds, Milliseconds(500));
    for (const auto& played : samplers)
        played->sampler.SetControlValue(kControlInstrument, 0);
    settings::setValue("SampleMemoryMB", {});
    MDExitDDS();
}

}  // namespace
