// How many times longer a test of speed may take in this build: sanitizers slow everything down.
#pragma once

#include "platform/base/Sanitizers.h"

#if CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER
constexpr int slowness = 20;
#else
constexpr int slowness = 1;
#endif
