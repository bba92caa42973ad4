// What sox hears in an audio file.
#pragma once

#include <cstdio>
#include <filesystem>
#include <string>

struct Sound {
    int samples = 0;  // of all channels
    double frequency = 0;
    double peak = 0;
};

// All values stay 0 when sox cannot read the file. `effects` are sox's own, such as "trim 1 2" for two seconds from 1 on.
inline Sound measureSound(const std::filesystem::path& file, const std::string& effects = {})
{
    Sound sound;
    const auto command = "sox '" + file.string() + "' -n " + effects + " stat 2>&1";
    auto* output = popen(command.c_str(), "r");
    char line[200];
    while (output && std::fgets(line, sizeof line, output)) {
        std::sscanf(line, "Samples read: %d", &sound.samples);
        std::sscanf(line, "Maximum amplitude: %lf", &sound.peak);
        std::sscanf(line, "Rough frequency: %lf", &sound.frequency);
    }
    if (output)
        pclose(output);
    return sound;
}
