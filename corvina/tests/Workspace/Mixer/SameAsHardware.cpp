// Clicks and drags on the stage have the results that the control's own hardware has.
#include <gmock/gmock.h>

#include <sstream>

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMShelfItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTAbstractPad.h"
#include "corvina/tests/Engine/EngineOnThisThread.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"

namespace {

using enum WsController::Type;
using enum WsEventType;

// The number that the assigned controllers and the simulated hardware share, both as a controller
// and as a note. With another one on either side the hardware would not reach the control.
constexpr int number = 20;
// The kinds that are pressed and released. The first test takes these and the second leaves them
// out, so together they cover the listed types.
constexpr const char* buttons[] {"Button", "Foot Switch", "Sustain"};

// An action that records its values.
struct NotedAction : WsParameterMapping {
    NotedAction(WsAction action, int32_t highest, QStringList& log) : action(action), highest(highest), log(log) {}
    Kind kind() const override { return Kind::Action; }
    int32_t midiStatus() const override { return 32; }
    int32_t index() const override { return int32_t(action); }
    // The callers give 0 for an action without a value and 1 for one that can be on or off.
    int32_t maxLongValue() const override { return highest; }
    bool needsMomentaryFeedback() const override { return true; }
    // The value has its 7 bits in the top byte, so 0x7F000000 is noted as "127". Other actions are
    // noted as "done", which shows how often they ran.
    void executeActionFromControllerWithValue(const std::optional<WsController>&, int32_t value) override
    {
        // Actions without a value are called with one, too.
        log.append(isSwitch(action) ? QString::number(value >> 24) : "done");
    }

    const WsAction action;
    const int32_t highest;
    // Refers to the fixture's own list, so the entries show up in result() and vanish with
    // reset(). The list has to outlive the mapping's last call.
    QStringList& log;
};

// A parameter without a state of its own, such as the button that starts a loop.
struct Trigger : WsBaseplateParameterMapping {
    using WsBaseplateParameterMapping::WsBaseplateParameterMapping;
    bool needsMomentaryFeedback() const override { return true; }
    bool momentaryType() const override { return true; }
    // Stays 0 whatever has been set, so a button cannot read from it that an earlier press has
    // switched it on.
    int32_t longValue() const override { return 0; }
    // Hands out the same object, so that whoever asks for a copy still gets these overrides.
    std::shared_ptr<WsMapping> copy() override { return self(this); }
};

// The stage is the first base because it holds the document that the engine's base is constructed
// with. A test compares what hardware input and mouse input leave behind in that document, which
// works without waiting because both are delivered on this thread.
class SameAsHardware : public MixerStage, protected EngineOnThisThread {
protected:
    SameAsHardware() : EngineOnThisThread(document) {}

    std::shared_ptr<WsParameterMapping> strip(int32_t index, bool isMomentary = false)
    {
        const auto mapping = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, index);
        mapping->setMomentaryType(isMomentary);
        return mapping;
    }
    // Reads the parameter from the strip itself and not through a mapping, so that a mapping's own
    // idea of its value cannot hide a difference.
    int32_t valueOf(const std::shared_ptr<WsAbstractChannel>& channel, int32_t index) const
    {
        return PnStripGetParam(document.pelionDocument(), channel->instID(), -1, index);
    }
    // All that the mappings of these tests can change.
    std::string result() const
    {
        // Puts mute, volume, expression and transposition into one line, directly followed by the
        // noted actions. At rest this is "0 0 0 0", after one action without a value "0 0 0
        // 0done", and " other patch" is added if the engine has left the first patch.
        std::ostringstream values;
        for (const int32_t index : {kPnMute, kPnVolume, kPnExpression})
            values << valueOf(piano, index) << ' ';
        values << configuration.getTransposeOffsetForKeyboardIndex(0) << told.join(' ').toStdString();
        return values.str() + (engine->chosenNode() == other->engineNode() ? " other patch" : "");
    }
    // Brings back the state that result() gives as "0 0 0 0". With a control, its mapping in the
    // first patch goes before the values are written; without one the mappings stay, which suits
    // tests that repeat a press with the same mapping. Mappings in the other patch are not
    // touched.
    void reset(const MixerControl& control = nullptr)
    {
        if (control)
            patch->removeAllParameterMappingsForPluginIdentity(control->identity());
        for (const auto& [index, value] : {std::pair {kPnMute, 0}, {kPnVolume, 0}, {kPnExpression, 0}})
            PnStripSetParam(document.pelionDocument(), piano->instID(), -1, index, value);
        configuration.setTransposeOffsetForKeyboardIndex(0, 0);
        told.clear();
        changeTo(patch);
    }

