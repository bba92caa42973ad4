// What machine the program runs on. Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>

class JxHardwareUtilities {
public:
    enum CpuType { Intel = 7, Arm = 12, PowerPC = 18 };
    static CpuType machineCpuType();

    // The processors that the program may use: all of them, and only one of those that share a core.
    static int cpuCount();
    static int physicalCpuCount();

    // The machine's memory in bytes.
    static uint64_t memorySize();
};
