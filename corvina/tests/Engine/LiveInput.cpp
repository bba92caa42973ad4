// A keyboard on a JACK server plays the whole program: when notes sound, and what a bad cable or a lost server does.
#include <gtest/gtest.h>

#include <QScopeGuard>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/SoundOutputLabel.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Controllers/Notifications.h"
#include "corvina/tests/Engine/TimedDesk.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/base/MainThread.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"

namespace {

using namespace std::chrono_literals;

// Waits until the program hears the desk: the pan of a channel that plays follows it.
bool isHeard(TimedDesk& desk, const WsAbstractChannel& channel, auto meanwhile)
{
    // Controller 10 is the pan, whose middle is 64, so 60 must show as -4 and 64 as 0. Two values
    // are needed because a channel that already stands at one of them would match without having
    // heard anything. Messages sent before the cable is connected are lost, so the pair is
    // repeated. Success leaves the pan in the middle.
    const auto pansTo = [&](uint8_t value) {
        desk.play({{0, {0xB0, 10, value}}});
        return within(
            200ms, [&] { return channel.intPan() == value - 64; }, meanwhile);
    };
    return eventually([&] { return pansTo(60) && pansTo(64); });
}

// The template's concert: an electric piano and a pad.
struct LiveInput : testing::Test {
    // The desk comes last, when the program is running and the template's concert is open. Waiting
    // until it is heard means that every test starts with a keyboard that is connected and has
    // been played.
    LiveInput()
    {
        registerClasses();
        installEngineServices();
        delegate.launch({});
        chooseTemplate(documents);
        concert = documents.currentDocument();
        piano = concert->currentNode()->channels().first();
        desk.emplace(server.name());
        EXPECT_TRUE(isHeard(*desk, *piano, [] {}));
    }

    bool changesTo(const QString& patch)
    {
        return eventually([&] { return concert->currentNode()->name() == patch; });
    }
    bool isHolding() const { return concert->corvinaEngine()->partPlayer().isHolding(); }

    JackServer server;
    // Must stand after the server, whose name it takes, and before the delegate, whose launch
    // opens the program's sound connection. Members are destroyed in reverse, so the desk goes
    // first and the server last.
    const EnvironmentVariable defaultServer {"JACK_DEFAULT_SERVER", server.name()};
    WsDocumentController documents;
    WsAppDelegate delegate {documents};
    WsDocument* concert = nullptr;
    std::shared_ptr<WsAbstractChannel> piano;
    // Optional, so that a test can unplug the keyboard with reset() and plug it in again with
    // emplace().
    std::optional<TimedDesk> desk;
};

TEST_F(LiveInput, aNoteSoundsAtItsFrame)
{
    // Controller 120 silences everything at once. Only after silence is heard can the next onset
    // belong to the new note. A result of -1 means that silence or note did not come in time; it
    // lies below every frame asked for, even 0, so the caller tries again.
    const auto onsetOfNoteAt = [&](uint32_t frame) {
        desk->play({{0, {0xB0, 120, 0}}});
        if (!within(2s, [&] { return desk->hearsSilence(); }))
            return -1;
        desk->play({{frame, {0x90, 69, 127}}});
        return within(1s, [&] { return !desk->hearsSilence(); }) ? int(desk->onset()) : -1;
    };
    // Again when the instrument is still loading, or a busy machine loses a period.
    for (const int frame : {0, 333, 900}) {
        int onset = 0;
        // For frame 333 an onset from 333 to 340 passes. The variable lives outside the lambda so
        // that the message can name the last attempt.
        EXPECT_TRUE(eventually([&] { return (onset = onsetOfNoteAt(uint32_t(frame))) >= frame && onset < frame + 8; }))
            << frame << " sounds at " << onset;
    }
}

TEST_F(LiveInput, aLooseCableLeavesNoNoteHanging)
{
    const AlertAnswer answer("OK");
    for (int round = 0; round < 8; ++round) {
        // The pedal is down and the key is never released, so no message from the desk can end
        // this note. Only the program's own answer to the lost connection makes isHolding() false
        // again.
        ASSERT_TRUE(eventually([&] {
            desk->play({{0, {0xB0, 64, 127}}, {0, {0x90, 60, 100}}});
            return within(1s, [&] { return isHolding(); });
        }));
        desk->jiggleCable();
        ASSERT_TRUE(eventually([&] { return !isHolding(); })) << round;
        // The next round must not begin before the cable is back, or its note would go nowhere.
        ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    }
}

TEST_F(LiveInput, thePedalsExpressionFollowsIntoAPatchAndEndsWithAFullPanicAndAnotherConcert)
{
    // The channel's own value, which the pedal covers while it is in force. Below, 100 always
    // means that the pedal's hold on the channel has ended.
    piano->setExpression(100);
    // The order matters: 0 reaches the piano, the program change leaves its patch, and 127 arrives
    // when the pad is current. So the piano keeps 0 until its patch is chosen again and then takes
    // up the pedal's latest position.
    desk->play({{0, {0xB0, 11, 0}}, {0, {0xC0, 1}}, {0, {0xB0, 11, 127}}});
    ASSERT_TRUE(changesTo("Warm Pad"));
    EXPECT_EQ(piano->expression(), 0);
    desk->play({{0, {0xC0, 0}}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 127; }));