    void press(const MixerControl& control) { send(control, {LeftMouseDown}), deliver(); }
    void release(const MixerControl& control) { send(control, {LeftMouseUp}), deliver(); }
    // The hardware's press with that number. An alternating button tells of each press by another value.
    void pressHardware(int type, int count)
    {
        if (type == Note)
            return play(midi::NoteOn, number, 127);
        pause();
        // An alternating button sends 127 for an even count and 0 for an odd one. Starting at 0 it
        // sends 127, 0, 127; starting at 1, for a target that is already on, 0, 127, 0. The other
        // types send 127 at each press.
        turn(number, type == ButtonAlternate && count % 2 == 1 ? 0 : 127);
    }
    // Only notes and momentary buttons tell of a release. For the single and the alternating type
    // nothing is sent, just as their hardware stays silent then.
    void releaseHardware(int type)
    {
        if (type == Note)
            play(midi::NoteOff, number, 0);
        else if (type == ButtonMomentary)
            turn(number, 0);
    }
    // Matches what play() and turn() are given: the shared number on all ports.
    WsController controllerOfType(int type) const
    {
        return type == Note ? WsController::controllerWithNote(Port::all(), 0, number, 0)
                            : WsController(Port::all(), 0, number, type);
    }

    QStringList told;
    // The patch to change to while something is held; the tests give it mappings for the same
    // controls.
    std::shared_ptr<WsPatch> other = addPatch("Other");
};

TEST_F(SameAsHardware, everyPressOfEveryButton)
{
    const auto volume = WsController::controllerFromStatusData(midi::ControlChange, midi::Volume);
    // Functions and not mappings, because each target is used twice, by hardware and on screen. A
    // fresh mapping for each run keeps the state left by the first out of the second.
    const std::pair<const char*, std::function<std::shared_ptr<WsParameterMapping>()>> targets[] = {
        {"mute", [&] { return strip(kPnMute); }},
        {"mute while held", [&] { return strip(kPnMute, true); }},
        {"volume", [&] { return strip(kPnVolume); }},
        {"trigger", [&] { return make<Trigger>(piano, kPnExpression); }},
        {"message", [&] { return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(0, volume); }},
        {"octave up",
            [&] { return WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(engine, 0, 12); }},
        {"next patch", [&] { return make<NotedAction>(WsAction::NextPatch, 0, told); }},
        {"panic", [&] { return make<NotedAction>(WsAction::Panic, 1, told); }},
        {"master mute", [&] { return make<NotedAction>(WsAction::MasterMute, 1, told); }},
        {"master mute while held",
            [&] {
                const auto mapping = make<NotedAction>(WsAction::MasterMute, 1, told);
                mapping->setMomentaryType(true);
                return mapping;
            }},
    };
    for (const char* kind : buttons) {
        for (const int type : {ButtonSingle, ButtonAlternate, ButtonMomentary, Note}) {
            const auto control = add(kind);
            assign(control, controllerOfType(type));
            for (const auto& [target, makeMapping] : targets) {
                // Three presses fill each list. A control on the panel adds a result after the
                // press and one after the release, thus six; one on a shelf adds three.
                std::vector<std::string> byHardware, onScreen;
                reset(control);
                // An alternating button agrees with what it drives. Controller 7 begins at 0 dB, thus switched on.
                const int firstPress = map(control, makeMapping())->longValue() > 0 ? 1 : 0;
                // What stands on a shelf toggles when it comes up, so it is only looked at then.
                const bool isOnPanel = !control->sitsOnShelf();
                for (int count = 0; count < 3; ++count) {
                    pressHardware(type, firstPress + count);
                    if (isOnPanel)
                        byHardware.push_back(result());
                    releaseHardware(type);
                    byHardware.push_back(result());
                }
                // The second run must begin where the first did, as toggles and transpositions
                // depend on what was there before.
                reset(control);
                map(control, makeMapping());
                for (int count = 0; count < 3; ++count) {
                    press(control);
                    if (isOnPanel)
                        onScreen.push_back(result());
                    release(control);
                    onScreen.push_back(result());
                }
                // Compares the whole sequence and not just its end, since two wrong toggles could
                // cancel each other out.
                EXPECT_EQ(onScreen, byHardware) << kind << " with controller type " << type << ": " << target;
                // Two lists in which nothing has happened would be equal as well, so at least one
                // result must differ from the state at rest.
                if (isOnPanel)
                    EXPECT_THAT(byHardware, testing::Contains(testing::Ne("0 0 0 0"))) << type << target;
            }
            // The next control gets the same number, so this one has to go, or the hardware would
            // drive both.
            stage().removeViewItems({control});
        }
    }
}

