/*
 * Checks the mappings that let a control show or trigger an action of the program, such as
 * choosing a patch, muting or starting the sequencer. A test makes a mapping with actionOf() and
 * reads it directly, or puts it on a controller with assign() and moves that with turn(). Choosing
 * a patch takes effect at once in the engine, while actions on the document and the configuration
 * wait until deliver() hands them over, as the main window would. Tests that deliver such actions
 * therefore make the window controllers first. Outcomes are read from the engine, the document,
 * the configuration and the user settings.
 */
#include <gtest/gtest.h>

#include <QLocale>

#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Engine/CountedMapping.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/testing/Eventually.h"

namespace {

using enum WsAction;

// A concert with the patches Piano and Organ, and a set with the patch Solo.
struct Actions : testing::Test, MappedConcert {
    // Leaves three patches in the order Piano, Organ, Solo, with Organ current. The numbers are
    // reset after the set has been added, so that Solo counts as the third.
    Actions()
    {
        organ->setPatchChangeNumber(5);
        organ->setHasProgramChange(true);
        set->setName("Ballads");
        set->addPatch(solo);
        document.concert()->addSet(set);
        document.concert()->resetCurrentPatchNumbers();
        changeTo(organ);
    }
    // These settings would outlive the test, so they are removed to let the next one start from
    // the defaults.
    ~Actions() override
    {
        for (const char* key : {"metronomeEnabled", "globalTuning"})
            UserSettings::standard().remove(key);
    }

    // The tests here give a reference only for Script, where it is the path of the file.
    std::shared_ptr<WsActionParameterMapping> actionOf(WsAction action, const QString& reference = {})
    {
        return WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), reference, &document);
    }
    // Assigned to a controller of that number.
    std::shared_ptr<WsActionParameterMapping> assign(WsAction action, int32_t controller, int32_t type)
    {
        const auto mapping = actionOf(action);
        addMapping(*document.concert(), addControl(controller, type), mapping);
        // The mapping has to be in the concert before the engine is rebuilt, or the rebuild could
        // not take it in.
        rebuild();
        return mapping;
    }
    // Plays a patch that differs from what was saved.
    void editPiano()
    {
        // The order matters: the volume is changed after the mixer was told of the save, so the
        // change counts as an edit. 50 << 24 is on the scale whose top is 127 << 24, or
        // 0x7F000000.
        changeTo(patch);
        document.mixerModel()->concertWasSaved();
        piano->setLongVolume(50 << 24);
    }
    // What the main window does of it.
    void deliver() { engine->mainThreadDeliverInDocument(&document); }

    std::shared_ptr<WsPatch> organ = addPatch("Organ");
    std::shared_ptr<WsSet> set = ::make<WsSet>(&document);
    std::shared_ptr<WsPatch> solo = WsPatch::patchWithNameAndDocument("Solo", &document);
};

}  // namespace

