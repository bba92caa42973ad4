/*
 * Checks how hardware and screen controls move strips, plug-ins, messages and actions, and what
 * becomes of their values when patches change. A test builds a concert, gives its controls targets
 * with addMapping(), publishes them with rebuild() or changeTo(), and then moves hardware with
 * turn() or play() and the screen with moveOnScreen(). Messages to instruments are partly put off
 * until deliver(), which therefore stands before many checks of what a strip has received. Levels
 * are compared in 7 bits, the top of a 32-bit value, hence the shifts by 24. Some tests go deeper
 * and set times and positions in the state of a control themselves, so that they need not wait.
 */
#include <random>

#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Engine/Mapping/MappingTableBuilder.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/tests/Engine/Allocations.h"
#include "corvina/tests/Engine/CountedMapping.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

using namespace std::chrono_literals;
using mapping::ControllerBehavior;
using mapping::PatchChangeBehavior;

// An action that records its values.
struct NotedAction : WsParameterMapping {
    NotedAction(int32_t action, int32_t highest) : action(action), highest(highest) {}
    Kind kind() const override { return Kind::Action; }
    int32_t midiStatus() const override { return 32; }
    int32_t index() const override { return action; }
    int32_t maxLongValue() const override { return highest; }
    bool needsMomentaryFeedback() const override { return true; }
    void executeActionFromControllerWithValue(const std::optional<WsController>&, int32_t value) override
    {
        // Values arrive in 32 bits with the 7-bit value on top, so that a full press is noted as
        // 127 and a release as 0.
        values.push_back(value >> 24);
    }
    void activateMappingWithInfo(const QString& event, const MappingEventInfo&) override
    {
        // The test of the engine's events polls this list while the engine is running, so that it
        // has to be guarded.
        events.update([&](QStringList& list) { list.append(event); });
    }

    const int32_t action;
    const int32_t highest;
    std::vector<int> values;
    Guarded<QStringList> events;
};
constexpr auto nextPatch = int32_t(WsAction::NextPatch);
constexpr auto masterMute = int32_t(WsAction::MasterMute);

struct MappedControllers : testing::Test, MappedConcert {
    int volume() const { return piano->longVolume() >> 24; }
    void setSendLevel(int level)
    {
        // Written straight into the project, past the channel and its mappings, as a program
        // change of the instrument would do it. Slot -1 addresses the strip itself, while 0 and up
        // are its plug-ins.
        PnStripSetParam(document.pelionDocument(), piano->instID(), -1, kPnSendVolume, CEv::fromValue7(level));
    }
    // The volumes that the values of controller 20 lead to, from 90.
    std::vector<int> volumesAfter(const std::vector<int>& values)
    {
        std::vector<int> volumes;
        for (const int value : values) {
            turn(20, value);
            volumes.push_back(volume());
        }
        return volumes;
    }
    // The value runs from 0 to 1, so that a test passes the 7-bit position 80 as 80 / 127.0F.
    void moveOnScreen(const Key& identity, float value)
    {
        document.workspaceManager()->setParameterMappingFromPluginIdentityToValue(identity, value);
    }
};
// Stage is the first base and so is set up before the concert. The constructor then puts the first
// plug-in of the sorted list into slot 0 of the piano, which gives the tests an instrument that
// can be heard and loaded.
struct MappedPlugIn : Stage, MappedControllers {
    using MappedControllers::document;
    MappedPlugIn() { piano->setCurrentPlugInForSlot(piano->sortedPlugInsFromSlot(0).first(), 0); }

    // Puts a song or a looper there, and returns the number of its Play button.
    int addPlayer(int32_t plugInID, int slot)
    {
        EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(plugInID), slot));
        const auto player = piano->currentPlugInForSlot(slot);
        int play = 0;
        // The button is found as the first parameter that is marked as not saved. Without one, the
        // loop ends at numberOfParams(), which is the number of no parameter.
        while (play < player->numberOfParams() && !(player->controlFlags(play) & ControlFlag::NotSaved))
            ++play;
        return play;
    }
};
using Values = std::vector<int>;

auto messageTo(const std::shared_ptr<WsAbstractChannel>& channel, int controller)
{
    return WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(
        channel, midi::ControlChange, controller);
}

// The Play button of a song or looper.
auto playOf(const std::shared_ptr<WsAbstractChannel>& channel, int slot = 0)
{
    return WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, slot, LoopPlugIn::Play);
}

// A message to the strip's first send. Unlike with controllers 7 and 10, the mapping has its value, not the strip.
auto messageToSend(const std::shared_ptr<WsAbstractChannel>& channel)
{
    return WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(
        channel, midi::SetParameter, kPnSendVolume);
}
int sendLevel(const WsAbstractChannel& channel) { return channel.parameter(kPnSendVolume) >> 24; }

// The pitch wheel, or the control with that number.
void moveHardware(MappedConcert& concert, int number, int value)
{
    // The wheel's value goes into the second data byte and the first stays 0, so that 64 is its
    // middle, the position at rest in the table below.
    number == WsController::PitchBend ? concert.play(midi::PitchBend, 0, value) : concert.turn(number, value);
}

// Hardware that comes back by itself when it is let go.
constexpr struct {
    const char* name;
    int number;
    int32_t type;
    int atRest;
} returningHardware[] = {
    {"pedal", midi::Sustain, WsController::Absolute, 0},
    {"wheel", WsController::PitchBend, WsController::Absolute, 64},
    {"button", 20, WsController::ButtonMomentary, 0},
};

}  // namespace

TEST(MappedVolume, followsEachTypeOfControllerAndBehavior)
{
    using enum WsController::Type;
    using enum ControllerBehavior;
    // Each case starts from a level of 90. With pick-up, 10 and 80 lie below that and move
    // nothing, until 100 passes it and takes hold. A relative fader adds differences: the first 10
    // tells where it stands, 20 adds 10, 70 would add 50 but stops at 127, and 60 takes 10 away.
    const struct {
        const char* name;
        // Encoders send steps. In two's complement, 127 is -1 and 118 is -10; 63 then leads from
        // 80 to the limit of 127, and 64, which is -64, to 63. As an offset, 64 is no step: 65
        // adds 1, 60 takes 4 away and 0 takes 64 away. With direction and speed, 3 adds 3 and 69
        // takes 5 away, as the bit of 64 is the direction.
        int32_t type;
        ControllerBehavior behavior;
        Values in;
        // The buttons show three rules. A single or momentary one toggles the volume with each
        // press: 90 counts as on, so the first press gives 0, the release does nothing and the
        // next press gives 127. An alternate one keeps its own state in the hardware, and so its
        // 127 and 0 are taken as they come.
        Values volumes;
    } cases[] = {
        {"jump", Absolute, Jump, {10, 127, 0, 90}, {10, 127, 0, 90}},
        {"pick up from below", Absolute, PickUp, {10, 80, 100, 20}, {90, 90, 100, 20}},
        {"pick up from above", Absolute, PickUp, {120, 91, 90, 120}, {90, 90, 90, 120}},
        {"relative", Absolute, Relative, {10, 20, 70, 60}, {90, 100, 127, 117}},
        {"two's complement", Relative2C, PickUp, {1, 127, 118, 63, 64}, {91, 90, 80, 127, 63}},
        {"offset", RelativeSM, Jump, {65, 60, 0, 0}, {91, 87, 23, 0}},
        {"direction and speed", DirectionAndSpeed, Jump, {3, 69, 64}, {93, 88, 88}},
        {"the same, inverse", DirectionAndSpeedInverse, Jump, {3, 69}, {87, 92}},
        {"single", ButtonSingle, Jump, {127, 0, 1}, {0, 0, 127}},
        {"alternate", ButtonAlternate, Jump, {127, 0}, {127, 0}},
        {"momentary", ButtonMomentary, Jump, {127, 0, 127, 0}, {0, 0, 127, 127}},
    };
    for (const auto& [name, type, behavior, in, volumes] : cases) {
        MappedConcert concert;
        const auto knob = concert.addControl(20, type);
        addMapping(*concert.patch, knob, valueOf(concert.piano, kPnVolume));
        concert.choose(*concert.patch, knob, "controllerBehavior", behavior);
        for (size_t i = 0; i < in.size(); ++i) {
            concert.rebuild();  // which loses no state
            concert.turn(20, in[i]);
            EXPECT_EQ(concert.piano->longVolume(), volumes[i] << 24) << name << ", value " << i;
        }
    }
}

TEST_F(MappedControllers, oneFaderDrivesSeveralTargetsAlongTheirGraphsAndRanges)
{
    const auto fader = addControl(20);
    // The graph bends at 100, which leads to the half. A fader at 80 thus gives 0.4 of the way, or
    // 50, and one at 110 gives 0.5 + 10 / 27 * 0.5, about 0.685, or 87.
    addMapping(*patch, fader, valueOf(piano, kPnVolume))->setScalingGraph({{0, 0}, {100 / 127.0, 0.5}, {1, 1}});
    const auto pan = addMapping(*patch, fader, valueOf(piano, kPnPan));
    // The range of 44 to 84 is flipped, so the fader's bottom gives 84, which is 20 right of the
    // centre at 64, and its top 44, which is 20 left. At 80 it is 84 - 40 * 80 / 127, rounded to
    // 59, or -5.
    pan->setRangeLow(44);
    pan->setRangeHigh(84);
    pan->setRangeIsFlipped(true);
    addMapping(*patch, fader, valueOf(piano, kPnMute));
    const auto fixed = addMapping(*patch, fader, valueOf(piano, kPnExpression));
    // A range of a single value sends 50 wherever the fader stands.
    fixed->setRangeLow(50);
    fixed->setRangeHigh(50);
    rebuild();
    // The mute switches when the volume passes its middle, not the fader.
    for (const auto& [in, level, side, mute] :
        {std::array {0, 0, 20, 0}, {80, 50, -5, 0}, {110, 87, -15, 1}, {127, 127, -20, 1}}) {
        turn(20, in);
        EXPECT_EQ(volume(), level) << in;
        EXPECT_EQ(piano->intPan(), side) << in;
        EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute), mute) << in;
        EXPECT_EQ(piano->expression(), 50);
    }
    // The screen takes the same way through graph and targets as the hardware. The fader was at
    // 127 with the mute on, and 80 leads to a volume of 50, below the middle, which opens the
    // strip again.
    moveOnScreen(fader, 80 / 127.0F);
    EXPECT_EQ(volume(), 50);
    EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute), 0);
}

// With pick-up, a knob that has taken hold must let go again as soon as the value moves without
// it. Otherwise its next message would make the level jump to wherever the knob happens to stand.
TEST_F(MappedControllers, pickUpStartsAnewWhenSomethingElseMovesTheValue)
{
    const auto knob = addControl(20);
    const auto mapping = addMapping(*patch, knob, valueOf(piano, kPnVolume));
    choose(*patch, knob, "controllerBehavior", ControllerBehavior::PickUp);
    addMapping(*patch, addControl(21), valueOf(piano, kPnVolume));
    const auto other = addPatch("Other");
    rebuild();
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"the screen", [&] { moveOnScreen(knob, 90 / 127.0F); }},
        {"another controller", [&] { turn(21, 90); }},
        {"the mixer",
            [&] {
                piano->setLongVolume(kPnVolumeUnity);
                document.corvinaController()->parameterTouchedAndUpdated(valueOf(piano, kPnVolume));
            }},
        {"undo, which says nothing",
            [&] {
                piano->setLongVolume(kPnVolumeUnity);
                // A bare setter announces nothing, and so the engine has to notice the change by
                // itself while it ticks. The tick is repeated until the knob shows 90, since one
                // of them need not be enough.
                EXPECT_TRUE(eventually([&] { return mapping->inputController()->value() == 90; },
                    [&] { engine->mainThreadDeliverInDocument(&document); }));
            }},
        {"a patch change",
            [&] {
                changeTo(other);
                changeTo(patch);
            }},
    };
    // This brings the knob to hold: 90 meets the level and 10 follows. Each way then starts with
    // the hardware at 10 and brings the value to 90. The 20 is below and does nothing, 95 passes
    // 90 and takes hold, and 10 follows, which is also the start for the next way.
    EXPECT_EQ(volumesAfter({90, 10}), Values({90, 10}));
    for (const auto& [way, move] : ways) {
        move();
        EXPECT_EQ(mapping->inputController()->value(), 90) << way;
        EXPECT_EQ(volumesAfter({20, 95, 10}), Values({90, 95, 10})) << way;
    }
}

// A level says where a knob stands only through its graph, read backwards. With a curve that is
// flat at first and steep at the end, many positions lie close together in value, so that an
// inexact way back would show the knob elsewhere and let a relative one go on from the wrong
// place.
TEST_F(MappedControllers, aKnobStandsWhereItsCurveHasTheValue)
{
    const WsGraphPoint start {0, 0};
    WsGraphPoint hardTouch {1, 1};
    hardTouch.isCurve = true;
    hardTouch.cpx = 0.9;
    hardTouch.cpy = 0.1;
    const auto knob = addControl(20);
    const auto mapping = addMapping(*patch, knob, valueOf(piano, kPnVolume));
    mapping->setScalingGraph({start, hardTouch});
    choose(*patch, knob, "controllerBehavior", ControllerBehavior::Relative);
    // A mapping of few values, many of whose positions lead to the lowest.
    const auto other = addPatch("Other");
    const auto coarse = addMapping(*other, knob, valueOf(add(WsChannelType::Instrument, other), kPnExpression));
    // The lower half of this graph leads to 0, and so 0 could belong to any position there. That
    // 30 comes back nevertheless shows that the position itself is kept, and not found again from
    // the value.
    coarse->setScalingGraph({start, {0.5, 0}, {1, 1}});
    for (const auto& node : {patch, other})
        choose(*node, knob, "patchChangeBehavior", PatchChangeBehavior::Keep);
    rebuild();
    for (const int position : {5, 40, 64, 100, 127}) {
        moveOnScreen(knob, float(position) / 127);
        const auto level = piano->longVolume();
        changeTo(other);
        moveOnScreen(knob, 30 / 127.0F);
        changeTo(patch);
        EXPECT_EQ(mapping->inputController()->value(), position) << "after another patch";
        changeTo(other);
        EXPECT_EQ(coarse->inputController()->value(), 30);
        changeTo(patch);

        // Here the position is lost on purpose: the knob is moved away and then the old level is
        // set without it. The position can come only from the curve, and must be the same as
        // before.
        moveOnScreen(knob, 0.2F);
        piano->setLongVolume(level);  // as when a concert opens
        document.corvinaController()->parameterTouchedAndUpdated(valueOf(piano, kPnVolume));
        EXPECT_EQ(mapping->inputController()->value(), position) << "after the value has come back";
        // The 60 may count as a step up from the 59 of the round before, or just tell where the
        // knob stands. The 59 is one step down. Hence the result lies between position - 2 and
        // position.
        turn(20, 60);
        turn(20, 59);
        EXPECT_NEAR(mapping->inputController()->value(), position - 1, 1) << "the knob goes on from there";
    }
}

// The knob is at 30 when the patch is left, and moves to 55 where it has no target. Coming back
// gives the saved 90 by preference and by SavedValue, 30 with Keep, and 55 with MatchHardware.
// Nothing here saves the patch, so the saved value stays 90 through the rounds.
TEST_F(MappedControllers, aPatchComesBackAsItsBehaviorSays)
{
    const auto knob = addControl(20);
    addMapping(*patch, knob, valueOf(piano, kPnVolume));
    const auto master = mixer()->masterChannel();
    addMapping(*document.concert(), addControl(21), valueOf(master, kPnVolume));
    const auto other = addPatch("Other");
    using enum PatchChangeBehavior;
    for (const auto& [behavior, level] :
        {std::pair {Preference, 90}, {Keep, 30}, {SavedValue, 90}, {MatchHardware, 55}}) {
        choose(*patch, knob, "patchChangeBehavior", behavior);
        rebuild();
        turn(20, 30);
        turn(21, 40);
        changeTo(patch);
        // The layout's node is visited while a screen layout is edited. Entering it, or choosing
        // the current patch again, must not restore anything, or the level would jump under the
        // player's hand.
        changeTo(document.layoutProxyNode());
        changeTo(patch);
        EXPECT_EQ(volume(), 30) << "none of these is a change of patch";
        changeTo(other);
        turn(20, 55);
        changeTo(patch);
        EXPECT_EQ(volume(), level) << int(behavior);
        EXPECT_EQ(master->longVolume() >> 24, 40) << "the concert has not been left";
    }
}

// A patch can take over the concert's mapping of a fader and add a target. The target taken over
// still belongs to a strip that sounds in other patches, too, so by default it is left at 30,
// where the other patch has put it, while the patch's own piano returns to 90.
TEST_F(MappedControllers, aPatchKeepsTheValuesOfTargetsThatItTookOverFromTheConcert)
{
    const auto fader = addControl(20);
    const auto master = mixer()->masterChannel();
    addMapping(*document.concert(), fader, valueOf(master, kPnVolume));
    rebuild();
    turn(20, 50);
    // The override is set before the concert's mappings are copied into the patch. Otherwise the
    // patch would still get those of the concert for this control, and the copies beside them
    // would not count.
    patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
    patch->takeOverParentMappingsForIdentity(fader);
    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    const auto other = addPatch("Other");
    rebuild();
    turn(20, 90);
    changeTo(other);
    turn(20, 30);
    changeTo(patch);
    EXPECT_EQ(master->longVolume() >> 24, 30);
    EXPECT_EQ(volume(), 90);

    choose(*patch, fader, "patchChangeBehavior", PatchChangeBehavior::SavedValue);
    rebuild();
    changeTo(other);
    changeTo(patch);
    EXPECT_EQ(master->longVolume() >> 24, 50) << "as it was when the patch took it over";
    // The patch is current here, so that this is an edit of its saved value: 70 replaces the 50
    // that it has had since it was taken over.
    master->setLongVolume(CEv::fromValue7(70));
    changeTo(other);
    turn(20, 30);
    changeTo(patch);
    EXPECT_EQ(master->longVolume() >> 24, 70) << "as it was set in the mixer";
}

// Three patches of a set differ in what the set's fader does in them: nothing special, the pad and
// something more, or something else alone. Whichever of them is current when the concert is saved,
// and whichever is entered first afterwards, the pad must come back at the level that was saved.
TEST_F(MappedControllers, aSetComesBackWithTheSavedValuesOfItsStripsThroughAnyOfItsPatches)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto fader = addControl(20);
    const auto pad = add(WsChannelType::Instrument, set);
    addMapping(*set, fader, valueOf(pad, kPnVolume));
    const auto plain = WsPatch::patchWithNameAndDocument("Plain", &document);
    const auto further = WsPatch::patchWithNameAndDocument("With a further target", &document);
    for (const auto& song : {plain, further})
        set->addPatch(song);
    further->engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
    further->takeOverParentMappingsForIdentity(fader);
    addMapping(*further, fader, valueOf(mixer()->masterChannel(), kPnPan));
    const auto otherwise = WsPatch::patchWithNameAndDocument("With another target", &document);
    set->addPatch(otherwise);
    otherwise->engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
    // Without taking over the set's mappings, this patch leaves the fader with the pan alone. The
    // pad still belongs to the set that is entered, and so its level must be saved and restored
    // through this patch as well.
    addMapping(*otherwise, fader, valueOf(mixer()->masterChannel(), kPnPan));
    int32_t level = 20;
    for (const auto& saved : {plain, further, otherwise}) {
        for (const auto& first : {plain, further, otherwise}) {
            changeTo(plain);
            // A new level for each of the nine pairs, from 30 to 110, so that a value left over
            // from an earlier round cannot pass for the right one.
            turn(20, level += 10);
            changeTo(saved);
            savedValues::saveAll(*saved);
            changeTo(plain);
            // The fader is pulled to 10 after the save, and the set is left for a patch outside
            // it. Coming back must give the saved level and not the 10.
            turn(20, 10);
            changeTo(patch);
            changeTo(first);
            EXPECT_EQ(pad->longVolume() >> 24, level) << qPrintable(saved->name() + ", " + first->name());
        }
    }
    choose(*set, fader, "patchChangeBehavior", PatchChangeBehavior::Keep);
    changeTo(plain);
    turn(20, 10);
    changeTo(patch);
    changeTo(otherwise);
    EXPECT_EQ(pad->longVolume() >> 24, 10);
}

// Both controls have the piano's volume as target, but one has no hardware. Its saved 90 must not
// be put over the 55 at which the other control's hardware stands, whichever of them is handled
// last.
TEST_F(MappedControllers, aTargetMatchesTheHardwareAlsoIfAnotherControlHasAValueForIt)
{
    const auto knob = addControl(20);
    const Key onScreen = std::make_shared<WsPluginIdentity>();
    document.hardwareSetup()->addPluginIdentity(onScreen);
    for (const auto& control : {knob, onScreen})
        addMapping(*patch, control, valueOf(piano, kPnVolume));
    choose(*patch, knob, "patchChangeBehavior", PatchChangeBehavior::MatchHardware);
    const auto other = addPatch("Other");
    rebuild();
    turn(20, 30);
    changeTo(other);
    turn(20, 55);
    changeTo(patch);
    EXPECT_EQ(volume(), 55);
}

// In one patch the three controls of an organ belong to the piano. While it is current, the organ
// keeps its 90, but the hardware goes on to 30. On the way back, each control decides by its
// behavior: the saved volume stays, while the drawbar and the expression pedal go to where they
// stand.
TEST_F(MappedControllers, anOrganOfTheConcertFollowsHardwareThatWasMovedInAPatchWithAnotherOrgan)
{
    const auto organ = add(WsChannelType::Instrument, document.concert());
    const auto fader = addControl(20), drawbar = addControl(21), pedal = addControl(midi::Expression);
    addMapping(*document.concert(), fader, valueOf(organ, kPnVolume));
    const auto foot = addMapping(*document.concert(), drawbar,
        WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(organ, midi::ControlChange, 70));
    addMapping(*document.concert(), pedal, valueOf(organ, kPnExpression));
    choose(*document.concert(), fader, "patchChangeBehavior", PatchChangeBehavior::SavedValue);
    choose(*document.concert(), drawbar, "patchChangeBehavior", PatchChangeBehavior::MatchHardware);
    for (const auto& control : {fader, drawbar, pedal}) {
        patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, control);
        addMapping(*patch, control, valueOf(piano, control == pedal ? kPnExpression : kPnPan));
    }
    const auto other = addPatch("Other");
    const auto turnAll = [&](int value) {
        for (const int controller : {20, 21, int(midi::Expression)})
            turn(controller, value);
    };
    changeTo(other);
    turnAll(90);
    changeTo(patch);
    turnAll(30);
    EXPECT_EQ(organ->expression(), 90) << "the patch has its own";
    // The second round comes back from the patch without a move of the hardware, and must lead to
    // the same values as the first.
    for (int i = 0; i < 2; ++i) {
        changeTo(other);
        EXPECT_EQ(organ->longVolume() >> 24, 90) << "which does not match its hardware";
        EXPECT_EQ(foot->longValue(), 30);
        EXPECT_EQ(organ->expression(), 30);
        changeTo(patch);
    }
}

// The number of an instrument tells its place in what is loaded, and the saved 0 would now choose
// something else than the 1 of the loaded one. Hence a change of patch leaves that parameter
// alone, and the sampler keeps the instrument.
TEST_F(MappedPlugIn, aPatchKeepsItsInstrumentWhateverItsNumberWasWhenItWasSaved)
{
    constexpr int instrument = 1;
    const TemporaryFolder folder;
    const auto sampler = piano->currentPlugInForSlot(0);
    ASSERT_TRUE(piano->loadSettingFromFileForSlot(QString::fromStdString(writeSquareInstrument(folder.path())), 0));
    // Instruments are loaded in the background, so the number can be checked only after this.
    PnApplicationWaitForInstruments();
    ASSERT_EQ(sampler->longValueOfParam(instrument), 1);
    addMapping(*patch, addControl(20),
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, 0, instrument))
        ->setSavedValue(0);
    changeTo(addPatch("Other"));
    changeTo(patch);
    PnApplicationIdle(document.pelionDocument());
    EXPECT_EQ(sampler->longValueOfParam(instrument), 1);
}

