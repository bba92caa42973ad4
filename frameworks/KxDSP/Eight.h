// Eight floats, one for each of eight voices that are processed in parallel.
#pragma once

#include <array>
#include <cstring>

constexpr int kNumLanes = 8;

struct alignas(32) Eight {
    std::array<float, kNumLanes> voices {};

    float& operator[](int voice) { return voices[size_t(voice)]; }
    float operator[](int voice) const { return voices[size_t(voice)]; }
    friend bool operator==(const Eight&, const Eight&) = default;
};

inline Eight allOf(float value)
{
    Eight eight;
    eight.voices.fill(value);
    return eight;
}

// SIMD type for arithmetic: + - * / and comparisons apply to all eight values. Only use it for local variables inside
// the loops of BestLoop.h, as its calling convention and alignment depend on the CPU features.
using Lanes = float __attribute__((vector_size(32)));

[[gnu::always_inline]] inline void load(Lanes& lanes, const Eight& from)
{
    std::memcpy(&lanes, from.voices.data(), sizeof lanes);
}

[[gnu::always_inline]] inline void store(Eight& to, const Lanes& lanes)
{
    std::memcpy(to.voices.data(), &lanes, sizeof lanes);
}
