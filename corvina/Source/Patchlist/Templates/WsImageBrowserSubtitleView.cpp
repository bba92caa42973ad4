/*
 * Paints two centred lines of text on black between two thin rules, and repaints only when one of
 * the texts really changes.
 */
#include "corvina/Source/Patchlist/Templates/WsImageBrowserSubtitleView.h"

#include <QPainter>

#include "frameworks/Tessel/theme.h"

void WsImageBrowserSubtitleView::set(QString& text, const QString& newText)
{
    if (text == newText)
        return;
    text = newText;
    update();
}

void WsImageBrowserSubtitleView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    painter.setPen(QColor(77, 77, 77));
    painter.drawLine(0, 3, width(), 3);
    painter.drawLine(0, height() - 1, width(), height() - 1);

    const auto draw = [&](const QString& text, const QFont& font, const QColor& color, double fromBottom) {
        painter.setFont(font);
        painter.setPen(color);
        // The metrics belong to the font set just above, so the order matters.
        const auto metrics = painter.fontMetrics();
        // fromBottom places the middle of the line: at a height of 57, the title is centred at 57
        // * 0.375, about 21, and the subtitle at 38.
        const QRectF line(8, height() * (1 - fromBottom) - metrics.height() / 2.0, width() - 16, metrics.height());
        painter.drawText(line, Qt::AlignCenter, metrics.elidedText(text, Qt::ElideRight, int(line.width())));
    };
    draw(m_title, theme::font(12, true), QColor(255, 255, 255, 242), 1 / 1.6);
    draw(m_subtitle, theme::font(10, true), QColor(178, 178, 178, 242), 1 / 3.0);
}
