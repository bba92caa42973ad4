// The panel with the progress bars. It floats above other windows without taking the keyboard focus, until the user
// clicks on it or activate() is called. It can be dragged anywhere.
//
// Coordinates are those of the client: x to the right, y upwards from the bottom of the main screen.
#pragma once

#include <QFrame>
#include <functional>

class TallymanWindow : public QFrame {
public:
    // Creates the window hidden, in the centre of the main screen.
    TallymanWindow();

    void setContentView(QWidget* view);
    // Keeps the upper edge in place.
    void setContentHeight(int height);
    // Positions outside of all screens are ignored.
    void moveLeftEdgeTo(double x);
    void moveLowerEdgeTo(double y);
    // Brings the window to the front and gives it the keyboard focus.
    void activate();

    // Called after the user has moved the window, with the position of its upper left corner.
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
