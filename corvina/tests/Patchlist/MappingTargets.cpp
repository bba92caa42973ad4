// The browser of what a screen control can drive, in the inspector of the selected control.
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/tests/Patchlist/BrowserForTests.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/AlertAnswer.h"

namespace {

// Checks how a screen control is given what it drives: a row chosen in the browser becomes a
// mapping in the current patch, and that mapping must lead back to the row. inspect selects a
// control and opens its last inspector tab; then rows are chosen by click, by choose or by walk,
// and stored and pathOf read the result. Stage and the concert are made to share one document.
// Much of the work is done by later events, so tests call settle before they look, and endAction
// marks where an undo step ends.
class MappingTargets : public testing::Test, protected Stage, protected ConcertWithLayout {
protected:
    using OpenConcert::document;

    MappingTargets()
    {
        // Stage's own document is deleted and replaced by the concert's, so that helpers from both
        // bases work on the same one.
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
        UserSettings::standard().registerDefaults({{"DefaultMaxMappings", 3}});
        EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
        EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 2));
        select(patch);
        document.showWindows();
        EXPECT_TRUE(becomesActive(*window().window()));
    }
    // The document is only borrowed from the concert. The pointer is cleared here, before the
    // destructors of the bases run, so that Stage cannot take it for its own.
    ~MappingTargets() override { Stage::document = nullptr; }

    WsMainWindowController& window() const { return *document.mainWindowController(); }
    WsBrowser& browser() const { return *window().browserController().browser(); }
    WsBrowserMainController& targets() const { return *browser().delegate(); }
    WsPaneTabView& pane() const { return *window().focusController().inspectorView(); }

    void inspect(const WsPluginFactory& control)
    {
        endAction();
        window().standardWorkspaceController()->insertView()->performanceView()->setFocus();
        stage().setActivePluginIdentity(control.identity());
        settle();
        // The number of tabs can vary, so the last one is found by count, after the settle above
        // has let the inspector catch up with the selection.
        if (pane().numberOfTabs() > 1)
            pane().selectTabAtIndexPerformAction(pane().numberOfTabs() - 1, true);
        settle();
    }
    std::shared_ptr<WsMapping> stored(const WsPluginFactory& control, int slot = 0) const
    {
        // Reads from the current node. Once a test has selected another patch, the same call
        // answers for that patch.
        return manager.currentNode()->virtualMappingForPluginIdentityAtIndex(control.identity(), slot);
    }
    // Turns the stored mapping back into titles without asking the browser for its selection. It
    // looks at slot 0 only, and the strip's step lacks the number that its row has: Name/Volume
    // for the row Name (1)/Volume.
    QString pathOf(const WsPluginFactory& control) const
    {
        QStringList texts;
        for (const auto& step : WsMappingParentItem::browserPathForMappingPluginAtIndexDocument(
                 stored(control), control.identity(), 0, document))
            texts.append(step.text);
        return texts.join('/');
    }

    // Chooses the row at the end of that way, also while the columns are hidden.
    void choose(const QString& way)
    {
        auto item = targets().rootItem();
        int index = 0;
        for (const auto& title : way.split('/')) {
            std::shared_ptr<WsBrowserItem> next;
            for (const auto& child : item->childrenAtIndex(index)) {
                // A level can consist of several items with rows of their own. The first row with
                // the title wins, so of two rows with one name the second cannot be reached this
                // way.
                for (int row = 0; row < child->count() && !next; ++row) {
                    WsBrowserCell cell;
                    child->updateCellAtIndex(cell, row);
                    if (cell.title == title) {
                        next = child;
                        // index can be overwritten here, as the children were fetched with the old
                        // value before the loop began.
                        index = row;
                    }
                }
            }
            ASSERT_TRUE(next) << title.toStdString();
            item = next;
        }
        endAction();
        // The action goes straight to the root, so no click delay applies. The step before it was
        // closed above, which keeps earlier changes out of this choice's undo.
        targets().rootItem()->action({item, item->tag(), item->selectionReferenceAtIndex(index)});
        settle();
    }

    // Chooses every row below the item, and expects that its mapping leads back to it. Returns how many there were.
    int walk(WsBrowserItem& item, int index, const WsPluginFactory& control)
    {
        int rows = 0;
        for (const auto& child : item.childrenAtIndex(index)) {
            for (int row = 0; row < child->count(); ++row) {
                if (!child->isLeafAtIndex(row)) {
                    // Folders are entered but not counted, and leaves of items that are not
                    // enabled are passed over, so the sum holds only rows whose action was run.
                    rows += walk(*child, row, control);
                } else if (child->enabled()) {
                    const WsBrowserRow chosen {child, child->tag(), child->selectionReferenceAtIndex(row)};
                    EXPECT_TRUE(targets().rootItem()->action(chosen));
                    // The way back starts from the stored mapping, not from the row. Title, tag
                    // and reference must all agree, since the rows of one item share its tag.
                    const auto found = targets().selectObject(variantOf(stored(control)));
                    EXPECT_TRUE(found && found->title() == child->title() && found->tag() == chosen.tag
                        && targets().selectionRef() == chosen.reference)
                        << "tag " << chosen.tag << ", " << child->title().toStdString() << " led to "
                        << targets().selectionTag();
                    EXPECT_NE(pathOf(control), "") << chosen.tag;
                    ++rows;
                }
            }
        }
        return rows;
    }

    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
    std::shared_ptr<WsPKBPlugin> keyboard = addKeyboard({20, 10, 86, 20});
    MixerControl knob = addMixerControl(stage(), "Round Knob", {20, 40, 12, 20});
    MixerControl pad = addMixerControl(stage(), "Drum Pad", {40, 40, 16, 20});
};

