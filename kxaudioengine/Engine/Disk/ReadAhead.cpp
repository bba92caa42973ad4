/*
 * Moves audio from the disk to real-time players that must not wait. A player claims a reader with
 * begin(), requests blocks early with want() and picks them up with find(). want() and end() post
 * the reader to the disk thread, which runs work(). Each block changes hands through two atomics:
 * toRead carries the request over, isRead hands the samples back. After end(), work() releases the
 * source and makes the reader free again.
 */
#include "kxaudioengine/Engine/Disk/ReadAhead.h"

#include <algorithm>
#include <set>

#include "platform/base/Clock.h"
#include "platform/base/Settings.h"

namespace {

std::atomic<int> g_numWaiting = 0;  // number of blocks still to be read

struct Problems {
    std::mutex mutex;
    std::set<std::string> told;
    std::vector<std::string> waiting;
    int64_t missed = 0;  // frames
    double missedLately = 0;
    bool hasToldOfMissed = false;
};
Problems& problems()
{
    static auto& instance = *new Problems;
    return instance;
}

std::array<std::shared_ptr<ReadAhead>, ReadAheadPool::kMost>& pool()
{
    static auto& instance = *new std::array<std::shared_ptr<ReadAhead>, ReadAheadPool::kMost>;
    return instance;
}

size_t numBlocks()
{
    constexpr int fewest = 8;
    constexpr int most = 32;  // limited, as the real-time thread searches all blocks for each request
    const int ofTrack = settings::value("MD_NumFileBlocksPerTrack").toInt(fewest);
    const int additional = settings::value("MD_AdditionalFileBlocks").toInt(0);
    // For example, 12 blocks and 30 additional ones make 42, which is cut to 32.
    return size_t(std::min(std::clamp(ofTrack, fewest, most) + std::clamp(additional, 0, most), most));
}

}  // namespace

