// Runs a real program and works it as its user does: with the mouse and keys of the window system, under a window
// manager, in a home folder that has never seen it. Controls are found by their accessible names (Controls.h), so a
// test goes on working when the window is laid out anew.
//
//     program.start();
//     program.click({"Patch List", "Warm Pad"});
//     program.drag("Volume", {0, 60});
//     program.choose({"File", "Save As…"});
//     EXPECT_TRUE(program.shows("Cancel"));
//
// An action waits until its control is there, enabled and at rest, and returns when the program's main thread has
// handled the input. One that cannot be done ends the test with an exception that lists what the program shows.
//
// A view that draws its own parts, an OpenGL window too, makes them known as children of its QAccessibleInterface, as
// CellView does. Until then Control::at() reaches into it.
#pragma once

#include <gtest/gtest.h>

#include <QImage>
#include <QProcess>
#include <functional>

#include "platform/testing/TemporaryFolder.h"
#include "platform/testing/WindowManager.h"
#include "platform/testing/program/Controls.h"

class ProgramDriver {
public:
    explicit ProgramDriver(const QString& path);
    // Kills the program if it still runs.
    ~ProgramDriver();

    // ---- Its life. It can be started again, and finds its home as it left it. ----

    // Also its folder for settings and data, and its working folder.
    const TemporaryFolder& home() const { return m_home; }
    void setEnvironment(const QString& variable, const QString& value);

    // Returns when some window of it takes keys.
    void start(const QStringList& arguments = {});
    // Presses Ctrl+Q, and returns what waitForExit() does.
    int quit();
    // The exit code; -1 when it crashes or does not end.
    int waitForExit();
    void kill();
    qint64 processId() const { return m_process.processId(); }

    // ---- Looking ----

    // Its windows, the front one first, as the children of what is returned.
    ShownControl look();
    // That of the front window; empty when there is none.
    QString title();
    // Waits for the control.
    ShownControl find(const Control& control);
    // The pixels of the screen where the control is.
    QImage pictureOf(const Control& control);

    // These wait, and tell what is shown instead when they fail.
    testing::AssertionResult shows(const Control& control);
    testing::AssertionResult showsNo(const Control& control);
    testing::AssertionResult showsValue(const Control& control, const QString& value);
    testing::AssertionResult showsTitle(const QString& title);
    testing::AssertionResult showsThat(const std::function<bool(const ShownControl& windows)>& condition);

    // ---- Acting ----

    // Keys as xdotool names them, one after the other: "ctrl+shift+s", "Tab Return".
    void press(const QString& keys);
    void type(const QString& text);

    // `modifiers` are held meanwhile: "ctrl", "ctrl+shift".
    void click(const Control& control, const QString& modifiers = {});
    void doubleClick(const Control& control);
    void rightClick(const Control& control);
    // Clicks a menu of the menu bar, or any control that opens one, and then its items.
    void choose(const QStringList& path);

    void drag(const Control& control, QPoint distance);
    void dragTo(const Control& control, const Control& target);
    // The steps of a drag, for tests that look or listen while the button is down.
    void mouseDown(const Control& control);
    void moveMouseBy(QPoint distance);
    void mouseUp();

private:
    std::optional<QJsonObject> ask();
    void require(const testing::AssertionResult& result, const std::string& what) const;
    void waitUntilItTakesKeys();
    QPoint pointOf(const Control& control);
    void moveMouseTo(const Control& control);
    void sendInput(const QStringList& arguments);
    void sendClicks(int count, const QStringList& arguments);

    const WindowManager m_desktop;
    const TemporaryFolder m_home;
    const QString m_socket;
    QProcess m_process;
    QPoint m_pointer;
};
