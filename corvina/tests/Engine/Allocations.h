// How often the calling thread has allocated. The operator new of Parts.cpp counts it, except under the sanitizers.
#pragma once

#include <cstddef>

inline thread_local size_t g_allocations = 0;
