/*
 * Runs the MIDI layer as a whole, from what comes in at a port to what a concert does or an
 * outside program receives, and feeds the detection of loops directly with made-up times. Events
 * come from a simulated keyboard on a JACK server of the test's own, or are injected without one.
 * They reach the handler of the document that is active, or the one registered for null while none
 * is. Handlers may run on another thread, so what they share with a test is locked or atomic, and
 * tests wait for results while they let the main thread run. A document has to be made inactive
 * before its concert goes, and the layer must outlast both.
 */
#include "corvina/Source/Engine/LiveMIDI.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

#include "corvina/Source/Engine/LoopWatch.h"
#include "corvina/Source/Engine/MidiInputs.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsController.h"
#include "corvina/tests/Engine/Desk.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/base/MainThread.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

struct Heard {
    WsMIDIPortReference port;
    uint8_t status = 0;
    int32_t note = 0;

    bool operator==(const Heard&) const = default;
};

// The layer on a server, or on a machine without one.
class Layer {
public:
    // Starting and stopping are tied to the object's life. The client and the list are members, so
    // they still exist while the layer shuts down.
    explicit Layer(const std::string& server = "no server") : m_jack("Corvina", server) { WsMIDIStartup(m_jack); }
    ~Layer() { WsMIDIShutdown(); }

    std::vector<Heard> heard() const
    {
        std::lock_guard lock(m_lock);
        return m_heard;
    }

    void listen()
    {
        // The handler keeps a pointer to this object, which therefore must stay where it is. It
        // hears nothing while a document is active.
        WsMIDIRegisterInputActivityHandler(nullptr, [this](WsMIDIPortReference port, const CEv& event) {
            std::lock_guard lock(m_lock);
            m_heard.push_back({port, event.status, event.data1});
        });
    }

private:
    JackClient m_jack;
    mutable std::mutex m_lock;
    std::vector<Heard> m_heard;
};

// For eventually(): lets the main thread run.
auto running(ManualMainThread& mainThread)
{
    return [&mainThread] { mainThread.run(std::chrono::milliseconds(10)); };
}

// The port of that name, or "Unknown".
WsMIDIPortReference findPort(const char* name, bool isOnline = true)
{
    WsMIDIPortReference port;
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot) {
        // A port that was unplugged keeps its slot and its name, so the name alone does not tell
        // whether it is there. The search ends at the first slot that does not exist.
        if (WsMIDIPortDisplayName(port) == name && WsMIDIPortIsOffline(port) != isOnline)
            return port;
    }
    return WsMIDIPortReference::unknown();
}

}  // namespace

TEST(MIDILayer, runsInjectedEventsWithoutAServer)
{
    ManualMainThread mainThread;
    Layer layer;
    layer.listen();
    const auto inputs = WsMIDIPortReference::all();
    // Nothing in this test has filled hardware slot 9, so note 61 must be dropped. The comparison
    // at the end would show it.
    WsMIDIInjectEvent({WsMIDIPortReference::Hardware, 9}, 0x90, 61, 100);
    WsMIDIInjectEvent(inputs, 0x90, 60, 100);
    EXPECT_TRUE(eventually([&] { return layer.heard().size() == 1; }, running(mainThread)));
    // The flag says whether the port is heard: false silences it, true opens it again.
    WsMIDISetPortInputSuspended(inputs, false);
    WsMIDIInjectEvent(inputs, 0x90, 62, 100);
    EXPECT_TRUE(staysTrue([&] { return layer.heard().size() == 1; }));
    // A panic also opens ports that were silenced, or the release that follows would not be heard.
    WsMIDIPanic(false, false);
    WsMIDIInjectEvent(inputs, 0x80, 60, 0);
    EXPECT_TRUE(eventually([&] { return layer.heard().size() == 2; }, running(mainThread)));
    EXPECT_EQ(layer.heard(), (std::vector<Heard> {{inputs, 0x90, 60}, {inputs, 0x80, 60}}));

    WsDocument document;
    // From here on the events belong to this document, and the handler for null must get no more.
    WsMIDISetActiveDocument(&document);
    WsMIDIInjectEvent(inputs, 0x90, 63, 100);
    EXPECT_TRUE(staysTrue([&] { return layer.heard().size() == 2; }));
}

