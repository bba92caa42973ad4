/*
 * Converts the header, records and keyword entries of an index between C++ objects and byte arrays
 * of fixed size. Each field has a fixed offset, which encoding and decoding share, so the layout
 * of the objects in memory doesn't matter. Numbers go through the big-endian helpers, texts are
 * copied as whole fields. Nothing here reads or writes files.
 */
#include "kxloopmanagement/loop/IndexFileFormat.h"

#include "platform/base/Bytes.h"

namespace loop {
namespace {

// Offsets of the fields.
namespace header {
// Bytes that belong to no field, such as 22 and 23 after the 16-bit One, are written as 0.
enum {
    Version = 0,
    Mark = 4,
    Enabled = CIndexFileHeader::kEnabledOffset,
    State = 12,
    RecordCount = 16,
    One = 20,
    TableOffset = 24,
    KeywordCount = 32,
    RootDirectory = 36
};
}
namespace record {
// Neighbouring fields must not overlap: the sub-type starts 30 bytes after the instrument, and the
// last field ends at 1462 + 2 = 1464, which is kRecordSize.
enum {
    FileID = 0,
    TimeAdded = 4,
    TopNumber = 8,
    BottomNumber = 10,
    KeyType = 12,
    Tempo = 16,
    RootNote = 20,
    Beats = 24,
    BeatsDerived = 28,
    TransientsDerived = 32,
    TagsDerived = 36,
    Instrument = 40,
    SubType = 70,
    Genre = 100,
    DescriptorCount = 132,
    Descriptors = 136,
    FileName = 436,
    ContentFileType = 1462
};
}
namespace entry {
// The first four bytes of an entry are written as 0 and ignored when reading. The ID ends at 36 +
// 4 = 40, the size of an entry.
enum { Keyword = 4, FileID = 36 };
}

// Copies all `Size` bytes, not just those up to the terminator. The size of the text type is
// therefore part of the file format: a larger one would run into the next field.
template <size_t Size>
void storeText(uint8_t* to, const FixedText<Size>& text)
{
    std::memcpy(to, text.c_str(), Size);
}

}  // namespace

std::array<uint8_t, CIndexFileHeader::kSize> encode(const CIndexFileHeader& from)
{
    // Starts with zeros, which fill the gaps between the fields.
    std::array<uint8_t, CIndexFileHeader::kSize> to {};
    bytes::storeBig(&to[header::Version], from.version);
    bytes::storeBig(&to[header::Mark], from.consistencyMark);
    // The flag takes four bytes in the file, so it is widened before it is stored.
    bytes::storeBig(&to[header::Enabled], uint32_t(from.enabled));
    bytes::storeBig(&to[header::State], uint32_t(from.state));
    bytes::storeBig(&to[header::RecordCount], from.recordCount);
    // A constant that decodeHeader() doesn't read back.
    bytes::storeBig(&to[header::One], uint16_t(1));
    bytes::storeBig(&to[header::TableOffset], from.keywordTableOffset);
    bytes::storeBig(&to[header::KeywordCount], from.keywordCount);
    storeText(&to[header::RootDirectory], from.rootDirectory);
    return to;
}

// Checks nothing: version and mark are returned as they were read, for the caller to compare with
// kVersion and kConsistent.
CIndexFileHeader decodeHeader(std::span<const uint8_t, CIndexFileHeader::kSize> from)
{
    CIndexFileHeader to;
    to.version = bytes::loadBig<uint32_t>(&from[header::Version]);
    to.consistencyMark = bytes::loadBig<uint32_t>(&from[header::Mark]);
    // Any value other than 0 means enabled.
    to.enabled = bytes::loadBig<uint32_t>(&from[header::Enabled]) != 0;
    // The number is not checked, so a damaged file can yield a state that IndexState doesn't name.
    to.state = IndexState(bytes::loadBig<uint32_t>(&from[header::State]));
    to.recordCount = bytes::loadBig<uint32_t>(&from[header::RecordCount]);
    to.keywordTableOffset = bytes::loadBig<uint64_t>(&from[header::TableOffset]);
    to.keywordCount = bytes::loadBig<uint32_t>(&from[header::KeywordCount]);
    to.rootDirectory.assignField(&from[header::RootDirectory]);
    return to;
}

std::array<uint8_t, kRecordSize> encode(const CFileIndexInfo& from)
{
    std::array<uint8_t, kRecordSize> to {};
    bytes::storeBig(&to[record::FileID], from.fileID);
    bytes::storeBig(&to[record::TimeAdded], from.timeAdded);
    bytes::storeBig(&to[record::TopNumber], from.timeSignature.topNumber);
    bytes::storeBig(&to[record::BottomNumber], from.timeSignature.bottomNumber);
    // Stored in two bytes, so the values of KeyType must fit into 16 bits; the same holds for
    // ContentFileType.
    bytes::storeBig(&to[record::KeyType], int16_t(from.keyType));
    bytes::storeBig(&to[record::Tempo], from.additionalFileInfo.tempo);
    bytes::storeBig(&to[record::RootNote], from.additionalFileInfo.rootNote);
    bytes::storeBig(&to[record::Beats], from.additionalFileInfo.numberOfBeats);
    bytes::storeBig(&to[record::BeatsDerived], from.additionalFileInfo.numberOfBeatsDerived);
    bytes::storeBig(&to[record::TransientsDerived], from.additionalFileInfo.transientsDerived);
    bytes::storeBig(&to[record::TagsDerived], from.additionalFileInfo.searchTagsDerived);
    storeText(&to[record::Instrument], from.instrumentKeyword);
    storeText(&to[record::SubType], from.instrumentSubTypeKeyword);
    storeText(&to[record::Genre], from.genreKeyword);
    bytes::storeBig(&to[record::DescriptorCount], from.descriptorCount);
    // Writes every descriptor slot, including those beyond descriptorCount, so that a record's
    // size doesn't depend on its contents.
    for (size_t i = 0; i < CFileIndexInfo::kMaxDescriptors; ++i)
        storeText(&to[record::Descriptors + i * sizeof(SearchKey)], from.descriptorKeywords[i]);
    storeText(&to[record::FileName], from.fileName);
    bytes::storeBig(&to[record::ContentFileType], int16_t(from.contentFileType));
    return to;
}

// Fills an existing object, so one can be reused for many records; each field stored in the file
// is overwritten.
void decode(std::span<const uint8_t, kRecordSize> from, CFileIndexInfo& to)
{
    to.fileID = bytes::loadBig<int32_t>(&from[record::FileID]);
    to.timeAdded = bytes::loadBig<int32_t>(&from[record::TimeAdded]);
    to.timeSignature.topNumber = bytes::loadBig<int16_t>(&from[record::TopNumber]);
    to.timeSignature.bottomNumber = bytes::loadBig<int16_t>(&from[record::BottomNumber]);
    to.keyType = KeyType(bytes::loadBig<int16_t>(&from[record::KeyType]));
    // Assigns the whole structure at once, so members not named here would get their defaults.
    to.additionalFileInfo = {
        .tempo = bytes::loadBig<float>(&from[record::Tempo]),
        .rootNote = bytes::loadBig<int32_t>(&from[record::RootNote]),
        .numberOfBeats = bytes::loadBig<int32_t>(&from[record::Beats]),
        .numberOfBeatsDerived = bytes::loadBig<uint32_t>(&from[record::BeatsDerived]),
        .transientsDerived = bytes::loadBig<uint32_t>(&from[record::TransientsDerived]),
        .searchTagsDerived = bytes::loadBig<uint32_t>(&from[record::TagsDerived]),
    };
    to.instrumentKeyword.assignField(&from[record::Instrument]);
    to.instrumentSubTypeKeyword.assignField(&from[record::SubType]);
    to.genreKeyword.assignField(&from[record::Genre]);
    // The count serves as a limit for the descriptor list, so a damaged one must not exceed it: -1
    // becomes 0, and 5000 becomes kMaxDescriptors.
    to.descriptorCount = std::clamp<int32_t>(
        bytes::loadBig<int32_t>(&from[record::DescriptorCount]), 0, CFileIndexInfo::kMaxDescriptors);
    for (size_t i = 0; i < CFileIndexInfo::kMaxDescriptors; ++i)
        to.descriptorKeywords[i].assignField(&from[record::Descriptors + i * sizeof(SearchKey)]);
    to.fileName.assignField(&from[record::FileName]);
    to.contentFileType = ContentFileType(bytes::loadBig<int16_t>(&from[record::ContentFileType]));
}

std::array<uint8_t, KeywordTableEntry::kSize> encode(const KeywordTableEntry& from)
{
    std::array<uint8_t, KeywordTableEntry::kSize> to {};
    storeText(&to[entry::Keyword], from.keyword);
    bytes::storeBig(&to[entry::FileID], from.fileID);
    return to;
}

KeywordTableEntry decodeEntry(std::span<const uint8_t, KeywordTableEntry::kSize> from)
{
    // The ID is unsigned here but signed in a record; both are the same four bytes in the file.
    KeywordTableEntry to;
    to.keyword.assignField(&from[entry::Keyword]);
    to.fileID = bytes::loadBig<uint32_t>(&from[entry::FileID]);
    return to;
}

}  // namespace loop