    desk->play({{0, {0xB0, 11, 0}}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 0; }));
    // The first argument tells the two panics apart. With false the pedal's value stays in force;
    // with true it is forgotten and the channel's own 100 returns before the call ends, so that
    // check needs no waiting.
    concert->panicWithExternalInstrumentsAllNotesOff(false, false);
    EXPECT_TRUE(staysTrue([&] { return piano->expression() == 0; })) << "a soft organ must not become loud";
    concert->panicWithExternalInstrumentsAllNotesOff(true, false);
    EXPECT_EQ(piano->expression(), 100) << "the pedal's plug may be out";

    desk->play({{0, {0xB0, 11, 0}}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 0; }));
    piano->setShouldFilterExpression(true);
    EXPECT_TRUE(eventually([&] { return piano->expression() == 100; })) << "the pedal could no longer bring it back";
    piano->setShouldFilterExpression(false);

    desk->play({{0, {0xB0, 11, 90}}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 90; }));
    // A falling line mirrors the controller: 127 - 90 = 37. The straight line afterwards gives 90
    // again without a new message, so the pedal's raw position must be remembered and not the
    // converted one.
    piano->setTransformGraphControlPoints({{0, 1}, {1, 0}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 37; }));
    piano->setTransformGraphControlPoints({{0, 0}, {1, 1}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 90; })) << "the pedal has not moved since";
    // Now the sustain pedal moves the expression too, and its last value, 0, wins. Once sustain is
    // filtered its value no longer counts, and the 90 that controller 11 sent earlier comes back.
    piano->setControllerTransformIn(64);
    desk->play({{0, {0xB0, 64, 127}}, {0, {0xB0, 64, 0}}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 0; }));
    piano->setShouldFilterSustain(true);
    EXPECT_TRUE(eventually([&] { return piano->expression() == 90; })) << "only the expression pedal still moves it";
    piano->setShouldFilterSustain(false);
    piano->setControllerTransformIn(11);

    desk->play({{0, {0xB0, 11, 0}}});
    EXPECT_TRUE(eventually([&] { return piano->expression() == 0; }));
    documents.setCurrentDocument(nullptr);  // as the other concert does when it comes to the front
    EXPECT_EQ(piano->expression(), 100) << "the pedal moves unheard from now on";
}

