// More than a day of music in the time of a short test: the engine plays as fast as it can between the notes.
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/base/MainThread.h"
#include "platform/base/Notices.h"
#include "platform/jack/JackClient.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

constexpr int kNumPatches = 8;
constexpr int kHours = 24;
constexpr size_t kCompared = 8000 * sizeof(float);

class DayAndNight : public testing::Test, protected Stage, protected OpenConcert {
protected:
    using OpenConcert::document;

    // Stage makes a document of its own, which is deleted here and replaced by the concert's, so
    // both bases work on the same one. The destructor clears the pointer again before the bases
    // are destroyed.
    DayAndNight() : Stage({.programName = "Test", .latencyStep = 3})
    {
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
        WsMIDIStartup(m_jack);
        WsMIDISetActiveDocument(&document);
        patches.append(patch);
        while (patches.size() < kNumPatches)
            patches.append(addPatch(QString::number(patches.size() + 1)));
        // Odd patches sound an octave higher than even ones, so neighbouring patches differ. The
        // program number equals the index, which is what lets choose() expect patches[number].
        for (int i = 0; i < kNumPatches; ++i) {
            const auto instrument = add(WsChannelType::Instrument, patches[i]);
            EXPECT_TRUE(instrument->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
            instrument->keyboardLayer()->setTransposition(12 * (i % 2));
            patches[i]->engineNode()->setProgramChangeNumber(i);
            patches[i]->engineNode()->setHasProgramChangeNumber(true);
        }
        document.corvinaEngine()->updatedNodes();
        document.corvinaEngine()->beginProcessing();
    }
    ~DayAndNight() override
    {
        WsMIDISetActiveDocument(nullptr);
        WsMIDIShutdown();
        Stage::document = nullptr;
    }

    static void send(uint8_t status, int first, int second = 0)
    {
        WsMIDIInjectEvent(WsMIDIPortReference::all(), status, uint8_t(first), uint8_t(second));
    }
    // Waits for the change, so that the messages sent next find the new patch. The main thread is
    // a manual one and moves on only when run() is called here.
    void choose(int number)
    {
        send(0xC0, number);
        EXPECT_TRUE(
            eventually([&] { return document.currentNode() == patches[number]; }, [this] { mainThread.run(); }));
    }
    // The first moments of a note of the first patch, sample for sample.
    std::string listen()
    {
        // Set on each call, because the long loop leaves the speed at 1e6.
        speed = 8;
        choose(0);
        play(0.5);
        EXPECT_EQ(measure().peak, 0) << "nothing hangs";
        play(1, [] { send(0x90, 69, 100); });
        const auto recording = folder.path() / "note.wav";
        // Moved away before the key is released and more time passes, so the note's recording
        // stays as it is.
        std::filesystem::rename(file(), recording);
        send(0x80, 69);
        pass(1);
        const auto sound = outputOf("sox '" + recording.string() + "' -t f32 - remix 1");
        // Cuts the silence before the note, rounded down to a whole sample: a first sounding byte
        // at 4098 gives 4096. In pure silence the search finds nothing, min() takes the size, and
        // the result is empty instead of an exception from substr.
        return sound.substr(
            std::min(sound.find_first_not_of('\0') / sizeof(float) * sizeof(float), sound.size()), kCompared);
    }

    ManualMainThread mainThread;
    WsMixerModelController controller {document};
    QList<std::shared_ptr<WsPatch>> patches;

private:
    JackClient m_jack {"Corvina", "no server"};
};

}  // namespace

TEST_F(DayAndNight, endsWithTheSoundThatItBeganWith)
{
    int numResets = 0;
    const notices::Listener listener(
        [&](const Notice& notice) { numResets += notice.name == audioEngineResetNotification; });
    const auto first = listen();
    ASSERT_EQ(first.size(), kCompared);
    double allocated = 0;
    // Each round passes 1 + 1 + 58 seconds, so 1440 rounds make 86400. The seconds of the first
    // listen() come on top, which is why now() must be greater.
    for (int minute = 0; minute < kHours * 60; ++minute) {
        // Each chord rings into the next patch, by its keys or by the pedal, and is bent meanwhile.
        speed = 1e6;
        choose(minute % kNumPatches);
        const int root = 48 + minute % 12;
        send(0xB0, midi::Sustain, minute % 3 ? 127 : 0);
        for (const int interval : {0, 4, 7})
            send(0x90, root + interval, 40 + minute % 80);
        for (int step = 0; step < 16; ++step)
            send(0xE0, 8 * step, 64 + step);
        pass(1);
        choose((minute + 1) % kNumPatches);
        for (const int interval : {0, 4, 7})
            send(0x80, root + interval);
        send(0xE0, 0, 64);
        pass(1);
        send(0xB0, midi::Sustain, 0);
        pass(58);
        // Taken after an hour, when each patch has been played several times, so what is allocated
        // on first use does not count as growth.
        if (minute == 60)
            allocated = megabytesAllocated();
    }
    EXPECT_LT(megabytesAllocated() - allocated, 1);
    EXPECT_GT(now(), kHours * 3600);
    const auto last = listen();
    // Compared as a plain truth value, since EXPECT_EQ would print thousands of raw bytes on
    // failure.
    EXPECT_TRUE(last == first);
    EXPECT_EQ(numResets, 0);
}