// As with a workstation that changes from several sounds to one while the foot is down.
TEST(MIDILayer, liftsASustainPedalOnAllChannelsOnWhichItWentDown)
{
    ManualMainThread mainThread;
    Layer layer;
    layer.listen();
    const auto inputs = WsMIDIPortReference::all();
    size_t numHeard = 0;
    // Waits until its own events are heard, so that a later call cannot overtake them. Those that
    // the layer adds are not in numHeard.
    const auto send = [&](std::initializer_list<int> channels, uint8_t value) {
        for (const int channel : channels)
            WsMIDIInjectEvent(inputs, midi::statusOf(midi::ControlChange, channel), midi::Sustain, value);
        numHeard += channels.size();
        EXPECT_TRUE(eventually([&] { return layer.heard().size() >= numHeard; }, running(mainThread)));
    };
    EXPECT_TRUE(eventually([&] {  // again if the machine was so busy that they came apart
        // Three pedals go down and one is lifted, which makes four events sent. The layer has to
        // add the lifts for the other two channels, so six are heard in all.
        numHeard = layer.heard().size();
        send({0, 1, 2}, 127);
        send({1}, 0);
        return within(std::chrono::milliseconds(100), [&] { return layer.heard().size() == numHeard + 2; });
    })) << "also on the first and third channel";
    numHeard = layer.heard().size();
    send({0}, 127);
    // Pedals that go down this far apart are not taken for one foot. Lifting the first must leave
    // the second down: three events are sent and three heard.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    send({1}, 127);
    send({0}, 0);
    EXPECT_TRUE(staysTrue([&] { return layer.heard().size() == numHeard; })) << "the pedal of another player";
}

TEST(MIDILayer, hearsPortsThatComeWhileItStarts)
{
    ManualMainThread mainThread;
    for (int round = 0; round < 50; ++round) {
        // The thread has to exist before the layer, as it waits for the ports that the layer's
        // start creates.
        std::jthread plugging([=] {
            while (!WsMIDIPorts()) {}
            const auto start = std::chrono::steady_clock::now();
            // The delay grows from 0 to 98 microseconds over the rounds, so that the port is added
            // at a different moment of the start each time.
            while (std::chrono::steady_clock::now() - start < std::chrono::microseconds(2 * round)) {}
            WsMIDIPorts()->add({.isSource = true, .name = "Keyboard"});
        });
        Layer layer;
        layer.listen();
        plugging.join();
        // The event is heard only if the layer has taken up the new port, wherever its start had
        // got to.
        WsMIDIInjectEvent({WsMIDIPortReference::Hardware, 1}, 0x90, 60, 100);
        ASSERT_TRUE(eventually([&] { return !layer.heard().empty(); })) << round;
    }
}

TEST(MIDILayer, bringsAKeyboardBackToItsSlot)
{
    const JackServer server;
    ManualMainThread mainThread;
    Layer layer(server.name());
    layer.listen();
    int changes = 0, removals = 0;
    auto& center = NotificationCenter::defaultCenter();
    const auto change = center.addObserver(MIDIConfChangedNotification, [&] { ++changes; });
    const auto removal = center.addObserver(MIDIObjectRemovedNotification, [&] { ++removals; });

    // The reference is made from a description, before any such keyboard is there. The real one
    // must then be given this same reference.
    const auto keyboard = WsMIDIPortFromDictionary({{"uniqueIDType", 1}, {"isSource", true}, {"name", "Keyboard out"}});
    EXPECT_TRUE(eventually([&] { return changes > 0; }, running(mainThread)));
    // The second round is the one that brings back a keyboard already seen.
    for (int round = 1; round <= 2; ++round) {
        const auto count = layer.heard().size();
        changes = removals = 0;
        {
            JackClient client("Keyboard", server.name());
            Desk keys(client);
            EXPECT_TRUE(eventually([&] { return findPort("Keyboard out") == keyboard && changes > 0; }, running(mainThread)));
            EXPECT_TRUE(eventually([&] {
                // Plays again at each attempt, because the port can be listed before its messages
                // get through.
                keys.play({0x90, 60, 100});
                return layer.heard().size() > count;
            }, running(mainThread)));
            EXPECT_EQ(removals, 0);
        }
        // The client has gone with the block. The port must be reported once and remain, offline,
        // under its old reference.
        EXPECT_TRUE(eventually([&] { return removals == 1; }, running(mainThread)));
        EXPECT_EQ(findPort("Keyboard out", false), keyboard);
        EXPECT_EQ(layer.heard().back(), (Heard {keyboard, 0x90, 60}));
    }
}

