/*
 * Computes and paints the frame around a text that is being edited, and ends the editing. Drawing
 * enlarges the text's rectangle by the same inset that callers get from editingFrameInset(), so
 * layout and painting agree.
 */
#include "corvina/Offered/UI/WsCellAdditions.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QWidget>

#include "frameworks/Tessel/theme.h"

namespace {

// A line within the rectangle.
void outline(QPainter& painter, const QRectF& rect, const QColor& color, double radius)
{
    painter.setPen(color);
    // Half a pixel inwards, so that a line of width 1 fills whole pixels instead of straddling
    // two.
    painter.drawRoundedRect(rect.adjusted(0.5, 0.5, -0.5, -0.5), radius, radius);
}

}  // namespace

double editingFrameInset(WsEditingFrame frame)
{
    return frame == WsEditingFrame::Bezeled ? 3 : frame == WsEditingFrame::Bordered ? 2 : 0;
}

QRectF editingRectForTextRect(WsEditingFrame frame, const QRectF& textRect)
{
    const double inset = editingFrameInset(frame);
    return textRect.adjusted(-inset, -inset, inset, inset);
}

void drawEditingFrameForTextRect(QPainter& painter, WsEditingFrame frame, const QRectF& textRect, const QWidget* editor)
{
    auto rect = editingRectForTextRect(frame, textRect);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(Qt::NoBrush);
    if (frame == WsEditingFrame::Bezeled) {
        // Of the inset of 3, this leaves 1 at the left, top and right, and 2 below the text. The
        // focus line uses the reduced rectangle, too.
        rect.adjust(2, 2, -2, -1);
        painter.fillRect(rect, QApplication::palette().base());
        outline(painter, rect, theme::color("paneHeaderLineColor"), 2);
    } else if (frame == WsEditingFrame::Bordered) {
        outline(painter, rect, Qt::black, 0);
    }
    if (editor && editor->hasFocus())
        outline(painter, rect, theme::color("paneFocusColor"), 2);
    painter.restore();
}

void cancelEditing(QWidget& editor)
{
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    // Delivered before sendEvent() returns, so the event can live on the stack.
    QCoreApplication::sendEvent(&editor, &escape);
}
