// A still picture of a window, which covers the window and moves with it until it fades out. It deletes itself when it
// closes, and is deleted with the window. Main thread only.
#pragma once

#include <QPixmap>
#include <QTimer>
#include <QWidget>

class WsTransitionWindow : public QWidget {
    Q_OBJECT
public:
    // Takes the picture now; it becomes visible with show().
    explicit WsTransitionWindow(QWidget& window);

    // Fades out, then closes the window.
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
