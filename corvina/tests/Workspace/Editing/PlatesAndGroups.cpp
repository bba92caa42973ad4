/*
 * Checks what a plate does with the controls that lie on it: which ones it holds, when they move
 * along, and what deleting and undoing do to both. Most tests place controls and a plate, select
 * some, move or delete them through the stage and then compare holdingPlugins() or positions.
 * Controls that lie under a plate's rectangle belong to it even if they were placed first. The
 * last tests turn to the margin of new groups, to cleaning up, and to the texture chains, which
 * need no stage.
 */
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/ExpectedRefusal.h"
#include "platform/testing/TemporaryFolder.h"

using PlatesAndGroups = EditedStage;

TEST_F(PlatesAndGroups, aPlateCollectsWhatLiesWhollyOnIt)
{
    // The first shares three edges with the plate and still counts as lying on it; the second
    // sticks out by 5 blocks on the right.
    const auto inside = place({10, 10, 20, 5}), across = place({25, 20, 10, 5});
    const auto onShelf = placeOnShelf(40, 0);
    // By its numbers this one would lie within the plate, but it stands on a shelf, so the plate
    // must not hold it.
    onShelf->setUnitRect({12, 12, 5, 5});
    const auto plate = place<PlainPlate>({10, 10, 20, 20});
    EXPECT_EQ(stage().viewObjects().size(), 3);
    EXPECT_EQ(plate->holdingPlugins(), Controls {inside});

    selectOnly({inside, across});
    // The two change roles: one now begins at 5, left of the plate, and the other ends at 30, just
    // on the plate's edge.
    stage().moveSelectedObject({-5, 0});
    settle();
    EXPECT_EQ(plate->holdingPlugins(), Controls {across});

    // Loading makes the stage's objects anew, so the loaded ones have to be found by identity, not
    // by the pointers from before.
    const auto identities = std::pair(plate->identity(), across->identity());
    ASSERT_TRUE(manager.loadData(manager.saveData()));
    ASSERT_EQ(stage().backgroundObjects().size(), 1);
    EXPECT_EQ(
        stage().backgroundObjects()[0]->holdingPlugins(), Controls {stage().pluginForIdentity(identities.second)});
    EXPECT_TRUE(stage().pluginForIdentity(identities.first)->isInWorkspace());
}

TEST_F(PlatesAndGroups, theInspectorOfAPlateOffersGroupingOnceThereIsAControl)
{
    const auto plate = place<WsPBackgroundPlugin>({10, 10, 20, 20});
    const auto control = place({40, 12, 5, 5});
    bool isOffered = false;
    const auto observation = plate->controller()->observe("constrainInnerObjectsEnabled",
        [&](const auto&) { isOffered = plate->controller()->valueForKey("constrainInnerObjectsEnabled").toBool(); });
    selectOnly({control});
    // Moves the control from x = 40 to 20, onto the plate. The flag turns true only if the
    // controller announces the change, since nothing else reads the value.
    stage().moveSelectedObject({-20, 0});
    settle();
    EXPECT_TRUE(isOffered);
}

TEST_F(PlatesAndGroups, whatIsDeletedTogetherComesBackTogether)
{
    const auto deleted = place({12, 12, 5, 5}), kept = place({20, 12, 5, 5});
    const auto plate = place<PlainPlate>({10, 10, 20, 20});
    // Gives the deleted control an assignment, so that comparing the saved data below also shows
    // whether undo restores that.
    assign(*deleted, Port(), 2);
    selectOnly({deleted, plate});
    const auto saved = manager.saveData();

    stage().deleteAllKeyPluginElements();
    settle();
    EXPECT_EQ(stage().selectableViewItems(), Controls {kept});
    EXPECT_TRUE(plate->isTornDown());
    EXPECT_EQ(undo.undoActionName(), "Remove Screen Control");
    // The second round undoes a deletion that was itself redone, which has to restore as much as
    // the first.
    for (int round = 0; round < 2; ++round) {
        undoStep();
        EXPECT_TRUE(manager.saveData() == saved);
        // The old plate is torn down, so the restored one is fetched from the stage.
        ASSERT_EQ(stage().backgroundObjects().size(), 1);
        EXPECT_EQ(stage().backgroundObjects()[0]->holdingPlugins().size(), 2);
        redoStep();
        EXPECT_EQ(stage().selectableViewItems(), Controls {kept});
    }
}

TEST_F(PlatesAndGroups, aSecondPressOfDeleteSparesWhatStoodOnThePlate)
{
    const auto control = place({12, 12, 5, 5});
    // The control is not selected, only the plate under it. If deleting the plate selected what
    // stood on it, the second press would take the control away.
    selectOnly({place<PlainPlate>({10, 10, 20, 20})});
    for (int press = 0; press < 2; ++press) {
        stage().deleteAllKeyPluginElements();
        settle();
        EXPECT_EQ(stage().selectableViewItems(), Controls {control});
    }
}

