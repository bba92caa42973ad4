// Decides, as the device plays on, which process levels have to do their next block. Levels 0 to 6 run ahead of the
// device on threads of their own; a level may get as far as the one below it has come. Level 7 does its block here,
// just before the device needs it. For the device's thread.
#pragma once

#include <functional>

#include "kxaudioengine/Engine/EngineParts.h"

inline namespace kxaudioengine {

class LevelScheduler {
public:
    struct Levels {
        std::function<void(eProcessLevel)> process;  // does the next block at once
        std::function<bool(eProcessLevel)> wake;     // lets the level's thread do it; false when there is none
        std::function<void(eProcessLevel)> skip;     // leaves it out
    };
    LevelScheduler(EngineParts& parts, Levels levels) : m_parts(parts), m_levels(std::move(levels)) {}

    // To be called when the device has played up to `position`. False when level 7 could not do its block because the
    // levels before it are late: the block is lost.
    bool run(const RoutingPlan& plan, Position position);
    // While a plug-in stretches the time, level 7 does a block in each period of the device, wherever the others are.
    void runLiveLevel() { m_levels.process(kDeviceLevel); }

private:
    bool runsHere(const RoutingPlan& plan, size_t level) const;
    void schedule(size_t level);
    // Counts a block that is not ready, and reports the first of several in a row. Returns whether it is lost.
    bool loses(bool isReady);

    EngineParts& m_parts;
    Levels m_levels;
    bool m_isLosing = false;  // one report for blocks that are lost in a row
};

}  // namespace kxaudioengine