ReadAhead::ReadAhead()
    : m_blockFrames(settings::value("MD_DoubleFileBlockSize").toBool() ? 16384 : 8192), m_blocks(numBlocks())
{
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

bool ReadAhead::begin(const std::shared_ptr<FrameSource>& source)
{
    bool isFree = true;
    if (!m_isFree.compare_exchange_strong(isFree, false))
        return false;
    m_source = source;
    m_hasFailed = false;
    return true;
}

const float* ReadAhead::find(int64_t position, Long& count)
{
    const int64_t wanted = position / m_blockFrames;
    for (auto& block : m_blocks) {
        // Negative positions need their own test because division rounds toward zero: -5 would
        // count as block 0. The acquire makes the samples and hasFailed visible that fill() stored
        // before setting isRead.
        if (block.number != wanted || position < 0 || !block.isRead.load(std::memory_order_acquire))
            continue;
        block.lastUse = ++m_time;
        if (block.hasFailed)
            return nullptr;
        const auto offset = Long(position % m_blockFrames);
        // With blocks of 8192 frames, position 20000 is frame 3616 of block 2, so at most 4576
        // frames are returned.
        count = std::min(count, m_blockFrames - offset);
        return block.samples.data() + int64_t(offset) * m_source->numChannels();
    }
    return nullptr;
}

// Replaces the block used least recently; unused ones have a lastUse of 0 and go first. While the
// disk thread owns all blocks, the request is dropped and the player has to repeat it. A block
// that could not be read counts as present.
void ReadAhead::want(int64_t position)
{
    constexpr Long kFramesAfter = 8;  // silent frames, for interpolation at the last frames
    if (position < 0 || position >= int64_t(m_source->numFrames()) + kFramesAfter)
        return;
    const int64_t wanted = position / m_blockFrames;
    Block* oldest = nullptr;
    for (auto& block : m_blocks) {
        if (block.number == wanted) {
            block.lastUse = ++m_time;
            return;
        }
        // A block that is being read belongs to the disk thread.
        const bool isFree = block.number == kNothing || block.isRead.load(std::memory_order_acquire);
        if (isFree && (!oldest || block.lastUse < oldest->lastUse))
            oldest = &block;
    }
    if (!oldest)
        return;
    oldest->lastUse = ++m_time;
    oldest->number = wanted;
    oldest->isRead.store(false, std::memory_order_relaxed);
    // Counted before the request is published, so that work() cannot subtract it first. The
    // release on toRead also publishes the cleared isRead.
    ++g_numWaiting;
    oldest->toRead.store(wanted, std::memory_order_release);
    DiskThread::forSamples().post(shared_from_this());
}

// The disk thread releases the file, as closing it takes time.
void ReadAhead::end()
{
    m_hasEnded = true;
    DiskThread::forSamples().post(shared_from_this());
}

// ---- The disk threads ----------------------------------------------------------------------------------------------

void ReadAhead::work()
{
    for (auto& block : m_blocks) {
        const int64_t number = block.toRead.exchange(kNothing, std::memory_order_acquire);
        if (number == kNothing)
            continue;
        if (!m_hasEnded)
            fill(block, number);
        --g_numWaiting;
    }
    if (!m_hasEnded.exchange(false))
        return;
    // A request may have arrived after the loop above passed its block. The numbers are cleared
    // too, or find() would give samples of this source to the next one.
    for (auto& block : m_blocks) {
        if (block.toRead.exchange(kNothing) != kNothing)
            --g_numWaiting;
        block.number = kNothing;
        block.lastUse = 0;
        block.isRead = false;
    }
    m_source.reset();
    // Must come last: from here on begin() may succeed on another thread and set a new source.
    m_isFree = true;
}

void ReadAhead::fill(Block& block, int64_t number)
{
    const Long size = m_blockFrames * m_source->numChannels();
    if (!block.samples || block.samples.size() < size)
        block.samples = SoundBuffer(size);
    if (!block.samples)
        return;
    block.hasFailed = m_source->read(block.samples.data(), Long(number * m_blockFrames), m_blockFrames) != kNoErr;
    if (block.hasFailed) {
        m_hasFailed = true;
        tellProblem(m_source->name());
    }
    block.isRead.store(true, std::memory_order_release);
}

void ReadAhead::waitUntilIdle()
{
    constexpr uint64_t kTimeout = 2'000'000;
    for (const uint64_t start = microsecondsNow(); g_numWaiting > 0 && microsecondsNow() - start < kTimeout;)
        sleepMicroseconds(50);
}

// ---- Problems ------------------------------------------------------------------------------------------------------

void ReadAhead::tellProblem(const std::string& name)
{
    const std::lock_guard lock(problems().mutex);
    if (problems().told.insert(name).second)
        problems().waiting.push_back(name);
}

bool ReadAhead::hasFallenBehind()
{
    constexpr double kMany = 20'000;
    constexpr double kStays = 0.97;  // decay per call: halves the value within a second
    const std::lock_guard lock(problems().mutex);
    const int64_t missed = numMissed();
    // Adds the frames missed since the last call to a decaying sum. A steady loss of 600 frames
    // per call approaches 600 / 0.03 = 20000, so a lasting loss must be larger than that to be
    // reported.
    problems().missedLately =
        kStays * problems().missedLately + double(missed - std::exchange(problems().missed, missed));
    return problems().missedLately > kMany && !std::exchange(problems().hasToldOfMissed, true);
}

std::string ReadAhead::takeProblem()
{
    const std::lock_guard lock(problems().mutex);
    auto& waiting = problems().waiting;
    if (waiting.empty())
        return {};
    const auto name = waiting.front();
    waiting.erase(waiting.begin());
    return name;
}

void ReadAhead::forgetProblems()
{
    const std::lock_guard lock(problems().mutex);
    problems().told.clear();
    problems().missed = numMissed();
    problems().missedLately = 0;
    problems().hasToldOfMissed = false;
}

// ---- All readers ---------------------------------------------------------------------------------------------------

void ReadAheadPool::fill()
{
    DiskThread::forSamples();
    for (auto& reader : pool()) {
        if (!reader)
            reader = std::make_shared<ReadAhead>();
    }
}

// Each call starts its search one place further, so that voices starting together seldom compete
// for a reader; after place 511 comes 0. The pool keeps ownership, and the reader stays taken
// until end().
ReadAhead* ReadAheadPool::take(const std::shared_ptr<FrameSource>& source)
{
    static std::atomic<size_t> next = 0;
    const size_t first = next.fetch_add(1);
    for (size_t i = 0; i < kMost; ++i) {
        ReadAhead* reader = pool()[(first + i) % kMost].get();
        if (reader && reader->begin(source))
            return reader;
    }
    return nullptr;
}
