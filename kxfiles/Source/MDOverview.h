// A small picture of an audio file's signal: the lowest and the highest value, as signed bytes, of every 256 frames.
//     std::vector<char> overview(overviewSize(frames));
//     MDOverview builder(&overview);
//     builder.Add(samples, 0, frames, channels);
//     builder.Finalize();
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// An overview begins with this head, in the machine's byte order; the points follow, each a minimum and a maximum.
struct OVERVIEW {
    uint32_t frameCount = 0;
    uint32_t modDate = 0;  // of the audio file when the overview was stored: seconds since 1904, UTC
};

constexpr int32_t kFramesPerPoint = 256;

constexpr size_t overviewSize(int64_t frames)
{
    return sizeof(OVERVIEW) + 2 * size_t((frames + kFramesPerPoint - 1) / kFramesPerPoint);
}

// Fills an overview while a file is written, in any number of steps. Where a step does not go on where the last one ended,
// the point at its start is begun anew. Stereo shows the left channel upwards and the right one downwards; other files show
// all channels together. Adding allocates nothing. One thread at a time.
class MDOverview {
public:
    // The overview belongs to the caller, who sizes it first: points that it has no room for are not stored. May be null.
    explicit MDOverview(std::vector<char>* overview);

    // Samples as they are packed in files: whole numbers, single bytes unsigned when `littleEndian`.
    void Add(const void* samples, int32_t start, int32_t frames, int32_t channels, int32_t bytesPerSample, bool littleEndian);
    void Add(const float* samples, int32_t start, int32_t frames, int32_t channels);

    // Ends the picture: writes its frame count and gives it the size for all frames added. Answers the overview, which the
    // builder then forgets, or null when it has none.
    std::vector<char>* Finalize();

    std::vector<char>* overview() const { return m_overview; }

private:
    void beginPoint(int64_t frame);
    void storePoint(int64_t index);
    void setFrameCount(int64_t frames);

    std::vector<char>* m_overview;
    int32_t m_min = 0;
    int32_t m_max = 0;
    int32_t m_remaining = kFramesPerPoint;  // frames that the current point still lacks
    int64_t m_nextFrame = 0;
};