// Controller 7 moves the strip's own fader, and so the mapping's value and the strip's level are
// the same thing in two resolutions. Sending the 7-bit message again on return would round the
// level that was set last.
TEST_F(MappedControllers, aKnobThatSendsController7LeavesTheFaderWhereItWasMovedLast)
{
    const auto knob = addControl(20);
    const auto fader = addControl(21);
    const auto message = addMapping(*patch, knob, messageTo(piano, midi::Volume));
    const auto other = addPatch("Other");
    const auto levelAfterReturn = [&] {
        changeTo(other);
        deliver();
        changeTo(patch);
        deliver();
        return piano->longVolume();
    };
    changeTo(patch);
    turn(20, 30);
    EXPECT_EQ(volume(), 30);
    // The addition is less than one 7-bit step of 16,777,216, so the message still reads 70, but a
    // level restored from 70 would lack the rest.
    const auto exact = CEv::fromValue7(70) + 5'000'000;
    piano->setLongVolume(exact);
    EXPECT_EQ(message->longValue(), 70) << "in the mixer, which the knob shows";
    EXPECT_EQ(levelAfterReturn(), exact);

    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    rebuild();
    turn(20, 30);
    // The screen sets a level between two 7-bit values and is saved. Both returns must give
    // exactly that, although the knob with controller 7 was moved to 30 in between, which is
    // played and not saved.
    moveOnScreen(fader, 0.75F);
    const auto level = piano->longVolume();
    savedValues::saveAll(*patch);
    EXPECT_EQ(levelAfterReturn(), level) << "on the stage";
    turn(20, 30);
    EXPECT_EQ(levelAfterReturn(), level) << "played, and so not saved";
    moveOnScreen(knob, 1);
    EXPECT_EQ(message->controller()->value(), 127) << "which a display of controller 7 shows";
}

// A mapping that has not sent anything yet knows no value. If it made one up on return, an
// instrument could be silenced by a control that nobody has touched. As soon as the knob has sent
// 30, the patch owns that value and puts it over the 90.
TEST_F(MappedControllers, aMessageThatWasNeverSentDoesNotComeWithThePatch)
{
    addMapping(*patch, addControl(20), messageToSend(piano));
    const auto other = addPatch("Other");
    const auto comeBack = [&] {
        savedValues::saveAll(*patch);
        changeTo(other);
        // Another patch leaves the send at 90 while this one is away, so that the result tells
        // whether the mapping has sent its value again.
        setSendLevel(90);
        changeTo(patch);
        deliver();
        return sendLevel(*piano);
    };
    changeTo(patch);
    EXPECT_EQ(comeBack(), 90) << "it would be silent";
    turn(20, 30);
    EXPECT_EQ(sendLevel(*piano), 30);
    EXPECT_EQ(comeBack(), 30);

    // Expression is different: the strip has a value of its own, to which the patch returns. The
    // mapping shows that and saves -1, which stands for no value, instead of claiming the 127 as
    // its own.
    const auto swell = addMapping(*patch, addControl(21), messageTo(piano, midi::Expression));
    rebuild();
    turn(21, 10);
    EXPECT_EQ(swell->longValue(), 10);
    changeTo(other);
    changeTo(patch);
    deliver();
    EXPECT_EQ(piano->expression(), 127) << "a strip has an expression of its own";
    EXPECT_EQ(swell->longValue(), 127) << "which the control shows";
    savedValues::saveAll(*patch);
    EXPECT_EQ(swell->savedValue(), -1) << "it would undo what another control saves there";
}

// Two patches share one strip through an alias, and each has a control that sends the same message
// to it. The strip can hold just one value, and so each arrival has to send that of the patch
// again: 30 here, 80 there.
TEST_F(MappedControllers, aMessageIsSentAgainAfterAnotherPatchHasSentItsOwn)
{
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    const auto message = addMapping(*patch, addControl(20), messageToSend(piano));
    addMapping(*other, addControl(21), messageToSend(alias));
    changeTo(patch);
    turn(20, 30);
    changeTo(other);
    turn(21, 80);
    changeTo(patch);
    deliver();
    EXPECT_EQ(message->longValue(), 30);
    EXPECT_EQ(sendLevel(*piano), 30) << "which the control shows";
    changeTo(other);
    deliver();
    EXPECT_EQ(sendLevel(*piano), 80);
}

// A strip that is deleted and brought back starts without the messages that it had received. The
// mappings have to send them again, but with the present state of the controls: the button came up
// while there was no strip, so it gets 0 and not the 127 that went out last.
TEST_F(MappedControllers, aMessageIsSentAgainToAStripThatAnUndoBringsBack)
{
    constexpr int drawbar = 72, other = 73;
    const auto knob = addMapping(*patch, addControl(20), messageTo(piano, drawbar));
    const auto button = addMapping(*patch, addControl(21, WsController::ButtonMomentary), messageTo(piano, other));
    button->setMomentaryType(true);
    changeTo(patch);
    turn(20, 30);
    turn(21, 127);
    // Ends the undo step here, and again after the deletion, so that the one undo below takes back
    // the deletion alone.
    undo.endAction();
    patch->deleteChannelsInteractively({piano}, true);
    rebuild();
    turn(21, 0);
    undo.endAction();
    undo.undo();
    rebuild();
    deliver();
    EXPECT_EQ(knob->longValue(), 30);
    std::map<int, int> values;
    // The list may name a controller more than once; the map keeps the last value for each number.
    for (const auto& event : PnStripSoundControllers(document.pelionDocument(), piano->instID()))
        values[event.data1] = event.value7();
    EXPECT_EQ(values[drawbar], 30) << "which the control shows";
    EXPECT_EQ(values[other], 0) << "the button has come up";
}

// An organ of the concert goes on into patches that have a drawbar of their own for it. Leaving
// such a song has to give the organ back the 30 of the concert's drawbar, and entering it again
// the song's 80.
TEST_F(MappedControllers, anOrganOfTheConcertGetsItsDrawbarsBackAfterAPatchWithItsOwnRegistration)
{
    const auto organ = add(WsChannelType::Instrument, document.concert());
    const auto alias = WsChannelAlias::aliasOfChannel(organ);
    const auto drawbar = addControl(20);
    addMapping(*document.concert(), drawbar, messageToSend(organ));
    const auto levelIn = [&](const std::shared_ptr<WsPatch>& next) {
        changeTo(next);
        deliver();
        return sendLevel(*organ);
    };
    levelIn(patch);
    turn(20, 30);
    // The first round uses the concert's drawbar, which the song overrides; the second uses
    // another control, beside which the concert's drawbar still stands. In both, the same send has
    // two mappings with different values.
    for (const auto& [control, number] : {std::pair {drawbar, 20}, {addControl(21), 21}}) {
        const auto song = addPatch("Song");
        song->addChannelInteractively(alias, false);
        song->engineNode()->parameterMappingMap()->setOverrideForKey(true, control);
        addMapping(*song, control, messageToSend(alias));
        levelIn(song);
        turn(number, 80);
        EXPECT_EQ(levelIn(patch), 30) << "which the drawbar shows, after control " << number;
        EXPECT_EQ(levelIn(song), 80);
        levelIn(patch);
    }
}

// Eight controls send the same message, with the values 20 to 27, and then one of them sends 100.
// Each must show the 100, and the patch must come back with it. Sending eight remembered values
// one after the other would end with whichever came last.
TEST_F(MappedControllers, aMessageOfSeveralControlsComesBackAsItWasSentLast)
{
    const auto other = addPatch("Other");
    std::vector<std::shared_ptr<WsParameterMapping>> messages;
    for (int controller = 20; controller < 28; ++controller)
        messages.push_back(addMapping(*patch, addControl(controller), messageToSend(piano)));
    rebuild();
    for (int controller = 20; controller < 28; ++controller)
        turn(controller, controller);
    turn(23, 100);
    for (const auto& message : messages)
        EXPECT_EQ(message->longValue(), 100) << "which the control shows";
    changeTo(other);
    changeTo(patch);
    deliver();
    EXPECT_EQ(sendLevel(*piano), 100);
}

// A patch change has two halves: the mappings are updated, and then the patch is published, with
// which its program changes go out. A restored message that went out in the first half would be
// overwritten by the program, or would change the sound of the former one. It therefore waits for
// the second.
TEST_F(MappedControllers, aRestoredMessageFollowsTheProgramChangeOfItsPatch)
{
    addMapping(*patch, addControl(20), messageToSend(piano));
    const auto other = addPatch("Other");
    changeTo(patch);
    turn(20, 30);
    changeTo(other);
    setSendLevel(90);
    // These two calls do the first half alone. The deliver() after them must not send the 30 yet.
    engine->setCurrentNode(patch->engineNode());
    engine->mappingEngine().update(patch->engineNode(), document.hardwareSetup().get(), true);
    deliver();
    EXPECT_EQ(sendLevel(*piano), 90)
        << "the patch is not published yet, and so its instruments have the former program";
    rebuild();
    deliver();
    EXPECT_EQ(sendLevel(*piano), 30);
}

// The pedal is at 127 when the patch is left, and that value waits to be sent again once the patch
// is published. The release comes in between. It must replace what is waiting, or the 127 would
// arrive afterwards and nothing would end it.
TEST_F(MappedControllers, aPedalThatComesUpWhileItsPatchIsEnteredDoesNotHang)
{
    const auto message = addMapping(*patch, addControl(midi::Sustain), messageToSend(piano));
    const auto other = addPatch("Other");
    changeTo(patch);
    turn(midi::Sustain, 127);
    changeTo(other);
    engine->setCurrentNode(patch->engineNode());
    engine->mappingEngine().update(patch->engineNode(), document.hardwareSetup().get(), true);
    turn(midi::Sustain, 0);
    rebuild();
    deliver();
    EXPECT_EQ(sendLevel(*piano), 0);
    EXPECT_EQ(message->longValue(), 0);
}

// The pedal goes down for the strings of one patch and is still down when the next is entered,
// where it holds the piano. Pulling its plug must release the piano, too. A button that has
// switched sustain on and was let go is different: nobody holds it, so the unplugging leaves it
// on.
TEST_F(MappedPlugIn, unpluggingReleasesAPedalThatWasHeldIntoThePatchButNoLatchedButton)
{
    PnDocumentSetActiveDocument(document.pelionDocument());
    const auto other = addPatch("Other");
    const auto pedal = addControl(midi::Sustain);
    const auto strings = add(WsChannelType::Instrument, other);
    for (const auto& [node, strip] : {std::pair {patch, strings}, {other, piano}})
        addMapping(*node, pedal, messageTo(strip, midi::Sustain));
    changeTo(other);
    // Moving the pedal down and up here first gives the piano's mapping a value at rest, before
    // the press that is carried into this patch.
    turn(midi::Sustain, 127);
    turn(midi::Sustain, 0);
    changeTo(patch);
    turn(midi::Sustain, 127);
    changeTo(other);
    deliver();
    // Lets a second pass after the event, so that a note that was let go has died away, and
    // measures what still sounds. More than 0.01 means that a pedal holds it, less than 0.001 that
    // nothing does.
    const auto levelAfter = [&](auto event) {
        event();
        pass(1);
        Stage::play(0.2);
        return measure().peak;
    };
    const auto playAndLetGo = [&] {
        PnSendCorvinaEvent(document.pelionDocument(), piano->instID(), eventFromMessage(midi::NoteOn, 69, 100));
        pass(0.2);
        PnSendCorvinaEvent(document.pelionDocument(), piano->instID(), eventFromMessage(midi::NoteOff, 69, 0));
    };
    const auto unplug = [&] {
        // The pass stays open for the call, as wherever a port is ended in these tests.
        const Pass pass(reader);
        engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
    };
    EXPECT_GT(levelAfter(playAndLetGo), 0.01);
    EXPECT_LT(levelAfter(unplug), 0.001);

    // Such as for a pad under a speech.
    addMapping(*other, addControl(20, WsController::ButtonMomentary), messageTo(piano, midi::Sustain))
        ->setMomentaryType(false);
    rebuild();
    const auto press = [&] {
        turn(20, 127);
        turn(20, 0);
    };
    press();
    EXPECT_GT(levelAfter(playAndLetGo), 0.01);
    EXPECT_GT(levelAfter(unplug), 0.01);
    EXPECT_LT(levelAfter(press), 0.001);
}

// The buttons and the knob share one message. The buttons were let go before the knob went to 60,
// so their 0 is older and must not be sent over it when the patch comes back.
TEST_F(MappedControllers, aReleasedButtonLeavesWhatAKnobHasSentAsTheSameMessage)
{
    const auto other = addPatch("Other");
    for (const int controller : {20, 21, 22, 23}) {
        const auto type = controller == 20 ? WsController::Absolute : WsController::ButtonMomentary;
        addMapping(*patch, addControl(controller, type), messageToSend(piano));
    }
    changeTo(patch);
    for (const int button : {21, 22, 23}) {
        turn(button, 127);
        turn(button, 0);
    }
    turn(20, 60);
    changeTo(other);
    changeTo(patch);
    deliver();
    EXPECT_EQ(sendLevel(*piano), 60);
}

// Hardware that springs back may be held across a change of patch. The next patch uses the same
// strip, and so the value goes on there until the hand or foot lets go, even though both patches
// are saved at rest. The wheel rests at 64, and so "released" does not mean 0 for it.
TEST(MappedMessage, isHeldOnInTheNextPatchThatSharesTheStrip)
{
    for (const auto& [name, hardware, type, atRest] : returningHardware) {
        MappedConcert concert;
        const auto& piano = concert.piano;
        const auto move = [&](int value) { moveHardware(concert, hardware, value); };
        const auto next = concert.addPatch("Next");
        const auto alias = WsChannelAlias::aliasOfChannel(piano);
        next->addChannelInteractively(alias, false);
        const auto control = concert.addControl(hardware, type);
        // Moves each mapping once and saves it at rest, so that it has sent a value. A message
        // that was never sent would not be restored at all, and the test would show nothing.
        for (const auto& [node, channel] : {std::pair {concert.patch, piano}, {next, alias}}) {
            addMapping(*node, control, messageToSend(channel));
            concert.changeTo(node);
            move(100);
            move(atRest);
            savedValues::saveAll(*node);
        }
        const auto levelIn = [&](const auto& node) {
            concert.changeTo(node);
            concert.deliver();
            return sendLevel(*piano);
        };
        EXPECT_EQ(levelIn(concert.patch), atRest) << name;
        move(100);
        // Read from the strip instead of expecting 100, as a button may send its full value for
        // any press.
        const int held = sendLevel(*piano);
        EXPECT_GT(held, atRest) << name;
        EXPECT_EQ(levelIn(next), held) << name;
        move(atRest);
        EXPECT_EQ(sendLevel(*piano), atRest) << name;

        // Held once more, now in the next patch. The unplugging has to end it there, and the first
        // patch must not bring the held value back.
        move(100);
        {
            const Pass pass(concert.reader);
            concert.engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
        }
        EXPECT_EQ(levelIn(concert.patch), atRest) << name << ", unplugged";
    }
}

// The concert is saved while the pedal is down and the knob is at 100, so both are saved with
// their high values. When the patch comes back, the pedal is up, and its saved value must give way
// to that. The knob returns to its 100 although it was turned to 30 since, because nothing pulls a
// knob back.
TEST(MappedMessage, isReleasedIfItWasHeldWhileTheConcertWasSaved)
{
    for (const auto& [name, hardware, type, atRest] : returningHardware) {
        MappedConcert concert;
        const auto& patch = concert.patch;
        const auto pedal = addMapping(*patch, concert.addControl(hardware, type), messageToSend(concert.piano));
        const auto strings = concert.add(WsChannelType::Instrument, patch);
        const auto knob = addMapping(*patch, concert.addControl(21), messageToSend(strings));
        concert.rebuild();
        moveHardware(concert, hardware, 100);
        concert.turn(21, 100);
        savedValues::saveAll(*patch);
        moveHardware(concert, hardware, atRest);
        concert.turn(21, 30);
        concert.changeTo(concert.addPatch("Other"));
        concert.changeTo(patch);
        concert.deliver();
        EXPECT_EQ(sendLevel(*concert.piano), atRest) << name;
        EXPECT_EQ(pedal->longValue(), atRest) << name;
        EXPECT_EQ(sendLevel(*strings), 100) << "a knob stays where it is put";
        EXPECT_EQ(knob->longValue(), 100);
    }
}

// Setting a level in the mixer is an edit and becomes the saved value of the patch that is
// current: 50 for the first, 70 for the second. Turning hardware is a performance, and its 20 is
// gone when the patch comes back. Undoing the 70 gives the second patch the level that it had
// before.
TEST_F(MappedControllers, anEditOfTheStripIsSavedAtOnceForEachPatchThatSharesIt)
{
    addMapping(*patch, addControl(20), valueOf(piano, kPnVolume));
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    addMapping(*other, addControl(21), valueOf(alias, kPnVolume));
    const auto levelIn = [&](const auto& node) {
        changeTo(node);
        return volume();
    };
    changeTo(patch);
    piano->setLongVolume(50 << 24);
    changeTo(other);
    // Ends the undo step with the 50, so that the undo below takes back the 70 alone.
    undo.endAction();
    alias->setLongVolume(70 << 24);
    EXPECT_EQ(levelIn(patch), 50);
    EXPECT_EQ(levelIn(other), 70);
    turn(21, 20);
    EXPECT_EQ(volume(), 20);
    EXPECT_EQ(levelIn(patch), 50);
    EXPECT_EQ(levelIn(other), 70) << "a performance is no edit";
    undo.undo();
    EXPECT_EQ(levelIn(patch), 50);
    EXPECT_EQ(levelIn(other), kPnVolumeUnity >> 24) << "undo is one";
}

// The strip is shared by a set and its patches. The set's fader is the same control as the song's
// and takes its place there, while the sibling has another one. The song's level then is the
// set's, and has to survive a way through a patch that moves the strip with its own fader.
TEST_F(MappedControllers, aSharedStripWhoseFaderASetHasTakenOverKeepsItsLevelOnTheWayThroughAnotherPatch)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    const auto sibling = WsPatch::patchWithNameAndDocument("Sibling", &document);
    set->addPatch(song);
    set->addPatch(sibling);
    const auto stranger = addPatch("Stranger");
    const auto fader = addControl(20), further = addControl(21);
    const auto share = [&](WsAbstractNode& node, const Key& control) {
        const auto alias = WsChannelAlias::aliasOfChannel(piano);
        node.addChannelInteractively(alias, false);
        addMapping(node, control, valueOf(alias, kPnVolume))->setSavedValue(90 << 24);
    };
    share(*song, fader);
    share(*stranger, fader);
    share(*sibling, further);
    // The set gets its mapping last, after its patches have theirs, and without an override in
    // them.
    share(*set, fader);

    int level = 40;
    for (const auto& other : {stranger, sibling}) {
        SCOPED_TRACE(other->name().toStdString());
        changeTo(song);
        // A new level in each round, 41 and then 42, so that the second cannot be met by what the
        // first has left.
        piano->setLongVolume(++level << 24);
        undo.endAction();
        changeTo(other);
        EXPECT_EQ(volume(), 90);
        changeTo(song);
        EXPECT_EQ(volume(), level);
    }
    // The fader is put at 60 in the song, and the sibling's own fader then pulls the strip to 30.
    // That must not be taken for the set's level. Moving the set's fader to 70 in the sibling does
    // change it, and so the song has 70 afterwards.
    turn(20, 60);
    changeTo(sibling);
    turn(21, 30);
    changeTo(song);
    EXPECT_EQ(volume(), 60) << "where the set's fader was left";
    changeTo(sibling);
    turn(20, 70);
    changeTo(song);
    EXPECT_EQ(volume(), 70) << "the set's fader was moved there";
}

// A song may have a saved level of 40 for a strip whose set or concert has 80. Both nodes are
// entered at once and drive the same strip, so one value must not be written into the other: the
// song has 40, its sibling still has 80, and saving while the song is heard does not alter that.
TEST_F(MappedControllers, aPatchWithALevelOfItsOwnLeavesThatOfItsSetAndConcertAlone)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    const auto sibling = WsPatch::patchWithNameAndDocument("Sibling", &document);
    set->addPatch(song);
    set->addPatch(sibling);
    // Drops the values that are kept for entered nodes, so that the song starts from what is
    // saved, as in a concert that was just opened.
    const auto reopen = [&] {
        engine->mappingEngine().keepValuesOf(nullptr);
        changeTo(song);
    };
    for (const std::shared_ptr<WsAbstractNode>& around :
        {std::shared_ptr<WsAbstractNode>(set), std::shared_ptr<WsAbstractNode>(document.concert())}) {
        SCOPED_TRACE(around->name().toStdString());
        const auto rain = add(WsChannelType::Instrument, around);
        const auto level = [&] { return rain->longVolume() >> 24; };
        const auto alias = WsChannelAlias::aliasOfChannel(rain);
        song->addChannelInteractively(alias, false);
        const int number = around == set ? 20 : 30;
        // The patch's control stands before that of the set in the table, and behind that of the concert.
        const auto first = addControl(number), second = addControl(number + 1);
        addMapping(*around, around == set ? second : first, valueOf(rain, kPnVolume))->setSavedValue(80 << 24);
        addMapping(*song, around == set ? first : second, valueOf(alias, kPnVolume))->setSavedValue(40 << 24);

        changeTo(patch);
        reopen();
        EXPECT_EQ(level(), 40);
        changeTo(sibling);
        EXPECT_EQ(level(), 80);
        changeTo(patch);
        changeTo(song);
        EXPECT_EQ(level(), 40);
        // The strip stands at the song's 40 during this save. The sibling's 80 below shows that
        // the 40 was not saved for the surrounding node as well.
        savedValues::saveAll(*song);
        reopen();
        EXPECT_EQ(level(), 40);
        changeTo(sibling);
        EXPECT_EQ(level(), 80) << "saved in the patch that has its own";
    }
}

// A fader that is to match its hardware has nothing to match before its first message. Until then,
// the song's saved 40 does not count either, and the strip has the set's 80. After the fader has
// moved to 30, the song has a level of its own.
TEST_F(MappedControllers, aFaderThatHasNotMovedYetLeavesThePatchTheLevelOfItsSet)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    set->addPatch(song);
    const auto rain = add(WsChannelType::Instrument, set);
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    song->addChannelInteractively(alias, false);
    const auto fader = addControl(21);
    addMapping(*set, addControl(20), valueOf(rain, kPnVolume))->setSavedValue(80 << 24);
    addMapping(*song, fader, valueOf(alias, kPnVolume))->setSavedValue(40 << 24);
    choose(*song, fader, "patchChangeBehavior", PatchChangeBehavior::MatchHardware);
    changeTo(patch);
    changeTo(song);
    EXPECT_EQ(rain->longVolume() >> 24, 80);
    turn(21, 30);
    changeTo(patch);
    changeTo(song);
    EXPECT_EQ(rain->longVolume() >> 24, 30);
}

