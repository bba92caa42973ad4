// Compressed packets to samples, with libavcodec.
#include <algorithm>
#include <utility>

#include "platform/audio/codecs/stages/Codecs.h"
#include "platform/audio/codecs/stages/ESDescriptor.h"
#include "platform/audio/codecs/stages/Stages.h"

namespace codecs {

namespace {

// Limits both the formats that makeCodecDecoder accepts and the silence that a single packet
// description can demand.
constexpr uint32_t kMaxFramesPerPacket = 65536;

// put() only notes where the packets are, and next() does the work, sending a packet when the
// frames of the last one are used up. The packets are not copied, so their memory must last until
// next() returns false.
class CodecDecoder final : public Decoder {
public:
    explicit CodecDecoder(const AudioStreamBasicDescription& format) : m_format(format) {}

    OSStatus setCookie(std::span<const uint8_t> cookie) override
    {
        // The lookup cannot be null here, because makeCodecDecoder refuses formats without a
        // codec.
        const auto id = codecFor(m_format.formatID)->id;
        if (id == AV_CODEC_ID_AAC) {
            cookie = audioSpecificConfigIn(cookie);
            if (cookie.empty())
                return kAudioUnsupportedFormat;
        } else if (id != AV_CODEC_ID_QDMC && id != AV_CODEC_ID_QDM2) {
            return 0;  // the others find all they need in the format and the packets
        }
        // Kept beyond this call, since put() needs it to open the decoder again after a reset.
        m_configuration.assign(cookie.begin(), cookie.end());
        m_context = openDecoder(m_format, m_configuration);
        return m_context ? 0 : kAudioUnsupportedFormat;
    }

    OSStatus put(const AudioPackets& packets) override
    {
        // Opens the decoder where no cookie did so, or where reset() has dropped it.
        if (!m_context)
            m_context = openDecoder(m_format, m_configuration);
        if (!m_context || !m_frame || !m_packet || packets.buffers.size() != 1)
            return kAudioUnsupportedFormat;
        if (!packets.descriptions && m_format.bytesPerPacket == 0)
            return kAudioUnsupportedFormat;
        m_data = {static_cast<uint8_t*>(packets.buffers[0].data), packets.buffers[0].byteSize};
        // Descriptions count only where packets differ in size, so from here on a null pointer
        // means a constant size.
        m_descriptions = m_format.bytesPerPacket == 0 ? packets.descriptions : nullptr;
        m_count = packets.count;
        m_sent = 0;
        return 0;
    }

    bool next(Samples& samples) override
    {
        for (;;) {
            // Frames of the last packet come first, then silence for what it still owes, and only
            // then the next packet. Sending earlier would overwrite m_framesOwed and lose frames.
            if (m_isDecoding && receive(samples))
                return true;
            if (m_framesOwed > 0) {
                conceal(samples);
                return true;
            }
            if (m_sent == m_count)
                return false;
            send();
        }
    }

    void reset() override
    {
        // Flushing leaves some decoders with their overlap or the state of their noise, so a used one is recreated.
        if (std::exchange(m_wasUsed, false))
            m_context.reset();
        m_count = m_sent = m_framesOwed = 0;
        m_isDecoding = false;
    }

private:
    void send()
    {
        // Where a packet is one frame, many go at once.
        const uint32_t count =
            m_format.framesPerPacket == 1 && !m_descriptions ? std::min(m_count - m_sent, kPieceFrames) : 1;
        // With a constant size the place is computed: packet 3 of 100 bytes each starts at 300.
        // The cast keeps the product from overflowing 32 bits.
        const auto place = m_descriptions ? m_descriptions[m_sent]
                                          : AudioStreamPacketDescription {int64_t(m_sent) * m_format.bytesPerPacket, 0,
                                              count * m_format.bytesPerPacket};
        // Advanced before anything can fail, so a bad packet is passed over and next() cannot loop
        // on it.
        m_sent += count;
        m_wasUsed = true;
        // The product cannot overflow: several packets go at once only if each is one frame, and
        // otherwise the format's frames are at most kMaxFramesPerPacket.
        m_framesOwed = std::min(kMaxFramesPerPacket,
            m_format.framesPerPacket > 0 ? count * m_format.framesPerPacket : place.variableFrames);
        // Subtracting the size, rather than adding it to the offset, avoids overflow with huge
        // offsets. A packet larger than the data gives a negative limit and is refused too. The
        // frames stay owed, so next() emits silence.
        if (place.dataByteSize == 0 || place.startOffset < 0
            || place.startOffset > std::ssize(m_data) - int64_t(place.dataByteSize))
            return;
        m_packet->data = m_data.data() + place.startOffset;
        m_packet->size = int(place.dataByteSize);
        m_isDecoding = avcodec_send_packet(m_context.get(), m_packet.get()) == 0;
    }

    bool receive(Samples& samples)
    {
        while (avcodec_receive_frame(m_context.get(), m_frame.get()) == 0) {
            // Where the rate of an MP3 changes, the first frame itself still states the old one.
            const SampleFormat format {
                AVSampleFormat(m_frame->format), m_frame->ch_layout.nb_channels, m_context->sample_rate};
            // A frame dropped here does not settle m_framesOwed, so silence follows if no usable
            // frame does.
            if (!isWithinReason(format.rate, format.channels))
                continue;
            samples.format = format;
            samples.frames = uint32_t(m_frame->nb_samples);
            // Only the plane pointers are copied. The samples belong to m_frame and last until the
            // next frame is received into it.
            std::copy_n(m_frame->extended_data, format.numPlanes(), samples.planes.begin());
            // The first real frame cancels the whole debt, even if it holds fewer frames than
            // expected.
            m_framesOwed = 0;
            return true;
        }
        m_isDecoding = false;
        return false;
    }

    // Silence takes the place of a damaged packet, so that all later frames stay where they belong.
    void conceal(Samples& samples)
    {
        m_silence.resize(kPieceFrames);
        samples.format = {AV_SAMPLE_FMT_FLTP, int(m_format.channelsPerFrame), wholeRateOf(m_format)};
        // All planes share one buffer of zeros, which works because they are equally silent.
        samples.planes.fill(reinterpret_cast<uint8_t*>(m_silence.data()));
        // A debt above kPieceFrames is paid over several calls of next().
        samples.frames = std::min(m_framesOwed, kPieceFrames);
        m_framesOwed -= samples.frames;
    }

    const AudioStreamBasicDescription m_format;
    std::vector<uint8_t> m_configuration;
    Owned<AVCodecContext> m_context;
    Owned<AVPacket> m_packet {av_packet_alloc()};
    Owned<AVFrame> m_frame {av_frame_alloc()};
    std::vector<float> m_silence;

    std::span<uint8_t> m_data;
    const AudioStreamPacketDescription* m_descriptions = nullptr;
    uint32_t m_count = 0;
    uint32_t m_sent = 0;
    uint32_t m_framesOwed = 0;  // expected from the last packet until its first frames are decoded
    // True from the moment a packet is accepted until the decoder has no more frames to give.
    bool m_isDecoding = false;
    bool m_wasUsed = false;
};

}  // namespace

std::unique_ptr<Decoder> makeCodecDecoder(const AudioStreamBasicDescription& format)
{
    const auto* codec = codecFor(format.formatID);
    // A known codec may still be absent from the libavcodec in use, so its decoder is looked up as
    // well.
    if (!codec || !avcodec_find_decoder(codec->id) || format.framesPerPacket > kMaxFramesPerPacket)
        return nullptr;
    return std::make_unique<CodecDecoder>(format);
}

}  // namespace codecs
