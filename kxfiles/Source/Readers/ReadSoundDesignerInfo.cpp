// Sound Designer I files have a header of a fixed size. Sound Designer II files are bare samples, described by their
// resources.
#include <array>
#include <optional>

#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/ResourceFork.h"

using bytes::fourCC;

namespace {

constexpr int32_t kDefaultRate = 44100;
constexpr uint32_t kTextResource = fourCC("STR ");
// The two IDs of 1000 do not clash, because kSampleSizeID is looked up among the text resources
// and kListID among the list types.
constexpr int16_t kSampleSizeID = 1000, kSampleRateID = 1001, kChannelsID = 1002, kRootKeyID = 2356, kListID = 1000;

// A text with a length byte in front, truncated if the data are too short.
std::string_view countedText(std::span<const uint8_t> data)
{
    // The test for empty data comes first, since subspan(1) and data[0] both need a byte. A count
    // larger than the text is cut by substr: a count of 5 before two letters gives the two
    // letters.
    return data.empty() ? std::string_view() : textOf(data.subspan(1)).substr(0, data[0]);
}

// A missing resource gives nullopt, not an empty text. ReadSoundDesigner2Info needs the
// difference: a missing rate leaves info.sampleRate alone, an unusable one selects kDefaultRate.
std::optional<std::string_view> textResource(const ResourceFork& fork, int16_t id)
{
    const auto* data = fork.find(kTextResource, id);
    return data ? std::optional(countedText(*data)) : std::nullopt;
}

// The first character of a text resource if it is a digit from 1 to 8; otherwise 0.
int firstDigit(const ResourceFork& fork, int16_t id)
{
    const auto text = textResource(fork, id).value_or("");
    return !text.empty() && text[0] >= '1' && text[0] <= '8' ? text[0] - '0' : 0;
}

// The version of a list is a small number. If it seems large, the list has the other byte order.
ByteReader versionedReader(std::span<const uint8_t> list)
{
    // Version 1 in little-endian order is the bytes 1, 0, which read as 256 here and so select
    // Little. The first two bytes are loaded without a check, so callers must test the size of the
    // list beforehand.
    return ByteReader(list, bytes::loadBig<uint16_t>(list.data()) > 255 ? ByteOrder::Little : ByteOrder::Big);
}

void readLoopResource(AudioFileInfo& info, const ResourceFork& fork)
{
    const auto* list = fork.find(fourCC("sdLL"), kListID);
    if (!list || list->size() < 22)
        return;
    auto reader = versionedReader(*list);
    reader.seek(6);
    const auto count = reader.read<int16_t>();
    const auto start = reader.read<int32_t>();
    const auto end = reader.read<int32_t>();
    // The end is exclusive: 100 to 500 gives a length of 400. The check needs the final
    // info.numFrames.
    if (count > 0 && start >= 0 && start <= end && end <= info.numFrames) {
        info.loopStart = start;
        info.loopLength = end - start;
    }
}

void ReadMarkerResource(AudioFileReading& reading, const ResourceFork& fork)
{
    // The fixed part of a record: 4 bytes skipped, the position, 8 bytes skipped and the length of
    // the text.
    constexpr size_t kRecordHead = 20;
    const auto* list = fork.find(fourCC("sdML"), kListID);
    if (!list || list->size() < 8 + kRecordHead)
        return;
    ByteReader reader(*list);
    reader.seek(6);
    for (int count = reader.read<int16_t>(); count > 0 && reader.left() >= kRecordHead; --count) {
        reader.skip(4);
        const auto position = reader.read<int32_t>();
        reader.skip(8);
        const auto length = reader.read<int32_t>();
        // A negative length would become a huge size_t, and the start of the next record would be
        // unknown, so the records end here.
        if (length < 0)
            break;
        const auto text = textOf(reader.readBytes(std::min(size_t(length), reader.left())));
        // A prefix without a value after it is kept as an ordinary marker.
        const bool isBarePrefix = text == "Tempo: " || text == "Time Signature: " || text == "Key Signature: ";
        if (isBarePrefix || !takeTempoOrSignature(reading, position, text))
            takeMarker(reading, position, text);
    }
    reading.info.numMarkers = reading.markersFound;
    reading.info.numTempoEvents = reading.tempoEventsFound;
}

}  // namespace