TEST_F(LiveInput, aConcertThatComesToTheFrontBeginsAtThePedalThatHasMovedLast)
{
    // The second message is on MIDI channel 2. The pedal on channel 1 moves after it, so 90 is the
    // last position, neither 20 nor the earlier 100.
    desk->play({{0, {0xB0, 11, 100}}, {0, {0xB1, 11, 20}}, {0, {0xB0, 11, 90}}});
    ASSERT_TRUE(eventually([&] { return piano->expression() == 90; }));
    documents.setCurrentDocument(nullptr);
    documents.setCurrentDocument(concert);
    ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    EXPECT_EQ(piano->expression(), 90);

    // A full panic also forgets the position kept for the next concert, so the piano comes back at
    // 127 instead of 90.
    concert->panicWithExternalInstrumentsAllNotesOff(true, false);
    documents.setCurrentDocument(nullptr);
    documents.setCurrentDocument(concert);
    ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    EXPECT_EQ(piano->expression(), 127) << "the pedal's plug may be out";
}

TEST_F(LiveInput, aKeyboardThatReplacesAnotherIsHeardThoughThePedalOfTheFormerWasAtTheHeel)
{
    const AlertAnswer answer("OK");
    desk->play({{0, {0xB0, 11, 0}}});
    ASSERT_TRUE(eventually([&] { return piano->expression() == 0; }));
    // The alert is awaited before the desk returns, so the program has really noticed the loss.
    // The same name then counts as the same keyboard, and the position of its pedal is kept.
    desk.reset();
    ASSERT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
    desk.emplace(server.name());
    ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    EXPECT_EQ(piano->expression(), 0) << "its cable was loose";
    desk.reset();
    // Each call plugs in a device with another name and unplugs it on return. Being connected and
    // turning a knob must not lift the expression; only a played note may. The second isHeard
    // makes sure that the note has been dealt with before the caller looks.
    const auto plays = [&](int alsaClient) {
        TimedDesk other(server.name(), "a2j",
            "Other [" + std::to_string(alsaClient) + "] (capture): Other " + std::to_string(alsaClient));
        const bool isConnected = isHeard(other, *piano, [] {});
        EXPECT_EQ(piano->expression(), 0) << "it may only be switched on, or be an interface";
        other.play({{0, {0x90, 60, 100}}, {0, {0x80, 60, 0}}});
        return isConnected && isHeard(other, *piano, [] {});
    };
    // ALSA numbers the clients of programs from 128 upwards and those of devices below that. The
    // two calls differ only in this number, so it alone decides whether the note counts as a new
    // keyboard.
    constexpr int sequencer = 130, keyboard = 24;
    ASSERT_TRUE(plays(sequencer));
    EXPECT_EQ(piano->expression(), 0) << "a program is no keyboard";
    ASSERT_TRUE(plays(keyboard));
    EXPECT_EQ(piano->expression(), 127);
}

TEST_F(LiveInput, aServerThatDiesIsNoUnpluggedKeyboard)
{
    // In a process of its own: JACK's library can crash when two clients of one process lose their server at once. The
    // program has one.
    const auto keyboard = server.launch("jack_midiseq Keyboard 48000 0 60 24000");
    ASSERT_TRUE(eventually([&] { return server.areConnected("Keyboard:out", "Corvina:"); }));
    {
        // This answer has its own block, so that the one below starts with an empty list. It shows
        // that a real unplugging does bring an alert; without that, the silence at the end would
        // prove little.
        const AlertAnswer answer("OK");
        desk.reset();
        ASSERT_TRUE(eventually([&] { return !answer.messages().isEmpty(); })) << "this one was unplugged";
    }
    const AlertAnswer answer("OK");
    const SoundOutputLabel label;
    server.kill();
    // The program must first have noticed the loss. Otherwise the 700 ms below could pass before
    // there was any reason for an alert.
    EXPECT_TRUE(eventually([&] { return label.text().startsWith("No sound"); }));
    EXPECT_TRUE(staysTrue([&] { return answer.messages().isEmpty(); }, 700ms));
}