// It may stand behind an interface, whose port stays when the keyboard loses its cable.
TEST(MIDILayer, aKeyboardLetsGoOnceItSaysNoMoreThatItIsThere)
{
    constexpr auto longerThanAnySilence = std::chrono::milliseconds(1500);
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    MappedConcert concert;
    WsMIDISetActiveDocument(&concert.document);
    std::atomic<bool> isHeld = false;
    // Follows the last note event, be it from the keyboard or a release that the layer makes up.
    WsMIDIRegisterInputActivityHandler(&concert.document, [&](WsMIDIPortReference, const CEv& event) {
        if (event.isNoteOn() || event.isNoteOff())
            isHeld = event.isNoteOn();
    });
    JackClient client("Keyboard", server.name());
    Desk keys(client);
    const auto hold = [&] {
        keys.play({0x90, 60, 100});
        return isHeld.load();
    };
    EXPECT_TRUE(eventually(hold, running(mainThread)));
    // Silence means something only after a device has sent 0xFE, Active Sensing. Before that, a
    // key may be held without a word for any time.
    EXPECT_TRUE(staysTrue([&] { return isHeld.load(); }, longerThanAnySilence)) << "it has never said so";
    const auto isThere = [&] {
        // Each poll sends the sign of life again, so the note has to last through the same span.
        keys.play({0xFE});
        return isHeld.load();
    };
    EXPECT_TRUE(staysTrue(isThere, longerThanAnySilence));
    // Nothing is sent any more, and the layer has to release the note by itself.
    EXPECT_TRUE(eventually([&] { return !isHeld; }, running(mainThread)));
    // A keyboard given up for silent must be heard again as soon as it plays.
    EXPECT_TRUE(eventually(hold, running(mainThread)));
    WsMIDISetActiveDocument(nullptr);
}

