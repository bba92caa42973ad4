/*
 * Places nine pieces by scaling each, shifting it to follow the middle's edge, then applying the
 * caller's matrix.
 */
#include "corvina/Source/Workspace/Standard/Render/Items/WsNinePieces.h"

WsNinePieces WsFrameMeasures::pieces(const WsMatrix& matrix, WsStretch stretch) const
{
    // Column and row are -1, 0 or 1.
    const auto piece = [&](float column, float row) {
        // With an offset of 0.013, factor 2 shifts by 0.013 and factor 0 by -0.013.
        const float dx = (stretch.xFactor - 1) * mainXOffset, dy = (stretch.yFactor - 1) * mainYOffset;
        return matrix * WsMatrix::translation(column * dx, row * dy)
            * WsMatrix::scale(column == 0 ? stretch.xFactor : 1, row == 0 ? stretch.yFactor : 1, 1);
    };
    // In the order of WsNinePieces' fields.
    return {piece(-1, 1), piece(1, 1), piece(-1, -1), piece(1, -1), piece(-1, 0), piece(1, 0), piece(0, 1),
        piece(0, -1), piece(0, 0)};
}
