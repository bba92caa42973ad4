// CAF files: big-endian chunks with 64-bit sizes. Markers and regions name their texts by numbers, which the 'strg'
// chunk explains; it may come after them, so their lists are filled when the walk is over.
#include <array>
#include <cmath>
#include <optional>

#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/Readers/FileChunks.h"
#include "kxfiles/Source/XStream/Formats/CAFStringTable.h"
#include "platform/base/LargestSizes.h"

using bytes::fourCC;

namespace {

// A four-byte type and an eight-byte size.
constexpr int32_t kChunkHeaderSize = 12;
// As a stored size this lets the 'data' chunk run to the end of the file. settleDataSize() also
// returns it for a size that cannot be used, and walk() stops there.
constexpr int64_t kToEndOfFile = -1;
// Type (4), position (8), id (4), time code (8) and channel (4), as readMarkers() takes them.
constexpr size_t kMarkerSize = 28;
constexpr size_t kLongestText = 255;
constexpr uint32_t kGenericMarker = 0;

using UUID = std::array<uint8_t, 16>;
// The chunks of AIFF files that CAF files carry as 'uuid' chunks.
constexpr std::pair<uint32_t, UUID> kKnownUUIDs[] = {
    {fourCC("basc"), {0x29, 0x81, 0x92, 0x73, 0xb5, 0xbf, 0x4a, 0xef, 0xb7, 0x8d, 0x62, 0xd1, 0xef, 0x90, 0xbb, 0x2c}},
    {fourCC("trns"), {0x03, 0x52, 0x81, 0x1b, 0x9d, 0x5d, 0x42, 0xe1, 0x88, 0x2d, 0x6a, 0xf6, 0x1a, 0x6b, 0x33, 0x0c}},
    {fourCC("CHST"), {0xa7, 0xbd, 0x1b, 0x9d, 0xdc, 0x29, 0x4b, 0x64, 0xbe, 0x7e, 0x51, 0x3f, 0x68, 0x4b, 0xdd, 0x79}},
    {fourCC("CHSU"), {0xbc, 0xc5, 0x1a, 0x46, 0x42, 0x80, 0x4f, 0x5f, 0xaa, 0x43, 0x7d, 0xbd, 0xad, 0xac, 0x09, 0x79}},
    {fourCC("CHSV"), {0x52, 0x46, 0x1c, 0x71, 0x6a, 0x21, 0x43, 0x60, 0x87, 0xd8, 0x74, 0x93, 0xae, 0x78, 0xfa, 0xc8}},
};

int32_t rounded(double value)
{
    // Limiting the value first keeps the conversion in range, and since NaN would pass the limits,
    // it is turned into 0 separately. Halves go away from zero: 2.5 becomes 3 and -2.5 becomes -3.
    return std::isnan(value) ? 0 : int32_t(std::lround(std::clamp<double>(value, INT32_MIN, INT32_MAX)));
}

// Calls `take` for each key and value in a table, which consists of a count and that many pairs of strings.
void forEachPair(std::span<const uint8_t> table, const auto& take)
{
    ByteReader reader(table);
    auto count = reader.read<uint32_t>();
    auto rest = textOf(reader.readBytes(reader.left()));
    const auto next = [&rest] {
        const auto text = beforeZero(rest);
        // The step covers the text and its zero byte, or just the text if the table ends without
        // one. It uses the full length, so that cutting a long text does not shift the ones after
        // it.
        rest.remove_prefix(std::min(text.size() + 1, rest.size()));
        return text.substr(0, kLongestText);
    };
    // The loop also ends with the bytes, whatever count the table states.
    for (; count > 0 && !rest.empty(); --count) {
        // The key is taken in a statement of its own, because C++ does not fix the order in which
        // two calls of next() among the arguments would run.
        const auto key = next();
        take(key, next());
    }
}

// A key has no octave: its MIDI note is taken from the one below middle C, as AIFF loops have it.
std::optional<uint8_t> noteOfKey(std::string_view text)
{
    constexpr int kOctave = 48;
    // Semitones above C for the letters A to G.
    constexpr int kKeys[] = {9, 11, 0, 2, 4, 5, 7};
    if (text.empty() || text[0] < 'A' || text[0] > 'G')
        return std::nullopt;
    const auto sign = text.substr(1, 1);
    // Adding 12 before the remainder keeps the number from being negative, and the result stays
    // within one octave: "Bb" gives (11 - 1 + 12) % 12 = 10, so note 58, and "Cb" gives 11, so
    // note 59. Other second characters, as in "Am", change nothing.
    return uint8_t(kOctave + (kKeys[text[0] - 'A'] + (sign == "#") - (sign == "b") + 12) % 12);
}

// The id is a key into the string table, which holds the marker's name or, for a tempo marker, the
// tempo as text.
struct Marker {
    uint32_t type = 0;
    int32_t position = 0;
    uint32_t id = 0;
    int32_t seconds = 0;  // of its time code
    uint32_t channel = 0;
};

std::vector<Marker> readMarkers(ByteReader& reader)
{
    std::vector<Marker> markers;
    // The stated count is limited twice, by a fixed maximum and by the bytes left, so a wrong
    // count cannot make the list grow beyond the data.
    for (auto count = std::min(reader.read<uint32_t>(), largest::markersInSound);
         count > 0 && reader.left() >= kMarkerSize; --count) {
        auto& marker = markers.emplace_back();
        marker.type = reader.read<uint32_t>();
        marker.position = rounded(reader.read<double>());
        marker.id = reader.read<uint32_t>();
        // Hours, minutes and seconds are a signed byte each: 1, 2 and 3 give 3600 + 120 + 3 =
        // 3723.
        for (const int32_t unit : {3600, 60, 1})
            marker.seconds += unit * reader.read<int8_t>();
        reader.skip(5);  // frames, and samples within a frame
        marker.channel = reader.read<uint32_t>();
    }
    return markers;
}

// The stretch between two markers.
struct Stretch {
    std::optional<Marker> begin;
    std::optional<Marker> end;

