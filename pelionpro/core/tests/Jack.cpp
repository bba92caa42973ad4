// The framework on a JACK server that comes, dies and comes back.
#include <gtest/gtest.h>

#include <cmath>
#include <optional>

#include "frameworks/KxDSP/Loops/Playback.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "pelionpro/core/tests/Playing.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/AudioEvents.h"
#include "platform/base/Notices.h"
#include "platform/jack/JackClient.h"
#include "platform/jack/tests/SoundCard.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// begin() is not SetUp(), so that a test can stop the server or plug in sound cards before the
// program starts. The members go in reverse order: the devices, which point to the client, then
// the client, and the server last.
class Jack : public testing::Test {
protected:
    void begin()
    {
        jack.emplace("Corvina", server.name());
        // Keeps a pointer into the optional above, so the client must not be replaced while the
        // devices exist.
        devices.emplace(&*jack);
        EXPECT_EQ(PnApplicationInit({ .programName = "Corvina" }), 0);
        document = PnDocumentCreate();
        PnDocumentSetActiveDocument(document);
        piano = PnStripCreate(document, kPnInstStrip, 0);
        PnInsertSet(document, piano, 0, plugIn("SAM1"));
    }
    // The body runs before any member is destroyed, so the document and the framework still have
    // their client and server when they end.
    ~Jack() override
    {
        PnDocumentDelete(document);
        PnApplicationExit();
    }
    // Handed to eventually() and within(), so that the framework's own work goes on while a test
    // waits. It reads `document` at each call and is of use only after begin().
    const std::function<void()> idle = [this] { PnApplicationIdle(document); };
    void idleFor(std::chrono::milliseconds time)
    {
        // The condition never holds, so this takes the whole time.
        within(time, [] { return false; }, idle);
    }
    // Note on for key 69, which is the A of 440 Hz that isHeard() looks for, at full velocity.
    // There is no note off: the key stays held until a test sends 0x80.
    void press() { PnSendCorvinaEvent(document, piano, eventFromMessage(0x90, 69, 127)); }
    // Listens again when a busy machine has lost a period: then the engine is mute until the framework idles.
    bool isHeard()
    {
        // 5 Hz is narrow enough to tell a wrong key or rate: the next semitone is 466 Hz, and
        // 48000 Hz samples played at 44100 Hz would give 404 Hz.
        return eventually([&] { return std::abs(server.record("Corvina:out 1").frequency - 440) < 5; }, idle);
    }
    bool isConnected() { return server.areConnected("Corvina:out 1", "system:playback_1"); }

    JackServer server;
    std::optional<JackClient> jack;
    std::optional<AudioDevices> devices;
    PNDOCUMENT document = nullptr;
    int32_t piano = 0;
};

}  // namespace

TEST_F(Jack, aToneGoesOnWhenTheServerIsBack)
{
    begin();
    EXPECT_EQ(PnAudioGetDriverName(PnAudioGetActiveDriver(AudioSide::Output).driver, AudioSide::Output), "JACK");
    EXPECT_EQ(PnAudioGetSampleRate(), 48000);
    idle();
    press();
    EXPECT_TRUE(isHeard());

    server.kill();
    // The client notices the loss first. The half second after it gives the framework time to
    // react as well, so that the server does not return before it was missed.
    EXPECT_TRUE(eventually([&] { return !jack->isOnline(); }, idle));
    idleFor(std::chrono::milliseconds(500));  // the framework sees the server gone
    server.start();
    // Measures from the moment when start() returns until the ports are connected, with the
    // framework idling in between. Whether the tone is there is checked after it, outside the
    // measured time.
    const auto time = timeOf([&] { EXPECT_TRUE(eventually([&] { return isConnected(); }, idle)); });
    reportTime("Sound after the server is back", time, Milliseconds(2000));
    EXPECT_TRUE(isHeard()) << "the note is still held";
}

