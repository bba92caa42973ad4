/*
 * Keeps a list of the file's chunks in step with the file and edits both. A scan builds the list,
 * and lookups, blobs and properties work from it without walking the file again. A chunk that
 * changes its size becomes a filler, and its new content goes into the smallest suitable filler or
 * behind the last chunk. The byte count of the sound can run ahead of its chunk header, so it is
 * written back before anything is appended or rearranged. New and optimized files share one path:
 * the layout is computed in memory, written, and only then adopted as the list.
 */
#include "kxfiles/Source/XStream/Files/XStreamChunkContainer.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <set>
#include <utility>

#include "kxfiles/Source/XStream/Sources/XStreamAlignedSource.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/Source/XStream/Utility/CAChannelLayout.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/CopyFile.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/OpenFile.h"
#include "platform/base/ReplaceFile.h"

namespace {

constexpr int64_t kMoveBufferSize = 1 << 20;

// Within the same source, bytes can only be moved towards the start.
OSStatus MoveBytes(XStreamDataSource& source, int64_t from, XStreamDataSource& destination, int64_t to, int64_t length)
{
    // Pieces are copied from front to back, each read before it is written. A write at a lower
    // offset thus covers only bytes that have been read already.
    std::vector<uint8_t> buffer(size_t(std::min(length, kMoveBufferSize)));
    for (int64_t done = 0; done < length; done += std::ssize(buffer)) {
        const auto piece = std::span(buffer).first(size_t(std::min(length - done, std::ssize(buffer))));
        if (const OSStatus status = source.ReadExactly(from + done, piece))
            return status;
        if (const OSStatus status = destination.WriteExactly(to + done, piece))
            return status;
    }
    return 0;
}

// Only a file that was opened for writing and still has the same path can be replaced.
OSStatus checkReplaceable(int descriptor, const std::string& path)
{
    struct stat opened {
    }, named {};
    // An invalid descriptor also ends here: fcntl() then returns -1, whose access bits differ from
    // O_RDWR.
    if ((fcntl(descriptor, F_GETFL) & O_ACCMODE) != O_RDWR)
        return EBADF;
    if (fstat(descriptor, &opened) != 0 || stat(path.c_str(), &named) != 0)
        return errno;
    // Device and inode identify a file. If the path now leads to a different one, replacing it
    // would destroy a file that was never opened here.
    return opened.st_dev == named.st_dev && opened.st_ino == named.st_ino ? 0 : ENOENT;
}

}  // namespace

// The layout of an optimized file: its chunks, and all bytes before the sound.
struct XStreamChunkContainer::Arrangement {
    std::vector<ChunkEntry> chunks;
    // Ends after the plain header of the sound's chunk. Further bytes that a format puts between
    // that header and the sound are not included.
    std::vector<uint8_t> start;
    int64_t fileSize = 0;
};

// ---- Reading

ChunkWalker XStreamChunkContainer::ChunksOnDisk(int64_t start, int64_t fileSize, OSStatus& status)
{
    const auto read = [this, &status](int64_t position, std::span<uint8_t> to) {
        status = DataSource()->ReadExactly(position, to);
        return status == 0;
    };
    // A layout without pad bytes is walked as CAF.
    return {read, {.start = start, .end = fileSize, .order = m_layout.order, .isCAF = !m_layout.padsToEven}};
}

OSStatus XStreamChunkContainer::ScanChunks(int64_t end, int64_t fileSize)
{
    m_chunks.clear();
    OSStatus status = 0;
    auto chunk = ChunksOnDisk(m_layout.firstChunkOffset, fileSize, status);
    // Past `end`, the walk goes on only while no chunk with the sound has been found.
    while (chunk.next() && (chunk.position() < end || !FindChunk(m_layout.dataChunkID)))
        m_chunks.push_back({chunk.type(), m_layout.headerSize + chunk.dataSize(), chunk.position()});
    // The walk stopped before `end` although no read failed, so the rest is too short for a
    // header.
    if (status == 0 && chunk.nextPosition() < end)
        status = kFileEnd;

    const auto* data = FindChunk(m_layout.dataChunkID);
    m_dataOffset = data ? data->offset + m_layout.dataChunkHeaderSize : 0;
    // A chunk too short for the fields before the sound counts as silent, not as negative in size.
    SetNumBytes(data ? std::max<int64_t>(data->size - m_layout.dataChunkHeaderSize, 0) : 0);
    // Only the first chunk with the sound counts, and it must be the last entry of the list.
    m_optimized = data && data == &m_chunks.back();
    return status;
}

