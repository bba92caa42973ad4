// How values reach mixer controls, and what the mouse makes of them.
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPGCHKnob.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSDrumPads.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/testing/Benchmark.h"

namespace {

using enum WsEventType;
using MixerValues = MixerStage;

// Both reports arrive before the first tick, so that tick must show 0.8 although 0.1 has already
// replaced it. The second tick comes without a new report and catches up with 0.1, which the label
// gives as 10 %. A control that took just the newest value at each tick would lose the short peak.
TEST_F(MixerValues, aValueThatIsGoneBeforeTheTickShowsOnce)
{
    const auto knob = add("Round Knob");
    mapToScript(knob);
    report(knob, 0.8F);
    report(knob, 0.1F);
    tick(knob);
    EXPECT_FLOAT_EQ(knob->mixerItem()->value(), 0.8F);
    tick(knob);
    EXPECT_FLOAT_EQ(knob->mixerItem()->value(), 0.1F);
    EXPECT_EQ(labelOf(knob), "Cutoff\n10 %");
    // The mapping is made on the spot and was not given to the knob, so the call has to answer
    // false. Otherwise a change of some other mapping would be shown here.
    EXPECT_FALSE(knob->parameterMapsChangedValueChanging(make<WsPassThroughParameterMapping>(), true)) << "not its own";
}

// Here the values come through the engine and not through report(). The label follows the mapping
// as it is set, the strip's pan as it changes, and the removal of the mapping, after which two
// blank lines are left and the knob is dimmed.
TEST_F(MixerValues, theEngineTellsOfNewMappingsAndValues)
{
    const auto knob = add("Round Knob");
    // Waits for a label. The second function delivers the engine's messages to the document first
    // and calculates the stage after that, so that what has just been delivered can show in the
    // label when it is compared next.
    const auto shows = [&](const QString& label) {
        return eventually([&] { return labelOf(knob) == label; },
            [&] {
                document.corvinaEngine()->mainThreadDeliverInDocument(&document);
                stage().calculate();
            });
    };
    document.corvinaEngine()->beginProcessing();
    patch->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, BaseplateParameter::Pan), 0,
        knob->identity());
    ASSERT_TRUE(shows("Pan\n0"));
    piano->setIntPan(-32);
    ASSERT_TRUE(shows("Pan\n-32"));
    EXPECT_TRUE(knob->mixerItem()->fromCenter());
    patch->removeAllParameterMappingsForPluginIdentity(knob->identity());
    EXPECT_TRUE(shows(" \n "));
    EXPECT_TRUE(drawn(knob).drawDimmed);
}

// With name and value combined into one line, the label gives the value while the highlight lasts
// and the name again once it is over. The ticks after the report add up to 1, 2.5 and 4.1 seconds,
// and the highlight reads 1, 0.5 and 0.
TEST_F(MixerValues, aChangeIsHighlightedForFourSecondsAndThenCostsNothing)
{
    const auto knob = add("Directional Knob");
    knob->setCombineParameterAndValue(true);
    mapToScript(knob);
    EXPECT_EQ(labelOf(knob), "Cutoff");
    // Turns the drawn brightness back into a highlight from 0 to 1. The knob rests at a brightness
    // of 1.75 and gains 1.12 at full highlight, so half a highlight is drawn as 2.31.
    const auto highlightAfter = [&](double seconds) {
        tick(knob, seconds);
        return (drawn<WsRTCHKnob>(knob).brightness - 1.75F) / 1.12F;
    };
    report(knob, 0.4F);
    EXPECT_NEAR(highlightAfter(1), 1, 1e-4);
    EXPECT_NEAR(highlightAfter(1.5), 0.5, 1e-4);
    EXPECT_EQ(labelOf(knob), "40 %");
    // Compared exactly, unlike the values before it: the brightness has to be back at its resting
    // value, not merely close to it.
    EXPECT_EQ(highlightAfter(1.6), 0);
    EXPECT_EQ(labelOf(knob), "Cutoff");
    // One more tick without news lets the knob settle. After it the knob must no longer ask to be
    // calculated, or each resting control would cost time at every tick.
    tick(knob);
    EXPECT_FALSE(knob->needsCalculate());

    // While the button is held the highlight does not fade, not even after ten seconds. The fade
    // begins with the release: the tick of 1.5 seconds after it reads 0.5, just as the one after
    // the report did.
    send(knob, {LeftMouseDown});
    EXPECT_NEAR(highlightAfter(10), 1, 1e-4);
    send(knob, {LeftMouseUp});
    EXPECT_NEAR(highlightAfter(1.5), 0.5, 1e-4);
}

