// A bevelled frame around a text that is shown in place of a list.
#pragma once

#include <QLabel>

class WsLooperBox : public QLabel {
    Q_OBJECT
public:
    explicit WsLooperBox(QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
};
