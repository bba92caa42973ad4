// The window of a loop browser. It floats before the window of the program that is its parent; what it does not use of
// the keyboard is that one's. Main thread only.
#pragma once

#include <QWidget>

class LBProPanel : public QWidget {
    Q_OBJECT
public:
    LBProPanel() : QWidget(nullptr, Qt::Tool) {}

signals:
    void closed();  // or hidden by the program

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void hideEvent(QHideEvent* event) override;
};
