#include "kxaudioengine/Engine/Devices/SRConvert.h"

#include <algorithm>

void SRConvert::Window::push(double sample)
{
    previous = current;
    current = next;
    next = sample;
}

double SRConvert::Window::at(double phase, double unit) const
{
    const double a = phase / 2 * (phase + unit);
    const double b = unit * unit - phase * phase;
    return (a * next + (unit * unit - (b + a)) * previous + b * current) / (unit * unit);
}

// `take` shifts the windows by one input frame; `put` writes an output frame for a phase.
template <typename Take, typename Put>
Long SRConvert::run(Long wanted, double unit, Long available, double step, Position position, Take take, Put put)
{
    consumed = 0;
    if (position != nextPosition) {
        if (available < 2)
            return 0;
        m_windows = {};
        take();
        take();
        m_phase = 0;
        consumed = 2;
        nextPosition = position;
    }

    double change = 0;
    if (glideFrames > 0) {
        wanted = std::min(wanted, glideFrames);
        change = (step - m_step) / glideFrames;
        step = m_step;
    }

    Long made = 0;
    if (step == unit && m_phase == 0 && change == 0) {
        for (; made < wanted && consumed < available; ++made, ++consumed) {
            put(0.0);
            take();
        }
    } else {
        for (; made < wanted; ++made) {
            for (; m_phase >= unit && consumed < available; ++consumed) {
                m_phase -= unit;
                take();
            }
            if (m_phase >= unit)
                break;
            put(m_phase);
            m_phase += step;
            step += change;
        }
    }
    m_step = step;
    nextPosition += made;
    glideFrames -= std::min(glideFrames, made);
    return made;
}

Long SRConvert::ProcessBest(float* output, Long wanted, double unit, const float* input, Long available, double step,
    Position position, Long stride, float* secondOutput, const float* secondInput)
{
    auto& [first, second] = m_windows;
    if (!secondInput) {
        return run(wanted, unit, available, step, position,
            [&] {
                first.push(*input);
                input += stride;
            },
            [&](double phase) { *output++ = float(first.at(phase, unit)); });
    }
    if (!secondOutput) {
        return run(wanted, unit, available, step, position,
            [&] {
                first.push((double(*input) + *secondInput) / 2);
                input += stride;
                secondInput += stride;
            },
            [&](double phase) { *output++ = float(first.at(phase, unit)); });
    }
    return run(wanted, unit, available, step, position,
        [&] {
            first.push(*input);
            second.push(*secondInput);
            input += stride;
            secondInput += stride;
        },
        [&](double phase) {
            *output++ = float(first.at(phase, unit));
            *secondOutput++ = float(second.at(phase, unit));
        });
}

Long SRConvert::ProcessRef(Long wanted, double unit, Long available, double step, Position position)
{
    return run(wanted, unit, available, step, position, [] {}, [](double) {});
}
