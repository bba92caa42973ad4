// The framework on a JACK server that comes, dies and comes back.
#include <gtest/gtest.h>

#include <optional>

#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnAudio.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/PnDocument.h"
#include "pelionpro/core/PnEvent.h"
#include "pelionpro/core/PnPlugIn.h"
#include "pelionpro/core/PnStrip.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

class Jack : public testing::Test {
protected:
    void begin()
    {
        jack.emplace("Corvina", server.name());
        devices.emplace(&*jack);
        EXPECT_EQ(PnApplicationInit({ .programName = "Corvina" }), 0);
        document = PnDocumentCreate();
        PnDocumentSetActiveDocument(document);
        piano = PnStripCreate(document, kPnInstStrip, 0);
        int32_t sampler = 0;
        while (PnPlugInRecordAt(sampler)->typeCode != bytes::fourCC("SAM1"))
            ++sampler;
        PnInsertSet(document, piano, 0, sampler);
    }
    ~Jack() override
    {
        PnDocumentDelete(document);
        PnApplicationExit();
    }
    template <typename Condition>
    bool idleUntil(Condition condition, double seconds)
    {
        const uint64_t end = microsecondsNow() + uint64_t(seconds * 1e6);
        while (!condition() && microsecondsNow() < end) {
            PnApplicationIdle(document);
            sleepMicroseconds(40'000);
        }
        return condition();
    }
    void press() { PnSendCorvinaEvent(document, piano, eventFromMessage(0x90, 69, 127)); }
    // What one of JACK's own tools hears.
    Sound record()
    {
        const TemporaryFolder folder;
        const auto file = folder.path() / "recorded.wav";
        server.run("timeout -k 1 5 jack_rec -f " + file.string() + " -d 1 -b 16 'Corvina:out 1'");
        return measureSound(file);
    }
    bool isConnected() { return server.run("jack_lsp -c 'Corvina:out 1'").find("playback_1") != std::string::npos; }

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
    idleUntil([] { return false; }, 0.2);
    press();
    EXPECT_NEAR(record().frequency, 440, 5);

    server.kill();
    EXPECT_TRUE(idleUntil([&] { return !jack->isOnline(); }, 5));
    idleUntil([] { return false; }, 0.5);
    server.start();
    const uint64_t start = microsecondsNow();
    EXPECT_TRUE(idleUntil([&] { return isConnected(); }, 5));
    EXPECT_LT(microsecondsNow() - start, 2'000'000U);
    EXPECT_NEAR(record().frequency, 440, 5) << "the note is still held";
}

TEST_F(Jack, theProgramFindsAServerThatComesLater)
{
    server.stop();
    begin();
    EXPECT_EQ(PnAudioGetNumDrivers(AudioSide::Output), 1) << "only the clock";
    EXPECT_GT(PnAudioGetNumOutputs(), 0);
    int numNews = 0;
    PnApplicationRegisterAudioDeviceAddedCallback(document, [&] { ++numNews; });
    idleUntil([] { return false; }, 0.2);
    press();
    server.start();
    EXPECT_TRUE(idleUntil([&] { return isConnected() && numNews > 0; }, 5));
    EXPECT_TRUE(PnAudioGetActiveDriver(AudioSide::Output).followsSystem);
    press();
    EXPECT_NEAR(record().frequency, 440, 5);
}
