// Iterates over the chunks of an AIFF or WAVE file, and can change them. Only the first bytes of each chunk are read.
//     FileChunks chunk(file, file.GetEOF(), ByteOrder::Big);
//     while (chunk.next())
//         if (chunk.type() == bytes::fourCC("COMM")) channels = chunk.field<uint16_t>(0);
#pragma once

#include <vector>

#include "kxfiles/Source/CFileIO.h"
#include "platform/base/ChunkWalker.h"

inline namespace kxfiles {

// The function with which a ChunkWalker reads the file. The file must outlive it.
ChunkWalker::Read readerOf(CFileIO& file);

// The location of a chunk's data, to read them later.
struct HeldChunk {
    int64_t dataPosition = 0;
    int64_t dataSize = 0;

    // The data, truncated to a limit far above any real file's; empty when they cannot be read.
    std::vector<uint8_t> read(CFileIO& file) const;
};

class FileChunks : public ChunkWalker {
public:
    // `end`: where to stop, normally the file's length.
    FileChunks(CFileIO& file, int64_t end, ByteOrder order)
        : ChunkWalker(readerOf(file), {.end = end, .order = order, .dataRead = kMostDataRead}),
          m_file(file),
          m_order(order)
    {
    }

    HeldChunk held() const { return {dataPosition(), dataSize()}; }

    // Changes the size, or bytes of data(), here and in the file. False when the file could not be written.
    bool changeSize(int64_t size);
    bool change(size_t offset, std::span<const uint8_t> value);
    template <Number T>
    bool changeField(size_t offset, std::type_identity_t<T> value)
    {
        std::array<uint8_t, sizeof(T)> stored;
        bytes::store<T>(stored.data(), value, m_order);
        return change(offset, stored);
    }

private:
    bool write(int64_t offset, std::span<const uint8_t> value);

    CFileIO& m_file;
    ByteOrder m_order;
};

}  // namespace kxfiles
