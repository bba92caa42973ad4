// A still picture of a window that lies over it and moves with it, until it fades out. It deletes itself when it
// closes, and goes with that window. Main thread only.
#pragma once

#include <QPixmap>
#include <QTimer>
#include <QWidget>

class WsTransitionWindow : public QWidget {
    Q_OBJECT
public:
    // Takes the picture now; it is seen after show().
    explicit WsTransitionWindow(QWidget& window);

    // In steps of a quarter, and closes after the last.
    void fadeOut();
    void updateFade();

signals:
    void closed();

protected:
    bool eventFilter(QObject* window, QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void followWindow();

    const QPixmap m_image;
    QTimer m_timer;
    double m_alpha = 1;
};
