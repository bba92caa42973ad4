// Records some streams to a file. Real-time threads copy their blocks into a ring buffer; the disk thread writes them.
// If the disk is too slow or full, only the recording stops.
//
//     auto recording = std::make_shared<Recording>(Recording::Setup { ... });
//     taps.add(recording)             from now on real-time threads call take()
//     taps.remove(recording)          no thread calls take() any more
//     recording->finish()             the rest is on the disk
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "kxaudioengine/Engine/Disk/DiskThread.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"
#include "kxaudioengine/Engine/Disk/SoundRing.h"
#include "kxaudioengine/Engine/Streams/MDMem.h"

inline namespace kxaudioengine {

class Recording : public DiskJob, public std::enable_shared_from_this<Recording> {
public:
    // One channel of a stream.
    struct Channel {
        std::shared_ptr<ChannelMemory> memory;  // null: silence
        int slot = 0;
    };
    // Returns the region to record within [start, end) on the timeline; nullopt: write nothing there. Called on the
    // disk thread.
    using RegionFinder = std::function<std::optional<AREGION>(Long start, Long end)>;
    struct Setup {
        std::vector<Channel> channels;
        Long sampleRate = 44100;
        Long windowLength = 65536;  // length of the intervals passed to RegionFinder
        RegionFinder regionAt;
        // If isRunning is set, frames are written consecutively from the region's start; otherwise at their position on
        // the timeline, which is offset by:
        bool isRunning = false;
        Long offset = 0;
        bool followsTail = false;     // continues after the region's end until the signal is silent
        bool needsTransport = false;  // records only while the transport is running
        const MDFiles* files = nullptr;
    };
    explicit Recording(Setup setup);
    // False if there was not enough memory.
    explicit operator bool() const { return bool(m_ring); }

    // Records the streams' frames from `position` on, taken from the streams' memory. Real-time thread.
    void take(Position position, Long frames, bool isSilent, bool isSynchronous);
    bool needsTransport() const { return m_setup.needsTransport; }

    // Writes buffered frames to the file.
    void work() override;
    // Waits until everything is written, as long as the disk makes progress. Returns the first error, or 0. Host
    // thread, after take() is no longer called.
    Long finish();
    // Writes all further frames to another region, usually of another file. No frame is lost. If this returns an error,
    // because the disk hangs or has just failed, nothing has changed. Host thread, if canContinue().
    Long continueIn(const AREGION& region);
    bool canContinue() const { return m_setup.isRunning && m_error == 0; }

    // Thread-safe.
    bool isTooSlow() const { return m_isTooSlow; }  // the ring was full: all further frames are lost
    Long framesWritten() const { return m_framesWritten; }
    int64_t numWaiting() const { return m_ring.numWaiting(); }  // in frames, not yet written
    float peak() const { return m_peak; }                       // of everything written
    float lastLevel() const { return m_isOver ? 0 : m_lastLevel.load(); }  // of the last block, while recording

private:
    Long write(std::span<const float> samples, int64_t taken, Long frames);
    bool findRegion(Long position);
    void end(Long error);

    const Setup m_setup;
    SoundRing m_ring;
    Long m_waitingToWake = 0;  // frames buffered since the disk thread was last woken
    std::atomic<Position> m_begin = 0;
    std::atomic<bool> m_hasBegun = false;
    std::atomic<bool> m_isOver = false;  // no further frames are accepted
    std::atomic<bool> m_isTooSlow = false;

    std::mutex m_writing;    // for the rest
    int64_t m_position = 0;  // frames read from the ring buffer
    AREGION m_region;
    bool m_hasRegion = false;
    int64_t m_windowEnd = INT64_MIN;
    std::shared_ptr<MDFile> m_file;
    std::vector<float> m_interleaved;
    std::atomic<Long> m_error = 0;
    std::atomic<Long> m_framesWritten = 0;
    std::atomic<float> m_peak = 0;
    std::atomic<float> m_lastLevel = 0;
};

// The active recordings, for real-time threads.
class RecordingTaps {
public:
    // Host thread. add() returns false if there are too many. After remove(), real-time threads may still use the
    // recording: wait for them.
    bool add(const std::shared_ptr<Recording>& recording);
    void remove(const Recording* recording);

    // Real-time threads, inside a pass.
    template <typename Visit>
    void forEach(const Visit& visit) const
    {
        for (const auto& place : m_places) {
            if (Recording* recording = place.load())
                visit(*recording);
        }
    }

private:
    std::array<std::atomic<Recording*>, 32> m_places {};
};

}  // namespace kxaudioengine
