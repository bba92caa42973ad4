// What the framework hears in a sound: its pitch, and feedback.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>
#include <utility>
#include <vector>

#include "pelionpro/core/Listening/FeedbackDetector.h"
#include "pelionpro/core/Listening/LoopProbe.h"
#include "pelionpro/core/Listening/Pitch.h"
#include "pelionpro/core/Listening/ProbeSchedule.h"
#include "platform/testing/Benchmark.h"

namespace {

constexpr double rate = 48000;
constexpr double turn = 2 * std::numbers::pi;

// A partial of a tone. `number` is its multiple of the fundamental and need not be whole: the
// chords below use it for their other notes too.
struct Overtone {
    double number = 1;
    double level = 1;
};

// One tone, with a little noise.
std::vector<float> toneOf(double frequency, const std::vector<Overtone>& overtones, double atRate = rate)
{
    std::vector<float> samples(size_t(pelion::kPitchSeconds * atRate));
    // A fixed seed, so that the noise is the same in every run.
    std::minstd_rand random(1);
    std::normal_distribution<double> noise(0, 0.002);
    for (size_t i = 0; i < samples.size(); ++i) {
        double sum = noise(random);
        for (const auto& [number, level] : overtones) {
            // Partials from half the sampling rate upwards would fold back to wrong frequencies.
            // The highest key, 4186 Hz, loses its sixth partial at 48000 Hz this way. Adding
            // `number` to the phase keeps the partials from starting together.
            if (number * frequency < atRate / 2)
                sum += 0.1 * level * std::sin(turn * number * frequency * double(i) / atRate + number);
        }
        samples[i] = float(sum);
    }
    return samples;
}

// All keys of a piano, 27.5 to 4186 Hz, each to within one cent. The third sound has a fundamental
// of a tenth of its octave, so taking the loudest partial would give the wrong note.
TEST(Pitch, isRightForEverySemitoneWhateverItsOvertones)
{
    const std::pair<const char*, std::vector<Overtone>> sounds[] {
        {"a sine", {{1}}},
        {"a string", {{1, 1}, {2, 0.5}, {3, 0.33}, {4, 0.25}, {5, 0.2}, {6, 0.16}}},
        {"a weak fundamental", {{1, 0.1}, {2, 1}, {3, 0.8}, {5, 0.5}}},
    };
    for (const auto& [name, overtones] : sounds) {
        for (int key = 21; key <= 108; ++key) {
            // Far enough off the key that an answer rounded to the semitone would fail: key 69
            // with 37 cents is 449.5 Hz.
            for (const double cents : {0.0, 37.0, -37.0}) {
                const double frequency = 440 * std::pow(2, (key - 69 + cents / 100) / 12);
                const double found = pelion::pitchOf(toneOf(frequency, overtones), rate);
                // If no pitch is found, the 0 gives a logarithm of minus infinity, which fails
                // here as well.
                EXPECT_LT(std::abs(1200 * std::log2(found / frequency)), 1) << name << " at " << frequency;
            }
        }
    }
    for (const double otherRate : {44100.0, 96000.0, 192000.0})
        EXPECT_NEAR(pelion::pitchOf(toneOf(440, {{1}}, otherRate), otherRate), 440, 0.2);
}

// The answer for "no tone" is exactly 0. That includes an empty input, samples that are not
// numbers, and chords, where one note's pitch would mislead.
TEST(Pitch, isNoneForWhatIsNoTone)
{
    std::minstd_rand random(1);
    std::normal_distribution<float> noise(0, 0.2F);
    const std::pair<const char*, std::function<float()>> sounds[] {
        {"silence", [] { return 0.0F; }},
        {"a constant", [] { return 0.7F; }},
        {"noise", [&] { return noise(random); }},
        {"no number", [] { return std::nanf(""); }},
    };
    for (const auto& [name, sound] : sounds) {
        std::vector<float> samples(size_t(pelion::kPitchSeconds * rate));
        std::ranges::generate(samples, sound);
        EXPECT_EQ(pelion::pitchOf(samples, rate), 0) << name;
    }
    EXPECT_EQ(pelion::pitchOf({}, rate), 0);

    const std::vector<Overtone> string {{1, 1}, {2, 0.5}, {3, 0.33}, {4, 0.25}};
    for (const auto& chord : {std::vector {0, 4, 7}, {0, 3, 7}, {0, 5, 9}, {0, 4, 7, 10}, {0, 5}, {0, 4}}) {
        for (int lowest = 40; lowest < 76; ++lowest) {
            std::vector<Overtone> all;
            for (const int interval : chord) {
                for (const auto& [number, level] : string)
                    all.push_back({number * std::pow(2, interval / 12.0), level});
            }
            const double frequency = 440 * std::pow(2, (lowest - 69) / 12.0);
            EXPECT_EQ(pelion::pitchOf(toneOf(frequency, all), rate), 0) << chord.size() << " notes over " << lowest;
        }
    }
}

// The second in which feedback is found, or 0.
double feedbackIn(const std::vector<float>& sound)
{
    constexpr size_t length = pelion::FeedbackDetector::kNumSamples;
    pelion::FeedbackDetector detector;
    // Looks at the latest stretch of sound every 1600 samples, thirty times a second. One detector
    // hears them all in order, as it keeps what it needs between calls. Sound shorter than one
    // stretch gives 0.
    for (size_t end = length; end <= sound.size(); end += size_t(rate) / 30) {
        if (detector.hear({sound.data() + end - length, length}))
            return double(end) / rate;
    }
    return 0;
}

// Samples eight seconds of a function. It is called once for each sample and in order, so it may
// draw from a random generator.
double feedbackIn(const std::function<double(double)>& soundAt)
{
    std::vector<float> sound(size_t(8 * rate));
    for (size_t i = 0; i < sound.size(); ++i)
        sound[i] = float(soundAt(double(i) / rate));
    return feedbackIn(sound);
}

TEST(Feedback, isAWhistleThatGrowsAndNoMusic)
{
    std::minstd_rand random(1);
    std::normal_distribution<double> noise(0, 0.003);
    for (const double frequency : {300.0, 1000.0, 6000.0}) {
        for (const double growth : {30.0, 40.0, 80.0}) {  // dB a second, from -50 dB on
            // The whistle starts at 0.003, about -50 dB, and is loud after another 30 dB: after 1
            // second at 30 dB a second, after 0.375 at 80. The alarm may come at most a second
            // later.
            const double isLoudAt = 30 / growth;
            const double found = feedbackIn([&](double time) {
                const double level = std::min(0.003 * std::pow(10, growth * time / 20), 0.7);
                return level * std::sin(turn * frequency * time) + noise(random);
            });
            EXPECT_GT(found, 0) << frequency << " Hz, " << growth << " dB";
            EXPECT_LT(found, isLoudAt + 1) << frequency << " Hz, " << growth << " dB";
        }
    }

    const auto chord = [](double time) {
        double sum = 0;
        for (const double note : {261.6, 329.6, 392.0}) {
            for (const int pipe : {1, 2, 3, 4, 6, 8})
                sum += 0.08 / pipe * std::sin(turn * note * pipe * time + pipe);
        }
        return sum;
    };
    // None of these may raise an alarm in eight seconds, though some share a trait with feedback:
    // the swell grows by 10 dB a second until 3.4 s, and the held sine is a single steady
    // frequency.
    const std::pair<const char*, std::function<double(double)>> music[] {
        {"a held organ chord", chord},
        {"a swell", [&](double time) { return chord(time) * std::min(0.02 * std::pow(10, time / 2), 1.0); }},
        {"a sung note",
            [&](double time) {
                // The second term is a vibrato: it moves the frequency by 2 * 5.5 = 11 Hz to
                // either side of 220.
                const double phase = turn * 220 * time + 2 * std::sin(turn * 5.5 * time);
                double sum = noise(random);
                for (int overtone = 1; overtone < 12; ++overtone)
                    sum += 0.2 * std::sin(overtone * phase) / std::pow(overtone, 1.3);
                return sum * std::min(0.05 + 0.3 * time, 1.0);
            }},
        {"two sines that are a little out of tune",
            [](double time) { return 0.15 * std::sin(turn * 440 * time) + 0.1 * std::sin(turn * 440.7 * time); }},
        {"a held sine", [](double time) { return 0.3 * std::sin(turn * 440 * time); }},
        {"noise", [&](double) { return 30 * noise(random); }},
        {"silence", [](double) { return 0.0; }},
        {"a constant", [](double) { return 0.5; }},
        {"no number", [](double) { return std::nan(""); }},
    };
    for (const auto& [name, sound] : music)
        EXPECT_EQ(feedbackIn(sound), 0) << name;
}

// A microphone that hears its own loudspeaker. Returns the seconds from the moment when it is loud until feedback is
// found.
double delayOfAlarm(double decibelsAboveUnity, double frequency, double secondsOfRoundTrip)
{
    std::minstd_rand random(1);
    std::normal_distribution<double> noise(0, 0.00015);
    // A ring buffer as long as the round trip, 240 samples for 5 ms. The slot for sample i still
    // holds what was written one round trip ago; it is read first and overwritten at the end of
    // the step.
    std::vector<double> room(size_t(secondsOfRoundTrip * rate));
    const double gain = std::pow(10, decibelsAboveUnity / 20);
    const double angle = turn * frequency / rate;  // the room is a band pass
    // Makes a resonance with a quality of 10 that passes its centre at unchanged level, so that
    // `gain` alone sets the gain of the loop there.
    const double width = std::sin(angle) / 20;
    double in[2] {};
    double out[2] {};
    std::vector<float> heard;
    size_t loudFrom = 0;
    for (size_t i = 0; i < size_t(7 * rate); ++i) {
        auto& echo = room[i % room.size()];
        const double sum = (width * (echo - in[1]) + 2 * std::cos(angle) * out[0] - (1 - width) * out[1]) / (1 + width);
        in[1] = std::exchange(in[0], echo);
        out[1] = std::exchange(out[0], sum);
        // The limit of the converters. Without it the howl would grow without end. The noise is
        // what the loop starts from.
        echo = std::clamp(gain * sum + noise(random), -1.0, 1.0);
        heard.push_back(float(echo));
        if (!loudFrom && echo > 0.15)
            loudFrom = i;
    }
    const double found = feedbackIn(heard);
    // 100 stands for "not found" or "never loud" and fails the caller's limit. A negative result
    // means that it was found before it was loud.
    return found > 0 && loudFrom > 0 ? found - double(loudFrom) / rate : 100;
}

TEST(Feedback, isFoundHoweverQuicklyItGetsLoud)
{
    for (const double decibels : {0.5, 1.0, 2.0, 3.0, 6.0, 12.0}) {
        for (const double frequency : {400.0, 1000.0, 2200.0}) {
            // With these numbers a round trip is a whole count of periods, such as 5 of 1000 Hz in
            // 5 ms. The echo returns in phase and the loop really grows.
            for (const double roundTrip : {0.005, 0.01})
                EXPECT_LT(delayOfAlarm(decibels, frequency, roundTrip), 1.5)
                    << decibels << " dB, " << frequency << " Hz, " << roundTrip << " s";
        }
    }
}

// The second in which an input is found to repeat what the program plays, or 0.
double loopIn(const std::vector<float>& sound)
{
    constexpr size_t length = pelion::FeedbackDetector::kNumSamples, longer = pelion::FeedbackDetector::kNumRepeating;
    pelion::FeedbackDetector detector;
    // Both stretches end at the same sample, and the loop begins with the longer one so that
    // neither starts before the sound. hear() comes first, even though its result is not used,
    // because standsAtLimit() depends on what it has heard.
    for (size_t end = longer; end <= sound.size(); end += size_t(rate) / 30) {
        detector.hear({sound.data() + end - length, length});
        if (detector.standsAtLimit() && detector.repeatsExactly({sound.data() + end - longer, longer}))
            return double(end) / rate;
    }
    return 0;
}

// A note goes into the program's output, and from there through a loopback channel and a channel strip again.
TEST(Feedback, isFoundInALoopbackChannelWhateverItPlays)
{
    for (const double decibels : {1.0, 2.0, 4.6}) {
        for (const size_t roundTrip : {384U, 1024U, 6000U}) {
            // One tone, a chord, and a bell-like sound whose partials are not multiples of each
            // other. In a loopback there is no room that picks out one frequency, so all of it
            // grows and the result need not be a whistle.
            for (const auto& overtones : {std::vector {1.0}, {1, 1.26, 1.5}, {1, 2.76, 5.4}}) {
                std::vector<float> heard(size_t(8 * rate));
                for (size_t i = roundTrip; i < heard.size(); ++i) {
                    const double time = double(i) / rate;
                    double note = 0;
                    for (const double overtone : overtones)
                        note += 0.1 * std::sin(turn * 261.6 * overtone * time) * std::exp(-2 * time);
                    // What was heard a round trip ago, amplified, plus the note, which itself dies
                    // away by 17 dB a second. At 2 dB the old sound returns 1.26 times as loud
                    // until it is clipped.
                    const double played = std::pow(10, decibels / 20) * heard[i - roundTrip] + note;
                    heard[i] = float(std::clamp(played, -1.0, 1.0));
                }
                // Either way of finding it is enough: the sum is above 0 if one of them did.
                const double found = loopIn(heard) + feedbackIn(heard);
                EXPECT_GT(found, 0) << decibels << " dB, " << roundTrip << ", " << overtones.size() << " tones";
            }
        }
    }
}

// A player or synthesiser for noteOf(). The first of `overtones` is the level of the fundamental,
// the next that of twice its frequency and so on; a 0 leaves one out.
struct Instrument {
    const char* name;
    std::vector<double> overtones;
    double attack = 0.05;  // seconds
    double vibrato = 0;    // cents
    double vibratoRate = 5.5;  // Hz
    double wobble = 0;     // cents by which the player misses the pitch
    double crescendo = 0;  // decibels
    double decay = 0;      // decibels a second
    double distortion = 0;
};

std::vector<float> noteOf(const Instrument& instrument, double frequency, double length = 3)
{
    std::minstd_rand random(1);
    std::normal_distribution<double> noise;
    std::vector<float> heard;
    double phase = 0;
    double offPitch = 0;
    for (size_t i = 0; i < size_t(length * rate); ++i) {
        // Begins at -0.3, and the attack below clamps negative times to 0. So each note has 0.3
        // seconds of faint noise before it.
        const double time = double(i) / rate - 0.3;
        offPitch += 0.0005 * (noise(random) - offPitch);  // slower than 4 Hz
        // 0.0158 is the standard deviation of the smoothed noise, sqrt(0.0005 / 1.9995). Dividing
        // by it makes `wobble` the typical deviation in cents.
        const double cents =
            instrument.vibrato * std::sin(turn * instrument.vibratoRate * time) + instrument.wobble * offPitch / 0.0158;
        // The phase is summed up step by step, so a change of pitch bends the wave without a jump.
        phase += turn * frequency * std::pow(2, cents / 1200) / rate;
        double sum = 0;
        for (size_t overtone = 0; overtone < instrument.overtones.size(); ++overtone)
            sum += instrument.overtones[overtone] * std::sin(double(overtone + 1) * phase);
        sum *= std::clamp(time / instrument.attack, 0.0, 1.0);
        // The crescendo starts that many decibels down and approaches full level towards the end:
        // 12 over 3 seconds runs from -12 to -1.2 dB, because the note starts 0.3 seconds late.
        sum *= std::pow(10, (instrument.crescendo * (time / length - 1) - instrument.decay * time) / 20);
        if (instrument.distortion > 0)
            sum = std::tanh(instrument.distortion * sum);
        heard.push_back(float(0.9 * sum + 0.0003 * noise(random)));
    }
    return heard;
}

TEST(Feedback, isNoNoteThatSomebodyPlays)
{
    const std::vector<double> voice {1, 0.4, 0.24, 0.16, 0.12, 0.1, 0.08};
    const std::vector<double> saw {1, 0.5, 0.33, 0.25, 0.2, 0.17, 0.14};
    // The hardest are pure sines without any wobble. The one behind the swell pedal grows by 45 dB
    // in 3 seconds, 15 dB a second, while the slowest whistle that must be found grows by 30.
    const Instrument instruments[] {
        {.name = "a singer", .overtones = voice, .vibrato = 40, .wobble = 8, .crescendo = 12},
        {.name = "a long steady vowel", .overtones = voice, .wobble = 5},
        {.name = "a soft high voice", .overtones = {1, 0.08, 0.02}, .attack = 0.1, .wobble = 6, .crescendo = 6},
        {.name = "a flute", .overtones = {1, 0.2, 0.08, 0.03}, .vibrato = 8, .wobble = 4, .crescendo = 12},
        {.name = "whistling", .overtones = {1, 0.01}, .attack = 0.1, .wobble = 10},
        {.name = "whistling that swells", .overtones = {1, 0.01}, .attack = 0.1, .wobble = 10, .crescendo = 12},
        {.name = "an organ", .overtones = {1, 0.7, 0.5, 0.3, 0, 0.2}, .attack = 0.01},
        {.name = "an organ's flute", .overtones = {1}},
        {.name = "a distorted guitar", .overtones = saw, .attack = 0.002, .wobble = 2, .decay = 8, .distortion = 20},
        {.name = "an organ's flute behind its swell pedal", .overtones = {1}, .attack = 0.01, .crescendo = 45},
        {.name = "a synthesiser's sine", .overtones = {1}, .attack = 0.3},
        {.name = "a synthesiser's square", .overtones = {1, 0, 0.33, 0, 0.2, 0, 0.14}, .attack = 0.002},
    };
    for (const auto& instrument : instruments) {
        for (const double frequency : {220.0, 880.0, 1500.0})
            EXPECT_EQ(feedbackIn(noteOf(instrument, frequency)), 0) << instrument.name << " at " << frequency << " Hz";
        // Far too loud for the input.
        for (const double frequency : {82.4, 110.0, 220.0, 880.0}) {
            // Clipped like this, a note stands at the limit and repeats with its period, much as a
            // loop does. loopIn() must still tell them apart.
            for (const float gain : {4.0F, 30.0F}) {
                auto sound = noteOf(instrument, frequency);
                for (float& sample : sound)
                    sample = std::clamp(gain * sample, -1.0F, 1.0F);
                EXPECT_EQ(loopIn(sound), 0) << instrument.name << " at " << frequency << " Hz, " << gain << " times";
            }
        }
    }
}

using Echoes = std::vector<std::pair<size_t, float>>;  // the delay and level of each

// A microphone that hears the loudspeakers, which are never louder than half of its full scale, and somebody who plays.
// Returns the second in which a steady tone is found to be feedback, or 0.
double howlIn(double loopGain, const std::vector<float>& played, const Echoes& reverb = {})
{
    using pelion::FeedbackDetector, pelion::LoopProbe;
    // 30 ms. The probe's own delay is added to it, so the probe lengthens the path of the loop.
    constexpr size_t roundTrip = 1440;                          // samples
    constexpr double angle = turn * 830 / rate, width = 0.018;  // of the room's resonance
    FeedbackDetector detector;
    LoopProbe probe;
    std::vector<float> heard(size_t(7 * rate));
    double in[2] {}, out[2] {};
    for (size_t i = 0; i < heard.size(); ++i) {
        const size_t delay = roundTrip + size_t(probe.delay());
        float sound = i < delay ? 0 : heard[i - delay];
        for (const auto& [distance, level] : reverb)
            sound += i < delay + distance ? 0 : level * heard[i - delay - distance];
        const double loudspeaker = std::clamp<double>(loopGain * sound, -0.5, 0.5);
        const double echo =
            (width * (loudspeaker - in[1]) + 2 * std::cos(angle) * out[0] - (1 - width) * out[1]) / (1 + width);
        in[1] = std::exchange(in[0], loudspeaker);
        out[1] = std::exchange(out[0], echo);
        // What somebody plays reaches the microphone directly and is not changed by the probe's
        // delay; only the echo is. It starts again when it ends, so a note of 3 seconds is played
        // more than twice.
        heard[i] = float(echo) + played[i % played.size()];
        // Thirty looks a second, once there are enough samples for the probe. The detector hears
        // each of them, also while a probe runs.
        if (i % size_t(rate / 30) > 0 || i < LoopProbe::kNumSamples)
            continue;
        const std::span all(heard.data(), i);
        detector.hear(all.last(FeedbackDetector::kNumSamples));
        if (probe.isRunning() && probe.hear(all.last(LoopProbe::kNumSamples)))
            return double(i) / rate;
        // A steady tone is only a suspicion, and the probe then tests it. If it ends without a
        // finding, the next steady tone starts it again.
        if (!probe.isRunning() && detector.steadyTone() > 0)
            probe.start(detector.steadyTone());
    }
    return 0;
}

TEST(Feedback, isFoundBelowFullScaleAlsoWhileSomebodySings)
{
    const Instrument singer {
        .name = "", .overtones = {1, 0.4, 0.24, 0.16, 0.12, 0.1, 0.08}, .vibrato = 40, .wobble = 8, .crescendo = 12};
    for (const double loopGain : {1.2, 1.4, 3.0}) {
        for (const float level : {0.0F, 0.05F, 0.2F}) {
            auto sung = noteOf(singer, 330);
            // Small clicks give the loop something to grow from, also when the voice has level 0.
            for (size_t i = 0; i < sung.size(); ++i)
                sung[i] = level * sung[i] + (i % 7 == 0 ? 0.0001F : 0);
            const double found = howlIn(loopGain, sung);
            EXPECT_GT(found, 0) << loopGain << ", voice " << level;
        }
    }
    std::vector<float> clap(size_t(7 * rate));
    // A single full-scale sample and then silence: it sets off the loop and nothing covers the
    // howl.
    clap[0] = 1;
    // At 1.03 a round trip of 30 ms adds 0.26 dB, less than 9 dB a second, far slower than the
    // whistles that the detector must find by their growth.
    for (const double loopGain : {1.03, 1.05})
        EXPECT_GT(howlIn(loopGain, clap), 0) << loopGain << ", which grows slowly";
}

TEST(Feedback, isFoundThoughTheMicrophoneHasReverb)
{
    std::vector<float> clap(size_t(7 * rate));
    clap[0] = 1;
    std::minstd_rand random(1);
    std::uniform_real_distribution<double> seconds(0, 2);
    for (int room = 0; room < 3; ++room) {
        Echoes reverb;
        for (int i = 0; i < 300; ++i) {
            const double time = seconds(random);
            // 300 echoes over two seconds, falling by 30 dB in each, with alternating signs. The
            // generator runs on, so each of the three rooms gets its own echoes.
            reverb.emplace_back(size_t(time * rate), (i % 2 ? -0.1 : 0.1) * std::pow(10, -1.5 * time));
        }
        for (const double loopGain : {1.2, 2.0, 3.0})
            EXPECT_GT(howlIn(loopGain, clap, reverb), 0) << loopGain << ", room " << room;
    }
}

TEST(Feedback, isNoInstrumentInARoomThatIsCloseToIt)
{
    const Instrument instruments[] {
        {.name = "a long steady vowel", .overtones = {1, 0.4, 0.24, 0.16}, .wobble = 5},
        {.name = "whistling", .overtones = {1, 0.01}, .attack = 0.1, .wobble = 10},
        {.name = "an organ", .overtones = {1, 0.7, 0.5, 0.3, 0, 0.2}, .attack = 0.01},
        {.name = "a guitar that sustains", .overtones = {1, 0.5, 0.33, 0.25, 0.2}, .attack = 0.01, .wobble = 1},
        {.name = "a synthesiser's sine", .overtones = {1}, .attack = 0.01},
    };
    for (const auto& instrument : instruments) {
        // 820 Hz lies close to the resonance of 830 Hz in howlIn(), where the room answers an
        // instrument most strongly.
        for (const double frequency : {50.0, 220.0, 440.0, 820.0, 1500.0}) {
            auto played = noteOf(instrument, frequency);
            for (float& sample : played)
                sample *= 0.2F;
            // Without a loop, and with one that rings but cannot keep itself going, as 0.7 is
            // below 1.
            for (const double loopGain : {0.0, 0.7})
                EXPECT_EQ(howlIn(loopGain, played), 0) << instrument.name << ", " << frequency << " Hz, " << loopGain;
            // The samples were already reduced to a fifth, so this is four times the original
            // level, clipped.
            for (float& sample : played)
                sample = std::clamp(20 * sample, -1.0F, 1.0F);
            EXPECT_EQ(howlIn(0, played), 0) << instrument.name << ", " << frequency << " Hz, far too loud";
        }
    }
}

TEST(Feedback, isNoToneWithASlowVibratoOrChorus)
{
    // Thirty rates from 0.5 Hz in steps of a tenth. The pitch moves by itself while a probe may be
    // running, and at no rate may that pass for an answer to the probe. There is no loop, so any
    // finding is wrong.
    for (double vibratoRate = 0.5; vibratoRate < 8; vibratoRate *= 1.1) {
        const Instrument synthesiser {.name = "", .overtones = {1, 0.3}, .vibrato = 5, .vibratoRate = vibratoRate};
        // Seven seconds is as long as howlIn() listens, so the note does not start again.
        EXPECT_EQ(howlIn(0, noteOf(synthesiser, 440, 7)), 0) << vibratoRate << " Hz";
    }
}

// A microphone that is overdriven beside its loudspeaker, in a room with walls, and with an echo of a quarter of a
// second. Returns the seconds until the howl is found.
double howlNearWalls(double gain, double nearest)
{
    using pelion::FeedbackDetector, pelion::LoopProbe;
    // Distances are multiples of the nearest one, and a negative level turns the wave over. Their
    // sum favours several frequencies at once, so the howl has more than one place to settle.
    constexpr std::pair<double, double> walls[] {
        {1, 0.5}, {1.37, -0.35}, {1.71, 0.3}, {2.23, 0.25}, {2.9, -0.2}, {3.7, 0.15}};  // distance and level
    // The simulation starts this late so that the delays below do not reach before the first
    // sample. The time returned is counted from here as well.
    constexpr size_t buffers = 1024, echo = 12000, begin = buffers + echo;              // samples
    FeedbackDetector detector;
    LoopProbe probe;
    pelion::ProbeSchedule schedule;
    std::vector<float> heard(size_t(12 * rate)), echoes(heard.size()), played(heard.size());
    for (size_t i = begin; i < heard.size(); ++i) {
        const float voice = heard[i - buffers - size_t(probe.delay())];
        // It feeds on itself: each repeat comes 12000 samples later at half the level.
        echoes[i] = voice + 0.5F * echoes[i - echo];
        // A simple low pass at about 3.3 kHz, as of a loudspeaker that loses the highest tones.
        played[i] = played[i - 1] + 0.35F * (voice + 0.3F * echoes[i - echo] - played[i - 1]);
        // A push of 10 ms starts the loop; after that it lives on its own sound.
        double sum = i < begin + 480 ? 0.01 : 0;
        for (const auto& [distance, level] : walls)
            sum +=
                gain * level * (played[i - size_t(distance * nearest)] - played[i - size_t(distance * nearest) - 480]);
        heard[i] = float(std::clamp(sum, -1.0, 1.0));
        if (i % size_t(rate / 30) > 0)
            continue;
        const std::span all(heard.data(), i);
        // The detector may find it by itself or through the probe; whichever is first counts.
        if (detector.hear(all.last(FeedbackDetector::kNumSamples))
            || (probe.isRunning() && probe.hear(all.last(LoopProbe::kNumSamples))))
            return double(i - begin) / rate;
        // Here a ProbeSchedule decides when to probe, instead of starting at any steady tone as
        // howlIn() does. It is asked at each look, also while a probe runs.
        if (schedule.isDue(detector, probe.isRunning()))
            probe.start(detector.steadyTone());
    }
    return 100;
}

TEST(Feedback, isFoundWhereTheRoomHasManyResonances)
{
    for (const double gain : {1.2, 2.0, 4.0}) {
        // 200 to 420 samples are 4 to 9 ms to the nearest wall. A howl that is never found counts
        // as 100 seconds and fails.
        for (const double nearest : {200, 250, 300, 420})
            EXPECT_LT(howlNearWalls(gain, nearest), 7) << gain << ", " << nearest;
    }
}

// Each is to take less than a hundredth of a processor.
TEST(Listening, costsLittle)
{
    const auto tone = toneOf(110, {{1}, {2, 0.5}});
    // The limit of 10 ms for a second's calls is the hundredth of a processor.
    constexpr int calls = 30;  // a second's
    reportTime("A second of the tuner", timeOf([&] {
        for (int i = 0; i < calls; ++i)
            pelion::pitchOf(tone, rate);
    }),
        Milliseconds(10));
    pelion::FeedbackDetector detector;
    // The tone made for the tuner must be at least as long as one stretch of the detector.
    const std::span part(tone.data(), pelion::FeedbackDetector::kNumSamples);
    reportTime("A second of one feedback detector", timeOf([&] {
        for (int i = 0; i < calls; ++i)
            detector.hear(part);
    }),
        Milliseconds(10));
}

}  // namespace
