// Linear PCM of any width, alignment, sign and byte order, to and from the nearest type of the machine.
#include <algorithm>
#include <bit>
#include <optional>

#include "platform/audio/codecs/stages/FrameSupply.h"
#include "platform/base/PackedSamples.h"

namespace codecs {

namespace {

// How a stored sample differs from the machine's, which has its significant bits at the top.
struct Adjustment {
    // For 20 bits aligned low in three bytes, the shift is 24 - 20 = 4, and 32 - 20 = 12 bits of
    // the machine's sample are unused.
    unsigned shift = 0;       // of a sample that is aligned low
    unsigned unusedBits = 0;  // at the low end of the machine's sample
    bool flipsSign = false;
};

using packed::Word;

// XOR with this bit turns signed samples into unsigned ones and back, by moving the zero point
// half the range. With a false condition it is 0 and changes nothing.
template <typename T>
constexpr T signBitIf(bool condition)
{
    return T(T(condition) << (8 * sizeof(T) - 1));
}

// Samples of three bytes are converted together with the byte behind them, which the last one does not have.
template <size_t Bytes>
constexpr size_t countWithNeighbour(size_t count)
{
    // The test for 0 keeps an empty run from wrapping around to a huge count.
    return Bytes == 3 && count > 0 ? count - 1 : count;
}

template <size_t Bytes, ByteOrder Order>
void unpack(const uint8_t* __restrict from, uint8_t* __restrict to, size_t count, Adjustment adjustment)
{
    using T = Word<Bytes>;
    const T sign = signBitIf<T>(adjustment.flipsSign);
    const auto convert = [=](const uint8_t* stored, size_t i) {
        // The shift must come first, because it moves the sample's own sign bit to the top.
        // Unsigned silence of 12 bits, 0x800, becomes 0x8000 and then 0.
        const T sample = T(T(packed::load<Bytes, Order>(stored) << adjustment.shift) ^ sign);
        std::memcpy(to + i * sizeof(T), &sample, sizeof(T));
    };
    const size_t together = countWithNeighbour<Bytes>(count);
    size_t i = 0;
    // Unrolling makes samples of three bytes 20 % faster. It would slow down the other sizes, which the compiler
    // vectorises.
    if constexpr (Bytes == 3) {
#pragma GCC unroll 4
        for (; i < together; ++i)
            convert(from + i * Bytes, i);
    }
    for (; i < together; ++i)
        convert(from + i * Bytes, i);
    // The last sample is read from a copy with a zero behind it, so nothing past the end of the
    // input is touched.
    if (together < count) {
        uint8_t last[sizeof(T)] = {};
        std::memcpy(last, from + together * Bytes, Bytes);
        convert(last, together);
    }
}

// The inverse of unpack(), with the steps in reverse order: the sign is flipped while it is still
// the top bit, and the shift comes last.
template <size_t Bytes, ByteOrder Order>
void pack(const uint8_t* __restrict from, uint8_t* __restrict to, size_t count, Adjustment adjustment, bool isSigned)
{
    using T = Word<Bytes>;
    const T sign = signBitIf<T>(adjustment.flipsSign);
    // Clears the bits that the stored format has no room for: 12 bits in two bytes give 0xFFF0.
    const T significant = T(T(~T(0)) << adjustment.unusedBits);
    const auto convert = [=](size_t i, uint8_t* stored) {
        T sample;
        std::memcpy(&sample, from + i * sizeof(T), sizeof(T));
        sample = T((sample ^ sign) & significant);
        // Signed samples fill the padding above them with their sign, unsigned ones with zeros.
        // With 12 bits, 0xFFF0 is stored as 0xFFFF or 0x0FFF.
        sample = isSigned ? T(std::make_signed_t<T>(sample) >> adjustment.shift) : T(sample >> adjustment.shift);
        packed::store<Bytes, Order>(stored, sample);
    };
    const size_t together = countWithNeighbour<Bytes>(count);
    // Must run upwards: the byte written behind a three-byte sample is replaced by the next one.
    for (size_t i = 0; i < together; ++i)
        convert(i, to + i * Bytes);
    // The last sample goes through a local buffer, as its extra byte would land behind the output.
    if (together < count) {
        uint8_t last[sizeof(T)];
        convert(together, last);
        std::memcpy(to + together * Bytes, last, Bytes);
    }
}

// Everything that follows from a stream description, worked out once by of() and then copied into
// the decoder or encoder.
struct PCMLayout {
    static std::optional<PCMLayout> of(const AudioStreamBasicDescription& format);

    template <size_t Bytes>
    void use(bool isBigEndian)
    {
        // Width and byte order are template arguments, so the loops do not test them for each
        // sample.
        unpackSamples = isBigEndian ? unpack<Bytes, ByteOrder::Big> : unpack<Bytes, ByteOrder::Little>;
        packSamples = isBigEndian ? pack<Bytes, ByteOrder::Big> : pack<Bytes, ByteOrder::Little>;
    }

