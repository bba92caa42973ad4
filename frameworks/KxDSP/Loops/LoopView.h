// What Playback and Loopback show of their sound. The plug-in writes it, its data sources read it and may outlive the
// plug-in. The real-time thread writes the atomic members; the others are the main thread's, and any thread but those
// that play may read them.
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
    // ---- The real-time thread's, in frames

    std::atomic<int64_t> position = 0;
    std::atomic<int64_t> length = 0;
    std::atomic<bool> isRecording = false;
    std::atomic<bool> isPlaying = false;    // setPlaying()
    std::atomic<bool> isFirstTake = false;  // the length still grows
    std::atomic<double> beatsPerFrame = 0;  // 0: times are in seconds
    std::atomic<int32_t> beatsPerBar = 4;
    // Raised when the plug-in starts, stops, jumps, or begins or ends recording.
    std::atomic<uint32_t> transportChanges = 0;
    std::atomic<uint32_t> bufferChanges = 0;

    // Whoever hears of the change finds it made.
    void setPlaying(bool plays)
    {
        if (isPlaying.exchange(plays) != plays)
            ++transportChanges;
    }

    static constexpr int64_t kNowhere = -1;
    // Where a data source wants the sound to go on. The real-time thread takes it.
    std::atomic<int64_t> wantedPosition = kNowhere;

    // ---- The main thread's

    std::atomic<double> sampleRate = 44100;
    struct Marker {
        std::string name;
        int64_t frame = 0;
    };
    struct Sound {
        std::shared_ptr<const SoundOverview> overview;
        std::vector<Marker> markers;  // by their places, one at each
    };
    Sound sound() const;
    // Announces another file; its markers too.
    void setSound(Sound sound);
    // Announces what has changed since the last call. Main thread only.
    void tellNews();

    // ---- Times in the unit that is shown

    double unitsPerFrame() const
    {
        const double beats = beatsPerFrame;
        return beats > 0 ? beats : 1 / sampleRate;
    }

    // New, and owned by the caller.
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
