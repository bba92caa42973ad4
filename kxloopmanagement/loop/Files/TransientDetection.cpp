#include "kxloopmanagement/loop/Files/TransientDetection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kxloopmanagement/loop/Files/SampleConverter.h"
#include "platform/audio/codecs/AudioFormats.h"

namespace loop {
namespace {

constexpr double kLargest = UINT32_MAX;

// A Butterworth filter of second order that lets pass what lies above 1 kHz.
class HighPass {
public:
    explicit HighPass(double sampleRate)
    {
        // Markers depend on the filter: rates that are not listed keep the one that they have always had.
        constexpr double kRates[] = {8000, 11000, 16000, 22050, 32000, 48000, 88200, 96000, 176400, 192000};
        const double rate = std::ranges::count(kRates, sampleRate) > 0 ? sampleRate : 44100;
        const double k = std::tan(std::numbers::pi * 1000 / rate);
        m_gain = 1 / (1 + std::numbers::sqrt2 * k + k * k);
        m_feedback1 = 2 * (1 - k * k) * m_gain;
        m_feedback2 = -(1 - std::numbers::sqrt2 * k + k * k) * m_gain;
    }

    void remember(double sample)
    {
        m_input2 = m_input1;
        m_input1 = sample;
    }

    double filter(double sample)
    {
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

int64_t framesPerBlock(double sampleRate) { return int64_t(0.001 * sampleRate); }

}  // namespace

BlockEnergies measureEnergies(IFileData& file, SampleConversion sound)
{
    constexpr int64_t kFramesAtOnce = 4096, kFirstFrame = 2;  // the filter begins with a past
    const auto channels = sound.source.channelsPerFrame;
    sound.destination = audioformat::linearPCM(sound.source.sampleRate, channels, 16, kPCMIsSigned | kPCMIsBigEndian);
    SampleConverter converter(file, sound);

    BlockEnergies energies;
    energies.sampleRate = sound.source.sampleRate;
    energies.frameCount = converter.frameCount();
    const int64_t blockSize = framesPerBlock(energies.sampleRate);
    if (blockSize == 0)
        return energies;
    energies.blocks.resize(size_t(energies.frameCount / blockSize + 2));

    std::vector<HighPass> filters(channels, HighPass(energies.sampleRate));
    std::vector<uint8_t> frames;
    const int64_t fullBlocks = std::max<int64_t>((energies.frameCount - kFirstFrame - 1) / blockSize, 0);
    const int64_t end = kFirstFrame + fullBlocks * blockSize;
    double total = 0;
    for (int64_t frame = 0; frame < end;) {
        const int64_t count = std::min(kFramesAtOnce, end - frame);
        frames.resize(size_t(count) * channels * sizeof(int16_t));
        converter.read(frame, frames);
        const auto* sample = frames.data();
        for (const int64_t last = frame + count; frame < last; ++frame) {
            for (auto& filter : filters) {
                const double value = bytes::loadBig<int16_t>(sample) / 32768.0;
                sample += sizeof(int16_t);
                if (frame < kFirstFrame) {
                    filter.remember(value);
                    continue;
                }
                const double output = filter.filter(value);
                energies.blocks[size_t((frame - kFirstFrame) / blockSize)] += output * output;
                total += output * output;
            }
        }
    }
    energies.mean = energies.frameCount > 0 ? total / double(energies.frameCount) : 0;
    return energies;
}

std::vector<TransientMarker> findTransients(const BlockEnergies& energies, const TransientSettings& settings)
{
    const double gridNotes = double(settings.division) * settings.quarterNoteCount;
    const auto frames = double(energies.frameCount);
    const int64_t grid =
        gridNotes == 0 ? int64_t(kLargest) : int64_t(std::clamp(frames * 4 / gridNotes, 0.0, kLargest));
    const int64_t shortestGap =
        std::max(int64_t(std::clamp((0.5 - 0.0025 * settings.sensitivity) * double(grid), 0.0, kLargest)),
            2 * int64_t(0.01 * energies.sampleRate));
    const double reach = 0.75 * double(grid) - double(shortestGap);  // of a grid line to the onset that takes its place
    const double rise = 5 - 0.03 * settings.sensitivity;
    const double floor = (1.5 - 0.005 * settings.sensitivity) * energies.mean;
    const double mostMarkers = std::clamp(gridNotes + 3, 1.0, frames + 1);

    std::vector<TransientMarker> markers {{.isDetected = true}};
    const auto append = [&](int64_t position, bool isOnGrid) {
        if (double(markers.size()) < mostMarkers)
            markers.push_back({.position = uint32_t(position), .isDetected = true, .isOnGrid = isOnGrid});
    };
    int64_t position = 2, last = 0, nextGridLine = grid;
    double smoothed = 0;
    for (const double energy : energies.blocks) {
        if (nextGridLine < position) {
            if (nextGridLine - last > shortestGap) {
                append(nextGridLine, true);
                last = nextGridLine;
            }
            nextGridLine += grid;
        }
        smoothed = 0.2 * energy + 0.8 * smoothed;
        if (energy > rise * smoothed && energy > floor) {
            if (markers.back().isOnGrid && reach > double(position - last)) {
                markers.back().position = uint32_t(position);
                markers.back().isOnGrid = false;
                last = position;
            } else if (position - last > shortestGap) {
                append(position, false);
                last = position;
            }
        }
        position += framesPerBlock(energies.sampleRate);
    }
    return markers;
}

}  // namespace loop
