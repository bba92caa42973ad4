// The metadata of a CAF file. Counts in a chunk are limited to what the chunk can contain.
#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"

#include "kxfiles/Source/XStream/Files/InfoDictionary.h"
#include "kxfiles/Source/XStream/Formats/CAFStringTable.h"
#include "platform/base/LargestSizes.h"

using bytes::fourCC;
namespace info = xstream::info;

namespace {

constexpr uint32_t kMarkerChunk = fourCC("mark");
constexpr uint32_t kRegionChunk = fourCC("regn");
constexpr uint32_t kStringChunk = fourCC("strg");
constexpr uint32_t kInfoChunk = fourCC("info");

// Type, position, ID, SMPTE time and channel take 4 + 8 + 4 + 8 + 4 bytes.
constexpr size_t kMarkerSize = 28;
// The ID, the flags and the number of markers, 4 bytes each. The markers themselves follow.
constexpr size_t kRegionHeaderSize = 12;

// Reads a count, then that many markers.
std::vector<XStreamMarker> GetMarkers(ByteReader& reader, const CAFStringTable& names)
{
    std::vector<XStreamMarker> markers;
    // The loop ends when the count is used up or no complete marker is left. With 100 bytes left
    // and a count of 1000, it reads 3 markers and leaves 16 bytes.
    for (auto count = std::min(reader.read<uint32_t>(), largest::markersInSound);
         count > 0 && reader.left() >= kMarkerSize; --count) {
        auto& marker = markers.emplace_back();
        marker.type = reader.read<uint32_t>();
        marker.framePosition = reader.read<double>();
        marker.markerID = reader.read<int32_t>();
        std::ranges::copy(reader.readBytes(marker.smpteTime.size()), marker.smpteTime.begin());
        // The file has 32 bits for the channel, of which the lower 16 are kept.
        marker.channel = uint16_t(reader.read<uint32_t>());
        // The marker itself contains no name. The ID is the key to the table from the string
        // chunk.
        marker.name = names.GetString(uint32_t(marker.markerID));
    }
    return markers;
}

std::vector<XStreamRegion> GetRegions(ByteReader& reader, const CAFStringTable& names)
{
    std::vector<XStreamRegion> regions;
    // The test covers the number of markers too, which GetMarkers() reads as the last part of the
    // region's header.
    for (auto count = reader.read<uint32_t>(); count > 0 && reader.left() >= kRegionHeaderSize; --count) {
        auto& region = regions.emplace_back();
        region.regionID = reader.read<uint32_t>();
        region.name = names.GetString(region.regionID);
        region.flags = reader.read<uint32_t>();
        // The markers come from the same reader, so the next region starts where these stop.
        region.markers = GetMarkers(reader, names);
    }
    return regions;
}

// The order and widths of the fields must match GetMarkers(). The names only go into the table
// here, and StoreList() writes that as a chunk of its own.
void writeMarkers(ByteWriter& writer, std::span<const XStreamMarker> markers, CAFStringTable& names)
{
    writer.write<uint32_t>(uint32_t(markers.size()));
    for (const auto& marker : markers) {
        writer.write<uint32_t>(marker.type);
        writer.write<double>(marker.framePosition);
        writer.write<int32_t>(marker.markerID);
        writer.writeBytes(marker.smpteTime);
        writer.write<uint32_t>(marker.channel);
        names.SetString(uint32_t(marker.markerID), marker.name);
    }
}

void writeRegions(ByteWriter& writer, std::span<const XStreamRegion> regions, CAFStringTable& names)
{
    writer.write<uint32_t>(uint32_t(regions.size()));
    for (const auto& region : regions) {
        writer.write<uint32_t>(region.regionID);
        writer.write<uint32_t>(region.flags);
        // Regions and markers use one table, with their IDs as keys, so an ID that occurs in both
        // stands for one name.
        names.SetString(region.regionID, region.name);
        writeMarkers(writer, region.markers, names);
    }
}

// Takes a text and its terminating zero off the front of `data`.
std::string takeText(std::span<const uint8_t>& data)
{
    const auto text = data.first(info::untilZero(data).size());
    // Text without a terminating zero reaches to the end of the data, and the minimum keeps the
    // step inside it: for 3 bytes without a zero it skips 3, not 4. Nothing is left then, which
    // ends the caller's loop.
    data = data.subspan(std::min(text.size() + 1, data.size()));
    return info::legacyText(text);
}

}  // namespace

// ---- Markers and regions. If their names cannot be read, they have none.

OSStatus CAFAudioFile::LoadStringTable(CAFStringTable& table)
{
    std::vector<uint8_t> content;
    // After a failure the table stays as it was. LoadList() goes on without names, while
    // StoreList() gives up.
    const OSStatus status = ReadOptionalChunk(kStringChunk, content);
    if (status == 0)
        table.Load(content);
    return status;
}