TEST_F(Actions, showHowThingsStand)
{
    configuration.setIsMasterMutedFromMapping(true, nullptr);
    configuration.setIsTunerActive(true);
    configuration.setGlobalTuning(-7);
    configuration.setCpuLoad(40);
    configuration.setTempo(95);
    // The part is the place of the value in its range: patch 2 of 1 to 3 gives (2 - 1) / (3 - 1) =
    // 0.5. Tempo counts in ten-thousandths, so 95 is 950,000, and (950,000 - 50,000) / 9,850,000 =
    // 0.0914. Tuning is shifted by 100, so -7 cents are 93 of 200. The load is a percentage in
    // spite of its range of 0 to 1. Steps of ten patches stop at the first and last patch.
    const struct {
        WsAction action;
        int32_t low, high;
        int32_t value;
        float part;
        bool isOn;
        const char* text;
    } cases[] = {
        {PreviousPatch, 0, 0, 0, 0, false, "Piano"},
        {CurrentPatch, 1, 3, 2, 0.5F, false, "Organ"},
        {NextPatch, 0, 0, 0, 0, false, "Solo"},
        {PreviousSet, 0, 0, 0, 0, false, "Ballads"},
        {CurrentSet, 1, 1, 0, 0, false, "Untitled Concert"},
        {NextSet, 0, 0, 0, 0, false, "Ballads"},
        {Concert, 0, 1, 0, 0, false, "Untitled Concert"},
        {Tuner, 0, 1, 1, 1, true, "On"},
        {MasterMute, 0, 1, 1, 1, true, "Muted"},
        {TapTempo, 50'000, 9'900'000, 950'000, 0.0914F, false, "95.0"},
        {MIDIDisplay, 0, 1, -1, 0, false, ""},
        {Panic, 0, 1, 0, 0, false, "---"},
        {TenPatchesOn, 0, 0, 0, 0, false, "Solo"},
        {TenPatchesBack, 0, 0, 0, 0, false, "Piano"},
        {CPULoad, 0, 1, 40, 0.4F, false, "40%"},
        {CurrentPatchNumber, 1, 3, 2, 0.5F, false, "2"},
        {PlayStop, 0, 1, 0, 0, false, "Stopped"},
        {ResetCompare, 0, 1, 0, 0, false, "---"},
        {CurrentProgramNumber, 0, 127, 5, 5 / 127.0F, false, "5"},
        {MasterTune, 0, 200, 93, 93 / 200.0F, false, "-7 cents"},
        {Play, 0, 1, 0, 0, false, "Stopped"},
        {Stop, 0, 1, 1, 1, true, "Stopped"},
        {BeatCount, 0, 1, 1, 1, true, "1. 1"},
        {Metronome, 0, 1, 0, 0, false, "Off"},
        {Record, 0, 1, 0, 0, false, "---"},
        {NumberOfActions, 0, 0, 0, 0, true, "---"},
    };
    // Each row makes a new mapping, which has to read the present state by itself, as no event is
    // sent to it.
    for (const auto& [action, low, high, value, part, isOn, text] : cases) {
        const auto mapping = actionOf(action);
        const auto name = mapping->name().toStdString();
        EXPECT_EQ(mapping->rangeLow(), low) << name;
        EXPECT_EQ(mapping->rangeHigh(), high) << name;
        EXPECT_EQ(mapping->longValue(), value) << name;
        EXPECT_NEAR(mapping->floatValue(), part, 0.001F) << name;
        EXPECT_NEAR(mapping->inputFloatValue(), part, 0.001F) << name;
        EXPECT_EQ(mapping->boolValue(), isOn) << name;
        EXPECT_EQ(mapping->stringValue(), text) << name;
    }

    select(set);
    EXPECT_EQ(actionOf(CurrentPatch)->stringValue(), "---") << "a set is no patch";
    EXPECT_EQ(actionOf(CurrentProgramNumber)->stringValue(), "---");
    EXPECT_EQ(actionOf(CurrentSet)->stringValue(), "Ballads");
    // Solo lies in the set, so its set is current although the patch is what was selected.
    select(solo);
    EXPECT_EQ(actionOf(CurrentSet)->stringValue(), "Ballads");
    EXPECT_EQ(actionOf(CurrentSet)->floatValue(), 0) << "there is only one";
    EXPECT_EQ(actionOf(CurrentPatch)->stringForLongValue(9), "---");

    const auto time = actionOf(CurrentTime);
    // 3723 seconds are 1 hour, 2 minutes and 3 seconds. How they are written depends on the
    // default locale, so this looks just for the two parts; the exact text is checked with a fixed
    // locale below.
    EXPECT_EQ(time->stringForLongValue(3723).count("02"), 1) << qPrintable(time->stringForLongValue(3723));
    EXPECT_EQ(time->stringForLongValue(3723).count("03"), 1);
    const QLocale before;
    QLocale::setDefault(QLocale("es_ES"));
    EXPECT_EQ(time->stringForLongValue(3723), "1:02:03");
    // The default locale holds for the whole process, so it is put back for the tests that follow.
    QLocale::setDefault(before);
}

