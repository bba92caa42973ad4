// The background of the computer keyboard's picture and its details. Main thread only.
#pragma once

#include <QWidget>

class WsNewCapsLockKeyboardBackgroundView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

protected:
    void mousePressEvent(QMouseEvent*) override {}  // prevents dragging the window
    void paintEvent(QPaintEvent* event) override;
};
