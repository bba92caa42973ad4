// A button that opens a transform graph in the graph panel: a small picture of the graph, and a title beside it. Main
// thread only.
#pragma once

#include <QAbstractButton>

#include "platform/model/application/Picture.h"

class WsGraphOpenButton : public QAbstractButton {
    Q_OBJECT
public:
    static constexpr QSize imageSize {20, 20};

    explicit WsGraphOpenButton(const QString& title, QWidget* parent = nullptr);

    void setImage(const Picture& image);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Picture m_image;
};
