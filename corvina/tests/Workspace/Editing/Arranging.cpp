/*
 * Runs the align, distribute, group and overlap commands of the stage on a few small controls and
 * compares the results with fixed numbers. The usual path is to place controls, select some, call
 * the command and read back renderLocation or unitRect. Where undo matters, manager.saveData is
 * taken before the command and must be equal again after undoStep. On the panel y grows upward, so
 * a top edge is y plus height; on a shelf y grows towards the viewer.
 */
#include "corvina/tests/Workspace/Editing/EditedStage.h"

using ArrangingControls = EditedStage;

TEST_F(ArrangingControls, alignsAndDistributesInOneStep)
{
    using Stage = WsStandardWorkspace;
    const Controls controls {place({0, 10, 2, 2}), place({3, 13, 4, 4}), place({20, 24, 2, 6})};
    // Together the controls span x 0 to 22 and y 10 to 30. Right edges thus meet at 22, which puts
    // the 4 wide control at 18. Equal spacing shares what the widths leave: 22 - (2 + 4 + 2) = 14,
    // so 7 per gap and the middle one at 2 + 7 = 9. Equal vertical centres put it midway between
    // 11 and 27, at 19 - 2 = 17.
    const std::tuple<void (Stage::*)(), const char*, QList<QPointF>> cases[] = {
        {&Stage::alignHorizontalLeft, "Align Horizontal Left", {{0, 10}, {0, 13}, {0, 24}}},
        {&Stage::alignHorizontalRight, "Align Horizontal Right", {{20, 10}, {18, 13}, {20, 24}}},
        {&Stage::alignHorizontalCenter, "Align Horizontal Center", {{10, 10}, {9, 13}, {10, 24}}},
        {&Stage::alignVerticalTop, "Align Vertical Top", {{0, 28}, {3, 26}, {20, 24}}},
        {&Stage::alignVerticalBottom, "Align Vertical Bottom", {{0, 10}, {3, 10}, {20, 10}}},
        {&Stage::alignVerticalCenter, "Align Vertical Center", {{0, 19}, {3, 18}, {20, 17}}},
        {&Stage::distributeSpacingHorizontally, "Distribute Spacing Horizontally", {{0, 10}, {9, 13}, {20, 24}}},
        {&Stage::distributeSpacingVertically, "Distribute Spacing Vertically", {{0, 10}, {3, 16}, {20, 24}}},
        {&Stage::distributeCenterHorizontally, "Distribute Center Horizontally", {{0, 10}, {9, 13}, {20, 24}}},
        {&Stage::distributeCenterVertically, "Distribute Center Vertically", {{0, 10}, {3, 17}, {20, 24}}},
    };
    // Selected out of their order in space, so the outcome must follow from the positions and not
    // from the order of selection.
    selectOnly({controls[1], controls[2], controls[0]});
    const auto saved = manager.saveData();
    for (const auto& [arrange, name, locations] : cases) {
        (stage().*arrange)();
        settle();
        for (size_t i = 0; i < controls.size(); ++i)
            EXPECT_EQ(controls[i]->renderLocation(), locations[qsizetype(i)]) << name << ' ' << i;
        EXPECT_EQ(undo.undoActionName(), name);
        // Brings back the layout that the locations of the next case are reckoned from.
        undoStep();
        EXPECT_TRUE(manager.saveData() == saved) << name;
    }
}

TEST_F(ArrangingControls, theTopOfAShelfIsItsEdgeAwayFromTheViewer)
{
    const auto wheel = place<ShelfControl>({10, 38, 4, 4}), keyboard = place<ShelfControl>({20, 35, 30, 10});
    selectOnly({wheel, keyboard});
    stage().alignVerticalTop();
    // The keyboard is 10 deep and ends up at y 1 to 11, so the wheel, 4 deep, comes to 1 at the
    // far edge, 11 - 4 = 7 at the near one and 6 - 2 = 4 in the middle.
    EXPECT_EQ(wheel->renderLocation(), QPointF(10, 1));
    stage().alignVerticalBottom();
    EXPECT_EQ(wheel->renderLocation(), QPointF(10, 7));
    stage().alignVerticalCenter();
    EXPECT_EQ(wheel->renderLocation(), QPointF(10, 4));
    EXPECT_EQ(keyboard->renderLocation(), QPointF(20, 1));
}

TEST_F(ArrangingControls, aGroupCountsAsItsPlate)
{
    const auto first = place({12, 12, 2, 2}), second = place({16, 12, 2, 2}), loose = place({2, 40, 2, 2});
    const auto plate = place<PlainPlate>({10, 10, 10, 10});
    selectOnly({first, second, plate});
    EXPECT_TRUE(stage().isUngrouped());
    stage().setGrouped(true);
    EXPECT_TRUE(stage().isGrouped() && !stage().isUngrouped());
    stage().distributeCenterHorizontally();
    // The group is a single element, which leaves nothing to distribute.
    EXPECT_EQ(plate->renderLocation(), QPointF(10, 10));

    selectOnly({first, loose});
    stage().alignHorizontalLeft();
    // The plate's left edge goes from 10 to 2, where loose is, and takes its controls along by -8,
    // though second is not selected.
    EXPECT_EQ(second->renderLocation(), QPointF(8, 12));
    stage().setGrouped(false);
    EXPECT_EQ(stage().arrangingElements(), (Controls {first, loose}));
}

