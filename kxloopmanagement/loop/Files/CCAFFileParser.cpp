/*
 * Reads loops from CAF files. Format and sound data have chunks of their own, while the musical
 * information and search tags are strings in one 'uuid' chunk, and a second such chunk marks
 * stored transients. readBasicInfo only makes estimates if the metadata chunk is missing;
 * otherwise readCategory parses the strings and fills both m_searchTags and m_basicInfo. The
 * duration comes from the packet table if there is one, else from the data length.
 */
#include "kxloopmanagement/loop/Files/CCAFFileParser.h"

#include <charconv>
#include <map>
#include <string_view>

#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/Text.h"

using ztcore::CParamException;

namespace loop {
namespace {

using Items = std::vector<std::string>;

// The strings of the metadata chunk. Each is a list of items that are separated by commas.
class Metadata {
public:
    // Expects a 32-bit count, then keys and values in turn, each ended by a zero byte. A count
    // that is too high does no more than run to the end of the texts. If a key is repeated, its
    // last value stays. The items are copied, so the data may be a temporary.
    explicit Metadata(std::span<const uint8_t> data)
    {
        ByteReader reader(data);
        const auto count = reader.read<uint32_t>();
        const auto entries = reader.readBytes(reader.left());
        std::string_view texts(reinterpret_cast<const char*>(entries.data()), entries.size());
        for (uint32_t i = 0; i < count && !texts.empty(); ++i) {
            const auto key = takeText(texts);
            const auto items = ztcore::split(takeText(texts), ',');
            m_items[std::string(key)].assign(items.begin(), items.end());
        }
    }

    bool isEmpty() const { return m_items.empty(); }

    const Items& items(const std::string& key) const
    {
        // Static because a reference to it is returned.
        static const Items none;
        const auto found = m_items.find(key);
        return found != m_items.end() ? found->second : none;
    }

    std::string first(const std::string& key) const { return items(key).empty() ? "" : items(key).front(); }

private:
    static std::string_view takeText(std::string_view& texts)
    {
        const auto text = texts.substr(0, texts.find('\0'));
        // Removes the terminator as well; the minimum covers a last text that has none.
        texts.remove_prefix(std::min(texts.size(), text.size() + 1));
        return text;
    }

