// The format of a stream of samples, compressed or not.
#pragma once

#include <cstdint>

#include "platform/base/Bytes.h"

struct AudioStreamBasicDescription {
    double sampleRate = 0;
    uint32_t formatID = 0;  // a four-character code: kLinearPCM or a compressed format
    uint32_t formatFlags = 0;
    uint32_t bytesPerPacket = 0;  // 0: varies
    uint32_t framesPerPacket = 0;
    uint32_t bytesPerFrame = 0;
    uint32_t channelsPerFrame = 0;
    uint32_t bitsPerChannel = 0;
    uint32_t reserved = 0;

    friend bool operator==(const AudioStreamBasicDescription&, const AudioStreamBasicDescription&) = default;
};
static_assert(sizeof(AudioStreamBasicDescription) == 40);

constexpr uint32_t kLinearPCM = bytes::fourCC("lpcm");

// The flags of linear PCM.
enum LinearPCMFlags : uint32_t {
    kPCMIsFloat = 1,
    kPCMIsBigEndian = 2,
    kPCMIsSigned = 4,
    kPCMIsPacked = 8,           // samples fill all of their bits
    kPCMIsAlignedHigh = 16,     // samples are left-aligned in their bytes
    kPCMIsNonInterleaved = 32,  // one buffer per channel; byte sizes then refer to one channel
    kPCMIsNonMixable = 64,
    kPCMFlagsAreAllClear = 0x80000000,
};
