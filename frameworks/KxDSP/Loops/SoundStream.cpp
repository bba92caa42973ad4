/*
 * Streams a file in blocks of 4096 frames. Blocks at the start and at the markers go to m_kept for
 * good, while the others pass through the 48 reusable buffers of m_moving. follow() publishes the
 * position, work() loads one missing block for it, and frames() hands out pointers, or null,
 * without waiting. Block numbers and held indices are atomic, and through them the two threads
 * agree when a buffer may be overwritten. Once no block needs loading, work() extends the
 * overview; look() watches the file on disk.
 */
#include "frameworks/KxDSP/Loops/SoundStream.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/base/FileState.h"
#include "platform/base/MovedFiles.h"

SoundStream::Version SoundStream::Version::of(const std::string& path)
{
    struct stat status {};
    if (stat(presentPath(path).c_str(), &status) != 0)
        return {};
    return {status.st_ino, status.st_dev, status.st_size, nanosecondsOf(status.st_mtim)};
}

// The length is taken from m_file, so m_file must stay declared ahead of m_length, and that ahead
// of m_numBlocks and m_overview.
SoundStream::SoundStream(Source source, std::unique_ptr<KxDSPSoundFile> file, double sampleRate, bool makesOverview)
    : m_source(std::move(source)),
      m_seen(m_source.version),
      m_sampleRate(sampleRate),
      m_file(std::move(file)),
      m_length(m_file->numFrames),
      m_numBlocks((m_length + kBlockFrames - 1) / kBlockFrames),
      m_overview(std::make_shared<SoundOverview>(m_length, SoundOverview::stepFor(m_length))),
      m_isOverviewComplete(!makesOverview)
{
    for (const auto& [name, frame] : m_file->markers) {
        if (frame >= 0 && frame < m_length)
            m_markers.push_back({name, frame});
    }
    // The sort is stable, so of several markers at one frame the first in the file remains.
    std::ranges::stable_sort(m_markers, {}, &LoopView::Marker::frame);
    const auto same = std::ranges::unique(m_markers, {}, &LoopView::Marker::frame);
    m_markers.erase(same.begin(), same.end());
    // Named markers use up a number, too: an unnamed one after a named one becomes "Marker 2".
    for (int number = 1; auto& marker : m_markers) {
        if (marker.name.empty())
            marker.name = "Marker " + std::to_string(number);
        ++number;
    }
    keepBlocks(sampleRate);
}

void SoundStream::keepBlocks(double sampleRate)
{
    const auto keep = [&](int64_t frame) {
        // At 48 kHz, half a second is 24,000 frames, so a marker at frame 10,000 keeps blocks 2 to
        // 8.
        const int64_t last = std::min(frame + int64_t(kKeptSeconds * sampleRate), m_length - 1) / kBlockFrames;
        for (int64_t number = frame / kBlockFrames; number <= last; ++number)
            m_keptNumbers.push_back(number);
    };
    keep(0);
    for (size_t i = 0; i < std::min(m_markers.size(), kMostMarkersKept); ++i)
        keep(m_markers[i].frame);
    std::ranges::sort(m_keptNumbers);
    const auto same = std::ranges::unique(m_keptNumbers);
    m_keptNumbers.erase(same.begin(), same.end());
    // Blocks contain atomics and cannot be moved, so the vector gets its final size at once. Its
    // indices match those of m_keptNumbers, which must stay sorted for find().
    m_kept = std::vector<Block>(m_keptNumbers.size());
    // Nothing is followed yet, so work() turns straight to the kept blocks. Only those of the
    // first half second are loaded here; later calls load those of the markers.
    const int64_t numFirst = std::min(int64_t(kKeptSeconds * sampleRate), m_length - 1) / kBlockFrames + 1;
    while (m_nextKept < size_t(numFirst) && !m_hasFailed)
        work();
}

// ---- The reading thread --------------------------------------------------------------------------------------------

bool SoundStream::isAhead(int64_t number, int64_t first, bool cycles) const
{
    const int64_t distance = number - first;
    // With cycles, block 5 of 100 is ahead of block 90: -85 + 100 = 15, which is less than 32.
    return distance >= 0 ? distance < kNumAhead : cycles && distance + m_numBlocks < kNumAhead;
}

