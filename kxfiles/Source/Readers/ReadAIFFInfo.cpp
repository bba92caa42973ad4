/*
 * Gathers what an AIFF or AIFC file says about its sound into the reading's info, and returns the
 * number of frames or kNoAudioData. A walk over the chunks stores simple facts at once, but of
 * markers and regions only their places. What needs the frame count or several chunks together is
 * settled after the walk, so the chunks may come in different orders. When the reading has an
 * update, the same walk also rewrites sizes, channels, frame count and rate in the file as it
 * passes them.
 */
#include <limits>
#include <optional>
#include <vector>

#include "frameworks/KxCore/core/LoopMetadata.h"
#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/Readers/FileChunks.h"
#include "platform/base/ExtendedRate.h"
#include "platform/base/Log.h"

using bytes::fourCC;

namespace {

// The two loop markers are ids, which takeNamedMarker() compares with those in the MARK chunk;
// they are not positions.
struct Instrument {
    uint8_t baseNote = 0;
    int8_t detune = 0;
    uint8_t lowNote = 0;
    uint8_t highNote = 0;
    uint8_t lowVelocity = 0;
    uint8_t highVelocity = 0;
    uint16_t loopMode = 0;  // 1 forwards, 2 forwards and backwards
    uint16_t loopBeginMarker = 0;
    uint16_t loopEndMarker = 0;
};

class AIFFReader {
public:
    // The walk ends at the largest int32_t at the latest, because positions such as dataOffset are
    // stored in 32 bits.
    explicit AIFFReader(AudioFileReading& reading)
        : m_reading(reading), m_info(reading.info),
          m_chunk(reading.file, std::min<int64_t>(reading.file.GetEOF(), std::numeric_limits<int32_t>::max()),
                  ByteOrder::Big)
    {
    }

    int32_t read();

private:
    Walk takeChunk();
    Walk takeForm();
    Walk takeCommon();
    Walk updateCommon(uint16_t channels);
    Walk takeSoundData();
    void takeInstrument();
    void takeLoopDescription();
    void takeTransients();
    void takeChs();

    void describeKeys();
    void readMarkers();
    void takeNamedMarker(uint16_t id, int32_t position, std::string_view name);
    void setRegionAndLoop();

    AudioFileReading& m_reading;
    AudioFileInfo& m_info;
    FileChunks m_chunk;

    // Zero until the form or the COMM chunk has settled it; takeCommon() reads the type from its
    // chunk only while this is zero.
    uint32_t m_compression = 0;
    // Empty until a SSND chunk is met, which differs from a chunk without samples: only the former
    // makes read() report no audio.
    std::optional<int64_t> m_soundBytes;
    std::optional<Instrument> m_instrument;
    std::optional<HeldChunk> m_markers;
    std::vector<HeldChunk> m_regions;
    uint32_t m_chsType = 0;
    bool m_hasTransients = false;
    bool m_hasLoopKey = false;  // the loop description named the root key

