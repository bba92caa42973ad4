// For tests that read damaged archives: objects that own each other are never freed.
#pragma once

#include "platform/base/Sanitizers.h"

#if CORVINA_ADDRESS_SANITIZER
#include <sanitizer/lsan_interface.h>
// What is allocated on this thread during its life is not reported as a leak.
using ExpectedLeaks = __lsan::ScopedDisabler;
#else
struct ExpectedLeaks {
    ExpectedLeaks() {}  // avoids the warning that it is unused
};
#endif
