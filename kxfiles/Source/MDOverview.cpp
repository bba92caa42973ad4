/*
 * Reduces audio samples to a minimum and a maximum per 256 frames, judging each sample by its most
 * significant byte. Float samples are packed into signed bytes and passed on to the integer
 * version of Add(), which keeps m_min, m_max and m_remaining from one block to the next, so that a
 * point may span several blocks. Finalize() comes last, as it trims the vector and gives it up.
 */
#include "kxfiles/Source/MDOverview.h"

#include "frameworks/KxCore/core/SampleConverters.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace {

constexpr int32_t kLimit = 127;

}  // namespace

MDOverview::MDOverview(std::vector<char>* overview) : m_overview(overview)
{
    // setFrameCount() writes to the start of the vector without checking its size, so the header
    // must fit.
    if (m_overview && m_overview->size() < sizeof(OVERVIEW))
        m_overview->resize(sizeof(OVERVIEW));
}

void MDOverview::Add(const void* samples, int32_t start, int32_t frames, int32_t channels, int32_t bytesPerSample,
                     bool littleEndian)
{
    if (start < 0 || channels < 1 || bytesPerSample < 1)
        return;
    if (start != m_nextFrame)
        beginPoint(start);
    m_nextFrame = int64_t(start) + std::max(frames, 0);

    // The most significant byte of each sample.
    const auto* byte = static_cast<const uint8_t*>(samples) + (littleEndian ? bytesPerSample - 1 : 0);
    // Unsigned bytes have their zero at 0x80. Flipping the top bit makes them signed: 0x80 becomes
    // 0, and 0xFF becomes 127.
    const uint8_t sign = littleEndian && bytesPerSample == 1 ? 0x80 : 0;
    const auto nextValue = [&] {
        const auto value = static_cast<int8_t>(*byte ^ sign);
        byte += bytesPerSample;
        return int32_t(value);
    };

    int64_t point = start / kFramesPerPoint;
    while (frames > 0) {
        const auto count = std::min(frames, m_remaining);
        if (channels == 2) {
            for (int32_t i = 0; i < count; ++i) {
                m_max = std::max(m_max, std::abs(nextValue()));
                m_min = std::min(m_min, -std::abs(nextValue()));
            }
        } else {
            for (int64_t i = 0; i < int64_t(count) * channels; ++i) {
                const auto value = nextValue();
                m_max = std::max(m_max, value);
                m_min = std::min(m_min, value);
            }
        }
        // An incomplete point is stored too. A block that continues here goes on with the same
        // m_min and m_max and overwrites it.
        storePoint(point);
        frames -= count;
        m_remaining -= count;
        if (m_remaining == 0)
            beginPoint(++point * kFramesPerPoint);
    }
    // Counts completed points only: after 300 frames the header says 256, until Finalize() stores
    // 300.
    setFrameCount(point * kFramesPerPoint);
}

void MDOverview::Add(const float* samples, int32_t start, int32_t frames, int32_t channels)
{
    if (channels < 1)
        return;
    char packed[2048];
    // With 6 channels, a block has 341 frames. If not even one frame fits, the loop below does not
    // run.
    const auto blockFrames = std::max<int32_t>(1, sizeof(packed) / channels);
    const auto toBytes = GetConvertFloatToN(1, false);
    while (frames > 0 && channels <= int32_t(sizeof(packed))) {
        const auto count = std::min(frames, blockFrames);
        toBytes(packed, samples, int64_t(count) * channels, nullptr);
        Add(packed, start, count, channels, 1, false);
        samples += int64_t(count) * channels;
        start += count;
        frames -= count;
    }
}

std::vector<char>* MDOverview::Finalize()
{
    if (m_overview) {
        m_overview->resize(overviewSize(m_nextFrame));
        setFrameCount(m_nextFrame);
    }
    return std::exchange(m_overview, nullptr);
}

void MDOverview::beginPoint(int64_t frame)
{
    m_min = 0;
    m_max = 0;
    // A start at frame 300 leaves 212 frames for point 1, as 300 % 256 is 44.
    m_remaining = kFramesPerPoint - int32_t(frame % kFramesPerPoint);
}

void MDOverview::storePoint(int64_t index)
{
    // For stereo, abs(-128) gives 128, which does not fit into a signed byte.
    m_min = std::max(m_min, -kLimit);
    m_max = std::min(m_max, kLimit);
    const auto at = sizeof(OVERVIEW) + 2 * size_t(index);
    if (m_overview && at + 2 <= m_overview->size()) {
        (*m_overview)[at] = char(m_min);
        (*m_overview)[at + 1] = char(m_max);
    }
}

void MDOverview::setFrameCount(int64_t frames)
{
    const auto count = uint32_t(frames);
    if (m_overview)
        std::memcpy(m_overview->data(), &count, sizeof(count));
}