    // Both markers must be there, in order and at least a frame apart. length() uses them
    // unchecked and may only be called when this holds.
    bool isValid() const { return begin && end && begin->position >= 0 && begin->position < end->position; }
    int32_t length() const { return end->position - begin->position; }
    // A length of 0 stands for "nothing stored yet", so the first valid stretch wins among all
    // 'mark' and 'regn' chunks.
    void storeIfFirst(int32_t& start, int32_t& frames) const
    {
        if (isValid() && frames == 0) {
            start = begin->position;
            frames = length();
        }
    }
};

// The combined information of the markers in a list or region.
struct Region {
    // takeMarkers() combines its whole list in one of these and leaves the id at 0; takeRegions()
    // fills one for each region.
    uint32_t id = 0;
    Stretch extent;
    Stretch loop;
    std::optional<int32_t> sync;
    int64_t timestamp = 0;
};

// The walk passes each chunk to takeChunk(), which writes plain facts to the info and keeps
// markers and regions in members. Afterwards read() settles what several chunks decide together,
// such as root key, sample width and frame count, and then fills the lists the caller wants. With
// an update, the walk writes the new sample rate and data size into the file, and the lists are
// not filled.
class CAFReader {
public:
    explicit CAFReader(AudioFileReading& reading) : m_reading(reading), m_info(reading.info), m_file(reading.file) {}
    int32_t read();

private:
    bool walk();
    int64_t settleDataSize(int64_t position, int64_t size);
    void takeChunk(uint32_t type, const HeldChunk& chunk);
    void takeDescription(const HeldChunk& chunk);
    void takeInstrument(const HeldChunk& chunk);
    void takePacketTable(const HeldChunk& chunk);
    void takeMarkers(const HeldChunk& chunk);
    void takeRegions(const HeldChunk& chunk);
    void takeBound(Region& region, const Marker& marker, uint32_t timeCodeType);
    void takeUUID(const HeldChunk& chunk);
    void takeLoopDescription(const HeldChunk& payload);
    void takeTransients(const HeldChunk& payload);

    bool settleSampleWidth();
    std::optional<std::string> FindCAFString(uint32_t id) const;
    void listMarkers();
    void listTempoEvents();
    void listRegions();

