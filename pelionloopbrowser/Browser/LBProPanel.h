// The window of a loop browser. It floats above the host program's window, its parent, and passes unused key presses to
// it. Main thread only.
#pragma once

#include <QWidget>

class LBProPanel : public QWidget {
    Q_OBJECT
public:
    LBProPanel() : QWidget(nullptr, Qt::Tool) {}

signals:
    void closed();  // also emitted when the host hides the window

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void hideEvent(QHideEvent* event) override;
};
