/*
 * Paints two pictures over the widget's area, one aligned to the top left and then, above it, one
 * aligned to the bottom left.
 */
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardBackgroundView.h"

#include <QPainter>

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"

void WsNewCapsLockKeyboardBackgroundView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    drawInRectAligned(painter, Picture::named("sampler_keyboard_deep"), rect(), WsPositionTopLeft);
    drawInRectAligned(painter, Picture::named("sampler_keyboard_deep_below"), rect(), WsPositionBottomLeft);
}
