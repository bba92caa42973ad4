/*
 * Allocates the channels of a stream's blocks and returns blocks to silence. Clearing has two
 * steps: beginClearing() resets the block's state and clearUpTo() zeroes the samples piece by
 * piece, with `cleared` marking how far it has got. Channels can be added during playback because
 * each pointer is published only after its buffer has been zeroed.
 */
#include "kxaudioengine/Engine/Streams/MDMem.h"

#include <algorithm>

void MDMem::clear()
{
    beginClearing();
    clearUpTo(frames);
}

void MDMem::beginClearing()
{
    // The exchange comes first so that the flag is reset in either case. A clearing that was left
    // unfinished starts again from frame 0.
    if (written.exchange(0, std::memory_order_relaxed) != 0 || cleared < frames)
        cleared = 0;
    format = kBusUnknown;
    length = 0;
}

void MDMem::clearUpTo(Long end)
{
    if (end <= cleared)
        return;
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        if (float* samples = channel(slot))
            std::fill(samples + cleared, samples + end, 0.0F);
    }
    cleared = end;
}

// At least one frame, because blockAt() divides by this number.
ChannelMemory::ChannelMemory(int numBlocks, Long frames) : m_frames(std::max(frames, 1)), m_blocks(size_t(numBlocks))
{
    for (auto& block : m_blocks)
        block.frames = m_frames;
}

bool ChannelMemory::addChannels(uint32_t slots)
{
    bool complete = true;
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        const uint32_t bit = 1U << slot;
        if (!(slots & bit) || (m_slots & bit))
            continue;
        std::vector<SoundBuffer> buffers;
        for (size_t i = 0; i < m_blocks.size(); ++i)
            buffers.emplace_back(m_frames);
        // A slot is added to all blocks or to none; after a failure the buffers of this slot are
        // freed and the next slot is tried.
        if (!std::all_of(buffers.begin(), buffers.end(), [](const auto& buffer) { return bool(buffer); })) {
            complete = false;
            continue;
        }
        for (size_t i = 0; i < m_blocks.size(); ++i) {
            // Pairs with the acquire in channel(), so a thread that sees the pointer also sees the
            // zeroed samples. Moving the buffer afterwards does not change its address.
            m_blocks[i].channels[size_t(slot)].store(buffers[i].data(), std::memory_order_release);
            m_buffers.push_back(std::move(buffers[i]));
        }
        m_slots |= bit;
    }
    return complete;
}

void ChannelMemory::silence()
{
    for (auto& block : m_blocks)
        block.written.store(0, std::memory_order_relaxed);
}

void ChannelMemory::reset()
{
    for (auto& block : m_blocks) {
        block.clear();
        // With no position left, readAt() returns null until a block is filled again.
        block.position = MDMem::kNoPosition;
        block.readFor = MDMem::kNoPosition;
    }
}
