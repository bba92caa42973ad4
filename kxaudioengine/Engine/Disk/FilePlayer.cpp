/*
 * Fills two alternating memory blocks per track with the sound of its regions. The device's thread
 * reports its position, which becomes a block number in m_wanted or m_scrubbed; work() then calls
 * fill() for the blocks that are due. For each track, fill() asks the feeder for regions,
 * playRegion() reads them through readSamples() into m_samples, and deliver() mixes that into the
 * block. m_reading is held while blocks are filled and m_settings just while the track list and
 * feeder are copied or replaced. Where both are needed, m_reading is locked first.
 */
#include "kxaudioengine/Engine/Disk/FilePlayer.h"

#include <algorithm>

#include "kxaudioengine/Engine/EngineParts.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"

namespace {

constexpr Long kCrossfade = 64;  // in frames; for regions with kRegionCrossfade

// Returns the audible part of a region while an armed track records between the punch positions.
AREGION heardBesideRecording(AREGION region, Long punchIn, Long punchOut)
{
    // A region that starts before the punch-in ends there at the latest: start 1000 and length
    // 3000 with a punch-in at 2000 leave a length of 1000.
    const int64_t end = int64_t(region.start) + region.length;
    if (region.start < punchIn) {
        region.length = Long(std::min<int64_t>(end, punchIn) - region.start);
    } else if (end > punchOut) {
        // Start and file offset move together, so the rest keeps its place on the timeline. With
        // start 2500, length 3500 and a punch-out at 4000, the cut is 1500 and 2000 frames remain.
        // A region that starts after the punch-out has a cut of 0.
        const Long cut = std::max(punchOut - region.start, 0);
        region.start += cut;
        region.fileOffset += cut;
        region.length -= cut;
    } else {
        // Lies completely between the punch positions. playRegion() ignores a region without
        // length.
        region.length = 0;
    }
    return region;
}

}  // namespace

// ---- The host thread ---------------------------------------------------------------------------------------------

void FilePlayer::setTracks(std::vector<Track> tracks)
{
    const std::lock_guard lock(m_settings);
    // After the swap the parameter holds the old tracks, so they are released after the lock.
    m_tracks.swap(tracks);
}

void FilePlayer::setFeeder(CDriver::Feeder feeder)
{
    const std::lock_guard lock(m_settings);
    m_feeder = feeder;
}

void FilePlayer::start(Long location)
{
    // Waits for a block that the disk thread is still filling. The location must be set before
    // fill(), which adds it to the block's start.
    const std::lock_guard lock(m_reading);
    m_location = location;
    ReadAhead::forgetProblems();
    m_wanted = m_next = 0;
    // Matches the blocks -1 and 0 that are filled below, so scrubbing that begins at position 0
    // does not read them again.
    m_scrubbed = -1;
    if (m_isOpen && m_parts.state.scrubEnabled)
        fill(-1);
    if (m_isOpen)
        fill(0);
    m_next = 1;
}

void FilePlayer::open()
{
    DiskThread::forPlaying();
    const std::lock_guard lock(m_reading);
    m_isOpen = true;
}

void FilePlayer::close()
{
    // Waits until work() has left its loop. Later calls find m_isOpen false and read nothing.
    const std::lock_guard lock(m_reading);
    m_isOpen = false;
}

// ---- The device's thread -------------------------------------------------------------------------------------------

// Once the device has left a block, its memory is refilled with the block after the next one. That starts one level
// block late, as some streams still read slightly older data.
void FilePlayer::playedTo(Position position)
{
    // With blocks of 4096 frames and a level block of 512, position 512 gives block 1 and position
    // 4608 gives block 2, which takes the memory of block 0. As m_wanted only grows here, a block
    // is requested once.
    const auto next = Long((position - m_parts.sizes.levelBlock[0]) / m_parts.sizes.memBlockLen + 1);
    if (position < m_parts.sizes.levelBlock[0] || next <= m_wanted)
        return;
    m_wanted = next;
    readSoon();
}

void FilePlayer::readSoon()
{
    if (m_parts.state.synchronous)
        work();
    else
        DiskThread::forPlaying().post(shared_from_this());
}

void FilePlayer::scrubbedTo(Position position)
{
    const Long length = m_parts.sizes.memBlockLen;
    const Position half = position - length / 2;
    // Rounds down for negative values too, where plain division would round towards zero. The
    // result is the pair of blocks whose common border is nearest: with blocks of 4096 frames,
    // position 1000 gives -1 and 0, position 3000 gives 0 and 1.
    const auto first = Long(half >= 0 ? half / length : (half + 1) / length - 1);
    if (m_scrubbed.exchange(first) != first)
        readSoon();
}

// ---- The disk thread -----------------------------------------------------------------------------------------------

void FilePlayer::work()
{
    const std::lock_guard lock(m_reading);
    // Catches up with m_wanted, which may have advanced by more than one block, or advance again
    // during the loop.
    for (; m_isOpen && !m_parts.state.scrubEnabled && m_next <= m_wanted; ++m_next)
        fill(m_next);
    if (!m_isOpen || !m_parts.state.scrubEnabled)
        return;
    const Long first = m_scrubbed;
    // Two successive numbers differ in their lowest bit, so they use different memory. That holds
    // for -1 and 0 as well.
    for (const Long number : {first, first + 1}) {
        if (m_filled[size_t(number & 1)] != number)
            fill(number);
    }
}

