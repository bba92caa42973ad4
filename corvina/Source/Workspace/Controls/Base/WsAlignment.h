// Which features of a screen control that is dragged may line up with those of others.
#pragma once

#include <QRectF>
#include <optional>

namespace WsAlignmentFlag {

enum : int {
    VerticalCenter = 0x1,
    BottomEdge = 0x2,
    TopEdge = 0x4,
    LabelLine = 0x10,
    HorizontalCenter = 0x100,
    RightEdge = 0x200,
    LeftEdge = 0x400,

    Vertical = 0x77,
    Horizontal = 0x700,
};

}  // namespace WsAlignmentFlag

// A control as far as lining up goes, in blocks.
struct WsAlignedShape {
    QRectF unitRect;
    std::optional<float> labelHeight {};
};

// Whether one of the features is at exactly the same place in both, or the two touch along the edge.
bool isAligned(const WsAlignedShape& dragged, const WsAlignedShape& other, int flags);
