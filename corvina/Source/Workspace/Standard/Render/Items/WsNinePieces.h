// A frame of any size, drawn from nine objects of a mesh: the corners keep their size, the edges stretch along one axis
// and the middle along both. Items with a frame derive from WsNinePieces.
//
//     const auto& frame = measures::textFrame;
//     item.setPieces(frame.pieces(matrix, frame.stretchToHalfSize(halfWidth, halfHeight)));
#pragma once

#include <algorithm>

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

// The model-view matrices of the pieces.
struct WsNinePieces {
    WsMatrix tlCornerMatrix, trCornerMatrix, blCornerMatrix, brCornerMatrix;
    WsMatrix lMainMatrix, rMainMatrix, tMainMatrix, bMainMatrix;
    WsMatrix mainMatrix;

    void setPieces(const WsNinePieces& pieces) { *this = pieces; }
};

// By how much the middle piece is stretched.
struct WsStretch {
    float xFactor = 1;
    float yFactor = 1;
};

// The dimensions of a frame's mesh.
struct WsFrameMeasures {
    float mainXOffset, mainYOffset;  // half the size of the middle piece
    float borderWidth, borderHeight;

    // Stretches the frame so that it reaches this far from its centre. If the borders alone need more, the middle
    // vanishes.
    WsStretch stretchToHalfSize(float halfWidth, float halfHeight) const
    {
        return {std::max((halfWidth - borderWidth) / mainXOffset, 0.0F),
            std::max((halfHeight - borderHeight) / mainYOffset, 0.0F)};
    }
    // Around the origin of `matrix`.
    WsNinePieces pieces(const WsMatrix& matrix, WsStretch stretch) const;
};
