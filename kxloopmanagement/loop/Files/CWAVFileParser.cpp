/*
 * Fills the base class's sound location, format, music, transients and texts from a RIFF
 * container. IFileParser::parse() runs the container, data and format steps once, then the
 * requested ones, which look up their chunks in the list made after the container header. Where
 * beats or transients are missing or unusable, they are estimated from the length or detected in
 * the sound. The transient step relies on the basic info, so that must be parsed in the same call
 * or an earlier one.
 */
#include "kxloopmanagement/loop/Files/CWAVFileParser.h"

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/TextEncoding.h"
#include "platform/base/WaveChunks.h"

using ztcore::CParamException;

namespace loop {

void CWAVFileParser::readContainerHeader()
{
    // Leaves the position at the container's type. Reading that type moves on to the first chunk,
    // where the listing starts.
    if (!seekContainer("RIFF"))
        CParamException("couldn't find RIFF tag").raise();
    if (file().readFourCC() != bytes::fourCC("WAVE"))
        CParamException("WAVE is not in the RIFF tag!").raise();
}

void CWAVFileParser::readDataChunk()
{
    const auto* chunk = findChunk("data");
    if (!chunk)
        CParamException("couldn't find data tag").raise();
    // Samples start right at the chunk's data, so there is no header to leave out.
    setData(*chunk, 0);
}

void CWAVFileParser::readFormat()
{
    const auto* chunk = findChunk("fmt ");
    if (!chunk)
        CParamException("couldn't find format tag").raise();
    const wave::Format stored(readChunk(file(), *chunk));
    const auto bits = stored.bitsPerSample;
    // Most programs write 24 bits and surround in an extensible format.
    const bool isExtended = stored.tag == wave::Extensible && stored.extension.hasKnownGUID;
    // With an unknown GUID the tag stays Extensible, which the next check rejects.
    const uint16_t tag = isExtended ? stored.extension.tag : stored.tag;
    if (tag != wave::Integer && tag != wave::Float)
        CParamException("unsupported WAV format (the format tag is %x)", unsigned(tag)).raise();
    if (tag == wave::Integer && bits > 32)
        CParamException("PCM sample size is greater than 32 bits (it is %u bits)", bits).raise();
    if (bits < 8)
        CParamException("sample size is less than 8 bits (it is %u bits)", bits).raise();
    AudioStreamBasicDescription format;
    format.formatID = kLinearPCM;
    // WAVE stores integer samples of 8 bits unsigned and wider ones signed; no flags means
    // unsigned integers.
    format.formatFlags = tag == wave::Float ? kPCMIsFloat : bits == 8 ? kPCMFlagsAreAllClear : kPCMIsSigned;
    format.channelsPerFrame = stored.channels;
    format.sampleRate = double(float(stored.sampleRate));
    format.bitsPerChannel = bits;
    format.framesPerPacket = 1;
    // Samples occupy whole bytes: 20 bits in stereo give 2 * ((20 + 7) / 8) = 6 bytes per frame.
    // Zero channels give 0, which setFormat() refuses.
    format.bytesPerFrame = format.bytesPerPacket = format.channelsPerFrame * ((format.bitsPerChannel + 7) / 8);
    setFormat(format);
}

void CWAVFileParser::readBasicInfo()
{
    tagging::BasicTaggingChunk info;
    if (const auto* chunk = findChunk("acid")) {
        const wave::Loop stored(readChunk(file(), *chunk));
        info.numberOfBeats = stored.beats;
        info.rootNote = stored.rootNote;
        if (stored.isOneShot)
            info.loopType = kOneShot;
    }
    // A one-shot counts even without beats. A loop with 0 beats is treated as if there were no
    // chunk, and its root note is dropped too.
    if (info.numberOfBeats != 0 || info.loopType == kOneShot) {
        m_basicInfo = info;
        m_basicInfo.signatureNumerator = m_basicInfo.signatureDenominator = 4;
        m_beatsAsStored = info.numberOfBeats;
    } else {
        estimateMusic();
    }
}

void CWAVFileParser::readTransients()
{
    // A one-shot keeps an empty list: nothing is read or detected.
    if (isOneShot())
        return;
    const auto* chunk = findChunk("strc");
    if (!chunk || !takeTransients(readChunk(file(), *chunk)))
        detectTransients();
}

// Replaces the transients only if the whole list is usable. On false, the sensitivity and division
// may already be set from the chunk, and the detection that follows in readTransients() then uses
// them.
bool CWAVFileParser::takeTransients(std::span<const uint8_t> data)
{
    using namespace wave::transients;
    constexpr uint32_t kHighestDivisionCode = 6;
    if (data.size() < headerSize + recordSize)
        return false;
    setSensitivity(bytes::loadLittle<int32_t>(&data[sensitivityAt]));
    const auto divisionCode = bytes::loadLittle<uint32_t>(&data[divisionAt]);
    // The code is a power of two: 4 gives 16 divisions per bar. Codes above 6 give 8.
    setDivision(divisionCode <= kHighestDivisionCode ? 1 << divisionCode : 8);

    struct Marker {
        uint16_t kind;
        int32_t position;
    };
    std::vector<Marker> markers;
    for (auto left = data.subspan(headerSize); left.size() >= recordSize; left = left.subspan(recordSize)) {
        markers.push_back(
            {bytes::loadLittle<uint16_t>(&left[kindAt]), bytes::loadLittle<int32_t>(&left[positionAt])});
        // One marker beyond the end of the sound discards the list; a marker exactly at the end is
        // allowed.
        if (markers.back().position > frameCount())
            return false;
    }

    // The list begins at its last marker with position 0. Ignore one at the very end, which is padding.
    size_t start = 0;
    // For positions 0, 100, 0, 50, 200, 0 the list starts at the third marker. The loop below
    // takes 0, 50 and 200, and stops at the last 0 because it goes backwards.
    for (size_t i = 0; i + 1 < markers.size(); ++i) {
        if (markers[i].position == 0)
            start = i;
    }
    std::vector<TransientMarker> taken;
    int32_t previous = -1;
    for (const auto& marker : std::span(markers).subspan(start)) {
        if (marker.position < previous)
            break;
        // Other kinds are not taken but still advance `previous`, so a marker at the same position
        // after them is dropped, like a duplicate.
        if ((marker.kind == 0 || marker.kind == 2) && marker.position > previous)
            taken.push_back({.position = uint32_t(marker.position)});
        previous = marker.position;
    }
    if (taken.size() < 2)
        return false;
    m_transients = std::move(taken);
    m_areTransientsValid = true;
    return true;
}

void CWAVFileParser::readTextChunks()
{
    for (const auto& chunk : chunks()) {
        if (chunk.type != bytes::fourCC("LIST"))
            continue;
        const auto data = readChunk(file(), chunk);
        ByteReader reader(data, ByteOrder::Little);
        if (reader.read<uint32_t>() != bytes::loadLittle<uint32_t>("INFO"))
            continue;
        // An entry needs 4 bytes of type, 4 of size and at least one of text.
        while (reader.left() > 8) {
            if (data[reader.position()] == 0) {  // a pad byte
                reader.skip(1);
                continue;
            }
            const auto type = bytes::loadBig<uint32_t>(reader.readBytes(4).data());
            const auto size = std::min<size_t>(reader.read<uint32_t>(), reader.left());
            const auto stored = reader.readBytes(size);
            const std::string_view text(reinterpret_cast<const char*>(stored.data()), stored.size());
            auto* place = type == bytes::fourCC("INAM") ? &m_texts.name
                : type == bytes::fourCC("IART")         ? &m_texts.author
                : type == bytes::fourCC("ICOP")         ? &m_texts.copyright
                : type == bytes::fourCC("ICMT")         ? &m_texts.annotation
                                                        : nullptr;
            // Text ends at its first zero byte, or with the entry if there is none. If it cannot
            // be decoded, the field becomes empty. A later entry of the same type replaces an
            // earlier one.
            if (place)
                *place = decodeLegacyText(text.substr(0, text.find('\0'))).value_or("");
        }
    }
}

}  // namespace loop