// As before, but the patches use the same fader as the concert and the set.
TEST_F(MappedControllers, aPatchThatOverridesAFaderLeavesTheLevelsOfItsSetAndConcertAlone)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto addSong = [&](const char* name) {
        const auto song = WsPatch::patchWithNameAndDocument(name, &document);
        set->addPatch(song);
        return song;
    };
    const auto song = addSong("Song"), second = addSong("Second"), sibling = addSong("Sibling");
    const auto rain = add(WsChannelType::Instrument, document.concert());
    const auto fader = addControl(20);
    // Reads the strip itself, through whichever patch is current, since an alias has no level of
    // its own.
    const auto levelIn = [&](const std::shared_ptr<WsAbstractNode>& node) {
        changeTo(node);
        return rain->longVolume() >> 24;
    };
    const auto override = [&](WsAbstractNode& node, int level) {
        const auto alias = WsChannelAlias::aliasOfChannel(rain);
        node.addChannelInteractively(alias, false);
        node.engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
        addMapping(node, fader, valueOf(alias, kPnVolume))->setSavedValue(level << 24);
    };
    // Saves while the node is current and then forgets what was kept in memory. What the checks
    // find afterwards must therefore come out of the saved values, which shows whether the save
    // has mixed up the nodes.
    const auto saveAndReopenIn = [&](const std::shared_ptr<WsAbstractNode>& node) {
        changeTo(node);
        savedValues::saveAll(*node);
        engine->mappingEngine().keepValuesOf(nullptr);
        changeTo(node);
    };
    rain->setLongVolume(80 << 24);
    addMapping(*document.concert(), fader, valueOf(rain, kPnVolume));
    saveAndReopenIn(patch);

    changeTo(song);
    override(*song, 80);
    rebuild();
    // The song's level was saved as 80, the same as the concert's. Turning it to 40 and saving
    // must touch the song's mapping alone, as the sibling shows with 80.
    turn(20, 40);
    savedValues::saveAll(*song);
    EXPECT_EQ(levelIn(sibling), 80) << "the song has got its own while it was played";
    override(*second, 50);
    // In the first round the set has no level, and the sibling gets the concert's 80. After that
    // round the set gets its own 60. The patch outside the set must read 80 in both rounds.
    for (const int ofSet : {80, 60}) {
        SCOPED_TRACE(ofSet);
        for (const auto& opened : {song, second, sibling, patch}) {
            SCOPED_TRACE(opened->name().toStdString());
            // Each of the four nodes is the one that is saved and opened first, once. The walk
            // that follows goes from song to song, into the set and out of it, so that each level
            // has to be put back after another one.
            saveAndReopenIn(opened);
            EXPECT_EQ(levelIn(second), 50);
            EXPECT_EQ(levelIn(song), 40);
            EXPECT_EQ(levelIn(sibling), ofSet);
            EXPECT_EQ(levelIn(second), 50);
            EXPECT_EQ(levelIn(patch), 80);
            EXPECT_EQ(levelIn(song), 40);
            EXPECT_EQ(levelIn(patch), 80);
            EXPECT_EQ(levelIn(sibling), ofSet);
        }
        changeTo(patch);
        if (ofSet == 80)
            override(*set, 60);
    }

    // A song that uses the fader for something else has the set's level, and edits that.
    const auto panned = addSong("Panned");
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    panned->addChannelInteractively(alias, false);
    panned->engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
    addMapping(*panned, fader, valueOf(alias, kPnPan));
    // Entering from a song with 40 shows that the set's 60 is put back, and not just left
    // standing.
    EXPECT_EQ(levelIn(song), 40);
    EXPECT_EQ(levelIn(panned), 60);
    undo.endAction();
    // An edit in a patch without a fader for the volume belongs to the next node outwards that has
    // one, here the set. Both patches without their own level then have 30, while the concert's
    // stays 80.
    rain->setLongVolume(30 << 24);
    undo.endAction();
    for (const auto& first : {sibling, panned}) {
        EXPECT_EQ(levelIn(first), 30);
        EXPECT_EQ(levelIn(patch), 80);
    }
    saveAndReopenIn(panned);
    EXPECT_EQ(levelIn(patch), 80);
}

// The patch gets its own fader while it is being played with the concert's at 80. From the first
// move on, the strip's 30 belongs to the patch, and the concert's 80 must be remembered, although
// the strip no longer shows it.
TEST_F(MappedControllers, aLevelThatAPatchGetsWhileItIsPlayedIsItsOwnAtOnce)
{
    const auto rain = add(WsChannelType::Instrument, document.concert());
    const auto level = [&] { return rain->longVolume() >> 24; };
    addMapping(*document.concert(), addControl(20), valueOf(rain, kPnVolume));
    const auto other = addPatch("Other");
    changeTo(patch);
    turn(20, 80);
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    patch->addChannelInteractively(alias, false);
    addMapping(*patch, addControl(21), valueOf(alias, kPnVolume));
    rebuild();
    turn(21, 30);
    savedValues::saveAll(*patch);
    changeTo(other);
    EXPECT_EQ(level(), 80);
    changeTo(patch);
    EXPECT_EQ(level(), 30);
    changeTo(document.layoutProxyNode());
    changeTo(patch);
    EXPECT_EQ(level(), 30);

    // After a crash, the patch goes on as it was heard last.
    engine->setCurrentNode(nullptr);
    // Runs an update without a current node, so that the engine has left the patch. The strip is
    // then put to 25 in the project itself, as it would be found on reopening.
    configuration.update(WsCorvinaConfiguration::PatchChange);
    PnStripSetParam(document.pelionDocument(), rain->instID(), -1, kPnVolume, CEv::fromValue7(25));
    // Names the node whose values count as still being played. The level of 25 is therefore taken
    // over for it and not replaced by the saved 30, and the concert's 80 is still there for the
    // next patch.
    engine->mappingEngine().keepValuesOf(patch->engineNode());
    changeTo(patch);
    EXPECT_EQ(level(), 25);
    changeTo(other);
    EXPECT_EQ(level(), 80);
}

// The song is played as part of a set, is then moved out into the concert, and the set is deleted.
// What the engine remembers about the entered nodes must not need the set any more when the song
// gets a fader of its own.
TEST_F(MappedControllers, aPatchThatIsPlayedGetsALevelOfItsOwnThoughItsSetHasGone)
{
    const auto rain = add(WsChannelType::Instrument, document.concert());
    addMapping(*document.concert(), addControl(20), valueOf(rain, kPnVolume));
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    const auto other = addPatch("Other");
    auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    set->addPatch(song);
    changeTo(song);
    turn(20, 80);
    set->moveChildToFolderAtIndex(song, *document.concert(), 0);
    document.concert()->removeChild(set);
    const std::weak_ptr<WsNodeEngine> deleted = set->engineNode();
    set = nullptr;
    // Proves that the set's node is really gone. If something still held it, the rest of the test
    // would show nothing.
    ASSERT_TRUE(deleted.expired());

    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    song->addChannelInteractively(alias, false);
    addMapping(*song, addControl(21), valueOf(alias, kPnVolume));
    rebuild();
    turn(21, 30);
    changeTo(other);
    EXPECT_EQ(rain->longVolume() >> 24, 80);
}

// As long as the patch has its own fader, an edit in the mixer is saved there. After the fader's
// mapping is removed, the same edit has to reach the concert's mapping, and with it the patches
// that have none of their own.
TEST_F(MappedControllers, aLevelIsEditedForAllPatchesAgainWhenAPatchNoLongerHasItsOwn)
{
    const auto rain = add(WsChannelType::Instrument, document.concert());
    const auto level = [&] { return rain->longVolume() >> 24; };
    const auto ofConcert = addMapping(*document.concert(), addControl(20), valueOf(rain, kPnVolume));
    const auto other = addPatch("Other");
    const auto fader = addControl(21);
    changeTo(patch);
    turn(20, 80);
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    patch->addChannelInteractively(alias, false);
    addMapping(*patch, fader, valueOf(alias, kPnVolume));
    rebuild();
    turn(21, 30);
    // An empty list removes the mappings, while the screen control itself remains and is used
    // again below.
    patch->setParameterMappingsForPluginIdentity({}, fader);
    rebuild();
    undo.endAction();
    rain->setLongVolume(50 << 24);
    undo.endAction();
    savedValues::saveAll(*patch);
    EXPECT_EQ(ofConcert->savedValue() >> 24, 50);
    changeTo(other);
    EXPECT_EQ(level(), 50);

    // With Keep, the patch's fader leaves the strip where it was moved, and so the next patch
    // hears 30 instead of the concert's 50.
    choose(*patch, fader, "patchChangeBehavior", PatchChangeBehavior::Keep);
    changeTo(patch);
    addMapping(*patch, fader, valueOf(alias, kPnVolume));
    rebuild();
    turn(21, 30);
    changeTo(other);
    EXPECT_EQ(level(), 30) << "as chosen for the patch's fader";
}

// The expression pedal moves the strip beside the faders that the set and the sibling have for it.
// Going back to the song must leave the strip at 30, where the pedal stands. Neither the saved 90
// nor the 80 that the song had when it was left may come back.
TEST_F(MappedControllers, aSharedStripFollowsItsExpressionPedalAlsoWhenASetsFaderReturns)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    const auto sibling = WsPatch::patchWithNameAndDocument("Sibling", &document);
    set->addPatch(song);
    set->addPatch(sibling);
    const auto share = [&](WsAbstractNode& node, int32_t controller) {
        const auto alias = WsChannelAlias::aliasOfChannel(piano);
        node.addChannelInteractively(alias, false);
        addMapping(node, addControl(controller), valueOf(alias, kPnExpression))->setSavedValue(90);
    };
    share(*set, 20);
    share(*sibling, 21);
    changeTo(song);
    turn(midi::Expression, 80);
    changeTo(sibling);
    deliver();
    turn(midi::Expression, 30);
    ASSERT_EQ(piano->expression(), 30);
    changeTo(song);
    deliver();
    EXPECT_EQ(piano->expression(), 30);
}

// A song can stop for many reasons, and most of them do not mean that the patch should begin in
// silence. Switching it off with its button and then saving is taken as that wish. A mere end, or
// a press without saving, is not.
TEST_F(MappedPlugIn, aSongBeginsWithItsPatchUntilItIsSavedAfterItsButtonHasSwitchedItOff)
{
    const auto track = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    addMapping(*patch, addControl(20, WsController::ButtonSingle), playOf(track));
    const auto second = addMapping(*patch, addControl(21), playOf(track));  // as of a button for a vamp
    const auto other = addPatch("Other");
    const auto project = document.pelionDocument();
    const auto set = [&](int value) { PnStripSetParam(project, track->instID(), 0, LoopPlugIn::Play, value); };
    // Stops the song while another patch is current, so that a 1 after the return can come only
    // from the patch.
    const auto begins = [&] {
        changeTo(other);
        set(0);
        changeTo(patch);
        return PnStripGetParam(project, track->instID(), 0, LoopPlugIn::Play) == 1;
    };
    changeTo(patch);
    savedValues::saveAll(*patch);
    EXPECT_FALSE(begins());
    set(1);
    savedValues::saveAll(*patch);
    EXPECT_TRUE(begins());
    set(0);
    savedValues::saveAll(*patch);
    EXPECT_TRUE(begins()) << "it had ended by itself, or with all others";
    turn(20, 127);
    EXPECT_TRUE(begins()) << "switched off, but not saved";
    // The song is playing again after begins(), so that this press switches it off, and now that
    // is saved. Both mappings of the Play button must then have 0, or the second would start the
    // song when the patch comes.
    pressAgain(20);
    savedValues::saveAll(*patch);
    EXPECT_EQ(second->savedValue(), 0) << "or that button would start the song";
    EXPECT_FALSE(begins());
}

// The song belongs to the concert, whose own button was not used, but the patch starts it with its
// saved 1. On the way to the next patch the concert's button shows the song as playing. Restoring
// that button's earlier state would cut the music off.
TEST_F(MappedPlugIn, aSongOfTheConcertThatAPatchHasStartedPlaysOnInTheNextPatches)
{
    const auto rain = add(WsChannelType::Instrument, document.concert());
    ASSERT_TRUE(rain->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    patch->addChannelInteractively(alias, false);
    const auto button = addMapping(*document.concert(), addControl(20), playOf(rain));
    const auto ofPatch = addMapping(*patch, addControl(21), playOf(alias));
    const auto other = addPatch("Other");
    changeTo(other);
    ofPatch->setSavedValue(1);
    changeTo(patch);
    ASSERT_GT(button->longValue(), 0);
    changeTo(other);
    EXPECT_GT(button->longValue(), 0);
}

// Pasting a strip brings the mappings of its Play button along. If the same button already starts
// a song in the cue, the pasted ambience must not start with it, and so the alias comes without a
// mapping. In a cue where the button is free, it gets one.
TEST_F(MappedPlugIn, theButtonOfACueDoesNotPlayAnAmbienceWhoseAliasIsPastedThere)
{
    const auto addSong = [this](const auto& node) {
        const auto song = add(WsChannelType::Instrument, node);
        EXPECT_TRUE(song->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
        return song;
    };
    const auto button = addControl(20);
    const auto rain = addSong(patch);
    addMapping(*patch, button, playOf(rain));
    const auto clipboard = CopiedChannels::dataOf({rain}, document);
    for (const bool hasSong : {false, true}) {
        const auto cue = addPatch("Cue");
        if (hasSong)
            addMapping(*cue, button, playOf(addSong(cue)));
        const auto alias = CopiedChannels::in(clipboard.get())->read(*cue, true).at(0);
        cue->addChannelInteractively(alias, true);
        EXPECT_EQ(cue->parameterMappingsForChannel(*alias).isEmpty(), hasSong);
    }
}

// The first two ambiences share a button in one patch, so that they may share it in the cue,
// although the second is pasted when the button is already in use there. The third comes from
// another patch, where the button had nothing to do with the first two, and gets no mapping.
TEST_F(MappedPlugIn, aButtonEndsTwoAmbiencesAlsoWhereTheirAliasesArePastedOneAfterTheOther)
{
    const auto button = addControl(20);
    const auto other = addPatch("Other Ambience"), cue = addPatch("Cue");
    for (const auto& from : {patch, patch, other}) {
        const auto ambience = add(WsChannelType::Instrument, from);
        ASSERT_TRUE(ambience->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
        addMapping(*from, button, playOf(ambience));
        const auto clipboard = CopiedChannels::dataOf({ambience}, document);
        const auto alias = CopiedChannels::in(clipboard.get())->read(*cue, true).at(0);
        cue->addChannelInteractively(alias, true);
        EXPECT_EQ(cue->parameterMappingsForChannel(*alias).isEmpty(), from == other) << "which the button never joined";
    }
}

// The loop is started with the concert's button and stopped with the patch's. The concert's button
// had stood at on when the patch was entered. That must not be put back on leaving, or the loop
// would start with no one touching it.
TEST_F(MappedPlugIn, aLoopOfTheConcertThatAPatchHasStoppedDoesNotBeginByItselfInTheNext)
{
    const auto loop = add(WsChannelType::Instrument, document.concert());
    ASSERT_TRUE(loop->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), 1));
    const auto alias = WsChannelAlias::aliasOfChannel(loop);
    patch->addChannelInteractively(alias, false);
    const auto button = addMapping(*document.concert(), addControl(20), playOf(loop, 1));
    addMapping(*patch, addControl(21), playOf(alias, 1))->setSavedValue(1);
    const auto other = addPatch("Other");
    changeTo(other);
    turn(20, 127);
    ASSERT_GT(button->longValue(), 0);
    changeTo(patch);
    ASSERT_GT(button->longValue(), 0);
    turn(21, 0);
    ASSERT_EQ(button->longValue(), 0);
    changeTo(other);
    EXPECT_EQ(button->longValue(), 0);
}

// As with the loop above, but the patch gets its button while the song is already playing. Nothing
// was remembered for that button when the patch was entered, and still the stop has to count for
// the concert's button, too.
TEST_F(MappedPlugIn, aSongOfTheConcertThatAPatchHasStoppedWithANewButtonDoesNotStartByItself)
{
    const auto rain = add(WsChannelType::Instrument, document.concert());
    ASSERT_TRUE(rain->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto button = addMapping(*document.concert(), addControl(20), playOf(rain));
    const auto other = addPatch("Other");
    changeTo(patch);
    turn(20, 127);
    ASSERT_GT(button->longValue(), 0);
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    patch->addChannelInteractively(alias, false);
    addMapping(*patch, addControl(21), playOf(alias));
    rebuild();
    // The control is a plain one, so 127 means on, which the song is already, and 0 switches it
    // off.
    turn(21, 127);
    turn(21, 0);
    ASSERT_EQ(button->longValue(), 0);
    changeTo(other);
    EXPECT_EQ(button->longValue(), 0);
}

// The patch has a button for the same Play parameter, and that button is not pressed. Entering
// must not take this for an instruction to stop. One round has a button that plays while it is
// held, the other one that toggles.
TEST_F(MappedPlugIn, aSongOrLoopOfTheConcertPlaysOnInAPatchWithAButtonOfItsOwn)
{
    const auto strip = add(WsChannelType::Instrument, document.concert());
    const auto alias = WsChannelAlias::aliasOfChannel(strip);
    patch->addChannelInteractively(alias, false);
    const auto other = addPatch("Other");
    for (const bool isSong : {true, false}) {
        // Keeps the two rounds apart: the song has slot 0 and the controls 20 and 21, the loop
        // slot 1 and the controls 22 and 23.
        const int slot = isSong ? 0 : 1, controller = 20 + 2 * slot;
        ASSERT_TRUE(strip->setCurrentPlugInIndexForSlot(plugInWithID(isSong ? kPnPlayback : kPnLoopback), slot));
        const auto button = addMapping(*document.concert(), addControl(controller), playOf(strip, slot));
        addMapping(*patch, addControl(controller + 1, WsController::ButtonMomentary), playOf(alias, slot))
            ->setMomentaryType(isSong);
        changeTo(other);
        turn(controller, 127);
        changeTo(patch);
        EXPECT_GT(button->longValue(), 0) << (isSong ? "song" : "loop");
        // Showing the concert and coming back enters the patch a second time, which must not stop
        // it either.
        changeTo(document.concert());
        changeTo(patch);
        EXPECT_GT(button->longValue(), 0) << (isSong ? "song" : "loop") << " after a look at the concert";
    }
}

// Its button stands otherwise by then, and the screen control matches its hardware.
TEST_F(MappedPlugIn, aSongOfTheConcertPlaysOnAfterAPatchInWhichItsButtonHasAnotherTask)
{
    const auto track = add(WsChannelType::Instrument, document.concert());
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto button = addControl(20, WsController::ButtonAlternate);
    const auto song = addMapping(*document.concert(), button, playOf(track));
    choose(*document.concert(), button, "patchChangeBehavior", PatchChangeBehavior::MatchHardware);
    patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, button);
    addMapping(*patch, button, valueOf(piano, kPnMute));
    const auto other = addPatch("Other");
    changeTo(other);
    for (const int playing : {127, 0}) {
        // With 127, the song is started and the button then stands at 0 when the patch with the
        // other task is left; with 0, it is the reverse. The song must stay as it was in both,
        // though the control is set to match its hardware.
        turn(20, 127);
        turn(20, playing);
        ASSERT_EQ(song->longValue() > 0, playing > 0);
        changeTo(patch);
        turn(20, 127 - playing);
        changeTo(other);
        EXPECT_EQ(song->longValue() > 0, playing > 0);
    }
}

// Each patch has its own value for the gain. Loading another setting replaces the sound as a
// whole, and so those values no longer belong to it and both patches get what the setting says.
// Undo brings the setting and both values back, and redo takes them away again.
TEST_F(MappedPlugIn, anotherSettingIsAnotherSoundInAllPatchesThatShareTheStrip)
{
    constexpr int gain = 1;
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 1));
    // Taken before anything is changed, so that restoring it later leads back to the plain value.
    const auto setting = PnInsertGetData(document.pelionDocument(), piano->instID(), 1);
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    const auto gainIn = [&](const auto& node) {
        changeTo(node);
        return PnStripGetParam(document.pelionDocument(), piano->instID(), 1, gain);
    };
    const int plain = gainIn(patch);
    int value = plain;
    // The saved value falls by 10 with each round, which gives the first patch plain - 10 and the
    // second plain - 20.
    for (const auto& [node, channel] : {std::pair {patch, piano}, {other, alias}}) {
        changeTo(node);
        addMapping(*node, addControl(20),
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, 1, gain))
            ->setSavedValue(value -= 10);
    }
    EXPECT_EQ(gainIn(patch), plain - 10);
    EXPECT_EQ(gainIn(other), plain - 20);
    EXPECT_EQ(gainIn(patch), plain - 10);
    undo.endAction();
    ASSERT_TRUE(piano->changeSettingForSlot(
        1, [&] { return PnPlugInRestoreSetting(document.pelionDocument(), piano->instID(), 1, setting); }));
    EXPECT_EQ(gainIn(other), plain);
    EXPECT_EQ(gainIn(patch), plain);
    undo.undo();
    EXPECT_EQ(gainIn(patch), plain - 10);
    EXPECT_EQ(gainIn(other), plain - 20) << "each has its own again";
    undo.redo();
    EXPECT_EQ(gainIn(patch), plain);
    EXPECT_EQ(gainIn(other), plain);
}

// Here the concert has a value of its own, 10 below the plain one, and one patch another, 20
// below. Both have to be dropped with a new setting and brought back by undo, though the setting
// is changed while just one of the patches is current.
TEST_F(MappedPlugIn, anotherSettingIsAnotherSoundAlsoWhereOnlyOnePatchHasItsOwnValue)
{
    constexpr int gain = 1;
    const auto rain = add(WsChannelType::Instrument, document.concert());
    ASSERT_TRUE(rain->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 1));
    const auto setting = PnInsertGetData(document.pelionDocument(), rain->instID(), 1);
    const auto gainOf = [](const auto& channel) {
        return WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, 1, gain);
    };
    const auto gainIn = [&](const auto& node) {
        changeTo(node);
        return PnStripGetParam(document.pelionDocument(), rain->instID(), 1, gain);
    };
    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(rain);
    patch->addChannelInteractively(alias, false);
    const int plain = gainIn(other);
    addMapping(*document.concert(), addControl(20), gainOf(rain))->setSavedValue(plain - 10);
    addMapping(*patch, addControl(21), gainOf(alias))->setSavedValue(plain - 20);
    rebuild();
    // Brings the strip to the concert's value, as it would be after entering a patch without its
    // own.
    PnStripSetParam(document.pelionDocument(), rain->instID(), 1, gain, plain - 10);
    EXPECT_EQ(gainIn(patch), plain - 20);
    undo.endAction();
    ASSERT_TRUE(rain->changeSettingForSlot(
        1, [&] { return PnPlugInRestoreSetting(document.pelionDocument(), rain->instID(), 1, setting); }));
    EXPECT_EQ(gainIn(other), plain);
    EXPECT_EQ(gainIn(patch), plain);
    undo.undo();
    EXPECT_EQ(gainIn(other), plain - 10);
    EXPECT_EQ(gainIn(patch), plain - 20);
}

// The setting has drawbars, too, but the instrument does not tell where they are.
TEST_F(MappedPlugIn, anotherSettingOfAnOrganDoesNotGetTheFormerRegistration)
{
    constexpr int drawbar = 72;
    const auto project = document.pelionDocument();
    const auto other = addPatch("Other");
    addMapping(*patch, addControl(20), messageTo(piano, drawbar));
    changeTo(patch);
    turn(20, 30);
    // Saves the drawbar's 30, and then lets the organ have 90 by a way that no mapping knows. If
    // 30 is there after the return, the patch has sent its value; if 90 is, the patch has held
    // back.
    const auto saveAndComeBack = [&] {
        savedValues::saveAll(*patch);
        PnSendCorvinaEvent(project, piano->instID(), eventFromMessage(midi::ControlChange, drawbar, 90));
        changeTo(other);
        changeTo(patch);
        deliver();
        return PnStripSoundControllers(project, piano->instID()).front().value7();
    };
    EXPECT_EQ(saveAndComeBack(), 30);
    undo.endAction();
    const auto setting = PnInsertGetData(project, piano->instID(), 0);
    // The setting that is loaded is the present one, so that nothing but the act of loading tells
    // the patch that its 30 belongs to a former sound.
    ASSERT_TRUE(
        piano->changeSettingForSlot(0, [&] { return PnPlugInRestoreSetting(project, piano->instID(), 0, setting); }));
    EXPECT_EQ(saveAndComeBack(), 90);
    undo.undo();
    EXPECT_EQ(saveAndComeBack(), 30);
}

