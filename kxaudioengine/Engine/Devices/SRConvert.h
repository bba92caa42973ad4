// Resamples audio block by block with a ratio that can change smoothly, without false tones: see ResamplingFilter.
// Blocks join without clicks if each call continues at the position where the previous one ended; any other position
// resets the converter. Then it first reads a millisecond ahead, during which it may produce nothing.
//
// The ratio is `step` / `unit`: to come from 44100 to 48000 Hz, pass 44100 and 48000. Use it from one thread at a time.
// Real-time safe after ResamplingFilter::forRatio() has been called for the ratio. The filter is chosen when the
// converter is reset.
#pragma once

#include <array>
#include <cstddef>

#include "kxaudioengine/Engine/Devices/ResamplingFilter.h"
#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

class SRConvert {
public:
    // Produces up to `wanted` frames from up to `available` input frames, which are `stride` samples apart. Returns the
    // number of frames produced; `consumed` is the number of frames read. With a second input and output, converts both
    // channels; with a second input only, converts the average of both.
    Long ProcessBest(float* output, Long wanted, double unit, const float* input, Long available, double step,
        Position position, Long stride = 1, float* secondOutput = nullptr, const float* secondInput = nullptr);
    // Only advances the position, to stay in sync with another converter.
    Long ProcessRef(Long wanted, double unit, Long available, double step, Position position);

    Position nextPosition = -1;  // output position at which the next block continues
    Long consumed = 0;           // input frames that the last call has read
    // If above 0: the ratio glides to that of the next calls over this many output frames. A call returns early at the
    // end of the glide.
    Long glideFrames = 0;

private:
    // The latest input samples: one for each tap of the filter.
    class History {
    public:
        void push(float sample, Long taps);
        float at(double place, const ResamplingFilter& filter) const { return filter.at(&m_samples[m_oldest], place); }

    private:
        std::array<float, 2 * size_t(ResamplingFilter::kMostTaps)>
            m_samples {};  // each one twice, so that all are in a row
        size_t m_oldest = 0;
    };

    template <typename Take, typename Put>
    Long run(Long wanted, double unit, Long available, double step, Position position, Take take, Put put);

    const ResamplingFilter* m_filter = nullptr;
    std::array<History, 2> m_histories;
    double m_phase = 0;  // from 0 to the unit; more while frames are missing
    double m_step = 0;   // at the end of the last call
};

}  // namespace kxaudioengine
