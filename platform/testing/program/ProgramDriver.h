// Runs a real program and operates it like a user: with mouse and key events of the window system, under a window
// manager, in an empty home folder. Controls are found by their accessible names (Controls.h), so tests still work
// after the layout has changed.
//
//     program.start();
//     program.click({"Patch List", "Warm Pad"});
//     program.drag("Volume", {0, 60});
//     program.choose({"File", "Save As…"});
//     EXPECT_TRUE(program.shows("Cancel"));
//
// An action waits until its control is visible, enabled and not moving, and returns when the program's main thread has
// processed the input. If that times out, it throws an exception that lists what the program shows.
//
// Views that draw their own parts, including OpenGL windows, should expose them as children of their
// QAccessibleInterface, as CellView does. For others, use Control::at().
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

    // ---- Starting and quitting. The home folder is kept between runs. ----

    // The home folder, which also contains its settings and data, and is its working directory.
    const TemporaryFolder& home() const { return m_home; }
    void setEnvironment(const QString& variable, const QString& value);

    // Returns when one of its windows has the keyboard focus.
    void start(const QStringList& arguments = {});
    // Presses Ctrl+Q, and returns what waitForExit() does.
    int quit();
    // Returns the exit code; -1 if it crashes or does not exit.
    int waitForExit();
    void kill();
    qint64 processId() const { return m_process.processId(); }

    // ---- Looking ----

    // Returns an object whose children are the program's windows, front window first.
    ShownControl look();
    // Title of the front window; empty if there is none.
    QString title();
    // Waits for the control.
    ShownControl find(const Control& control);
    // The pixels of the screen where the control is.
    QImage pictureOf(const Control& control);

    // These wait for their condition. A failure message lists what is shown instead.
    testing::AssertionResult shows(const Control& control);
    testing::AssertionResult showsNo(const Control& control);
    testing::AssertionResult showsValue(const Control& control, const QString& value);
    testing::AssertionResult showsTitle(const QString& title);
    testing::AssertionResult showsThat(const std::function<bool(const ShownControl& windows)>& condition);

    // ---- Acting ----

    // Presses keys in sequence, named as in xdotool: "ctrl+shift+s", "Tab Return".
    void press(const QString& keys);
    void type(const QString& text);

    // `modifiers` are held during the click: "ctrl", "ctrl+shift".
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