const ChunkEntry* XStreamChunkContainer::FindChunk(uint32_t type, uint32_t index) const
{
    // The index is counted down only at chunks of the right type, because && skips the decrement
    // for others. Index 1 thus finds the second chunk of that type.
    for (const auto& chunk : m_chunks)
        if (chunk.id == type && index-- == 0)
            return &chunk;
    return nullptr;
}

OSStatus XStreamChunkContainer::GetChunkSize(uint32_t type, uint32_t index, uint32_t& size) const
{
    const auto* chunk = FindChunk(type, index);
    size = chunk ? uint32_t(chunk->size) : 0;
    return chunk ? 0 : kXStreamNoChunk;
}

OSStatus XStreamChunkContainer::ReadChunk(uint32_t type, uint32_t index, std::vector<uint8_t>& content)
{
    const auto* chunk = FindChunk(type, index);
    return chunk ? DataSource()->ReadBlock(ContentOffset(*chunk), ContentSize(*chunk), content) : kXStreamNoChunk;
}

OSStatus XStreamChunkContainer::ReadOptionalChunk(uint32_t type, std::vector<uint8_t>& content)
{
    // Without this, a missing chunk would leave the caller's earlier bytes in place and still
    // report success.
    content.clear();
    return FindChunk(type) ? ReadChunk(type, 0, content) : 0;
}

// ---- Properties and blobs

std::vector<uint32_t> XStreamChunkContainer::distinctChunkTypes() const
{
    // The set removes repeated types and sorts the rest by value. Three chunks of two types give
    // two entries, so the property takes 8 bytes.
    std::set<uint32_t> types;
    for (const auto& chunk : m_chunks)
        types.insert(chunk.id);
    return {types.begin(), types.end()};
}

OSStatus XStreamChunkContainer::GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info)
{
    if (id != kXStreamChunkIDs)
        return XStreamFile::GetPropertyInfo(id, info);
    info = {uint32_t(distinctChunkTypes().size() * sizeof(uint32_t)), false};
    return 0;
}

OSStatus XStreamChunkContainer::GetProperty(uint32_t id, XStreamPropertyCell cell)
{
    if (id != kXStreamChunkIDs)
        return XStreamFile::GetProperty(id, cell);
    cell.putWhatFits<uint32_t>(distinctChunkTypes());
    return 0;
}

OSStatus XStreamChunkContainer::GetBlobCount(uint32_t type, uint32_t& count)
{
    count = uint32_t(std::ranges::count(m_chunks, type, &ChunkEntry::id));
    return 0;
}

OSStatus XStreamChunkContainer::ReadBlob(uint32_t type, uint32_t index, XStreamPropertyCell cell)
{
    const auto* chunk = FindChunk(type, index);
    if (!chunk)
        return kXStreamNoChunk;
    // The cell's size is first the room in the buffer, then the number of bytes read. A buffer as
    // large as GetBlobSize() reports has room to spare, as that size counts the header too.
    if (ContentSize(*chunk) > cell.size)
        return kXStreamWrongSize;
    cell.size = uint32_t(ContentSize(*chunk));
    return DataSource()->ReadExactly(ContentOffset(*chunk), {static_cast<uint8_t*>(cell.data), cell.size});
}

