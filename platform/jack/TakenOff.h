// For how long a client remembers a connection that was taken off: the port at its other end may be about to disappear,
// and is then connected again when it returns.
#pragma once

#include <cstdint>
#include <optional>

// Times are in microseconds.
inline bool isForgotten(const std::optional<uint64_t>& takenOff, uint64_t now)
{
    return takenOff && *takenOff + 300'000 < now;
}
