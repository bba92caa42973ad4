// Samples to compressed packets, with libavcodec.
#include <algorithm>
#include <utility>

#include "platform/audio/codecs/stages/Codecs.h"
#include "platform/audio/codecs/stages/ESDescriptor.h"
#include "platform/audio/codecs/stages/FrameSupply.h"

extern "C" {
#include <libavutil/opt.h>
}

namespace codecs {

namespace {

// No packet of AAC, MP3 or AC-3 is larger than this for each of its channels.
constexpr uint32_t kMaxBytesPerChannel = 3840;
// Goes into the cookie as the decoder's buffer size: stereo gives 2 * 768 = 1536 bytes.
constexpr uint32_t kAACBufferBytesPerChannel = 768;
// libavcodec measures global_quality in lambda units, FF_QP2LAMBDA to a step, so this is quality
// 2.
constexpr int kVariableQuality = 2 * FF_QP2LAMBDA;

// The format ID must have a row in the codec table, as the result of codecFor() is used without a
// test. Returns null if there is no encoder, no memory, or the codec refuses the settings.
Owned<AVCodecContext> openEncoder(const AudioStreamBasicDescription& format, const EncoderSettings& settings)
{
    const auto* codec = avcodec_find_encoder(codecFor(format.formatID)->id);
    auto context = makeContext(codec, format);
    if (!context)
        return nullptr;
    // Replaces the default layout that makeContext() derived from the number of channels.
    if (settings.channelBitmap != 0)
        av_channel_layout_from_mask(&context->ch_layout, settings.channelBitmap);
    // A codec rejects sample types it does not list, so its first one is taken. feed() then asks
    // the FrameSupply for exactly this type. The pointer is not null here, because makeContext()
    // returns null without a codec.
    context->sample_fmt = codec->sample_fmts[0];
    // One tick for each frame, so that the timestamps set in feed() are plain frame counts.
    context->time_base = {1, context->sample_rate};
    context->bit_rate = settings.bitRate;
    context->strict_std_compliance = FF_COMPLIANCE_UNOFFICIAL;  // GSM at other rates than 8000 Hz
    if (format.formatID == kFormatAAC)
        av_opt_set(context->priv_data, "aac_coder", "fast", 0);  // the default one can click at a loud beginning
    if (settings.mode == AudioConverter::BitRateMode::Variable) {
        context->flags |= AV_CODEC_FLAG_QSCALE;
        context->global_quality = kVariableQuality;
    }
    // The conditional expression would otherwise try to copy the unique_ptr, hence the explicit
    // move.
    return avcodec_open2(context.get(), nullptr, nullptr) == 0 ? std::move(context) : nullptr;
}

// Pulls samples through a FrameSupply into m_frame, sends full frames to the codec and hands out
// its packets from m_packet. Both may be left partly used between two calls of fill():
// m_framesGathered and m_packetOffset say how far each has come.
class CodecEncoder final : public Encoder {
public:
    CodecEncoder(const AudioStreamBasicDescription& format, Owned<AVCodecContext> context)
        : m_format(format), m_context(std::move(context))
    {
    }

    // On entry, the count and the byte size of the output are its capacity; on return, they tell
    // what was written. Each round delivers from the current packet, fetches the next one, or
    // feeds the codec, until the output is full or the codec has been drained.
    OSStatus fill(FrameSupply& supply, const AudioConverter::Input& input, AudioPackets& output) override
    {
        const uint32_t wanted = std::exchange(output.count, 0);
        if (output.buffers.size() != 1 || !m_frame || !m_packet)
            return kAudioUnsupportedFormat;
        const uint32_t room = std::exchange(output.buffers[0].byteSize, 0);
        while (output.count < wanted) {
            // The rest of a packet goes first, even if it is from an earlier call:
            // avcodec_receive_packet() releases the old contents of m_packet.
            if (m_packetOffset < uint32_t(m_packet->size)) {
                if (!deliver(output, wanted, room))
                    break;
                continue;
            }
            m_packetOffset = 0;
            const int result = avcodec_receive_packet(m_context.get(), m_packet.get());
            // The codec has returned everything after the end of the stream. The caller gets fewer
            // packets than wanted, without an error.
            if (result == AVERROR_EOF)
                break;
            if (result == 0)
                continue;
            // EAGAIN means that the codec needs more input. After a successful feed() the loop
            // asks for a packet again; one frame may not be enough to get one.
            if (const OSStatus status = result == AVERROR(EAGAIN) ? feed(supply, input) : kAudioUnsupportedFormat)
                return status;
        }
        return 0;
    }

