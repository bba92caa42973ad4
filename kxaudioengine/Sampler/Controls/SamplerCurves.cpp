/*
 * Evaluates the curves that turn control positions into milliseconds, frames, cents, ratios and
 * gains. Envelope times rise with the fourth power of the position, glides and pitch amounts
 * follow a Fade, and LFO positions index one of two tables. The table functions fill all 128
 * entries in one go from decibel values, which decibelGain converts. Positions are not checked
 * here, so callers must keep them within the range of the control.
 */
#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "kxaudioengine/Sampler/Controls/Fade.h"

namespace {

struct NoteRate {
    const char* name;
    Long ticks;  // 192 ticks per beat
};
constexpr NoteRate kNoteRates[kNumNoteRates] = {
    { "1/128t", 8 }, { "1/64", 12 }, { "1/64t", 16 }, { "1/32", 24 }, { "1/32t", 32 }, { "3/64", 36 }, { "1/16", 48 },
    { "1/12", 64 }, { "3/32", 72 }, { "1/8", 96 }, { "1/6", 128 }, { "3/16", 144 }, { "1/4", 192 }, { "1/3", 256 },
    { "3/8", 288 }, { "1/2", 384 }, { "2/3", 512 }, { "3/4", 576 }, { "1", 768 }, { "4/3", 1024 }, { "3/2", 1152 },
    { "2", 1536 }, { "3", 2304 }, { "4", 3072 }, { "5", 3840 }, { "6", 4608 }, { "8", 6144 }, { "10", 7680 },
    { "12", 9216 }, { "16", 12288 }, { "20", 15360 }, { "24", 18432 }, { "28", 21504 }, { "32", 24576 }
};
constexpr Long kMilliHertz[kNumLFORates - kNumNoteRates] = {
    0, 125, 135, 140, 150, 160, 170, 180, 190, 200, 210, 225, 240, 250, 270, 285, 300, 320, 340, 360, 380, 400, 425,
    450, 480, 510, 540, 570, 600, 640, 680, 720, 760, 810, 860, 910, 960, 1000, 1080, 1150, 1220, 1300, 1360, 1450,
    1530, 1620, 1720, 1830, 1920, 2000, 2100, 2300, 2430, 2600, 2730, 2890, 3000, 3200, 3430, 3640, 3860, 4000,
    4300, 4600, 4800, 5150, 5450, 5780, 6120, 6500, 6800, 7300, 7700, 8000, 8660, 9200, 9700, 10300, 11000, 11500,
    12250, 13000, 13750, 14500, 15500, 16000, 17000, 18500, 20000, 22000, 24500, 27500, 30000, 35000
};

constexpr Long kOctave = 1200;  // in cents

const std::array<float, kOctave> kPitchRatios = [] {
    std::array<float, kOctave> ratios {};
    for (Long cents = 0; cents < kOctave; ++cents)
        ratios[size_t(cents)] = float(std::exp2(double(cents) / kOctave));
    return ratios;
}();

}  // namespace

// A range of 1000 and a position of 500 give 0.5⁴ × 10000 = 625 ms; the full range gives 10
// seconds.
Long CalcVolumeADRFrames(Long position, Long range)
{
    const double part = double(position) / range;
    return Long(part * part * part * part * 10000);
}

// The time is cut to whole milliseconds before it becomes frames: 625 ms at 48000 Hz are 30000
// frames.
Long CalcFilterADRFrames(Long position, Long range, double sampleRate)
{
    return Long(CalcVolumeADRFrames(position, range) * sampleRate * 0.001);
}

Long glideTime(Long position, Long range) { return Long(5000 * Fade(range, 100).at(position)); }

// The sign is left out of the curve and the snapping and put back at the end, so both directions
// behave alike.
Long CalcPitchMod(Long amount, Long range)
{
    auto cents = Long(kOctave * Fade(range, 110).at(std::abs(amount)));
    for (Long semitone = 1; semitone <= 11; ++semitone) {
        // The window grows with the interval: 99 to 101 cents become 100, 197 to 203 become 200,
        // and 1079 to 1121 become 1100. Neighbouring windows do not overlap.
        if (cents >= 99 + 98 * (semitone - 1) && cents <= 101 + 102 * (semitone - 1)) {
            cents = 100 * semitone;
            break;
        }
    }
    return amount < 0 ? -cents : cents;
}

double sustainLevel(Long position) { return double(position) * position / (127 * 127); }

const char* noteRateName(Long position) { return kNoteRates[position].name; }
// Valid from position 34 on; lower positions would index before the table.
Long milliHertz(Long position) { return kMilliHertz[position - kNumNoteRates]; }

Long lfoPeriod(Long position, double sampleRate, float tempo)
{
    // A quarter note has 192 ticks, so at 48000 Hz and 120 beats per minute its period is 24000
    // frames. The lower limit of the tempo prevents a division by zero.
    if (position < kNumNoteRates)
        return Long(kNoteRates[position].ticks * 4 * sampleRate * 60 / (std::max(double(tempo), 1.0) * 768));
    const Long rate = milliHertz(position);
    return rate == 0 ? 0 : Long(sampleRate * 1000 / rate);
}

void CalcVolumeTable(std::array<float, 128>& gains, Long volume, Long keyScale)
{
    for (int key = 0; key < 128; ++key)
        gains[size_t(key)] = float(decibelGain(volume - keyScale + key * keyScale / 60.0));
}

void CalcVelocityTable(std::array<float, 128>& gains, Long fixed, Long viaVelocity, Long curve)
{
    // If `viaVelocity` is below `fixed`, the range is 0 and velocity has no effect.
    const double range = (std::max(fixed, viaVelocity) - fixed) / 2.0;
    const Fade shape(127, curve);
    for (int velocity = 0; velocity < 128; ++velocity)
        gains[size_t(velocity)] = float(decibelGain(fixed / 2.0 + range * shape.at(velocity)));
}

float pitchRatio(Long cents)
{
    // Rounds down for negative cents too, so that the rest is an index from 0 to 1199: -1 gives
    // octave -1 and rest 1199.
    const Long octave = (cents >= 0 ? cents : cents - (kOctave - 1)) / kOctave;
    constexpr Long kExponentOf1 = 127;
    // Builds the power of two directly from the exponent bits of a float. The limits 1 and 254
    // keep it a normal, finite number for extreme pitches.
    const auto octaves = std::bit_cast<float>(uint32_t(std::clamp(octave + kExponentOf1, 1, 254)) << 23);
    return kPitchRatios[size_t(cents - octave * kOctave)] * octaves;
}

double decibelGain(double decibels) { return std::pow(10.0, decibels * 0.05); }
