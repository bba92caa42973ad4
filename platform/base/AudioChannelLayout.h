// Which speaker each channel of a sound is meant for, as AIFF and CAF files record it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// All other tags stand for a fixed list of speakers, whose length is in their low 16 bits.
enum AudioChannelLayoutTag : uint32_t { kLayoutUsesDescriptions = 0, kLayoutUsesBitmap = 0x10000 };

struct AudioChannelDescription {
    uint32_t label = 0;  // 1 to 18: the speakers of bits 0 to 17 of the bitmap
    uint32_t flags = 0;
    float coordinates[3] = {};
};

// Variable-length record: three 32-bit words, then `numDescriptions` descriptions. This type has room for one of them.
struct AudioChannelLayout {
    static constexpr size_t kHeaderSize = 12;
    static constexpr size_t byteSizeFor(size_t descriptions)
    {
        return kHeaderSize + descriptions * sizeof(AudioChannelDescription);
    }

    std::span<AudioChannelDescription> descriptions() { return {&firstDescription, numDescriptions}; }
    std::span<const AudioChannelDescription> descriptions() const { return {&firstDescription, numDescriptions}; }

    uint32_t tag = 0;
    uint32_t bitmap = 0;  // as the channel mask of WAVE files
    uint32_t numDescriptions = 0;
    AudioChannelDescription firstDescription;
};
static_assert(sizeof(AudioChannelLayout) == AudioChannelLayout::byteSizeFor(1));