OSStatus XStreamChunkContainer::WriteBlob(uint32_t type, uint32_t index, std::span<const uint8_t> data)
{
    // ReplaceChunk() would turn the chunk with the sound into a filler if the size differed.
    return type == m_layout.dataChunkID ? kXStreamNoChunk : ReplaceChunk(type, index, data);
}

XStreamPropertyInfo XStreamChunkContainer::InfoOfChunk(uint32_t type) const
{
    const auto* chunk = FindChunk(type);
    return {chunk ? uint32_t(ContentSize(*chunk)) : 0, true};
}

XStreamPropertyInfo XStreamChunkContainer::InfoOfListChunk(uint32_t type) const
{
    // The property's value is a pointer, so its size does not depend on the length of the chunk.
    return {FindChunk(type) ? uint32_t(sizeof(void*)) : 0, true};
}

// ---- Cookie and layout

OSStatus XStreamChunkContainer::GetMagicCookieDataInfo(XStreamPropertyInfo& info)
{
    info = InfoOfChunk(m_layout.cookieChunkID);
    return 0;
}

OSStatus XStreamChunkContainer::GetMagicCookieData(std::vector<uint8_t>& cookie)
{
    const auto* chunk = FindChunk(m_layout.cookieChunkID);
    // The size is checked before reading, so that a damaged one cannot cause a huge allocation. A
    // missing chunk passes this test and gets its error from ReadChunk().
    return chunk && ContentSize(*chunk) > int64_t(largest::decoderSettings)
        ? kXStreamInvalidFile
        : ReadChunk(m_layout.cookieChunkID, 0, cookie);
}

OSStatus XStreamChunkContainer::SetMagicCookieData(std::span<const uint8_t> cookie)
{
    // An ID of 0 must stop here, as SetChunk() would otherwise add a chunk of type 0.
    if (m_layout.cookieChunkID == 0)
        return kXStreamNoChunk;
    if (const OSStatus status = SetChunk(m_layout.cookieChunkID, cookie))
        return status;
    // Works on a copy, so a cookie that cannot be interpreted leaves the current format as it is.
    // The chunk has been written by then and stays in the file.
    auto format = m_dataFormat;
    if (const OSStatus status = audioformat::complete(format, cookie))
        return status;
    return UpdateDataFormat(format);
}

OSStatus XStreamChunkContainer::GetChannelLayoutInfo(XStreamPropertyInfo& info)
{
    info = InfoOfChunk(m_layout.channelLayoutChunkID);
    // Unlike for the cookie, a missing chunk is an error here, though `info` is filled in either
    // way.
    return FindChunk(m_layout.channelLayoutChunkID) ? 0 : kXStreamNoChunk;
}

// Every field of a layout is 32 bits wide.
OSStatus XStreamChunkContainer::GetChannelLayout(std::vector<uint8_t>& layout)
{
    if (const OSStatus status = ReadChunk(m_layout.channelLayoutChunkID, 0, layout))
        return status;
    for (size_t at = 0; at + sizeof(uint32_t) <= layout.size(); at += sizeof(uint32_t)) {
        auto word = bytes::load<uint32_t>(&layout[at], m_layout.order);
        // Limits the count to the descriptions that the chunk can hold, so that callers may rely
        // on it. With a header of 12 bytes and descriptions of 20, a chunk of 52 bytes holds (52 -
        // 12) / 20 = 2, and a stored count of 5 becomes 2.
        if (at == offsetof(AudioChannelLayout, numDescriptions))
            word = std::min(
                word, uint32_t((layout.size() - AudioChannelLayout::kHeaderSize) / sizeof(AudioChannelDescription)));
        std::memcpy(&layout[at], &word, sizeof word);
    }
    return 0;
}

OSStatus XStreamChunkContainer::SetChannelLayout(const CAChannelLayout& layout)
{
    ByteWriter content(m_layout.order);
    // The reverse of GetChannelLayout(): words in the machine's order are written in the file's.
    // The size must be a multiple of 4, as each step copies a whole word.
    for (size_t at = 0; at < layout.Bytes().size(); at += sizeof(uint32_t)) {
        uint32_t word = 0;
        std::memcpy(&word, &layout.Bytes()[at], sizeof word);
        content.write<uint32_t>(word);
    }
    return SetChunk(m_layout.channelLayoutChunkID, content.data());
}

