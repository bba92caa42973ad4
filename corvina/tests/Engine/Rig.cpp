// The whole program between a controller and an outside instrument on a JACK server: what is heard, what is sent, and
// when.
#include <jack/midiport.h>

#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/PortsInArchives.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Engine/Desk.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Engine/TimedDesk.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using namespace std::chrono_literals;

// Notes the frames of the messages that it gets and of the sounds that begin. With `echoes` it sends all back.
class Synth : public JackPart {
public:
    // One entry of what the synth noted: when it came, counted in frames since the synth's first
    // period, and what it was.
    struct Heard {
        int64_t frame;
        // The whole status byte with its channel, so framesOf(midi::NoteOn) finds notes on channel
        // 1 alone, and a program on channel 5 has to be asked for as 0xC4.
        uint8_t status;  // 0 for a sound
    };
    // Two clients on the same server: "Synth" hears, "Cable" sends back.
    explicit Synth(const std::string& server) : m_jack("Synth", server), m_cable("Cable", server)
    {
        // The parts are added in the body, when every member exists, because from then on hear()
        // can run on JACK's thread and uses the ports, the queue and the echo.
        m_jack.add(*this);
        m_cable.add(m_echo);
    }
    ~Synth() override
    {
        // Both parts leave their clients before any member goes, and the hearing one first, since
        // it hands messages to the echo.
        m_jack.remove(*this);
        m_cable.remove(m_echo);
    }

    // Gives the frames of all entries with this status since the synth was made, not just the new
    // ones, so the counts never shrink and a test can compare them with an earlier count. It
    // empties the queue into m_heard first. It belongs to the test's thread, as m_heard has no
    // lock.
    std::vector<int64_t> framesOf(uint8_t status)
    {
        while (const auto heard = m_queue.take())
            m_heard.push_back(*heard);
        std::vector<int64_t> frames;
        for (const auto& heard : m_heard)
            if (heard.status == status)
                frames.push_back(heard.frame);
        return frames;
    }
    // Atomic, because a test switches it while JACK's thread reads it in hear().
    std::atomic<bool> echoes = false;

private:
    // A client of its own, so that no circle of connections makes the synth hear a period late.
    struct Echo : JackPart {
        explicit Echo(JackClient& jack) : out(jack.addPort("out", JackPortKind::MidiOutput)) {}
        // Sends what hear() handed over, each message at the first frame of the period. Without a
        // buffer the loop ends before it takes anything, so the messages wait for a later period.
        void send(const JackCycle&) override
        {
            while (const auto message = out->buffer() ? messages.take() : std::nullopt)
                jack_midi_event_write(out->buffer(), 0, message->data(), message->size());
        }
        std::shared_ptr<JackPort> out;
        // Carries the messages from the hearing client to the sending one, whose cycles are not
        // the same.
        HandoffQueue<std::vector<uint8_t>> messages {64};
    };

    // Runs once a period: notes the messages first, then the sounds, both as the frame at which
    // the period began plus the place within it.
    void hear(const JackCycle& cycle) override
    {
        jack_midi_event_t event;
        for (uint32_t i = 0; m_midi->buffer() && jack_midi_event_get(&event, m_midi->buffer(), i) == 0; ++i) {
            // Only the first byte is kept, which is enough to tell kinds and channels apart. The
            // echo below gets a copy of the whole message, because JACK's buffer is valid only
            // during this cycle.
            m_queue.add({m_frames + event.time, event.buffer[0]});
            if (echoes)
                m_echo.messages.add({event.buffer, event.buffer + event.size});
        }
        const auto* samples = static_cast<const float*>(m_audio->buffer());
        // Without a buffer for the audio port the loop does nothing, but the frames are still
        // counted.
        for (uint32_t i = 0; samples && i < cycle.frames; ++i) {
            // A sound begins where a loud sample follows more than 1000 frames without one. The
            // exchange runs for loud samples only, so m_lastSound is the last loud frame. After
            // loud samples at 5000 to 5100, the one at 5001 compares 5000 < 4001 and is no
            // beginning, while one at 10760 compares 5100 < 9760 and is.
            if (std::abs(samples[i]) > 0.01F && std::exchange(m_lastSound, m_frames + i) < m_frames + i - 1000)
                m_queue.add({m_frames + i, 0});
        }
        // Must come last, since both loops above count from the start of this period.
        m_frames += cycle.frames;
    }

    // The order of these members matters: the echo makes its port on m_cable, and the two ports
    // below are made on m_jack, so the clients have to come first.
    JackClient m_jack;
    JackClient m_cable;
    Echo m_echo {m_cable};
    std::shared_ptr<JackPort> m_midi = m_jack.addPort("in", JackPortKind::MidiInput);
    // Listens to the program's first output, so that clicks and songs get frames on the same count
    // as the messages.
    std::shared_ptr<JackPort> m_audio = m_jack.addPort("ear", JackPortKind::AudioInput, {"Corvina:out 1"});
    HandoffQueue<Heard> m_queue {1024};
    std::vector<Heard> m_heard;
    int64_t m_frames = 0;
    // So far back that a sound in the very first frame counts as a beginning: -10000 < -1000. With
    // 0 it would be missed.
    int64_t m_lastSound = -10000;
};

// Starts the program on a JACK server of its own and opens a concert from a template. Tests act
// through `concert` and `patch` and look at the result from outside, by way of other JACK clients.
// As the program and the server work on other threads and in other processes, nearly every
// expectation is a wait.
struct Rig : testing::Test {
    // Classes and services come before the launch, and a template has to be chosen before there is
    // a current document whose node can be taken as the patch.
    Rig()
    {
        registerClasses();
        installEngineServices();
        delegate.launch({});
        chooseTemplate(documents);
        concert = documents.currentDocument();
        patch = concert->currentNode();
    }
    // User settings outlive the concert, so a click that a test switched on would be heard in the
    // next one.
    ~Rig() override { UserSettings::standard().remove("metronomeEnabled"); }

