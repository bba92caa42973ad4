// The real program is steered from the stage and from hardware: patches, tempo and transport. What the screen controls
// say is read off their picture.
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/tests/Engine/Player.h"
#include "corvina/tests/Program/StageOnScreen.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"

namespace {

using namespace stage;

// Places are in blocks on a stage of 140 by 87.5, with y growing upwards: this one reaches from 4
// to 64 across and from 56 to 84 in height, so bottom() is its upper edge.
constexpr QRectF selectorPlace(4, 56, 60, 28);
constexpr QRectF nextPlace(70, 70, 30, 16), playPlace(104, 70, 30, 16);
constexpr QRectF patchPlace(70, 54, 60, 12), tempoPlace(70, 40, 60, 12), clockPlace(70, 26, 60, 12),
    messagePlace(4, 40, 60, 12), freePlace(4, 10, 30, 16), tunerPlace(38, 10, 28, 16);

// Each action has a controller number of its own, so that one message works one button. The test
// that learns a control takes 30, which is not among them.
constexpr uint8_t nextController = 20, playController = 21, tapController = 22, tunerController = 23,
                  metronomeController = 24, muteController = 25, recordController = 26, panicController = 27;

// Writes a concert with actions on its controls.
struct ActionsAuthor : ConcertWithLayout {
    // The constructor does all the work and ends with the saved file, so a temporary is enough.
    // The order of the patches is what the tests step through: Overture, Paper Boats, and Slow
    // Tide inside the set.
    explicit ActionsAuthor(const QString& path)
    {
        stage().stopDrawing();
        const auto set = make<WsSet>(&document);
        set->setName("Second Half");
        patch->setName("Overture");
        const auto guitar = add(WsChannelType::Audio, patch);
        guitar->setNumChannels(1);
        // The strip listens to a hardware input and not to a bus; the tuner test plays its guitar
        // into that input.
        guitar->setInputIndexIsBus(0, false);
        addPatch("Paper Boats");
        document.concert()->addSet(set);
        set->addPatch(WsPatch::patchWithNameAndDocument("Slow Tide", &document));
        document.concert()->resetCurrentPatchNumbers();
        select(patch);

        addControl<WsPSSPlugin>(selectorPlace);
        act(WsAction::NextPatch, "Button", nextPlace, nextController);
        act(WsAction::Play, "Button", playPlace, playController);
        act(WsAction::CurrentPatch, "Parameter Text", patchPlace);
        act(WsAction::TapTempo, "Parameter Text", tempoPlace, tapController);
        act(WsAction::MIDIBeatClock, "Parameter Text", clockPlace);
        act(WsAction::MIDIDisplay, "Parameter Text", messagePlace);
        act(WsAction::Tuner, "Button", tunerPlace, tunerController);
        act(WsAction::Metronome, "Button", {70, 4, 14, 10}, metronomeController);
        act(WsAction::MasterMute, "Button", {86, 4, 14, 10}, muteController);
        act(WsAction::Record, "Button", {102, 4, 14, 10}, recordController);
        act(WsAction::Panic, "Button", {118, 4, 14, 10}, panicController);
        // This button gets neither an action nor a controller here: the test of learning gives it
        // both.
        addMixerControl(stage(), "Button", freePlace);
        DocumentError error;
        EXPECT_TRUE(document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo, &error));
    }

    void act(WsAction action, const QString& type, const QRectF& place, int controller = -1)
    {
        const auto control = addMixerControl(stage(), type, place);
        // A control without a controller keeps the default of -1 and is worked by the mouse or
        // only shows something. The others listen on all ports, to the channel that 0xB0
        // addresses.
        if (controller >= 0)
            manager.hardwareSetup()->setPluginIdentityForController(
                control->identity(), WsController(Port::all(), 0, controller, WsController::ButtonMomentary));
        // The mapping belongs to the concert and not to a patch, so the control does the same
        // after a change of patch.
        document.concert()->setMappingAtIndexForPluginIdentity(
            WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), {}, &document), 0,
            control->identity());
    }
};

struct StageActions : testing::Test, StageOnScreen {
    // The base class is built before the member program, which is fine as long as it only keeps
    // the reference and does not use it in its constructor.
    StageActions() : StageOnScreen(program)
    {
        const auto path = program.pathOf("Actions.concert");
        // The temporary is gone at the end of this line, so the file is complete and its author's
        // document closed before the program opens it.
        ActionsAuthor {path};
        program.openConcert(path);
        program.press("ctrl+3");  // to perform
    }
    // Runs before the members are destroyed, so the program is still there to have its picture
    // taken.
    ~StageActions() override { controls::keep(program.pictureOf(theStage()), "actions"); }

