// Sound from other JACK clients passes through a concert, before and after that is saved and opened again.
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cmath>
#include <numbers>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsCorvinaConfiguration.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Engine/Player.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/jack/JackClient.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using enum WsChannelType;

// A microphone that hears the loudspeakers. These cannot get louder than half of its full scale.
class Room : public JackPart {
public:
    // The two connections close a loop: the program's first output comes in here, and what play()
    // makes of it goes to the program's first input. The room joins the client last, when the
    // ports that play() reads exist.
    explicit Room(const std::string& server)
        : m_client("Room", server),
          m_heard(m_client.addPort("in", JackPortKind::AudioInput, {"Corvina:out 1"})),
          m_microphone(m_client.addPort("out", JackPortKind::AudioOutput, {"Corvina:in 1"}))
    {
        m_client.add(*this);
    }
    // The client must stop calling play() before the ports and the filter's memory are destroyed.
    ~Room() override { m_client.remove(*this); }

    // From loudspeaker to microphone, for the room's loudest tone.
    std::atomic<double> gain = 0;

private:
    void play(const JackCycle& cycle) override
    {
        // A narrow band-pass filter around 830 Hz, for a rate of 48000 frames a second. A steady
        // tone at its centre passes with a gain of 1, others come out weaker, so the loop howls at
        // this pitch.
        constexpr double angle = 2 * std::numbers::pi * 830 / 48000, width = 0.018;
        const auto* from = static_cast<const float*>(m_heard->buffer());
        auto* to = static_cast<float*>(m_microphone->buffer());
        for (uint32_t i = 0; from && to && i < cycle.frames; ++i) {
            // The limit is applied before the filter. With a gain of 3, a sample of 0.1 becomes
            // 0.3, but one of 0.3 would become 0.9 and is held at 0.5.
            const double in = std::clamp(gain * from[i], -0.5, 0.5);
            const double out =
                (width * (in - m_in[1]) + 2 * std::cos(angle) * m_out[0] - (1 - width) * m_out[1]) / (1 + width);
            // Index 0 holds the value of the last frame and index 1 that of the one before. Both
            // shifts must follow the calculation above, which still needs the old values.
            m_in[1] = std::exchange(m_in[0], in);
            m_out[1] = std::exchange(m_out[0], out);
            // The small click gives the loop something to grow from. It goes to the port only, not
            // into the filter's memory, and so returns only by way of the program.
            to[i] = float(out) + (i % 100 == 0 ? 0.001F : 0);  // it is never quite silent
        }
    }

    // The client stands before the ports because they are made from it in the constructor.
    JackClient m_client;
    const std::shared_ptr<JackPort> m_heard, m_microphone;
    std::array<double, 2> m_in {}, m_out {};
};

// Runs the whole program against a JACK server of its own, with a temporary home folder. The
// helpers work on the current document and its current patch, and sound is measured outside the
// program by recording from JACK ports.
class OutsideSound : public testing::Test {
protected:
    OutsideSound()
    {
        registerClasses();
        installEngineServices();
        launchWithNewPatch();
    }

