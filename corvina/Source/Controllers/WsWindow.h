// The main window of a concert. It stands where it stood when the concert was saved, but never off the screen. Main
// thread only.
#pragma once

#include <QMainWindow>

class WsDocument;

class WsWindow : public QMainWindow {
    Q_OBJECT
public:
    WsWindow() = default;

    // Puts the window where the concert was last shown, or fills the screen.
    void correctWindowFrame(const WsDocument& document);
    // Keeps its place in the concert.
    void storeWindowFrame(WsDocument& document) const;
    // The part of the visible area that a window with that frame gets.
    static QRect correctedFrame(QRect frame, QRect visible);

    // None: Qt's would offer to hide the tool bar, and Panic with it.
    QMenu* createPopupMenu() override { return nullptr; }

protected:
    // What no pane has taken. While a concert is performed, the keys that pedals and page turners send step through the
    // patches. Space starts and stops the transport, and Escape brings the window back from full screen.
    void keyPressEvent(QKeyEvent* event) override;
};
