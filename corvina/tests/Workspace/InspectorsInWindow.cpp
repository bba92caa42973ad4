/*
 * Runs the inspector pane inside the real main window, with a patch, a piano strip, a knob and an
 * on-screen keyboard. The tests select a control, act through tabs, fields, keys, the mouse or
 * notifications from the engine, and compare the tab titles and the stored mappings as text. The
 * pane is updated by events, so the helpers settle before they read. Undo steps are closed by
 * endAction(), and much here depends on what belongs to one step. Focus matters just as much: it
 * decides which pane the inspector serves and who gets the keys.
 */
#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QAccessible>
#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QLabel>
#include <QListView>
#include <thread>

#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/Source/UI/Views/WsLearnButton.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsMonoFontTextView.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MappingValueField.h"
#include "corvina/Source/Workspace/Controls/Inspectors/RelationGraph.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLayoutToolbarView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/tests/Engine/EngineOnThisThread.h"
#include "corvina/tests/Patchlist/BrowserForTests.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "frameworks/Tessel/Scrubber.h"
#include "pelionpro/ui/ProgramKeys.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/Form.h"
#include "platform/ui/TextField.h"

namespace {

using enum WsWindowMode;

// Shared set-up and the short forms in which the tests read the pane. The members are built before
// the constructor's body, so the window opens on a stage that already has its controls.
class InspectorsInWindow : public testing::Test, protected ConcertWithLayout {
protected:
    InspectorsInWindow()
    {
        // Three mappings for a control at most, which the tests of tabs rely on: with Attributes
        // and Mappings that makes five tabs.
        UserSettings::standard().registerDefaults({{"DefaultMaxMappings", 3}});
        select(patch);
        document.showWindows();
        // Keys and focus need an active window, so a failure here explains many others.
        EXPECT_TRUE(becomesActive(*window().window()));
        clickOnStage();
    }

    WsMainWindowController& window() const { return *document.mainWindowController(); }
    WsStandardWorkspaceController& workspace() const { return *window().standardWorkspaceController(); }
    WsLearnController& learning() const { return window().learnController(); }
    WsPaneTabView& pane() const { return *window().focusController().inspectorView(); }
    SegmentedProjectHeader& header() const { return window().window()->findChild<InspectorPane*>()->header(); }
    // Needs a selected control that can be mapped, in Edit or Layout mode. In Perform mode there
    // is no plugin controller to refer to.
    WsPMappingController& inspector() const
    {
        return dynamic_cast<WsPMappingController&>(*workspace().pluginController());
    }
    WsPerformanceView& view() const { return *workspace().insertView()->performanceView(); }

    // The stage has the keyboard from then on.
    void clickOnStage()
    {
        view().setFocus();
        settle();
    }
    // Gives the focus back to the stage after the change. Tests about focus during a change of
    // mode call setWindowMode() themselves.
    void setMode(WsWindowMode mode)
    {
        window().setWindowMode(mode);
        clickOnStage();
    }
    // Closes the open step first, so that what a test does next is not joined to what it did
    // before. The pane shows the control on return.
    void inspect(const WsPluginFactory& control)
    {
        endAction();
        stage().setActivePluginIdentity(control.identity());
        settle();
    }
    // Each tab by its title, the selected one in brackets.
    QString tabs() const
    {
        // The pane rebuilds its tabs in response to events, so they are read after those.
        settle();
        QStringList titles;
        for (int index = 0; index < pane().numberOfTabs(); ++index) {
            const auto tab = pane().tabAtIndex(index);
            titles.append(tab->isSelected() ? '[' + tab->title() + ']' : tab->title());
        }
        return titles.join(", ");
    }
    // Joins the visible labels without a separator, so the tests look for parts of the text and
    // not for the whole.
    std::string notes() const
    {
        settle();
        QString shown;
        for (const auto* label : pane().findChildren<QLabel*>())
            if (label->isVisible())
                shown += label->text();
        return shown.toStdString();
    }
    // The fields of the inspector that take what the user enters.
    QStringList openFields() const
    {
        settle();
        QStringList names;
        // Direct children of a form are its rows' widgets. Those that take no focus, such as plain
        // labels, are left out, and a field is named as a screen reader would name it.
        for (const auto* form : pane().findChildren<Form*>())
            for (auto* field : form->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
                if (field->isEnabled() && field->isVisible() && field->focusPolicy() != Qt::NoFocus)
                    names.append(QAccessible::queryAccessibleInterface(field)->text(QAccessible::Name));
        return names;
    }
    // Fills the slots from 0 upwards in the given order, as one undo step. Slots beyond the last
    // parameter are left as they are.
    void map(const WsPluginFactory& control, std::initializer_list<int> parameters,
        const std::shared_ptr<WsAbstractNode>& node)
    {
        int slot = 0;
        for (const int parameter : parameters)
            node->setMappingAtIndexForPluginIdentity(
                WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, parameter), slot++,
                control.identity());
        endAction();
    }
    // Maps the knob to the volume, and adds an empty tab for a further target.
    void addTabBesideVolume()
    {
        // Index 2 is the first mapping, after Attributes and Mappings. The second segment of the
        // header is the button that adds a tab.
        map(*knob, {kPnVolume}, patch);
        inspect(*knob);
        pane().selectTabAtIndexPerformAction(2, true);
        header().segment(1).click();
        endAction();
    }
    // What the knob has learned once this message has come from the hardware.
    std::optional<WsController> learnedAfter(uint8_t status, uint8_t first, uint8_t second)
    {
        // Posts the message as activity of the first hardware port, the way the engine announces
        // it, and then reads the assignment. The result is empty if the knob has none.
        NotificationCenter::defaultCenter().post(WsCorvinaEngine::MIDIActivityNotification, document.corvinaEngine(),
            MIDIActivity::of({Port::Hardware, 1}, eventFromMessage(status, first, second)));
        return document.hardwareSetup()->uncheckedControllerForPluginIdentity(knob->identity());
    }
    // Acts as if the user had moved this parameter. Steps are closed before and after, so that
    // what is learned from it can be undone by itself.
    void touch(const std::shared_ptr<WsAbstractChannel>& channel, int parameter)
    {
        endAction();
        NotificationCenter::defaultCenter().post(WsCorvinaEngine::parameterTouchedNotification,
            document.corvinaEngine(),
            {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, parameter)});
        settle();
        endAction();
    }
    // Empty slots do not appear: the tabs Pan, Unmapped, Volume read "Pan, Volume" here.
    QString mapped(const std::shared_ptr<WsAbstractNode>& node) const
    {
        QStringList names;
        for (const auto& mapping : node->parameterMappingsForPluginIdentity(knob->identity()))
            names.append(mapping->parameterMapping()->name());
        return names.join(", ");
    }

    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
    MixerControl knob = addMixerControl(stage(), "Round Knob", {20, 40, 12, 20});
    std::shared_ptr<WsPKBPlugin> keyboard = addKeyboard({20, 10, 86, 20});
};

}  // namespace

// The pane serves whichever pane has the focus. When the outline takes it, the control is
// deselected and the header changes, and in Perform mode a selected control gets no inspector.
TEST_F(InspectorsInWindow, thePaneFollowsTheSelectionOfThePaneWithTheFocus)
{
    EXPECT_EQ(tabs(), "[Nothing Selected]");
    EXPECT_TRUE(pane().tabsHidden());
    inspect(*knob);
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Unmapped]");
    EXPECT_EQ(header().segment(0).label(), "Screen Control Inspector");

    window().outlineController()->takeFocus();
    EXPECT_EQ(tabs().count("Unmapped"), 0);
    EXPECT_FALSE(knob->isSelectedPlugin());
    EXPECT_NE(header().segment(0).label(), "Screen Control Inspector");

    setMode(Perform);
    inspect(*knob);
    EXPECT_EQ(workspace().pluginController(), nullptr);
}

// A control without a mapping may still do something: a patch selector shows the patch list, and a
// knob with an assigned controller passes it on. Adding a second target must keep that behaviour
// by storing it as the first mapping, but not before there is a second one.
TEST_F(InspectorsInWindow, theTabSaysWhatAControlDoesByItself)
{
    const auto selector = addControl<WsPSSPlugin>({80, 50, 30, 20});
    manager.createAssignmentForPluginIdentityAndControllerOutputController(
        knob->identity(), WsController(Port::all(), 0, midi::Modulation, WsController::Absolute));
    inspect(*selector);
    EXPECT_EQ(tabs(), "Attributes, [Patch List]");
    inspect(*knob);
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Same as Input]");

    header().segment(1).click();
    // Makes adding the tab a step of its own, apart from the learning that follows. The two undos
    // at the end rely on it.
    endAction();
    EXPECT_EQ(tabs(), "Attributes, Mappings, Same as Input, [Unmapped]");
    EXPECT_EQ(mapped(patch), "") << "patches of a set or concert may still map the control";
    learning().setLearnModeEnabled(true);
    touch(piano, kPnPan);
    learning().setLearnModeEnabled(false);
    // Learning Pan has written two slots at once: the knob's own controller into the first and Pan
    // into the second. One undo removes both.
    EXPECT_EQ(mapped(patch), "1 (Modulation), Pan") << "it goes on doing so beside a second target";
    EXPECT_EQ(tabs(), "Attributes, Mappings, 1 (Modulation), [Pan]");
    undo.undo();
    EXPECT_EQ(tabs(), "Attributes, Mappings, Same as Input, [Unmapped]");
    undo.undo();
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Same as Input]");
}

// An override alone stores nothing in the patch. Adding a tab copies the concert's two mappings
// into it, so that they keep working beside the third, and one undo takes back the copies together
// with the tab.
TEST_F(InspectorsInWindow, whatTheConcertMapsGoesOnBesideASecondTargetOfThePatch)
{
    map(*knob, {kPnVolume, kPnPan}, document.concert());
    inspect(*knob);
    inspector().setOverrideParent(true);
    endAction();
    EXPECT_EQ(mapped(patch), "");
    header().segment(1).click();
    endAction();
    EXPECT_EQ(mapped(patch), "Volume, Pan");
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, Pan, [Unmapped]");
    undo.undo();
    EXPECT_EQ(mapped(patch), "");
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Existing Parent Mapping]");
}

