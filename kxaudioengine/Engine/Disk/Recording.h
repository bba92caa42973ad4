// One recording: what some streams sound like goes into a file. Real-time threads hand their blocks over; the disk
// thread writes them. A disk that is too slow, or full, ends the recording, and nothing else.
//
//     auto recording = std::make_shared<Recording>(Recording::Setup { ... });
//     taps.add(recording)             from now on real-time threads call take()
//     taps.remove(recording)          nobody does any more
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

class Recording : public DiskWork, public std::enable_shared_from_this<Recording> {
public:
    // A channel of a stream.
    struct Channel {
        std::shared_ptr<ChannelMemory> memory;  // null: silence
        int slot = 0;
    };
    // The regions of [start, end) on the time line; none writes nothing there. Called on the disk thread.
    using RegionFinder = std::function<std::optional<AREGION>(Long start, Long end)>;
    struct Setup {
        std::vector<Channel> channels;
        Long sampleRate = 44100;
        Long windowLength = 65536;  // of what RegionFinder is asked for
        RegionFinder regionAt;
        // Writes from the region's start on, whatever the time; else where the frames belong on the time line, which
        // begins so much before their position:
        bool isRunning = false;
        Long offset = 0;
        bool followsTail = false;     // goes on after the region's end, until there is silence
        bool needsTransport = false;  // hears nothing while it stands
        const MDFiles* files = nullptr;
    };
    explicit Recording(Setup setup);
    // Without memory it cannot begin.
    explicit operator bool() const { return bool(m_ring); }

    // The real-time thread's: the streams' frames from `position` on, which lie in their memory.
    void take(Position position, Long frames, bool isSilent, bool isSynchronous);
    bool needsTransport() const { return m_setup.needsTransport; }

    // Writes what waits.
    void work() override;
    // Waits until all is written, as long as the disk gets on with it. The first error, or 0. Host's thread, once
    // nobody takes anything any more.
    Long finish();

    // Thread-safe.
    Long framesWritten() const { return m_framesWritten; }
    int64_t numWaiting() const { return m_ring.numWaiting(); }  // frames that are not written yet
    float peak() const { return m_peak; }                       // of all that was written,
    float lastLevel() const { return m_isOver ? 0 : m_lastLevel.load(); }  // and of the last piece, until it ends

private:
    Long write(std::span<const float> samples, int64_t taken, Long frames);
    bool findRegion(Long position);
    void end(Long error);

    const Setup m_setup;
    SoundRing m_ring;
    Long m_waitingToWake = 0;  // frames since the disk thread was woken
    std::atomic<Position> m_begin = 0;
    std::atomic<bool> m_hasBegun = false;
    std::atomic<bool> m_isOver = false;  // takes no more
    std::atomic<bool> m_isTooSlow = false;

    std::mutex m_writing;    // for the rest
    int64_t m_position = 0;  // frames taken out of the ring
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

// The recordings that real-time threads have to feed.
class RecordingTaps {
public:
    // Host's thread. False when there are too many. After remove() a real-time thread may still be at it: wait for
    // them.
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
