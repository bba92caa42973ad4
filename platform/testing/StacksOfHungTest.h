// Shows where a test hangs. main.cpp sets it for tests run by CTest, to a minute before their timeout.
#pragma once

#include <chrono>

// If the program is still running after that time, prints the stacks of all its threads and of its child processes.
// Needs gdb. Call it before starting other threads.
void printStacksAfter(std::chrono::seconds time);