TEST_F(LiveInput, theLabelSaysWhereTheSoundGoes)
{
    const Notifications notifications;
    // Leaves the program as the only JACK client of this process before servers are stopped, for
    // the same reason as in the test above.
    desk.reset();
    const AlertAnswer answer("OK");
    const SoundOutputLabel label;
    EXPECT_TRUE(label.text().startsWith("Sound goes to"));
    server.run("for side in 1 2; do jack_disconnect \"Corvina:out $side\" system:playback_$side; done");
    EXPECT_TRUE(eventually([&] { return label.text() == "No sound: the outputs\nare not connected"; }));
    // One cable is enough, even from the left output to the right speaker.
    server.run("jack_connect 'Corvina:out 1' system:playback_2");
    EXPECT_TRUE(eventually([&] { return label.text() == "Sound goes to\nJACK, 48 kHz"; }));
    server.stop();
    server.start(44100, 1024);
    EXPECT_TRUE(eventually([&] { return label.text() == "Sound goes to\nJACK, 44.1 kHz"; }));
    server.stop();
    EXPECT_TRUE(eventually([&] { return label.text() == "No sound: no sound\nserver was found"; }));
    // The text is announced exactly when a screen reader or similar help is active, so both sides
    // must agree on any machine.
    EXPECT_EQ(notifications.texts.contains(label.text()), QAccessible::isActive());
    {
        // A server that runs but has no ports for capture or playback. The program can connect to
        // it and still has nowhere to send sound, which gives another text than a missing server.
        const auto withoutOutputs = server.launch("jackd --no-realtime -n " + server.name() + " -d dummy -C 0 -P 0");
        EXPECT_TRUE(eventually([&] { return label.text() == "No sound: no audio\noutput was found"; }));
    }
    server.start();
    EXPECT_TRUE(eventually([&] { return label.text().startsWith("Sound goes to"); }));
    PnAudioSetActiveDrivers(kPnDriverAsBefore, PnAudioGetNumDrivers(AudioSide::Output) - 1);
    EXPECT_EQ(label.text(), "No sound: no audio\ndevice is chosen");
}

TEST_F(LiveInput, theShowGoesOnUnderTheAlertOfAnUnpluggedKeyboard)
{
    int changes = 0;
    {
        TimedDesk other(server.name());
        ASSERT_TRUE(isHeard(other, *piano, [] {}));
    }
    // The alert is modal and holds up the code that opened it, so everything that must happen
    // beneath it runs from a timer. The timer is started before the wait that lets the alert
    // appear.
    QTimer underAlert;
    QObject::connect(&underAlert, &QTimer::timeout, [&] {
        auto* alert = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!alert)
            return;
        // Stopped first, because the waits below let timers fire and this function would otherwise
        // be entered again.
        underAlert.stop();
        EXPECT_EQ(alert->text(), "MIDI Input no longer available");
        desk->play({{0, {0xC0, 1}}});
        EXPECT_TRUE(changesTo("Warm Pad"));
        // The note is repeated, since the instrument of the new patch may still be loading.
        EXPECT_TRUE(eventually([&] {
            desk->play({{0, {0x90, 69, 127}}});
            return within(200ms, [&] { return !desk->hearsSilence(); });
        }));
        ++changes;
        alert->buttons().first()->click();
    });
    underAlert.start(10);
    EXPECT_TRUE(eventually([&] { return changes == 1; }));
}

