/*
 * Reads the description of a WAVE file by walking its chunks once and then combining what was
 * found. During the walk, takeChunk stores simple values in the info at once and keeps the others
 * in members, because they depend on chunks that may come later. After the walk, read() computes
 * the frame count first, since loops and cues are checked against it, and then settles regions,
 * keys, loop and cue points. With an update in the reading, the same walk also changes the sizes
 * and the format in the file.
 */
#include <limits>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/Readers/FileChunks.h"
#include "platform/base/WaveChunks.h"

using bytes::fourCC;

namespace {

struct SamplerKey {
    uint32_t note = 0;
    uint32_t fraction = 0;  // how far the recording is above the note: in 2^-32 semitones
};

struct SamplerLoop {
    uint32_t type = 0;
    int32_t start = 0;
    int32_t end = 0;  // the last frame that is played
};

// What an 'adtl' list states about one cue point.
struct CueNote {
    std::string_view text;
    int32_t length = 0;  // 0: the cue is a marker, otherwise a region
    int numFound = 0;
};

class WAVEReader {
public:
    // The walk is limited to the largest 32-bit number, the most that a chunk's size field can
    // state.
    explicit WAVEReader(AudioFileReading& reading)
        : m_reading(reading), m_info(reading.info),
          m_chunk(reading.file, std::min<int64_t>(reading.file.GetEOF(), std::numeric_limits<uint32_t>::max()),
                  ByteOrder::Little)
    {
    }

    int32_t read();

private:
    Walk takeChunk();
    Walk takeRiff();
    Walk takeFormat();
    bool updateFormat();
    Walk takeSoundData();
    void takeSampler();
    void takeLoopDescription();
    void takeTransients();

    void describeKeys();
    void setLoop();
    void readCues();
    void takeCue(int32_t position, const CueNote& note);

    AudioFileReading& m_reading;
    AudioFileInfo& m_info;
    // The cursor of the walk. The take methods read the chunk on which it stands, so whatever is
    // needed after the walk has to be stored as a value or a HeldChunk.
    FileChunks m_chunk;

