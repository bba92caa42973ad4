/*
 * Draws a two-pixel frame by hand over an ordinary centred label.
 */
#include "corvina/Source/Workspace/Controls/Waveform/WsLooperBox.h"

#include <QPainter>

WsLooperBox::WsLooperBox(QWidget* parent) : QLabel(parent)
{
    setWordWrap(true);
    // Keeps the text clear of the frame.
    setMargin(16);
    setAlignment(Qt::AlignCenter);
}

// Two lines on each side, of which the upper ones are the darkest.
void WsLooperBox::paintEvent(QPaintEvent* event)
{
    // The label paints first, so that the frame ends up on top of it.
    QLabel::paintEvent(event);
    QPainter painter(this);
    const auto line = [&](int x, int y, int lineWidth, int lineHeight, int grey) {
        painter.fillRect(x, y, lineWidth, lineHeight, QColor(grey, grey, grey));
    };
    const int w = width(), h = height();
    // The outer ring comes first, then the inner one. The sides start one pixel below their upper
    // line, so the corners take its colour.
    line(0, 0, w, 1, 162);
    line(0, 1, 1, h - 1, 198);
    line(w - 1, 1, 1, h - 1, 198);
    line(1, h - 1, w - 2, 1, 206);
    line(1, 1, w - 2, 1, 100);
    line(1, 2, 1, h - 3, 133);
    line(w - 2, 2, 1, h - 3, 133);
    line(2, h - 2, w - 4, 1, 143);
}