    // Waits until a port of this direction is listed and then until it is online. The name need
    // only be contained: with "Keys" and "Keys 2" present, "Keys" gives the one in the lower slot.
    // So tests fetch the first port before they add its twin. Tests also call it merely to wait
    // and drop the result.
    static WsMIDIPortReference portNamed(const char* name, bool isSource = false)
    {
        WsMIDIPortReference port;
        EXPECT_TRUE(eventually([&] {
            // Slots count from 1, and the search ends at the first slot that has no port. It
            // starts over with each try, as ports may appear meanwhile.
            for (int32_t slot = 1; WsMIDIGetPortAtIndex(slot, &port); ++slot)
                if (WsMIDIPortDisplayName(port).contains(name) && WsMIDIPortIsSource(port) == isSource)
                    return true;
            return false;
        })) << name;
        // Being listed is not enough, since a port can keep its slot while its device is away.
        EXPECT_TRUE(eventually([&] { return !WsMIDIPortIsOffline(port); }));
        return port;
    }
    // Waits until a Synth gets what the program sends, and can send it back.
    bool isSynthConnected() const
    {
        return eventually(
            [&] { return server.areConnected("Corvina", "Synth:in") && server.areConnected("Corvina", "Cable"); });
    }
    // Adds the channel to whatever `patch` is at the moment, so a test that wants it in another
    // patch sets `patch` first. The channel number counts from 1: 5 gives status bytes such as b4
    // and c4.
    std::shared_ptr<WsAbstractChannel> addOutsideInstrument(WsMIDIPortReference port, int channelNumber)
    {
        const auto channel = concert->mixerModel()->createChannelWithType(WsChannelType::ExternalInstrument);
        patch->addChannelInteractively(channel, false);
        channel->setMIDIOutputPort(port);
        channel->setMIDIOutputChannel(channelNumber);
        return channel;
    }
    // Feedback needs both: where the control's value is sent, and the switch that lets it be sent.
    void giveFeedback(const Key& control, const WsController& output) const
    {
        concert->hardwareSetup()->setPluginIdentityForOutputController(control, output);
        concert->hardwareSetup()->setGlobalSettingKeyWithValueAndIdentity("outputEnabled", true, control);
    }
    WsCorvinaConfiguration& configuration() const { return concert->corvinaEngine()->corvinaConfiguration(); }

    // The members are made in this order and destroyed in the reverse one. The server has to run
    // before its name goes into the environment, and the variable has to be set before the program
    // makes its JACK client, or that would look for the user's own server.
    JackServer server;
    const EnvironmentVariable defaultServer {"JACK_DEFAULT_SERVER", server.name()};
    WsDocumentController documents;
    WsAppDelegate delegate {documents};
    // Owned by `documents`.
    WsDocument* concert = nullptr;
    // The patch that addOutsideInstrument() fills. Some tests put another one here.
    std::shared_ptr<WsAbstractNode> patch;
};

}  // namespace

TEST_F(Rig, aFaderIsHeardSentOnAndFedBack)
{
    TimedDesk desk(server.name());
    // Without stdbuf the tool would keep its lines in a buffer, as its output goes to a pipe, and
    // hasWritten() would see them late or not at all.
    const auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    const auto port = portNamed("Monitor");
    const auto piano = patch->channels().first();
    const auto outside = addOutsideInstrument(port, 5);
    // One fader drives three things at once: the piano's volume, controller 74 of the outside
    // instrument and the pitch wheel. Each of them must get every move.
    const auto fader = addScreenControl(*concert, 20);
    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    addMapping(
        *patch, fader, WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(outside, 0xB0, 74));
    addMapping(*patch, fader,
        WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            0, WsController::pitchWheelForMainController({})));
    giveFeedback(fader, WsController(port, 2, 21, WsController::Absolute));

    // Sends the move again with each try, because a message that is played before the program is
    // connected is lost. It has arrived when the top byte of the 32-bit volume is the 7-bit value:
    // 0x40 gives 0x40 in bits 24 to 31.
    const auto moveTo = [&](uint8_t value) {
        return eventually([&] {
            desk.play({{0, {0xB0, 20, value}}});
            return within(200ms, [&] { return piano->longVolume() >> 24 == value; });
        });
    };
    // The monitor has to be connected before the move, since what was sent earlier is not repeated
    // for it.
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Monitor:input"); }));
    ASSERT_TRUE(moveTo(0x40));
    // Controller 74 is 4a, on channel 5. The wheel has 14 bits, low byte first: 64 of 127 becomes
    // 8256 of 16383, which is 64 * 128 + 64, so both bytes are 40. The last one is the feedback,
    // controller 21 on channel 2.
    for (const char* message : {"b4 4a 40", "e4 40 40", "b1 15 40"})
        EXPECT_TRUE(eventually([&] { return monitor.hasWritten(message); })) << message << monitor.output();
    EXPECT_FALSE(monitor.hasWritten("b4 14")) << "the fader's own message goes no further";
    // Here the volume changes within the program and not by the fader, and the feedback has to
    // follow all the same.
    EXPECT_TRUE(eventually([&] {
        piano->setLongVolume(0x11000000);  // again, if one of the fader's messages came late
        return within(200ms, [&] { return monitor.hasWritten("b1 15 11"); });
    })) << monitor.output();

    // Strikes the key anew for each recording, so that silence is due to the fader and not to a
    // note that has died away.
    const auto peakAt = [&](uint8_t value) {
        EXPECT_TRUE(moveTo(value));
        desk.play({{0, {0x90, 69, 127}}});
        return server.record("Corvina:out 1").peak;
    };
    EXPECT_TRUE(eventually([&] { return peakAt(90) > 0.005; }));
    // Exactly 0: the lowest position has to be silence, not merely a soft sound.
    EXPECT_TRUE(eventually([&] { return peakAt(0) == 0; }));
}

// An engine with a safety buffer is another one.
TEST_F(Rig, aHeldKeyPlaysOnWhenTheEngineStartsAnew)
{
    TimedDesk desk(server.name());
    const auto peak = [&] { return server.record("Corvina:out 1").peak; };
    // The key is struck again until it is heard, and never let go, so it is held when the engine
    // changes below.
    EXPECT_TRUE(eventually([&] {
        desk.play({{0, {0x90, 69, 127}}});
        return peak() > 0.005;
    }));
    // The observation has to stay alive as long as starts are to be counted.
    int numStarts = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        audioDriverChangeNotification, nullptr, [&](const auto&) { ++numStarts; });
    // Two settings in a row, which together must lead to one start and not two.
    PnAudioSetLatency(0, true);
    PnAudioSetActiveDrivers(kPnDriverAsBefore, kPnDriverAsBefore);
    EXPECT_TRUE(eventually([&] { return numStarts == 1; }));
    // No key is struck after the start, so what sounds is the held one. The limit is lower than
    // before, as the note may have become softer.
    EXPECT_TRUE(eventually([&] { return peak() > 0.001; }));
    // The new engine has to know the note that the old one began, or this release would find
    // nothing to end.
    desk.play({{0, {0x80, 69, 0}}});
    EXPECT_TRUE(eventually([&] { return peak() == 0; }));
}

