// Host times, which MIDI events and the engine carry, are readings of one clock that counts nanoseconds. Code that
// turns them into a duration says so here.
#pragma once

#include <cstdint>

#include "platform/base/Clock.h"

inline uint64_t hostTimeNow() { return nanosecondsNow(); }

constexpr double nanosecondsOfHostTime(uint64_t hostTime) { return static_cast<double>(hostTime); }
