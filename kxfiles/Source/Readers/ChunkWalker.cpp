/*
 * Steps through a file's chunks by reading one block at each header and working out from the
 * stated size where the following chunk begins. next() fills the block from which the accessors
 * take everything; enterContainer() and changeSize() then move the place of the following read, so
 * they belong between two calls of next(). Changes reach the file first and the block only after a
 * successful write.
 */
#include "kxfiles/Source/Readers/ChunkWalker.h"

std::vector<uint8_t> HeldChunk::read(CFileIO& file) const
{
    constexpr int64_t kLargest = 32 << 20;
    std::vector<uint8_t> data(size_t(std::min(dataSize, kLargest)));
    if (!data.empty() && file.Read(data.data(), dataPosition, int32_t(data.size())) != kFileOk)
        data.clear();
    return data;
}

bool ChunkWalker::next()
{
    // After odd data, a zero is taken for the pad byte and any other value for the first letter of
    // a type.
    if (m_mayPad && m_next < m_end) {
        uint8_t pad = 0;
        if (m_file.Read(&pad, m_next, 1) != kFileOk)
            return false;
        if (pad == 0)
            ++m_next;
    }
    const int64_t left = m_end - m_next;
    if (left < int64_t(kHeaderSize))
        return false;
    const auto held = size_t(std::min<int64_t>(left, kBlockSize));
    if (m_file.Read(m_block.data(), m_next, int32_t(held)) != kFileOk)
        return false;
    m_held = held;
    m_position = m_next;
    m_next = dataPosition() + size();
    m_mayPad = size() % 2 != 0;
    return true;
}

void ChunkWalker::enterContainer()
{
    m_next = dataPosition() + 4;
    m_mayPad = false;
}

bool ChunkWalker::changeSize(uint32_t size)
{
    std::array<uint8_t, 4> stored;
    bytes::store<uint32_t>(stored.data(), size, m_order);
    if (!write(4, stored))
        return false;
    m_next = dataPosition() + size;
    m_mayPad = size % 2 != 0;
    return true;
}

bool ChunkWalker::change(size_t offset, std::span<const uint8_t> value)
{
    return offset + value.size() <= data().size() && write(kHeaderSize + offset, value);
}

bool ChunkWalker::write(size_t offsetInBlock, std::span<const uint8_t> value)
{
    if (m_file.Write(value.data(), m_position + int64_t(offsetInBlock), int32_t(value.size())) != kFileOk)
        return false;
    std::copy(value.begin(), value.end(), m_block.begin() + int64_t(offsetInBlock));
    return true;
}
