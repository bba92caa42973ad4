// The waveform overview of an audio file: minimum and maximum of every 256 frames, as signed bytes.
//     std::vector<char> overview(overviewSize(frames));
//     MDOverview builder(&overview);
//     builder.Add(samples, 0, frames, channels);
//     builder.Finalize();
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// The header of an overview, in native byte order. It is followed by the points, each a minimum and a maximum.
struct OVERVIEW {
    uint32_t frameCount = 0;
    uint32_t modDate = 0;  // modification date of the audio file when the overview was stored: seconds since 1904, UTC
};

constexpr int32_t kFramesPerPoint = 256;

constexpr size_t overviewSize(int64_t frames)
{
    return sizeof(OVERVIEW) + 2 * size_t((frames + kFramesPerPoint - 1) / kFramesPerPoint);
}

// Builds an overview incrementally, for instance while a file is being written. If a block does not continue where the
// last one ended, the point at its start is recalculated. For stereo, the upper half shows the left channel and the
// lower half the right one; otherwise all channels are combined. Add() does not allocate. Use it from one thread at a
// time.
class MDOverview {
public:
    // `overview` is owned by the caller and must have its final size; further points are ignored. May be null.
    explicit MDOverview(std::vector<char>* overview);

    // Adds packed integer samples as in files; 8-bit samples are unsigned if `littleEndian`.
    void Add(const void* samples, int32_t start, int32_t frames, int32_t channels, int32_t bytesPerSample, bool littleEndian);
    void Add(const float* samples, int32_t start, int32_t frames, int32_t channels);

    // Completes the overview: stores the frame count and resizes it to the added frames. Returns the overview and
    // releases it; null if there is none.
    std::vector<char>* Finalize();

    std::vector<char>* overview() const { return m_overview; }

private:
    void beginPoint(int64_t frame);
    void storePoint(int64_t index);
    void setFrameCount(int64_t frames);

    std::vector<char>* m_overview;
    int32_t m_min = 0;
    int32_t m_max = 0;
    int32_t m_remaining = kFramesPerPoint;  // frames missing to complete the current point
    int64_t m_nextFrame = 0;
};
