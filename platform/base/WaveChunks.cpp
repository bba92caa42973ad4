/*
 * Decodes the fields of two WAVE chunks from little-endian bytes. Each read or skip moves the
 * reader on, so the order of the statements is the layout of the data.
 */
#include "platform/base/WaveChunks.h"

#include <algorithm>

#include "platform/base/Bytes.h"

namespace wave {

Format::Format(std::span<const uint8_t> data)
{
    ByteReader reader(data, ByteOrder::Little);
    tag = reader.read<uint16_t>();
    channels = reader.read<uint16_t>();
    sampleRate = reader.read<uint32_t>();
    reader.skip(6);  // bytes per second and per frame
    bitsPerSample = reader.read<uint16_t>();
    if (tag != Extensible)
        return;
    extension.statedSize = reader.read<uint16_t>();
    extension.validBits = reader.read<uint16_t>();
    extension.channelMask = reader.read<uint32_t>();
    // The GUID's first two bytes hold the actual format tag; the rest is the same for all such
    // tags and is compared with guidTail.
    extension.tag = reader.read<uint16_t>();
    extension.hasKnownGUID = std::ranges::equal(reader.readBytes(sizeof guidTail), guidTail);
}

Loop::Loop(std::span<const uint8_t> data)
{
    constexpr uint32_t isOneShotFlag = 1, hasRootNoteFlag = 2;
    ByteReader reader(data, ByteOrder::Little);
    const auto flags = reader.read<uint32_t>();
    const auto note = reader.read<uint8_t>();
    reader.skip(7);
    beats = reader.read<uint32_t>();
    isOneShot = (flags & isOneShotFlag) != 0;
    // The note counts only if its flag is set: flags of 1 with note 60 give a one-shot with
    // rootNote 0.
    rootNote = (flags & hasRootNoteFlag) != 0 ? note : 0;
}

}  // namespace wave
