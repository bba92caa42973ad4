/*
 * Puts screen controls on the stage of a concert and checks when they recalculate, what undo gives
 * back, how a keyboard keeps its range and learns from MIDI, and how a lamp lights and fades. The
 * fixture stops the stage's own drawing, so time passes for a control when a test calls tick(),
 * and played notes arrive as posted notifications or as direct calls to a model. Undo is grouped
 * by endAction(): what lies between two such calls is taken back in one step, so moving one of
 * them changes what a later undo() must restore. The last tests need no concert and check
 * alignment and themes by themselves.
 */
#include <QDir>
#include <QKeyEvent>
#include <QWindow>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginGroup.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBController.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBModel.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityController.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "corvina/tests/Workspace/RecordingControl.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/Form.h"

namespace {

// The test runs the ticks.
class ScreenControls : public WithTwoPorts, protected ConcertWithLayout {
protected:
    ScreenControls()
    {
        // Drawing by the stage would calculate controls between two ticks and upset the counts and
        // fading times the tests expect.
        stage().stopDrawing();
        select(patch);
    }
    // Does what a drawn frame would do for a single control. A control that reports nothing to do
    // is skipped, so its calculation count stays put and the interval is lost on it.
    static void tick(WsPluginOpenGL& control, double interval = 0.03)
    {
        if (control.needsCalculate())
            control.calculateDynamicsWithIntervalTransformMatrixRegenerate(interval, WsMatrix::identity(), false);
    }
    // Posts the activity under the engine's name, so listeners take the same path as for real
    // input. The status byte holds the kind of message in its upper four bits and the channel,
    // counted from 0, in the lower four: 0x92 is a note-on for channel 3. The argument first is
    // the key, or the controller number.
    void comesIn(Port port, uint8_t status, int first)
    {
        NotificationCenter::defaultCenter().post(WsCorvinaEngine::MIDIActivityNotification, document.corvinaEngine(),
            MIDIActivity::of(port, {.status = status, .data1 = first, .value = CEv::fromValue7(100)}));
    }
};

// The cast is to a reference, so a controller of another class ends the test with std::bad_cast
// instead of handing back a null pointer.
template <typename Inspector>
Inspector& inspectorOf(const WsPluginFactory& control)
{
    return dynamic_cast<Inspector&>(*control.controller());
}

}  // namespace

TEST_F(ScreenControls, calculateOnlyAfterAChange)
{
    const auto control = addControl<RecordingControl>({10, 20, 20, 30});
    tick(*control);
    tick(*control);
    EXPECT_EQ(control->calculations, 1);
    EXPECT_EQ(control->scalingFactor(), 2);
    // The rectangle starts at (10, 20) and measures 20 by 30, so its centre is (20, 35). The
    // offset of 0.005 adds one unit in x, and a unit is 16 wide here: (21 * 16, 35 * 16).
    EXPECT_EQ(control->drawMatrix() * glPoint4f(0.005F, 0, 0, 1), glPoint4f(21 * 16, 35 * 16, 0, 1))
        << "a block to the right of its centre";

    control->setSelected(false);
    // The rectangle has to be refused as a whole, because taking over any part of it would be a
    // change to calculate.
    control->setUnitRect({139, 0, 2, 2});
    EXPECT_FALSE(control->needsCalculate()) << "neither is a change";
    // The new size and the selection come before one tick, so together they may cost one
    // calculation, which makes two in total. At a width of 5 the factor is 0.5, as it was 2 at a
    // width of 20.
    control->setUnitSize({5, 30});
    control->setSelected(true);
    tick(*control);
    EXPECT_EQ(control->calculations, 2);
    EXPECT_EQ(control->scalingFactor(), 0.5);
    EXPECT_TRUE(control->wasDrawingAsLocked());

    const auto keyboard = addKeyboard();
    tick(*keyboard);
    EXPECT_EQ(keyboard->pluginScaling(), control->pluginScaling() / 4);
}