// Both lists start with the type of their times.
OSStatus CAFAudioFile::LoadList(
    uint32_t type, uint32_t& smpteTimeType, const std::function<void(ByteReader&, const CAFStringTable&)>& load)
{
    std::vector<uint8_t> content;
    if (const OSStatus status = ReadOptionalChunk(type, content))
        return status;
    CAFStringTable names;
    LoadStringTable(names);
    ByteReader reader(content);
    smpteTimeType = reader.read<uint32_t>();
    load(reader, names);
    return 0;
}

OSStatus CAFAudioFile::StoreList(
    uint32_t type, uint32_t smpteTimeType, const std::function<void(ByteWriter&, CAFStringTable&)>& store)
{
    CAFStringTable names;
    // The string chunk is replaced as a whole below, so the names already in it are loaded first.
    // Otherwise storing the markers would lose the names of the regions, and the other way round.
    if (const OSStatus status = LoadStringTable(names))
        return status;
    ByteWriter content;
    content.write<uint32_t>(smpteTimeType);
    store(content, names);
    // The names are stored before the list. If that fails, the list in the file is left as it was.
    const OSStatus status = SetChunk(kStringChunk, names.Build());
    return status != 0 ? status : SetChunk(type, content.data());
}

OSStatus CAFAudioFile::GetMarkerListInfo(XStreamPropertyInfo& info)
{
    info = InfoOfListChunk(kMarkerChunk);
    return 0;
}

OSStatus CAFAudioFile::GetMarkerList(XStreamMarkerList& list)
{
    return LoadList(kMarkerChunk, list.smpteTimeType,
        [&](ByteReader& reader, const CAFStringTable& names) { list.markers = GetMarkers(reader, names); });
}

OSStatus CAFAudioFile::SetMarkerList(const XStreamMarkerList& list)
{
    return StoreList(kMarkerChunk, list.smpteTimeType,
        [&](ByteWriter& writer, CAFStringTable& names) { writeMarkers(writer, list.markers, names); });
}

OSStatus CAFAudioFile::GetRegionListInfo(XStreamPropertyInfo& info)
{
    info = InfoOfListChunk(kRegionChunk);
    return 0;
}

OSStatus CAFAudioFile::GetRegionList(XStreamRegionList& list)
{
    return LoadList(kRegionChunk, list.smpteTimeType,
        [&](ByteReader& reader, const CAFStringTable& names) { list.regions = GetRegions(reader, names); });
}

OSStatus CAFAudioFile::SetRegionList(const XStreamRegionList& list)
{
    return StoreList(kRegionChunk, list.smpteTimeType,
        [&](ByteWriter& writer, CAFStringTable& names) { writeRegions(writer, list.regions, names); });
}

// ---- Information: a count, and so many pairs of a key and a text

OSStatus CAFAudioFile::GetInfoDictionaryInfo(XStreamPropertyInfo& info)
{
    info = {sizeof(CADictionary*), true};
    return 0;
}

OSStatus CAFAudioFile::GetInfoDictionary(CADictionary& dictionary)
{
    // Without a readable chunk, the dictionary still gets the duration and the call succeeds.
    if (std::vector<uint8_t> content; ReadChunk(kInfoChunk, 0, content) == 0) {
        ByteReader reader(content);
        auto count = reader.read<uint32_t>();
        // The count may promise more pairs than the chunk holds, so the loop also ends when the
        // bytes run out.
        for (auto pairs = reader.readBytes(reader.left()); count > 0 && !pairs.empty(); --count) {
            // The key must be taken first, as each call moves `pairs` on. The two initializers are
            // evaluated from left to right.
            const auto key = takeText(pairs), text = takeText(pairs);
            // A pair without a key is dropped, but its text has been taken already, so the next
            // pair still starts in the right place.
            if (!key.empty())
                info::SetText(dictionary, key, text);
        }
    }
    AddDuration(dictionary, double(validFrameCount()));
    return 0;
}

// Skips values that are not text.
OSStatus CAFAudioFile::SetInfoDictionary(const CADictionary& dictionary)
{
    ByteWriter content;
    uint32_t count = 0;
    // Reserves the place of the count, which is known only after the values that are not text have
    // been skipped.
    content.write<uint32_t>(count);
    for (const auto& [key, value] : dictionary.GetKeysAndValues()) {
        const auto* text = std::get_if<std::string>(&value);
        if (!text)
            continue;
        // The C strings end at the first zero. A zero inside a text would otherwise split it, and
        // the reader would take the rest for the next key.
        for (const char* part : {key.c_str(), text->c_str()}) {
            content.writeText(part);
            content.writeZeros(1);
        }
        // The count at the start is kept up to date with every pair, and stays 0 if there is no
        // text at all.
        content.overwrite<uint32_t>(0, ++count);
    }
    // The new chunk takes the place of the old one, so pairs that are missing from the dictionary
    // are gone from the file.
    return SetChunk(kInfoChunk, content.data());
}
