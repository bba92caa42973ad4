// Offsets and frames of the packets in a file whose packets differ in size.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "kxfiles/Source/XStream/XStreamTypes.h"
#include "platform/base/LargestSizes.h"

class XStreamPacketTable {
public:
    struct Entry : AudioStreamPacketDescription {
        int64_t endOffset() const { return startOffset + dataByteSize; }

        int64_t frame = 0;  // number of frames up to and including this packet
    };

    // `framesPerPacket` is that of the format; if it is 0, the packet's own number is used.
    void append(const AudioStreamPacketDescription& packet, uint32_t framesPerPacket)
    {
        m_entries.push_back({packet, numFrames() + (framesPerPacket > 0 ? framesPerPacket : packet.variableFrames)});
    }
    // No further packets of a file are to be read.
    bool isFull() const { return size() >= largest::packetsInSound; }
    void truncate(int64_t count) { m_entries.resize(size_t(std::min(count, size()))); }

    std::span<const Entry> entries() const { return m_entries; }
    int64_t size() const { return std::ssize(m_entries); }
    int64_t numFrames() const { return m_entries.empty() ? 0 : m_entries.back().frame; }
    int64_t endOffset() const { return m_entries.empty() ? 0 : m_entries.back().endOffset(); }

    // These return nullopt outside the table.
    std::optional<int64_t> firstFrameOf(int64_t packet) const
    {
        if (packet < 0 || packet >= size())
            return std::nullopt;
        return packet == 0 ? 0 : m_entries[size_t(packet - 1)].frame;
    }
    std::optional<int64_t> packetAt(int64_t frame) const
    {
        if (frame < 0 || frame >= numFrames())
            return std::nullopt;
        return std::ranges::upper_bound(m_entries, frame, {}, &Entry::frame) - m_entries.begin();
    }

private:
    std::vector<Entry> m_entries;
};
