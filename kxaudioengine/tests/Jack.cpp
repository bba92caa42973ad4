// The engine as a client of the JACK server, seen from outside.
#include <gmock/gmock.h>

#include <thread>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/base/Clock.h"
#include "platform/jack/JackClient.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;

class Jack : public testing::Test {
protected:
    Jack()
    {
        // The host has already been constructed and has reset the configuration, so these choices
        // stay. They are made before SetUp calls Init.
        for (const auto feature : { kFeatureSeparateInputDevice, kFeatureStreamSleep, kFeatureReducedEngine })
            CMDConfiguration::SelectFeature(feature, true);
        CMDConfiguration::SetGetStringPreferenceCB([](ESelector, int) { return "System Default"; });
        CMDPelionInterface::SetLaunchAudioDeviceCB([this](int) { return short(++launches); });
        ScanCoreAudioDrivers();
    }
    // This callback holds the fixture, and the destructor of EngineHost does not clear it.
    ~Jack() override { CMDPelionInterface::SetLaunchAudioDeviceCB(nullptr); }
    void SetUp() override
    {
        // Init is called here because ASSERT cannot be used in a constructor.
        ASSERT_EQ(engine.Init(1, false), 0);
        engine.DrvSetInfo(kDrvStereoStreams, 1);
    }

    void play(short kind, short output)
    {
        engine.SetStreamOutput(kind, 0, output, -1);
        engine.SetStreamVolume(kind, 0, 90, 90);
        engine.EnableStream(kind, 0, 1);
        if (kind == kInstStream)
            engine.StreamSetInfo(kind, 0, kStreamSleep, -1);
        // The stream goes live last, when its output and volume are set.
        engine.StreamSetInfo(kind, 0, kStreamLive, 1);
    }
    // Lets an input be heard on an output.
    void monitor(short input, short output)
    {
        const StreamInputDescriptor from { .kind = kInputStream, .index = input };
        engine.SetStreamInput(kAuxStream, 0, &from);
        play(kAuxStream, output);
    }
    CPlugIn& insert(short id, short kind, Long inputs)
    {
        CPlugIn* plug = nullptr;
        EXPECT_EQ(engine.NewPlug(&plug, id, inputs, 1, -1), 0);
        EXPECT_EQ(engine.InsertPlug(plug, kind, 0, 0), 0);
        return *plug;
    }
    // What jack_iodelay finds for a loop that leads through JACK alone. `extra` is what that takes beyond the device's
    // own latencies. Its first results are those of a loop that has just been closed.
    struct Measured {
        double total = 0;
        int extra = 0;
    };
    Measured measureLoop()
    {
        const TemporaryFolder folder;
        // jack_connect fails until the tool has registered its ports, so the first loop waits for
        // them. stdbuf makes the tool write line by line, so grep sees results while it is still
        // running. The timeout ends both loops if they wait in vain.
        const auto text = server.run("cd " + folder.path().string() + R"(; timeout 120 sh -c '
            stdbuf -oL jack_iodelay > results & tool=$!
            until jack_connect jack_delay:out jack_delay:in; do sleep 0.1; done > /dev/null 2>&1
            jack_connect jack_delay:out system:playback_1
            jack_connect system:capture_1 jack_delay:in
            until [ $(grep -c extra results) -ge 4 ]; do sleep 0.05; done
            kill $tool'
            grep total results | tail -n 1; grep extra results | tail -n 1)");
        Measured measured;
        unsigned extra = 0;
        // The milliseconds are skipped with %*f, so two values are stored. Blanks in the format
        // also match the line break between the two results.
        EXPECT_EQ(std::sscanf(text.c_str(), " %lf frames %*f ms total roundtrip latency extra loopback latency: %u",
                      &measured.total, &extra), 2) << text;
        measured.extra = int(extra);
        return measured;
    }
    const std::function<void()> idle = [this] { engine.Idle(); };
    // The order counts: the client needs the server's name, the host needs the client, and the
    // engine uses both. They are destroyed the other way round.
    JackServer server;
    JackClient jack { "Corvina", server.name() };
    EngineHost host { &jack };
    short launches = 0;
    MDCoreAudioDriver engine;
};

}  // namespace