TEST_F(ScreenControls, comeBackWithAllTheyHadWhenDeletingIsUndone)
{
    auto keyboard = addKeyboard();
    const auto identity = keyboard->identity();
    const auto rect = keyboard->unitRect();
    keyboard->setName("Organ");
    keyboard->setStartKey(48);
    keyboard->setKeyboardSensitivity(90);
    assign(*keyboard, upper, 3);
    // Closes the step that holds the adding and all the settings, so that the deletion becomes a
    // step of its own.
    endAction();

    const std::weak_ptr deleted = keyboard;
    // The test's own pointer is moved into the list. If the weak pointer still finds the control
    // afterwards, something such as the undo step keeps the old object alive, and the checks below
    // would not show that it is rebuilt from stored data.
    stage().removeViewItems({std::exchange(keyboard, nullptr)});
    EXPECT_TRUE(deleted.expired());
    EXPECT_EQ(stage().shelfManager()->shelves().size(), 1);
    EXPECT_FALSE(manager.controllerForPluginIdentity(identity));
    EXPECT_EQ(undo.undoActionName(), "Remove Screen Control");

    undo.undo();
    // Undo makes a new object, so it has to be looked up by the identity, which is the same as
    // before.
    keyboard = this->keyboard(identity);
    ASSERT_TRUE(keyboard);
    EXPECT_EQ(keyboard->unitRect(), rect);
    EXPECT_EQ(keyboard->shelf()->row(), 20);
    EXPECT_EQ(keyboard->name(), "Organ");
    EXPECT_EQ(keyboard->startKey(), 48);
    EXPECT_EQ(keyboard->indexNumber(), 0);
    EXPECT_EQ(keyboard->controller()->midiPort(), upper);
    EXPECT_EQ(keyboard->controller()->midiChannel(), 3);
    EXPECT_EQ(manager.hardwareSetup()->globalSettingValueForKeyAndIdentity("keySensitivity", identity), 90);

    // The older step was recorded with the object that is gone by now. It has to find the rebuilt
    // one to remove it, and redo has to bring that one back with its name.
    undo.undo();
    EXPECT_TRUE(stage().viewObjects().empty()) << "the steps before it reach the new control";
    undo.redo();
    EXPECT_EQ(this->keyboard(identity)->name(), "Organ");
}

TEST_F(ScreenControls, aCopyOfTheModelLeavesTheControlWhereItIs)
{
    const auto keyboard = addKeyboard();
    keyboard->setKeyboardSize(49);
    endAction();
    // Empties the undo list, so that canUndo() tells whether archiving the copy registered a step.
    undo.removeAllActions();

    const auto copy = keyboard->pluginModel()->copy();
    copy->archivePluginCopy();
    EXPECT_FALSE(undo.canUndo());
    EXPECT_EQ(keyboard->shelf()->pluginCount(), 1);
    EXPECT_EQ(Key(copy->pluginIdentity()), keyboard->identity());

    // Up to here the copy has the identity of the keyboard it came from. Two controls on one stage
    // need different ones, as lookups and undo go by identity.
    copy->regenerateIdentity();
    const auto second =
        std::dynamic_pointer_cast<WsPKBPlugin>(copy->unarchivePluginIntoShelfInStandardWorkspace(stage()));
    ASSERT_TRUE(second);
    stage().addViewItems({second});
    EXPECT_EQ(second->keyboardSize(), 49);
    EXPECT_EQ(keyboard->shelf()->pluginCount(), 2);
    // The argument is the least number of names wanted: two keyboards exist and three are asked
    // for, so the third is marked as missing.
    EXPECT_EQ(manager.keyboardObjectNamesMin(3), QStringList({"Keyboard 1", "Keyboard 2", "Keyboard 3 (missing)"}));
    stage().removeViewItems({keyboard});
    // The second keyboard keeps its number when the first goes, and the gap is named. Renumbering
    // would make a stored reference to keyboard 2 point elsewhere.
    EXPECT_EQ(manager.keyboardObjectNamesMin(1), QStringList({"Keyboard 1 (missing)", "Keyboard 2"}));
    stage().removeViewItems({second});
    EXPECT_EQ(manager.keyboardObjectNamesMin(1), QStringList({"Keyboard"})) << "all inputs";
}