// Returns true if the levels have reached the block before the disk thread: they skip it, and it must not be changed.
bool FilePlayer::isLate(Position start) const
{
    return !m_parts.state.scrubEnabled && start > 0 && m_parts.state.levelPos[0] > start;
}

void FilePlayer::fill(Long number)
{
    const Position start = Position(number) * m_parts.sizes.memBlockLen;
    m_filled[size_t(number & 1)] = number;
    std::vector<Track> tracks;
    CDriver::Feeder feeder = nullptr;
    {
        // Works on copies, so the host can replace the tracks without waiting for the disk, and
        // the streams and memory in the copies live until the block is done.
        const std::lock_guard lock(m_settings);
        tracks = m_tracks;
        feeder = m_feeder;
    }
    const Long length = m_parts.sizes.memBlockLen;
    bool isFilledByNeighbour = false;
    for (const auto& track : tracks) {
        // Checked again for each track, as reading the previous ones takes time. The remaining
        // tracks of a late block are left untouched.
        if (isLate(start)) {
            ReadAhead::countMissed(length);
            return;
        }
        // Positions of regions are limited to 32 bits.
        constexpr Position kEndOfRegions = INT32_MAX;
        const Position window = m_location + start + track.stream->timeOffset;
        // Beyond the last position both ends become equal, so the feeder is not called and the
        // block stays silent.
        const auto windowStart = Long(std::min(window, kEndOfRegions));
        const auto windowEnd = Long(std::min(window + length, kEndOfRegions));
        const AREGION* region =
            feeder && windowStart < windowEnd ? feeder(windowStart, windowEnd, track.feederValue) : nullptr;
        // The previous track has written its right channel into this track's memory, which must
        // not be cleared. The flag is reset here, so just one track is skipped.
        if (std::exchange(isFilledByNeighbour, false))
            continue;
        m_track = &track;
        m_block = &track.memory->blockAt(start);
        m_rightBlock = track.right ? &track.right->blockAt(start) : nullptr;
        m_hasRightSound = false;
        // Withdraws the block while its content changes. It gets its position back in readFor
        // after the regions are written, unless the levels have overtaken it in the meantime.
        m_block->readFor = MDMem::kNoPosition;
        m_block->clear();
        m_block->position = start;

        const AREGION* before = nullptr;
        const auto& state = m_parts.state;
        const bool punches = state.recordEnabled && track.isArmed && !(CMDPelionInterface::GetFastPunchStatus() & 1);
        for (AREGION heard; region; before = region, region = region->next) {
            heard = punches ? heardBesideRecording(*region, state.punchIn, state.punchOut) : *region;
            playRegion(heard, windowStart, before);
        }
        if (!isLate(start))
            m_block->readFor = start;
        if (m_hasRightSound) {
            m_rightBlock->readFor = start;
            isFilledByNeighbour = true;
        }
    }
}

// Writes the part of the region that lies in the window into the block.
void FilePlayer::playRegion(const AREGION& region, Long windowStart, const AREGION* before)
{
    const Long length = m_parts.sizes.memBlockLen;
    // Computed in 64 bits, as start plus length may exceed the range of Long.
    const int64_t first = std::max<int64_t>(region.start, windowStart);
    const int64_t last = std::min<int64_t>(int64_t(region.start) + region.length, int64_t(windowStart) + length);
    if (first >= last)
        return;
    const auto offset = Long(first - windowStart);
    const auto frames = Long(last - first);

    // Some loops are rendered by the host instead of read from a file.
    if (MDFile* loop = CMDPelionInterface::RBXREXDriverFile(nullptr, 0); loop && loop == region.file) {
        CMDPelionInterface::RBXGetREXBuffer(
            m_block->channel(0), m_track->mode == kModeStereo ? m_block->channel(1) : nullptr);
        m_block->format = m_track->mode == kModeStereo ? kBusStereo : kBusMono;
        m_block->markWritten(eProcessLevel(0));
        return;
    }
    // The region's pointer serves as a key until the file is found. The shared_ptr then keeps the
    // file alive while it is read. The second file of a pair leads back to the first, from which
    // readSamples() finds both.
    auto file = m_parts.files.find(region.file);
    if (file && file->linkedFrom)
        file = m_parts.files.find(file->linkedFrom);
    if (!file || !file->isOpen())
        return;
    // Crossfades with the previous region. That is read first, as an elastic player continues where it last read.
    const bool follows = before && int64_t(before->start) + before->length == region.start && region.start == first;
    const auto outgoing = follows && (region.flags & kRegionCrossfade) ? m_parts.files.find(before->file) : nullptr;
    // A region that starts 20 frames before the end of the block is faded within these 20 frames,
    // as the fade does not continue in the next block.
    const Long fade = outgoing && outgoing->isOpen() ? std::min(frames, kCrossfade) : 0;
    std::vector<float> fading;
    if (fade > 0) {
        // The outgoing sound is what follows the end of the previous region in its file.
        readSamples(*outgoing, *before, before->fileOffset + before->length, fade);
        m_samples.swap(fading);
    }

    const auto gainOf = [](const AREGION& sounding) { return sounding.gain > 0 ? sounding.gain : 1.0F; };
    const auto fileFrame = Long(region.fileOffset + (first - region.start));
    // After an error the block still gets whatever is in m_samples.
    if (!readSamples(*file, region, fileFrame, frames))
        ReadAhead::tellProblem(file->name());
    deliver(*file, offset, frames, gainOf(region), 0);
    // Comes after the new region is in the block, as deliver() fades from m_samples to what it
    // finds there.
    if (fade > 0) {
        m_samples.swap(fading);
        deliver(*outgoing, offset, fade, gainOf(*before), fade);
    }
}

