// An X server of the test program's own, so that its windows are in front and have the keyboard whatever runs beside
// it. main() starts one for every test program that has widgets; the programs that a test starts find it in DISPLAY.
// To watch a test on your own screen, set CORVINA_TEST_ON_DESKTOP=1.
#pragma once

#include <sys/types.h>

inline namespace platform_testing {

class VirtualScreen {
public:
    // Returns when the server takes clients. Throws std::runtime_error when it cannot be started.
    VirtualScreen();
    ~VirtualScreen();
    VirtualScreen(const VirtualScreen&) = delete;
    VirtualScreen& operator=(const VirtualScreen&) = delete;

private:
    pid_t m_process = 0;
};

}  // namespace platform_testing
