// The markers of a WAVE file, in its 'cue ' chunk with their names in the list 'adtl', and the texts of its list
// 'INFO'.
#include "kxfiles/Source/XStream/Formats/WAVEAudioFile.h"

#include <cmath>
#include <map>

#include "kxfiles/Source/XStream/Files/InfoDictionary.h"
#include "kxfiles/Source/XStream/Utility/CAStreamFormat.h"
#include "platform/base/LargestSizes.h"

using bytes::fourCC;
namespace info = xstream::info;

namespace {

constexpr uint32_t kCueChunk = fourCC("cue ");
constexpr uint32_t kListChunk = fourCC("LIST");
constexpr uint32_t kLabelList = fourCC("adtl");
// Six fields of 4 bytes, as makeCueChunk() writes them.
constexpr size_t kCuePointSize = 24;
// SetMarkerList() leaves out longer names instead of cutting them.
constexpr size_t kLongestLabel = 1023;

// A view into the list it was parsed from, whose buffer must outlive it.
struct SubChunk {
    // The cue point of a label or a note; else nullopt.
    std::optional<int32_t> namedCue() const
    {
        // The content starts with the cue point's number, so a shorter one cannot name any.
        const bool isName = (type == fourCC("labl") || type == fourCC("note")) && content.size() >= sizeof(int32_t);
        return isName ? std::optional(bytes::loadLittle<int32_t>(content.data())) : std::nullopt;
    }

    uint32_t type = 0;
    std::span<const uint8_t> content;
};

// Only complete chunks. Some writers omit the pad byte, others add one too many.
std::vector<SubChunk> subChunksOf(std::span<const uint8_t> list)
{
    std::vector<SubChunk> chunks;
    // The loop ends when a read fails, which happens at the regular end of the list as well as in
    // a truncated chunk.
    for (ByteReader reader(list, ByteOrder::Little);;) {
        const auto type = reader.readBytes(sizeof(uint32_t));
        const auto content = reader.readBytes(reader.read<uint32_t>());
        if (reader.failed())
            return chunks;
        chunks.push_back({bytes::loadBig<uint32_t>(type.data()), content});
        // Goes by the value of the next byte and not by the size being odd, since a type code does
        // not begin with 0. That covers a missing pad byte as well as a surplus one.
        if (reader.left() > 0 && list[reader.position()] == 0)
            reader.skip(1);
    }
}

void writeSubChunk(ByteWriter& list, const SubChunk& chunk)
{
    list.writeText(CAFourCharacters(chunk.type));
    list.write<uint32_t>(uint32_t(chunk.content.size()));
    list.writeBytes(chunk.content);
    // The pad byte is not part of the stored size: a content of 5 bytes is stored with size 5 and
    // takes up 6.
    list.writeZeros(chunk.content.size() % 2);
}

// The list with these labels first, in place of the labels and notes of the same cue points.
std::vector<uint8_t> SetLabels(std::span<const uint8_t> oldList, const std::map<int32_t, std::string_view>& labels)
{
    ByteWriter list(ByteOrder::Little);
    for (const auto& [cueID, text] : labels) {
        ByteWriter label(ByteOrder::Little);
        label.write<int32_t>(cueID);
        label.writeText(text);
        // Ends the text with a zero and makes its length even: "abc" gets one zero, "ab" gets two.
        // The chunk then needs no pad byte.
        label.writeZeros(2 - text.size() % 2);
        writeSubChunk(list, {fourCC("labl"), label.data()});
    }
    // Chunks of other kinds, and names of cue points that are not in the map, are carried over.
    for (const auto& chunk : subChunksOf(oldList))
        if (const auto cueID = chunk.namedCue(); !cueID || !labels.contains(*cueID))
            writeSubChunk(list, chunk);
    return list.takeData();
}

std::vector<uint8_t> makeCueChunk(std::span<const XStreamMarker> markers)
{
    ByteWriter chunk(ByteOrder::Little);
    chunk.write<uint32_t>(uint32_t(markers.size()));
    for (const auto& marker : markers) {
        // Limits the position first, as converting a double outside the range of the integer is
        // undefined. A position that is not a number becomes INT32_MIN.
        const auto frame = int32_t(std::fmin(std::fmax(marker.framePosition, INT32_MIN), INT32_MAX));
        chunk.write<int32_t>(marker.markerID);
        chunk.write<int32_t>(frame);
        chunk.writeText("data");
        chunk.writeZeros(2 * sizeof(uint32_t));  // where the chunk and the block start
        // The position is stored twice; GetMarkerList() reads this second one.
        chunk.write<int32_t>(frame);
    }
    return chunk.takeData();
}

}  // namespace