TEST_F(MappingTargets, aRowThatIsChosenMapsTheSelectedControl)
{
    inspect(*knob);
    EXPECT_TRUE(browser().isVisible());
    const auto channel = piano->name() + " (1)";
    clickRow(browser(), channel, 0);
    clickRow(browser(), "Volume", 1);
    EXPECT_TRUE(eventually([&] { return pathOf(*knob) == piano->name() + "/Volume"; })) << pathOf(*knob).toStdString();
    settle();
    EXPECT_EQ(pane().tabAtIndex(2)->title(), "Volume");
    EXPECT_EQ(selectionIn(browser()), channel + "/Volume");

    undo.undo();
    settle();
    EXPECT_EQ(selectionIn(browser()), "None");
}

TEST_F(MappingTargets, aRowThatWasJustClickedMapsNothingInTheNextPatch)
{
    const auto next = addPatch("Organ");
    add(WsChannelType::Instrument, next);
    UserSettings::standard().setValue(0.5, "browserKeyboardDelay");
    window().browserController().resetBrowserStatus(&window());
    // The reset has already taken over the delay, so the setting can go at once and does not reach
    // later tests.
    UserSettings::standard().remove("browserKeyboardDelay");
    inspect(*knob);
    const auto unmapped = stored(*knob)->kind();
    clickRow(browser(), piano->name() + " (1)", 0);
    clickRow(browser(), "Volume", 1);
    select(next);
    // 800 ms outlasts the delay of 500 ms, so a click that still took effect would be seen. stored
    // now reads from Organ, while unmapped was noted in the first patch.
    EXPECT_TRUE(staysTrue([&] { return stored(*knob)->kind() == unmapped; }, std::chrono::milliseconds(800)));
}

TEST_F(MappingTargets, foldersStayOpenWhileTheUserLooksForATargetAndPlays)
{
    inspect(*knob);
    const auto channel = piano->name() + " (1)";
    clickRow(browser(), channel, 0);
    clickRow(browser(), "Gainer", 1);
    const auto opened = channel + "/Gainer";
    ASSERT_EQ(selectionIn(browser()), opened);
    UserSettings::standard().setValue(true, "parameters_ShowReadOnly");
    settle();
    EXPECT_EQ(selectionIn(browser()), opened);
    // This row shows that the columns really were rebuilt, so the open folder is not just left
    // over from before.
    EXPECT_THAT(titlesIn(browser(), 2).toStdString(), testing::HasSubstr("Preset name"));
    UserSettings::standard().remove("parameters_ShowReadOnly");
    // As at the first edit of a strip.
    NotificationCenter::defaultCenter().post(
        WsDocument::channelStateChangedNotification, &document, {{}, piano->channelID()});
    settle();
    EXPECT_EQ(selectionIn(browser()), opened);

    // The folder is found again by its title, so with a new name the way to it ends and the
    // selection falls back to None.
    piano->setName("Organ");
    NotificationCenter::defaultCenter().post(
        WsDocument::channelStateChangedNotification, &document, {{}, piano->channelID()});
    settle();
    EXPECT_EQ(selectionIn(browser()), "None") << "the folder has another name";
}

