// A flat, textured rectangle as it is stored in a vertex buffer.
#pragma once

#include <array>

struct WsQuadVertex {
    float x = 0;
    float y = 0;
    float s = 0;
    float t = 0;

    friend bool operator==(const WsQuadVertex&, const WsQuadVertex&) = default;
};

// The corners, counter-clockwise.
using WsQuad = std::array<WsQuadVertex, 4>;