// ---- Writing chunks. The list changes only after the file has.

void XStreamChunkContainer::appendChunkHeader(ByteWriter& writer, const ChunkEntry& chunk) const
{
    uint8_t id[sizeof chunk.id];
    // A type is a sequence of four characters, so it is stored big-endian even where the sizes are
    // little-endian.
    bytes::storeBig(id, chunk.id);
    writer.writeBytes(id);
    // A header of 12 bytes has a 64-bit size, any other a 32-bit one. The stored size excludes the
    // header: an entry of 108 bytes with a header of 8 is written as 100.
    if (m_layout.headerSize == sizeof id + sizeof(int64_t))
        writer.write<int64_t>(ContentSize(chunk));
    else
        writer.write<uint32_t>(uint32_t(ContentSize(chunk)));
}

OSStatus XStreamChunkContainer::WriteChunkHeader(const ChunkEntry& chunk)
{
    ByteWriter header(m_layout.order);
    appendChunkHeader(header, chunk);
    return DataSource()->WriteExactly(chunk.offset, header.data());
}

OSStatus XStreamChunkContainer::WriteChunkData(const ChunkEntry& chunk, std::span<const uint8_t> content)
{
    const OSStatus status = DataSource()->WriteExactly(ContentOffset(chunk), content);
    return status != 0 ? status : writePadByte(chunk);
}

// Only needed if the data have an odd length.
OSStatus XStreamChunkContainer::writePadByte(const ChunkEntry& chunk)
{
    const uint8_t pad[1] = {};
    // A header of 8 bytes and 5 bytes of data end at 13, so the pad byte goes there and the next
    // chunk starts at 14.
    return padded(chunk.size) > chunk.size ? DataSource()->WriteExactly(chunk.offset + chunk.size, pad) : 0;
}

OSStatus XStreamChunkContainer::writeChunk(const ChunkEntry& chunk, std::span<const uint8_t> content)
{
    // The header comes last, so a new chunk is not announced before its content is complete.
    const OSStatus status = WriteChunkData(chunk, content);
    return status != 0 ? status : WriteChunkHeader(chunk);
}

// The distance to the next chunk. Some writers omit pad bytes.
int64_t XStreamChunkContainer::spaceOf(const ChunkEntry& chunk) const
{
    // The argument must be an element of m_chunks, not a copy, because its neighbour in memory is
    // taken as the next chunk. If a chunk of 13 bytes is followed directly by another, the result
    // is 13, not the padded 14.
    const auto* next = &chunk + 1;
    return next != m_chunks.data() + m_chunks.size() ? next->offset - chunk.offset : padded(chunk.size);
}

// Finds the smallest filler that fits exactly, or leaves enough room for another filler.
std::vector<ChunkEntry>::iterator XStreamChunkContainer::FindFillerChunk(int64_t needed)
{
    auto best = m_chunks.end();
    for (auto chunk = m_chunks.begin(); chunk != m_chunks.end(); ++chunk) {
        const int64_t waste = spaceOf(*chunk) - padded(needed);
        // The remainder must hold a header and at least one more byte. With headers of 8 bytes and
        // 29 needed, padded to 30, fillers of 30 or 40 bytes fit, but 34 and 38 do not.
        const bool fits = chunk->id == m_layout.fillerID && (waste == 0 || waste > m_layout.headerSize);
        if (fits && (best == m_chunks.end() || spaceOf(*chunk) < spaceOf(*best)))
            best = chunk;
    }
    return best;
}

