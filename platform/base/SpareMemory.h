// Keeps the program from filling the machine's memory, whatever a concert asks for: a file of a few kilobytes can name
// gigabytes of silence, or thousands of plug-ins. Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>

// Whether there is memory for so many more bytes. Ask this before loading what a file decides the amount of. Returns
// false if less than a part of the machine's memory would be left, and this program already uses a quarter of it.
// `partLeft` is the part's denominator: samples leave an eighth, so that the concert's plug-ins can still be loaded.
bool hasSpareMemory(int64_t bytes, int64_t partLeft = 16);

// For tests: there is no spare memory while this exists.
class NoSpareMemory {
public:
    NoSpareMemory();
    ~NoSpareMemory();
    NoSpareMemory(const NoSpareMemory&) = delete;
    NoSpareMemory& operator=(const NoSpareMemory&) = delete;
};
