// Where the 128 keys of the Layer Editor's keyboard are, and the columns of notes above them. The two do not quite
// agree: they meet at each C. From any thread.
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

// In a keyboard whose top left corner is (0, 0). A white key is its full-width lower part and the part between its
// black neighbours; a black key has an upper part only.
struct Key {
    QRectF lower;
    QRectF upper;

    bool contains(QPointF point) const;
};
const std::array<Key, keyCount>& keys();
// -1 beside the keys.
int keyAt(QPointF point);
// Around the keys from the one to the other.
QPolygonF outlineOfKeys(int low, int high);

// The left edge of a note's column; that of 128 is the right edge of the last one, which is wider.
constexpr int notePosition(int note) { return note < keyCount ? columnWidth * note : width; }

}  // namespace keyPlaces