OSStatus XStreamChunkContainer::AddChunk(uint32_t type, std::span<const uint8_t> content)
{
    const int64_t needed = m_layout.headerSize + std::ssize(content);
    const auto filler = FindFillerChunk(needed);
    if (filler == m_chunks.end())
        return appendChunk(type, content);

    const ChunkEntry chunk {type, needed, filler->offset};
    // Computed before the list changes, as spaceOf() depends on the filler's entry. A filler of 40
    // bytes that takes a chunk of 30 leaves a rest of 10, starting 30 bytes further on.
    const ChunkEntry rest {m_layout.fillerID, spaceOf(*filler) - padded(needed), filler->offset + padded(needed)};
    // The rest's header is written first. If the filler is a single chunk in the file, its old
    // header still spans the whole space, so a failure here or while writing the content leaves
    // the chunks walkable.
    if (const OSStatus status = rest.size > 0 ? WriteChunkHeader(rest) : 0)
        return status;
    if (const OSStatus status = writeChunk(chunk, content))
        return status;
    *filler = chunk;
    // Inserted right behind the new chunk, as spaceOf() needs the list in the order of the file.
    // The iterator is invalid afterwards.
    if (rest.size > 0)
        m_chunks.insert(filler + 1, rest);
    return 0;
}

OSStatus XStreamChunkContainer::appendChunk(uint32_t type, std::span<const uint8_t> content)
{
    // The sound may have grown since its size was last written.
    if (const OSStatus status = UpdateDataChunk())
        return status;
    const int64_t end =
        m_chunks.empty() ? m_layout.firstChunkOffset : m_chunks.back().offset + padded(m_chunks.back().size);
    const ChunkEntry chunk {type, m_layout.headerSize + std::ssize(content), end};
    if (const OSStatus status = writeChunk(chunk, content)) {
        // Cuts off what was written in part. The list has not changed yet, so it still matches the
        // file.
        DataSource()->SetSize(end);
        return status;
    }
    m_chunks.push_back(chunk);
    m_optimized = false;
    // The file's header depends on the total size, so it has to be renewed after each append.
    if (const OSStatus status = setFileSize(end + padded(chunk.size)))
        return status;
    return ChunkWasAppended();
}

OSStatus XStreamChunkContainer::ReplaceChunk(uint32_t type, uint32_t index, std::span<const uint8_t> content)
{
    if (const auto* old = FindChunk(type, index)) {
        // Content of equal size is overwritten in place, and no other chunk is touched.
        if (ContentSize(*old) == std::ssize(content))
            return writeChunk(*old, content);
        // The old chunk becomes a filler of the same extent, which AddChunk() may use at once. If
        // 108 bytes are replaced by a chunk of 48, that filler can take it and keep 60.
        const ChunkEntry filler {m_layout.fillerID, old->size, old->offset};
        if (const OSStatus status = WriteChunkHeader(filler))
            return status;
        m_chunks[size_t(old - m_chunks.data())] = filler;
        // Merging with neighbouring fillers may make room for content that no single one could
        // hold. It rebuilds the list, so `old` must not be used afterwards.
        CoalesceFreeChunks();
    }
    return AddChunk(type, content);
}

// Only changes the list: in the file, the fillers stay separate until their space is used.
void XStreamChunkContainer::CoalesceFreeChunks()
{
    std::vector<ChunkEntry> chunks;
    for (const auto& chunk : m_chunks) {
        // Measures from the start of the first filler to the end of this one, which includes pad
        // bytes. Fillers of 20 bytes at 100 and 30 bytes at 120 become one of 120 + 30 - 100 = 50.
        // spaceOf() gets the entry of the old list, whose neighbours are still in place.
        if (chunk.id == m_layout.fillerID && !chunks.empty() && chunks.back().id == m_layout.fillerID)
            chunks.back().size = chunk.offset + spaceOf(chunk) - chunks.back().offset;
        else
            chunks.push_back(chunk);
    }
    m_chunks = std::move(chunks);
}

// ---- The size of the sound

OSStatus XStreamChunkContainer::setFileSize(int64_t size)
{
    if (const OSStatus status = DataSource()->SetSize(size))
        return status;
    return DataSource()->WriteExactly(0, FileHeader(size));
}

