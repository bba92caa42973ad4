// The packets of a CAF file, and its 'pakt' chunk: their number, the valid, priming and remainder frames, and then for
// each packet its size and, when that varies too, its frames.
#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"

#include <utility>

namespace {

// Five groups of 7 bits hold 35 bits, enough for any uint32_t; four would stop at 28.
constexpr int kLongestInteger = 5;

// Seven bits in each byte, the highest first; the top bit is set in all but the last byte.
std::optional<uint32_t> readInteger(ByteReader& reader)
{
    // 64 bits wide, so that the surplus bits of a fifth group show up in the comparison with
    // UINT32_MAX instead of being lost.
    uint64_t number = 0;
    for (int i = 0; i < kLongestInteger; ++i) {
        const auto group = reader.read<uint8_t>();
        // The bytes 0x81 0x48 give 1, then 1 << 7 | 0x48 = 200.
        number = number << 7 | (group & 0x7F);
        if (group < 0x80)
            return reader.failed() || number > UINT32_MAX ? std::nullopt : std::optional(uint32_t(number));
    }
    return std::nullopt;
}

void writeInteger(ByteWriter& writer, uint32_t number)
{
    // Leading groups that are zero are skipped, but once one group is written all lower ones
    // follow, even zeros, since the shifted number stays nonzero. For 200, only the shift by 7
    // gives a byte here, 0x81, and the last byte is 0x48.
    for (int shift = 7 * (kLongestInteger - 1); shift > 0; shift -= 7)
        if (number >> shift != 0)
            writer.write<uint8_t>(uint8_t(number >> shift | 0x80));
    // Written unconditionally, so 0 still takes one byte.
    writer.write<uint8_t>(number & 0x7F);
}

}  // namespace

int64_t CAFAudioFile::framesInAllPackets()
{
    // With no fixed number of frames per packet, only the table knows the sum. Otherwise the first
    // frame after the last packet is the total; a failed conversion counts as 0.
    if (m_dataFormat.framesPerPacket == 0)
        return m_packetTable ? m_packetTable->numFrames() : 0;
    int64_t frames = 0;
    return PacketToFrame(GetNumPackets(), frames) == 0 ? frames : 0;
}

// Limited to the existing frames, as the file may be truncated.
int64_t CAFAudioFile::validFrameCount()
{
    // Ten packets of 1024 frames with 2112 priming frames leave 8128 available. If m_validFrames
    // is negative, no count is known and 128 remainder frames give 8000; a stored count of 9000
    // would be cut to 8128.
    const int64_t available = std::max<int64_t>(framesInAllPackets() - m_primingFrames, 0);
    return m_validFrames >= 0 ? std::min(m_validFrames, available)
                              : std::max<int64_t>(available - m_remainderFrames, 0);
}

OSStatus CAFAudioFile::setPacketTableInfo(const XStreamPacketTableInfo& info)
{
    // The caller may only divide the same total differently. If 8000 valid, 2112 priming and 128
    // remainder frames make 10240, then 1024 priming and no remainder frames require exactly 9216
    // valid ones.
    const int64_t total = validFrameCount() + m_primingFrames + m_remainderFrames;
    if (info.primingFrames < 0 || info.remainderFrames < 0
        || info.validFrames != total - info.primingFrames - info.remainderFrames)
        return kFileBadParameter;
    m_validFrames = info.validFrames;
    m_primingFrames = info.primingFrames;
    m_remainderFrames = info.remainderFrames;
    // Without write permission the new values apply in memory only and nothing is marked for
    // saving.
    m_sizeDirty = HasWritePermission();
    return 0;
}

