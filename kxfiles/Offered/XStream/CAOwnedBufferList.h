// A list of buffers together with their memory.
#pragma once

#include <vector>

#include "platform/audio/codecs/AudioTypes.h"

class CAOwnedBufferList {
public:
    explicit CAOwnedBufferList(uint32_t numBuffers = 1, uint32_t channelsPerBuffer = 1)
        : m_buffers(numBuffers, {.numChannels = channelsPerBuffer})
    {
    }
    CAOwnedBufferList(CAOwnedBufferList&&) = default;
    CAOwnedBufferList& operator=(CAOwnedBufferList&&) = default;

    AudioBufferList Buffers() { return m_buffers; }

    // Enlarges each buffer to at least `bytes`, keeping its contents.
    void Allocate(uint32_t bytes);
    // Copies the source's buffers into these, of at least `bytes`, and points those of `view` at the copies. The
    // source, unless it is the view, is advanced past what was copied. All three lists must be equally long.
    void AllocateCopy(uint32_t bytes, CAOwnedBufferList& source, CAOwnedBufferList& view);
    void Deallocate();

private:
    std::vector<uint8_t> m_memory;
    std::vector<AudioBuffer> m_buffers;
};

// Prints the buffers and their first frames to standard output. `wordFormat`: 0 for floats, otherwise bytes per sample;
// negative: opposite byte order.
void CAPrintBufferList(std::span<const AudioBuffer> buffers, uint32_t framesToPrint, int wordFormat);
