// The piano of the keyboard window, played with the mouse as it moves on the screen.
#include <gtest/gtest.h>

#include <QMenu>
#include <QScrollArea>
#include <QScrollBar>
#include <mutex>

#include "corvina/Source/Engine/WsMIDILayer.h"
#include "corvina/Source/Keyboard/WsNewKeyboardView.h"
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"
#include "platform/jack/JackClient.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace {

struct Piano : testing::Test {
    Piano()
    {
        WsMIDIStartup(jack);
        WsMIDIRegisterInputActivityHandler(nullptr, [this](WsMIDIPortReference port, const CEv& event) {
            const std::lock_guard guard(lock);
            played += QString("%1%2 ").arg(event.status < 0x90 ? "-" : port == WsMIDIPortReference::all() ? "+" : "?")
                          .arg(event.data1);
        });
        controller.openKeyboard(nullptr);
        EXPECT_TRUE(QTest::qWaitForWindowExposed(controller.window()));
    }
    ~Piano() override
    {
        controller.closeKeyboard();
        WsMIDIShutdown();
    }

    QPoint pointOf(int note) const { return piano.rectOfKeyWithNum(note).toRect().center() + QPoint(0, 10); }

    // What has been played, once it is that.
    QString heard(const QString& expected)
    {
        QString heard;
        within(patience, [&] {
            const std::lock_guard guard(lock);
            heard = played.trimmed();
            return heard == expected;
        });
        return heard;
    }

    JackClient jack {"Corvina", "no server"};
    std::mutex lock;
    QString played;
    WsNewKeyboardWindowController controller;
    WsNewKeyboardView& piano = *controller.keyboardView();
    Mouse mouse {piano};
};

TEST_F(Piano, hasTheKeysOfAPiano)
{
    EXPECT_EQ(piano.keyHitTest({0, 40}), 0);
    EXPECT_EQ(piano.keyHitTest({piano.width() - 1.0, 40}), 127);
    EXPECT_EQ(piano.keyHitTest({40, 0}), -1);
    int white = 0;
    for (int note = 0; note < 128; ++note) {
        const auto rect = piano.rectOfKeyWithNum(note);
        EXPECT_EQ(piano.keyHitTest({rect.center().x(), rect.bottom() - 1}), note);
        white += rect.height() > 40;
        EXPECT_TRUE(!note || rect.center().x() > piano.rectOfKeyWithNum(note - 1).center().x()) << note;
    }
    EXPECT_EQ(white, WsNewKeyboardView::numWhiteKeys);
}

TEST_F(Piano, playsOneKeyAfterAnotherWhereTheMouseIsDragged)
{
    mouse.press(pointOf(60));
    mouse.move(pointOf(60) + QPoint(1, 1));
    EXPECT_TRUE(isUpToDate(*controller.window()));
    mouse.move(pointOf(62));
    mouse.move(pointOf(62) + QPoint(0, 300));
    mouse.move(pointOf(62));
    mouse.release(pointOf(62));
    EXPECT_EQ(heard("+60 -60 +62 -62 +62 -62"), "+60 -60 +62 -62 +62 -62");
    EXPECT_TRUE(isUpToDate(*controller.window()));
}

TEST_F(Piano, letsGoWhenAMenuTakesTheRelease)
{
    QMenu menu;
    menu.addAction("Anything");
    mouse.press(pointOf(61));
    menu.popup({0, 300});
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&menu));
    QTest::mouseRelease(menu.windowHandle(), Qt::LeftButton, {}, {5, 5});
    EXPECT_EQ(heard("+61 -61"), "+61 -61");
}

TEST_F(Piano, letsGoWhenItsWindowCloses)
{
    piano.setKeyState(true, 60, 100);
    piano.setKeyState(true, 60, 100);
    controller.closeKeyboard();
    EXPECT_EQ(heard("+60 +60 -60 -60"), "+60 +60 -60 -60");
}

}  // namespace
