// The directions of the stage's first four lights, as a developer tries them out.
#pragma once

#include <array>
#include <atomic>

#include "platform/model/values/Guarded.h"

class GLContext;

class StageLights {
public:
    static constexpr int count = 4;
    using Direction = std::array<float, 3>;

    // Any thread. Of another number there is none: it reads as 0 and takes nothing.
    Direction direction(int light) const;
    void setDirection(int light, const Direction& direction);

    // The thread that has the context. Does nothing before the first change. A direction of no length stays as it is in
    // the context, and the model-view matrix is another one afterwards.
    void apply(GLContext& gl) const;

private:
    // Those with which a stage begins.
    Guarded<std::array<Direction, count>> m_directions {std::array<Direction, count> {{{0, 0.70711F, 0.70711F},
        {-0.762746F, 0.256050F, 0.593848F}, {0, 0.992278F, 0.124034F}, {0, 0.86533F, 0.50121F}}}};
    std::atomic<bool> m_isEdited = false;
};
