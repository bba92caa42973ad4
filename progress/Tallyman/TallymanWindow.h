// The panel with the progress bars. It floats above other windows without taking the keyboard focus, until the user
// clicks on it or activate() is called. It can be dragged anywhere.
//
// Coordinates are those of the client: x to the right, y upwards from the bottom of the main screen.
#pragma once

#include <QFrame>
#include <functional>

class TallymanWindow : public QFrame {
public:
    // In the middle of the main screen, and hidden.
    TallymanWindow();

    void setContentView(QWidget* view);
    // Keeps the upper edge where it is.
    void setContentHeight(int height);
    // Positions outside of all screens are ignored.
    void moveLeftEdgeTo(double x);
    void moveLowerEdgeTo(double y);
    // In front of all, with the keyboard.
    void activate();

    // Called with the place of the upper left corner when the user has moved it.
    std::function<void(QPointF place)> didMove;

protected:
    void showEvent(QShowEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void moveEvent(QMoveEvent* event) override;

private:
    void positionWindow();
    void place(QPoint upperLeft);
    void setTakesKeyboard(bool doesTake);
    void cancelOperation();

    QList<QPoint> m_placedAt;  // positions set by the program, to recognise delayed move events for them
};