    uint32_t maximumPacketSize() const override
    {
        // Exact for a fixed packet size, otherwise an upper bound: 2 * 3840 = 7680 bytes for
        // stereo.
        return m_format.bytesPerPacket > 0 ? m_format.bytesPerPacket : kMaxBytesPerChannel * m_format.channelsPerFrame;
    }

    // An encoder that has been told of the end takes no more frames, so a new context with the
    // same settings replaces it. Releasing the packet sets its size to 0, which makes fill() fetch
    // a new one.
    void reset() override
    {
        if (auto context = openEncoder(m_format, m_settings))
            m_context = std::move(context);
        av_packet_unref(m_packet.get());
        m_packetOffset = m_framesGathered = 0;
        m_framesSent = m_packetsDelivered = 0;
        m_hasEnded = false;
    }

    EncoderSettings settings() const override { return m_settings; }

    OSStatus setSettings(const EncoderSettings& settings) override
    {
        // A new context would lose the samples that the old one or m_frame already holds.
        if (m_framesSent + m_framesGathered > 0)
            return kAudioUnsupportedOperation;
        // Opened before anything is replaced: if the codec refuses, the old context and settings
        // stay in use.
        auto context = openEncoder(m_format, settings);
        if (!context)
            return kAudioUnsupportedFormat;
        m_context = std::move(context);
        m_settings = settings;
        return 0;
    }

    std::vector<uint8_t> cookie() const override
    {
        if (m_format.formatID != kFormatAAC)
            return {};
        // When opened, the AAC encoder has put its AudioSpecificConfig into extradata.
        return makeESDescriptor({m_context->extradata, size_t(m_context->extradata_size)},
            uint32_t(m_context->bit_rate), kAACBufferBytesPerChannel * m_format.channelsPerFrame);
    }

    AudioConverter::PrimeInfo primeInfo() const override
    {
        // What the packets decode to beyond the input and the padding in front. With 1024 frames
        // of initial padding and 2500 sent, 4 packets of 1024 give 4096 - 2500 - 1024 = 572 frames
        // at the end. Before the input has ended, this number means nothing and 0 is reported. It
        // is negative while packets are still to be delivered.
        const int64_t added = m_packetsDelivered * m_format.framesPerPacket - m_framesSent - m_context->initial_padding;
        return {uint32_t(m_context->initial_padding), uint32_t(m_hasEnded ? std::max<int64_t>(added, 0) : 0)};
    }

private:
    // Copies from the codec's packet, which may hold many packets of a fixed size. False when the output is full.
    bool deliver(AudioPackets& output, uint32_t wanted, uint32_t room)
    {
        auto& buffer = output.buffers[0];
        const uint32_t left = uint32_t(m_packet->size) - m_packetOffset;
        // A packet of varying size is delivered whole. The size is not 0, since fill() calls this
        // only with bytes left.
        const uint32_t packetSize = m_format.bytesPerPacket > 0 ? m_format.bytesPerPacket : left;
        // Whole packets only. From 1000 bytes of mono µ-Law with room for 300, 300 packets of one
        // byte are copied, and the next call goes on at offset 300.
        const uint32_t count =
            std::min({left / packetSize, (room - buffer.byteSize) / packetSize, wanted - output.count});
        std::copy_n(
            m_packet->data + m_packetOffset, count * packetSize, static_cast<uint8_t*>(buffer.data) + buffer.byteSize);
        for (uint32_t i = 0; output.descriptions && i < count; ++i)
            output.descriptions[output.count + i] = {buffer.byteSize + i * packetSize, 0, packetSize};
        buffer.byteSize += count * packetSize;
        output.count += count;
        m_packetOffset += count * packetSize;
        m_packetsDelivered += count;
        return count > 0;
    }