TEST_F(MappingTargets, theSecondOfTwoLikePlugInsStaysOpenAndKeepsTheKeys)
{
    EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 3));
    inspect(*knob);
    clickRow(browser(), piano->name() + " (1)", 0);
    clickRow(browser(), "Gainer", 1);
    // clickRow takes the first row with the title, so the second Gainer is reached with the arrow
    // key, one row further down.
    const int first = browser().selectedRow(1);
    QTest::keyClick(browser().matrixInColumn(1), Qt::Key_Down);
    settle();
    ASSERT_EQ(browser().selectedRows(1).front()->title, "Gainer");
    NotificationCenter::defaultCenter().post(
        WsDocument::channelStateChangedNotification, &document, {{}, piano->channelID()});
    settle();
    EXPECT_EQ(browser().selectedRow(1), first + 1) << "it shows the other plug-in of that name";
    EXPECT_EQ(QApplication::focusWidget(), browser().matrixInColumn(1)) << "the arrow keys would leave the folder";
}

TEST_F(MappingTargets, everyRowLeadsToAMappingThatLeadsBackToIt)
{
    auto& settings = UserSettings::standard();
    for (const auto* setting : {"parameters_ShowReadOnly", "parameters_ShowHidden", "parameters_ShowNonAutomation",
             "Debug_EnablePresetNumberMapping"})
        settings.setValue(true, setting);
    EXPECT_TRUE(piano->setSendOutputIndexForSlot(0, 1));
    EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), 3));
    const auto selector = addControl<WsPSSPlugin>({70, 40, 24, 12});
    const auto waveform = addControl<WsPLooperPlugin>({96, 40, 24, 12});
    const AlertAnswer answer("Override");
    // Each number is a bound that must be exceeded: more than 288 rows for the knob and more than
    // 284 for the pad.
    const std::pair<const WsPluginFactory*, int> controls[] = {
        {&*knob, 28 + 130 + 130}, {&*pad, 28 + 128 + 128}, {selector.get(), 1}, {waveform.get(), 1}};
    for (const auto& [control, atLeast] : controls) {
        inspect(*control);
        ASSERT_TRUE(browser().delegate());
        EXPECT_GT(walk(*targets().rootItem(), 0, *control), atLeast);
    }
    // Each row replaces the control's own mapping from the row before, which must not raise a
    // question. The prepared answer is there to record any that comes.
    EXPECT_EQ(answer.messages(), QStringList());
    for (const auto* setting : {"parameters_ShowReadOnly", "parameters_ShowHidden", "parameters_ShowNonAutomation",
             "Debug_EnablePresetNumberMapping"})
        settings.remove(setting);
}

TEST_F(MappingTargets, anInheritedMappingIsOverriddenOrBlockedOnlyWhenTheUserAgrees)
{
    const auto shared = add(WsChannelType::Instrument, document.concert());
    document.concert()->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(shared, kPnPan), 0, knob->identity());
    inspect(*knob);
    const auto channel = piano->name() + " (1)";
    ASSERT_TRUE(browser().delegate());
    EXPECT_TRUE(titlesIn(browser(), 0).startsWith("Existing Parent Mapping Block Parent Mapping Actions>"))
        << titlesIn(browser(), 0).toStdString();
    const auto isOverridden = [&] { return patch->overrideParentMappingForIdentity(knob->identity()); };
    for (const auto& row : {channel + "/Volume", QString("Block Parent Mapping")}) {
        {
            const AlertAnswer answer("Cancel");
            choose(row);
            EXPECT_EQ(answer.messages(), QStringList("Do you want to override the parent mapping?"));
            EXPECT_FALSE(isOverridden());
            EXPECT_TRUE(patch->parameterMappingsForPluginIdentity(knob->identity()).isEmpty());
        }
        // The inner block has ended the first answer by now, so Cancel and Override do not both
        // stand ready.
        const AlertAnswer answer("Override");
        choose(row);
        EXPECT_TRUE(isOverridden());
        EXPECT_EQ(pathOf(*knob), row.startsWith("Block") ? row : piano->name() + "/Volume");
        EXPECT_EQ(document.concert()->parameterMappingsForPluginIdentity(knob->identity()).size(), 1);
        EXPECT_TRUE(titlesIn(browser(), 0).startsWith("Existing Parent Mapping Block Parent Mapping Actions>"))
            << titlesIn(browser(), 0).toStdString();
        endAction();
        // One undo has to take back the mapping and the override mark together. It also restores
        // the inherited state from which the second row starts.
        undo.undo();
        settle();
        EXPECT_FALSE(isOverridden()) << "both were one step";
    }
}

