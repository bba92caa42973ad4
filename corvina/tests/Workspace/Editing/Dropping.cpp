// What is dragged onto the stage, from the palette or as a copy.
#include <QMimeData>

#include "corvina/Source/Workspace/Palette/StagePasteboard.h"
#include "corvina/Source/Workspace/Palette/WsPDragProxyPrototype.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/archives/PropertyList.h"

namespace {

// Plays one drag session against the stage. A test hands over the description first, either with
// setDraggingPlist() or through dragCopyOf(), then calls dragTo() as often as the pointer moves,
// and ends with drop() or leave(). While the pointer moves, undo registration is off, so the
// single step that drop() adds at its end is what undoStep() takes back.
struct Dropping : EditedStage {
    // Describes a palette item 10 blocks wide and 8 deep. The class name has to be a registered
    // one if the stage is to make the control, and SitsOnShelf is given apart from the class, so a
    // test that passes a shelf class has to set both.
    static QVariantMap item(const char* className = "RecordingControl", bool sitsOnShelf = false)
    {
        return {{"Class", className}, {"Width", 10.F}, {"Height", 8.F}, {"SitsOnShelf", sitsOnShelf},
            {"MetaType", false}};
    }
    // Returns whether the item is on the stage.
    bool dragTo(const QPointF& block)
    {
        bool isOnStage;
        {
            // The guard lives just for this call. It has gone before settle() ends the user's
            // action, so undo works normally again by then.
            const UndoRegistrationDisabled withoutUndo(&undo);
            isOnStage = stage().setDragAtLocationWithPasteboard(pixelOf(block), pasteboard);
        }
        settle();
        return isOnStage;
    }
    void drop(const QPointF& block)
    {
        {
            // Placing the control is not registered for undo here; newlyCreatedUndoForSelection()
            // does that for the whole drop. It has to wait until the main thread has merged
            // plates, so that undo can bring back a plate that was swallowed and take away the
            // dropped one.
            const UndoRegistrationDisabled withoutUndo(&undo);
            stage().finishDraggingTargetAtLocation(pixelOf(block));
        }
        mainThread.run();  // merges plates
        stage().newlyCreatedUndoForSelection();
        settle();
    }
    void leave()
    {
        // Unlike drop(), this registers no step and does not end the user's action. The main
        // thread still gets its turn, to finish what the withdrawn drag has left to do.
        const UndoRegistrationDisabled withoutUndo(&undo);
        stage().resetDraggingTarget();
        mainThread.run();
    }
    // Copies the selection as if it were picked up by one of its controls. The point is given in
    // blocks of the shelf or panel, not relative to the held control.
    void dragCopyOf(const std::shared_ptr<WsPluginFactory>& held, const QPointF& pointInShelf)
    {
        QList<QVariantMap> copied;
        for (const auto& control : stage().encodingGroupFromSelection())
            copied.append(control->extendedObjectType());
        const auto data = WsPDragProxyPrototype::dragProxyForIdentityAtPointArchivedPluginsObjectInfo(
            held->identity(), pointInShelf, stage().encodedArchiveForCopyingTarget(held), copied);
        // A failed assertion returns from this helper alone. The test goes on with an empty
        // pasteboard, and its dragTo() is what fails next.
        ASSERT_TRUE(data);
        for (const auto& format : data->formats())
            pasteboard.setData(format, data->data(format));
        // The description is read back from the pasteboard's own data instead of being built here,
        // so the writing side and the reading side are tested together.
        stage().setDraggingPlist(readPropertyList(data->data(pasteboardType::plugin)).toMap());
    }

    // Stays empty for drags from the palette. dragCopyOf() fills it, and dragTo() passes it along
    // with every move. Each test has a fixture of its own, so nothing carries over.
    QMimeData pasteboard;
};

}  // namespace

TEST_F(Dropping, aControlIsUnderThePointerBeforeTheDropWhichIsOneStepOfUndo)
{
    const auto other = place({100, 70, 10, 10});
    selectOnly({other});
    // Forgets the steps of placing the other control. Otherwise canUndo() would be true below
    // whatever the drag did.
    undo.removeAllActions();
    stage().setDraggingPlist(item());
    EXPECT_TRUE(dragTo({50, 40}));
    EXPECT_TRUE(dragTo({60.25, 50.5}));
    ASSERT_EQ(stage().viewObjects().size(), 2);
    const auto control = stage().viewObjects()[1];
    // The control hangs by its centre: 10 by 8 blocks around (60.25, 50.5) begin at (55.25, 46.5).
    // Rounding to whole blocks would shift the centre by more than the 0.1 that is allowed.
    EXPECT_LT((control->unitRect().center() - QPointF(60.25, 50.5)).manhattanLength(), 0.1);
    EXPECT_FALSE(undo.canUndo());
    drop({60.25, 50.5});
    EXPECT_TRUE(selectionIs({control}));
    EXPECT_EQ(undo.undoActionName(), "Add Screen Control");

    undoStep();
    // Nothing is left to undo after one step, so making, moving and dropping were registered as
    // one.
    EXPECT_FALSE(undo.canUndo());
    EXPECT_EQ(stage().viewObjects(), Controls {other});
    redoStep();
    EXPECT_EQ(stage().viewObjects().size(), 2);
}

