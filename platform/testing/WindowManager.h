// A window manager on the test's own screen, for what only happens with one: full screen, minimising, frames, and the
// keyboard going back to a window when its dialog closes.
//
//     const WindowManager desktop;
//     window.showFullScreen();
//     EXPECT_TRUE(eventually([&] { return window.size() == window.screen()->size(); }));
#pragma once

#include <optional>

#include "platform/testing/BackgroundCommand.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace platform_testing {

class WindowManager {
public:
    // Returns when it manages new windows. It takes no key combinations away from them, and animates nothing.
    WindowManager();

private:
    TemporaryFolder m_folder;
    std::optional<BackgroundCommand> m_openbox;
};

}  // namespace platform_testing
