/*
 * Serves frame requests from a file, either by copying packets that already are client frames or
 * by pulling packets through a converter. ReadFrames() turns failures into a status, and read()
 * checks the request and seeks unless it continues at m_clientPosition. Then copyFrames() or
 * convertFrames() fills the buffer. Both paths end in readPackets(), which advances
 * m_packetPosition; the converter gets there through supplyPackets(). The delay and preroll from
 * prepareDecoder() decide where seek() starts to decode.
 */
#include "kxfiles/Source/XStream/Frames/XStreamConverter.h"

#include "kxfiles/Source/XStream/Utility/CAXException.h"
#include "platform/audio/codecs/AudioConverter.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/Clock.h"

namespace {

constexpr uint32_t kMP3SeekPreroll = 1743;
// Beyond the end of any file, and small enough to be multiplied by a ratio of rates.
constexpr int64_t kFarthestFrame = int64_t(1) << 46;
// Buffers of a converter have 32-bit sizes.
constexpr size_t kLargestPiece = 1 << 30;

}  // namespace

// Determines how many frames a codec has added before and after the sound.
void XStreamConverter::prepareDecoder()
{
    const bool isMP3 = m_fileFormat.formatID == kFormatMP3;
    AudioConverter::PrimeInfo priming;
    XStreamPacketTableInfo table;
    if (m_fileFormat.formatID != kLinearPCM && getFileValue(kXStreamPacketTableInfo, table) == 0
        && (table.primingFrames > 0 || table.remainderFrames > 0)) {
        priming = {uint32_t(table.primingFrames), uint32_t(table.remainderFrames)};
        m_validFrames = table.validFrames;
    }
    // For MP3, a stored delay replaces the priming from the table, while m_validFrames keeps the
    // table's value.
    if (uint32_t delay = 0; isMP3 && getFileValue(kXStreamEncodingDelay, delay) == 0)
        priming = {delay, 0};
    converter()->setPrimeInfo(priming);
    // seek() adds this delay to get from a source frame to a frame position in the file. For MP3
    // and AAC it uses the source frame unchanged.
    m_decodeDelay = isMP3 || m_fileFormat.formatID == kFormatAAC ? 0 : priming.leadingFrames;
    m_seekPreroll = std::max(isMP3 ? kMP3SeekPreroll : 0, audioformat::prerollFrames(m_fileFormat));
}

void XStreamConverter::ReadFrames(XStreamFrameRequest& request) noexcept
{
    const auto busy = becomeBusy();
    request.actualCount = 0;
    // A closed converter reports this status with no frames and leaves the buffer untouched, but
    // the request is still completed.
    request.status = kXStreamClosing;
    if (m_mode != Mode::Closed) {
        try {
            request.status = read(request);
        } catch (const CAXException& exception) {
            request.status = exception.error;
        } catch (...) {
            request.status = kXStreamUnspecified;
        }
        // The converter's state is undefined after a failure; the next read resets it by seeking.
        m_clientPosition = request.status == 0 ? std::optional(request.position + request.actualCount) : std::nullopt;
        const size_t frameSize = m_clientFormat.bytesPerFrame;
        // With 512 frames requested and 100 delivered, frames 100 to 511 become silence. After a
        // failure, the frames counted before it are kept.
        if (auto* frames = static_cast<uint8_t*>(request.buffer))
            audioformat::fillWithSilence(
                m_clientFormat, {frames + request.actualCount * frameSize, frames + request.requestCount * frameSize});
    }
    request.complete();
}

OSStatus XStreamConverter::read(XStreamFrameRequest& request)
{
    if (m_mode != Mode::Reading || m_clientFormat.formatID == 0)
        return kXStreamOutOfOrder;
    if (!request.buffer || request.position < 0)
        return kFileBadParameter;
    if (request.position > kFarthestFrame)
        return kFileEnd;
    m_access = request.access();

    if (m_converts) {
        m_poolEntry.lastUsed = microsecondsNow();
        if (!converter()) {
            // A new converter knows nothing of the packets before this one, so the position is
            // cleared to force a seek.
            m_clientPosition.reset();
            makeConverter();
        }
        // The time is the one just stored as lastUsed, so this stream's own entry cannot count as
        // idle if its turn comes.
        XStreamConverterPool::Shared().Sweep(m_poolEntry.lastUsed);
        sizeInputBuffer();
    }
    // An empty m_clientPosition equals no position, so it leads to a seek as well.
    if (const OSStatus status = m_clientPosition == request.position ? 0 : seek(request.position))
        return status;

    const std::span frames(
        static_cast<uint8_t*>(request.buffer), size_t(request.requestCount) * m_clientFormat.bytesPerFrame);
    const OSStatus status =
        m_converts ? convertFrames(frames, request.actualCount) : copyFrames(frames, request.actualCount);
    // Fewer frames than requested count as the end of the file, even if some were delivered.
    // ReadFrames() then clears m_clientPosition, and the next read seeks.
    return status == 0 && request.actualCount < request.requestCount ? kFileEnd : status;
}