OSStatus XStreamChunkContainer::UpdateDataChunk()
{
    const auto data = std::ranges::find(m_chunks, m_layout.dataChunkID, &ChunkEntry::id);
    if (data == m_chunks.end())
        return 0;
    const ChunkEntry resized {data->id, m_layout.dataChunkHeaderSize + GetNumBytes(), data->offset};
    if (const OSStatus status = WriteChunkHeader(resized))
        return status;
    // Must come before the entry is changed: for the last chunk, spaceOf() uses the entry's own
    // size. If the next chunk starts 1008 bytes on and the sound's chunk now takes 608, the later
    // ones move up by 400.
    const int64_t shrinkage = spaceOf(*data) - padded(resized.size);
    *data = resized;
    if (const OSStatus status = shrinkage > 0 ? ShiftChunksAfter(size_t(data - m_chunks.begin()), shrinkage) : 0)
        return status;
    // Cuts off the bytes freed at the end, or extends the file to the end of a sound that has
    // grown.
    return setFileSize(m_chunks.back().offset + padded(m_chunks.back().size));
}

OSStatus XStreamChunkContainer::ShiftChunksAfter(size_t index, int64_t delta)
{
    // Goes through the chunks in file order, so each lands in space that is already free. An entry
    // gets its new offset only after its bytes have moved, which keeps the list true if a later
    // move fails.
    for (auto& chunk : std::span(m_chunks).subspan(index + 1)) {
        if (const OSStatus status =
                MoveBytes(*DataSource(), chunk.offset, *DataSource(), chunk.offset - delta, chunk.size))
            return status;
        chunk.offset -= delta;
        // The chunk's size excludes the pad byte, so the move did not carry it along.
        if (const OSStatus status = writePadByte(chunk))
            return status;
    }
    return 0;
}

// ---- Laying out the whole file

XStreamChunkContainer::Arrangement XStreamChunkContainer::arrange(
    std::span<const NewChunk> chunks, int64_t dataChunkSize) const
{
    Arrangement arrangement;
    ByteWriter writer(m_layout.order);
    // Reserves room for the file's header, which can only be filled in once the total size is
    // known.
    writer.writeZeros(size_t(m_layout.firstChunkOffset));
    // Takes the current end of the buffer as the chunk's offset, so each call must come directly
    // before that chunk's content is written.
    const auto begin = [&](uint32_t id, int64_t size) {
        arrangement.chunks.push_back({id, size, int64_t(writer.size())});
        appendChunkHeader(writer, arrangement.chunks.back());
    };

    for (const auto& chunk : chunks) {
        begin(chunk.id, m_layout.headerSize + std::ssize(chunk.content));
        writer.writeBytes(chunk.content);
        writer.writeZeros(size_t(padded(std::ssize(chunk.content))) - chunk.content.size());
    }
    // Where the sound would start after an empty filler. `dataChunkHeaderSize` counts from the
    // start of the sound's chunk, so the extra `headerSize` is that of the filler.
    const int64_t earliestSound = int64_t(writer.size()) + m_layout.headerSize + m_layout.dataChunkHeaderSize;
    // The filler pushes the sound to the next multiple of the alignment. With 4096 and an earliest
    // start of 76, the gap is 4020. The outer remainder turns a gap of 4096 into 0 if the start is
    // aligned already.
    const int64_t gap = (XStreamAlignedSource::kAlignment - earliestSound % XStreamAlignedSource::kAlignment)
        % XStreamAlignedSource::kAlignment;
    begin(m_layout.fillerID, m_layout.headerSize + gap);
    writer.writeZeros(size_t(gap));
    begin(m_layout.dataChunkID, dataChunkSize);

    arrangement.fileSize = arrangement.chunks.back().offset + padded(dataChunkSize);
    arrangement.start = writer.takeData();
    // The header must not be longer than `firstChunkOffset`, or it would overwrite the first
    // chunk.
    std::ranges::copy(FileHeader(arrangement.fileSize), arrangement.start.begin());
    return arrangement;
}

