// The sound of an audio file for a plug-in that plays it. The host reads it ahead from the disk, so that files of any
// length play at once. A plug-in gets it from CHost::CreateAudioDataProvider, and deletes it.
#pragma once

#include <cstdint>

class MDAudioDataProvider {
public:
    virtual ~MDAudioDataProvider() = default;

    // Thread-safe.
    virtual int32_t numFrames() const = 0;
    virtual int32_t numChannels() const = 0;
    virtual double sampleRate() const = 0;  // of the file

    // For the real-time thread, one at a time: neither waits nor allocates. Fills `channels`; those that the file lacks
    // get its first one, and frames that it lacks are silent. It keeps ready what follows, backwards when `isReverse`
    // is set. False when something was not there in time: it is silent.
    virtual bool Read(
        float* const* channels, int32_t count, int64_t position, int32_t frames, bool isReverse = false) = 0;

    // Has the frames from `position` on ready for good, one such place for each `mark` from 0 to 3, so that playing can
    // begin there at any time. At first mark 0 is the file's start. Waits for the disk; main thread.
    virtual bool Mark(int32_t mark, int64_t position) = 0;
    // Reads at once. False when that fails. Any thread that may wait for a disk.
    virtual bool ReadNow(float* const* channels, int32_t count, int64_t position, int32_t frames) = 0;
};
