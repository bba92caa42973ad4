// Positions on the engine's time line. Interfaces pass them on wrapped to 32 bits.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"
#include "platform/base/WrappedPosition.h"

inline namespace kxaudioengine {

// In frames, from the start of the engine. It never wraps.
using Position = int64_t;

// For MidiRegion::time. The one position that looks like kAtOnce becomes the next one.
constexpr Long eventTime(Position position) { return wrapped(position) == kAtOnce ? kAtOnce + 1 : wrapped(position); }

}  // namespace kxaudioengine
