/*
 * Turns values that audio files store into fields of AudioFileInfo and records in the caller's
 * buffer. The readers of the formats pass their AudioFileReading along: the functions for regions,
 * markers and tempo events count in it what they find, and its WantedList decides what is copied.
 * Regions are cut to info.numFrames, which must therefore be set before them. Channel layouts go
 * through a ChannelIDCollector, which fills the list of channel IDs and looks up the bus format
 * for the set.
 */
#include "kxfiles/Source/Readers/AudioFileReading.h"

#include <array>
#include <charconv>
#include <cmath>
#include <limits>

#include "frameworks/KxCore/core/ChannelLayout.h"

namespace {

// Higher bits of a bitmap are ignored.
constexpr int kNumBitmapBits = 18;

// 16 bytes that are skipped, five 64-bit numbers, a length byte and 31 bytes of name: 16 + 40 + 1
// + 31 = 88.
constexpr size_t kStoredRegionSize = 88;
constexpr size_t kStoredNameSize = 31;

StoredRegion storedRegion(std::span<const uint8_t> record, ByteOrder order)
{
    ByteReader reader(record, order);
    reader.skip(16);
    StoredRegion region;
    region.start = reader.read<int64_t>();
    region.end = reader.read<int64_t>();
    region.sync = reader.read<int64_t>();
    region.sourceTimestamp = reader.read<int64_t>();
    region.timestamp = reader.read<int64_t>();
    // The length byte can claim up to 255, but the name must not reach past the record. The name
    // is a view into the record, so the record must stay unchanged until takeRegion() has copied
    // it.
    const size_t nameLength = std::min<size_t>(reader.read<uint8_t>(), kStoredNameSize);
    region.name = textOf(reader.readBytes(nameLength));
    return region;
}

// Stores the channel IDs one after another and collects them as a set.
class ChannelIDCollector {
public:
    explicit ChannelIDCollector(int32_t channelIDs[8]) : m_channelIDs(channelIDs)
    {
        std::fill_n(m_channelIDs, 8, int32_t(kChannelNone));
    }

    void add(int32_t channelID)
    {
        // Channels after the eighth get no entry but still count for the bus format.
        if (m_count < 8)
            m_channelIDs[m_count++] = channelID;
        // The ID is used as a bit number, so it must be below 32. A channel without a speaker
        // keeps its entry in the list but adds nothing to the set.
        if (channelID != kChannelNone)
            m_mask |= 1U << channelID;
    }

    // If a file has side speakers but no surround speakers, uses them as the surround speakers of the bus formats.
    TAudioBusFormat busFormat()
    {
        constexpr uint32_t kSides = 1 << kChannelLeftSide | 1 << kChannelRightSide;
        constexpr uint32_t kSurrounds = 1 << kChannelLeftSurround | 1 << kChannelRightSurround;
        const auto format = busFormatForMask(m_mask);
        if (format != kBusUnknown || (m_mask & kSides) != kSides || (m_mask & kSurrounds) != 0)
            return format;
        // The list must name the same speakers as the set that is looked up. It stays changed even
        // if that set is unknown too.
        std::replace(m_channelIDs, m_channelIDs + 8, int32_t(kChannelLeftSide), int32_t(kChannelLeftSurround));
        std::replace(m_channelIDs, m_channelIDs + 8, int32_t(kChannelRightSide), int32_t(kChannelRightSurround));
        return busFormatForMask((m_mask & ~kSides) | kSurrounds);
    }

private:
    int32_t* m_channelIDs;
    int m_count = 0;
    uint32_t m_mask = 0;
};

}  // namespace

int32_t framesInBytes(const AudioFileInfo& info, int64_t numBytes)
{
    // Widths are rounded up to whole bytes: 12 bits take 2 bytes, 20 bits take 3.
    const int bytesPerSample = (info.bitDepth + 7) / 8;
    if (bytesPerSample <= 0 || info.numChannels <= 0)
        return 0;
    // An incomplete frame at the end is dropped: 1001 bytes of 24-bit stereo are 333 samples, or
    // 166 frames.
    const int64_t frames = numBytes / bytesPerSample / info.numChannels;
    return int32_t(std::min<int64_t>(frames, std::numeric_limits<int32_t>::max()));
}

