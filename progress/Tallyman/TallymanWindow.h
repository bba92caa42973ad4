// The panel with the progress bars. It floats above other windows and leaves the keyboard to them, until the user
// clicks on it or activate() is called. It can be dragged anywhere.
//
// Places are those of its client: x to the right, y upwards from the lower edge of the main screen.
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
    // To places that lie on no screen it does not go.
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

    QList<QPoint> m_placedAt;  // by the program, which may hear of it late
};
