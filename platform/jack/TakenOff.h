// For how long a client remembers a connection that was taken off: the port at its other end may be about to disappear,
// and is then connected again when it returns.
#pragma once

#include <cstdint>
#include <optional>

// Times are in microseconds. On a machine under full load, the port has been seen to follow after half a second.
constexpr uint64_t takenOffMemory = 1'000'000;

inline bool isForgotten(const std::optional<uint64_t>& takenOff, uint64_t now)
{
    return takenOff && *takenOff + takenOffMemory < now;
}