TEST_F(ScreenControls, theFirstNameAndAMoveCanBeUndone)
{
    const auto keyboard = addKeyboard();
    endAction();
    keyboard->setName("Organ");
    // The state must be taken before the rectangle changes, since registerUndoWithNameShelves()
    // afterwards pairs it with the new one. No endAction() comes between the naming and the move,
    // so a single undo takes back both.
    keyboard->createDictionaryForUndo({keyboard});
    keyboard->setUnitRect({3, 2, 50, 10});
    keyboard->registerUndoWithNameShelves("Resize Screen Controls");
    undo.undo();
    EXPECT_EQ(keyboard->name(), "Keyboard 1");
    EXPECT_EQ(keyboard->unitRect(), QRectF(20, 1, 86, 20));
    EXPECT_TRUE(keyboard->isSelectedPlugin());
    undo.redo();
    EXPECT_EQ(keyboard->unitRect(), QRectF(3, 2, 50, 10));
}

TEST_F(ScreenControls, theKeyboardStaysAmongTheNotesAndBeginsWithAWhiteKey)
{
    const auto keyboard = addKeyboard();
    auto& inspector = inspectorOf<WsPKBController>(*keyboard);
    // In these cases start plus size stays within 127, the size is at least 13 and the start is a
    // white key. Size 61 at key 70 is too far up: 127 - 61 = 66 is black, so the start becomes 65.
    // Entering start 120 leaves room for 7 keys, which is raised to 13, and 127 - 13 = 114 is
    // black again, giving 113.
    const struct {
        int startBefore, sizeBefore;
        // A black key entered as the start gives way in the direction of the change: from 60, key
        // 61 becomes 62, but from 62 it becomes 60. In the last case 66 turns into 67, and the
        // size shrinks from 61 to 127 - 67 = 60.
        const char* key;
        int entered, start, size;
    } cases[] = {
        {36, 61, "keyboardSize", 10, 36, 13},
        {70, 25, "keyboardSize", 61, 65, 61},
        {36, 61, "keyboardSize", 200, 0, 127},
        {36, 61, "startKey", 120, 113, 13},
        {60, 25, "startKey", 61, 62, 25},
        {62, 25, "startKey", 61, 60, 25},
        {60, 61, "startKey", 66, 67, 60},
    };
    for (const auto& [startBefore, sizeBefore, key, entered, start, size] : cases) {
        keyboard->setStartKey(startBefore);
        keyboard->setKeyboardSize(sizeBefore);
        ASSERT_TRUE(inspector.setValueForKey(entered, key));
        EXPECT_EQ(std::pair(keyboard->startKey(), keyboard->keyboardSize()), std::pair(start, size)) << key << entered;
    }
}

