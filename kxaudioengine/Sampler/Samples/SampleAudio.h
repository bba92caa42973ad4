// The sample data of one file in memory; for long files possibly only the parts at which voices start (SampleOnDisk.h).
// Filled on the host thread, then immutable; read on real-time threads.
#pragma once

#include <memory>
#include <vector>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Sampler/Samples/CMDVMManager.h"

inline namespace kxaudioengine {
class FrameSource;
class SampleAudio;
}  // namespace kxaudioengine

inline namespace kxaudioengine {

// Buffer for samples that must be converted before playback. Use it from one thread at a time.
class TempCache {
public:
    static constexpr Long kSampleFrames = 256;
    static constexpr Long kCrossfadeFrames = 128;

    explicit TempCache(Long frames) : capacity(frames), m_samples(new float[size_t(frames) * kNumChannelSlots]) {}

    const Long capacity;  // in frames, for any number of channels

private:
    friend class SampleAudio;
    Long m_audio = 0;  // number of the SampleAudio whose frames it contains
    Long m_first = 0;  // range of these frames
    Long m_count = 0;
    std::unique_ptr<float[]> m_samples;
};

class SampleAudio {
public:
    // Silent frames before the first and after the last one, which can be read like normal frames.
    static constexpr Long kMargin = 8;

    // Creates a silent buffer, which the caller fills. With a converter, samples are stored in packed form and
    // converted during playback; otherwise they are floats. Returns null if there is not enough memory.
    static std::shared_ptr<SampleAudio> make(Long length, int channels, int bytesPerSample = sizeof(float),
                                             NToFloatConverter converter = nullptr);

    // A loaded part of a sample whose rest is streamed from disk.
    struct Part {
        Long first = 0;  // frames before 0 and past the end are silent
        int64_t frames = 0;
        std::vector<float> samples;
    };
    // The parts must be in order, and must not overlap.
    static std::shared_ptr<SampleAudio> makeOnDisk(std::shared_ptr<FrameSource> source, std::vector<Part> parts);
    // Null if the whole sample is in memory.
    const std::shared_ptr<FrameSource>& source() const { return m_source; }
    // Returns the frames from `first` on that are contiguous in one loaded part, and limits `count` to their number;
    // null if `first` is not loaded. Real-time safe, however many parts there are.
    const float* inPart(int64_t first, Long& count) const;

    Long length() const { return m_length; }  // in frames
    int channels() const { return m_channels; }
    size_t memorySize() const;

    // The first frame. Samples are interleaved.
    void* samples() { return m_memory.get() + size_t(kMargin) * m_frameBytes; }
    const void* samples() const { return m_memory.get() + size_t(kMargin) * m_frameBytes; }
    // Like samples(); null if the samples are packed.
    const float* floats() const { return m_converter || m_source ? nullptr : static_cast<const float*>(samples()); }

    // Returns the address of frame `start` of a channel; frames are channels() floats apart. `frames` frames can be
    // read forwards, or backwards if `reverse` is set. Packed samples are converted into `cache`, and are valid until
    // its next use. Returns null if the channel does not exist, if the range exceeds the margins, or if packed samples
    // do not fit into the cache.
    const float* GetAudioData(int channel, Long start, Long frames, TempCache& cache, bool reverse = false) const;

    // Reads one byte of every memory page, to avoid page faults during playback. The result only prevents the compiler
    // from optimising this away.
    Long TouchMemory() const;

private:
    SampleAudio(Long length, int channels, int bytesPerSample, NToFloatConverter converter);
    const float* convert(Long first, Long frames, TempCache& cache) const;

    struct Free {
        CMDVMManager::SVMBlock* block;  // NoHandle: on the heap
        void operator()(uint8_t*) const;
    };
    const Long m_number;  // unique
    const Long m_length;
    const int m_channels;
    const size_t m_frameBytes;
    const NToFloatConverter m_converter;
    std::unique_ptr<uint8_t[], Free> m_memory { nullptr, Free { CMDVMManager::NoHandle } };
    std::shared_ptr<FrameSource> m_source;
    std::vector<Part> m_parts;
};

}  // namespace kxaudioengine
