// A bevelled frame around a text that stands where a list would be.
#pragma once

#include <QLabel>

class WsLooperBox : public QLabel {
    Q_OBJECT
public:
    explicit WsLooperBox(QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;
};
