// A textured rectangle anywhere in space, as it is stored in a vertex buffer.
#pragma once

#include <array>

struct WsSpaceVertex {
    float x = 0;
    float y = 0;
    float z = 0;
    float s = 0;
    float t = 0;
};

// The corners, counter-clockwise.
using WsSpaceQuad = std::array<WsSpaceVertex, 4>;
