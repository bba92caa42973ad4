// The picture of a window's resize corner. Mouse events pass through it to what is behind, such as the window's frame.
#pragma once

#include <QPainter>
#include <QWidget>

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "resources/KxResources/KxResources.h"

class WsResizeCornerView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    QSize sizeHint() const override { return m_image.size(); }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        drawInRectAligned(painter, m_image, rect(), WsPositionBottomLeft);
    }

private:
    const Picture m_image = PelionImageFromName("RudaResizeCorner");
};