TEST_F(ScreenControls, theKeyboardLearnsPortChannelAndLowestKey)
{
    const auto keyboard = addKeyboard();
    auto& inspector = inspectorOf<WsPKBController>(*keyboard);
    const auto view = inspector.layoutInspectorView();
    EXPECT_EQ(static_cast<Form&>(*view).keysThatNoObjectHad(), QStringList());

    inspector.setLearnKeyboard(true);
    // 0xB4 is a control change on channel 5. Were it accepted, a moving pedal or fader could end
    // the learning before a key is played.
    comesIn(lower, 0xB4, 7);
    EXPECT_TRUE(inspector.isLearning()) << "a controller teaches nothing";
    comesIn(upper, 0x92, 60);
    EXPECT_FALSE(inspector.isLearning());
    EXPECT_EQ(keyboard->name(), WsMIDIPortDisplayName(upper) + " (3)");

    inspector.setLearnLowestKey(true);
    // One note has the right port with channel 4, the other the right channel on the wrong port.
    // Neither may move the start key.
    comesIn(upper, 0x93, 48);
    comesIn(lower, 0x92, 48);
    EXPECT_EQ(keyboard->startKey(), 36);
    const auto size = keyboard->keyboardSize();
    // Key 96 leaves room for 127 - 96 = 31 keys. The following note at 22 is black, so the start
    // goes to 21, and the size returns to what it was, since the cut made for 96 must not stick
    // while learning goes on.
    comesIn(upper, 0x92, 96);
    EXPECT_EQ(std::pair(keyboard->startKey(), keyboard->keyboardSize()), std::pair(96, 31));
    comesIn(upper, 0x92, 22);
    EXPECT_EQ(std::pair(keyboard->startKey(), keyboard->keyboardSize()), std::pair(21, size));
    inspector.setLearnLowestKey(false);

    inspector.setLearnLowestKey(true);
    comesIn(upper, 0x92, 96);
    EXPECT_EQ(keyboard->startKey(), 96);
    // This window has nothing to do with the inspector, so Escape must be noticed whichever window
    // has the focus. It puts back the range from before this round of learning, while switching
    // learning off, as above, keeps what was learned.
    QWindow window;
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(&window, &escape);
    EXPECT_FALSE(inspector.isLearning());
    EXPECT_EQ(std::pair(keyboard->startKey(), keyboard->keyboardSize()), std::pair(21, size));

    endAction();
    const auto state = document.undoManager()->state();
    inspector.setControllerWithPortAndChannel(upper, 3);
    endAction();
    EXPECT_EQ(document.undoManager()->state(), state) << "it listens there already";

    inspector.setDeviceIndex(int(inspector.deviceList().indexOf("All")));
    EXPECT_EQ(inspector.midiChannel(), 3);
    EXPECT_TRUE(inspector.isMIDIChannelUsed()) << "else the keyboard would stay deaf to the other channels";
    // Channel 0 stands for no particular channel, and it stays in force when a single port is
    // chosen next.
    inspector.setMidiChannel(0);
    EXPECT_FALSE(inspector.isMIDIChannelUsed());
    inspector.setDeviceIndex(int(inspector.deviceList().indexOf('-' + WsMIDIPortDisplayName(lower))));
    EXPECT_EQ(std::pair(inspector.midiPort(), inspector.midiChannel()), std::pair(lower, 0));

    // The keyboard and its controller are both still held here, so removal from the stage, not
    // destruction, has to cut the controller off. Afterwards it reads no value and refuses to set
    // one.
    const auto outlives = keyboard->controller();
    stage().removeViewItems({keyboard});
    comesIn(lower, 0x90, 48);
    EXPECT_FALSE(outlives->valueForKey("startKey").isValid());
    EXPECT_FALSE(outlives->setValueForKey(48, "startKey"));
}

TEST_F(ScreenControls, outsideLayoutModeTheKeyboardTellsWhatItListensTo)
{
    const auto keyboard = addKeyboard();
    auto& inspector = inspectorOf<WsPKBController>(*keyboard);
    const auto views = inspector.editInspectorViews();
    ASSERT_TRUE(views.attributes);
    EXPECT_EQ(static_cast<Form&>(*views.attributes).keysThatNoObjectHad(), QStringList());
    inspector.setControllerWithPortAndChannel(upper, 3);
    EXPECT_EQ(inspector.hardwareInputText(),
        "Listens to " + WsMIDIPortDisplayName(upper) + ", Channel 3. Layout mode changes this.");
}