TEST_F(Actions, showWhatComesIn)
{
    const auto display = actionOf(MIDIDisplay), clock = actionOf(MIDIBeatClock);
    // Hands one message to both mappings, as the engine would, so each has to leave out what is
    // not for it. The channel is the low half of the status and is shown counted from one: 0x89 is
    // the end of a note on channel 10.
    const auto receive = [&](uint8_t status, int first = 0, int second = 0) {
        const auto activity = MIDIActivity::of({}, eventFromMessage(status, uint8_t(first), uint8_t(second)));
        for (const auto& mapping : {display, clock})
            mapping->activateMappingWithInfo(MappingEvent::MIDIActivity, {.activity = activity});
    };
    receive(0xB0, 7, 100);
    EXPECT_EQ(display->stringValue(), "1 CC 7 100");
    EXPECT_EQ(display->inputFloatValue(), 1);
    receive(0x89, 60);
    EXPECT_EQ(display->stringValue(), "10 C3 OFF");
    receive(0xC2, 5);
    EXPECT_EQ(display->stringValue(), "3 PC 5");
    receive(0xD0, 7);
    EXPECT_EQ(display->stringValue(), "1 AT 7");

    // Sends that many clocks and tells the beat shown afterwards; with 0 it just reads.
    const auto pulse = [&](int clocks) {
        while (clocks-- > 0)
            receive(0xF8);
        return clock->stringValue();
    };
    // MIDI has 24 clocks to a beat, so a bar of four beats has 96. The calls below send 12, 1 and
    // 82, in all 95, which is still beat 4, and one more begins bar 2.
    receive(0xFA);
    EXPECT_EQ(pulse(12), "1. 1");
    EXPECT_EQ(clock->longValue(), 0);
    pulse(1);
    EXPECT_EQ(clock->longValue(), 1);
    EXPECT_EQ(display->stringValue(), "Start") << "the start, and not the clock";
    EXPECT_EQ(pulse(82), "1. 4");
    EXPECT_FALSE(clock->momentaryFeedback());
    EXPECT_EQ(pulse(1), "2. 1");
    EXPECT_TRUE(clock->momentaryFeedback()) << "a light flashes at the beat";
    // A new start in the middle of a bar goes back to the first beat.
    receive(0xFA);
    EXPECT_EQ(pulse(0), "1. 1");
}

TEST_F(Actions, followEventsButNotTheirOwn)
{
    // The mappings are made before the configuration changes, so they still hold the old state
    // until an event tells them to read it again.
    const auto mute = actionOf(MasterMute), tuner = actionOf(Tuner), patch = actionOf(CurrentPatch);
    const auto isLit = [](const auto& mapping) { return mapping->inputFloatValue() == 1; };
    configuration.setIsMasterMutedFromMapping(true, nullptr);
    configuration.setIsTunerActive(true);
    // The event names the mapping itself as its source, so it is ignored and the light stays as it
    // was.
    mute->activateMappingWithInfo(MappingEvent::masterMute, {.mapping = mute});
    EXPECT_FALSE(isLit(mute));
    // Without a source the event is followed, but just by the action it is about: the tuner is
    // active too, yet stays dark.
    for (const auto& mapping : {mute, tuner})
        mapping->activateMappingWithInfo(MappingEvent::masterMute, {});
    EXPECT_TRUE(isLit(mute));
    EXPECT_FALSE(isLit(tuner));

    addPatch("Pad");
    // The new patch makes four, and the mapping learns its new upper end from this event.
    patch->activateMappingWithInfo(MappingEvent::nodesUpdate, {});
    EXPECT_EQ(patch->rangeHigh(), 4);
}

TEST_F(Actions, followAChangeOnceEachHoweverManyAreEqual)
{
    using CountedAction = CountedMapping<WsActionParameterMapping>;
    // Shared by the 200 mappings as their counter, so it has to outlive them.
    size_t work = 0;
    std::vector<std::shared_ptr<CountedAction>> actions;
    for (int i = 0; i < 200; ++i) {
        actions.push_back(make<CountedAction>(work, int32_t(MasterMute), QString(), &document));
        // Each mapping gets an identity of its own, so that 200 equal mappings stand side by side
        // in the map.
        const Key identity = std::make_shared<WsPluginIdentity>();
        document.hardwareSetup()->addPluginIdentity(identity);
        document.concert()->engineNode()->parameterMappingMap()->addObjectForKey(actions.back(), identity);
    }
    rebuild();
    // The work of the rebuild is left out; what counts is the one event and the setups after it.
    work = 0;
    configuration.setIsMasterMutedFromMapping(true, nullptr);
    engine->mappingEngine().activateMappingEvents(MappingEvent::masterMute, {});
    for (const auto& action : actions)
        EXPECT_EQ(action->inputFloatValue(), 1);
    for (const auto& action : actions)
        action->setupObject();  // as when a concert is opened
    EXPECT_GE(work, actions.size());
    // The limit grows with the number of mappings: 2,000 for 200. If each one went through all its
    // equals, it would be 200 * 200 = 40,000.
    EXPECT_LE(work, 10 * actions.size());
}