// The lines keep a fixed order: object name, strip, plug-in, parameter, value. An object name that
// is switched on but empty still takes a line, with a blank in it.
TEST_F(MixerValues, theLabelHasALineForEachThingThatIsSwitchedOn)
{
    const auto knob = add("Round Knob");
    mapToScript(knob);
    knob->setShowObjectName(true);
    knob->setShowChannelStripName(true);
    knob->setShowPluginName(true);
    show(knob, 0.5F);
    EXPECT_EQ(labelOf(knob), " \nLead\nFilter\nCutoff\n50 %");
    // The line break at the end of the name must not produce another line in the label. The custom
    // label takes the place of the parameter's name, so "Tone" stands where "Cutoff" was.
    knob->setObjectName("K1\n");
    knob->setCustomLabel("Tone");
    knob->setShowPluginName(false);
    tick(knob);
    EXPECT_EQ(labelOf(knob), "K1\nLead\nTone\n50 %");
    // Of the five lines only the strip's name is still switched on, and that is not enough for a
    // label to be shown.
    knob->setShowObjectName(false);
    knob->setShowParameterName(false);
    knob->setShowParameterValue(false);
    EXPECT_FALSE(knob->isLabelShowing()) << "the strip's name alone";
}

// Goes through the window modes with a fader and a wheel that have no mapping. Outside layout mode
// the fader is dimmed at first; in layout mode it is drawn normally and rests at the top with 127,
// while the wheel rests at 0.
TEST_F(MixerValues, anUnmappedControlRestsDimmedAndShowsItsControllerInLayoutMode)
{
    const auto fader = add("Vertical Fader"), wheel = add("Mod/Pitch Wheel", {40, 10, 10, 20});
    EXPECT_TRUE(drawn(fader).drawDimmed);
    setMode(WsWindowMode::Layout);
    EXPECT_FALSE(drawn(fader).drawDimmed);
    EXPECT_EQ(labelOf(fader), "Parameter\n127");
    EXPECT_EQ(fader->mixerItem()->value(), 1);
    EXPECT_EQ(labelOf(wheel), "Parameter\n0");

    // The move comes from another port reference and channel than the assignment made next. The
    // label must therefore take its name from the controller that moved, not from the assigned
    // one.
    const WsController moved(upper, 1, 7, WsController::Absolute, 32);
    assign(fader, WsController(WsMIDIPortReference::all(), 0, 7, WsController::Absolute));
    // The new assignment goes through the engine with the current hardware setup, and the stage is
    // calculated after it, before the move is posted.
    document.corvinaEngine()->calculateThreadDeliverWithSetup(manager.hardwareSetup());
    stage().calculate();
    document.corvinaEngine()->postNotificationOnWorkspaceThreadWithUserInfoDict(
        WsCorvinaEngine::workspaceControllerChangedNotification, {{fader->identity()}, moved});
    stage().calculate();
    EXPECT_EQ(labelOf(fader), moved.controllerName() + "\n32");
    EXPECT_FLOAT_EQ(fader->mixerItem()->value(), 32.F / 127);
    // This notification carries no mapping, only the fader's identity. It must leave the position
    // at 32 / 127, about 0.25, and not put the fader back to where an unmapped control rests.
    document.corvinaEngine()->postNotificationOnWorkspaceThreadWithUserInfoDict(
        WsCorvinaEngine::workspaceParameterUpdatedNotification, {nullptr, fader->identity()});
    stage().calculate();
    EXPECT_FLOAT_EQ(fader->mixerItem()->value(), 32.F / 127) << "what the move drives tells of it, too";
    // Edit mode drops what the controller has shown: the value is 0 and the fader is not dimmed.
    setMode(WsWindowMode::Edit);
    EXPECT_EQ(fader->mixerItem()->value(), 0);
    EXPECT_FALSE(drawn(fader).drawDimmed);
}

