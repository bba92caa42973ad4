// Stepping through the settings of a plug-in or a channel strip.
#pragma once

#include <algorithm>

#include "platform/base/Clock.h"

// Loads the setting before (-1) or after (1) the current one, wrapping around. Settings that `load` rejects are
// skipped, but only for a second: in a shared folder, somebody else can have put thousands of large ones. False if none
// could be loaded.
template <class Paths>
bool loadNeighbourSetting(const Paths& paths, const typename Paths::value_type& current, int step, const auto& load)
{
    constexpr uint64_t patience = 1'000'000;
    const uint64_t start = microsecondsNow();
    const auto count = std::ssize(paths);
    auto index = std::ranges::find(paths, current) - paths.begin();
    if (index == count && step > 0)
        index = -1;
    for (auto tried = 0; tried < count && microsecondsNow() - start < patience; ++tried) {
        index = (index + step + count) % count;
        if (load(paths.begin()[index]))
            return true;
    }
    return false;
}