    // How many frames the buffers hold, at most as many as their count says.
    uint32_t framesIn(const AudioPackets& packets) const
    {
        // Interleaved samples need exactly one buffer, others one for each channel. A mismatch
        // counts as no frames.
        if (packets.buffers.size() != size_t(native.numPlanes()))
            return 0;
        uint32_t frames = packets.count;
        // The shortest buffer decides, and an incomplete frame at its end is ignored. The divisor
        // is not 0, because of() rejects samples without bytes.
        for (const auto& buffer : packets.buffers)
            frames = std::min(frames, buffer.byteSize / bytesPerFrame);
        return frames;
    }

    SampleFormat native;
    uint32_t bytesPerFrame = 0;  // of one buffer
    bool isNative = false;
    bool isSigned = false;
    Adjustment adjustment;
    void (*unpackSamples)(const uint8_t*, uint8_t*, size_t, Adjustment) = nullptr;
    void (*packSamples)(const uint8_t*, uint8_t*, size_t, Adjustment, bool) = nullptr;
};

// Three-byte integers use the 32-bit type, as there is none of 24 bits. Floats must fill their
// width of 4 or 8 bytes. AV_SAMPLE_FMT_NONE marks what cannot be handled.
AVSampleFormat nativeType(uint32_t width, uint32_t bits, bool isFloat)
{
    if (isFloat)
        return bits != 8 * width ? AV_SAMPLE_FMT_NONE
            : width == 4         ? AV_SAMPLE_FMT_FLT
            : width == 8         ? AV_SAMPLE_FMT_DBL
                                 : AV_SAMPLE_FMT_NONE;
    if (width < 1 || width > 4 || bits < 1 || bits > 8 * width)
        return AV_SAMPLE_FMT_NONE;
    return width == 1 ? AV_SAMPLE_FMT_U8 : width == 2 ? AV_SAMPLE_FMT_S16 : AV_SAMPLE_FMT_S32;
}

std::optional<PCMLayout> PCMLayout::of(const AudioStreamBasicDescription& format)
{
    const auto has = [&](uint32_t flag) { return (format.formatFlags & flag) != 0; };
    // Without interleaving, bytesPerFrame describes the buffer of a single channel. Interleaved
    // stereo with 6 bytes per frame has samples of 3 bytes.
    const uint32_t samplesInBuffer = has(kPCMIsNonInterleaved) ? 1 : format.channelsPerFrame;
    const uint32_t width = format.bytesPerFrame / samplesInBuffer;
    const auto type = nativeType(width, format.bitsPerChannel, has(kPCMIsFloat));
    // The product reveals a remainder: 7 bytes for two channels give a width of 3, but 2 * 3 is
    // not 7.
    if (type == AV_SAMPLE_FMT_NONE || width * samplesInBuffer != format.bytesPerFrame)
        return std::nullopt;

    PCMLayout layout;
    layout.native = {
        av_get_alt_sample_fmt(type, has(kPCMIsNonInterleaved)), int(format.channelsPerFrame), wholeRateOf(format)};
    layout.bytesPerFrame = format.bytesPerFrame;
    layout.isSigned = has(kPCMIsSigned);
    // Packed samples and those aligned high already have their significant bits at the top.
    layout.adjustment.shift = has(kPCMIsAlignedHigh | kPCMIsPacked) ? 0 : 8 * width - format.bitsPerChannel;
    layout.adjustment.unusedBits = unsigned(8 * av_get_bytes_per_sample(type)) - format.bitsPerChannel;
    // FFmpeg's 8-bit type is unsigned and its wider ones are signed. So signed samples are flipped
    // at 8 bits, and unsigned ones at the other widths.
    layout.adjustment.flipsSign = !has(kPCMIsFloat) && has(kPCMIsSigned) == (type == AV_SAMPLE_FMT_U8);
    const bool hasNativeOrder = width == 1 || has(kPCMIsBigEndian) == (std::endian::native == std::endian::big);
    // Such samples are used in place, without a copy. No unused bits also means no shift, and it
    // excludes three-byte samples.
    layout.isNative = hasNativeOrder && layout.adjustment.unusedBits == 0 && !layout.adjustment.flipsSign;
    switch (width) {
    case 1: layout.use<1>(has(kPCMIsBigEndian)); break;
    case 2: layout.use<2>(has(kPCMIsBigEndian)); break;
    case 3: layout.use<3>(has(kPCMIsBigEndian)); break;
    case 4: layout.use<4>(has(kPCMIsBigEndian)); break;
    // Only doubles get here, since nativeType() rejects the other widths above 4.
    default: layout.use<8>(has(kPCMIsBigEndian)); break;
    }
    return layout;
}

// Room for one piece of samples, allocated when it is first needed.
class Scratch {
public:
    // Sized for a full piece even if fewer frames are requested, so a shorter one at the end needs
    // no other layout. Each call returns the same memory and gives up what the last one held.
    Samples room(const SampleFormat& format, uint32_t frames)
    {
        const size_t planeSize = kPieceFrames * format.bytesPerPlaneFrame();
        m_memory.resize(planeSize * size_t(format.numPlanes()));
        Samples samples {.format = format, .frames = std::min(frames, kPieceFrames)};
        for (size_t plane = 0; plane < size_t(format.numPlanes()); ++plane)
            samples.planes[plane] = m_memory.data() + plane * planeSize;
        return samples;
    }

private:
    std::vector<uint8_t> m_memory;
};

// The stored frames of some buffers, from a frame on.
Samples framesOf(const PCMLayout& layout, AudioBufferList buffers, uint32_t first, uint32_t count)
{
    Samples samples {.format = layout.native, .frames = count};
    // The offset is computed in size_t, as 32 bits could overflow in a large buffer.
    for (size_t plane = 0; plane < buffers.size(); ++plane)
        samples.planes[plane] = static_cast<uint8_t*>(buffers[plane].data) + size_t(first) * layout.bytesPerFrame;
    return samples;
}

// Keeps pointers to the packets, not their samples. The input's memory must therefore stay valid
// until next() has returned false, which is when FrameSupply asks for more.
class PCMDecoder final : public Decoder {
public:
    explicit PCMDecoder(const PCMLayout& layout) : m_layout(layout) {}