// Returns a block that is neither needed nor in use. There are always enough blocks.
int32_t SoundStream::freeBlock(int64_t first, bool cycles)
{
    // Of the 48 buffers, at most 32 are ahead, 2 held and 2 needed for an ending. Going round in a
    // circle leaves the latest ones untouched longest.
    for (int32_t tries = 0; tries < kNumMoving; ++tries) {
        m_lastTaken = (m_lastTaken + 1) % kNumMoving;
        Block& block = m_moving[size_t(m_lastTaken)];
        const int64_t number = block.number;
        const auto isHeld = [&] {
            const int64_t ending = m_ending;
            return std::ranges::any_of(m_held, [&](const auto& held) { return held == m_lastTaken; })
                || (number != kNone && ending != kNone && (number == ending || number == ending + 1));
        };
        if (isHeld() || (number != kNone && isAhead(number, first, cycles)))
            continue;
        // Real-time threads first publish which block they use, then check that it is still valid.
        block.number = kNone;
        // frames() stores its index before it checks the number, and here the number is cleared
        // before the indices are checked again. So at least one side notices the other. If a voice
        // was faster, the number is put back, as the samples are still intact.
        if (!isHeld())
            return m_lastTaken;
        block.number = number;
    }
    return kNone;
}

SoundStream::Work SoundStream::fetch(int32_t index, int64_t number)
{
    Block& block = index == kNone ? m_kept[m_nextKept] : m_moving[size_t(index)];
    if (!block.samples)
        block.samples = std::make_unique<float[]>(2 * size_t(kBlockFrames));
    const int64_t start = number * kBlockFrames;
    // The last block can be short: of 10,000 frames, block 2 holds 1808. The right channel still
    // begins 4096 samples after the left one.
    const auto count = size_t(std::min<int64_t>(kBlockFrames, m_length - start));
    // The number is stored only after the samples, so whoever finds it can use the whole block.
    const bool isRead = m_file->read(
        start, std::span(block.samples.get(), count), std::span(block.samples.get() + kBlockFrames, count));
    // Blocks that cannot be read stay missing, so the sound fades out before them. They are tried again a little later.
    if (isRead)
        block.number = number;
    // Only the first failure is reported as FileFails, later ones as Done, because m_hasFailed
    // stays set.
    return isRead ? Work::MoreToDo : std::exchange(m_hasFailed, true) ? Work::Done : Work::FileFails;
}

SoundStream::Work SoundStream::work()
{
    // Read once, so that a follow() meanwhile cannot mix two positions in one search.
    const int64_t first = m_firstWanted;
    const bool cycles = m_cycles;
    for (int64_t distance = 0; m_isFollowed && distance < std::min<int64_t>(kNumAhead, m_numBlocks); ++distance) {
        int64_t number = first + distance;
        if (number >= m_numBlocks && !cycles)
            break;
        number %= m_numBlocks;
        if (find(number) != kNone)
            continue;
        const int32_t block = freeBlock(first, cycles);
        if (block != kNone)
            return fetch(block, number);
        break;
    }
    if (m_nextKept < m_kept.size()) {
        const Work result = fetch(kNone, m_keptNumbers[m_nextKept]);
        // Advances after a failure as well, so that one unreadable block does not hold up the
        // rest.
        ++m_nextKept;
        return result;
    }
    return m_isOverviewComplete ? Work::Done : extendOverview();
}

void SoundStream::readFrom(int64_t frame)
{
    constexpr int32_t numBlocks = 16;
    // Must come first, as work() ignores the position until something is followed.
    follow(frame, false);
    for (int32_t i = 0; i < numBlocks && !m_hasFailed && !isReadAhead(); ++i)
        work();
}

bool SoundStream::isOutdated() const
{
    const auto now = Version::of(path());
    // A missing file has number 0 and does not count as outdated.
    return now.number != 0 && now != m_source.version;
}

SoundStream::Change SoundStream::look()
{
    constexpr int32_t calm = 5;
    constexpr int32_t missed = 2;
    const uint32_t followed = m_numFollowed;
    // Time is measured in followed blocks: at 48 kHz, the twelfth one reaches 49,152 frames and
    // allows a look.
    if (m_source.isCopy || (followed - m_lookedAt) * double(kBlockFrames) < m_sampleRate)
        return Change::None;
    m_lookedAt = followed;
    const auto now = Version::of(path());
    m_numCalmLooks = std::exchange(m_seen, now) == now ? m_numCalmLooks + 1 : 0;
    const bool isWritten = now != m_source.version && now.number == m_source.version.number;
    // m_source.version stays that of the opening, so isWritten remains true after a change. Five
    // looks without a further change are what ends the growing.
    m_isGrowing = (m_isGrowing || isWritten) && m_numCalmLooks < calm;
    // A new mix that is whole, but shorter, is not missed.
    const bool isMissed = m_isGrowing && m_numCalmLooks < missed && !has(m_firstWanted * kBlockFrames);
    m_numSilentLooks = isMissed ? m_numSilentLooks + 1 : 0;
    // Equality reports each silence once; further silent looks count past it.
    if (m_numSilentLooks == missed)
        return Change::IsMissed;
    return isWritten ? Change::Written : Change::None;
}

