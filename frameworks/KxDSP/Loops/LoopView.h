// The display state of Playback and Loopback. Written by the plug-in, and read by its data sources, which may outlive
// it. The real-time thread writes the atomic members; the others are written on the main thread. Reading is
// thread-safe, but not real-time safe.
#pragma once

#include <atomic>
#include <cmath>
#include <memory>
#include <mutex>
#include <vector>

#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "frameworks/KxDSP/Loops/SoundOverview.h"

class LoopView {
public:
    // ---- Written on the real-time thread, in frames

    std::atomic<int64_t> position = 0;
    std::atomic<int64_t> length = 0;
    std::atomic<bool> isRecording = false;
    std::atomic<bool> isPlaying = false;    // set by setPlaying()
    std::atomic<bool> isFirstTake = false;  // first recording: the length is still growing
    std::atomic<double> beatsPerFrame = 0;  // 0: times are in seconds
    std::atomic<int32_t> beatsPerBar = 4;
    // Incremented when the plug-in starts, stops, jumps, or starts or stops recording.
    std::atomic<uint32_t> transportChanges = 0;
    std::atomic<uint32_t> bufferChanges = 0;

    // Updates the state before the change is announced.
    void setPlaying(bool plays)
    {
        if (isPlaying.exchange(plays) != plays)
            ++transportChanges;
    }

    static constexpr int64_t kNowhere = -1;
    // A position requested by a data source. The real-time thread jumps there, but only while the strip is awake.
    std::atomic<int64_t> wantedPosition = kNowhere;
    int64_t shownPosition() const
    {
        const int64_t wanted = wantedPosition;
        return wanted == kNowhere ? position.load() : wanted;
    }

    // ---- Written on the main thread

    std::atomic<double> sampleRate = 44100;
    struct Marker {
        std::string name;
        int64_t frame = 0;
    };
    struct Sound {
        std::shared_ptr<const SoundOverview> overview;
        std::vector<Marker> markers;  // sorted by position; positions are unique
    };
    Sound sound() const;
    // Sets and announces a new file with its markers.
    void setSound(Sound sound);
    // Posts notifications for all changes since the last call. Main thread only.
    void tellNews();

    // ---- Times in the displayed unit

    double unitsPerFrame() const
    {
        const double beats = beatsPerFrame;
        return beats > 0 ? beats : 1 / sampleRate;
    }

    // Creates a data source, owned by the caller.
    static KxDSPDataSource* makeSource(const std::shared_ptr<LoopView>& view, KxDSPDataSourceType type);

private:
    class WaveformSource;
    class MarkersSource;
    template <typename Source>
    class Listed;

    void tell(KxDSPDataSourceType type, NotificationName<> name) const;

    mutable std::mutex m_mutex;
    Sound m_sound;
    std::vector<KxDSPDataSource*> m_waveformSources;
    std::vector<KxDSPDataSource*> m_markersSources;
    uint32_t m_toldTransport = 0;
    uint32_t m_toldBuffer = 0;
};
