// Delivers the frames of a sample in playback order: forwards with a loop (optionally crossfaded), once to the end, or
// backwards. Frame numbers are those of the sample; frames after the loop's end continue in the loop. Only used on the
// real-time thread; real-time safe.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Disk/ReadAhead.h"
#include "kxaudioengine/Sampler/Controls/Fade.h"
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"

inline namespace kxaudioengine {

// Scratch buffer for frames that are not contiguous in memory. One per real-time thread is enough.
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
    ReadAheadHold reader;  // for samples that are streamed from disk; late data are silent
    int firstChannel = 0;  // first channel to play
    bool isStereo = false;  // also plays the next channel
    bool isReverse = false;
    Long start = 0;
    Long end = 0;              // one past the last frame; backwards: one before it
    Long loopStart = kNoLoop;
    Long loopEnd = kNoLoop;
    Long crossfadeLength = 0;  // length of the crossfade at the loop's start with the frames after its end
    Fade crossfade;
    Long endFadeLength = 0;    // fade-out of samples without a loop
    Fade endFade;

    // Position as a 32.32 fixed-point frame number; for reverse playback, relative to `start`.
    int64_t position = 0;
    bool isLooping = false;    // has passed the loop's end at least once

    void begin(Long frame)
    {
        position = int64_t(isReverse ? start - frame : frame) << 32;
        isLooping = false;
    }
    // Number of frames played since `start`.
    Long played() const { return Long(position >> 32) - (isReverse ? 0 : start); }
    // The limit for `position`.
    Long length() const { return isReverse ? start - end : end; }
    bool hasLoop() const { return loopEnd != kNoLoop; }
    bool isAtEnd() const { return !hasLoop() && position >> 32 >= length() - 1; }

    // Wraps the position after it has passed the loop's end.
    void wrap();

    // Consecutive frames from `first` on, `stride` floats apart. Valid until the next call.
    struct Frames {  // small enough to be returned in registers
        const float* left;
        Long toRight;  // offset from the left to the right channel; 0: mono
        Long stride;
        const float* right() const { return left + toRight; }
    };
    // `count`: at most StreamScratch::kFrames.
    Frames frames(Long first, Long count, StreamScratch& scratch) const;
    // Whether these frames have been loaded from disk. Always true for samples in memory.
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