// The control gets a pass-through mapping in slot 0 and a translating one in slot 1, and then an
// output mapping to the modulation controller. Slot 0 takes that controller over together with its
// value of 40, whereas slot 1 must keep the foot controller.
TEST_F(MixerValues, onlyATargetThatPassesMessagesOnShowsWhatWasSent)
{
    const auto wheel = add("Round Knob");
    const WsController modulation(Port::all(), 1, midi::Modulation, WsController::Absolute, 40);
    const WsController foot(Port::all(), 1, midi::Foot, WsController::Absolute);
    patch->setMappingAtIndexForPluginIdentity(make<WsPassThroughParameterMapping>(), 0, wheel->identity());
    patch->setMappingAtIndexForPluginIdentity(
        WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(0, foot), 1, wheel->identity());
    manager.setOutputMappingFromPluginIdentityToController(wheel->identity(), modulation);
    // Asks the patch for the mapping in the slot each time, so the check is made on what the patch
    // holds and not on the objects that were handed to it.
    const auto sent = [&](int slot) {
        return patch->mappingForPluginIdentityAtIndex(wheel->identity(), slot)->parameterMapping()->controller();
    };
    EXPECT_EQ(sent(0)->value(), 40);
    EXPECT_EQ(sent(1)->controllerID(), midi::Foot) << "the user has chosen it";
}

// The fader keeps its controller while the knob is first given the same one and then loses it.
// Neither step may change the fader's label, though both concern a controller with the fader's
// number.
TEST_F(MixerValues, unassigningAControlLeavesAnotherOneWithTheSameController)
{
    const auto fader = add("Vertical Fader"), knob = add("Round Knob", {40, 40, 12, 17});
    const WsController modulation(WsMIDIPortReference::all(), 0, midi::Modulation, WsController::Absolute, 32);
    assign(fader, modulation);
    setMode(WsWindowMode::Layout);
    const auto label = labelOf(fader);
    ASSERT_EQ(label, modulation.controllerName() + "\n32");

    // Only the type differs: port, channel and number stay those of the fader's controller.
    // Whoever looked for controls by these alone would take the fader for the one that is being
    // unassigned.
    auto unassigned = modulation;
    unassigned.setType(WsController::Invalid);
    for (const auto& controller : {modulation, unassigned}) {
        assign(knob, controller);
        document.corvinaEngine()->calculateThreadDeliverWithSetup(manager.hardwareSetup());
        stage().calculate();
        EXPECT_EQ(labelOf(fader), label);
    }
    EXPECT_EQ(labelOf(knob), "Parameter\n127");

    // A further update with the old controller reaches the engine after the knob has lost it. The
    // knob has to stay at its resting 127 and not go to 32.
    document.corvinaEngine()->updateAssignmentWithController(modulation);
    document.corvinaEngine()->calculateThreadDeliverWithSetup(manager.hardwareSetup());
    stage().calculate();
    EXPECT_EQ(labelOf(knob), "Parameter\n127") << "it does not follow the controller that it had";
}

// The value shown is 0, so the light comes from the momentary feedback alone. It must outlast a
// tick of 0.05 seconds and go out by itself later.
TEST_F(MixerValues, aTriggerLightsItsButtonForAMomentAndIsReset)
{
    const auto button = add("Button");
    const auto mapping = mapToScript(button);
    mapping->isTrigger = true;
    mapping->setMomentaryFeedback(true);
    show(button, 0);
    EXPECT_TRUE(drawn<WsRTButton>(button).isLit);
    tick(button, 0.05);
    EXPECT_TRUE(mapping->momentaryFeedback());
    // The length of the light is left open here, so its end is awaited by calculating the stage
    // repeatedly. The mapping's feedback must be cleared along with it; otherwise the flag would
    // still stand when the next trigger comes.
    EXPECT_TRUE(eventually([&] { return !drawn<WsRTButton>(button).isLit; }, [&] { stage().calculate(); }));
    EXPECT_FALSE(mapping->momentaryFeedback());
}

