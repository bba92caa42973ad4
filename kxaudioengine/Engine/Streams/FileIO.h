// One read of a region into a block of a stream. The pool of these records is made with the engine; none is made while
// it plays. The disk thread reads, and whoever the mode names converts to floats.
#pragma once

#include <atomic>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"

class MD;
class MDStream;
struct CAudioFileBlock;
struct MDMem;

inline namespace kxaudioengine {

struct FileIO {
    enum Status : Long { Failed = -1, Issued = 0, Read = 1, Converted = 3 };
    enum Mode : Long {
        ConvertLater = 0,      // the playing thread converts
        ConvertChannels = 1,   // on completion, from a file with more than two channels
        ConvertInterleaved = 24  // on completion, by way of the interleave buffer
    };

    FileIO* next = nullptr;         // in the free list, the orphans or a block's pending reads
    FileIO* nextInChain = nullptr;  // to be read when this one is done
    MD* engine = nullptr;
    std::atomic<Long> status = Issued;

    // What to read.
    MDFile* file = nullptr;
    void* buffer = nullptr;
    int64_t position = 0;  // bytes; the first frame for a file that is decoded
    int64_t count = 0;     // bytes; frames for a file that is decoded
    int64_t countRead = 0;
    Long result = 0;

    // How it becomes sound. Without a converter nobody waits for the read any more.
    NToFloatConverter converter = nullptr;
    Mode mode = ConvertLater;
    Long frames = 0;
    Long frameBytes = 0;
    float* first = nullptr;      // where the left, and the right, channel go
    float* second = nullptr;
    Long clearFrames = 0;        // silence after the data
    Long shift = 0;              // frames by which the converted data moves on
    Long monoSumDistance = 0;    // not 0: average the two channels that lie this far apart
    float gain = 1.0F;
    Long fadeOut = 0;            // frames of a crossfade with the next and the previous region
    Long fadeIn = 0;
    MDMem* target = nullptr;     // for more than two channels: the block, and the frame in it
    Long targetOffset = 0;

    // Regions whose time is warped.
    MDFile* elasticFile = nullptr;
    Long elasticStart = 0;
    MDStream* stream = nullptr;
    AREGION region;              // flags, transpose, key, tempo and time map
    CAudioFileBlock* cacheBlock = nullptr;  // no longer being filled once this read is converted
};

}  // namespace kxaudioengine