TEST_F(LiveInput, theAlertOfUnpluggedKeyboardsClosesWhenAllArePluggedInAgain)
{
    const auto alert = [] { return qobject_cast<QMessageBox*>(QApplication::activeModalWidget()); };
    // Reads the text of the open alert, so it may only be called while there is one. The
    // conditions below test alert() first for this reason.
    const auto names = [&](const char* keyboard) { return alert()->informativeText().contains(keyboard); };
    std::optional<TimedDesk> other(std::in_place, server.name());
    ASSERT_TRUE(isHeard(*other, *piano, [] {}));
    bool hasClosed = false;
    QTimer underAlert;
    QObject::connect(&underAlert, &QTimer::timeout, [&] {
        if (!alert())
            return;
        underAlert.stop();
        EXPECT_TRUE(names("Keys out") && names("Keys-01 out")) << alert()->informativeText().toStdString();
        // The order of return matters. JACK gives the plain name to the first client that asks and
        // adds -01 to the second, so the desk must come back before the other to be \"Keys\"
        // again.
        desk.emplace(server.name());
        EXPECT_TRUE(eventually([&] { return !alert() || !names("Keys out"); }));
        EXPECT_TRUE(alert() && names("Keys-01 out")) << "still missing";
        other.emplace(server.name());
        hasClosed = eventually([&] { return !alert(); });
        // If the alert has not closed by itself it is dismissed here, so that the test fails and
        // does not hang.
        if (!hasClosed)
            alert()->reject();
    });
    underAlert.start(10);
    other.reset();
    desk.reset();
    EXPECT_TRUE(eventually([&] { return hasClosed; }));
}

TEST_F(LiveInput, fullScreenMakesWayForAnUnpluggedKeyboardUntilItIsBack)
{
    auto* window = concert->mainWindowController();
    const auto changesTo = [&](WsWindowMode mode) { return eventually([&] { return window->windowMode() == mode; }); };
    // They send controllers but never a note. When the desk goes, they are still connected and
    // must not count as a keyboard to play on.
    TimedDesk pedals(server.name(), "Pedals");  // nobody can play on with these alone
    ASSERT_TRUE(isHeard(pedals, *piano, [] {}));
    pedals.play({{0, {0xB0, 64, 127}}});
    ASSERT_TRUE(eventually([&] { return isHolding(); }));
    pedals.jiggleCable();
    ASSERT_TRUE(isHeard(pedals, *piano, [] {}));
    window->setWindowMode(WsWindowMode::FullScreen);
    desk.reset();
    ASSERT_TRUE(changesTo(WsWindowMode::Perform));
    desk.emplace(server.name());
    EXPECT_TRUE(changesTo(WsWindowMode::FullScreen));

    ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    // The second round differs in one step: the warning is clicked away before the keyboard
    // returns. After that the window stays as it is, while in the first round it went back to full
    // screen by itself.
    desk.reset();
    ASSERT_TRUE(changesTo(WsWindowMode::Perform));
    const auto warning = [&] { return window->window()->findChild<QMessageBox*>(); };
    ASSERT_TRUE(eventually([&] { return warning() && warning()->isVisible(); }));
    warning()->buttons().first()->click();
    EXPECT_TRUE(eventually([&] { return !warning(); }));
    desk.emplace(server.name());
    ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    EXPECT_EQ(window->windowMode(), WsWindowMode::Perform) << "the user has answered";
}

TEST_F(LiveInput, fullScreenMakesWayForAMessageUntilItIsNoLongerTrue)
{
    auto* window = concert->mainWindowController();
    auto& messages = PnAlertCollector::sharedInstance();
    const auto warning = [&] { return window->window()->findChild<QMessageBox*>(); };
    const auto showsIt = [&] { return warning() && window->windowMode() == WsWindowMode::Perform; };
    window->setWindowMode(WsWindowMode::FullScreen);
    messages.add("The buttons are missing.");
    ASSERT_TRUE(eventually(showsIt));
    // The condition accepts every message, so nothing is left to warn about and full screen
    // returns. In the second half the message is answered instead of withdrawn, and the window
    // stays in Perform.
    messages.withdraw([](const auto&) { return true; });
    EXPECT_TRUE(eventually([&] { return window->windowMode() == WsWindowMode::FullScreen; }));

    messages.add("The buttons are missing.");
    ASSERT_TRUE(eventually(showsIt));
    warning()->buttons().first()->click();
    EXPECT_TRUE(eventually([&] { return !warning(); }));
    EXPECT_EQ(window->windowMode(), WsWindowMode::Perform) << "the user has answered";
}

