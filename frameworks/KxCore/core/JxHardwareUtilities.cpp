/*
 * Reports properties of the build target and the running system, asking anew at each call.
 */
#include "frameworks/KxCore/core/JxHardwareUtilities.h"

#include <sched.h>
#include <unistd.h>

JxHardwareUtilities::CpuType JxHardwareUtilities::machineCpuType()
{
#if defined(__powerpc__)
    return PowerPC;
#elif defined(__aarch64__) || defined(__arm__)
    return Arm;
#else
    return Intel;
#endif
}

int JxHardwareUtilities::cpuCount()
{
    cpu_set_t usable;
    CPU_ZERO(&usable);
    // Counts the calling thread's affinity mask: bound to 4 of 16 processors, it gets 4.
    return sched_getaffinity(0, sizeof usable, &usable) == 0 ? CPU_COUNT(&usable) : 1;
}

uint64_t JxHardwareUtilities::memorySize()
{
    // Widened before multiplying, as the product may not fit a 32-bit long.
    return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
}