void ReadRegionResource(AudioFileReading& reading, const ResourceFork& fork)
{
    // The name follows 4 skipped bytes and five 32-bit fields: 4 + 5 * 4 = 24.
    constexpr size_t kNameAt = 24;
    if (const auto* list = fork.find(fourCC("ddRL"), kListID); list && list->size() >= 18) {
        auto reader = versionedReader(*list);
        reader.skip(2);
        const size_t extraSize = reader.read<uint32_t>();
        const size_t recordSize = reader.read<uint32_t>();
        // extraSize is counted from byte 6, just after its own field. With a value of 4 the
        // records start at byte 10, right behind recordSize.
        reader.seek(6 + extraSize);
        // No count of records is read; they go on while a whole one is left. A record size of 0
        // would never advance the reader, so it is excluded.
        while (!reader.failed() && recordSize > 0 && reader.left() >= recordSize) {
            // Each record gets its own reader, so the next one starts recordSize bytes later,
            // however many fields are read here.
            const auto record = reader.readBytes(recordSize);
            ByteReader fields(record, reader.order());
            fields.skip(4);
            StoredRegion region;
            for (auto* field : {&region.start, &region.end, &region.sync, &region.sourceTimestamp, &region.timestamp})
                *field = fields.read<int32_t>();
            // The minimum keeps subspan inside a record shorter than 24 bytes, whose name is then
            // empty.
            region.name = countedText(record.subspan(std::min(kNameAt, recordSize)));
            takeRegion(reading, region);
        }
    }
    reading.info.numRegions = reading.regionsFound;
}

int32_t ReadSoundDesigner1Info(AudioFileReading& reading)
{
    constexpr int32_t kHeaderSize = 1336;
    constexpr size_t kDataSizeAt = 184, kLoopStartAt = 752, kLoopEndAt = 756, kRateAt = 1020, kBitsAt = 1029,
                     kLoopModeAt = 1332;
    auto& info = reading.info;
    std::array<uint8_t, kHeaderSize> header;
    // The header must begin with its own size, 1336. Otherwise the function returns the frame
    // count that info already had and changes nothing.
    if (reading.file.Read(header.data(), 0, kHeaderSize) != kFileOk
        || bytes::loadBig<uint16_t>(header.data()) != kHeaderSize)
        return info.numFrames;
    const auto field = [&header](size_t at) { return bytes::loadBig<int32_t>(&header[at]); };
    // An update changes the header in memory before it is parsed, so the fields below are read
    // with their new values. A sample rate of 0 keeps the stored one.
    if (const auto* update = reading.update) {
        if (update->sampleRate != 0)
            bytes::storeBig(&header[kRateAt], update->sampleRate);
        bytes::storeBig(&header[kDataSizeAt], uint32_t(field(kDataSizeAt)) + uint32_t(update->addedBytes));
        reading.file.Write(header.data(), 0, kHeaderSize);
    }

    info.dataOffset = kHeaderSize;
    info.sampleRate = field(kRateAt);
    info.bitDepth = int8_t(header[kBitsAt]);
    // A depth byte of 128 or more is negative as int8_t and is refused together with 0.
    if (info.bitDepth < 1 || info.sampleRate < 1)
        return kNoAudioData;
    info.numFrames = framesInBytes(info, info.fileSize - kHeaderSize);
    // The stated size can only lower the count that fits in the file. At 2 bytes per frame, 20000
    // bytes after the header and 16000 stated give 8000 frames.
    if (const auto stated = framesInBytes(info, field(kDataSizeAt)); stated > 0)
        info.numFrames = std::min(info.numFrames, stated);

    // The loop points are stored as byte counts, so they are converted to frames before they are
    // compared with numFrames.
    const auto start = framesInBytes(info, field(kLoopStartAt));
    const auto end = framesInBytes(info, field(kLoopEndAt));
    const bool loops = header[kLoopModeAt] == 1 || header[kLoopModeAt] == 2;
    if (loops && start >= 0 && start < end && end <= info.numFrames) {
        info.loopStart = start;
        info.loopLength = end - start;
    }
    return info.numFrames;
}

bool describesSoundDesigner2(const ResourceFork& fork) { return firstDigit(fork, kSampleSizeID) != 0; }

void ReadSoundDesigner2Info(AudioFileReading& reading, const ResourceFork& fork)
{
    auto& info = reading.info;
    info.dataFormat = fourCC("NONE");
    // The digit is a number of bytes: '2' gives 16 bits, and the largest, '8', gives 64, which
    // still fits int8_t.
    if (const auto sampleBytes = firstDigit(fork, kSampleSizeID)) {
        info.bitDepth = int8_t(8 * sampleBytes);
        info.numChannels = int8_t(std::max(firstDigit(fork, kChannelsID), 1));
        info.numFrames = framesInBytes(info, info.fileSize);
    } else if (const auto channels = firstDigit(fork, kChannelsID)) {
        info.numChannels = int8_t(channels);
        info.numFrames /= channels;
    }
    if (const auto rate = textResource(fork, kSampleRateID))
        info.sampleRate = leadingNumber(*rate) > 0 ? leadingNumber(*rate) : kDefaultRate;
    if (const auto key = leadingNumber(textResource(fork, kRootKeyID).value_or("")); key >= 1 && key <= 127)
        info.rootKey = uint8_t(key);
    // The loop is checked against numFrames, so this has to come after the frame count is settled
    // above.
    readLoopResource(info, fork);
    ReadMarkerResource(reading, fork);
    ReadRegionResource(reading, fork);
}
