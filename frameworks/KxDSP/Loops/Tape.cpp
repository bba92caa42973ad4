#include "frameworks/KxDSP/Loops/Tape.h"

#include <algorithm>

Tape::Tape(double rate)
    : sampleRate(rate),
      m_capacity(int64_t(kMostSeconds * rate)),
      m_pieces(size_t(m_capacity / kPieceFrames + 1)),
      m_overview(std::make_shared<SoundOverview>(m_capacity, kFramesPerStep))
{
}

void Tape::growTo(int64_t frames)
{
    frames = std::min(frames, m_capacity);
    while (m_room < frames) {
        m_pieces[size_t(m_room / kPieceFrames)] = std::make_unique<float[]>(2 * size_t(kPieceFrames));
        m_room = std::min(m_room + kPieceFrames, m_capacity);
    }
}

Tape::Piece Tape::at(int64_t frame) const
{
    const int64_t offset = frame % kPieceFrames;
    float* left = m_pieces[size_t(frame / kPieceFrames)].get() + offset;
    return {left, left + kPieceFrames, int32_t(std::min(kPieceFrames - offset, m_room - frame))};
}

void Tape::copy(int64_t start, int32_t channels, std::span<float> samples) const
{
    const auto read = [](float& sample) { return std::atomic_ref(sample).load(std::memory_order_relaxed); };
    for (size_t i = 0; i < samples.size();) {
        const Piece piece = at(start);
        for (int32_t frame = 0; frame < piece.count && i < samples.size(); ++frame, ++start) {
            samples[i++] = read(piece.left[frame]);
            if (channels > 1)
                samples[i++] = read(piece.right[frame]);
        }
    }
}

int64_t Tape::fill(int64_t start, std::span<const float> left, std::span<const float> right)
{
    const int64_t count = std::min(int64_t(left.size()), m_capacity - start);
    growTo(start + count);
    for (int64_t done = 0; done < count;) {
        const Piece piece = at(start + done);
        const int64_t part = std::min<int64_t>(piece.count, count - done);
        std::copy_n(left.data() + done, part, piece.left);
        std::copy_n(right.data() + done, part, piece.right);
        done += part;
    }
    m_overview->add(start, left.first(size_t(count)), right.first(size_t(count)));
    return count;
}

// Whole steps lie within one piece.
void Tape::updateOverview(int64_t start, int64_t end)
{
    start -= start % kFramesPerStep;
    while (start < end) {
        const Piece piece = at(start);
        const auto count = size_t(std::min<int64_t>(piece.count, end - start));
        m_overview->add(start, {piece.left, count}, {piece.right, count}, true);
        start += int64_t(count);
    }
}