    void launch(const QStringList& files)
    {
        // The delegate refers to the documents controller, so it has to go before emplace()
        // destroys the former controller.
        delegate.reset();
        documents.emplace();
        delegate.emplace(*documents).launch(files);
    }
    void launchWithNewPatch()
    {
        launch({});
        chooseTemplate(*documents);
        const auto patch = WsPatch::patchWithNameAndDocument("Outside", &document());
        document().concert()->addPatch(patch);
        document().setCurrentNode(patch);
    }
    void saveAndStartAgain()
    {
        // References to channels taken before this call belong to the former document, so tests
        // reach the opened ones with channel(). A failed assertion here leaves only this helper,
        // and the test goes on.
        const auto path = QString::fromStdString(folder.path() / "Live.concert");
        ASSERT_TRUE(document().saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveAs));
        launch({path});
        EXPECT_TRUE(document().mixerModel()->debugAuditSignalFlow());
    }
    WsDocument& document() { return *documents->currentDocument(); }
    WsAbstractChannel& channel(int index = 0) { return *document().currentNode()->channels().at(index); }
    WsAbstractChannel& add(WsChannelType type)
    {
        const auto added = document().mixerModel()->createChannelWithType(type);
        added->setShouldCreateSignalFlowAuxes(true);
        document().currentNode()->addChannelInteractively(added, true);
        // The reference outlives the local pointer, so it relies on the node to hold the channel.
        return *added;
    }
    // The program's first input has a port once a channel listens there.
    void plugIn(const std::string& port)
    {
        EXPECT_TRUE(eventually([&] {
            // Whether it worked is read from the list of connections, not from the answer of
            // jack_connect, so each try can simply repeat the command.
            server.run("jack_connect " + port + " 'Corvina:in 1' 2>&1");
            return server.run("jack_lsp -c 'Corvina:in 1'").find(port) != std::string::npos;
        }));
    }
    // The peaks of the last half of a second, in dB.
    std::pair<double, double> record(const std::string& ports = "'Corvina:out 1' 'Corvina:out 2'")
    {
        const auto file = folder.path() / "heard.wav";
        // One second is recorded, and the first half is trimmed away below. Naming a mono port
        // twice gives the same level on both sides. The file is overwritten by each call and stays
        // there for a caller that wants to examine it further.
        auto recorder = server.launch("jack_rec -B 262144 -d 1 -b 16 -f " + file.string() + ' ' + ports);
        EXPECT_TRUE(eventually([&] { return !recorder.isRunning(); }));
        const auto level = [&](int side) {
            // The floor of 1e-5 keeps the logarithm finite for digital silence: 20 * log10(1e-5) =
            // -100 dB, which is the constant silent.
            return 20 * std::log10(std::max(measureSound(file, side, "trim 0.5").peak, 1e-5));
        };
        return {level(1), level(2)};
    }
    void expectLevels(double left, double right, const char* what)
    {
        constexpr double tolerance = 0.1;
        std::pair<double, double> heard;
        // On a busy machine, the engine takes a while to follow, or a recording has gaps.
        (void)eventually([&] {
            // Keeps the last measurement, so that a failure below reports what was really heard
            // and not just that time ran out.
            heard = record();
            return std::abs(heard.first - left) < tolerance && std::abs(heard.second - right) < tolerance;
        });
        EXPECT_NEAR(heard.first, left, tolerance) << what;
        EXPECT_NEAR(heard.second, right, tolerance) << what;
    }
    static WsMIDIPortReference destination(const QString& name)
    {
        WsMIDIPortReference port;
        EXPECT_TRUE(eventually([&] {
            for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot) {
                // Ports appear some time after their client is launched, hence the repeated
                // search. On success the loop stops at once, so port still holds the match.
                if (WsMIDIPortDisplayName(port).startsWith(name) && !WsMIDIPortIsOffline(port))
                    return true;
            }
            return false;
        }));
        return port;
    }
    // Note 69 is 45 in hexadecimal, the form in which the tests look for it in the monitor's
    // output.
    static void key(uint8_t status) { WsMIDIInjectEvent(WsMIDIPortReference::all(), status, 69, 100); }

    static constexpr double silent = -100;
    // The order of these members is needed. The folder and the server exist before the variables
    // that name them, and both variables are set before a program is launched. Destruction runs
    // the other way: the delegate and the documents go while the server still runs.
    const TemporaryFolder folder;
    const EnvironmentVariable home {"HOME", folder.path()};  // elsewhere, a message tells that the folder is temporary
    JackServer server;
    const EnvironmentVariable defaultServer {"JACK_DEFAULT_SERVER", server.name()};
    std::optional<WsDocumentController> documents;
    std::optional<WsAppDelegate> delegate;
};