TEST_F(ScreenControls, theLampLightsForItsOwnPortAndChannelAndFades)
{
    const auto lamp = addControl<WsPActivityPlugin>({10, 40, 8, 8});
    assign(*lamp, upper, 3);
    lamp->setOverrideObjectColor(true);
    lamp->setObjectColor(Qt::red);
    // Lets the given seconds pass in one tick and returns the red part of the lamp's light, 0 for
    // dark and 1 for full.
    const auto redAfter = [&](double seconds) {
        tick(*lamp, seconds);
        return lamp->activityItem().activityColor.r;
    };
    const auto plays = [&](Port port, int channel) {
        lamp->midiModel().controllerEvent(WsController::controllerWithNote(port, channel, 60, 100));
    };
    EXPECT_EQ(redAfter(1), 0);
    plays(lower, 3);
    plays(upper, 4);
    EXPECT_EQ(redAfter(0.03), 0);
    plays(upper, 3);
    // Counted from the note, the lamp is full at 0.03 and 0.12 seconds, at half at 0.28 and dark
    // at 0.44. Once dark it must stop asking for calculation.
    EXPECT_EQ(redAfter(0.03), 1);
    EXPECT_EQ(redAfter(0.09), 1);
    EXPECT_NEAR(redAfter(0.16), 0.5, 1e-3);
    EXPECT_EQ(redAfter(0.16), 0);
    EXPECT_FALSE(lamp->needsCalculate());
}

TEST_F(ScreenControls, aPatchOverridesTheColourOfTheConcertAndUndoReturnsThere)
{
    const auto lamp = addControl<WsPActivityPlugin>({10, 40, 8, 8});
    auto& inspector = inspectorOf<WsPActivityController>(*lamp);
    const auto views = inspector.editInspectorViews();
    EXPECT_EQ(static_cast<Form&>(*views.attributes).keysThatNoObjectHad(), QStringList());
    // The lamp has to reload its attributes after the selection, because they depend on the node.
    // Ending the action keeps changes made at different nodes in separate undo steps.
    const auto goTo = [&](const std::shared_ptr<WsAbstractNode>& node) {
        select(node);
        lamp->reloadAttributeDictionary();
        endAction();
    };
    goTo(document.concert());
    inspector.setOverrideObjectColor(true);
    inspector.setObjectColor(Qt::red);
    EXPECT_TRUE(inspector.parametersActive());
    EXPECT_FALSE(inspector.isOverrideParentEnabled());

    goTo(patch);
    EXPECT_EQ(lamp->objectColor(), QColor(Qt::red));
    EXPECT_EQ(inspector.overrideSettingText(), "Override Concert Setting");
    EXPECT_FALSE(inspector.parametersActive());
    inspector.setOverrideParent(true);
    EXPECT_TRUE(inspector.parametersActive());
    // Splits the override from the colour that follows, so that the first undo below returns the
    // colour and the second the override.
    endAction();
    const auto before = lamp->objectColor();
    inspector.setObjectColor(Qt::green);

    // The concert is selected when undo is called, yet the colour belongs to the patch. Undo
    // therefore has to go back to the patch before it restores the value.
    goTo(document.concert());
    EXPECT_EQ(undo.undoActionName(), "Set Object Color");
    undo.undo();
    EXPECT_EQ(document.currentNode(), patch);
    EXPECT_EQ(lamp->objectColor(), before);
    undo.undo();
    EXPECT_FALSE(inspector.overrideParent());
    inspector.destroyViews();
}

TEST_F(ScreenControls, aGroupHoldsEachControlOnceAndFindsItByIdentity)
{
    const auto first = addControl<RecordingControl>({0, 0, 5, 5}), second = addControl<RecordingControl>({9, 0, 5, 5});
    WsPluginGroup group(nullptr, {first, second, first});
    // The first control was handed in twice. One element left after this removal shows that it was
    // stored once.
    group.removeObject(*second);
    auto identities = WsPluginGroup::encodedSetWithSet(group.pluginSet());
    // An identity that no control on the stage has must be dropped in decoding, not turned into a
    // null entry.
    identities.insert(std::make_shared<WsPluginIdentity>());
    EXPECT_EQ(WsPluginGroup::decodeSetWithSetViewItems(identities, stage().viewObjects()), group.pluginSet());
    EXPECT_EQ(group.pluginSet().size(), 1);
}