// The fader left at 0 would silence the strip in another patch that uses it but has no fader to
// bring it up. So the saved 90 is put back there, but not earlier: the patch between does not use
// the strip, and a chord that still rings would swell. With Keep, the 0 stays, as was chosen.
TEST_F(MappedControllers, aStripThatWasFadedOutIsHeardInAPatchWithoutAFaderForIt)
{
    const auto between = addPatch("Between"), other = addPatch("Other");
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    const auto fader = addControl(20);
    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    using enum PatchChangeBehavior;
    for (const auto& [behavior, level] : {std::pair {SavedValue, 90}, {Keep, 0}}) {
        choose(*patch, fader, "patchChangeBehavior", behavior);
        changeTo(patch);
        turn(20, 0);
        changeTo(between);
        EXPECT_EQ(volume(), 0) << "a chord may ring on there";
        changeTo(other);
        EXPECT_EQ(volume(), level) << int(behavior);
    }
    changeTo(patch);
    turn(20, 0);
    changeTo(between);
    // An edit after the patch was left counts more than its saved value, and so the 50 is not
    // replaced.
    piano->setLongVolume(50 << 24);
    changeTo(other);
    EXPECT_EQ(volume(), 50) << "as it was set in the mixer";

    const auto master = mixer()->masterChannel();
    // The master belongs to the concert and is heard in both patches, and so it is left at 40 on
    // the change.
    addMapping(*patch, addControl(21), valueOf(master, kPnVolume));
    changeTo(patch);
    turn(21, 40);
    changeTo(other);
    EXPECT_EQ(master->longVolume() >> 24, 40) << "a jump would be heard in the whole hall";
}

// Neither the concert nor the set has a control for these values.
TEST_F(MappedControllers, whatACueSetsOnAStripThatItSharesEndsWithTheCue)
{
    const auto set = ::make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto second = addPatch("Second"), plain = addPatch("Plain");
    const auto song = WsPatch::patchWithNameAndDocument("Song", &document);
    const auto sibling = WsPatch::patchWithNameAndDocument("Sibling", &document);
    set->addPatch(song);
    set->addPatch(sibling);
    const auto fader = addControl(20), button = addControl(21, WsController::ButtonSingle);
    const auto pad = add(WsChannelType::Instrument, document.concert());
    const auto loop = add(WsChannelType::Instrument, set);
    for (const auto& strip : {pad, loop})
        strip->setLongVolume(70 << 24);
    // The song and the second patch fade and mute both strips with their saved values. Outside
    // them, the strips must be back at 70 and open, which nothing but the strips themselves can
    // tell.
    for (const auto& [node, level] : {std::pair {song, 40}, {second, 50}}) {
        for (const auto& strip : {pad, loop}) {
            const auto alias = WsChannelAlias::aliasOfChannel(strip);
            node->addChannelInteractively(alias, false);
            addMapping(*node, fader, valueOf(alias, kPnVolume))->setSavedValue(level << 24);
            addMapping(*node, button, valueOf(alias, kPnMute))->setSavedValue(1);
        }
    }
    const auto hear = [&](const std::shared_ptr<WsAbstractNode>& node) {
        changeTo(node);
        return Values {int(pad->longVolume() >> 24), pad->parameter(kPnMute), int(loop->longVolume() >> 24),
            loop->parameter(kPnMute)};
    };
    // The whole project is compared as data, saved once in each patch. It must be the same, so the
    // values that a cue has put on the strips must not get into the saved strips.
    const auto savedIn = [&](const std::shared_ptr<WsAbstractNode>& node) {
        changeTo(node);
        savedValues::saveAll(*node);
        return PnDocumentGetData(document.pelionDocument());
    };
    const auto saved = savedIn(sibling);
    for (const auto& first : {plain, song, second, sibling}) {
        SCOPED_TRACE(first->name().toStdString());
        EXPECT_TRUE(savedIn(first) == saved) << "the strips are saved with their own values";
        EXPECT_EQ(hear(song), Values({40, 1, 40, 1}));
        // A move to 10 in the song is part of the performance. The next patch must not hear it,
        // and the song begins at 40 again.
        turn(20, 10);
        EXPECT_EQ(hear(second), Values({50, 1, 50, 1}));
        EXPECT_EQ(hear(sibling), Values({70, 0, 70, 0}));
        EXPECT_EQ(hear(song), Values({40, 1, 40, 1}));
        turn(20, 10);
        // The loop is left out here, since this patch lies outside the set and does not have that
        // strip.
        const auto inPlain = hear(plain);
        EXPECT_EQ(inPlain[0], 70);
        EXPECT_EQ(inPlain[1], 0);
    }
}

// Against a plain rule: each node with a fader has its own level while it stays entered, and else its saved one. What
// is heard is that of the innermost one, or the strip's own. Faders are chosen and moved at random.
TEST(MappedStrip, hasTheLevelOfTheInnermostNodeWithAFader)
{
    // A failure prints its seed and its steps. To repeat that one alone, set CORVINA_SEED to it
    // and CORVINA_ROUNDS to 1.
    const auto first = qEnvironmentVariable("CORVINA_SEED", "1").toUInt();
    const auto rounds = qEnvironmentVariable("CORVINA_ROUNDS", "40").toUInt();
    for (uint32_t seed = first; seed < first + rounds; ++seed) {
        MappedConcert concert;
        std::mt19937 random(seed);
        const auto below = [&](size_t limit) { return size_t(random() % limit); };
        const auto set = ::make<WsSet>(&concert.document);
        concert.document.concert()->addSet(set);
        // What the rule expects for one node. A controller of 0 means that the node has no fader.
        // The saved level counts when the node is entered, and the present one while it stays
        // entered.
        struct Level {
            std::shared_ptr<WsAbstractNode> node;
            int controller = 0;
            int saved = 90, now = 90;
            std::shared_ptr<WsAbstractChannel> channel {};
            Key fader {};
        };
        // Index 0 is the concert and 1 the set. The loop below adds the set's patches as 2 to 4
        // and the concert's as 5 to 7, an order on which goTo() relies.
        std::vector<Level> levels {{concert.document.concert()}, {set}};
        for (const auto& folder :
            {std::shared_ptr<WsAbstractFolder>(set), std::shared_ptr<WsAbstractFolder>(concert.document.concert())}) {
            for (int i = 0; i < 3; ++i) {
                const auto patch = WsPatch::patchWithNameAndDocument("Patch", &concert.document);
                folder->insertChildAtIndex(patch, 0);
                levels.push_back({patch});
            }
        }
        const size_t home = below(3);  // the concert, the set or one of its patches
        const auto strip = concert.add(WsChannelType::Instrument, levels[home].node);
        const bool isOneFader = below(2);  // which the nodes override
        const auto shared = concert.addControl(20);
        QString steps = QStringLiteral("home %1, %2").arg(home).arg(isOneFader ? "one fader" : "own faders");
        // A new fader takes over the level at which the strip stands, both as present and as
        // saved. The override is set if the nodes share one fader, since the outer mapping would
        // be used otherwise.
        const auto addFader = [&](size_t i) {
            auto& [node, controller, saved, now, channel, fader] = levels[i];
            controller = isOneFader ? 20 : 21 + int(i);
            saved = now = int(strip->longVolume() >> 24);
            node->engineNode()->parameterMappingMap()->setOverrideForKey(isOneFader, fader);
            steps += QStringLiteral(", fader in %1").arg(i);
            return addMapping(*node, fader, valueOf(channel, kPnVolume));
        };
        for (size_t i = 0; i < levels.size(); ++i) {
            const auto& node = levels[i].node;
            const bool isInside = node == levels[home].node || node->isDescendantOfNode(*levels[home].node);
            auto channel = strip;
            // Nodes outside the strip's home can reach it only by an alias. Inside, an alias is
            // needed if they share the fader, and else it is left to chance, as a node may also
            // map the strip itself.
            if (!isInside || (i != home && (isOneFader || below(2)))) {
                channel = WsChannelAlias::aliasOfChannel(strip);
                node->addChannelInteractively(channel, false);
            }
            levels[i].channel = channel;
            levels[i].fader = isOneFader ? shared : concert.addControl(21 + int(i));
            if (below(2)) {
                // The levels 30 to 37 are different for each node, and the random ones start at
                // 40, so that a wrong level tells where it came from.
                addFader(i)->setSavedValue(int(30 + i) << 24);
                levels[i].saved = int(30 + i);
            }
        }
        concert.engine->mappingEngine().keepValuesOf(nullptr);  // as when it is opened
        // The strip's own level, which is heard while no entered node has a fader. If the home has
        // one, its saved level is the same thing.
        int own = levels[home].controller ? levels[home].saved : 90;
        PnStripSetParam(concert.document.pelionDocument(), strip->instID(), -1, kPnVolume, own << 24);
        std::vector<size_t> entered;  // innermost first
        const auto goTo = [&](size_t patch) {
            // The way from a patch to the concert, with the set between for the patches 2 to 4.
            // Nodes that were already entered keep their present level; those that are new start
            // with the saved one.
            const auto before =
                std::exchange(entered, patch < 5 ? std::vector<size_t> {patch, 1, 0} : std::vector<size_t> {patch, 0});
            for (const size_t i : entered)
                if (std::ranges::count(before, i) == 0)
                    levels[i].now = levels[i].saved;
            concert.changeTo(levels[patch].node);
            steps += QStringLiteral(", to %1").arg(patch);
        };
        for (int step = 0; step < 60; ++step) {
            std::vector<size_t> driving;
            std::ranges::copy_if(entered, std::back_inserter(driving), [&](size_t i) { return levels[i].controller; });
            const int value = int(40 + below(80));
            // Two of six steps change the patch, and the first step does so in any case, since
            // nothing is entered before. The other kinds move a fader, use the mixer, save, or add
            // and remove a fader. A kind whose condition fails does nothing in that step.
            if (const size_t kind = below(6); kind < 2 || entered.empty()) {
                goTo(2 + below(6));
            } else if (kind == 2 && !driving.empty()) {
                // With one shared fader the innermost node gets the move. With separate faders any
                // of them can be moved, and as it moves the strip, the innermost node has the new
                // level as well.
                const size_t moved = driving[isOneFader ? 0 : below(driving.size())];
                levels[moved].now = levels[driving[0]].now = value;
                concert.turn(levels[moved].controller, value);
                steps += QStringLiteral(", fader of %1 to %2").arg(moved).arg(value);
            } else if (kind == 4) {
                savedValues::saveAll(*levels[entered[0]].node);
                for (const size_t i : driving)
                    levels[i].saved = levels[i].now;
                steps += QStringLiteral(", saved");
            } else if (kind == 5 && entered[0] != home) {
                auto& played = levels[entered[0]];
                if (!played.controller) {
                    addFader(entered[0]);
                    concert.rebuild();
                } else {
                    played.node->setParameterMappingsForPluginIdentity({}, played.fader);
                    played.controller = 0;
                    steps += QStringLiteral(", no fader in %1").arg(entered[0]);
                    concert.rebuild();
                    // Goes to the next patch, which is another one in any case: from 2 to 3, and
                    // from 7, as 6 % 6 is 0, back to 2.
                    goTo(2 + (entered[0] - 1) % 6);  // until then, the level stays
                }
            } else if (kind == 3 && strip->longVolume() >> 24 != value
                && !(driving.empty() && levels[home].controller)) {  // the home's fader would undo it
                concert.undo.endAction();
                strip->setLongVolume(value << 24);
                // Without a driving fader, the edit is one of the strip's own level. Otherwise it
                // belongs to the innermost fader and is saved there at once.
                if (driving.empty())
                    own = value;
                else
                    levels[driving[0]].saved = levels[driving[0]].now = value;
                steps += QStringLiteral(", mixer to %1").arg(value);
            }
            // Looked up anew after each step, because the step may have added or removed a fader
            // or entered other nodes.
            const auto heard = std::ranges::find_if(entered, [&](size_t i) { return levels[i].controller; });
            if (levels[home].controller)
                own = levels[home].saved;
            ASSERT_EQ(strip->longVolume() >> 24, heard == entered.end() ? own : levels[*heard].now)
                << "seed " << seed << ": " << steps.toStdString();
        }
    }
}

// The concert overrides the fader for the master's pan, so the patch's mapping for its volume does
// not come into effect. The patch then must not set the strip to the mapping's saved level either,
// and the 50 of the mixer stays in both patches.
TEST_F(MappedControllers, aStripKeepsItsLevelIfTheConcertUsesTheFadersOfThePatchesOtherwise)
{
    const auto other = addPatch("Other");
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    const auto fader = addControl(20);
    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    document.concert()->engineNode()->parameterMappingMap()->setOverrideForKey(true, fader);
    addMapping(*document.concert(), fader, valueOf(mixer()->masterChannel(), kPnPan));
    changeTo(other);
    piano->setLongVolume(50 << 24);
    for (const auto& node : {patch, other}) {
        changeTo(node);
        EXPECT_EQ(volume(), 50) << node->name().toStdString();
    }
}

// The first patch starts a song or looper with a button whose saved value is off. The next patch
// shares the strip but has no button for it. The rule for faders, to put back the saved value
// there, would stop the music, and so it must not be used for such parameters.
TEST_F(MappedPlugIn, aPlugInPlaysOnInTheNextPatchThatSharesItsStrip)
{
    constexpr int gain = 1;  // stands for the Play button of a looper, which need not be marked as one
    const int play = addPlayer(kPnPlayback, 0);
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 1));
    const auto other = addPatch("Other");
    other->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    for (const auto& [slot, parameter] : {std::pair {0, play}, {1, gain}}) {
        const auto button = addMapping(*patch, addControl(20 + slot),
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, slot, parameter));
        button->setSavedValue(0);
        changeTo(patch);
        turn(20 + slot, 127);
        ASSERT_GT(button->longValue(), 0);
        changeTo(other);
        EXPECT_GT(button->longValue(), 0) << slot;
    }
}

// Verse and chorus use the same loop and each has the button saved as off. Going from one to the
// other, the loop is already running on the same strip, and the saved value is not applied.
TEST_F(MappedPlugIn, aLoopOfTheVerseGoesOnInTheChorusThoughBothHaveAButtonForIt)
{
    constexpr int slot = 1;
    const int play = addPlayer(kPnLoopback, slot);
    const auto chorus = addPatch("Chorus"), next = addPatch("Next Song");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    chorus->addChannelInteractively(alias, false);
    const auto button = addControl(20);
    const auto addButton = [&](WsAbstractNode& node, const auto& channel) {
        const auto mapping = addMapping(node, button,
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, slot, play));
        mapping->setSavedValue(0);
        return mapping;
    };
    const auto inVerse = addButton(*patch, piano), inChorus = addButton(*chorus, alias);
    changeTo(patch);
    turn(20, 127);
    ASSERT_GT(inVerse->longValue(), 0);
    changeTo(chorus);
    EXPECT_GT(inChorus->longValue(), 0);
    changeTo(patch);
    EXPECT_GT(inVerse->longValue(), 0);
    changeTo(document.concert());
    changeTo(patch);
    EXPECT_GT(inVerse->longValue(), 0) << "the concert was only looked at";
    // The next song has neither the strip nor the button, and the loop still runs on. Coming back
    // from there is a fresh start of the verse, which brings the saved 0.
    changeTo(next);
    EXPECT_GT(inVerse->longValue(), 0);
    changeTo(patch);
    EXPECT_EQ(inVerse->longValue(), 0);
}

// A concert from somebody else can have saved it as on, to take along what is said in the room.
TEST_F(MappedPlugIn, noPatchBeginsARecordingByItself)
{
    constexpr int slot = 1;
    addPlayer(kPnLoopback, slot);
    const auto knob = addControl(20);
    const auto other = addPatch("Other");
    const auto addRecord = [&](WsAbstractNode& node) {
        return addMapping(node, knob,
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, slot, Loopback::Record));
    };
    const auto record = addRecord(*patch);
    record->setSavedValue(1);
    // With MatchHardware the button stands at 127 when the patch is entered, and with SavedValue
    // the saved 1 would do the same. Neither may start a recording, but a turn of the control in
    // the patch itself does.
    for (const auto behavior : {PatchChangeBehavior::SavedValue, PatchChangeBehavior::MatchHardware}) {
        choose(*patch, knob, "patchChangeBehavior", behavior);
        changeTo(other);
        turn(20, 127);
        changeTo(patch);
        EXPECT_EQ(record->longValue(), 0) << int(behavior);
    }
    turn(20, 127);
    EXPECT_EQ(record->longValue(), 1);
}

// A pedal can bring the next patch and clear a loop, or jump to the next marker of a song.
TEST_F(MappedPlugIn, aPressThatBringsTheNextPatchDoesNotCountThereAgain)
{
    constexpr int slot = 1;
    const auto pedal = addControl(20, WsController::ButtonMomentary);
    const auto next = addPatch("Next");
    const auto organ = add(WsChannelType::Instrument, next);
    organ->setCurrentPlugInForSlot(organ->sortedPlugInsFromSlot(0).first(), 0);
    for (const auto& [node, channel] : {std::pair {patch, piano}, {next, organ}}) {
        ASSERT_TRUE(channel->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), slot));
        addMapping(*node, pedal,
            WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, slot, Loopback::Clear));
    }
    PnDocumentSetActiveDocument(document.pelionDocument());
    const auto isPlayingAfter = [&](double seconds) {
        PnApplicationIdle(document.pelionDocument());
        pass(seconds);
        return organ->currentPlugInForSlot(slot)->longValueOfParam(Loopback::Play) > 0;
    };
    // Recording is switched on and then off again, after which the looper plays what it has. That
    // gives the next patch a loop that could be cleared.
    for (const bool records : {true, false}) {
        PnStripSetParam(document.pelionDocument(), organ->instID(), slot, Loopback::Record, records);
        ASSERT_EQ(isPlayingAfter(0.5), !records);
    }
    // The pedal goes down in the first patch and is still down when the next is entered, where it
    // also clears a loop. The press has been used already, so the loop there must go on playing.
    changeTo(patch);
    turn(20, 127);
    changeTo(next);
    EXPECT_TRUE(isPlayingAfter(0.1)) << "cleared";
}

// The mute is restored by a patch change on another thread, and the main thread takes its turn
// after that. The second must not put its older idea of the strip over the first.
TEST_F(MappedControllers, aSavedMuteSurvivesTheMainThreadsTurn)
{
    const auto mute = addMapping(*patch, addControl(20), valueOf(piano, kPnMute));
    mute->setSavedValue(1);
    changeTo(addPatch("Other"));
    // The thread is joined at once, so nothing runs side by side. What counts is that the change
    // does not come from the main thread.
    std::thread([&] { changeTo(patch); }).join();
    engine->mainThreadDeliverInDocument(&document);
    PnApplicationIdle(document.pelionDocument());
    EXPECT_TRUE(piano->isActive());
    EXPECT_TRUE(piano->isMuted());
}

// The mute is on while the button is down, and the solo behind it switches over with each press.
// The solo must not follow the release, so that it takes two presses to come back: on with the
// first, off with the second.
TEST_F(MappedControllers, aButtonSwitchesOnAndOffWhatStandsBehindATargetThatItHolds)
{
    const auto button = addControl(20, WsController::ButtonMomentary);
    addMapping(*patch, button, valueOf(piano, kPnMute))->setMomentaryType(true);
    addMapping(*patch, button, valueOf(piano, kPnSolo));
    rebuild();
    const auto switches = [&](int value) {
        turn(20, value);
        const auto isOn = [&](int index) {
            return PnStripGetParam(document.pelionDocument(), piano->instID(), -1, index);
        };
        return Values {int(isOn(kPnMute)), int(isOn(kPnSolo))};
    };
    EXPECT_EQ(switches(127), Values({1, 1}));
    EXPECT_EQ(switches(0), Values({0, 1}));
    EXPECT_EQ(switches(127), Values({1, 0}));
    EXPECT_EQ(switches(0), Values({0, 0}));
}

// The range of the solo begins at its upper end, and so each press sends it the same 1. The mute
// behind it cannot tell from that whether to go on or off, and has to switch from its own state.
TEST_F(MappedControllers, aButtonSwitchesOnAndOffWhatStandsBehindATargetThatAlwaysGetsTheSameValue)
{
    const auto button = addControl(20, WsController::ButtonMomentary);
    const auto solo = addMapping(*patch, button, valueOf(piano, kPnSolo));
    solo->setRangeLow(1);
    addMapping(*patch, button, valueOf(piano, kPnMute));
    rebuild();
    for (const bool isMuted : {true, false, true, false}) {
        turn(20, 127);
        turn(20, 0);
        EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute), isMuted);
        // The solo is switched off behind the mapping's back and reported. That must not count for
        // the mute, which still alternates with each press.
        PnStripSetParam(document.pelionDocument(), piano->instID(), -1, kPnSolo, 0);  // as a song that has ended
        engine->parameterValueDidChange(solo);
    }
}

// Two pedals mute the same strip while they are down. When the first comes up, the second still
// holds the mute, which ends with that one.
TEST_F(MappedControllers, aPedalEndsOnlyWhatItHoldsItself)
{
    for (const int number : {20, 21})
        addMapping(*document.concert(), addControl(number, WsController::ButtonMomentary), valueOf(piano, kPnMute))
            ->setMomentaryType(true);
    rebuild();
    const auto isMuted = [&] { return PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute) > 0; };
    for (const auto& [number, value] : {std::pair {20, 127}, {21, 127}, {20, 0}}) {
        turn(number, value);
        EXPECT_TRUE(isMuted());
    }
    turn(21, 0);
    EXPECT_FALSE(isMuted());
}

// Tap tempo, panic and play do not tell whether they are on. The mute behind such an action must
// still alternate, even if the action reports a change between press and release, and the action
// itself runs once for each press.
TEST_F(MappedControllers, aButtonSwitchesOnAndOffWhatStandsBehindAnActionWithoutAState)
{
    int controller = 20;
    for (const int32_t number : {9, 11, 22}) {  // tap tempo, panic and play
        const auto button = addControl(++controller, WsController::ButtonSingle);
        const auto action = make<NotedAction>(number, 1);
        addMapping(*patch, button, action);
        addMapping(*patch, button, valueOf(piano, kPnMute));
        rebuild();
        for (const int isOn : {1, 0, 1, 0}) {
            turn(controller, 127);
            engine->parameterValueDidChange(action);
            turn(controller, 0);
            EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute), isOn) << number;
        }
        EXPECT_EQ(action->values.size(), 4U);
    }
    constexpr int32_t tempo = 9;
    const auto knob = addControl(++controller);
    addMapping(*patch, knob, make<NotedAction>(tempo, 1));
    addMapping(*patch, knob, valueOf(piano, kPnPan));
    rebuild();
    EXPECT_EQ(engine->mappingEngine().table()->controlWithIdentity(knob)->leader, 0U) << "a knob holds the tempo";
}

// The button sends no release, and so a parameter that should be on while it is held would never
// go off. Each press therefore switches it over. The gain is above 0 at first, so the first press
// gives 0, the next the highest value and the third 0 again.
TEST_F(MappedPlugIn, aMomentaryParameterIsSwitchedOnAndOffByAButtonThatTellsOfNoRelease)
{
    constexpr int slot = 1, gain = 1;
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("GAIN"), slot));
    const auto gainer = piano->currentPlugInForSlot(slot);
    const auto mapping = addMapping(*patch, addControl(20, WsController::ButtonSingle),
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(piano, slot, gain));
    mapping->setMomentaryType(true);
    rebuild();
    for (const int value : {0, gainer->valueLimitOfParam(gain), 0}) {
        pressAgain(20);
        EXPECT_EQ(gainer->longValueOfParam(gain), value);
        engine->parameterValueDidChange(mapping);
        EXPECT_EQ(mapping->inputFloatValue(), value == 0 ? 0 : 1);
    }
}