void XStreamChunkContainer::adopt(Arrangement arrangement)
{
    // To be called only once the file has this layout. The offset below relies on arrange()
    // putting the sound's chunk last.
    m_chunks = std::move(arrangement.chunks);
    m_dataOffset = m_chunks.back().offset + m_layout.dataChunkHeaderSize;
    m_optimized = true;
}

OSStatus XStreamChunkContainer::WriteEmptyFile(std::span<const NewChunk> chunks)
{
    auto arrangement = arrange(chunks, m_layout.dataChunkHeaderSize);
    // Adds zeros for the fields between the chunk's header and the sound, which arrange() leaves
    // out, and for a pad byte.
    arrangement.start.resize(size_t(arrangement.fileSize));
    if (const OSStatus status = DataSource()->WriteExactly(0, arrangement.start))
        return status;
    adopt(std::move(arrangement));
    SetNumBytes(0);
    SetNumPackets(0);
    m_maxPacketSize = m_dataFormat.bytesPerPacket;
    return 0;
}

OSStatus XStreamChunkContainer::Optimize()
{
    // Brings the size of the sound's chunk up to date first, as that size decides how much is
    // copied.
    if (const OSStatus status = UpdateSizeIfDirty())
        return status;
    // Points into m_chunks, so the list must stay unchanged until adopt() replaces it.
    const auto* data = FindChunk(m_layout.dataChunkID);
    if (!data)
        return 0;
    std::vector<NewChunk> kept;
    for (const auto& chunk : m_chunks) {
        if (chunk.id == m_layout.fillerID || &chunk == data)
            continue;
        // All kept chunks are held in memory, while the sound is later copied in pieces.
        kept.push_back({chunk.id, {}});
        if (const OSStatus status =
                DataSource()->ReadBlock(ContentOffset(chunk), ContentSize(chunk), kept.back().content))
            return status;
    }
    auto arrangement = arrange(kept, data->size);
    if (const OSStatus status = rewriteFile(arrangement, *data))
        return status;
    adopt(std::move(arrangement));
    return 0;
}

OSStatus XStreamChunkContainer::rewriteFile(const Arrangement& arrangement, const ChunkEntry& oldData)
{
    int32_t oldDescriptor = -1;
    DataSource()->GetRefNum(oldDescriptor);
    if (const OSStatus status = checkReplaceable(oldDescriptor, m_path))
        return status;

    // Open the new file before the swap, as nothing may fail afterwards.
    std::optional<XStreamFileSource> newFile;
    const auto write = [&](int descriptor) -> OSStatus {
        // The duplicate remains usable when the descriptor passed in is closed.
        const int duplicate = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
        if (duplicate < 0)
            return errno;
        newFile.emplace(duplicate, m_permissions, true);
        copyAttributes(m_path, pathOf(duplicate));
        if (const OSStatus status = newFile->WriteExactly(0, arrangement.start))
            return status;
        // Copies the whole content of the old chunk, including any fields before the sound.
        // `start` ends exactly where this content begins, so the sound lands on the aligned
        // offset.
        if (const OSStatus status = MoveBytes(
                *DataSource(), ContentOffset(oldData), *newFile, std::ssize(arrangement.start), ContentSize(oldData)))
            return status;
        // Adds the pad byte if the sound's chunk has an odd size.
        return newFile->SetSize(arrangement.fileSize);
    };
    if (const auto error = replaceFileByWriting(
            m_path, [&](int descriptor) { return std::error_code(write(descriptor), std::generic_category()); }))
        return error.value();

    int32_t descriptor = -1;
    newFile->GetRefNum(descriptor);
    // The descriptor outlives `newFile` and is handed to the container's own sources, so it must
    // not be closed at the end of this function.
    newFile->SetCloseOnDelete(false);
    AttachDataSources(descriptor);
    return 0;
}
