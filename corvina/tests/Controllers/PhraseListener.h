// Plays a short phrase on the null device, faster than real time, and measures how loud it is. Main thread only.
//
//     PhraseListener listener(devices.nullDevice());
//     const Levels before = listener.listen([&](uint8_t key, bool isDown) { ... });
//     ...
//     EXPECT_EQ(difference(listener.listen(play), before, 1), "");
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <initializer_list>
#include <map>
#include <string>

#include "kxaudioengine/tests/EngineHost.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PnApplication.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/ReadFile.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace corvina_tests {

// In dB, by a part of the phrase, an output and a range of frequencies, such as "first chord, left, low".
using Levels = std::map<std::string, double>;

constexpr double silentLevel = -60;  // what is softer counts as silent

inline double loudest(const Levels& levels)
{
    double loudest = silentLevel;
    for (const auto& [place, level] : levels)
        loudest = std::max(loudest, level);
    return loudest;
}

// The largest difference, or "" if none is above `tolerance`. What is 30 dB below the loudest part is masked.
inline std::string difference(const Levels& levels, const Levels& expected, double tolerance)
{
    const double masked = std::max({silentLevel, loudest(levels) - 30, loudest(expected) - 30});
    std::string text;
    for (const auto& [place, level] : levels) {
        const double now = std::max(level, masked), then = std::max(expected.at(place), masked);
        if (std::abs(now - then) <= tolerance)
            continue;
        tolerance = std::abs(now - then);
        text = place + ": " + std::to_string(int(now)) + " dB in place of " + std::to_string(int(then));
    }
    return text;
}

class PhraseListener {
public:
    using Play = std::function<void(uint8_t key, bool isDown)>;

    explicit PhraseListener(NullDevice& device) : m_device(device) {}

    // The device plays in real time before and afterwards.
    Levels listen(const Play& play)
    {
        m_device.setSpeed(0);
        Levels levels;
        for (const auto& [name, keys] : phrase) {
            m_device.record(file());
            run(0.02);  // so that the keys come right after a block: they are placed by the clock
            for (const auto key : keys)
                play(key, true);
            run(0.25);
            m_device.stopRecording();
            for (const auto key : keys)
                play(key, false);
            run(0.1);
            measure(name, levels);
        }
        run(1.5);  // until sounds with a long release have died away
        m_device.setSpeed(1);
        return levels;
    }

private:
    struct Chord {
        const char* name;
        std::array<uint8_t, 2> keys;  // one for each hand
    };
    static constexpr std::array phrase {Chord {"first chord", {40, 64}}, Chord {"second chord", {47, 71}}};

    std::filesystem::path file() const { return m_folder.path() / "phrase.wav"; }
    void run(double seconds)
    {
        constexpr int blocksPerTick = 3;
        const double blocks = seconds * *m_device.rate() / 512;
        for (int block = 0; block < blocks; ++block) {
            if (block % blocksPerTick == 0)
                PnApplicationIdle(nullptr);
            {
                const pelion::EnginePass pass;
                if (auto* engine = dynamic_cast<MD*>(pass.engine()))
                    waitForLevels(*engine);
            }
            m_device.step();
        }
    }

    void measure(const std::string& chord, Levels& levels) const
    {
        constexpr size_t headerSize = 58;
        const auto bytes = readFile(file(), size_t(1) << 24).value_or(std::vector<uint8_t>());
        if (bytes.size() <= headerSize)
            return;
        std::vector<float> samples((bytes.size() - headerSize) / sizeof(float));
        std::memcpy(samples.data(), bytes.data() + headerSize, samples.size() * sizeof(float));
        for (const size_t output : {0, 1}) {
            const auto place = chord + (output ? ", right" : ", left");
            // Split by a filter of the first order at about 400 Hz.
            double low = 0, lowPower = 0, highPower = 0;
            for (size_t i = output; i < samples.size(); i += 2) {
                low += 0.057 * (samples[i] - low);
                const double high = samples[i] - low;
                lowPower += low * low;
                highPower += high * high;
            }
            const auto inDecibels = [&](double power) {
                return 10 * std::log10(power * 2 / double(samples.size()) + 1e-12);
            };
            levels[place + ", low"] = inDecibels(lowPower);
            levels[place + ", high"] = inDecibels(highPower);
        }
    }

    NullDevice& m_device;
    const TemporaryFolder m_folder;
};

}  // namespace corvina_tests
