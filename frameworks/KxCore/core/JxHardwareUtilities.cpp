#include "frameworks/KxCore/core/JxHardwareUtilities.h"

#include <sched.h>
#include <unistd.h>

#include <fstream>
#include <set>
#include <string>
#include <vector>

namespace {

std::vector<int> usableCpus()
{
    cpu_set_t usable;
    CPU_ZERO(&usable);
    std::vector<int> cpus;
    if (sched_getaffinity(0, sizeof usable, &usable) != 0)
        return {0};
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
        if (CPU_ISSET(cpu, &usable))
            cpus.push_back(cpu);
    }
    return cpus;
}

// Returns the list of hardware threads on the same physical core, as the system formats it. Identifies the core.
std::string coreOf(int cpu)
{
    std::ifstream file("/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/topology/thread_siblings_list");
    std::string core;
    return std::getline(file, core) ? core : std::to_string(cpu);
}

}  // namespace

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

int JxHardwareUtilities::cpuCount() { return static_cast<int>(usableCpus().size()); }

int JxHardwareUtilities::physicalCpuCount()
{
    std::set<std::string> cores;
    for (const int cpu : usableCpus())
        cores.insert(coreOf(cpu));
    return static_cast<int>(cores.size());
}

uint64_t JxHardwareUtilities::memorySize()
{
    return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
}
