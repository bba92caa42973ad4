// Copy and paste of screen controls, and grouped controls.
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

struct Copying : EditedStage {
    // Replaces the selection, because the stage archives what is selected. Tests that check the
    // selection afterwards rely on this.
    QByteArray copyOf(const Controls& controls)
    {
        selectOnly(controls);
        return stage().encodedArchiveForCopyingTarget();
    }
    // Returns the added controls, or an empty list if nothing was pasted. It settles first, so
    // callers can look at the undo stack and the layout at once.
    Controls paste(const QByteArray& copy, bool retainIdentity = false)
    {
        auto pasted = stage().addObjectsFromEncodedDataRetainIdentity(copy, retainIdentity);
        settle();
        return pasted;
    }
    QVariantList mappingsOf(const WsPluginFactory& control) const
    {
        return manager.parameterMappingMap()->objectsForKey(control.identity());
    }
    std::optional<WsController> controllerOf(const WsPluginFactory& control) const
    {
        return manager.hardwareSetup()->uncheckedControllerForPluginIdentity(control.identity());
    }
    // The controller that the value is sent to.
    std::optional<WsController> outputOf(const WsPluginFactory& control) const
    {
        const auto setup = manager.hardwareSetup();
        const bool isEnabled =
            setup->globalSettingValueForKeyAndIdentity(WsHardwareSetup::outputEnabledSetting, control.identity())
                .toBool();
        // A controller that is stored while the setting is off counts as none, so a paste that
        // carried over only one of the two is noticed.
        return isEnabled ? setup->uncheckedOutputControllerForPluginIdentity(control.identity()) : std::nullopt;
    }
    // Gives the control everything that a copy may have to carry: an input controller, a different
    // output controller with its setting switched on, and one mapping. All of it is stored under
    // the identity of the control, not in the control.
    void assignAndMap(const WsPluginFactory& control)
    {
        assign(control, Port(), 3);
        const auto setup = manager.hardwareSetup();
        setup->setPluginIdentityForOutputController(
            control.identity(), WsController(Port(), 5, 7, WsController::Absolute));
        setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, control.identity());
        manager.parameterMappingMap()->setObjectsForKey(
            {variantOf(WsSameAsInputMIDIParameterMapping::midiMappingWithIdentity(control.identity()))},
            control.identity());
    }
};

}  // namespace

TEST_F(Copying, eachPasteIsFurtherAwayAndHasItsOwnMappingsAndController)
{
    const auto control = place({20, 40, 10, 10});
    assignAndMap(*control);
    // The same archive is pasted three times, so the growing distance cannot come from the copy:
    // the pastes land at 22, 38, then 24, 36, then 26, 34.
    const auto copy = copyOf({control});
    for (int count = 1; count <= 3; ++count) {
        const auto pasted = paste(copy);
        ASSERT_EQ(pasted.size(), 1);
        EXPECT_EQ(pasted[0]->renderLocation(), QPointF(20 + 2 * count, 40 - 2 * count));
        EXPECT_NE(pasted[0]->identity(), control->identity());
        EXPECT_EQ(controllerOf(*pasted[0]), controllerOf(*control));
        // Two missing controllers would be equal as well, hence the check that there is one.
        EXPECT_TRUE(outputOf(*pasted[0]) && outputOf(*pasted[0]) == outputOf(*control));
        EXPECT_EQ(mappingsOf(*pasted[0]).size(), 1);
        EXPECT_TRUE(selectionIs(pasted));
        EXPECT_EQ(undo.undoActionName(), "Add Screen Control");
    }
    // Takes back the last paste alone: of the original and its three copies, three controls are
    // left.
    undoStep();
    EXPECT_EQ(stage().viewObjects().size(), 3);
}

TEST_F(Copying, undoSelectsAgainWhatWasCopied)
{
    const Controls copied {place({20, 40, 10, 10}), place({40, 40, 10, 10})};
    selectOnly(copied);
    ASSERT_EQ(paste(copyOf(copied)).size(), 2);
    // The second round shows that redo leaves an undo step that still knows the old selection.
    for (int round = 0; round < 2; ++round) {
        undoStep();
        EXPECT_TRUE(selectionIs(copied)) << round;
        redoStep();
        EXPECT_EQ(stage().keyPluginElementsSet().size(), 2);
        EXPECT_FALSE(copied[0]->isSelectedPlugin());
    }
}