    // The buttons are momentary: 127 is the press and 0 the release. Both are sent, or the next
    // press would find the button still down.
    void press(uint8_t controller)
    {
        program.keyboard.play({0xB0, controller, 127});
        program.keyboard.play({0xB0, controller, 0});
    }
    bool isRecording(bool isSo)
    {
        return program.showsThat([=](const auto& windows) {
            // While no Record button is found, the answer is no for either state, so a missing
            // button cannot pass for one that is off.
            const auto button = windows.find("Record");
            return button && button->isChecked == isSo;
        });
    }

    RunningProgram program;
};

}  // namespace

TEST_F(StageActions, stepThroughThePatches)
{
    EXPECT_TRUE(shows(selectorPlace, "SecondHalf.*PaperBoats.*SlowTide"));
    EXPECT_TRUE(shows(patchPlace, "Overture"));
    press(nextController);
    EXPECT_TRUE(shows(patchPlace, "PaperBoats"));
    program.click(centreOf(nextPlace));
    EXPECT_TRUE(shows(patchPlace, "SlowTide"));
    const auto center = selectorPlace.center();
    // Aims at a strip 16 wide and 2 high whose centre is at (46, 80): right of the selector's
    // middle and 4 blocks below its upper edge. The first patch is there.
    program.click(centreOf({center.x() + 4, selectorPlace.bottom() - 5, 16, 2}));
    EXPECT_TRUE(shows(patchPlace, "Overture"));
}

TEST_F(StageActions, tapTheTempoAndStartTheTransport)
{
    EXPECT_TRUE(shows(tempoPlace, "120.0$"));
    for (int tap = 0; tap < 4; ++tap) {
        press(tapController);
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
    }
    // Taps 300 ms apart would give 200 beats a minute, but a busy machine makes the gaps longer.
    // Anything from 130 to 299 passes, which is still clearly not the 120 from before.
    EXPECT_TRUE(shows(tempoPlace, "(1[3-9]|2.).\\..$"));
    EXPECT_TRUE(shows(playPlace, "Stopped"));
    press(playController);
    EXPECT_TRUE(shows(playPlace, "Playing"));
    // Channel 1, controller 21, value 0, without the blanks: the release of the play button was
    // the last message.
    EXPECT_TRUE(shows(messagePlace, "1CC210"));
}

TEST_F(StageActions, workTheClickTheMuteARecordingAndAPanic)
{
    press(metronomeController);
    EXPECT_TRUE(program.sounds());
    // Nobody has pressed play: the metronome has started the transport by itself.
    EXPECT_TRUE(shows(playPlace, "Playing"));
    press(muteController);
    EXPECT_TRUE(program.isSilent());
    press(muteController);
    EXPECT_TRUE(program.sounds());
    press(recordController);
    EXPECT_TRUE(isRecording(true));
    press(recordController);
    EXPECT_TRUE(isRecording(false));
    press(metronomeController);
    EXPECT_TRUE(program.isSilent());
    EXPECT_TRUE(shows(playPlace, "Playing")) << "the transport goes on";

    const auto redPixels = [&] {
        return controls::countPixels(program.pictureOf("Activity"), controls::IsAbout({1, 0, 0}, 60));
    };
    // A full meter has red in it too, so only more red than this counts as the sign of a panic.
    constexpr int ofAFullMeter = 32;
    press(panicController);
    EXPECT_TRUE(eventually([&] { return redPixels() > ofAFullMeter; }));
}

TEST_F(StageActions, silenceTheMusicAndRecordItWhileTheMouseHoldsAControl)
{
    press(metronomeController);
    EXPECT_TRUE(program.sounds());
    // The button stays down until mouseUp(), so mute and record have to work while the program is
    // busy with a drag.
    program.mouseDown(theStage());
    press(muteController);
    // A whole second holds two beats at 120 a minute, so the gap between two clicks cannot be
    // taken for silence.
    const auto hasNoClick = [&] { return program.sound.record(1).peak() < silence; };
    EXPECT_TRUE(eventually(hasNoClick));
    press(recordController);
    EXPECT_TRUE(isRecording(true));
    program.mouseUp();
    press(muteController);
    EXPECT_TRUE(program.sounds());
}

