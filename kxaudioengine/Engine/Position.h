// Positions on the engine's timeline. Interfaces use them truncated to 32 bits.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/base/WrappedPosition.h"

inline namespace kxaudioengine {

// In frames since the start of the engine. 64 bits, so it never wraps around.
using Position = int64_t;

// Returns the offset of a position, which may be negative, in its block, if all blocks have this length.
constexpr Long offsetInBlock(Position position, Position length) { return Long((position % length + length) % length); }

// Converts a position for MidiRegion::time. The position that equals kAtOnce is increased by 1.
constexpr Long eventTime(Position position) { return wrapped(position) == kAtOnce ? kAtOnce + 1 : wrapped(position); }

// Returns how many frames after `position` an event with this MidiRegion::time is due; negative if it is overdue.
constexpr Long framesUntil(Long eventTime, Long position)
{
    return eventTime == kAtOnce ? 0 : framesBetween(position, eventTime);
}

}  // namespace kxaudioengine