// Unlike other controls, a selector has no checkbox that overrides the parent's mapping.
TEST_F(MappingTargets, aListWhoseOwnMappingIsNotInForceShowsTheParentsAndCanBeChosenAgain)
{
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), 1));
    const auto selector = addControl<WsPSSPlugin>({70, 40, 24, 12});
    const auto ofPatch = piano->name() + " (1)/Loopback";
    inspect(*selector);
    choose(ofPatch);
    // The path is named after the list, so it reads Loop Regions although the chosen row is
    // Loopback.
    ASSERT_EQ(pathOf(*selector), "Loop Regions");
    const auto shared = add(WsChannelType::Instrument, document.concert());
    // This is set after the patch got its own mapping and without an override, so the concert's
    // mapping is the one in force.
    document.concert()->setMappingAtIndexForPluginIdentity(
        ::make<WsLoopRegionListMapping>(shared, 0), 0, selector->identity());
    inspect(*selector);
    EXPECT_EQ(pathOf(*selector), "Existing Parent Mapping");
    EXPECT_EQ(selectionIn(browser()), "Existing Parent Mapping");
    const AlertAnswer answer("Override");
    choose(ofPatch);
    // The patch already holds this choice, but it is not in force, so choosing it again must ask
    // and not be passed over as already done.
    EXPECT_EQ(answer.messages(), QStringList("Do you want to override the parent mapping?"));
    EXPECT_EQ(pathOf(*selector), "Loop Regions");
    EXPECT_EQ(selectionIn(browser()), ofPatch);
}

TEST_F(MappingTargets, thePatchThatComesDuringTheQuestionIsNotOverridden)
{
    const auto next = addPatch("Organ");
    const auto shared = add(WsChannelType::Instrument, document.concert());
    document.concert()->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(shared, kPnPan), 0, knob->identity());
    inspect(*knob);
    const AlertAnswer answer("Override");
    // The timer fires as soon as events are handled, which is while the question is open. The
    // patch thus changes between the start of the action and its answer.
    QTimer::singleShot(0, &window(), [&] { select(next); });
    const auto root = targets().rootItem();
    root->action({root, targetTags::block, {}});
    settle();
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(document.currentNode(), next);
    // The answer was Override, but it was meant for a patch that is no longer current, so neither
    // patch may take it.
    for (const auto& node : {patch, next})
        EXPECT_FALSE(node->overrideParentMappingForIdentity(knob->identity()));
}

TEST_F(MappingTargets, aControlDrivesNothingTwice)
{
    inspect(*knob);
    const auto volume = piano->name() + " (1)/Volume";
    choose(volume);
    choose(volume);  // again, without a question
    // An empty mapping is put in slot 1 before that slot is made current, and the browser is
    // updated last, so that the next choice goes there.
    patch->newVirtualMappingAtIndexForPluginIdentity(1, knob->identity());
    dynamic_cast<WsPMappingController&>(*knob->controller()).setCurrentMappingIndex(1);
    window().browserController().update();
    const AlertAnswer answer("Cancel");
    choose(volume);
    EXPECT_EQ(answer.messages(), QStringList("Parameter already mapped"));
    EXPECT_EQ(stored(*knob, 1)->kind(), WsMapping::Kind::None);
    choose(piano->name() + " (1)/Pan");
    EXPECT_EQ(stored(*knob, 1)->index(), kPnPan);
}

