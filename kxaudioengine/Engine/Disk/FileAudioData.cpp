#include "kxaudioengine/Engine/Disk/FileAudioData.h"

#include <algorithm>
#include <array>

#include "kxaudioengine/Engine/Streams/EngineMemory.h"
#include "platform/base/GracePeriod.h"

namespace {

constexpr Long kBlockFrames = 32768;
constexpr size_t kNumMarks = 4;
constexpr size_t kNumMoving = 6;
constexpr int64_t kNothing = -1;

// Puts interleaved frames into separate channels.
void spread(const float* from, Long fromChannels, float* const* channels, Long count, Long offset, Long frames)
{
    for (Long channel = 0; channel < count; ++channel) {
        const float* source = from + (channel < fromChannels ? channel : 0);
        float* to = channels[channel] + offset;
        for (Long i = 0; i < frames; ++i)
            to[i] = source[int64_t(i) * fromChannels];
    }
}

}  // namespace

class FileAudioData::Blocks : public DiskWork, public std::enable_shared_from_this<Blocks> {
public:
    explicit Blocks(const CFileRef& place) : file(place) {}

    bool open()
    {
        if (file.open(nullptr, true) != kNoErr || file.numChannels() < 1)
            return false;
        for (auto& block : m_moving)
            block.samples = SoundBuffer(kBlockFrames * file.numChannels());
        return std::ranges::all_of(m_moving, [](const Block& block) { return bool(block.samples); });
    }

    MDFile file;
    GracePeriod reads;
    Reader reader { reads };  // the playing thread

    // The frames from `position` on as far as they lie in one block, or null; `count` becomes their number. The playing
    // thread.
    const float* find(int64_t position, Long& count)
    {
        for (auto& mark : m_marks) {
            const auto* start = mark.load();
            const int64_t offset = start ? position - start->position : -1;
            if (offset >= 0 && offset < start->frames) {
                count = Long(std::min<int64_t>(count, start->frames - offset));
                return start->samples.data() + offset * file.numChannels();
            }
        }
        const int64_t wanted = position / kBlockFrames;
        for (auto& block : m_moving) {
            if (block.number != wanted || !block.isRead.load(std::memory_order_acquire))
                continue;
            block.lastUse = ++m_time;
            const auto offset = Long(position % kBlockFrames);
            count = std::min(count, kBlockFrames - offset);
            return block.samples.data() + int64_t(offset) * file.numChannels();
        }
        return nullptr;
    }

    // Has the block around `position` read, unless it is there. The playing thread.
    void want(int64_t position)
    {
        if (position < 0 || position >= file.numFrames())
            return;
        const int64_t wanted = position / kBlockFrames;
        Block* oldest = nullptr;
        for (auto& block : m_moving) {
            if (block.number == wanted)
                return;
            // One that is being read belongs to the disk thread.
            const bool isFree = block.number == kNothing || block.isRead.load(std::memory_order_acquire);
            if (isFree && (!oldest || block.lastUse < oldest->lastUse))
                oldest = &block;
        }
        if (!oldest)
            return;
        oldest->lastUse = ++m_time;
        oldest->isRead.store(false, std::memory_order_relaxed);
        oldest->number = wanted;
        oldest->toRead.store(wanted, std::memory_order_release);
        DiskThread::forSamples().post(shared_from_this());
    }

    void work() override
    {
        for (auto& block : m_moving) {
            const int64_t number = block.toRead.exchange(kNothing, std::memory_order_acquire);
            if (number == kNothing)
                continue;
            file.read(block.samples.data(), Long(number * kBlockFrames), kBlockFrames);
            block.isRead.store(true, std::memory_order_release);
        }
    }

    bool mark(size_t index, int64_t position)
    {
        if (index >= kNumMarks || position < 0 || position >= file.numFrames())
            return false;
        auto start = std::make_unique<Start>();
        start->position = position;
        start->frames = kBlockFrames;
        start->samples = SoundBuffer(kBlockFrames * file.numChannels());
        if (!start->samples || file.read(start->samples.data(), Long(position), kBlockFrames) != kNoErr)
            return false;
        m_marks[index] = start.get();
        const auto old = std::exchange(m_starts[index], std::move(start));
        reads.wait();
        return true;
    }

private:
    struct Block {
        SoundBuffer samples;
        // The playing thread's:
        int64_t number = kNothing;
        uint64_t lastUse = 0;
        // Between the two:
        std::atomic<int64_t> toRead = kNothing;
        std::atomic<bool> isRead = false;
    };
    struct Start {
        int64_t position = 0;
        Long frames = 0;
        SoundBuffer samples;
    };

    std::array<Block, kNumMoving> m_moving;
    uint64_t m_time = 0;
    std::array<std::atomic<Start*>, kNumMarks> m_marks {};
    std::array<std::unique_ptr<Start>, kNumMarks> m_starts;
};

std::unique_ptr<FileAudioData> FileAudioData::make(const CFileRef& file)
{
    auto blocks = std::make_shared<Blocks>(file);
    if (!blocks->open())
        return nullptr;
    blocks->mark(0, 0);
    return std::unique_ptr<FileAudioData>(new FileAudioData(std::move(blocks)));
}

int32_t FileAudioData::numFrames() const { return m_blocks->file.numFrames(); }
int32_t FileAudioData::numChannels() const { return m_blocks->file.numChannels(); }
double FileAudioData::sampleRate() const { return m_blocks->file.info().sampleRate; }
bool FileAudioData::Mark(int32_t mark, int64_t position) { return m_blocks->mark(size_t(mark), position); }

bool FileAudioData::Read(float* const* channels, int32_t count, int64_t position, int32_t frames, bool isReverse)
{
    const Pass pass(m_blocks->reader);
    bool isWhole = true;
    for (Long done = 0; done < frames;) {
        const int64_t at = position + done;
        Long length = frames - done;
        const float* samples = nullptr;
        const bool isInFile = at >= 0 && at < numFrames();
        if (isInFile) {
            samples = m_blocks->find(at, length);
            if (!samples) {
                m_blocks->want(at);
                length = Long(std::min<int64_t>(length, kBlockFrames - at % kBlockFrames));
                isWhole = false;
            }
        } else if (at < 0) {
            length = Long(std::min<int64_t>(length, -at));
        }
        if (samples)
            spread(samples, numChannels(), channels, count, done, length);
        else
            std::for_each_n(channels, count, [&](float* to) { std::fill_n(to + done, length, 0.0F); });
        done += length;
    }
    const int64_t end = isReverse ? position : position + frames;
    for (int64_t ahead = 0; ahead <= 2; ++ahead)
        m_blocks->want(isReverse ? end - ahead * kBlockFrames : end + ahead * kBlockFrames);
    return isWhole;
}

bool FileAudioData::ReadNow(float* const* channels, int32_t count, int64_t position, int32_t frames)
{
    std::vector<float> samples(size_t(std::max(frames, 0)) * size_t(numChannels()));
    const auto start = Long(std::clamp<int64_t>(position, INT32_MIN / 2, INT32_MAX / 2));
    const bool isRead = m_blocks->file.read(samples.data(), start, frames) == kNoErr;
    spread(samples.data(), numChannels(), channels, count, 0, frames);
    return isRead;
}