    // Of several markers that name the region's start or end the first counts, of several with a
    // loop marker's id the last.
    std::optional<int32_t> m_regionStart;
    std::optional<int32_t> m_regionEnd;
    std::optional<int32_t> m_loopBegin;
    std::optional<int32_t> m_loopEnd;
};

int32_t AIFFReader::read()
{
    // Refuse rejects the file whatever was found before; Stop ends the walk but lets read() use
    // what it has, if that includes a format and sound data.
    while (m_chunk.next()) {
        const Walk walk = takeChunk();
        if (walk == Walk::Refuse)
            return kNoAudioData;
        if (walk == Walk::Stop)
            break;
    }
    // A beat count is kept only together with transients. This comes before describeKeys(), which
    // looks at numEighths to choose the root key.
    if (!m_hasTransients)
        m_info.numEighths = 0;
    const bool hasDescription = m_info.dataFormat != 0;
    if (!m_soundBytes || !hasDescription)
        return kNoAudioData;

    // The frame count has to be known before the markers are read, as it decides which positions
    // are accepted, and before the region is cut to the file's length.
    m_info.numFrames = framesInBytes(m_info, *m_soundBytes);
    for (const auto& chunk : m_regions)
        ReadRegionChunk(m_reading, chunk.dataPosition, uint32_t(chunk.dataSize), ByteOrder::Big);
    m_info.numRegions = m_reading.regionsFound;
    describeKeys();
    readMarkers();
    setRegionAndLoop();
    return m_info.numFrames;
}

Walk AIFFReader::takeChunk()
{
    const auto type = m_chunk.type();
    // A file that starts with another type is left at once; with no format found, read() then
    // returns kNoAudioData.
    if (m_chunk.position() == 0 && type != fourCC("FORM"))
        return Walk::Stop;
    const HeldChunk held = m_chunk.held();
    switch (type) {
    case fourCC("FORM"):
        return takeForm();
    case fourCC("COMM"):
        return takeCommon();
    case fourCC("SSND"):
        return takeSoundData();
    case fourCC("INST"):
        takeInstrument();
        break;
    case fourCC("MARK"):
        // Only the place of the first MARK chunk is kept, since the ids that bound the loop are in
        // the INST chunk, which may come later.
        if (!m_markers)
            m_markers = held;
        break;
    case fourCC("regn"):
        m_regions.push_back({held.dataPosition, m_chunk.size()});
        break;
    case fourCC("basc"):
        takeLoopDescription();
        break;
    case fourCC("trns"):
        takeTransients();
        break;
    case fourCC(".mid"):
        takeEmbeddedData(m_reading, eGetMidi, held.dataPosition, held.dataSize, m_info.midiOffset, m_info.midiSize);
        break;
    case fourCC("CHTR"):
        takeEmbeddedData(m_reading, eGetChtr, held.dataPosition, held.dataSize, m_info.chtrOffset, m_info.chtrSize);
        break;
    case fourCC("ANNO"):
        takeEmbeddedData(m_reading, eGetAnnotation, held.dataPosition, held.dataSize, m_info.annotationOffset,
                         m_info.annotationSize);
        break;
    case fourCC("CHST"):
    case fourCC("CHSU"):
    case fourCC("CHSV"):
        takeChs();
        break;
    case fourCC("APPL"):
        if (const auto signature = m_chunk.field<uint32_t>(0);
            signature == fourCC("REX ") || signature == fourCC("ReCy"))
            m_info.isRex = true;
        break;
    case fourCC("CHAN"):
        m_info.busFormat = BusFormatFromChannelLayout(m_chunk.data(), m_info.channelIDs);
        break;
    default:
        break;
    }
    return Walk::Continue;
}

Walk AIFFReader::takeForm()
{
    const auto type = m_chunk.containedType();
    if (type != fourCC("AIFF") && type != fourCC("AIFC"))
        return Walk::Refuse;
    // For AIFC the compression stays open until takeCommon().
    if (type == fourCC("AIFF"))
        m_compression = fourCC("NONE");
    // A form further on has its type checked too, but is passed over as a whole instead of
    // entered.
    if (m_chunk.position() != 0)
        return Walk::Continue;
    // The size is changed before the container is entered, so that enterContainer() has the last
    // word on where the walk goes on.
    if (m_reading.update && !m_chunk.changeSize(m_chunk.size() + m_reading.update->addedBytes))
        return Walk::Stop;
    m_chunk.enterContainer();
    return Walk::Continue;
}

Walk AIFFReader::takeCommon()
{
    // Channels (2 bytes), frame count (4), sample width (2) and the extended rate (10) make 18;
    // the compression type adds 4.
    constexpr size_t kSize = 18;
    constexpr size_t kSizeWithCompression = 22;
    if (m_chunk.data().size() < kSize)
        return Walk::Continue;
    // A form of type AIFF has set the compression already, so additional bytes in its COMM chunk
    // are not read as one. An AIFC chunk too short to hold a type counts as uncompressed.
    if (m_compression == 0)
        m_compression = m_chunk.data().size() < kSizeWithCompression ? fourCC("NONE") : m_chunk.field<uint32_t>(kSize);
    if (m_compression == fourCC("FL32"))  // as some programs write it
        m_compression = fourCC("fl32");
    switch (m_compression) {
    case fourCC("NONE"):
    case fourCC("twos"):
    case fourCC("sowt"):
    case fourCC("in24"):
    case fourCC("fl32"):
        break;
    default: {
        char name[5] = {};
        bytes::storeBig(name, m_compression);
        logMessage("unhandled compressionType: %4s", name);
        return Walk::Refuse;
    }
    }

    // The count is stored in an int8_t, so more than 127 channels cannot be represented and the
    // file is refused.
    const auto channels = m_chunk.field<uint16_t>(0);
    if (channels > std::numeric_limits<int8_t>::max())
        return Walk::Refuse;
    m_info.dataFormat = m_compression;
    m_info.numChannels = int8_t(channels);
    // These formats determine the width, whatever the file states.
    m_info.bitDepth = m_compression == fourCC("fl32") ? int8_t(32)
        : m_compression == fourCC("in24")             ? int8_t(24)
                                                      : int8_t(m_chunk.field<uint16_t>(6));
    // A rate that cannot be converted leaves the one in the info as it was. The check for 18 bytes
    // above covers the ten that are read here.
    m_info.sampleRate = loadExtendedRate(m_chunk.data().data() + 8).value_or(m_info.sampleRate);
    return m_reading.update ? updateCommon(channels) : Walk::Continue;
}

Walk AIFFReader::updateCommon(uint16_t channels)
{
    const auto& update = *m_reading.update;
    // An update with 0 channels keeps the file's own number.
    const int64_t newChannels = update.numChannels != 0 ? update.numChannels : channels;
    const int bytesPerSample = (m_info.bitDepth + 7) / 8;
    // Both numbers are divisors below.
    if (newChannels <= 0 || bytesPerSample <= 0)
        return Walk::Continue;
    // The old frames are counted as samples with the old channels, then all samples are shared
    // among the new ones. With 1000 stereo frames of 16 bits and 4000 bytes added, that is 2000 +
    // 2000 = 4000 samples: 2000 frames in stereo, or 4000 if the update makes the file mono.
    const int64_t samples = int64_t(m_chunk.field<uint32_t>(2)) * channels + update.addedBytes / bytesPerSample;
    bool written = m_chunk.changeField<uint16_t>(0, uint16_t(newChannels))
        && m_chunk.changeField<uint32_t>(2, uint32_t(samples / newChannels));
    if (written && update.sampleRate != 0) {
        uint8_t rate[10];
        storeExtendedRate(rate, update.sampleRate);
        written = m_chunk.change(8, rate);
    }
    return written ? Walk::Continue : Walk::Stop;
}

Walk AIFFReader::takeSoundData()
{
    constexpr int64_t kHeaderSize = 8;  // data offset and block size
    if (m_reading.update && !m_chunk.changeSize(m_chunk.size() + m_reading.update->addedBytes))
        return Walk::Stop;
    // In a chunk shorter than its own header the offset stops at the chunk's end, which leaves 0
    // bytes of sound.
    int64_t offset = std::min(m_chunk.dataSize(), kHeaderSize);
    int64_t numBytes = m_chunk.dataSize() - offset;
    // The stated data offset moves the start of the sound: with 1008 bytes of data and an offset
    // of 16, the sound begins 24 bytes in and has 984 bytes. A negative offset, or one that would
    // leave nothing, is ignored.
    const auto unused = m_chunk.field<int32_t>(0);
    if (unused > 0 && unused < numBytes) {
        offset += unused;
        numBytes -= unused;
    }
    m_info.dataOffset = int32_t(m_chunk.dataPosition() + offset);
    m_soundBytes = numBytes;
    return Walk::Continue;
}

void AIFFReader::takeInstrument()
{
    // Six single bytes, the gain and three 16-bit loop fields. The first chunk that is long enough
    // counts, and what follows these fields is not read.
    constexpr size_t kSizeToSustainLoop = 14;
    if (m_instrument || m_chunk.data().size() < kSizeToSustainLoop)
        return;
    ByteReader reader(m_chunk.data());
    auto& instrument = m_instrument.emplace();
    instrument.baseNote = reader.read<uint8_t>();
    instrument.detune = reader.read<int8_t>();
    instrument.lowNote = reader.read<uint8_t>();
    instrument.highNote = reader.read<uint8_t>();
    instrument.lowVelocity = reader.read<uint8_t>();
    instrument.highVelocity = reader.read<uint8_t>();
    reader.skip(2);  // gain
    instrument.loopMode = reader.read<uint16_t>();
    instrument.loopBeginMarker = reader.read<uint16_t>();
    instrument.loopEndMarker = reader.read<uint16_t>();
}

void AIFFReader::takeLoopDescription()
{
    using Chunk = tagging::BasicTaggingChunk;
    if (m_chunk.data().size() < offsetof(Chunk, reserved))
        return;
    const int64_t numBeats = m_chunk.field<int32_t>(offsetof(Chunk, numberOfBeats));
    const auto rootKey = m_chunk.field<int16_t>(offsetof(Chunk, rootNote));
    const auto denominator = m_chunk.field<int16_t>(offsetof(Chunk, signatureDenominator));
    const bool loops = m_chunk.field<uint16_t>(offsetof(Chunk, loopType)) == 1;
    // A key of 0 or less counts as not named, which leaves the root key to the INST chunk.
    if (rootKey > 0) {
        m_info.rootKey = uint8_t(std::min<int16_t>(rootKey, 127));
        m_hasLoopKey = true;
    }
    // Beats are converted to eighths by the signature's lower number: 16 beats in 4/4 give 16 * 8
    // / 4 = 32, and 6 beats in 6/8 give 6. The product is formed in 64 bits, so a large count
    // cannot overflow; a negative result becomes 0.
    if (loops)
        m_info.numEighths = denominator == 0 ? 0 : float(std::max<int64_t>(numBeats * 8 / denominator, 0));
    else
        m_info.isOneShot = true;
}

void AIFFReader::takeTransients()
{
    using Chunk = tagging::TransientsChunk;
    TransientTable table;
    table.recordSize = sizeof(tagging::TransientEntry);
    table.positionAt = offsetof(tagging::TransientEntry, position);
    table.beginsWithKind = true;
    table.offset = m_chunk.dataPosition() + int64_t(sizeof(Chunk));
    // The stated number of entries is cut to the whole records that the chunk has room for.
    const int64_t countThere = (m_chunk.dataSize() - int64_t(sizeof(Chunk))) / table.recordSize;
    table.count = std::min<int64_t>(m_chunk.field<int32_t>(offsetof(Chunk, numEntries)), countThere);
    // With another version or no entries m_hasTransients stays false, and read() then clears the
    // beat count as well.
    if (m_chunk.field<uint16_t>(offsetof(Chunk, version)) != 1 || table.count < 1)
        return;
    readTransients(m_reading, table);
    m_hasTransients = true;
}

void AIFFReader::takeChs()
{
    // The types are compared as numbers, so CHSU replaces CHST and CHSV replaces both, in whatever
    // order they come. Of two chunks of the same type the later one is taken.
    if (m_chunk.type() < m_chsType)
        return;
    m_chsType = m_chunk.type();
    takeEmbeddedData(m_reading, eGetChs, m_chunk.dataPosition(), m_chunk.dataSize(), m_info.chsOffset, m_info.chsSize);
}

void AIFFReader::describeKeys()
{
    if (!m_instrument)
        return;
    // The loop description's key stands only if it named one and the beat count survived;
    // otherwise note and detune both come from the instrument. The key and velocity ranges are
    // taken from it in either case.
    if (!m_hasLoopKey || m_info.numEighths <= 0) {
        m_info.rootKey = m_instrument->baseNote;
        m_info.fineTune = m_instrument->detune;
    }
    m_info.lowKey = m_instrument->lowNote;
    m_info.highKey = m_instrument->highNote;
    m_info.lowVelocity = m_instrument->lowVelocity;
    m_info.highVelocity = m_instrument->highVelocity;
}

void AIFFReader::readMarkers()
{
    if (!m_markers)
        return;
    const auto data = m_markers->read(m_reading.file);
    ByteReader reader(data);
    for (int count = reader.read<uint16_t>(); count > 0; --count) {
        const auto id = reader.read<uint16_t>();
        const auto position = reader.read<uint32_t>();
        const auto name = reader.readBytes(reader.read<uint8_t>());
        if (reader.failed())
            break;
        // A name of 4 letters fills 5 bytes with its length, so a pad byte follows; one of 5
        // letters fills 6 and needs none. The pad may be missing after the last marker.
        if (name.size() % 2 == 0 && reader.left() > 0)
            reader.skip(1);  // the length byte and the name are padded together
        // Markers beyond the sound are dropped, but one at numFrames, right after the last frame,
        // is kept.
        if (position <= uint32_t(m_info.numFrames))
            takeNamedMarker(id, int32_t(position), {reinterpret_cast<const char*>(name.data()), name.size()});
    }
    m_info.numMarkers = m_reading.markersFound;
    m_info.numTempoEvents = m_reading.tempoEventsFound;
}

void AIFFReader::takeNamedMarker(uint16_t id, int32_t position, std::string_view name)
{
    // The order of the tests matters: a tempo, a signature or one of the fixed names is recognised
    // before the id is compared, so such a marker never bounds the loop.
    if (takeTempoOrSignature(m_reading, position, name))
        return;
    if (removePrefix(name, "Timestamp: ")) {
        const double value = decimalValue(name);
        // Only the first usable timestamp counts. The upper limit keeps the conversion to int64_t
        // within range.
        if (m_info.timestamp == 0 && value > 0 && value < double(std::numeric_limits<int64_t>::max())) {
            const auto timestamp = int64_t(value);
            // The time belongs to the marker's position and is moved back to the first frame:
            // 48000 at position 1000 becomes 47000. A time smaller than the position stays as it
            // is, so the result is not negative.
            m_info.timestamp = timestamp < position ? timestamp : timestamp - position;
        }
    } else if (name == "Start" || name == "Star") {
        m_regionStart = m_regionStart.value_or(position);
    } else if (name == "End  " || name == "End ") {
        m_regionEnd = m_regionEnd.value_or(position);
    } else if (m_instrument && id == m_instrument->loopBeginMarker) {
        m_loopBegin = position;
    } else if (m_instrument && id == m_instrument->loopEndMarker) {
        m_loopEnd = position;
    } else {
        removePrefix(name, "Generic: ");
        takeMarker(m_reading, position, name);
    }
}

void AIFFReader::setRegionAndLoop()
{
    if (m_regionStart && m_regionEnd) {
        // The end marker stands on the region's last frame.
        const int32_t end = std::min(*m_regionEnd, m_info.numFrames - 1) + 1;
        // With Start at 100 and End at 199, end becomes 200 and the region has 100 frames. If the
        // end does not lie behind the start, the whole file is the region.
        const bool isWhole = end <= *m_regionStart;
        m_info.regionStart = isWhole ? 0 : *m_regionStart;
        m_info.regionLength = isWhole ? m_info.numFrames : end - *m_regionStart;
    }
    const bool loops = m_instrument && (m_instrument->loopMode == 1 || m_instrument->loopMode == 2);
    if (loops && m_loopBegin && m_loopEnd) {
        // Unlike the region's end, the loop's end marker is not part of the loop, so the length is
        // the plain difference. Markers in reverse order or less than 2 frames apart give a length
        // of 0.
        const int32_t length = *m_loopEnd - *m_loopBegin;
        m_info.loopStart = *m_loopBegin;
        m_info.loopLength = length < 2 ? 0 : length;
    }
}

}  // namespace

int32_t ReadAIFFInfo(AudioFileReading& reading)
{
    return AIFFReader(reading).read();
}
