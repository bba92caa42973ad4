// The positions of the keys in the picture of the computer's keyboard, in coordinates of its view. Any thread.
#pragma once

#include <QRectF>
#include <vector>

#include "corvina/Source/Keyboard/ComputerKeys.h"
#include "corvina/Source/UI/Cells/WsImageSets.h"

namespace computerKeys {

constexpr QSize pictureSize(680, 226);
// Converts coordinates that are measured from the bottom left corner of the picture.
constexpr QRectF inPicture(double x, double y, double width, double height)
{
    return {x, pictureSize.height() - y - height, width, height};
}

struct Keycap {
    KeyCode key;
    QRectF frame;
    QRectF hitArea;
    QRectF label;
    WsImageSet pressedImage;
};

// In the order in which they are tested for a click.
const std::vector<Keycap>& keycaps();
// None if there is no key.
KeyCode keyAt(QPointF point);

}  // namespace computerKeys
