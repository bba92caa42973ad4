// Stepping through the settings of a plug-in or a channel strip.
#pragma once

#include <algorithm>
#include <utility>

#include "platform/base/Clock.h"

// Loads the setting before (-1) or after (1) the current one, wrapping around. Settings that `load` rejects are
// skipped, but only for a second: in a shared folder, somebody else can have put thousands of large ones. The next call
// then goes on from there. False if none could be loaded. Main thread only.
template <class Paths>
bool loadNeighbourSetting(const Paths& paths, const typename Paths::value_type& current, int step, const auto& load)
{
    using Path = typename Paths::value_type;
    struct Search {
        Path current;
        int step = 0;
        Path reached;
    };
    static Search unfinished;
    constexpr uint64_t patience = 1'000'000;
    const uint64_t start = microsecondsNow();
    const auto count = std::ssize(paths);
    const auto before = std::exchange(unfinished, {});
    const bool goesOn = before.step == step && before.current == current;
    auto index = std::ranges::find(paths, goesOn ? before.reached : current) - paths.begin();
    if (index == count && step > 0)
        index = -1;
    for (auto tried = 0; tried < count; ++tried) {
        index = (index + step + count) % count;
        const Path& path = paths.begin()[index];
        if (load(path))
            return true;
        if (microsecondsNow() - start >= patience) {
            unfinished = {current, step, path};
            return false;
        }
    }
    return false;
}
