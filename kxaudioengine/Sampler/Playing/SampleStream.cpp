/*
 * Turns requests for consecutive playback frames into pointers, either straight into the sample's
 * memory or into a scratch buffer. frames() asks isPlain() whether the range is free of loop jumps
 * and fades; if it is not, or the data are not contiguous, copy() assembles it from runs fetched
 * by copyRun(). The const methods map frame numbers into the loop themselves, while wrap() changes
 * position and isLooping. That flag decides whether the loop's start is crossfaded from the first
 * requested frame on.
 */
#include "kxaudioengine/Sampler/Playing/SampleStream.h"

#include <algorithm>

// Keeps the fraction and copes with several passes at once: with a loop from 100 to 300, position
// 750.5 is 450.5 beyond the end, and 450.5 % 200 leads to 150.5. The loop must not be empty, since
// its length is the divisor.
void SampleStream::wrap()
{
    const int64_t length = int64_t(loopEnd - loopStart) << 32;
    const int64_t beyond = position - (int64_t(loopEnd) << 32);
    if (!hasLoop() || beyond < 0)
        return;
    position = (int64_t(loopStart) << 32) + beyond % length;
    isLooping = true;
}

// True if the frames can be used directly, without copying.
bool SampleStream::isPlain(Long first, Long count) const
{
    if (!(audio->floats() || audio->source()) || isReverse)
        return false;
    // The first pass plays the loop's start unchanged; after that, the crossfaded frames and those
    // before them must be assembled by copy().
    if (hasLoop())
        return first + count <= loopEnd && (!isLooping || first >= loopStart + crossfadeLength);
    return first + count <= end - endFadeLength;
}

// Returns frames of a streamed sample that are contiguous in memory.
const float* SampleStream::find(int64_t first, Long& count) const
{
    if (const float* part = audio->inPart(first, count))
        return part;
    return reader.get() ? reader.get()->find(first, count) : nullptr;
}

// Requests the blocks that will be played next, in order of playback.
void SampleStream::readAhead(Long played) const
{
    if (!reader.get())
        return;
    const Long blockFrames = reader.get()->blockFrames();
    const int blocksAhead = reader.get()->blocksAhead() - 1;  // loops need one more block
    const auto want = [this](int64_t frame) {
        Long count = 1;
        if (!audio->inPart(frame, count))
            reader.get()->want(frame);
    };
    if (isReverse) {
        for (int block = 0; block < blocksAhead; ++block)
            want(int64_t(start) - played - int64_t(block) * blockFrames);
        return;
    }
    int64_t frame = played;
    for (int block = 0; block < blocksAhead; ++block) {
        // Skip the parts that are permanently loaded.
        Long count = INT32_MAX;
        while (frame < length() && audio->inPart(frame, count)) {
            frame += count;
            count = INT32_MAX;
        }
        if (hasLoop() && frame >= loopEnd)
            frame = loopStart + (frame - loopEnd) % (loopEnd - loopStart);
        want(frame);
        // Continues at the next block boundary: with blocks of 4096 frames, 5000 is followed by
        // 8192.
        frame += blockFrames - frame % blockFrames;
    }
    // The frames after the loop's end are needed for the crossfade into its start.
    if (crossfadeLength > 0 && hasLoop() && played + blocksAhead * blockFrames >= loopEnd) {
        want(loopEnd);
        want(loopEnd + crossfadeLength);
    }
}

bool SampleStream::isFrameThere(Long frame) const
{
    const auto isRead = [this](int64_t place) {
        Long count = 1;
        // Places outside the sample count as present, because there is nothing to load for them.
        return place < 0 || place >= audio->length() || find(place, count);
    };
    if (isReverse)
        return isRead(int64_t(start) - frame);
    bool hasLooped = isLooping;
    if (hasLoop() && frame >= loopEnd) {
        frame = loopStart + (frame - loopEnd) % (loopEnd - loopStart);
        hasLooped = true;
    }
    // A crossfaded frame needs two sources: with a loop from 1000 to 5000 and a crossfade of 200,
    // frame 5050 maps to 1050 and also needs 5050 itself.
    const bool isCrossfaded = hasLooped && frame >= loopStart && frame < loopStart + crossfadeLength;
    return isRead(frame) && (!isCrossfaded || isRead(int64_t(loopEnd) + frame - loopStart));
}

