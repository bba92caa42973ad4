// Where the keys are in the picture of the computer's keyboard, in the coordinates of its view. From any thread.
#pragma once

#include <QRectF>
#include <vector>

#include "corvina/Source/Keyboard/ComputerKeys.h"
#include "corvina/Source/UI/Cells/WsImageSets.h"

namespace computerKeys {

constexpr QSize pictureSize(680, 226);
// The picture is measured from its bottom left corner.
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

// In the order in which they take a click.
const std::vector<Keycap>& keycaps();
// None where there is no key.
KeyCode keyAt(QPointF point);

}  // namespace computerKeys
