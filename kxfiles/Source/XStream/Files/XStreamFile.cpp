/*
 * Opens, reads, writes and closes a sound file on behalf of the format classes derived from it.
 * Opening runs from openDescriptor(), which attaches the data source, to finishOpening(), which
 * lets the subclass parse the header in OpenFromDataSource(). By default, packet calls turn into
 * byte calls, and these add m_dataOffset before they reach the data source. A write that lengthens
 * the sound updates the counts and sets m_sizeDirty; UpdateSize() then rewrites the header, at
 * once or, while m_deferSizeUpdates is set, at the next Flush() or Close().
 */
#include "kxfiles/Source/XStream/Files/XStreamFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <utility>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/FileSystem.h"
#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/Source/XStream/Sources/XStreamAlignedSource.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/base/OpenFile.h"

using bytes::fourCC;

namespace {

constexpr mode_t kModeOfNewFiles = 0700;
constexpr uint32_t kFramesBufferedAtFirst = 32768;

uint32_t bufferSizeFor(const AudioStreamBasicDescription& format, uint64_t frames)
{
    // Stands in when bytesPerFrame is 0, as it is before a header has been parsed. 32768 frames
    // then give 131072 bytes. The product is formed in 64 bits and capped, so it cannot wrap to a
    // small buffer.
    constexpr uint32_t kUsualBytesPerFrame = 4;
    return uint32_t(std::min<uint64_t>(
        frames * (format.bytesPerFrame > 0 ? format.bytesPerFrame : kUsualBytesPerFrame), UINT32_MAX));
}

// The compression types that stand for samples of a fixed width; 0 for others.
uint32_t bitsOfCompressionType(uint32_t type)
{
    switch (type) {
    case fourCC("raw "): return 8;
    case fourCC("twos"):
    case fourCC("sowt"): return 16;
    case fourCC("in24"): return 24;
    case fourCC("in32"):
    case fourCC("23ni"):
    case fourCC("fl32"): return 32;
    case fourCC("fl64"): return 64;
    default: return 0;
    }
}

}  // namespace

// Does not write deferred sizes itself, so Close() has to come first if they are to reach the
// header.
XStreamFile::~XStreamFile() = default;

// ---- Opening and closing

OSStatus XStreamFile::OpenWithFormat(
    const std::string& path, const AudioStreamBasicDescription* clientFormat, uint32_t flags, uint32_t permissions)
{
    if (const OSStatus status = Open(path, flags, permissions))
        return status;
    // Only the presence of a client format matters here, not its contents. A format ID that is
    // still 0 after parsing means that no data format was set.
    if (!clientFormat || m_dataFormat.formatID != 0)
        return 0;
    Close();
    return kXStreamUnsupportedFormat;
}

OSStatus XStreamFile::CreateChecked(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    m_permissions = permissions;  // some data formats are read but never written
    // Both checks come before Create(), so a refused format leaves no new file behind.
    if (!IsDataFormatValid(format) || !IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    return Create(path, format, flags, permissions);
}

OSStatus XStreamFile::Open(const std::string& path, uint32_t flags, uint32_t permissions)
{
    if (const OSStatus status = openDescriptor(path, O_RDONLY, permissions))
        return status;
    return finishOpening(flags);
}

OSStatus XStreamFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    if (const OSStatus status = openDescriptor(path, O_RDWR | O_CREAT | O_EXCL, permissions))
        return status;
    UpdateDataFormat(format);
    return finishOpening(flags);
}

OSStatus XStreamFile::Initialize(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t, uint32_t permissions)
{
    if (const OSStatus status = openDescriptor(path, O_RDWR, permissions))
        return status;
    // The format is checked before the file is emptied, so a refused one leaves the old contents
    // in place.
    if (const OSStatus status = UpdateDataFormat(format))
        return status;
    if (const OSStatus status = m_dataSource->SetSize(0))
        return status;
    return InitializeDataSource();
}

OSStatus XStreamFile::Close()
{
    // The sizes have to be written while the data source still exists. A second call finds none
    // and returns 0.
    const OSStatus status = m_dataSource ? UpdateSizeIfDirty() : 0;
    m_dataSource.reset();
    return status;
}

OSStatus XStreamFile::Flush()
{
    if (!HasWritePermission())
        return kXStreamNoPermission;
    if (const OSStatus status = UpdateSizeIfDirty())
        return status;
    return m_optimized ? 0 : Optimize();
}

OSStatus XStreamFile::UpdateSizeIfDirty()
{
    const OSStatus status = m_sizeDirty ? UpdateSize() : 0;
    // Stays set after a failure, so that the next Flush() or Close() tries again.
    m_sizeDirty = status != 0;
    return status;
}

