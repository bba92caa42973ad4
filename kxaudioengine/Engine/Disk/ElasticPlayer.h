// Plays a file with time stretching: a map assigns frames of the file to frames of the region. One player per track;
// runs on the disk thread.
#pragma once

#include "frameworks/KxDSP/CElasticAudio.h"
#include "kxaudioengine/Engine/Devices/SRConvert.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"
#include "kxaudioengine/Engine/Host/Selectors.h"

// A sorted list of points. Before the first point comes an implicit { 0, 0 }; after the last one the file plays at
// normal speed.
struct ElasticTimeMap {
    const ElasticTimeMap* next = nullptr;
    Long source = 0;    // frame in the file
    Long playback = 0;  // frame in the region at which it plays
};

inline namespace kxaudioengine {

// A segment of the file and its duration in playback. Lengths are at least 1.
struct ElasticSegment {
    int64_t source = 0;
    int64_t sourceLength = 1;
    int64_t playback = 0;
    int64_t playbackLength = 1;

    // Returns the segment at `position`. For files with transient markers: the slice between two of them, unless
    // slicing is disabled for the region.
    static ElasticSegment at(int64_t position, const ElasticTimeMap* map, const MDFile& file, bool isSliced);

    double speed() const { return double(sourceLength) / double(playbackLength); }
    double sourceAt(int64_t position) const { return double(source) + double(position - playback) * speed(); }
};

class ElasticPlayer {
public:
    // Unknown modes become kElasticSlices.
    explicit ElasticPlayer(ElasticMode mode);

    ElasticMode mode() const { return m_mode; }
    enum OwnMode : Long {
        Vari = 0,  // pitch changes with speed, as on a tape
        Slice = 1  // slices play at their original speed, and are truncated or followed by silence
    };
    std::atomic<Long> ownMode = Vari;

    // Returns false if the region plays the file unchanged.
    bool changes(const MDFile& file, const AREGION& region) const;
    // Reads interleaved, time-stretched frames from `position` on. Returns a FileStatus.
    Long read(MDFile& file, const AREGION& region, Long position, Long frames, float* samples);

private:
    Long readInOwnWay(MDFile& file, const AREGION& region, int64_t position, Long frames, float* samples);
    Long readVaried(MDFile& file, const ElasticSegment& segment, int64_t position, Long frames, float* samples);

    Long readAtItsPitch(MDFile& file, const AREGION& region, int64_t position, Long frames, float* samples);
    void takeInput(MDFile& file, float* const* channels, Long frames);

    const ElasticMode m_mode;
    const MDFile* m_file = nullptr;
    int64_t m_next = -1;   // next playback position
    int64_t m_source = 0;  // next position in the file
    std::vector<float> m_input;

    // For all modes except kElasticOwn.
    std::unique_ptr<CElasticAudio> m_elastic;
    double m_rate = 0;  // sample rate that it was created for
    Long m_semitones = 0;
    double m_firstFrame = 0;  // first frame of the file that was played
    double m_nextSource = 0;  // next frame of the file
    Long m_inputUsed = 0;
    Long m_result = 0;

    // For kElasticOwn.
    SRConvert m_converter;
    std::array<std::vector<float>, 2> m_output;
};

}  // namespace kxaudioengine
