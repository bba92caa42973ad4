// Queries about sample formats and codecs that need neither a file nor a converter. Thread-safe, but not real-time
// safe.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/audio/codecs/AudioTypes.h"

namespace audioformat {

// Packed, interleaved linear PCM. `flags` says whether it is float, signed and big-endian.
AudioStreamBasicDescription linearPCM(double sampleRate, uint32_t channels, uint32_t bits, uint32_t flags);

// Derives the flags and the packet and frame sizes from the format ID and channel count. For some codecs the packet
// size is read from the magic cookie. Returns 'fmt?' and changes nothing if the ID is unknown.
OSStatus complete(AudioStreamBasicDescription& format, std::span<const uint8_t> cookie = {});

// True if packets of the format need packet descriptions, as their size varies.
bool isExternallyFramed(const AudioStreamBasicDescription& format);

// The codec's name, such as "IMA 4:1"; nullopt if unknown.
std::optional<std::string> nameOf(const AudioStreamBasicDescription& format);

// Whether an AudioConverter can decode the format on this machine, and the list of all formats that it can decode.
bool isDecodable(uint32_t formatID);
std::vector<uint32_t> decodableFormatIDs();

// How many frames to decode and discard before the output is correct, when decoding does not start at the beginning.
uint32_t prerollFrames(const AudioStreamBasicDescription& format);

// Writes silence of a linear PCM format, which is not zero bytes for unsigned samples.
void fillWithSilence(const AudioStreamBasicDescription& format, std::span<uint8_t> frames);

// The contents of an AAC stream's magic cookie, which is an MPEG-4 ES descriptor.
struct ElementaryStream {
    AudioStreamBasicDescription format;
    uint32_t layoutTag = 0;
};
std::optional<ElementaryStream> describeESDescriptor(std::span<const uint8_t> descriptor);

}  // namespace audioformat
