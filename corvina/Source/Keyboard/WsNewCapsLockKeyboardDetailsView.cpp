/*
 * Paints the list of note keys over a background picture, with a grey highlight behind chosen
 * rows. The setters store their state and request a repaint; paintEvent() and the partial updates
 * both take a row's place from rectOfSlot().
 */
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardDetailsView.h"

#include <QPainter>

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/Tessel/theme.h"

namespace {

Picture background() { return Picture::named("sampler_details"); }

}  // namespace

WsNewCapsLockKeyboardDetailsView::WsNewCapsLockKeyboardDetailsView(QWidget* parent) : QWidget(parent)
{
    // The positions of the rows are fixed numbers that belong to this picture, so the widget must
    // keep its size.
    setFixedSize(background().size());
}

void WsNewCapsLockKeyboardDetailsView::setKeyboardStringsFromDictionary(const computerKeys::Strings& strings)
{
    m_keyboardStrings = strings;
    update();
}

void WsNewCapsLockKeyboardDetailsView::setHighlightedForSlot(bool isHighlighted, size_t slot)
{
    // The bitset's index operator does not check its range.
    if (slot >= m_isHighlighted.size())
        return;
    m_isHighlighted[slot] = isHighlighted;
    update(rectOfSlot(slot));
}

void WsNewCapsLockKeyboardDetailsView::resetHighlightedForSlot()
{
    m_isHighlighted.reset();
    update();
}

QRect WsNewCapsLockKeyboardDetailsView::rectOfSlot(size_t slot) const
{
    // Slots run down each column: slot 7 is in column 1, row 1, at x 217 and 73 above the bottom
    // edge.
    const int column = int(slot) / 6, row = int(slot) % 6;
    return WsRectFlipped(QRectF(216 * column + 1, 91 - 18 * row, 215, 18), height()).toRect();
}

void WsNewCapsLockKeyboardDetailsView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    drawAtPoint(painter, background(), {});
    painter.setFont(theme::font(11));
    painter.setPen(Qt::black);
    for (size_t slot = 0; slot < computerKeys::slotCount; ++slot) {
        const auto row = rectOfSlot(slot);
        if (m_isHighlighted[slot]) {
            const QColor highlight(194, 194, 194);
            // The two fills leave the pixel column at offset 35 uncovered, so the background stays
            // visible there.
            painter.fillRect(row.x(), row.y(), 35, row.height(), highlight);
            painter.fillRect(row.adjusted(36, 0, 0, 0), highlight);
        }
        // A key without a stored string gives an empty one, and its place stays blank.
        painter.drawText(QRect(row.x() + 3, row.y(), 13, row.height()), Qt::AlignCenter,
            m_keyboardStrings.value(computerKeys::notes[slot]).toUpper());
    }
}
