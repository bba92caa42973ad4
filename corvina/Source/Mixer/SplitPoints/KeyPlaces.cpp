/*
 * Computes the rectangles of all keys once, walking from one white key to the next and placing the
 * black key between them. Hit testing and the outline of a range both read this shared table.
 */
#include "corvina/Source/Mixer/SplitPoints/KeyPlaces.h"

#include "corvina/Source/UI/Drawing/WsGeometry.h"

namespace keyPlaces {

namespace {

constexpr int blackWidth = 13;
constexpr int blackHeight = 41;

std::array<Key, keyCount> makeKeys()
{
    std::array<Key, keyCount> keys;
    // An octave adds up to 144, the same as 12 columns of notes, which is what aligns the keys
    // with the columns at each C.
    constexpr int whiteWidths[12] {20, 0, 20, 0, 20, 21, 0, 21, 0, 21, 0, 21};
    // The offset of the black key after each white key, from the left edge of the white one.
    constexpr int blackOffsets[12] {12, 0, 16, 0, 0, 12, 0, 15, 0, 18, 0, 0};
    int left = 0;
    double endOfBlackKey = 0;
    for (int note = 0; note < keyCount; ++note) {
        if (isBlack(note))
            continue;
        const int right = left + whiteWidths[note % 12];
        // The last key is a G, so the first check also keeps the black key after it out of the
        // array.
        const bool hasBlackKey = note + 1 < keyCount && isBlack(note + 1);
        const int black = left + blackOffsets[note % 12];
        // For D, the black key before it ends at 25, so the upper part goes from 25 to 36. F
        // starts at 60, beyond the last black key's end at 49, and keeps its full left side.
        const double upperLeft = std::max<double>(left, endOfBlackKey);
        const double upperRight = hasBlackKey ? black : right;
        keys[size_t(note)] = {QRectF(left, blackHeight, right - left, keyboardHeight - blackHeight),
            QRectF(upperLeft, 0, upperRight - upperLeft, blackHeight)};
        if (hasBlackKey) {
            keys[size_t(note) + 1] = {{}, QRectF(black, 0, blackWidth, blackHeight)};
            endOfBlackKey = black + blackWidth;
        }
        left = right;
    }
    return keys;
}

}  // namespace

bool Key::contains(QPointF point) const { return WsPointInRect(point, upper) || WsPointInRect(point, lower); }

const std::array<Key, keyCount>& keys()
{
    static const auto keys = makeKeys();
    return keys;
}

int keyAt(QPointF point)
{
    for (int note = 0; note < keyCount; ++note)
        if (keys()[size_t(note)].contains(point))
            return note;
    return -1;
}

QPolygonF outlineOfKeys(int low, int high)
{
    const auto lowerOf = [](int note) { return keys()[size_t(note)].lower; };
    // A black key has no lower part, so the outline goes down at the border of the neighbouring
    // white key. For C sharp alone, both sides meet at 20, and the part below is a mere line.
    const auto first = lowerOf(isBlack(low) ? low + 1 : low);
    const auto last = lowerOf(isBlack(high) ? high - 1 : high);
    const auto firstTop = keys()[size_t(low)].upper;
    const auto lastTop = keys()[size_t(high)].upper;
    return QPolygonF({first.bottomLeft(), first.topLeft(), firstTop.bottomLeft(), firstTop.topLeft(),
        lastTop.topRight(), lastTop.bottomRight(), last.topRight(), last.bottomRight()});
}

}  // namespace keyPlaces
