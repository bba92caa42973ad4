/*
 * Runs the parsing steps that the format's parser supplies, and holds what they share: the chunk
 * list, the sound's location and format, and the flags of finished parts. The header steps come
 * first, since the others need the chunks and the format. The rest derives values from that state:
 * durations, estimated beats, positions at another sample rate and detected transients.
 */
#include "kxloopmanagement/loop/Files/IFileParser.h"

#include <cmath>

#include "kxloopmanagement/ztcore/CException.h"

using ztcore::CParamException;

namespace loop {
namespace {

// frameCount() divides by the bytes per frame, so a zero must never be stored.
bool isValid(const AudioStreamBasicDescription& format)
{
    return format.bytesPerPacket != 0 && format.bytesPerFrame != 0;
}

}  // namespace

void IFileParser::parse(uint16_t flags)
{
    parseHeader();
    const auto isWanted = [wanted = flags & ~m_doneFlags](uint16_t flag) { return (wanted & flag) != 0; };
    // The order matters: detecting transients uses the loop type and beats that the basic info
    // sets.
    if (isWanted(ParseFlag::BasicInfo))
        readBasicInfo();
    if (isWanted(ParseFlag::Transients))
        readTransients();
    if (isWanted(ParseFlag::TextChunks))
        readTextChunks();
    if (isWanted(ParseFlag::Category))
        readCategory();
    if (isWanted(ParseFlag::TransientCheck))
        checkTransients();
    // Reached only if no step has thrown; otherwise the next call repeats the requested steps.
    m_doneFlags |= flags;
}

void IFileParser::parseHeader()
{
    if ((m_doneFlags & ParseFlag::Format) != 0)
        return;
    file().seek(0);
    readContainerHeader();
    m_chunks = listChunks();
    readDataChunk();
    readFormat();
    m_doneFlags |= ParseFlag::Format | ParseFlag::Data;
}

const Chunk* IFileParser::findChunk(const char (&type)[5]) const
{
    // The first chunk of a type wins. The pointer refers into m_chunks and is valid as long as
    // that list is unchanged.
    const auto found = std::ranges::find(m_chunks, bytes::fourCC(type), &Chunk::type);
    return found != m_chunks.end() ? &*found : nullptr;
}

bool IFileParser::beginsWith(const char (&container)[5], const char (&first)[5], const char (&second)[5])
{
    constexpr int64_t kHeaderSize = 8;
    file().seek(0);
    // The stated size leaves out the 8 bytes of type and size: a file of 1044 bytes must state
    // 1036.
    if (file().readFourCC() != bytes::fourCC(container) || file().readUInt32() + kHeaderSize != file().size())
        return false;
    file().readFourCC();  // the container's type
    for (const auto type : {bytes::fourCC(first), bytes::fourCC(second)}) {
        if (file().readFourCC() != type)
            return false;
        const int64_t size = file().readUInt32();
        file().seek(file().position() + size);
    }
    // Seeking does not check the end, so a chunk that claims more than the file has is noticed
    // here.
    return file().position() <= file().size();
}

bool IFileParser::seekContainer(const char (&type)[5])
{
    constexpr int64_t kHeaderSize = 8;
    const auto wanted = bytes::fourCC(type);
    file().seek(0);
    int64_t position = kHeaderSize;
    if (file().readFourCC() != wanted) {
        // The container may itself be a chunk within the file. List from the start again, as the
        // listing begins at the current position.
        file().seek(0);
        const auto containers = loop::listChunks(file());
        const auto found = std::ranges::find(containers, wanted, &Chunk::type);
        if (found == containers.end())
            return false;
        position = found->position;
    }
    file().seek(position);
    return true;
}

void IFileParser::setFormat(const AudioStreamBasicDescription& format)
{
    if (!isValid(format))
        CParamException("new format info is not valid. Cannot set").raise();
    m_format = format;
}

const AudioStreamBasicDescription& IFileParser::getFormat() const
{
    if (!m_format)
        CParamException("format info is not valid. Cannot return").raise();
    return *m_format;
}

void IFileParser::setData(const Chunk& chunk, int64_t headerSize)
{
    m_dataOffset = chunk.position + headerSize;
    // With a header of 8 bytes, a chunk of 1000 at 54 in a file of 800 starts at 62 and has
    // min(992, 738) = 738 bytes. A start past the end gives 0.
    m_dataLength = std::max<int64_t>(std::min(chunk.size - headerSize, file().size() - m_dataOffset), 0);
}

// An incomplete last frame is not counted.
int64_t IFileParser::frameCount() const { return m_dataLength / getFormat().bytesPerFrame; }

double IFileParser::seconds() const
{
    const double frames = double(frameCount()), rate = getFormat().sampleRate;
    return rate > 0 ? frames / rate : 0;
}

void IFileParser::estimateMusic()
{
    constexpr float kShortestLoop = 0.5F, kLongestLoop = 30;
    estimateBeats();
    m_basicInfo.signatureNumerator = m_basicInfo.signatureDenominator = 4;
    if (duration() < kShortestLoop || duration() > kLongestLoop)
        m_basicInfo.loopType = kOneShot;
}

void IFileParser::estimateBeats()
{
    constexpr double kLowestTempo = 75;
    constexpr uint32_t kMostBeats = 256;
    m_basicInfo.numberOfBeats = 1;
    // 8 seconds need at least 75 * 8 / 60 = 10 beats, so the count doubles from 1 to 16, which is
    // 120 bpm.
    while (m_basicInfo.numberOfBeats < kMostBeats && m_basicInfo.numberOfBeats * 60 < kLowestTempo * duration())
        m_basicInfo.numberOfBeats *= 2;
    m_basicInfo.rootNote = 0;
}

int32_t IFileParser::quarterNoteCount() const
{
    if (m_basicInfo.signatureDenominator == 0)
        return 0;
    // Six beats in 6/8 are 6 * 4 / 8 = 3 quarter notes. The limits keep the conversion to int32_t
    // defined for huge stored counts.
    const double count = m_basicInfo.numberOfBeats * 4.0 / m_basicInfo.signatureDenominator;
    return int32_t(std::clamp<double>(count, INT32_MIN, INT32_MAX));
}

std::vector<TransientMarker> IFileParser::getTransients() const
{
    auto markers = m_transients;
    // getFormat() throws without a format, so it is asked last, when there is something to
    // convert.
    if (m_targetSampleRate <= 0 || markers.empty() || m_targetSampleRate == getFormat().sampleRate)
        return markers;
    const double ratio = m_targetSampleRate / getFormat().sampleRate;
    for (auto& marker : markers)
        marker = {.position = uint32_t(std::clamp<double>(std::round(ratio * marker.position), 0, UINT32_MAX))};
    return markers;
}

int64_t IFileParser::targetDataLength() const
{
    const auto& format = getFormat();
    if (m_targetSampleRate <= 0 || format.sampleRate <= 0 || m_targetSampleRate == format.sampleRate)
        return m_dataLength;
    // Rounds down to whole frames before multiplying: 1000 frames of 4 bytes from 44100 to 48000
    // Hz become 1088 frames, or 4352 bytes.
    return int64_t(double(frameCount()) * m_targetSampleRate / format.sampleRate) * format.bytesPerFrame;
}

void IFileParser::detectTransients()
{
    // The energies do not depend on sensitivity or division, so detecting again with other
    // settings does not measure the sound again.
    if (!m_energies)
        m_energies = measureEnergies(file(), {getFormat(), frameCount(), m_dataOffset, {}});
    m_transients = findTransients(
        *m_energies, {.sensitivity = m_sensitivity, .division = m_division, .quarterNoteCount = quarterNoteCount()});
}

}  // namespace loop