// The knob gets note 36 on channel 0 and then on channel 10, the registered drum channel. The name
// is that of a drum since the later assignment is on that channel.
TEST_F(InspectorsInWindow, aPadThatLearnsItsOwnNoteOnTheDrumChannelIsNamedAsADrum)
{
    UserSettings::standard().registerDefaults({{"DefaultMIDIDrumChannel", 10}});
    for (const int channel : {0, 10})
        manager.createAssignmentForPluginIdentityAndControllerOutputController(
            knob->identity(), WsController(Port::all(), channel, 36, WsController::Note));
    const auto mapping = document.layoutProxyNode()->mappingForPluginIdentityAtIndex(knob->identity(), 0);
    EXPECT_EQ(mapping->parameterMapping()->name(), "Kick 1");
}

// Typing in the inspector must not take the selection away from the stage, or the inspector would
// close on its own user.
TEST_F(InspectorsInWindow, layoutModeEditsTheSelectedControl)
{
    setMode(Layout);
    inspect(*keyboard);
    auto* name = pane().findChild<QLineEdit*>();
    ASSERT_TRUE(name);
    QTest::mouseClick(name, Qt::LeftButton);
    name->selectAll();
    // The carriage return is the Return key, which commits the name.
    QTest::keyClicks(name, "Upper\r");
    EXPECT_EQ(keyboard->name(), "Upper");
    EXPECT_TRUE(keyboard->isSelectedPlugin()) << "the inspector leaves the focus to the stage";
    EXPECT_EQ(window().focusController().currentController(), &workspace());

    inspect(*knob);
    EXPECT_TRUE(pane().findChild<Form*>());
    // Selects the knob and the keyboard, so the pane changes to the form for several controls.
    stage().selectAllPluginElements();
    settle();
    EXPECT_EQ(pane().findChild<QLabel*>()->text(), "2 Screen Controls");
}

// A button that was just mapped is to learn a pedal in Layout mode.
TEST_F(InspectorsInWindow, aControlStaysSelectedInLayoutModeAlsoIfTheInspectorHasTheKeys)
{
    // The mapping gives the knob an inspector with check boxes, one of which gets the focus below.
    map(*knob, {kPnVolume}, patch);
    inspect(*knob);
    const auto boxes = pane().findChildren<QCheckBox*>();
    const auto box = std::ranges::find_if(boxes, [](const auto* box) { return box->isVisible() && box->isEnabled(); });
    ASSERT_NE(box, boxes.end());
    (*box)->setFocus();
    // Not the fixture's setMode(), which would move the focus to the stage and hide the case.
    window().setWindowMode(Layout);
    settle();
    EXPECT_TRUE(knob->isSelectedPlugin());
}

// The same key has two meanings. In a text field it edits the text, and with the focus elsewhere
// in the inspector it deletes the control on the stage.
TEST_F(InspectorsInWindow, theDeleteKeyDeletesTheControlAfterATickButNotWhileATextIsTyped)
{
    setMode(Layout);
    inspect(*keyboard);
    auto* name = pane().findChild<QLineEdit*>();
    ASSERT_TRUE(name);
    name->setFocus();
    // In an empty field the keys have nothing to delete, and even then they must not be passed on
    // to the control.
    name->clear();
    for (const auto key : {Qt::Key_Delete, Qt::Key_Backspace})
        QTest::keyClick(name, key);
    EXPECT_TRUE(keyboard->isSelectedPlugin());

    auto* box = pane().findChild<QCheckBox*>();
    ASSERT_TRUE(box);
    QTest::mouseClick(box, Qt::LeftButton);
    // Sent to whatever has the focus after the tick, without assuming which widget that is.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Delete);
    EXPECT_EQ(tabs(), "[Nothing Selected]");
}

// The note under a text depends on the node that is selected, on whether the concert has a text
// and on whether the patch overrides it. The test goes through these cases in turn, and the order
// matters as each builds on the texts set before.
TEST_F(InspectorsInWindow, saysWhoseTextItIsAndWhetherItFits)
{
    const auto text = addControl<WsPTextPlugin>({80, 50, 30, 16});
    // Tells whether the box for overriding is on show; a hidden or absent one counts as no.
    const auto checkBox = [&] {
        const auto* box = pane().findChild<QCheckBox*>();
        return box && box->isVisible();
    };
    const auto lines = [](int count) { return AttributedString::styled(QString("Am  F\n").repeated(count), {}); };
    patch->setName("Waltz");
    setMode(Edit);
    inspect(*text);
    text->setText(lines(1));
    // Selecting another control and coming back makes the inspector read the text that was set
    // behind its back.
    inspect(*keyboard);
    inspect(*text);
    EXPECT_THAT(notes(), testing::HasSubstr("Only “Waltz” shows this text"));
    EXPECT_THAT(notes(), testing::Not(testing::HasSubstr("lines are missing")));
    EXPECT_FALSE(checkBox()) << "there is nothing to override";

    auto* field = pane().findChild<WsMonoFontTextView*>();
    ASSERT_TRUE(field);
    field->setFocus();
    // Forty lines are more than the control has room for.
    for (int line = 0; line < 40; ++line) {
        QTest::keyClick(field, Qt::Key_Return);
        QTest::keyClick(field, Qt::Key_C);
    }
    EXPECT_THAT(notes(), testing::HasSubstr("lines are missing"));

    // Also leaves the control and returns to it, so that the note is built for the node just
    // selected.
    const auto showFor = [&](const std::shared_ptr<WsAbstractNode>& node) {
        select(node);
        inspect(*keyboard);
        inspect(*text);
    };
    showFor(document.concert());
    EXPECT_THAT(notes(), testing::HasSubstr("Each patch shows its own text"));
    text->setText(lines(1));
    showFor(document.concert());
    EXPECT_THAT(notes(), testing::HasSubstr("show this text, except where “Override Concert Setting” is ticked"));
    showFor(patch);
    EXPECT_THAT(notes(), testing::HasSubstr("For a text of its own, tick “Override Concert Setting”"));
    EXPECT_TRUE(checkBox());

    // From here on the patch overrides the concert. Emptying the concert's text then leaves
    // nothing to override, so the box disappears although it is still ticked.
    workspace().pluginController()->setOverrideParent(true);
    showFor(document.concert());
    text->setText({});
    showFor(patch);
    EXPECT_THAT(notes(), testing::HasSubstr("Only “Waltz” shows this text"));
    EXPECT_FALSE(checkBox()) << "it is ticked, but there is nothing left to override";
}

// A picture of the concert takes precedence over those of the patches, unlike a text, whose note
// speaks of each patch. Once the concert has image data, the patch is told how to get a picture of
// its own.
TEST_F(InspectorsInWindow, saysThatAPictureOfTheConcertReplacesThoseOfItsPatches)
{
    const auto picture = addControl<WsPImagePlugin>({80, 50, 30, 16});
    setMode(Edit);
    inspect(*picture);
    EXPECT_THAT(notes(), testing::HasSubstr("Only “"));

    select(document.concert());
    inspect(*keyboard);
    inspect(*picture);
    EXPECT_THAT(notes(), testing::HasSubstr("replaces the pictures of all patches"));
    picture->setImageData("a page");

    select(patch);
    inspect(*keyboard);
    inspect(*picture);
    EXPECT_THAT(notes(), testing::HasSubstr("For a picture of its own, tick “Override Concert Setting”"));
}

// An empty second column must not hold the focus or send it back into the library. Both directions
// are tried, each starting from the outline.
TEST_F(InspectorsInWindow, tabLeavesTheLibraryWhileOnlyOneOfItsColumnsIsFilled)
{
    const auto& browser = *window().browserController().browser();
    for (const auto key : {Qt::Key_Tab, Qt::Key_Backtab}) {
        window().outlineController()->takeFocus();
        settle();
        // The tab is found by its title, as its position is not the subject here.
        for (int index = 0; index < pane().numberOfTabs(); ++index)
            if (pane().tabAtIndex(index)->title() == "Patch Library")
                pane().selectTabAtIndexPerformAction(index, true);
        settle();
        auto* column = browser.matrixInColumn(0);
        // These two conditions make the case: something in the first column and nothing in the
        // second.
        ASSERT_GT(column->model()->rowCount(), 0);
        ASSERT_EQ(browser.matrixInColumn(1)->model()->rowCount(), 0);
        column->setFocus();
        settle();
        ASSERT_TRUE(column->hasFocus()) << key;
        QTest::keyClick(column, key);
        settle();
        ASSERT_TRUE(QApplication::focusWidget());
        EXPECT_FALSE(pane().isAncestorOf(QApplication::focusWidget())) << key;
    }
}

// Undo may replace the field that was typed in. The second word goes to whatever has the focus
// then, and it must arrive in the text.
TEST_F(InspectorsInWindow, typingGoesOnAfterUndo)
{
    const auto text = addControl<WsPTextPlugin>({80, 50, 30, 20});
    for (const auto mode : {Layout, Edit}) {
        setMode(mode);
        inspect(*text);
        auto* field = pane().findChild<WsMonoFontTextView*>();
        ASSERT_TRUE(field);
        field->setFocus();
        QTest::keyClicks(field, "One");
        // Closes the typing as one step, so that undo removes the whole of "One" and "Two" stands
        // alone afterwards.
        endAction();
        QTest::keySequence(field, QKeySequence::Undo);
        settle();
        ASSERT_TRUE(QApplication::focusWidget());
        QTest::keyClicks(QApplication::focusWidget(), "Two");
        EXPECT_EQ(text->text().string(), "Two");
        endAction();
        // Empties the text again for the round in the other mode.
        document.undoManager()->undo();
    }
}