    // The result is shorter than asked when the chunk is, and empty when the file cannot be read.
    std::vector<uint8_t> head(const HeldChunk& chunk, int64_t size)
    {
        return HeldChunk {chunk.dataPosition, std::min(chunk.dataSize, size)}.read(m_file);
    }

    AudioFileReading& m_reading;
    AudioFileInfo& m_info;
    CFileIO& m_file;

    // Zero until the 'desc' chunk is read. read() divides by it only after settleSampleWidth() has
    // agreed.
    uint32_t m_bytesPerPacket = 0;
    std::optional<int64_t> m_soundBytes;
    uint32_t m_chsType = 0;
    bool m_hasTransients = false;
    bool m_hasRecordedPitch = false;
    std::optional<uint8_t> m_loopKey;

    // Each of these is from the first chunk that contains any.
    std::vector<Marker> m_markers;
    std::vector<Marker> m_tempoMarkers;
    std::vector<Region> m_regions;

    std::optional<CAFStringTable> m_strings;
};

int32_t CAFReader::read()
{
    if (!walk())
        return kNoAudioData;
    // This has to come before the choice of the root key, which depends on the beat count.
    if (!m_hasTransients)
        m_info.numEighths = 0;
    // The loop's key wins over a recorded pitch only if the loop has beats; without a recorded
    // pitch it is used in any case.
    if (m_loopKey && (m_info.numEighths > 0 || !m_hasRecordedPitch))
        m_info.rootKey = *m_loopKey;
    // Markers get their names and tempo events their values from the strings, so without a string
    // table the counts made during the walk are dropped.
    if (!m_strings)
        m_info.numMarkers = m_info.numTempoEvents = 0;
    // Compressed sound ends here without a frame count, though what the walk found stays in the
    // info. settleSampleWidth() also makes sure that the divisor below is not 0.
    if (m_info.dataFormat == fourCC("COMP") || !m_soundBytes || !settleSampleWidth())
        return kNoAudioData;
    m_info.numFrames = int32_t(std::min<int64_t>(*m_soundBytes / m_bytesPerPacket, INT32_MAX));
    if (!m_reading.update) {
        listMarkers();
        listTempoEvents();
        listRegions();
    }
    return m_info.numFrames;
}

bool CAFReader::walk()
{
    constexpr int64_t kFileHeaderSize = 8;
    const auto end = m_info.fileSize;
    ChunkWalker chunk(readerOf(m_file), {.start = kFileHeaderSize, .end = end, .isCAF = true});
    // A header that ends exactly at the file's end has no data left and is not taken.
    while (chunk.next() && chunk.dataPosition() < end) {
        // Only the 'data' chunk may leave its size open. A negative size elsewhere ends the walk,
        // but what was found until then is still used.
        const auto size =
            chunk.type() == fourCC("data") ? settleDataSize(chunk.position(), chunk.size()) : chunk.size();
        if (size < 0)
            break;
        takeChunk(chunk.type(), {chunk.dataPosition(), std::min(size, end - chunk.dataPosition())});
    }
    // False if the file has no room for more than its own header and that of one chunk, 20 bytes
    // in all.
    return end > kFileHeaderSize + kChunkHeaderSize;
}

// Returns the actual size of the 'data' chunk. An update also writes it into the file.
int64_t CAFReader::settleDataSize(int64_t position, int64_t size)
{
    const auto* update = m_reading.update;
    // An open size is worked out from the file's length: in a file of 4096 bytes with the chunk at
    // 96, it is 4096 - 96 - 12 = 3988. The added bytes are counted only onto a stated size, and a
    // sum that overflows is reported as unusable.
    if (size == kToEndOfFile)
        size = m_info.fileSize - position - kChunkHeaderSize;
    else if (update && (size < 0 || __builtin_add_overflow(size, update->addedBytes, &size)))
        return kToEndOfFile;
    if (update) {
        std::array<uint8_t, sizeof(size)> stored;
        bytes::storeBig(stored.data(), size);
        // The size follows the four-byte type.
        m_file.Write(stored.data(), position + 4, int32_t(stored.size()));
    }
    return size;
}

void CAFReader::takeChunk(uint32_t type, const HeldChunk& chunk)
{
    constexpr int64_t kEditCountSize = 4;
    const auto [position, size] = chunk;
    // The least sizes cover a chunk's fixed fields, and shorter chunks are passed over. For 'mark'
    // it is the time code type, the count and one marker, 8 + 28 = 36; for 'regn' it is 8, the
    // region's own 12 and one marker, 48.
    if (type == fourCC("desc") && size >= 32) {
        takeDescription(chunk);
    } else if (type == fourCC("chan")) {
        m_info.busFormat = BusFormatFromChannelLayout(head(chunk, 192), m_info.channelIDs);
    } else if (type == fourCC("data") && position + kEditCountSize <= INT32_MAX) {
        // The sound starts after an edit count of 4 bytes. If that place does not fit in 32 bits
        // the chunk is ignored, and read() reports no audio.
        m_info.dataOffset = int32_t(position + kEditCountSize);
        m_soundBytes = std::max<int64_t>(size - kEditCountSize, 0);
    } else if (type == fourCC("info")) {
        forEachPair(chunk.read(m_file), [this](auto key, auto value) {
            if (key == "tempo")
                m_info.tempo = tempoValue(value);
        });
    } else if (type == fourCC("inst") && size >= 28) {
        takeInstrument(chunk);
    } else if (type == fourCC("kuki")) {
        takeEmbeddedData(m_reading, eGetMagicCookie, position, size, m_info.cookieOffset, m_info.cookieSize);
    } else if (type == fourCC("midi")) {
        takeEmbeddedData(m_reading, eGetMidi, position, size, m_info.midiOffset, m_info.midiSize);
    } else if (type == fourCC("pakt") && size >= 24) {
        takePacketTable(chunk);
    } else if (type == fourCC("mark") && size >= 36) {
        takeMarkers(chunk);
    } else if (type == fourCC("regn") && size >= 48) {
        takeRegions(chunk);
    } else if (type == fourCC("strg") && !m_strings) {
        m_strings.emplace().Load(chunk.read(m_file));
    } else if (type == fourCC("uuid") && size >= 28) {
        takeUUID(chunk);
    }
}

void CAFReader::takeDescription(const HeldChunk& chunk)
{
    constexpr uint32_t kIsFloat = 1, kIsLittleEndian = 2;
    auto data = head(chunk, 32);
    if (!data.empty() && m_reading.update && m_reading.update->sampleRate != 0) {
        // The new rate is put into the bytes already read as well as into the file, so the info
        // below receives it too.
        bytes::storeBig<double>(data.data(), m_reading.update->sampleRate);
        m_file.Write(data.data(), chunk.dataPosition, sizeof(double));
    }
    ByteReader reader(data);
    m_info.sampleRate = rounded(reader.read<double>());
    const auto formatID = reader.read<uint32_t>();
    const auto flags = reader.read<uint32_t>();
    m_bytesPerPacket = reader.read<uint32_t>();
    m_info.framesPerPacket = reader.read<uint32_t>();
    // A value that does not fit in an int8_t becomes 0, which settleSampleWidth() later refuses.
    for (auto* field : {&m_info.numChannels, &m_info.bitDepth}) {
        const auto value = reader.read<uint32_t>();
        *field = int8_t(value <= INT8_MAX ? value : 0);
    }
    if (formatID != fourCC("lpcm")) {
        m_info.dataFormat = fourCC("COMP");
        m_info.bitDepth = 16;
    } else if (flags & kIsLittleEndian) {
        // Little-endian formats are marked by the reversed letters of the big-endian ones.
        m_info.dataFormat = flags & kIsFloat ? fourCC("23lf") : fourCC("mcpl");
    } else {
        m_info.dataFormat = flags & kIsFloat ? fourCC("fl32") : fourCC("lpcm");
    }
}

// A sample may be in the high bits of a wider word. Returns false if a packet is not a whole frame.
bool CAFReader::settleSampleWidth()
{
    // Besides refusing empty descriptions, this keeps the division by the channels below from
    // failing.
    if (m_info.sampleRate < 1 || m_info.numChannels < 1 || m_info.bitDepth < 1)
        return false;
    const auto channels = uint32_t(m_info.numChannels);
    // Stereo of 20 bits in packets of 8 bytes has words of 4 bytes for samples of 3, so the depth
    // becomes 32. In packets of 6 bytes the word is just as wide as the sample, and the depth
    // stays 20.
    const auto wordBytes = m_bytesPerPacket / channels;
    const auto sampleBytes = uint32_t(m_info.bitDepth + 7) / 8;
    if (m_bytesPerPacket % channels != 0 || wordBytes < sampleBytes || wordBytes > sizeof(double))
        return false;
    if (wordBytes > sampleBytes)
        m_info.bitDepth = int8_t(8 * wordBytes);
    return true;
}

void CAFReader::takeInstrument(const HeldChunk& chunk)
{
    const auto data = head(chunk, 8);
    ByteReader reader(data);
    // A pitch outside the MIDI range, or NaN, is not recorded, which leaves the root key to the
    // loop description. Its four bytes are consumed all the same, so the ranges below are read
    // from the right place.
    if (const double pitch = reader.read<float>(); pitch >= 0 && pitch <= 127) {
        takeRecordedPitch(m_info, pitch);
        m_hasRecordedPitch = true;
    }
    for (auto* field : {&m_info.lowKey, &m_info.highKey, &m_info.lowVelocity, &m_info.highVelocity})
        *field = reader.read<uint8_t>();
}

void CAFReader::takePacketTable(const HeldChunk& chunk)
{
    constexpr int64_t kHeadSize = 24;
    const auto& wanted = m_reading.wanted;
    // The whole table is read only when the caller wants the offsets; otherwise its head is enough
    // to tell how many there may be.
    const auto data = wanted.is(eGetPacketOffsets) ? chunk.read(m_file) : head(chunk, kHeadSize);
    ByteReader reader(data);
    const auto numPackets = reader.read<int64_t>();
    if (numPackets < 1)
        return;
    if (!wanted.is(eGetPacketOffsets)) {  // each packet takes at least a byte of the table
        // There is one offset more than packets, for the end of the last one: 100 packets in a
        // table of 300 bytes give 101. The limit of INT32_MAX - 1 leaves room for that addition.
        m_info.numPacketOffsets =
            int32_t(std::min<int64_t>({numPackets, chunk.dataSize - kHeadSize, INT32_MAX - 1}) + 1);
        return;
    }
    reader.seek(kHeadSize);
    int32_t stored = 0;
    // Each offset is stored before the size of its packet is read. The first is therefore 0, and
    // the last is where the last packet ends.
    for (uint32_t offset = 0; stored < wanted.room(sizeof(offset)) && !reader.failed();) {
        wanted.put(eGetPacketOffsets, stored++, offset);
        uint32_t size = 0;
        // A size is stored in groups of 7 bits, highest first, and a set top bit says that another
        // group follows: 0x82 0x10 is 2 * 128 + 16 = 272. The starting value makes the loop read
        // at least one byte.
        for (uint8_t group = 0x80; group & 0x80;) {
            group = reader.read<uint8_t>();
            size = size << 7 | (group & 0x7F);
        }
        offset += size;
    }
    m_info.numPacketOffsets = stored;
}

void CAFReader::takeBound(Region& region, const Marker& marker, uint32_t timeCodeType)
{
    // A later marker of the same type replaces an earlier one.
    switch (marker.type) {
    case fourCC("rbeg"): region.extent.begin = marker; break;
    case fourCC("rend"): region.extent.end = marker; break;
    case fourCC("slbg"): region.loop.begin = marker; break;
    case fourCC("slen"): region.loop.end = marker; break;
    case fourCC("rsyc"):
        region.sync = marker.position;
        // The time code belongs to the marker and is moved back to the file's first frame: one
        // hour at 48000 Hz, with the marker at 4800, gives 172800000 - 4800 = 172795200. The
        // sample rate must be known by then, so 'desc' has to come before the markers.
        if (timeCodeType >= 1 && timeCodeType <= 12)
            region.timestamp = int64_t(marker.seconds) * m_info.sampleRate - std::max(marker.position, 0);
        // The file takes its time from the first sync marker that yields one other than 0.
        if (m_info.timestamp == 0)
            m_info.timestamp = region.timestamp;
        break;
    default: break;
    }
}

void CAFReader::takeMarkers(const HeldChunk& chunk)
{
    const auto data = chunk.read(m_file);
    ByteReader reader(data);
    const auto timeCodeType = reader.read<uint32_t>();
    Region whole;
    std::vector<Marker> generic, tempos;
    for (const auto& marker : readMarkers(reader)) {
        takeBound(whole, marker, timeCodeType);
        if (marker.type == kGenericMarker)
            generic.push_back(marker);
        else if (marker.type == fourCC("tmpo"))
            tempos.push_back(marker);
    }
    whole.loop.storeIfFirst(m_info.loopStart, m_info.loopLength);
    whole.extent.storeIfFirst(m_info.regionStart, m_info.regionLength);
    // When the caller wants the markers themselves, listMarkers() sets the number later, by what
    // was found and what fits. The count made here is for callers that want only the number. Tempo
    // events and regions are handled the same way.
    if (!m_reading.wanted.is(eGetMarkers))
        m_info.numMarkers += int32_t(generic.size());
    if (!m_reading.wanted.is(eGetTempoEvents))
        m_info.numTempoEvents += int32_t(tempos.size());
    if (m_markers.empty())
        m_markers = std::move(generic);
    if (m_tempoMarkers.empty())
        m_tempoMarkers = std::move(tempos);
}

void CAFReader::takeRegions(const HeldChunk& chunk)
{
    const auto data = chunk.read(m_file);
    ByteReader reader(data);
    const auto timeCodeType = reader.read<uint32_t>();
    std::vector<Region> regions;
    for (auto count = reader.read<uint32_t>(); count > 0 && !reader.failed(); --count) {
        Region region;
        region.id = reader.read<uint32_t>();
        reader.skip(4);  // flags
        // Markers that belong to a single channel do not bound the region.
        for (const auto& marker : readMarkers(reader))
            if (marker.channel == 0)
                takeBound(region, marker, timeCodeType);
        region.loop.storeIfFirst(m_info.loopStart, m_info.loopLength);
        region.extent.storeIfFirst(m_info.regionStart, m_info.regionLength);
        // listRegions() uses both ends of the extent without a check and relies on only valid ones
        // being kept here.
        if (region.extent.isValid())
            regions.push_back(region);
    }
    if (!m_reading.wanted.is(eGetRegions))
        m_info.numRegions += int32_t(regions.size());
    if (m_regions.empty())
        m_regions = std::move(regions);
}

std::optional<std::string> CAFReader::FindCAFString(uint32_t id) const
{
    // A missing table and an unknown id look the same to the caller.
    return m_strings ? m_strings->GetString(id) : std::nullopt;
}

void CAFReader::takeUUID(const HeldChunk& chunk)
{
    UUID uuid;
    if (m_file.Read(uuid.data(), chunk.dataPosition, sizeof(uuid)) != kFileOk)
        return;
    // Chunks with another UUID are ignored.
    const auto* known = std::ranges::find_if(kKnownUUIDs, [&](auto& entry) { return entry.second == uuid; });
    if (known == std::end(kKnownUUIDs))
        return;
    const auto type = known->first;
    // The payload begins after the UUID; from there on the layout is the type's own.
    const HeldChunk payload {chunk.dataPosition + std::ssize(uuid), chunk.dataSize - std::ssize(uuid)};
    if (type == fourCC("basc")) {
        takeLoopDescription(payload);
    } else if (type == fourCC("trns")) {
        takeTransients(payload);
    } else if (type >= m_chsType) {
        // As in AIFF files, the highest of the three types wins, and the later chunk among equals.
        m_chsType = type;
        takeEmbeddedData(m_reading, eGetChs, payload.dataPosition, payload.dataSize, m_info.chsOffset, m_info.chsSize);
    }
}

void CAFReader::takeLoopDescription(const HeldChunk& payload)
{
    // Without a usable time signature the beats count as quarters.
    int64_t beats = 0, denominator = 4;
    forEachPair(payload.read(m_file), [&](std::string_view key, std::string_view value) {
        if (key == "beat count")
            beats = leadingNumber(value);
        else if (const auto slash = value.find('/'); key == "time signature" && slash != value.npos)
            denominator = leadingNumber(value.substr(slash + 1));
        else if (key == "key signature")
            m_loopKey = noteOfKey(value);
    });
    // A count of 8 beats with the signature "3/4" gives 8 * 8 / 4 = 16 eighths. If there is no
    // positive count or denominator, the sound is taken as a one-shot.
    if (beats >= 1 && denominator >= 1)
        m_info.numEighths = float(beats * 8 / denominator);
    else
        m_info.isOneShot = true;
}

void CAFReader::takeTransients(const HeldChunk& payload)
{
    constexpr int64_t kHeadSize = 20;
    const auto data = head(payload, kHeadSize);
    // The version is at offset 4 and the number of entries at 16, so all 20 bytes must have been
    // read.
    if (std::ssize(data) < kHeadSize || bytes::loadBig<uint16_t>(&data[4]) != 1)
        return;
    TransientTable table {
        .offset = payload.dataPosition + kHeadSize, .recordSize = 12, .positionAt = 8, .beginsWithKind = true};
    // The stated number is cut to the records that are there: a payload of 260 bytes holds (260 -
    // 20) / 12 = 20 at most.
    table.count =
        std::min<int64_t>(bytes::loadBig<int32_t>(&data[16]), (payload.dataSize - kHeadSize) / table.recordSize);
    if (table.count < 1)
        return;
    readTransients(m_reading, table);
    m_hasTransients = true;
}

void CAFReader::listMarkers()
{
    if (!m_reading.wanted.is(eGetMarkers) || m_markers.empty())
        return;
    // Markers whose id has no text are left out.
    for (const auto& marker : m_markers)
        if (const auto name = FindCAFString(marker.id))
            takeMarker(m_reading, marker.position, *name);
    // More markers may be found than the caller's buffer holds, but only those that fit are
    // reported.
    m_info.numMarkers = std::min(m_reading.markersFound, m_reading.wanted.room(sizeof(AudioFileMarker)));
}

void CAFReader::listTempoEvents()
{
    int32_t found = 0;
    for (const auto& marker : m_tempoMarkers) {
        const auto name = FindCAFString(marker.id);
        if (!name)
            continue;
        // The first tempo marker with a text sets the file's tempo, in place of one from the
        // 'info' chunk, even if the caller does not want the events.
        if (found == 0)
            m_info.tempo = tempoValue(*name);
        m_reading.wanted.put(eGetTempoEvents, found++, AudioFileTempoEvent {marker.position, tempoValue(*name)});
    }
    if (m_reading.wanted.is(eGetTempoEvents) && !m_tempoMarkers.empty())
        m_info.numTempoEvents = std::min(found, m_reading.wanted.room(sizeof(AudioFileTempoEvent)));
}

void CAFReader::listRegions()
{
    if (!m_reading.wanted.is(eGetRegions) || m_regions.empty())
        return;
    int32_t found = 0;
    for (const auto& stored : m_regions) {
        const auto &begin = *stored.extent.begin, &end = *stored.extent.end;
        AudioFileRegion region;
        region.start = begin.position;
        region.length = stored.extent.length();
        // A sync point counts only strictly inside the region; otherwise the offset keeps its
        // default.
        if (stored.sync && *stored.sync > begin.position && *stored.sync < end.position)
            region.syncOffset = *stored.sync - begin.position;
        region.timestamp = stored.timestamp;
        region.sourceTimestamp = stored.timestamp;
        // The region's own name comes first, then that of its begin marker, then that of its end
        // marker.
        copyText(region.name,
            FindCAFString(stored.id).value_or(
                FindCAFString(begin.id).value_or(FindCAFString(end.id).value_or("(No name)"))));
        m_reading.wanted.put(eGetRegions, found++, region);
    }
    m_info.numRegions = std::min(found, m_reading.wanted.room(sizeof(AudioFileRegion)));
}

}  // namespace

int32_t ReadCAFInfo(AudioFileReading& reading) { return CAFReader(reading).read(); }
