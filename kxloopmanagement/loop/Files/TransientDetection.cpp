/*
 * Finds the onsets of a loop in two passes. measureEnergies() converts the sound to 16-bit
 * samples, filters each channel and sums the squares in blocks of about a millisecond.
 * findTransients() works on these sums alone, so other settings can be tried without reading the
 * file again. It compares each block with a running average, and fills the gaps between onsets
 * with markers on the grid.
 */
#include "kxloopmanagement/loop/Files/TransientDetection.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "kxloopmanagement/loop/Files/SampleConverter.h"
#include "platform/audio/codecs/AudioFormats.h"

namespace loop {
namespace {

// Marker positions are 32-bit, so distances are limited to the same range.
constexpr double kLargest = UINT32_MAX;

// A second-order Butterworth high-pass filter at 1 kHz.
class HighPass {
public:
    explicit HighPass(double sampleRate)
    {
        // Other sample rates use the filter for 44100 Hz.
        constexpr double kRates[] = {8000, 11000, 16000, 22050, 32000, 48000, 88200, 96000, 176400, 192000};
        const double rate = std::ranges::count(kRates, sampleRate) > 0 ? sampleRate : 44100;
        // The bilinear transform with a prewarped corner frequency; the coefficients below are
        // already divided by the leading one.
        const double k = std::tan(std::numbers::pi * 1000 / rate);
        m_gain = 1 / (1 + std::numbers::sqrt2 * k + k * k);
        m_feedback1 = 2 * (1 - k * k) * m_gain;
        m_feedback2 = -(1 - std::numbers::sqrt2 * k + k * k) * m_gain;
    }

    // Takes in a sample without computing output, to give the filter its first two inputs.
    void remember(double sample)
    {
        m_input2 = m_input1;
        m_input1 = sample;
    }

    double filter(double sample)
    {
        // The input weights 1, -2, 1 cancel a constant level. The outputs must be shifted after
        // this line, as it needs the two previous ones.
        const double output =
            m_gain * (sample - 2 * m_input1 + m_input2) + m_feedback1 * m_output1 + m_feedback2 * m_output2;
        remember(sample);
        m_output2 = m_output1;
        m_output1 = output;
        return output;
    }

private:
    double m_gain, m_feedback1, m_feedback2;
    double m_input1 = 0, m_input2 = 0, m_output1 = 0, m_output2 = 0;
};

// Rounds down: 44 frames at 44100 Hz, and 0 below 1000 Hz, which callers must rule out before
// dividing by it.
int64_t framesPerBlock(double sampleRate) { return int64_t(0.001 * sampleRate); }

// Adds up the energy of successive frames.
class EnergyMeter {
public:
    EnergyMeter(BlockEnergies& energies, uint32_t channels)
        : m_blocks(energies.blocks),
          m_blockSize(framesPerBlock(energies.sampleRate)),
          m_filters(channels, HighPass(energies.sampleRate))
    {
        // With 44100 frames at 44100 Hz there are 44097 / 44 = 1002 full blocks, so measuring ends
        // at frame 2 + 1002 * 44 = 44090.
        const int64_t fullBlocks = std::max<int64_t>((energies.frameCount - kFirstFrame - 1) / m_blockSize, 0);
        m_end = kFirstFrame + fullBlocks * m_blockSize;
        // Has more entries than there are full blocks. The extra ones stay 0 and can't be onsets,
        // but they move findTransients() on past the last grid lines.
        m_blocks.resize(size_t(energies.frameCount / m_blockSize + 2));
    }

    int64_t framesLeft() const { return m_end - m_frame; }

    void add(std::span<const uint8_t> samples)
    {
        // `samples` must hold whole frames, with the channels interleaved, as the inner loop takes
        // one sample for each filter.
        for (size_t i = 0; i < samples.size(); ++m_frame) {
            for (auto& filter : m_filters) {
                const double sample = bytes::loadBig<int16_t>(&samples[i]) / 32768.0;
                i += sizeof(int16_t);
                if (m_frame < kFirstFrame) {
                    filter.remember(sample);
                } else {
                    const double filtered = filter.filter(sample);
                    // The energies of all channels are added into the same block.
                    m_blocks[size_t((m_frame - kFirstFrame) / m_blockSize)] += filtered * filtered;
                }
            }
        }
    }

private:
    static constexpr int64_t kFirstFrame = 2;  // the filter needs two earlier frames

