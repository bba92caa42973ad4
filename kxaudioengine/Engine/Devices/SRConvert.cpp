/*
 * Resamples by moving a phase along the input: the distance from the filter's centre frame to the
 * next output, measured so that one input frame is one unit. run() reads frames until the phase is
 * below a unit, writes an output and adds the step. ProcessBest() gives it the reading and writing
 * for one channel, two channels or their mean, while ProcessRef() moves only the counters. Phase,
 * histories and step carry over to the next call.
 */
#include "kxaudioengine/Engine/Devices/SRConvert.h"

#include <algorithm>

void SRConvert::History::push(float sample, Long taps)
{
    // With 64 taps, a sample for slot 3 also goes to slot 67. The window then starts at slot 4 and
    // ends at 67, oldest first and without a wrap.
    m_samples[m_oldest] = m_samples[m_oldest + size_t(taps)] = sample;
    m_oldest = (m_oldest + 1) % size_t(taps);
}

// `take` reads one input frame; `put` writes an output frame for a place between the two frames at the filter's centre.
template <typename Take, typename Put>
Long SRConvert::run(Long wanted, double unit, Long available, double step, Position position, Take take, Put put)
{
    consumed = 0;
    if (position != nextPosition) {
        m_filter = &ResamplingFilter::forRatio(step / unit);
        m_histories = {};
        // With 64 taps and centre 31, 33 frames are read before the first output. The first of
        // them is then at the centre, so the output starts exactly on it.
        m_phase = (m_filter->taps() - m_filter->center()) * unit;
        nextPosition = position;
    }

    double change = 0;
    if (glideFrames > 0) {
        // Stops at the end of the glide, so that the step does not run past its target.
        wanted = std::min(wanted, glideFrames);
        change = (step - m_step) / glideFrames;
        step = m_step;
    }

    Long made = 0;
    for (; made < wanted; ++made) {
        // From 44100 to 48000, the first outputs are at places 0 and 0.919 without a read between
        // them; then one frame is read and the place is 0.8375.
        for (; m_phase >= unit && consumed < available; ++consumed) {
            m_phase -= unit;
            take();
        }
        // The input has run out. The phase keeps the frames still owed, and the next call reads
        // them first.
        if (m_phase >= unit)
            break;
        put(m_phase / unit);
        m_phase += step;
        step += change;
    }
    m_step = step;
    nextPosition += made;
    glideFrames -= std::min(glideFrames, made);
    return made;
}

Long SRConvert::ProcessBest(float* output, Long wanted, double unit, const float* input, Long available, double step,
    Position position, Long stride, float* secondOutput, const float* secondInput)
{
    auto& [first, second] = m_histories;
    const auto takeFirst = [&] {
        first.push(*input, m_filter->taps());
        input += stride;
    };
    const auto takeMean = [&] {
        first.push((*input + *secondInput) / 2, m_filter->taps());
        input += stride;
        secondInput += stride;
    };
    const auto takeBoth = [&] {
        takeFirst();
        second.push(*secondInput, m_filter->taps());
        secondInput += stride;
    };
    const auto putFirst = [&](double place) { *output++ = first.at(place, *m_filter); };
    const auto putBoth = [&](double place) {
        putFirst(place);
        *secondOutput++ = second.at(place, *m_filter);
    };
    if (!secondInput)
        return run(wanted, unit, available, step, position, takeFirst, putFirst);
    if (!secondOutput)
        return run(wanted, unit, available, step, position, takeMean, putFirst);
    return run(wanted, unit, available, step, position, takeBoth, putBoth);
}

Long SRConvert::ProcessRef(Long wanted, double unit, Long available, double step, Position position)
{
    // Given the same state and arguments, this consumes and makes as many frames as ProcessBest().
    return run(wanted, unit, available, step, position, [] {}, [](double) {});
}
