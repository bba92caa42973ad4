// Finding, adding and removing the chunks of an audio file.
// Offered to other programs: Corvina does not run it.
#include <algorithm>
#include <array>
#include <string_view>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/Readers/FileChunks.h"

using bytes::fourCC;

namespace {

// AIFF, WAVE and REX2 chunks start with a 4-byte id and a 4-byte size, and the first one follows
// the 8-byte container header and its 4-byte type. CAF chunks have an 8-byte size, so their header
// takes 12 bytes, and the first follows an 8-byte file header.
constexpr int32_t kHeaderSize = 8;
constexpr int64_t kFirstChunk = 12;
constexpr int32_t kCAFHeaderSize = 12;
constexpr int64_t kFirstCAFChunk = 8;

// A question mark matches any byte, which skips the container's size. "AIF" leaves out the fourth
// letter, so that AIFF and AIFC both match; the longest pattern is as long as the 16 bytes that
// IsChunkBased() reads.
constexpr std::pair<uint32_t, std::string_view> kSignatures[] = {
    {fourCC("AIFF"), "FORM????AIF"},
    {fourCC("WAVE"), "RIFF????WAVE"},
    {fourCC("REX2"), "CAT?????REX2HEAD"},
};

bool holdsSound(uint32_t id) { return id == fourCC("data") || id == fourCC("SSND"); }

}  // namespace

// The location of a chunk, and the size that its header states.
struct CAudioFileIO::Chunk {
    uint32_t id = 0;
    int64_t position = 0;
    int64_t dataPosition = 0;
    // -1 in a CAF file for sound that lasts to the end of the file.
    int64_t size = 0;
    int64_t nextPosition = 0;  // never beyond the file's end
    bool isUncountedSound = false;

    // False if the header states more than there is: 1000 bytes with 600 left before nextPosition
    // do not fit, and neither does a negative size.
    bool fits() const { return size >= 0 && size <= nextPosition - dataPosition; }
};

::ByteOrder CAudioFileIO::ByteOrder() const
{
    return m_info.fileType == fourCC("WAVE") ? ::ByteOrder::Little : ::ByteOrder::Big;
}

bool CAudioFileIO::isCAF() const { return m_info.fileType == fourCC("caff"); }

uint32_t CAudioFileIO::IsChunkBased()
{
    std::array<char, 16> start;
    if (!isOpen() || CFileIO::Read(start.data(), 0, int32_t(start.size())) != kFileOk)
        return 0;
    for (const auto& [kind, pattern] : kSignatures)
        if (std::equal(
                pattern.begin(), pattern.end(), start.begin(), [](char a, char b) { return a == '?' || a == b; }))
            return kind;
    return 0;
}

// The same 32 bits mean different sizes: FFFFFFF0 is 4294967280 in a WAVE file and -16 elsewhere.
// Callers treat a negative size as damage.
int64_t CAudioFileIO::sizeOf(const ChkHeader& header) const
{
    return m_info.fileType == fourCC("WAVE") ? int64_t(uint32_t(header.size)) : header.size;
}

// Ids are read as big-endian in all of these formats; the size alone follows ByteOrder().
int32_t CAudioFileIO::readHeader(int64_t position, ChkHeader* header)
{
    std::array<uint8_t, kHeaderSize> stored {};
    const auto status = CFileIO::Read(stored.data(), position, kHeaderSize);
    *header = {bytes::loadBig<uint32_t>(stored.data()), bytes::load<int32_t>(stored.data() + 4, ByteOrder())};
    return status;
}

// Writes the size into the header at that position.
int32_t CAudioFileIO::writeSize(int64_t position, int64_t size)
{
    ByteWriter field(ByteOrder());
    if (isCAF())
        field.write<int64_t>(size);
    else
        field.write<uint32_t>(uint32_t(size));
    return CFileIO::Write(field.data().data(), position + 4, int32_t(field.size()));
}