TEST_F(Rig, patchesSetTheProgramsOfOutsideInstruments)
{
    auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    const auto port = portNamed("Monitor");
    const auto strings = addOutsideInstrument(port, 5);
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Monitor:input"); }));
    // Program 48 is hex 30, and 19 further down is hex 13. Both go to channel 5, hence c4.
    strings->setMIDIOutputProgram(48);
    EXPECT_TRUE(eventually([&] { return monitor.hasWritten("c4 30"); })) << "an edit is heard at once";

    const auto next = WsPatch::patchWithNameAndDocument("Next", concert);
    concert->concert()->addPatch(next);
    // From here on addOutsideInstrument() works on the new patch, while `former` keeps the old one
    // for the way back.
    const auto former = std::exchange(patch, next);
    addOutsideInstrument(port, 5)->setMIDIOutputProgram(19);
    EXPECT_TRUE(staysTrue([&] { return !monitor.hasWritten("c4 13"); })) << "its patch is not played yet";
    concert->setCurrentNode(next);
    EXPECT_TRUE(eventually([&] { return monitor.hasWritten("c4 13"); }));

    // Makes a performance of the patch afresh with each call, so two calls differ only if
    // something about the instruments has changed in between.
    const auto programs = [&] {
        return makePerformance(next->engineNode().get(), nullptr, nullptr)->outsideInstruments;
    };
    const auto before = programs();
    // Ends the process, so its port vanishes from the server as that of a device that is switched
    // off.
    monitor.stop();
    EXPECT_TRUE(eventually([&] { return WsMIDIPortIsOffline(port); }));
    EXPECT_TRUE(makePerformance(next->engineNode().get(), nullptr, nullptr)->clockedChannels.empty())
        << "it misses clocks, and has to wait for its bar";
    // A new process with the same name takes the place of the old one. Nobody selects the patch
    // again, so the program has to come from the return of the port alone.
    const auto restarted = server.launch("stdbuf -oL jack_midi_dump Monitor");
    EXPECT_TRUE(eventually([&] { return restarted.hasWritten("c4 13"); })) << "it was switched on again";
    EXPECT_NE(programs(), before) << "it gets its program even if the engine has not seen that it was off";
    concert->setCurrentNode(former);
    EXPECT_TRUE(eventually([&] { return restarted.hasWritten("c4 30"); }));
}

TEST_F(Rig, anOutsideInstrumentThatWasOffGetsWhatTheKnobsKeep)
{
    auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    const auto port = portNamed("Monitor");
    const auto strings = addOutsideInstrument(port, 5);
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Monitor:input"); }));
    strings->setMIDIOutputProgram(48);
    int controllerID = 20;
    // What each knob sends when it is turned up fully: controller 96 is 60, and the value 1
    // becomes 7f. The order differs on purpose from the one in which the instrument has to get
    // them later.
    const std::pair<int, const char*> messages[] = {
        {midi::DataIncrement, "b4 60 7f"}, {midi::Volume, "b4 07 7f"}, {midi::BankSelect, "b4 00 7f"}};
    // Each message gets a knob of its own, with the controllers 20, 21 and 22.
    for (const auto& [message, sent] : messages) {
        const auto knob = addScreenControl(*concert, controllerID++);
        addMapping(*patch, knob,
            WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(
                strings, midi::ControlChange, message));
        EXPECT_TRUE(eventually([&] {
            concert->workspaceManager()->setParameterMappingFromPluginIdentityToValue(knob, 1);
            return monitor.hasWritten(sent);
        }));
    }
    monitor.stop();
    // Until then, the server can give the next one another name.
    EXPECT_TRUE(eventually([&] { return WsMIDIPortIsOffline(port); }));
    const auto restarted = server.launch("stdbuf -oL jack_midi_dump Monitor");
    // Volume is the last one expected, so once it is there, the output read below holds all that
    // comes before it.
    EXPECT_TRUE(eventually([&] { return restarted.hasWritten("b4 07 7f"); })) << restarted.output();
    const auto heard = restarted.output();
    // A message that is missing fails, too: find() then gives npos, the largest value, which is
    // not below the next place. If the program is missing, it is the second comparison that fails.
    EXPECT_LT(heard.find("b4 00 7f"), heard.find("c4 30")) << heard;
    EXPECT_LT(heard.find("c4 30"), heard.find("b4 07 7f")) << "a program resets the other values";
    EXPECT_EQ(heard.find("b4 60"), std::string::npos) << "a further step would change another value";
}

