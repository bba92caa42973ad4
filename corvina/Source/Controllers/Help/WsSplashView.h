// The title picture in the splash window and the about panel. Main thread only.
#pragma once

#include <QWidget>

#include "platform/model/application/Picture.h"

class WsSplashView : public QWidget {
    Q_OBJECT
public:
    explicit WsSplashView(bool isAboutPanel, QWidget* parent = nullptr);

signals:
    void clicked();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    const Picture m_picture;
};

// A thin line between the picture and the text next to it.
class WsSplashSeparator : public QWidget {
public:
    explicit WsSplashSeparator(QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
};
