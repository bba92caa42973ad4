/*
 * Allocates the scratch buffers of a process level, and copies or clears the channels that a
 * format uses.
 */
#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

#include <algorithm>

bool ScratchSignal::allocate(Long frames)
{
    for (size_t slot = 0; slot < m_buffers.size(); ++slot) {
        m_buffers[slot] = SoundBuffer(frames);
        m_channels[slot] = m_buffers[slot].data();
    }
    return std::all_of(m_buffers.begin(), m_buffers.end(), [](const auto& buffer) { return bool(buffer); });
}

bool LevelScratch::allocate(Long frames)
{
    silence = SoundBuffer(frames);
    bool complete = bool(silence);
    // allocate() comes first in the condition, so the remaining signals are still allocated after
    // one has failed.
    for (ScratchSignal* signal : { &mix, &plug, &dry, &pan, &converted })
        complete = signal->allocate(frames) && complete;
    return complete;
}

void copy(const ProcessBlock& block, const Channels& from, const Channels& to, TAudioBusFormat format)
{
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        const float* samples = from[size_t(slot)];
        float* target = to[size_t(slot)];
        // Equal pointers are skipped, so callers may copy a signal onto itself.
        if (!hasSlot(format, slot) || !target || samples == target)
            continue;
        // A missing source channel counts as silence; clear() relies on this by passing no
        // sources.
        if (samples)
            std::copy_n(samples, block.frames, target);
        else
            std::fill_n(target, block.frames, 0.0F);
    }
}

void clear(const ProcessBlock& block, const Channels& channels, TAudioBusFormat format)
{
    copy(block, {}, channels, format);
}
