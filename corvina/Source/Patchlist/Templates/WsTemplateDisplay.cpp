/*
 * Writes the text for a category without concerts in grey, centred in the rectangle that the view
 * passes.
 */
#include "corvina/Source/Patchlist/Templates/WsTemplateDisplay.h"

#include <QPainter>

#include "frameworks/Tessel/theme.h"

void WsTemplateDisplay::drawEmptyText(QPainter& painter, const QRect& view)
{
    painter.setPen(QColor(178, 178, 178));
    painter.setFont(theme::font(14));
    painter.drawText(view, Qt::AlignCenter, emptyText());
}
