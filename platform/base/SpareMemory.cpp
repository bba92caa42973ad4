#include "platform/base/SpareMemory.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "platform/base/Machine.h"

namespace {

std::atomic<bool> g_isNoneSpare = false;

}  // namespace

bool hasSpareMemory(int64_t bytes, int64_t partLeft)
{
    if (g_isNoneSpare)
        return false;
    // Asking the system takes as long as loading a short sample. So a part of what is spare is given without asking.
    constexpr int64_t leastUnasked = 64 << 20, mostUnasked = 1 << 30;
    static std::atomic<int64_t> unasked = 0;
    if ((unasked -= bytes) >= 0)
        return true;
    static const int64_t memory = int64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    const auto available = int64_t(availableMemory());
    const bool isSpare =
        available == 0 || available - bytes >= memory / partLeft || int64_t(residentMemory()) + bytes < memory / 4;
    unasked = isSpare ? std::clamp((available - bytes - memory / 8) / 4, leastUnasked, mostUnasked) : 0;
    return isSpare;
}

NoSpareMemory::NoSpareMemory() { g_isNoneSpare = true; }
NoSpareMemory::~NoSpareMemory() { g_isNoneSpare = false; }
