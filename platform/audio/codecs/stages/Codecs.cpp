/*
 * Looks up formats in a constant table and makes libavcodec contexts for them. The table lives as
 * long as the program, so pointers to its rows stay valid. Opening a decoder goes from the row to
 * the codec, then to a context with rate and channels, and last to avcodec_open2(), which must
 * come after all fields are set. Encoders share the first steps but open the context themselves,
 * after adding their own settings.
 */
#include "platform/audio/codecs/stages/Codecs.h"

#include <algorithm>

#include "platform/audio/codecs/stages/Stages.h"

namespace codecs {

namespace {

// clang-format off
constexpr Codec kCodecs[] = {
    // format          name                 codec                       bytes frames preroll encoded speakers
    {kFormatULaw,       "µ-Law 2:1",         AV_CODEC_ID_PCM_MULAW,      1,    1,     0,      true},
    {kFormatALaw,       "A-Law 2:1",         AV_CODEC_ID_PCM_ALAW,       1,    1,     0,      true},
    {kFormatIMA4,       "IMA 4:1",           AV_CODEC_ID_ADPCM_IMA_QT,   34,   64,    0,      true},
    {kFormatMACE3,      "MACE 3:1",          AV_CODEC_ID_MACE3,          2,    6,     512},
    {kFormatMACE6,      "MACE 6:1",          AV_CODEC_ID_MACE6,          1,    6,     512},
    {kFormatGSM,        "GSM 06.10",         AV_CODEC_ID_GSM,            33,   160,   32,     true},
    {kFormatQCELP,      "QCELP",             AV_CODEC_ID_QCELP,          35,   160,   8},
    {kFormatQDesign,    "QDesign Music",     AV_CODEC_ID_QDMC,           0,    0,     2},
    {kFormatQDesign2,   "QDesign Music 2",   AV_CODEC_ID_QDM2,           0,    0,     2},
    {kFormatMSADPCM,    "MS ADPCM",          AV_CODEC_ID_ADPCM_MS,       0,    0},
    {kFormatIMAADPCM,   "IMA ADPCM",         AV_CODEC_ID_ADPCM_IMA_WAV,  0,    0},
    {kFormatAAC,        "MPEG-4 AAC",        AV_CODEC_ID_AAC,            0,    1024,  2,      true,   true},
    // A frame of MP3 may keep its data in the 511 bytes before it.
    {kFormatMP3,        "MPEG Layer 3",      AV_CODEC_ID_MP3,            0,    1152,  10,     true},
    {kFormatAC3,        "AC-3",              AV_CODEC_ID_AC3,            0,    1536,  1,      true,   true},
    {kFormatDTS,        "DTS",               AV_CODEC_ID_DTS,            0,    512,   2,      false,  true},
    {kFormatDTSInFiles, "DTS",               AV_CODEC_ID_DTS,            0,    512,   2,      false,  true},
    {kFormatLossless,   "Lossless",          AV_CODEC_ID_NONE,           0,    4096},
};
// clang-format on

}  // namespace

std::span<const Codec> allCodecs() { return kCodecs; }

const Codec* codecFor(uint32_t formatID)
{
    // A linear search by the formatID member. Two IDs may share a codec, as those of DTS do, but
    // each has its own row.
    const auto* codec = std::ranges::find(kCodecs, formatID, &Codec::formatID);
    return codec == std::end(kCodecs) ? nullptr : codec;
}

Owned<AVCodecContext> makeContext(const AVCodec* codec, const AudioStreamBasicDescription& format)
{
    // Without this test, avcodec_alloc_context3() would make a context for no codec. With it,
    // callers can pass on the result of a failed search for a codec.
    Owned<AVCodecContext> context(codec ? avcodec_alloc_context3(codec) : nullptr);
    if (!context)
        return nullptr;
    // The offset is added to the level of each message. Higher levels are less important, so even
    // errors end up beyond the most verbose setting.
    context->log_level_offset = AV_LOG_MAX_OFFSET;
    context->sample_rate = wholeRateOf(format);
    av_channel_layout_default(&context->ch_layout, int(format.channelsPerFrame));
    return context;
}

Owned<AVCodecContext> openDecoder(const AudioStreamBasicDescription& format, std::span<const uint8_t> configuration)
{
    const auto* codec = codecFor(format.formatID);
    auto context = codec ? makeContext(avcodec_find_decoder(codec->id), format) : nullptr;
    if (!context)
        return nullptr;
    // Decoders with blocks of a fixed size, such as those of ADPCM, need it to find the block
    // boundaries.
    context->block_align = int(format.bytesPerPacket);
    // This decoder supports several code widths and refuses to open without one.
    if (codec->id == AV_CODEC_ID_ADPCM_IMA_WAV)
        context->bits_per_coded_sample = 4;
    if (!configuration.empty()) {
        // The context frees this memory with FFmpeg's own function, so it must come from
        // av_mallocz(). The zeroed padding is required because bit readers may read past the end.
        context->extradata = static_cast<uint8_t*>(av_mallocz(configuration.size() + AV_INPUT_BUFFER_PADDING_SIZE));
        if (!context->extradata)
            return nullptr;
        std::ranges::copy(configuration, context->extradata);
        context->extradata_size = int(configuration.size());
    }
    return avcodec_open2(context.get(), nullptr, nullptr) == 0 ? std::move(context) : nullptr;
}

}  // namespace codecs