// Blocks are loaded as a whole, so one check per block is sufficient.
bool SampleStream::isThere(Long first, Long count) const
{
    if (!audio->source())
        return true;
    const Long blockFrames = reader.get() ? reader.get()->blockFrames() : count;
    for (Long done = 0; done < count; done += blockFrames) {
        if (!isFrameThere(first + done))
            return false;
    }
    // The steps can miss the last block if the range straddles a boundary: with blocks of 4096,
    // the loop checks frames 4000 to 4199 only at 4000.
    return isFrameThere(first + count - 1);
}

SampleStream::Frames SampleStream::frames(Long first, Long count, StreamScratch& scratch) const
{
    if (audio->source()) {
        readAhead(first + count);
        Long found = count;
        const float* left = isPlain(first, count) ? find(first, found) : nullptr;
        if (left && found == count)
            return { left + firstChannel, isStereo, audio->channels() };
    } else if (isPlain(first, count)) {
        const int stride = audio->channels();
        const float* left = audio->GetAudioData(firstChannel, first, count, scratch.cache);
        return { left, isStereo, stride };
    }
    copy(scratch.left.data(), firstChannel, first, count, scratch);
    if (isStereo)
        copy(scratch.right.data(), firstChannel + 1, first, count, scratch);
    return { scratch.left.data(), isStereo ? Long(scratch.right.data() - scratch.left.data()) : 0, 1 };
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
                // Wraps backwards, so that the frames before the loop's start are those before its
                // end: with a loop from 100 to 300, 99 becomes 299.
                frame = loopEnd - 1 - (loopStart - 1 - frame) % length;
            }
            run = std::min(run, loopEnd - frame);
        }
        copyRun(to + done, channel, frame, run, scratch.cache);
        if (hasLooped && frame >= loopStart && frame < loopStart + crossfadeLength) {
            // Shortens the run after it was copied in full; the next pass copies the remainder
            // again.
            run = std::min({ run, loopStart + crossfadeLength - frame, scratch.otherCache.capacity });
            const Long into = frame - loopStart;
            std::array<float, TempCache::kCrossfadeFrames> behind;
            copyRun(behind.data(), channel, loopEnd + into, run, scratch.otherCache);
            crossfade.XProcess(to + done, to + done, behind.data(), into, run);
        }
        if (!hasLoop() && frame + run > end - endFadeLength) {
            // Only the part inside the fade is processed: with end 1000, a fade of 100 and a run
            // from 850 to 950, the 50 frames from 900 on are faded, beginning at fade position 0.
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
    for (Long done = 0; audio->source() && done < count;) {
        Long run = count - done;
        const float* from = find(int64_t(first) + done, run);
        // A missing frame becomes silence, and the search resumes at the next frame, which may be
        // loaded. It counts as late only inside the sample and if the reader has not failed.
        if (!from) {
            run = 1;
            const bool isLate = reader.get() && !reader.get()->hasFailed();
            ReadAhead::countMissed(isLate && first + done >= 0 && first + done < audio->length());
        }
        for (Long i = 0; i < run; ++i)
            to[done + i] = from ? from[int64_t(i) * stride + channel] : 0;
        done += run;
    }
    for (Long done = 0; !audio->source() && done < count;) {
        const Long run = std::min(count - done, cache.capacity);
        const float* from = audio->GetAudioData(channel, first + done, run, cache);
        // GetAudioData() already points to the channel, unlike find(), so no channel offset is
        // added.
        for (Long i = 0; i < run; ++i)
            to[done + i] = from ? from[int64_t(i) * stride] : 0;
        done += run;
    }
}
