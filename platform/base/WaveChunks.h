// Contents of WAVE chunks. Fields that the data are too short for are 0.
//     const wave::Format format(data);
//     if (format.tag == wave::Integer) ...
#pragma once

#include <cstdint>
#include <span>

namespace wave {

enum FormatTag : uint16_t {
    Integer = 1,
    MSADPCM = 2,
    Float = 3,
    ALaw = 6,
    ULaw = 7,
    IMAADPCM = 17,
    Extensible = 0xFFFE,  // the real tag is in the extension
};

// The chunk 'fmt '.
struct Format {
    static constexpr size_t size = 16;
    static constexpr size_t extensibleSize = 40;

    explicit Format(std::span<const uint8_t> data);

    uint16_t tag = 0;
    uint16_t channels = 0;
    uint32_t sampleRate = 0;
    uint16_t bitsPerSample = 0;

    struct Extension {
        static constexpr uint16_t size = 22;

        uint16_t statedSize = 0;
        uint16_t validBits = 0;
        uint32_t channelMask = 0;
        uint16_t tag = 0;
        bool hasKnownGUID = false;  // the standard GUID, whose first two bytes are the tag
    } extension;
};

// The standard GUID of extensible formats without its first two bytes, which are the format tag.
inline constexpr uint8_t guidTail[] = {0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};

// The chunk 'acid', which loop-authoring tools write.
struct Loop {
    static constexpr size_t size = 16;

    explicit Loop(std::span<const uint8_t> data);

    bool isOneShot = false;
    uint8_t rootNote = 0;  // 0: none
    uint32_t beats = 0;
};

// The chunk 'strc' of the same tools holds transients: a header, then one record for each.
namespace transients {
constexpr size_t headerSize = 28;
constexpr size_t recordSize = 32;
constexpr size_t sensitivityAt = 20;  // int32_t
constexpr size_t divisionAt = 24;     // uint32_t, a power of two
// Offsets within a record.
constexpr size_t kindAt = 0;      // uint16_t
constexpr size_t positionAt = 8;  // int32_t, in frames
}  // namespace transients

}  // namespace wave
