// The most memory that this process has taken so far.
#pragma once

#include <cstdint>

#include <sys/resource.h>

inline namespace platform_testing {

inline int64_t largestMegabytes()
{
    rusage usage {};
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

}  // namespace platform_testing
