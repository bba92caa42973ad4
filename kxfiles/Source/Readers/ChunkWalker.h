// Walks over the chunks of AIFF and WAVE files: a four-character type, a 32-bit size, the data, and a pad byte after
// data of odd length, which some writers leave out. Of each chunk only the first bytes are read.
//     ChunkWalker chunk(file, file.GetEOF(), ByteOrder::Big);
//     while (chunk.next())
//         if (chunk.type() == bytes::fourCC("COMM")) channels = chunk.field<uint16_t>(0);
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "kxfiles/Source/CFileIO.h"
#include "platform/base/Bytes.h"

inline namespace kxfiles {

// A chunk's data that are to be read later.
struct HeldChunk {
    int64_t dataPosition = 0;
    int64_t dataSize = 0;

    // The data, cut to a size that is never met in earnest; empty when they cannot be read.
    std::vector<uint8_t> read(CFileIO& file) const;
};

class ChunkWalker {
public:
    // `end` is the file's length, or where to stop before.
    ChunkWalker(CFileIO& file, int64_t end, ByteOrder order) : m_file(file), m_end(end), m_order(order) {}

    // Goes to the next chunk, at first to the one at the file's start. False at the end and when a read fails.
    bool next();

    // Makes next() go to the first chunk inside the current one, a container whose data begin with another type.
    void enterContainer();

    // Keeps the walk before `end`, when that is nearer than the end so far.
    void limit(int64_t end) { m_end = std::min(m_end, end); }

    uint32_t type() const { return bytes::loadBig<uint32_t>(m_block.data()); }
    int64_t position() const { return m_position; }
    int64_t dataPosition() const { return m_position + kHeaderSize; }
    uint32_t size() const { return bytes::load<uint32_t>(m_block.data() + 4, m_order); }  // as the chunk says
    int64_t dataSize() const { return std::min<int64_t>(size(), m_end - dataPosition()); }  // as many as are there
    HeldChunk held() const { return {dataPosition(), dataSize()}; }

    // The first bytes of the data, up to kBlockSize - 8.
    std::span<const uint8_t> data() const
    {
        return std::span(m_block).subspan(kHeaderSize, std::min<size_t>(dataSize(), m_held - kHeaderSize));
    }

    // A number of the data at an offset; 0 where data() does not reach.
    template <Number T>
    T field(size_t offset) const
    {
        const auto known = data();
        return offset + sizeof(T) <= known.size() ? bytes::load<T>(known.data() + offset, m_order) : T {};
    }

    // Changes the size, or bytes of data(), here and in the file. False when the file could not be written.
    bool changeSize(uint32_t size);
    bool change(size_t offset, std::span<const uint8_t> value);
    template <Number T>
    bool changeField(size_t offset, std::type_identity_t<T> value)
    {
        std::array<uint8_t, sizeof(T)> stored;
        bytes::store<T>(stored.data(), value, m_order);
        return change(offset, stored);
    }

private:
    static constexpr size_t kBlockSize = 1024;
    static constexpr size_t kHeaderSize = 8;

    bool write(size_t offsetInBlock, std::span<const uint8_t> value);

    CFileIO& m_file;
    int64_t m_end;
    ByteOrder m_order;
    int64_t m_position = 0;
    int64_t m_next = 0;
    bool m_mayPad = false;  // the byte at m_next may be a pad byte
    size_t m_held = kHeaderSize;
    std::array<uint8_t, kBlockSize> m_block {};
};

}  // namespace kxfiles