TEST_F(SameAsHardware, everyMoveOfEveryOtherKind)
{
    const std::function<std::shared_ptr<WsParameterMapping>()> targets[] = {
        [&] { return strip(kPnVolume); },
        [&] { return strip(kPnMute); },
        [&] { return strip(kPnMute, true); },
        [&] { return WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(engine, 0, -12); },
        [&] { return make<NotedAction>(WsAction::NextPatch, 0, told); },
        [&] { return make<NotedAction>(WsAction::Panic, 1, told); },
    };
    // Takes the kinds from the lists of the items themselves, so a type added there is tested
    // without a change here.
    for (const auto& kind : WsPMixerItem::pluginTypes() + WsPMShelfItem::pluginTypes()) {
        if (std::ranges::find(buttons, kind) != std::end(buttons))
            continue;
        const auto control = add(kind);
        assign(control, controllerOfType(Absolute));
        for (const auto& makeMapping : targets) {
            std::vector<std::string> byHardware, onScreen;
            // The positions pass the middle in both directions, which matters to targets that are
            // on or off: 60 / 127 is 0.47 and 70 / 127 is 0.55 on the way up, then 90 and 20 lie
            // on either side on the way down.
            const int positions[] {10, 60, 70, 127, 90, 20, 0};
            reset(control);
            map(control, makeMapping());
            for (const int position : positions) {
                turn(number, position);
                byHardware.push_back(result());
            }
            reset(control);
            map(control, makeMapping());
            for (const int position : positions) {
                // Sets the value directly, because drags have a different meaning for each kind.
                // Dividing by 127 gives the same position that the hardware has sent.
                control->setParameterMappingValueTo(float(position) / 127);
                deliver();
                onScreen.push_back(result());
            }
            EXPECT_EQ(onScreen, byHardware) << qPrintable(kind) << ": " << makeMapping()->name().toStdString();
        }
        stage().removeViewItems({control});
    }
}

