/*
 * Compares the signal paths of the running plan with those of the next one and swaps the plans
 * between two fades. pathsOf() flattens a plan into a sorted list, and without() subtracts one
 * list from another. changePlan() marks the volumes of vanishing paths as leaving, lets
 * waitForFade() wait until they are silent or time is up, then starts the new paths at zero and
 * publishes. The plans only point to the volumes, so a volume can serve a path in both.
 */
#include "kxaudioengine/Engine/Routing/PlanChange.h"

#include <algorithm>
#include <tuple>

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/Clock.h"

namespace {

// A path from a stream to a destination, or from an output to the device.
struct Path {
    MDVolume* volume = nullptr;
    const MDStream* first = nullptr;
    const MDStream* second = nullptr;
    const MDDelayLine* delay = nullptr;
    const MDPlug* pan = nullptr;
    const ChannelMemory* source = nullptr;  // of an aux
    uint64_t outputsElsewhere = 0;          // of an instrument: see PlannedPlug
    TChannelMode mode {};
    Long delayOffset = 0;  // in a feedback loop
    bool postPan = false;

    // Any differing member makes a different path, so a send that merely gets another delay line
    // fades out and in again.
    auto operator<=>(const Path&) const = default;
};

std::vector<Path> pathsOf(const RoutingPlan& plan)
{
    std::vector<Path> paths;
    for (const auto& level : plan.levels) {
        for (const PlannedStream* planned : level) {
            if (planned->kind == kOutputStream)
                paths.push_back({ .volume = &planned->stream->mainOutput().volume, .delay = planned->alignment });
            const auto& chain = planned->chain;
            const bool hasInstrument = !chain.empty() && chain.front().plug->isGenerator;
            for (const auto& way : planned->destinations) {
                paths.push_back({.volume = way.volume,
                    .first = way.first->stream,
                    .second = way.second->stream,
                    .delay = way.delay,
                    .pan = planned->panPlug,
                    .source = planned->kind == kAuxStream ? planned->memory : nullptr,
                    .outputsElsewhere = hasInstrument ? chain.front().extraOutputExclude : 0,
                    .mode = planned->channelMode,
                    .delayOffset = planned->delayOffset,
                    .postPan = way.postPan});
            }
        }
    }
    // set_difference() in without() needs both lists sorted by the same comparison.
    std::sort(paths.begin(), paths.end());
    return paths;
}

std::vector<Path> without(const std::vector<Path>& paths, const std::vector<Path>& others)
{
    std::vector<Path> rest;
    std::set_difference(paths.begin(), paths.end(), others.begin(), others.end(), std::back_inserter(rest));
    return rest;
}

}  // namespace

void waitForFade(const EngineParts& parts, const std::function<bool()>& isDone)
{
    const auto& state = parts.state;
    if (state.runState == 0 || PublishedPlan::isPlaying())
        return;
    // With a ramp of 512 frames and blocks of 1024, this gives 2 * 512 + 8 * 1024 = 9216 frames,
    // or 192 ms at 48 kHz.
    const int64_t frames = 2 * int64_t(state.rampLength) + 8 * int64_t(parts.sizes.levelBlock[0]);
    const uint64_t end = microsecondsNow() + uint64_t(frames * 1'000'000 / std::max(state.sampleRate.get(), 1));
    while (!isDone() && microsecondsNow() < end)
        sleepMicroseconds(500);
}

void changePlan(EngineParts& parts, std::unique_ptr<const RoutingPlan> next)
{
    const auto before = pathsOf(parts.plan.get());
    const auto after = pathsOf(*next);
    const auto lost = without(before, after);
    for (const Path& path : lost)
        path.volume->isLeaving = true;
    waitForFade(parts, [&] {
        return std::none_of(lost.begin(), lost.end(), [](const Path& path) { return path.volume->isHeard(); });
    });

    // Must follow the fade, as a volume can be on a lost path and a new one, and precede
    // publishing, so that the first block of the new plan starts from silence.
    for (const Path& path : without(after, before))
        path.volume->startAt(0);
    parts.plan.publish(std::move(next));
    // Streams may have new plug-ins that play without an event.
    for (const auto& planned : parts.plan.get().streams)
        planned.stream->isWaiting = false;
    parts.state.countChange();
    // Cleared only after publishing; before that, the old plan could fade these paths in again.
    for (const Path& path : lost)
        path.volume->isLeaving = false;
}
