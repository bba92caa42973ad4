// Plays a file with its time warped: a map tells which frame of the file belongs to which frame of the region. One for
// each track, on the disk thread.
#pragma once

#include "kxaudioengine/Engine/Devices/SRConvert.h"
#include "kxaudioengine/Engine/Disk/MDFile.h"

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
};

class ElasticPlayer {
public:
    enum Mode : Long {
        Vari = 0,  // faster is higher, as on a tape
        Slice = 1  // each slice plays as it is, and is cut short or waits for its end
    };
    // Interleaved frames of the file as they play from `position` on. A FileStatus.
    Long read(MDFile& file, const AREGION& region, Long position, Long frames, float* samples);

    std::atomic<Long> mode = Vari;

private:
    Long readVaried(MDFile& file, const ElasticSegment& segment, int64_t position, Long frames, float* samples);

    SRConvert m_converter;
    const MDFile* m_file = nullptr;
    int64_t m_next = -1;   // where playing goes on
    int64_t m_source = 0;  // in the file
    std::vector<float> m_input;
    std::array<std::vector<float>, 2> m_output;
};

}  // namespace kxaudioengine
