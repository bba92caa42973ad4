/*
 * Checks the inspectors through which controls are assigned to MIDI ports, channels and messages,
 * first for one control and then for several edited together. The tests choose menu rows as a user
 * would and read the result back from the hardware setup, so they pin down how rows map to stored
 * values. Assignments, feedback output and pass-through depend on each other, and a single undo
 * has to take back what one action changed in them. Inspector views are given up explicitly,
 * because controllers and forms hold on to each other.
 */
#include <QLabel>

#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsMultipleSelectionLayoutController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMSDrumPadController.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/ui/Form.h"
#include "platform/ui/Multiple.h"

namespace {

// The layout's inspector of a knob, on a machine with a desk that has an output, too.
class Assignment : public MixerStage {
protected:
    // The default member initialisers below run before this body, so the knob already exists when
    // inspector() reaches for its controller.
    Assignment()
    {
        setMode(WsWindowMode::Layout);
        view = inspector().layoutInspectorView();
    }
    // The controller drops its views while the knob and the stage still exist, since both outlive
    // this body.
    ~Assignment() override
    {
        inspector().destroyViews();
        view.reset();
    }

    // A control with another kind of controller makes the cast throw std::bad_cast, which fails
    // the test at once.
    static WsPMixerController& inspectorOf(const MixerControl& control)
    {
        return dynamic_cast<WsPMixerController&>(*control->controller());
    }
    WsPMixerController& inspector() const { return inspectorOf(knob); }
    // Empty while the knob has no assignment, so tests check it before they look inside.
    std::optional<WsController> assigned() const
    {
        return manager.hardwareSetup()->uncheckedControllerForPluginIdentity(knob->identity());
    }
    // None of these devices is plugged in, so the user could not choose them.
    static int rowOfPort(const QStringList& titles, Port port)
    {
        // The leading hyphen is part of the title of a device that cannot be chosen. A title that
        // is not in the list gives -1.
        return int(titles.indexOf('-' + WsMIDIPortDisplayName(port)));
    }
    void choosePort(Port port) const { inspector().setDeviceIndex(rowOfPort(inspector().deviceList(), port)); }
    // One action of the user.
    template <typename Action>
    void act(const Action& action)
    {
        // The first call closes whatever the setup left open, the second closes this action.
        // Without them, undo.undo() could take back more than the one change under test.
        endAction();
        action();
        endAction();
    }