TEST_F(Copying, whatWasCutReturnsToItsPlaceAsTheSameControl)
{
    const auto onPanel = place({125, 40, 10, 10});  // no copy would fit beside it
    const auto onShelf = placeOnShelf(14);
    // A row between two whole ones, so a paste that rounded it would be caught.
    onShelf->shelf()->_setRow(14.5F);
    for (const auto& control : Controls {onPanel, onShelf}) {
        assignAndMap(*control);
        // Identity, place and row are noted while the control still stands, to compare the pasted
        // one with.
        const auto identity = control->identity();
        const auto rect = control->unitRect();
        const auto row = control->shelf()->row();
        const auto copy = copyOf({control});
        stage().deleteAllKeyPluginElements();
        settle();
        // The old identity has to be free before the paste can take it over.
        ASSERT_FALSE(stage().pluginForIdentity(identity));

        const auto pasted = paste(copy, true);
        ASSERT_EQ(pasted.size(), 1);
        EXPECT_EQ(pasted[0]->identity(), identity);
        EXPECT_EQ(pasted[0]->unitRect(), rect);
        EXPECT_EQ(pasted[0]->shelf()->row(), row);
        EXPECT_TRUE(controllerOf(*pasted[0]) && outputOf(*pasted[0]));
        EXPECT_EQ(mappingsOf(*pasted[0]).size(), 1);
    }
}

TEST_F(Copying, whatWasCutAndBroughtBackByUndoIsPastedBesideItself)
{
    const auto copy = copyOf({place({20, 40, 10, 10})});
    stage().deleteAllKeyPluginElements();
    settle();
    undoStep();
    // Asks to retain the identity as after any cut, but undo has put the original back, so the
    // paste is offset by 2, -2 like an ordinary copy.
    const auto pasted = paste(copy, true);
    ASSERT_EQ(pasted.size(), 1);
    EXPECT_EQ(pasted[0]->renderLocation(), QPointF(22, 38));
}

TEST_F(Copying, aPasteTiltsAShelfThatIsThereOnlyWhileItStands)
{
    const auto copied = placeOnShelf(12), there = placeOnShelf(8, 60);
    // Only 2 deep and starting at x 60, it leaves room for the copy, which is 30 wide and comes
    // from x 20.
    there->setUnitRect({60, 1, 10, 2});
    auto& shelf = *there->shelf();
    shelf.setRotationAngle(0.35F);
    settle();
    const float before = shelf.trueRotationAngle();
    ASSERT_EQ(paste(copyOf({copied})).size(), 1);
    // The copy has joined this shelf and brought along the angle of the shelf it came from.
    EXPECT_FLOAT_EQ(shelf.rotationAngle(), copied->shelf()->rotationAngle());
    EXPECT_NE(shelf.trueRotationAngle(), before);
    undoStep();
    // Compared exactly, since undo has to bring back the very same value and not a recomputed one.
    EXPECT_EQ(shelf.trueRotationAngle(), before);

    copied->shelf()->setRotationAngle(1.2F);  // too steep for the lower row
    settle();
    EXPECT_TRUE(paste(copyOf({copied})).empty());
    EXPECT_EQ(shelf.trueRotationAngle(), before);
}

TEST_F(Copying, aPasteThatDoesNotFitOrIsDamagedChangesNothing)
{
    // A copy is shifted by 2 to the right, which would take corner from 140 to 142 and nearEdge
    // from 138.25 to 140.25, just past the stage width of 140.
    const auto corner = place({120, 1, 20, 10}), nearEdge = place({128.75, 40, 9.5, 10});
    const auto onShelf = placeOnShelf(3);
    for (const auto& control : Controls {corner, nearEdge, onShelf}) {
        const auto copy = copyOf({control});
        const auto shelfCount = shelves().shelves().size();
        EXPECT_TRUE(paste(copy).empty());
        EXPECT_TRUE(selectionIs({control}));
        // A refused paste must not leave an empty shelf behind either.
        EXPECT_EQ(shelves().shelves().size(), shelfCount);
    }
    const auto copy = copyOf({corner});
    // No data at all, the bare header of a binary property list, and an archive that breaks off
    // halfway. Each must give a message as well as an empty result.
    for (const auto& damaged : {QByteArray(), QByteArray("bplist00"), copy.first(copy.size() / 2)}) {
        QString error;
        EXPECT_TRUE(stage().addObjectsFromEncodedDataRetainIdentity(damaged, false, &error).empty());
        EXPECT_FALSE(error.isEmpty());
        EXPECT_TRUE(selectionIs({corner}));
    }
}