OSStatus XStreamFile::Optimize()
{
    m_optimized = true;
    return 0;
}

OSStatus XStreamFile::CreateResourceFileAtPath(const std::string& path, FSRef& file)
{
    // O_EXCL makes the call fail if the path exists, so the unlink() below removes a file that was
    // created here, not an older one.
    const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kModeOfNewFiles);
    if (descriptor < 0)
        return fileStatusFromErrno(errno);
    close(descriptor);
    const auto item = filesystem::itemAt(path);
    if (!item || !createResourceFork(path)) {
        unlink(path.c_str());
        return kFileInputOutput;
    }
    file = *item;
    return 0;
}

void XStreamFile::AttachDataSources(int descriptor)
{
    // Reads m_permissions, which openDescriptor() therefore sets first. The aligned source takes
    // ownership of the file source.
    auto file = std::make_unique<XStreamFileSource>(descriptor, m_permissions, true);
    SetDataSource(std::make_unique<XStreamAlignedSource>(std::move(file), xstream::preferences::feederRange()));
}

OSStatus XStreamFile::openDescriptor(const std::string& path, int openFlags, uint32_t permissions)
{
    struct stat status {};
    const int descriptor = openFile(path, openFlags, status, kModeOfNewFiles);
    if (descriptor < 0)
        return errno;
    m_permissions = permissions;
    AttachDataSources(descriptor);
    // Made absolute now, so that a later change of the working directory does not alter what it
    // refers to.
    m_path = std::filesystem::absolute(path);
    return 0;
}

OSStatus XStreamFile::finishOpening(uint32_t flags)
{
    m_dataSource->SetReadOrder(0);
    m_dataSource->SetBufferSize(bufferSizeFor(m_dataFormat, kFramesBufferedAtFirst));
    const OSStatus status = OpenFromDataSource(flags, m_permissions);
    m_sizeDirty = false;  // reading the header does not change it
    // m_sizeDirty is already false here, so closing after a failed parse writes no sizes into the
    // file. The caller gets the status of the parse, not that of Close().
    if (status != 0)
        Close();
    return status;
}

// ---- The data format