void takeEmbeddedData(AudioFileReading& reading, eGetDataType type, int64_t offset, int64_t size, int64_t& infoOffset,
                      int32_t& infoSize)
{
    infoOffset = offset;
    infoSize = int32_t(std::min<int64_t>(size, std::numeric_limits<int32_t>::max()));
    if (!reading.wanted.is(type))
        return;
    const auto buffer = reading.wanted.bytes();
    // From here on the size is that of the copy, which may be shorter than the data in the file,
    // and 0 if reading fails.
    infoSize = int32_t(std::min<size_t>(size_t(infoSize), buffer.size()));
    if (reading.file.Read(buffer.data(), offset, infoSize) != kFileOk)
        infoSize = 0;
}

void takeRecordedPitch(AudioFileInfo& info, double note)
{
    // Halves go down: 60.3 gives key 60 and tuning -30, 60.5 gives 60 and -50, 60.75 gives 61 and
    // +25.
    const double nearest = std::ceil(note - 0.5);
    info.rootKey = uint8_t(int64_t(nearest));
    info.fineTune = int8_t(std::lround((nearest - note) * 100));
}

void readTransients(AudioFileReading& reading, const TransientTable& table)
{
    auto& info = reading.info;
    const auto count = int32_t(std::min<int64_t>(table.count, std::numeric_limits<int32_t>::max()));
    // Without a wanted list this is the number the table states. Otherwise it is replaced below by
    // the number that was copied.
    info.numTransients = count;
    if (!reading.wanted.is(eGetTransients))
        return;

    const int32_t room = reading.wanted.room(sizeof(uint32_t));
    // Entries behind the last transient are then 0.
    if (count < room)
        std::ranges::fill(reading.wanted.bytes(), uint8_t(0));
    int32_t stored = 0;
    // A record is read whole, so table.recordSize must be at most 32, and the four bytes at
    // positionAt must lie within it.
    std::array<uint8_t, 32> record;
    for (int64_t at = table.offset; stored < std::min(count, room); ++stored, at += table.recordSize) {
        if (reading.file.Read(record.data(), at, table.recordSize) != kFileOk)
            break;
        if (table.beginsWithKind && bytes::load<uint16_t>(record.data(), table.order) != 1)
            break;
        reading.wanted.put(eGetTransients, stored,
                           bytes::load<uint32_t>(record.data() + table.positionAt, table.order));
    }
    info.numTransients = stored;
}

void takeRegion(AudioFileReading& reading, const StoredRegion& stored)
{
    auto& info = reading.info;
    // With 1000 frames, a region from 800 to 1200 gets the length 200. One that starts at 1000 or
    // later is dropped and not counted.
    const int64_t end = std::min<int64_t>(stored.end, info.numFrames);
    if (stored.start < 0 || stored.start >= end)
        return;
    // Counted before the test for room, so the total can exceed the number of records copied.
    const int32_t index = reading.regionsFound++;
    if (!reading.wanted.is(eGetRegions) || index >= reading.wanted.room(sizeof(AudioFileRegion)))
        return;

    AudioFileRegion region;
    region.start = int32_t(stored.start);
    region.length = int32_t(end - stored.start);
    // Clamping needs start <= end, which the test above ensures. A sync point outside the region
    // moves to its nearer edge.
    region.syncOffset = int32_t(std::clamp(stored.sync, stored.start, end) - stored.start);
    const int64_t sourceTimestamp = std::max<int64_t>(stored.sourceTimestamp, 0);
    region.sourceTimestamp = sourceTimestamp;
    region.timestamp = stored.timestamp > 0 ? stored.timestamp : sourceTimestamp;
    copyText(region.name, stored.name);
    reading.wanted.put(eGetRegions, index, region);
    // Stored regions are never empty, so a length of 0 means that this is the first one.
    if (info.regionLength == 0) {
        info.regionStart = region.start;
        info.regionLength = region.length;
    }
}

