// The sound of one stream. A ring of blocks, two as a rule, each memBlockLen frames long: the levels that run ahead
// write the block after the one that the device plays.
#pragma once

#include <array>
#include <atomic>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Position.h"
#include "kxaudioengine/Engine/Streams/EngineMemory.h"

// One block. The real-time threads share it: a level writes only frames that no other level works on.
struct MDMem {
    // The channel in a slot, or null. Slots are only ever added, by the host's thread.
    float* channel(int slot) const { return channels[size_t(slot)].load(std::memory_order_acquire); }
    std::array<std::atomic<float*>, kNumChannelSlots> channels {};

    Long frames = 0;                         // room in each channel
    static constexpr Position kNoPosition = INT64_MIN;
    Relaxed<Position> position = kNoPosition;  // of the first frame
    Relaxed<Long> length = 0;                // frames that count, for recording and file playback
    Relaxed<Long> format = kBusUnknown;      // TAudioBusFormat of what was put in; kBusUnknown: nothing

    // Which levels have put sound in since the block was cleared. A block that none wrote is silent.
    void markWritten(eProcessLevel level) { written.fetch_or(uint8_t(1U << level), std::memory_order_relaxed); }
    bool isWritten() const { return written.load(std::memory_order_relaxed) != 0; }
    std::atomic<uint8_t> written = 0;

    // The position for which the disk thread has filled the block of a track: only then may it be played.
    std::atomic<Position> readFor = kNoPosition;

    // Clears all channels if anything was written, and forgets format and length.
    void clear();
    // The same in steps, none of which takes long: the block counts as silent from beginClearing() on, and its frames
    // are cleared before they are used. One thread at a time.
    void beginClearing();
    void clearUpTo(Long end);
    Long cleared = INT32_MAX;  // frames; at least `frames` when nothing is left to clear
};

inline namespace kxaudioengine {

// Owns the blocks. Streams that hear another stream's sound share its memory.
class ChannelMemory {
public:
    // Makes `numBlocks` blocks without channels.
    ChannelMemory(int numBlocks, Long frames);
    ChannelMemory(const ChannelMemory&) = delete;
    ChannelMemory& operator=(const ChannelMemory&) = delete;

    // Gives all blocks the channels of `slots`, a bit for each slot, as far as they lack them. Host's thread; streams
    // may play meanwhile. False when there is not enough memory; what could be had stays.
    bool addChannels(uint32_t slots);
    uint32_t channels() const { return m_slots; }

    // The block that holds `position`. A position before 0 lies in the last block.
    MDMem& blockAt(Position position)
    {
        const Position index = position >= 0 ? position / m_frames : (position + 1) / m_frames - 1;
        const auto count = Position(m_blocks.size());
        return m_blocks[size_t((index % count + count) % count)];
    }
    // Where it lies in that block.
    Long offsetOf(Position position) const { return Long((position % m_frames + m_frames) % m_frames); }
    // The block of a track that holds `position`; null before the disk has filled it for that.
    const MDMem* readAt(Position position)
    {
        const MDMem& block = blockAt(position);
        return block.readFor.load(std::memory_order_acquire) == position - offsetOf(position) ? &block : nullptr;
    }
    std::vector<MDMem>& blocks() { return m_blocks; }

    // From now on all blocks are silent. Also while streams play.
    void silence();
    // The same, with cleared channels. No stream plays.
    void reset();

private:
    Long m_frames;
    std::vector<MDMem> m_blocks;
    std::vector<SoundBuffer> m_buffers;
    uint32_t m_slots = 0;
};

}  // namespace kxaudioengine