// As when an interface with two outputs takes the place of one with four.
TEST_F(LiveInput, theDrummerIsToldOnceTheClicksOutputIsGone)
{
    const AlertAnswer answer("OK");
    auto& settings = UserSettings::standard();
    // These settings are shared by the whole process, so the value is removed however the test
    // ends.
    const auto end = qScopeGuard([&] { settings.remove("metronomeOutputIndex"); });
    // The index counts pairs of outputs from 0: 2 * 99 + 1 = 199, hence the pair 199-200 in the
    // message.
    settings.setValue(99, "metronomeOutputIndex");
    NotificationCenter::defaultCenter().post(MIDIConfChangedNotification);
    EXPECT_TRUE(eventually(
        [&] { return answer.messages().join('\n').contains("The metronome's output 199-200 does not exist here."); }));
}

TEST_F(LiveInput, aGuestsKeyboardMayGoInFullScreen)
{
    const auto& window = *concert->mainWindowController();
    // The end is not included. Waiting for the pan afterwards makes sure that all the keys before
    // it have arrived.
    const auto playKeys = [&](uint8_t first, uint8_t end) {
        for (uint8_t key = first; key < end; ++key)
            desk->play({{0, {0x90, key, 100}}, {0, {0x80, key, 0}}});
        ASSERT_TRUE(isHeard(*desk, *piano, [] {}));
    };
    const auto fillScreen = [&] {
        concert->mainWindowController()->setWindowMode(WsWindowMode::FullScreen);
        ASSERT_EQ(window.windowMode(), WsWindowMode::FullScreen);
    };
    fillScreen();
    const AlertAnswer answer("OK");
    // The guest is unplugged when this returns. The arguments say whether it was heard before that
    // and whether one of its notes is still held.
    const auto unplugs = [&](bool hasPlayed, bool isHeld) {
        TimedDesk guest(server.name());
        // Asks the server, because isHeard would send messages and the guest would no longer be
        // one that nobody has played.
        const auto isConnected = [&] {
            return server.run("jack_lsp -c Keys-01:out").find("Corvina") != std::string::npos;
        };
        EXPECT_TRUE(eventually(isConnected));
        if (hasPlayed)
            EXPECT_TRUE(isHeard(guest, *piano, [] {}));
        if (isHeld)
            EXPECT_TRUE(eventually([&] {
                guest.play({{0, {0x90, 60, 100}}});
                return within(1s, [&] { return isHolding(); });
            }));
    };
    unplugs(false, false);
    EXPECT_TRUE(staysTrue([&] { return answer.messages().isEmpty(); }, 700ms)) << "nobody has played it";
    // Keys 36 to 51 are sixteen, which still passes for a set of pads, so the guest's departure
    // ends full screen. Key 52 is the seventeenth; from then on the desk counts as a keyboard and
    // the guest may go unnoticed, unless its note was held.
    playKeys(36, 52);
    unplugs(true, false);
    EXPECT_TRUE(eventually([&] { return window.windowMode() != WsWindowMode::FullScreen; })) << "only pads are left";
    playKeys(52, 53);
    fillScreen();
    unplugs(true, false);
    EXPECT_TRUE(staysTrue([&] { return window.windowMode() == WsWindowMode::FullScreen; }, 700ms));
    unplugs(true, true);
    EXPECT_TRUE(eventually([&] { return window.windowMode() != WsWindowMode::FullScreen; })) << "its note was cut off";
    const auto isOpen = [](const QWidget* window) {
        return window->isVisible() && qobject_cast<const QMessageBox*>(window);
    };
    // Waits until every message box has closed, so that none is left open when answer, which deals
    // with them, goes out of scope.
    EXPECT_TRUE(eventually(
        [&] { return !answer.messages().isEmpty() && std::ranges::none_of(QApplication::topLevelWidgets(), isOpen); }));
}