OSStatus CAFAudioFile::ParsePacketTable()
{
    // Each packet takes at most two integers. The limit bounds the memory used, whatever size the
    // chunk claims.
    constexpr int64_t kLargestTable = int64_t(largest::packetsInSound) * 2 * kLongestInteger;
    std::vector<uint8_t> content;
    const auto* chunk = FindChunk(kPacketTableChunk);
    const int64_t size = chunk ? std::min(ContentSize(*chunk), kLargestTable) : 0;
    // A missing chunk is no error: content stays empty, and the header check below then returns 0.
    if (const OSStatus status = chunk ? DataSource()->ReadBlock(ContentOffset(*chunk), size, content) : 0)
        return status;
    // Done before the header is checked, so that a file with variable packets has a table, if an
    // empty one, even without the chunk.
    if (hasVariablePackets())
        m_packetTable.emplace();
    ByteReader reader(content);
    const auto numPackets = reader.read<int64_t>(), validFrames = reader.read<int64_t>();
    const auto primingFrames = reader.read<int32_t>(), remainderFrames = reader.read<int32_t>();
    // The header takes 24 bytes; with fewer, the frame counts keep their earlier values.
    if (reader.failed())
        return 0;
    // Many writers of packets of equal size set the whole header to 0.
    if (m_packetTable || numPackets > 0)
        m_validFrames = validFrames;
    m_primingFrames = std::max(primingFrames, 0);
    m_remainderFrames = std::max(remainderFrames, 0);

    const int64_t numBytes = GetNumBytes();
    // The number in the header is only an upper limit. A table that ends early is accepted with
    // the packets it has.
    while (m_packetTable && m_packetTable->size() < numPackets && !m_packetTable->isFull() && reader.left() > 0) {
        const auto packetSize = readInteger(reader);
        // The 0 for a fixed number of frames is still a present value, so the check below refuses
        // only integers that could not be read.
        const auto frames = m_dataFormat.framesPerPacket == 0 ? readInteger(reader) : 0;
        if (!packetSize || !frames)
            return kXStreamInvalidPacket;
        // A packet must lie wholly within the sound. With 1000 bytes of sound and 900 used, a
        // packet of 150 ends the loop, and the packets before it are kept.
        const int64_t room = numBytes - m_packetTable->endOffset();
        if (room == 0 || *packetSize > room)
            break;
        // The file stores no offsets: each packet starts where the previous one ends.
        m_packetTable->append({m_packetTable->endOffset(), *frames, *packetSize}, m_dataFormat.framesPerPacket);
        m_maxPacketSize = std::max(m_maxPacketSize, *packetSize);
        // Updated for each packet, so that the count matches the table however the loop ends.
        SetNumPackets(m_packetTable->size());
    }
    return 0;
}

OSStatus CAFAudioFile::WritePacketTable()
{
    // An existing chunk is rewritten even when it is no longer needed, as its old values would
    // otherwise stay in the file.
    if (!hasVariablePackets() && m_primingFrames == 0 && m_remainderFrames == 0 && !FindChunk(kPacketTableChunk))
        return 0;
    ByteWriter content;
    content.write<int64_t>(GetNumPackets());
    // The computed count, not m_validFrames, which may be negative.
    content.write<int64_t>(validFrameCount());
    content.write<int32_t>(m_primingFrames);
    content.write<int32_t>(m_remainderFrames);
    for (const auto& packet : m_packetTable ? m_packetTable->entries() : std::span<const XStreamPacketTable::Entry>()) {
        writeInteger(content, packet.dataByteSize);
        if (m_dataFormat.framesPerPacket == 0)
            writeInteger(content, packet.variableFrames);
    }
    return SetChunk(kPacketTableChunk, content.data());
}

OSStatus CAFAudioFile::ReadPackets(XStreamAccess access, PacketRead& read)
{
    return m_dataFormat.bytesPerPacket > 0 ? XStreamFile::ReadPackets(access, read)
                                           : ReadPacketsFromTable(access, read);
}

