/*
 * Runs the engine's ReWire side against devices that exist only in the test. The fixture puts
 * three of them into the shared kit; opening the kit numbers their channels in one row, and
 * driving it hands them events and collects their sound and requests. One test goes the whole way
 * from a note to a recorded file through an aux stream, while the others call the ReWire functions
 * directly. The kit and the callbacks are shared state, so the fixture clears them after each
 * test.
 */
#include <gtest/gtest.h>

#include "frameworks/KxCore/core/CMusicalContext.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"
#include "kxaudioengine/Engine/ReWire/ReWireKit.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "platform/base/MainThread.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Plays 441 Hz on its second channel while a key is down.
struct ToneDevice : ReWireDevice {
    explicit ToneDevice(size_t channels) : numChannels(channels) {}

    ReWireDeviceInfo info() override { return {"Tone", std::vector<std::string>(numChannels, "Main Out"), 1, 4}; }
    bool open() override { return isOpen = true; }
    void close() override { isOpen = knowsRate = false; }
    bool setAudioInfo(int32_t, int32_t) override { return knowsRate = true; }
    bool isCloseOK() override { return mayClose; }
    std::optional<ReWireBuses> buses() override { return ReWireBuses {{3, {"Rack", {{1, "Lead"}}}}}; }
    void driveAudio(const ReWireDriveInput& input, ReWireDriveOutput& output) override
    {
        // Events pile up over all calls, so that a note keeps sounding in the periods after the
        // one that brought it.
        events.insert(events.end(), input.events.begin(), input.events.end());
        // Asks once and takes the wish back in the same step.
        if (std::exchange(asksForLoop, false))
            output.events[output.numEvents++] = {ReWireDeviceEvent::Type::Loop, {10, 20, 1}};
        // The last event decides: a key that goes up ends the tone. A period without a buffer for
        // the second channel is passed over, and the phase stays.
        if (events.empty() || events.back().kind != midi::NoteOn || !input.buffers[1])
            return;
        for (int32_t i = 0; i < input.frames; ++i)
            input.buffers[1][i] = 0.25F * float(std::sin(2 * std::numbers::pi * phase++ / 100));
        output.delivered[1] = true;
    }

    size_t numChannels;
    bool isOpen = false;
    bool knowsRate = false;
    bool mayClose = true;
    bool asksForLoop = false;
    std::vector<ReWireMidiEvent> events;
    int phase = 0;
};

struct ReWire : testing::Test {
    ReWire()
    {
        ReWireKit::shared().devices = {&first, &silent, &second};
        CMDPelionInterface::SetCalcReWireParamsCB(
            [](Long, Long, CMusicalContext* context, bool) { context->words[1] = 1; });
    }
    ~ReWire() override
    {
        // The kit holds pointers to the members, which are destroyed after this body, so it has to
        // let go of them here.
        ReWireKit::shared() = {};
        CMDPelionInterface::SetCalcReWireParamsCB(nullptr);
        CMDPelionInterface::SetReWireMessageReceivedCB(nullptr);
    }
    // A note on channel 2, counted from 0. Velocity 0 means that the key goes up, and the device
    // gets it as 0x80.
    static void send(uint8_t device, Long time, uint8_t key, uint8_t velocity)
    {
        const MidiRegion event {.time = time, .status = 0x92, .data1 = key, .data2 = velocity};
        MDReWire2MIDIInput(&event, device, 3);
    }

    ManualMainThread mainThread;
    ToneDevice first {4}, silent {0}, second {2};
};

