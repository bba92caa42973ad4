// What a CAF file holds beside its sound. Every count in a chunk is believed only as far as the chunk reaches.
#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"

#include "kxfiles/Source/XStream/Files/InfoDictionary.h"
#include "kxfiles/Source/XStream/Formats/CAFStringTable.h"

using bytes::fourCC;
namespace info = xstream::info;

namespace {

constexpr uint32_t kCookieChunk = fourCC("kuki");
constexpr uint32_t kLayoutChunk = fourCC("chan");
constexpr uint32_t kMarkerChunk = fourCC("mark");
constexpr uint32_t kRegionChunk = fourCC("regn");
constexpr uint32_t kStringChunk = fourCC("strg");
constexpr uint32_t kInfoChunk = fourCC("info");

constexpr size_t kMarkerSize = 28;
constexpr size_t kRegionHeaderSize = 12;

// A count, and so many markers.
std::vector<XStreamMarker> GetMarkers(ByteReader& reader, const CAFStringTable& names)
{
    std::vector<XStreamMarker> markers;
    for (auto count = reader.read<uint32_t>(); count > 0 && reader.left() >= kMarkerSize; --count) {
        auto& marker = markers.emplace_back();
        marker.type = reader.read<uint32_t>();
        marker.framePosition = reader.read<double>();
        marker.markerID = reader.read<int32_t>();
        std::ranges::copy(reader.readBytes(marker.smpteTime.size()), marker.smpteTime.begin());
        marker.channel = uint16_t(reader.read<uint32_t>());
        marker.name = names.GetString(uint32_t(marker.markerID));
    }
    return markers;
}

std::vector<XStreamRegion> GetRegions(ByteReader& reader, const CAFStringTable& names)
{
    std::vector<XStreamRegion> regions;
    for (auto count = reader.read<uint32_t>(); count > 0 && reader.left() >= kRegionHeaderSize; --count) {
        auto& region = regions.emplace_back();
        region.regionID = reader.read<uint32_t>();
        region.name = names.GetString(region.regionID);
        region.flags = reader.read<uint32_t>();
        region.markers = GetMarkers(reader, names);
    }
    return regions;
}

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

// Takes a text and its terminating zero off the front of `data`.
std::string takeText(std::span<const uint8_t>& data)
{
    const auto text = data.first(info::untilZero(data).size());
    data = data.subspan(std::min(text.size() + 1, data.size()));
    return info::legacyText(text);
}

}  // namespace

// ---- Cookie and layout

OSStatus CAFAudioFile::GetMagicCookieDataInfo(XStreamPropertyInfo& info)
{
    info = InfoOfChunk(kCookieChunk);
    return 0;
}

OSStatus CAFAudioFile::GetMagicCookieData(std::vector<uint8_t>& cookie) { return ReadChunk(kCookieChunk, 0, cookie); }

OSStatus CAFAudioFile::SetMagicCookieData(std::span<const uint8_t> cookie)
{
    return SetCookieChunk(kCookieChunk, cookie);
}

OSStatus CAFAudioFile::GetChannelLayoutInfo(XStreamPropertyInfo& info)
{
    info = InfoOfChunk(kLayoutChunk);
    return FindChunk(kLayoutChunk) ? 0 : kXStreamNoChunk;
}

OSStatus CAFAudioFile::GetChannelLayout(std::vector<uint8_t>& layout) { return GetLayoutChunk(kLayoutChunk, layout); }

OSStatus CAFAudioFile::SetChannelLayout(const CAChannelLayout& layout) { return SetLayoutChunk(kLayoutChunk, layout); }

// ---- Markers and regions. When their names cannot be read, they come without.

OSStatus CAFAudioFile::LoadStringTable(CAFStringTable& table)
{
    std::vector<uint8_t> content;
    const OSStatus status = ReadOptionalChunk(kStringChunk, content);
    if (status == 0)
        table.Load(content);
    return status;
}

