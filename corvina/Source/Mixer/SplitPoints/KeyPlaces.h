// The positions of the 128 keys on the Layer Editor's keyboard, and of the columns of notes above them. Keys and
// columns are aligned only at each C. Any thread.
#pragma once

#include <QPolygonF>
#include <QRectF>
#include <array>

namespace keyPlaces {

constexpr int keyCount = 128;
constexpr int keyboardHeight = 64;
constexpr int columnWidth = 12;
constexpr int width = 1542;

constexpr bool isBlack(int note)
{
    const int step = note % 12;
    return step == 1 || step == 3 || step == 6 || step == 8 || step == 10;
}

// In a keyboard whose top left corner is (0, 0). A white key consists of its lower part in full width and the part
// between the black keys; a black key has an upper part only.
struct Key {
    QRectF lower;
    QRectF upper;

    bool contains(QPointF point) const;
};
const std::array<Key, keyCount>& keys();
// -1 if there is no key.
int keyAt(QPointF point);
// The outline around the keys from `low` to `high`.
QPolygonF outlineOfKeys(int low, int high);

// The left edge of a note's column. 128 gives the right edge of the last column, which is wider.
constexpr int notePosition(int note) { return note < keyCount ? columnWidth * note : width; }

}  // namespace keyPlaces