    // The sending side of the desk. In the tests below an output is available for upper but not
    // for lower.
    const Port output = WsMIDIFindOrCreatePort(Port::Hardware, false, 0, "Upper");
    MixerControl knob = add("Round Knob");
    std::unique_ptr<QWidget> view;
};

TEST_F(Assignment, theLayoutDoesNotSendTheUserToTheLayout)
{
    for (const auto* label : view->findChildren<QLabel*>())
        EXPECT_FALSE(label->text().contains("click Layout")) << label->text().toStdString();
}

TEST_F(Assignment, aControlIsAssignedByMenus)
{
    EXPECT_FALSE(inspector().isHardwareAssigned());
    EXPECT_EQ(inspector().hardwareAssignType(), -1);
    choosePort(lower);
    // A row that is no channel comes first in this menu and channelID counts from 0, so row 4 is
    // stored as 3.
    inspector().setChannelIndex(4);
    ASSERT_TRUE(assigned());
    EXPECT_EQ(assigned()->port(), lower);
    EXPECT_EQ(assigned()->channelID(), 3);
    EXPECT_EQ(assigned()->type(), WsController::Absolute);
    EXPECT_TRUE(inspector().hardwareNote().contains("“Lower” moves this control, but is not connected"))
        << "as a learned pedal does on another computer";

    // Controller n stands at row n + 4: 0 at row 4 and 127 at row 131. Pitch bend and channel
    // pressure come before that block, transport messages after it.
    const struct {
        int row;
        int32_t controllerID;
    } messages[] {{1, WsController::PitchBend}, {2, WsController::ChannelPressure}, {4, 0}, {131, 127},
        {133, WsController::Start}, {136, WsController::Reset}, {138, WsController::FirstMMCCommand + 1}};
    for (const auto& message : messages) {
        inspector().setHardwareAssignNumber(message.row);
        EXPECT_EQ(assigned()->controllerID(), message.controllerID) << message.row;
        EXPECT_EQ(inspector().hardwareAssignNumber(), message.row);
    }
    const auto before = assigned();
    // Rows 3, 132 and 137 lie between the groups of messages, and -1 and 1000 lie outside the
    // menu. None of them, nor row 0, may touch the assignment, and comparing it whole covers the
    // port and the channel too.
    for (const int nothing : {-1, 0, 3, 132, 137, 1000})
        inspector().setHardwareAssignNumber(nothing);
    EXPECT_EQ(assigned(), before);
    // Set directly in the hardware setup, as no row of the menu could do it. The inspector then
    // has to cope with a message it cannot show.
    manager.hardwareSetup()->setPluginIdentityForController(
        knob->identity(), WsController(lower, 1, WsController::ProgramChange, WsController::Absolute));
    EXPECT_EQ(inspector().hardwareAssignNumber(), 0) << "the menu has no program change";
}

TEST_F(Assignment, aNoteAndTheControllerOfItsNumberTurnIntoEachOther)
{
    // Rows of the type menu, not values of WsController.
    enum Position { Note = 3, Absolute = 4, Relative = 5 };
    inspector().setHardwareAssignNumber(4 + 60);
    inspector().setHardwareAssignType(Note);
    // A note is stored as its number less 256, here -196, which keeps it apart from controllers 0
    // to 127. The note menu has no rows in front, so note 60 is row 60 where controller 60 was row
    // 64.
    EXPECT_EQ(assigned()->controllerID(), 60 - 256);
    EXPECT_EQ(inspector().hardwareAssignNumber(), 60);
    inspector().setHardwareAssignType(Absolute);
    EXPECT_EQ(assigned()->controllerID(), 60);

    // Pitch bend has no number to carry over. It shows as none among the notes, yet going back to
    // Absolute still finds it.
    inspector().setHardwareAssignNumber(1);
    inspector().setHardwareAssignType(Note);
    EXPECT_EQ(inspector().midiNumberList().value(inspector().hardwareAssignNumber()), "!None")
        << "pitch bend is no note";
    inspector().setHardwareAssignType(Absolute);
    EXPECT_EQ(assigned()->controllerID(), WsController::PitchBend);

    // This note has the type of a button instead of a plain note, and choosing Note must still
    // keep its number.
    manager.hardwareSetup()->setPluginIdentityForController(
        knob->identity(), WsController::controllerWithNote(lower, 1, 36, 0, WsController::ButtonMomentary));
    inspector().setHardwareAssignType(Note);
    EXPECT_EQ(inspector().hardwareAssignNumber(), 36) << "of a pad that was learned as a button";
    inspector().setHardwareAssignType(Absolute);

    // The row Relative is stored as Relative2C. Undo and redo have to move between the two types
    // without losing the assignment.
    act([&] { inspector().setHardwareAssignType(Relative); });
    EXPECT_TRUE(document.isDirty());
    undo.undo();
    EXPECT_EQ(assigned()->type(), WsController::Absolute);
    undo.redo();
    EXPECT_EQ(assigned()->type(), WsController::Relative2C);
}

TEST_F(Assignment, theValueGoesBackToTheDeviceThatMovesTheControl)
{
    const auto feedback = [&] {
        return manager.hardwareSetup()->uncheckedOutputControllerForPluginIdentity(knob->identity());
    };
    // No port is chosen yet, so the control stands for every device, and there is no single one to
    // send back to.
    EXPECT_FALSE(inspector().isOutputAvailable()) << "of all devices";
    choosePort(lower);
    EXPECT_FALSE(inspector().isOutputAvailable());
    choosePort(upper);
    inspector().setHardwareAssignNumber(4 + 20);
    ASSERT_TRUE(inspector().isOutputAvailable());
    EXPECT_FALSE(inspector().isOutputEnabled()) << "no script names a port";

    const int device = rowOfPort(inspector().outputDeviceList(), output);
    // Only the port is chosen for the output. Its message is taken from the input, which is why it
    // has controller 20 at once and follows to 21 below.
    act([&] { inspector().setOutputDeviceIndex(device); });
    EXPECT_TRUE(inspector().isOutputEnabled());
    EXPECT_EQ(feedback()->port(), output);
    EXPECT_EQ(feedback()->controllerID(), 20);
    act([&] { inspector().setHardwareAssignNumber(4 + 21); });
    EXPECT_EQ(feedback()->controllerID(), 21) << "it is the same control";
    EXPECT_EQ(feedback()->port(), output);

    // The new number and the output that followed it are one step, so a single undo puts both back
    // to 20. The next one removes the output itself.
    undo.undo();
    EXPECT_EQ(assigned()->controllerID(), 20);
    EXPECT_EQ(feedback()->controllerID(), 20);
    undo.undo();
    EXPECT_FALSE(inspector().isOutputEnabled());
    undo.redo();
    EXPECT_TRUE(inspector().isOutputEnabled());
    // The output was chosen for upper. Keeping it would send the value to a device that no longer
    // moves the control.
    choosePort(lower);
    EXPECT_FALSE(inspector().isOutputEnabled()) << "that was the other device's output";
}

TEST_F(Assignment, whatPassesThroughFollowsTheControllerUntilTheUserChooses)
{
    // Rows of the pass-through menu. The keyboard added below is what the third one refers to.
    enum { DoNotPass = 1, Automatic = 2, FirstKeyboard = 3 };
    const auto keyboard = addKeyboard();
    const auto passed = [&] {
        // The mapping may be absent, in which case the result is empty instead of a dereferenced
        // null.
        const auto mapping = document.layoutProxyNode()->mappingForPluginIdentityAtIndex(knob->identity(), 0);
        return mapping ? mapping->parameterMapping()->controller() : std::nullopt;
    };
    // New assignments pass through by themselves only with this setting, which the first
    // expectation relies on.
    UserSettings::standard().setValueForKey(true, "AutoPassThrough");
    inspector().setHardwareAssignNumber(4 + 7);
    EXPECT_EQ(inspector().passThroughObject(), Automatic);
    inspector().setPassThroughObject(FirstKeyboard);
    // The user's choice of target stays while the message passed on follows the new controller,
    // from 7 to 8.
    inspector().setHardwareAssignNumber(4 + 8);
    EXPECT_EQ(inspector().passThroughObject(), FirstKeyboard);
    ASSERT_TRUE(passed());
    EXPECT_EQ(passed()->controllerID(), 8);
    inspector().setPassThroughObject(DoNotPass);
    // An explicit refusal outlasts a new assignment as well, although the setting is still on.
    inspector().setHardwareAssignNumber(4 + 9);
    EXPECT_EQ(inspector().passThroughObject(), DoNotPass);
}

TEST_F(Assignment, aPadLearnsOnlyNotes)
{
    const auto pad = add("Drum Pad", {40, 40, 12, 17});
    auto& ofPad = dynamic_cast<WsPMSDrumPadController&>(*pad->controller());
    const auto padView = ofPad.layoutInspectorView();
    const auto note = [&] { return *manager.hardwareSetup()->uncheckedControllerForPluginIdentity(pad->identity()); };
    EXPECT_EQ(ofPad.canEnableLearnMode(), WsLearnSupport::InspectorLearns);
    // The last argument, 90 as the note was learned, is stored as 0, so that the assignment names
    // the note and not one particular stroke.
    ofPad.handleLearnedEventNotification(WsController::controllerWithNote(upper, 10, 36, 90));
    EXPECT_EQ(note(), WsController::controllerWithNote(upper, 10, 36, 0));
    // A controller message is ignored and does not replace note 36.
    ofPad.handleLearnedEventNotification(WsController(upper, 10, 38));
    EXPECT_EQ(note().noteNumber(), 36);
    // Changing the channel leaves the port and the note as they were.
    ofPad.setMidiChannel(2);
    EXPECT_EQ(note(), WsController::controllerWithNote(upper, 2, 36, 0));
    ofPad.destroyViews();
}

// A misspelt key would hide its row from all of them.
TEST_F(Assignment, everyRowOfTheInspectorServesSomeKindOfControl)
{
    // One set for each pane: layout, attributes and mapping. Each keeps the keys that have found
    // no object in any control so far.
    QSet<QString> missing[3];
    bool isFirst = true;
    for (const auto* type : {"Round Knob", "Button", "Drum Pad", "Parameter Text", "Organ Drawbar"}) {
        const auto control = add(type, {40, 40, 12, 17});
        const auto layout = inspectorOf(control).layoutInspectorView();
        auto views = inspectorOf(control).editInspectorViews();
        const QWidget* shown[] {layout.get(), views.attributes.get(), views.mapping.get()};
        for (size_t view = 0; view < std::size(shown); ++view) {
            QSet<QString> keys;
            auto forms = shown[view]->findChildren<Form*>();
            // findChildren() does not return the widget it is called on, so a pane that is itself
            // a form is added by hand.
            if (const auto* form = dynamic_cast<const Form*>(shown[view]))
                forms.append(const_cast<Form*>(form));
            for (const auto* form : forms)
                for (const auto& key : form->keysThatNoObjectHad())
                    keys.insert(key);
            // The first control fills the set, as an intersection with an empty one would stay
            // empty. After that, a key that a single control serves drops out: one missing for the
            // knob but present for the drawbar is no error.
            missing[view] = isFirst ? keys : missing[view] & keys;
        }
        isFirst = false;
        inspectorOf(control).destroyViews();
    }
    for (const auto& keys : missing)
        EXPECT_EQ(keys, QSet<QString>());
}

// ---- Several controls ----

TEST(SharedSettings, followFromTheKindsOfTheControls)
{
    using Shared = WsMultipleSelectionLayoutController;
    // Describes a control by its inspector class, whether it sits on a shelf and its prototype
    // class, which is enough to decide the groups without a stage.
    const auto control = [](const char* inspector, bool isOnShelf = false, const char* item = "") {
        return QVariantMap {{WsPluginObjectControllerClassKey, inspector}, {WsPluginObjectSitsOnShelfKey, isOnShelf},
            {WsPluginObjectPrototypeClassKey, item}};
    };
    // Some of these differ in one detail: the pedal is the knob on a shelf, and the needle has the
    // knob's inspector but a meter as its prototype.
    const auto knob = control("WsPMixerController"), pedal = control("WsPMixerController", true),
               pad = control("WsPMSDrumPadController"), meter = control("WsPMSLevelMeterController"),
               needle = control("WsPMixerController", false, "WsPMSVUMeter"), text = control("WsPTextController"),
               keyboard = control("WsPKBController", true), selector = control("WsPSSController");
    constexpr unsigned ofHardware =
        Shared::MessageType | Shared::MessageNumber | Shared::PassThrough | Shared::HardwareOutput;
    const struct {
        QList<QVariantMap> selection;
        // A mask of the settings that the selection can share. The pedal costs the knob
        // ControlType, a pad takes away everything about hardware, and two keyboards or two texts
        // share none of these groups even though they are alike.
        unsigned groups;
    } cases[] {
        {{knob, knob}, ofHardware | Shared::TextLabel | Shared::Color | Shared::ControlType},
        {{knob, pedal}, ofHardware | Shared::TextLabel | Shared::Color},
        {{knob, knob, pad}, Shared::TextLabel | Shared::Color},
        {{needle, meter}, ofHardware | Shared::TextLabel | Shared::ControlType},
        {{selector, knob}, Shared::Color},
        {{keyboard, keyboard}, 0},
        {{text, text}, 0},
    };
    for (const auto& each : cases)
        EXPECT_EQ(Shared::groupsOfSelection(each.selection), each.groups);
}

TEST_F(Assignment, severalControlsAreEditedAsOne)
{
    const auto fader = add("Vertical Fader", {40, 40, 12, 34});
    const auto board = addKeyboard();
    // Different ports, channels and numbers, so that the joint form has no common value to show.
    assign(knob, WsController(upper, 3, 7));
    assign(fader, WsController(lower, 5, 8));
    inspector().destroyViews();
    const auto both = make<WsMultipleSelectionLayoutController>(
        document, QList<QVariantMap> {knob->extendedObjectType(), fader->extendedObjectType()});
    const auto shown = both->newView();
    EXPECT_TRUE(isMultiple(both->valueForKey("channelIndex")));
    EXPECT_FALSE(both->hasKey("hardwareNote")) << "which tells how to learn";
    for (const auto port : {upper, lower}) {
        for (const auto& control : {knob, fader})
            assign(control, WsController(port, 3, 7));
        EXPECT_EQ(both->valueForKey("isOutputAvailable"), inspector().isOutputAvailable()) << "as for each of them";
    }
    // Each control gets the row as its own menu would read it: row 10 is channel 9, counted from
    // 0.
    both->setValueForKey(10, "channelIndex");
    EXPECT_EQ(inspector().midiChannel(), 9);
    EXPECT_EQ(inspectorOf(fader).midiChannel(), 9);
    EXPECT_EQ(both->valueForKey("channelIndex"), 10);

    act([&] { both->setValueForKey(QColor(Qt::red), "objectColor"); });
    EXPECT_EQ(fader->objectColor(), QColor(Qt::red));
    EXPECT_TRUE(knob->overrideObjectColor());
    undo.undo();
    EXPECT_FALSE(knob->overrideObjectColor() || fader->overrideObjectColor()) << "one step";
    EXPECT_EQ(stage().selectedKeyPluginElementsCount(), 2) << "the next colour is for both again";
    undo.redo();
    EXPECT_EQ(stage().selectedKeyPluginElementsCount(), 2);
    // Changed on the fader alone, so undoing it selects just the fader. The undo after that takes
    // back the red of both.
    act([&] { fader->setObjectColor(Qt::blue); });
    undo.undo();
    EXPECT_EQ(stage().keyPluginElementsSet(), WsStandardWorkspace::Controls {fader});
    undo.undo();

    // Notes have a menu of their own, in which the same place means another message.
    assign(knob, WsController::controllerWithNote(upper, 3, 60, 0));
    // Writing back the mark for differing values, as a form might without any input, must not make
    // them equal.
    both->setValueForKey(both->valueForKey("hardwareAssignNumber"), "hardwareAssignNumber");
    const auto message = [&](const auto& control) {
        return manager.hardwareSetup()->uncheckedControllerForPluginIdentity(control->identity())->controllerID();
    };
    EXPECT_TRUE(isMultiple(both->valueForKey("hardwareAssignNumber")));
    // Row 61 is note 61 for the knob but would be controller 61 - 4 = 57 for the fader, so the
    // fader keeps 7.
    both->setValueForKey(61, "hardwareAssignNumber");
    EXPECT_EQ(message(fader), 7);

    const auto withKeyboard = make<WsMultipleSelectionLayoutController>(
        document, QList<QVariantMap> {knob->extendedObjectType(), board->extendedObjectType()});
    // With a keyboard in the selection the shared menu is the keyboard's, which starts with a
    // channel. Row 2 is therefore channel 2, while the knob's own menu would need row 3, so the
    // value is converted and not just handed on.
    withKeyboard->setValueForKey(2, "channelIndex");
    EXPECT_EQ(inspector().midiChannel(), 2);
    EXPECT_EQ(board->controller()->midiChannel(), 2) << "their menus begin with different channels";
    EXPECT_EQ(withKeyboard->valueForKey("channelList"), board->controller()->valueForKey("channelList"))
        << "a keyboard cannot be unassigned";
    both->clear();
    withKeyboard->clear();
}

TEST_F(Assignment, severalTextsGetOneStyle)
{
    const auto first = addControl<WsPTextPlugin>({10, 10, 30, 10});
    const auto second = addControl<WsPTextPlugin>({10, 30, 30, 10});
    for (const auto& text : {first, second})
        text->setText(AttributedString::styled("Chorus", text->textAttributes()), {});
    const auto both = make<WsMultipleSelectionLayoutController>(
        document, QList<QVariantMap> {first->extendedObjectType(), second->extendedObjectType()});
    const auto shown = both->newView();
    ASSERT_TRUE(shown);
    QFont large("Roboto");
    large.setPointSize(40);
    // One action for both texts, so the single undo below has to restore the two old fonts
    // together.
    act([&] { both->setValueForKey(large, "font"); });
    EXPECT_EQ(first->textAttributes().font.pointSize(), 40);
    EXPECT_EQ(second->textAttributes().font.pointSize(), 40);
    undo.undo();
    EXPECT_NE(first->textAttributes().font.pointSize(), 40);
    EXPECT_NE(second->textAttributes().font.pointSize(), 40) << "one step";
    // Changing one text alone makes the fonts differ, and the joint form must report that instead
    // of the font of either.
    first->controller()->setValueForKey(large, "font");
    EXPECT_TRUE(isMultiple(both->valueForKey("font")));
    both->clear();
}

// The form is there until the pane is laid out anew, and its rows may be shown once more.
TEST_F(Assignment, theInspectorOfAPanelLivesAsLongAsTheFormOfSeveral)
{
    const auto plate = addControl<WsPBackgroundPlugin>({10, 10, 60, 40});
    const auto text = addControl<WsPTextPlugin>({80, 10, 30, 10});
    // A weak pointer watches the inspector without keeping it alive.
    const std::weak_ptr<WsPluginController> inspector = plate->controller();
    const auto both = make<WsMultipleSelectionLayoutController>(
        document, QList<QVariantMap> {plate->extendedObjectType(), text->extendedObjectType()});
    auto shown = both->newView();
    ASSERT_TRUE(shown);
    both->clear();
    // After clear() and teardown() the form is the last owner. The plate itself is still held
    // here, so the end of the inspector depends on shown.reset() and not on the plate.
    plate->teardown();
    EXPECT_FALSE(inspector.expired());
    shown.reset();
    EXPECT_TRUE(inspector.expired());
}

}  // namespace
