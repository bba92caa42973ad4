/*
 * Runs the JACK device against a real server started for each test, and judges it by the recorded
 * sound and by the connections that the server lists. A Tone is the procedure of the streams and
 * counts what it plays, while a SoundCard adds ports under a name of its own, which the client
 * finds as a device. Plugging, unplugging and restarting reach the client with a delay, so the
 * tests wait with eventually() before they go on; a step without this wait could act on the state
 * before.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "platform/audio/AudioDevices.h"
#include "platform/audio/JackDevice.h"
#include "platform/audio/NullDevice.h"
#include "platform/audio/tests/Tone.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/jack/JackClient.h"
#include "platform/jack/TakenOff.h"
#include "platform/jack/tests/SoundCard.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Owns a client, its devices and a stream that plays a tone on the default output. Members use
// those above them, so their order matters: they are built from top to bottom, and the stream is
// destroyed first, while the tone that it calls still exists.
struct Playing {
    explicit Playing(const JackServer& server, uint32_t frames = 1024)
        : jack("Corvina", server.name()), devices(&jack), device(devices.defaultDevice(AudioSide::Output))
    {
        // The stream calls this very tone by reference, so that tests can read its counters while
        // it plays. It is only opened here; the tests start it themselves.
        stream = device->open({.hasInputs = true, .hasOutputs = true, .frames = frames, .procedure = std::ref(tone)});
    }

    JackClient jack;
    AudioDevices devices;
    std::shared_ptr<AudioDevice> device;
    Tone tone;
    std::unique_ptr<AudioStream> stream;
};

}  // namespace

TEST(JackDevice, tellsWhatTheServerKnows)
{
    const JackServer server(48000, 256);
    JackClient jack("Corvina", server.name());
    AudioDevices devices(&jack);
    const auto device = devices.defaultDevice(AudioSide::Output);
    ASSERT_NE(device.get(), &devices.nullDevice());
    EXPECT_EQ(devices.defaultDevice(AudioSide::Input), device);
    EXPECT_EQ(devices.find(device->id()), device);
    EXPECT_EQ(devices.findUniqueId("jack:system"), device);
    EXPECT_EQ(device->name(), "JACK");
    EXPECT_EQ(device->transport(), bytes::fourCC("bltn"));
    EXPECT_THAT(device->formats(AudioSide::Output), ElementsAre(AudioFormat {48000, 2}));
    // The period given to the server above is the smallest and the largest block size at once.
    EXPECT_EQ(device->blockSizes(), (AudioRange<uint32_t> {256, 256}));
    EXPECT_FALSE(device->setRate(44100));
    EXPECT_FALSE(device->volume(AudioSide::Output, 0));
}

TEST(JackDevice, playsATone)
{
    const JackServer server;
    Playing playing(server);
    ASSERT_TRUE(playing.stream && playing.stream->start());
    const auto sound = server.record("Corvina:out 1");
    EXPECT_NEAR(sound.frequency, 440, 20);
    EXPECT_NEAR(sound.peak, 0.5, 0.01);
    EXPECT_EQ(playing.tone.dirtyOutputs, 0);

    playing.stream->stop();
    // Read after stop(), so that an equal value after the recording shows that the procedure was
    // not called again.
    const uint64_t position = playing.tone.position;
    EXPECT_EQ(server.record("Corvina:out 1").peak, 0) << "no old buffer is played on";
    EXPECT_EQ(playing.tone.position, position);
    EXPECT_THAT(server.run("jack_lsp -c 'Corvina:out 2'"), HasSubstr("system:playback_2")) << "still connected";
}

TEST(JackDevice, soundsAgainWhenTheServerIsBack)
{
    JackServer server;
    Playing playing(server);
    ASSERT_TRUE(playing.stream->start());
    // This stands for a user's choice, which the check at the end expects to outlast the restart.
    server.run("jack_disconnect 'Corvina:out 2' system:playback_2");
    // The client takes a connection that goes shortly before the server for lost with it.
    EXPECT_TRUE(
        eventually([&, start = playing.tone.position.load()] { return playing.tone.position > start + 72000; }));
    server.kill();
    EXPECT_TRUE(eventually([&] { return !playing.device->isAlive(); }));
    // Taken once the device is dead, so that progress from here on can't come from the server.
    const uint64_t position = playing.tone.position;
    EXPECT_TRUE(eventually([&] { return playing.tone.position > position; })) << "a clock calls the procedure meanwhile";
    EXPECT_THAT(playing.devices.devices(), Contains(playing.device));

    server.start();
    // Only the first output is awaited, since the second was disconnected before and must not come
    // back.
    const auto isConnected = [&] { return server.areConnected("Corvina:out 1", "system:playback_1"); };
    reportTime("Finding the server again", timeOf([&] { EXPECT_TRUE(eventually(isConnected)); }), Milliseconds(2000));
    const auto sound = server.record("Corvina:out 1");
    EXPECT_NEAR(sound.frequency, 440, 20);
    EXPECT_NEAR(sound.peak, 0.5, 0.01);
    EXPECT_THAT(server.run("jack_lsp -c 'Corvina:out 2'"), Not(HasSubstr("system:playback_2")));
}

TEST(JackDevice, keepsItsBlocksWhenThePeriodChanges)
{
    const JackServer server;
    // The stream asks for 1024 frames, twice the period set below, so that a block then spans two
    // periods. A gap or a repeated part would show in the frequency or the peak.
    Playing playing(server);
    std::atomic<int> changes = 0;
    const auto token = playing.devices.listen(
        [&](const AudioEvent& event) { changes += event.property == AudioProperty::BlockSizes; });
    ASSERT_TRUE(playing.stream->start());
    server.run("jack_bufsize 512");
    EXPECT_TRUE(eventually([&] { return changes > 0; }));
    const auto sound = server.record("Corvina:out 1");
    EXPECT_EQ(playing.device->blockSizes().minimum, 512);
    // Checked only after the recording, which gives a second event time to arrive.
    EXPECT_EQ(changes, 1);
    EXPECT_NEAR(sound.frequency, 440, 20);
    EXPECT_NEAR(sound.peak, 0.5, 0.01);
}

TEST(JackDevice, aServerThatComesLaterIsAnnounced)
{
    JackServer server;
    // The server has to exist first to give the client its name, and to be gone when the client is
    // made.
    server.stop();
    JackClient jack("Corvina", server.name());
    AudioDevices devices(&jack);
    EXPECT_EQ(devices.defaultDevice(AudioSide::Output).get(), &devices.nullDevice());
    std::atomic<int> lists = 0, outputs = 0;
    const auto token = devices.listen([&](const AudioEvent& event) {
        lists += event.property == AudioProperty::Devices;
        outputs += event.property == AudioProperty::DefaultOutput;
    });
    server.start();
    EXPECT_TRUE(eventually([&] { return lists > 0 && outputs > 0; }));
    // The wait above ends at one or more events, so this is what finds a change that is announced
    // twice.
    EXPECT_EQ(lists, 1);
    EXPECT_EQ(outputs, 1);
    EXPECT_EQ(devices.defaultDevice(AudioSide::Output)->name(), "JACK");
}

TEST(JackDevice, aStreamReplacesALostOutputWithoutItsOwner)
{
    const JackServer server;
    JackClient jack("Corvina", server.name());
    AudioDevices devices(&jack);
    SoundCard headset(server.name(), "Headset", 2, 0);
    std::shared_ptr<AudioDevice> device;
    // The client learns of the card's ports some time after they appear, so the device is asked
    // for until it is there.
    ASSERT_TRUE(eventually([&] { return (device = devices.findUniqueId("jack:Headset")) != nullptr; }));
    Tone tone;
    const auto stream = device->open({.hasOutputs = true,
        .minimumChannels = {2, 0},
        .frames = 1024,
        .replacesLostOutput = true,
        .procedure = std::ref(tone)});
    ASSERT_TRUE(stream && stream->start());
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:out 1", "Headset:playback_1"); }));
    // It does not, while a new server may still be listing its devices.
    ASSERT_TRUE(eventually([&] { return !jack.isServerNew(); }));
    headset.unplug();
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out 1", "system:playback_1"); }));
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out 2", "system:playback_2"); }));

    headset.plug();
    // The device object found at the start serves again once the card is back; the stream is then
    // moved to it explicitly.
    ASSERT_TRUE(eventually([&] { return device->isAlive(); }));
    EXPECT_TRUE(stream->moveTo(AudioSide::Output, device));
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out 1", "Headset:playback_1"); }));
    EXPECT_FALSE(server.areConnected("Corvina:out 1", "system:playback_1"));

    // The connection must be missing for long enough to be noticed, but not for long enough to be forgotten.
    for (uint64_t start = 0; microsecondsNow() - start > takenOffMemory;) {
        // Each round begins by bringing the stream back to the headset. As start is 0 at first,
        // the loop is entered at least once.
        headset.plug();
        ASSERT_TRUE(eventually([&] { return device->isAlive(); }));
        EXPECT_TRUE(stream->moveTo(AudioSide::Output, device));
        ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:out 1", "Headset:playback_1"); }));
        // Taken before the connection goes, so the loop measures no less than the real gap. A
        // round that takes longer than takenOffMemory until the card is unplugged, as on a busy
        // machine, is repeated, since the connection may be forgotten by then.
        start = microsecondsNow();
        headset.loseConnection("Corvina:out 1", 1);
        sleepMicroseconds(120'000);
        headset.unplug();
    }
    // Only the first output lost its connection ahead of the card, so it is the one to look at.
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:out 1", "system:playback_1"); }));
    headset.plug();
    ASSERT_TRUE(eventually([&] { return device->isAlive(); }));
    EXPECT_TRUE(stream->moveTo(AudioSide::Output, device));
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:out 1", "Headset:playback_1"); }))
        << "its ports had lost their connections one by one";
}

TEST(JackDevice, aDeviceInUseIsHeardWhateverOutputsItReturnsWith)
{
    const JackServer server;
    JackClient jack("Corvina", server.name());
    AudioDevices devices(&jack);
    SoundCard card(server.name(), "Card", 2, 0);
    std::shared_ptr<AudioDevice> device;
    ASSERT_TRUE(eventually([&] { return (device = devices.findUniqueId("jack:Card")) != nullptr; }));
    Tone tone;
    // Four channels are asked for though the card has two outputs yet, so that one stream can
    // serve the largest card below.
    const auto stream =
        device->open({.hasOutputs = true, .minimumChannels = {4, 0}, .frames = 1024, .procedure = std::ref(tone)});
    ASSERT_TRUE(stream && stream->start());
    const struct {
        int outputs;
        // The playback port of each channel, from the first on; channels beyond the list have
        // none. With three outputs, {1, 2, 3, 3} puts channels 3 and 4 both on port 3.
        std::vector<int> ofChannels;
    } cases[] = {{1, {1, 1}}, {2, {1, 2}}, {4, {1, 2, 3, 4}}, {3, {1, 2, 3, 3}}, {2, {1, 2}}, {1, {1, 1}}};
    for (const auto& [outputs, ofChannels] : cases) {
        card.unplug();
        // The client must have seen the card go before it returns, or the old connections could be
        // mistaken for new ones.
        ASSERT_TRUE(eventually([&] { return !device->isAlive(); }));
        card.plug(outputs);
        std::string expected;
        for (size_t i = 0; i < ofChannels.size(); ++i) {
            // Builds what jack_lsp -c prints: a port, then its connection indented by three
            // spaces. With one output, these are "Corvina:out 1" and "Corvina:out 2", each
            // followed by "Card:playback_1".
            expected += "Corvina:out " + std::to_string(i + 1) + "\n   Card:playback_";
            expected += std::to_string(ofChannels[i]) + "\n";
        }
        // The first grep keeps each connection to the card and the line above it, the port, and so
        // drops channels without one. The last grep removes the -- lines between the groups.
        const auto connections = [&] { return server.run("jack_lsp -c Corvina:out | grep -B1 Card: | grep -v ^--"); };
        EXPECT_TRUE(eventually([&] { return connections() == expected; })) << outputs << " outputs: " << connections();
        // The last of an odd number of outputs carries two channels, each at half its level. So
        // channel 3 has half of tone.level with three outputs, while channel 4 has all of it with
        // four.
        const bool isShared = outputs % 2 == 1;
        EXPECT_NEAR(
            server.record("Corvina:out " + std::to_string(outputs)).peak, tone.level / (isShared ? 2 : 1), 0.01);
    }
}

// To ask the server for its ports first would take longer than its period.
TEST(JackDevice, aLostOutputIsReplacedWithinAPeriod)
{
    // A period of 16384 frames at 48000 Hz lasts about 341 ms, so that waiting for a single one
    // already exceeds the limit at the end.
    constexpr uint32_t rate = 48000, period = 16384;
    const JackServer server(rate, period);
    JackClient jack("Corvina", server.name());
    AudioDevices devices(&jack);
    SoundCard headset(server.name(), "Headset", 2, 0);
    std::shared_ptr<AudioDevice> device;
    ASSERT_TRUE(eventually([&] { return (device = devices.findUniqueId("jack:Headset")) != nullptr; }));
    Tone tone;
    const auto stream = device->open({.hasOutputs = true,
        .minimumChannels = {2, 0},
        .frames = 1024,
        .replacesLostOutput = true,
        .procedure = std::ref(tone)});
    ASSERT_TRUE(stream && stream->start());
    ASSERT_TRUE(eventually([&] { return !jack.isServerNew(); }));
    // Nothing may still be connecting when the time starts, or it could be taken for the
    // replacement.
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina:out 2", "Headset:playback_2"); }));

    const uint64_t start = microsecondsNow();
    headset.unplug();
    ASSERT_TRUE(eventually([&] { return headset.lastConnection() > start; }));
    // A quarter of the period, about 85 ms, is allowed. The time comes from lastConnection() and
    // not from the end of the wait, so the polling adds nothing to it.
    reportTime("Another output in place of a lost one", Milliseconds(double(headset.lastConnection() - start) / 1000),
        Milliseconds(1000.0 * period / rate / 4));
}

TEST(JackDevice, aStreamMovesToOtherDevicesAndKeepsItsOtherConnections)
{
    const JackServer server;
    Playing playing(server);
    JackClient recorder("Recorder", server.name());
    // Another listener to the first output, whose connection the moves of the stream must leave
    // alone.
    const auto input = recorder.addPort("in", JackPortKind::AudioInput, {"Corvina:out 1"});
    ASSERT_TRUE(playing.stream->start());
    const auto connections = [&] { return server.run("jack_lsp -c 'Corvina:out 1'"); };
    // Waits until the first output has a connection whose name contains the first text and none
    // with the second, while the recorder is still connected. An empty first text is found in any
    // list, so then only the other two conditions count.
    const auto areConnections = [&](const char* present, const char* absent) {
        return eventually([&] {
            const auto all = connections();
            return all.find(present) != std::string::npos && all.find(absent) == std::string::npos
                && all.find("Recorder:in") != std::string::npos;
        });
    };
    ASSERT_TRUE(areConnections("system:playback_1", "Headset"));

    // Waits for the device, so it can be called right after a card is plugged in. If none comes in
    // time, the test fails and the result is null.
    const auto deviceOf = [&](const std::string& name) {
        std::shared_ptr<AudioDevice> device;
        EXPECT_TRUE(eventually([&] { return (device = playing.devices.findUniqueId("jack:" + name)) != nullptr; }));
        return device;
    };
    SoundCard headset(server.name(), "Headset", 2, 0);
    EXPECT_TRUE(playing.stream->moveTo(AudioSide::Output, deviceOf("Headset")));
    EXPECT_TRUE(areConnections("Headset:playback_1", "system:"));
    headset.unplug();
    EXPECT_TRUE(areConnections("", "Headset:"));
    EXPECT_TRUE(playing.stream->moveTo(AudioSide::Output, playing.device));
    EXPECT_TRUE(areConnections("system:playback_1", "Headset"));
    EXPECT_NEAR(server.record("Corvina:out 1").frequency, 440, 20);

    headset.plug();
    const auto again = deviceOf("Headset");
    EXPECT_TRUE(playing.stream->moveTo(AudioSide::Output, again));
    EXPECT_TRUE(areConnections("Headset:playback_1", "system:"));
    // The recorder goes too, so that neither output has a connection left when
    // isOutputUnconnected() is awaited.
    input->connect({});
    server.run("for side in 1 2; do jack_disconnect \"Corvina:out $side\" Headset:playback_$side; done");
    EXPECT_TRUE(eventually([&] { return again->isOutputUnconnected(); }));
    input->connect({"Corvina:out 1"});
    // The stream has to leave and return, so that the second move leads to a device whose
    // connections had been taken away while its ports stayed.
    EXPECT_TRUE(playing.stream->moveTo(AudioSide::Output, playing.device));
    EXPECT_TRUE(playing.stream->moveTo(AudioSide::Output, again));
    EXPECT_TRUE(areConnections("Headset:playback_1", "system:")) << "its connections went before its ports";

    SoundCard slow(server.name(), "Slow", 1, 0);
    // A single output takes both sides, so the right one plays on playback_1 until the card gets
    // its second output.
    EXPECT_TRUE(playing.stream->moveTo(AudioSide::Output, deviceOf("Slow")));
    const auto right = [&] { return server.run("jack_lsp -c 'Corvina:out 2'"); };
    EXPECT_TRUE(eventually([&] { return right().find("Slow:playback_1") != std::string::npos; })) << "a single speaker";
    slow.addOutput(2);
    // The whole answer is compared, so the right side must have left playback_1 and be connected
    // to nothing else.
    EXPECT_TRUE(eventually([&] { return right() == "Corvina:out 2\n   Slow:playback_2\n"; })) << right();

    const SoundCard larger(server.name(), "Desk", 4, 0);
    const auto desk = deviceOf("Desk");
    EXPECT_FALSE(playing.stream->moveTo(AudioSide::Output, desk)) << "the stream has no such channels";
    const auto reopen = [&](AudioDevice& device) {
        // Clearing the pointer first closes the old stream; the assignment alone would keep it
        // until the new one is open.
        playing.stream = nullptr;
        playing.stream = device.open({.hasOutputs = true, .frames = 1024, .procedure = std::ref(playing.tone)});
    };
    // The whole sequence is tried again if it fails, as the pause may be too short for the client
    // to notice the connection. It succeeds when the stream opened on the desk also has the
    // connection to Slow, which was made from outside for the stream before it.
    EXPECT_TRUE(eventually([&] {
        reopen(*playing.device);
        server.run("jack_connect 'Corvina:out 1' Slow:playback_1");
        sleepMicroseconds(200'000);  // until the client has seen it
        reopen(*desk);
        const auto all = connections();
        return all.find("Slow:playback_1") != std::string::npos && all.find("Desk:playback_1") != std::string::npos;
    })) << "the next stream";
}

TEST(JackDevice, theLastOfAnOddNumberOfOutputsPlaysTheMeanOfBothSides)
{
    const JackServer server;
    JackClient jack("Corvina", server.name());
    AudioDevices devices(&jack);
    Tone tone;
    // Four channels, so that outputs 3 and 4 exist for the card with three ports.
    const auto stream =
        devices.defaultDevice(AudioSide::Output)
            ->open({.hasOutputs = true, .minimumChannels = {4, 0}, .frames = 1024, .procedure = std::ref(tone)});
    ASSERT_TRUE(stream && stream->start());
    for (const int last : {1, 3}) {
        const auto name = "Card" + std::to_string(last);
        // The name differs in each round, so that the device found can't be the card of the round
        // before.
        SoundCard card(server.name(), name, last, 0);
        std::shared_ptr<AudioDevice> device;
        ASSERT_TRUE(eventually([&] { return (device = devices.findUniqueId("jack:" + name)) != nullptr; }));
        ASSERT_TRUE(stream->moveTo(AudioSide::Output, device));
        const auto left = "Corvina:out " + std::to_string(last);
        const auto right = "Corvina:out " + std::to_string(last + 1);
        const auto speaker = name + ":playback_" + std::to_string(last);
        EXPECT_TRUE(
            eventually([&] { return server.areConnected(left, speaker) && server.areConnected(right, speaker); }));
        // Both sides share the speaker at half their level, so neither peak alone reaches
        // tone.level but their sum does.
        EXPECT_NEAR(server.record(left).peak + server.record(right).peak, tone.level, 0.01) << "JACK adds them up";

        // With a partner for the speaker, the right side must move there, and the left, now alone
        // on its port, must return to the full level.
        card.addOutput(last + 1);
        const auto partner = name + ":playback_" + std::to_string(last + 1);
        EXPECT_TRUE(eventually([&] { return server.areConnected(right, partner); }));
        EXPECT_FALSE(server.areConnected(right, speaker));
        EXPECT_NEAR(server.record(left).peak, tone.level, 0.01);
    }
}
