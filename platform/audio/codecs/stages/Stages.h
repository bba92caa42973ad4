// The stages of an AudioConverter: a Decoder turns packets into samples of a type that the machine computes with, the
// FrameSupply brings them to the destination's type, channels and rate, and an Encoder makes packets of them.
#pragma once

#include <array>
#include <memory>

#include "platform/audio/codecs/AudioConverter.h"

extern "C" {
#include <libavutil/samplefmt.h>
}

namespace codecs {

constexpr uint32_t kMaxChannels = 64;
// Samples pass in pieces of at most this many frames, which stay in the processor's cache.
constexpr uint32_t kPieceFrames = 2048;

// The resampler's filter grows with the ratio of the rates, so neither a file nor its packets may state any rate.
constexpr bool isWithinReason(double rate, int64_t channels)
{
    return rate >= 100 && rate <= 1'536'000 && channels >= 1 && channels <= kMaxChannels;
}

struct SampleFormat {
    AVSampleFormat type = AV_SAMPLE_FMT_NONE;
    int channels = 0;
    int rate = 0;

    int numPlanes() const { return av_sample_fmt_is_planar(type) ? channels : 1; }
    int samplesPerPlaneFrame() const { return channels / numPlanes(); }
    size_t bytesPerPlaneFrame() const { return size_t(av_get_bytes_per_sample(type) * samplesPerPlaneFrame()); }

    friend bool operator==(const SampleFormat&, const SampleFormat&) = default;
};

// Frames, or room for them, in memory that belongs to someone else.
struct Samples {
    SampleFormat format;
    std::array<uint8_t*, kMaxChannels> planes {};
    uint32_t frames = 0;

    void dropFirst(uint32_t count)
    {
        if (count == 0)
            return;
        const size_t size = count * format.bytesPerPlaneFrame();
        for (int plane = format.numPlanes(); plane-- > 0;)
            planes[size_t(plane)] += size;
        frames -= count;
    }
};

class Decoder {
public:
    virtual ~Decoder() = default;

    // Takes the next packets, when those before are used up.
    virtual OSStatus put(const AudioPackets& packets) = 0;
    // The next frames, valid until the next call; false when the packets are used up.
    virtual bool next(Samples& samples) = 0;
    virtual void reset() = 0;
    virtual OSStatus setCookie(std::span<const uint8_t>) { return 0; }
};

struct EncoderSettings {
    uint32_t bitRate = 0;  // 0: the codec's usual one
    AudioConverter::BitRateMode mode = AudioConverter::BitRateMode::LongTermAverage;
    uint32_t channelBitmap = 0;  // 0: the usual speakers
};

class Encoder {
public:
    virtual ~Encoder() = default;

    // As AudioConverter::fill().
    virtual OSStatus fill(FrameSupply& supply, const AudioConverter::Input& input, AudioPackets& output) = 0;
    virtual uint32_t maximumPacketSize() const = 0;
    virtual void reset() {}

    virtual EncoderSettings settings() const { return {}; }
    virtual OSStatus setSettings(const EncoderSettings&) { return kAudioUnsupportedOperation; }
    virtual std::vector<uint8_t> cookie() const { return {}; }
    virtual AudioConverter::PrimeInfo primeInfo() const { return {}; }
};

// Each returns null for a format that it cannot handle.
std::unique_ptr<Decoder> makePCMDecoder(const AudioStreamBasicDescription& format);
std::unique_ptr<Encoder> makePCMEncoder(const AudioStreamBasicDescription& format);
std::unique_ptr<Decoder> makeCodecDecoder(const AudioStreamBasicDescription& format);
std::unique_ptr<Encoder> makeCodecEncoder(const AudioStreamBasicDescription& format);

// The sample rate in whole hertz, as codecs and the resampler take it.
inline int wholeRateOf(const AudioStreamBasicDescription& format) { return int(format.sampleRate + 0.5); }

}  // namespace codecs
