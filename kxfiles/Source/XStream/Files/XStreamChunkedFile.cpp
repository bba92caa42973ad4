/*
 * Fits a file with one outer container chunk to the general chunk code of XStreamChunkContainer:
 * the constructor describes the layout, and the blob overrides treat the container's own ID apart
 * and pass other IDs on. On opening for reading, the subclass's ParseChunks() takes over and can
 * call ReadContainer() to check the first 12 bytes. FileHeader() builds the same 12 bytes for
 * writing. Both rely on m_containerID and m_order, which are fixed at construction.
 */
#include "kxfiles/Source/XStream/Files/XStreamChunkedFile.h"

#include <cstdio>

#include "kxfiles/Source/XStream/Utility/CAStreamFormat.h"

XStreamChunkedFile::XStreamChunkedFile(
    uint32_t fileType, const ChunkIDs& ids, int64_t dataChunkHeaderSize, ByteOrder order)
    : XStreamChunkContainer(fileType,
        {.order = order,
            .firstChunkOffset = kFirstChunkOffset,
            .headerSize = kChunkHeaderSize,
            .padsToEven = true,
            .fillerID = bytes::fourCC("FLLR"),
            .dataChunkID = ids.data,
            .dataChunkHeaderSize = dataChunkHeaderSize,
            .cookieChunkID = ids.cookie,
            .channelLayoutChunkID = ids.channelLayout}),
      m_containerID(ids.container),
      m_order(order)
{
}

OSStatus XStreamChunkedFile::GetBlobCount(uint32_t type, uint32_t& count)
{
    count = 0;
    return type == m_containerID ? kXStreamNoChunk : XStreamChunkContainer::GetBlobCount(type, count);
}

OSStatus XStreamChunkedFile::ReadBlob(uint32_t type, uint32_t index, XStreamPropertyCell cell)
{
    if (type != m_containerID)
        return XStreamChunkContainer::ReadBlob(type, index, cell);
    // Unlike the count and write calls, reading the container succeeds, with a size of zero.
    cell.size = 0;
    return 0;
}

OSStatus XStreamChunkedFile::WriteBlob(uint32_t type, uint32_t index, std::span<const uint8_t> data)
{
    return type == m_containerID ? kXStreamNoChunk : XStreamChunkContainer::WriteBlob(type, index, data);
}

OSStatus XStreamChunkedFile::OpenFromDataSource(uint32_t, uint32_t permissions)
{
    // Without read permission nothing is parsed, so a new file that is still empty can be opened
    // for writing.
    return permissions & kXStreamRead ? ParseChunks() : 0;
}

// The size of the container, which includes all other chunks, must fit into 32 bits.
OSStatus XStreamChunkedFile::ValidateDataSize(int64_t dataEnd) const
{
    // With the sound at offset 44, 36 bytes of the container precede it, so the largest accepted
    // dataEnd is 4294967258.
    return m_dataOffset + dataEnd - kChunkHeaderSize < UINT32_MAX ? 0 : kXStreamTooLarge;
}

OSStatus XStreamChunkedFile::ReadContainer(Container& container)
{
    if (const OSStatus status = DataSource()->GetSize(container.fileSize))
        return status;
    uint8_t header[kFirstChunkOffset];
    // A file shorter than 12 bytes is reported as invalid, while other read errors are passed on.
    if (const OSStatus status = DataSource()->ReadExactly(0, header))
        return status == kFileEnd ? kXStreamInvalidFile : status;
    // The stored size leaves out the 8 bytes of ID and size: 36 gives an end of 44. Only this
    // number follows m_order; the IDs are big-endian in either case.
    container.end = kChunkHeaderSize + bytes::load<uint32_t>(header + 4, m_order);
    container.formType = bytes::loadBig<uint32_t>(header + kChunkHeaderSize);
    return bytes::loadBig<uint32_t>(header) == m_containerID ? 0 : kXStreamInvalidFile;
}

std::vector<uint8_t> XStreamChunkedFile::FileHeader(int64_t fileSize) const
{
    ByteWriter header(m_order);
    header.writeText(CAFourCharacters(m_containerID));
    // A file of 44 bytes stores 36. Larger sizes are capped, as the cast would otherwise wrap them
    // to a small number.
    header.write<uint32_t>(uint32_t(std::min<int64_t>(fileSize - kChunkHeaderSize, UINT32_MAX)));
    header.writeText(CAFourCharacters(m_fileType));
    return header.takeData();
}

OSStatus XStreamChunkedFile::PrintChunkList()
{
    Container container;
    ReadContainer(container);
    // Chunks() does not supply the container's row, so an entry for it is put in front, at offset
    // 0.
    std::vector<ChunkEntry> chunks {{m_containerID, container.end, 0}};
    chunks.insert(chunks.end(), Chunks().begin(), Chunks().end());
    std::printf("chunks size %lu\n", static_cast<unsigned long>(chunks.size()));
    for (unsigned index = 0; const auto& chunk : chunks)
        std::printf("cki %2u %08X %4.4s %5ld %8u\n", index++, chunk.id, CAFourCharacters(chunk.id).c_str(),
            long(ContentSize(chunk)), unsigned(chunk.offset));
    return 0;
}

OSStatus XStreamChunkedFile::PrintChunksOnDisk()
{
    int64_t fileSize = 0;
    if (const OSStatus status = DataSource()->GetSize(fileSize))
        return status;
    OSStatus readStatus = 0;
    auto chunk = ChunksOnDisk(0, fileSize, readStatus);
    for (int index = 0; chunk.next(); ++index) {
        std::printf("dck %2d %08X %4.4s %5d %8lld\n", index, chunk.type(), CAFourCharacters(chunk.type()).c_str(),
            int(chunk.size()), static_cast<long long>(index == 0 ? fileSize : chunk.position()));
        // The walk starts at offset 0, so its first chunk is the container. Entering it makes the
        // next step go to the chunks inside.
        if (index == 0)
            chunk.enterContainer();
    }
    return 0;
}
