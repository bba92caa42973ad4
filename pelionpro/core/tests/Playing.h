// Sound files for tests of Playback and Loopback, and their samples as decoded by other programs.
#pragma once

#include <cstring>
#include <filesystem>
#include <vector>

#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Command.h"

inline namespace pelion_tests {

// Interleaved stereo samples.
inline std::vector<float> samplesOf(const std::string& command)
{
    const std::string bytes = outputOf(command);
    std::vector<float> samples(bytes.size() / sizeof(float));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
    return samples;
}
inline std::vector<float> decodedByFfmpeg(const std::filesystem::path& file)
{
    return samplesOf("ffmpeg -v error -i '" + file.string() + "' -f f32le -ac 2 -");
}

// `effects` are sox's, such as "synth 3 sine 440 sine 330".
inline std::filesystem::path makeSound(
    const TemporaryFolder& folder, const std::string& name, const std::string& effects, int rate = 44100)
{
    const auto path = folder.path() / name;
    outputOf("sox -D -r " + std::to_string(rate) + " -n -b 24 -c 2 '" + path.string() + "' " + effects);
    return path;
}

struct LoopStage : Stage {
    // A strip with that plug-in, as an instrument or an effect.
    int32_t addPlugIn(int32_t id, int32_t type = kPnInstStrip)
    {
        const int32_t instance = PnStripCreate(document, type, 0);
        EXPECT_TRUE(PnInsertSet(document, instance, 0, plugInWithID(id)));
        return instance;
    }
    void set(int32_t instance, int32_t control, int32_t value)
    {
        PnStripSetParam(document, instance, 0, control, value);
    }
    int32_t get(int32_t instance, int32_t control) { return PnStripGetParam(document, instance, 0, control); }
    std::vector<float> played() const
    {
        return samplesOf("sox '" + file().string() + "' -t f32 - remix 1 2");
    }
};

}  // namespace pelion_tests