    int64_t m_containerEnd = 0;
    bool m_hasFormat = false;
    // Empty until the sound is found, which is also what makes read() respect m_containerEnd.
    std::optional<int64_t> m_soundBytes;
    std::optional<std::pair<uint8_t, int8_t>> m_instrument;  // note and cents
    std::optional<SamplerKey> m_samplerKey;
    std::optional<SamplerLoop> m_samplerLoop;
    std::optional<HeldChunk> m_cues;
    std::optional<HeldChunk> m_cueNotes;
    std::vector<HeldChunk> m_regions;
    bool m_hasTransients = false;
    bool m_hasLoopKey = false;  // the loop description named the root key
};

int32_t WAVEReader::read()
{
    // If a recorder has lost power, the container's size is missing. So ignore that size until the sound is found.
    while (m_chunk.next() && (m_chunk.position() < m_containerEnd || !m_soundBytes)) {
        const Walk walk = takeChunk();
        if (walk == Walk::Refuse)
            return kCompressedWAVE;
        if (walk == Walk::Stop)
            break;
    }
    // The number of eighths is kept only with a transient table. This must precede describeKeys,
    // which tests the number.
    if (!m_hasTransients)
        m_info.numEighths = 0;
    if (!m_hasFormat || !m_soundBytes)
        return kNoAudioData;

    // Only here are both the format and the sound size known, in whatever order their chunks came.
    m_info.numFrames = framesInBytes(m_info, *m_soundBytes);
    // These regions come before those of the cue points, which continue the same regionsFound
    // counter.
    for (const auto& chunk : m_regions)
        ReadRegionChunk(m_reading, chunk.dataPosition, uint32_t(chunk.dataSize), ByteOrder::Little);
    if (m_reading.regionsFound > 0)
        m_info.numRegions = m_reading.regionsFound;
    describeKeys();
    setLoop();
    if (m_cues && m_cueNotes)
        readCues();
    return m_info.numFrames;
}

Walk WAVEReader::takeChunk()
{
    const auto type = m_chunk.type();
    // The chunk at position 0 must be the container itself; all later ones are told apart by their
    // type.
    if (m_chunk.position() == 0)
        return takeRiff();
    const HeldChunk held = m_chunk.held();
    switch (type) {
    case fourCC("fmt "):
        return takeFormat();
    case fourCC("data"):
        return takeSoundData();
    case fourCC("bext"): {
        // The time reference is 8 bytes at offset 338, so it ends at 346.
        constexpr uint32_t kSizeToTimeReference = 346;
        if (m_chunk.size() < kSizeToTimeReference)
            return Walk::Stop;
        m_info.timestamp = m_chunk.field<int64_t>(338);
        break;
    }
    case fourCC("inst"):
        // Only the first usable chunk of this type counts. The velocities are optional: they need
        // 7 bytes and a high velocity above 0, otherwise the info keeps its own.
        if (m_instrument || held.dataSize < 2)
            break;
        m_instrument = {m_chunk.field<uint8_t>(0), m_chunk.field<int8_t>(1)};
        if (held.dataSize >= 7 && m_chunk.field<uint8_t>(6) > 0) {
            m_info.lowVelocity = m_chunk.field<uint8_t>(5);
            m_info.highVelocity = m_chunk.field<uint8_t>(6);
        }
        break;
    case fourCC("smpl"):
        takeSampler();
        break;
    case fourCC("cue "):
        if (!m_cues)
            m_cues = held;
        break;
    case fourCC("LIST"):
    case fourCC("list"):
        // The first 4 bytes of the data are the list's type. They are left out of the held part,
        // so that cueNotes starts at the first entry.
        if (!m_cueNotes && held.dataSize >= 4 && bytes::loadBig<uint32_t>(m_chunk.data().data()) == fourCC("adtl"))
            m_cueNotes = {held.dataPosition + 4, held.dataSize - 4};
        break;
    case fourCC("acid"):
        takeLoopDescription();
        break;
    case fourCC("regn"):
        m_regions.push_back({held.dataPosition, m_chunk.size()});
        break;
    case fourCC("strc"):
        takeTransients();
        break;
    default:
        break;
    }
    return Walk::Continue;
}

Walk WAVEReader::takeRiff()
{
    if (m_chunk.type() != fourCC("RIFF") || m_chunk.containedType() != fourCC("WAVE"))
        return Walk::Stop;
    if (m_reading.update && !m_chunk.changeSize(m_chunk.size() + m_reading.update->addedBytes))
        return Walk::Stop;
    m_containerEnd = m_chunk.dataPosition() + m_chunk.size();
    m_chunk.enterContainer();
    return Walk::Continue;
}

Walk WAVEReader::takeFormat()
{
    if (m_chunk.data().size() < wave::Format::size)
        return Walk::Stop;
    m_hasFormat = true;
    // In an update the chunk is rewritten, not parsed: channels, rate and depth in the info stay
    // as they were.
    if (m_reading.update)
        return updateFormat() ? Walk::Continue : Walk::Stop;

    const wave::Format format(m_chunk.data());
    // The info holds the channels in an int8_t. Clearing m_hasFormat makes read() return
    // kNoAudioData.
    if (format.channels > std::numeric_limits<int8_t>::max()) {
        m_hasFormat = false;
        return Walk::Stop;
    }
    m_info.numChannels = int8_t(format.channels);
    if (int32_t(format.sampleRate) > 0)
        m_info.sampleRate = int32_t(format.sampleRate);
    if (format.bitsPerSample > 7)
        m_info.bitDepth = int8_t(format.bitsPerSample);
    auto tag = format.tag;
    const auto& extension = format.extension;
    // The extension replaces the tag only if it is complete and all stored bits are valid. With 24
    // valid bits in 32, the outer tag stays, and the sound is refused unless that tag is itself
    // Integer or Float.
    if (extension.statedSize >= extension.size && extension.validBits == format.bitsPerSample) {
        m_info.busFormat = busFormatFromBitmap(extension.channelMask, m_info.channelIDs);
        tag = extension.tag;
    }
    m_info.dataFormat = tag == wave::Integer ? 0 : tag;
    if (tag == wave::Integer || tag == wave::Float)
        return Walk::Continue;
    m_info.numFrames = 0;
    return Walk::Refuse;
}

bool WAVEReader::updateFormat()
{
    const auto& update = *m_reading.update;
    const auto channels = update.numChannels != 0 ? uint16_t(update.numChannels) : m_chunk.field<uint16_t>(2);
    const auto sampleRate = update.sampleRate != 0 ? uint32_t(update.sampleRate) : m_chunk.field<uint32_t>(4);
    // Bits are rounded up to whole bytes: 12 bits take 2, so a stereo frame takes 4. The byte rate
    // below is derived from this, 176400 at 44100 Hz, so the fields must change together.
    const auto blockAlign = uint16_t(channels * ((m_chunk.field<uint16_t>(14) + 7) / 8));
    return m_chunk.changeField<uint16_t>(2, channels) && m_chunk.changeField<uint32_t>(4, sampleRate)
        && m_chunk.changeField<uint32_t>(8, blockAlign * sampleRate) && m_chunk.changeField<uint16_t>(12, blockAlign);
}

Walk WAVEReader::takeSoundData()
{
    if (m_reading.update && !m_chunk.changeSize(m_chunk.size() + m_reading.update->addedBytes))
        return Walk::Stop;
    // The offset is stored as int32_t, so sound that starts beyond that range ends the walk
    // without being accepted.
    if (m_chunk.dataPosition() > std::numeric_limits<int32_t>::max())
        return Walk::Stop;
    m_info.dataOffset = int32_t(m_chunk.dataPosition());
    m_soundBytes = m_chunk.dataSize();
    return Walk::Continue;
}

void WAVEReader::takeSampler()
{
    constexpr size_t kSizeToLoops = 36;
    constexpr size_t kSizeToFirstLoopEnd = 52;
    // m_samplerKey also marks that a chunk was taken, so later ones are ignored.
    if (m_samplerKey || m_chunk.data().size() < kSizeToLoops)
        return;
    m_samplerKey = {m_chunk.field<uint32_t>(12), m_chunk.field<uint32_t>(16)};
    // The loops start at byte 36. Type, start and end of the first are at 40, 44 and 48, hence the
    // 52 bytes needed.
    if (m_chunk.field<int32_t>(28) > 0 && m_chunk.data().size() >= kSizeToFirstLoopEnd)
        m_samplerLoop = {m_chunk.field<uint32_t>(40), m_chunk.field<int32_t>(44), m_chunk.field<int32_t>(48)};
}

void WAVEReader::takeLoopDescription()
{
    if (m_chunk.data().size() < wave::Loop::size)
        return;
    const wave::Loop loop(m_chunk.data());
    if (loop.rootNote > 0) {
        m_info.rootKey = loop.rootNote;
        m_hasLoopKey = true;
    }
    if (loop.isOneShot)
        m_info.isOneShot = true;
    else
        m_info.numEighths = 2 * float(std::max(int32_t(loop.beats), 0));
}

void WAVEReader::takeTransients()
{
    constexpr auto kHeaderSize = int64_t(wave::transients::headerSize);
    TransientTable table;
    table.recordSize = wave::transients::recordSize;
    table.positionAt = wave::transients::positionAt;
    table.order = ByteOrder::Little;
    table.offset = m_chunk.dataPosition() + kHeaderSize;
    // The count follows from the size of the chunk. Without a whole record m_hasTransients stays
    // false, and read() then clears numEighths.
    table.count = (m_chunk.dataSize() - kHeaderSize) / table.recordSize;
    if (table.count < 1)
        return;
    readTransients(m_reading, table);
    m_hasTransients = true;
}

void WAVEReader::describeKeys()
{
    // The instrument's note gives way only to a loop description that named a key and has a length
    // in eighths.
    if (m_instrument && (!m_hasLoopKey || m_info.numEighths <= 0)) {
        m_info.rootKey = m_instrument->first;
        m_info.fineTune = m_instrument->second;
    }
    // The fraction is scaled to semitones: note 60 with fraction 2147483648 is 60.5. This step
    // comes last, so what it stores replaces the instrument's values.
    if (m_samplerKey)
        takeRecordedPitch(m_info, m_samplerKey->note + m_samplerKey->fraction / 4294967296.0);
}

void WAVEReader::setLoop()
{
    if (!m_samplerLoop)
        return;
    const auto [type, start, end] = *m_samplerLoop;
    if (type <= 2 && start >= 0 && start <= end && end <= m_info.numFrames) {
        m_info.loopStart = start;
        // With 200 frames and a start of 100, an end of 199 and an end of 200 both give a length
        // of 100.
        m_info.loopLength = std::min(end + 1, m_info.numFrames) - start;  // some writers count the end as the next frame
    }
}

// The notes of an 'adtl' list, by the cue points that they refer to.
std::unordered_map<uint32_t, CueNote> cueNotes(std::span<const uint8_t> list)
{
    constexpr int kMostForOneCue = 2;  // a label and a length
    std::unordered_map<uint32_t, CueNote> notes;
    ByteReader reader(list, ByteOrder::Little);
    while (reader.left() >= 8) {
        const auto type = bytes::loadBig<uint32_t>(reader.readBytes(4).data());
        const size_t size = reader.read<uint32_t>();
        const auto data = reader.readBytes(std::min(size, reader.left()));
        // The padding byte is skipped only if it is zero. Where a writer left it out, this byte
        // already belongs to the next entry's type.
        if (size % 2 != 0 && reader.left() > 0 && list[reader.position()] == 0)
            reader.skip(1);

        ByteReader fields(data, ByteOrder::Little);
        const auto cue = fields.read<uint32_t>();
        if (type == fourCC("labl") && !fields.failed()) {
            auto& note = notes[cue];
            // A region text sets numFound to the maximum, so a label that follows cannot replace
            // it. A label that came first is replaced by the region's text.
            if (note.numFound++ < kMostForOneCue)
                note.text = beforeZero(textOf(data.subspan(fields.position())));
        } else if (type == fourCC("ltxt")) {
            constexpr size_t kTextAt = 20;
            const auto length = fields.read<int32_t>();
            const auto purpose = fields.readBytes(4);
            // This must be checked before the purpose is loaded, since a short entry may not have
            // its 4 bytes.
            if (fields.failed())
                continue;
            const auto purposeCode = bytes::loadBig<uint32_t>(purpose.data());
            if (purposeCode != fourCC("rgn ") && purposeCode != fourCC("regn"))
                continue;
            auto& note = notes[cue];
            if (note.numFound++ >= kMostForOneCue)
                continue;
            note.length = length;
            if (data.size() > kTextAt) {
                note.text = beforeZero(textOf(data.subspan(kTextAt)));
                note.numFound = kMostForOneCue;
            }
        }
    }
    return notes;
}

void WAVEReader::readCues()
{
    constexpr size_t kCuePointSize = 24;
    const auto cues = m_cues->read(m_reading.file);
    // The notes hold views of text in this data, so it has to live as long as they are used.
    const auto list = m_cueNotes->read(m_reading.file);
    const auto notes = cueNotes(list);
    ByteReader reader(cues, ByteOrder::Little);
    // The loop ends at the stated count or when less than a whole cue point is left, whichever
    // comes first.
    for (auto count = reader.read<uint32_t>(); count > 0 && reader.left() >= kCuePointSize; --count) {
        const auto id = reader.read<uint32_t>();
        const auto position = reader.read<uint32_t>();
        const auto chunkType = bytes::loadBig<uint32_t>(reader.readBytes(4).data());
        reader.skip(12);
        const auto note = notes.find(id);
        // A cue point without an entry in the list is dropped. The comparison is unsigned, so a
        // huge position fails before it is cast to int32_t.
        if (chunkType == fourCC("data") && note != notes.end() && position <= uint32_t(m_info.numFrames))
            takeCue(int32_t(position), note->second);
    }
    m_info.numMarkers = m_reading.markersFound;
    m_info.numTempoEvents = m_reading.tempoEventsFound;
    m_info.numRegions = m_reading.regionsFound;
}

void WAVEReader::takeCue(int32_t position, const CueNote& note)
{
    if (note.length <= 0) {
        if (!takeTempoOrSignature(m_reading, position, note.text))
            takeMarker(m_reading, position, note.text);
        return;
    }
    // Subtracting from the frame count avoids the overflow that position + length could cause. A
    // region that runs past the end is dropped, not shortened.
    if (note.length > m_info.numFrames - position)
        return;
    AudioFileRegion region;
    region.start = position;
    region.length = note.length;
    copyText(region.name, note.text);
    m_reading.wanted.put(eGetRegions, m_reading.regionsFound++, region);
    // The first region also becomes the one in the info. Its length is above 0, so later regions
    // do not replace it.
    if (m_info.regionLength == 0) {
        m_info.regionStart = region.start;
        m_info.regionLength = region.length;
    }
}

}  // namespace

int32_t ReadWAVEInfo(AudioFileReading& reading)
{
    return WAVEReader(reading).read();
}