TEST_F(Actions, reachEveryPatchWithAFaderAlsoWhenTheFirstOneIsSkipped)
{
    // With Piano skipped, Organ is the first patch to reach, so the lower end of the fader must
    // lead there.
    patch->setDisabled(true);
    document.concert()->resetCurrentPatchNumbers();
    assign(CurrentPatch, 20, WsController::Absolute);
    // Organ is current at the start, so the fader goes up first; that way both moves have to
    // change the patch.
    for (const auto& [value, chosen] : {std::pair {127, solo}, {0, organ}}) {
        turn(20, value);
        EXPECT_EQ(engine->chosenNode(), chosen->engineNode()) << value;
    }
}

TEST_F(Actions, haveTheStageShowANewNameOfTheCurrentPatch)
{
    const auto name = assign(CurrentPatch, 20, WsController::Absolute);
    // Binds the notifications to this thread, where tick delivers them while eventually() waits;
    // the binding is undone at the end.
    engine->workspaceCenter().bindToCurrentThread();
    QString shown;
    // Updates of other mappings leave the text as it is.
    const auto observation =
        engine->workspaceCenter().addObserver(WsCorvinaEngine::workspaceParameterUpdatedNotification,
            [&](const auto& update) { shown = update.mapping == name ? name->stringValue() : shown; });
    const auto tick = [&] { engine->calculateThreadDeliverWithSetup(document.hardwareSetup()); };
    engine->beginProcessing();
    // Waiting for the old name first makes sure that the new one comes from the renaming and not
    // from the first update.
    ASSERT_TRUE(eventually([&] { return shown == "Organ"; }, tick));
    organ->setName("Harmonium");
    EXPECT_TRUE(eventually([&] { return shown == "Harmonium"; }, tick));
    engine->workspaceCenter().unbind();
}

// What the buttons and faders of a desk do through the main window.
TEST_F(Actions, areDoneByThePressOfAButton)
{
    document.makeWindowControllers();
    // A momentary button acts while it is held, so its release is a value of its own that must do
    // nothing. The alternate buttons below switch on with one press.
    constexpr auto button = WsController::ButtonMomentary;
    assign(NextPatch, 20, button);
    assign(Play, 21, button);
    assign(Stop, 22, button);
    const auto mute = assign(MasterMute, 23, WsController::ButtonAlternate);
    assign(Metronome, 24, WsController::ButtonAlternate);
    const auto tune = assign(MasterTune, 25, WsController::Absolute);
    // Both steps are needed: turn() moves the control in the engine, and deliver() carries out
    // what that asks of the document.
    const auto press = [&](int controller) {
        turn(controller, 127);
        deliver();
    };
    const auto release = [&](int controller) {
        turn(controller, 0);
        deliver();
    };

    press(20);
    EXPECT_EQ(engine->chosenNode(), solo->engineNode());
    // The release must not move on to a further patch.
    release(20);
    EXPECT_EQ(engine->chosenNode(), solo->engineNode());

    press(21);
    EXPECT_TRUE(document.sequencerIsPlaying());
    // Stopped by hand before the release, so that a second start by the release would be noticed.
    document.sequencerStop();
    release(21);
    EXPECT_FALSE(document.sequencerIsPlaying()) << "a release starts nothing";

    press(23);
    EXPECT_TRUE(configuration.isMasterMuted());
    EXPECT_TRUE(mute->boolValue());
    press(24);
    EXPECT_TRUE(UserSettings::standard().boolForKey("metronomeEnabled"));
    EXPECT_TRUE(document.sequencerIsPlaying()) << "the metronome needs it";
    press(22);
    EXPECT_FALSE(document.sequencerIsPlaying());

    // The two ends of the fader are the two ends of the tuning: 0 gives -100 cents and a long
    // value of 0, 127 gives 100 cents and 200.
    for (const auto& [position, cents] : {std::pair {0, -100}, {127, 100}}) {
        turn(25, position);
        deliver();
        EXPECT_EQ(configuration.globalTuning(), cents);
        EXPECT_EQ(UserSettings::standard().intForKey("globalTuning"), cents);
        EXPECT_EQ(tune->longValue(), cents + 100);
    }
}

