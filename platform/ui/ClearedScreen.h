// Keeps the program's other windows off a window that fills the screen, such as the stage during a performance. Main
// thread only.
//
//     m_clearedScreen = std::make_unique<ClearedScreen>(stage, [](const QWidget& other) { return other.isModal(); });
//     ClearedScreen::show(message);  // in place of message.show(), if no user action has led to it
#pragma once

#include <QPointer>
#include <functional>
#include <optional>
#include <vector>

class QScreen;
class QWidget;

class ClearedScreen {
public:
    // Hides all other windows on the stage's screen, except those for which `mayStay` returns true.
    ClearedScreen(QWidget& stage, const std::function<bool(const QWidget& window)>& mayStay);
    // Shows them again, unless the stage was closed.
    ~ClearedScreen();
    ClearedScreen(const ClearedScreen&) = delete;
    ClearedScreen& operator=(const ClearedScreen&) = delete;

    // Has the window stay above a stage that fills the screen later: something is silent until the user answers it.
    static void keepAbove(QWidget& window);
    // Shows the window. If it would cover a stage, it appears when that no longer fills the screen.
    static void show(QWidget& window);
    // Hides the window for good, also if it has not appeared yet.
    static void hide(QWidget& window);

private:
    struct Hidden {
        QPointer<QWidget> window;
        std::optional<QPoint> place;  // if it was visible before
    };
    void forget(const QWidget& window);

    QWidget& m_stage;
    std::vector<Hidden> m_hidden;
};