OSStatus XStreamConverter::seek(int64_t frame)
{
    if (!m_converts) {
        m_packetPosition = frame;
        return 0;
    }
    const auto start = converter()->startingPointFor(frame);
    if (start.sourceFrame >= m_validFrames)
        return kFileEnd;
    const int64_t decodedFrame = start.sourceFrame + m_decodeDelay;
    // Decoding starts m_seekPreroll frames early, so that the decoder has settled when it reaches
    // the target. Near the start of the file this is cut off at frame 0.
    XStreamPacketTranslation place {.frame = std::max<int64_t>(decodedFrame - m_seekPreroll, 0)};
    if (const OSStatus status = getFileValue(kXStreamFrameToPacket, place))
        return status == kXStreamInvalidPacket ? kFileEnd : status;

    const int64_t firstFrameOfPacket = place.frame - place.frameOffsetInPacket;
    m_packetPosition = place.packet;
    // These are frames in the client's format, which convertFrames() drops after conversion. The
    // skip passed to reset() below counts decoded frames instead.
    m_skipFrames = start.framesToDiscard;
    // For decoded frame 5000, a preroll of 1743 leads to frame 3257. With 1152 frames per packet
    // that is 953 frames into packet 2, which starts at 2304, so 2696 frames are skipped.
    converter()->reset({.skip = decodedFrame - firstFrameOfPacket, .length = m_validFrames - start.sourceFrame});
    return 0;
}

// For a file whose packets already are frames in the client's format.
OSStatus XStreamConverter::copyFrames(std::span<uint8_t> frames, uint32_t& count)
{
    while (!frames.empty()) {
        // The packet count is left open, so the size of the buffer limits the read.
        XStreamFile::PacketRead read {
            .numPackets = UINT32_MAX, .buffer = frames.first(std::min(frames.size(), kLargestPiece))};
        const OSStatus status = readPackets(read);
        count += read.numPackets;
        frames = frames.subspan(read.numBytes);
        if (status != 0 || read.numPackets == 0)
            return status;
    }
    return 0;
}

OSStatus XStreamConverter::convertFrames(std::span<uint8_t> frames, uint32_t& count)
{
    const size_t frameSize = m_clientFormat.bytesPerFrame;
    while (!frames.empty()) {
        // Frames before the target of a seek are also decoded into the caller's buffer.
        const bool discards = m_skipFrames > 0;
        uint32_t produced = 0;
        // While discarding, a piece is no longer than what is left to discard, so discarded and
        // delivered frames never share one. With 700 frames to skip and room for 512, full pieces
        // of 512 and 188 are dropped before the first frame is kept.
        const OSStatus status = produce(
            frames.first(std::min(frames.size(), discards ? m_skipFrames * frameSize : kLargestPiece)), produced);
        if (discards) {
            m_skipFrames -= produced;
        } else {
            count += produced;
            frames = frames.subspan(produced * frameSize);
        }
        if (status != 0 || produced == 0)
            return status;
    }
    return 0;
}

OSStatus XStreamConverter::produce(std::span<uint8_t> frames, uint32_t& count)
{
    AudioBuffer buffer {m_clientFormat.channelsPerFrame, uint32_t(frames.size()), frames.data()};
    AudioPackets output {{&buffer, 1}, buffer.byteSize / m_clientFormat.bytesPerFrame};
    const OSStatus status = converter()->fill(
        [this](uint32_t wanted, AudioPackets& packets) { return supplyPackets(wanted, packets); }, output);
    count = output.count;
    return status;
}

// The converter's input. One packet more than it asks for usually spares it a second call.
OSStatus XStreamConverter::supplyPackets(uint32_t wanted, AudioPackets& packets)
{
    const bool isDescribed = !m_packetDescriptions.empty();
    const size_t capacity = isDescribed ? m_packetDescriptions.size() : m_inputBuffer.size();
    // The sum is made in size_t, so that a 64-bit build does not wrap to 0 when UINT32_MAX packets
    // are wanted.
    XStreamFile::PacketRead read {.numPackets = uint32_t(std::min(size_t(wanted) + 1, capacity)),
        .buffer = m_inputBuffer,
        .descriptions = isDescribed ? m_packetDescriptions.data() : nullptr};
    const OSStatus status = readPackets(read);
    // A member rather than a local, because the converter uses the list after this function has
    // returned.
    m_inputBufferList = {m_fileFormat.channelsPerFrame, read.numBytes, m_inputBuffer.data()};
    packets = {{&m_inputBufferList, 1}, read.numPackets, read.descriptions};
    return status;
}

// At the end of the file, returns fewer packets, then none, without an error.
OSStatus XStreamConverter::readPackets(XStreamFile::PacketRead& read)
{
    read.startPacket = m_packetPosition;
    const OSStatus status = m_file->Gate().pass([&] { return m_file->ReadPackets(m_access, read); });
    if (status != 0 && status != kFileEnd) {
        // copyFrames() adds these counts before it looks at the status, so they must be 0 after a
        // failure.
        read.numPackets = read.numBytes = 0;
        return status;
    }
    m_packetPosition += read.numPackets;
    return 0;
}
