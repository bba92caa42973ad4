// Resamples sound block by block, by a ratio that may change smoothly: a curve through three input samples. Blocks join
// without a click when each call names the position at which the last one ended; any other position starts anew.
//
// The ratio is `step` / `unit`: to come from 44100 to 48000 Hz, pass 44100 and 48000. A plain record, used by one
// thread at a time; nothing in it allocates or locks.
#pragma once

#include <array>

#include "kxaudioengine/Engine/Position.h"

inline namespace kxaudioengine {

class SRConvert {
public:
    // Makes up to `wanted` frames from up to `available` ones, which lie `stride` samples apart. Answers how many it
    // made; `consumed` tells how many it read. With a second input and a second output both channels are converted;
    // with a second input alone, their mean.
    Long ProcessBest(float* output, Long wanted, double unit, const float* input, Long available, double step,
        Position position, Long stride = 1, float* secondOutput = nullptr, const float* secondInput = nullptr);
    // The same without any sound: keeps step with another converter that has some.
    Long ProcessRef(Long wanted, double unit, Long available, double step, Position position);

    Position nextPosition = -1;  // the output position that goes on from here
    Long consumed = 0;           // input frames read by the last call
    // Above 0: the step goes over to that of the coming calls within so many output frames. A call ends with the glide.
    Long glideFrames = 0;

private:
    // Three input samples; the output lies between the last two.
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
