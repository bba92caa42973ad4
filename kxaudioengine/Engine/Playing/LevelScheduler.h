// Schedules the process levels as the device advances. Levels 0 to 6 run ahead of the device on their own threads; each
// may advance as far as the level below it. Level 7 processes its block directly in this call, just before the device
// needs it. Only used on the device's thread.
#pragma once

#include <functional>

#include "kxaudioengine/Engine/EngineParts.h"

inline namespace kxaudioengine {

class LevelScheduler {
public:
    struct Levels {
        std::function<void(eProcessLevel)> process;  // processes the next block synchronously
        std::function<bool(eProcessLevel)> wake;     // wakes the level's thread to process it; false if there is none
        std::function<void(eProcessLevel)> skip;     // skips the next block
    };
    LevelScheduler(EngineParts& parts, Levels levels) : m_parts(parts), m_levels(std::move(levels)) {}

    // Call it when the device has played up to `position`. Returns false if level 7 could not process its block because
    // lower levels are late: the block is lost.
    bool run(const RoutingPlan& plan, Position position);
    // While a plug-in stretches time, level 7 processes one block in each device period, independent of the other
    // levels.
    void runLiveLevel() { m_levels.process(kDeviceLevel); }

private:
    bool runsHere(const RoutingPlan& plan, size_t level) const;
    void schedule(size_t level);
    // Counts blocks that are not ready, and reports the first of several consecutive ones. Returns whether the block is
    // lost.
    bool loses(bool isReady);

    EngineParts& m_parts;
    Levels m_levels;
    bool m_isLosing = false;  // so that consecutive lost blocks are reported once
};

}  // namespace kxaudioengine
