/*
 * Keeps stereo sound in pieces of 65536 frames that are allocated on demand, so that frames
 * already stored do not move when the tape grows. growTo adds pieces and raises m_room; copy, fill
 * and updateOverview walk a range piece by piece through at(), which needs it to be below m_room.
 * atRate reads a whole loop with copy, resamples it and stores it in a new tape with fill. The
 * overview gets the same frames, so it has to be told when they change.
 */
#include "frameworks/KxDSP/Loops/Tape.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

// The table of pieces gets its full size here and is not reallocated while other threads read. At
// 48000 Hz, 5760000 frames need 87 whole pieces and a part of another, so 88 entries.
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
        // The piece must exist before m_room rises, as other threads take m_room as the limit of
        // what they can read. The memory starts out as silence.
        m_pieces[size_t(m_room / kPieceFrames)] = std::make_unique<float[]>(2 * size_t(kPieceFrames));
        m_room = std::min(m_room + kPieceFrames, m_capacity);
    }
}

Tape::Piece Tape::at(int64_t frame) const
{
    const int64_t offset = frame % kPieceFrames;
    float* left = m_pieces[size_t(frame / kPieceFrames)].get() + offset;
    // The right channel is a whole piece further on, whatever the offset. Frame 70000 is at offset
    // 4464 of the second piece, so up to 61072 frames follow.
    return {left, left + kPieceFrames, int32_t(std::min(kPieceFrames - offset, m_room - frame))};
}

void Tape::copy(int64_t start, int32_t channels, std::span<float> samples) const
{
    // Relaxed atomic loads match write(), so a copy made during a recording can mix old and new
    // frames without a data race.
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

// Resamples with a windowed sinc filter. The loop is treated as periodic at both ends.
std::shared_ptr<Tape> Tape::atRate(double rate) const
{
    constexpr int reach = 24;
    constexpr int steps = 512;  // table entries per frame
    auto tape = std::make_shared<Tape>(rate);
    const int64_t before = length;
    // Rounded to whole frames, and the ratio is taken from the rounded length, so that the new
    // loop still closes exactly. The loop must not be empty.
    const int64_t after = std::clamp<int64_t>(std::llround(double(before) * rate / sampleRate), 1, tape->capacity());
    const double ratio = double(before) / double(after);
    // Cuts off just below the lower of the two Nyquist frequencies: from 48000 to 44100 Hz, pass
    // is 0.95 * 0.91875, about 0.873.
    const double pass = 0.95 * std::min(1 / ratio, 1.0);
    // Two zero entries follow, because a distance of exactly 24 frames reads entries 12288 and
    // 12289.
    std::vector<float> weights(size_t(reach * steps + 2));
    for (int i = 0; i < reach * steps; ++i) {
        const double x = std::numbers::pi * i / steps;
        const double window = 0.42 + 0.5 * std::cos(x / reach) + 0.08 * std::cos(2 * x / reach);
        weights[size_t(i)] = float(i == 0 ? pass : std::sin(pass * x) / x * window);
    }

    std::vector<float> source(size_t(2 * (before + 2 * reach)));
    copy(0, 2, std::span(source).subspan(2 * reach, size_t(2 * before)));
    for (int64_t i = -reach; i < reach; ++i) {
        const int64_t beyond = i < 0 ? i : before + i;
        // The second modulo makes negative places positive, also for loops shorter than the
        // filter: with 10 frames, -24 becomes 6.
        const int64_t same = ((beyond % before) + before) % before;
        std::copy_n(&source[size_t(2 * (same + reach))], 2, &source[size_t(2 * (beyond + reach))]);
    }

    std::array<std::vector<float>, 2> result {std::vector<float>(size_t(after)), std::vector<float>(size_t(after))};
    for (int64_t frame = 0; frame < after; ++frame) {
        const double place = double(frame) * ratio;
        const auto first = int64_t(place) - reach + 1;
        float left = 0;
        float right = 0;
        for (int64_t i = first; i < first + 2 * reach; ++i) {
            const float at = float(std::abs(place - double(i))) * steps;
            const auto index = size_t(at);
            const float weight = weights[index] + (weights[index + 1] - weights[index]) * (at - float(index));
            left += weight * source[size_t(2 * (i + reach))];
            right += weight * source[size_t(2 * (i + reach) + 1)];
        }
        result[0][size_t(frame)] = left;
        result[1][size_t(frame)] = right;
    }
    tape->fill(0, result[0], result[1]);
    tape->length = after;
    return tape;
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

// Each step is completely within one piece.
void Tape::updateOverview(int64_t start, int64_t end)
{
    // A step that was only partly rewritten is added again from its first frame: 100 becomes 96.
    start -= start % kFramesPerStep;
    while (start < end) {
        const Piece piece = at(start);
        const auto count = size_t(std::min<int64_t>(piece.count, end - start));
        m_overview->add(start, {piece.left, count}, {piece.right, count}, true);
        start += int64_t(count);
    }
}