TEST_F(Actions, areRunOnceByAKnobThatIsTurnedSlowlyWhileMusicPlays)
{
    document.makeWindowControllers();
    const auto knob = addControl(20);
    addMapping(*document.concert(), knob, actionOf(Play));
    rebuild();
    // The first turn starts the music before anything is counted.
    turn(20, 100);
    deliver();
    EXPECT_TRUE(document.sequencerIsPlaying());
    int starts = 0;
    // Counts the notices from here on, so the start above is not among them.
    const auto observation = document.observe("sequencerIsPlaying", [&](const auto&) { ++starts; });
    // Looked up after rebuild(), so that it is the state of the control the engine now uses.
    const auto& state = *engine->mappingEngine().controlOnScreen(knob)->state;
    // The knob goes to 50, 49 and 48. After each step 0.3 seconds pass, so the next one counts as
    // a new movement and not as part of the last, and still there may be just one notice in all.
    for (int value = 50; value > 47; --value) {
        turn(20, value);
        deliver();
        ASSERT_TRUE(eventually([&] { return microsecondsNow() > state.movedAt + 300'000; }));
        deliver();
    }
    EXPECT_EQ(starts, 1);
}

TEST_F(Actions, stayLitWhenPlayOrStopIsPressedAgain)
{
    document.makeWindowControllers();
    int32_t controller = 20;
    // The buttons get the controllers 21, 22 and 23. The sequencer keeps its state from one action
    // to the next, so Continue is pressed while Play still runs.
    for (const auto action : {Play, Continue, Stop}) {
        const auto button = addControl(++controller, WsController::ButtonMomentary);
        addMapping(*document.concert(), button, actionOf(action));
        rebuild();
        const auto& state = *engine->mappingEngine().controlOnScreen(button)->state;
        // From the second press on the action changes nothing in the sequencer, so no change of
        // state would light the button again.
        for (int presses = 1; presses <= 3; ++presses) {
            turn(controller, 127);
            // The release puts the button at 0 before anything is delivered; its light must come
            // from the action.
            turn(controller, 0);
            deliver();
            // Until the hand has left the switch, the button has the position that the press gave it.
            const auto isLeft = [&] { return microsecondsNow() > state.movedAt + 300'000; };
            ASSERT_TRUE(eventually(isLeft));
            deliver();
            EXPECT_GT(state.position, 0) << int(action) << ", press " << presses;
        }
    }
}

// The mouse may hold a fader for as long as a song lasts.
TEST_F(Actions, thatAMusicianNeedsAtOnceComeBeforeAllOthers)
{
    document.makeWindowControllers();
    constexpr auto button = WsController::ButtonMomentary;
    // Without an edit there would be nothing to compare, and ResetCompare would stay off even when
    // it is delivered.
    editPiano();
    assign(ResetCompare, 20, WsController::ButtonAlternate);
    assign(MasterMute, 21, WsController::ButtonAlternate);
    assign(Play, 22, button);
    assign(MasterTune, 23, WsController::Absolute);
    configuration.setGlobalTuning(0);
    // The four are moved before anything is delivered, so they wait together and the next call has
    // to choose among them.
    for (const int controller : {20, 21, 22, 23})
        turn(controller, 127);
    engine->mainThreadDeliverUrgentActions(&document);
    EXPECT_TRUE(configuration.isMasterMuted());
    EXPECT_TRUE(document.sequencerIsPlaying());
    EXPECT_EQ(configuration.globalTuning(), 100);
    EXPECT_FALSE(configuration.resetCompareActive());
    // Taken back by hand: if the full delivery ran the mute a second time, it would be on again.
    configuration.setIsMasterMutedFromMapping(false, nullptr);
    deliver();
    EXPECT_TRUE(configuration.resetCompareActive());
    EXPECT_FALSE(configuration.isMasterMuted()) << "each is done once";
    document.sequencerStop();
    configuration.setGlobalTuning(0);
}

TEST_F(Actions, showNoComparisonOfAPatchThatWasNotEdited)
{
    document.makeWindowControllers();
    assign(ResetCompare, 20, WsController::ButtonAlternate);
    // Goes to 0 first, so that each call is a fresh press and not a value the button already has.
    const auto isShownAfterPress = [&] {
        turn(20, 0);
        turn(20, 127);
        deliver();
        return configuration.resetCompareActive();
    };
    EXPECT_FALSE(isShownAfterPress());
    editPiano();
    // The first press showed nothing, so it must not count as switched on, or this one would
    // switch off.
    EXPECT_TRUE(isShownAfterPress());
}

TEST_F(Actions, tapATempoOrSetItWithAFader)
{
    const auto tempo = actionOf(TapTempo);
    const WsController fader({}, 1, 20, WsController::Absolute);
    // A fader sets the tempo in proportion to its top, 990. The bottom value is top * 5 / 990 =
    // 10,761,143, the lowest tempo, and a lower value such as 0 is held at 5. Half of the top
    // gives 495.
    constexpr int32_t top = 0x7F000000, bottom = 0xA433B7;
    const struct {
        int32_t value;
        float tempo;
    } cases[] = {{bottom, 5}, {top, 990}, {top / 2, 495}, {0, 5}};
    for (const auto& [value, expected] : cases) {
        tempo->executeActionFromControllerWithValue(fader, value);
        EXPECT_NEAR(configuration.tempo(), expected, 0.1F) << value;
    }
    configuration.setTempo(100);
    EXPECT_FALSE(tempo->momentaryFeedback());
    // An empty controller is no fader, so its value is taken as a tap: the light flashes, and the
    // height of the value does not matter.
    tempo->executeActionFromControllerWithValue({}, top);
    EXPECT_TRUE(tempo->momentaryFeedback());
    EXPECT_EQ(configuration.tempo(), 100) << "one tap is no tempo yet";
    // Text is read in the same ten-thousandths, and the unit behind the number is passed over.
    EXPECT_EQ(tempo->longValueForString("123.4 bpm"), 1'234'000);
}

TEST_F(Actions, comeBackWithTheConcert)
{
    // Holds back work meant for the main thread until run() is called.
    ManualMainThread mainThread;
    WsUnarchiverDelegate delegate(&document, WsUnarchiverDelegate::Concert);
    // Sends a mapping through an archive and back, with the same delegate on both ways.
    const auto copyOf = [&](const auto& mapping) {
        return objectIn<WsActionParameterMapping>(KeyedUnarchiver::unarchivedObject(
            KeyedArchiver::archivedData(variantOf(mapping), PropertyListFormat::Binary, &delegate), &delegate));
    };
    const auto script = copyOf(actionOf(Script, "/scripts/lights.lua"));
    // The lines below use the pointer, so the test ends here if nothing came back.
    ASSERT_TRUE(script);
    EXPECT_EQ(script->stringReference(), "/scripts/lights.lua");
    EXPECT_EQ(script->stringValue(), "lights");
    EXPECT_TRUE(script->isEqual(*actionOf(Script, "/scripts/lights.lua")));
    EXPECT_FALSE(script->isEqual(*actionOf(Script, "/scripts/smoke.lua")));

    // A script inside the concert moves along when the concert gets another path, both in the
    // mapping that lived through it and in a copy archived afterwards. A script elsewhere keeps
    // its path.
    document.setFilePath("/sets/Monday.concert");
    const auto own = actionOf(Script, "/sets/Monday.concert/Corvina Scripts/lights.lua");
    document.setFilePath("/tours/Tuesday.concert");
    for (const auto& moved : {own, copyOf(own)})
        EXPECT_EQ(moved->stringReference(), "/tours/Tuesday.concert/Corvina Scripts/lights.lua");

    const auto tempo = copyOf(actionOf(TapTempo));
    EXPECT_TRUE(tempo->needsMomentaryFeedback());
    EXPECT_EQ(tempo->maxLongValue(), 9'900'000);
    const auto patch = copyOf(actionOf(CurrentPatch));
    // The range of a restored patch action is looked at after the waiting work has run; then it
    // counts the three patches of the document.
    mainThread.run();
    EXPECT_EQ(patch->rangeHigh(), 3);
}
