// The volume of one path from a stream to a destination: target, current gain, and scheduled changes.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Handoff/EventCells.h"
#include "kxaudioengine/Engine/Playing/SmoothGain.h"

// Levels below 128 are 7-bit values; 90 is unity gain, as is 90 << 24.
constexpr Long fullLevel(Long level) { return level < 128 ? Long(uint32_t(level) << 24) : level; }

// The linear gain of a full level: 1 at kUnityLevel, proportional to the square of the level.
constexpr float gainOfLevel(Long level)
{
    const float part = float(level) / float(kUnityLevel);
    return part * part;
}

struct MDVolume {
    // Target gains. Set by the host, and by the real-time thread when a scheduled change is due.
    Relaxed<float> gainLeft = 0.0F;
    Relaxed<float> gainRight = 0.0F;
    void setLevels(Long left, Long right)
    {
        gainLeft = gainOfLevel(left);
        gainRight = gainOfLevel(right);
    }

    // The levels that the host has set.
    Relaxed<Long> levelLeft = 0;
    Relaxed<Long> levelRight = 0;

    EventCellQueue changes;

    // True while the path is being removed: it fades out and stays silent.
    Relaxed<bool> isLeaving = false;

    // Current gain of each channel slot. Real-time thread.
    std::array<SmoothGain, kNumChannelSlots> reached;
    // The rest is thread-safe. Resets the ramps: the next block starts at the target gains, or at `gain`.
    void startAnew()
    {
        for (auto& gain : reached)
            gain.startAnew();
    }
    void startAt(float start)
    {
        for (auto& gain : reached)
            gain.startAt(start);
    }
    // Whether the gain is above 0.
    bool isHeard() const
    {
        return std::any_of(reached.begin(), reached.end(), [](const auto& gain) { return gain.now() > 0; });
    }
};