TEST_F(OutsideSound, anInputIsSentBeforeTheFaderBehindItAndBehindThePan)
{
    const auto sine = server.launch("jack_simple_client sine");
    auto& voice = add(Audio);
    voice.setNumChannels(1);
    voice.setInputIndexIsBus(0, false);
    plugIn("sine:output1");
    // The source is recorded directly, so what follows is measured against its real level and not
    // an assumed one.
    const double level = record("sine:output1 sine:output1").first;
    ASSERT_GT(level, -20);
    expectLevels(level, level, "straight through");

    // Without an output of its own, the strip is heard only through its send to the first bus, so
    // the three send modes can be told apart.
    voice.setOutputIndexIsBus(-1, false);
    // The volume has 24 fractional bits. The send at 90 leaves the level unchanged, as the mode
    // before the fader shows, and half of that, 45, gives a quarter of the amplitude: 20 *
    // log10(0.25) = -12.04 dB.
    voice.setLongVolume(45 << 24);
    // Fully left. It shows only in the last mode, where the right side falls silent; the send
    // behind the fader alone still reaches both sides equally.
    voice.setIntPan(-64);
    voice.setSendOutputIndexForSlot(0, 0);
    voice.setSendVolumeForSlot(90.0F / 127, 0);
    expectLevels(level - 12.04, level - 12.04, "behind the fader");
    voice.setSendModeForSlot(SendMode::Pre, 0);
    expectLevels(level, level, "before the fader");
    voice.setSendModeForSlot(SendMode::PostPan, 0);
    expectLevels(level - 12.04, silent, "behind the pan");

    // An input and an output that the device does not have, and an instrument with an aux.
    auto& missing = add(Audio);
    missing.setInputIndexIsBus(20, false);
    missing.setOutputIndexIsBus(30, false);
    auto& drums = add(Instrument);
    for (const auto& offered : drums.sortedPlugInsFromSlot(0)) {
        // Tries the offered plug-ins in turn until one of them makes the strip a multi-output
        // instrument.
        if (offered->configuration() >= 0 && !drums.multiOutputInstrument())
            drums.setCurrentPlugInForSlot(offered, 0);
    }
    // Output pairs count from 0, so pair 2 covers outputs 2 * 2 + 1 = 5 and 6, the "5-6" expected
    // after opening again.
    EXPECT_TRUE(add(Aux).setSourceInstrument(drums.multiOutputInstrument(), 2));
    {
        // Opening the concert again must raise exactly one message, which is answered here so that
        // the launch can go on. The name hides the channel above, which belongs to the former
        // document from then on.
        const AlertAnswer missing("OK");
        saveAndStartAgain();
        ASSERT_EQ(missing.messages().size(), 1);
    }
    plugIn("sine:output1");
    expectLevels(level - 12.04, silent, "opened again");
    EXPECT_EQ(channel(1).getInputIndex()->index, 20);
    EXPECT_EQ(channel(1).getOutputIndex()->index, 30);
    EXPECT_EQ(channel(2).usedMultiOutputMask(), QList {2});
    EXPECT_EQ(channel(3).sourceName().right(3), "5-6");
    EXPECT_EQ(channel(3).groupingPart(), WsGroupingPart::Last);
    // The three auxes are that of the first bus, that of the drums, and the one which this send to
    // the second bus calls for.
    channel().setSendOutputIndexForSlot(1, 1);
    EXPECT_EQ(document().mixerModel()->auxChannels().size(), 3) << "an unused bus still gets its aux";
}

