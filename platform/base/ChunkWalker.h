// Iterates over the chunks of WAVE, AIFF and CAF files: a four-character type, a size, the data and, after data of odd
// length, a pad byte, which some writers omit.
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
#include <optional>
#include <span>

#include "platform/base/Bytes.h"

class ChunkWalker {
public:
    // Reads `to.size()` bytes of the file at `position`. Returns false on failure.
    using Read = std::function<bool(int64_t position, std::span<uint8_t> to)>;

    static constexpr size_t kMostDataRead = 1016;
    struct Range {
        int64_t start = 0;  // offset of the first chunk
        int64_t end = 0;    // where to stop, usually the file's length
        ByteOrder order = ByteOrder::Big;
        bool isCAF = false;           // sizes have 64 bits, and there are no pad bytes
        bool followsOddData = false;  // the byte at `start` may be a pad byte
        size_t dataRead = 0;          // how many bytes of each chunk data() holds; at most kMostDataRead
    };

    ChunkWalker(Read read, const Range& range)
        : m_read(std::move(read)), m_range(range), m_next(range.start), m_isPadded(padAfter(range.followsOddData))
    {
    }

    // Goes to the next chunk; the first call goes to the first one. Returns false at the end, when a read fails, and
    // after more chunks than any real file has, as a file full of zeros would never end.
    bool next();

    // The form type at the start of a container's data, such as "WAVE"; valid even if the container states a size of 0.
    // Needs a `dataRead` of at least 4.
    uint32_t containedType() const { return m_held < 4 ? 0 : bytes::loadBig<uint32_t>(&m_block[size_t(headerSize())]); }
    // Makes next() go to the first chunk inside this container.
    void enterContainer();

    uint32_t type() const { return bytes::loadBig<uint32_t>(m_block.data()); }
    int64_t position() const { return m_position; }
    int64_t dataPosition() const { return m_position + headerSize(); }
    int64_t size() const;      // data size as the chunk states it; can be negative in CAF files
    int64_t dataSize() const;  // data size that the file really has; a negative size() extends to the end of the file
    // True if a WAVE or AIFF file states no sound size, because its recorder lost power. Then all data up to the end of
    // the file is sound.
    bool isUncountedSound() const { return m_isUncountedSound; }
    // True if a pad byte follows the data. Reads that byte from the file.
    bool isPadded();
    // Offset of the end of the data, where a pad byte or the next chunk begins.
    int64_t nextPosition() const { return m_next; }

    // The first bytes of the data, up to `dataRead`.
    std::span<const uint8_t> data() const
    {
        return std::span(m_block).subspan(size_t(headerSize()), std::min(size_t(dataSize()), m_held));
    }

    // The number at an offset in the data; 0 if it lies beyond data().
    template <Number T>
    T field(size_t offset) const
    {
        const auto known = data();
        return offset + sizeof(T) <= known.size() ? bytes::load<T>(known.data() + offset, m_range.order) : T {};
    }

protected:
    // For code that edits the file while walking: tells the walker the chunk's new bytes. `offset` counts from the
    // chunk's header.
    void didChange(size_t offset, std::span<const uint8_t> bytes);

private:
    static std::optional<bool> padAfter(bool isOdd) { return isOdd ? std::nullopt : std::optional(false); }
    int64_t headerSize() const { return m_range.isCAF ? 12 : 8; }
    void passData();
    bool lacksSound() const;
    bool isChunkAt(int64_t position) const;

    Read m_read;
    Range m_range;
    int64_t m_position = 0;
    int64_t m_next = 0;
    std::optional<bool> m_isPadded;  // by the byte at m_next; empty until that has been read
    bool m_isUncountedSound = false;
    int m_count = 0;
    size_t m_held = 0;  // number of data bytes in m_block
    std::array<uint8_t, kMostDataRead + 12> m_block {};
};
