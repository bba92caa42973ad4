// A sound file that consists of chunks, as WAVE, AIFF and CAF files do. It keeps their list, hands them out as blobs,
// and adds and replaces them in the free space of filler chunks. A file is *optimized* when the chunk with the sound is
// the last; Optimize() makes it so, with the sound starting at a multiple of 4096 bytes.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFile.h"
#include "platform/base/ChunkWalker.h"

inline namespace kxfiles {

struct ChunkEntry {
    uint32_t id = 0;
    int64_t size = 0;    // includes the header but no pad byte; never extends beyond the end of the file
    int64_t offset = 0;  // of the header
};

}  // namespace kxfiles

class XStreamChunkContainer : public XStreamFile {
public:
    // Writes a new file beside the old one, which stays intact on failure.
    OSStatus Optimize() override;

    OSStatus GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info) override;
    OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell) override;

    OSStatus GetBlobCount(uint32_t type, uint32_t& count) override;
    // The size includes the chunk's header, which ReadBlob() leaves out.
    OSStatus GetBlobSize(uint32_t type, uint32_t index, uint32_t& size) override
    {
        return GetChunkSize(type, index, size);
    }
    OSStatus ReadBlob(uint32_t type, uint32_t index, XStreamPropertyCell cell) override;
    // Replaces the chunk, or adds one if it does not exist. Fails for the chunk with the sound.
    OSStatus WriteBlob(uint32_t type, uint32_t index, std::span<const uint8_t> data) override;

    std::span<const ChunkEntry> Chunks() const { return m_chunks; }

protected:
    struct Layout {
        ByteOrder order;
        int64_t firstChunkOffset;
        int64_t headerSize;  // of a chunk: its type, and its size in 4 or 8 bytes
        bool padsToEven;
        uint32_t fillerID;
        uint32_t dataChunkID;
        int64_t dataChunkHeaderSize;  // size of everything before the sound in its chunk
        uint32_t cookieChunkID;       // 0 if the format has no such chunk
        uint32_t channelLayoutChunkID;
    };

    struct NewChunk {
        uint32_t id;
        std::vector<uint8_t> content;
    };

    XStreamChunkContainer(uint32_t fileType, const Layout& layout) : XStreamFile(fileType), m_layout(layout) {}

    // The bytes before the first chunk in a file of this size.
    virtual std::vector<uint8_t> FileHeader(int64_t fileSize) const = 0;
    // Called when a chunk did not fit into free space, and was added after the sound.
    virtual OSStatus ChunkWasAppended() { return 0; }

    // Fills the list with the chunks that start before `end`, and all up to the sound: an unfinished recording can have
    // a container of size 0. kFileEnd when the file ends inside a header; the chunks before it count.
    OSStatus ScanChunks(int64_t end, int64_t fileSize);
    // Walks over the chunks in the file. `status` receives the result of each read, and must outlive the walker.
    ChunkWalker ChunksOnDisk(int64_t start, int64_t fileSize, OSStatus& status);
    // Writes a file with these chunks, a filler and an empty sound.
    OSStatus WriteEmptyFile(std::span<const NewChunk> chunks);
    // Gives the chunk with the sound the size of the byte count, moves the later ones up, and ends the file after them.
    OSStatus UpdateDataChunk();

    // Null if there are fewer chunks of this type. Changing any chunk invalidates the entry.
    const ChunkEntry* FindChunk(uint32_t type, uint32_t index = 0) const;
    int64_t ContentOffset(const ChunkEntry& chunk) const { return chunk.offset + m_layout.headerSize; }
    int64_t ContentSize(const ChunkEntry& chunk) const { return chunk.size - m_layout.headerSize; }
    // These return 'chk?' if the chunk does not exist.
    OSStatus GetChunkSize(uint32_t type, uint32_t index, uint32_t& size) const;
    OSStatus ReadChunk(uint32_t type, uint32_t index, std::vector<uint8_t>& content);
    // The content of the first chunk of this type; empty if there is none.
    OSStatus ReadOptionalChunk(uint32_t type, std::vector<uint8_t>& content);

    OSStatus AddChunk(uint32_t type, std::span<const uint8_t> content);
    // These add the chunk if it does not exist.
    OSStatus ReplaceChunk(uint32_t type, uint32_t index, std::span<const uint8_t> content);
    OSStatus SetChunk(uint32_t type, std::span<const uint8_t> content) { return ReplaceChunk(type, 0, content); }

    // For properties that are stored in the first chunk of a type. Their size is 0 if there is none.
    XStreamPropertyInfo InfoOfChunk(uint32_t type) const;
    XStreamPropertyInfo InfoOfListChunk(uint32_t type) const;

    // These read and write the property's chunk.
    OSStatus GetMagicCookieDataInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMagicCookieData(std::vector<uint8_t>& cookie) override;
    // Also completes the data format with information from the cookie.
    OSStatus SetMagicCookieData(std::span<const uint8_t> cookie) override;
    OSStatus GetChannelLayoutInfo(XStreamPropertyInfo& info) override;
    OSStatus GetChannelLayout(std::vector<uint8_t>& layout) override;
    OSStatus SetChannelLayout(const CAChannelLayout& layout) override;

private:
    struct Arrangement;

    int64_t padded(int64_t size) const { return m_layout.padsToEven ? size + size % 2 : size; }
    int64_t spaceOf(const ChunkEntry& chunk) const;
    std::vector<uint32_t> distinctChunkTypes() const;
    void appendChunkHeader(ByteWriter& writer, const ChunkEntry& chunk) const;
    OSStatus WriteChunkHeader(const ChunkEntry& chunk);
    OSStatus WriteChunkData(const ChunkEntry& chunk, std::span<const uint8_t> content);
    OSStatus writePadByte(const ChunkEntry& chunk);
    OSStatus writeChunk(const ChunkEntry& chunk, std::span<const uint8_t> content);
    OSStatus appendChunk(uint32_t type, std::span<const uint8_t> content);
    OSStatus setFileSize(int64_t size);
    std::vector<ChunkEntry>::iterator FindFillerChunk(int64_t needed);
    void CoalesceFreeChunks();
    OSStatus ShiftChunksAfter(size_t index, int64_t delta);
    Arrangement arrange(std::span<const NewChunk> chunks, int64_t dataChunkSize) const;
    void adopt(Arrangement arrangement);
    OSStatus rewriteFile(const Arrangement& arrangement, const ChunkEntry& oldData);

    const Layout m_layout;
    std::vector<ChunkEntry> m_chunks;  // in the order of the file
};
