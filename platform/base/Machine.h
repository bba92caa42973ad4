// Facts about the machine. From any thread but those that play.
#pragma once

#include <cstdint>
#include <string>

// Processor cores that the program may use, and the threads that they run side by side. At least 1.
struct Processors {
    int cores = 1;
    int threads = 1;
};
Processors processors();

// The maker's name for the machine's model; empty when it is not known.
std::string machineModel();

// Memory in bytes: what programs can still get, and what this one uses.
uint64_t availableMemory();
uint64_t residentMemory();