TEST_F(Dropping, aWideControlStandsAtTheEdgeThatItIsDroppedAt)
{
    const auto keyboard = placeOnShelf(15);
    for (const bool isOnShelf : {false, true}) {
        for (const double x : {10.0, 130.0}) {
            SCOPED_TRACE(isOnShelf ? "on a shelf, " + std::to_string(x) : std::to_string(x));
            auto wide = item(isOnShelf ? "ShelfControl" : "RecordingControl", isOnShelf);
            wide["Width"] = 80.F;
            stage().setDraggingPlist(wide);
            // Row 13 is close enough to the keyboard's shelf at row 15 for the control to land on
            // it.
            const double y = isOnShelf ? 13 : 50;
            ASSERT_TRUE(dragTo({x, y}));
            drop({x, y});
            const auto control = stage().activePluginElement();
            EXPECT_EQ(control->shelf() == keyboard->shelf(), isOnShelf);
            // Centred on the pointer, 80 blocks would reach from -30 to 50 at x = 10, and from 90
            // to 170 at x = 130. The stage is 140 wide, so the control has to be pushed in until
            // it stands at 0 or at 140.
            EXPECT_NEAR(x < 70 ? control->unitRect().left() : control->unitRect().right() - 140, 0, 1);
            // Takes the control away again, so that each pass begins with just the keyboard.
            undoStep();
        }
    }
}

TEST_F(Dropping, undoLeavesTheConcertUnchangedThoughTheControlHadMappingsOfItsOwn)
{
    for (const auto* className : {"WsPSSPlugin", "WsPMSDrumPads"}) {
        // Cleared for each class, so the flag tells of this one drop and its undo.
        document.updateChangeCount(Document::ChangeKind::Cleared);
        stage().setDraggingPlist(item(className));
        ASSERT_TRUE(dragTo({50, 40}));
        drop({50, 40});
        EXPECT_TRUE(document.isDocumentEdited());
        undoStep();
        EXPECT_FALSE(document.isDocumentEdited()) << className;
    }
}

TEST_F(Dropping, undoLeavesNoPlateThatWasDroppedOntoAnother)
{
    const auto plate = place<PlainPlate>({20, 20, 60, 40});
    undo.removeAllActions();
    stage().setDraggingPlist(item("PlainPlate"));
    // The new plate covers 45 to 55 by 31 to 39 and lies wholly within the old one, which
    // therefore stays as the only plate.
    dragTo({50, 35});
    drop({50, 35});
    EXPECT_EQ(stage().backgroundObjects(), Controls {plate});
    undoStep();
    EXPECT_EQ(stage().backgroundObjects(), Controls {plate});

    const auto small = place<PlainPlate>({100, 40, 4, 4});
    stage().setDraggingPlist(item("PlainPlate"));
    // Now the other way round: the new plate covers 97 to 107 by 38 to 46 and swallows the small
    // one at 100 to 104 by 40 to 44. The small one leaves the stage, and undo has to bring it
    // back.
    dragTo({102, 42});
    drop({102, 42});
    EXPECT_FALSE(small->standardWorkspace());
    undoStep();
    EXPECT_EQ(stage().backgroundObjects().size(), 2) << "the merged plate is there again, and the dropped one is not";
}

TEST_F(Dropping, aDragThatLeavesTakesBackOnlyWhatItHasMade)
{
    const auto own = place({20, 20, 10, 10});
    selectOnly({own});
    stage().setDraggingPlist(item());
    leave();  // before anything was made
    EXPECT_TRUE(selectionIs({own}));

    stage().setDraggingPlist(item());
    EXPECT_TRUE(dragTo({50, 40}));
    leave();
    // The control made by the drag is gone, while the one that was selected before is neither torn
    // down nor deselected.
    EXPECT_EQ(stage().viewObjects(), Controls {own});
    EXPECT_FALSE(own->isTornDown());
    EXPECT_TRUE(selectionIs({own}));
}

TEST_F(Dropping, whatIsNoScreenControlOrDoesNotFitIsRefused)
{
    for (const char* className : {"", "WsPatch", "WsPMixerPlugin", "WsPluginModel"}) {
        stage().setDraggingPlist(item(className));
        EXPECT_FALSE(dragTo({50, 40})) << className;
        leave();
    }
    auto huge = item();
    // A finite number, but far wider than the stage, so the item is refused for its size though
    // its class is a good one.
    huge["Width"] = 1e30F;
    stage().setDraggingPlist(huge);
    EXPECT_FALSE(dragTo({50, 40}));
    leave();
    // The plain item that other tests drop in layout mode is refused as soon as the mode is
    // another.
    setMode(WsWindowMode::Edit);
    stage().setDraggingPlist(item());
    EXPECT_FALSE(dragTo({50, 40}));
    EXPECT_TRUE(stage().viewObjects().empty());
}

