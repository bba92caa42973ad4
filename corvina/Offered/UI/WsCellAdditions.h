// For cells whose text is edited in place with CellView::editText(): the frame around the field. Main thread only.
#pragma once

#include <QRectF>

class QPainter;
class QWidget;

enum class WsEditingFrame { None, Bordered, Bezeled };

// The room that the frame takes on each side of the text, and the text's rectangle with that room.
double editingFrameInset(WsEditingFrame frame);
QRectF editingRectForTextRect(WsEditingFrame frame, const QRectF& textRect);

// With an `editor`, the frame shows whether it has the keyboard.
void drawEditingFrameForTextRect(
    QPainter& painter, WsEditingFrame frame, const QRectF& textRect, const QWidget* editor = nullptr);

// Closes the field of editText() and drops what was typed.
void cancelEditing(QWidget& editor);
