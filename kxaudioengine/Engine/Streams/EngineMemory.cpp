/*
 * Allocates zeroed, aligned sample buffers and keeps a global atomic byte count, to which the
 * constructor adds what the deleter later subtracts.
 */
#include "kxaudioengine/Engine/Streams/EngineMemory.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

namespace {

constexpr size_t alignment = 64;
std::atomic<int64_t> g_inUse = 0;

// Rounds up to whole multiples of the alignment, as std::aligned_alloc expects: 100 frames are 400
// bytes and become 448.
size_t bytesFor(Long frames) { return (size_t(frames) * sizeof(float) + alignment - 1) / alignment * alignment; }

// Includes an estimated overhead for each buffer.
int64_t countedBytes(Long frames) { return int64_t(frames) * int64_t(sizeof(float)) + 512; }

}  // namespace

int64_t engineMemoryInUse() { return g_inUse.load(); }

SoundBuffer::SoundBuffer(Long frames)
{
    if (frames < 1)
        return;
    auto* data = static_cast<float*>(std::aligned_alloc(alignment, bytesFor(frames)));
    if (!data)
        return;
    g_inUse += countedBytes(frames);
    // The deleter carries the frame count, which also serves size(), so it stays 0 if the
    // allocation fails.
    m_data = std::unique_ptr<float[], Free>(data, Free { frames });
    clear();
}

void SoundBuffer::Free::operator()(float* data) const
{
    g_inUse -= countedBytes(frames);
    std::free(data);
}

void SoundBuffer::clear()
{
    if (m_data)
        std::fill_n(m_data.get(), size(), 0.0F);
}