TEST_F(Dropping, aShelfControlBringsItsShelfAlongAndMovesToOneThatIsThere)
{
    const auto keyboard = placeOnShelf(15);
    stage().setDraggingPlist(item("ShelfControl", true));
    settle();
    EXPECT_TRUE(dragTo({70, 60}));
    EXPECT_TRUE(dragTo({70, 50}));
    ASSERT_EQ(stage().viewObjects().size(), 2);
    const auto own = stage().viewObjects()[1]->shelf();
    EXPECT_NE(own, keyboard->shelf());
    // As long as no other shelf is near, the control stands on one of its own, whose row follows
    // the pointer from 60 to 50.
    EXPECT_NEAR(own->row(), 50, 1);

    EXPECT_TRUE(dragTo({70, 13}));
    drop({70, 13});
    ASSERT_EQ(stage().viewObjects().size(), 2);
    EXPECT_EQ(stage().viewObjects()[1]->shelf(), keyboard->shelf());
    // Two remain: the keyboard's shelf, and the one that is there even when no control stands on a
    // shelf.
    EXPECT_EQ(shelves().shelves().size(), 2) << "the shelf in between has gone";
}

TEST_F(Dropping, aKeyboardThatIsDraggedAcrossAShelfLeavesItsPedalsToTheKeyboardThere)
{
    const auto shelf = shelves().createShelfAtRow(15);
    const auto keyboard =
        WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>({20, 1, 30, 10}, shelf, stage());
    stage().addViewItems({keyboard});
    settle();
    stage().setDraggingPlist(item("WsPKBPlugin", true));
    EXPECT_TRUE(dragTo({70, 13}));
    // The dragged keyboard stands on this shelf for a moment and leaves again. The shelf must
    // still name the first keyboard afterwards, neither the visitor nor none.
    ASSERT_EQ(shelf->pluginCount(), 2);
    EXPECT_TRUE(dragTo({70, 60}));
    drop({70, 60});
    ASSERT_EQ(shelf->pluginCount(), 1);
    EXPECT_EQ(shelf->keyboardIdentity(), keyboard->identity());
}

TEST_F(Dropping, aCopyOfTheSelectionKeepsItsPlaceToThePointer)
{
    const auto left = place({20, 30, 10, 10}), right = place({40, 35, 10, 10});
    const auto onShelf = placeOnShelf(12);
    selectOnly({left, right, onShelf});
    // The pointer holds the right control 2 blocks from its left and 1 above its bottom. Dropped
    // at (62, 56), its copy begins at (60, 55), and the left one keeps its distance of 20 and 5,
    // at (40, 50).
    dragCopyOf(right, {42, 36});
    EXPECT_TRUE(dragTo({42, 36}));
    EXPECT_TRUE(dragTo({62, 56}));
    drop({62, 56});
    ASSERT_EQ(stage().viewObjects().size(), 5) << "what stands on a shelf is not copied with the panel's";
    EXPECT_TRUE(selectionIs({stage().viewObjects()[3], stage().viewObjects()[4]}));
    QList<QPointF> places;
    for (const auto& control : stage().keyPluginElementsSet())
        places.append(control->renderLocation());
    // The selection promises no order, so the copies are told apart by x: the left one first.
    std::ranges::sort(places, {}, &QPointF::x);
    EXPECT_LT((places[0] - QPointF(40, 50)).manhattanLength(), 0.1);
    EXPECT_LT((places[1] - QPointF(60, 55)).manhattanLength(), 0.1);
    EXPECT_EQ(left->renderLocation(), QPointF(20, 30));
    EXPECT_EQ(Key::fromVariant(KeyedUnarchiver::unarchivedObject(pasteboard.data(pasteboardType::pluginIdentity))),
        right->identity());
}

TEST_F(Dropping, aShelfControlOnItsWayLeavesTheOtherShelvesWhereTheyWere)
{
    const auto keyboard = placeOnShelf(15, 30);
    auto pedal = item("ShelfControl", true);
    for (const float depth : {8.F, 13.F}) {
        pedal["Height"] = depth;
        for (int from = 5; from <= 25; ++from) {
            for (const int way : {-5, -2, 0, 2, 5}) {
                SCOPED_TRACE(QString("%1 deep, from %2 by %3").arg(depth).arg(from).arg(way).toStdString());
                stage().setDraggingPlist(pedal);
                // The results are not looked at, since the shelves must be as before whether or
                // not a place is found. The pedal is 10 wide around x = 15 and so passes to the
                // left of the keyboard, which begins at 30.
                dragTo({15.0, double(from)});
                dragTo({15.0, double(from + way)});
                leave();
                EXPECT_EQ(keyboard->shelf()->row(), 15);
                EXPECT_EQ(shelves().shelves().size(), 2);
                // Puts the shelf back in case the check above has failed, so that one bad case
                // does not make all later ones fail too.
                keyboard->shelf()->_setRow(15);
                settle();
            }
        }
    }
}