// A key or pedal can go down in one patch and come up in another, where its control is mapped to
// nothing. The release must still reach what the press has started. A new press there is
// swallowed.
TEST_F(MappedControllers, whatHasGoneDownComesUpUnderOtherMappings)
{
    const auto swallowing = addPatch("Swallowing");
    // Notes are numbered from -256 upwards as controllers, so that they do not meet the controller
    // numbers from 0: 60 - 256 is note 60.
    const auto key = addControl(60 - 256, WsController::Note);
    const auto pedal = addControl(midi::Sustain);
    const auto button = addControl(20, WsController::ButtonMomentary), reversedPedal = addControl(21);
    for (const auto& control : {key, pedal, button, reversedPedal})
        addMapping(*swallowing, control, WsNoParameterMapping::emptyMapping());
    addMapping(*patch, key, make<WsAutoAssociateParameterMapping>(WsController::controllerWithNote({}, 0, 60, 0)));
    addMapping(*patch, pedal, make<WsAutoAssociateParameterMapping>(WsController::sustainPedalForMainController({})));
    for (const auto& control : {button, reversedPedal})
        addMapping(*patch, control,
            WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
                0, WsController::sustainPedalForMainController({})))
            ->setRangeIsFlipped(control == reversedPedal);
    add(WsChannelType::Instrument, swallowing);
    // For each control, its message when it goes down and when it comes up. The last has a flipped
    // range, and so 0 is the press and 127 the release.
    for (const auto& [status, number, down, up] :
        {std::array {0x90, 60, 127, 0}, {0xB0, 64, 127, 0}, {0xB0, 20, 127, 0}, {0xB0, 21, 0, 127}}) {
        changeTo(patch);
        play(uint8_t(status), number, down);
        EXPECT_TRUE(engine->partPlayer().isHolding()) << number;
        changeTo(swallowing);
        play(uint8_t(status), number, up);
        EXPECT_FALSE(engine->partPlayer().isHolding()) << number;
        play(uint8_t(status), number, down);
        EXPECT_FALSE(engine->partPlayer().isHolding()) << number << " is swallowed";
    }
}

// A pedal can be held by the mouse and by hardware. The hardware must be able to release what the
// mouse holds, also from another patch, and on another MIDI channel. That has to hold whether the
// keyboard and the pedal are set to any port or to this one.
TEST_F(MappedControllers, theHardwareReleasesThePedalThatTheScreenHoldsInEveryPatch)
{
    constexpr WsMIDIPortReference ownPort {WsMIDIPortReference::Hardware, 1};
    const auto other = addPatch("Other");
    add(WsChannelType::Instrument, other);
    const auto pedal = addControl(midi::Sustain);
    for (const auto& node : {patch, other})
        addMapping(
            *node, pedal, make<WsAutoAssociateParameterMapping>(WsController::sustainPedalForMainController({})));
    const Key keyboard = std::make_shared<WsPluginIdentity>();
    document.hardwareSetup()->addKeyboardIdentity(keyboard);
    for (const auto& port : {WsMIDIPortReference::all(), ownPort}) {
        document.hardwareSetup()->setPluginIdentityForController(
            keyboard, WsController::controllerWithNote(port, 0, 1, 0, WsController::KeyboardRange));
        for (const auto& pedalPort : {WsMIDIPortReference::all(), ownPort}) {
            document.hardwareSetup()->setPluginIdentityForController(
                pedal, WsController(pedalPort, 0, midi::Sustain, WsController::Absolute));
            for (const int channel : {0, 1}) {
                const auto step = [&](int value) {
                    play(midi::statusOf(midi::ControlChange, channel), midi::Sustain, value);
                };
                changeTo(patch);
                moveOnScreen(pedal, 1);
                deliver();
                EXPECT_TRUE(engine->partPlayer().isHolding()) << port.index;
                // The hardware reports 0 and the screen holds again. Unplugging the port then
                // releases it, though the last press came from the screen.
                step(0);
                moveOnScreen(pedal, 1);
                deliver();
                EXPECT_TRUE(engine->partPlayer().isHolding()) << port.index;
                {
                    const Pass pass(reader);
                    engine->partPlayer().endPort(ownPort);
                }
                EXPECT_FALSE(engine->partPlayer().isHolding()) << port.index << pedalPort.index << ", unplugged";
                moveOnScreen(pedal, 1);
                deliver();
                changeTo(other);
                // Pressing and releasing the pedal in the other patch has to end the hold that the
                // screen began in the first. A single release could be taken for no change.
                step(127);
                step(0);
                EXPECT_FALSE(engine->partPlayer().isHolding()) << port.index << pedalPort.index << channel;
                changeTo(patch);
                deliver();
                EXPECT_FALSE(engine->partPlayer().isHolding()) << port.index << pedalPort.index << channel;
                // Clears what is left, so that the next channel or port starts from nothing.
                engine->partPlayer().endAll();
                deliver();
            }
        }
    }
}

// Three kinds of target are pressed in one patch and released in another, where the buttons have
// no mapping: a note sent to the strip, a mute that lasts while the button is held, and a level.
// All must be shown as released on return.
TEST_F(MappedControllers, aButtonThatWasReleasedInAnotherPatchIsShownReleased)
{
    const auto message = addMapping(*patch, addControl(20, WsController::ButtonMomentary),
        WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelAndController(
            piano, WsController::controllerWithNote({}, 1, 60, 0)));
    const auto mute = addMapping(*patch, addControl(21, WsController::ButtonMomentary), valueOf(piano, kPnMute));
    mute->setMomentaryType(true);
    const auto level =
        addMapping(*patch, addControl(22, WsController::ButtonMomentary), messageTo(piano, midi::Volume));
    const auto other = addPatch("Other");
    rebuild();
    changeTo(other);
    changeTo(patch);
    EXPECT_LT(message->currentValueToSave(), 0) << "it was never sent";
    for (const int button : {20, 21, 22})
        turn(button, 127);
    for (const auto& mapping : {message, mute, level})
        EXPECT_EQ(mapping->inputFloatValue(), 1) << qPrintable(mapping->name());
    changeTo(other);
    for (const int button : {20, 21, 22})
        turn(button, 0);
    changeTo(patch);
    EXPECT_EQ(message->controller()->value(), 0);
    for (const auto& mapping : {message, mute, level})
        EXPECT_EQ(mapping->inputFloatValue(), 0) << qPrintable(mapping->name());

    // The button is still down, but the way through the other patch has given the strip its saved
    // mute of 0. The button then shows the strip and not itself, and looking for changes must not
    // put the mute on again.
    turn(21, 127);
    changeTo(other);
    changeTo(patch);
    engine->mappingEngine().lookForChanges();
    EXPECT_EQ(piano->parameter(kPnMute), 0);
    EXPECT_EQ(mute->inputFloatValue(), 0) << "it is still down, but the strip has its saved value";
}

// The pedal mutes the microphone in three patches: the strip itself, an alias of it, and another
// strip. If it is held across the changes, each new patch starts muted, or words would be heard
// that were meant to be silent. Letting go opens the strips again, also those of the patches that
// were left.
TEST_F(MappedControllers, aPedalThatMutesTheMicrophoneDoesSoInTheNextPatchUntilItComesUp)
{
    const auto pedal = addControl(20, WsController::ButtonMomentary);
    const auto mapMuteIn = [&](WsAbstractNode& node, const auto& microphone) {
        addMapping(node, pedal, valueOf(microphone, kPnMute))->setMomentaryType(true);
        return microphone;
    };
    const auto shared = addPatch("Shared"), own = addPatch("Own");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    shared->addChannelInteractively(alias, false);
    const std::array microphones {std::pair {patch, mapMuteIn(*patch, piano)},
        std::pair {shared, std::shared_ptr<WsAbstractChannel>(mapMuteIn(*shared, alias))},
        std::pair {own, mapMuteIn(*own, add(WsChannelType::Instrument, own))}};
    const auto isMuted = [&](const auto& microphone) {
        return PnStripGetParam(document.pelionDocument(), microphone->instID(), -1, kPnMute) != 0;
    };
    changeTo(patch);
    turn(20, 127);
    for (const auto& [node, microphone] : microphones) {
        changeTo(node);
        EXPECT_TRUE(isMuted(microphone)) << qPrintable(node->name());
    }
    turn(20, 0);
    for (const auto& [node, microphone] : microphones)
        EXPECT_FALSE(isMuted(microphone)) << qPrintable(node->name());

    // Held once more, in the last patch, and taken into the first. The plug is pulled there, which
    // counts as letting go.
    turn(20, 127);
    changeTo(patch);
    deliver();
    EXPECT_TRUE(isMuted(piano));
    {
        const Pass pass(reader);
        engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
    }
    EXPECT_FALSE(isMuted(piano)) << "the pedal was unplugged";
}

// The concert's pedal mutes the microphone, and one patch has a switch for the same mute. Saving
// that patch while the pedal is down must not save the mute, or the microphone would stay closed
// when no one is on the pedal.
TEST_F(MappedControllers, aPedalThatMutesTheMicrophoneInAllPatchesLeavesItOpenIfOneAlsoHasASwitch)
{
    const auto pedal = addControl(20, WsController::ButtonMomentary);
    const auto microphone = add(WsChannelType::Instrument, document.concert());
    const auto whileDown = addMapping(*document.concert(), pedal, valueOf(microphone, kPnMute));
    whileDown->setMomentaryType(true);
    addMapping(*patch, addControl(21, WsController::ButtonSingle), valueOf(microphone, kPnMute));
    const auto other = addPatch("Other");
    const auto isMutedIn = [&](const auto& node) {
        changeTo(node);
        deliver();
        return microphone->parameter(kPnMute) != 0;
    };
    EXPECT_FALSE(isMutedIn(patch));
    turn(20, 127);
    savedValues::saveAll(*patch);
    EXPECT_EQ(whileDown->savedValue(), 0);
    for (const auto& node : {other, patch})
        EXPECT_TRUE(isMutedIn(node)) << "the pedal is still down";
    turn(20, 0);
    for (const auto& node : {other, patch})
        EXPECT_FALSE(isMutedIn(node));
    turn(20, 127);
    {
        const Pass pass(reader);
        engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
    }
    EXPECT_FALSE(isMutedIn(other)) << "the pedal was unplugged";
}

// The pedal went down where it had no mapping, so its press does not belong to the patch that is
// entered afterwards. Choosing the patch a second time must not take the pedal as held in it.
TEST_F(MappedControllers, aPedalThatIsDownSinceAnotherPatchMutesNothingWhenItsPatchIsChosenTwice)
{
    addMapping(*patch, addControl(20, WsController::ButtonMomentary), valueOf(piano, kPnMute))->setMomentaryType(true);
    changeTo(addPatch("Other"));
    turn(20, 127);
    changeTo(patch);
    changeTo(patch);
    EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute), 0);
}

// In the next patch the strip is muted by a switch with a saved 1. Letting go of the pedal from
// the patch before must not open it, as the mute is now the switch's. Back in the first patch, the
// strip is open.
TEST_F(MappedControllers, aPedalThatComesUpInTheNextPatchLeavesTheMicrophoneMutedThere)
{
    const auto next = addPatch("Next");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    next->addChannelInteractively(alias, false);
    addMapping(*patch, addControl(20, WsController::ButtonMomentary), valueOf(piano, kPnMute))->setMomentaryType(true);
    addMapping(*next, addControl(21, WsController::ButtonSingle), valueOf(alias, kPnMute))->setSavedValue(1);
    changeTo(patch);
    turn(20, 127);
    changeTo(next);
    turn(20, 0);
    EXPECT_EQ(piano->parameter(kPnMute), 1);
    changeTo(patch);
    EXPECT_EQ(piano->parameter(kPnMute), 0);
}

// The pedal moves while its control is mapped to nothing. The strip keeps its value then, and
// takes the pedal's position when a patch is entered that passes the pedal on. This has to hold
// for a mapping that passes the message through and for one that sends it to all parts.
TEST_F(MappedControllers, aPedalThatMovedUnderOtherMappingsIsHeardWhereItStands)
{
    const auto swallowing = addPatch("Swallowing");
    const auto pedal = addControl(midi::Expression);
    addMapping(*swallowing, pedal, WsNoParameterMapping::emptyMapping());
    const auto message = WsController::expressionPedalForMainController({});
    const auto passing = addMapping(*patch, pedal, make<WsAutoAssociateParameterMapping>(message));
    const auto toAll = addPatch("To All");
    // A copy, so that the channel set here does not change the message that the first patch passes
    // on.
    auto inAll = message;
    inAll.setChannelID(1);
    addMapping(*toAll, pedal, WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(-1, inAll));
    const auto strings = add(WsChannelType::Instrument, toAll);
    const auto arriveAt = [&](const auto& node) {
        changeTo(node);
        deliver();
    };
    for (const int value : {100, 20, 127}) {
        arriveAt(patch);
        turn(midi::Expression, value);
        EXPECT_EQ(piano->expression(), value);
        arriveAt(swallowing);
        turn(midi::Expression, value / 2);
        EXPECT_EQ(piano->expression(), value) << "swallowed";
        arriveAt(patch);
        EXPECT_EQ(piano->expression(), value / 2);
        EXPECT_EQ(passing->inputController()->value(), value / 2) << "and so it is on the screen";

        arriveAt(toAll);
        turn(midi::Expression, value);
        EXPECT_EQ(strings->expression(), value);
        arriveAt(swallowing);
        turn(midi::Expression, value / 2);
        arriveAt(toAll);
        EXPECT_EQ(strings->expression(), value / 2) << "sent to all";
    }
}

// The pedal has its own port, another than the keyboard's, and the organ still follows it. In one
// patch it pans a strip instead. What it does there must not be lost: on return, the organ takes
// the position where the pedal stands now.
TEST_F(MappedControllers, anOrganFollowsAPedalWithItsOwnPlugThatWasMovedWhereItHadAnotherTask)
{
    const auto organ = add(WsChannelType::Instrument, document.concert());
    const Key keyboard = std::make_shared<WsPluginIdentity>();
    document.hardwareSetup()->addKeyboardIdentity(keyboard);
    document.hardwareSetup()->setPluginIdentityForController(keyboard,
        WsController::controllerWithNote({WsMIDIPortReference::Hardware, 2}, 0, 1, 0, WsController::KeyboardRange));
    const auto pedal = addControl(midi::Expression);
    document.hardwareSetup()->setPluginIdentityForController(
        pedal, WsController({WsMIDIPortReference::Hardware, 1}, 1, midi::Expression, WsController::Absolute));
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    const auto funk = addPatch("Funk");
    funk->engineNode()->parameterMappingMap()->setOverrideForKey(true, pedal);
    addMapping(*funk, pedal, valueOf(add(WsChannelType::Instrument, funk), kPnPan));
    changeTo(patch);
    // Each round puts the organ to 60 first, so that the value after the return must have come
    // from the move in the other patch.
    for (const int value : {100, 3, 127}) {
        turn(midi::Expression, 60);
        EXPECT_EQ(organ->expression(), 60);
        changeTo(funk);
        turn(midi::Expression, value);
        changeTo(patch);
        deliver();
        EXPECT_EQ(organ->expression(), value);
    }
}

// The mouse sets the expression to 30, and that holds in both patches while the hardware stands
// still. A later move of the hardware in the other patch takes over, and then the first patch has
// to follow it as well, whichever channel the pedal uses.
TEST_F(MappedControllers, whatTheMouseHasMovedFollowsTheHardwareInAnotherPatch)
{
    constexpr WsMIDIPortReference ownPort {WsMIDIPortReference::Hardware, 1};
    const auto other = addPatch("Other");
    add(WsChannelType::Instrument, other);
    const auto pedal = addControl(midi::Expression);
    const auto mapping = addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    const Key keyboard = std::make_shared<WsPluginIdentity>();
    document.hardwareSetup()->addKeyboardIdentity(keyboard);
    const auto expressionIn = [&](const auto& node) {
        changeTo(node);
        deliver();
        return piano->expression();
    };
    for (const auto& port : {WsMIDIPortReference::all(), ownPort}) {
        document.hardwareSetup()->setPluginIdentityForController(
            keyboard, WsController::controllerWithNote(port, 0, 1, 0, WsController::KeyboardRange));
        for (const int channel : {0, 1}) {
            changeTo(patch);
            moveOnScreen(pedal, 30 / 127.0F);
            deliver();
            EXPECT_EQ(expressionIn(other), 30);
            EXPECT_EQ(expressionIn(patch), 30) << "the hardware has not moved";
            changeTo(other);
            for (const int value : {60, 100})
                play(midi::statusOf(midi::ControlChange, channel), midi::Expression, value);
            EXPECT_EQ(expressionIn(patch), 100) << port.index << ' ' << channel;
        }
    }
    // The mapping's lower end is 40 now, so a pedal at 0 gives 40. That must also hold when the
    // position is brought into a patch in which the pedal did not move.
    mapping->setRangeLow(40);
    rebuild();
    moveOnScreen(pedal, 1);
    deliver();
    changeTo(other);
    turn(midi::Expression, 0);
    EXPECT_EQ(expressionIn(patch), 40) << "the range holds for both";
}

// A strip at expression 0 whose pedal is deleted has nothing left to open it again. So the strip
// has to come back by itself, unless the pedal is the keyboard's own, which plays the strip
// without any control.
TEST_F(MappedControllers, aStripIsHeardAgainWhenThePedalThatSilencedItIsDeleted)
{
    const Key keyboard = std::make_shared<WsPluginIdentity>();
    const auto setup = document.hardwareSetup();
    setup->addKeyboardIdentity(keyboard);
    const auto sustain = addControl(midi::Sustain);
    addMapping(*document.concert(), sustain,
        make<WsAutoAssociateParameterMapping>(WsController::sustainPedalForMainController({})));
    // Returns whether the strip is still silent after the pedal was deleted, or given another
    // controller number if isReplaced is set. A keyboard on a port of its own does not count the
    // pedal as its own, while one on all ports does.
    const auto silencedBy = [&](WsMIDIPortReference keyboardPort, bool isMouse, bool isReplaced = false) {
        setup->setPluginIdentityForController(
            keyboard, WsController::controllerWithNote(keyboardPort, 0, 1, 0, WsController::KeyboardRange));
        const auto pedal = addControl(midi::Expression);
        addMapping(*document.concert(), pedal,
            make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
        rebuild();
        // Sustain is held all through the change. Opening the strip must reset the expression
        // alone, and not let go of the other pedal.
        moveOnScreen(sustain, 1);
        isMouse ? moveOnScreen(pedal, 0) : turn(midi::Expression, 0);
        deliver();
        EXPECT_EQ(piano->expression(), 0);
        if (isReplaced) {
            setup->setPluginIdentityForController(
                pedal, WsController(WsMIDIPortReference::all(), 0, midi::Foot, WsController::Absolute));
        } else {
            setup->removePluginIdentity(pedal);
            document.concert()->removeAllParameterMappingsForPluginIdentity(pedal);
        }
        rebuild();
        deliver();
        EXPECT_TRUE(engine->partPlayer().isHolding()) << "the other pedal is still down";
        moveOnScreen(sustain, 0);
        deliver();
        return piano->expression() == 0;
    };
    constexpr WsMIDIPortReference other {WsMIDIPortReference::Hardware, 9};
    EXPECT_FALSE(silencedBy(other, false));
    EXPECT_FALSE(silencedBy(other, true));
    EXPECT_FALSE(silencedBy(other, false, true)) << "now it has another pedal";
    EXPECT_FALSE(silencedBy(WsMIDIPortReference::all(), true));
    EXPECT_TRUE(silencedBy(WsMIDIPortReference::all(), false)) << "the keyboard's own pedal needs no control";
}

// A breath controller is translated to expression and leaves two organs in different patches at 0.
// If its control is deleted, or just its mapping, both have to open, also the one whose patch is
// not current.
TEST_F(MappedControllers, stripsAreHeardAgainWhenTheControlThatSentThemExpressionIsDeletedOrGetsAnotherTask)
{
    const auto setup = document.hardwareSetup();
    setup->addKeyboardIdentity(std::make_shared<WsPluginIdentity>());
    const auto organ = add(WsChannelType::Instrument, addPatch("Other Organ"));
    for (const bool isDeleted : {true, false}) {
        const auto breath = addControl(midi::Breath);
        addMapping(*document.concert(), breath,
            WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
                0, WsController(WsMIDIPortReference::all(), 1, midi::Expression)));
        for (const auto& each : {organ, piano}) {
            changeTo(each->parent());
            // The 1 makes sure that the 0 after it is a change. In the second patch the control
            // stands at 0 already from the first.
            turn(midi::Breath, 1);
            turn(midi::Breath, 0);
            deliver();
            EXPECT_EQ(each->expression(), 0);
        }
        if (isDeleted)
            setup->removePluginIdentity(breath);
        else
            document.concert()->removeAllParameterMappingsForPluginIdentity(breath);
        rebuild();
        deliver();
        EXPECT_EQ(piano->expression(), 127) << isDeleted;
        changeTo(organ->parent());
        deliver();
        EXPECT_EQ(organ->expression(), 127) << isDeleted;
    }
}