TEST_F(StageActions, followTheClockOfAnotherProgram)
{
    EXPECT_TRUE(shows(clockPlace, "1\\.1"));
    const auto clock = program.server.launch("jack_midi_clock -b 240 -B -d 0");
    ASSERT_TRUE(eventually([&] { return program.server.areConnected("Corvina", "jack_midi_clock"); }));
    // The clock program follows JACK's transport, so it is started only once the two are
    // connected; otherwise the first messages could be lost.
    program.server.run("echo play | jack_transport");
    // Wants the second bar or a later one, as 1.1 is also what stands there without any clock.
    EXPECT_TRUE(shows(clockPlace, "([2-9]|\\d\\d)\\.\\d"));
}

TEST_F(StageActions, areLearnedLikeTheirButton)
{
    constexpr uint8_t freeController = 30;
    program.press("ctrl+1");  // to the layout
    program.click(centreOf(freePlace));
    program.click("Learn the hardware control");
    const auto isLearned = [&] {
        press(freeController);
        // Pressed anew on each try, since a message that comes before the program has begun to
        // learn is lost. The number in the window's outline tells that it was taken.
        return program.look().outline().find("30") != std::string::npos;
    };
    ASSERT_TRUE(eventually(isLearned));
    program.press("ctrl+2");  // to edit
    program.click(centreOf(freePlace));
    program.click("Learn the parameter");
    program.click("Next Patch");
    program.press("ctrl+l");
    // Learning is over by now, so this click must not replace the action: the button still has to
    // say Next Patch afterwards.
    program.click("Previous Patch");
    program.press("ctrl+3");
    EXPECT_TRUE(shows(freePlace, "NextPatch"));
    EXPECT_TRUE(shows(patchPlace, "Overture"));
    press(freeController);
    EXPECT_TRUE(shows(patchPlace, "PaperBoats"));
}

TEST_F(StageActions, giveWayToTheTunerUntilTheNextPatch)
{
    const QRectF wholeStage({}, StageOnScreen::blocks);
    Player guitar(program.server.name());
    // 441 Hz is about 4 cents above an A of 440 Hz, so the tuner has a steady note to show.
    guitar.play("synth 2 sine 441 vol 0.3");
    ASSERT_TRUE(eventually([&] {
        // Tried again until it succeeds, as the player's port may not be there yet at the first
        // try.
        program.server.run("jack_connect Player:out 'Corvina:in 1' 2>&1");
        return program.server.areConnected("Player:out", "Corvina:in 1");
    }));
    ASSERT_TRUE(shows(patchPlace, "Overture"));
    program.click("Tuner");
    EXPECT_TRUE(shows(wholeStage, "Octave"));
    const auto light = controls::IsAbout({0.957F, 0, 0}, 40);
    EXPECT_TRUE(eventually([&] { return controls::countPixels(program.pictureOf(theStage()), light) > 20; }));
    controls::keep(program.pictureOf(theStage()), "tuner");
    program.click("Tuner");
    EXPECT_TRUE(shows(patchPlace, "Overture"));

    // Only the press is sent, with no release and no second press, so it is the change of patch
    // that ends the tuner.
    program.keyboard.play({0xB0, tunerController, 127});
    EXPECT_TRUE(shows(wholeStage, "Octave"));
    press(nextController);
    EXPECT_TRUE(shows(patchPlace, "PaperBoats"));
}

TEST_F(StageActions, goOnWithTheStageAloneOnTheScreen)
{
    const auto sizeOfStage = [&] { return program.find(theStage()).frame.size(); };
    const auto before = sizeOfStage();
    program.press("ctrl+4");
    ASSERT_TRUE(eventually([&] { return sizeOfStage().height() > before.height() + 20; }));
    // Asks the window manager for the active window, takes the first hexadecimal number as its id,
    // and prints that window's state.
    const auto windows = program.server.run("xprop -root _NET_ACTIVE_WINDOW | grep -o '0x[0-9a-f]*' | head -1 | "
                                            "xargs xprop _NET_WM_STATE -id");
    EXPECT_NE(windows.find("_NET_WM_STATE_FULLSCREEN"), std::string::npos) << windows;
    press(nextController);
    EXPECT_TRUE(shows(patchPlace, "PaperBoats"));
    controls::keep(program.pictureOf(theStage()), "full screen");
    program.click(theStage().at(0.2, 0.01));
    EXPECT_GT(sizeOfStage().height(), before.height() + 20) << "that was beside the close box";
    // The close box is in the very corner: at 0.005 of the width a click leaves the full screen,
    // while the one at 0.2 and the same height did not.
    program.click(theStage().at(0.005, 0.01));
    EXPECT_TRUE(eventually([&] { return sizeOfStage() == before; }));
    EXPECT_TRUE(shows(playPlace, "Play")) << "it is drawn anew";
}
