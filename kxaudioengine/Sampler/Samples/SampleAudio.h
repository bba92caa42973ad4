// The samples of one file, in memory; of a long one perhaps only the parts that voices begin with (SampleOnDisk.h).
// Filled on the host's thread, then never changed; real-time threads read them.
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

// Room for a stretch of samples that have to be converted before they can be played. Used by one thread at a time.
class TempCache {
public:
    static constexpr Long kSampleFrames = 256;
    static constexpr Long kCrossfadeFrames = 128;

    explicit TempCache(Long frames) : capacity(frames), m_samples(new float[size_t(frames) * kNumChannelSlots]) {}

    const Long capacity;  // in frames, whatever the number of channels

private:
    friend class SampleAudio;
    Long m_audio = 0;  // what it holds: SampleAudio's number,
    Long m_first = 0;  // and which frames of it
    Long m_count = 0;
    std::unique_ptr<float[]> m_samples;
};

class SampleAudio {
public:
    // Silent frames before the first and after the last one, which may be read like the others.
    static constexpr Long kMargin = 8;

    // Silence, for the caller to write samples over. With a converter they are packed, and get converted whenever they
    // are played; else they are floats. Null when memory is short.
    static std::shared_ptr<SampleAudio> make(Long length, int channels, int bytesPerSample = sizeof(float),
                                             NToFloatConverter converter = nullptr);

    // A part of a sample whose rest stays on the disk.
    struct Part {
        Long first = 0;  // frames before 0 and past the end are silent
        Long frames = 0;
        std::vector<float> samples;
    };
    static std::shared_ptr<SampleAudio> makeOnDisk(std::shared_ptr<FrameSource> source, std::vector<Part> parts);
    // Null when all is in memory.
    const std::shared_ptr<FrameSource>& source() const { return m_source; }
    // The frames from `first` on as far as they lie in one part, whose number `count` becomes; or null.
    const float* inPart(int64_t first, Long& count) const;

    Long length() const { return m_length; }  // in frames
    int channels() const { return m_channels; }
    size_t memorySize() const;

    // The first frame. The channels of a frame lie side by side.
    void* samples() { return m_memory.get() + size_t(kMargin) * m_frameBytes; }
    const void* samples() const { return m_memory.get() + size_t(kMargin) * m_frameBytes; }
    // The same; null when the samples are packed.
    const float* floats() const { return m_converter || m_source ? nullptr : static_cast<const float*>(samples()); }

    // The address of frame `start` of a channel; the channel's next frame is channels() floats away. So many frames can
    // be read from there on, or backwards from there when `reverse` is set. Packed samples are converted into `cache`,
    // and stay there until its next use. Null for a channel that is not there, for frames beyond the margins and for
    // more packed ones than the cache holds.
    const float* GetAudioData(int channel, Long start, Long frames, TempCache& cache, bool reverse = false) const;

    // Reads a byte of every page, so that the memory is there. The answer only keeps the compiler from leaving that
    // out.
    Long TouchMemory() const;

private:
    SampleAudio(Long length, int channels, int bytesPerSample, NToFloatConverter converter);
    const float* convert(Long first, Long frames, TempCache& cache) const;

    struct Free {
        CMDVMManager::SVMBlock* block;  // NoHandle: on the heap
        void operator()(uint8_t*) const;
    };
    const Long m_number;  // no other ever has it
    const Long m_length;
    const int m_channels;
    const size_t m_frameBytes;
    const NToFloatConverter m_converter;
    std::unique_ptr<uint8_t[], Free> m_memory { nullptr, Free { CMDVMManager::NoHandle } };
    std::shared_ptr<FrameSource> m_source;
    std::vector<Part> m_parts;
};

}  // namespace kxaudioengine
