// The supported compressed formats and their codecs in libavcodec.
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
    uint32_t bytesPerChannel;  // per packet; 0 if it varies or is stored in the magic cookie
    uint32_t framesPerPacket;
    uint32_t prerollPackets = 0;
    bool isEncoded = false;      // encoding is supported, too
    bool namesSpeakers = false;  // libavcodec outputs channels in bitmap order, whatever the file's layout
};

std::span<const Codec> allCodecs();
// Returns null for linear PCM and unknown IDs.
const Codec* codecFor(uint32_t formatID);

struct Deleter {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <typename T>
using Owned = std::unique_ptr<T, Deleter>;

// Returns an unopened context with the format's rate and channels and without logging; null without a codec.
Owned<AVCodecContext> makeContext(const AVCodec* codec, const AudioStreamBasicDescription& format);

// Returns null if the codec rejects the format or its configuration.
Owned<AVCodecContext> openDecoder(const AudioStreamBasicDescription& format, std::span<const uint8_t> configuration);

}  // namespace codecs
