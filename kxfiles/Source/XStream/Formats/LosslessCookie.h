// The magic cookie of lossless sound: a 'frma' atom, a 'klac' atom with the decoder's configuration, perhaps a 'chan'
// atom with the channel layout, and an empty atom. In an MPEG-4 file the two in the middle stand in the sample entry.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/base/AudioStreamBasicDescription.h"

namespace losslesscookie {

struct Description {
    AudioStreamBasicDescription format;
    std::optional<uint32_t> layoutTag;
};

// Returns nullopt if there is no complete 'klac' atom.
std::optional<Description> describe(std::span<const uint8_t> entryOrCookie);
std::vector<uint8_t> fromSampleEntry(std::span<const uint8_t> entry);
// `cookie` may also be a plain configuration without atoms.
std::vector<uint8_t> toSampleEntry(std::span<const uint8_t> cookie, uint32_t sampleRate);

// The number of frames in a packet, as stated in the packet.
uint32_t framesIn(std::span<const uint8_t> packet);

}  // namespace losslesscookie