TEST_F(Rig, anOutsideInstrumentThatPatchesShareGetsTheBankOfEachBeforeItsProgram)
{
    TimedDesk desk(server.name());
    const auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    const auto strings = addOutsideInstrument(portNamed("Monitor"), 5);
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Monitor:input"); }));
    // Two knobs whose parts are exchanged from song to song, so that the right order cannot come
    // from the order of the knobs.
    const std::array knobs = {addScreenControl(*concert, 20), addScreenControl(*concert, 21)};
    // Maps one knob to the bank and the other to the program of a channel, both with the same
    // saved value. The controller number goes to both, but a program change has a single data
    // byte, its value.
    const auto map = [](WsAbstractNode& node, const std::shared_ptr<WsAbstractChannel>& channel, const Key& bank,
                         const Key& program, int value) {
        for (const auto& [knob, status] : {std::pair {bank, midi::ControlChange}, {program, midi::ProgramChange}}) {
            const auto message = WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(
                channel, status, midi::BankSelect);
            // The concert maps the same knobs, so a song has to override them for its own mappings
            // to count. This comes before the mapping is added.
            node.engineNode()->parameterMappingMap()->setOverrideForKey(true, knob);
            addMapping(node, knob, message)->setSavedValue(value);
        }
    };
    // Makes a new patch and goes to it. Its channel is an alias, so all songs play the same
    // outside instrument, each with a bank and program of its own.
    const auto enterSong = [&](const Key& bank, const Key& program, int value) {
        const auto song = WsPatch::patchWithNameAndDocument("Song", concert);
        concert->concert()->addPatch(song);
        const auto alias = WsChannelAlias::aliasOfChannel(strings);
        song->addChannelInteractively(alias, false);
        map(*song, alias, bank, program, value);
        concert->setCurrentNode(song);
    };
    // The output up to the last check. Each check looks only behind its end, so a message from an
    // earlier song cannot satisfy it.
    std::string heard;
    const auto getsBankFirst = [&](const std::string& value) {
        const auto bank = "b4 00 " + value, program = "c4 " + value;
        const auto former = heard.size();
        EXPECT_TRUE(eventually([&] {
            // Both messages have to be in the same snapshot, or their places could not be
            // compared.
            heard = monitor.output();
            return heard.find(bank, former) != std::string::npos && heard.find(program, former) != std::string::npos;
        })) << heard;
        EXPECT_LT(heard.find(bank, former), heard.find(program, former)) << heard;
    };
    // The concert has the program on the first knob and the bank on the second, against the order
    // in which the loop below moves them.
    map(*concert->concert(), strings, knobs[1], knobs[0], 1);
    ASSERT_TRUE(eventually([&] {
        for (const auto& knob : knobs)
            concert->workspaceManager()->setParameterMappingFromPluginIdentityToValue(knob, 1);
        return within(200ms, [&] { return monitor.hasWritten("b4 00 7f") && monitor.hasWritten("c4 7f"); });
    }));
    enterSong(knobs[0], knobs[1], 2);
    getsBankFirst("02");
    enterSong(knobs[1], knobs[0], 3);
    getsBankFirst("03");

    // The keyboard plays on channel 1, and the instrument gets it on channel 5: controller 11 with
    // 90 is b4 0b 5a, and key 60 with 100 is 94 3c 64.
    const auto plays = [&](std::vector<uint8_t> message, const std::string& sent) {
        return eventually([&] {
            desk.play({{0, message}});
            return within(200ms, [&] { return monitor.hasWritten(sent); });
        });
    };
    EXPECT_TRUE(plays({0xB0, midi::Expression, 90}, "b4 0b 5a") && plays({0x90, 60, 100}, "94 3c 64"));
    // Neither the pedal nor the key has been let go when the song changes.
    enterSong(knobs[0], knobs[1], 4);
    getsBankFirst("04");
    EXPECT_TRUE(eventually([&] {
        // Looks only behind the last program change, since the pedal's value was already sent once
        // before it.
        return monitor.output().find("b4 0b 5a", heard.rfind("c4 04")) != std::string::npos;
    })) << "a program resets the pedal";
    // The same bank and program as in the song before. The note that follows proves that the new
    // song is played, and only then does it mean something that the program was sent once: find()
    // and rfind() give the same place.
    enterSong(knobs[0], knobs[1], 4);
    EXPECT_TRUE(plays({0x90, 62, 100}, "94 3e 64"));
    EXPECT_EQ(monitor.output().find("c4 04"), monitor.output().rfind("c4 04")) << "it would cut off the held note";
    // This patch has no mappings of its own for the knobs, so the values of the concert, 7f, have
    // to be sent again.
    concert->setCurrentNode(patch);
    getsBankFirst("7f");
}

TEST_F(Rig, aControllerThatEchoesItsFeedbackStartsNoLoop)
{
    Synth synth(server.name());
    synth.echoes = true;
    const auto port = portNamed("Synth");
    // Waits for the way back. Without it no echo would reach the program and the test would show
    // nothing.
    portNamed("Cable", true);
    ASSERT_TRUE(isSynthConnected());
    const auto piano = patch->channels().first();
    // A relative knob makes the loop possible: the feedback is an absolute value on the knob's own
    // channel and controller, and if its echo were taken as steps, it would move the volume, which
    // would send more feedback.
    const auto knob = addScreenControl(*concert, 20, WsController::Relative2C);
    addMapping(*patch, knob, valueOf(piano, kPnVolume));
    giveFeedback(knob, WsController(port, 1, 20, WsController::Absolute));
    // First make sure that feedback was sent at all, or the volume would stay for want of an echo.
    ASSERT_TRUE(eventually([&] { return !synth.framesOf(midi::ControlChange).empty(); }));
    EXPECT_TRUE(staysTrue([&] { return piano->longVolume() == kPnVolumeUnity; }, 800ms));
}

// As those that are sent to the system's port "Midi Through".
TEST_F(Rig, patchesWhoseProgramsComeBackDoNotSelectEachOther)
{
    Synth synth(server.name());
    synth.echoes = true;
    const auto port = portNamed("Synth");
    portNamed("Cable", true);
    ASSERT_TRUE(isSynthConnected());
    const auto next = WsPatch::patchWithNameAndDocument("Next", concert);
    concert->concert()->addPatch(next);
    const std::array patches {patch, std::shared_ptr<WsAbstractNode>(next)};
    // Patch i is selected by program i and sends 1 - i to its instrument. So each sends the very
    // number that selects the other, and echoes that were obeyed would make the two alternate
    // without end.
    for (int i = 0; i < 2; ++i) {
        // Makes addOutsideInstrument() fill this patch.
        patch = patches[size_t(i)];
        static_cast<WsPatch&>(*patch).setHasProgramChange(true);
        patch->engineNode()->setProgramChangeNumber(i);
        addOutsideInstrument(port, 5)->setMIDIOutputProgram(1 - i);
    }
    JackClient pedalClient("Pedals", server.name());
    concert->setCurrentNode(next);
    // Here the channel counts from 0, so 4 is the same one as 5 above.
    const uint8_t program = midi::statusOf(midi::ProgramChange, 4);
    ASSERT_TRUE(eventually([&] { return !synth.framesOf(program).empty(); }));
    EXPECT_TRUE(staysTrue([&] { return concert->currentNode() == next; }, 800ms));

    Desk pedals(pedalClient);
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina", "Pedals:out"); }));
    // The same two bytes as the echo that must be ignored, but from another port.
    pedals.play({program, 0});
    EXPECT_TRUE(eventually([&] { return concert->currentNode() == patches[0]; })) << "a pedal still selects it";
}