// New audio settings must wait while something plays. Two things hold the engine here, a key and a
// song, and they are let go one after the other to show that either is enough.
TEST_F(Jack, theEnginePlaysOnWithAnotherBufferAndRestartsWhenNothingPlays)
{
    begin();
    const TemporaryFolder folder;
    const int32_t song = PnStripCreate(document, kPnInstStrip, 1);
    ASSERT_TRUE(PnInsertSet(document, song, 0, plugInWithID(kPnPlayback)));
    // The song's file is a long silence: the strip plays, but adds nothing that could be heard. So
    // the test can tell "silent" from "nothing plays".
    ASSERT_EQ(PnPlugInLoadFile(document, song, 0, makeSound(folder, "pause.wav", "trim 0 600").string()), 0);
    PnStripSetParam(document, song, 0, Playback::Play, 1);
    idle();
    press();
    EXPECT_TRUE(isHeard());
    int numStarts = 0;
    const notices::Listener listener(
        [&](const Notice& notice) { numStarts += notice.name == audioDriverChangeNotification; });
    // The new latency is asked for and the drivers are set as they were. The buffer already has
    // its new size of 256 below, though no driver change is announced and the note sounds on.
    PnAudioSetLatency(-1, false);
    PnAudioRequestLatency();
    PnAudioSetActiveDrivers(kPnDriverAsBefore, kPnDriverAsBefore);
    EXPECT_EQ(PnAudioGetSharedBuffer(), 256);
    EXPECT_TRUE(isHeard());
    EXPECT_EQ(numStarts, 0);
    PnSendCorvinaEvent(document, piano, eventFromMessage(0x80, 69, 0));
    // The output is silent now, but the song still runs, so the engine must not start again in the
    // 100 ms that follow.
    EXPECT_TRUE(eventually([] { return PnAudioIsSilent(); }, idle));
    idleFor(std::chrono::milliseconds(100));
    EXPECT_EQ(numStarts, 0) << "the song is in a pause";
    PnStripSetParam(document, song, 0, Playback::Play, 0);
    EXPECT_TRUE(eventually([&] { return numStarts == 1; }, idle));
}

// While the key is held the engine stays at 48000 Hz, though the server has come back at 44100 Hz.
// To be heard at 440 Hz its sound must be converted, or it would be 404 Hz. Only after the note
// off does the engine take the server's rate, and the next note must be in tune there too.
TEST_F(Jack, aHeldToneStaysInTuneAtAnotherRateWhichTheEngineTakesWhenNothingPlays)
{
    begin();
    PnAudioSetSampleRate(48000);  // the user's choice, which this server no longer offers
    idle();
    press();
    EXPECT_TRUE(isHeard());
    constexpr uint32_t otherRate = 44100;
    server.stop();
    idleFor(std::chrono::milliseconds(2500));  // longer than what counts as silence
    server.start(otherRate, 1024);
    EXPECT_TRUE(eventually([&] { return isConnected(); }, idle));
    EXPECT_TRUE(isHeard());
    EXPECT_EQ(PnAudioGetSampleRate(), 48000);
    PnSendCorvinaEvent(document, piano, eventFromMessage(0x80, 69, 0));
    EXPECT_TRUE(eventually([] { return PnAudioGetSampleRate() == otherRate; }, idle));
    press();
    EXPECT_TRUE(isHeard());
}