TEST_F(MixerValues, dragsAndTheWheelMoveTheParameterFromWhereItIs)
{
    // The expected changes follow from 250 units of movement for the whole range: 25 units make
    // 0.1. Shift divides this by 3, Shift with Ctrl by 10. Upward drags have negative y, while a
    // wheel step that raises the value has a positive one. Movement across a control's direction
    // does not count, and 900 units down would be -3.6 but stop at the end of the range, thus
    // -0.5. The inverted drawbar goes down when dragged up, and the text control ignores the
    // mouse.
    const struct {
        const char* type;
        WsInputEvent input;
        float change;
        bool isInverted = false;
    } cases[] = {
        {"Round Knob", {LeftMouseDragged, {}, {50, -25}}, 0.1F},
        {"Vertical Fader", {LeftMouseDragged, Qt::ShiftModifier, {0, -25}}, 0.1F / 3},
        {"Vertical Fader", {LeftMouseDragged, Qt::ShiftModifier | Qt::ControlModifier, {0, -25}}, 0.01F},
        {"Vertical Fader", {LeftMouseDragged, {}, {0, 900}}, -0.5F},
        {"Vertical Fader", {ScrollWheel, {}, {0, 25}}, 0.1F},
        {"Horizontal Fader", {LeftMouseDragged, {}, {-25, -50}}, -0.1F},
        {"Horizontal Fader", {ScrollWheel, {}, {25, 0}}, 0.1F},
        {"Organ Drawbar", {LeftMouseDragged, {}, {0, -25}}, -0.1F, true},
        {"Foot Pedal", {ScrollWheel, {}, {0, -25}}, -0.1F},
        {"Parameter Text", {LeftMouseDragged, {}, {0, -25}}, 0},
        {"Parameter Text", {LeftMouseDown, Qt::ControlModifier}, 0},
    };
    for (const auto& [type, input, change, isInverted] : cases) {
        SCOPED_TRACE(type);
        const auto control = add(type);
        control->setInvertDisplay(isInverted);
        const auto mapping = mapToStrip(control, BaseplateParameter::Volume);
        show(control, 0.5F);
        tick(control);
        // A drag belongs to a press, so it gets one first. The wheel needs none, and the row with
        // a press brings its own.
        if (input.type == LeftMouseDragged)
            send(control, {LeftMouseDown});
        send(control, input);
        // The tolerance is about half of one step of 1/127, which leaves room for a control that
        // moves in such steps.
        EXPECT_NEAR(mapping->inputFloatValue(), 0.5F + change, 0.004);
        EXPECT_FLOAT_EQ(control->mixerItem()->value(), 0.5F) << "only the engine's report moves it";
    }
}

// A sideways drag must not write the value back in rounded form. The nearest step to 0.4 is 51 /
// 127, about 0.4016, which the exact comparison would notice. The upward part that follows adds 25
// / 250 = 0.1.
TEST_F(MixerValues, aDragAcrossAFaderDoesNotMoveIt)
{
    const auto fader = add("Vertical Fader");
    const auto mapping = mapToStrip(fader, BaseplateParameter::Volume);
    show(fader, 0.4F);
    send(fader, {LeftMouseDown});
    send(fader, {LeftMouseDragged, {}, {50, 0}});
    EXPECT_FLOAT_EQ(mapping->inputFloatValue(), 0.4F) << "and not the nearest of 128 steps";
    send(fader, {LeftMouseDragged, {}, {50, -25}});
    EXPECT_NEAR(mapping->inputFloatValue(), 0.5, 0.004);
}

// Five units up add 5 / 250 = 0.02 to 0.63, so 0.65 is expected. A drag that began at the position
// of a light would be off by the distance between the value and that light.
TEST_F(MixerValues, aLevelMeterIsDraggedFromItsExactValue)
{
    const auto meter = add("Vertical Level Meter");
    const auto mapping = mapToStrip(meter, BaseplateParameter::Volume);
    show(meter, 0.63F);
    send(meter, {LeftMouseDown});
    send(meter, {LeftMouseDragged, {}, {0, -5}});
    EXPECT_NEAR(mapping->inputFloatValue(), 0.65, 0.004) << "and not from its highest light";
}

// No report and no tick come between the steps. Each takes off 5 / 250 = 0.02, together 0.1. If
// each step started from the 0.8 that is still shown, the result would be 0.78.
TEST_F(MixerValues, stepsOfTheWheelAddUpBeforeTheEngineHasAnswered)
{
    const auto fader = add("Vertical Fader");
    const auto mapping = mapToStrip(fader, BaseplateParameter::Volume);
    show(fader, 0.8F);
    for (int step = 0; step < 5; ++step)
        send(fader, {ScrollWheel, {}, {0, -5}});
    EXPECT_NEAR(mapping->inputFloatValue(), 0.7, 0.002);
}

