// Converts packed samples of files and devices to and from 32-bit floats (-1 to 1).
//     const auto toFloat = GetConvertNToFloat(2, true);
//     toFloat(floats, bytes, frames * channels, nullptr);
// Damaged floats become silence, in both directions: see UsableSample.h.
// The converters are stateless and real-time safe.
#pragma once

#include <cstdint>

// Converts `count` packed samples to floats. If `second` is given, the samples are interleaved stereo: `count` left
// samples are written to `to` and `count` right samples to `second`. `to` may equal `from` if the buffer is large
// enough for the floats.
using NToFloatConverter = void (*)(float* to, const void* from, int64_t count, float* second);

// Converts `count` floats to packed samples. If `second` is given, `count` samples each of `from` and `second` are
// interleaved. For integers, values are clamped to -1 to 1. `to` may equal `from` if the buffer is large enough.
using FloatToNConverter = void (*)(void* to, const float* from, int64_t count, const float* second);

// `bytesPerSample` is 1 to 4 for integers and -4 for 32-bit floats; `littleEndian` is the byte order of the packed
// samples. 8-bit samples are unsigned if `littleEndian` (as in WAVE files), otherwise signed. Never returns null: for
// other sizes, the converter to floats produces silence, and the one from floats writes nothing.
NToFloatConverter GetConvertNToFloat(int bytesPerSample, bool littleEndian);
FloatToNConverter GetConvertFloatToN(int bytesPerSample, bool littleEndian);
