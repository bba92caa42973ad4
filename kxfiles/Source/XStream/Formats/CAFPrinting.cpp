// Prints the contents of a CAF file for debugging.
// Offered to other programs: Corvina does not run it.
#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"

#include <cstdio>

#include "kxfiles/Source/XStream/Utility/CAStreamFormat.h"

namespace {

// The type behind int64_t differs between platforms, while %lld needs exactly long long.
long long printable(int64_t number) { return number; }

void printPacket(const char* which, const XStreamPacketTable::Entry& packet)
{
    std::printf("%s packet  start %lld  end %lld  size %u\n", which, printable(packet.startOffset),
        printable(packet.endOffset()), packet.dataByteSize);
}

}  // namespace

OSStatus CAFAudioFile::PrintChunkList() const
{
    std::printf("chunks size %lu\n", static_cast<unsigned long>(Chunks().size()));
    for (unsigned index = 0; const auto& chunk : Chunks())
        std::printf("cki %2u %08lX %4.4s %8lld %8lld\n", index++, static_cast<unsigned long>(chunk.id),
            CAFourCharacters(chunk.id).c_str(), printable(ContentSize(chunk)), printable(chunk.offset));
    return 0;
}

// Walks the chunk headers in the file itself, whereas PrintChunkList shows the list held in
// memory, so comparing the two reveals where they differ.
OSStatus CAFAudioFile::PrintChunksOnDisk()
{
    int64_t fileSize = 0;
    DataSource()->GetSize(fileSize);
    OSStatus status = 0;
    auto chunk = ChunksOnDisk(kFileHeaderSize, fileSize, status);
    for (int index = 1; chunk.next(); ++index) {
        uint8_t first[4], last[4];
        // Takes the first four bytes of the content and the four just before the next chunk; in a
        // small chunk they can overlap. A chunk whose ends cannot be read stops the listing.
        if (DataSource()->ReadExactly(chunk.dataPosition(), first) != 0
            || DataSource()->ReadExactly(chunk.nextPosition() - std::ssize(last), last) != 0)
            break;
        std::printf("dck %2d %08X %4.4s %8lld %8lld %8lld  %02X %02X %02X %02X   %02X %02X %02X %02X\n", index,
            chunk.type(), CAFourCharacters(chunk.type()).c_str(), printable(chunk.size()), printable(chunk.position()),
            printable(fileSize), first[0], first[1], first[2], first[3], last[0], last[1], last[2], last[3]);
    }
    return 0;
}

OSStatus CAFAudioFile::PrintPacketTable()
{
    // Both can be missing separately: for packets of equal size ParsePacketTable takes only the
    // header of the chunk and creates no table.
    if (!FindChunk(kPacketTableChunk) || !m_packetTable) {
        std::puts(FindChunk(kPacketTableChunk) ? "packetTable NULL" : "no packet table");
        return 0;
    }
    const auto packets = m_packetTable->entries();
    std::printf("num packets: %lu\n", static_cast<unsigned long>(packets.size()));
    if (packets.empty())
        return 0;
    printPacket("first", packets.front());
    printPacket("last", packets.back());

    // Exactly the size of the last packet, so that ReadPacketsFromTable can fit it whole.
    std::vector<uint8_t> data(packets.back().dataByteSize);
    PacketRead read {.startPacket = m_packetTable->size() - 1, .numPackets = 1, .buffer = data};
    const OSStatus status = ReadPacketsFromTable({}, read);
    std::puts("last packet data:");
    // After a failed read numBytes is 0, so no bytes are printed and the status tells why.
    for (unsigned i = 0; i < read.numBytes; ++i)
        std::printf("%4u %02X\n", i, data[i]);
    return status;
}