// Real and injected messages take one road: each is recognised, and leaves as it came.
TEST(MIDILayer, passesEveryKindOfMessageOn)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    JackClient deskClient("Desk", server.name());
    Desk desk(deskClient);
    const auto tool = server.launch("jack_midi_dump Monitor");
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:from Desk out", "Desk:out"); }, running(mainThread)));
    // Both ways have to be connected before the first message, since each is sent only once.
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina:to Monitor input", "Monitor:input"); }, running(mainThread)));
    const auto monitor = findPort("Monitor input"), source = findPort("Desk out");

    std::mutex lock;
    std::vector<std::optional<WsController>> controllers;
    WsMIDIRegisterInputActivityHandler(nullptr, [&](WsMIDIPortReference port, const CEv& event) {
        const std::lock_guard guard(lock);
        controllers.push_back(WsController::controllerWithPortMidiEvent(port, event));
        // The event goes out again from within the handler, so the dump shows what the layer made
        // of it on its way through.
        WsMIDISendEvent(monitor, event);
    });
    // The dump writes the same bytes in hexadecimal: 60 and 100 appear as 3c and 64. Key 60 is
    // called C3 here.
    const struct {
        Bytes bytes;
        const char* dumped;
        const char* name;  // null when no control sends it
    } messages[] = {
        {{0x91, 60, 100}, ": 91 3c 64", "C3"},
        {{0x81, 61, 1}, ": 81 3d 01", "C#3"},
        {{0xA2, 61, 2}, ": a2 3d 02", nullptr},
        {{0xB3, 7, 127}, ": b3 07 7f", "7 (Volume)"},
        {{0xC4, 5}, ": c4 05", "Program Change"},
        {{0xD5, 6}, ": d5 06", "Channel Pressure"},
        {{0xE6, 1, 64}, ": e6 01 40", "Pitch Bend"},
        {{0xF0, 0x7F, 0x7F, 6, 1, 0xF7}, ": f0 7f 7f 06 01 f7", "MMC Stop"},
        {{0xF2, 3, 4}, ": f2 03 04", nullptr},
        {{0xFA}, ": fa", "Start"},
    };
    for (const auto& message : messages)
        desk.play(message.bytes);
    const auto count = [&] {
        const std::lock_guard guard(lock);
        return controllers.size();
    };
    EXPECT_TRUE(eventually([&] { return count() == std::size(messages); }, running(mainThread)));
    WsMIDIInjectEvent(source, 0xEF, 2, 65);
    EXPECT_TRUE(eventually([&] { return count() == std::size(messages) + 1; }, running(mainThread)));
    // Controller 7b is All Notes Off, here on the sixteenth channel. It is sent after all the
    // messages, so once it is written the dump holds them too.
    WsMIDIPanic(true, false);
    EXPECT_TRUE(eventually([&] { return tool.hasWritten(": bf 7b 00"); })) << "silence at last";
    const auto dump = tool.output();

    ASSERT_EQ(controllers.size(), std::size(messages) + 1);
    // Controllers are matched to messages by position, which also checks that they were heard in
    // the order in which they were played.
    for (size_t i = 0; i < std::size(messages); ++i) {
        EXPECT_THAT(dump, HasSubstr(messages[i].dumped));
        ASSERT_EQ(controllers[i].has_value(), messages[i].name != nullptr) << messages[i].dumped;
        if (controllers[i]) {
            EXPECT_EQ(controllers[i]->controllerName(), messages[i].name);
            EXPECT_EQ(controllers[i]->port(), source);
        }
    }
    EXPECT_THAT(dump, HasSubstr(": ef 02 41"));
    EXPECT_EQ(controllers.back()->port(), source);
}

// An external instrument receives the velocities as changed by the layer's curve.
TEST(MIDILayer, playsLayersThroughTheirGraphs)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    OpenConcert concert;
    const auto tool = server.launch("jack_midi_dump Monitor");
    EXPECT_TRUE(eventually([] { return findPort("Monitor input") != WsMIDIPortReference::unknown(); }, running(mainThread)));

    const auto synth = concert.add(WsChannelType::ExternalInstrument, concert.patch);
    synth->setMIDIOutputPort(findPort("Monitor input"));
    // Channels count from 1 here and from 0 in the status byte, so notes leave as 0x94 and
    // programs as 0xC4.
    synth->setMIDIOutputChannel(5);
    synth->keyboardLayer()->setTransposition(12);
    // The curve falls from full to half and then stays level: velocities 1, 32, 64 and 127 leave
    // as 127, 96, 64 and 64.
    synth->keyboardLayer()->setVelocityResponseGraph({{0, 1}, {0.5, 0.5}, {1, 0.5}});
    WsMIDISetActiveDocument(&concert.document);
    concert.document.corvinaEngine()->beginProcessing();
    // A probe, repeated until the way to the tool is open. Key 20 leaves as 32, or hexadecimal 20,
    // and so is not mistaken for the notes below.
    ASSERT_TRUE(eventually([&] {
        WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x90, 20, 64);
        WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x80, 20, 0);
        return tool.hasWritten(": 94 20");
    }));
    for (const uint8_t velocity : {1, 32, 64, 127}) {
        WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x90, 48, velocity);
        WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x80, 48, 0);
    }
    // This key is not released. It leaves as 62, hexadecimal 3e, and silencing its port has to
    // send the release.
    WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x90, 50, 64);
    EXPECT_TRUE(eventually([&] { return tool.hasWritten(": 94 3e 40"); }));
    WsMIDISetPortInputSuspended(WsMIDIPortReference::all(), false);
    EXPECT_TRUE(eventually([&] { return tool.hasWritten(": 84 3e 40"); })) << "a port that is silenced holds nothing";
    for (const char* note : {": 94 3c 7f", ": 94 3c 60", ": 94 3c 40", ": 84 3c 00", ": 94 3e 40"})
        EXPECT_THAT(tool.output(), HasSubstr(note));

    const auto numPrograms = [&] { return QByteArray::fromStdString(tool.output()).count(": c4 07"); };
    synth->setMIDIOutputProgram(7);
    EXPECT_TRUE(eventually([&] { return numPrograms() == 1; }));
    // The program has not changed, yet it must be sent a second time when the concert returns.
    WsMIDISetActiveDocument(nullptr);
    WsMIDISetActiveDocument(&concert.document);
    EXPECT_TRUE(eventually([&] { return numPrograms() == 2; })) << "another concert may have chosen its own";
    WsMIDISetActiveDocument(nullptr);
}