OSStatus XStreamFile::UpdateDataFormat(const AudioStreamBasicDescription& format)
{
    if (!IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    const uint32_t oldPacketSize = std::exchange(m_dataFormat, format).bytesPerPacket;
    // The first accepted format keeps the counts, as m_keepCountsOnFormatChange starts out true.
    // Later, 4000 bytes of sound that go from 4 to 2 bytes per packet change from 1000 to 2000
    // packets. A packet size of 0 leaves the counts alone.
    const bool keepsCounts = std::exchange(m_keepCountsOnFormatChange, false);
    if (keepsCounts || format.bytesPerPacket == 0 || format.bytesPerPacket == oldPacketSize)
        return 0;
    SetNumPackets(GetNumBytes() / format.bytesPerPacket);
    m_maxPacketSize = format.bytesPerPacket;
    return countsChanged();
}

OSStatus XStreamFile::SetDataFormat(const AudioStreamBasicDescription& format)
{
    if (!IsDataFormatSupported(format))
        return kXStreamUnsupportedFormat;
    // finishOpening() sets the read order to 0, and max() keeps that from making the frame count
    // zero.
    const uint32_t frames = std::max(m_dataSource->GetReadOrder(), 1U) * xstream::preferences::feederRange();
    m_dataSource->SetBufferSize(bufferSizeFor(format, frames));
    return UpdateDataFormat(format);
}

bool XStreamFile::IsDataFormatValid(const AudioStreamBasicDescription& format) const
{
    // Only linear PCM is checked. A frame must have room for its samples, rounded up to whole
    // bytes: 24-bit stereo needs (48 + 7) / 8 = 6. Wider, padded frames pass too.
    return format.formatID != kLinearPCM
        || (format.sampleRate >= 0 && format.framesPerPacket == 1 && format.bytesPerPacket == format.bytesPerFrame
            && format.bytesPerFrame >= (uint64_t(format.bitsPerChannel) * format.channelsPerFrame + 7) / 8);
}

OSStatus XStreamFile::FillStreamDescriptionForCompressionType(AudioStreamBasicDescription& format, bool isFloat)
{
    const uint32_t type = format.formatID;
    if (type == kLinearPCM || type == fourCC("NONE")) {
        const uint32_t bits = format.bitsPerChannel;
        // 8-bit samples get no flag, neither float nor signed. Float is used only for whole-byte
        // widths; other requests become signed integers.
        const uint32_t kind = bits == 8 ? 0U : isFloat && bits % 8 == 0 ? kPCMIsFloat : kPCMIsSigned;
        format = audioformat::linearPCM(format.sampleRate, format.channelsPerFrame, bits, kind);
        // Puts the caller's ID back, so that 'NONE' is not replaced by the linear PCM ID.
        format.formatID = type;
        return 0;
    }
    // Keeps just the rate, type and channels, so that stale sizes in the caller's description
    // cannot mix with the ones derived below.
    format = {.sampleRate = format.sampleRate, .formatID = type, .channelsPerFrame = format.channelsPerFrame};
    if (const uint32_t bits = bitsOfCompressionType(type)) {
        format.bitsPerChannel = bits;
        // Stereo 'in24' gives 24 / 8 * 2 = 6 bytes, for the packet and the frame alike.
        format.bytesPerPacket = format.bytesPerFrame = bits / 8 * format.channelsPerFrame;
        format.framesPerPacket = 1;
        return 0;
    }
    if (const OSStatus status = audioformat::complete(format))
        return int16_t(status);
    // These adjustments have to follow complete(), whose values they replace.
    if (type == kFormatULaw || type == kFormatALaw)
        format.bitsPerChannel = 0;
    if (type == kFormatMACE3 || type == kFormatMACE6)
        format.bytesPerFrame = format.bytesPerPacket;
    return 0;
}

// ---- Bytes and packets

OSStatus XStreamFile::ReadBytes(XStreamAccess access, int64_t startByte, std::span<uint8_t> buffer, uint32_t& numBytes)
{
    numBytes = 0;
    if (!buffer.data() || startByte < 0)
        return kFileBadParameter;
    const int64_t available = GetNumBytes() - startByte;
    if (available <= 0)
        return kFileEnd;
    // The offset passed below is absolute, so the caller's position mode is overridden.
    access.positionMode = kXStreamFromStart;
    const auto part = buffer.first(size_t(std::min(available, std::ssize(buffer))));
    const OSStatus status = m_dataSource->ReadBytes(access, m_dataOffset + startByte, part, numBytes);
    // Compares with the caller's whole buffer, not the clipped part. With 1000 bytes of sound, a
    // read of 300 from byte 900 delivers 100 and returns kFileEnd.
    return status == 0 && numBytes < buffer.size() ? kFileEnd : status;
}

OSStatus XStreamFile::WriteBytes(
    XStreamAccess access, int64_t startByte, std::span<const uint8_t> data, uint32_t& numBytes)
{
    numBytes = 0;
    if (!HasWritePermission())
        return kXStreamNoPermission;
    if (!data.data())
        return kXStreamUnspecified;
    // The upper limit leaves room to add the data size to the start.
    if (startByte < 0 || startByte > INT64_MAX / 2)
        return kFileBadParameter;
    const int64_t end = startByte + std::ssize(data);
    if (const OSStatus status = ValidateDataSize(end))
        return status;
    // Overwriting existing sound is allowed in any file, but growth needs a file in which nothing
    // follows the sound, or the new bytes would run over the next chunk.
    const bool extends = end > GetNumBytes();
    if (extends && !m_optimized)
        return kXStreamNotOptimized;
    if (const OSStatus status = m_dataSource->WriteBytes(access, m_dataOffset + startByte, data, numBytes))
        return status;
    // Reached only after a successful write. With 1000 bytes of sound, 200 bytes written at 900
    // raise the count to 1100.
    return extends ? updateByteCount(end) : 0;
}

OSStatus XStreamFile::ReadPackets(XStreamAccess access, PacketRead& read)
{
    // The request is swapped for 0 at once, so that each early return reports no packets.
    const uint32_t wanted = std::exchange(read.numPackets, 0);
    const uint32_t packetSize = m_dataFormat.bytesPerPacket;
    read.numBytes = 0;
    if (!read.buffer.data() || wanted == 0 || read.startPacket < 0)
        return kFileBadParameter;
    if (packetSize == 0)
        return kXStreamUnsupportedFormat;
    if (read.buffer.size() < packetSize)
        return kXStreamWrongSize;
    // Also bounds the multiplication below: the start byte cannot exceed GetNumBytes(). A start
    // exactly at the end passes, and ReadBytes() returns kFileEnd for it.
    if (read.startPacket > GetNumBytes() / packetSize)
        return kFileEnd;

    const size_t count = std::min<size_t>(wanted, read.buffer.size() / packetSize);
    uint32_t numBytes = 0;
    const OSStatus status =
        ReadBytes(access, read.startPacket * packetSize, read.buffer.first(count * packetSize), numBytes);
    if (status == 0 || status == kFileEnd) {
        // Counts whole packets only: 10 bytes at 4 per packet are reported as 2 packets and 8
        // bytes. This is done at the end of the sound too, where data may come along with
        // kFileEnd.
        read.numPackets = numBytes / packetSize;
        read.numBytes = read.numPackets * packetSize;
    }
    return status;
}

OSStatus XStreamFile::WritePackets(XStreamAccess access, PacketWrite& write)
{
    const size_t count = std::exchange(write.numPackets, 0);
    const uint32_t packetSize = m_dataFormat.bytesPerPacket;
    if (!write.data.data())
        return kXStreamUnspecified;
    if (packetSize == 0)
        return kXStreamUnsupportedFormat;
    int64_t startByte = 0;
    // The data must cover the stated number of packets, and a start packet whose byte position
    // does not fit into 64 bits is rejected.
    if (write.data.size() < count * packetSize || __builtin_mul_overflow(write.startPacket, packetSize, &startByte))
        return kFileBadParameter;
    uint32_t numBytes = 0;
    const OSStatus status = WriteBytes(access, startByte, write.data.first(count * packetSize), numBytes);
    write.numPackets = numBytes / packetSize;
    return status;
}

OSStatus XStreamFile::PacketToFrame(int64_t packet, int64_t& frame)
{
    // With a fixed 1024 frames per packet, packet 3 starts at frame 3072. A value of 0 means that
    // packets vary, and then the packet table has to know the answer.
    if (m_dataFormat.framesPerPacket > 0)
        return __builtin_mul_overflow(packet, m_dataFormat.framesPerPacket, &frame) ? kXStreamInvalidPacket : 0;
    const auto first = m_packetTable ? m_packetTable->firstFrameOf(packet) : std::nullopt;
    if (!first)
        return kXStreamInvalidPacket;
    frame = *first;
    return 0;
}

OSStatus XStreamFile::FrameToPacket(int64_t frame, int64_t& packet, uint32_t& frameOffset)
{
    if (m_dataFormat.framesPerPacket > 0) {
        // Frame 2500 at 1024 frames per packet lies in packet 2, at offset 452.
        packet = frame / m_dataFormat.framesPerPacket;
        frameOffset = uint32_t(frame % m_dataFormat.framesPerPacket);
        return 0;
    }
    const auto found = m_packetTable ? m_packetTable->packetAt(frame) : std::nullopt;
    if (!found)
        return kXStreamInvalidPacket;
    packet = *found;
    frameOffset = uint32_t(frame - *m_packetTable->firstFrameOf(packet));
    return 0;
}

// ---- Counts

OSStatus XStreamFile::countsChanged()
{
    if (!HasWritePermission())
        return 0;
    // Has to be set before UpdateSizeIfDirty(), which does nothing otherwise. Without write
    // permission the counts change in memory only.
    m_sizeDirty = true;
    return m_deferSizeUpdates ? 0 : UpdateSizeIfDirty();
}

OSStatus XStreamFile::updateByteCount(int64_t count)
{
    if (count == GetNumBytes())
        return 0;
    SetNumBytes(count);
    // If packets vary in size, bytes do not tell their number, so the packet count is left as it
    // is.
    if (m_dataFormat.bytesPerPacket > 0)
        SetNumPackets(GetNumBytes() / m_dataFormat.bytesPerPacket);
    return countsChanged();
}

OSStatus XStreamFile::shortenToBytes(int64_t count)
{
    if (count < 0 || count > GetNumBytes())
        return kXStreamUnsupportedOperation;
    if (const OSStatus status = updateByteCount(count))
        return status;
    // Writes the sizes now, even while updates are deferred.
    return UpdateSizeIfDirty();
}

OSStatus XStreamFile::shortenToPackets(int64_t count)
{
    if (count < 0 || count > GetNumPackets())
        return kXStreamUnsupportedOperation;
    if (count == GetNumPackets())
        return 0;
    // Has to come before endOffset() is read below, which then gives the end of the last packet
    // kept.
    if (m_packetTable)
        m_packetTable->truncate(count);
    const bool sizesVary = m_dataFormat.bytesPerPacket == 0 && m_packetTable;
    SetNumPackets(count);
    // With equal packets of 4 bytes, 100 packets leave 400 bytes.
    SetNumBytes(sizesVary ? m_packetTable->endOffset() : count * m_dataFormat.bytesPerPacket);
    return countsChanged();
}
