// A private X server for the test program, so that other programs cannot cover its windows or take the keyboard focus.
// main() starts one for every test program with widgets; child processes find it in DISPLAY. To watch a test on your
// own screen, set CORVINA_TEST_ON_DESKTOP=1.
#pragma once

#include <sys/types.h>

inline namespace platform_testing {

class VirtualScreen {
public:
    // Returns when the server accepts clients. Throws std::runtime_error when it cannot be started.
    VirtualScreen();
    ~VirtualScreen();
    VirtualScreen(const VirtualScreen&) = delete;
    VirtualScreen& operator=(const VirtualScreen&) = delete;

private:
    pid_t m_process = 0;
};

}  // namespace platform_testing