// Two screen controls stand for the same pedal, and a pad has the same number but is a note.
// Deleting the pad or one of the two leaves a control for the pedal, and the strip stays at 0. It
// opens when the last one goes.
TEST_F(MappedControllers, aStripStaysFadedOutWhenTheScreenControlOfItsPedalRemains)
{
    const auto setup = document.hardwareSetup();
    const Key keyboard = std::make_shared<WsPluginIdentity>();
    setup->addKeyboardIdentity(keyboard);
    setup->setPluginIdentityForController(keyboard,
        WsController::controllerWithNote({WsMIDIPortReference::Hardware, 9}, 0, 1, 0, WsController::KeyboardRange));
    const auto pedal = addControl(midi::Expression), twin = addControl(midi::Expression), pad = addControl(20);
    setup->setPluginIdentityForController(
        pad, WsController::controllerWithNote(WsMIDIPortReference::all(), 0, midi::Expression, 0, WsController::Note));
    for (const auto& control : {pedal, twin})
        addMapping(*document.concert(), control,
            make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    rebuild();
    turn(midi::Expression, 0);
    deliver();
    ASSERT_EQ(piano->expression(), 0);
    for (const auto& [deleted, expected] : {std::pair(pad, 0), {twin, 0}, {pedal, 127}}) {
        setup->removePluginIdentity(deleted);
        document.concert()->removeAllParameterMappingsForPluginIdentity(deleted);
        rebuild();
        deliver();
        EXPECT_EQ(piano->expression(), expected);
    }
}

// A fader and a pedal both set the expression. The one that was moved last decides what a return
// means: after the pedal, it is the pedal's position, since the foot is still there; after the
// fader, it is what the patch has saved or, with Keep, where the fader was left.
TEST_F(MappedControllers, aPatchComesBackAtThePositionOfThePedalNotAtTheExpressionThatAFaderHasSaved)
{
    const auto swell = addControl(21);
    const auto shown = addMapping(*patch, swell, valueOf(piano, kPnExpression));
    savedValues::saveAll(*patch);
    const auto other = addPatch("Other");
    const auto comeBack = [&] {
        changeTo(other);
        changeTo(patch);
        deliver();
        return piano->expression();
    };
    changeTo(patch);
    turn(21, 40);
    EXPECT_EQ(comeBack(), 127) << "the saved value, as no pedal has moved it";
    turn(midi::Expression, 20);
    EXPECT_EQ(comeBack(), 20);
    EXPECT_EQ(comeBack(), 20);
    EXPECT_EQ(shown->longValue(), 20);
    turn(21, 60);
    EXPECT_EQ(comeBack(), 127) << "the saved value, as the fader was moved last";
    turn(21, 60);
    choose(*patch, swell, "patchChangeBehavior", PatchChangeBehavior::Keep);
    EXPECT_EQ(comeBack(), 60) << "the fader was moved last";
}

// The screen's value is what the patch is to have, and a pedal that is at 0 while the concert is
// saved must not replace it. A higher value of the pedal, as the 110 here, is saved.
TEST_F(MappedControllers, aPatchIsSavedWithTheExpressionOfTheScreenNotOfThePedal)
{
    const auto pedal = addControl(midi::Expression);
    const auto swell = addMapping(*patch, pedal, valueOf(piano, kPnExpression));
    changeTo(patch);
    for (const int value : {127, 90}) {
        moveOnScreen(pedal, float(value) / 127);
        deliver();
        savedValues::saveAll(*patch);
        EXPECT_EQ(swell->savedValue(), value);
        turn(midi::Expression, 0);
        deliver();
        EXPECT_EQ(piano->expression(), 0);
        // The pedal is at 0, and the saved value has to stay at the 127 or 90 that the screen has
        // set.
        savedValues::saveAll(*patch);
        EXPECT_EQ(swell->savedValue(), value) << "or it would be silent next time, if there is no pedal";
    }
    turn(midi::Expression, 110);
    deliver();
    savedValues::saveAll(*patch);
    EXPECT_EQ(swell->savedValue(), 110) << "or a patch that was once saved as silent would stay so";
}

// The pedal has a different task in each patch: expression of one strip or another, a volume, or
// no mapping at all. It is one foot on one pedal, and so each patch has to begin with the position
// where it was left by the one before.
TEST_F(MappedControllers, everyPatchBeginsWhereTheExpressionPedalStandsAlsoIfThePedalHasMappings)
{
    const auto pedal = addControl(midi::Expression);
    const auto second = addPatch("Second"), sharing = addPatch("Sharing"), balanced = addPatch("Balanced");
    const auto strings = add(WsChannelType::Instrument, second), flute = add(WsChannelType::Instrument, sharing),
               pad = add(WsChannelType::Instrument, balanced);
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    sharing->addChannelInteractively(alias, false);
    addMapping(*patch, pedal, valueOf(piano, kPnExpression));
    addMapping(*second, pedal, valueOf(strings, kPnExpression));
    addMapping(*balanced, pedal, valueOf(pad, kPnVolume));
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    // The override gives these patches their own mapping of the pedal. The fourth patch goes on
    // with that of the concert.
    for (const auto& node : {patch, second, balanced}) {
        node->engineNode()->parameterMappingMap()->setOverrideForKey(true, pedal);
        savedValues::saveAll(*node);
    }
    const auto arriveAt = [&](const auto& node) {
        changeTo(node);
        deliver();
    };
    arriveAt(second);
    EXPECT_EQ(strings->expression(), 127) << "the pedal has not moved yet";
    for (const int value : {40, 100}) {
        arriveAt(patch);
        turn(midi::Expression, value);
        arriveAt(second);
        EXPECT_EQ(strings->expression(), value);
        arriveAt(balanced);
        EXPECT_EQ(pad->longVolume() >> 24, value) << "a volume, too";
        arriveAt(sharing);
        EXPECT_EQ(flute->expression(), value) << "without a mapping";
        EXPECT_EQ(alias->expression(), value) << "without a mapping, in a shared strip";
        // The pedal is moved in the patch without its own mapping, to 20 and then 50, and the
        // first patch has to take that position.
        turn(midi::Expression, value / 2);
        arriveAt(patch);
        EXPECT_EQ(piano->expression(), value / 2) << "moved without a mapping";
    }
    turn(midi::Expression, 0);
    EXPECT_EQ(piano->expression(), 0) << "as when the pedal is pulled out";
    // The argument false leaves the pedals where they are, so that the strips still begin at 0.
    // The full panic below puts them back to 127, also for the patch that is not current.
    engine->partPlayer().endAll(false);
    arriveAt(second);
    EXPECT_EQ(strings->expression(), 0) << "after a panic that leaves the pedals";
    arriveAt(patch);
    EXPECT_EQ(piano->expression(), 0) << "after a panic that leaves the pedals";
    engine->partPlayer().endAll();
    deliver();
    EXPECT_EQ(piano->expression(), 127) << "after a panic";
    arriveAt(second);
    EXPECT_EQ(strings->expression(), 127) << "after a panic";
}

// Otherwise the patch would stay as quiet as the pedal has left the chord, and its own mapping could not bring it back.
TEST_F(MappedControllers, aPedalShapesAChordOfAFormerPatchOnlyIfItDrivesTheExpressionThere)
{
    const auto pedal = addControl(midi::Expression);
    const auto second = addPatch("Second");
    add(WsChannelType::Instrument, second);
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    // Holds a chord while the patch changes and moves the pedal to 30 and, after the key has come
    // up, to 0. The pair gives the piano's expression during the chord and after the return. With
    // a pan mapping the strip stays at 127 in both; with an expression mapping it follows to 30
    // and then begins at 0.
    const auto expressionOfHeldChord = [&](int32_t mapped) {
        patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, pedal);
        patch->removeAllParameterMappingsForPluginIdentity(pedal);
        addMapping(*patch, pedal, valueOf(piano, mapped));
        savedValues::saveAll(*patch);
        changeTo(patch);
        turn(midi::Expression, 127);
        play(midi::NoteOn, 60, 100);
        changeTo(second);
        turn(midi::Expression, 30);
        const int held = piano->expression();
        play(midi::NoteOff, 60, 0);
        turn(midi::Expression, 0);
        changeTo(patch);
        deliver();
        return std::pair(held, piano->expression());
    };
    EXPECT_EQ(expressionOfHeldChord(kPnPan), std::pair(127, 127));
    EXPECT_EQ(expressionOfHeldChord(kPnExpression), std::pair(30, 0));
}

// The pedal pulls the strip to 0 in a patch where it is the expression. The other two share the
// strip, but the pedal pans it there or has no mapping, and so it could not open it again. They
// play at 127, and the first patch has the pedal's 0 again on return.
TEST_F(MappedControllers, aStripThatThePedalHasFadedOutIsHeardWhereThePedalDoesSomethingElse)
{
    const auto pedal = addControl(midi::Expression);
    const auto panned = addPatch("Panned"), unmapped = addPatch("Unmapped");
    addMapping(*patch, pedal, valueOf(piano, kPnExpression));
    for (const auto& node : {panned, unmapped})
        node->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    addMapping(*panned, pedal, valueOf(piano, kPnPan));
    savedValues::saveAll(*patch);
    changeTo(patch);
    turn(midi::Expression, 0);
    for (const auto& node : {panned, unmapped}) {
        changeTo(node);
        deliver();
        EXPECT_EQ(piano->expression(), 127) << node->name().toStdString();
        changeTo(patch);
        deliver();
        EXPECT_EQ(piano->expression(), 0) << "where the pedal stands";
    }
}

// Rehearse first, and map then: the pedal could not open the strip again.
TEST_F(MappedControllers, aStripPlaysAsSavedWhereItsPedalHasGotAnotherTask)
{
    const auto pedal = addControl(midi::Expression);
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    const auto great = add(WsChannelType::Instrument, patch);
    const auto second = addPatch("Second");
    const auto strings = add(WsChannelType::Instrument, second);
    const auto expressionIn = [&](const auto& node) {
        changeTo(node);
        deliver();
        return piano->expression();
    };
    // Gives the pedal another task in the patch and returns the strip's expression at once.
    // Without a mapping the override is taken back as well, and the concert's passing on is in
    // effect again.
    const auto map = [&](const std::shared_ptr<WsMapping>& mapping) {
        patch->engineNode()->parameterMappingMap()->setOverrideForKey(true, pedal);
        patch->removeAllParameterMappingsForPluginIdentity(pedal);
        if (mapping)
            addMapping(*patch, pedal, mapping);
        else
            patch->engineNode()->parameterMappingMap()->setOverrideForKey(false, pedal);
        rebuild();
        deliver();
        return piano->expression();
    };
    const auto move = [&](bool isMouse, int value) {
        isMouse ? moveOnScreen(pedal, float(value) / 127) : turn(midi::Expression, value);
        deliver();
    };
    for (const bool isMouse : {false, true}) {
        changeTo(patch);
        move(isMouse, 40);
        EXPECT_EQ(expressionIn(document.layoutProxyNode()), 40) << "while the layout is edited";
        EXPECT_EQ(expressionIn(patch), 40);
        // The pedal now moves another strip's volume. The piano has to go from 40 to 127 right
        // then, as the pedal no longer reaches it, and it stays there for the pedal's further
        // moves.
        EXPECT_EQ(map(valueOf(great, kPnVolume)), 127) << isMouse;
        move(isMouse, 50);
        EXPECT_EQ(piano->expression(), 127);
        changeTo(second);
        move(isMouse, 30);
        EXPECT_EQ(strings->expression(), 30);
        EXPECT_EQ(expressionIn(patch), 127) << isMouse;
        move(isMouse, 60);
        // A real pedal stands at 60, and that is what the strip gets. The mouse moved something
        // else to 60, and so the strip gets 30, the last value that the mouse gave as expression
        // in the second patch.
        EXPECT_EQ(map(nullptr), isMouse ? 30 : 60) << "the strip's pedal again, where it was left as such";
    }
    for (const bool isMouse : {false, true}) {
        move(isMouse, 60);
        // The concert's passing on and the patch's mapping both lead to the same expression, so
        // that going from one to the other must not be heard.
        EXPECT_EQ(map(valueOf(piano, kPnExpression)), 60) << "the same task, as a mapping";
        move(isMouse, 20);
        EXPECT_EQ(piano->expression(), 20);
        EXPECT_EQ(map(nullptr), isMouse ? 60 : 20);
    }
}

// The pedal has pulled the piano to 0 and is then given to the strings. The piano has to open
// again, since its pedal is gone. Publishing the same mapping a second time must change nothing
// for the strings.
TEST_F(MappedControllers, aStripIsHeardAgainWhenThePedalThatIsMappedToItGetsAnotherMapping)
{
    const auto pedal = addControl(midi::Expression);
    const auto strings = add(WsChannelType::Instrument, patch);
    const auto map = [&](const auto& mapping) {
        patch->removeAllParameterMappingsForPluginIdentity(pedal);
        addMapping(*patch, pedal, mapping);
        rebuild();
        deliver();
    };
    map(valueOf(piano, kPnExpression));
    savedValues::saveAll(*patch);
    turn(midi::Expression, 0);
    ASSERT_EQ(piano->expression(), 0);
    map(valueOf(strings, kPnExpression));
    EXPECT_EQ(piano->expression(), 127);
    turn(midi::Expression, 30);
    EXPECT_EQ(strings->expression(), 30);
    rebuild();
    deliver();
    EXPECT_EQ(strings->expression(), 30) << "the same mapping";
}

// A port that ends may come back, and the strip keeps the pedal's 0 through further changes of
// patch. Only when the pedals of that port are forgotten, as for a keyboard that takes its place,
// does the strip open.
TEST_F(MappedControllers, aStripThatAMappedPedalHasFadedOutStaysSoUntilAnotherKeyboardReplacesIt)
{
    addMapping(*patch, addControl(midi::Expression), valueOf(piano, kPnExpression));
    const auto other = addPatch("Other");
    savedValues::saveAll(*patch);
    changeTo(patch);
    turn(midi::Expression, 0);
    const WsMIDIPortReference port {WsMIDIPortReference::Hardware, 1};
    const auto run = [&](auto&& request) {
        const Pass pass(reader);
        request(engine->partPlayer());
    };
    run([&](PartPlayer& parts) { parts.endPort(port); });
    for (const auto& node : {other, patch}) {
        changeTo(node);
        deliver();
    }
    EXPECT_EQ(piano->expression(), 0) << "its cable is loose";
    run([&](PartPlayer& parts) { parts.forgetPedals(port); });
    EXPECT_EQ(piano->expression(), 127) << "replaced";
}

// As before, but the pedal is passed on by the concert, and it may have been moved by the mouse
// before the hardware. Forgetting the port must end what the hardware has left, also then, and the
// old 0 must not return with a later change of patch.
TEST_F(MappedControllers, aKeyboardIsHeardAfterThePedalOfTheOneThatItReplacesThoughThatIsOnTheStage)
{
    constexpr WsMIDIPortReference port {WsMIDIPortReference::Hardware, 1};
    const auto other = addPatch("Other");
    add(WsChannelType::Instrument, other);
    const Key keyboard = std::make_shared<WsPluginIdentity>();
    document.hardwareSetup()->addKeyboardIdentity(keyboard);
    const auto pedal = addControl(midi::Expression);
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    const auto expressionIn = [&](const auto& node) {
        changeTo(node);
        deliver();
        return piano->expression();
    };
    for (const auto& keyboardPort : {WsMIDIPortReference::all(), {WsMIDIPortReference::Hardware, 9}}) {
        document.hardwareSetup()->setPluginIdentityForController(
            keyboard, WsController::controllerWithNote(keyboardPort, 0, 1, 0, WsController::KeyboardRange));
        for (const bool hasMouseMoved : {false, true}) {
            changeTo(patch);
            if (hasMouseMoved)
                moveOnScreen(pedal, 0.5F);
            deliver();
            turn(midi::Expression, 0);
            const auto run = [&](auto&& request) {
                const Pass pass(reader);
                request(engine->partPlayer());
            };
            run([&](PartPlayer& parts) { parts.endPort(port); });
            rebuild();  // as the device list has changed
            EXPECT_EQ(expressionIn(patch), 0) << "its cable may be loose";
            run([&](PartPlayer& parts) { parts.forgetPedals(port); });
            EXPECT_EQ(piano->expression(), 127) << keyboardPort.index << hasMouseMoved;
            expressionIn(other);
            EXPECT_EQ(expressionIn(patch), 127) << keyboardPort.index << hasMouseMoved;
        }
    }
}

// The second entering of the patch makes the engine remember the 30. The reset that the keyboard
// sends later must neither bring that back nor move the strip from the 90 where the pedal stands.
TEST_F(MappedControllers, aKeyboardThatResetsItsControllersBringsNoFormerPositionBack)
{
    const auto pedal = addControl(midi::Expression);
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController::expressionPedalForMainController({})));
    changeTo(patch);
    turn(midi::Expression, 30);
    changeTo(patch);
    deliver();
    turn(midi::Expression, 90);
    turn(midi::ResetAllControllers, 0);
    EXPECT_EQ(piano->expression(), 90);
}

// A fader with a motor has to be sent to the value that its present mapping shows: 90 for the
// volume, and 30 where the control's own messages are passed on.
TEST_F(MappedControllers, aMotorFaderStandsWhereTheTextOfItsMappingSays)
{
    const auto fader = addControl(20);
    const auto setup = document.hardwareSetup();
    setup->setPluginIdentityForOutputController(fader, WsController({WsMIDIPortReference::Hardware, 1}, 1, 20, 5));
    setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, fader);
    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    const auto other = addPatch("Passing on");
    const auto passing = addMapping(
        *other, fader, make<WsAutoAssociateParameterMapping>(WsController({}, 1, 20, WsController::Absolute)));
    // Reads what was sent last from the state of the control in the present table, since a table
    // is replaced with each update.
    const auto sent = [&] {
        const auto table = engine->mappingEngine().table();
        return table->controlWithIdentity(fader)->state->feedback.load();
    };
    changeTo(other);
    turn(20, 30);
    changeTo(patch);
    EXPECT_EQ(sent(), 90);
    changeTo(other);
    EXPECT_EQ(passing->stringValue(), "30");
    EXPECT_EQ(sent(), 30);

    const auto sentAt = [&] {
        const auto table = engine->mappingEngine().table();
        return table->controlWithIdentity(fader)->state->feedbackAt.load();
    };
    const auto next = addPatch("Next");
    addMapping(*next, fader, valueOf(add(WsChannelType::Instrument, next), kPnVolume));
    changeTo(patch);
    const auto first = sentAt();
    // The last value sent is 90 and the next strip also stands at 90. But the hand has pulled the
    // fader to 5 in between, so that 90 must be sent again, which the later time shows.
    turn(20, 5);
    changeTo(next);
    EXPECT_GT(sentAt(), first) << "it was pulled down a moment ago";
    EXPECT_EQ(sent(), 90);

    const auto before = sentAt();
    engine->beginProcessing();
    // When a document comes to the front, its positions are sent again, although none of them has
    // changed.
    document.documentDidBecomeMain();
    EXPECT_TRUE(eventually([&] { return sentAt() > before; })) << "another concert may have moved it";
}

// Feedback to a control that is being moved is held back, so that a motor does not work against
// the hand. A button has to be lit while it is still down.
TEST_F(MappedControllers, aButtonIsLitBeforeItIsReleased)
{
    const auto button = addControl(20, WsController::ButtonMomentary);
    const auto setup = document.hardwareSetup();
    setup->setPluginIdentityForOutputController(
        button, WsController({WsMIDIPortReference::Hardware, 1}, 1, 20, WsController::Absolute));
    setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, button);
    addMapping(*patch, button, valueOf(piano, kPnMute));
    rebuild();
    const auto table = engine->mappingEngine().table();
    auto& state = *table->controlWithIdentity(button)->state;
    EXPECT_EQ(state.feedback, 0);
    turn(20, 127);
    // Puts the last move a minute into the future, so that the control counts as being moved for
    // the rest of the test.
    state.movedAt = microsecondsNow() + 60'000'000;  // the hand stays
    deliver();
    EXPECT_EQ(state.feedback, 127);
}

// An action without a state, such as a step to the next patch, must leave the light off after a
// press. The mute of the master has one, and the light stays at 127 while it is on.
TEST_F(MappedControllers, aButtonIsLitOnlyWhileItsActionIsOn)
{
    const std::pair<WsAction, int> cases[] = {
        {WsAction::NextPatch, 0}, {WsAction::TapTempo, 0}, {WsAction::Panic, 0}, {WsAction::MasterMute, 127}};
    const auto setup = document.hardwareSetup();
    int number = 20;
    for (const auto& [action, whenPressed] : cases) {
        const auto button = addControl(++number, WsController::ButtonMomentary);
        setup->setPluginIdentityForOutputController(
            button, WsController({WsMIDIPortReference::Hardware, 1}, 1, number, WsController::Absolute));
        setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, button);
        addMapping(*patch, button,
            WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), {}, &document));
        rebuild();
        const auto table = engine->mappingEngine().table();
        const auto& state = *table->controlWithIdentity(button)->state;
        EXPECT_EQ(state.feedback, 0) << number;
        turn(number, 127);
        turn(number, 0);
        configuration.setIsMasterMutedFromMapping(action == WsAction::MasterMute, nullptr);  // as the window does
        // Waits until something has been sent after the press, since the 0 from before it would
        // pass for the right answer at once.
        EXPECT_TRUE(eventually([&] { return state.feedbackAt > state.movedAt && state.feedback == whenPressed; },
            [&] { engine->mappingEngine().lookForChanges(); }))
            << number;

        const auto other = addPatch("Other");
        addMapping(*other, button, valueOf(add(WsChannelType::Instrument, other), kPnMute));
        changeTo(other);
        // Switches the strip's mute on in the other patch, which lights the button. Going to the
        // action and back must give the light of the restored mute, which is off.
        pressAgain(number);
        turn(number, 0);
        EXPECT_EQ(state.feedback, 127) << number;
        changeTo(patch);
        changeTo(other);
        EXPECT_EQ(state.feedback, 0) << number << ", not half lit by a tempo";
        changeTo(patch);
    }
}

// Each case lists a message that presses the control, the position to which it returns, and
// whether that happens when the port ends. A sustain pedal and a pitch wheel spring back, so that
// unplugging releases them. Modulation, foot and expression stay, until the keyboard is replaced
// or a panic comes.
TEST_F(MappedControllers, whatIsReleasedComesUpOnTheScreen)
{
    const struct {
        int32_t controller;
        WsController message;
        CEv down;
        float rest;
        bool endsWithPort;
    } cases[] = {
        {midi::Sustain, WsController::sustainPedalForMainController({}), eventFromMessage(0xB0, 64, 127), 0, true},
        {WsController::PitchBend, WsController::pitchWheelForMainController({}), eventFromMessage(0xE0, 0, 127), 0.5F,
            true},
        {midi::Modulation, WsController::modWheelForMainController({}), eventFromMessage(0xB0, 1, 100), 0, false},
        {midi::Foot, WsController(WsMIDIPortReference::all(), 1, midi::Foot, WsController::Absolute),
            eventFromMessage(0xB0, 4, 127), 0, false},
        {midi::Expression, WsController::expressionPedalForMainController({}), eventFromMessage(0xB0, 11, 95), 1,
            false},
    };
    for (const auto& [controller, message, down, rest, endsWithPort] : cases) {
        const auto mapping = addMapping(*patch, addControl(controller), make<WsAutoAssociateParameterMapping>(message));
        rebuild();
        const auto shown = [&] {
            engine->mappingEngine().handleReports();
            return mapping->inputController()->objectValue();
        };
        receive(down);
        // Kept as a number, since the cases differ: 95 of 127 is about 0.75, and a full press is
        // 1.
        const float held = shown();
        EXPECT_GT(held, 0.7F) << controller;
        const auto unplug = [&](int32_t port, bool isReplaced = false) {
            const Pass pass(reader);
            engine->partPlayer().endPort({WsMIDIPortReference::Hardware, port});
            if (isReplaced)
                engine->partPlayer().forgetPedals({WsMIDIPortReference::Hardware, port});
        };
        unplug(2);
        EXPECT_EQ(shown(), held) << controller << ", another keyboard was unplugged";
        unplug(1);
        EXPECT_NEAR(shown(), endsWithPort ? rest : held, 0.001) << controller << ", unplugged";
        unplug(1, true);
        EXPECT_NEAR(shown(), rest, 0.001) << controller << ", replaced";
        receive(down);
        EXPECT_EQ(shown(), held);
        engine->partPlayer().endAll();
        deliver();
        EXPECT_NEAR(shown(), rest, 0.001) << controller << ", panic";
    }
}

// A panic resets controllers in the instruments, and the screen must follow. Modulation, foot and
// sustain go to 0, and the wheel to its middle. Pan is no performance controller in this sense,
// and stays at 127.
TEST_F(MappedControllers, whatAPanicResetsInStripsIsShownSo)
{
    // The wheel's values have 14 bits, and 64 << 7 is 8192, their centre.
    constexpr int32_t middle = 64 << 7;
    const struct {
        int32_t message, type, after;
        bool isFlipped = false, isMomentary = true;
    } cases[] = {
        {midi::Modulation, WsController::ButtonMomentary, 0, false, false},
        {midi::Modulation, WsController::Absolute, 0},
        {midi::Foot, WsController::Absolute, 0},
        {midi::Sustain, WsController::ButtonMomentary, 0},
        {midi::Sustain, WsController::ButtonSingle, 0},
        {midi::Sustain, WsController::ButtonMomentary, 0, true},
        {WsController::PitchBend, WsController::Absolute, middle},
        {midi::Pan, WsController::Absolute, 127},
    };
    addMapping(*patch, addControl(20), WsLevelParameterMapping::levelMappingWithChannelParameterIndex(piano, 1));
    int32_t number = 20;
    for (const auto& [message, type, after, isFlipped, isMomentary] : cases) {
        const WsController sent(WsMIDIPortReference::all(), 1, message, WsController::Absolute);
        // Each case is sent in two ways, directly to the strip and through the part of the first
        // keyboard. Each gets a new controller number, so that no mapping shares its control with
        // another.
        const std::shared_ptr<WsParameterMapping> mappings[] = {
            WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelAndController(piano, sent),
            WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(0, sent)};
        for (const auto& made : mappings) {
            const auto mapping = addMapping(*patch, addControl(++number, type), made);
            mapping->setRangeIsFlipped(isFlipped);
            mapping->setMomentaryType(isMomentary);
            rebuild();
            turn(number, 127);
            // With a flipped range, 127 leads to 0. The second turn therefore presses it, and the
            // value is at its top as in the other cases.
            if (isFlipped)
                turn(number, 0);
            engine->mappingEngine().handleReports();
            EXPECT_GE(mapping->longValue(), 127);
            engine->partPlayer().endAll();
            deliver();
            engine->mappingEngine().handleReports();
            EXPECT_EQ(mapping->longValue(), after) << message << ", " << type;
            if (!isFlipped)
                EXPECT_NEAR(mapping->inputController()->objectValue(), after == middle ? 0.5 : after / 127.0, 0.01);
        }
    }
}