// If undo selects a control while another pane keeps the keys, the next Delete would hit a patch.
// So the focus has to go with the selection.
TEST_F(InspectorsInWindow, theKeysAreForTheControlThatUndoHasSelectedAndNotForAnotherPane)
{
    const auto numPatches = document.concert()->patchCount();
    // Gives the focus to another pane, undoes, and presses Delete where the focus is then. The
    // number of patches shows whether the key went to the outline.
    const auto undoFrom = [&](WsInspectorOwner* pane) {
        endAction();
        window().focusController().setCurrentController(pane);
        settle();
        undo.undo();
        settle();
        EXPECT_EQ(window().focusController().currentController(), &workspace());
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Delete);
        settle();
    };
    // A change of the knob itself, as the first thing to undo.
    knob->pluginModel()->setOverrideParent(true);
    undoFrom(window().outlineController());
    EXPECT_TRUE(knob->isSelectedPlugin());
    EXPECT_EQ(document.concert()->patchCount(), numPatches);

    clickOnStage();
    endAction();
    map(*knob, {kPnVolume}, patch);
    undoFrom(window().outlineController());
    EXPECT_EQ(document.concert()->patchCount(), numPatches);

    // From the mixer it is different: the focus stays there after undo, and so the control must
    // not look selected.
    map(*knob, {kPnVolume}, patch);
    endAction();
    window().focusController().setCurrentController(window().mixerViewController());
    undo.undo();
    settle();
    EXPECT_EQ(window().focusController().currentController(), window().mixerViewController());
    EXPECT_FALSE(knob->isSelectedPlugin()) << "the keys are for the strips";

    // In Layout mode the key does delete, which proves that it arrives at the control and not in
    // the palette.
    setMode(Layout);
    keyboard->setStartKey(48);
    undoFrom(window().paletteController());
    EXPECT_FALSE(keyboard->isInWorkspace());
}

// Controls that overlap block the way to Edit mode. Choosing to see them leaves the window in
// Layout mode with both selected, so that they can be aligned straight away.
TEST_F(InspectorsInWindow, overlappingControlsThatAreShownCanBeArrangedAtOnce)
{
    setMode(Layout);
    addMixerControl(stage(), "Round Knob", knob->unitRect());
    // The focus starts in the palette, so the selection on the stage has to be established by the
    // command itself.
    window().focusController().setCurrentController(window().paletteController());
    // Answers the alert that the change of mode brings up by choosing this button.
    const AlertAnswer answer("Show overlapping objects");
    window().setWindowMode(Edit);
    settle();
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(window().windowMode(), Layout);
    EXPECT_EQ(pane().findChild<QLabel*>()->text(), "2 Screen Controls");
    const auto* align = window().window()->findChild<WsLayoutToolbarView*>()->findChild<QAbstractButton*>();
    EXPECT_TRUE(align->isEnabled());
}

// Undo of something done in Edit mode, and adding nodes, both need Edit mode. They get there
// without asking about the overlap, which is why no alert may have been shown.
TEST_F(InspectorsInWindow, whatIsDoneInEditModeGetsThereAlsoFromALayoutWithOverlappingControls)
{
    addMixerControl(stage(), "Round Knob", knob->unitRect());
    endAction();
    knob->pluginModel()->setOverrideParent(true);
    const AlertAnswer answer("Show overlapping objects");
    setMode(Layout);
    undo.undo();
    EXPECT_EQ(window().windowMode(), Edit);
    EXPECT_EQ(document.currentNode(), patch);
    setMode(Layout);
    // An empty list is enough, as the mode changes before any node is looked at.
    document.nodesWillBeAdded({});
    EXPECT_EQ(window().windowMode(), Edit);
    EXPECT_EQ(answer.messages(), QStringList());
}

// Goes through the life of the tabs: added up to the limit, dragged with an empty one among them,
// closed, and brought back by undo.
TEST_F(InspectorsInWindow, eachMappingHasATabThatIsAddedDraggedAndClosed)
{
    map(*knob, {kPnVolume, kPnPan}, patch);
    inspect(*knob);
    EXPECT_EQ(tabs(), "[Attributes], Mappings, Volume, Pan");
    pane().selectTabAtIndexPerformAction(2, true);
    EXPECT_EQ(inspector().currentMappingIndex(), 0);

    header().segment(1).click();
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, Pan, [Unmapped]");
    EXPECT_EQ(inspector().currentMappingIndex(), 2);
    header().segment(1).click();
    // Attributes, Mappings and three slots; the second click adds nothing.
    EXPECT_EQ(pane().numberOfTabs(), 5) << "no more than the preferences allow";
    endAction();

    Mouse mouse {pane()};
    // Tabs are 100 wide and start at 2, so the middle of tab 2 is at x = 252.
    const auto middle = [&](int index) { return QPoint(2 + 100 * index + 50, 9); };
    mouse.press(middle(2));
    // Ten moves of 22 pixels go 220 to the right, past the middle of tab 4, which is 200 away.
    for (int step = 1; step <= 10; ++step)
        mouse.move(middle(2) + QPoint(step * 22, 0));
    mouse.release(middle(4));
    EXPECT_EQ(tabs(), "Attributes, Mappings, Pan, [Unmapped], Volume");
    // The empty tab remains the selected one and has moved from index 2 to 1.
    EXPECT_EQ(inspector().currentMappingIndex(), 1);
    EXPECT_EQ(mapped(patch), "Pan, Volume");
    endAction();
    undo.undo();
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, [Pan], Unmapped") << "the drag was one step";

    // Closes the empty tab, which leaves the two real mappings.
    pane().performCloseTabAtIndex(4);
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, [Pan]");
    endAction();
    pane().performCloseTabAtIndex(2);
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Pan]");
    // The last mapping tab can be neither closed nor moved.
    EXPECT_FALSE(pane().tabAtIndex(2)->closable() || pane().tabAtIndex(2)->draggable());
    endAction();
    undo.undo();
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Volume], Pan");
}

// The indexes that a drag remembers belong to the patch where it began. Applied to the next patch,
// they would reorder mappings that the user has not touched.
TEST_F(InspectorsInWindow, aTabThatIsDraggedWhileThePatchChangesMovesNoMappingOfTheNextPatch)
{
    const auto next = addPatch("Next");
    map(*knob, {kPnVolume, kPnPan}, patch);
    map(*knob, {kPnVolume, kPnPan}, next);
    inspect(*knob);

    Mouse mouse {pane()};
    // The middle of tab 2, the first mapping.
    const QPoint first(2 + 250, 9);
    mouse.press(first);
    mouse.move(first + QPoint(20, 0));
    // The patch changes while the button is down and the drag has just begun.
    select(next);
    settle();
    // Goes on to 200 pixels, which would be enough to pass the next tab.
    for (int step = 2; step <= 10; ++step)
        mouse.move(first + QPoint(step * 20, 0));
    mouse.release(first + QPoint(200, 0));
    EXPECT_EQ(mapped(next), "Volume, Pan");
    EXPECT_EQ(mapped(patch), "Volume, Pan");
}

// What is typed is still uncommitted when the user clicks another tab. It has to be stored in the
// mapping it was typed for, before the slot changes or disappears.
TEST_F(InspectorsInWindow, aRangeThatIsTypedBelongsToItsMappingWhenAnotherTabIsClickedOrClosed)
{
    map(*knob, {kPnVolume, kPnPan}, patch);
    inspect(*knob);
    const auto highest = [&](int slot) {
        return patch->mappingForPluginIdentityAtIndex(knob->identity(), slot)->parameterMapping()->rangeHigh();
    };
    // Types without Return, so that the click on a tab is what commits the value.
    const auto typeForPan = [&](const char* range) {
        pane().selectTabAtIndexPerformAction(3, true);
        settle();
        for (auto* field : pane().findChildren<MappingValueField*>()) {
            // Fields of other tabs or with other labels are passed over; the accessible name tells
            // them apart.
            if (!field->isVisible() || field->accessibleName() != "Range Max:")
                continue;
            field->setFocus();
            field->selectAll();
            QTest::keyClicks(field, range);
        }
    };
    const auto volume = highest(0);
    const auto pan = highest(1);
    typeForPan("20");
    // The middle of the first mapping's tab, which selects it.
    Mouse {pane()}.click({2 + 250, 9});
    EXPECT_EQ(pane().selectedTabIndex(), 2);
    EXPECT_EQ(highest(0), volume);
    const auto typed = highest(1);
    EXPECT_NE(typed, pan);

    typeForPan("30");
    // Ten pixels into the same tab is its close button, so volume is removed and pan moves to the
    // first slot.
    Mouse {pane()}.click({2 + 210, 9});
    EXPECT_EQ(mapped(patch), "Pan");
    endAction();
    undo.undo();
    EXPECT_EQ(mapped(patch), "Volume, Pan");
    // The stored number may differ from the typed one by a fixed amount, so the test compares the
    // two entries: 30 is 10 more than 20.
    EXPECT_EQ(highest(1), typed + 10) << "undoing the close leaves what was typed before";
}

// When the window becomes active again, Qt cannot return the focus to a widget that is gone. The
// workspace must still count as the current pane, or the inspector would change to another
// subject.
TEST_F(InspectorsInWindow, theInspectorStaysWhenTheGraphPanelIsLeftAndTheListWithTheKeysIsGone)
{
    map(*knob, {kPnPan}, patch);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    // An extra list in the pane takes the focus, to be deleted while the other window is active.
    auto* list = new QListView(&pane());
    list->show();
    list->setFocus();
    inspector().openGraphPanel();
    ASSERT_TRUE(becomesActive(*WsGraphPanelController::graph().window()));
    delete list;
    window().window()->activateWindow();
    ASSERT_TRUE(becomesActive(*window().window()));
    EXPECT_EQ(window().focusController().currentController(), &workspace());
}

