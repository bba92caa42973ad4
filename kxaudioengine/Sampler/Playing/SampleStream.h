// The frames of a sample in the order in which a voice plays them: forwards with a loop, whose seam may be crossfaded,
// or once to the end, or backwards. Frames are numbered as in the sample; those behind the loop's end are the loop
// again. Belongs to the real-time thread; nothing in it allocates or locks.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Disk/ReadAhead.h"
#include "kxaudioengine/Sampler/Controls/Fade.h"
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"

inline namespace kxaudioengine {

// Room for frames that have to be put together. One for each real-time thread will do.
struct StreamScratch {
    static constexpr Long kFrames = 1024;
    std::array<float, kFrames> left;
    std::array<float, kFrames> right;
    TempCache cache { TempCache::kSampleFrames };
    TempCache otherCache { TempCache::kCrossfadeFrames };
};

struct SampleStream {
    static constexpr Long kNoLoop = INT32_MAX;

    const SampleAudio* audio = nullptr;
    ReadAheadHold reader;  // of a sample on the disk: what it does not have in time is silent
    int firstChannel = 0;  // that is played,
    bool isStereo = false;  // with the one after it
    bool isReverse = false;
    Long start = 0;
    Long end = 0;              // past the last frame; backwards, before it
    Long loopStart = kNoLoop;
    Long loopEnd = kNoLoop;
    Long crossfadeLength = 0;  // from the loop's start on, the frames behind its end fade out into it
    Fade crossfade;
    Long endFadeLength = 0;    // of a sample without a loop
    Fade endFade;

    // Frame and fraction, as a 32.32 fixed-point number; backwards it counts the frames from `start` on.
    int64_t position = 0;
    bool isLooping = false;    // has been at the loop's end

    void begin(Long frame)
    {
        position = int64_t(isReverse ? start - frame : frame) << 32;
        isLooping = false;
    }
    // How many frames have been played from `start` on.
    Long played() const { return Long(position >> 32) - (isReverse ? 0 : start); }
    // The frames that there are: position must stay below.
    Long length() const { return isReverse ? start - end : end; }
    bool hasLoop() const { return loopEnd != kNoLoop; }

    // Follows the loop, once position has got past its end.
    void wrap();

    // Channels of consecutive frames from `first` on, each `stride` floats apart. They stay until the next call.
    struct Frames {  // no larger than what a function returns in registers
        const float* left;
        Long toRight;  // 0 without a second channel
        Long stride;
        const float* right() const { return left + toRight; }
    };
    // At most StreamScratch::kFrames.
    Frames frames(Long first, Long count, StreamScratch& scratch) const;
    // Whether the disk has delivered them. Of a sample in memory, always.
    bool isThere(Long first, Long count) const;

private:
    const float* find(int64_t first, Long& count) const;
    bool isFrameThere(Long frame) const;
    void readAhead(Long played) const;
    bool isPlain(Long first, Long count) const;
    void copy(float* to, int channel, Long first, Long count, StreamScratch& scratch) const;
    void copyRun(float* to, int channel, Long first, Long count, TempCache& cache) const;
};

}  // namespace kxaudioengine
