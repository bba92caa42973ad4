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
// Whole numbers are shifted, not rounded, to a smaller width. A damaged packet is decoded as silence of its length.
// A converter is used by one thread at a time, and not by one that plays: it allocates.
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
    // Hands over some packets, about `wanted`, or none when the input has ended. Their memory must stay as it is until
    // the next call or reset(). A status ends the fill() that asked; a later one asks again.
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

    // Where to begin converting, so that the output is the same as when it is reached from the beginning.
    struct StartingPoint {
        int64_t sourceFrame = 0;
        uint32_t framesToDiscard = 0;  // of the output
    };

    enum class BitRateMode : uint32_t { Constant, LongTermAverage, ConstrainedVariable, Variable };

    // Returns 'fmt?' when a format is incomplete, beyond reason (64 channels, 100 Hz to 1.536 MHz), or has no codec on
    // this machine. A destination without a sample rate or channels gets those of the source.
    static OSStatus make(const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination,
        std::unique_ptr<AudioConverter>& converter);
    ~AudioConverter();

    // Produces up to `output.count` packets, as many as fit its buffers, and sets the count and the buffers' sizes to
    // what it produced, also when it returns a status. The frames inside the converter come out when the input has
    // ended; after them nothing comes until reset().
    OSStatus fill(const Input& input, AudioPackets& output);

    // Forgets the input so far, before input from another place.
    void reset(Range range);
    void reset() { reset(Range()); }

    StartingPoint startingPointFor(int64_t destinationFrame) const;

    // The destination's description, completed.
    const AudioStreamBasicDescription& outputFormat() const { return m_destination; }
    uint32_t maximumOutputPacketSize() const;

    // Channels are put in order, or mixed, by their speakers. Without these, an equal number of channels is passed
    // through, and else the usual speakers for each number are assumed. Set them before the first fill().
    void setInputSpeakers(const audioformat::Speakers& speakers);
    OSStatus setOutputSpeakers(const audioformat::Speakers& speakers);

    // Decoding. The decoders of AAC and MP3 drop the leading frames themselves, at first and after every reset(); for
    // other codecs that is left to the caller, as are the trailing frames.
    OSStatus setDecompressionCookie(std::span<const uint8_t> cookie);
    void setPrimeInfo(PrimeInfo info);
    // What was set; or what the encoder adds, whose trailing frames are known once the input has ended.
    PrimeInfo primeInfo() const;

    // Encoding. The setters return 'op??' when nothing is encoded, and after the first fill().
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
