/*
 * Checks that a child process named tallyman runs while a concert loads in Edit mode, and is gone
 * in Perform and full-screen mode or once loading reaches 100 percent. Progress is simulated by
 * calling the document's startupText callback.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"

namespace {

using LoadingBars = PlayedConcert;

TEST_F(LoadingBars, LeaveTheStageClearWhileItIsPlayed)
{
    document.showWindows();
    auto& window = *document.mainWindowController();
    const auto load = [&](double percent) { document.pelionDocument()->callbacks.startupText({percent, "Piano"}); };
    const auto isShown = [] { return !outputOf("pgrep -x tallyman -P " + std::to_string(getpid())).empty(); };
    for (const auto mode : {WsWindowMode::Perform, WsWindowMode::FullScreen}) {
        window.setWindowMode(WsWindowMode::Edit);
        load(50);
        EXPECT_TRUE(eventually(isShown));
        window.setWindowMode(mode);
        ASSERT_EQ(window.windowMode(), mode);
        load(60);
        EXPECT_TRUE(eventually([&] { return !isShown(); }));
        // Each poll reports progress again, so a bar that a later report brought back would be
        // noticed too.
        const auto staysClear = [&] {
            load(70);
            return !isShown();
        };
        EXPECT_TRUE(staysTrue(staysClear, std::chrono::milliseconds(1500)));
    }
    window.setWindowMode(WsWindowMode::Edit);
    load(80);
    EXPECT_TRUE(eventually(isShown));
    load(100);
    EXPECT_TRUE(eventually([&] { return !isShown(); }));
}

}  // namespace
