// Key ranges under the mouse.
#include <gtest/gtest.h>

#include <QScrollArea>
#include <QScrollBar>

#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Inspector/WsChannelController.h"
#include "corvina/Source/Mixer/SplitPoints/KeyPlaces.h"
#include "corvina/Source/Mixer/SplitPoints/WsSplitPointView.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "platform/testing/Screen.h"

namespace {

// Checks where the keys of the drawn keyboard lie, and then works the editor of key ranges with a
// simulated mouse. The fixture puts two channels of a patch and one of the concert on the same
// keyboard, shows the editor inside its inspector, and turns a note and a channel into a point of
// the view. A test presses, drags or clicks at such points and reads the range back from the
// channel's layer, often as text such as "36-59". drag() settles the event loop itself; after
// direct use of mouse(), the test has to do so where it matters.
TEST(KeyPlaces, keysLieSideBySideAndMeetTheColumnsAtEachC)
{
    const auto& keys = keyPlaces::keys();
    for (int note = 0; note < keyPlaces::keyCount; ++note) {
        const auto& key = keys[size_t(note)];
        EXPECT_EQ(keyPlaces::keyAt(key.upper.center()), note);
        EXPECT_EQ(key.lower.isEmpty(), keyPlaces::isBlack(note));
        if (note % 12 == 0)
            EXPECT_EQ(key.lower.left(), keyPlaces::notePosition(note));
    }
    // Note 127 is a G, so the last octave is cut short: its five white keys fill the eight columns
    // from 120 to 127.
    EXPECT_EQ(keys[127].lower.right(), keyPlaces::notePosition(128));
    EXPECT_EQ(keyPlaces::keyAt({keyPlaces::width + 1.0, 50}), -1);
}

// Two channels of a patch and one of the concert on one keyboard, 36 to 59, 60 to 84 and 0 to 20.
struct LayerEditor : testing::Test, ConcertWithLayout {
    LayerEditor()
    {
        // The second number is a length, not a note: 36 + 24 - 1 = 59 is the last note.
        low->keyboardLayer()->setNoteRange({36, 24});
        high->keyboardLayer()->setNoteRange({60, 25});
        shared->keyboardLayer()->setNoteRange({0, 21});
        for (const auto& channel : {low, high, shared})
            channel->keyboardLayer()->setKeyboardIndex(0);
        document.setCurrentNode(patch);
        // Only this channel is handed to the inspector, yet the tests find and drag the bars of
        // the other two as well.
        channels->setChannels({low});
        auto editor = std::make_unique<WsSplitPointView>(std::make_shared<WsSplitPointController>(&document, channels));
        // The inspector takes over the ownership below; this pointer is kept to reach the view.
        view = editor.get();
        inspector = newSplitPointInspector(std::move(editor));
        inspector->resize(1600, 260);
        showOnScreen(*inspector);
        // Ends the action of the setup, so that the first undo of a test does not reach back into
        // it.
        endAction();
    }
    ~LayerEditor() override
    {
        // Reset by hand because members are destroyed only after this body, which would be after
        // the shared controller is released.
        inspector.reset();
        WsGraphPanelController::releaseSharedInstance();
    }

    // In the middle of the note's column, in the row of that channel.
    QPoint at(int note, const std::shared_ptr<WsAbstractChannel>& channel) const
    {
        // Compares engines instead of channel objects, so an alias finds the row it shares with
        // its original. Rows count upwards: the middle of row 0 is 66 + 8 = 74 pixels above the
        // lower edge, that of row 1 is 90.
        for (const auto& layer : view->controller().keyboardLayers())
            if (layer.effective->channelEngine() == channel->channelEngine())
                return {keyPlaces::notePosition(note) + 6, view->height() - 66 - 16 * layer.row - 8};
        ADD_FAILURE() << "The layer is not shown";
        return {};
    }
    QPoint onKey(int note) const
    {
        return QPoint(0, view->height() - keyPlaces::keyboardHeight)
            + keyPlaces::keys()[size_t(note)].upper.center().toPoint();
    }
    void drag(QPoint from, QPoint to, Qt::KeyboardModifiers modifiers = {})
    {
        mouse().press(from, modifiers);
        // Multiplying before dividing makes the fourth step land exactly on the target, where the
        // button is then released.
        for (int step = 1; step <= 4; ++step)
            mouse().move(from + (to - from) * step / 4);
        mouse().release(to);
        settle();
    }
    Mouse mouse() const { return {*view}; }
    static QString rangeOf(const std::shared_ptr<WsAbstractChannel>& channel)
    {
        const auto layer = channel->keyboardLayer();
        return QStringLiteral("%1-%2").arg(layer->lowNote()).arg(layer->highNote());
    }

