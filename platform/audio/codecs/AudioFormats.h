// What is known about sample formats and codecs without a file or a converter. From any thread but those that play.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/audio/codecs/AudioTypes.h"

namespace audioformat {

// Packed, interleaved linear PCM. `flags` says whether it is float, signed and big-endian.
AudioStreamBasicDescription linearPCM(double sampleRate, uint32_t channels, uint32_t bits, uint32_t flags);

// Fills in the flags and the packet and frame sizes of a description that has its format ID and its channels. Some
// codecs keep their packet size in the file's magic cookie. Returns 'fmt?', and changes nothing, for an unknown ID.
OSStatus complete(AudioStreamBasicDescription& format, std::span<const uint8_t> cookie = {});

// Whether packets of the format need packet descriptions.
bool isExternallyFramed(const AudioStreamBasicDescription& format);

// The codec's name, such as "IMA 4:1"; nothing for an unknown one.
std::optional<std::string> nameOf(const AudioStreamBasicDescription& format);

// Whether an AudioConverter can read the format on this machine, and all those that it can.
bool isDecodable(uint32_t formatID);
std::vector<uint32_t> decodableFormatIDs();

// How many frames a decoder must have decoded before its output is right, when it does not start at the beginning.
uint32_t prerollFrames(const AudioStreamBasicDescription& format);

// Writes silence of a linear PCM format, which is not zero bytes for unsigned samples.
void fillWithSilence(const AudioStreamBasicDescription& format, std::span<uint8_t> frames);

// What the MPEG-4 ES descriptor of an AAC stream, which is its magic cookie, says of it.
struct ElementaryStream {
    AudioStreamBasicDescription format;
    uint32_t layoutTag = 0;
};
std::optional<ElementaryStream> describeESDescriptor(std::span<const uint8_t> descriptor);

}  // namespace audioformat