TEST_F(OutsideSound, whatAnEffectOutsideReturnsIsHeardOnceHoweverManyPatchesUseIt)
{
    constexpr int input = 4;
    uint8_t key = 60;
    const auto sine = server.launch("jack_simple_client sine");
    const auto first = document().currentNode();
    const auto second = WsPatch::patchWithNameAndDocument("Second", &document());
    document().concert()->addPatch(second);
    for (const std::shared_ptr<WsAbstractNode>& patch : {first, std::shared_ptr<WsAbstractNode>(second)}) {
        document().setCurrentNode(patch);
        auto& piano = add(Instrument);
        ASSERT_TRUE(piano.setCurrentPlugInIndexForSlot(pelion_tests::plugIn("SAM1"), 0));
        ASSERT_TRUE(piano.setCurrentPlugInIndexForSlot(pelion_tests::plugIn("_IO_"), 1));
        PnStripSetParam(document().pelionDocument(), piano.instID(), 1, input, 1);
    }
    plugIn("sine:output1");
    const double level = record("sine:output1 sine:output1").first;
    for (const auto& patch : {first, std::shared_ptr<WsAbstractNode>(second), first}) {
        document().setCurrentNode(patch);
        // Each patch gets a new key, and none is released, so the patches left behind still have
        // notes to sound while the next one is measured.
        WsMIDIInjectEvent(WsMIDIPortReference::all(), 0x90, key++, 100);  // all are held
        // If two patches returned the same input at once, the amplitude would double and the level
        // rise by 6.02 dB, far beyond the tolerance.
        expectLevels(level, silent, "one return");
    }
    document().setCurrentNode(second);
    second->channels().first()->setPlugInBypassedForSlot(true, 1);
    // With its effect bypassed and its fader down, the current patch cannot be the source of what
    // is still heard.
    second->channels().first()->setLongVolume(0);
    expectLevels(level, silent, "that of the former patch, as this one does not use the effect now");
}

TEST_F(OutsideSound, anExternalInstrumentGetsItsNotesAndIsHeardThroughItsStrip)
{
    const auto synthesizer = server.launch("jack_midisine");
    // Line buffering makes each message readable while the monitor is still running.
    const auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    auto& heard = add(ExternalInstrument);
    heard.setMIDIOutputPort(destination("midisine"));
    heard.setMIDIOutputChannel(1);
    heard.setNumChannels(1);
    heard.setInputIndexIsBus(0, false);
    heard.setLongVolume(45 << 24);
    auto& watched = add(ExternalInstrument);
    watched.setMIDIOutputPort(destination("Monitor"));
    watched.setMIDIOutputChannel(5);

    for (const bool isOpenedAgain : {false, true}) {
        if (isOpenedAgain)
            saveAndStartAgain();
        plugIn("midisine:audio_out");
        // The ports are connected, and the keyboard's parts built, a little later.
        size_t known = monitor.output().size();
        // Searches only what was printed after known, so messages from before the concert was
        // opened again do not count.
        const auto hasGot = [&](const char* message) {
            return monitor.output().find(message, known) != std::string::npos;
        };
        // 94 is a note-on for channel 5, as channels count from 0 in the status byte: 0x90 + 4.
        // The meter of the first strip tells that the synthesizer sounds as well, so one key has
        // reached both strips.
        const auto hasArrived = [&] { return hasGot(": 94 45") && channel().levelAtIndex(0) > 0.01; };
        const auto playsOnChannel5 = [&] {
            key(midi::NoteOn);
            if (within(std::chrono::seconds(2), hasArrived))
                return true;
            // The synthesizer takes only one message for each frame.
            key(midi::NoteOff);
            // Waits for the sound to fade, as a meter still up from this try would make the next
            // one succeed too early.
            within(std::chrono::seconds(2), [&] { return channel().levelAtIndex(0) < 0.01; });
            return false;
        };
        EXPECT_TRUE(eventually(playsOnChannel5)) << monitor.output();
        const double level = record("midisine:audio_out midisine:audio_out").first;
        EXPECT_GT(level, -20);
        expectLevels(level - 12.04, level - 12.04, "through its strip");
        // Failed tries above may have printed note-offs already. Moving the mark makes the test
        // wait for the one sent next.
        known = monitor.output().size();
        key(midi::NoteOff);
        EXPECT_TRUE(eventually([&] { return hasGot(": 84 45"); }));
    }
}