// The panel is a window of its own and keeps the pressed button when the patch changes. Neither
// the release nor later moves may write to the mapping that it shows by then.
TEST_F(InspectorsInWindow, aMouseButtonThatIsHeldInTheGraphPanelHasNoEffectOnTheNextPatch)
{
    const auto next = addPatch("Next");
    map(*knob, {kPnPan}, patch);
    map(*knob, {kPnPan}, next);
    const auto mappingIn = [&](const std::shared_ptr<WsPatch>& node) {
        return node->parameterMappingsForPluginIdentity(knob->identity()).front()->parameterMapping();
    };
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    inspector().openGraphPanel();
    auto& graph = WsGraphPanelController::graph();
    ASSERT_TRUE(becomesActive(*graph.window()));

    Mouse point {graph};
    // Pressed in one patch and released in the next, whose graph must stay empty.
    point.press({100, 150});
    select(next);
    settle();
    point.release({100, 150});
    EXPECT_EQ(mappingIn(next)->scalingGraph(), TransformGraph());

    select(patch);
    settle();
    // The same for a number field of the panel, found by its accessible name.
    for (auto* field : graph.window()->findChildren<Scrubber*>()) {
        if (field->accessibleName() != "Highest Output")
            continue;
        Mouse mouse {*field};
        mouse.press({20, 10});
        // 20 pixels down, which lowers the value in the patch where the drag began.
        mouse.move({20, 30});
        const int dragged = mappingIn(patch)->rangeHigh();
        EXPECT_LT(dragged, mappingIn(next)->rangeHigh());
        select(next);
        settle();
        // The drag goes on after the change of patch: the next one keeps its full range, and the
        // earlier one the value reached before.
        mouse.move({20, 50});
        mouse.release({20, 50});
        EXPECT_EQ(mappingIn(next)->rangeHigh(), mappingIn(next)->maxLongValue());
        EXPECT_EQ(mappingIn(patch)->rangeHigh(), dragged);
    }
    // The panel is a shared instance and would otherwise stay open for the next test.
    WsGraphPanelController::sharedInstance().closeGraphPanel();
}

// Undo in the middle of a drag restores the order, but the drag still holds its old index. It has
// to end there, or the next move would shift the mappings again.
TEST_F(InspectorsInWindow, aTabThatIsDraggedDuringAnUndoMovesNoMappingAfterwards)
{
    map(*knob, {kPnVolume, kPnPan, kPnMute}, patch);
    inspect(*knob);
    endAction();
    const auto before = tabs();

    Mouse mouse {pane()};
    const QPoint first(2 + 250, 9);
    mouse.press(first);
    mouse.move(first + QPoint(20, 0));
    mouse.move(first + QPoint(90, 0));
    // Makes sure that the drag has already changed the order when undo comes.
    ASSERT_EQ(mapped(patch), "Pan, Volume, Mute");
    undo.undo();
    settle();
    for (int x = 100; x <= 200; x += 20)
        mouse.move(first + QPoint(x, 0));
    mouse.release(first + QPoint(200, 0));
    settle();
    EXPECT_EQ(mapped(patch), "Volume, Pan, Mute");
    EXPECT_EQ(tabs(), before);
}

// A parameter that is put into a further slot gets a graph made from where both targets stand. The
// graph belongs to the same step as the mapping, so redo has to bring back the same one.
TEST_F(InspectorsInWindow, aFurtherTargetFollowsTheFirstOneFromWhereBothStand)
{
    addTabBesideVolume();
    patch->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, kPnPan), 1, knob->identity());
    endAction();
    const auto pan = inspector().parameterMappingAtIndex(1);
    ASSERT_TRUE(pan);
    EXPECT_FALSE(pan->storedGraph().isEmpty());
    EXPECT_EQ(undo.undoActionName(), "Map Parameter");
    undo.undo();
    EXPECT_EQ(mapped(patch), "Volume");
    undo.redo();
    EXPECT_EQ(inspector().parameterMappingAtIndex(1)->storedGraph(), pan->storedGraph());
}

// The graph of a further target makes sense only beside the first. When that is removed, the graph
// goes too, and an empty one means the whole range. Undo and redo have to carry the mapping and
// the graph together.
TEST_F(InspectorsInWindow, aTargetCoversItsWholeRangeWhenTheOneThatItFollowedIsRemoved)
{
    addTabBesideVolume();
    map(*knob, {kPnVolume, kPnPan}, patch);
    ASSERT_EQ(tabs(), "Attributes, Mappings, Volume, [Pan]");
    const auto graph = inspector().parameterMappingAtIndex(1)->storedGraph();
    ASSERT_FALSE(graph.isEmpty());
    pane().performCloseTabAtIndex(2);
    endAction();
    EXPECT_EQ(mapped(patch), "Pan");
    EXPECT_TRUE(inspector().parameterMappingAtIndex(0)->storedGraph().isEmpty());
    EXPECT_EQ(undo.undoActionName(), "Remove Mapping");
    undo.undo();
    EXPECT_EQ(mapped(patch), "Volume, Pan");
    EXPECT_EQ(inspector().parameterMappingAtIndex(1)->storedGraph(), graph);
    undo.redo();
    EXPECT_TRUE(inspector().parameterMappingAtIndex(0)->storedGraph().isEmpty());
    // Undoes once more, since the rest of the test needs both targets.
    undo.undo();
    EXPECT_EQ(inspector().parameterMappingAtIndex(1)->storedGraph(), graph);

    pane().selectTabAtIndexPerformAction(3, true);
    // Choosing another relation and undoing it must leave the graph recognisable as a derived one,
    // so that it is still dropped when volume is closed.
    inspector().setRelationType(int(MappingRelation::Meeting));
    endAction();
    ASSERT_NE(inspector().parameterMappingAtIndex(1)->storedGraph(), graph);
    undo.undo();
    ASSERT_EQ(inspector().parameterMappingAtIndex(1)->storedGraph(), graph);
    pane().performCloseTabAtIndex(2);
    endAction();
    EXPECT_TRUE(inspector().parameterMappingAtIndex(0)->storedGraph().isEmpty());
}

// Changing places keeps the graphs, because two targets still move together. Pan loses its graph
// when volume is removed and it is left alone, even though it was pan that stood in front.
TEST_F(InspectorsInWindow, aTargetCoversItsWholeRangeWhenItIsDraggedToTheFrontAndLeftAlone)
{
    addTabBesideVolume();
    map(*knob, {kPnVolume, kPnPan}, patch);
    endAction();
    const auto graph = inspector().parameterMappingAtIndex(1)->storedGraph();
    ASSERT_FALSE(graph.isEmpty());
    inspector().moveMappingAtIndexToIndex(1, 0);
    endAction();
    EXPECT_EQ(inspector().parameterMappingAtIndex(0)->storedGraph(), graph) << "both move as before";
    // Volume is at index 1 since the move.
    inspector().removeMappingAtIndex(1);
    endAction();
    EXPECT_EQ(mapped(patch), "Pan");
    EXPECT_TRUE(inspector().parameterMappingAtIndex(0)->storedGraph().isEmpty());
    undo.undo();
    EXPECT_EQ(mapped(patch), "Pan, Volume");
    EXPECT_EQ(inspector().parameterMappingAtIndex(0)->storedGraph(), graph);
    undo.redo();
    EXPECT_TRUE(inspector().parameterMappingAtIndex(0)->storedGraph().isEmpty());
}

// A relation is measured from the first target, so the field for it is offered in the second slot
// but not in the first. Moving the tab must rebuild the fields, not just the order.
TEST_F(InspectorsInWindow, theFirstTargetHasNoRelationAlsoAfterItsTabWasDraggedThere)
{
    map(*knob, {kPnVolume, kPnPan}, patch);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(3, true);
    const auto relation = testing::Contains("Keep Distance");
    ASSERT_THAT(openFields(), relation);
    // Calls what the pane calls after a drag, from index 3 to 2, that is from the second slot to
    // the first.
    workspace().tabWasDraggedFromIndexToIndex(*pane().tabAtIndex(3), 3, 2);
    EXPECT_THAT(openFields(), testing::Not(relation));
    EXPECT_EQ(mapped(patch), "Pan, Volume");
}

// The commands go round the ends: the previous tab of the first is the last, and the next of the
// last is the first. Removing is refused for Attributes and for a single mapping.
TEST_F(InspectorsInWindow, commandsWorkTheTabs)
{
    // Sends a command only if it is valid at the moment and tells whether it was, so the
    // conditions below test both at once.
    const auto send = [this](const char* command) {
        QAction item;
        const bool isEnabled = window().validate(command, item);
        EXPECT_TRUE(!isEnabled || Commands::send(command, &item)) << command;
        return isEnabled;
    };
    EXPECT_FALSE(send("createTab") || send("removeTab") || send("selectNextTab"));
    map(*knob, {kPnVolume}, patch);
    inspect(*knob);
    EXPECT_TRUE(send("selectPreviousTab"));
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Volume]");
    EXPECT_FALSE(send("removeTab")) << "a single mapping stays";
    EXPECT_TRUE(send("createTab"));
    EXPECT_TRUE(send("selectNextTab"));
    EXPECT_EQ(tabs(), "[Attributes], Mappings, Volume, Unmapped");
    EXPECT_FALSE(send("removeTab"));
    // Two steps lead past Mappings to Volume, which is then removed.
    EXPECT_TRUE(send("selectNextTab") && send("selectNextTab") && send("removeTab"));
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Unmapped]");
    // With several patches selected there is no single list of mappings, so the button for adding
    // a tab goes as well.
    document.setPatchlistHasMultipleSelection(true);
    EXPECT_FALSE(send("createTab")) << "no mapping is shown";
    EXPECT_EQ(header().segmentCount(), 1);
}