// The same control drives the piano's mute in the first patch and the organ's solo in the other.
// The patch changes between press and release, so the release has to clear the mute and leave the
// solo alone.
TEST_F(SameAsHardware, aPressEndsWithTheMappingThatItBeganWith)
{
    const auto organ = ConcertWithLayout::add(WsChannelType::Instrument, other);
    for (const char* kind : {"Button", "Foot Switch"}) {
        // The round before has ended in the other patch, so this returns to the first one before a
        // control is added.
        reset();
        const auto control = add(kind);
        assign(control, controllerOfType(ButtonMomentary));
        map(control, strip(kPnMute, true));
        const auto solo = WsBaseplateParameterMapping::mappingWithChannelParameterIndex(organ, kPnSolo);
        solo->setMomentaryType(true);
        other->setMappingAtIndexForPluginIdentity(solo, 0, control->identity());
        for (const bool isHardware : {false, true}) {
            SCOPED_TRACE(testing::Message() << kind << (isHardware ? " by hardware" : ""));
            reset();
            isHardware ? pressHardware(ButtonMomentary, 0) : press(control);
            EXPECT_EQ(valueOf(piano, kPnMute), 1);
            changeTo(other);
            // Switches the solo on behind the control's back. If the release went to the new
            // patch's mapping, it would set the solo to 0 and be noticed; with a solo of 0 that
            // would go unseen.
            PnStripSetParam(document.pelionDocument(), organ->instID(), -1, kPnSolo, 1);
            isHardware ? releaseHardware(ButtonMomentary) : release(control);
            EXPECT_EQ(valueOf(piano, kPnMute), 0);
            EXPECT_EQ(valueOf(organ, kPnSolo), 1) << "nobody has pressed it here";
        }
        stage().removeViewItems({control});
    }
}

// The controller is momentary but the mute is not, so a full click leaves the mute on. The other
// patch gives the button a sustain pedal, which must begin at 0 and not inherit the 1 of the
// click.
TEST_F(SameAsHardware, aClickedButtonIsNotShownPressedInTheNextPatch)
{
    for (const char* kind : buttons) {
        const auto control = add(kind);
        assign(control, controllerOfType(ButtonMomentary));
        map(control, strip(kPnMute));
        other->setMappingAtIndexForPluginIdentity(WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
                                                      0, WsController::sustainPedalForMainController({})),
            0, control->identity());
        const auto sustain = other->mappingForPluginIdentityAtIndex(control->identity(), 0)->parameterMapping();
        press(control);
        release(control);
        EXPECT_EQ(valueOf(piano, kPnMute), 1) << kind;
        changeTo(other);
        EXPECT_EQ(sustain->inputFloatValue(), 0) << kind;
        reset(control);
        // reset() removes the mapping from the first patch only, so the one in the other patch is
        // removed here.
        other->removeAllParameterMappingsForPluginIdentity(control->identity());
        stage().removeViewItems({control});
    }
}

// The action logs 127 at the press and must log 0 at the release, although the button already
// belongs to a volume by then. Without that second entry the master mute would stay on.
TEST_F(SameAsHardware, anActionThatIsHeldEndsInAnotherPatch)
{
    const auto control = add("Button");
    assign(control, controllerOfType(ButtonMomentary));
    const auto mute = make<NotedAction>(WsAction::MasterMute, 1, told);
    mute->setMomentaryType(true);
    map(control, mute);
    other->setMappingAtIndexForPluginIdentity(strip(kPnVolume), 0, control->identity());
    for (const bool isHardware : {false, true}) {
        // Called without the control, so that both rounds use the same mappings; it empties the
        // log and goes back to the first patch.
        reset();
        isHardware ? pressHardware(ButtonMomentary, 0) : press(control);
        changeTo(other);
        // Read after the change of patch, so that the comparison concerns nothing but the release.
        const int volume = valueOf(piano, kPnVolume);
        isHardware ? releaseHardware(ButtonMomentary) : release(control);
        EXPECT_EQ(told, QStringList({"127", "0"})) << isHardware;
        EXPECT_EQ(valueOf(piano, kPnVolume), volume);
    }
}