TEST_F(OutsideSound, anExternalInstrumentIsHeardInTheNextPatchesUntilItsKeysAndPedalAreLetGo)
{
    // With a short fade, sound that lasts for seconds after the change of patch must come from the
    // held key or pedal and not from fading out.
    UserSettings::standard().setValue(0.1, "fadeOutInactivePatches");
    const auto sine = server.launch("jack_simple_client sine");
    const auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    const auto patch = document().currentNode();
    const auto next = WsPatch::patchWithNameAndDocument("Next", &document());
    document().concert()->addPatch(next);
    auto& heard = add(ExternalInstrument);
    heard.setMIDIOutputPort(destination("Monitor"));
    heard.setMIDIOutputChannel(1);
    heard.setNumChannels(1);
    heard.setInputIndexIsBus(0, false);
    plugIn("sine:output1");

    const auto isSilent = [&] { return heard.levelAtIndex(0) < 0.05; };  // its meter falls slowly
    const auto pedal = [](uint8_t value) {
        WsMIDIInjectEvent(WsMIDIPortReference::all(), midi::ControlChange, midi::Sustain, value);
    };
    const auto hasGot = [&](const char* message) {
        return eventually([&] { return monitor.output().find(message) != std::string::npos; });
    };
    // In the second round the key is released before the patch changes, so that the pedal alone
    // holds the sound.
    for (const bool isHeldByPedal : {false, true}) {
        document().setCurrentNode(patch);
        EXPECT_TRUE(eventually([&] { return !isSilent(); }));
        if (isHeldByPedal)
            pedal(127);
        key(midi::NoteOn);
        // The change of patch must wait until the hold has gone through the strip. The pedal shows
        // as controller 40 hexadecimal, which is 64, with the value 7f, which is 127. The two
        // rounds look for different messages, so the whole output can be searched.
        EXPECT_TRUE(hasGot(isHeldByPedal ? ": b0 40 7f" : ": 90 45"));
        if (isHeldByPedal)
            key(midi::NoteOff);
        document().setCurrentNode(next);
        EXPECT_FALSE(within(std::chrono::seconds(3), isSilent)) << isHeldByPedal;
        isHeldByPedal ? pedal(0) : key(midi::NoteOff);
        EXPECT_TRUE(eventually(isSilent)) << isHeldByPedal;
    }
}

TEST_F(OutsideSound, aStripFromItsFileSoundsAsItDidWhenItWasSaved)
{
    const auto file = QString::fromStdString(folder.path() / "Lead.cst");
    // Gives the peaks of both sides and the pitch of one held note. The key is struck until the
    // strip is heard, as its instrument may not be ready at first. These strikes are then let go
    // and have to fade, or they would add to the level that is measured.
    const auto listen = [&](WsAbstractChannel& strip) {
        const auto isHeard = [&] { return strip.levelAtIndex(0) > 0.001; };
        EXPECT_TRUE(eventually([&] {
            key(midi::NoteOn);
            return within(std::chrono::seconds(1), isHeard);
        }));
        // From here on one note alone.
        key(midi::NoteOff);
        EXPECT_TRUE(eventually([&] { return !isHeard(); }));
        key(midi::NoteOn);
        EXPECT_TRUE(eventually(isHeard));
        const auto levels = record();
        // Reads the file that record() has just left. Each line has a time and a pitch; one near
        // the end is taken, the part behind the space is the pitch, and it is rounded to whole
        // hertz so that it can be compared exactly.
        const auto pitch = outputOf("aubiopitch -i " + (folder.path() / "heard.wav").string() + " | tail -n 20 | head -n 1");
        key(midi::NoteOff);
        return std::tuple(levels.first, levels.second, std::round(std::atof(pitch.substr(pitch.find(' ')).c_str())));
    };
    auto& lead = add(Instrument);
    // The loop does not stop at a match, so the last suitable sampler offered is the one that
    // stays.
    for (const auto& offered : lead.sortedPlugInsFromSlot(0)) {
        if (offered->isSampler() && offered->configuration() < 0)
            lead.setCurrentPlugInForSlot(offered, 0);
    }
    for (const auto& offered : lead.sortedPlugInsFromSlot(1)) {
        if (offered->menuName() == "Gainer")
            lead.setCurrentPlugInForSlot(offered, 1);
    }
    // The effect's parameter, the fader and the pan all shape the recorded levels, so the
    // comparison at the end covers them together. The pan also makes the two sides differ, which
    // would reveal swapped ones.
    PnStripSetParam(document().pelionDocument(), lead.instID(), 1, 1, 96 - 7);
    lead.setLongVolume(70 << 24);
    lead.setIntPan(-20);
    const auto before = listen(lead);
    ASSERT_EQ(lead.saveChannelStripToFile(file), std::nullopt);

    // This starts the program with a new concert, so lead must not be used from here on. The strip
    // can come only from the file.
    launchWithNewPatch();
    auto& other = add(Instrument);
    ASSERT_TRUE(other.loadChannelStripWithContentsOfFileRestoreInputMonitoring(file, false));
    const auto after = listen(other);
    EXPECT_NEAR(std::get<0>(after), std::get<0>(before), 0.1);
    EXPECT_NEAR(std::get<1>(after), std::get<1>(before), 0.1);
    EXPECT_EQ(std::get<2>(after), std::get<2>(before));
}

