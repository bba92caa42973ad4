/*
 * Writes client frames to a file, either as finished packets or through an encoder.
 * prepareFileForWriting() belongs before the first write, which leaves the mode it requires; it
 * settles the data format and the packet size by which encode() divides. WriteFrames() passes
 * packets straight to writePackets(), or has encode() pull the caller's frames through the
 * converter and write the result. finishWrittenFile() drains the converter and then records which
 * frames are sound.
 */
#include "kxfiles/Source/XStream/Frames/XStreamConverter.h"

#include <utility>

#include "kxfiles/Source/XStream/Utility/CAXException.h"
#include "platform/audio/codecs/AudioConverter.h"

using xstream::bytesOf;

namespace {

// Ends a fill() when the caller's frames are used up, without ending the converter's input.
constexpr OSStatus kNoMoreFramesForNow = bytes::fourCC("nein");

}  // namespace

void XStreamConverter::prepareFileForWriting()
{
    if (m_mode != Mode::OpenedForWriting)
        throw CAXException {"new file not prepared", kXStreamOutOfOrder};
    auto format = converter() ? converter()->outputFormat() : m_fileFormat;
    if (format.sampleRate == 0)
        format.sampleRate = m_clientFormat.sampleRate;
    // A rate of 0 is accepted as long as no client format is set, since there is no rate to take
    // over yet.
    if (format.sampleRate == 0 && m_clientFormat.formatID != 0)
        throw CAXException {"file's sample rate is 0", kXStreamUnsupportedFormat};
    if (format != m_fileFormat)
        CAXException::ThrowIfError(
            setFileProperty(kXStreamDataFormat, bytesOf(format)), "couldn't update file's data format");
    m_fileFormat = format;
    // The status is ignored, so a file that refuses this property is still prepared.
    setFileProperty(kXStreamDeferSizeUpdates, bytesOf(uint32_t(1)));

    if (converter()) {
        if (const auto cookie = converter()->compressionCookie(); !cookie.empty())
            CAXException::ThrowIfError(setFileProperty(kXStreamMagicCookie, cookie), "set audio file's magic cookie");
        m_maxPacketSize = converter()->maximumOutputPacketSize();
        m_inputBuffer.clear();
    }
    if (m_fileLayout.ChannelCount() > 0)
        CAXException::ThrowIfError(
            setFileProperty(kXStreamChannelLayout, m_fileLayout.Bytes()), "could not set the file's channel layout");
}

void XStreamConverter::WriteFrames(XStreamFrameRequest& request)
{
    const auto busy = becomeBusy();
    request.actualCount = 0;
    if ((m_mode != Mode::OpenedForWriting && m_mode != Mode::Writing) || (m_converts && !converter()))
        throw CAXException {"can't write to this file", kXStreamOutOfOrder};
    const bool isPlanar = m_converts && m_clientFormat.formatFlags & kPCMIsNonInterleaved;
    // Planar channels follow one another in the caller's buffer. For 512 stereo frames with 4
    // bytes per frame and channel, bufferSize is 2048, the second channel starts at byte 2048, and
    // 4096 bytes are needed.
    const uint32_t numBuffers = isPlanar ? m_clientFormat.channelsPerFrame : 1;
    const uint64_t bufferSize =
        uint64_t(request.requestCount) * (m_converts ? m_clientFormat.bytesPerFrame : m_fileFormat.bytesPerPacket);
    // When byteCount is 0, the limit is UINT32_MAX, so that bufferSize still fits the 32-bit size
    // of an AudioBuffer.
    if (!request.buffer || bufferSize * numBuffers > (request.byteCount > 0 ? request.byteCount : UINT32_MAX))
        throw CAXException {"write audio file", kFileBadParameter};
    m_access = request.access();
    auto* data = static_cast<uint8_t*>(request.buffer);

    if (!m_converts) {
        // Set before writing: without a converter, a failed write loses no state, so writing may
        // go on after an exception.
        m_mode = Mode::Writing;
        request.actualCount = writePackets(request.requestCount, {data, bufferSize}, nullptr);
        return;
    }
    std::vector<AudioBuffer> buffers;
    for (uint32_t i = 0; i < numBuffers; ++i)
        buffers.push_back({m_clientFormat.channelsPerFrame / numBuffers, uint32_t(bufferSize), data + i * bufferSize});
    // After a failure the converter has lost packets, and still refers to the caller's buffer. Never use it again.
    m_mode = Mode::WriteFailed;
    encode({buffers, request.requestCount}, false);
    m_mode = Mode::Writing;
    request.actualCount = request.requestCount;
}

// Writes all packets that are complete now; with `isLast`, also those still inside the converter.
void XStreamConverter::encode(AudioPackets frames, bool isLast)
{
    sizeInputBuffer();
    // Hands over the frames once and leaves `frames` empty. A second call then supplies nothing:
    // with `isLast` the status 0 marks the end of the input, otherwise the special status stops
    // fill() and keeps the converter usable for the next write.
    const AudioConverter::Input supply = [&](uint32_t, AudioPackets& packets) {
        packets = std::exchange(frames, {});
        return packets.count > 0 || isLast ? 0 : kNoMoreFramesForNow;
    };
    for (OSStatus status = 0; status == 0;) {
        AudioBuffer buffer {m_fileFormat.channelsPerFrame, uint32_t(m_inputBuffer.size()), m_inputBuffer.data()};
        AudioPackets output {{&buffer, 1}, buffer.byteSize / m_maxPacketSize,
            m_packetDescriptions.empty() ? nullptr : m_packetDescriptions.data()};
        status = converter()->fill(supply, output);
        // The special status can come with finished packets. They are still written below, and
        // then the loop ends.
        if (status != kNoMoreFramesForNow)
            CAXException::ThrowIfError(status, "convert audio packets (write)");
        // Without this, draining would not end, because fill() keeps returning 0 once the
        // converter is empty.
        if (output.count == 0)
            break;
        writePackets(output.count, std::span(m_inputBuffer).first(buffer.byteSize), output.descriptions);
    }
}

uint32_t XStreamConverter::writePackets(
    uint32_t count, std::span<const uint8_t> data, const AudioStreamPacketDescription* descriptions)
{
    XStreamFile::PacketWrite write {m_packetPosition, count, data, descriptions};
    const OSStatus status = m_file->Gate().pass([&] {
        // A tag that was set in the meantime may be after the sound.
        const OSStatus flushed = m_file->IsOptimized() ? 0 : m_file->Flush();
        return flushed != 0 ? flushed : m_file->WritePackets(m_access, write);
    });
    CAXException::ThrowIfError(status, "write audio file");
    // Reached only after success, so a failed write leaves the position where it was.
    m_packetPosition += write.numPackets;
    return write.numPackets;
}

void XStreamConverter::finishWrittenFile()
{
    // Must come first, as the last packets belong to the total that is read from the table below.
    encode({}, true);
    const auto priming = converter()->primeInfo();
    XStreamPacketTableInfo table;
    if (getFileValue(kXStreamPacketTableInfo, table) != 0)
        return;  // the format cannot store which frames are sound
    // The total stays the same and is only divided anew. If the table has 10240 valid frames and
    // no others, a priming of 2112 leading and 960 trailing frames leaves 7168 valid ones.
    const int64_t total = table.validFrames + table.primingFrames + table.remainderFrames;
    table = {total - priming.leadingFrames - priming.trailingFrames, int32_t(priming.leadingFrames),
        int32_t(priming.trailingFrames)};
    CAXException::ThrowIfError(setFileProperty(kXStreamPacketTableInfo, bytesOf(table)), "write audio file");
}