TEST_F(ArrangingControls, undoMovesBackOnlyWhatWasMoved)
{
    const auto member = place({12, 12, 2, 2}), reference = place({60, 40, 10, 10}), covered = place({62, 15, 2, 2});
    const auto plate = place<PlainPlate>({10, 10, 10, 10});
    plate->isGrouped = true;
    // Empties the undo stack after the setup, so that canUndo can be false at the end.
    undo.removeAllActions();
    selectOnly({plate, reference});
    stage().alignHorizontalRight();
    settle();
    // Moved by 50, the plate now also lies under covered. That control itself has not moved, so
    // undo must leave it alone although the plate holds it.
    EXPECT_EQ(plate->holdingPlugins(), (Controls {member, covered}));
    undoStep();
    EXPECT_EQ(member->renderLocation(), QPointF(12, 12));
    EXPECT_EQ(covered->renderLocation(), QPointF(62, 15));

    selectOnly({reference});
    stage().alignHorizontalRight();  // is where it belongs
    EXPECT_FALSE(undo.canUndo());
}

TEST_F(ArrangingControls, groupingAddsToTheFirstPlateAndDissolvesTheOthers)
{
    const auto first = place({12, 12, 2, 2}), second = place({32, 12, 2, 2}), loose = place({20, 30, 2, 2});
    const auto kept = place<PlainPlate>({10, 10, 10, 10}), dissolved = place<PlainPlate>({30, 10, 10, 10});
    // kept is involved only through first, and second only through dissolved.
    selectOnly({first, dissolved, loose});
    const auto saved = manager.saveData();
    stage().setGrouped(true);
    settle();
    EXPECT_EQ(stage().backgroundObjects(), Controls {kept});
    // The three controls span x 12 to 34 and y 12 to 32; the plate adds a margin of 1 on each
    // side.
    EXPECT_EQ(kept->unitRect(), QRectF(11, 11, 24, 22));
    EXPECT_EQ(kept->holdingPlugins().size(), 3);
    EXPECT_EQ(undo.undoActionName(), "Group");
    undoStep();
    EXPECT_TRUE(manager.saveData() == saved);
    EXPECT_EQ(kept->holdingPlugins(), Controls {first});
    EXPECT_TRUE(stage().backgroundObjectForPlugin(*second));
}

TEST_F(ArrangingControls, onlyControlsOfOneShelfOverlap)
{
    const auto left = place({20, 1, 10, 10}), right = place({30, 1, 10, 10});
    placeOnShelf(40);
    EXPECT_FALSE(stage().containsOverlappingObjects());
    // Until now the two only touched at x 30, which is no overlap; the third has a shelf of its
    // own and does not count.
    right->setRenderLocation({29.5, 1});
    stage().selectOverlappingObjects();
    EXPECT_TRUE(selectionIs({left, right}));
}

TEST_F(ArrangingControls, aNewGroupHoldsAllThatLiesOnItsPlate)
{
    const Controls controls {place({4, 2, 3, 1}), place({8, 5, 1, 1}), place({10, 10, 5, 5})};
    selectOnly({controls[0], controls[2]});
    stage().setGrouped(true);
    // The plate spans x 3 to 16 and y 1 to 16, so it also takes in the unselected control at 8, 5.
    EXPECT_EQ(stage().backgroundObjects().at(0)->holdingPlugins().size(), 3);
}

TEST_F(ArrangingControls, groupingPutsANewPlateUnderLooseControls)
{
    // On the panel the margin is 1 all round. On a shelf it is 1 at the sides and at y 0, but the
    // plate ends flush with the controls at y 11.
    const std::pair<Controls, QRectF> cases[] = {
        {{place({4, 2, 3, 1}), place({10, 10, 5, 5})}, {3, 1, 13, 15}},
        {{placeOnShelf(40), placeOnShelf(40, 60)}, {19, 0, 72, 11}},
    };
    for (const auto& [controls, rect] : cases) {
        selectOnly(controls);
        const auto saved = manager.saveData();
        stage().setGrouped(true);
        settle();
        EXPECT_EQ(undo.undoActionName(), "Group");
        undoStep();
        EXPECT_TRUE(manager.saveData() == saved);
        redoStep();
        const auto plate = stage().backgroundObjectForPlugin(*controls[0]);
        ASSERT_TRUE(plate && plate->constrainedResize());
        EXPECT_EQ(plate->unitRect(), rect);
        EXPECT_EQ(plate->holdingPlugins(), controls);

        stage().setGrouped(false);
        settle();
        EXPECT_EQ(undo.undoActionName(), "Ungroup");
        EXPECT_FALSE(plate->constrainedResize());
        undoStep();
        EXPECT_TRUE(plate->constrainedResize());
    }
}