TEST_F(OutsideSound, theTunerNamesWhatIsPlayedWhileNobodyHearsIt)
{
    Player player(server.name());
    auto& guitar = add(Audio);
    guitar.setNumChannels(1);
    guitar.setInputIndexIsBus(0, false);
    guitar.setBypassingInput(true);
    auto& mixer = *document().mixerModel();
    EXPECT_EQ(mixer.getTunerNoteCentsOctave(), std::nullopt);
    const auto numChannels = mixer.channels().size();
    // Clears the changes made by adding the guitar, so that the check of isDirty() below speaks of
    // the tuner alone.
    document().updateChangeCount(Document::ChangeKind::Cleared);
    mixer.setTunerEnabledNumChannelsInputIndexInputIsBus(true, 1, 0, false);
    EXPECT_TRUE(document().corvinaEngine()->corvinaConfiguration().isTunerActive());
    plugIn("Player:out");

    struct Tone {
        const char* sound;
        int note;
        int octave;
        double cents;
    };
    // Notes count from 1 for C to 12 for B, and 0 stands for no note, as with noise. Octaves are
    // one lower than in the usual names: 440 Hz, A4, is note 10 in octave 3. For 441 Hz the
    // deviation is 1200 * log2(441 / 440) = 3.9 cents.
    const Tone tones[] {
        {"synth 2 sine 27.5 vol 0.3", 10, -1, 0},
        {"synth 2 sawtooth 82.407 vol 0.3", 5, 1, 0},
        {"synth 2 sine 441 vol 0.3", 10, 3, 3.9},
        {"synth 2 square 1046.5 vol 0.1", 1, 5, 0},
        {"synth 2 sine 1975.53 vol 0.3", 12, 5, 0},
        {"synth 2 whitenoise vol 0.3", 0, 0, 0},
    };
    for (const auto& [sound, note, octave, cents] : tones) {
        player.play(sound);
        EXPECT_TRUE(eventually([&] {
            // There may be no reading yet, or still that of the former tone, so it is asked for
            // again until all three values fit.
            const auto reading = mixer.getTunerNoteCentsOctave();
            return reading && reading->note == note && reading->octave == octave
                && std::abs(reading->cents - cents) < 1;
        })) << sound;
    }
    // An exact comparison is possible because record() cuts off at this very value.
    EXPECT_EQ(record().first, silent);
    player.play("synth 2 sine 440 vol 0.3");
    const auto& stage = *document().mainWindowController()->standardWorkspaceController();
    const auto light = controls::IsAbout({0.235F, 1, 0.996F}, 40);  // of the middle: in tune
    EXPECT_TRUE(eventually([&] { return controls::countPixels(stage.snapshot(), light) > 20; }));
    EXPECT_FALSE(document().isDirty());
    // The tuner listens through a channel of its own, which has no parent and must not appear
    // among the mixer's channels.
    EXPECT_EQ(mixer.channels().size(), numChannels);
    ASSERT_TRUE(mixer.debugTunerChannel());
    EXPECT_EQ(mixer.debugTunerChannel()->parent(), nullptr);
    mixer.setTunerEnabledNumChannelsInputIndexInputIsBus(false, 0, -1, false);
    EXPECT_EQ(mixer.getTunerNoteCentsOctave(), std::nullopt);
    EXPECT_FALSE(document().corvinaEngine()->corvinaConfiguration().isTunerActive());
}

