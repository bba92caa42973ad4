// What machine the program runs on. Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>

class JxHardwareUtilities {
public:
    enum CpuType { Intel = 7, Arm = 12, PowerPC = 18 };
    static CpuType machineCpuType();

    // The number of processors that the program may use, which are hardware threads.
    static int cpuCount();

    // The machine's memory in bytes.
    static uint64_t memorySize();
};