// Counts only 'LIST' chunks, as FindChunk() and ReplaceChunk() are given a number among chunks of
// the same ID. With an 'INFO' list before an 'adtl' list, 'adtl' gives 1 and an absent type gives
// 2.
uint32_t WAVEAudioFile::FindListChunk(uint32_t listType)
{
    uint32_t index = 0;
    for (const auto& chunk : Chunks()) {
        if (chunk.id != kListChunk)
            continue;
        uint8_t type[sizeof listType];
        // A list that is too short or cannot be read does not match, but still counts, or the
        // numbers of later lists would be wrong.
        if (ContentSize(chunk) >= std::ssize(type) && DataSource()->ReadExactly(ContentOffset(chunk), type) == 0
            && bytes::loadBig<uint32_t>(type) == listType)
            break;
        ++index;
    }
    return index;
}

OSStatus WAVEAudioFile::ReadListChunk(uint32_t listType, std::vector<uint8_t>& content)
{
    const auto* chunk = FindChunk(kListChunk, FindListChunk(listType));
    constexpr int64_t kTypeSize = sizeof listType;
    // FindListChunk() only matches chunks that hold at least the type, so the size cannot become
    // negative. A missing list is a success that leaves the content as it was.
    return chunk ? DataSource()->ReadBlock(ContentOffset(*chunk) + kTypeSize, ContentSize(*chunk) - kTypeSize, content)
                 : 0;
}

OSStatus WAVEAudioFile::WriteListChunk(uint32_t listType, std::span<const uint8_t> content)
{
    ByteWriter list;
    list.write<uint32_t>(listType);
    list.writeBytes(content);
    return ReplaceChunk(kListChunk, FindListChunk(listType), list.data());
}

OSStatus WAVEAudioFile::GetMarkerListInfo(XStreamPropertyInfo& info)
{
    info = InfoOfListChunk(kCueChunk);
    return 0;
}

OSStatus WAVEAudioFile::GetMarkerList(XStreamMarkerList& list)
{
    std::vector<uint8_t> cues, labels;
    if (const OSStatus status = ReadOptionalChunk(kCueChunk, cues))
        return status;
    if (const OSStatus status = ReadListChunk(kLabelList, labels))
        return status;
    std::map<int32_t, std::span<const uint8_t>> names;
    // The first label or note of a cue point wins. The names are views into the labels buffer,
    // which has to stay alive until the markers are made.
    for (const auto& chunk : subChunksOf(labels))
        if (const auto cueID = chunk.namedCue())
            names.try_emplace(*cueID, chunk.content.subspan(sizeof *cueID));

    ByteReader reader(cues, ByteOrder::Little);
    // The count comes from the file, so the bytes that are left limit it too: a count of 1000 with
    // 48 bytes left gives two markers.
    for (auto count = std::min(reader.read<uint32_t>(), largest::markersInSound);
         count > 0 && reader.left() >= kCuePointSize; --count) {
        auto& marker = list.markers.emplace_back();
        marker.markerID = reader.read<int32_t>();
        // Skips the 16 bytes between the number and the last field.
        reader.skip(kCuePointSize - 2 * sizeof(int32_t));
        marker.framePosition = reader.read<int32_t>();
        if (const auto name = names.find(marker.markerID); name != names.end())
            marker.name = info::markerName(name->second, "WINDOWS-1252");
    }
    return 0;
}

OSStatus WAVEAudioFile::SetMarkerList(const XStreamMarkerList& list)
{
    // Read before anything is written, so that a failure here leaves the markers in the file
    // unchanged.
    std::vector<uint8_t> oldLabels;
    if (const OSStatus status = ReadListChunk(kLabelList, oldLabels))
        return status;
    if (const OSStatus status = SetChunk(kCueChunk, makeCueChunk(list.markers)))
        return status;
    std::map<int32_t, std::string_view> labels;
    // If several markers share a number, the last name is kept.
    for (const auto& marker : list.markers)
        if (marker.name && marker.name->size() <= kLongestLabel)
            labels[marker.markerID] = *marker.name;
    // Without any name to store, the label list is not touched.
    return labels.empty() ? 0 : WriteListChunk(kLabelList, SetLabels(oldLabels, labels));
}

OSStatus WAVEAudioFile::GetInfoDictionary(CADictionary& dictionary)
{
    AddDuration(dictionary, double(GetNumPackets()) * m_dataFormat.framesPerPacket);
    std::vector<uint8_t> list;
    // The texts are optional, so a list that cannot be read still leaves the duration as a valid
    // result.
    if (ReadListChunk(fourCC("INFO"), list) != 0)
        return 0;
    const auto chunks = subChunksOf(list);
    for (const auto& [type, key] :
        {std::pair(fourCC("ICOP"), info::kCopyright), std::pair(fourCC("INAM"), info::kTitle)})
        if (const auto chunk = std::ranges::find(chunks, type, &SubChunk::type); chunk != chunks.end())
            info::SetText(dictionary, key, info::legacyText(chunk->content));
    return 0;
}