TEST_F(Copying, whatStoodAboveASmallerStageIsPastedWithinIt)
{
    stage().viewState()->setViewSize({1680, 1260});
    const auto copy = copyOf({place({20, 90, 10, 10})});
    stage().deleteAllKeyPluginElements();
    stage().viewState()->setViewSize(WsViewState::defaultViewSize());
    const auto pasted = paste(copy);
    ASSERT_EQ(pasted.size(), 1);
    // With its top at 100 the control is too high for the default stage of 87. It is first brought
    // down to 87 - 10 = 77 and then shifted by 2, -2 like other pastes.
    EXPECT_EQ(pasted[0]->renderLocation(), QPointF(22, 75));
}

TEST_F(Copying, aGroupIsCopiedWithWhatStandsOnItsPlate)
{
    const auto first = place({20, 40, 10, 10}), second = place({40, 40, 10, 10});
    selectOnly({first, second});
    stage().setGrouped(true);
    settle();
    const auto plate = stage().backgroundObjects().at(0);
    const auto pasted = paste(copyOf({plate}));
    // The plate alone was selected, yet both controls on it come along.
    ASSERT_EQ(pasted.size(), 3);
    ASSERT_EQ(stage().backgroundObjects().size(), 2);
    const auto newPlate = stage().backgroundObjects()[1];
    EXPECT_TRUE(newPlate->constrainedResize());
    EXPECT_EQ(newPlate->renderLocation(), plate->renderLocation() + QPointF(2, -2));

    plate->setConstrainedResize(false);
    // Without the constraint the plate is no group any more and is copied by itself.
    EXPECT_EQ(paste(copyOf({plate})).size(), 1);
}

TEST_F(Copying, aCopiedGroupStandsOnItsOwnPlateThoughItOverlapsTheOriginal)
{
    const auto control = place({20, 30, 5, 5});
    const auto plate = place<PlainPlate>({15, 20, 20, 20});
    plate->isGrouped = true;
    // The copy lies only 2 units away, so both controls are within the bounds of both plates: the
    // original at 20, 30 and the copied one at 22, 28. Bounds alone could not tell which plate
    // holds which control.
    const auto pasted = paste(copyOf({plate}));
    ASSERT_EQ(pasted.size(), 2);
    EXPECT_EQ(plate->holdingPlugins(), Controls {control});
    EXPECT_EQ(stage().backgroundObjects().at(1)->holdingPlugins().size(), 1);
}

TEST_F(Copying, aGroupedControlKeepsItsLookButNeitherAssignmentsNorMappings)
{
    const auto knob = addMixerControl(stage(), "Round Knob", {20, 40, 10, 14});
    knob->setObjectName("Cutoff");
    assignAndMap(*knob);
    selectOnly({knob});
    stage().setGrouped(true);
    settle();
    const auto copy = stage().encodedArchiveFromSelectedGroup();
    KeyedUnarchiver archive(copy);
    // One entry for the knob and one for its plate.
    EXPECT_EQ(archive.decodeObjectForKey("MetaData").toList().size(), 2);
    EXPECT_FALSE(archive.decodeBoolForKey("SitsOnShelf"));

    // Stands in for the data of a drag that carries the group. Width and height are those of the
    // plate: the knob's 10 by 14 and a margin of 1 on each side.
    stage().setDraggingPlist({{"MetaType", true}, {"ArchiveData", copy}, {"Width", 12.F}, {"Height", 16.F},
        {"keyPluginElementsRect", archive.decodeObjectForKey("keyPluginElementsRect")}, {"SitsOnShelf", false}});
    const auto made = stage().createItemAtLocationInShelf(pixelOf({90, 50}));
    settle();
    ASSERT_EQ(made.size(), 2);
    // The order of the created controls is not relied on, so the knob is found by not being a
    // background object.
    const auto copied = std::ranges::find_if(made, [](auto& each) { return !each->isBackgroundObject(); });
    EXPECT_EQ(std::dynamic_pointer_cast<WsPMixerPlugin>(*copied)->objectName(), "Cutoff");
    const auto plate = (*copied == made[0] ? made[1] : made[0]);
    // The middle of the group, not its corner, goes to the drop location.
    EXPECT_LT((plate->unitRect().center() - QPointF(90, 50)).manhattanLength(), 0.1);
    // Unlike a paste, a control made from a stored group starts unassigned and unmapped, even
    // though the original had both.
    EXPECT_FALSE(controllerOf(**copied));
    EXPECT_TRUE(mappingsOf(**copied).isEmpty());

    // As when it is dragged onto the stage from below.
    const auto atEdge = stage().createItemAtLocationInShelf(pixelOf({139, 0}));
    ASSERT_EQ(atEdge.size(), 2);
    // Centred on 139, 0, the plate would stick out to the right and below, so the group has to be
    // pushed inside as a whole.
    for (const auto& control : atEdge)
        EXPECT_TRUE(QRectF(0, 0, 140, 87).contains(control->unitRect()));
}
