/*
 * Each step of next() reads a chunk's header and first data bytes into one block, from which type
 * and sizes are decoded on demand. passData() then derives where the following chunk begins;
 * whether a pad byte comes first stays open until isPadded() reads it.
 */
#include "platform/base/ChunkWalker.h"

bool ChunkWalker::next()
{
    constexpr int kMostChunks = 65536;
    if (isPadded())
        ++m_next;
    const int64_t left = m_range.end - m_next;
    if (left < headerSize() || ++m_count > kMostChunks)
        return false;
    const auto length = size_t(std::min(left, headerSize() + int64_t(m_range.dataRead)));
    if (!m_read(m_next, std::span(m_block).first(length)))
        return false;
    m_held = length - size_t(headerSize());
    m_position = m_next;
    passData();
    return true;
}

void ChunkWalker::passData()
{
    // Must be set before dataSize() is called below, which depends on it. A stated size of 0 is
    // believed if another chunk follows directly.
    m_isUncountedSound = lacksSound() && !isChunkAt(dataPosition() + size());
    m_next = dataPosition() + dataSize();
    m_isPadded = padAfter(!m_range.isCAF && size() % 2 != 0);
}

// The size is the one that a recorder writes before the first frame.
bool ChunkWalker::lacksSound() const
{
    constexpr int64_t kSoundHeaderSize = 8;  // in AIFF files
    return !m_range.isCAF
        && ((type() == bytes::fourCC("data") && size() == 0)
            || (type() == bytes::fourCC("SSND") && (size() == 0 || size() == kSoundHeaderSize)));
}

// Also true at the end of the file.
bool ChunkWalker::isChunkAt(int64_t position) const
{
    std::array<uint8_t, 8> header {};
    const int64_t left = m_range.end - position - std::ssize(header);
    // Too little room or a failed read counts as a chunk, so the stated size stands.
    if (left < 0 || !m_read(position, header))
        return true;
    return std::all_of(header.begin(), header.begin() + 4, [](uint8_t byte) { return byte >= ' ' && byte <= '~'; })
        && bytes::load<uint32_t>(&header[4], m_range.order) <= left;
}

// No type begins with a control character or a blank.
bool ChunkWalker::isPadded()
{
    uint8_t byte = 0;
    // Tests whether the answer is known, not whether it is yes, so a settled answer needs no
    // second read.
    if (!m_isPadded)
        m_isPadded = m_next < m_range.end && m_read(m_next, {&byte, 1}) && (byte <= ' ' || byte > '~');
    return *m_isPadded;
}

void ChunkWalker::enterContainer()
{
    // The chunks inside start after the four-byte form type, with no pad byte before them.
    m_next = dataPosition() + 4;
    m_isPadded = false;
}

int64_t ChunkWalker::size() const
{
    const auto* stored = m_block.data() + sizeof(uint32_t);
    return m_range.isCAF ? bytes::load<int64_t>(stored, m_range.order) : bytes::load<uint32_t>(stored, m_range.order);
}

int64_t ChunkWalker::dataSize() const
{
    const int64_t left = std::max<int64_t>(m_range.end - dataPosition(), 0);
    return size() < 0 || m_isUncountedSound ? left : std::min(size(), left);
}

void ChunkWalker::didChange(size_t offset, std::span<const uint8_t> bytes)
{
    std::ranges::copy(bytes, m_block.begin() + int64_t(offset));
    // A changed header can move the next chunk; changed data cannot.
    if (offset < size_t(headerSize()))
        passData();
}
