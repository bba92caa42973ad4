// A window manager on the test's private screen, for behaviour that needs one: full screen, minimising, frames, and
// returning the focus when a dialog closes.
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
    // Returns when the window manager is ready. It grabs no keyboard shortcuts and has no animations.
    WindowManager();

private:
    TemporaryFolder m_folder;
    std::optional<BackgroundCommand> m_openbox;
};

}  // namespace platform_testing
