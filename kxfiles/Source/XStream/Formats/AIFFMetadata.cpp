// The markers and the texts of an AIFF file.
#include "kxfiles/Source/XStream/Formats/AIFFAudioFile.h"

#include <cmath>

#include "kxfiles/Source/XStream/Files/ID3Tags.h"

using bytes::fourCC;
namespace info = xstream::info;

namespace {

constexpr uint32_t kMarkerChunk = fourCC("MARK");

// The text of the first comment of a 'COMT' chunk, unless that belongs to a marker.
std::string firstComment(std::span<const uint8_t> chunk)
{
    ByteReader reader(chunk);
    // The comments follow each other without an index, and only the first is looked at, so the
    // count merely tells whether there is one.
    const auto numComments = reader.read<uint16_t>();
    reader.skip(sizeof(uint32_t));  // time
    const auto markerID = reader.read<uint16_t>();
    const auto text = reader.readBytes(reader.read<uint16_t>());
    // An ID other than 0 ties the comment to one marker, so it does not describe the whole file.
    return numComments > 0 && markerID == 0 ? info::legacyText(text) : "";
}

}  // namespace

OSStatus AIFFAudioFile::GetMarkerListInfo(XStreamPropertyInfo& info)
{
    info = InfoOfListChunk(kMarkerChunk);
    return 0;
}

OSStatus AIFFAudioFile::GetMarkerList(XStreamMarkerList& list)
{
    std::vector<uint8_t> content;
    if (const OSStatus status = ReadOptionalChunk(kMarkerChunk, content))
        return status;
    ByteReader reader(content);
    for (auto count = reader.read<uint16_t>(); count > 0; --count) {
        const auto id = reader.read<int16_t>();
        const auto position = reader.read<uint32_t>();
        const auto name = reader.readBytes(reader.read<uint8_t>());
        // This check comes before the marker is added, so one that the chunk cuts off is dropped.
        // The complete markers before it are kept, and the call still succeeds.
        if (reader.failed())
            break;
        list.markers.push_back({.framePosition = double(position), .name = info::markerName(name), .markerID = id});
        // Skips the pad byte that writePascalString() adds: a name of 4 bytes and its length make
        // 5, so one more follows. As this comes after the check, the last marker may lack its pad
        // byte.
        reader.skip(1 - name.size() % 2);
    }
    return 0;
}

OSStatus AIFFAudioFile::SetMarkerList(const XStreamMarkerList& list)
{
    // The count is stored in 16 bits, where 65536 would become 0.
    if (list.markers.size() > UINT16_MAX)
        return kXStreamTooLarge;
    ByteWriter content;
    content.write<uint16_t>(uint16_t(list.markers.size()));
    for (const auto& marker : list.markers) {
        content.write<uint16_t>(uint16_t(marker.markerID));
        // Rounds to the nearest frame, so 99.6 becomes 100, and limits the result to what 32 bits
        // can hold. Negative positions and NaN become 0, as fmax() prefers the number to a NaN.
        // Without the limits the conversion would be undefined.
        content.write<uint32_t>(uint32_t(std::fmin(std::fmax(marker.framePosition + 0.5, 0), UINT32_MAX)));
        // A missing name, or one too long for the length byte, is replaced as a whole instead of
        // being shortened.
        writePascalString(content, marker.name && marker.name->size() <= UINT8_MAX ? *marker.name : "?");
    }
    return SetChunk(kMarkerChunk, content.data());
}

OSStatus AIFFAudioFile::GetInfoDictionary(CADictionary& dictionary)
{
    // Returns the content of the first chunk of this type that is not empty. A missing or
    // unreadable chunk gives empty content, so one damaged text does not keep the others from
    // being returned.
    const auto contentOf = [this](const char(&type)[5]) {
        std::vector<uint8_t> content;
        const auto chunk = std::ranges::find_if(
            Chunks(), [&](auto& entry) { return entry.id == fourCC(type) && ContentSize(entry) > 0; });
        if (chunk == Chunks().end()
            || DataSource()->ReadBlock(ContentOffset(*chunk), ContentSize(*chunk), content) != 0)
            content.clear();
        return content;
    };
    AddDuration(dictionary, double(GetNumPackets()) * m_dataFormat.framesPerPacket);
    info::SetText(dictionary, info::kTitle, info::legacyText(contentOf("NAME")));
    info::SetText(dictionary, info::kArtist, info::legacyText(contentOf("AUTH")));
    info::SetText(dictionary, info::kCopyright, info::legacyText(contentOf("(c) ")));
    info::AppendComment(dictionary, info::legacyText(contentOf("ANNO")));
    info::AppendComment(dictionary, firstComment(contentOf("COMT")));
    // Each ID3 chunk is read, after the file's own text chunks. The results are ignored, so a
    // damaged tag does not make the call fail.
    for (const auto& chunk : Chunks())
        if (chunk.id == fourCC("ID3 "))
            ReadID3v2Tag(dictionary, ContentOffset(chunk), *DataSource(), ContentSize(chunk));
    return 0;
}