// After the change the rest of the drag must move neither strip: not the organ, whose fader was
// not pressed, and not the piano, whose patch is gone. Only a new press takes hold of the organ's
// volume.
TEST_F(SameAsHardware, aDragEndsWhenAnotherPatchComes)
{
    const auto fader = add("Vertical Fader");
    map(fader, strip(kPnVolume));
    const auto organ = ConcertWithLayout::add(WsChannelType::Instrument, other);
    other->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(organ, kPnVolume), 0, fader->identity());
    const int before = valueOf(organ, kPnVolume);
    send(fader, {LeftMouseDown});
    send(fader, {LeftMouseDragged, {}, {0, -50}});
    const int reached = valueOf(piano, kPnVolume);
    changeTo(other);
    send(fader, {LeftMouseDragged, {}, {0, -50}});
    EXPECT_EQ(valueOf(organ, kPnVolume), before);
    EXPECT_EQ(valueOf(piano, kPnVolume), reached);
    send(fader, {LeftMouseUp});
    fader->reloadAttributeDictionary();
    send(fader, {LeftMouseDown});
    send(fader, {LeftMouseDragged, {}, {0, -50}});
    EXPECT_NE(valueOf(organ, kPnVolume), before) << "the next one is its own";
}

// Each offset is tried on the start and the end of a note. A velocity of 100 may become 80 or 120,
// but the end must not be shifted: 0 + 20 would be a velocity of 20 and the note would go on.
TEST_F(SameAsHardware, aDrumPadEndsItsNoteWhateverItsVelocityOffset)
{
    const auto pad = add("Drum Pad");
    assign(pad, controllerOfType(Note));
    const auto note = map(pad,
        std::shared_ptr<WsParameterMapping>(WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(
            0, WsController::controllerWithNote(Port::all(), 1, 40, 0))));
    for (const int offset : {-20, 0, 20}) {
        pad->mixerModel().setVelocityOffsetForMappingIndex(offset, 0);
        // The offset is changed in the control's model, so the engine has to be rebuilt before the
        // note is played with it.
        rebuild();
        play(midi::NoteOn, number, 100);
        EXPECT_TRUE(engine->partPlayer().isHolding()) << offset;
        play(midi::NoteOff, number, 0);
        EXPECT_FALSE(engine->partPlayer().isHolding()) << offset;
    }
}

TEST_F(SameAsHardware, aMuteOrSoloIsSeenBeforeTheMainThreadHasHeardOfIt)
{
    for (const int32_t index : {kPnMute, kPnSolo}) {
        const auto button = add("Button");
        const auto mapping = map(button, strip(index));
        press(button);
        // Asks the mapping right after the press, without a tick of the stage, for mute and for
        // solo.
        EXPECT_TRUE(mapping->boolValue()) << index;
    }
}

TEST_F(SameAsHardware, aButtonThatTransposesShowsTheTransposition)
{
    const auto up = add("Button"), down = add("Button", {30, 40, 12, 34});
    for (const auto& [button, offset] : {std::pair {up, 12}, {down, -12}})
        map(button, WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(engine, 0, offset));
    // Gives one digit for each button, the upward one first. Both are refreshed after each press,
    // because pressing one changes the transposition that the other shows.
    const auto lights = [&] {
        QString lit;
        for (const auto& button : {up, down}) {
            button->parameterMapsChangedForPluginIdentity();
            tick(button);
            // A control may show a passed value for one tick before it shows the present one,
            // hence the second tick.
            tick(button);
            lit += drawn<WsRTButton>(button).isLit ? '1' : '0';
        }
        return lit;
    };
    QStringList shown;
    for (const auto& button : {up, up, down, down, down}) {
        press(button);
        release(button);
        shown.append(lights());
    }
    // The presses add 12, 12, -12, -12 and -12, so the transposition runs through 12, 24, 12, 0
    // and -12. The upward button is lit while it is above 0, the downward one while it is below,
    // and neither at 0.
    EXPECT_EQ(shown, QStringList({"10", "10", "10", "00", "01"}));
}

}  // namespace
