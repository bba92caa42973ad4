// Walks over the chunks of WAVE, AIFF and CAF files: a four-character type, a size, the data, and after data of odd
// length a pad byte, which some writers leave out.
//     ChunkWalker chunk(read, {.end = fileSize, .order = ByteOrder::Little, .dataRead = 16});
//     while (chunk.next()) {
//         if (chunk.type() == bytes::fourCC("RIFF"))
//             chunk.enterContainer();
//         else if (chunk.type() == bytes::fourCC("fmt "))
//             channels = chunk.field<uint16_t>(2);
//     }
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <span>

#include "platform/base/Bytes.h"

class ChunkWalker {
public:
    // Fills `to` with the file's bytes from a position on; false when that fails.
    using Read = std::function<bool(int64_t position, std::span<uint8_t> to)>;

    static constexpr size_t kMostDataRead = 1016;
    struct Range {
        int64_t start = 0;  // of the first chunk
        int64_t end = 0;    // the file's length, or where to stop before
        ByteOrder order = ByteOrder::Big;
        bool isCAF = false;           // sizes have 64 bits, and there are no pad bytes
        bool followsOddData = false;  // the byte at `start` may be a pad byte
        size_t dataRead = 0;          // how many bytes of each chunk data() has, at most kMostDataRead
    };

    ChunkWalker(Read read, const Range& range)
        : m_read(std::move(read)), m_range(range), m_next(range.start), m_mayPad(range.followsOddData)
    {
    }

    // Goes to the next chunk, at first to the one at the start. False at the end, when a read fails, and after more
    // chunks than any real file has: one that is all zeros would go on for ever.
    bool next();

    // The type with which the data of a container begin, also when the container states the size 0. Needs a `dataRead`
    // of 4.
    uint32_t containedType() const { return m_held < 4 ? 0 : bytes::loadBig<uint32_t>(&m_block[size_t(headerSize())]); }
    // Makes next() go to the first chunk inside.
    void enterContainer();

    uint32_t type() const { return bytes::loadBig<uint32_t>(m_block.data()); }
    int64_t position() const { return m_position; }
    int64_t dataPosition() const { return m_position + headerSize(); }
    int64_t size() const;      // of the data as the chunk states it, which in CAF files can be negative
    int64_t dataSize() const;  // of the data that are there; a negative size means all up to the end
    // Sound that a WAVE or AIFF file does not count, as its recorder lost power: all up to the end is sound.
    bool isUncountedSound() const { return m_isUncountedSound; }
    // Whether a pad byte follows the data. Reads it.
    bool isPadded() const;
    // The end of the data, where the next chunk or a pad byte stands.
    int64_t nextPosition() const { return m_next; }

    // The first bytes of the data, as many as were asked for and are there.
    std::span<const uint8_t> data() const
    {
        return std::span(m_block).subspan(size_t(headerSize()), std::min(size_t(dataSize()), m_held));
    }

    // A number of the data at an offset; 0 where data() does not reach.
    template <Number T>
    T field(size_t offset) const
    {
        const auto known = data();
        return offset + sizeof(T) <= known.size() ? bytes::load<T>(known.data() + offset, m_range.order) : T {};
    }

protected:
    // For walkers that change files: the chunk has these bytes now. An offset counts from the chunk's header.
    void didChange(size_t offset, std::span<const uint8_t> bytes);

private:
    int64_t headerSize() const { return m_range.isCAF ? 12 : 8; }
    void passData();
    bool lacksSound() const;
    bool isChunkAt(int64_t position) const;

    Read m_read;
    Range m_range;
    int64_t m_position = 0;
    int64_t m_next = 0;
    bool m_mayPad;  // the byte at m_next may be a pad byte
    bool m_isUncountedSound = false;
    int m_count = 0;
    size_t m_held = 0;  // bytes of the data in m_block
    std::array<uint8_t, kMostDataRead + 12> m_block {};
};