// Reads interleaved frames into m_samples. The second file of a pair is the right channel.
bool FilePlayer::readSamples(MDFile& file, const AREGION& region, Long first, Long frames)
{
    const auto pair = file.numChannels() == 1 ? m_parts.files.find(file.linked) : nullptr;
    const Long channels = pair ? 2 : file.numChannels();
    m_samples.resize(size_t(frames) * size_t(channels));
    if (!pair && m_track->elastic && m_track->elastic->changes(file, region))
        return m_track->elastic->read(file, region, first, frames, m_samples.data()) == kNoErr;
    if (!pair)
        return file.read(m_samples.data(), first, frames) == kNoErr;

    std::vector<float> side(size_t(frames) * size_t(std::max(pair->numChannels(), 1)));
    bool isWhole = true;
    for (size_t channel = 0; channel < 2; ++channel) {
        MDFile& half = channel == 0 ? file : *pair;
        // The read comes before `&& isWhole`, so the second file is read even if the first one
        // failed.
        isWhole = half.read(side.data(), first, frames) == kNoErr && isWhole;
        for (Long i = 0; i < frames; ++i)
            m_samples[size_t(i) * 2 + channel] = side[size_t(i) * size_t(half.numChannels())];
    }
    return isWhole;
}

// Writes m_samples into the block. With `fadeFrames`, crossfades from m_samples to the existing content.
void FilePlayer::deliver(const MDFile& file, Long offset, Long frames, float gain, Long fadeFrames)
{
    // Derived from the size, so m_samples must hold exactly `frames` frames.
    const auto channels = Long(m_samples.size()) / frames;
    const auto put = [&](MDMem& block, int slot, auto sampleAt) {
        float* to = block.channel(slot);
        if (!to)
            return;
        to += offset;
        for (Long i = 0; i < frames; ++i) {
            // Without a fade this is 0 and the sample replaces the old content. In a fade of 64
            // frames it runs from 1/64 to 1, where nothing is left of m_samples.
            const float in = fadeFrames > 0 ? float(i + 1) / float(fadeFrames) : 0;
            to[i] = to[i] * in + sampleAt(i) * gain * (1 - in);
        }
        block.markWritten(eProcessLevel(0));
    };
    const auto channel = [&](Long index) {
        return [=, this](Long i) { return m_samples[size_t(i * channels + index)]; };
    };
    if (channels > 2) {
        for (Long i = 0; i < channels; ++i) {
            if (const Long slot = file.info().channelIDs[i]; slot >= 0 && slot < kNumChannelSlots)
                put(*m_block, int(slot), channel(i));
        }
        m_block->format.raiseTo(file.info().busFormat);
    } else if (channels < 2) {
        put(*m_block, 0, channel(0));
        // An earlier region has made the block wider than mono, so this one must sound on the
        // right as well.
        if (m_block->format > kBusMono)
            put(*m_block, 1, channel(0));
        m_block->format.raiseTo(kBusMono);
    } else if (m_rightBlock) {
        // The next track's memory is taken over at the first stereo sound in the block. Without
        // any, that track plays its own regions.
        if (!std::exchange(m_hasRightSound, true)) {
            m_rightBlock->readFor = MDMem::kNoPosition;
            m_rightBlock->clear();
            m_rightBlock->position = m_block->position.get();
        }
        put(*m_block, 0, channel(0));
        put(*m_rightBlock, 0, channel(1));
        m_block->format.raiseTo(kBusMono);
        m_rightBlock->format.raiseTo(kBusMono);
    } else if (m_track->mode != kModeMono || m_track->isFrozen) {
        // If the previous region was mono, copy it to the right channel as well.
        if (m_block->format == kBusMono && m_block->channel(1))
            std::copy_n(m_block->channel(0), offset, m_block->channel(1));
        put(*m_block, 0, channel(0));
        put(*m_block, 1, channel(1));
        m_block->format.raiseTo(kBusStereo);
    } else {
        // A mono track that is not frozen gets the average of both channels.
        put(*m_block, 0, [&](Long i) { return (channel(0)(i) + channel(1)(i)) * 0.5F; });
        m_block->format.raiseTo(kBusMono);
    }
}