// While the concert's mapping is in force the patch can change nothing about the knob, whatever
// labels and colours it has of its own. The one thing left open is the box that overrides the
// concert, and learning is refused.
TEST_F(InspectorsInWindow, anInheritedMappingCanOnlyBeOverridden)
{
    knob->setCustomLabel("Tone");
    knob->setOverrideLabelColor(true);
    knob->setOverrideObjectColor(true);
    manager.hardwareSetup()->setPluginIdentityForController(
        knob->identity(), WsController(Port::all(), 1, 7, WsController::Absolute));
    const auto reverb = add(WsChannelType::Instrument, document.concert());
    document.concert()->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(reverb, kPnPan), 0, knob->identity());
    // The concert maps the knob to a strip of its own, which the patch inherits.
    inspect(*knob);
    EXPECT_EQ(tabs(), "[Attributes]");
    EXPECT_EQ(openFields(), QStringList("Override Concert Mapping")) << "what the patch has stored does not count";
    learning().setLearnModeEnabled(true);
    EXPECT_FALSE(learning().learnModeEnabled());
    // The box is the only one open, and ticking it brings the mapping tabs.
    pane().findChild<QCheckBox*>()->click();
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Existing Parent Mapping]");
}

// A command works in the patch that maps it, which is easily mistaken for everywhere. The note
// appears only where that matters: when there is another patch and the target does not itself
// belong to the one shown.
TEST_F(InspectorsInWindow, tellsInWhichPatchesAMappingWorks)
{
    // Picks the notes by the phrases they contain, so that other labels on show do not count.
    const auto told = [this] {
        settle();
        QStringList notes;
        for (const auto* label : pane().findChildren<QLabel*>())
            if (label->isVisible() && (label->text().contains(" only. ") || label->text().contains("in all patches")))
                notes.append(label->text());
        return notes.join(' ').toStdString();
    };
    const auto mapToAction = [this](const std::shared_ptr<WsAbstractNode>& node) {
        node->setMappingAtIndexForPluginIdentity(WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
                                                     int32_t(WsAction::NextPatch), {}, &document),
            0, knob->identity());
    };
    patch->setName("Organ");
    inspect(*knob);
    EXPECT_EQ(told(), "") << "there is no other patch";
    document.concert()->addPatch(make<WsPatch>(&document));
    mapToAction(patch);
    // Selecting the keyboard and then the knob rebuilds the inspector with the second patch and
    // the new mapping in mind.
    inspect(*keyboard);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    EXPECT_THAT(told(), testing::StartsWith("Works in “Organ” only. For all patches, first click"));
    map(*knob, {kPnVolume}, patch);
    EXPECT_EQ(told(), "") << "the channel strip belongs to the patch, too";
    // The patch has to be free of its own mapping for the concert's to show through.
    patch->removeVirtualMappingAtIndexForPluginIdentity(0, knob->identity());
    mapToAction(document.concert());
    inspect(*keyboard);
    inspect(*knob);
    EXPECT_THAT(told(), testing::StartsWith("It is mapped to “Action: Next Patch” in all patches."));
    select(document.concert());
    inspect(*knob);
    EXPECT_EQ(told(), "");
    // Seen from the concert, the note now names the patch that uses the control for something
    // else.
    map(*knob, {kPnVolume}, patch);
    inspect(*keyboard);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    EXPECT_THAT(told(), testing::StartsWith("“Organ” uses this control for “"));
}

// The hint about starting a song is meant for the action that can start playing, so it must be
// missing for Stop.
TEST_F(InspectorsInWindow, aButtonForTheTransportTellsWhatStartsASong)
{
    for (const auto action : {WsAction::PlayStop, WsAction::Stop}) {
        patch->setMappingAtIndexForPluginIdentity(
            WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(action), {}, &document), 0,
            knob->identity());
        inspect(*keyboard);
        inspect(*knob);
        pane().selectTabAtIndexPerformAction(2, true);
        settle();
        const auto labels = pane().findChildren<QLabel*>();
        EXPECT_EQ(std::ranges::any_of(labels,
                      [](const auto* label) { return label->isVisible() && label->text().contains("For a song"); }),
            action == WsAction::PlayStop);
    }
}

// Follows one round of learning from the click to Escape. Escape has several uses: it closes a
// menu first, then clears a text that is being typed, and ends learning only when neither is
// there. Ending it this way takes back what was learned, but not if the user has done something
// else since.
TEST_F(InspectorsInWindow, aTouchedParameterIsLearnedAndEscapeTakesItBack)
{
    inspect(*knob);
    auto* button = pane().findChild<WsLearnButton*>();
    ASSERT_TRUE(button);
    Mouse {*button}.click(button->rect().center());
    ASSERT_TRUE(learning().learnModeEnabled());
    // A click in another pane would normally change the inspector's subject. While learning it
    // must not, or a fader could not be reached.
    Mouse {*window().mixerViewController()->view()}.click({5, 5});
    settle();
    EXPECT_TRUE(learning().learnModeEnabled()) << "the parameter is in the mixer";

    touch(piano, kPnPan);
    EXPECT_EQ(mapped(patch), "Pan");
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Pan]");
    EXPECT_TRUE(pane().findChild<WsLearnButton*>()->learning());
    // The key is requested globally while learning is on, and released again at the end.
    EXPECT_EQ(NeededKeys::all().count(KeyCode::Escape), 1) << "the pointer may be on a plug-in's own window";
    QComboBox choice(window().window());
    choice.addItem("Off");
    choice.show();
    choice.showPopup();
    settle();
    ASSERT_TRUE(QApplication::activePopupWidget());
    // Sent to the window and not to the menu, so the test covers how the key finds its receiver.
    QTest::keyClick(window().window()->windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(QApplication::activePopupWidget());
    EXPECT_TRUE(learning().learnModeEnabled()) << "Escape has closed a menu";
    EXPECT_EQ(mapped(patch), "Pan");
    TextField name(window().window());
    name.show();
    name.setFocus();
    QTest::keyClicks(&name, "Or");
    QTest::keyClick(window().window()->windowHandle(), Qt::Key_Escape);
    EXPECT_EQ(name.text(), "");
    EXPECT_TRUE(learning().learnModeEnabled()) << "Escape has discarded what was typed";
    QTest::keyClick(window().window()->windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(learning().learnModeEnabled());
    EXPECT_EQ(NeededKeys::all().count(KeyCode::Escape), 0);
    EXPECT_EQ(mapped(patch), "");
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Unmapped]");

    // The same touch as before has no effect any more.
    touch(piano, kPnPan);
    EXPECT_EQ(mapped(patch), "") << "learning has ended";
    learning().setLearnModeEnabled(true);
    patch->setTempo(100);  // in one step with what is learned, as when a fader is dragged
    NotificationCenter::defaultCenter().post(WsCorvinaEngine::parameterTouchedNotification, document.corvinaEngine(),
        {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, kPnPan)});
    EXPECT_EQ(mapped(patch), "Pan");
    endAction();
    // The tempo and the mapping share a step, and the mapping has to go nevertheless.
    learning().abortLearnMode();
    EXPECT_EQ(mapped(patch), "");

    learning().setLearnModeEnabled(true);
    touch(piano, kPnPan);
    // A step of its own after the learning; taking back the newest step now would undo the name
    // instead.
    patch->setName("Organ");
    endAction();
    learning().abortLearnMode();
    EXPECT_EQ(mapped(patch), "Pan") << "the newest step is another one";
    EXPECT_EQ(patch->name(), "Organ");
}

// A command of the window counts as the touched thing while learning. It replaces Pan in the open
// second slot and leaves Volume alone.
TEST_F(InspectorsInWindow, aCommandIsLearnedInTheOpenMapping)
{
    map(*knob, {kPnVolume, kPnPan}, patch);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(3, true);
    learning().setLearnModeEnabled(true);
    window().resetMIDI();
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, [Panic]");
    learning().setLearnModeEnabled(false);
}

// Learning started from Attributes opens the first mapping by itself, and the touched parameter
// replaces Volume there. The pad has another kind of inspector than a knob may have, so both are
// tried.
TEST_F(InspectorsInWindow, learningOpensTheMappingOfAnyControl)
{
    for (const MixerControl& control : {knob, addMixerControl(stage(), "Drum Pad", {80, 50, 12, 17})}) {
        map(*control, {kPnVolume}, patch);
        inspect(*control);
        pane().selectTabAtIndexPerformAction(0, true);
        EXPECT_EQ(tabs(), "[Attributes], Mappings, Volume");
        learning().toggleGlobalLearnMode();
        touch(piano, kPnPan);
        EXPECT_EQ(tabs(), "Attributes, Mappings, [Pan]");
        learning().setLearnModeEnabled(false);
    }
}

// The touched parameter is already in another slot. Learning it again would double it or reset the
// graph of that slot, so the open slot keeps Mute.
TEST_F(InspectorsInWindow, learningLeavesAnotherTargetAloneWhoseParameterIsTouched)
{
    map(*knob, {kPnVolume, kPnPan, kPnMute}, patch);
    inspect(*knob);
    // An uncommon graph, so that any rebuilding of the mapping would show.
    const TransformGraph graph {{0, 0.5}, {1, 0.6}};
    inspector().parameterMappingAtIndex(1)->setScalingGraph(graph);
    pane().selectTabAtIndexPerformAction(4, true);
    learning().setLearnModeEnabled(true);
    touch(piano, kPnPan);
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, Pan, [Mute]");
    EXPECT_EQ(inspector().parameterMappingAtIndex(1)->storedGraph(), graph);
    // The library beside the tabs goes on showing the target of the open slot.
    EXPECT_EQ(selectionIn(*window().browserController().browser()), piano->name() + " (1)/Mute");
    learning().setLearnModeEnabled(false);
}