SoundStream::Work SoundStream::extendOverview()
{
    constexpr size_t frames = 16384;
    std::vector<float> samples(2 * frames);
    const auto count = size_t(std::min<int64_t>(frames, m_length - m_overviewEnd));
    const std::span left(samples.data(), count);
    const std::span right(samples.data() + frames, count);
    if (!m_fileForOverview)
        m_fileForOverview = m_file->openAgain();
    const bool isRead = m_fileForOverview && m_fileForOverview->read(m_overviewEnd, left, right);
    m_overview->add(m_overviewEnd, left, right);
    m_overviewEnd += int64_t(count);
    if (isRead && m_overviewEnd < m_length)
        return Work::MoreToDo;
    m_fileForOverview = nullptr;
    m_isOverviewComplete = true;
    // A failure ends the overview for good, too. It is reported as FileFails unless an earlier
    // failure was.
    return isRead || std::exchange(m_hasFailed, true) ? Work::OverviewComplete : Work::FileFails;
}

bool SoundStream::isReadAhead() const
{
    const auto isThere = [](const Block& block) { return block.number != kNone; };
    for (int64_t distance = 0; m_isFollowed && distance < std::min<int64_t>(kNumAhead, m_numBlocks); ++distance) {
        const int64_t number = m_firstWanted + distance;
        if ((number < m_numBlocks || m_cycles) && find(number % m_numBlocks) == kNone)
            return false;
    }
    // Kept blocks count as well, since playback can jump to their markers.
    return std::ranges::all_of(m_kept, isThere);
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

bool SoundStream::follow(int64_t frame, bool cycles)
{
    const int64_t first = frame / kBlockFrames;
    // Within a block nothing is new, so steady playback asks for work once in 4096 frames, while a
    // jump to another block asks at once.
    const bool isNews = !m_isFollowed || first != m_firstWanted || cycles != m_cycles;
    m_firstWanted = first;
    m_cycles = cycles;
    m_isFollowed = true;
    m_numFollowed += isNews;
    return isNews;
}

// Returns an index in m_kept, or the size of m_kept + an index in m_moving.
int32_t SoundStream::find(int64_t number) const
{
    // A kept block that is not loaded yet may already be in m_moving, so the search goes on there.
    const auto kept = std::ranges::lower_bound(m_keptNumbers, number);
    if (kept != m_keptNumbers.end() && *kept == number) {
        const auto index = size_t(kept - m_keptNumbers.begin());
        if (m_kept[index].number == number)
            return int32_t(index);
    }
    for (size_t i = 0; i < m_moving.size(); ++i) {
        if (m_moving[i].number == number)
            return int32_t(m_kept.size() + i);
    }
    return kNone;
}

SoundStream::Frames SoundStream::frames(int64_t frame, int voice)
{
    const int64_t number = frame / kBlockFrames;
    const auto offset = int32_t(frame % kBlockFrames);
    const auto rest = int64_t(kBlockFrames - offset);
    if (frame >= m_length)  // until the file has grown
        return {nullptr, nullptr, int32_t(rest)};
    // With 10,000 frames, frame 9000 has offset 808 in block 2; 3288 frames remain in the block
    // but 1000 in the file, so the count is 1000.
    const auto count = int32_t(std::min(rest, m_length - frame));
    const int32_t index = find(number);
    const Block* block = nullptr;
    if (index >= 0 && size_t(index) < m_kept.size()) {
        // Kept blocks are never reused and need no hold, so the voice's former buffer becomes
        // free.
        letGo(voice);
        block = &m_kept[size_t(index)];
    } else if (index != kNone) {
        const int32_t moving = index - int32_t(m_kept.size());
        // Held first, then checked: freeBlock() may have cleared the number since find(), and then
        // the samples must not be used.
        m_held[size_t(voice)] = moving;
        if (m_moving[size_t(moving)].number == number)
            block = &m_moving[size_t(moving)];
    }
    // The count is valid without data, so the caller knows how many frames to bridge.
    if (!block)
        return {nullptr, nullptr, count};
    return {block->samples.get() + offset, block->samples.get() + kBlockFrames + offset, count};
}