TEST_F(ReWire, aDeviceGetsNotesAndIsHeardThroughAnAux)
{
    EngineHost host;
    host.devices.nullDevice().setSpeed(0);
    host.preferences[kPrefReWireLive] = 1;
    const auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    engine->DrvSetInfo(kDrvStereoStreams, 1);
    // The first device has channels 0 to 3 and the silent one has none, so 5 is the second channel
    // of the last device, the one that carries the tone.
    constexpr short kChannel = 16 + 5;
    EXPECT_EQ(engine->StreamGetInfo(kInstStream, kChannel, kStreamInstrumentId), 0x11005);
    char name[32];
    engine->GetObjectName(kInstStream, kChannel, 7, name);
    // The size 7 includes the final null, so six characters are left for the name.
    EXPECT_STREQ(name, "RW:Out");

    const StreamInputDescriptor input {kInstStream, kChannel};
    engine->SetStreamInput(kAuxStream, 0, &input);
    engine->SetStreamOutput(kAuxStream, 0, 0, 1);
    engine->SetStreamVolume(kAuxStream, 0, 90, 90);
    engine->EnableStream(kAuxStream, 0, 1);
    engine->SetInputMonitoring(1);
    engine->Idle();

    const TemporaryFolder folder;
    const auto record = [&] {
        // Played but not recorded, so that the change of note is over before the measured half
        // second begins.
        engine->play(8192);
        host.devices.nullDevice().record(folder.path() / "heard.wav");
        engine->play(22050);
        host.devices.nullDevice().stopRecording();
        return measureSound(folder.path() / "heard.wav");
    };
    // Device 1 is the member called second, as the silent one without channels gets no number.
    send(1, kAtOnce, 69, 100);
    const Sound sound = record();
    EXPECT_NEAR(sound.frequency, 441, 2);
    EXPECT_GT(sound.peak, 0.1);
    send(1, kAtOnce, 69, 0);
    EXPECT_EQ(record().peak, 0);
    engine->SetInputMonitoring(0);
    engine->Exit();
    EXPECT_FALSE(second.isOpen);
}

TEST_F(ReWire, ordersEventsAndPassesOnRequests)
{
    std::vector<std::array<Long, 3>> messages;
    CMDPelionInterface::SetReWireMessageReceivedCB([&](EReWireMessage message, Long a, Long b) {
        messages.push_back({message, a, b});
    });
    OpenReWire(512);
    send(0, 1010, 1, 100);
    send(0, 900, 2, 0);
    send(0, 2000, 3, 100);
    send(0, kAtOnce, 4, 100);
    first.asksForLoop = true;
    // The period covers 1000 to 1063, and it offers no buffers, so the device gets events but
    // makes no sound.
    DriveReWireDevices(1000, 64, 44100, [](Long) { return nullptr; });

    std::vector<std::array<int, 3>> got;
    for (const auto& event : first.events)
        got.push_back({event.data1, event.frame, event.kind});
    // The event sent at once comes at frame 0, and 1010 becomes frame 10. The one for 900 is late
    // already, but stays behind the note sent before it and so also gets frame 10. The one for
    // 2000 is not due yet.
    EXPECT_EQ(got, (decltype(got) {{4, 0, 0x90}, {1, 10, 0x90}, {2, 10, 0x80}}));
    // One loop request becomes two messages: first its start and end, then whether the loop is on.
    EXPECT_EQ(messages, (decltype(messages) {{5, 10, 20}, {6, 1, 0}}));
    CloseReWire();
}

TEST_F(ReWire, staysOpenUntilTheLastCloseAndWhenQuittingIsRefused)
{
    EXPECT_FALSE(RetainReWire());
    // The number of channels of all devices, 4 + 0 + 2.
    EXPECT_EQ(OpenReWire(512), 6);
    EXPECT_FALSE(silent.isOpen);
    std::array<uint8_t, 4> channels;
    EXPECT_EQ(GetRewireMainChannels(channels.data()), 4);
    EXPECT_EQ(channels, (std::array<uint8_t, 4> {0, 1, 4, 5}));
    // Channels go from 0 to 5, so 6 belongs to no device and gives 15.
    EXPECT_EQ(GetReWireDeviceOfChannel(6), 15);
    EXPECT_STREQ(GetReWireMidiChaName(1, 3, 1), "Lead");
    EXPECT_EQ(GetReWireMidiChaName(1, 3, 2), nullptr);

    second.mayClose = false;
    EXPECT_EQ(ReWireCanQuit(), 0);
    // Now the devices agree and the kit itself refuses, which must have the same result.
    second.mayClose = ReWireKit::shared().refusesToClose = true;
    EXPECT_EQ(ReWireCanQuit(), 0);
    EXPECT_TRUE(RetainReWire());
    // RetainReWire added a second hold, so this close leaves the devices open. ReleaseReWire gives
    // up the last one and closes them.
    CloseReWire();
    EXPECT_TRUE(first.isOpen && second.isOpen);
    // close() clears this flag, so it shows that the devices still have their audio settings after
    // the refused attempts to quit.
    EXPECT_TRUE(first.knowsRate && second.knowsRate);
    EXPECT_TRUE(ReleaseReWire());
    EXPECT_FALSE(first.isOpen || second.isOpen);
}

}  // namespace
