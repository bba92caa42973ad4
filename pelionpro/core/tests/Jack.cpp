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
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"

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
    const std::function<void()> idle = [this] { PnApplicationIdle(document); };
    void idleFor(std::chrono::milliseconds time)
    {
        within(time, [] { return false; }, idle);
    }
    void press() { PnSendCorvinaEvent(document, piano, eventFromMessage(0x90, 69, 127)); }
    Sound record() { return server.record("Corvina:out 1"); }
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
    EXPECT_NEAR(record().frequency, 440, 5);

    server.kill();
    EXPECT_TRUE(eventually([&] { return !jack->isOnline(); }, idle));
    idleFor(std::chrono::milliseconds(500));  // the framework sees the server gone
    server.start();
    const auto time = timeOf([&] { EXPECT_TRUE(eventually([&] { return isConnected(); }, idle)); });
    reportTime("Sound after the server is back", time, Milliseconds(2000));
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
    idle();
    press();
    server.start();
    EXPECT_TRUE(eventually([&] { return isConnected() && numNews > 0; }, idle));
    EXPECT_TRUE(PnAudioGetActiveDriver(AudioSide::Output).followsSystem);
    press();
    EXPECT_NEAR(record().frequency, 440, 5);
}