TEST_F(PlatesAndGroups, aGroupedPlateTakesItsControlsAlong)
{
    const auto control = place({12, 12, 5, 5});
    const auto plate = place<PlainPlate>({10, 10, 20, 20});
    selectOnly({plate});
    stage().moveSelectedObject({1, 0});
    EXPECT_EQ(control->renderLocation(), QPointF(12, 12));
    plate->isGrouped = true;
    // The control is both selected and carried by its plate, yet must move once: to 13, not 14.
    selectOnly({plate, control});
    stage().moveSelectedObject({1, 0});
    EXPECT_EQ(control->renderLocation(), QPointF(13, 12));
    settle();

    // The plate stands at (12, 10) by now. Placing it at (42, 20) shifts it by 30 and 10, which
    // takes the control from (13, 12) to (43, 22).
    stage().setPluginModelToRenderLocationUndoString(plate->pluginModel(), {42, 20}, "Place");
    settle();
    EXPECT_EQ(control->renderLocation(), QPointF(43, 22));
    undoStep();
    EXPECT_EQ(control->renderLocation(), QPointF(13, 12));
    // The plate would begin left of the stage, so the control stays where it is.
    stage().setPluginModelToRenderLocationUndoString(plate->pluginModel(), {-1, 10}, "Place");
    EXPECT_EQ(control->renderLocation(), QPointF(13, 12));
}

TEST_F(PlatesAndGroups, aNewPlateHasAMarginWithinItsShelf)
{
    const auto corner = place({0, 0, 3, 1}), other = place({4, 2, 3, 1});
    // One block of margin on each side turns 4 to 7 by 2 to 3 into 3 to 8 by 1 to 4. With the
    // corner control the margin would begin at -1 and is cut off at 0.
    EXPECT_EQ(WsPluginGroups::rectContainingPlugins({other}), QRectF(3, 1, 5, 3));
    EXPECT_EQ(WsPluginGroups::rectContainingPlugins({corner, other}), QRectF(0, 0, 8, 4));

    const auto onShelf = placeOnShelf(40);
    // Controls from the panel and from a shelf cannot share a group. The expected refusal has to
    // be announced before the call that causes it.
    const ExpectedRefusal refusal("isSittingOnShelf == [anObject sitsOnShelf]");
    EXPECT_FALSE(stage().pluginGroups()->createNewGroupWithPluginSet({other, onShelf}));
}

TEST_F(PlatesAndGroups, cleaningUpRemovesWhatStandsNowhere)
{
    const auto kept = place({0, 0, 3, 3}), lost = place({5, 5, 3, 3});
    // Set on the model directly, because moving through the stage would not let a control go below
    // 0.
    lost->pluginModel()->setRenderLocation({5, -1});
    shelves().createShelfAtRow(30);
    stage().cleanupPlugins();
    EXPECT_EQ(stage().viewObjects(), Controls {kept});
    // The empty shelf at row 30 has gone as well; the one that is left does not depend on any
    // control.
    EXPECT_EQ(shelves().shelves().size(), 1);
}

TEST(TextureChain, isReadFromItsPackageOnce)
{
    const auto dark = WsGLTextureChain::textureChainForNameInBundle("PanelBackgroundDark");
    ASSERT_TRUE(dark);
    EXPECT_EQ(WsGLTextureChain::textureChainForNameInBundle("PanelBackgroundDark"), dark);
    EXPECT_EQ(WsGLTextureChain::textureChainForNameInBundle("No Such Plate"), nullptr);
    const auto key = WsGLNewContextKey();
    ASSERT_TRUE(dark->textureForKey(key));
    EXPECT_EQ(dark->textureForKey(key), dark->textureForKey(key));
    // A texture belongs to its key: the same key gives the same texture again, a new key gives
    // another.
    EXPECT_NE(dark->textureForKey(key), dark->textureForKey(WsGLNewContextKey()));

    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path());
    EXPECT_EQ(WsGLTextureChain(path).textureBounds(), QRectF());
    const QVariantMap description {{"Base Name", "../Plate.png"}, {"Width", 64}, {"Height", 64},
        {"Location", QVariantMap {{"Left", 0.1}, {"Right", 0.2}, {"Bottom", 0.05}, {"Top", 0.15}}}};
    folder.write("Description", writePropertyList(description, PropertyListFormat::Xml).toStdString());
    const WsGLTextureChain foreign(path);
    // The location holds insets from each side: 1 - 0.1 - 0.2 leaves a width of 0.7, and 1 - 0.05
    // - 0.15 a height of 0.8.
    EXPECT_EQ(foreign.textureBounds(), QRectF(0.1, 0.05, 0.7, 0.8));
    EXPECT_EQ(foreign.textureName(), "");
}
