/*
 * Computes LFO values from a phase in the same unit as the period, so the results scale with the
 * period. stepSource() maps them to the range of a modulation source.
 */
#include "kxaudioengine/Sampler/Playing/SamplerLFO.h"

#include <algorithm>

Long SamplerLFO::StepLFO(Long period, LFOWaveform waveform, Long frames, SamplerRandom& random)
{
    if (period < 1) {
        lastPeriod = period;
        return 0;
    }
    // Keeps the place in the cycle when the speed changes: phase 500 of 1000 becomes 250 of 500.
    if (period != lastPeriod && lastPeriod != 0)
        phase = Long(int64_t(phase) * period / lastPeriod);
    lastPeriod = period;
    const Long rest = phase % period;

    if (waveform == kSawDown || waveform == kSawUp) {
        direction = waveform == kSawUp ? 1 : -1;
        phase = rest + direction * frames;
        return rest;
    }

    // All other waveforms are periodic.
    const bool isRandom = waveform == kRandom || waveform == kRandomGlide;
    const bool isTurning = rest != phase || (isRandom && steps == 0);
    if (isTurning) {
        // Reflects the overshoot at the limit: going up with period 1000, phase 1010 becomes 990.
        phase = direction < 1 ? -period - rest : period - rest;
        direction = direction < 1 ? 1 : -1;
    }
    const Long now = phase;
    // Up and down is a distance of four periods, covered in one period's time; random waveforms
    // make one sweep in that time, each with a new value.
    phase += (isRandom ? 2 : 4) * frames * direction;
    switch (waveform) {
    case kTriangle: return now;
    case kSquareUp: return now > 0 ? period : 0;
    case kSquareDown: return now > 0 ? -period : 0;
    default: break;
    }

    steps = 1;
    if (isTurning) {
        previousRandom = randomValue;
        randomValue = random.next();
    }
    const auto level = [&](double value) { return Long(period * value / INT16_MAX); };
    if (waveform == kRandom)
        return level(randomValue);
    const double travelled = std::clamp((double(period) + double(direction) * now) / (2.0 * period), 0.0, 1.0);
    return level(previousRandom + (randomValue - previousRandom) * travelled);
}

Long SamplerLFO::stepSource(Long period, LFOWaveform waveform, Long frames, SamplerRandom& random)
{
    if (period < 1)
        return 127;
    // Maps -period to 0, 0 to 63 and period to 127.
    return Long((int64_t(period) + StepLFO(period, waveform, frames, random)) * 127 / (2 * int64_t(period))) & 127;
}

Long modulatedPeriod(Long period, Long speed)
{
    if (speed < 0)
        return period - Long(int64_t(std::max(speed, -50)) * period / 50);
    // With speed 150, a period of 1000 is first halved to 500, then the remaining 50 makes it 375.
    for (; speed > 100; speed -= 100)
        period >>= 1;
    return period - Long(int64_t(period) * speed / 200);
}
