// The directions of the stage's first four lights, with which developers can experiment.
#pragma once

#include <array>
#include <atomic>

#include "platform/model/values/Guarded.h"

class GLContext;

class StageLights {
public:
    static constexpr int count = 4;
    using Direction = std::array<float, 3>;

    // Any thread. For a light that does not exist, reads return 0 and writes are ignored.
    Direction direction(int light) const;
    void setDirection(int light, const Direction& direction);

    // Call on the thread that has the context. Does nothing before the first change. Ignores a direction of zero
    // length. Changes the model-view matrix.
    void apply(GLContext& gl) const;

private:
    // The default directions.
    Guarded<std::array<Direction, count>> m_directions {std::array<Direction, count> {{{0, 0.70711F, 0.70711F},
        {-0.762746F, 0.256050F, 0.593848F}, {0, 0.992278F, 0.124034F}, {0, 0.86533F, 0.50121F}}}};
    std::atomic<bool> m_isEdited = false;
};
