// Converts sound from one format to another: sample width and byte order, channels, sample rate, and to or from a
// compressed format. It pulls its input as it needs it.
//
//     std::unique_ptr<AudioConverter> converter;
//     if (AudioConverter::make(fileFormat, floatFormat, converter) == 0) {
//         AudioBuffer buffer {2, sizeof frames, frames};
//         AudioPackets output {{&buffer, 1}, 512};
//         converter->fill([&](uint32_t wanted, AudioPackets& input) { return readPackets(wanted, input); }, output);
//     }
//
// Integer samples are truncated to a smaller width, without rounding or dither. A damaged packet decodes as silence of
// the same length. Use a converter from one thread at a time. It allocates, so it is not real-time safe.
#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <vector>

#include "platform/audio/codecs/AudioTypes.h"
#include "platform/audio/codecs/Speakers.h"

namespace codecs {
class Encoder;
class FrameSupply;
}  // namespace codecs

class AudioConverter {
public:
    // Supplies about `wanted` packets; none at the end of the input. Their memory must stay valid until the next call
    // or reset(). A non-zero status aborts the current fill(); the next fill() calls the input again.
    using Input = std::function<OSStatus(uint32_t wanted, AudioPackets& packets)>;

    // The frames that a codec adds before and after the sound.
    struct PrimeInfo {
        uint32_t leadingFrames = 0;
        uint32_t trailingFrames = 0;
    };

    // The part of the input that is converted, in frames of the source.
    struct Range {
        int64_t skip = 0;
        int64_t length = std::numeric_limits<int64_t>::max();
    };

    // Where to start decoding so that the output from a position is the same as when decoding from the beginning.
    struct StartingPoint {
        int64_t sourceFrame = 0;
        uint32_t framesToDiscard = 0;  // of the output
    };

    enum class BitRateMode : uint32_t { Constant, LongTermAverage, ConstrainedVariable, Variable };

    // Returns 'fmt?' if a format is incomplete, out of range (at most 64 channels, 100 Hz to 1.536 MHz), or has no
    // codec on this machine. If the destination has no sample rate or channel count, the source's are used.
    static OSStatus make(const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination,
        std::unique_ptr<AudioConverter>& converter);
    ~AudioConverter();

    // Produces up to `output.count` packets, limited by the size of the buffers, and sets the count and the buffers'
    // sizes to what it has produced, even if it returns an error. At the end of the input the buffered frames are
    // flushed; after that it produces nothing until reset().
    OSStatus fill(const Input& input, AudioPackets& output);

    // Discards buffered input; call it before reading from another position.
    void reset(Range range);
    void reset() { reset(Range()); }

    StartingPoint startingPointFor(int64_t destinationFrame) const;

    // The destination's description, completed.
    const AudioStreamBasicDescription& outputFormat() const { return m_destination; }
    uint32_t maximumOutputPacketSize() const;

    // Speakers determine how channels are reordered or mixed. By default, equal channel counts are passed through; for
    // different counts the usual speakers of each are assumed. Set them before the first fill().
    void setInputSpeakers(const audioformat::Speakers& speakers);
    OSStatus setOutputSpeakers(const audioformat::Speakers& speakers);

    // For decoding. AAC and MP3 decoders drop the leading (priming) frames themselves, at the start and after every
    // reset(). For other codecs the caller must drop them, and always the trailing frames.
    OSStatus setDecompressionCookie(std::span<const uint8_t> cookie);
    void setPrimeInfo(PrimeInfo info);
    // When decoding, the values that were set. When encoding, what the encoder adds; its trailing frames are known only
    // after the end of the input.
    PrimeInfo primeInfo() const;

    // For encoding. The setters return 'op??' if the destination is not compressed, and after the first fill().
    std::vector<uint8_t> compressionCookie() const;
    OSStatus setBitRate(uint32_t bitsPerSecond);
    OSStatus setBitRateMode(BitRateMode mode);

private:
    AudioConverter(const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination);

    AudioStreamBasicDescription m_source;
    AudioStreamBasicDescription m_destination;
    PrimeInfo m_primeInfo;
    std::unique_ptr<codecs::FrameSupply> m_supply;
    std::unique_ptr<codecs::Encoder> m_encoder;
};