    std::vector<double>& m_blocks;
    int64_t m_blockSize;
    std::vector<HighPass> m_filters;  // one for each channel
    int64_t m_frame = 0;
    int64_t m_end = 0;
};

// The thresholds for an onset, and the distances between markers in frames.
struct Thresholds {
    Thresholds(const BlockEnergies& energies, const TransientSettings& settings)
    {
        const double gridNotes = double(settings.division) * settings.quarterNoteCount;
        const auto frames = [](double count) { return int64_t(std::clamp(count, 0.0, kLargest)); };
        // Division 16 and 8 quarter notes give 128, so the grid is frameCount / 32: 5512 frames
        // for 176400. Without grid notes the distance is so large that shortestGap, at least a
        // quarter of it, holds back further markers.
        grid = gridNotes == 0 ? int64_t(kLargest) : frames(double(energies.frameCount) * 4 / gridNotes);
        // At sensitivity 50 this is 0.375 of the grid distance, about 2067 of 5512 frames, but at
        // least 20 ms.
        shortestGap = std::max(
            frames((0.5 - 0.0025 * settings.sensitivity) * double(grid)), 2 * int64_t(0.01 * energies.sampleRate));
        reach = frames(0.75 * double(grid) - double(shortestGap));
        rise = 5 - 0.03 * settings.sensitivity;
        energy = (1.5 - 0.005 * settings.sensitivity) * energies.mean;
        mostMarkers = gridNotes + 3;
    }

    int64_t grid;
    int64_t shortestGap;
    int64_t reach;  // from a grid line to the onset that takes its place
    double rise;    // above the energy so far
    double energy;
    double mostMarkers;
};

}  // namespace

BlockEnergies measureEnergies(IFileData& file, SampleConversion sound)
{
    constexpr int64_t kFramesAtOnce = 4096;
    const auto channels = sound.source.channelsPerFrame;
    // Keeps the sample rate and channels, so that positions are frames of the source;
    // EnergyMeter::add() expects big-endian 16-bit samples.
    sound.destination = audioformat::linearPCM(sound.source.sampleRate, channels, 16, kPCMIsSigned | kPCMIsBigEndian);
    SampleConverter converter(file, sound);

    BlockEnergies energies;
    energies.sampleRate = sound.source.sampleRate;
    energies.frameCount = converter.frameCount();
    // The blocks would have no frames, and EnergyMeter divides by their size.
    if (framesPerBlock(energies.sampleRate) == 0)
        return energies;
    EnergyMeter meter(energies, channels);
    std::vector<uint8_t> samples;
    for (int64_t frame = 0; meter.framesLeft() > 0; frame += kFramesAtOnce) {
        samples.resize(size_t(std::min(kFramesAtOnce, meter.framesLeft())) * converter.bytesPerFrame());
        converter.read(frame, samples);
        meter.add(samples);
    }
    const double total = std::accumulate(energies.blocks.begin(), energies.blocks.end(), 0.0);
    energies.mean = total / double(std::max<int64_t>(energies.frameCount, 1));
    return energies;
}

std::vector<TransientMarker> findTransients(const BlockEnergies& energies, const TransientSettings& settings)
{
    const Thresholds thresholds(energies, settings);
    std::vector<TransientMarker> markers {{.isDetected = true}};
    // The first block starts at frame 2, as in EnergyMeter.
    int64_t position = 2, last = 0, nextGridLine = thresholds.grid;
    const auto append = [&](int64_t at, bool isOnGrid) {
        if (double(markers.size()) < thresholds.mostMarkers)
            markers.push_back({.position = uint32_t(at), .isDetected = true, .isOnGrid = isOnGrid});
        // Moves on even if the marker limit has been reached and nothing was stored.
        last = at;
    };
    double smoothed = 0;
    for (const double energy : energies.blocks) {
        // A grid line is handled once the position has passed it, and is left out if it is too
        // close to the last marker.
        if (nextGridLine < position) {
            if (nextGridLine - last > thresholds.shortestGap)
                append(nextGridLine, true);
            nextGridLine += thresholds.grid;
        }
        // The average already contains a fifth of this block. At sensitivity 50, `rise` is 3.5, so
        // the block needs more than 2.8 / 0.3, or about 9.3 times, the previous average.
        smoothed = 0.2 * energy + 0.8 * smoothed;
        if (energy > thresholds.rise * smoothed && energy > thresholds.energy) {
            auto& latest = markers.back();
            // An onset shortly after a grid marker replaces it instead of adding a second one. The
            // new marker is not on the grid, so later onsets leave it in place.
            if (latest.isOnGrid && thresholds.reach > position - last) {
                latest = {.position = uint32_t(position), .isDetected = true};
                last = position;
            } else if (position - last > thresholds.shortestGap) {
                append(position, false);
            }
        }
        position += framesPerBlock(energies.sampleRate);
    }
    return markers;
}

}  // namespace loop