void ReadRegionChunk(AudioFileReading& reading, int64_t dataPosition, uint32_t size, ByteOrder order)
{
    std::array<uint8_t, kStoredRegionSize> record;
    if (reading.file.Read(record.data(), dataPosition, 4) != kFileOk)
        return;
    const int64_t count = bytes::load<int32_t>(record.data(), order);
    // The size must match exactly, 4 + 2 * 88 = 180 bytes for two regions, or the whole chunk is
    // ignored. The 64-bit count keeps the product from overflowing.
    if (count < 1 || 4 + count * int64_t(kStoredRegionSize) != size)
        return;
    int64_t at = dataPosition + 4;
    for (int64_t i = 0; i < count; ++i, at += int64_t(kStoredRegionSize)) {
        if (reading.file.Read(record.data(), at, int32_t(record.size())) != kFileOk)
            return;
        takeRegion(reading, storedRegion(record, order));
    }
}

// Call this before takeMarker(), which accepts any text.
bool takeTempoOrSignature(AudioFileReading& reading, int32_t position, std::string_view text)
{
    if (text.starts_with("Time Signature: ") || text.starts_with("Key Signature: "))
        return true;
    if (!removePrefix(text, "Tempo: "))
        return false;
    AudioFileTempoEvent event;
    event.position = position;
    event.tempo = tempoValue(text);
    // The first valid tempo becomes that of the file. "Tempo: 1200" is out of range, so it adds an
    // event with tempo 0 and leaves this field to a later one.
    if (reading.info.tempo == 0)
        reading.info.tempo = event.tempo;
    reading.wanted.put(eGetTempoEvents, reading.tempoEventsFound++, event);
    return true;
}

void takeMarker(AudioFileReading& reading, int32_t position, std::string_view text)
{
    AudioFileMarker marker;
    marker.position = position;
    copyText(marker.text, text);
    reading.wanted.put(eGetMarkers, reading.markersFound++, marker);
}

bool removePrefix(std::string_view& text, std::string_view prefix)
{
    if (!text.starts_with(prefix))
        return false;
    text.remove_prefix(prefix.size());
    return true;
}

double decimalValue(std::string_view text)
{
    // In a text of blanks nothing is found, and the minimum then removes the whole text.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    double value = 0;
    // Unlike strtod(), this ignores the locale, so the decimal separator is always a point.
    // Without a number the value stays 0.
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

double tempoValue(std::string_view text)
{
    const double tempo = decimalValue(text);
    return tempo >= 5 && tempo <= 999 ? tempo : 0;
}

int32_t leadingNumber(std::string_view text)
{
    int32_t value = 0;
    // Blanks are not skipped here, unlike in decimalValue(). "12abc" gives 12, and "-5" becomes 0
    // below.
    std::from_chars(text.data(), text.data() + text.size(), value);
    return std::max(value, 0);
}

TAudioBusFormat busFormatFromBitmap(uint32_t bitmap, int32_t channelIDs[8])
{
    ChannelIDCollector collector(channelIDs);
    // The channel IDs are listed in the order of the bits, lowest first.
    for (int bit = 0; bit < kNumBitmapBits; ++bit) {
        if (bitmap & (1U << bit))
            collector.add(channelIDForBitmapBit(bit));
    }
    return collector.busFormat();
}

TAudioBusFormat BusFormatFromChannelLayout(std::span<const uint8_t> layout, int32_t channelIDs[8])
{
    constexpr size_t kDescriptionSize = 20;
    ByteReader reader(layout);
    const auto tag = reader.read<uint32_t>();
    const auto bitmap = reader.read<uint32_t>();
    auto numDescriptions = reader.read<uint32_t>();
    // The tag decides which part of the layout counts: the bitmap, the descriptions, or the tag
    // itself as the name of a fixed layout.
    if (tag == kLayoutUseBitmap)
        return busFormatFromBitmap(bitmap, channelIDs);
    if (tag != kLayoutUseDescriptions)
        return FindFormatForAudioChannelLayoutTag(tag, channelIDs);

    ChannelIDCollector collector(channelIDs);
    // Stops at the end of the data if the stated number is too high. Of the 20 bytes of a
    // description only the label in the first four is used.
    for (; numDescriptions > 0 && reader.left() >= kDescriptionSize; --numDescriptions) {
        collector.add(channelIDForLabel(reader.read<uint32_t>()));
        reader.skip(kDescriptionSize - sizeof(uint32_t));
    }
    return collector.busFormat();
}
