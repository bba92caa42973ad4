/*
 * Serves the samples of one file to the real-time thread out of memory. They come from two places:
 * stretches that Mark() reads in advance, and blocks that a ReadAhead loads. Read() asks find()
 * for either, writes silence where neither has the data, and then requests the blocks it expects
 * next. m_starts owns the marked stretches, while m_marks holds the atomic pointers through which
 * find() sees them.
 */
#include "kxaudioengine/Engine/Disk/FileAudioData.h"

#include <algorithm>
#include <array>

#include "kxaudioengine/Engine/Streams/EngineMemory.h"

namespace {

constexpr Long kMarkFrames = 32768;
constexpr size_t kNumMarks = 4;

// De-interleaves frames into separate channels.
void spread(const float* from, Long fromChannels, float* const* channels, Long count, Long offset, Long frames)
{
    for (Long channel = 0; channel < count; ++channel) {
        // A channel that the file lacks gets the file's first channel, so a mono file sounds on
        // both of two outputs.
        const float* source = from + (channel < fromChannels ? channel : 0);
        float* to = channels[channel] + offset;
        for (Long i = 0; i < frames; ++i)
            to[i] = source[int64_t(i) * fromChannels];
    }
}

}  // namespace

struct FileAudioData::Start {
    int64_t position = 0;
    SoundBuffer samples;
};

std::unique_ptr<FileAudioData> FileAudioData::make(const CFileRef& place)
{
    auto file = std::make_shared<MDFile>(place);
    if (file->open(nullptr, true) != kNoErr || file->numChannels() < 1)
        return nullptr;
    std::unique_ptr<FileAudioData> data(new FileAudioData(std::move(file)));
    data->Mark(0, 0);
    return data;
}

FileAudioData::FileAudioData(std::shared_ptr<MDFile> file) : m_file(std::move(file))
{
    DiskThread::forSamples();
    m_reader->begin(m_file);
}
FileAudioData::~FileAudioData() { m_reader->end(); }

int32_t FileAudioData::numFrames() const { return m_file->numFrames(); }
int32_t FileAudioData::numChannels() const { return m_file->numChannels(); }
double FileAudioData::sampleRate() const { return m_file->info().sampleRate; }

bool FileAudioData::Mark(int32_t mark, int64_t position)
{
    const auto index = size_t(mark);
    if (index >= kNumMarks || position < 0 || position >= numFrames())
        return false;
    auto start = std::make_unique<Start>();
    start->position = position;
    start->samples = SoundBuffer(kMarkFrames * numChannels());
    if (!start->samples || m_file->read(start->samples.data(), Long(position), kMarkFrames) != kNoErr)
        return false;
    // The new pointer is published first. `old` still owns the previous stretch during wait() and
    // frees it on return, so a Read() that began with the old pointer can finish.
    m_marks[index] = start.get();
    const auto old = std::exchange(m_starts[index], std::move(start));
    m_reads.wait();
    return true;
}

const float* FileAudioData::find(int64_t position, Long& count)
{
    for (const auto& mark : m_marks) {
        const Start* start = mark.load();
        const int64_t offset = start ? position - start->position : -1;
        if (offset >= 0 && offset < kMarkFrames) {
            // With a mark at 1000, position 33000 has offset 32000, so at most 768 frames come
            // from this stretch. Read() calls again for the rest.
            count = Long(std::min<int64_t>(count, kMarkFrames - offset));
            return start->samples.data() + offset * numChannels();
        }
    }
    return m_reader->find(position, count);
}

bool FileAudioData::Read(float* const* channels, int32_t count, int64_t position, int32_t frames, bool isReverse)
{
    const Pass pass(m_reading);
    const int64_t blockFrames = m_reader->blockFrames();
    bool isWhole = true;
    for (Long done = 0; done < frames;) {
        const int64_t at = position + done;
        Long length = frames - done;
        // Frames outside the file are silent but do not make the result false. From position -100,
        // 256 frames begin with 100 silent ones.
        if (at < 0)
            length = Long(std::min<int64_t>(length, -at));
        const bool isInFile = at >= 0 && at < numFrames();
        const float* samples = isInFile ? find(at, length) : nullptr;
        if (isInFile && !samples) {
            // Skips no further than the end of the missing block, as the next one may be in
            // memory.
            length = Long(std::min<int64_t>(length, blockFrames - at % blockFrames));
            isWhole = false;
        }
        if (samples)
            spread(samples, numChannels(), channels, count, done, length);
        else
            std::for_each_n(channels, count, [&](float* to) { std::fill_n(to + done, length, 0.0F); });
        done += length;
    }
    const int64_t first = std::max<int64_t>(position, 0) / blockFrames;
    for (int64_t block = 0; block < m_reader->blocksAhead(); ++block)
        m_reader->want((isReverse ? first - block : first + block) * blockFrames);
    return isWhole;
}