TEST_F(MixerValues, theWheelForgetsStepsThatAreNoLongerInEffect)
{
    const auto fader = add("Vertical Fader");
    // Scrolls over the whole range while there is no mapping. If these steps were kept, the next
    // 25 units would end at 1 and not at 0.1.
    send(fader, {ScrollWheel, {}, {0, 250}});
    piano->setLongVolume(0);
    const auto mapping = mapToStrip(fader, BaseplateParameter::Volume);
    send(fader, {ScrollWheel, {}, {0, 25}});
    EXPECT_NEAR(mapping->inputFloatValue(), 0.1, 0.004) << "those from before it had this mapping";

    // The second report takes the fader from 0.1 back to 0. The next step must start there and
    // give 5 / 250 = 0.02; added to the earlier step it would give 0.12.
    show(fader, 0.1F);
    show(fader, 0);
    send(fader, {ScrollWheel, {}, {0, 5}});
    EXPECT_NEAR(mapping->inputFloatValue(), 0.02, 0.004) << "one that the hardware has taken back";
}

// The drag between press and release must have no effect, because the press has already set the
// default. Ten units would move the pan by 0.04, far more than the tolerance of 0.002 around 64 /
// 127.
TEST_F(MixerValues, aClickWithCtrlReturnsToTheDefault)
{
    const auto knob = add("Round Knob");
    const auto pan = mapToStrip(knob, BaseplateParameter::Pan);
    show(knob, 1);
    send(knob, {LeftMouseDown, Qt::ControlModifier});
    send(knob, {LeftMouseDragged, {}, {0, 10}});
    send(knob, {LeftMouseUp});
    EXPECT_NEAR(pan->inputFloatValue(), 64.0 / 127, 0.002);
}

TEST_F(MixerValues, aClickWithCtrlReturnsToTheDefaultAlsoWithAnotherRange)
{
    const auto fader = add("Vertical Fader");
    const auto volume = mapToStrip(fader, BaseplateParameter::Volume);
    auto& model = fader->mixerModel();
    // The mappings are updated before the click so that the range set just before it is in force.
    // The result is read from the mapping after the release.
    const auto click = [&] {
        updateMappings();
        send(fader, {LeftMouseDown, Qt::ControlModifier});
        send(fader, {LeftMouseUp});
        return volume->stringValue();
    };
    model.setRangeIsFlippedForMappingIndex(true, 0);
    EXPECT_EQ(click(), "0.0 dB");
    model.setRangeIsFlippedForMappingIndex(false, 0);
    model.setRangeLowForMappingIndex(volume->maxLongValue() / 2, 0);
    EXPECT_EQ(click(), "0.0 dB");
    // This range spans 120 values and unity lies 96 above its low end, at 0.8. The nearest of 128
    // positions is 102 / 127, which is 96.4 values up and rounds to 96, so unity can be met
    // exactly and the long value is compared, not the text.
    model.setRangeLowForMappingIndex(kPnVolumeUnity - 96, 0);
    model.setRangeHighForMappingIndex(kPnVolumeUnity + 24, 0);
    click();
    EXPECT_EQ(volume->longValue(), kPnVolumeUnity) << "the fader has more positions than the range has values";
}

// The drag of 500 units is twice the range and stops at 1. Ctrl is down only at the release, where
// it must not keep the wheel from returning to the middle. A scroll of 50 units would move it by
// 0.2 and has no release to end it, so it is ignored.
TEST_F(MixerValues, aPitchWheelSpringsBackWhateverKeyIsHeldAtTheRelease)
{
    const auto wheel = add("Mod/Pitch Wheel");
    const auto bend = map(wheel, make<WsPassThroughParameterMapping>(WsController::pitchWheelForMainController({})));
    send(wheel, {LeftMouseDown});
    send(wheel, {LeftMouseDragged, {}, {0, -500}});
    EXPECT_EQ(bend->inputFloatValue(), 1);
    send(wheel, {LeftMouseUp, Qt::ControlModifier});
    EXPECT_NEAR(bend->inputFloatValue(), 0.5, 0.004);
    send(wheel, {ScrollWheel, {}, {0, 50}});
    EXPECT_NEAR(bend->inputFloatValue(), 0.5, 0.004) << "nothing would bring it back from there";
}