OSStatus CAFAudioFile::GetMarkerListInfo(XStreamPropertyInfo& info)
{
    info = InfoOfListChunk(kMarkerChunk);
    return 0;
}

OSStatus CAFAudioFile::GetMarkerList(XStreamMarkerList& list)
{
    std::vector<uint8_t> content;
    if (const OSStatus status = ReadOptionalChunk(kMarkerChunk, content))
        return status;
    CAFStringTable names;
    LoadStringTable(names);
    ByteReader reader(content);
    list.smpteTimeType = reader.read<uint32_t>();
    list.markers = GetMarkers(reader, names);
    return 0;
}

OSStatus CAFAudioFile::SetMarkerList(const XStreamMarkerList& list)
{
    CAFStringTable names;
    if (const OSStatus status = LoadStringTable(names))
        return status;
    ByteWriter content;
    content.write<uint32_t>(list.smpteTimeType);
    writeMarkers(content, list.markers, names);
    const OSStatus status = SetChunk(kStringChunk, names.Build());
    return status != 0 ? status : SetChunk(kMarkerChunk, content.data());
}

OSStatus CAFAudioFile::GetRegionListInfo(XStreamPropertyInfo& info)
{
    info = InfoOfListChunk(kRegionChunk);
    return 0;
}

OSStatus CAFAudioFile::GetRegionList(XStreamRegionList& list)
{
    std::vector<uint8_t> content;
    if (const OSStatus status = ReadOptionalChunk(kRegionChunk, content))
        return status;
    CAFStringTable names;
    LoadStringTable(names);
    ByteReader reader(content);
    list.smpteTimeType = reader.read<uint32_t>();
    list.regions = GetRegions(reader, names);
    return 0;
}

OSStatus CAFAudioFile::SetRegionList(const XStreamRegionList& list)
{
    CAFStringTable names;
    if (const OSStatus status = LoadStringTable(names))
        return status;
    ByteWriter content;
    content.write<uint32_t>(list.smpteTimeType);
    content.write<uint32_t>(uint32_t(list.regions.size()));
    for (const auto& region : list.regions) {
        content.write<uint32_t>(region.regionID);
        content.write<uint32_t>(region.flags);
        names.SetString(region.regionID, region.name);
        writeMarkers(content, region.markers, names);
    }
    const OSStatus status = SetChunk(kStringChunk, names.Build());
    return status != 0 ? status : SetChunk(kRegionChunk, content.data());
}

// ---- Information: a count, and so many pairs of a key and a text

OSStatus CAFAudioFile::GetInfoDictionaryInfo(XStreamPropertyInfo& info)
{
    info = {sizeof(CADictionary*), true};
    return 0;
}

OSStatus CAFAudioFile::GetInfoDictionary(CADictionary& dictionary)
{
    if (std::vector<uint8_t> content; ReadChunk(kInfoChunk, 0, content) == 0) {
        ByteReader reader(content);
        auto count = reader.read<uint32_t>();
        for (auto pairs = reader.readBytes(reader.left()); count > 0 && !pairs.empty(); --count) {
            const auto key = takeText(pairs), text = takeText(pairs);
            if (!key.empty())
                info::SetText(dictionary, key, text);
        }
    }
    AddDuration(dictionary, double(validFrameCount()));
    return 0;
}

// Values that are no texts are left out.
OSStatus CAFAudioFile::SetInfoDictionary(const CADictionary& dictionary)
{
    ByteWriter content;
    uint32_t count = 0;
    content.write<uint32_t>(count);
    for (const auto& [key, value] : dictionary.GetKeysAndValues()) {
        const auto* text = std::get_if<std::string>(&value);
        if (!text)
            continue;
        for (const char* part : {key.c_str(), text->c_str()}) {
            content.writeText(part);
            content.writeZeros(1);
        }
        content.overwrite<uint32_t>(0, ++count);
    }
    return SetChunk(kInfoChunk, content.data());
}