TEST_F(LiveInput, aLooseContactLeavesNoAlertThatTheKeyboardIsMissing)
{
    const AlertAnswer answer("OK");
    desk.reset();
    desk.emplace(server.name());
    // The desk is back at once, so the program must wait a little before it complains. The 700 ms
    // give a delayed alert time to appear.
    EXPECT_TRUE(staysTrue([&] { return answer.messages().isEmpty(); }, 700ms));
}

// Counts the periods from a program change to the one in which a volume has been set.
class Stopwatch : public JackPart {
public:
    Stopwatch(JackClient& jack, PNDOCUMENT project) : m_jack(jack), m_project(project) { m_jack.add(*this); }
    ~Stopwatch() override { m_jack.remove(*this); }

    void expect(int32_t strip, int32_t volume)
    {
        // Stops the count before strip and volume change, so that send() never counts against a
        // half-changed pair.
        periods = -1;
        m_strip = strip;
        m_volume = volume;
    }
    void start() { periods = 0; }

    // Below 0 the watch stands still. 0 means that the volume was there in the period of the
    // program change, and 1 that it came a period later.
    std::atomic<int> periods = -1;

private:
    // Called in each period on JACK's thread, while the test sets the values on its own; hence the
    // atomics. Once the volume is right the count no longer grows.
    void send(const JackCycle&) override
    {
        if (periods >= 0 && PnStripGetParam(m_project, m_strip, -1, kPnVolume) != m_volume)
            ++periods;
    }

    JackClient& m_jack;
    const PNDOCUMENT m_project;
    std::atomic<int32_t> m_strip = 0;
    std::atomic<int32_t> m_volume = 0;
};

TEST(ProgramChanges, whatFollowsInTheSamePeriodReachesTheNewPatchOfALargeConcert)
{
    const JackServer server;
    ManualMainThread mainThread;
    OpenConcert concert;
    WsChannels strips;
    for (int i = 0; i < 255; ++i) {
        const auto patch = i == 0 ? concert.patch : concert.addPatch(QString::number(i));
        strips.append(concert.add(WsChannelType::Instrument, patch));
        // Numbers repeat after 128 patches, but only the first 128 have theirs switched on. Patch
        // 129 carries the number 1 as well and must not answer to it.
        patch->engineNode()->setProgramChangeNumber(i % 128);
        patch->engineNode()->setHasProgramChangeNumber(i < 128);
    }
    JackClient jack("Corvina", server.name());
    WsMIDIStartup(jack);
    concert.document.corvinaEngine()->beginProcessing();
    WsMIDISetActiveDocument(&concert.document);
    TimedDesk desk(server.name());
    Stopwatch stopwatch(jack, concert.document.pelionDocument());
    WsMIDIRegisterInputActivityHandler(&concert.document, [&](auto, const CEv& event) {
        if (event.kind() == midi::ProgramChange)
            stopwatch.start();
    });
    EXPECT_TRUE(isHeard(desk, *strips[0], [&] { mainThread.run(); }));

    int right = 0, punctual = 0;
    for (uint8_t program = 1; program <= 100; ++program) {
        // Gives 1 to 89 and then 91 to 101, so each volume is used once. Strips of earlier rounds
        // keep theirs without matching the present one.
        const auto volume = uint8_t(program < 90 ? program : program + 1);  // 90 is where the faders stand
        const auto hasIt = [&](const auto& strip) { return strip->longVolume() == CEv::fromValue7(volume); };
        stopwatch.expect(strips[program]->instID(), CEv::fromValue7(volume));
        // Again when a busy machine loses the period.
        EXPECT_TRUE(eventually([&] {
            // Both messages are at frame 0, the program change first. This loop never calls
            // mainThread.run(), so the volume has to find the new patch without work on the main
            // thread.
            desk.play({{0, {0xC0, program}}, {0, {0xB0, 7, volume}}});
            return within(2s, [&] { return std::ranges::any_of(strips, hasIt); });
        }));
        // Exactly one strip may have the volume, and it must be that of the chosen patch. This
        // also catches a volume that went to the old patch as well.
        right += std::ranges::count_if(strips, hasIt) == 1 && hasIt(strips[program]);
        punctual += stopwatch.periods <= 1;
    }
    EXPECT_EQ(right, 100);
    EXPECT_GT(punctual, 50) << "all of them, on a machine that is not busy";
    RecordProperty("atMostOnePeriodLate", punctual);
    // The document is taken from MIDI and the engine ended before MIDI shuts down, all while the
    // client and the stopwatch, which the handler refers to, still exist.
    WsMIDISetActiveDocument(nullptr);
    concert.document.corvinaEngine()->exit();
    WsMIDIShutdown();
}