// The strip is shared through an alias, and each patch has its own level for it. Moving the fader
// in order to teach the knob must change the level of the song alone and leave the first patch at
// 80, also after everything has been undone and redone.
TEST_F(InspectorsInWindow, aLevelThatIsMovedToTeachAControlStaysInThePatchesThatShareTheStrip)
{
    const auto song = make<WsPatch>(&document);
    document.concert()->addPatch(song);
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    song->addChannelInteractively(alias, false);
    // The level is in the upper 8 bits of the number, hence the shift by 24 here and back again
    // below.
    piano->setLongVolume(80 << 24);
    EngineOnThisThread played(document);
    played.changeTo(song);
    select(song);
    inspect(*knob);
    // Leaves nothing to undo but what the learning does, as the loop below undoes all there is.
    undo.removeAllActions();
    learning().setLearnModeEnabled(true);
    for (const int level : {30, 40}) {
        alias->setLongVolume(level << 24);
        touch(alias, kPnVolume);
        played.rebuild();
    }
    learning().setLearnModeEnabled(false);
    // Changes the engine to the node first, because the strip holds the level of the patch that is
    // played.
    const auto levelIn = [&](const std::shared_ptr<WsAbstractNode>& node) {
        played.changeTo(node);
        return piano->longVolume() >> 24;
    };
    EXPECT_EQ(levelIn(patch), 80);
    EXPECT_EQ(levelIn(song), 40);

    while (undo.canUndo())
        undo.undo();
    played.rebuild();
    while (undo.canRedo())
        undo.redo();
    played.rebuild();
    EXPECT_EQ(mapped(song), "Volume");
    EXPECT_EQ(levelIn(patch), 80);
    EXPECT_EQ(levelIn(song), 40);
}

// Learning belongs to one slot. Once that is closed, a parameter that is touched afterwards must
// not end up in the tab that took its place.
TEST_F(InspectorsInWindow, learningEndsWhenItsTabIsClosed)
{
    map(*knob, {kPnVolume, kPnPan}, patch);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(3, true);
    learning().setLearnModeEnabled(true);
    pane().performCloseTabAtIndex(3);
    EXPECT_FALSE(learning().learnModeEnabled());
    touch(piano, kPnExpression);
    EXPECT_EQ(mapped(patch), "Volume");
}

// Undo can remove the learning slot just as a click can. The tab is a step of its own here, made
// before learning began.
TEST_F(InspectorsInWindow, learningEndsWhenItsTabIsUndone)
{
    map(*knob, {kPnVolume}, patch);
    inspect(*knob);
    endAction();
    header().segment(1).click();
    endAction();
    learning().setLearnModeEnabled(true);
    undo.undo();
    EXPECT_FALSE(learning().learnModeEnabled());
    touch(piano, kPnExpression);
    EXPECT_EQ(mapped(patch), "Volume");
}

// The learning slot is known by its position. When undo brings Volume back in front, index 1 is no
// longer Mute but Pan, so going on would overwrite the wrong target.
TEST_F(InspectorsInWindow, learningEndsWhenUndoBringsBackATabBeforeIt)
{
    map(*knob, {kPnVolume, kPnPan, kPnMute}, patch);
    inspect(*knob);
    endAction();
    pane().performCloseTabAtIndex(2);
    endAction();
    // After the close this is Mute, the second of the two that are left.
    pane().selectTabAtIndexPerformAction(3, true);
    learning().setLearnModeEnabled(true);
    touch(piano, kPnSolo);
    // Takes back Solo, learned in place of Mute. The slots keep their positions, so learning may
    // go on.
    undo.undo();
    EXPECT_TRUE(learning().learnModeEnabled()) << "only what was learned is undone";
    undo.undo();
    EXPECT_EQ(tabs(), "Attributes, Mappings, Volume, [Pan], Mute");
    EXPECT_FALSE(learning().learnModeEnabled());
}

// Changing the selection in Layout mode hands learning on to the control that is selected next,
// also between two kinds of controller that learn in different ways.
TEST_F(InspectorsInWindow, aKeyboardThatIsSelectedWhileAKnobLearnsGoesOnLearning)
{
    const auto keyboard = addKeyboard();
    setMode(WsWindowMode::Layout);
    inspect(*knob);
    learning().setLearnModeEnabled(true);
    ASSERT_TRUE(learning().learnModeEnabled());
    inspect(*keyboard);
    EXPECT_TRUE(learning().learnModeEnabled());
    EXPECT_TRUE(dynamic_cast<WsPMIDIChannelController&>(*keyboard->controller()).isLearning());
    inspect(*knob);
    EXPECT_TRUE(learning().learnModeEnabled());
    learning().setLearnModeEnabled(false);
}

// Learning stays on after the first success, so later messages could replace what was learned. A
// key played on must not displace a pedal, while a pedal may displace a key, as keys are often
// touched by accident.
TEST_F(InspectorsInWindow, aPedalStaysLearnedWhileTheUserPlaysOn)
{
    setMode(Layout);
    inspect(*knob);
    learning().setLearnModeEnabled(true);
    // Gives the number of the learned controller, or -1 if nothing is assigned.
    const auto receive = [&](uint8_t status, uint8_t first, uint8_t second) {
        const auto learned = learnedAfter(status, first, second);
        return learned ? learned->controllerID() : -1;
    };
    // 0x90 is a note on and 0xB0 a control change, both on the first MIDI channel.
    EXPECT_NE(receive(0x90, 60, 100), midi::Sustain);
    EXPECT_EQ(receive(0xB0, midi::Sustain, 127), midi::Sustain) << "a key that was touched first does not count";
    // This controller may carry the finer part of the next note's velocity, so a single one is no
    // sign of a control that was moved.
    EXPECT_EQ(receive(0xB0, midi::VelocityExtension, 50), midi::Sustain) << "it belongs to the next key";
    EXPECT_EQ(receive(0x90, 60, 100), midi::Sustain);
    // With the pedal undone, the next key is learned again like a first one.
    document.undoManager()->undo();
    const int32_t key = receive(0x90, 62, 100);
    EXPECT_TRUE(key != midi::Sustain && key != -1) << "the pedal was taken back";
    EXPECT_EQ(receive(0xB0, midi::Sustain, 127), midi::Sustain);
    // Off and on again begins a new round, in which the earlier pedal does not protect itself
    // against a key.
    learning().setLearnModeEnabled(false);
    learning().setLearnModeEnabled(true);
    EXPECT_NE(receive(0x90, 60, 100), midi::Sustain) << "Learn was clicked for it";
    learning().setLearnModeEnabled(false);
    learning().setLearnModeEnabled(true);
    for (const uint8_t status : {0x90, 0x80}) {
        // Sent ahead of each note, also before the note off, so the note has to be learned and not
        // this controller.
        receive(0xB0, midi::VelocityExtension, 50);
        EXPECT_LT(receive(status, 60, 100), 0) << "this keyboard sends the velocity in two messages";
    }
    EXPECT_EQ(receive(0xB0, midi::Sustain, 127), midi::Sustain);
    // Three values in a row without a note between them can only come from something that is being
    // moved. Then the number is an ordinary fader's, and the next key does not displace it.
    for (const uint8_t value : {50, 51, 52})
        receive(0xB0, midi::VelocityExtension, value);
    EXPECT_EQ(receive(0x90, 60, 100), midi::VelocityExtension) << "a fader that has this number";
    learning().setLearnModeEnabled(false);
}

// A drum module tells the place of a hit before its note.
TEST_F(InspectorsInWindow, aPadIsLearnedAlsoIfItSendsMoreThanItsNote)
{
    // Channel 10 is the status byte's lower half 9, as in 0x99 for a note on and 0xB9 for a
    // control change.
    UserSettings::standard().registerDefaults({{"DefaultMIDIDrumChannel", 10}});
    setMode(Layout);
    inspect(*knob);
    learning().setLearnModeEnabled(true);
    const auto receive = [&](uint8_t status, uint8_t first, uint8_t second) {
        return learnedAfter(status, first, second)->type();
    };
    // One position message before each hit, with a different value each time. The note is what
    // counts, although the controller changes from hit to hit.
    for (const uint8_t place : {64, 127, 20}) {
        receive(0xB9, 16, place);
        EXPECT_EQ(receive(0x99, 38, 100), WsController::Note) << int(place);
        receive(0x89, 38, 0);
    }
    // Several values without a note between them are a movement, so this is a pedal and the later
    // note does not replace it.
    for (const uint8_t height : {90, 60, 30})
        receive(0xB9, midi::Foot, height);
    EXPECT_EQ(receive(0x99, 38, 100), WsController::Absolute) << "the pedal of the hi-hat";
    // A single message at the full value 127 is taken for a switch.
    receive(0xB9, 80, 127);
    EXPECT_EQ(receive(0x99, 38, 100), WsController::ButtonSingle) << "a foot switch of the module";
    learning().setLearnModeEnabled(false);
}

// Moving a control sends the parameter again and again, sometimes with a step of its own and
// sometimes inside another. Aborting has to find all the steps that belong to the learning and
// stop at the first that does not.
TEST_F(InspectorsInWindow, escapeTakesBackAParameterThatWasMovedSeveralTimes)
{
    // Does not close a step beforehand, unlike touch(), so what is learned joins whatever is open.
    const auto touchPan = [&] {
        NotificationCenter::defaultCenter().post(WsCorvinaEngine::parameterTouchedNotification,
            document.corvinaEngine(), {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, kPnPan)});
        endAction();
    };
    const auto move = [&](float tempo) {  // in one step with what is learned, as when a fader is dragged
        patch->setTempo(tempo);
        touchPan();
    };
    map(*knob, {kPnVolume}, patch);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    learning().setLearnModeEnabled(true);
    // Each round touches the parameter twice, first together with a change of tempo and then
    // alone.
    for (const float tempo : {100.F, 110.F, 120.F}) {
        move(tempo);
        touchPan();
        settle();
    }
    EXPECT_EQ(mapped(patch), "Pan");
    learning().abortLearnMode();
    EXPECT_EQ(mapped(patch), "Volume");

    learning().setLearnModeEnabled(true);
    move(100);
    // A step that has nothing to do with learning, after which nothing may be taken back.
    patch->setName("Organ");
    endAction();
    settle();
    touchPan();  // without a step of its own, as in a plug-in's window
    learning().abortLearnMode();
    EXPECT_EQ(mapped(patch), "Pan") << "the user has changed something else since";
    EXPECT_EQ(patch->name(), "Organ");

    // The knob already has Pan, so this round teaches nothing new and aborting leaves the mapping
    // in place.
    learning().setLearnModeEnabled(true);
    move(110);
    learning().abortLearnMode();
    EXPECT_EQ(mapped(patch), "Pan") << "the control had it before";
}

