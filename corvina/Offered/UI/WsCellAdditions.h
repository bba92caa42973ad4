// For cells whose text is edited in place with CellView::editText(): the frame around the field. Main thread only.
#pragma once

#include <QRectF>

class QPainter;
class QWidget;

enum class WsEditingFrame { None, Bordered, Bezeled };

// The width of the frame on each side of the text, and the text's rectangle including the frame.
double editingFrameInset(WsEditingFrame frame);
QRectF editingRectForTextRect(WsEditingFrame frame, const QRectF& textRect);

// With an `editor`, the frame shows whether the editor has the keyboard focus.
void drawEditingFrameForTextRect(
    QPainter& painter, WsEditingFrame frame, const QRectF& textRect, const QWidget* editor = nullptr);

// Closes the field of editText() and discards the input.
void cancelEditing(QWidget& editor);
