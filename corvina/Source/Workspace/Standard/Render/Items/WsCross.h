// The two diagonals that stand for a missing picture in layout mode, as they are stored in a vertex buffer.
#pragma once

#include <array>

struct WsCross {
    std::array<float, 8> ends {};  // x and y

    static WsCross over(float left, float bottom, float right, float top)
    {
        return {{left, bottom, right, top, left, top, right, bottom}};
    }
};
