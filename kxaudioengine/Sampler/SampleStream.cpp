/*
 * Delivers the frames of a sample with loops, crossfades and the end fade applied. frames() asks
 * isPlain() whether the audio can be used where it lies; otherwise copy() builds the frames in the
 * scratch buffers, run by run through copyRun(). wrap() brings the position back into the loop and
 * sets isLooping, which changes how later reads treat the start of the loop.
 */
#include "kxaudioengine/Sampler/SampleStream.h"

#include <algorithm>

void SampleStream::wrap()
{
    const int64_t length = int64_t(loopEnd - loopStart) << 32;
    const int64_t beyond = position - (int64_t(loopEnd) << 32);
    if (!hasLoop() || beyond < 0)
        return;
    // The upper 32 bits count frames, and the fraction below them survives: in a loop from 100 to
    // 300, 350.25 becomes 150.25. The modulo covers steps longer than the loop.
    position = (int64_t(loopStart) << 32) + beyond % length;
    isLooping = true;
}

// True for frames that lie in memory just as they are played.
bool SampleStream::isPlain(Long first, Long count) const
{
    if (!audio->floats() || isReverse)
        return false;
    // The first pass plays the start of the loop unblended. Later passes mix the crossfade into
    // it, so those frames must be copied.
    if (hasLoop())
        return first + count <= loopEnd && (!isLooping || first >= loopStart + crossfadeLength);
    return first + count <= end - endFadeLength;
}

SampleStream::Frames SampleStream::frames(Long first, Long count, StreamScratch& scratch) const
{
    if (isPlain(first, count)) {
        const int stride = audio->channels();
        const float* left = audio->GetAudioData(0, first, count, scratch.cache);
        return { left, isStereo ? left + 1 : left, stride };
    }
    copy(scratch.left.data(), 0, first, count, scratch);
    if (isStereo)
        copy(scratch.right.data(), 1, first, count, scratch);
    return { scratch.left.data(), isStereo ? scratch.right.data() : scratch.left.data(), 1 };
}

void SampleStream::copy(float* to, int channel, Long first, Long count, StreamScratch& scratch) const
{
    if (isReverse) {
        for (Long i = 0; i < count; ++i)
            copyRun(to + i, channel, start - first - i, 1, scratch.cache);
        return;
    }
    bool hasLooped = isLooping;
    for (Long done = 0; done < count;) {
        Long frame = first + done;
        Long run = count - done;
        if (hasLoop()) {
            const Long length = loopEnd - loopStart;
            if (frame >= loopEnd) {
                frame = loopStart + (frame - loopEnd) % length;
                hasLooped = true;
            } else if (hasLooped && frame < loopStart) {
                // After a wrap, frames before the loop start come from its end: in a loop from 100
                // to 300, frame 98 is read from 298.
                frame = loopEnd - 1 - (loopStart - 1 - frame) % length;
            }
            run = std::min(run, loopEnd - frame);
        }
        copyRun(to + done, channel, frame, run, scratch.cache);
        if (hasLooped && frame >= loopStart && frame < loopStart + crossfadeLength) {
            // Frames already copied beyond the shortened run are written again in the next round.
            run = std::min({ run, loopStart + crossfadeLength - frame, scratch.otherCache.capacity });
            const Long into = frame - loopStart;
            std::array<float, TempCache::kCrossfadeFrames> behind;
            // Blends in what follows the loop end: frame 310 for frame 110 in a loop from 100 to
            // 300.
            copyRun(behind.data(), channel, loopEnd + into, run, scratch.otherCache);
            crossfade.XProcess(to + done, to + done, behind.data(), into, run);
        }
        if (!hasLoop() && frame + run > end - endFadeLength) {
            // With an end of 1000 and a fade of 64, a run from 900 to 1000 is faded from frame 936
            // on.
            const Long begin = std::max(frame, end - endFadeLength);
            float* faded = to + done + (begin - frame);
            endFade.Process(faded, faded, begin - (end - endFadeLength), frame + run - begin);
        }
        done += run;
    }
}

void SampleStream::copyRun(float* to, int channel, Long first, Long count, TempCache& cache) const
{
    const int stride = audio->channels();
    for (Long done = 0; done < count;) {
        const Long run = std::min(count - done, cache.capacity);
        const float* from = audio->GetAudioData(channel, first + done, run, cache);
        // Frames for which there is no data become silence.
        for (Long i = 0; i < run; ++i)
            to[done + i] = from ? from[int64_t(i) * stride] : 0;
        done += run;
    }
}
