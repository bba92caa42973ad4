// The compressed formats that are known here, and their codecs in libavcodec.
#pragma once

#include <memory>
#include <span>

#include "platform/audio/codecs/AudioTypes.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace codecs {

struct Codec {
    uint32_t formatID;
    const char* name;
    AVCodecID id;
    uint32_t bytesPerChannel;  // of a packet; 0 when it varies, or the magic cookie has it
    uint32_t framesPerPacket;
    uint32_t prerollPackets = 0;
    bool isEncoded = false;      // an encoder is offered
    bool namesSpeakers = false;  // libavcodec has its channels in the order of a bitmap, whatever the file's layout
};

std::span<const Codec> allCodecs();
// Null for linear PCM and unknown IDs.
const Codec* codecFor(uint32_t formatID);

struct Deleter {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <typename T>
using Owned = std::unique_ptr<T, Deleter>;

// A context that is not yet open, with the format's rate and channels, and that logs nothing. Null without a codec.
Owned<AVCodecContext> makeContext(const AVCodec* codec, const AudioStreamBasicDescription& format);

// Null when the codec refuses the format or its configuration.
Owned<AVCodecContext> openDecoder(const AudioStreamBasicDescription& format, std::span<const uint8_t> configuration);

}  // namespace codecs
