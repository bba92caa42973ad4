/*
 * Keeps one ring buffer per channel of the format, each one frame longer than the longest delay it
 * was sized for, and moves all channels along with one shared position and one fade-in counter.
 * SetDelay must have allocated the rings before process passes any sound, as channels without a
 * ring are skipped.
 */
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"

#include <algorithm>
#include <bit>

MDDelayLine::MDDelayLine(TAudioBusFormat format)
    : m_numChannels(int(std::bit_width(GetChannelIDBitMask(format)))), m_format(format)
{
}

Long MDDelayLine::SetDelay(Long frames, bool resize)
{
    frames = std::max(frames, 0);
    if (!resize) {
        if (frames <= m_maxDelay) {
            m_delay = frames;
            // The position must stay inside the part of the ring now in use: with a new delay of
            // 480 frames, position 700 becomes 700 % 481 = 219.
            m_position %= m_delay + 1;
        }
        return 0;
    }
    m_delay = m_maxDelay = frames;
    m_position = 0;
    Long result = 0;
    for (int slot = 0; slot < m_numChannels; ++slot) {
        if (!(GetChannelIDBitMask(m_format) & 1U << slot))
            continue;
        auto& ring = m_rings[size_t(slot)];
        ring = SoundBuffer(frames + 1);
        if (!ring)
            result = kMemFullErr;
    }
    return result;
}

void MDDelayLine::process(const float* const* inputs, float* const* outputs, Long frames)
{
    const Long length = m_delay + 1;
    const float fade = m_fadeIn > 0 ? 1.0F / kFadeIn : 0.0F;
    for (int slot = 0; slot < m_numChannels; ++slot) {
        const float* in = inputs[slot];
        float* out = outputs[slot];
        float* ring = m_rings[size_t(slot)].data();
        if (!in || !out || !ring)
            continue;
        Long read = m_position;
        // Each input frame goes just behind the read position and is stored before the output is
        // read. With a delay of 0 the ring has one frame, both indexes are 0, and the sound passes
        // straight through.
        Long write = read == 0 ? length - 1 : read - 1;
        float gain = 1 - float(m_fadeIn) * fade;
        for (Long i = 0; i < frames; ++i) {
            ring[write] = in[i] * gain;
            gain = std::min(gain + fade, 1.0F);
            out[i] = ring[read];
            write = read;
            read = read + 1 == length ? 0 : read + 1;
        }
    }
    m_position = Long((int64_t(m_position) + frames) % length);
    m_fadeIn = std::max(m_fadeIn - frames, 0);
}

void MDDelayLine::clear()
{
    m_position = 0;
    m_fadeIn = 0;
    for (auto& ring : m_rings)
        ring.clear();
}
