// The format of index files: a header, a record for each loop, and a table of the records for each keyword. All numbers
// are big-endian. The format must not change, as it is shared with other programs.
//
//     offset 0                     header
//     1064 + (n - 1) * 1464        record n
//     header.keywordTableOffset    table entries, sorted by keyword
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "kxloopmanagement/loop/CFileIndexInfo.h"

namespace loop {

// How far a folder has been indexed. Only Complete and Incomplete ones are searched.
enum class IndexState : uint32_t {
    New = 0,
    Complete = 1,
    FirstIndexing = 2,
    Reindexing = 3,
    Damaged = 4,  // was being changed when the program ended
    Incomplete = 5,
};

struct CIndexFileHeader {
    static constexpr size_t kSize = 1064;
    static constexpr size_t kEnabledOffset = 8;  // four bytes
    static constexpr uint32_t kVersion = 2;
    static constexpr uint32_t kConsistent = 0xABCDDCBA;

    uint32_t version = kVersion;
    uint32_t consistencyMark = 0;  // kConsistent: the file was written completely
    bool enabled = true;           // the folder takes part in searches
    IndexState state = IndexState::New;
    uint32_t recordCount = 0;  // deleted ones too
    uint64_t keywordTableOffset = 0;
    uint32_t keywordCount = 0;
    FixedText<1025> rootDirectory;
};

// One entry for each keyword of each record.
struct KeywordTableEntry {
    static constexpr size_t kSize = 40;

    SearchKey keyword;
    uint32_t fileID = 0;
};

constexpr size_t kRecordSize = 1464;
constexpr size_t kMostRecords = size_t(1) << 18;  // of a folder; all further loops are left out

constexpr uint64_t offsetOfRecord(int64_t fileID)
{
    return CIndexFileHeader::kSize + uint64_t(fileID - 1) * kRecordSize;
}

std::array<uint8_t, CIndexFileHeader::kSize> encode(const CIndexFileHeader& header);
std::array<uint8_t, kRecordSize> encode(const CFileIndexInfo& record);
std::array<uint8_t, KeywordTableEntry::kSize> encode(const KeywordTableEntry& entry);

// Safe for damaged data: strings always end within their field.
CIndexFileHeader decodeHeader(std::span<const uint8_t, CIndexFileHeader::kSize> bytes);
void decode(std::span<const uint8_t, kRecordSize> bytes, CFileIndexInfo& record);
KeywordTableEntry decodeEntry(std::span<const uint8_t, KeywordTableEntry::kSize> bytes);

}  // namespace loop