// It would come after that of the concert in front, and the synthesiser would play the wrong sound.
TEST(MIDILayer, aConcertThatLeavesSendsNoPrograms)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    MappedConcert concert;
    const auto tool = server.launch("jack_midi_dump Monitor");
    EXPECT_TRUE(
        eventually([] { return findPort("Monitor input") != WsMIDIPortReference::unknown(); }, running(mainThread)));
    addMapping(*concert.patch, concert.addControl(20), valueOf(concert.piano, kPnVolume));
    const auto synth = concert.add(WsChannelType::ExternalInstrument, concert.patch);
    synth->setMIDIOutputPort(findPort("Monitor input"));
    synth->setMIDIOutputChannel(5);
    concert.rebuild();
    WsMIDISetActiveDocument(&concert.document);
    concert.engine->beginProcessing();
    const auto numPrograms = [&] { return QByteArray::fromStdString(tool.output()).count(": c4 07"); };
    synth->setMIDIOutputProgram(7);
    EXPECT_TRUE(eventually([&] { return numPrograms() == 1; }));
    WsMIDISetActiveDocument(nullptr);
    // The one program is that chosen while the concert was in front. Only coming to the front may
    // send it again, as in the test before.
    EXPECT_TRUE(staysTrue([&] { return numPrograms() == 1; }));
}

TEST(MIDILayer, aFaderThatMovedUnheardPicksUpAnew)
{
    ManualMainThread mainThread;
    const Layer layer;
    MappedConcert concert;
    const auto fader = concert.addControl(20);
    addMapping(*concert.patch, fader, valueOf(concert.piano, kPnVolume));
    // With this behaviour a fader moves the volume only after it has met the present value.
    concert.choose(*concert.patch, fader, "controllerBehavior", mapping::ControllerBehavior::PickUp);
    concert.rebuild();
    WsMIDISetActiveDocument(&concert.document);
    concert.engine->beginProcessing();
    const auto inputs = WsMIDIPortReference::all();
    // Moves the fader, then plays a note behind it: once that note is held, the fader's events
    // have been dealt with. The list must not be empty, nor end with 0, as a note on with velocity
    // 0 is a release.
    const auto volumeAfter = [&](std::initializer_list<uint8_t> values) {
        for (const uint8_t value : values)
            WsMIDIInjectEvent(inputs, 0xB0, 20, value);
        WsMIDIInjectEvent(inputs, 0x90, 60, values.end()[-1]);
        const auto isHolding = [&] { return concert.engine->partPlayer().isHolding(); };
        EXPECT_TRUE(eventually(isHolding, running(mainThread)));
        WsMIDIInjectEvent(inputs, 0x80, 60, 0);
        EXPECT_TRUE(eventually([&] { return !isHolding(); }, running(mainThread)));
        // The volume fills 31 bits, and the shift by 24 leaves the upper seven, on the scale of
        // the fader.
        return concert.piano->longVolume() >> 24;
    };
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"another concert was in front",
            [&] {
                WsMIDISetActiveDocument(nullptr);
                WsMIDISetActiveDocument(&concert.document);
            }},
        {"its port was silenced",
            [&] {
                WsMIDISetPortInputSuspended(inputs, false);
                WsMIDISetPortInputSuspended(inputs, true);
            }},
    };
    for (const auto& [way, leave] : ways) {
        // Going from 80 to 100 lets the fader take hold, also in the second round, where the
        // volume is already 100.
        EXPECT_EQ(volumeAfter({80, 100}), 100) << way;
        leave();
        // The fader is now far below the volume and has to wait. Were it still taken to hold on,
        // the volume would follow it down to 12.
        EXPECT_EQ(volumeAfter({11, 12}), 100) << way;
    }
    WsMIDISetActiveDocument(nullptr);
    concert.engine->exit();
}

