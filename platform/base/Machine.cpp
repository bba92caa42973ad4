/*
 * Asks the kernel anew at each call and keeps nothing, with a default where a source cannot be
 * read.
 */
#include "platform/base/Machine.h"

#include <malloc.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <set>
#include <string>
#include <utility>

namespace {

int readNumber(const std::string& path, int fallback)
{
    int number = fallback;
    // A missing or empty file leaves the number untouched, so the fallback stands.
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
        // Core numbers can repeat in another package, so only the pair identifies a core. Four
        // cores with two threads each give 8 CPUs but 4 pairs. Without a readable core number,
        // each CPU counts as its own core.
        cores.emplace(readNumber(topology + "physical_package_id", 0), readNumber(topology + "core_id", cpu));
    }
    return { std::max(int(cores.size()), 1), std::max(CPU_COUNT(&usable), 1) };
}

std::string machineModel()
{
    for (const char* path : { "/sys/class/dmi/id/product_name", "/proc/device-tree/model" }) {
        std::ifstream file(path);
        // Device tree texts end with a zero byte, the other file with a line end: this handles
        // both.
        if (std::string model; std::getline(file, model, '\0') && !model.empty())
            return model.substr(0, model.find('\n'));
    }
    return {};
}

uint64_t availableMemory()
{
    std::ifstream file("/proc/meminfo");
    uint64_t kilobytes = 0;
    for (std::string word; file >> word;) {
        if (word == "MemAvailable:" && file >> kilobytes)
            break;
    }
    return kilobytes * 1024;
}

uint64_t residentMemory()
{
    std::ifstream file("/proc/self/statm");
    uint64_t all = 0, resident = 0;
    // The table counts pages. If it is unreadable, the heap's allocated bytes stand in.
    if (file >> all >> resident)
        return resident * uint64_t(sysconf(_SC_PAGESIZE));
    return mallinfo2().uordblks;
}