OSStatus CAFAudioFile::ReadPacketsFromTable(XStreamAccess access, PacketRead& read)
{
    // Cleared first, so that every early return reports no packets.
    const uint32_t wanted = std::exchange(read.numPackets, 0);
    read.numBytes = 0;
    if (wanted == 0)
        return kXStreamUnspecified;
    if (!m_packetTable)
        return kXStreamInvalidFile;
    if (read.startPacket < 0)
        return kFileBadParameter;
    if (read.startPacket >= m_packetTable->size())
        return kFileEnd;

    auto packets = m_packetTable->entries().subspan(size_t(read.startPacket));
    packets = packets.first(std::min<size_t>(packets.size(), wanted));
    const int64_t start = packets.front().startOffset;
    // Keeps the packets that end within the given number of bytes and returns their total size.
    // The binary search relies on end offsets that never decrease. Packets of 100, 150 and 200
    // bytes end at 100, 250 and 450, so 300 bytes keep two packets and return 250.
    const auto keepWithin = [&](int64_t size) {
        packets = {packets.begin(),
            std::ranges::upper_bound(packets, start + size, {}, &XStreamPacketTable::Entry::endOffset)};
        return packets.empty() ? 0 : packets.back().endOffset() - start;
    };

    OSStatus status = 0;
    if (read.buffer.data()) {
        const auto size = size_t(keepWithin(std::ssize(read.buffer)));
        if (packets.empty())
            return kXStreamWrongSize;
        uint32_t bytesRead = 0;
        status = ReadBytes(access, start, read.buffer.first(size), bytesRead);
        if (status != 0 && status != kFileEnd)
            return status;
        // A truncated file can deliver less than was asked for, so packets read only in part are
        // dropped. If 120 of those 250 bytes arrive, one packet of 100 remains, and kFileEnd is
        // still returned.
        read.numBytes = uint32_t(keepWithin(bytesRead));
    } else if (packets.back().endOffset() - start > UINT32_MAX) {
        // Without a buffer only sizes and descriptions are reported, and the size must fit the 32
        // bits of numBytes.
        return kFileBadParameter;
    } else {
        read.numBytes = uint32_t(packets.back().endOffset() - start);
    }
    read.numPackets = uint32_t(packets.size());
    // Offsets count from the start of the buffer if there is one, otherwise from the start of the
    // sound.
    for (size_t i = 0; read.descriptions && i < packets.size(); ++i)
        read.descriptions[i] = {packets[i].startOffset - (read.buffer.data() ? start : 0), packets[i].variableFrames,
            packets[i].dataByteSize};
    return status;
}

OSStatus CAFAudioFile::WritePackets(XStreamAccess access, PacketWrite& write)
{
    const int64_t framesBefore = framesInAllPackets();
    const OSStatus status =
        m_dataFormat.bytesPerPacket > 0 ? XStreamFile::WritePackets(access, write) : AppendPackets(access, write);
    // Frames added by this call count as valid, and overwritten packets add none. This happens
    // even after an error, as some packets may have been written. A negative count stays, since it
    // is derived when needed.
    if (m_validFrames >= 0)
        m_validFrames += framesInAllPackets() - framesBefore;
    if (write.numPackets > 0)
        m_edited = m_sizeDirty = true;
    return status;
}

// Stops at the first packet that cannot be written; earlier ones stay in the file.
OSStatus CAFAudioFile::AppendPackets(XStreamAccess access, PacketWrite& write)
{
    const uint32_t count = std::exchange(write.numPackets, 0);
    if (!m_packetTable)
        m_packetTable.emplace();
    // Packets of varying size can only be added right after the last one; replacing one would move
    // all that follow.
    if (write.startPacket != m_packetTable->size() || !write.descriptions)
        return kXStreamInvalidPacket;
    for (const auto& packet : std::span(write.descriptions, count)) {
        // Subtracting from the size of the data avoids the overflow that adding to a huge
        // startOffset could cause.
        if (packet.startOffset < 0 || packet.startOffset > std::ssize(write.data) - int64_t(packet.dataByteSize))
            return kXStreamInvalidPacket;
        const int64_t position = m_packetTable->endOffset();
        uint32_t written = 0;
        if (const OSStatus status = WriteBytes(
                access, position, write.data.subspan(size_t(packet.startOffset), packet.dataByteSize), written))
            return status;
        // Entered only once the bytes are written, so the table never describes a packet whose
        // write failed.
        m_packetTable->append({position, packet.variableFrames, packet.dataByteSize}, m_dataFormat.framesPerPacket);
        m_maxPacketSize = std::max(m_maxPacketSize, packet.dataByteSize);
        SetNumPackets(m_packetTable->size());
        ++write.numPackets;
    }
    return 0;
}
