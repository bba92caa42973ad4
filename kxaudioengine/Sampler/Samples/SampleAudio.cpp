/*
 * Creates and reads sample buffers, which lie either whole in one memory block with silent margins
 * or as loaded parts of a streamed sample. make() takes zeroed memory from the global manager, or
 * from calloc if that has none, and Free returns it the same way. Whole samples are read through
 * GetAudioData(), which converts packed ones into the caller's TempCache; streamed ones are read
 * through inPart(), as GetAudioData() returns null for them.
 */
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kxaudioengine/Engine/Disk/ReadAhead.h"
#include "kxaudioengine/Sampler/Instrument/UniqueNumber.h"

SampleAudio::SampleAudio(Long length, int channels, int bytesPerSample, NToFloatConverter converter)
    : m_number(uniqueNumber()), m_length(length), m_channels(channels),
      m_frameBytes(size_t(channels) * size_t(bytesPerSample)), m_converter(converter)
{
}

std::shared_ptr<SampleAudio> SampleAudio::make(Long length, int channels, int bytesPerSample,
                                               NToFloatConverter converter)
{
    if (length < 0 || channels < 1 || channels > kNumChannelSlots || bytesPerSample < 1)
        return nullptr;
    std::shared_ptr<SampleAudio> audio(new SampleAudio(length, channels, bytesPerSample, converter));
    auto& memory = CMDVMManager::GetGlobalVMManager();
    auto* block = memory.Allocate(audio->memorySize(), CMDVMManager::kCaching);
    // Keep the block locked, as playback needs a fixed address. Segments can then have gaps while the heap has room.
    void* samples = block ? memory.Lock(block) : std::calloc(audio->memorySize(), 1);
    if (!samples)
        return nullptr;
    audio->m_memory = { static_cast<uint8_t*>(samples), Free { block } };
    // The zero level of unsigned 8-bit samples is 128.
    float zero = 0;
    // Converting a zero byte shows whether zeroed memory is silent in this format; without a
    // converter the samples are floats, and it is.
    if (converter)
        converter(&zero, audio->m_memory.get(), 1, nullptr);
    if (zero != 0)
        std::memset(audio->m_memory.get(), 0x80, audio->memorySize());
    return audio;
}

void SampleAudio::Free::operator()(uint8_t* samples) const
{
    if (!block)
        return std::free(samples);
    auto& memory = CMDVMManager::GetGlobalVMManager();
    memory.Unlock(block);
    memory.Free(block);
}

std::shared_ptr<SampleAudio> SampleAudio::makeOnDisk(std::shared_ptr<FrameSource> source, std::vector<Part> parts)
{
    std::shared_ptr<SampleAudio> audio(
        new SampleAudio(source->numFrames(), source->numChannels(), sizeof(float), nullptr));
    // Moved only now, as the constructor arguments above still read the length and channels from
    // it.
    audio->m_source = std::move(source);
    audio->m_parts = std::move(parts);
    return audio;
}

size_t SampleAudio::memorySize() const
{
    // The margin counts twice: 1000 stereo float frames need (1000 + 16) * 8 = 8128 bytes.
    size_t size = m_source ? 0 : (size_t(m_length) + 2 * kMargin) * m_frameBytes;
    for (const auto& part : m_parts)
        size += part.samples.size() * sizeof(float);
    return size;
}

const float* SampleAudio::inPart(int64_t first, Long& count) const
{
    // Binary search for the first part that begins after `first`; only the one before it can
    // contain the frame. With parts of 100 frames at 0 and 200 at 500, frame 550 gives offset 50
    // and at most 150 frames, while 300 is in the gap and gives null.
    const auto next = std::ranges::upper_bound(m_parts, first, {}, &Part::first);
    if (next == m_parts.begin())
        return nullptr;
    const Part& part = *std::prev(next);
    const int64_t offset = first - part.first;
    if (offset >= part.frames)
        return nullptr;
    count = Long(std::min<int64_t>(count, part.frames - offset));
    return part.samples.data() + offset * m_channels;
}

const float* SampleAudio::GetAudioData(int channel, Long start, Long frames, TempCache& cache, bool reverse) const
{
    // The lowest frame of the range. Reading 4 frames backwards from 10 needs 7 to 10, so `first`
    // is 7 and the result points 3 frames further.
    const auto first = reverse ? int64_t(start) - frames + 1 : start;
    if (channel < 0 || channel >= m_channels || frames < 1 || first < -kMargin
        || first + frames > int64_t(m_length) + kMargin || m_source)
        return nullptr;
    const auto* samples = floats() ? floats() + first * m_channels : convert(Long(first), frames, cache);
    return samples ? samples + (start - first) * m_channels + channel : nullptr;
}

const float* SampleAudio::convert(Long first, Long frames, TempCache& cache) const
{
    if (frames > cache.capacity)
        return nullptr;
    // Compares the unique number, not the address, which a later object could reuse. A new cache
    // has a count of 0 and thus never matches.
    const bool isThere
        = cache.m_audio == m_number && first >= cache.m_first && first + frames <= cache.m_first + cache.m_count;
    if (!isThere) {
        const auto* packed = static_cast<const uint8_t*>(samples()) + first * int64_t(m_frameBytes);
        m_converter(cache.m_samples.get(), packed, int64_t(frames) * m_channels, nullptr);
        cache.m_audio = m_number;
        cache.m_first = first;
        cache.m_count = frames;
    }
    return cache.m_samples.get() + int64_t(first - cache.m_first) * m_channels;
}

Long SampleAudio::TouchMemory() const
{
    constexpr size_t kPage = 4096;
    Long sum = 0;
    for (size_t at = 0; m_memory && at < memorySize(); at += kPage)
        sum += static_cast<const volatile uint8_t&>(m_memory[at]);
    for (const auto& part : m_parts) {
        // Steps by 1024 floats, which is one page.
        for (size_t at = 0; at < part.samples.size(); at += kPage / sizeof(float))
            sum += Long(static_cast<const volatile float&>(part.samples[at]));
    }
    return sum;
}