int64_t CAudioFileIO::largestForm() const { return m_info.fileType == fourCC("WAVE") ? UINT32_MAX : INT32_MAX; }

int64_t CAudioFileIO::NextChunkHeader(int64_t position, const ChkHeader& current, ChkHeader* next, int32_t* error)
{
    const auto length = GetEOF();
    // Position 0 stands for no current chunk. From a chunk at 12 with 18 bytes of data the search
    // goes on at 38. A negative size would lead backwards, so it ends the search.
    const auto size = position > 0 ? sizeOf(current) : 0;
    ChunkWalker chunk(readerOf(*this),
        {.start = position > 0 ? position + kHeaderSize + size : kFirstChunk,
            .end = length,
            .order = ByteOrder(),
            .followsOddData = size % 2 != 0});
    const bool isThere = size >= 0 && chunk.next();
    *error = isThere ? kFileOk : kFileEnd;
    *next = isThere ? ChkHeader {chunk.type(), int32_t(chunk.size())} : ChkHeader();
    return isThere ? chunk.position() : length;
}

// Calls `visit` for each chunk until it returns false. Returns 0 or a ChunkStatus.
int32_t CAudioFileIO::walkChunks(const std::function<bool(const Chunk&)>& visit)
{
    const auto length = GetEOF();
    auto end = length;
    if (!isCAF()) {
        if (!IsChunkBased())
            return kChunkNoForm;
        ChkHeader form;
        readHeader(0, &form);
        // Chunks must begin before the end that the container states. The lower limit of 13 still
        // admits the chunk at 12 when that size is 0 or negative, as in an unfinished recording.
        end = std::clamp(sizeOf(form) + kHeaderSize, kFirstChunk + 1, std::max(length, kFirstChunk + 1));
    }
    ChunkWalker chunk(readerOf(*this),
        {.start = isCAF() ? kFirstCAFChunk : kFirstChunk, .end = length, .order = ByteOrder(), .isCAF = isCAF()});
    bool isThere = chunk.next();
    if (!isThere && !isCAF())
        return kChunkBadHeader;
    while (isThere && chunk.position() < end) {
        const auto size = isCAF() ? chunk.size() : sizeOf({chunk.type(), int32_t(chunk.size())});
        Chunk current {chunk.type(), chunk.position(), chunk.dataPosition(), size, chunk.nextPosition(),
            chunk.isUncountedSound()};
        // The walker moves on before the visit, as the position of the following chunk decides
        // nextPosition. Visitors therefore only take notes; the file is changed after the walk.
        isThere = chunk.next();
        if (!isCAF())  // including the pad byte or, for the last chunk, everything after it
            current.nextPosition = isThere ? chunk.position() : length;
        if (!visit(current))
            break;
    }
    return 0;
}

int32_t CAudioFileIO::FindChunk(
    uint32_t id, std::vector<uint8_t>* data, int32_t* size, int64_t* position, int64_t* nextPosition)
{
    if (data)
        data->clear();
    *size = 0;
    if (!isOpen())
        return kChunkNoWalk;
    std::optional<Chunk> found;
    // Without a stop the last match wins; in a CAF file the walk ends at the first that is not
    // empty. If nothing matches, `status` is either kChunkNone or the error of the walk.
    const auto status = walkChunks([&](const Chunk& chunk) {
        if (chunk.id == id && (chunk.size > 0 || !isCAF()))
            found = chunk;
        return !(found && isCAF());
    });
    if (!found)
        return status;
    if (const auto read = data ? readChunk(*found, data) : kChunkDone; read != kChunkDone)
        return read;
    *size = int32_t(std::clamp<int64_t>(found->size, 0, INT32_MAX));
    *position = found->position;
    *nextPosition = found->nextPosition;
    return kChunkDone;
}

