/*
 * Reads and appends the packets of a file that is a series of frames, looking for frames only as
 * far as a request needs. The table collects the frames found, and m_isScanned tells that no
 * search is left to do. ReadPackets first extends the table, then either describes the frames or
 * reads them into the buffer; WritePackets puts a header before each packet and adds the result to
 * the table. ScanWindow serves many small looks at the file from one block in memory.
 */
#include "kxfiles/Source/XStream/Formats/FramedAudioFile.h"

#include <utility>

// Returns fewer bytes than asked for at the end of the file, and none after an error. The span
// points into m_bytes, so it is only good until a later call loads another block.
std::span<const uint8_t> ScanWindow::at(int64_t offset, size_t count)
{
    constexpr size_t kBlockSize = 16384;
    const auto has = [&] { return offset >= m_start && offset + int64_t(count) <= m_start + std::ssize(m_bytes); };
    // After an error nothing more is read, and status() keeps the first failure. In a file of
    // 20000 bytes, at(0, 4) loads 16384 bytes; at(16382, 4) crosses their end and loads the 3618
    // bytes from 16382 on.
    if (!has() && m_status == 0) {
        uint32_t actual = 0;
        m_bytes.resize(std::max(kBlockSize, count));
        m_start = offset;
        m_status = m_source.ReadBytes({.flags = kXStreamReadDirectly}, offset, m_bytes, actual);
        // The end of the file is no error here, as the shorter result already shows it.
        if (m_status == kFileEnd)
            m_status = 0;
        m_bytes.resize(m_status == 0 ? actual : 0);
    }
    if (offset < m_start || offset > m_start + std::ssize(m_bytes))
        return {};
    const auto rest = std::span<const uint8_t>(m_bytes).subspan(size_t(offset - m_start));
    return rest.first(std::min(rest.size(), count));
}

OSStatus FramedAudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions)
{
    const OSStatus status = XStreamFile::Create(path, format, flags, permissions);
    return status != 0 ? status : InitializeDataSource();
}

OSStatus FramedAudioFile::InitializeDataSource()
{
    m_packetTable.emplace();
    // A new file has no frames to look for. WritePackets also needs the empty table created above,
    // or it would refuse the first packet.
    m_isScanned = true;
    m_dataOffset = 0;
    m_maxPacketSize = 0;
    return 0;
}

OSStatus FramedAudioFile::findAllFrames() { return m_isScanned ? 0 : findFrames(INT64_MAX); }

int64_t FramedAudioFile::GetNumPackets()
{
    // The number is known only once the whole file is scanned, so the first call can take long.
    findAllFrames();
    return m_packetTable ? m_packetTable->size() : 0;
}

OSStatus FramedAudioFile::GetProperty(uint32_t id, XStreamPropertyCell cell)
{
    // The largest size is final only when all frames are known; other properties start no scan
    // here.
    if (id == kXStreamMaxPacketSize && cell.size == sizeof m_maxPacketSize)
        if (const OSStatus status = findAllFrames())
            return status;
    return XStreamFile::GetProperty(id, cell);
}

// ---- Reading

OSStatus FramedAudioFile::ReadPackets(XStreamAccess access, PacketRead& read)
{
    constexpr int64_t kFoundAtOnce = 128;  // so that one block of the file is enough for many small reads
    const uint32_t wanted = std::exchange(read.numPackets, 0);
    read.numBytes = 0;
    if (wanted == 0)
        return kXStreamUnspecified;
    if (read.startPacket < 0)
        return kFileBadParameter;
    // The limit leaves room for adding the wanted packets and rounding up without overflow. For 50
    // packets from 100, end is 150 and the search goes up to 256.
    const int64_t end = std::min(read.startPacket, INT64_MAX / 2) + wanted;
    if (const OSStatus status = m_isScanned ? 0 : findFrames((end / kFoundAtOnce + 1) * kFoundAtOnce))
        return status;
    if (!m_packetTable)
        return kXStreamInvalidFile;
    if (read.startPacket >= m_packetTable->size())
        return kFileEnd;
    const auto rest = m_packetTable->entries().subspan(size_t(read.startPacket));
    const auto frames = rest.first(std::min<size_t>(rest.size(), wanted));
    return read.buffer.data() ? readFrames(access, frames, read) : describe(frames, read);
}