    // The base classes are constructed first, so patch and document exist when these initializers
    // call add().
    const std::shared_ptr<WsAbstractChannel> low = add(WsChannelType::Instrument, patch);
    const std::shared_ptr<WsAbstractChannel> high = add(WsChannelType::Instrument, patch);
    const std::shared_ptr<WsAbstractChannel> shared = add(WsChannelType::Instrument, document.concert());
    const std::shared_ptr<WsChannelController> channels = std::make_shared<WsChannelController>(&document);
    std::unique_ptr<QWidget> inspector;
    WsSplitPointView* view;
};

TEST_F(LayerEditor, aDragMovesTheBarAndIsOneStepOfUndo)
{
    // Five columns to the right move both ends by five notes: 36 + 5 = 41 and 59 + 5 = 64.
    drag(at(48, low), at(53, low));
    EXPECT_EQ(rangeOf(low), "41-64");
    EXPECT_TRUE(isUpToDate(*view));
    undo.undo();
    EXPECT_EQ(rangeOf(low), "36-59");

    // The undone drag is still waiting to be redone. A step recorded by this click would discard
    // it, and the redo below would bring nothing back.
    mouse().click(at(48, low));
    settle();
    undo.redo();
    EXPECT_EQ(rangeOf(low), "41-64") << "a click changes nothing, and leaves no step";
}

TEST_F(LayerEditor, theEndsOfABarTrimItAndGrowItWithAlternate)
{
    // at() points 6 pixels into the column, so 4 less is just inside the left edge of the bar's
    // first note. The high end is grabbed 4 pixels further right in the same way.
    drag(at(36, low) - QPoint(4, 0), at(40, low) - QPoint(4, 0));
    EXPECT_EQ(rangeOf(low), "40-59");
    drag(at(84, high) + QPoint(4, 0), at(90, high) + QPoint(4, 0));
    EXPECT_EQ(rangeOf(high), "60-90");

    // With Shift the range itself stays, and the 95 - 90 = 5 notes beyond it are kept separately.
    drag(at(90, high) + QPoint(4, 0), at(95, high), Qt::ShiftModifier);
    EXPECT_EQ(high->keyboardLayer()->highNoteSmart(), 5);
    EXPECT_EQ(rangeOf(high), "60-90");
    // Without Shift this time: two notes back leave 5 - 2 = 3.
    drag(at(95, high) + QPoint(4, 0), at(93, high) + QPoint(4, 0));
    EXPECT_EQ(high->keyboardLayer()->highNoteSmart(), 3) << "it has an end of its own now";
}

TEST_F(LayerEditor, anEndThatIsOutOfSightIsDraggedFromTheEdgeOfTheView)
{
    inspector->resize(600, 260);
    low->keyboardLayer()->setNoteRange({0, 128});
    settle();
    const auto visible = view->visibleRegion().boundingRect();
    // Makes sure that the high end really lies outside the view, or the drag below would test
    // nothing new.
    ASSERT_LT(visible.right(), at(127, low).x());
    drag({visible.right() - 4, at(59, low).y()}, at(59, low));
    EXPECT_EQ(low->keyboardLayer()->lowNote(), 0);
    // The grabbed point is wherever the view happens to be cut off, not a fixed place within a
    // column, hence the leeway of one note.
    EXPECT_NEAR(low->keyboardLayer()->highNote(), 59, 1);
}

TEST_F(LayerEditor, anEndThatIsDraggedTooFarBringsTheOtherOneBack)
{
    const QPoint outward(4, 0);
    const struct {
        const char* what;
        QPoint from, to;
    } drags[] = {
        {"the low end of the bar", at(36, low) - outward, at(70, low)},
        {"the high end of the bar", at(59, low) + outward, at(20, low)},
        {"the key next to the low end", onKey(36), onKey(70)},
    };
    for (const auto& [what, from, to] : drags) {
        mouse().move(from);
        mouse().press(from);
        mouse().move(to);
        // While the mouse is held beyond the other end, the range has shrunk to a single note.
        EXPECT_EQ(low->keyboardLayer()->lowNote(), low->keyboardLayer()->highNote()) << what;
        // Returning to the start before the release has to restore 36-59. That works only if the
        // range follows from where the drag began, not from the squeezed range of the last move.
        mouse().move(from);
        mouse().release(from);
        settle();
        EXPECT_EQ(rangeOf(low), "36-59") << what;
    }
}

TEST_F(LayerEditor, aBarDoesNotPassTheEndOfTheKeyboard)
{
    // The low end is at 0 already, so the bar stays whole instead of losing notes at the bottom.
    drag(at(10, shared), at(5, shared));
    EXPECT_EQ(rangeOf(shared), "0-20");
    // Fifty notes up would end at 84 + 50 = 134, past 127. The bar has to stop with its length
    // kept, 84 - 60 = 24.
    drag(at(70, high), at(120, high));
    EXPECT_EQ(rangeOf(high).section('-', 1).toInt() - rangeOf(high).section('-', 0, 0).toInt(), 24);
}

TEST_F(LayerEditor, canLeaveItsWindowWhileTheMouseHoldsABar)
{
    mouse().move(at(48, low));
    mouse().press(at(48, low));
    settle();
    // So does a patch change, whose patch has no strip selected.
    const std::unique_ptr<QWidget> taken(inspector.release());
    taken->hide();
    // Taken out of its parent with the button still down, the view belongs to the test, which
    // deletes it at the end.
    view->setParent(nullptr);
    QEvent leave(QEvent::Leave);
    QCoreApplication::sendEvent(view, &leave);
    EXPECT_FALSE(view->isEditing());
    delete view;
}

TEST_F(LayerEditor, aPressedKeyTakesTheNearestEndsWithIt)
{
    // The low end at 60 is two notes away and the high end at 59 is three, so only the upper bar
    // changes.
    mouse().click(onKey(62));
    EXPECT_EQ(rangeOf(high), "62-84");
    EXPECT_EQ(rangeOf(low), "36-59");
    // The press moves the end from 59 to 57 and the drag on to 50, but a single undo takes back
    // both.
    drag(onKey(57), onKey(50));
    EXPECT_EQ(rangeOf(low), "36-50");
    undo.undo();
    EXPECT_EQ(rangeOf(low), "36-59");
    EXPECT_EQ(rangeOf(high), "62-84");
}

TEST_F(LayerEditor, aPressedKeyTakesBothEndsOfASharedKeyWithIt)
{
    // 36 + 25 - 1 = 60, so both bars now have an end on note 60, equally far from the pressed key.
    low->keyboardLayer()->setNoteRange({36, 25});
    settle();
    mouse().click(onKey(62));
    EXPECT_EQ(rangeOf(low), "36-62");
    EXPECT_EQ(rangeOf(high), "62-84");
}

TEST_F(LayerEditor, followsStripsThatUndoAddsAndRemoves)
{
    // The strip goes through the patch, not through the editor, which has to notice by itself.
    patch->removeChannelInteractively(high, true);
    endAction();
    settle();
    EXPECT_TRUE(isUpToDate(*inspector));
    undo.undo();
    settle();
    EXPECT_TRUE(isUpToDate(*inspector));
}

TEST_F(LayerEditor, aBarOfTheConcertChangesTheConcert)
{
    QList<std::shared_ptr<WsAbstractChannel>> wanted;
    QObject::connect(&view->controller(), &WsSplitPointController::channelStripWanted,
        [&](const auto& channel) { wanted << channel; });
    drag(at(20, shared) + QPoint(4, 0), at(25, shared) + QPoint(4, 0));
    EXPECT_EQ(rangeOf(shared), "0-25");
    // A list, so that a second announcement during the same drag would show.
    EXPECT_EQ(wanted, QList({shared}));
}

TEST_F(LayerEditor, aBarOfASharedStripSelectsItInTheShownPatch)
{
    const auto original = add(WsChannelType::Instrument, addPatch("Organ"));
    original->keyboardLayer()->setKeyboardIndex(0);
    const auto alias = WsChannelAlias::aliasOfChannel(original);
    patch->addChannelInteractively(alias, false);
    settle();
    std::shared_ptr<WsAbstractChannel> wanted;
    QObject::connect(&view->controller(), &WsSplitPointController::channelStripWanted,
        [&](const auto& channel) { wanted = channel; });
    mouse().click(at(100, alias));
    // The bar stands for the engine that both share, but it is the alias that has a strip in this
    // patch.
    EXPECT_EQ(wanted, alias);
}

TEST_F(LayerEditor, aLostReleaseEndsTheEdit)
{
    int announcements = 0;
    QObject::connect(view, &WsSplitPointView::selectionChanged, [&] { ++announcements; });
    mouse().press(at(48, low));
    EXPECT_TRUE(view->blockSelectionUpdate());
    // Hiding stands for the lost release: it ends the edit and announces the selection once. The
    // release that still comes afterwards must not announce it again.
    inspector->hide();
    EXPECT_FALSE(view->isEditing());
    EXPECT_EQ(announcements, 1);
    mouse().release(at(48, low));
    EXPECT_EQ(announcements, 1);
}

TEST_F(LayerEditor, showsTheMiddleOfAPianoUntilItIsScrolled)
{
    auto* bar = inspector->findChild<QScrollArea*>()->horizontalScrollBar();
    // The widths grow and shrink, as the position has to be found anew at each resize until
    // somebody scrolls.
    for (const int width : {400, 1000, 600}) {
        inspector->resize(width, 260);
        settle();
        EXPECT_LT(bar->value(), keyPlaces::notePosition(52)) << width;
        EXPECT_GT(bar->value() + width, keyPlaces::notePosition(76)) << width;
        EXPECT_GT(bar->value(), 0) << width;
    }
    bar->setValue(20);
    inspector->resize(500, 260);
    settle();
    EXPECT_EQ(bar->value(), 20);
}

TEST_F(LayerEditor, namesABarInThePartThatIsInView)
{
    low->keyboardLayer()->setNoteRange({0, 60});
    // On a white bar the letters are dark, so they can be counted by their lightness.
    low->setColor(Qt::white);
    low->keyboardLayer()->setName("Bass");
    inspector->resize(400, 260);
    inspector->findChild<QScrollArea*>()->horizontalScrollBar()->setValue(keyPlaces::notePosition(50));
    settle();
    const QRect visible = view->visibleRegion().boundingRect();
    const QImage picture = view->grab(visible).toImage();
    // Both are moved into the coordinates of the picture, which begins at the corner of the
    // visible part.
    const int bar = at(0, low).y() - visible.top(), right = keyPlaces::notePosition(59) - visible.left();
    int letters = 0;
    for (int x = 4; x < right; ++x)
        for (int y = bar - 4; y < bar + 4; ++y)
            letters += picture.pixelColor(x, y).lightness() < 128;
    EXPECT_GT(letters, 20);
}

TEST_F(LayerEditor, scrollsOnWhileTheMouseRestsOutside)
{
    inspector->resize(500, 200);
    settle();
    auto* bar = inspector->findChild<QScrollArea*>()->horizontalScrollBar();
    bar->setValue(400);
    settle();
    mouse().press(at(48, low));
    // The mouse itself must be out there.
    const QPoint outside(400 + 500 + 40, at(48, low).y());
    // Scrolled by 400 and 500 wide, the view is cut off at 900, and the point is 40 pixels beyond
    // that.
    QCursor::setPos(view->mapToGlobal(outside));
    mouse().move(outside);
    // No further mouse event is sent, so the view has to go on scrolling by itself.
    EXPECT_TRUE(eventually([&] { return bar->value() > 450; }));
    mouse().release(outside);
    EXPECT_GT(low->keyboardLayer()->lowNote(), 60);
    // After the release the scrolling has to stop, though the mouse is still outside.
    const int rest = bar->value();
    EXPECT_TRUE(staysTrue([&] { return bar->value() == rest; }));
}

}  // namespace
