// Measurements of one channel of an audio file, made with sox.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <numbers>
#include <span>
#include <string>

#include "platform/testing/Command.h"

inline namespace platform_testing {

struct Sound {
    int frames = 0;
    double frequency = 0;
    double peak = 0;
};

}  // namespace platform_testing

// All values are 0 if sox cannot read the file. Channels count from 1. `effects` are sox effects, such as "trim 1 2"
// for two seconds starting at second 1.
inline Sound measureSound(const std::filesystem::path& file, int channel = 1, const std::string& effects = {})
{
    Sound sound;
    const auto command
        = "sox '" + file.string() + "' -n remix " + std::to_string(channel) + " " + effects + " stat 2>&1";
    auto* output = popen(command.c_str(), "r");
    char line[200];
    while (output && std::fgets(line, sizeof line, output)) {
        std::sscanf(line, "Samples read: %d", &sound.frames);
        std::sscanf(line, "Maximum amplitude: %lf", &sound.peak);
        std::sscanf(line, "Rough frequency: %lf", &sound.frequency);
    }
    if (output)
        pclose(output);
    return sound;
}

// The frequency of a simple wave, measured by its zero crossings.
inline double frequencyOf(std::span<const float> samples, double sampleRate = 44100)
{
    double first = 0, last = 0;
    int count = 0;
    for (size_t i = 1; i < samples.size(); ++i) {
        if (samples[i - 1] >= 0 || samples[i] < 0)
            continue;
        last = double(i) - samples[i] / (samples[i] - samples[i - 1]);
        first = count++ == 0 ? last : first;
    }
    return count < 2 ? 0 : (count - 1) * sampleRate / (last - first);
}

// The largest click in the first channel of a file with a sine of `frequency` at 44100 Hz: the maximum error when each
// sample is predicted from the two before it.
inline double largestClick(const std::filesystem::path& file, double frequency, const std::string& effects = {})
{
    const std::string bytes = outputOf("sox '" + file.string() + "' -t f32 - remix 1 " + effects);
    const auto* sound = reinterpret_cast<const float*>(bytes.data());
    const double next = 2 * std::cos(2 * std::numbers::pi * frequency / 44100);
    double click = 0;
    for (size_t i = 2; i < bytes.size() / sizeof(float); ++i)
        click = std::max(click, std::abs(sound[i] - next * sound[i - 1] + sound[i - 2]));
    return click;
}