// The first message goes to part 0 and the second to part 1, which the piano does not belong to.
// It stays at 70, or 6 right of the centre, though the second sends 0. The direct message reaches
// the strings alone, whose 60 is 4 left.
TEST_F(MappedControllers, messagesGoToTheirPartsOrChannel)
{
    const auto strings = add(WsChannelType::Instrument, patch);
    const WsController pan(WsMIDIPortReference::all(), 1, midi::Pan, WsController::Absolute);
    addMapping(*patch, addControl(20), WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(0, pan));
    addMapping(*patch, addControl(21), WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(1, pan));
    const auto direct = addMapping(*patch, addControl(22),
        WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelAndController(strings, pan));
    addMapping(*patch, addControl(23, WsController::ButtonMomentary),
        WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(engine, 0, -12));
    rebuild();
    turn(20, 70);
    turn(21, 0);
    turn(22, 60);
    EXPECT_EQ(piano->intPan(), 6);
    EXPECT_EQ(strings->intPan(), -4);
    EXPECT_EQ(direct->longValue(), 60);
    // Two presses with an offset of -12 give -24. The releases between them do not count.
    for (const int value : {127, 0, 127, 0})
        turn(23, value);
    EXPECT_EQ(configuration.getTransposeOffsetForKeyboardIndex(0), -24);
}

// A knob has 128 positions, so none is exactly in the middle.
TEST_F(MappedControllers, aKnobReachesTheCentreAt64)
{
    const WsController wheel(WsMIDIPortReference::all(), 1, WsController::PitchBend, WsController::Absolute);
    // Expected values at 64 and at the top. A plain proportion would give 64 / 127 of the way,
    // which is 8257 of 16383 for the wheel and 101 of 200 for the tuning. The record must give
    // exactly 8192 and 100 instead, also if the range is flipped.
    const std::tuple<std::shared_ptr<WsParameterMapping>, int32_t, int32_t> cases[] = {
        {WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(0, wheel), 0x2000, 0x3FFF},
        {WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
             int32_t(WsAction::MasterTune), {}, &document),
            100, 200},
        {valueOf(piano, kPnPan), 64, 127},
    };
    for (const auto& [mapping, middle, top] : cases) {
        for (const bool isFlipped : {false, true}) {
            mapping->setRangeIsFlipped(isFlipped);
            const auto record = mapping::TableBuilder::createCorvinaMappingForMappingLink({nullptr, mapping, {}, 0, 0});
            EXPECT_EQ(record.output(64), middle) << qPrintable(mapping->name());
            EXPECT_EQ(record.output(isFlipped ? 127 : 0), 0);
            EXPECT_EQ(record.output(isFlipped ? 0 : 127), top);
        }
    }
}

// The drawbar is passed on by the concert, but each organ has its own registration. On return the
// control shows what that organ has received, 100 or 20, and not where the hardware stands. The
// organ that got nothing in between must not disturb this.
TEST_F(MappedControllers, drawbarsShowTheRegistrationOfTheirPatch)
{
    const auto other = addPatch("Other Organ");
    add(WsChannelType::Instrument, other);
    const auto silent = addPatch("Never Played");
    add(WsChannelType::Instrument, silent);
    constexpr int32_t drawbar = 71;
    const auto shown = addMapping(*document.concert(), addControl(drawbar),
        make<WsAutoAssociateParameterMapping>(WsController(WsMIDIPortReference::all(), 0, drawbar)));
    changeTo(patch);
    turn(drawbar, 100);
    changeTo(other);
    turn(drawbar, 20);
    changeTo(patch);
    EXPECT_EQ(shown->longValue(), 100);
    EXPECT_EQ(shown->inputController()->value(), 100);
    changeTo(silent);
    changeTo(other);
    EXPECT_EQ(shown->longValue(), 20);
}

// Two keyboards play one organ on different channels, and both send controller 70. The values have
// to be kept apart by manual, or the second drawbar would overwrite what the first one shows.
TEST_F(MappedControllers, drawbarsShowTheRegistrationOfEachManualOfAnOrgan)
{
    const auto other = addPatch("Other Organ");
    QList<WsMultitimbralSetting> manuals;
    std::vector<std::shared_ptr<WsParameterMapping>> drawbars;
    for (const int manual : {0, 1}) {
        document.hardwareSetup()->addKeyboardIdentity(std::make_shared<WsPluginIdentity>());
        // Keyboard 0 plays channel 1 of the organ, and keyboard 1 channel 2.
        manuals.append({manual, manual + 1});
        drawbars.push_back(addMapping(*document.concert(), addControl(20 + manual),
            WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
                manual, WsController(WsMIDIPortReference::all(), 1, 70))));
    }
    for (const auto& organ : {piano, add(WsChannelType::Instrument, other)}) {
        organ->keyboardLayer()->setKeyboardIndex(-2);  // multitimbral
        organ->keyboardLayer()->setMultitimbralSettings(manuals);
    }
    changeTo(patch);
    turn(20, 100);
    turn(21, 30);
    changeTo(other);
    changeTo(patch);
    EXPECT_EQ(drawbars[0]->longValue(), 100);
    EXPECT_EQ(drawbars[1]->longValue(), 30);
    turn(20, 90);
    changeTo(other);
    turn(20, 10);
    changeTo(patch);
    EXPECT_EQ(drawbars[0]->longValue(), 90) << "which its organ has received last";
}

// Both manuals send the same numbers, each on its channel.
TEST_F(MappedControllers, drawbarsWithTheSameNumberShowTheRegistrationOfTheirChannel)
{
    const auto other = addPatch("Other Organ");
    add(WsChannelType::Instrument, other);
    constexpr int32_t drawbar = 70;
    std::vector<std::shared_ptr<WsParameterMapping>> drawbars;
    for (const int channel : {1, 2}) {
        const WsController controller(WsMIDIPortReference::all(), channel, drawbar, WsController::Absolute);
        const auto identity = addControl(drawbar);
        document.hardwareSetup()->setPluginIdentityForController(identity, controller);
        drawbars.push_back(
            addMapping(*document.concert(), identity, make<WsAutoAssociateParameterMapping>(controller)));
    }
    const auto pull = [&](int upper, int lower) {
        // The status byte counts channels from 0, while the controllers above count from 1. So
        // this goes to the drawbar on channel 1, and the next line to the one on channel 2.
        play(midi::ControlChange, drawbar, upper);
        play(midi::statusOf(midi::ControlChange, 1), drawbar, lower);
    };
    changeTo(patch);
    pull(100, 30);
    changeTo(other);
    pull(5, 6);
    changeTo(patch);
    EXPECT_EQ(drawbars[0]->longValue(), 100);
    EXPECT_EQ(drawbars[1]->longValue(), 30);
}

// Before the pedal has moved, each strip has its own saved expression, 3 and 40, and the control
// shows that of the current patch. After the pedal has gone to 90, its position counts for both.
TEST_F(MappedControllers, aPedalShowsTheExpressionOfItsPatchUntilItMoves)
{
    const auto other = addPatch("Other Organ");
    const auto organ = add(WsChannelType::Instrument, other);
    const auto shown = addMapping(*document.concert(), addControl(midi::Expression),
        make<WsAutoAssociateParameterMapping>(WsController(WsMIDIPortReference::all(), 0, midi::Expression)));
    for (const auto& [strip, value] : {std::pair {piano, 3}, {organ, 40}})  // as when the concert is opened
        PnSendCorvinaEvent(document.pelionDocument(), strip->instID(),
            eventFromMessage(midi::ControlChange, midi::Expression, uint8_t(value)));
    changeTo(patch);
    EXPECT_EQ(shown->longValue(), 3);
    changeTo(other);
    EXPECT_EQ(shown->longValue(), 40);
    turn(midi::Expression, 90);
    changeTo(patch);
    EXPECT_EQ(shown->longValue(), 90);
}

// The position of 30 is taken into the next patch, as both pass the pedal on, and also into a
// strip that is added to it later. In a patch where the pedal pans a strip, that strip's
// expression stays at 127.
TEST_F(MappedControllers, everyPatchBeginsWhereThePedalStands)
{
    const auto pedal = addControl(midi::Expression);
    const auto organ = add(WsChannelType::Instrument, addPatch("Organ"));
    const auto passOn = [&](WsAbstractNode& node) {
        return addMapping(node, pedal,
            make<WsAutoAssociateParameterMapping>(WsController(WsMIDIPortReference::all(), 0, midi::Expression)));
    };
    passOn(*patch);
    const auto shown = passOn(*organ->parent());
    const auto panning = addPatch("Where the pedal does something else");
    const auto pad = add(WsChannelType::Instrument, panning);
    addMapping(*panning, pedal, valueOf(pad, kPnPan));
    const auto arriveAt = [&](const auto& node) {
        changeTo(node);
        deliver();
    };
    arriveAt(organ->parent());
    EXPECT_EQ(organ->expression(), 127) << "the pedal has not moved";
    arriveAt(patch);
    turn(midi::Expression, 30);
    arriveAt(organ->parent());
    EXPECT_EQ(organ->expression(), 30);
    EXPECT_EQ(shown->longValue(), 30);
    const auto added = add(WsChannelType::Instrument, organ->parent());
    rebuild();
    deliver();
    // The strip was added after the pedal had moved and was not there for the message. Publishing
    // the patch gives it the position.
    EXPECT_EQ(added->expression(), 30);
    arriveAt(panning);
    EXPECT_EQ(pad->expression(), 127);
}

// The screen shows one pedal for any port, but each of the two keyboards has its own. A move on
// the first port must reach the strip of the first keyboard alone, and the other stays at 127,
// also if the move was made in a patch where the pedal has another task.
TEST_F(MappedControllers, aPatchDoesNotBeginAtThePedalOfAnotherKeyboardThoughOneOnTheStageServesBoth)
{
    for (const int port : {1, 2}) {
        const Key keyboard = std::make_shared<WsPluginIdentity>();
        document.hardwareSetup()->addKeyboardIdentity(keyboard);
        document.hardwareSetup()->setPluginIdentityForController(keyboard,
            WsController::controllerWithNote(
                {WsMIDIPortReference::Hardware, int16_t(port)}, 0, 1, 0, WsController::KeyboardRange));
    }
    const auto pedal = addControl(midi::Expression);
    addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController(WsMIDIPortReference::all(), 0, midi::Expression)));
    const auto next = addPatch("Next");
    const auto own = add(WsChannelType::Instrument, next);
    const auto others = add(WsChannelType::Instrument, next);
    others->keyboardLayer()->setKeyboardIndex(1);
    const auto wah = addPatch("Wah");
    wah->engineNode()->parameterMappingMap()->setOverrideForKey(true, pedal);
    addMapping(*wah, pedal, valueOf(add(WsChannelType::Instrument, wah), kPnPan));
    for (const auto& [before, value] : {std::pair {patch, 30}, {wah, 60}}) {
        changeTo(before);
        turn(midi::Expression, value);
        changeTo(next);
        deliver();
        EXPECT_EQ(own->expression(), value);
        EXPECT_EQ(others->expression(), 127);
    }
    // Port 3 is a pedal with a plug of its own, which plays both.
    for (const auto& [port, value] : {std::pair {3, 20}, {2, 90}}) {
        const Pass pass(reader);
        engine->partPlayer().play({WsMIDIPortReference::Hardware, int16_t(port)},
            eventFromMessage(midi::ControlChange, midi::Expression, uint8_t(value)));
    }
    changeTo(patch);
    changeTo(next);
    deliver();
    EXPECT_EQ(own->expression(), 20);
    EXPECT_EQ(others->expression(), 90);
}

TEST_F(MappedControllers, aPedalWithoutMappingHasAHardwareBehavior)
{
    using enum ControllerBehavior;
    const auto pedal = addControl(midi::Expression);
    const auto shown = addMapping(*document.concert(), pedal,
        make<WsAutoAssociateParameterMapping>(WsController(WsMIDIPortReference::all(), 0, midi::Expression)));
    // The cases build on each other. Pick-up starts at 127, and 64 and 50 are too far away; 118 is
    // near enough to count as arrived, and 90 follows. That 90 is the last position for the
    // relative case: from 100 on the screen, 80 is 10 less and gives 90, then 70 gives 80 and 75
    // gives 85.
    const struct {
        ControllerBehavior behavior;
        Values in;
        Values expressions;
    } cases[] = {
        {PickUp, {64, 50, 118, 90}, {127, 127, 118, 90}},  // a worn pedal, which never reaches its end
        {Relative, {80, 70, 75}, {90, 80, 85}},
        {Jump, {20}, {20}},
    };
    for (const auto& [behavior, in, expressions] : cases) {
        choose(*document.concert(), pedal, "controllerBehavior", behavior);
        changeTo(patch);
        if (behavior == Relative)
            moveOnScreen(pedal, 100 / 127.0F);
        for (size_t i = 0; i < in.size(); ++i) {
            turn(midi::Expression, in[i]);
            deliver();
            EXPECT_EQ(piano->expression(), expressions[i]) << int(behavior) << ", value " << i;
            EXPECT_EQ(shown->longValue(), expressions[i]) << int(behavior) << ", value " << i;
        }
    }
}

// The strip is opened with an expression of 3 from a pedal. The patch has a saved 127 for another
// control, but that must not replace the 3 while the pedal has not moved, over any number of
// changes. The first move to 50 then takes over.
TEST_F(MappedControllers, anOrganStaysWhereItsPedalHadItWhenTheConcertWasSaved)
{
    addMapping(*patch, addControl(21), valueOf(piano, kPnExpression));
    savedValues::saveAll(*patch);
    const auto other = addPatch("Other");
    PnReopenExpression(document.pelionDocument(), piano->instID(), 3);
    // A moved value of -1 means that the pedal stays still in that round. The second such round
    // shows that the 3 also lasts after the first return.
    for (const auto& [moved, expected] : {std::pair {-1, 3}, {-1, 3}, {50, 50}}) {
        changeTo(patch);
        if (moved >= 0)
            turn(midi::Expression, moved);
        changeTo(other);
        changeTo(patch);
        deliver();
        EXPECT_EQ(piano->expression(), expected);
    }
    // Ends the use of the reopened value, and the strip goes back to its saved 127.
    PnRestoreExpression(document.pelionDocument(), piano->instID());
    EXPECT_EQ(piano->expression(), 127);
}

// The mapping goes through an archive and is put into a new patch, under a control that has not
// moved. Its value of 3 must be sent to the strip of that patch and shown as 3 / 127, though no
// message has come.
TEST_F(MappedControllers, aSwellPedalIsHeardAndShownWhereItWasSaved)
{
    const WsController expression(WsMIDIPortReference::all(), 1, midi::Expression);
    const auto swell = addMapping(
        *patch, addControl(20), WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(-1, expression));
    changeTo(patch);
    turn(20, 3);
    ASSERT_EQ(piano->expression(), 3);
    const auto read = objectIn<WsMapping>(
        KeyedUnarchiver::unarchivedObject(KeyedArchiver::archivedData(variantOf(std::shared_ptr<WsMapping>(swell)))));
    ASSERT_TRUE(read);

    const auto opened = addPatch("Opened");
    const auto organ = add(WsChannelType::Instrument, opened);
    const auto mapping = read->parameterMapping();
    opened->engineNode()->parameterMappingMap()->addObjectForKey(read, addControl(21));  // has not moved
    changeTo(opened);
    deliver();
    EXPECT_EQ(mapping->longValue(), 3);
    EXPECT_NEAR(mapping->inputFloatValue(), 3 / 127.0, 1e-6);
    EXPECT_EQ(organ->expression(), 3);
}

// The pedal may be missing when the concert is opened again.
TEST_F(MappedControllers, aKeyboardDoesNotStayAsSilentAsItsSwellPedalHadLeftItWhenTheConcertWasSaved)
{
    const WsController expression(WsMIDIPortReference::all(), 1, midi::Expression);
    const auto swell = addMapping(*patch, addControl(midi::Expression),
        WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(-1, expression));
    changeTo(patch);
    turn(midi::Expression, 0);
    ASSERT_EQ(piano->expression(), 0);
    const auto saved = KeyedArchiver::archivedData(variantOf(std::shared_ptr<WsMapping>(swell)));

    // The same archive is opened twice. With -1 the pedal does not move, and the 0 in the archive
    // must not silence the strip, which has 127. With 60 the pedal moves before the mapping is
    // there, and its position is used.
    for (const int moved : {-1, 60}) {
        MappedConcert opened;
        if (moved >= 0)
            opened.turn(midi::Expression, moved);
        const auto read = objectIn<WsMapping>(KeyedUnarchiver::unarchivedObject(saved));
        ASSERT_TRUE(read);
        opened.patch->engineNode()->parameterMappingMap()->addObjectForKey(read, opened.addControl(midi::Expression));
        opened.changeTo(opened.patch);
        opened.deliver();
        const int expected = moved < 0 ? 127 : moved;
        EXPECT_EQ(opened.piano->expression(), expected);
        EXPECT_EQ(read->parameterMapping()->longValue(), expected);
        EXPECT_NEAR(read->parameterMapping()->inputFloatValue(), expected / 127.0, 1e-6);
    }
}

// A mapping that sleeps has no channel. Its move to 1 must reach no strip at all, and not fall
// back on a strip with the number 0.
TEST_F(MappedControllers, aMappingWhoseChannelIsGoneSendsNothing)
{
    const auto strings = add(WsChannelType::Instrument, patch);
    const auto mapping = addMapping(*patch, addControl(20), valueOf(strings, kPnVolume));
    const auto first = add(WsChannelType::Audio, patch);
    // Makes sure that a strip with the number 0 exists. Otherwise a message to that number would
    // go unseen.
    ASSERT_EQ(first->instID(), 0);
    const auto asleep = std::dynamic_pointer_cast<WsChannelBasedParameterMapping>(mapping);
    asleep->sleepInChannel();
    rebuild();
    turn(20, 1);
    for (const auto& channel : {piano, strings, first})
        EXPECT_EQ(channel->longVolume(), kPnVolumeUnity);
    // Gives the mapping its strip back before the concert is torn down.
    asleep->awakeInChannel(strings);
}

// All 200 controls have the same controller and the same target. If each followed the change of
// each other, one turn would take about 200 * 200, or 40,000, pieces of work. The limit of 2,000
// allows for ten for each control.
TEST_F(MappedControllers, thousandsOfControlsThatMoveTogetherFollowOnce)
{
    using CountedVolume = CountedMapping<WsBaseplateParameterMapping>;
    constexpr size_t count = 200;
    size_t work = 0;
    Key fader;
    for (size_t i = 0; i < count; ++i) {
        fader = addControl(20);
        patch->engineNode()->parameterMappingMap()->addObjectForKey(make<CountedVolume>(work, piano, kPnVolume), fader);
    }
    rebuild();
    work = 0;
    turn(20, 60);
    EXPECT_EQ(volume(), 60);
    // The lower limit shows that the counting works, and that each control has been asked at least
    // once.
    EXPECT_GE(work, count);
    EXPECT_LE(work, 10 * count);

    work = 0;
    moveOnScreen(fader, 0);
    // The move of one control on the screen has to bring the others on the same target to the same
    // position.
    for (const auto& control : engine->mappingEngine().table()->controls())
        if (control->controller && control->controller->controllerID() == 20)
            EXPECT_EQ(control->state->position, 0);
    EXPECT_LE(work, 10 * count);
}

// Each message goes to all parts, on the MIDI thread.
TEST_F(MappedControllers, aMoveOfTheWheelAsksPartsALimitedNumberOfTimes)
{
    constexpr size_t numMappings = 1500;
    for (int i = 0; i < 60; ++i)
        add(WsChannelType::ExternalInstrument, patch);
    for (size_t i = 0; i < numMappings; ++i) {
        const auto toParts = WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            0, WsController::pitchWheelForMainController({}));
        patch->engineNode()->parameterMappingMap()->addObjectForKey(toParts, addControl(midi::Modulation));
    }
    rebuild();
    const auto table = engine->mappingEngine().table();
    // The control list itself stays complete; a mapping that was left out is recognised by a
    // target of another kind.
    const auto wheel = table->controlsForControllerID(midi::Modulation);
    EXPECT_EQ(wheel.size(), numMappings);
    const auto numActive = std::ranges::count_if(wheel,
        [](const auto& control) { return control->records.front().target.kind == mapping::Target::Kind::Parts; });
    EXPECT_GE(numActive, 100);
    EXPECT_LE(60 * numActive, 50'000);
}

TEST_F(MappedControllers, aPresetKnobStartsAtTheBottomAndReachesPresetsThatCome)
{
    struct Presets : WsParameterMapping {
        Kind kind() const override { return Kind::PlugInPresetNumber; }
        int32_t midiStatus() const override { return 0; }
        int32_t index() const override { return 0; }
        int32_t destination() const override { return 0; }
        int32_t longValue() const override { return loaded; }
        int32_t maxLongValue() const override { return last; }
        void loadPlugInSettingFromControllerWithIndex(const std::optional<WsController>&, int32_t index) override
        {
            loaded = index;
        }
        // While no preset is loaded, the number is the highest there is. The knob must not take
        // this for its top, and stands at 0.
        std::atomic<int32_t> loaded = INT32_MAX;  // none of them
        std::atomic<int32_t> last = 1;
    };
    const auto presets = make<Presets>();
    addMapping(*document.concert(), addControl(20), presets);
    rebuild();
    EXPECT_EQ(presets->inputController()->value(), 0);

    const auto hasRange = [&](int32_t high) {
        const auto table = engine->mappingEngine().table();
        return table->placesOf(*presets).at(0).record->rangeHigh == high;
    };
    // Presets may be added while the concert is open. The highest number grows, and the ranges in
    // the table have to follow while the engine ticks, without a rebuild by the test.
    engine->beginProcessing();
    for (const int32_t last : {2, 3, 4}) {
        presets->last = last;
        const auto tick = [&] { engine->mainThreadDeliverInDocument(&document); };
        ASSERT_TRUE(eventually([&] { return hasRange(last); }, tick));
    }
}

// One button steps to the next patch and mutes while it is held. The step runs on the press alone,
// so that its list has one value, and the mute gets 127 and 0. Both mappings are marked as
// momentary; the step cannot be held, and so its release does nothing.
TEST_F(MappedControllers, eachPressRunsAnActionOnce)
{
    const auto step = make<NotedAction>(nextPatch, 0);
    const auto mute = make<NotedAction>(masterMute, 1);
    const auto play = make<NotedAction>(22, 1);
    step->setMomentaryType(true);
    mute->setMomentaryType(true);
    const auto button = addControl(20, WsController::ButtonMomentary);
    addMapping(*document.concert(), button, step);
    addMapping(*document.concert(), button, mute);
    addMapping(*document.concert(), addControl(WsController::FirstMMCCommand + 2, WsController::ButtonSingle), play);
    const auto second = addPatch("Second");
    addPatch("Third");
    rebuild();

    turn(20, 127);
    turn(20, 0);
    EXPECT_EQ(engine->chosenNode(), second->engineNode());
    EXPECT_EQ(step->values, Values({127}));
    EXPECT_EQ(mute->values, Values({127, 0})) << "it is on while the button is held";
    turn(20, 127);
    {
        // Pulling the plug while the button is down has to end the mute as a release would.
        const Pass pass(reader);
        engine->partPlayer().endPort({WsMIDIPortReference::Hardware, 1});
    }
    engine->mappingEngine().handleReports();
    EXPECT_EQ(mute->values, Values({127, 0, 127, 0})) << "unplugged";

    const uint8_t machineControl[] = {0xF0, 0x7F, 0x7F, 0x06, 2, 0xF7};
    // The byte 2 in the message is the number that was added to FirstMMCCommand for the control
    // above. All 3,000 commands must run, though they are handled in one go afterwards.
    for (int i = 0; i < 3000; ++i)
        receive({.status = midi::SysEx, .sysExLength = 6, .sysEx = machineControl});
    engine->mappingEngine().handleReports();
    EXPECT_EQ(play->values.size(), 3000U) << "more than the queue holds";

    // While the layout is edited, a press must not run actions, and the list of the mute stays at
    // four values. The control still moves on the screen.
    engine->setWindowMode(WsWindowMode::Layout);
    pressAgain(20);
    EXPECT_EQ(mute->values.size(), 4U);
    EXPECT_EQ(mute->inputController()->value(), 127);
}

