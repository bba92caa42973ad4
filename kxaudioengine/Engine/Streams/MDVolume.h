// The volume of one path from a stream to a destination: what the host asked for, what the path has reached, and the
// changes that wait for their time.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Handoff/EventCells.h"
#include "kxaudioengine/Engine/Playing/SmoothGain.h"

// Levels below 128 are 7-bit values; 90 is unity gain, as is 90 << 24.
constexpr Long fullLevel(Long level) { return level < 128 ? Long(uint32_t(level) << 24) : level; }

// The gain of a full level: 1 at kUnityLevel, growing with the square.
constexpr float gainOfLevel(Long level)
{
    const float part = float(level) / float(kUnityLevel);
    return part * part;
}

struct MDVolume {
    // The gains to reach. Set by the host, and by the real-time thread when a queued change is due.
    Relaxed<float> gainLeft = 0.0F;
    Relaxed<float> gainRight = 0.0F;
    void setLevels(Long left, Long right)
    {
        gainLeft = gainOfLevel(left);
        gainRight = gainOfLevel(right);
    }

    // What the host asked for.
    Relaxed<Long> levelLeft = 0;
    Relaxed<Long> levelRight = 0;

    EventCellQueue changes;

    // True while the path is to be taken away: it fades out, and stays silent until it is false again.
    Relaxed<bool> isLeaving = false;

    // What the path has reached, for each channel slot. Real-time thread.
    std::array<SmoothGain, kNumChannelSlots> reached;
    // The rest is for any thread. The next block starts at the gains above, or at `gain`.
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
    // Whether a signal comes through.
    bool isHeard() const
    {
        return std::any_of(reached.begin(), reached.end(), [](const auto& gain) { return gain.now() > 0; });
    }
};
