// Plays a file with its time warped: a map tells which frame of the file belongs to which frame of the region. One for
// each track, on the disk thread.
#pragma once

#include "frameworks/KxDSP/CElasticAudio.h"
#include "kxaudioengine/Engine/Devices/SRConvert.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"
#include "kxaudioengine/Engine/Host/Selectors.h"

// A list of places, ascending; before the first one lies { 0, 0 }, and behind the last one time runs on as in the file.
struct ElasticTimeMap {
    const ElasticTimeMap* next = nullptr;
    Long source = 0;    // a frame of the file, and
    Long playback = 0;  // when it plays
};

inline namespace kxaudioengine {

// A stretch of the file, and how long it lasts. Lengths are at least 1.
struct ElasticSegment {
    int64_t source = 0;
    int64_t sourceLength = 1;
    int64_t playback = 0;
    int64_t playbackLength = 1;

    // The one that plays at `position`; of a file that knows its transients the slice between two of them, unless the
    // region does not want that.
    static ElasticSegment at(int64_t position, const ElasticTimeMap* map, const MDFile& file, bool isSliced);

    double speed() const { return double(sourceLength) / double(playbackLength); }
    double sourceAt(int64_t position) const { return double(source) + double(position - playback) * speed(); }
};

class ElasticPlayer {
public:
    // A mode that does not exist becomes kElasticSlices.
    explicit ElasticPlayer(ElasticMode mode);

    ElasticMode mode() const { return m_mode; }
    enum OwnMode : Long {
        Vari = 0,  // faster is higher, as on a tape
        Slice = 1  // each slice plays as it is, and is cut short or waits for its end
    };
    std::atomic<Long> ownMode = Vari;

    // False when the region plays as it lies in the file.
    bool changes(const MDFile& file, const AREGION& region) const;
    // Interleaved frames of the file as they play from `position` on. A FileStatus.
    Long read(MDFile& file, const AREGION& region, Long position, Long frames, float* samples);

private:
    Long readInOwnWay(MDFile& file, const AREGION& region, int64_t position, Long frames, float* samples);
    Long readVaried(MDFile& file, const ElasticSegment& segment, int64_t position, Long frames, float* samples);

    Long readAtItsPitch(MDFile& file, const AREGION& region, int64_t position, Long frames, float* samples);
    void takeInput(MDFile& file, float* const* channels, Long frames);

    const ElasticMode m_mode;
    const MDFile* m_file = nullptr;
    int64_t m_next = -1;   // where playing goes on
    int64_t m_source = 0;  // in the file
    std::vector<float> m_input;

    // All modes but the engine's own.
    std::unique_ptr<CElasticAudio> m_elastic;
    double m_rate = 0;  // that it was made for
    Long m_semitones = 0;
    double m_firstFrame = 0;  // of the file, with which it began,
    double m_nextSource = 0;  // and with which it goes on
    Long m_inputUsed = 0;
    Long m_result = 0;

    // The engine's own.
    SRConvert m_converter;
    std::array<std::vector<float>, 2> m_output;
};

}  // namespace kxaudioengine
