// What the inspector shows and changes of the concert, its sets and patches.
#include <QAction>
#include <QCheckBox>
#include <QClipboard>
#include <thread>

#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Patchlist/Inspectors/PatchListInspectors.h"
#include "corvina/Source/Patchlist/PatchListPane.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "platform/testing/Screen.h"
#include "platform/ui/Form.h"

namespace {

// A concert with one patch and a set that holds another, shown in a pane. Members are initialized
// in the order written, so the nodes exist before the pane is made for their document. The last
// three are references reached through the pane and are of use only while it lives.
struct PatchInspector : ConcertForTests {
    PatchInspector()
    {
        // Selecting a patch and then emptying the history gives each test a known selection and
        // nothing to undo.
        select({organ});
        endAction();
        undo.removeAllActions();
    }
    void select(const WsNodes& nodes) { list.selectItemsByExtendingSelection(nodes, false); }
    // Joins the titles with "|" and marks a disabled tab with "-" behind its title.
    QString tabs()
    {
        QStringList titles;
        for (const auto& tab : list.inspectors())
            titles.append(tab->title() + (tab->disabled() ? "-" : ""));
        return titles.join('|');
    }

    std::shared_ptr<WsPatch> piano = addPatch("Piano", *concert);
    std::shared_ptr<WsSet> set = addSet("Set");
    std::shared_ptr<WsPatch> organ = addPatch("Organ", *set);
    PatchListPane pane {&document};
    WsPatchListController& list = pane.controller();
    NodeAttributes& attributes = list.patchListInspectors().attributes();
    NodeTuning& tuning = list.patchListInspectors().tuning();
};

TEST_F(PatchInspector, offersTheTabsForWhatIsSelected)
{
    EXPECT_EQ(tabs(), "Attributes|Tuning-") << "nothing in the patch can be tuned";
    EXPECT_EQ(list.headerTitle(), "Patch Inspector");
    select({set});
    EXPECT_EQ(tabs(), "Attributes|Tuning");
    EXPECT_EQ(list.headerTitle(), "Set Inspector");
    // Tab 1 is chosen while the set is selected, and the choice has to hold for the concert too.
    list.tabViewDelegate()->tabWasSelectedAtIndex(*list.inspectors()[1], 1);
    select({concert});
    list.inspectorWillReload();
    EXPECT_EQ(tabs(), "Attributes|Tuning");
    EXPECT_EQ(list.selectedTabIndex(), 1) << "the tab that was chosen for the set";
    EXPECT_EQ(list.headerTitle(), "Concert Inspector");

    select({piano, organ});
    list.inspectorWillReload();
    // A single enabled tab without a title also gives "". There has to be such a tab, since the
    // first one is used below.
    EXPECT_EQ(tabs(), "");
    EXPECT_EQ(list.selectedTabIndex(), 0);
    list.tabViewDelegate()->tabWasSelectedAtIndex(*list.inspectors()[0], 0);  // by the pane itself
    settle();
    EXPECT_EQ(list.headerTitle(), "Multiple Selection");
    // Tab 0 was selected during the multiple selection, yet the remembered choice must still be 1.
    select({set});
    list.inspectors();
    EXPECT_EQ(list.selectedTabIndex(), 1);
}

TEST_F(PatchInspector, hasAKeyForEachField)
{
    int forms = 0;
    for (const std::shared_ptr<WsAbstractNode>& node : WsNodes {organ, set, concert}) {
        select({node});
        for (const auto& tab : list.inspectors()) {
            settle();
            for (const auto* form : tab->view()->findChildren<Form*>()) {
                EXPECT_EQ(form->keysThatNoObjectHad(), QStringList()) << tab->title().toStdString();
                ++forms;
            }
        }
    }
    // Three nodes must bring at least seven forms, or the loop could pass without having looked at
    // much.
    EXPECT_GT(forms, 6);
}

TEST_F(PatchInspector, canEndBeforeItsFields)
{
    auto other = std::make_unique<PatchListPane>(&document);
    other->controller().selectItemsByExtendingSelection({piano}, false);
    // The list is kept past the end of the pane, because the boxes are plain pointers into the
    // first tab's view and are read after reset().
    const auto tabs = other->controller().inspectors();
    other->controller().inspectorWillReload();
    const auto boxes = tabs.first()->view()->findChildren<QCheckBox*>();
    ASSERT_GT(boxes.size(), 3);
    EXPECT_FALSE(boxes.first()->isHidden());
    other.reset();
    settle();
    for (const auto* box : boxes)
        EXPECT_TRUE(box->isHidden()) << "it still shows a value";
}

TEST_F(PatchInspector, changesTheFirstSelectedNode)
{
    select({piano, organ});
    piano->parent()->setTempo(66);
    // Read after the concert's tempo was set, so that a tempo taken over from the concert would
    // not look like a change made by the inspector.
    const auto oldTempo = organ->tempo();
    attributes.setHasTempo(true);
    EXPECT_EQ(piano->tempo(), 66) << "it begins with the tempo that was shown";
    attributes.setTempo(90);
    EXPECT_TRUE(piano->hasTempo() && !organ->hasTempo());
    EXPECT_EQ(piano->tempo(), 90);
    EXPECT_EQ(organ->tempo(), oldTempo);
    EXPECT_EQ(undo.undoActionName(), "Change Patch Tempo");

    attributes.setHasTimeSignature(true);
    attributes.setTimeSignatureNumerator(6);
    attributes.setTimeSignatureDenominator(8);
    // The node keeps the denominator as a power of two: 8 becomes 3, and the inspector turns it
    // into 8 again.
    EXPECT_EQ(piano->timeSignature(), (WsTimeSignature {6, 3}));
    EXPECT_EQ(attributes.timeSignatureDenominator(), 8);
    // No step was closed before this, so one undo takes back both the tempo and the time
    // signature.
    endAction();
    undo.undo();
    EXPECT_FALSE(piano->hasTempo() || piano->hasTimeSignature());

    select({set});
    // For a set these three setters must have no effect, and the getters then give false and 0.
    attributes.setHasProgramChange(true);
    attributes.setProgramChange(5);
    attributes.setFollowMIDITempo(true);
    EXPECT_FALSE(attributes.hasProgramChange() || attributes.followMIDITempo());
    EXPECT_EQ(attributes.programChange(), 0);
}

TEST_F(PatchInspector, warnsOfTwoPatchesWithOneProgramChange)
{
    attributes.setProgramChange(5);
    EXPECT_FALSE(attributes.duplicateProgramChange());
    QStringList announced;
    const auto observation = attributes.observeKeys([&](const QString& key) { announced.append(key); });
    select({piano});
    announced.clear();
    // The fraction is cut off, not rounded: 5.9 gives 5, the number that the other patch already
    // has.
    attributes.setProgramChange(5.9F);
    EXPECT_EQ(piano->patchChangeNumber(), 5);
    EXPECT_TRUE(attributes.duplicateProgramChange());
    EXPECT_TRUE(announced.contains("duplicateProgramChange"));
    attributes.setHasProgramChange(false);
    select({organ});
    EXPECT_FALSE(attributes.duplicateProgramChange());
}

TEST_F(PatchInspector, listsTheMIDIInputsWithTheirPlaces)
{
    select({concert});
    const auto devices = attributes.deviceList();
    EXPECT_EQ(devices.first(2), QStringList({"None", "All"}));
    // Indexes 0 and 1 are the fixed entries None and All. An index past the end of the list is
    // ignored, so the port chosen before it stays.
    attributes.setProgramChangePortIndex(0);
    EXPECT_EQ(concert->programChangePort(), WsMIDIPortReference::none());
    attributes.setProgramChangePortIndex(1);
    EXPECT_EQ(concert->programChangePort(), WsMIDIPortReference::all());
    EXPECT_EQ(attributes.programChangePortIndex(), 1);
    attributes.setProgramChangePortIndex(int(devices.size()) + 7);
    EXPECT_EQ(attributes.programChangePortIndex(), 1);
}

TEST_F(PatchInspector, tunesTheNodeThatIsPlayed)
{
    // This is the engine's own tuning of the selected patch, so the checks below see what the
    // inspector really wrote.
    const auto record = organ->engineNode()->tuning();
    ASSERT_EQ(document.currentNode(), organ);
    EXPECT_EQ(tuning.tuningModeIndex(), 0);
    tuning.setTuningMode(WsTuningEngine::User);
    tuning.setValueForKey(12.5, "user3");
    // Offsets count in semitones from the root key. With D as root, which is 2, three semitones up
    // is F, hence the label of user3.
    tuning.setUserRootKey(2);
    tuning.setHermodeDepth(57.9F);
    EXPECT_EQ(record->user(3), 12.5F);
    EXPECT_EQ(tuning.valueForKey("user3Label"), "F:") << "counted from D";
    EXPECT_EQ(record->hermodeDepth(), 57);
    EXPECT_TRUE(tuning.tuningModeIsUser());
    EXPECT_EQ(undo.undoActionName(), "Tuning Settings");
    // The settings so far form one step and the reset below a second one. The reset clears the
    // offsets but leaves the root key at 2.
    endAction();

    tuning.resetUserTuning();
    endAction();
    EXPECT_EQ(record->user(3), 0);
    EXPECT_EQ(record->userRootKey(), 2);

    select({piano});  // whose tuning undo leaves alone
    // The value comes first, then the key: 7 for key 3. If undo worked on the selected node
    // instead of the one that was edited, this 7 would be lost.
    piano->engineNode()->tuning()->setUserForKey(7, 3);
    undo.undo();
    EXPECT_EQ(record->user(3), 12.5F) << "all offsets in one step";
    undo.undo();
    EXPECT_EQ(record->tuningMode(), WsTuningEngine::UseParent);
    EXPECT_EQ(record->user(3), 0);
    undo.redo();
    EXPECT_EQ(record->user(3), 12.5F);
    EXPECT_EQ(piano->engineNode()->tuning()->user(3), 7);
}

TEST_F(PatchInspector, leavesNoStepForTheInvertedStretch)
{
    // The inverted value is 200 less the plain one: 150 gives 50, and a plain 30 reads as 170.
    // Setting it marks the document as changed but adds no undo step, unlike the plain setter.
    tuning.setUserStretchLowerInverted(150);
    EXPECT_EQ(tuning.userStretchLower(), 50);
    EXPECT_FALSE(undo.canUndo());
    EXPECT_TRUE(document.isDirty());
    tuning.setUserStretchLower(30);
    EXPECT_EQ(tuning.userStretchLowerInverted(), 170);
    EXPECT_TRUE(undo.canUndo());
}

TEST_F(PatchInspector, tunesThePatchThatItShowsWhileAnotherOneIsPlayed)
{
    // The list hears of this later.
    std::thread([&] { document.corvinaEngine()->replaceCurrentNode(piano->engineNode()); }).join();
    // The engine already plays the other patch while the list still shows this one, and the
    // setting has to go to the one shown.
    tuning.setTuningMode(WsTuningEngine::User);
    EXPECT_EQ(organ->engineNode()->tuning()->tuningMode(), WsTuningEngine::User);
    EXPECT_EQ(piano->engineNode()->tuning()->tuningMode(), WsTuningEngine::UseParent);
}

TEST_F(PatchInspector, keepsTheUserTuningWhenNothingCanBeCopied)
{
    const LogCapture log;
    tuning.setValueForKey(12, "user0");
    // No tuning mode was chosen beforehand, and the user's 12 must not be overwritten when there
    // is no preset to copy.
    tuning.copyPresetTuningToUserTuning();
    EXPECT_EQ(tuning.user(0), 12);
}

TEST_F(PatchInspector, enablesTheCommandsThatMakeSense)
{
    pane.resize(240, 400);
    // The commands need the keyboard focus in the list, and a widget can hold that only when it is
    // shown.
    showOnScreen(pane);
    pane.outlineView().setFocus();
    // The empty selection needs a name, since bare braces in the table stand for an empty list of
    // selections, with which nothing would be tried.
    const WsNodes none;
    const struct {
        const char* command;
        QList<WsNodes> enabled;
        QList<WsNodes> disabled;
    } cases[] {
        {"expand", {}, {{set}, {piano}, {concert}}},
        {"collapse", {{set}}, {{piano}, {concert}}},
        {"disableSelection", {{piano}, {concert, set}}, {{concert}}},
        {"enableSelection", {}, {{piano}, {concert}}},
        {"addSetFromSelection", {none, {piano}, {piano, organ}}, {{set}, {piano, set}}},
        {"newPatchFromSelection", {{piano, organ}}, {{piano}, {piano, set}}},
        {"copy", {{piano}, {set}}, {{concert}, {concert, piano}}},
        {"delete_", {{piano}}, {{concert}}},
        {"selectAll", {{piano}}, {}},
        {"paste", {}, {{piano}}},
        {"renumberProgramChanges", {{concert}}, {}},
        {"addPatch", {none, {concert}}, {}},
        {"anythingElse", {}, {{piano}}},
    };
    // Pasting is expected to be refused, so nothing may be left on the clipboard from elsewhere.
    QGuiApplication::clipboard()->clear();
    QAction item;
    for (const auto& entry : cases) {
        for (const auto& selection : entry.enabled + entry.disabled) {
            // Clears what the previous round selected, so that the empty selection is tried as
            // such.
            list.deselectSelection();
            select(selection);
            EXPECT_EQ(list.validate(entry.command, item), entry.enabled.contains(selection))
                << entry.command << " with " << names(selection).toStdString();
        }
    }
    // With the focus, copying this same selection was allowed above, so the lost focus alone makes
    // the difference.
    select({piano});
    pane.outlineView().clearFocus();
    EXPECT_FALSE(list.validate("copy", item));
}

using PatchInspectorOfAConcert = PlayedConcert;

TEST_F(PatchInspectorOfAConcert, tunesAPatchAsSoonAsItHasAnInstrument)
{
    PatchListPane pane(&document);
    auto& list = pane.controller();
    list.selectItemsByExtendingSelection({patch}, false);
    const auto tuning = list.inspectors().last();
    // The engine's news is delivered before the tab is asked. The tab is the same object
    // throughout, so it has to change its state without a new selection.
    const auto isOffered = [&] {
        document.corvinaEngine()->mainThreadDeliverInDocument(&document);
        return !tuning->disabled();
    };
    EXPECT_FALSE(isOffered());
    addSampler(patch);
    EXPECT_TRUE(isOffered());
    document.undoManager()->undo();
    EXPECT_FALSE(isOffered());
}

TEST_F(PatchInspectorOfAConcert, tellsThatTheKeysAreSilentUnlessTheConcertHasAnInstrument)
{
    PatchListPane pane(&document);
    auto& list = pane.controller();
    list.selectItemsByExtendingSelection({document.concert()}, false);
    const auto& attributes = list.patchListInspectors().attributes();
    EXPECT_NE(attributes.silenceNote(), "");
    const auto layer = addSampler(document.concert())->keyboardLayer();
    layer->setMultitimbralSettings({{0, 1}, {1, 2}});
    // The layer has to count as an instrument both on keyboard 0 and when played as a multitimbral
    // one at -2.
    for (const bool isPlayedOnSeveral : {false, true}) {
        layer->setKeyboardIndex(isPlayedOnSeveral ? -2 : 0);
        layer->setMultitimbralEnabled(isPlayedOnSeveral);
        EXPECT_EQ(attributes.silenceNote(), "") << isPlayedOnSeveral;
    }
}

TEST_F(PatchInspectorOfAConcert, keepsTheTabThatWasChosenWhenAPatchWithoutInstrumentsIsPassed)
{
    addSampler(patch);
    const auto empty = addPatch("Empty");
    document.showWindows();
    auto& list = *document.mainWindowController()->outlineController();
    auto& tabs = *document.mainWindowController()->focusController().inspectorView();
    const auto choose = [&](const std::shared_ptr<WsAbstractNode>& node) {
        list.selectItemsByExtendingSelection({node}, false);
        settle();
    };
    list.takeFocus();
    choose(patch);
    tabs.selectTabAtIndexPerformAction(tabs.numberOfTabs() - 1, true);
    ASSERT_EQ(tabs.selectedTab()->title(), "Tuning");
    // Tuning is grey for a patch without instruments, so another tab stands in, but the choice
    // must come back with the first patch.
    choose(empty);
    EXPECT_EQ(tabs.selectedTab()->title(), "Patch Library");
    choose(patch);
    EXPECT_EQ(tabs.selectedTab()->title(), "Tuning");
    choose(empty);
    // Going back from Patch Library wraps round to Tuning, the last tab, and as that is grey it
    // goes on to Attributes.
    document.mainWindowController()->selectPreviousTab(nullptr);
    EXPECT_EQ(tabs.selectedTab()->title(), "Attributes") << "passes over the grey tab";
}

}  // namespace