    OSStatus put(const AudioPackets& packets) override
    {
        m_frames = m_layout.framesIn(packets);
        m_buffers.assign(packets.buffers.begin(), packets.buffers.end());
        m_done = 0;
        // Data without a single complete frame is an error, not the end of the input.
        return m_frames > 0 ? 0 : kAudioUnsupportedFormat;
    }

    bool next(Samples& samples) override
    {
        if (m_done == m_frames)
            return false;
        const auto stored = framesOf(m_layout, m_buffers, m_done, std::min(m_frames - m_done, kPieceFrames));
        m_done += stored.frames;
        // Hands out the input's own memory, which later stages must not write to.
        if (m_layout.isNative) {
            samples = stored;
            return true;
        }
        samples = m_scratch.room(m_layout.native, stored.frames);
        const size_t count = size_t(stored.frames) * size_t(m_layout.native.samplesPerPlaneFrame());
        for (size_t plane = 0; plane < m_buffers.size(); ++plane)
            m_layout.unpackSamples(stored.planes[plane], samples.planes[plane], count, m_layout.adjustment);
        return true;
    }

    // With both counts equal, next() returns false and does not touch the old buffers.
    void reset() override { m_frames = m_done = 0; }

private:
    const PCMLayout m_layout;
    std::vector<AudioBuffer> m_buffers;
    uint32_t m_frames = 0;
    uint32_t m_done = 0;
    Scratch m_scratch;
};

class PCMEncoder final : public Encoder {
public:
    explicit PCMEncoder(const PCMLayout& layout) : m_layout(layout) {}

    // A packet of linear PCM is one frame, so frames and packets are counted alike. Stops at a
    // full output, an error or the end of the input.
    OSStatus fill(FrameSupply& supply, const AudioConverter::Input& input, AudioPackets& output) override
    {
        // Must precede the reset of the count, which limits the result.
        const uint32_t wanted = m_layout.framesIn(output);
        OSStatus status = 0;
        output.count = 0;
        while (output.count < wanted && status == 0) {
            const auto stored = framesOf(m_layout, output.buffers, output.count, wanted - output.count);
            // In the machine's own format, the supply writes straight into the output. Otherwise
            // it fills a piece of at most kPieceFrames, which is then packed.
            const auto room = m_layout.isNative ? stored : m_scratch.room(m_layout.native, stored.frames);
            uint32_t frames = 0;
            // The total still wanted is passed along with the smaller room, so that the first
            // request for input can cover all pieces.
            status = supply.read(input, room, stored.frames, frames);
            // Done even after an error: frames read before it are stored and counted.
            if (!m_layout.isNative)
                store(room, stored, frames);
            output.count += frames;
            if (frames < room.frames)
                break;
        }
        // Replaces the capacity by the size used, so the caller has to set it again before the
        // next call.
        for (auto& buffer : output.buffers)
            buffer.byteSize = output.count * m_layout.bytesPerFrame;
        return status;
    }

    uint32_t maximumPacketSize() const override { return m_layout.bytesPerFrame; }

private:
    void store(const Samples& from, const Samples& to, uint32_t frames) const
    {
        const size_t count = size_t(frames) * size_t(m_layout.native.samplesPerPlaneFrame());
        for (size_t plane = 0; plane < size_t(m_layout.native.numPlanes()); ++plane)
            m_layout.packSamples(from.planes[plane], to.planes[plane], count, m_layout.adjustment, m_layout.isSigned);
    }

    const PCMLayout m_layout;
    Scratch m_scratch;
};

}  // namespace

// Returns null if PCMLayout::of() cannot describe the format, as does makePCMEncoder().
std::unique_ptr<Decoder> makePCMDecoder(const AudioStreamBasicDescription& format)
{
    const auto layout = PCMLayout::of(format);
    return layout ? std::make_unique<PCMDecoder>(*layout) : nullptr;
}

std::unique_ptr<Encoder> makePCMEncoder(const AudioStreamBasicDescription& format)
{
    const auto layout = PCMLayout::of(format);
    return layout ? std::make_unique<PCMEncoder>(*layout) : nullptr;
}

}  // namespace codecs
