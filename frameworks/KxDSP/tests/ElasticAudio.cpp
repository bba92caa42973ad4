/*
 * Plays computed sounds through CElasticAudio and measures what comes out. play() supplies the
 * source frames, calls a test's steering function before each block, and returns the right channel
 * together with the source time consumed and the allocations made. The tests then look at pitch,
 * clicks and the places of beats. The malloc replacements at the end supply the allocation count,
 * which is per thread.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "frameworks/KxDSP/CElasticAudio.h"
#include "platform/base/Sanitizers.h"

namespace {

// Thread-local, so that allocations on other threads do not count against the rendering.
thread_local size_t g_allocations = 0;

constexpr int32_t kRate = 48000;
constexpr int32_t kBlock = 64;
constexpr double kTone = 441;

double toneAt(double seconds) { return 0.5 * std::sin(2 * std::numbers::pi * kTone * seconds); }

// Two beats a second.
constexpr double kBeat = 0.5;
// Both tones start at zero and at full strength on the beat and die away quickly, which gives an
// attack that can be found again in the output.
double beatsAt(double seconds)
{
    const double since = std::fmod(seconds, kBeat);
    return 0.5 * std::exp(-60 * since) * std::sin(2 * std::numbers::pi * 200 * since)
        + 0.3 * std::exp(-300 * since) * std::sin(2 * std::numbers::pi * 3000 * since);
}

struct Played {
    std::vector<float> sound;  // the right channel
    double consumed = 0;       // seconds
    size_t allocations = 0;
};

// `steer` is called before each block, with its place in seconds.
Played play(CElasticAudio& elastic, double seconds, double (*soundAt)(double), auto steer)
{
    // Counts the source frames handed out, and so gives both the time of the next one and the
    // amount consumed.
    int64_t next = 0;
    const auto source = [&](float* const* channels, int32_t frames) {
        for (int32_t i = 0; i < frames; ++i, ++next) {
            channels[0][i] = 0;
            channels[1][i] = float(soundAt(double(next) / kRate));
        }
    };
    elastic.Begin(source);
    // Begin may already have fetched frames in advance; they are not part of what the rendering
    // consumes.
    const int64_t before = next;
    Played played;
    played.sound.resize(size_t(seconds * kRate) / kBlock * kBlock);
    std::vector<float> left(kBlock);
    // Taken after the buffers have got their memory, so that only steering and rendering are
    // counted.
    const size_t allocations = g_allocations;
    for (size_t done = 0; done < played.sound.size(); done += kBlock) {
        steer(double(done) / kRate);
        float* const outputs[] = {left.data(), played.sound.data() + done};
        elastic.Render(outputs, kBlock, source);
    }
    played.allocations = g_allocations - allocations;
    played.consumed = double(next - before) / kRate;
    return played;
}

// From rising zero crossings.
double frequency(const std::vector<float>& sound, double from, double to)
{
    // Over one second the count is exact to about one crossing, hence the tolerance of 2 Hz in the
    // tests. `to` must be before the end of the sound, as the next frame is read as well.
    int count = 0;
    for (auto i = size_t(from * kRate); i < size_t(to * kRate); ++i)
        count += sound[i] < 0 && sound[i + 1] >= 0;
    return count / (to - from);
}

// The largest deviation of a frame from the value that continues the sine of the two frames before it.
double largestClick(const std::vector<float>& sound)
{
    // A sine obeys s[i] = 2 cos(w) s[i - 1] - s[i - 2], so a steady tone leaves almost nothing,
    // while a jump remains in full.
    const double next = 2 * std::cos(2 * std::numbers::pi * kTone / kRate);
    double click = 0;
    // Skips the first 0.1 seconds, in which the sound sets in.
    for (size_t i = kRate / 10; i < sound.size(); ++i)
        click = std::max(click, std::abs(sound[i] - next * sound[i - 1] + sound[i - 2]));
    return click;
}

TEST(ElasticAudio, keepsItsPitchWhileItsSpeedChangesWithoutAClick)
{
    for (const auto type : {eElasticAudioType::Rhythm, eElasticAudioType::Chords, eElasticAudioType::Solo}) {
        const auto elastic = CElasticAudio::CreateElasticAudioObject(type, kRate);
        const auto played = play(*elastic, 6, toneAt, [&](double now) {
            elastic->SetSpeed(now < 2 ? 1 : now < 4 ? 0.7 : 1.4);
        });
        // Two seconds at each speed use up 2 + 1.4 + 2.8 = 6.2 seconds of the source.
        EXPECT_NEAR(played.consumed, 2 * (1 + 0.7 + 1.4), 0.05);
        // Each second that is measured begins half a second after a change of speed.
        for (const double from : {0.5, 2.5, 4.5})
            EXPECT_NEAR(frequency(played.sound, from, from + 1), kTone, 2) << from;
        EXPECT_LT(largestClick(played.sound), 0.01);
        EXPECT_EQ(played.allocations, 0U);
    }
}

TEST(ElasticAudio, changesItsPitchAtItsOwnSpeed)
{
    const auto elastic = CElasticAudio::CreateElasticAudioObject(eElasticAudioType::Voice, kRate);
    elastic->SetPitch(-12);
    const auto played = play(*elastic, 3, toneAt, [](double) {});
    // Twelve semitones down is half the frequency, 220.5 Hz, while the source is still consumed at
    // normal speed.
    EXPECT_NEAR(frequency(played.sound, 1, 2), kTone / 2, 2);
    EXPECT_NEAR(played.consumed, 3, 0.05);
}

// The song goes from 120 to 150 beats a minute and to 96, again and again.
TEST(ElasticAudio, aLoopStaysInTimeWithItsSong)
{
    const auto speedAt = [](double song) { return std::fmod(song, 4) < 2 ? 1.25 : 0.8; };
    // The integral of speedAt: four seconds of the song take 2 * 1.25 + 2 * 0.8 = 4.1 seconds of
    // the loop. At 5 seconds the loop is at 4.1 + 1.25 = 5.35.
    const auto loopAt = [](double song) {
        const double rest = std::fmod(song, 4);
        return std::floor(song / 4) * 4.1 + std::min(rest, 2.0) * 1.25 + std::max(rest - 2, 0.0) * 0.8;
    };
    const auto elastic = CElasticAudio::CreateElasticAudioObject(eElasticAudioType::Rhythm, kRate);
    elastic->SetSpeed(speedAt(0));
    const auto played = play(*elastic, 60, beatsAt, [&](double now) {
        // What is steered now is heard after the latency, so place and speed are those of that
        // later moment.
        const double soon = now + double(elastic->Latency()) / kRate;
        elastic->Follow(loopAt(soon) * kRate, speedAt(soon));
    });
    EXPECT_EQ(played.allocations, 0U);

    // A beat is where the sound gets loud all at once.
    const auto energy = [&](size_t from) {
        double sum = 1e-6;
        // Squared differences over 2 ms favour the high tone, which marks the attack, over the
        // decaying low one.
        for (size_t i = from; i < from + 96; ++i)
            sum += std::pow(played.sound[i] - played.sound[i - 1], 2);
        return sum;
    };
    double now = 0;
    for (int beat = 1; beat < 115; ++beat) {
        // Inverts loopAt in steps of 0.1 ms. As the loop only moves forward, the search goes on
        // from the previous beat.
        while (loopAt(now) < beat * kBeat)
            now += 1e-4;
        size_t found = 0;
        double rise = 0;
        // Beats are at least 0.4 seconds apart, so this window of 0.1 seconds holds just one.
        for (auto i = size_t((now - 0.05) * kRate); i < size_t((now + 0.05) * kRate); i += 8) {
            if (const double here = energy(i) - energy(i - 96); here > rise) {
                rise = here;
                found = i;
            }
        }
        EXPECT_NEAR(double(found) / kRate, now, 0.005) << beat;
    }
}

}  // namespace

// The sanitizers count for themselves.
#if !CORVINA_ADDRESS_SANITIZER && !CORVINA_THREAD_SANITIZER
extern "C" {
// The C library's own entry points: calling malloc in its replacement would recurse without end.
void* __libc_malloc(size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size)
{
    ++g_allocations;
    return __libc_malloc(size);
}
int posix_memalign(void** memory, size_t alignment, size_t size)
{
    ++g_allocations;
    *memory = __libc_memalign(alignment, size);
    // posix_memalign reports a failure by its return value, not by errno.
    return *memory ? 0 : ENOMEM;
}
}
#endif