// The inspector goes on showing the knob, but the user has clicked a strip. The key has to ask
// about the strip and must not remove the mapping or end the learning.
TEST_F(InspectorsInWindow, whileAControlLearnsTheDeleteKeyIsForTheStripThatWasClicked)
{
    map(*knob, {kPnVolume}, patch);
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    learning().setLearnModeEnabled(true);
    Mouse {*window().mixerViewController()->view()}.click({5, 5});
    settle();
    ASSERT_EQ(window().mixerViewController()->selectedChannels(), WsChannels {piano});
    {
        // Declines the deletion, so that the strip is still there for the checks below.
        const AlertAnswer answer("No");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Delete);
        EXPECT_EQ(answer.messages(), QStringList("Confirm Channel Delete"));
    }
    EXPECT_EQ(mapped(patch), "Volume");
    EXPECT_TRUE(learning().learnModeEnabled());
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Volume]");
    learning().setLearnModeEnabled(false);
    settle();
    // With learning over, the focus returns to the stage, where the inspected control is.
    EXPECT_TRUE(view().hasFocus()) << "the inspector still shows the control";
}

// A learned mapping belongs to one patch, so another patch or another concert ends the learning,
// whoever changed it. The exception is a command that changes the patch: that is the very thing to
// be learned.
TEST_F(InspectorsInWindow, aChangeOfThePatchOrConcertEndsLearning)
{
    const auto next = addPatch("Organ");
    const auto organ = add(WsChannelType::Instrument, next);
    inspect(*knob);
    learning().setLearnModeEnabled(true);
    select(next);
    settle();
    EXPECT_FALSE(learning().learnModeEnabled());
    touch(organ, kPnPan);
    EXPECT_EQ(mapped(next), "");

    learning().setLearnModeEnabled(true);
    // The engine changes the patch from its own thread. The document knows it at once, but
    // learning ends only when the main thread gets to it.
    std::thread([&] { document.corvinaEngine()->setCurrentNode(patch->engineNode()); }).join();
    ASSERT_EQ(document.currentNode(), patch);
    const AlertAnswer answer("OK");
    // Arrives in between and belongs to the new state of neither side, so it must not raise an
    // alert.
    NotificationCenter::defaultCenter().post(WsCorvinaEngine::parameterTouchedNotification, document.corvinaEngine(),
        {WsBaseplateParameterMapping::mappingWithChannelParameterIndex(organ, kPnPan)});
    EXPECT_EQ(answer.messages(), QStringList()) << "about a parameter of the patch that has just gone";
    // Runs the main thread's queue while waiting, as nothing else would do so here.
    EXPECT_TRUE(eventually([&] { return !learning().learnModeEnabled(); }, [&] { mainThread.run(); }));

    select(next);
    learning().setLearnModeEnabled(true);
    touch(organ, kPnPan);
    // Another concert comes to the front. Learning ends but keeps its result, so Escape finds
    // nothing to take back.
    NotificationCenter::defaultCenter().post(WsDocument::didResignMainNotification, &document);
    QTest::keyClick(window().window()->windowHandle(), Qt::Key_Escape);
    EXPECT_EQ(mapped(next), "Pan") << "the key was meant for the other concert";

    select(patch);
    learning().setLearnModeEnabled(true);
    QAction nextPatch;
    // The number tells the command which way to go: 1 is the next patch.
    nextPatch.setData(1);
    window().switchPatch(&nextPatch);
    EXPECT_EQ(document.currentNode(), next);
    EXPECT_TRUE(learning().learnModeEnabled()) << "the command itself was learned";
    // The mapping was stored in the patch that was left, and it is taken back there although
    // another one is selected.
    learning().abortLearnMode();
    EXPECT_EQ(mapped(patch), "");

    select(patch);
    map(*knob, {kPnVolume, kPnPan}, patch);
    inspect(*knob);
    // The learning slot is the second, which the next patch does not have.
    pane().selectTabAtIndexPerformAction(3, true);
    learning().setLearnModeEnabled(true);
    window().switchPatch(&nextPatch);
    EXPECT_TRUE(learning().learnModeEnabled()) << "also if the next patch has fewer tabs";
    learning().abortLearnMode();
}

// In Layout mode it is the hardware that is learned, not a parameter. The assignment belongs to
// the layout and not to a patch, so a change of patch does not end it.
TEST_F(InspectorsInWindow, aMovedHardwareControlIsLearnedInLayoutModeAndEscapeTakesItBack)
{
    const auto next = addPatch("Organ");
    setMode(Layout);
    inspect(*knob);
    const auto assigned = [&] { return manager.hardwareSetup()->uncheckedControllerForPluginIdentity(knob->identity()); };
    const auto before = assigned();
    // Acts as if controller 74 on channel 3 had been recognised, as a step of its own.
    const auto announce = [&](int32_t type) {
        endAction();
        NotificationCenter::defaultCenter().post(WsControllerEventManager::controllerLearnedNotification,
            document.controllerEventManager(), {WsController(Port::all(), 3, 74, type)});
        endAction();
    };
    learning().setLearnModeEnabled(true);
    document.corvinaEngine()->setCurrentNode(next->engineNode());
    settle();
    EXPECT_TRUE(document.controllerEventManager()->isLearnMode()) << "all patches share the assignment";
    // The same control is recognised twice, the second time with a better idea of its type. The
    // later type wins.
    announce(WsController::ButtonSingle);
    announce(WsController::Absolute);
    ASSERT_TRUE(assigned());
    EXPECT_EQ(assigned()->controllerID(), 74);
    EXPECT_EQ(assigned()->type(), WsController::Absolute);
    // The menu has four entries ahead of the controller numbers, so 74 is at 78.
    EXPECT_EQ(inspector().valueForKey("hardwareAssignNumber"), 4 + 74);
    learning().abortLearnMode();
    EXPECT_EQ(assigned(), before) << "all that was learned of one control";
    EXPECT_FALSE(document.controllerEventManager()->isLearnMode());
    // A message that was still on its way when learning ended must not assign anything.
    announce(WsController::Absolute);
    EXPECT_EQ(assigned(), before) << "it came late";
}

// The inspector is rebuilt when the assignment changes. Someone who moves through it by Tab must
// find the same field focused afterwards and not be thrown back to the stage.
TEST_F(InspectorsInWindow, whoWorksByKeysStaysInTheInspectorWhenItChanges)
{
    const auto press = [&](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(window().window()->windowHandle(), key, modifiers);
        settle();
        return QApplication::focusWidget();
    };
    setMode(Layout);
    inspect(*knob);
    press(Qt::Key_F6);
    // Ten rounds walk through the fields one by one, with a new controller number at each.
    for (int number = 70; number < 80; ++number) {  // as learned from the hardware, or chosen in the inspector
        const auto* field = press(Qt::Key_Tab);
        ASSERT_TRUE(pane().isAncestorOf(field));
        manager.createAssignmentForPluginIdentityAndControllerOutputController(
            knob->identity(), WsController(Port::all(), 3, number, WsController::Absolute));
        endAction();
        settle();
        EXPECT_EQ(QApplication::focusWidget(), field) << field->metaObject()->className();
    }

    setMode(Edit);
    inspect(*knob);
    press(Qt::Key_F6);
    // Ctrl and Page Down go to the next tab. As many presses as there are tabs lead once round,
    // with the focus inside the pane at each.
    for (int tab = 0; tab < pane().numberOfTabs(); ++tab)
        EXPECT_TRUE(pane().isAncestorOf(press(Qt::Key_PageDown, Qt::ControlModifier)))
            << pane().selectedTab()->title().toStdString();
    // With the focus on the stage, the same keys leave it there.
    clickOnStage();
    EXPECT_EQ(press(Qt::Key_PageDown, Qt::ControlModifier), &view());
}

// When the inspector has the focus, the mixer does not, yet the inspector shows a strip of the
// mixer. After a change of patch the strip of the new one has to be selected and the same tab stay
// open.
TEST_F(InspectorsInWindow, theStripOfTheNextPatchIsShownAlsoIfTheInspectorHadTheKeys)
{
    const auto next = addPatch("Next");
    // The first patch already has the piano, so the strip added here is its last one and the next
    // patch's only one.
    for (const auto& node : {patch, next})
        add(WsChannelType::Instrument, node)->setName("Strip of " + node->name());
    auto& mixer = *window().mixerViewController();
    for (const char* tab : {"Channel Strip Library", "Attributes", "MIDI Input"}) {
        SCOPED_TRACE(tab);
        select(patch);
        settle();
        mixer.view()->setFocus();
        mixer.setSelectedChannels({patch->channels().last()});
        settle();
        for (int index = 0; index < pane().numberOfTabs(); ++index)
            if (pane().tabAtIndex(index)->title() == tab)
                pane().selectTabAtIndexPerformAction(index, true);
        // F6 moves the focus from the mixer into the inspector.
        QTest::keyClick(window().window()->windowHandle(), Qt::Key_F6);
        settle();
        ASSERT_TRUE(pane().isAncestorOf(QApplication::focusWidget()));
        const auto before = tabs();
        select(next);
        settle();
        EXPECT_EQ(mixer.selectedChannels(), next->channels());
        EXPECT_EQ(tabs(), before);
    }
}

