// Factor for time limits in tests: builds with sanitizers are slower.
#pragma once

#include "platform/base/Sanitizers.h"

#if CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER
constexpr int slowness = 20;
#else
constexpr int slowness = 1;
#endif
