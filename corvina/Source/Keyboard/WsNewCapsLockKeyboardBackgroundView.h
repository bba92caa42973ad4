// The ground on which the computer keyboard's picture and its details lie. Main thread only.
#pragma once

#include <QWidget>

class WsNewCapsLockKeyboardBackgroundView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

protected:
    void mousePressEvent(QMouseEvent*) override {}  // never a drag of the window
    void paintEvent(QPaintEvent* event) override;
};