// Or it would begin at full level, while the foot keeps the organ soft. A pedal on the screen may not exist there.
TEST(MIDILayer, aConcertThatComesToTheFrontBeginsAtThePedalOfTheHardware)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    MappedConcert concert;
    OpenConcert other;
    const auto expression =
        addMapping(*concert.patch, concert.addControl(midi::Expression), valueOf(concert.piano, kPnExpression));
    concert.rebuild();
    JackClient client("Keyboard", server.name());
    Desk keys(client);
    // These pedals belong to the concert that is first in front. They show when an event has
    // arrived, before the concerts change places.
    const auto& pedals = other.document.corvinaEngine()->partPlayer().expressionPedals();
    const WsController pedal(WsMIDIPortReference::all(), 0, midi::Expression, WsController::Absolute);
    const auto isAt = [&](int position) { return pedals.positionOf(pedal) == position; };
    WsMIDISetActiveDocument(&other.document);
    const auto moveTo40 = [&] {
        keys.play({0xB0, midi::Expression, 40});
        return isAt(40);
    };
    EXPECT_TRUE(eventually(moveTo40, running(mainThread)));
    const auto closeOnScreen = [&] {
        // Injected, so it moves the pedal for this concert while the keyboard's own stays at 40.
        WsMIDIInjectEvent(WsMIDIPortReference::all(), 0xB0, midi::Expression, 0);
        return isAt(0);
    };
    EXPECT_TRUE(eventually(closeOnScreen, running(mainThread)));
    WsMIDISetActiveDocument(nullptr);
    WsMIDISetActiveDocument(&concert.document);
    // The new concert must begin at 40, where the keyboard left its pedal, and not at the 0 from
    // the screen.
    EXPECT_TRUE(eventually([&] { return expression->longValue() == 40; }, running(mainThread)));
    WsMIDISetActiveDocument(nullptr);
}

TEST(MIDILayer, aSwitchIsNotPressedAgainInTheNextConcert)
{
    const JackServer server;
    ManualMainThread mainThread;
    Layer layer(server.name());
    layer.listen();
    MappedConcert concert;
    // The same controller number as the pedal in the test before, but as a button, whose last
    // value must not be carried over.
    const auto button = concert.addControl(midi::Expression, WsController::ButtonSingle);
    const auto mute = addMapping(*concert.patch, button, valueOf(concert.piano, kPnMute));
    concert.rebuild();
    concert.engine->beginProcessing();
    JackClient client("Keyboard", server.name());
    Desk keys(client);
    // Tries the connection with another controller, so that the button is pressed just once, and
    // after it is sure to be heard.
    const auto isConnected = [&] {
        keys.play({0xB0, midi::Modulation, 0});
        return !layer.heard().empty();
    };
    EXPECT_TRUE(eventually(isConnected, running(mainThread)));
    keys.play({0xB0, midi::Expression, 127});
    EXPECT_TRUE(eventually([&] { return layer.heard().back().note == midi::Expression; }, running(mainThread)));
    WsMIDISetActiveDocument(&concert.document);
    // The note marks the end of what the concert is given when it comes to the front. Without it,
    // mute could be read too early and be 0 in any case.
    WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x90, 60, 100);
    EXPECT_TRUE(eventually([&] { return concert.engine->partPlayer().isHolding(); }, running(mainThread)));
    EXPECT_EQ(mute->longValue(), 0);
    WsMIDISetActiveDocument(nullptr);
    concert.engine->exit();
}