    // Sends the codec a full frame, the shorter last one, or the end of the stream. If the input returns an error, the
    // samples gathered so far are kept for the next call.
    OSStatus feed(FrameSupply& supply, const AudioConverter::Input& input)
    {
        // A null frame starts the draining. The codec then returns its remaining packets and
        // finally AVERROR_EOF.
        if (m_hasEnded)
            return avcodec_send_frame(m_context.get(), nullptr) == 0 ? 0 : kAudioUnsupportedFormat;
        // The codec may still refer to the frame sent before, so a new one gets its own buffers. A
        // partly filled frame is kept.
        if (m_framesGathered == 0 && !allocateFrame())
            return kAudioUnsupportedFormat;

        Samples room {.format = {m_context->sample_fmt, m_context->ch_layout.nb_channels, m_context->sample_rate},
            .frames = uint32_t(m_frame->nb_samples)};
        std::copy_n(m_frame->extended_data, room.format.numPlanes(), room.planes.begin());
        // Continues behind the samples of an interrupted call: with 300 of 1024 frames gathered,
        // 724 are requested.
        room.dropFirst(m_framesGathered);
        uint32_t frames = 0;
        const OSStatus status = supply.read(input, room, room.frames, frames);
        m_framesGathered += frames;
        if (status != 0)
            return status;
        // A short read without an error is the end of the input. If the input ends exactly with a
        // full frame, the next call notices it by reading nothing.
        m_hasEnded = frames < room.frames;
        // There is nothing to send. fill() will get EAGAIN again and come back to signal the end.
        if (m_framesGathered == 0)
            return 0;
        m_frame->nb_samples = int(m_framesGathered);
        m_frame->pts = m_framesSent;
        m_framesSent += std::exchange(m_framesGathered, 0);
        return avcodec_send_frame(m_context.get(), m_frame.get()) == 0 ? 0 : kAudioUnsupportedFormat;
    }

    bool allocateFrame()
    {
        av_frame_unref(m_frame.get());
        m_frame->format = m_context->sample_fmt;
        // A frame size of 0 means that the codec takes frames of any length.
        m_frame->nb_samples = m_context->frame_size > 0 ? m_context->frame_size : int(kPieceFrames);
        return av_channel_layout_copy(&m_frame->ch_layout, &m_context->ch_layout) == 0
            && av_frame_get_buffer(m_frame.get(), 0) == 0;
    }

    const AudioStreamBasicDescription m_format;
    // Starts with the defaults, with which makeCodecEncoder() has opened the first context.
    EncoderSettings m_settings;
    Owned<AVCodecContext> m_context;
    Owned<AVFrame> m_frame {av_frame_alloc()};
    Owned<AVPacket> m_packet {av_packet_alloc()};
    uint32_t m_packetOffset = 0;    // delivered of m_packet
    uint32_t m_framesGathered = 0;  // in m_frame
    int64_t m_framesSent = 0;
    int64_t m_packetsDelivered = 0;
    bool m_hasEnded = false;
};

}  // namespace

// Returns null for formats that are unknown or can only be decoded, and if the codec cannot be
// opened.
std::unique_ptr<Encoder> makeCodecEncoder(const AudioStreamBasicDescription& format)
{
    const auto* codec = codecFor(format.formatID);
    auto context = codec && codec->isEncoded ? openEncoder(format, {}) : nullptr;
    return context ? std::make_unique<CodecEncoder>(format, std::move(context)) : nullptr;
}

}  // namespace codecs