TEST_F(Jack, aRecordingIsWhatAnotherRecorderTakes)
{
    begin();
    idle();
    const TemporaryFolder folder;
    const auto own = (folder.path() / "own.aif").string();
    const auto taken = (folder.path() / "taken.wav").string();
    // The framework's recording starts before the other recorder and stops after it, so it
    // contains everything that the other one takes.
    ASSERT_EQ(PnRecordStart(own, 0, [](PnRecordError) { ADD_FAILURE(); }), PnRecordError::None);
    {
        // Its buffer takes all of it, in case the thread that writes the file gets no time.
        const auto recorder
            = server.launch("jack_rec -B 262144 -f '" + taken + "' -d 3 -b 24 'Corvina:out 1' 'Corvina:out 2'");
        const auto isRecording = [this] { return server.areConnected("Corvina:out 1", "jackrec"); };
        // The note must wait for this connection, otherwise the other recorder would miss its
        // beginning and the two sounds could not be lined up.
        ASSERT_TRUE(eventually(isRecording, idle));
        idleFor(std::chrono::milliseconds(300));
        press();
        idleFor(std::chrono::milliseconds(700));
        PnSendCorvinaEvent(document, piano, eventFromMessage(0x90, 76, 90));
        // The recorder ends by itself after its three seconds. Its lost connection shows that it
        // is done.
        ASSERT_TRUE(eventually([&] { return !isRecording(); }, idle));
    }
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);

    // Both begin with silence, but at different times.
    const auto soundOf = [](const std::string& path) {
        CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadOnly);
        std::vector<float> samples(size_t(file.info().numFrames) * size_t(file.info().numChannels));
        EXPECT_EQ(file.Read(samples.data(), 0, file.info().numFrames), kFileOk) << path;
        constexpr float audible = 1e-3F;
        // Cuts off everything before the first sample that is louder than a thousandth of full
        // scale. As both files hold the same sound, both are cut at the same point of it and can
        // be compared sample by sample.
        const auto begin = std::ranges::find_if(samples, [](float sample) { return std::abs(sample) > audible; });
        return std::vector<float>(begin, samples.end());
    };
    const auto ownSound = soundOf(own);
    const auto takenSound = soundOf(taken);
    const size_t length = std::min(ownSound.size(), takenSound.size());
    // Channels are interleaved, so 48000 values are half a second of two channels. Without this,
    // two empty files would count as equal.
    ASSERT_GT(length, 48000U);
    float difference = 0;
    for (size_t i = 0; i < length; ++i)
        difference = std::max(difference, std::abs(ownSound[i] - takenSound[i]));
    // One step of 24 bits is 1 / 2^23 of full scale, about 1.2e-7. The extra hundredth leaves room
    // for rounding in float.
    EXPECT_LE(difference, 1.01F / (1 << 23)) << "no more than the last of 24 bits";
}

// A frozen server still exists but does not answer. Neither a change of driver nor the end of the
// program may block on it: the choice is kept for later, and PnApplicationExit() returns false
// instead of waiting.
TEST_F(Jack, theProgramNeverWaitsForAServerThatHangs)
{
    begin();
    idle();
    const TemporaryFolder folder;
    const auto path = (folder.path() / "own.aif").string();
    ASSERT_EQ(PnRecordStart(path, 0, [](PnRecordError) {}), PnRecordError::None);
    idleFor(std::chrono::milliseconds(500));
    server.freeze();
    ASSERT_TRUE(eventually([&] { return jack->isServerHanging(); }, idle));

    const auto active = [] { return PnAudioGetActiveDriver(AudioSide::Output).driver; };
    const int before = active();
    // The silent driver is the last in the list. The test proves nothing if it is already active,
    // hence the check below.
    const int silent = PnAudioGetNumDrivers(AudioSide::Output) - 1;
    ASSERT_NE(before, silent);
    PnAudioSetActiveDrivers(-1, silent);
    // The old driver stays active while the server hangs, and the new choice is held in `next`
    // until the thaw.
    EXPECT_EQ(active(), before);
    EXPECT_EQ(PnAudioGetActiveDriver(AudioSide::Output).next, silent) << "as the preferences show it";
    EXPECT_FALSE(PnApplicationExit());
    EXPECT_GT(CAudioFileIO(CFileRef(path.c_str()), CFileIO::kReadOnly).info().numFrames, 0) << "the recording is kept";

    server.thaw();
    EXPECT_TRUE(eventually([&] { return active() == silent; }, idle)) << "the user's choice";
}

