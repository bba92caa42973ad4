// The stages of an AudioConverter: a Decoder turns packets into samples of a native type, the FrameSupply converts
// these to the destination's type, channels and rate, and an Encoder turns them into packets.
#pragma once

#include <array>
#include <memory>

#include "platform/audio/codecs/AudioConverter.h"

extern "C" {
#include <libavutil/samplefmt.h>
}

namespace codecs {

constexpr uint32_t kMaxChannels = 64;
// Samples are processed in blocks of at most this many frames, so that they stay in the CPU cache.
constexpr uint32_t kPieceFrames = 2048;

// Limits what a file may state: the resampler's filter, and so its memory, grows with the ratio of the rates.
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

// Non-owning view of frames, or of room for them.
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

    // Sets the next packets to decode, once the previous ones are used up.
    virtual OSStatus put(const AudioPackets& packets) = 0;
    // Returns the next frames, valid until the next call. Returns false if the packets are used up.
    virtual bool next(Samples& samples) = 0;
    virtual void reset() = 0;
    virtual OSStatus setCookie(std::span<const uint8_t>) { return 0; }
};

struct EncoderSettings {
    uint32_t bitRate = 0;  // 0: the codec's default
    AudioConverter::BitRateMode mode = AudioConverter::BitRateMode::LongTermAverage;
    uint32_t channelBitmap = 0;  // 0: default speakers
};

class Encoder {
public:
    virtual ~Encoder() = default;

    // See AudioConverter::fill().
    virtual OSStatus fill(FrameSupply& supply, const AudioConverter::Input& input, AudioPackets& output) = 0;
    virtual uint32_t maximumPacketSize() const = 0;
    virtual void reset() {}

    virtual EncoderSettings settings() const { return {}; }
    virtual OSStatus setSettings(const EncoderSettings&) { return kAudioUnsupportedOperation; }
    virtual std::vector<uint8_t> cookie() const { return {}; }
    virtual AudioConverter::PrimeInfo primeInfo() const { return {}; }
};

// These return null for unsupported formats.
std::unique_ptr<Decoder> makePCMDecoder(const AudioStreamBasicDescription& format);
std::unique_ptr<Encoder> makePCMEncoder(const AudioStreamBasicDescription& format);
std::unique_ptr<Decoder> makeCodecDecoder(const AudioStreamBasicDescription& format);
std::unique_ptr<Encoder> makeCodecEncoder(const AudioStreamBasicDescription& format);

// The sample rate rounded to whole hertz, as codecs and the resampler need it.
inline int wholeRateOf(const AudioStreamBasicDescription& format) { return int(format.sampleRate + 0.5); }

}  // namespace codecs
