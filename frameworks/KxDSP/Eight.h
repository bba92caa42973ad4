// Eight numbers, one for each of eight voices that play side by side: + - * / and comparisons act on all of them at
// once, and v[i] is one. The compiler makes of them what the processor has. Pass them by reference.
#pragma once

using Eight = float __attribute__((vector_size(32)));
constexpr int kNumLanes = 8;

inline void fill(Eight& eight, float value)
{
    eight = Eight {} + value;
}