TEST_F(Jack, aToneGoesOutAndComesBackIn)
{
    host.makePlug = [] { return new TonePlug; };
    // The tone runs from the plug-in to output 1, through JACK into input 1, and from there over
    // the aux stream to output 2. Recording output 2 therefore tests both directions at once.
    insert(host.kTestPlug, kInstStream, 1);
    play(kInstStream, 0);
    monitor(0, 1);
    engine.SetInputMonitoring(1);
    EXPECT_THAT(server.run("jack_lsp -c 'Corvina:out 1'"), HasSubstr("system:playback_1"));
    server.run("jack_connect 'Corvina:out 1' 'Corvina:in 1'");
    for (const bool isRestarted : { false, true }) {
        const Sound sound = server.record("Corvina:out 2");
        // 480 Hz at 48 kHz is a period of 100 frames, which is 441 Hz at 44.1 kHz.
        EXPECT_NEAR(sound.frequency, 480, 5) << "a plug-in for 44.1 kHz on a device with 48";
        EXPECT_NEAR(sound.peak, 0.5, 0.01);
        if (isRestarted)
            break;
        // After the first round the server is killed and started again. The test does not connect
        // the ports a second time: the second round needs the link to come back by itself.
        server.kill();
        EXPECT_TRUE(eventually([&] { return !jack.isOnline(); }, idle));
        server.start();
        EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:in 1", "Corvina:out 1"); }, idle));
    }
    EXPECT_EQ(launches, 0) << "the engine has played on";
}

TEST_F(Jack, tellsWhenPlugInsAreTooSlow)
{
    struct SlowPlug : TonePlug {
        void Process(const MDPlugInputBusList*, const MDPlugOutputBusList*, Long, Long, Long, const float*,
            eProcessLevel) override
        {
            // Counts the processor time of this thread, so a pause by the system does not shorten
            // the work. 30 ms are 1440 frames at 48 kHz.
            for (const uint64_t start = threadNanoseconds(); threadNanoseconds() - start < 30'000'000;) {}
        }
    };
    int numOverloads = 0;
    // The comparison adds 1 for an overload and 0 for other messages.
    CMDPelionInterface::SetMDalmmessCB([&](EAlmMsgID message) { numOverloads += message == kAlmOverload; });
    host.makePlug = [] { return new SlowPlug; };
    insert(host.kTestPlug, kInstStream, 1);
    play(kInstStream, 0);
    engine.SetInputMonitoring(1);
    EXPECT_TRUE(eventually([&] { return numOverloads == 3; }, idle));
    CMDPelionInterface::SetMDalmmessCB(nullptr);
}

TEST_F(Jack, tellsTheLatenciesThatJackMeasures)
{
    monitor(1, 1);
    // The variable hides the method of the same name, hence the Jack:: in front of the call.
    CPlugIn& insert = Jack::insert(1, kAuxStream, 1);
    insert.SetControlValue(2, 1);
    insert.SetControlValue(4, 1);
    engine.SetInputMonitoring(1);

    const Measured measured = measureLoop();
    const Long told = engine.DrvGetInfo(kDrvOutputLatency) + engine.DrvGetInfo(kDrvInputLatency);
    // `extra` is what the loop takes beyond the device, so the rest must be what the engine tells.
    // With a total of 1056.3 and 32 extra, 1024 would pass.
    EXPECT_NEAR(told, measured.total - measured.extra, 1);

    // From here on the plug-in measures its own loop, from the engine's output straight back to
    // its input.
    server.run("jack_connect 'Corvina:out 1' 'Corvina:in 1'");
    insert.SetControlValue(7, 1);
    EXPECT_TRUE(eventually([&] { return insert.PlugInfo(kInfoAlwaysRuns) == 0; }, idle));
    // Compared with the full total, `extra` included, because this loop also leads through JACK.
    EXPECT_NEAR(insert.PlugInfo(kInfoLatency), measured.total, 1);
}
