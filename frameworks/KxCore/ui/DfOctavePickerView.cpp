/*
 * Draws a row of white keys with a frame around the current range and lets the mouse move that
 * frame. A press outside the frame first centres it on the mouse; every left press then stores
 * where the frame was gripped, and dragging keeps that offset. Both ways go through moveRange(),
 * which snaps and emits moved(), while setKeyRange() limits the range and emits nothing.
 */
#include "frameworks/KxCore/ui/DfOctavePickerView.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

namespace {

constexpr int keyWidth = 4;
// Leaves room for the outer half of the frame's pen when the range touches an end of the keyboard.
constexpr int border = 1;

const QColor ivory(250, 250, 248), ebony(36, 39, 42), seam(150, 154, 158);
const QColor veil(70, 76, 84, 110), mark(31, 130, 208);

// Keeps the fraction: x = 83 gives (83 - 1) / 4 = 20.5, the middle of key 20.
double keyAt(const QMouseEvent& event) { return (event.position().x() - border) / keyWidth; }

}  // namespace

DfOctavePickerView::DfOctavePickerView(QWidget* parent) : QWidget(parent)
{
    setAccessibleName(tr("Octave"));
    setLarge(false);
}

void DfOctavePickerView::setLarge(bool isLarge)
{
    setFixedSize(WhiteKeyRange::keysOfPiano * keyWidth + 2 * border, isLarge ? 22 : 20);
}

void DfOctavePickerView::setKeyRange(WhiteKeyRange range)
{
    // The length comes first, as the last possible location depends on it: a range of 7 keys can
    // start at 68 at most.
    range.length = std::clamp(range.length, 1, WhiteKeyRange::keysOfPiano);
    range.location = std::clamp(range.location, 0, WhiteKeyRange::keysOfPiano - range.length);
    if (std::exchange(m_keyRange, range) != range)
        update();
}

void DfOctavePickerView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    const double key = keyAt(*event);
    if (key < m_keyRange.location || key >= m_keyRange.location + m_keyRange.length)
        moveRange(key - m_keyRange.length / 2.0, m_clickRaster);
    // Must follow the move, which changes the location. With 7 keys and a raster of 7, a click at
    // 20.5 asks for 17, snaps to 14 and leaves a grip of 6.5.
    m_grip = key - m_keyRange.location;
}

void DfOctavePickerView::mouseMoveEvent(QMouseEvent* event)
{
    if (event->buttons() & Qt::LeftButton)
        moveRange(keyAt(*event) - m_grip, m_dragRaster);
}

void DfOctavePickerView::moveRange(double location, int raster)
{
    const auto before = m_keyRange;
    setKeyRange({int(std::lround(location / raster)) * raster, m_keyRange.length});
    // Compares the limited range, so dragging on beyond the end of the keyboard emits nothing.
    if (m_keyRange != before)
        emit moved();
}

void DfOctavePickerView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    const auto keys = rect().adjusted(border, border, -border, -border);
    painter.fillRect(rect(), ebony);
    painter.fillRect(keys, ivory);
    for (int key = 1; key < WhiteKeyRange::keysOfPiano; ++key) {
        const int x = keys.left() + key * keyWidth;
        painter.fillRect(x - 1, keys.top(), 1, keys.height(), seam);
        const int step = key % WhiteKeyRange::keysInOctave;
        if (step != 0 && step != 3)  // there is no black key to the left of C and F
            painter.fillRect(x - 2, keys.top(), 3, keys.height() * 3 / 5, ebony);
    }
    const QRect marked(keys.left() + m_keyRange.location * keyWidth, 0, m_keyRange.length * keyWidth, height());
    // What remains are the keys to the left and right of the frame, at most two rectangles.
    for (const auto& rest : QRegion(keys) - marked)
        painter.fillRect(rest, veil);
    painter.setPen(QPen(mark, 2, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.drawRect(marked.adjusted(0, 1, 0, -1));
}
