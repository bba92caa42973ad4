/*
 * Paints a rounded, filled frame behind a single content widget, whose size the fixed size policy
 * makes it follow.
 */
#include "corvina/Offered/UI/WsIconImageWell.h"

#include <QPainter>
#include <QVBoxLayout>

#include "frameworks/Tessel/theme.h"

WsIconImageWell::WsIconImageWell(QWidget* content, QWidget* parent) : QWidget(parent)
{
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(content);
}

void WsIconImageWell::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(theme::color("paneHeaderLineColor"));
    painter.setBrush(palette().button());
    // The line's centre is 1.5 inside the edge, so it covers the second pixel and leaves the
    // outermost free.
    painter.drawRoundedRect(QRectF(rect()).adjusted(1.5, 1.5, -1.5, -1.5), 5, 5);
}