TEST_F(OutsideSound, aWhistleIsReportedOnAProtectedChannel)
{
    Player player(server.name());
    auto& voice = add(Audio);
    voice.setNumChannels(1);
    voice.setInputIndexIsBus(0, false);
    EXPECT_TRUE(voice.isFeedbackPossible());
    voice.setFeedbackProtectionEnabled(true);
    EXPECT_FALSE(voice.isFeedbackPossible());
    plugIn("Player:out");
    int numReports = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::audioDidFeedBackNotification, &document(), [&] { ++numReports; });
    for (const int numChannels : {1, 2}) {  // with two, the other one is silent
        voice.setNumChannels(numChannels);
        // The first whistle swells for three seconds and stays below full scale, the second is
        // loud from the start and driven beyond full scale. Both have to be noticed.
        for (const char* whistle : {"synth 3 sine 1200 fade l 3 vol 0.7", "synth 3 sine 1200 vol 3"}) {
            // Reset before each whistle, so that a report of the former one cannot satisfy the
            // check.
            numReports = 0;
            player.play(whistle);
            EXPECT_TRUE(eventually([&] { return numReports > 0; })) << whistle << ", " << numChannels << " channels";
            EXPECT_TRUE(voice.isFeedbackDetected());
            EXPECT_TRUE(voice.inputChannels().value(0)->isFeedbackDetected());
            player.play("synth 2 sawtooth 220 vol 0.3");
            const auto isQuiet = [&] {
                // The flag is cleared first and must then stay clear while an ordinary tone plays.
                // If a late report sets it again, eventually() repeats the whole step.
                voice.setFeedbackDetected(false);
                EXPECT_FALSE(voice.isFeedbackDetected());
                return staysTrue([&] { return !voice.isFeedbackDetected(); });
            };
            EXPECT_TRUE(eventually(isQuiet)) << "the last of the whistle may still be reported";
        }
    }
}

TEST_F(OutsideSound, aWhistleOfTheMicrophoneIsNotReportedOnTheGuitarBesideIt)
{
    Player player(server.name());
    // Braces evaluate from left to right, so the first strip gets input 0, where the player is
    // plugged in. Input 1 of the second strip stays unconnected.
    const std::array strips {&add(Audio), &add(Audio)};
    for (int input = 0; auto* strip : strips) {
        strip->setNumChannels(1);
        strip->setInputIndexIsBus(input++, false);
        strip->setFeedbackProtectionEnabled(true);
    }
    plugIn("Player:out");
    player.play("synth 3 sine 1200 fade l 3 vol 0.7");
    EXPECT_TRUE(eventually([&] { return strips[0]->isFeedbackDetected(); }));
    EXPECT_FALSE(strips[1]->isFeedbackDetected());
}

TEST_F(OutsideSound, aHowlIsReportedBelowTheLimitOfTheInput)
{
    auto& voice = add(Audio);
    voice.setNumChannels(1);
    voice.setInputIndexIsBus(0, false);
    voice.setFeedbackProtectionEnabled(true);
    {
        // The held note has the pitch at which the room howls, so pitch alone must not cause a
        // report. The block ends the player before the room takes over the input.
        Player synthesiser(server.name());
        plugIn("Player:out");
        synthesiser.play("synth 60 sine 830 vol 0.4");
        EXPECT_TRUE(staysTrue([&] { return !voice.isFeedbackDetected(); }, std::chrono::seconds(4))) << "a held note";
    }
    Room room(server.name());
    plugIn("Room:out");
    // Set only after the microphone is connected; until then nothing but the clicks comes from the
    // room. As the strip passes sound on unchanged, a gain above 1 makes the tone grow on each way
    // round: 0.01, 0.03, 0.09, 0.27, then the limit of 0.5, which is 6 dB below full scale.
    room.gain = 3;
    EXPECT_TRUE(eventually([&] { return voice.isFeedbackDetected(); }));
}

}  // namespace