// Returns the offsets of the packets in the sound.
OSStatus FramedAudioFile::describe(Entries frames, PacketRead& read)
{
    ScanWindow window(*DataSource());
    for (const auto& frame : frames) {
        constexpr size_t kStartSize = 4;
        // The descriptions leave out the frame's header. With m_dataOffset 200 and a header of 4
        // bytes, a frame of 418 bytes at 1000 is reported as 414 bytes at 804.
        const uint32_t headerSize = headerSizeOf(window.at(frame.startOffset, kStartSize));
        if (read.descriptions)
            read.descriptions[read.numPackets] = {
                frame.startOffset - m_dataOffset + headerSize, 0, frame.dataByteSize - headerSize};
        ++read.numPackets;
    }
    return window.status();
}

OSStatus FramedAudioFile::readFrames(XStreamAccess access, Entries frames, PacketRead& read)
{
    // The table holds offsets from the start of the file, so the caller's mode must not apply.
    access.positionMode = kXStreamFromStart;
    while (!frames.empty()) {
        // Adjacent frames are read at once.
        const auto room = read.buffer.subspan(read.numBytes);
        const int64_t start = frames.front().startOffset;
        size_t count = 0, size = 0;
        // Stops at a gap between frames or when the next one does not fit. With frames of 400
        // bytes at 0, 400 and 900 and a buffer of 1000, the first pass reads two; the third does
        // not fit the remaining 200, so two packets are returned.
        while (count < frames.size() && frames[count].startOffset == start + int64_t(size)
            && size + frames[count].dataByteSize <= room.size())
            size += frames[count++].dataByteSize;
        if (count == 0) {
            if (read.numPackets > 0)
                return 0;
            // Many bytes that are not sound follow this frame.
            count = 1;
            size = room.size();
        }
        uint32_t actual = 0;
        const OSStatus status = DataSource()->ReadBytes(access, start, room.first(size), actual);
        if (status != 0 && status != kFileEnd)
            return status;
        // Nothing from this run is counted then, but the packets of earlier runs remain reported.
        if (actual < size)
            return kFileEnd;  // the file is truncated
        for (const auto& frame : frames.first(count)) {
            const auto frameSize = uint32_t(std::min<size_t>(frame.dataByteSize, size));
            const uint32_t headerSize = headerSizeOf(read.buffer.subspan(read.numBytes, frameSize));
            // Offsets here count from the start of the buffer and point past the header. The min
            // keeps the size from wrapping round when a small buffer cut the frame shorter than
            // its header.
            if (read.descriptions)
                read.descriptions[read.numPackets] = {
                    int64_t(read.numBytes) + headerSize, 0, frameSize - std::min(frameSize, headerSize)};
            ++read.numPackets;
            read.numBytes += frameSize;
        }
        frames = frames.subspan(count);
    }
    return 0;
}

// ---- Writing

OSStatus FramedAudioFile::WritePackets(XStreamAccess access, PacketWrite& write)
{
    const uint32_t count = std::exchange(write.numPackets, 0);
    if (count == 0)
        return 0;
    if (!HasWritePermission())
        return kXStreamNoPermission;
    // Frames can only be added at the end, in the order of the table.
    if (!write.descriptions || !m_packetTable || write.startPacket != m_packetTable->size())
        return kXStreamInvalidPacket;
    access.positionMode = kXStreamFromStart;
    for (const auto& packet : std::span(write.descriptions, count)) {
        // A packet outside the data ends the call; those before it stay written, and numPackets
        // tells how many.
        if (packet.startOffset < 0 || packet.startOffset > std::ssize(write.data) - int64_t(packet.dataByteSize))
            return kXStreamInvalidPacket;
        const auto content = write.data.subspan(size_t(packet.startOffset), packet.dataByteSize);
        std::vector<uint8_t> frame;
        // The header goes into frame first and the content is added behind it, so that both are
        // written in one call.
        if (const OSStatus status = makeHeader(content, frame))
            return status;
        frame.insert(frame.end(), content.begin(), content.end());
        // An empty table has no last frame to follow, so the first one goes to m_dataOffset.
        const int64_t position = m_packetTable->size() > 0 ? m_packetTable->endOffset() : m_dataOffset;
        uint32_t actual = 0;
        if (const OSStatus status = DataSource()->WriteBytes(access, position, frame, actual))
            return status;
        // Includes the header, as reading subtracts it from the size in the table.
        const auto frameSize = uint32_t(frame.size());
        m_packetTable->append({position, 0, frameSize}, m_dataFormat.framesPerPacket);
        m_maxPacketSize = std::max(m_maxPacketSize, frameSize);
        SetNumBytes(m_packetTable->endOffset() - m_dataOffset);
        ++write.numPackets;
    }
    return 0;
}