// A friend's concert names a keyboard of the same kind, which is not here.
TEST_F(Rig, equalKeyboardsComeBackToAConcertAfterAnotherHasBeenOpen)
{
    JackClient bridge("a2j", server.name());
    // The two names differ only in the number in brackets. The first is fetched before the second
    // exists, so that `port` is certain to be this one.
    const auto first = bridge.addPort("Keys [20] (capture): Keys", JackPortKind::MidiOutput);
    const auto port = portNamed("Keys", true);
    const auto second = bridge.addPort("Keys [24] (capture): Keys", JackPortKind::MidiOutput);
    portNamed("Keys 2", true);

    // Reads the friend's port as a concert file would give it. The archive finds the keyboard of
    // that name, but its serial number fits neither, so the port counts as offline for that
    // document.
    const auto read = [&](WsDocument& document) {
        WsUnarchiverDelegate delegate(&document, WsUnarchiverDelegate::Concert);
        KeyedArchiver archive;
        archive.setDelegate(&delegate);
        const QVariantMap keys {{"uniqueIDType", 1}, {"isSource", true}, {"name", "Keys"}, {"serialNumber", "X"}};
        EXPECT_EQ(portNamedInArchive(archive, keys), port);
        EXPECT_TRUE(WsMIDIPortIsOffline(port)) << "neither keyboard is the friend's";
    };
    {
        // Goes at the end of this block, and what was read for it has to go with it.
        WsDocument cancelled;
        read(cancelled);
    }
    EXPECT_FALSE(WsMIDIPortIsOffline(port)) << "the other concert was not opened";
    WsDocument other;
    read(other);
    // The active document must be changed under the MIDI lock. Whether a port is offline depends
    // on which document is active.
    const auto activate = [](WsDocument& document) {
        WsMIDILock();
        WsMIDISetActiveDocument(&document);
        WsMIDIUnlock();
    };
    // Twice, since the state has to survive the way there and back. The last one activated is the
    // Rig's concert, which outlives `other`.
    for (int i = 0; i < 2; ++i) {
        activate(other);
        EXPECT_TRUE(WsMIDIPortIsOffline(port)) << i;
        activate(*concert);
        EXPECT_FALSE(WsMIDIPortIsOffline(port)) << i;
    }
}

// Otherwise a message says that they may have changed places.
TEST_F(Rig, equalKeyboardsAreKnownOnceTheUserHasChosenThem)
{
    JackClient bridge("a2j", server.name());
    // Port references count from 1, the list of ports from 0.
    const auto isKnown = [](auto port) { return WsMIDIPorts()->port(port.index - 1)->isRecognized; };
    const auto first = bridge.addPort("Keys [20] (capture): Keys", JackPortKind::MidiOutput);
    const auto port = portNamed("Keys", true);
    const auto second = bridge.addPort("Keys [24] (capture): Keys", JackPortKind::MidiOutput);
    const auto other = portNamed("Keys 2", true);
    EXPECT_FALSE(isKnown(port) || isKnown(other));
    // The last two name no single device. They have to be accepted and must leave the choices for
    // the other two as they are.
    for (const auto chosen : {port, other, WsMIDIPortReference::all(), WsMIDIPortReference::none()})
        WsMIDIPortKeepDevice(chosen);
    EXPECT_TRUE(isKnown(port) && isKnown(other));
    EXPECT_FALSE(WsMIDIPortIsOffline(port) || WsMIDIPortIsOffline(other));
}

// As when each musician of a band has such a knob for the own monitor mix.
TEST_F(Rig, equalControllersThatMayHaveChangedPlacesAreNamed)
{
    JackClient bridge("a2j", server.name());
    const auto first = bridge.addPort("Knob [20] (capture): Knob", JackPortKind::MidiOutput);
    const auto port = portNamed("Knob", true);
    const auto second = bridge.addPort("Knob [24] (capture): Knob", JackPortKind::MidiOutput);
    const auto other = portNamed("Knob 2", true);
    auto& setup = *concert->hardwareSetup();
    // Looks for the sentence that names both ports, in the text about missing connections.
    const auto areNamed = [&] {
        return missingThings::connectionsOf(*concert).join('\n').contains("places: \"Knob\", \"Knob 2\".");
    };
    const std::array knobs {addScreenControl(*concert, 20), addScreenControl(*concert, 21)};
    // Channel and controller number are the same, so only the port tells these two apart. If the
    // ports were exchanged, each knob would move the other's control.
    const std::array controllers {
        WsController(port, 1, 7, WsController::Absolute), WsController(other, 1, 7, WsController::Absolute)};
    for (size_t i = 0; i < knobs.size(); ++i)
        setup.setPluginIdentityForController(knobs[i], controllers[i]);  // as from a file
    EXPECT_TRUE(areNamed());
    // Unlike the call above, this counts as a choice by the user, and it is enough for one of two.
    setup.assignController(knobs[0], controllers[0]);
    EXPECT_FALSE(missingThings::connectionsOf(*concert).join('\n').contains("places"))
        << "the user has let one be learned, so the other one is known, too";
}

TEST_F(Rig, outsideInstrumentsGetTheClockOfTheClick)
{
    Synth synth(server.name());
    const auto port = portNamed("Synth");
    // Two channels at one port, which must still get a single clock: one Start, one Stop and no
    // doubled beats.
    addOutsideInstrument(port, 1);
    addOutsideInstrument(port, 2);
    ASSERT_TRUE(eventually(
        [&] { return server.areConnected("Corvina", "Synth:in") && server.areConnected("Synth:ear", "Corvina"); }));
    UserSettings::standard().setValue(true, "metronomeEnabled");
    patch->engineNode()->setHasTempo(true);
    patch->engineNode()->setTempo(250);
    // The tempo reaches the engine later than the call, and the transport must not start with the
    // former one.
    ASSERT_TRUE(eventually([&] { return configuration().tempo() == 250; }));
    concert->sequencerStartWithRewind(true);
    // More than the eight clicks that are compared below.
    ASSERT_TRUE(eventually([&] { return synth.framesOf(0).size() > 8; }));
    // A panic ends notes, but must neither stop the transport nor disturb the spacing of the
    // clocks.
    concert->panicWithExternalInstrumentsAllNotesOff(true, false);
    EXPECT_TRUE(concert->sequencerIsPlaying());
    concert->sequencerStop();
    // Stop is the last message, so the clocks are complete when it is here.
    ASSERT_TRUE(eventually([&] { return synth.framesOf(midi::Stop).size() == 1; }));

    const auto clocks = synth.framesOf(midi::Clock);
    const auto clicks = synth.framesOf(0);
    // Exactly one Start, in the same frame as the first clock.
    ASSERT_EQ(synth.framesOf(midi::Start), std::vector({clocks.at(0)}));
    // At 48000 frames a second and 250 beats a minute a beat has 48000 * 60 / 250 = 11520 frames,
    // and a 24th of it is 480.
    constexpr int64_t framesPerClock = 480;
    // Each clock is measured from the first one and not from its neighbour, so that small errors
    // cannot add up unseen.
    for (size_t i = 1; i < clocks.size(); ++i)
        ASSERT_NEAR(double(clocks[i] - clocks[0]), double(framesPerClock * int64_t(i)), 2) << "clock " << i;
    // There are 24 clocks to a beat, so beat 2 has to be heard with clock 48.
    for (size_t beat = 0; beat < 8; ++beat)
        EXPECT_NEAR(double(clicks[beat]), double(clocks.at(24 * beat)), 4) << "beat " << beat;
}

