// Gives a plug-in access to an audio file for real-time playback. The host streams the file from disk, so that files of
// any length can be played at once. Plug-ins get it from CHost::CreateAudioDataProvider, and must delete it.
#pragma once

#include <cstdint>

class MDAudioDataProvider {
public:
    virtual ~MDAudioDataProvider() = default;

    // Thread-safe.
    virtual int32_t numFrames() const = 0;
    virtual int32_t numChannels() const = 0;
    virtual double sampleRate() const = 0;  // the file's sample rate

    // Fills `channels`; missing channels are copies of the first one, and frames outside the file are silent.
    // Prefetches the next frames, or the previous ones if `isReverse` is set. Returns false if data were not loaded in
    // time; they are replaced by silence. Real-time safe; one thread at a time.
    virtual bool Read(
        float* const* channels, int32_t count, int64_t position, int32_t frames, bool isReverse = false) = 0;

    // Keeps the frames from `position` on permanently loaded, so that playback can start there at any time. There is
    // one such position for each `mark` from 0 to 3; initially mark 0 is the start of the file. Blocks on the disk.
    // Main thread only.
    virtual bool Mark(int32_t mark, int64_t position) = 0;
};