int32_t CAudioFileIO::readChunk(const Chunk& chunk, std::vector<uint8_t>* data)
{
    if (chunk.size < 0 || chunk.size > std::min<int64_t>(GetEOF() - chunk.dataPosition, INT32_MAX))
        return kChunkBadData;
    data->resize(size_t(chunk.size));
    if (!data->empty() && CFileIO::Read(data->data(), chunk.dataPosition, int32_t(chunk.size)) != kFileOk) {
        data->clear();
        return kChunkBadData;
    }
    return kChunkDone;
}

int32_t CAudioFileIO::FindFirstChunk(uint32_t id, CChunkData& chunk)
{
    chunk = {};
    if (!isOpen())
        return kChunkNoWalk;
    std::optional<Chunk> first;
    const auto status = walkChunks([&](const Chunk& next) {
        if (next.id == id)
            first = next;
        return !first;
    });
    if (!first)
        return status;
    chunk.id = id;
    chunk.position = first->position;
    chunk.nextPosition = first->nextPosition;
    return readChunk(*first, &chunk.data);
}

int32_t CAudioFileIO::FindChunk(uint32_t id, CChunkData& chunk)
{
    chunk = {};
    // Returning true throughout leaves the last chunk's positions in `chunk`. The result is then
    // 0, the same as kChunkNone, although positions were set.
    if (id == 0 && isOpen() && !isCAF()) {
        return walkChunks([&chunk](const Chunk& last) {
            chunk.position = last.position;
            chunk.nextPosition = last.nextPosition;
            return true;
        });
    }
    int32_t size = 0;
    const auto result = FindChunk(id, &chunk.data, &size, &chunk.position, &chunk.nextPosition);
    if (result == kChunkDone)
        chunk.id = id;
    return result;
}

int32_t CAudioFileIO::RemoveChunk(uint32_t id)
{
    ChkHeader form;
    // A pending header must be written now: at Close() it would overwrite the sizes that are
    // corrected below.
    if (UpdateHeader() != kFileOk || readHeader(0, &form) != kFileOk)
        return kChunkNoForm;
    // If a chunk before the sound states a size that is too large, removing it would also remove the sound.
    bool hidesSound = false;
    walkChunks([&](const Chunk& chunk) {
        hidesSound = chunk.id == id && !holdsSound(id) && !chunk.fits();
        return !hidesSound && !holdsSound(chunk.id);
    });
    if (hidesSound)
        return kChunkBadData;

    auto formSize = sizeOf(form);
    int32_t size = 0;
    // Outside CAF files, FindChunk() returns the last match, so chunks go from back to front, and
    // each round searches again because positions have changed. Removing bytes 36 to 60 moves
    // sound from offset 68 to 44 and lowers the form size by 24.
    for (int64_t position = 0, next = 0; FindChunk(id, nullptr, &size, &position, &next) == kChunkDone;) {
        if (const auto status = BlockMove(next, position); status != kFileOk)
            return status;
        // An open stream still relies on the old positions; the next read opens a new one.
        closeStream();
        if (next <= m_info.dataOffset)
            m_info.dataOffset -= int32_t(next - position);
        if (isCAF())
            break;
        // At least 4 bytes remain, the container's type.
        formSize = std::max<int64_t>(formSize - (next - position), kFirstChunk - kHeaderSize);
        if (const auto status = writeSize(0, formSize); status != kFileOk)
            return status;
    }
    return kFileOk;
}

