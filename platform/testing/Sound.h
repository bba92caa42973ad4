// What sox hears in one channel of an audio file.
#pragma once

#include <cstdio>
#include <filesystem>
#include <string>

struct Sound {
    int frames = 0;
    double frequency = 0;
    double peak = 0;
};

// All values stay 0 when sox cannot read the file. Channels count from 1. `effects` are sox's own, such as "trim 1 2"
// for two seconds from 1 on.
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
