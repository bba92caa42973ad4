// The main window of a concert. It restores its saved position, but never outside the screen. Main thread only.
#pragma once

#include <QMainWindow>

class WsDocument;

class WsWindow : public QMainWindow {
    Q_OBJECT
public:
    WsWindow() = default;

    // Moves the window to the position that is saved in the concert, or fills the screen.
    void correctWindowFrame(const WsDocument& document);
    // Saves the window's position in the concert.
    void storeWindowFrame(WsDocument& document) const;
    // Call it when a screen was unplugged, or has another size. If the window was on it, the window manager may leave
    // only an edge in sight. A window that fills the screen returns when it is made smaller, as its former place may be
    // out of sight.
    void returnFromScreen(const QScreen* changed);
    // Limits the frame of a window to the visible area. Frames are without the title bar, which stays on the screen,
    // too.
    static QRect correctedFrame(QRect frame, QRect visible);
    // Also for a maximized window when the user makes it smaller again.
    static QRect largestFrame(QRect visible);

    // Disables Qt's menu, which could hide the tool bar, including Panic.
    QMenu* createPopupMenu() override { return nullptr; }

protected:
    // Handles keys that no pane has used. While a concert is performed, the keys of pedals and page turners step
    // through the patches. Space starts and stops the transport; Escape leaves full screen.
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void returnToScreen();

    bool m_returnsWhenSmaller = false;
};