// Has the new patch ready before the period ends in which its program change came.
class SlowPeriod : public JackPart {
public:
    explicit SlowPeriod(JackClient& jack) : m_jack(jack) { m_jack.add(*this); }
    ~SlowPeriod() override { m_jack.remove(*this); }

    std::atomic<bool> isNow = false;

private:
    void play(const JackCycle&) override
    {
        // Reading and clearing in one step makes each request hold up a single period.
        if (isNow.exchange(false))
            std::this_thread::sleep_for(50ms);
    }

    JackClient& m_jack;
};

TEST(ProgramChanges, aKeyThatComesUpAtOnceEndsItsNoteOnAnInstrumentOutside)
{
    const JackServer server;
    ManualMainThread mainThread;
    OpenConcert concert;
    const auto piano = concert.add(WsChannelType::Instrument, concert.patch);
    const auto outside = concert.add(WsChannelType::ExternalInstrument, concert.patch);
    const auto next = concert.addPatch("Next");
    next->engineNode()->setProgramChangeNumber(1);
    next->engineNode()->setHasProgramChangeNumber(true);
    // Without stdbuf the output would be kept back until a whole block is full, and the notes
    // would not be seen in time.
    const auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
    JackClient jack("Corvina", server.name());
    WsMIDIStartup(jack);
    concert.document.corvinaEngine()->beginProcessing();
    WsMIDISetActiveDocument(&concert.document);
    const auto run = [&] { mainThread.run(); };
    outside->setMIDIOutputPort(
        WsMIDIPortFromDictionary({{"uniqueIDType", 1}, {"isSource", false}, {"name", "Monitor input"}}));
    outside->setMIDIOutputChannel(1);
    TimedDesk desk(server.name());
    EXPECT_TRUE(isHeard(desk, *piano, run));
    // The cable to the monitor is laid some time after the port is chosen. A note sent earlier
    // would be missing from its output.
    EXPECT_TRUE(eventually([&] { return server.areConnected("Corvina", "Monitor:input"); }, run));

    SlowPeriod slow(jack);
    WsMIDIRegisterInputActivityHandler(&concert.document, [&](auto, const CEv& event) {
        if (event.kind() == midi::ProgramChange)
            slow.isNow = true;
    });
    // Key down, program change and key up fall into one period. The patch \"Next\" has no external
    // instrument, so the release has to follow the note to the instrument where it began. The
    // monitor writes hexadecimal: key 60 is 3c.
    desk.play({{10, {0x90, 60, 100}}, {20, {0xC0, 1}}, {30, {0x80, 60, 64}}});
    EXPECT_TRUE(eventually([&] { return monitor.hasWritten("80 3c") && monitor.hasWritten("90 3c"); }, run));
    const auto heard = monitor.output();
    EXPECT_LT(heard.find("90 3c"), heard.find("80 3c")) << heard;
    WsMIDISetActiveDocument(nullptr);
    concert.document.corvinaEngine()->exit();
    WsMIDIShutdown();
}

}  // namespace
