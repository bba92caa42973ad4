// Facts about the machine. Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>
#include <string>

// The CPU cores that the program may use, and their hardware threads. Both at least 1.
struct Processors {
    int cores = 1;
    int threads = 1;
};
Processors processors();

// The manufacturer's model name; empty if unknown.
std::string machineModel();

// Memory in bytes: what is still available to programs, and what this program uses.
uint64_t availableMemory();
uint64_t residentMemory();
