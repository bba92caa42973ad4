// Tells where a test hangs. main.cpp calls it for the tests that CTest runs, a minute before their timeout.
#pragma once

#include <chrono>

// When the program still runs after that time, prints the stacks of all threads of it and of the programs that it has
// started. Needs gdb. Call it before there are other threads.
void printStacksAfter(std::chrono::seconds time);
