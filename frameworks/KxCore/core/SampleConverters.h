// Samples as files and devices pack them, to and from 32-bit floats from -1 to 1.
//     const auto toFloat = GetConvertNToFloat(2, true);
//     toFloat(floats, bytes, frames * channels, nullptr);
// The converters keep no state, allocate nothing and lock nothing: every thread may call them, those that play too.
#pragma once

#include <cstdint>

// Reads `count` packed samples. With a `second` destination the samples are interleaved stereo, and `count` left ones go
// to `to`, `count` right ones to `second`. `to` may be the buffer that holds the samples, when it has room for the floats.
using NToFloatConverter = void (*)(float* to, const void* from, int64_t count, float* second);

// Writes `count` packed samples. With a `second` source, `count` samples of `from` and of `second` are interleaved.
// Values beyond -1 and 1 are held there, numbers that are none become 0. `to` may be the buffer `from`, when it has room.
using FloatToNConverter = void (*)(void* to, const float* from, int64_t count, const float* second);

// `bytesPerSample` is 1 to 4 for whole numbers and -4 for 32-bit floats; `littleEndian` is how the packed samples are
// stored. Single bytes are unsigned when `littleEndian` (as WAVE has them), else signed. For any other size the converter
// to floats gives silence, and the one from floats writes nothing; neither is ever null.
NToFloatConverter GetConvertNToFloat(int bytesPerSample, bool littleEndian);
FloatToNConverter GetConvertFloatToN(int bytesPerSample, bool littleEndian);