// The song has a tick in the middle of each beat, so that it is told from the click.
TEST_F(Rig, aSongHasTheTimeOfClickAndClockHoweverItBegins)
{
    Synth synth(server.name());
    addOutsideInstrument(portNamed("Synth"), 1);
    ASSERT_TRUE(eventually(
        [&] { return server.areConnected("Corvina", "Synth:in") && server.areConnected("Synth:ear", "Corvina"); }));
    const TemporaryFolder folder;
    const auto file = (folder.path() / "song.wav").string();
    constexpr int64_t beat = 11520;  // 250 a minute
    // One beat of sound, repeated: 5760 frames of silence, a tick of 100, then 5660 of silence,
    // which makes 11520. The tick is far louder than the limit in hear(), and the silence far
    // longer than its 1000 frames, so each tick counts once.
    outputOf("sox -r 48000 -n -b 16 -c 2 " + file + " synth 100s square 1000 gain -3 pad " + std::to_string(beat / 2)
        + "s " + std::to_string(beat / 2 - 100) + "s repeat 400");
    patch->engineNode()->setHasTempo(true);
    patch->engineNode()->setTempo(250);
    ASSERT_TRUE(eventually([&] { return configuration().tempo() == 250; }));
    const auto track = concert->mixerModel()->createChannelWithType(WsChannelType::Instrument);
    patch->addChannelInteractively(track, false);
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto project = concert->pelionDocument();
    ASSERT_EQ(PnPlugInLoadFile(project, track->instID(), 0, file), 0);
    // Sets a parameter of the playback plug-in in the first slot.
    const auto set = [&](int32_t control, int32_t value) {
        PnStripSetParam(project, track->instID(), 0, control, value);
    };
    set(LoopPlugIn::Sync, 1);
    set(LoopPlugIn::Metronome, 1);

    // Checks from now on that click, song and clock agree: sounds come every half beat, and one of
    // them falls on a clock. It can be called again after each way of starting, because it looks
    // only at sounds that are new.
    const auto expectOneTime = [&](const char* when) {
        const size_t from = synth.framesOf(0).size();
        ASSERT_TRUE(eventually([&] { return synth.framesOf(0).size() >= from + 16; })) << when;
        const auto clocks = synth.framesOf(midi::Clock);
        const auto sounds = synth.framesOf(0);
        // The click and the tick of the song alternate. The first ones may come from before.
        for (size_t i = from + 3; i + 1 < sounds.size(); ++i)
            EXPECT_NEAR(double(sounds[i + 1] - sounds[i]), double(beat) / 2, 2) << when << ", " << i - from;
        // The search starts 100 frames early, so that a clock just before the sound is found, but
        // not the one 480 frames earlier. It does not matter whether this sound is a click or a
        // tick: half a beat is 5760 frames, which is 12 clocks.
        const auto clock = std::ranges::lower_bound(clocks, sounds[from + 8] - 100);
        ASSERT_NE(clock, clocks.end());
        EXPECT_NEAR(double(*clock), double(sounds[from + 8]), 4) << when;
    };
    set(LoopPlugIn::Play, 1);
    expectOneTime("started");
    // The file begins with half a beat of silence, so the first sound can only be the click.
    EXPECT_EQ(synth.framesOf(0).front(), synth.framesOf(midi::Start).at(0) + 1);
    EXPECT_EQ(synth.framesOf(midi::Clock).front(), synth.framesOf(midi::Start).at(0));
    // Nobody has started the transport here. The song did, as its Sync is on, and it stops it
    // again below.
    EXPECT_TRUE(concert->sequencerIsPlaying());
    set(LoopPlugIn::Play, 0);
    EXPECT_TRUE(eventually([&] { return !concert->sequencerIsPlaying(); }));
    set(LoopPlugIn::Play, 1);
    expectOneTime("started again");
    concert->stopPlaying(0);
    expectOneTime("started by a button that ends all other songs");
    set(LoopPlugIn::ReturnToStart, 1);
    expectOneTime("sent back");
    set(LoopPlugIn::Play, 0);
    // The song had switched the click on and has to switch it off when it ends.
    EXPECT_TRUE(eventually([&] { return !UserSettings::standard().boolForKey("metronomeEnabled"); }));

    const auto button = addMapping(*patch, addScreenControl(*concert, 20),
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(track, 0, LoopPlugIn::Play));
    // The value that the patch gives to Play when it is entered.
    button->setSavedValue(1);
    const auto source = PnPlugInDataSource(project, track->instID(), 0, KxDSPDataSourceType::Waveform);
    const auto place = [&] { return dynamic_cast<KxDSPWaveformDataSource&>(*source).currentPlaybackPosition(); };
    // The song is stopped but still stands far from its beginning, or the last check would prove
    // nothing.
    EXPECT_GT(place(), 1.5);
    // Leaving the patch and coming back makes it restore its values, and so starts the song.
    concert->setCurrentNode(concert->concert());
    ASSERT_TRUE(eventually([&] { return concert->currentNode() == concert->concert(); }));
    concert->setCurrentNode(patch);
    ASSERT_TRUE(eventually([&] { return PnStripGetParam(project, track->instID(), 0, LoopPlugIn::Play) == 1; }));
    EXPECT_TRUE(eventually([&] { return place() < 1; })) << "it begins with its patch at its beginning";
}