TEST_F(MappingTargets, aControlSendsItsOwnMessageOnceBesideItsTargets)
{
    // With this assignment the control has a message of its own, which is why slot 0 holds Same as
    // Input below though the test does not choose it.
    manager.createAssignmentForPluginIdentityAndControllerOutputController(
        knob->identity(), WsController(Port::all(), 0, midi::Modulation, WsController::Absolute));
    inspect(*knob);
    const auto chooseInSlot = [&](int slot, const QString& row) {
        patch->newVirtualMappingAtIndexForPluginIdentity(slot, knob->identity());
        dynamic_cast<WsPMappingController&>(*knob->controller()).setCurrentMappingIndex(slot);
        window().browserController().update();
        choose(row);
    };
    chooseInSlot(1, piano->name() + " (1)/Volume");
    EXPECT_EQ(stored(*knob, 0)->kind(), WsMapping::Kind::SameAsInput);
    EXPECT_EQ(stored(*knob, 1)->index(), kPnVolume);
    EXPECT_EQ(pane().tabAtIndex(2)->title(), "1 (Modulation)");
    const AlertAnswer answer("Cancel");
    chooseInSlot(2, "Same as Input");
    EXPECT_EQ(answer.messages(), QStringList("Parameter already mapped"));
    EXPECT_EQ(stored(*knob, 2)->kind(), WsMapping::Kind::None);
}

TEST_F(MappingTargets, aSelectorIsOfferedLists)
{
    const auto selector = addControl<WsPSSPlugin>({70, 40, 48, 12});
    select(document.concert());
    // Stands for a width that the user has set. The column is widened to 234 while the selector is
    // inspected, and the knob gets the 150 back.
    browser().setColumnWidth(0, 150);
    inspect(*selector);
    EXPECT_EQ(titlesIn(browser(), 0), "Patch List");
    EXPECT_EQ(selectionIn(browser()), "Patch List");
    EXPECT_EQ(browser().columnWidth(0), 234);
    inspect(*knob);
    EXPECT_EQ(browser().columnWidth(0), 150) << "as the user had it";

    // Loops, whichever plug-in plays them.
    for (const auto& [user, reference] : {std::pair {TargetUser::List, -3}, std::pair {TargetUser::Waveform, -4}}) {
        const TargetRows rows {document, *patch, selector->identity(), user};
        const TargetRow row {1024 + 512 + 2, reference};
        const auto mapping = rows.mappingOf(row);
        ASSERT_TRUE(mapping);
        // The row must come back unchanged from its mapping in both uses, with -3 for a list and
        // -4 for a waveform.
        EXPECT_EQ(rows.rowOf(*mapping), row);
    }
}

TEST_F(MappingTargets, aLoopPlugInIsOfferedAsSoonAsItIsInserted)
{
    const auto waveform = addControl<WsPLooperPlugin>({70, 40, 48, 12});
    select(patch);
    inspect(*waveform);
    EXPECT_EQ(titlesIn(browser(), 0), "None");
    for (const int slot : {1, 3}) {  // the strip's setting has changed before
        EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnLoopback), slot));
        settle();
        EXPECT_EQ(titlesIn(browser(), 0), "None " + piano->name() + " (1)>");
        // Two plug-ins in one strip still make one entry. Its last slot has to move on from 1 to
        // 3, although the strip was listed already.
        ASSERT_EQ(window().browserController().looperChannelsList().size(), 1);
        EXPECT_EQ(window().browserController().looperChannelsList()[0].slots_.back().slotNumber, slot);
    }
}

TEST_F(MappingTargets, areThoseOfTheStripsAsTheyAreAfterUndo)
{
    const auto second = add(WsChannelType::Instrument, patch);
    endAction();
    // Moving the new strip to the front makes piano the second, hence (2) in its row. The calls of
    // endAction keep this move apart from the adding before it and the plug-in after it, so that
    // each is undone alone.
    patch->moveChannelToIndex(second, 0);
    endAction();
    EXPECT_TRUE(piano->setCurrentPlugInIndexForSlot(plugIn("GAIN"), 3));
    inspect(*knob);
    clickRow(browser(), piano->name() + " (2)", 0);
    EXPECT_TRUE(titlesIn(browser(), 1).contains("Gainer> Gainer>"));
    // This takes back the second Gainer, and the next undo takes back the move, after which piano
    // is (1) again.
    undo.undo();
    settle();
    EXPECT_FALSE(titlesIn(browser(), 1).contains("Gainer> Gainer>"));
    undo.undo();
    settle();
    EXPECT_THAT(titlesIn(browser(), 0).toStdString(), testing::HasSubstr((piano->name() + " (1)").toStdString()));
}

}  // namespace