TEST_F(MixerValues, buttonsToggleOrAreHeldAsTheirControllerAndMappingSay)
{
    // Each row gives the value before, during and after a press. A toggling button switches at the
    // press, with 0.5 as the border between off and on: 0.3 goes to 1 and 0.7 to 0. The foot
    // switch toggles at the release. "Button" is held only if its mapping is momentary and its
    // controller tells of releases; without a controller it stays at 1. "Sustain" is held without
    // one.
    const struct {
        const char* type;
        int controllerType;
        bool isMappingMomentary;
        float before, pressed, released;
    } cases[] = {
        {"Button", WsController::Invalid, false, 0.7F, 0, 0},
        {"Button", WsController::ButtonAlternate, false, 0.3F, 1, 1},
        {"Button", WsController::ButtonSingle, false, 0.7F, 0, 0},
        {"Button", WsController::ButtonMomentary, false, 0.7F, 0, 0},
        {"Button", WsController::ButtonMomentary, true, 0, 1, 0},
        {"Button", WsController::Note, true, 0, 1, 0},
        {"Button", WsController::Invalid, true, 0, 1, 1},
        {"Foot Switch", WsController::Invalid, false, 0, 0, 1},
        {"Foot Switch", WsController::Invalid, false, 1, 1, 0},
        {"Sustain", WsController::Invalid, true, 0, 1, 0},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.type << ' ' << one.controllerType << ' ' << one.before);
        const auto control = add(one.type);
        if (one.controllerType != WsController::Invalid)
            assign(control, WsController(upper, 1, 20, one.controllerType));
        // Puts the strip's volume on the same side of the middle as the value that is shown
        // afterwards, so that parameter and display agree on whether the button is on.
        piano->setLongVolume(one.before >= 0.5F ? 0x7F000000 : 0);
        const auto mapping = mapToStrip(control, BaseplateParameter::Volume);
        mapping->setMomentaryType(one.isMappingMomentary);
        updateMappings();
        show(control, one.before);
        tick(control);
        send(control, {LeftMouseDown});
        // A movement during the press must not change what the press has set, although the same
        // input would lower a fader.
        send(control, {LeftMouseDragged, {}, {0, 40}});
        EXPECT_EQ(mapping->inputFloatValue(), one.pressed);
        send(control, {LeftMouseUp});
        EXPECT_EQ(mapping->inputFloatValue(), one.released);
    }
}

TEST_F(MixerValues, aTickOfAHundredControlsOfWhichTenMove)
{
    stage().reshapeWithSize({1280, 800});
    std::vector<MixerControl> controls;
    for (int index = 0; index < 100; ++index) {
        // Twenty controls to a row, without overlap: the division comes first and drops the
        // remainder, so control 45 stands at x = 5 * 7 = 35 and y = 2 * 17 = 34.
        const QRectF place(index % 20 * 7, index / 20 * 17, 7, 17);
        controls.push_back(addMixerControl(stage(), index % 2 ? "Round Knob" : "Vertical Fader", place));
        mapToScript(controls.back());
    }
    constexpr int ticks = 100;
    const auto time = timeOf([&] {
        // Counting from 1 gives the ten controls a new value at each tick, from 0.01 to 1, so none
        // of the reports repeats the one before it.
        for (int step = 1; step <= ticks; ++step) {
            for (const auto& control : std::span(controls).first(10))
                report(control, float(step) / ticks);
            stage().calculate();
        }
    });
    reportTime("A tick of 100 controls, of which ten move", time / ticks, std::chrono::milliseconds(2));
    // Only the ten that were moved may still ask to be calculated. The other ninety must have
    // settled, or the measured time would include work for controls at rest.
    EXPECT_EQ(std::ranges::count_if(controls, &WsPMixerPlugin::needsCalculate), 10);
}

// ---- Drum pads ----

class DrumPads : public MixerStage {
protected:
    // The pad exists already when this body runs, since members are initialised before it. It gets
    // note 40 without velocity, and the handler then writes down each event as
    // channel:number:value, such as "10:40:127 ". The active document is set under the MIDI lock.
    DrumPads()
    {
        assign(pad, note(40, 0));
        stage().calculate();
        WsMIDIRegisterInputActivityHandler(&document, [this](Port, const CEv& event) {
            played.update([&](QString& all) {
                return all += QString("%1:%2:%3 ").arg(event.channel()).arg(event.data1).arg(event.value7());
            });
        });
        WsMIDILock();
        WsMIDISetActiveDocument(&document);
        WsMIDIUnlock();
    }
    // Runs while the document of the base class still exists. The default velocity lies in
    // settings shared by the whole process, so it is removed here to keep it out of later tests.
    ~DrumPads() override
    {
        WsMIDILock();
        WsMIDISetActiveDocument(nullptr);
        WsMIDIUnlock();
        UserSettings::standard().remove("defaultMIDIVelocity");
    }
    WsController note(uint8_t number, uint8_t velocity) const
    {
        return WsController::controllerWithNote(upper, 10, number, velocity);
    }
    // All events of one call are posted before a single calculation, so they fall into the same
    // tick. An empty list just lets one more tick pass.
    float lightAfter(std::initializer_list<WsController> events)
    {
        for (const auto& event : events)
            document.corvinaEngine()->postNotificationOnWorkspaceThreadWithUserInfoDict(
                WsCorvinaEngine::workspaceControllerChangedNotification, {{pad->identity()}, event});
        stage().calculate();
        return drawn<WsRTDrumPad>(pad).padColor.a;
    }
    // Compares the whole record, including the blank after the last event, and waits for it, since
    // the events need not have arrived when the mouse input returns.
    bool plays(const char* notes) const
    {
        return eventually([&] { return played.get() == notes; });
    }