TEST_F(Rig, aSongPlaysOnWhenItsPatchComesBackUntilStop)
{
    const TemporaryFolder folder;
    const auto file = (folder.path() / "song.wav").string();
    // A steady tone with no beat. It is long enough that the song cannot end during the test.
    outputOf("sox -n " + file + " synth 300 sine 440 gain -20");
    const auto track = concert->mixerModel()->createChannelWithType(WsChannelType::Instrument);
    patch->addChannelInteractively(track, false);
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto project = concert->pelionDocument();
    ASSERT_EQ(PnPlugInLoadFile(project, track->instID(), 0, file), 0);
    // The saved value is off, the opposite of the test before: coming back to the patch must not
    // switch off a song that plays.
    addMapping(*patch, addScreenControl(*concert, 20),
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(track, 0, LoopPlugIn::Play))
        ->setSavedValue(0);
    patch->setMappingAtIndexForPluginIdentity(  // its waveform has no value to restore
        WsLooperDataMapping::mappingWithChannelSlot(track, 0), 0, addScreenControl(*concert, 60));
    const auto isOn = [&] { return PnStripGetParam(project, track->instID(), 0, LoopPlugIn::Play) == 1; };
    const auto source = PnPlugInDataSource(project, track->instID(), 0, KxDSPDataSourceType::Waveform);
    const auto place = [&] { return dynamic_cast<KxDSPWaveformDataSource&>(*source).currentPlaybackPosition(); };
    const auto choose = [&](const std::shared_ptr<WsAbstractNode>& node) {
        concert->setCurrentNode(node);
        return eventually([&] { return concert->currentNode() == node; });
    };

    // Starts the song in the strip itself, so the value saved above remains off.
    PnStripSetParam(project, track->instID(), 0, LoopPlugIn::Play, 1);
    EXPECT_TRUE(eventually([&] { return place() > 0.5; }));
    // The order matters: first away from the patch, then back.
    ASSERT_TRUE(choose(concert->concert()) && choose(patch));
    const auto before = place();
    EXPECT_GT(before, 0.5);
    // The place has to move on, since a song that was halted would keep its place as well.
    EXPECT_TRUE(eventually([&] { return place() > before + 0.5; }));
    EXPECT_TRUE(isOn());

    ASSERT_TRUE(choose(concert->concert()));
    EXPECT_FALSE(concert->sequencerIsPlaying()) << "the song has no Sync";
    EXPECT_TRUE(concert->canStopPlaying());
    // Play/Stop has to show and end the song although the transport rests, so its value is 1
    // without sequencerIsPlaying().
    const auto button =
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(WsAction::PlayStop), {}, concert);
    EXPECT_EQ(button->longValue(), 1) << "its press is to stop the song";
    // With a song playing, this ends the song instead of starting the transport.
    concert->sequencerToggleStartStop();
    EXPECT_FALSE(isOn());
    EXPECT_EQ(button->longValue(), 0);
    EXPECT_FALSE(concert->canStopPlaying()) << "Stop does not start the transport";
    // Stop leaves the song where it is. Only the return to its patch sends it to the beginning.
    EXPECT_GT(place(), 0.5);
    ASSERT_TRUE(choose(patch));
    EXPECT_TRUE(eventually([&] { return place() < 0.1; })) << "its next Play begins at its beginning";
    EXPECT_FALSE(isOn());
}

TEST_F(Rig, anOutsideInstrumentStopsAndGoesOnWithTheTransportWhileNodesChange)
{
    Synth synth(server.name());
    addOutsideInstrument(portNamed("Synth"), 1);
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Synth:in"); }));
    // Waits for exactly this number, so a message that comes twice is not taken for one.
    const auto gets = [&](uint8_t status, size_t count) {
        return eventually([&] { return synth.framesOf(status).size() == count; });
    };
    // The clock has ended when 600 ms bring no new one. At the tempo 10 below, a beat takes 6 s
    // and a clock 250 ms, so a running clock would have come twice in that time.
    const auto clockEnds = [&] {
        return eventually([&] {
            const size_t clocks = synth.framesOf(midi::Clock).size();
            return !within(600ms, [&] { return synth.framesOf(midi::Clock).size() > clocks; });
        });
    };
    configuration().setTempo(10);
    concert->sequencerStartWithRewind(true);
    ASSERT_TRUE(gets(midi::Start, 1));
    // The instrument's patch is away while the transport runs on, so going back must bring
    // Continue, not a second Start.
    concert->switchToLayoutProxyNode();
    ASSERT_TRUE(gets(midi::Stop, 1));
    concert->restoreNode();
    ASSERT_TRUE(gets(midi::Continue, 1));

    concert->setCurrentNode(concert->concert());
    ASSERT_TRUE(clockEnds());
    concert->sequencerStop();
    ASSERT_TRUE(gets(midi::Stop, 2)) << "its patch has been left";

    concert->sequencerStartWithRewind(true);
    // Waits until the song position has moved, so that the patch really comes after the start and
    // not with it.
    ASSERT_TRUE(eventually([&] { return PnSong_SPL(concert->pelionDocument()) > 0; }));
    concert->setCurrentNode(patch);
    ASSERT_TRUE(gets(midi::Start, 2)) << "its patch comes just after the start";
}

TEST_F(Rig, anOutsideInstrumentIsInTimeAgainWhenItsPatchComesBack)
{
    Synth synth(server.name());
    addOutsideInstrument(portNamed("Synth"), 1);
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Synth:in"); }));
    configuration().setTempo(250);
    concert->sequencerStartWithRewind(true);
    const auto clocksReach = [&](size_t count) {
        return eventually([&] { return synth.framesOf(midi::Clock).size() >= count; });
    };
    ASSERT_TRUE(clocksReach(30));
    concert->setCurrentNode(concert->concert());
    size_t before = 0;
    // At 250 beats a minute a clock comes every 10 ms, so 300 ms without one are its end. `before`
    // is then the number of clocks up to the gap, and the index of the first one after it.
    ASSERT_TRUE(eventually([&] {
        before = synth.framesOf(midi::Clock).size();
        return !within(300ms, [&] { return synth.framesOf(midi::Clock).size() > before; });
    }));
    concert->setCurrentNode(patch);
    ASSERT_TRUE(clocksReach(before + 10));
    const auto clocks = synth.framesOf(midi::Clock);
    // Four beats of 24 clocks are 96 clocks, or 46080 frames.
    constexpr double framesPerBar = 480 * 96;
    // The length of the gap in bars, less the 480 frames that lie between any two clocks. With one
    // bar left out, the two are 46560 frames apart, which gives 1.
    const double missing = double(clocks[before] - clocks[before - 1] - 480) / framesPerBar;
    // Rules out 0, which would be a whole number as well and would mean that there was no gap.
    EXPECT_GT(missing, 0.5);
    // An instrument finds its bar by counting clocks, so it is in time only if whole bars are
    // missing. The tolerance is about 46 frames.
    EXPECT_NEAR(missing, std::round(missing), 0.001);
    // After the gap the clocks come evenly again, with none hurried to catch up.
    EXPECT_NEAR(double(clocks[before + 9] - clocks[before]), 9 * 480, 4);
    concert->sequencerStop();
}

