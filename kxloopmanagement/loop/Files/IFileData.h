// The input of a loop file's parser: sequential access to the file's bytes, and its sound converted to another sample
// format. Use a file from one thread at a time. System errors throw a CException.
//
//     file.setSampleConversion({format, frames, offset, audioformat::linearPCM(44100, 2, 32, kPCMIsFloat)});
//     for (int64_t sample = 0; sample < count; sample += samples.size() / sizeof(float))
//         use(samples = file.readSamples(sample));
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "kxloopmanagement/ztcore/CSharedObject.h"
#include "platform/base/AudioStreamBasicDescription.h"
#include "platform/base/Bytes.h"

namespace loop {

// The source frames and the target format of a conversion.
struct SampleConversion {
    AudioStreamBasicDescription source;
    int64_t frameCount = 0;  // of the source
    int64_t dataOffset = 0;
    AudioStreamBasicDescription destination;

    friend bool operator==(const SampleConversion&, const SampleConversion&) = default;
};

// When a file was changed, as loop files store it.
struct ModificationTime {
    uint32_t seconds = 0;
    uint32_t nanoseconds = 0;

    friend bool operator==(const ModificationTime&, const ModificationTime&) = default;
};

class IFileData : public ztcore::CSharedObject {
public:
    // The byte order is that of the file's numbers.
    explicit IFileData(ByteOrder order) : m_order(order) {}

    ByteOrder order() const { return m_order; }
    virtual int64_t size() const = 0;
    virtual ModificationTime modificationTime() const = 0;

    int64_t position() const { return m_position; }
    void seek(int64_t position) { m_position = position; }

    // Past the end of the file, reads zeros.
    void read(std::span<uint8_t> to);
    uint32_t readFourCC() { return readNumber<uint32_t>(ByteOrder::Big); }
    uint32_t readUInt32() { return readNumber<uint32_t>(m_order); }

    // Sets the format for readSamples(). Linear PCM only; the destination must have as many channels as the source, or
    // two for a mono source.
    virtual void setSampleConversion(const SampleConversion& conversion) = 0;
    virtual std::optional<SampleConversion> getSampleConversion() const = 0;

    // Sample numbers refer to the converted, interleaved samples. Returns the samples from `first` on that are
    // contiguous in memory; valid until the next call. Also loads samples up to `last`. Without `load`, nothing is read
    // from disk, and an empty span is returned if the samples are not loaded.
    static constexpr int64_t kLastSample = INT64_MAX;
    virtual std::span<const uint8_t> readSamples(int64_t first, int64_t last = kLastSample, bool load = true) = 0;
    virtual bool areSamplesLoaded(int64_t first, int64_t last) = 0;

    // ---- Offered: Corvina does not call these ----

    bool isAtEnd() const { return m_position >= size(); }
    uint64_t readUInt64() { return readNumber<uint64_t>(m_order); }

protected:
    // Reads as many bytes as there are, and returns their number.
    virtual size_t readAt(int64_t position, std::span<uint8_t> to) = 0;

private:
    template <Number T>
    T readNumber(ByteOrder order)
    {
        uint8_t stored[sizeof(T)];
        read(stored);
        return bytes::load<T>(stored, order);
    }

    ByteOrder m_order;
    int64_t m_position = 0;
};

using IFileDataRef = ztcore::Ref<IFileData>;

}  // namespace loop
