// Resamples audio block by block with a ratio that can change smoothly, using quadratic interpolation. Blocks join
// without clicks if each call continues at the position where the previous one ended; any other position resets the
// converter.
//
// The ratio is `step` / `unit`: to come from 44100 to 48000 Hz, pass 44100 and 48000. Real-time safe; use it from one
// thread at a time.
#pragma once

#include <array>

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
    // Three input samples; the output is interpolated between the last two.
    struct Window {
        double previous = 0;
        double current = 0;
        double next = 0;
        void push(double sample);
        double at(double phase, double unit) const;
    };

    template <typename Take, typename Put>
    Long run(Long wanted, double unit, Long available, double step, Position position, Take take, Put put);

    std::array<Window, 2> m_windows;
    double m_phase = 0;  // from 0 to the unit
    double m_step = 0;   // at the end of the last call
};

}  // namespace kxaudioengine