// The server is stopped before begin(), so the program starts with nothing but the clock as its
// driver, and still has outputs. Once the server starts, the engine must move to it unasked and
// the document's callback must be called.
TEST_F(Jack, theProgramFindsAServerThatComesLater)
{
    server.stop();
    begin();
    EXPECT_EQ(PnAudioGetNumDrivers(AudioSide::Output), 1) << "only the clock";
    EXPECT_GT(PnAudioGetNumOutputs(), 0);
    int numNews = 0;
    PnApplicationRegisterAudioDeviceAddedCallback(document, [&] { ++numNews; });
    idle();
    press();
    server.start();
    EXPECT_TRUE(eventually([&] { return isConnected() && numNews > 0; }, idle));
    EXPECT_TRUE(PnAudioGetActiveDriver(AudioSide::Output).followsSystem);
    press();
    EXPECT_TRUE(isHeard());
}

// Notes, songs and recordings end with the engine, so it must not restart.
TEST_F(Jack, oneEnginePlaysOnWhileDevicesComeAndGo)
{
    // Two outputs and no input; the microphone below has no output and one input. Both are there
    // before the program starts.
    SoundCard headset(server.name(), "Headset", 2, 0);
    SoundCard microphone(server.name(), "Microphone", 0, 1);
    begin();
    int numStarts = 0;
    int numMoves = 0;
    const notices::Listener listener([&](const Notice& notice) {
        // A restarted engine and a mere change of connections send different notices. The test
        // allows the second and forbids the first from beginning to end.
        numStarts += notice.name == audioDriverChangeNotification;
        numMoves += notice.name == audioDevicesMovedNotification;
    });
    const auto choose = [](const std::string& output, const std::string& input) {
        const auto driverOf = [](const std::string& name, AudioSide side) {
            int driver = 0;
            // Past the last driver there is no name, and value_or() then yields the name that is
            // sought. So the loop also ends for an unknown device, with the number after the last.
            while (PnAudioGetDriverName(driver, side).value_or(name) != name)
                ++driver;
            return driver;
        };
        PnAudioSetActiveDrivers(driverOf(input, AudioSide::Input), driverOf(output, AudioSide::Output));
    };
    const auto reaches = [&](const std::string& playback, const std::string& capture) {
        return eventually(
            [&] {
                return server.areConnected("Corvina:out 1", playback) && server.areConnected("Corvina:in 1", capture);
            },
            idle);
    };
    idle();
    press();
    ASSERT_TRUE(isHeard());
    choose("Headset", "Microphone");
    EXPECT_TRUE(reaches("Headset:playback_1", "Microphone:capture_1"));
    // Output and input change together and count as one move.
    EXPECT_EQ(numMoves, 1);
    choose("Headset", "Microphone");
    EXPECT_EQ(numMoves, 1) << "as Apply does without a change";

    microphone.unplug();
    // An input that loses its device is left unconnected, while the output below falls back to the
    // system's. Two seconds give a wrong connection time to appear. jack_lsp lists a port's
    // connections under its name, so the bare name means that there are none.
    idleFor(std::chrono::seconds(2));
    EXPECT_EQ(server.run("jack_lsp -c 'Corvina:in 1'"), "Corvina:in 1\n") << "another microphone could howl";
    microphone.plug();
    EXPECT_TRUE(reaches("Headset:playback_1", "Microphone:capture_1"));

    headset.unplug();
    EXPECT_TRUE(reaches("system:playback_1", "Microphone:capture_1"));
    EXPECT_TRUE(isHeard());
    headset.plug();
    EXPECT_TRUE(reaches("Headset:playback_1", "Microphone:capture_1"));
    EXPECT_TRUE(isHeard()) << "the note is still held";
    // The framework does not idle between unplugging and plugging, so it may find the device back
    // before it has seen it go. The connections must be restored all the same.
    for (int i = 0; i < 10; ++i) {
        headset.unplug();
        headset.plug();
        ASSERT_TRUE(reaches("Headset:playback_1", "Microphone:capture_1")) << "back before it was missed, " << i;
    }
    EXPECT_EQ(numStarts, 0);
}