TEST(Alignment, needsTheSamePlaceOrATouch)
{
    using namespace WsAlignmentFlag;
    // The edges are left 4, right 10, bottom 10 and top 16, the centre is (7, 13), and the label
    // line is at 10 + 2 = 12.
    const WsAlignedShape dragged {{4, 10, 6, 6}, 2};
    // Edges match at the same place, or where two shapes touch along a side. The shape at (2, 12)
    // ends at x = 4 beside the dragged one and counts; at (2, 16) it meets just the corner and
    // does not. A label line at 9 + 3 = 12 fits, whereas a shape without one fails even though its
    // y is 12.
    const struct {
        WsAlignedShape other;
        int flags;
        bool isAligned;
    } cases[] = {
        {{{4, 50, 2, 2}}, LeftEdge, true},
        {{{4, 50, 2, 2}}, Vertical, false},
        {{{2, 12, 2, 2}}, LeftEdge, true},
        {{{2, 16, 2, 2}}, LeftEdge, false},
        {{{10, 12, 2, 2}}, RightEdge, true},
        {{{5, 8, 2, 2}}, BottomEdge, true},
        {{{50, 14, 2, 2}}, TopEdge, true},
        {{{6, 50, 2, 2}}, HorizontalCenter, true},
        {{{50, 12.01, 2, 2}}, VerticalCenter, false},
        {{{50, 9, 2, 9}, 3}, LabelLine, true},
        {{{50, 12, 2, 9}}, LabelLine, false},
    };
    for (const auto& [other, flags, expected] : cases)
        EXPECT_EQ(isAligned(dragged, other, flags), expected) << other.unitRect.x() << ' ' << other.unitRect.y();
}

TEST(Themes, fallBackOnTheDefaultOne)
{
    registerClasses();
    const TemporaryFolder folder;
    const QDir root(folder.path());
    // An ASSERT in here leaves the lambda, not the test. The file is closed as the lambda returns,
    // so its contents are on disk before the themes are read.
    const auto addTheme = [&](const QString& package, const QString& name, const QVariantMap& item) {
        root.mkdir(package);
        QFile index(root.filePath(package + "/Index.plist"));
        ASSERT_TRUE(index.open(QIODevice::WriteOnly));
        index.write(
            writePropertyList(QVariantMap {{"Theme Name", name}, {"Mixer Items", QVariantMap {{"Activity", item}}}},
                PropertyListFormat::Binary));
    };
    addTheme("A.pte", "Default", {{"Mesh", "first"}});
    // Two packages bear the name Default. The list shows it once, and the mesh expected below
    // comes from this one.
    addTheme("B.pte", "Default", {{"Mesh", "lamp"}, {"Class", "WsPActivityPlugin"}, {"Image", "missing.png"}});
    addTheme("C.pte", "Bare", {{"Mesh", ""}, {"Class", "QProcess"}});
    // A package without an index must not appear among the names.
    root.mkdir("Empty.pte");

    const auto themes = WsPluginThemeEngine::themesInFolder(root.path());
    WsPluginThemeEngine engine(themes);
    EXPECT_EQ(engine.themeNameList(), QStringList({"Bare", "Default"}));
    // A theme whose entries cannot be used and a name that no theme has lead to the same result,
    // the entries of Default.
    for (const char* name : {"Bare", "Unknown"}) {
        engine.changeCurrentThemeToInWindow(name, nullptr);
        EXPECT_EQ(engine.meshPathInCurrentThemeForKey("Activity"), root.filePath("B.pte/lamp"));
        EXPECT_EQ(engine.classInCurrentThemeForKey("Activity"), ClassRegistry::infoOf<WsPActivityPlugin>());
        // The image file named in the index does not exist, yet the key gets a picture. A key that
        // no theme lists gets a null image.
        EXPECT_FALSE(engine.imageInCurrentThemeForKey("Activity").isNull());
        EXPECT_TRUE(engine.imageInCurrentThemeForKey("Button").isNull());
    }
}