TEST(MIDILayer, onlyTheConcertInFrontMovesFaders)
{
    ManualMainThread mainThread;
    const Layer layer;
    MappedConcert concert;
    OpenConcert other;
    const auto fader = concert.addControl(20);
    const auto setup = concert.document.hardwareSetup();
    setup->setPluginIdentityForOutputController(fader, WsController({WsMIDIPortReference::Hardware, 1}, 1, 20, 5));
    setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, fader);
    addMapping(*concert.patch, fader, valueOf(concert.piano, kPnVolume));
    concert.rebuild();
    auto& mappings = concert.engine->mappingEngine();
    // Changes the volume from the program's side and returns the value sent back to the fader, or
    // -1 if none was.
    const auto sentAfter = [&](int volume) {
        concert.piano->setLongVolume(CEv::fromValue7(volume));
        mappings.lookForChanges();
        mappings.repeatFeedback();
        return mappings.table()->controlWithIdentity(fader)->state->feedback.load();
    };
    WsMIDISetActiveDocument(&concert.document);
    EXPECT_EQ(sentAfter(70), 70);
    WsMIDISetActiveDocument(&other.document);
    // The engine still notices the change, but its concert is not in front and must leave the
    // fader alone.
    EXPECT_EQ(sentAfter(40), -1);
    WsMIDISetActiveDocument(&concert.document);
    // The volume has been 40 since before the return, and must be sent all the same.
    EXPECT_EQ(sentAfter(40), 40);
    WsMIDISetActiveDocument(nullptr);
}