    MixerControl pad = add("Drum Pad");
    // Guarded because the handler adds to it while the test reads it.
    Guarded<QString> played;
};

TEST_F(DrumPads, lightWithTheVelocityOfTheirOwnNote)
{
    EXPECT_FLOAT_EQ(lightAfter({note(40, 127)}), 1);
    // Neither another note's end nor a controller that merely has the number 40 may put the light
    // out.
    EXPECT_FLOAT_EQ(lightAfter({note(41, 0), WsController(upper, 10, 40, WsController::Absolute)}), 1);
    EXPECT_FLOAT_EQ(lightAfter({note(40, 0)}), 0);
    // The end of the hit is already there when the tick comes, yet the hit must light the pad
    // once; the next tick shows 0. The 0.16 is more than the plain proportion, 10 / 127 or about
    // 0.08.
    EXPECT_FLOAT_EQ(lightAfter({note(40, 10), note(40, 0)}), 0.16F) << "a soft hit that is shorter than a tick";
    EXPECT_FLOAT_EQ(lightAfter({}), 0);

    // A pad does not learn a controller that is not a note: its assignment stays note 40.
    pad->learnedController(WsController(upper, 1, 7, WsController::Absolute));
    EXPECT_EQ(manager.controllerForPluginIdentity(pad->identity()), note(40, 0));
}

TEST_F(DrumPads, endTheNoteThatThePressBeganWhateverHasChanged)
{
    send(pad, {LeftMouseDown});  // without a mapping
    send(pad, {LeftMouseUp});
    mapToStrip(pad, BaseplateParameter::Mute);
    // A note-on with velocity 0 means a note-off in MIDI. With a default of 0 the press must
    // therefore send 1, as the expected "10:40:1" says. The press made before there was a mapping
    // leaves nothing in the record.
    UserSettings::standard().setValue(0, "defaultMIDIVelocity");
    send(pad, {LeftMouseDown});
    // Changes both the pad's note and its mapping while it is held. The release must still end
    // note 40 on channel 10; an end for note 50 would leave the first one sounding.
    assign(pad, WsController::controllerWithNote(lower, 2, 50, 0));
    patch->removeAllParameterMappingsForPluginIdentity(pad->identity());
    send(pad, {LeftMouseUp});
    EXPECT_TRUE(plays("10:40:1 10:40:0 ")) << qPrintable(played.get());

    played = QString();
    mapToStrip(pad, BaseplateParameter::Mute);
    // The pressure decides the velocity, not the default of 0: 0.5 * 127 = 63.5, sent as 64.
    // Taking the pad off the stage has to end the note, as no release will reach it any more.
    send(pad, {.type = LeftMouseDown, .tabletPressure = 0.5F});
    stage().removeViewItems({pad});
    EXPECT_TRUE(plays("2:50:64 2:50:0 ")) << qPrintable(played.get());
}

TEST_F(DrumPads, playARollOfTwoFingers)
{
    mapToStrip(pad, BaseplateParameter::Mute);
    UserSettings::standard().setValue(0, "defaultMIDIVelocity");
    EXPECT_TRUE(pad->takesAllFingers());
    // Two presses come before the two releases. The second press has to end the running note
    // before it starts the next, and both releases together send a single end.
    for (const auto type : {LeftMouseDown, LeftMouseDown, LeftMouseUp, LeftMouseUp})
        send(pad, {type});
    EXPECT_TRUE(plays("10:40:1 10:40:0 10:40:1 10:40:0 ")) << qPrintable(played.get());
}

}  // namespace
