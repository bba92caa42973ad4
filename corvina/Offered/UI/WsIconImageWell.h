// The sunken frame around an icon picker. Screen readers pass over it to the widgets in it. Main thread only.
#pragma once

#include <QWidget>

class WsIconImageWell : public QWidget {
    Q_OBJECT
public:
    // Takes the widget that fills it.
    explicit WsIconImageWell(QWidget* content, QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
};
