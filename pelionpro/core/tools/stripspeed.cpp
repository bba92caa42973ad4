// How many strips with samplers play at once: lets more and more of them play a chord each, and compares the processor
// time that the device's thread needs for a block with the time that a block lasts.
//     stripspeed [notes of the chord [frames of the only block]]
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "kxaudioengine/tests/EngineHost.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/Tuning/PnTuning.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/base/Clock.h"
#include "platform/midi/MidiMessage.h"

using namespace pelion;

namespace {

constexpr double kRate = 44100;

double threadSeconds() { return double(threadNanoseconds()) / 1e9; }

// Returns the median processing time of a block in microseconds, so that other load on the machine has no effect.
double blockTime(AudioDevices& devices)
{
    constexpr int numBlocks = 2000;
    std::vector<double> times;
    for (int i = 0; i < numBlocks; ++i) {
        waitForLevels(dynamic_cast<MD&>(*PnRuntime::shared().audio.engine()));
        const double start = threadSeconds();
        devices.nullDevice().step();
        times.push_back((threadSeconds() - start) * 1e6);
    }
    std::nth_element(times.begin(), times.begin() + numBlocks / 2, times.end());
    return times[numBlocks / 2];
}

// Compares the time with and without a condition. Measures both alternately, as the machine's speed varies.
struct Comparison {
    double without = 0;
    double with = 0;
};
template <typename Set>
Comparison compare(AudioDevices& devices, Set set)
{
    constexpr int rounds = 9;
    std::vector<double> times[2];
    for (int i = 0; i < 2 * rounds; ++i) {
        set(i % 2 == 1);
        devices.nullDevice().step(4);
        times[i % 2].push_back(blockTime(devices));
    }
    set(false);
    const auto middle = [](std::vector<double>& all) {
        std::nth_element(all.begin(), all.begin() + rounds / 2, all.end());
        return all[rounds / 2];
    };
    return {middle(times[0]), middle(times[1])};
}

void measure(AudioDevices& devices, int32_t latencyStep, int numNotes)
{
    const double frames = 512 >> -latencyStep;
    const double period = frames / kRate * 1e6;
    if (PnApplicationInit({ .programName = "stripspeed", .latencyStep = latencyStep }) != 0)
        std::exit(1);
    PNDOCUMENT document = PnDocumentCreate();
    PnDocumentSetActiveDocument(document);
    std::printf("%3.0f frames last %5.0f us:", frames, period);
    double time = 0;
    int32_t numStrips = 0;
    for (const int32_t count : { 0, 10, 20, 40, 80, 160, 250 }) {
        while (numStrips < count) {
            const int32_t strip = PnStripCreate(document, kPnInstStrip, numStrips++);
            PnInsertSet(document, strip, 0, plugIn("SAM1"));
        }
        // The clock does not advance here, so waiting for the end of a sound would never return.
        for (int i = 0; i < 2; ++i) {
            PnApplicationIdle(document);
            devices.nullDevice().step(4);
        }
        for (int32_t strip = 0; strip < count; ++strip) {
            for (int note = 0; note < numNotes; ++note) {
                PnSendCorvinaEvent(
                    document, PnInstance(kPnInstStrip, strip),
                    eventFromMessage(midi::NoteOn, uint8_t(40 + 4 * note), 100));
            }
        }
        devices.nullDevice().step(4);
        time = blockTime(devices);
        std::printf("  %d: %.0f us", count, time);
        if (count == 0) {
            const auto [stopped, playing] = compare(devices, [&](bool plays) {
                plays ? PnTransportStart(document, true) : PnTransportStop(document);
            });
            std::printf(" (%.2f us stopped, %.2f us while the transport plays)", stopped, playing);
        } else if (count == 160) {
            const auto [equal, tuned] = compare(devices, [&](bool isTuned) {
                PnSong_SetTuning(document, isTuned ? PnTuning {.mode = PnTuning::Table, .table = "Vallotti"} : PnTuning());
            });
            std::printf(" (%.1f us equal, %.1f us tuned)", equal, tuned);
            std::printf("\nBenchmark: What a tuning costs 160 strips: %.2f %% of 3\n", 100 * (tuned / equal - 1));
        }
        std::fflush(stdout);
        if (time > period)
            break;
    }
    std::printf("\nBenchmark: A block of %.0f frames with %d strips that play: %.0f us of %.0f\n", frames, numStrips, time,
        period);
    std::printf("    %.1f us a strip; %d of them fill four fifths of the time\n", time / numStrips,
        int(0.8 * period / (time / numStrips)));
    const double start = threadSeconds();
    for (int i = 0; i < 100; ++i)
        PnApplicationIdle(document);
    std::printf("    PnApplicationIdle: %.0f us\n", (threadSeconds() - start) * 1e4);
    devices.nullDevice().step(4);
    const double sending = threadSeconds();
    for (int32_t i = 0; i < 100; ++i)
        PnSendCorvinaEvent(document, PnInstance(kPnInstStrip, i), eventFromMessage(midi::NoteOff, 40, 0));
    std::printf("    PnSendCorvinaEvent: %.2f us\n", (threadSeconds() - sending) * 1e4);
    PnDocumentDelete(document);
    PnApplicationExit();
}

}  // namespace

int main(int argc, char** argv)
{
    const int numNotes = argc > 1 ? std::atoi(argv[1]) : 4;
    const int frames = argc > 2 ? std::atoi(argv[2]) : 0;
    AudioDevices devices;
    devices.nullDevice().setSpeed(0);
    for (const int32_t step : { -3, -2, -1 }) {
        if (frames == 0 || frames == 512 >> -step)
            measure(devices, step, numNotes);
    }
    return 0;
}
