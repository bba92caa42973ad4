/*
 * Carries audio from the real-time thread to files. take() copies frames from the engine's
 * memories into a ring; work() empties it on the disk thread, and write() distributes the frames
 * over the regions that the host reports. The first error ends the recording and stays in m_error.
 * The host calls finish() to wait for the ring, or continueIn() to switch to another region; both
 * lock m_writing, which work() holds while it runs.
 */
#include "kxaudioengine/Engine/Disk/Recording.h"

#include <algorithm>
#include <cmath>

#include "kxaudioengine/Engine/Disk/LockWithTimeout.h"
#include "kxaudioengine/Engine/Playing/ProcessBlock.h"
#include "platform/base/Clock.h"

namespace {

// The longest pause of a disk that is bridged.
constexpr Long kSecondsOfRing = 20;
// How many frames to collect before waking the disk thread.
constexpr Long kFramesToWake = 8192;
constexpr size_t kMostChannels = 8;

float peakOf(std::span<const float> samples)
{
    float peak = 0;
    for (const float sample : samples)
        peak = std::max(peak, std::abs(sample));
    return peak;
}

}  // namespace

// m_ring is sized from m_setup, so m_setup has to be declared before it. At 48000 Hz the ring has
// 960000 frames. Channels after the eighth are not recorded.
Recording::Recording(Setup setup)
    : m_setup(std::move(setup)),
      m_ring(int(std::clamp<size_t>(m_setup.channels.size(), 1, kMostChannels)), kSecondsOfRing * m_setup.sampleRate)
{
    DiskThread::forRecording();
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

void Recording::take(Position position, Long frames, bool isSilent, bool isSynchronous)
{
    if (m_isOver || frames <= 0)
        return;
    if (!m_hasBegun) {
        m_begin = position;
        m_hasBegun = true;
    }
    std::array<const float*, kMostChannels> samples {};
    for (Long done = 0; done < frames;) {
        Long count = frames - done;
        for (size_t i = 0; i < size_t(m_ring.channels()); ++i) {
            const auto& [memory, slot] = m_setup.channels[i];
            samples[i] = nullptr;
            if (!memory)
                continue;
            const MDMem& block = memory->blockAt(position + done);
            const Long offset = memory->offsetOf(position + done);
            // The shortest block limits the piece for all channels: if one has 300 frames left of
            // 512 wanted, 300 are added now and the rest later.
            count = std::min(count, block.frames - offset);
            const float* channel = block.channel(slot);
            if (!isSilent && block.isWritten() && channel)
                samples[i] = channel + offset;
        }
        // The disk thread derives positions from the number of frames in the ring, so after a gap
        // all later frames would be placed too early. A full ring therefore ends the recording.
        if (!m_ring.add(samples, count)) {
            m_isTooSlow = true;
            m_isOver = true;
            break;
        }
        done += count;
    }
    m_waitingToWake += frames;
    // Calls of 512 frames wake the disk thread every 16th time. A full ring wakes it at once,
    // unless the call is synchronous.
    if (isSynchronous || (m_waitingToWake < kFramesToWake && !m_isOver))
        return;
    m_waitingToWake = 0;
    DiskThread::forRecording().post(shared_from_this());
}

// ---- The disk thread -----------------------------------------------------------------------------------------------

void Recording::work()
{
    const std::lock_guard lock(m_writing);
    const Long channels = m_ring.channels();
    while (true) {
        // Read this flag first; later changes wake this thread again.
        const bool isTooSlow = m_isTooSlow;
        const auto samples = m_ring.waiting();
        const Long frames = std::min(Long(samples.size()) / channels, kFramesToWake);
        if (frames == 0) {
            // Reported when the ring is empty, so that the frames taken before the overflow are
            // still written.
            if (isTooSlow)
                end(kFileBusy);
            return;
        }
        // The position advances even after a disk error.
        if (m_error == 0)
            end(write(samples.first(size_t(frames * channels)), m_position, frames));
        m_position += frames;
        m_ring.take(frames);
    }
}

void Recording::end(Long error)
{
    if (error == 0 || m_error != 0)
        return;
    m_error = error;
    m_isOver = true;
    if (m_file)
        m_file->stopRecording();
}

// Updates m_region to the region at `position`. Returns false if the host has none there.
bool Recording::findRegion(Long position)
{
    if (position >= m_windowEnd) {
        const Long length = m_setup.windowLength;
        // Rounds down for negative positions too: with a length of 1000, position -250 gives the
        // window from -1000 to 0. With isRunning set, the host is asked once, as that window has
        // no end.
        const Long start = m_setup.isRunning ? 0 : position - ((position % length) + length) % length;
        const auto end = Long(std::min<int64_t>(int64_t(start) + length, INT32_MAX));
        const auto region = m_setup.regionAt(start, end);
        m_windowEnd = m_setup.isRunning ? INT64_MAX : int64_t(start) + length;
        m_hasRegion = region && region->file;
        if (m_hasRegion) {
            m_region = *region;
            m_file = m_setup.files->find(m_region.file);
        }
    }
    return m_hasRegion && m_file && m_file->isRecording();
}

// Writes those frames that belong into the file.
Long Recording::write(std::span<const float> samples, int64_t taken, Long frames)
{
    const Long channels = m_ring.channels();
    for (Long done = 0; done < frames;) {
        const int64_t time = taken + done + (m_setup.isRunning ? 0 : m_begin + m_setup.offset);
        if (time > INT32_MAX)
            return kFileTooLarge;
        const bool hasRegion = findRegion(Long(time));
        const auto count = Long(std::min<int64_t>(frames - done, m_windowEnd - time));
        const auto piece = samples.subspan(size_t(done * channels), size_t(count * channels));
        done += count;
        if (!hasRegion)
            continue;

        const int64_t start = m_setup.isRunning ? 0 : m_region.start;
        const float level = peakOf(piece);
        m_lastLevel = level;
        // Sound past the region's end lengthens this copy of the region: with start 0 and length
        // 48000, a loud piece from 47000 to 55192 makes the length 55192.
        if (m_setup.followsTail && level > kSilence && time + count > start + m_region.length)
            m_region.length = Long(time + count - start);
        const int64_t first = std::max(time, start);
        const int64_t last = std::min(time + count, start + m_region.length);
        if (first >= last)
            continue;

        const Long fileChannels = m_file->numChannels();
        // The room in the file after the place to write to, negative if that place is beyond the
        // maximum. What fits is written before kFileTooLarge is returned below.
        const int64_t most = m_file->mostFrames() - (first - start + m_region.fileOffset);
        const auto length = Long(std::min(last - first, most));
        const float* from = piece.data() + (first - time) * channels;
        // Mono goes to all channels of the file. Otherwise, channels missing in the recording are
        // silent and surplus ones are dropped.
        if (length > 0 && fileChannels != channels) {
            m_interleaved.resize(size_t(length * fileChannels));
            for (Long i = 0; i < length; ++i) {
                for (Long channel = 0; channel < fileChannels; ++channel)
                    m_interleaved[size_t(i * fileChannels + channel)] = channel < channels
                        ? from[i * channels + channel]
                        : channels == 1 ? from[i]
                                        : 0;
            }
            from = m_interleaved.data();
        }
        if (length > 0) {
            if (const Long error = m_file->write(from, Long(first - start + m_region.fileOffset), length))
                return error;
            m_framesWritten += length;
            m_peak = std::max(m_peak.load(), level);
        }
        if (length < last - first)
            return kFileTooLarge;
    }
    return kNoErr;
}

// ---- The host thread ---------------------------------------------------------------------------------------------

Long Recording::finish()
{
    m_isOver = true;
    const uint64_t timeout = m_isTooSlow ? kDiskTimeout / 10 : kDiskTimeout;  // a full ring has already waited
    int64_t waiting = m_ring.numWaiting();
    uint64_t since = microsecondsNow();
    // The timeout starts again whenever the ring has become emptier, so it limits a standstill of
    // the disk, not the total time.
    while (waiting > 0 && m_error == 0) {
        DiskThread::forRecording().post(shared_from_this());
        sleepMicroseconds(2'000);
        const int64_t now = m_ring.numWaiting();
        if (now < waiting)
            since = microsecondsNow();
        else if (microsecondsNow() - since > timeout)
            return kFileBusy;
        waiting = now;
    }
    // The last block may still be being written.
    const auto lock = lockWithTimeout(m_writing);
    if (!lock)
        return kFileBusy;
    // After an overflow, work() sets kFileBusy once the ring is empty, but still under the mutex,
    // so that it is seen here.
    return m_error;
}

// Frames still in the ring will go to the new region. The endless window keeps findRegion() from
// asking the host again, which would replace this region.
Long Recording::continueIn(const AREGION& region)
{
    const auto lock = lockWithTimeout(m_writing);
    if (!lock)
        return kFileBusy;
    if (m_error != 0)
        return m_error;
    m_region = region;
    m_hasRegion = true;
    m_file = m_setup.files->find(region.file);
    m_windowEnd = INT64_MAX;
    m_position = 0;
    m_framesWritten = 0;
    return kNoErr;
}

// ---- Taps ----------------------------------------------------------------------------------------------------------

bool RecordingTaps::add(const std::shared_ptr<Recording>& recording)
{
    // Places hold plain pointers, so the caller must keep the recording alive until remove().
    // Testing and filling a place are separate steps; two threads must not add at the same time.
    for (auto& place : m_places) {
        if (!place.load()) {
            place = recording.get();
            return true;
        }
    }
    return false;
}

void RecordingTaps::remove(const Recording* recording)
{
    for (auto& place : m_places) {
        if (place.load() == recording)
            place = nullptr;
    }
}
