/*
 * Takes a loop's format, sound data, texts, musical information, search tags and transients from
 * an AIFF or AIFF-C file, finding each by its chunk type. The records of the tagging chunks are
 * swapped to host byte order and used only if their version is 1. Where musical information or
 * transients are missing or unusable, estimates or detection take their place. Stored transients
 * must also match the file's modification time.
 */
#include "kxloopmanagement/loop/Files/CAIFFileParser.h"

#include <cmath>
#include <string_view>

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/ExtendedRate.h"
#include "platform/base/TextEncoding.h"

using ztcore::CParamException;

namespace loop {
namespace {

constexpr size_t kTextFieldSize = 50;

// Reads at most 49 characters, so a field that fills all 50 bytes without a terminator can't run
// into the next one.
std::string textField(const char* field) { return {field, ::strnlen(field, kTextFieldSize - 1)}; }

}  // namespace

void CAIFFileParser::readContainerHeader()
{
    if (!seekContainer("FORM"))
        CParamException("Couldn't find FORM header.").raise();
    char type[5] = {};
    bytes::storeBig(type, file().readFourCC());
    if (std::string_view(type) != "AIFF" && std::string_view(type) != "AIFC")
        CParamException("the format tag is '%s', not AIFF or AIFC!", type).raise();
}

void CAIFFileParser::readDataChunk()
{
    constexpr int64_t kOffsetAndBlockSize = 8;
    const auto* chunk = findChunk("SSND");
    if (!chunk)
        CParamException("couldn't find sound data chunk tag").raise();
    setData(*chunk, kOffsetAndBlockSize);
}

void CAIFFileParser::readFormat()
{
    constexpr size_t kSize = 22;  // the last four bytes are there in AIFF-C files only
    constexpr int kMostBits = 24;
    const auto* chunk = findChunk("COMM");
    if (!chunk)
        CParamException("couldn't find common chunk").raise();
    const auto data = readChunk(file(), *chunk, kSize);
    ByteReader reader(data);
    AudioStreamBasicDescription format;
    format.formatID = kLinearPCM;
    format.formatFlags = kPCMIsSigned | kPCMIsBigEndian;
    format.channelsPerFrame = reader.read<uint16_t>();
    reader.skip(4);  // the number of frames
    format.bitsPerChannel = reader.read<uint16_t>();
    if (format.bitsPerChannel > kMostBits)
        CParamException("sample size is greater than 24 bits (it is %u bits)", format.bitsPerChannel).raise();
    format.sampleRate = std::floor(loadExactExtendedRate(reader.readBytes(10).data()));
    format.framesPerPacket = 1;
    // Samples take whole bytes: 20 bits give (20 + 7) / 8 = 3 bytes, so a stereo frame has 6.
    format.bytesPerFrame = format.bytesPerPacket = format.channelsPerFrame * ((format.bitsPerChannel + 7) / 8);
    // 0 counts as big-endian PCM, like 'NONE' and 'twos'; 'sowt' is PCM too, but with
    // little-endian samples.
    const auto compression = reader.read<uint32_t>();
    if (compression == bytes::fourCC("sowt"))
        format.formatFlags &= ~kPCMIsBigEndian;
    else if (compression != 0 && compression != bytes::fourCC("NONE") && compression != bytes::fourCC("twos"))
        format.formatID = compression;  // not decoded here
    setFormat(format);
    m_isMidiFile = findChunk(".mid");
}

void CAIFFileParser::readBasicInfo()
{
    constexpr int16_t kNoNote = -1;
    const auto* chunk = findChunk("basc");
    auto info = chunk ? readRecord<tagging::BasicTaggingChunk>(file(), *chunk) : tagging::BasicTaggingChunk();
    tagging::SwapBasicTaggingChunkToHost(&info);
    if (!chunk || info.version != 1) {
        estimateMusic();
        return;
    }
    if (info.rootNote == kNoNote)
        info.rootNote = 0;
    m_basicInfo = info;
    // Kept apart because estimateBeats may change m_basicInfo; the root note is put back after it
    // for the same reason.
    m_beatsAsStored = info.numberOfBeats;
    if (isOneShot()) {
        estimateBeats();
        m_basicInfo.rootNote = info.rootNote;
    }
}

void CAIFFileParser::readCategory()
{
    using Record = tagging::CategoryChunk;
    const auto* chunk = findChunk("cate");
    if (!chunk)
        return;
    auto record = readRecord<Record>(file(), *chunk);
    tagging::SwapCategoryChunkToHost(&record);
    if (record.version != 1)
        return;
    auto& tags = m_searchTags.emplace();
    tags.category = textField(record.category);
    tags.subcategory = textField(record.subcategory);
    tags.genre = textField(record.genre);
    const auto data = readChunk(file(), *chunk, sizeof(Record));
    // The stored count is limited to what the chunk has room for: 120 bytes after the record hold
    // 120 / 50 = 2 descriptors at most. The subtraction needs data to hold a whole record, hence
    // the size given to readChunk.
    const size_t count = std::min<size_t>(record.numDescriptors, (data.size() - sizeof(Record)) / kTextFieldSize);
    for (size_t i = 0; i < count; ++i)
        tags.descriptors.push_back(
            textField(reinterpret_cast<const char*>(data.data() + sizeof(Record) + i * kTextFieldSize)));
}

// Transients are outdated if the file was changed after they were stored.
bool CAIFFileParser::isCurrent(const tagging::TransientsChunk& chunk) const
{
    return chunk.version == 1 && ModificationTime {chunk.seconds, chunk.nanoseconds} == file().modificationTime();
}

void CAIFFileParser::checkTransients()
{
    // Only the record is needed to tell whether the stored transients still fit the file; no
    // markers are loaded here.
    const auto* chunk = findChunk("trns");
    auto record = chunk ? readRecord<tagging::TransientsChunk>(file(), *chunk) : tagging::TransientsChunk();
    tagging::SwapBasicTransientsChunkToHost(&record, sizeof record);
    m_areTransientsValid = isCurrent(record);
}

void CAIFFileParser::readTransients()
{
    if (isOneShot())
        return;
    const auto* chunk = findChunk("trns");
    if (!chunk || !takeTransients(readChunk(file(), *chunk, sizeof(tagging::TransientsChunk))))
        detectTransients();
}

// Returns false if the caller has to detect transients instead. Sensitivity and division are taken
// over even from an outdated chunk, as they are set before that check. The data is a copy because
// it is swapped in place.
bool CAIFFileParser::takeTransients(std::vector<uint8_t> data)
{
    using Record = tagging::TransientsChunk;
    auto* record = reinterpret_cast<Record*>(data.data());
    tagging::SwapBasicTransientsChunkToHost(record, data.size());
    if (record->version != 1)
        return false;
    setSensitivity(record->sensitivity);
    setDivision(record->division);
    const auto room = int64_t((data.size() - sizeof(Record)) / sizeof(tagging::TransientEntry));
    const int64_t count = std::min<int64_t>(record->numEntries, room);
    if (!isCurrent(*record) || count < 2)
        return false;

    const auto* entries = reinterpret_cast<const tagging::TransientEntry*>(record + 1);
    std::vector<TransientMarker> markers;
    // Starts below 0 so that a marker on the first frame is kept. An entry that isn't later than
    // the one before it is left out: 0, 500, 500, 900 gives markers at 0, 500 and 900.
    int64_t previous = -1;
    for (const auto& entry : std::span(entries, size_t(count))) {
        // One position past the end rejects the whole list; the end itself is allowed.
        if (entry.position > frameCount())
            return false;
        if (entry.position > previous)
            markers.push_back({.position = entry.position, .kind = entry.kind});
        previous = entry.position;
    }
    m_transients = std::move(markers);
    m_areTransientsValid = true;
    return true;
}

void CAIFFileParser::readTextChunks() { m_texts = {textOf("NAME"), textOf("AUTH"), textOf("(c) "), textOf("ANNO")}; }

std::string CAIFFileParser::textOf(const char (&type)[5]) const
{
    const auto* chunk = findChunk(type);
    const auto data = chunk ? readChunk(file(), *chunk) : std::vector<uint8_t>();
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    // The text ends at its first zero byte, or with the chunk if there is none. A missing chunk or
    // undecodable text gives an empty string.
    return decodeLegacyText(text.substr(0, text.find('\0'))).value_or("");
}

bool CAIFFileParser::validate()
{
    // Skips the 'FORM' tag and its size. This is stricter than readContainerHeader, which accepts
    // AIFF-C too.
    file().seek(8);
    return file().readFourCC() == bytes::fourCC("AIFF") && beginsWith("FORM", "COMM", "SSND");
}

}  // namespace loop