    std::map<std::string, Items> m_items;
};

// By the letter alone: a sharp or flat after it does not count.
int16_t rootNoteOf(std::string_view key)
{
    // Each letter's place here selects its note below: "F#" is found at 3 and gives 53. An empty
    // key, a small letter or any other character gives 0.
    constexpr std::string_view kNames = "CDEFGAB";
    constexpr int16_t kNotes[] = {48, 50, 52, 53, 55, 57, 59};
    const auto place = key.empty() ? kNames.npos : kNames.find(key.front());
    return place == kNames.npos ? 0 : kNotes[place];
}

int16_t keyTypeOf(std::string_view text)
{
    return text == "minor" ? 1 : text == "major" ? 2 : text == "neither" ? 3 : text == "both" ? 4 : 0;
}

template <typename T>
T numberOf(std::string_view text)
{
    // Stays 0 if the text doesn't start with a number or the number doesn't fit T. Anything after
    // the digits is ignored, so "16 beats" gives 16.
    T number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

}  // namespace

const CCAFFileParser::UUID CCAFFileParser::kLoopMetadata {
    0x29, 0x81, 0x92, 0x73, 0xB5, 0xBF, 0x4A, 0xEF, 0xB7, 0x8D, 0x62, 0xD1, 0xEF, 0x90, 0xBB, 0x2C};
const CCAFFileParser::UUID CCAFFileParser::kLoopTransients {
    0x03, 0x52, 0x81, 0x1B, 0x9D, 0x5D, 0x42, 0xE1, 0x88, 0x2D, 0x6A, 0xF6, 0x1A, 0x6B, 0x33, 0x0C};

void CCAFFileParser::readContainerHeader()
{
    if (file().readFourCC() != bytes::fourCC("caff"))
        CParamException("the format tag is not CAF!").raise();
    file().readUInt32();  // version and flags
}

void CCAFFileParser::readDataChunk()
{
    // The chunk's data starts with a 32-bit edit count, ahead of the audio.
    constexpr int64_t kEditCount = 4;
    const auto* chunk = findChunk("data");
    if (!chunk)
        CParamException("couldn't find sound data chunk tag").raise();
    setData(*chunk, kEditCount);
}

void CCAFFileParser::readFormat()
{
    constexpr size_t kSize = 32;
    constexpr uint32_t kIsLittleEndian = 2;  // our flags state the opposite, big-endian
    const auto* chunk = findChunk("desc");
    if (!chunk)
        return;
    const auto data = readChunk(file(), *chunk, kSize);
    ByteReader reader(data);
    AudioStreamBasicDescription format;
    format.sampleRate = reader.read<double>();
    format.formatID = reader.read<uint32_t>();
    format.formatFlags = reader.read<uint32_t>();
    // Flipping the bit turns 2 (little-endian) into 0 and 0 into 2, and leaves the other flags
    // alone. CAF has no flag for signed samples, so it is added.
    if (format.formatID == kLinearPCM)
        format.formatFlags = (format.formatFlags ^ kIsLittleEndian) | kPCMIsSigned;
    format.bytesPerPacket = reader.read<uint32_t>();
    format.framesPerPacket = reader.read<uint32_t>();
    format.channelsPerFrame = reader.read<uint32_t>();
    format.bitsPerChannel = reader.read<uint32_t>();
    // This also keeps secondsOf from dividing by zero.
    if (format.bytesPerPacket == 0)
        format.bytesPerPacket = UINT32_MAX;  // packets of different sizes
    format.bytesPerFrame = format.bytesPerPacket;
    setFormat(format);
    m_duration = float(secondsOf(format));
    m_isMidiFile = findChunk("midi");
}

double CCAFFileParser::secondsOf(const AudioStreamBasicDescription& format) const
{
    constexpr size_t kSize = 24;
    // For 16-bit stereo PCM, 1764000 bytes / 4 per packet * 1 frame = 441000 frames, or 10 seconds
    // at 44100 Hz.
    double frames = double(dataLength() / format.bytesPerPacket) * format.framesPerPacket;
    if (const auto* packetTable = findChunk("pakt")) {
        const auto data = readChunk(file(), *packetTable, kSize);
        frames = double(bytes::loadBig<int64_t>(data.data() + 8));  // without those that the codec has added
    }
    // A negative frame count or a rate of 0 gives a duration of 0.
    return format.sampleRate > 0 ? std::max(frames, 0.0) / format.sampleRate : 0;
}

std::optional<Chunk> CCAFFileParser::findUUIDChunk(const UUID& identifier) const
{
    // Each chunk is a copy, so moving its start past the identifier doesn't alter the list. A
    // chunk of 100 bytes is returned with 84.
    for (auto chunk : chunks()) {
        if (chunk.type != bytes::fourCC("uuid") || readRecord<UUID>(file(), chunk) != identifier)
            continue;
        chunk.position += int64_t(identifier.size());
        chunk.size -= int64_t(identifier.size());
        return chunk;
    }
    return std::nullopt;
}

// What the file does tell is read with its search tags.
void CCAFFileParser::readBasicInfo()
{
    if (!findUUIDChunk(kLoopMetadata))
        estimateMusic();
}

void CCAFFileParser::readTransients()
{
    // The presence of the chunk alone decides; its contents are not read here.
    if (!isOneShot())
        m_areTransientsValid = findUUIDChunk(kLoopTransients).has_value();
}

void CCAFFileParser::readCategory()
{
    constexpr int64_t kEntryCount = 4;
    const auto chunk = findUUIDChunk(kLoopMetadata);
    // With nothing after the entry count there are no strings to parse.
    if (!chunk || chunk->size <= kEntryCount)
        return;
    const Metadata metadata(readChunk(file(), *chunk));

    tagging::BasicTaggingChunk info;
    // These values stand if the chunk has no entries; otherwise the strings replace all but the
    // version.
    info.version = 1;
    info.keyType = 0;
    info.signatureNumerator = info.signatureDenominator = 4;
    if (!metadata.isEmpty()) {
        auto& tags = m_searchTags.emplace();
        tags.category = metadata.first("category");
        // A subcategory is kept only together with a category.
        tags.subcategory = tags.category.empty() ? "" : metadata.first("subcategory");
        tags.genre = metadata.first("genre");
        tags.descriptors = metadata.items("descriptors");
        info.rootNote = rootNoteOf(metadata.first("key signature"));
        info.keyType = keyTypeOf(metadata.first("key type"));
        info.numberOfBeats = numberOf<uint32_t>(metadata.first("beat count"));
        const auto signature = metadata.first("time signature");
        const auto parts = ztcore::split(signature, '/');
        // "3/4" gives 3 and 4. A missing or incomplete signature such as "4/" gives 0 for both,
        // which makes the loop a one-shot below.
        const bool isSignature = signature.size() > 2 && parts.size() == 2;
        info.signatureNumerator = isSignature ? numberOf<int16_t>(parts[0]) : int16_t(0);
        info.signatureDenominator = isSignature ? numberOf<int16_t>(parts[1]) : int16_t(0);
    }
    if (info.numberOfBeats == 0 || info.signatureNumerator == 0)
        info.loopType = kOneShot;
    m_basicInfo = info;
}

}  // namespace loop