int32_t CAudioFileIO::AddChunk(uint32_t id, std::span<const uint8_t> data, bool replace)
{
    if (!isWritable())
        return kChunkNotWritable;
    if (UpdateHeader() != kFileOk)
        return kChunkBadHeader;
    if (!isCAF() && !IsChunkBased())
        return kChunkNone;
    if (replace && RemoveChunk(id) != kFileOk)
        return kChunkNotReplaced;
    if (ChkHeader form; !isCAF() && readHeader(0, &form) == kFileOk && sizeOf(form) + kHeaderSize < 0)
        return kFileEnd;

    std::optional<Chunk> last;
    bool hasSound = false;
    const auto status = walkChunks([&](const Chunk& chunk) {
        last = chunk;
        hasSound = hasSound || holdsSound(chunk.id);
        return true;
    });
    if (status != 0)
        return status;
    // If the container states a wrong size, the chunks may end before the sound does.
    const auto soundEnd = m_info.dataOffset > 0 ? m_info.dataOffset + int64_t(m_info.numFrames) * frameBytes() : 0;
    // Chunks may end before the file does, for example when a tag follows. That is accepted if the
    // sound was found and ends in time: chunks up to 5000 in a file of 6000 bytes are fine with
    // sound up to 4800, but not up to 5500.
    if (last && last->nextPosition < GetEOF() && !m_info.isRex && (!hasSound || last->nextPosition < soundEnd))
        return kChunkNoWalk;
    // What looks like the last chunk may be sound of an unfinished recording: never write a size into it.
    if (last && (last->isUncountedSound || (isCAF() && !holdsSound(last->id) && !last->fits())))
        return kChunkNoWalk;
    return last ? appendChunk(*last, id, data) : kChunkBadHeader;
}

// Data after the last chunk, such as a tag, are moved after the new chunk.
int32_t CAudioFileIO::appendChunk(const Chunk& last, uint32_t id, std::span<const uint8_t> data)
{
    // Corrects the size of the last chunk. Stray bytes after it become part of it, unless it contains the sound.
    const auto room = last.nextPosition - last.dataPosition;
    // Example outside CAF files: the last chunk has no sound, its data start at 1000, and it
    // states 10 bytes but has 3 stray ones after them, so room is 13. Its size becomes 13, a pad
    // byte goes to 1013 and the new header to 1014. Five bytes of data then start at 1022 and,
    // with their pad byte, end at 1028.
    const bool keepsSize = last.fits() && (isCAF() || holdsSound(last.id));
    const auto lastSize = keepsSize ? last.size : room;
    const auto lastEnd = last.dataPosition + lastSize;
    const bool isPadded = !isCAF() && lastSize % 2 != 0;
    const auto restAt = std::min(lastEnd + isPadded, last.nextPosition);

    ByteWriter header;
    header.writeZeros(isPadded);
    header.write<uint32_t>(id);
    header.writeZeros(isCAF() ? 8 : 4);
    const auto dataAt = lastEnd + int64_t(header.size());
    const auto size = std::ssize(data);
    const auto end = dataAt + size + (!isCAF() && size % 2 != 0);
    if (size > INT32_MAX || (!isCAF() && end - kHeaderSize > largestForm()))
        return kFileTooLarge;

    if (lastSize != last.size && writeSize(last.position, lastSize) != kFileOk)
        return kChunkBadData;
    // Make room first, so that a full disk leaves the file unchanged.
    if (BlockMove(restAt, end) != kFileOk)
        return kChunkNotWritten;
    if (CFileIO::Write(header.data().data(), lastEnd, int32_t(header.size())) != kFileOk
        || writeSize(lastEnd + isPadded, size) != kFileOk)
        return kChunkBadHeader;
    constexpr uint8_t kPad = 0;
    if ((size > 0 && CFileIO::Write(data.data(), dataAt, int32_t(size)) != kFileOk)
        || (dataAt + size < end && CFileIO::Write(&kPad, dataAt + size, 1) != kFileOk))
        return kChunkNotWritten;
    // The container ends with the new chunk, so data that was moved behind it stays outside. CAF
    // files have no such size.
    return isCAF() || writeSize(0, end - kHeaderSize) == kFileOk ? kChunkDone : kChunkBadData;
}