// The action chooses a patch by its program number for as long as the button is held. The press
// leads from program 0 to 6 and the release back. Both patches have the mapping, so that the
// release finds it where it arrives.
TEST_F(MappedControllers, aMomentaryButtonHoldsAPatchUntilItIsReleased)
{
    const auto second = addPatch("Second"), third = addPatch("Third");
    const auto button = addControl(20, WsController::ButtonMomentary);
    for (const auto& [each, program] : {std::pair {patch, 0}, {second, 6}, {third, 3}}) {
        each->setHasProgramChange(true);
        each->setPatchChangeNumber(program);
    }
    for (const auto& each : {patch, second}) {
        const auto hold = addMapping(*each, button,
            WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
                int32_t(WsAction::CurrentProgramNumber), {}, &document));
        hold->setMomentaryType(true);
        hold->setRangeLow(0);
        hold->setRangeHigh(6);
    }
    changeTo(patch);
    for (int i = 0; i < 2; ++i) {
        turn(20, 127);
        EXPECT_EQ(engine->chosenNode(), second->engineNode());
        changeTo(second);
        turn(20, 0);
        EXPECT_EQ(engine->chosenNode(), patch->engineNode());
        changeTo(patch);
    }
    // A soft press must choose the upper end of the range as a full one does. In proportion, 60
    // would give 60 / 127 * 6, about 2.8, and so a program between the two.
    turn(20, 60);
    EXPECT_EQ(engine->chosenNode(), second->engineNode()) << "pressed softly";
    // Another patch was chosen while the button was down. The release then must not lead back to
    // the first.
    changeTo(third);
    turn(20, 0);
    EXPECT_EQ(engine->chosenNode(), third->engineNode()) << "chosen meanwhile";
}

// A pedal that reports its way counts as pressed from its middle on. The 20 of a resting foot does
// nothing, 90 is a press, and going back to 20 is the release, which returns to the first patch.
TEST_F(MappedControllers, aFootThatRestsOnAPedalHoldsNoPatch)
{
    const auto second = addPatch("Second");
    const auto hold = addMapping(*patch, addControl(midi::Sustain, WsController::ButtonMomentary),
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
            int32_t(WsAction::CurrentProgramNumber), {}, &document));
    hold->setMomentaryType(true);
    hold->setRangeLow(0);
    hold->setRangeHigh(1);
    for (const auto& [each, program] : {std::pair {patch, 0}, {second, 1}}) {
        each->setHasProgramChange(true);
        each->setPatchChangeNumber(program);
    }
    changeTo(patch);
    turn(midi::Sustain, 20);
    EXPECT_EQ(engine->chosenNode(), patch->engineNode());
    turn(midi::Sustain, 90);
    EXPECT_EQ(engine->chosenNode(), second->engineNode());
    turn(midi::Sustain, 20);
    EXPECT_EQ(engine->chosenNode(), patch->engineNode());
}

// The same pedal is a button where it runs an action and a fader where it moves a volume. As a
// button, the whole way from 8 over 127 to 0 is one press, which switches the mute off after the
// first press had switched it on.
TEST_F(MappedControllers, aSustainPedalIsAButtonForActionsAndAFaderForParameters)
{
    const auto mute = make<NotedAction>(masterMute, 1);
    const auto pedal = addControl(midi::Sustain);
    addMapping(*patch, pedal, mute);
    const auto second = addPatch("Second");
    const auto strip = add(WsChannelType::Instrument, second);
    addMapping(*second, pedal, valueOf(strip, kPnVolume));
    rebuild();
    turn(midi::Sustain, 127);
    turn(midi::Sustain, 0);
    EXPECT_EQ(mute->values, Values({127}));
    for (const int onTheWay : {8, 60, 90, 127, 80, 70, 20, 0})
        turn(midi::Sustain, onTheWay);
    EXPECT_EQ(mute->values, Values({127, 0})) << "pressed once more";
    // The press is the third. In the other patch the pedal goes up to 50, which is below the
    // middle and so a release. The next 127 in the first patch therefore counts as a fourth press.
    turn(midi::Sustain, 127);
    select(second);
    rebuild();
    turn(midi::Sustain, 50);
    EXPECT_EQ(strip->longVolume() >> 24, 50);
    select(patch);
    rebuild();
    turn(midi::Sustain, 127);
    EXPECT_EQ(mute->values.size(), 4) << "it was released elsewhere";
}

// The type of the target decides: stepping to the next patch needs one press, so the six positions
// on the way run it once, while the tuning takes a value and gets all six.
TEST_F(MappedControllers, aSoftPedalWithHalfPositionsRunsAnActionOncePerPressAndSetsAValueAllAlong)
{
    struct NotedValue : NotedAction {
        using NotedAction::NotedAction;
        bool needsMomentaryFeedback() const override { return false; }
    };
    const auto next = make<NotedAction>(nextPatch, 0);
    const auto tuning = make<NotedValue>(int32_t(WsAction::MasterTune), 127);
    const auto pedal = addControl(midi::SoftPedal);
    addMapping(*patch, pedal, next);
    const auto second = addPatch("Second");
    addMapping(*second, pedal, tuning);
    rebuild();
    const int way[] = {30, 90, 127, 80, 20, 0};
    for (const int onTheWay : way)
        turn(midi::SoftPedal, onTheWay);
    EXPECT_EQ(next->values.size(), 1U);
    select(second);
    rebuild();
    for (const int onTheWay : way)
        turn(midi::SoftPedal, onTheWay);
    EXPECT_EQ(tuning->values, Values(std::begin(way), std::end(way)));
    tuning->values.clear();
    // With a range of one value there is nothing to follow on the way, and the action runs once
    // for a press, like a button.
    tuning->setRangeLow(64);
    tuning->setRangeHigh(64);
    rebuild();
    for (const int onTheWay : way)
        turn(midi::SoftPedal, onTheWay);
    EXPECT_EQ(tuning->values.size(), 1U) << "as it can choose a certain patch";
}

// The step runs once for each press, while the mute beside it lasts as long as the pedal is held.
// Neither may spoil the other: two presses give two steps.
TEST_F(MappedControllers, aSustainPedalRunsAnActionOncePerPressAlsoBesideWhatItHolds)
{
    const auto next = make<NotedAction>(nextPatch, 0);
    const auto pedal = addControl(midi::Sustain);
    addMapping(*patch, pedal, next);
    addMapping(*patch, pedal, valueOf(piano, kPnMute));
    rebuild();
    for (const auto& [value, isMuted] : {std::pair {127, 1}, {0, 0}, {127, 1}, {0, 0}}) {
        turn(midi::Sustain, value);
        EXPECT_EQ(PnStripGetParam(document.pelionDocument(), piano->instID(), -1, kPnMute), isMuted);
    }
    EXPECT_EQ(next->values.size(), 2U);

    // With an action on it, the pedal is a button for its other targets, too. The volume gets 127
    // at 70 and stays there up to 127 and back to 80, until 20 is a release and gives 0.
    addMapping(*patch, pedal, valueOf(piano, kPnVolume));
    rebuild();
    for (const auto& [onTheWay, volume] : {std::pair {70, 127}, {127, 127}, {80, 127}, {20, 0}}) {
        turn(midi::Sustain, onTheWay);
        EXPECT_EQ(piano->longVolume() >> 24, volume);
    }
}

// The control is declared as a button here, and the action as one that lasts. The pedal still
// reports positions between, which must run the step once, on the first that counts as pressed.
TEST_F(MappedControllers, aPedalThatReportsItsWayAlsoRunsAMomentaryActionOnce)
{
    const auto next = make<NotedAction>(nextPatch, 1);
    next->setMomentaryType(true);
    addMapping(*patch, addControl(midi::Sustain, WsController::ButtonMomentary), next);
    rebuild();
    for (const int onTheWay : {8, 60, 90, 127, 80, 70, 20, 0})
        turn(midi::Sustain, onTheWay);
    EXPECT_EQ(next->values, Values({127}));
}

// Works on the control's state with its own times, in milliseconds. A second press after 1 ms is
// the same one on another channel. After 500 ms it is a new press, as long as no release has ever
// come. Once one has, a further 127 means that the pedal is still down.
TEST_F(MappedControllers, aSwitchThatSendsSustainOnSeveralChannelsOrWithoutReleaseRunsAnActionOncePerPress)
{
    const auto mute = make<NotedAction>(masterMute, 1);
    const auto pedal = addControl(midi::Sustain);
    addMapping(*patch, pedal, mute);
    rebuild();
    const auto table = engine->mappingEngine().table();
    const auto& control = *table->controlWithIdentity(pedal);
    auto message = *control.controller;
    const auto isHeard = [&](int value, uint64_t milliseconds) {
        message.setValue(value);
        return mapping::takeMessage(control, message, milliseconds * 1000).has_value();
    };
    EXPECT_TRUE(isHeard(127, 1000));
    EXPECT_FALSE(isHeard(127, 1001)) << "on the second channel";
    EXPECT_TRUE(isHeard(127, 1500)) << "without a release";
    EXPECT_TRUE(isHeard(0, 2000));
    EXPECT_TRUE(isHeard(127, 2500));
    EXPECT_FALSE(isHeard(127, 3000)) << "it has a release, and is still down";

    // A last move at 0 stands for one that this control did not see. A value of 110 then belongs
    // to a pedal on its way up and must not run the action, on either channel.
    control.state->movedAt = 0;  // as when it was held under other mappings
    for (const uint64_t time : {4000, 4001})
        EXPECT_FALSE(isHeard(110, time)) << "on its way up, on both channels";
}

// The button shows itself as on right after the press, before the action has answered. As the
// action here changes nothing, the engine has to notice that and put the button back to 0.
TEST_F(MappedControllers, aButtonGoesOutAgainIfItsActionCannotBeRunNow)
{
    const auto button = addControl(20, WsController::ButtonMomentary);
    addMapping(*patch, button, make<NotedAction>(masterMute, 1));  // which mutes nothing
    rebuild();
    turn(20, 127);
    turn(20, 0);
    const auto& state = *engine->mappingEngine().controlOnScreen(button)->state;
    EXPECT_GT(state.position, 0);
    EXPECT_TRUE(eventually([&] { return state.position == 0; }, [&] { engine->mappingEngine().lookForChanges(); }));
}

// Some devices send back what lights their buttons, and such an echo must not count as a press. A
// device that does not do so must not lose a press to the waiting for one. The test plays both
// kinds on one control, with made-up times in milliseconds.
TEST_F(MappedControllers, noPressIsLostToAnEchoThatNeverComes)
{
    const auto button = addControl(20, WsController::ButtonSingle);
    rebuild();
    const auto table = engine->mappingEngine().table();
    const auto& control = *table->controlWithIdentity(button);
    auto message = *control.controller;
    const auto sendBack = [&](int value, uint64_t milliseconds) {
        message.setValue(value);
        control.state->echoes.willSend(message, milliseconds * 1000);
    };
    const auto comes = [&](int value, uint64_t milliseconds) {
        message.setValue(value);
        return int(mapping::takeMessage(control, message, milliseconds * 1000).has_value());
    };
    sendBack(0, 1000);
    EXPECT_EQ(comes(0, 1100), 0) << "it comes up, having been learned";
    for (const uint64_t press : {2000, 2130}) {
        // The second press comes at 2130, only 69 ms after a 127 was sent at 2061. It still has to
        // count, since the earlier 127 was not echoed.
        EXPECT_EQ(comes(127, press), 1) << press;
        sendBack(127, press + 1);
        EXPECT_EQ(comes(0, press + 60), 0) << press;
        sendBack(127, press + 61);
    }
    sendBack(127, 3000);
    EXPECT_EQ(comes(127, 3050), 1) << "it is known now to send no echoes";

    for (const uint64_t time : {5000, 5002}) {
        // Starts the learning afresh, as for a device that has just been connected. Two values go
        // out, and two come back within 10 ms, which makes it a device with echoes.
        control.state->echoes.forget(time * 1000);  // its ports come one by one
        sendBack(127, time);
    }
    EXPECT_EQ(comes(127, 5010) + comes(127, 5012), 0) << "echoes";
    EXPECT_EQ(comes(0, 5050), 0) << "all its values, as it was just switched on";
    EXPECT_EQ(comes(127, 5100), 1);
    // The button was pressed at 5100 and is still held. Its light is sent again and echoed, which
    // must not be a second press, and the release after it is none either.
    sendBack(127, 5410);
    EXPECT_EQ(comes(127, 5420) + comes(0, 5600), 0) << "an echo while the button is held, which is then let go";

    sendBack(127, 6000);
    EXPECT_EQ(comes(127, 6010) + comes(0, 60'000), 0) << "an echo, and later a restart, which sends all values";
    sendBack(127, 61'000);
    EXPECT_EQ(comes(127, 61'010), 0) << "it still echoes";

    sendBack(127, 62'000);
    // The answer comes a full second after the 127 was sent, too late for an echo, so it is a
    // press. From here on the device counts as one without echoes, and a 127 after 1 ms is a press
    // as well.
    EXPECT_EQ(comes(127, 63'000), 1) << "it was off";
    sendBack(127, 63'001);
    EXPECT_EQ(comes(127, 63'002), 1);
    sendBack(0, 63'003);
    comes(0, 63'004);
    EXPECT_EQ(comes(0, 63'100), 0) << "the button comes up";
    // The device echoes again. Two quick answers in a row must be taken as echoes, though it was
    // known not to send any just before.
    for (const uint64_t time : {64'000, 65'000}) {
        sendBack(127, time);
        EXPECT_EQ(comes(127, time + 2), 0) << "it echoes again";
    }
}

// The control has been sent to 90, and then a message comes. If it is near 90, a motor has moved
// the fader there and it goes on from that place. If it is near the last position of the hardware,
// no motor has moved it, and pick-up waits while a relative knob adds its step to 90.
TEST_F(MappedControllers, aMotorFaderIsMovedOnFromWhereItWasSent)
{
    using enum ControllerBehavior;
    constexpr float shown = 90;
    const struct {
        ControllerBehavior behavior;
        // The last position of the hardware, where -1 means that none is known. From 20, a message
        // of 22 is a small step of a knob, which gives 90 + 2 in relative mode, while 88 can only
        // come from a fader that was carried along.
        float last;
        int message;
        // The position that the message leads to, or none if it is to be ignored.
        std::optional<float> position;
    } cases[] = {
        {PickUp, 20, 88, 88},
        {PickUp, -1, 88, 88},
        {Relative, 20, 88, 88},
        {PickUp, 20, 22, {}},  // a knob has no motor
        {PickUp, 86, 87, {}},
        {PickUp, 89, 89, 89},
        {PickUp, 88, 89, 89},
        {Relative, 20, 22, 92},
        {Relative, 88, 89, 91},
    };
    const auto fader = addControl(20);
    addMapping(*patch, fader, valueOf(piano, kPnVolume));
    for (const auto& [behavior, last, message, position] : cases) {
        choose(*patch, fader, "controllerBehavior", behavior);
        rebuild();
        const auto table = engine->mappingEngine().table();
        const auto& control = *table->controlWithIdentity(fader);
        control.state->isPickedUp = false;
        control.state->position = shown;
        control.state->hardware = last;
        // The last move lies before the feedback at one second, and the message comes at two. So
        // the control takes the feedback as having had time to arrive.
        control.state->movedAt = 0;
        control.state->feedbackAt = 1'000'000;
        auto moved = *control.controller;
        moved.setValue(message);
        const auto move = mapping::takeMessage(control, moved, 2'000'000);
        EXPECT_EQ(move ? move->position : std::nullopt, position) << int(behavior) << ' ' << last << ' ' << message;
    }
}

// The 0 was sent twice but comes back once. The echo still expected must not swallow a real 0: as
// soon as the fader has moved to 30, which was not sent, the hand is on it and the next 0 is
// taken.
TEST_F(MappedControllers, aFaderCanComeToAValueThatWasSentToItAsSoonAsItHasMoved)
{
    const auto fader = addControl(20);
    rebuild();
    const auto table = engine->mappingEngine().table();
    const auto& control = *table->controlWithIdentity(fader);
    auto message = *control.controller;
    const auto comes = [&](int value, uint64_t milliseconds) {
        message.setValue(value);
        return mapping::takeMessage(control, message, milliseconds * 1000).has_value();
    };
    control.state->feedbackAt = 1'000'000;
    message.setValue(0);
    for (int count = 0; count < 2; ++count)
        control.state->echoes.willSend(message, control.state->feedbackAt);
    EXPECT_FALSE(comes(0, 1010)) << "an echo";
    EXPECT_TRUE(comes(30, 1100));
    EXPECT_TRUE(comes(0, 1200));
}

// A hundred and one messages arrive between two ticks. The screen is told once, with the last
// value, instead of once for each, and the second tick finds nothing new. A move of hardware is
// not announced as a touch.
TEST_F(MappedControllers, theScreenGetsTheLastValueOnceATickAndNoTouchIsAnnounced)
{
    const auto knob = addControl(20);
    const auto mapping = addMapping(*patch, knob, valueOf(piano, kPnVolume));
    rebuild();
    // This thread takes the place of the one that serves the workspace, so that the observers
    // below are called here. It is released again at the end.
    engine->workspaceCenter().bindToCurrentThread();
    engine->calculateThreadDeliverWithSetup(document.hardwareSetup());
    int shown = 0, changed = 0, touched = 0;
    auto& center = NotificationCenter::defaultCenter();
    const Observation observations[] = {
        engine->workspaceCenter().addObserver(WsCorvinaEngine::workspaceParameterUpdatedNotification,
            [&](const auto& update) { shown += update.identity == knob && update.mapping == mapping; }),
        center.addObserver(WsCorvinaEngine::parameterValueChangedNotification, engine, [&] { ++changed; }),
        center.addObserver(WsCorvinaEngine::parameterTouchedNotification, engine, [&] { ++touched; }),
    };
    for (int value = 0; value <= 100; ++value)
        turn(20, value);
    for (int tick = 0; tick < 2; ++tick) {
        engine->calculateThreadDeliverWithSetup(document.hardwareSetup());
        PnApplicationIdle(document.pelionDocument());
        engine->mainThreadDeliverInDocument(&document);
    }
    EXPECT_EQ(Values({shown, changed, touched}), Values({1, 1, 0}));
    EXPECT_EQ(mapping->inputController()->value(), 100);

    // While a reset or compare puts many values back, these are not touches by the player. The
    // same call afterwards is announced, and so the count is 1.
    configuration.setResetCompareInProgress(true);
    document.corvinaController()->parameterTouchedAndUpdated(valueOf(piano, kPnVolume));
    configuration.setResetCompareInProgress(false);
    document.corvinaController()->parameterTouchedAndUpdated(valueOf(piano, kPnVolume));
    EXPECT_EQ(touched, 1);
    engine->workspaceCenter().unbind();
}

// The plug-in reports three changes. Touching parameter 3 is announced as a touch, the move of
// parameter 4 is not announced to either observer, and the special index -9999 is passed on as a
// hint.
TEST_F(MappedPlugIn, whatItReportsIsATouchOrAHint)
{
    document.corvinaController()->setActiveEngine(engine);
    Values heard;
    auto& center = NotificationCenter::defaultCenter();
    const Observation observations[] = {
        center.addObserver(WsCorvinaEngine::parameterTouchedNotification, engine,
            [&](const auto& touch) { heard.push_back(touch.mapping->index()); }),
        center.addObserver(WsCorvinaEngine::parameterHintSpecialNotification, engine,
            [&](const auto& hint) { heard.push_back(hint.parameterIndex); }),
    };
    using enum PnParameterChange::Hint;
    for (const auto& [index, hint] : {std::pair {3, Touched}, {4, Moved}, {-9999, Moved}})
        PnPlugInDidChangeParameter(document.pelionDocument(), {piano->instID(), 0, index, 1, hint});
    PnApplicationIdle(document.pelionDocument());
    EXPECT_EQ(heard, Values({3, -9999}));
}

// Each cause must reach an action that is mapped in the concert, as the event with its name. Some
// come from other threads, so the list is polled, and it is emptied before each cause so that an
// earlier event cannot pass for a new one.
TEST_F(MappedControllers, actionsHearOfTheEnginesEvents)
{
    const auto action = make<NotedAction>(masterMute, 1);
    addMapping(*document.concert(), addControl(20), action);
    engine->beginProcessing();
    // The engine now runs by itself and takes up the mapping in its own time. An event before that
    // would find no action.
    ASSERT_TRUE(eventually([&] { return configuration.allCurrentMappings().size() == 1; }));
    const std::pair<QString, std::function<void()>> cases[] = {
        {MappingEvent::masterMute, [&] { configuration.setIsMasterMutedFromMapping(true, nullptr); }},
        {MappingEvent::record, [&] { configuration.setIsRecordingFromMapping(true, nullptr); }},
        {MappingEvent::resetCompare, [&] { configuration.setResetCompareActiveFromMapping(true, nullptr); }},
        {MappingEvent::playStop, [&] { document.sequencerStartWithRewind(true); }},
        {MappingEvent::tempo, [&] { configuration.setTempo(99); }},
        {MappingEvent::tuning, [&] { configuration.setGlobalTuning(3); }},
        {MappingEvent::displayTuner, [&] { configuration.setIsTunerActive(true); }},
        {MappingEvent::cpuLoad, [&] { configuration.setCpuLoad(40); }},
        {MappingEvent::metronome, [] { UserSettings::standard().setValue(true, "metronomeEnabled"); }},
        {MappingEvent::nodesUpdate, [&] { engine->mainThreadDeliverInDocument(&document); }},
        {MappingEvent::nodeChanged, [&] { select(addPatch("Other")); }},
        {MappingEvent::MIDIActivity,
            [&] { engine->addMidiActivityInputObject(MIDIActivity::of({}, eventFromMessage(0xB0, 5, 77))); }},
    };
    for (const auto& [event, cause] : cases) {
        action->events = QStringList();
        cause();
        EXPECT_TRUE(eventually([&events = action->events, &event = event] { return events.get().contains(event); }))
            << qPrintable(event);
    }
    EXPECT_EQ(engine->seenControllerOfController(WsController({}, 1, 5))->value(), 77);
    // This setting outlives the test and would otherwise be on in the next one.
    UserSettings::standard().remove("metronomeEnabled");
}

TEST_F(MappedControllers, twoThousandMappingsAreQuick)
{
    WsChannels channels;
    for (int i = 0; i < 8; ++i)
        channels.append(add(WsChannelType::Instrument, patch));
    for (int number = 0; number < 250; ++number) {
        // The first 120 controls are controllers, and the others notes, which are numbered from
        // -256: 120 gives -256 and 249 gives -127. With 8 strips for each of the 250 controls this
        // makes 2,000 mappings.
        const auto knob = addControl(number < 120 ? number : number - 120 - 256);
        for (const auto& channel : channels)
            addMapping(*patch, knob, valueOf(channel, number == 20 ? kPnVolume : kPnSendVolume + number % 8));
    }
    const auto other = addPatch("Other");
    rebuild();
    EXPECT_EQ(configuration.allCurrentMappings().size(), 2000U);
    reportTime("A rebuild with 2,000 mappings", timeOf([&] { rebuild(); }), 20ms);
    changeTo(other);
    select(patch);
    reportTime(
        "A patch change with them", timeOf([&] { configuration.update(WsCorvinaConfiguration::PatchChange); }), 5ms);
    // The knobs have been moved on all channels before.
    for (int channel = 0; channel < midi::channelCount; ++channel)
        for (uint8_t number = 0; number < 120; ++number)
            receive(eventFromMessage(midi::statusOf(midi::ControlChange, channel), number, 64));
    changeTo(other);
    deliver();
    changeTo(patch);
    reportTime("What the MIDI thread does for it", timeOf([&] { deliver(); }), 100us);
    // The MIDI thread must not wait for memory, and so the count of allocations has to be the same
    // after the thousand messages.
    const size_t allocations = g_allocations;
    const auto turning = timeOf([&] {
        for (int i = 0; i < 1000; ++i)
            receive(eventFromMessage(midi::ControlChange, 20, uint8_t(i % 100)));
    });
    EXPECT_EQ(g_allocations, allocations);
    reportTime("A thousand messages for 8 mappings", turning, 5ms);
    // The last message has the value 999 % 100, which is 99. Finding it in the last strip shows
    // that the messages timed above have really gone through all 8 mappings.
    EXPECT_EQ(channels.last()->longVolume() >> 24, 99);
}
