// The audio buffers of one stream: a ring of (usually two) blocks of memBlockLen frames. The levels that run ahead
// write the block after the one that the device is playing.
#pragma once

#include <array>
#include <atomic>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Position.h"
#include "kxaudioengine/Engine/Streams/EngineMemory.h"

// One block. It is shared by the real-time threads: each level only writes frames that no other level is using.
struct MDMem {
    // The channel in a slot, or null. The host thread can add channels, but never removes any.
    float* channel(int slot) const { return channels[size_t(slot)].load(std::memory_order_acquire); }
    std::array<std::atomic<float*>, kNumChannelSlots> channels {};

    Long frames = 0;                         // capacity of each channel
    static constexpr Position kNoPosition = INT64_MIN;
    Relaxed<Position> position = kNoPosition;  // position of the first frame
    Relaxed<Long> length = 0;                // valid frames, for recording and file playback
    Relaxed<Long> format = kBusUnknown;      // TAudioBusFormat of the content; kBusUnknown: empty

    // Records which levels have written to the block since it was cleared. A block without any is silent.
    void markWritten(eProcessLevel level) { written.fetch_or(uint8_t(1U << level), std::memory_order_relaxed); }
    bool isWritten() const { return written.load(std::memory_order_relaxed) != 0; }
    std::atomic<uint8_t> written = 0;

    // The position for which the disk thread has filled a track's block. Other positions must not be played.
    std::atomic<Position> readFor = kNoPosition;

    // Clears all channels if anything was written, and resets format and length.
    void clear();
    // Clears incrementally, to avoid load peaks: the block counts as silent after beginClearing(), and frames are
    // cleared just before they are used. One thread at a time.
    void beginClearing();
    void clearUpTo(Long end);
    Long cleared = INT32_MAX;  // number of cleared frames; done if at least `frames`
};

inline namespace kxaudioengine {

// Owns the blocks. Streams whose input is another stream share its memory.
class ChannelMemory {
public:
    // Creates `numBlocks` blocks without channels.
    ChannelMemory(int numBlocks, Long frames);
    ChannelMemory(const ChannelMemory&) = delete;
    ChannelMemory& operator=(const ChannelMemory&) = delete;

    // Adds missing channels to all blocks; `slots` has one bit per slot. Host thread; streams may be playing. Returns
    // false if there is not enough memory; channels that were already allocated are kept.
    bool addChannels(uint32_t slots);
    uint32_t channels() const { return m_slots; }

    // The block that contains `position`. Negative positions are in the last block.
    MDMem& blockAt(Position position)
    {
        const Position index = position >= 0 ? position / m_frames : (position + 1) / m_frames - 1;
        const auto count = Position(m_blocks.size());
        return m_blocks[size_t((index % count + count) % count)];
    }
    // The offset of `position` in its block.
    Long offsetOf(Position position) const { return offsetInBlock(position, m_frames); }
    // A track's block for `position`; null if the disk thread has not filled it yet.
    const MDMem* readAt(Position position)
    {
        const MDMem& block = blockAt(position);
        return block.readFor.load(std::memory_order_acquire) == position - offsetOf(position) ? &block : nullptr;
    }
    std::vector<MDMem>& blocks() { return m_blocks; }

    // Makes all blocks silent. Can be called while streams are playing.
    void silence();
    // Also clears the channels. No stream may be playing.
    void reset();

private:
    Long m_frames;
    std::vector<MDMem> m_blocks;
    std::vector<SoundBuffer> m_buffers;
    uint32_t m_slots = 0;
};

}  // namespace kxaudioengine
