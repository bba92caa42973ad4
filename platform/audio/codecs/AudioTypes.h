// Types shared by converters and file readers: status codes, format IDs, buffers and packets.
#pragma once

#include <cstdint>
#include <span>

#include "platform/base/AudioStreamBasicDescription.h"

// 0: success; otherwise a negative status, an `errno` value or a four-character code.
using OSStatus = int32_t;

constexpr OSStatus kAudioUnsupportedFormat = bytes::fourCC("fmt?");
constexpr OSStatus kAudioUnsupportedOperation = bytes::fourCC("op??");

// The `formatID`s of compressed sound.
enum AudioFormatID : uint32_t {
    kFormatAAC = bytes::fourCC("aac "),
    kFormatAC3 = bytes::fourCC("ac-3"),
    kFormatALaw = bytes::fourCC("alaw"),
    kFormatDTS = bytes::fourCC(".dts"),
    kFormatDTSInFiles = bytes::fourCC("dts "),
    kFormatGSM = bytes::fourCC("agsm"),
    kFormatIMA4 = bytes::fourCC("ima4"),
    kFormatIMAADPCM = bytes::fourCC("ms\0\x11"),
    kFormatLossless = bytes::fourCC("klac"),
    kFormatMACE3 = bytes::fourCC("MAC3"),
    kFormatMACE6 = bytes::fourCC("MAC6"),
    kFormatMP3 = bytes::fourCC(".mp3"),
    kFormatMSADPCM = bytes::fourCC("ms\0\x02"),
    kFormatQCELP = bytes::fourCC("Qclp"),
    kFormatQDesign = bytes::fourCC("QDMC"),
    kFormatQDesign2 = bytes::fourCC("QDM2"),
    kFormatULaw = bytes::fourCC("ulaw"),
};

struct AudioBuffer {
    uint32_t numChannels = 0;
    uint32_t byteSize = 0;
    void* data = nullptr;
};

// One buffer, or one per channel for non-interleaved linear PCM.
using AudioBufferList = std::span<AudioBuffer>;

// Where a packet lies in a buffer, for formats whose packets differ in size.
struct AudioStreamPacketDescription {
    int64_t startOffset = 0;
    uint32_t variableFrames = 0;  // 0: the format's fixed number
    uint32_t dataByteSize = 0;

    friend bool operator==(const AudioStreamPacketDescription&, const AudioStreamPacketDescription&) = default;
};

// Packets in memory that this struct does not own. For linear PCM a packet is one frame.
struct AudioPackets {
    AudioBufferList buffers;
    uint32_t count = 0;
    AudioStreamPacketDescription* descriptions = nullptr;  // `count` of them, or null
};
