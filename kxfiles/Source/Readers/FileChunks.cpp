/*
 * Ties the walk over chunks to a CFileIO, for reading through readerOf() and for changes through
 * write(). A change goes to the file first, and didChange() hears of it only when that write has
 * succeeded.
 */
#include "kxfiles/Source/Readers/FileChunks.h"

inline namespace kxfiles {

ChunkWalker::Read readerOf(CFileIO& file)
{
    return [&file](int64_t position, std::span<uint8_t> to) {
        return file.Read(to.data(), position, int32_t(to.size())) == kFileOk;
    };
}

std::vector<uint8_t> HeldChunk::read(CFileIO& file) const
{
    constexpr int64_t kLargest = 32 << 20;
    std::vector<uint8_t> data(size_t(std::min(dataSize, kLargest)));
    if (!data.empty() && file.Read(data.data(), dataPosition, int32_t(data.size())) != kFileOk)
        data.clear();
    return data;
}

bool FileChunks::changeSize(int64_t size)
{
    std::array<uint8_t, sizeof(uint32_t)> stored;
    bytes::store<uint32_t>(stored.data(), uint32_t(size), m_order);
    // The size field follows the four-byte type.
    return write(sizeof(uint32_t), stored);
}

bool FileChunks::change(size_t offset, std::span<const uint8_t> value)
{
    // Callers count offsets from the data but write() from the chunk's start, so the header's
    // length is added.
    return offset + value.size() <= data().size() && write(dataPosition() - position() + int64_t(offset), value);
}

bool FileChunks::write(int64_t offset, std::span<const uint8_t> value)
{
    if (m_file.Write(value.data(), position() + offset, int32_t(value.size())) != kFileOk)
        return false;
    didChange(size_t(offset), value);
    return true;
}

}  // namespace kxfiles
