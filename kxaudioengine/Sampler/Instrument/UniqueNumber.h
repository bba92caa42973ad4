// Names for things that come and go at the same addresses.
#pragma once

#include <atomic>

#include "kxaudioengine/Engine/EngineTypes.h"

// A number above 0 that this process has not given out before. Thread-safe.
inline Long uniqueNumber()
{
    static std::atomic<Long> last = 0;
    return ++last;
}