TEST(MIDILayer, takesNoSongForALoopHoweverFastJackRuns)
{
    // Messages a second of played sound. When JACK runs freely, they arrive much faster.
    for (const auto& [rate, isLoop] : {std::pair(1000, false), {3900, false}, {4100, true}}) {
        MidiInput input;
        bool isFound = false;
        // Each time is worked out from the index, so that rounding does not add up. At 4100 a
        // second, 10,000 messages span about 2.4 seconds.
        for (uint64_t i = 0; i < 10'000; ++i)
            isFound = input.didReceive(i * 1'000'000 / uint64_t(rate), 0) || isFound;
        EXPECT_EQ(isFound, isLoop) << rate;
    }
}

// As of ten fingers, each with its pitch, pressure and place, or of bellows that move three channels.
TEST(MIDILayer, takesNoControllerThatReportsManySensorsAtOnceForALoop)
{
    for (const bool isSentOn : {false, true}) {
        MidiInput input;
        uint32_t numSent = 0;
        bool isFound = false;
        // Thirty messages a microsecond apart in every millisecond are 30,000 a second, far above
        // the limit for evenly spaced ones. In such bunches they are a loop only if as many have
        // been sent on.
        for (uint64_t time = 0; time < 2'000'000; time += 1'000) {
            for (uint64_t message = 0; message < 30; ++message) {
                // The call stands before the "or", so that the input receives every message even
                // after a loop was found.
                isFound = input.didReceive(time + message, numSent) || isFound;
                numSent += isSentOn;
            }
        }
        EXPECT_EQ(isFound, isSentOn);
    }
}

TEST(LoopWatch, findsNotesThatComeBackAfterAPanic)
{
    struct Case {
        const char* name;
        uint64_t interval;
        bool hasPanicked, isSentOn, isLoop;
    };
    constexpr uint64_t period = 2'667;  // 128 frames
    // A loop needs all three: a panic before, notes that were sent out, and a return within a few
    // periods. Each of the other cases lacks one of them.
    for (const auto& [name, interval, hasPanicked, isSentOn, isLoop] : {
             Case {"a cable", 2 * period, true, true, true},
             Case {"a cable before the panic", 2 * period, false, true, false},
             Case {"a fast player", 60'000, true, true, false},
             Case {"a fast machine that plays no instrument outside", 2 * period, true, false, false},
         }) {
        LoopWatch watch;
        LoopWatch::Returns returns;
        if (hasPanicked)
            watch.start();
        const CEv note = eventFromMessage(midi::NoteOn, 60, 100);
        bool isFound = false;
        // Each note arrives one interval after the last was sent. Two periods are 5334
        // microseconds, which gives 375 notes in the two seconds, against 34 from the fast player.
        for (uint64_t time = 1'000'000; time < 3'000'000; time += interval) {
            isFound = watch.didReceive(returns, note, time, period) || isFound;
            if (isSentOn)
                watch.didSend(note, time);
        }
        EXPECT_EQ(isFound, isLoop) << name;
    }
}

TEST(MIDILayer, suspendsAPortThatSendsTooMuch)
{
    const JackServer server;
    ManualMainThread mainThread;
    Layer layer(server.name());
    layer.listen();
    std::vector<WsMIDIPortReference> loops;
    const auto observation = NotificationCenter::defaultCenter().addObserver(MIDILoopDetectedNotification,
        [&](const MIDILoop& loop) { loops.push_back(loop.port); });

    // 8000 messages a second.
    const auto tool = server.launch("jack_midiseq Loop 12 0 60 6");
    EXPECT_TRUE(eventually([&] { return !loops.empty(); }, running(mainThread)));
    const auto source = findPort("Loop out");
    // One entry, not one for each message above the limit.
    EXPECT_EQ(loops, std::vector {source});
    const auto count = layer.heard().size();
    EXPECT_GE(count, 2499);
    // The tool keeps sending, so a steady count shows that the port is closed.
    EXPECT_TRUE(staysTrue([&] { return layer.heard().size() == count; }));
    // True opens the port again, and the messages still coming in are heard.
    WsMIDISetPortInputSuspended(source, true);
    EXPECT_TRUE(eventually([&] { return layer.heard().size() > count; }, running(mainThread)));
}

// The tool checks that what comes back is what it sent.
TEST(MIDILayer, passesMessagesOnInTheSamePeriod)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    // Set by this thread while the handler reads it, hence atomic.
    std::atomic<WsMIDIPortReference> destination;
    WsMIDIRegisterInputActivityHandler(nullptr,
        [&](WsMIDIPortReference, const CEv& event) { WsMIDISendEvent(destination, event); });
    for (const char* size : {"1", "2", "3", "20000"}) {
        std::string result;
        // Looking for the port also sets where the handler sends. Each attempt starts the tool
        // anew, so the port has to be looked up again every time.
        const auto isThere = [&] {
            destination = findPort("jack_midi_latency_test in");
            return destination.load() != WsMIDIPortReference::unknown();
        };
        // On a busy machine the tool can miss that it has been connected, and then never begins, or begin before this
        // thread has found its port.
        within(4 * patience, [&] {
            // The call returns only when the tool has ended, so it needs a thread of its own while
            // this one connects the ports. The result may be read only after the join.
            std::thread tool(
                [&] { result = server.run(std::string("timeout -k 1 15 jack_midi_latency_test -s 16 -m ") + size); });
            EXPECT_TRUE(eventually(isThere, running(mainThread)));
            tool.join();
            return result.find("Messages received: 0") == std::string::npos;
        });
        EXPECT_THAT(result, HasSubstr("Messages received: 16"));
        // Sending a message on one period later would raise even the lowest latency above 1024
        // frames.
        EXPECT_THAT(result, ContainsRegex("Lowest latency: [0-9.]+ ms \\(1024 frames\\)"));
    }
}
