// Ids for objects, as addresses can be reused.
#pragma once

#include <atomic>

#include "kxaudioengine/Engine/EngineTypes.h"

// Returns a positive number that is unique within the process. Thread-safe.
inline Long uniqueNumber()
{
    static std::atomic<Long> last = 0;
    return ++last;
}
