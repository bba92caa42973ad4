// The files that Record has made, compared with what a listener has heard.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <vector>

#include "corvina/tests/Program/Listener.h"
#include "platform/testing/Command.h"

namespace stage {

inline std::vector<std::filesystem::path> recordedShows(const std::filesystem::path& home)
{
    std::vector<std::filesystem::path> found;
    std::error_code isMissing;
    for (const auto& file : std::filesystem::directory_iterator(home / "Music/Corvina", isMissing))
        found.push_back(file.path());
    std::ranges::sort(found);
    return found;
}

// The left side.
inline std::vector<float> samplesOf(const std::filesystem::path& file)
{
    const std::string raw = outputOf("sox '" + file.string() + "' -t f32 - remix 1");
    std::vector<float> samples(raw.size() / sizeof(float));
    std::memcpy(samples.data(), raw.data(), samples.size() * sizeof(float));
    return samples;
}

constexpr float lastBit = 1.0F / 8'388'608;

// The largest difference over all of `part`; 1 if `whole` does not contain it. On a busy machine, the outputs of a
// device come one after the other. The first one alone plays half of each side: `canBeHalf` allows that.
inline float difference(const std::vector<float>& part, const std::vector<float>& whole, bool canBeHalf = false)
{
    const auto distance = [=](float a, float b) {
        return canBeHalf ? std::min(std::abs(a - b), std::abs(a - b / 2)) : std::abs(a - b);
    };
    const auto isSame = [=](float inWhole, float inPart) { return distance(inPart, inWhole) <= lastBit; };
    const auto onset = std::ranges::find_if(part, [](float sample) { return std::abs(sample) > 0.01F; });
    if (part.end() - onset < rate / 10)
        return 1;
    const auto place = std::search(whole.begin(), whole.end(), onset, onset + rate / 10, isSame);
    const auto before = onset - part.begin();
    if (place == whole.end() || place - whole.begin() < before)
        return 1;
    const auto start = place - before;
    const auto count = std::min(part.end() - part.begin(), whole.end() - start);
    float most = 0;
    for (std::ptrdiff_t i = 0; i < count; ++i)
        most = std::max(most, distance(part[size_t(i)], start[i]));
    return most;
}

}  // namespace stage
