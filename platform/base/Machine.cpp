#include "platform/base/Machine.h"

#include <sched.h>

#include <algorithm>
#include <fstream>
#include <set>
#include <string>
#include <utility>

namespace {

int readNumber(const std::string& path, int fallback)
{
    int number = fallback;
    std::ifstream(path) >> number;
    return number;
}

}  // namespace

Processors processors()
{
    cpu_set_t usable;
    CPU_ZERO(&usable);
    if (sched_getaffinity(0, sizeof usable, &usable) != 0)
        return {};
    std::set<std::pair<int, int>> cores;
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
        if (!CPU_ISSET(cpu, &usable))
            continue;
        const auto topology = "/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/topology/";
        cores.emplace(readNumber(topology + "physical_package_id", 0), readNumber(topology + "core_id", cpu));
    }
    return { std::max(int(cores.size()), 1), std::max(CPU_COUNT(&usable), 1) };
}