// The positions in `found` are used as they are, so search again after any edit that moves chunks.
int32_t CAudioFileIO::ReplaceChunk(const CChunkData& found, std::span<const uint8_t> data)
{
    if (!isWritable())
        return kChunkNotWritable;
    ChkHeader form;
    if (UpdateHeader() != kFileOk || readHeader(0, &form) != kFileOk)
        return kChunkBadHeader;
    const auto dataAt = found.position + (isCAF() ? kCAFHeaderSize : kHeaderSize);
    const auto size = std::ssize(data);
    const auto end = dataAt + size + (!isCAF() && size % 2 != 0);
    // Negative if the chunk shrinks. A chunk from 36 to 60 that gets 21 bytes has its data at 44
    // and ends at 66 with the pad byte, so everything after it moves by 6.
    const auto growth = end - found.nextPosition;
    if (size > INT32_MAX || (!isCAF() && sizeOf(form) + growth > largestForm()))
        return kFileTooLarge;

    if (const auto status = BlockMove(found.nextPosition, end); status != kFileOk)
        return status;
    closeStream();
    // Sound after the chunk has moved along, and the offset must follow.
    if (found.position < m_info.dataOffset)
        m_info.dataOffset += int32_t(growth);
    constexpr uint8_t kPad = 0;
    if (writeSize(found.position, size) != kFileOk
        || (size > 0 && CFileIO::Write(data.data(), dataAt, int32_t(size)) != kFileOk)
        || (dataAt + size < end && CFileIO::Write(&kPad, dataAt + size, 1) != kFileOk))
        return kChunkNotWritten;
    return isCAF() || writeSize(0, sizeOf(form) + growth) == kFileOk ? kChunkDone : kChunkBadData;
}

int32_t CAudioFileIO::AddFrames(int32_t frames)
{
    if (!isWritable())
        return kFileNotOpenForWriting;
    if (frames < 0 || m_info.isCompressed || m_info.readError != 0)
        return kFileBadParameter;
    // The header has to state the written frames before the sizes in it are used and extended.
    if (const auto status = UpdateHeader(); status != kFileOk)
        return status;

    // Move everything after the sound, to make room.
    const auto added = int64_t(frames) * frameBytes();
    auto next = GetEOF();
    auto newNext = next + added;
    ChkHeader form;
    bool isPadded = false;
    const bool hasForm = !isCAF() && IsChunkBased();
    if (hasForm || isCAF()) {
        std::optional<Chunk> sound;
        walkChunks([&](const Chunk& chunk) {
            if (holdsSound(chunk.id))
                sound = chunk;
            return !sound;
        });
        // The sound then reaches to the end of the file, so `next` stays there and no pad byte is
        // involved.
        const bool isOpenEnded = sound && isCAF() && sound->size == -1;
        if (!sound || sound->isUncountedSound || !(sound->fits() || isOpenEnded) || readHeader(0, &form) != kFileOk)
            return kFileBadFormat;
        if (!isOpenEnded) {
            const auto end = sound->dataPosition + sound->size;
            // With 101 bytes of sound at 44 and a pad byte at 145, adding 1 byte makes the pad
            // unnecessary: `next` and newNext are both 146, and padding is -1. Adding 2 bytes
            // gives a newNext of 148 and a padding of 0.
            isPadded = hasForm && (sound->size + added) % 2 != 0;
            next = std::min(sound->nextPosition, end + sound->size % 2);
            newNext = end + added + isPadded;
        }
    }
    // UpdateAudioFileHeader() only counts the samples, not a pad byte that was added or removed.
    const auto padding = newNext - next - added;
    if (hasForm && sizeOf(form) + added + padding > largestForm())
        return kFileTooLarge;
    auto status = BlockMove(next, newNext);
    constexpr uint8_t kPad = 0;
    if (status == kFileOk && isPadded)
        status = CFileIO::Write(&kPad, newNext - 1, 1);
    if (status == kFileOk && padding != 0)
        status = writeSize(0, sizeOf(form) + padding);
    // Runs last, when the file has its new layout; the zeros keep the stored channel count and
    // sample rate, and m_info is described anew.
    if (status == kFileOk)
        UpdateAudioFileHeader(*this, added, 0, 0, &m_info);
    return status;
}
