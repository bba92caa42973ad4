// A RIFF or IFF file: one container chunk with a form type, around chunks with 32-bit sizes that are padded to an even
// length. A chunk that finds no filler to go into makes the file be optimized at once.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamChunkContainer.h"

class XStreamChunkedFile : public XStreamChunkContainer {
public:
    // The container itself does not count as a blob.
    OSStatus GetBlobCount(uint32_t type, uint32_t& count) override;
    OSStatus ReadBlob(uint32_t type, uint32_t index, XStreamPropertyCell cell) override;
    OSStatus WriteBlob(uint32_t type, uint32_t index, std::span<const uint8_t> data) override;

    // ---- Offered: Corvina does not call these ----

    uint32_t GetContainerID() const { return m_containerID; }

    // For debugging, to standard output.
    OSStatus PrintChunkList();
    OSStatus PrintChunksOnDisk();

protected:
    static constexpr int64_t kChunkHeaderSize = 8;
    static constexpr int64_t kFirstChunkOffset = 12;

    struct ChunkIDs {
        uint32_t container, data;
        uint32_t cookie = 0, channelLayout = 0;
    };
    // `fileType` is also the form type.
    XStreamChunkedFile(uint32_t fileType, const ChunkIDs& ids, int64_t dataChunkHeaderSize, ByteOrder order);

    virtual OSStatus ParseChunks() = 0;
    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus ValidateDataSize(int64_t dataEnd) const override;

    struct Container {
        uint32_t formType = 0;
        int64_t end = 0;  // as stated in its header
        int64_t fileSize = 0;
    };
    // Returns 'dta?' if the file does not start with the container chunk.
    OSStatus ReadContainer(Container& container);

private:
    std::vector<uint8_t> FileHeader(int64_t fileSize) const override;
    OSStatus ChunkWasAppended() override { return Optimize(); }

    const uint32_t m_containerID;
    const ByteOrder m_order;
};