TEST_F(Rig, anOutsideClockSetsTheTempoAndRunsTheTransport)
{
    concert->corvinaEngine()->concertNode()->setFollowMIDITempo(true);
    // An odd tempo, which no default is likely to have.
    const auto clock = server.launch("jack_midi_clock -b 97.3 -B -d 0");
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "jack_midi_clock"); }));
    // Play comes twice, so that starting again after a stop is covered, too.
    for (const auto& [command, plays] : {std::pair {"play", true}, {"stop", false}, {"play", true}}) {
        server.run(std::string("echo ") + command + " | jack_transport");
        // The transport of the server runs ours. The name is captured by a copy of its own, as not
        // every compiler lets a lambda capture a structured binding.
        EXPECT_TRUE(eventually([&, plays = plays] { return configuration().isPlaying() == plays; })) << command;
        // This is checked after "stop", too: the tempo has to stay when the transport rests.
        EXPECT_TRUE(eventually([&] { return std::abs(configuration().tempo() - 97.3) < 0.1; }))
            << configuration().tempo();
    }
}

TEST_F(Rig, aCableFromOutToInIsCutOffWhileTheClockGoesOn)
{
    Synth synth(server.name());
    TimedDesk desk(server.name());
    addOutsideInstrument(portNamed("Synth"), 1);
    ASSERT_TRUE(isSynthConnected());
    int loops = 0;
    const auto observation =
        NotificationCenter::defaultCenter().addObserver(MIDILoopDetectedNotification, [&] { ++loops; });
    // Answers the question that the program asks about the loop, so it has to live until the loop
    // has been found.
    const AlertAnswer answer("Keep offline");
    concert->sequencerStartWithRewind(true);
    synth.echoes = true;
    // The echo closes the circle: what the keyboard sends goes out to the synth and comes in again
    // from the cable. Two different values are sent with each try until the loop is noticed.
    ASSERT_TRUE(eventually([&] { return loops > 0; }, [&] { desk.play({{0, {0xB0, 1, 5}}, {1, {0xB0, 1, 6}}}); }));
    synth.echoes = false;
    // Only now, with the echo off, is the panic measured, with the strips 50 to 249.
    for (int32_t strip = 50; strip < 250; ++strip)
        PnStripCreate(concert->pelionDocument(), kPnInstStrip, strip);
    reportTime("A panic with 200 strips",
        timeOf([&] { concert->panicWithExternalInstrumentsAllNotesOff(false, false); }), 50ms);
    // More than one beat of new clocks must follow, which shows that neither the loop nor the
    // panic has ended the clock.
    const size_t clocks = synth.framesOf(midi::Clock).size();
    EXPECT_TRUE(eventually([&] { return synth.framesOf(midi::Clock).size() > clocks + 24; }));
    // However many messages went round, the user is told once.
    EXPECT_EQ(loops, 1);
}

// A single short key goes round at a rate that a keyboard may have, too.
TEST_F(Rig, aPanicEndsTheNoteThatACableSendsRoundAndRound)
{
    Synth synth(server.name());
    TimedDesk desk(server.name());
    addOutsideInstrument(portNamed("Synth"), 1);
    ASSERT_TRUE(isSynthConnected());
    std::vector<WsMIDIPortReference> loops;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        MIDILoopDetectedNotification, [&](const MIDILoop& loop) { loops.push_back(loop.port); });
    const AlertAnswer answer("Keep offline");
    const auto numNotes = [&] { return synth.framesOf(midi::NoteOn).size(); };
    synth.echoes = true;
    // The second function strikes the key only as long as no note has come. More than 20 notes
    // from one key then mean that it goes round.
    ASSERT_TRUE(eventually([&] { return numNotes() > 20; },
        [&] {
            if (numNotes() > 0)
                return;
            desk.play({{0, {0x90, 60, 100}}, {10, {0x80, 60, 64}}});
            // The same key once more would look as if the keyboard sent back what goes round.
            (void)staysTrue([&] { return numNotes() == 0; });
        }));
    // The panic is what finds this loop, since the rate alone does not give it away.
    concert->panicWithExternalInstrumentsAllNotesOff(false, false);
    EXPECT_TRUE(eventually([&] { return !loops.empty(); }));
    // Only the cable is named, and once. The keyboard, which began the note, has to stay usable.
    EXPECT_EQ(loops, std::vector {portNamed("Cable", true)});
    const auto after = numNotes();
    // One note may still be on its way when they are counted.
    EXPECT_TRUE(staysTrue([&] { return numNotes() <= after + 1; }));
}

// The machine has slept in the middle of a song, and a key may have come up meanwhile.
TEST_F(Rig, wakingEndsWhatIsHeldAndLetsTheClockGoOn)
{
    Synth synth(server.name());
    TimedDesk desk(server.name());
    addOutsideInstrument(portNamed("Synth"), 1);
    ASSERT_TRUE(eventually(
        [&] { return server.areConnected("Corvina", "Synth:in") && server.areConnected("Corvina", "Keys:out"); }));
    concert->sequencerStartWithRewind(true);
    const auto& parts = concert->corvinaEngine()->partPlayer();
    // So seldom that none is still on its way after a quarter note.
    ASSERT_TRUE(eventually([&] {
        desk.play({{0, {0x90, 60, 100}}});
        // Both ends have to have the note: the engine as held, and the synth as received.
        return within(1s, [&] { return parts.isHolding() && !synth.framesOf(midi::NoteOn).empty(); });
    }));
    // The tries above may already have ended notes, so only those after this count.
    const size_t ends = synth.framesOf(midi::NoteOff).size();
    ASSERT_TRUE(eventually([&] { return synth.framesOf(midi::Clock).size() > 24; }));

    // Has to do two things that seem to conflict: end all held notes, and leave the transport
    // alone.
    delegate.didAwakeFromSleep();
    EXPECT_TRUE(eventually([&] { return !parts.isHolding(); }));
    EXPECT_TRUE(eventually([&] { return synth.framesOf(midi::NoteOff).size() > ends; }));
    EXPECT_TRUE(concert->sequencerIsPlaying());
    const size_t clocks = synth.framesOf(midi::Clock).size();
    EXPECT_TRUE(eventually([&] { return synth.framesOf(midi::Clock).size() > clocks + 24; }));
    // The synth must not notice the waking in its transport: no Stop, and no second Start that
    // would send it to the beginning.
    EXPECT_EQ(synth.framesOf(midi::Start).size(), 1);
    EXPECT_TRUE(synth.framesOf(midi::Stop).empty());
}