// Writing back the value just read must not make a step, or the user would later undo something
// that seems to do nothing. The state of the undo manager is compared, as it changes with each
// step.
TEST_F(InspectorsInWindow, choosingWhatIsChosenLeavesNoUndoStep)
{
    setMode(Layout);
    inspect(*knob);
    for (const auto* key : {"pluginType", "textOptionsPopup", "textAlignment"}) {
        const auto state = document.undoManager()->state();
        ASSERT_TRUE(inspector().setValueForKey(inspector().valueForKey(key), key));
        endAction();
        EXPECT_EQ(document.undoManager()->state(), state) << key;
    }
}

// A Mute has two values, of which the lower one is shown as dashes. The entry must stay enabled
// all the same, or there would be no way back after choosing the other.
TEST_F(InspectorsInWindow, theRangeOfAMuteCanBeChangedBack)
{
    map(*knob, {BaseplateParameter::Mute}, patch);
    inspect(*knob);
    Form form;
    // A form made for the test, bound to the same keys as the inspector: the chosen index and the
    // list of texts.
    const auto* menu = qobject_cast<QComboBox*>(form.popUp("Range Min:", "rangeLowIndex", "rangeArray").field());
    form.setObject(&inspector());
    ASSERT_EQ(menu->count(), 2);
    EXPECT_EQ(menu->itemText(0), "---");
    EXPECT_TRUE(menu->model()->index(0, 0).flags() & Qt::ItemIsEnabled);
}

// The script runs outside the inspector and tells its limits later. Until then there is no range
// to edit, and the inspector has to add the fields by itself when the answer arrives.
TEST_F(InspectorsInWindow, theRangeOfAScriptIsShownAsSoonAsTheScriptHasToldIt)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Steps.lua");
    QFile script(path);
    ASSERT_TRUE(script.open(QIODevice::WriteOnly));
    script.write("function minValue() return 0 end function maxValue() return 90 end");
    // Writes out the buffered text before the script is read.
    script.close();
    // Allows the script when the alert asks about it.
    const AlertAnswer answer("Run");
    ASSERT_TRUE(korvanScript::allowedScript(path, &document));
    // Passes on to the document what the engine has waiting for the main thread.
    const auto deliver = [&] { document.corvinaEngine()->mainThreadDeliverInDocument(&document); };
    deliver();
    patch->setMappingAtIndexForPluginIdentity(
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(WsAction::Script), path, &document),
        0, knob->identity());
    inspect(*knob);
    pane().selectTabAtIndexPerformAction(2, true);
    EXPECT_FALSE(openFields().contains("Range Max:"));
    deliver();
    EXPECT_TRUE(openFields().contains("Range Max:")) << openFields().join(", ").toStdString();
    // The permission is a user setting and would otherwise outlast the test.
    UserSettings::standard().remove("allowedScripts");
}

// Learning the same control in two rounds makes two steps. Aborting the second takes back its type
// and leaves the assignment of the first, although both have the same number.
TEST_F(InspectorsInWindow, aLearnedTypeOfTheSameHardwareControlIsTakenBackAlone)
{
    setMode(Layout);
    inspect(*knob);
    const auto learnType = [&](int32_t type) {
        learning().setLearnModeEnabled(true);
        endAction();
        NotificationCenter::defaultCenter().post(WsControllerEventManager::controllerLearnedNotification,
            document.controllerEventManager(), {WsController(Port::all(), 3, 74, type)});
        endAction();
    };
    const auto type = [&] {
        const auto assigned = manager.hardwareSetup()->uncheckedControllerForPluginIdentity(knob->identity());
        return assigned ? assigned->type() : WsController::Invalid;
    };
    // The first round is ended normally and not aborted, so its result is kept.
    learnType(WsController::Absolute);
    learning().setLearnModeEnabled(false);
    learnType(WsController::ButtonMomentary);
    EXPECT_EQ(type(), WsController::ButtonMomentary);
    learning().abortLearnMode();
    EXPECT_EQ(type(), WsController::Absolute);
    document.undoManager()->redo();
    EXPECT_EQ(type(), WsController::ButtonMomentary);
}

// Within one round the type may be corrected several times as more messages come in. These
// corrections join the first step: one undo leads to the state before learning, and one redo to
// the last type.
TEST_F(InspectorsInWindow, aLearnedHardwareControlIsOneUndoStepHoweverOftenItsTypeIsCorrected)
{
    setMode(Layout);
    inspect(*knob);
    const auto type = [&] {
        const auto assigned = manager.hardwareSetup()->uncheckedControllerForPluginIdentity(knob->identity());
        return assigned ? assigned->type() : WsController::Invalid;
    };
    const auto before = type();
    learning().setLearnModeEnabled(true);
    for (const int32_t learned : {WsController::Absolute, WsController::ButtonSingle, WsController::ButtonMomentary}) {
        // Even closed steps between the corrections do not separate them.
        endAction();
        NotificationCenter::defaultCenter().post(WsControllerEventManager::controllerLearnedNotification,
            document.controllerEventManager(), {WsController(Port::all(), 3, 74, learned)});
        endAction();
        EXPECT_EQ(type(), learned);
    }
    learning().setLearnModeEnabled(false);
    document.undoManager()->undo();
    EXPECT_EQ(type(), before);
    document.undoManager()->redo();
    EXPECT_EQ(type(), WsController::ButtonMomentary);
}

// A program change that the concert accepts also selects patches, and the user is told so. It is
// accepted if the port fits and the channel is the same or 0.
TEST_F(InspectorsInWindow, aControlOfProgramChangesTellsThatTheySelectPatches)
{
    setMode(Layout);
    manager.hardwareSetup()->assignController(
        knob->identity(), {Port {Port::Hardware, 1}, 3, WsController::ProgramChange, WsController::Absolute});
    inspect(*knob);
    // The knob's messages come on channel 3, so 0 and 3 take them and 4 does not. Without a port,
    // no channel helps.
    const std::tuple<Port, int, bool> cases[] = {
        {Port::all(), 0, true}, {Port::all(), 3, true}, {Port::all(), 4, false}, {Port::none(), 0, false}};
    for (const auto& [port, channel, isTaken] : cases) {
        document.concert()->setProgramChangePort(port);
        document.concert()->setProgramChangeChannel(channel);
        EXPECT_EQ(inspector().valueForKey("selectsPatches"), isTaken) << port.index << ' ' << channel;
    }
    // An ordinary controller on an accepted port and channel is not concerned.
    manager.hardwareSetup()->assignController(knob->identity(), {Port::all(), 3, 74, WsController::Absolute});
    document.concert()->setProgramChangePort(Port::all());
    EXPECT_EQ(inspector().valueForKey("selectsPatches"), false);
}

// Two controls may share one hardware control, which is allowed but easily overlooked. The note
// names the other one.
TEST_F(InspectorsInWindow, aPedalThatMovesTwoControlsIsTold)
{
    setMode(Layout);
    const auto pad = addMixerControl(stage(), "Drum Pad", {60, 40, 12, 12});
    const auto learn = [&](const auto& control, int number) {
        manager.hardwareSetup()->assignController(control.identity(), {Port::all(), 3, number, WsController::Absolute});
    };
    learn(*pad, 64);
    // A different number at first, to show that the note stays empty without a conflict.
    learn(*knob, 65);
    inspect(*knob);
    EXPECT_EQ(inspector().valueForKey("sharedHardwareNote"), "");
    learn(*knob, 64);
    EXPECT_EQ(inspector().valueForKey("sharedHardwareNote"), "The same hardware also moves: Drum Pad.");
}

// A patch can map only what it contains. A strip of the concert is refused until the patch has an
// alias of it, and then the mapping is made to the alias and not to the strip that was touched.
TEST_F(InspectorsInWindow, aParameterOfAnotherLevelIsMappedThroughItsAliasOrRefused)
{
    const auto shared = add(WsChannelType::Instrument, document.concert());
    inspect(*knob);
    learning().setLearnModeEnabled(true);
    {
        const AlertAnswer answer("OK");
        touch(shared, kPnPan);
    }
    // Outside the block there is nothing to answer an alert, so a second one would not go
    // unnoticed.
    touch(shared, kPnVolume);  // the alert shows once
    EXPECT_EQ(mapped(patch), "");

    const auto alias = WsChannelAlias::aliasOfChannel(shared);
    patch->addChannelInteractively(alias, false);
    touch(shared, kPnPan);
    ASSERT_EQ(mapped(patch), "Pan");
    const auto mapping = patch->mappingForPluginIdentityAtIndex(knob->identity(), 0);
    EXPECT_EQ(std::dynamic_pointer_cast<WsBaseplateParameterMapping>(mapping)->channel(), alias);
}

// Without a selected control the command does nothing. Leaving the mapping tabs or changing the
// mode ends learning, while starting it from Attributes opens a mapping first.
TEST_F(InspectorsInWindow, learningNeedsOneControlThatCanLearnAndEndsWithTheMode)
{
    learning().toggleGlobalLearnMode();
    EXPECT_FALSE(learning().learnModeEnabled());
    inspect(*knob);
    learning().toggleGlobalLearnMode();
    EXPECT_TRUE(learning().learnModeEnabled());
    pane().selectTabAtIndexPerformAction(0, true);
    EXPECT_FALSE(learning().learnModeEnabled());
    learning().toggleGlobalLearnMode();
    EXPECT_EQ(tabs(), "Attributes, Mappings, [Unmapped]");
    setMode(Layout);
    EXPECT_FALSE(learning().learnModeEnabled());

    // The keyboard learns through its own controller, so that is where the state is read. The same
    // command switches it off again.
    inspect(*keyboard);
    learning().toggleGlobalLearnMode();
    EXPECT_TRUE(workspace().pluginController()->isLearning());
    learning().toggleGlobalLearnMode();
    EXPECT_FALSE(workspace().pluginController()->isLearning());
}
