/*
 * Drives the stage in a real main window with synthetic mouse, touch, wheel and key events, with
 * commands and with undo, and checks what is played, selected, moved or shown. The fixture's
 * control records its strokes as letters: v for a press, - for a move, ^ for a release and o for a
 * turn of the wheel. The stage handles input and computes places when it calculates, so the
 * helpers calculate before they read. What a click does depends on the mode: Perform plays, Layout
 * selects and edits, Edit selects first and plays after that.
 */
#include <QAbstractButton>
#include <QAction>
#include <QClipboard>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QScrollBar>
#include <QToolTip>
#include <QtTest>

#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Focus/WsLayoutController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Controllers/WsWindow.h"
#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBDrawKeyboard.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Palette/StagePasteboard.h"
#include "corvina/Source/Workspace/Palette/WsPDragProxyPrototype.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"
#include "corvina/Source/Workspace/Standard/Window/WorkspacePane.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLayoutToolbarView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "corvina/tests/Workspace/RecordingControl.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using enum WsWindowMode;

// The recording control is a member with an initialiser, so it is on the stage before the
// constructor's body selects the patch and shows the windows. Tests start with an active window
// and at least one drawn frame, since focus needs the first and places on the screen the second.
class StageInWindow : public testing::Test, protected ConcertWithLayout {
protected:
    StageInWindow()
    {
        select(patch);
        document.showWindows();
        EXPECT_TRUE(becomesActive(*window().window()));
        EXPECT_TRUE(eventually([&] { return stage().frameCount() > 0; }));
    }

    WsMainWindowController& window() const { return *document.mainWindowController(); }
    WsInsertView& insertView() const { return *window().standardWorkspaceController()->insertView(); }
    WsPerformanceView& view() const { return *insertView().performanceView(); }
    // A change of mode moves panes about, which gives the view another size. The events are
    // delivered first and the stage takes the new size after that; the other way round, centreOf
    // would aim with the old one.
    void setMode(WsWindowMode mode)
    {
        window().setWindowMode(mode);
        settle();
        view().reshape();
    }
    // Places are computed by the calculation, so it runs first. The stage counts pixels from the
    // bottom and widgets count from the top: in a view 350 high, a centre at 250 becomes 100.
    QPoint centreOf(const WsPluginOpenGL& shown) const
    {
        stage().calculate();
        const auto pixel = shown.viewBoundsRect().center();
        return QPointF(pixel.x(), view().height() - pixel.y()).toPoint();
    }
    // Reading empties the record, so each check sees just the strokes since the one before.
    QString takePlayed()
    {
        stage().calculate();
        return control->played.exchange({});
    }
    // Goes to the window and not to the view, so that Qt itself finds the widget that holds the
    // mouse, also for a point outside the view. The point is given in coordinates of the view.
    void release(QPoint at, Qt::KeyboardModifiers keys)
    {
        QTest::mouseRelease(
            window().window()->windowHandle(), Qt::LeftButton, keys, view().mapTo(window().window(), at));
    }

    std::shared_ptr<RecordingControl> control = addControl<RecordingControl>({20, 40, 20, 20});
};

}  // namespace

TEST(StageBehindAnotherConcert, showsItsPictureAlsoIfItWasNeverInFront)
{
    ConcertWithLayout concert;
    concert.select(concert.patch);
    const auto text = concert.addControl<WsPTextPlugin>({20, 20, 100, 60});
    text->setText(AttributedString::styled("Verse", text->textAttributes()));
    text->setBackgroundColor(Qt::red);
    concert.document.showWindows();
    auto& window = *concert.document.mainWindowController();
    // Called without waiting for a frame, so the picture cannot be one that was on the screen
    // before.
    window.replaceContextWithImage();
    auto& view = *window.standardWorkspaceController()->insertView();
    // A grab by Qt sees the picture, which is ordinary widget content, but would not see what
    // OpenGL draws.
    const auto shown = view.grab(view.performanceView()->geometry()).toImage();
    controls::keep(shown, "stage behind another concert");
    EXPECT_GT(controls::countPixels(shown, controls::IsAbout({1, 0, 0}, 60)), 1000);
    window.replaceImageWithContext();
}

TEST_F(StageInWindow, theSelectionStaysWhenAnotherConcertComesToTheFront)
{
    setMode(Layout);
    const auto other = addControl<RecordingControl>({80, 40, 20, 20});
    addControl<RecordingControl>({110, 40, 20, 20});
    view().setFocus();
    stage().selectAllPluginElements();
    // Takes one of the three controls out again. With two of three selected, a selection that came
    // back as all or none would be noticed.
    stage().smartAddRemoveKeyPluginElement(other);
    const auto selected = stage().keyPluginElementsSet();
    ASSERT_EQ(selected.size(), 2);
    window().replaceContextWithImage();
    window().replaceImageWithContext();
    EXPECT_EQ(stage().keyPluginElementsSet(), selected);
}

TEST_F(StageInWindow, theFirstClickInEditModeOnlySelects)
{
    Mouse mouse {view()};
    mouse.click(centreOf(*control));
    EXPECT_TRUE(control->isSelectedPlugin());
    // The click that selects is swallowed; the next one finds the control selected and is played.
    EXPECT_EQ(takePlayed(), "");
    mouse.click(centreOf(*control));
    EXPECT_EQ(takePlayed(), "v^");
    // A click beside the controls takes the selection away.
    mouse.click(view().rect().center() + QPoint(100, 0));
    EXPECT_FALSE(control->isSelectedPlugin());
}

TEST_F(StageInWindow, aRightClickInEditModeSelects)
{
    setMode(Edit);
    stage().calculate();
    const auto place = centreOf(*control);
    // The event is sent by itself, without a press before it, so the selection can come only from
    // the request for a menu.
    QContextMenuEvent click(QContextMenuEvent::Mouse, place, view().mapToGlobal(place));
    QCoreApplication::sendEvent(&view(), &click);
    EXPECT_TRUE(control->isSelectedPlugin());
    EXPECT_FALSE(QApplication::activePopupWidget());
}

TEST_F(StageInWindow, aDoubleClickThatBeganElsewhereDoesNotPlay)
{
    setMode(Perform);
    const QPointF place = centreOf(*control);
    // Sends the press and its release with the same time, in milliseconds. The times decide what
    // belongs together: 10,000 and 20,000 are far apart, while 20,100 follows closely enough for a
    // double click.
    const auto click = [&](QEvent::Type press, quint64 time) {
        for (const auto type : {press, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, view().mapToGlobal(place), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
            event.setTimestamp(time);
            QCoreApplication::sendEvent(&view(), &event);
        }
        return takePlayed();
    };
    // The view has not seen the first press of this double click, so both the press and the
    // release are left out.
    EXPECT_EQ(click(QEvent::MouseButtonDblClick, 10'000), "") << "such as on the button for full screen";
    EXPECT_EQ(click(QEvent::MouseButtonPress, 20'000), "v^");
    EXPECT_EQ(click(QEvent::MouseButtonDblClick, 20'100), "v^");
}

TEST_F(StageInWindow, aCopyingDragThatIsCancelledLeavesTheControlSelected)
{
    setMode(Layout);
    const auto at = centreOf(*control);
    Mouse mouse {view()};
    mouse.click(at);
    ASSERT_TRUE(control->isSelectedPlugin());
    bool isCancelled = false;
    QTimer cancel;  // runs in the event loop of the drag
    // It can fire only inside the event loop of the drag, because the timer is stopped as soon as
    // the move returns. The flag thus proves that a drag had begun when Escape was pressed.
    QObject::connect(&cancel, &QTimer::timeout, &cancel, [&] {
        isCancelled = true;
        QTest::keyClick(window().window()->windowHandle(), Qt::Key_Escape);
    });
    mouse.press(at, Qt::AltModifier);
    cancel.start(0);
    // 9 to the right and 9 down make a distance of 18 as Qt counts it, more than its default of 10
    // for beginning a drag. The call returns when the drag is over.
    QTest::mouseEvent(QTest::MouseMove, window().window()->windowHandle(), Qt::NoButton, Qt::AltModifier,
        view().mapTo(window().window(), at + QPoint(9, 9)));
    cancel.stop();
    EXPECT_TRUE(isCancelled);
    deliverEvents();
    // Neither a copy nor an empty selection is left, just the control that was dragged.
    EXPECT_EQ(stage().keyPluginElementsSet(), WsStandardWorkspace::Controls {control});
}

TEST_F(StageInWindow, undoAfterADropThatPlacedNothingKeepsTheSelectedControls)
{
    setMode(Layout);
    Mouse {view()}.click(centreOf(*control));
    deliverEvents();
    ASSERT_TRUE(control->isSelectedPlugin());
    // With the list emptied here, a step found at the end could only come from the drop.
    undo.removeAllActions();
    QMimeData item;
    item.setData(pasteboardType::plugin,
        writePropertyList(QVariantMap {{"Width", 10.F}, {"Height", 8.F}}, PropertyListFormat::Binary));
    item.setData(pasteboardType::pluginSource, WsPDragProxyPrototype::className);
    // The size and the source are well formed, so the drop is accepted and fails only when it
    // reads this part.
    item.setData(pasteboardType::pluginDragCopy, "damaged");
    const AlertAnswer answer("OK");
    const auto at = view().rect().center();
    // Qt sends an enter before each drop, and the view is given the same order here.
    QDragEnterEvent enter(at, Qt::CopyAction, &item, Qt::LeftButton, {});
    QCoreApplication::sendEvent(&view(), &enter);
    QDropEvent drop(at, Qt::CopyAction, &item, Qt::LeftButton, {});
    QCoreApplication::sendEvent(&view(), &drop);
    deliverEvents();  // closes the alert
    mainThread.run();
    // A step without effect would be harmful: undoing it would take away the controls that happen
    // to be selected.
    EXPECT_FALSE(undo.canUndo());
    EXPECT_TRUE(control->isSelectedPlugin());
}

TEST_F(StageInWindow, aPressThatWasPlayedAlwaysGetsItsRelease)
{
    // Each entry ends a press that has already been played in another way. The control must hear
    // exactly one release, or its parameter would stay as if held.
    const std::pair<const char*, std::function<void(QPoint)>> endings[] = {
        {"with Meta", [&](QPoint at) { release(at, Qt::MetaModifier); }},
        {"with Ctrl", [&](QPoint at) { release(at, Qt::ControlModifier); }},
        {"with Alt", [&](QPoint at) { release(at, Qt::AltModifier); }},
        {"outside",
            [&](QPoint) {
                // Left of the view and above it.
                release({-50, -20}, {});
            }},
        {"in layout mode", [&](QPoint at) { setMode(Layout), release(at, {}); }},
        {"in edit mode", [&](QPoint at) { setMode(Edit), release(at, {}); }},
        {"behind a dialog",
            [&](QPoint at) {
                // Qt sends this to a window when a modal dialog opens in front of it. The mouse
                // button may then be released over the dialog, so the control has to be released
                // at once.
                QEvent blocked(QEvent::WindowBlocked);
                QCoreApplication::sendEvent(window().window(), &blocked);
                stage().calculate();
                // Reads without emptying, so that the check after the loop's ending still counts
                // this release and would notice a second one.
                EXPECT_EQ(control->played.get(), "^");
                release(at, {});
            }},
    };
    for (const auto& [how, end] : endings) {
        setMode(Perform);
        const auto at = centreOf(*control);
        Mouse mouse {view()};
        mouse.press(at);
        mouse.move(at + QPoint(3, 3));
        EXPECT_EQ(takePlayed(), "v-") << how;
        end(at);
        // Further moves do not matter; what counts is a single release.
        EXPECT_EQ(takePlayed().remove('-'), "^") << how;
    }
}

struct UnmappedControl : RecordingControl {
    bool isMappedToParameter() const override { return false; }
};

TEST_F(StageInWindow, aToolTipTellsWhatAClickInEditModeDoesNotDo)
{
    const auto unmapped = addControl<UnmappedControl>({80, 40, 20, 20});
    const auto button = addMixerControl(stage(), "Button", {20, 5, 12, 12});
    const auto piano = addKeyboard({40, 5, 86, 20});
    // The text of the last tool tip can outlast its display, so it counts only while a tip is
    // visible.
    const auto toolTipOf = [&](const WsPluginOpenGL& shown) {
        const auto place = centreOf(shown);
        QHelpEvent rest(QEvent::ToolTip, place, view().mapToGlobal(place));
        QCoreApplication::sendEvent(&view(), &rest);
        return QToolTip::isVisible() ? QToolTip::text() : QString();
    };
    setMode(Edit);
    EXPECT_TRUE(toolTipOf(*unmapped).startsWith("Moves nothing in this patch."));
    EXPECT_TRUE(toolTipOf(*piano).contains("click Perform."));
    patch->setMappingAtIndexForPluginIdentity(
        WsActionParameterMapping::actionMappingWithIndexReferenceDocument(int32_t(WsAction::NextPatch), {}, &document),
        0, button->identity());
    document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::Ordinary);
    stage().calculate();
    EXPECT_TRUE(toolTipOf(*button).endsWith("then Layout, then Learn"));
    // A tip takes a moment to disappear. Without the wait, the old one would be taken for the tip
    // of the next control.
    QToolTip::hideText();
    EXPECT_TRUE(eventually([] { return !QToolTip::isVisible(); }));
    EXPECT_EQ(toolTipOf(*control), "");
    setMode(Perform);
    EXPECT_EQ(toolTipOf(*unmapped), "") << "shows no mark";
}

TEST_F(StageInWindow, aToolTipThatComesWhileTheConcertClosesIsLeftOut)
{
    setMode(Edit);
    // Tells whether the view has outlived the closing of its document. It has to, since the point
    // is an event that reaches it afterwards.
    const QPointer<QWidget> shown = &view();
    document.close();
    ASSERT_TRUE(shown);
    QHelpEvent rest(QEvent::ToolTip, {50, 50}, {50, 50});
    QCoreApplication::sendEvent(shown, &rest);
    EXPECT_FALSE(QToolTip::isVisible());
}

TEST_F(StageInWindow, eachFingerPlaysAControlOfItsOwn)
{
    const auto other = addControl<RecordingControl>({80, 40, 20, 20});
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    // One string for both controls: "v|" is a press of the first and "|v" one of the second.
    const auto played = [&] {
        stage().calculate();
        return control->played.exchange({}) + "|" + other->played.exchange({});
    };
    const auto touch = [&] { return QTest::touchEvent(&view(), screen.get()); };
    setMode(Perform);
    const auto here = centreOf(*control), there = centreOf(*other);
    touch().press(1, here);
    // A touch event lists each finger that is down, also those that rest, hence the stationary
    // points. A finger left out would count as gone.
    touch().stationary(1).press(2, there);
    EXPECT_EQ(played(), "v|v");
    touch().stationary(1).stationary(2).press(3, there);
    touch().stationary(1).stationary(2).release(3, there);
    // The control already belongs to the second finger, so the third one neither presses nor
    // releases it.
    EXPECT_EQ(played(), "|") << "a third finger disturbs the second";
    touch().release(1, here).move(2, there + QPoint(5, 5));
    EXPECT_EQ(played(), "^|-");
    QEvent blocked(QEvent::WindowBlocked);
    QCoreApplication::sendEvent(window().window(), &blocked);
    // A dialog ends the touch at once. The real release that follows must not be played again.
    EXPECT_EQ(played(), "|^");
    touch().release(2, there);
    EXPECT_EQ(played(), "|");

    setMode(Layout);
    touch().press(1, centreOf(*control));
    touch().release(1, centreOf(*control));
    EXPECT_EQ(played(), "|");
    EXPECT_TRUE(control->isSelectedPlugin()) << "the first finger works as a mouse";
}

TEST_F(StageInWindow, aClickOnTheBarOfASoundShowsWhichKeysPlayIt)
{
    const auto piano = addKeyboard({20, 60, 86, 20});
    for (int i = 0; i < 2; ++i)
        patch->addChannelInteractively(document.mixerModel()->createChannelWithType(WsChannelType::Instrument), false);
    setMode(Edit);
    const auto& bars = piano->drawKeyboard().layerZones().keyZoneArray();
    // The bars follow the patch only in the calculation, so it runs before each look at their
    // number.
    ASSERT_TRUE(eventually([&] { return (stage().calculate(), bars.size() == 2); }));
    QPoint place;
    for (const auto& bar : bars) {
        const auto bounds = bar->viewBoundsRect();
        // With y counted from the bottom, top() is the lower edge on the screen. Taking 2 more off
        // the flipped value aims two pixels above that edge.
        const auto front = QPointF(bounds.center().x(), view().height() - bounds.top() - 2).toPoint();
        place = front;
        Mouse mouse {view()};
        mouse.press(front);
        mouse.release(front);
        const auto selected = window().mixerViewController()->selectedChannels();
        ASSERT_EQ(selected.size(), 1);
        // Each bar has to select the strip of its own layer, which the loop checks for both.
        EXPECT_EQ(selected[0]->channelEngine(), bar->keyboardLayer()->channelEngine());
        const auto& inspector = *window().focusController().inspectorView();
        EXPECT_TRUE(eventually([&] { return inspector.selectedTab()->title() == "Layer Editor"; }));
    }
    // Rests on the bar that the loop has clicked last.
    QHelpEvent rest(QEvent::ToolTip, place, view().mapToGlobal(place));
    QCoreApplication::sendEvent(&view(), &rest);
    EXPECT_THAT(QToolTip::text().toStdString(), testing::HasSubstr("drag the ends of the bar"));
}

TEST_F(StageInWindow, aClickOnTheFrontOfABarDoesNotReachTheButtonBehindIt)
{
    // The keyboard gets a shelf of its own, so that the button can stand behind it.
    const auto shelf = stage().shelfManager()->createShelfAtRow(20);
    const auto piano =
        WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPKBPlugin>({20, 1, 86, 20}, shelf, stage());
    // Covers 140 by 87 units, nearly the whole stage, so wherever a click falls through it is
    // heard here.
    const auto behind = addControl<RecordingControl>({0, 0, 140, 87});
    stage().addViewItems({piano});
    patch->addChannelInteractively(document.mixerModel()->createChannelWithType(WsChannelType::Instrument), false);
    setMode(Perform);
    const auto& bars = piano->drawKeyboard().layerZones().keyZoneArray();
    ASSERT_TRUE(eventually([&] { return (stage().calculate(), bars.size() == 1); }));
    const auto click = [&](bool onGlass) {
        stage().calculate();
        const auto front = bars[0]->frontBoundsRect(), bounds = bars[0]->viewBoundsRect();
        // With y counted from the bottom, bottom() is the upper edge on the screen. If the front
        // reached up to 110 and the whole bar up to 130, the click on the glass would be at 120,
        // above the front and still within the bar.
        const double y = onGlass ? (front.bottom() + bounds.bottom()) / 2 : front.center().y();
        Mouse {view()}.click(QPointF(front.center().x(), view().height() - y).toPoint());
        stage().calculate();
        return behind->played.exchange({});
    };
    EXPECT_EQ(click(false), "");
    EXPECT_EQ(click(true), "v^") << "the glass above the front shows it";

    setMode(Edit);
    click(false);
    EXPECT_FALSE(behind->isSelectedPlugin());
    // The click on the front has selected the strip of the bar instead.
    EXPECT_EQ(window().mixerViewController()->selectedChannels().size(), 1);
}

TEST_F(StageInWindow, slidingOverTheKeyboardPlaysEachKeyByMouseAndByFinger)
{
    const auto piano = addKeyboard({20, 60, 86, 20});
    setMode(Perform);
    const auto frontOf = [&](int note) {
        stage().calculate();
        // The keys are stored from the first one shown, so note 48 on a keyboard that starts at 36
        // is at index 12.
        const auto& key = piano->drawKeyboard().boardKeys().at(size_t(note - piano->startKey()))->keyTypeItem();
        // A fixed point in the space of the key, carried to the window by the key's own matrix, so
        // it lies on the same spot of each key however the keyboard is drawn.
        const auto pixel = stage().projectPointToWindowWithMatrix({0, 0.03F, 0.13F}, key.keyMatrix);
        return QPointF(pixel.x(), view().height() - pixel.y()).toPoint();
    };
    // Asks for all 128 notes, so a key that was left hanging elsewhere would show up too.
    const auto held = [&] {
        stage().calculate();
        QList<int> notes;
        for (int note = 0; note < 128; ++note)
            if (piano->boardModel().isKeyDown(note))
                notes << note;
        return notes;
    };
    const auto low = frontOf(48), high = frontOf(72);

    Mouse mouse {view()};
    mouse.press(low);
    EXPECT_EQ(held(), QList {48});
    mouse.move(high);
    // The slide has released the first key and pressed the second, without a release of the mouse.
    EXPECT_EQ(held(), QList {72});
    mouse.release(high);
    EXPECT_EQ(held(), QList<int>());

    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    const auto touch = [&] { return QTest::touchEvent(&view(), screen.get()); };
    touch().press(1, low);
    EXPECT_EQ(held(), QList {48});
    touch().move(1, high);
    EXPECT_EQ(held(), QList {72});
    touch().stationary(1).press(2, low);
    EXPECT_EQ(held(), QList({48, 72})) << "a chord";
    // Now both fingers are on the same key. It has to stay down until the last of them has left.
    touch().move(1, low).stationary(2);
    touch().stationary(1).release(2, low);
    EXPECT_EQ(held(), QList {48}) << "the other finger is still there";
    touch().release(1, low);
    EXPECT_EQ(held(), QList<int>());
}

TEST_F(StageInWindow, aFingerAlwaysGetsItsRelease)
{
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    const auto touch = [&] { return QTest::touchEvent(&view(), screen.get()); };
    setMode(Perform);
    const auto at = centreOf(*control);
    touch().press(1, at);
    EXPECT_EQ(takePlayed(), "v");
    {
        QMenu menu(&view());
        menu.addAction("Item");
        menu.popup(view().mapToGlobal(QPoint()));
        // An open menu takes the input for itself, yet the finger went down on the control before
        // and its release still belongs there.
        touch().release(1, at);
        EXPECT_EQ(takePlayed(), "^") << "while a menu is open";
    }
    touch().press(2, at);
    // The event does not mention finger 2, which never had a release. It counts as lifted, so its
    // release is played before the new press.
    touch().press(3, at);
    touch().release(3, at);
    EXPECT_EQ(takePlayed(), "v^v^") << "if the window system has lost it";
}

TEST_F(StageInWindow, whileAFingerPlaysAnotherPressesAButtonOfTheToolBar)
{
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    // The events go to the window and not to the view, so that the fingers are shared out among
    // the widgets.
    auto* handle = window().window()->windowHandle();
    const auto touch = [&] { return QTest::touchEvent(handle, screen.get()); };
    setMode(Perform);
    const auto buttons = window().window()->findChildren<QAbstractButton*>();
    const auto panic = std::ranges::find(buttons, "Panic", &QAbstractButton::text);
    ASSERT_NE(panic, buttons.end());
    int clicks = 0;
    QObject::connect(*panic, &QAbstractButton::clicked, *panic, [&] { ++clicks; });
    const auto there = (*panic)->mapTo(window().window(), (*panic)->rect().center());
    const auto here = view().mapTo(window().window(), centreOf(*control));

    touch().press(1, here);
    touch().stationary(1).press(2, there);
    touch().stationary(1).release(2, there);
    EXPECT_TRUE(eventually([&] { return clicks == 1; }));
    // The control is still held: the other finger's press and release on the button have not
    // reached it.
    EXPECT_EQ(takePlayed(), "v");
    touch().release(1, here);
    EXPECT_EQ(takePlayed(), "^");
    touch().press(1, there);
    touch().release(1, there);
    EXPECT_TRUE(eventually([&] { return clicks == 2; }));
    // A lone finger can also arrive as the mouse events that Qt makes from a touch. The wait shows
    // that the button does not count both.
    EXPECT_TRUE(staysTrue([&] { return clicks == 2; }));
}

TEST_F(StageInWindow, fingersPlayOnlyOnATouchScreenAndWhilePerforming)
{
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    // A touchpad sends touch points too, but its fingers move the pointer and do not lie on the
    // stage.
    const std::unique_ptr<QPointingDevice> pad(QTest::createTouchDevice(QInputDevice::DeviceType::TouchPad,
        QInputDevice::Capability::Position | QInputDevice::Capability::MouseEmulation));
    const auto touch = [&] { return QTest::touchEvent(&view(), screen.get()); };
    setMode(Perform);
    const auto at = centreOf(*control);
    QTest::touchEvent(&view(), pad.get()).press(1, at);
    QTest::touchEvent(&view(), pad.get()).release(1, at);
    EXPECT_EQ(takePlayed(), "") << "by a finger on the touchpad";

    const auto other = addControl<RecordingControl>({80, 40, 20, 20});
    touch().press(1, at);
    EXPECT_EQ(takePlayed(), "v");
    // The mode changes while the first finger is still down on its control.
    setMode(Layout);
    const auto place = other->unitRect();
    const auto there = centreOf(*other);
    touch().stationary(1).press(2, there);
    touch().stationary(1).move(2, there + QPoint(50, 50));
    touch().stationary(1).release(2, there + QPoint(50, 50));
    touch().release(1, at);
    EXPECT_EQ(takePlayed(), "^");
    // The first finger's release is played although the mode is Layout, and the second finger has
    // not moved anything.
    EXPECT_EQ(other->unitRect(), place) << "a second finger edits the layout";
}

TEST_F(StageInWindow, layoutModeSelectsAndDoesNotPlay)
{
    const auto other = addControl<RecordingControl>({80, 40, 20, 20});
    setMode(Layout);
    EXPECT_EQ(document.currentNode(), document.layoutProxyNode());
    QAction item;
    // Layout mode makes the layout itself the current node, so there is no patch to switch from.
    EXPECT_FALSE(window().validate("switchPatch", item));
    Mouse mouse {view()};
    mouse.click(centreOf(*control));
    mouse.press(centreOf(*other), Qt::ShiftModifier);
    release(centreOf(*other), Qt::ShiftModifier);
    EXPECT_EQ(window().standardWorkspaceController()->numberOfSelectedObjects(), 2);
    mouse.click(centreOf(*control));
    EXPECT_EQ(window().standardWorkspaceController()->numberOfSelectedObjects(), 1) << "a click selects only this one";
    EXPECT_EQ(stage().activePluginIdentity(), control->identity());
    mouse.press(centreOf(*other), Qt::ShiftModifier);
    release(centreOf(*other), Qt::ShiftModifier);
    // A click with Shift on a selected control takes it out again. The two controls were selected
    // before this one, so the other remains and becomes the active one.
    mouse.press(centreOf(*control), Qt::ShiftModifier);
    release(centreOf(*control), Qt::ShiftModifier);
    EXPECT_EQ(stage().activePluginIdentity(), other->identity());
    // With two controls on the stage, Tab leads from the one to the other.
    QTest::keyClick(&view(), Qt::Key_Tab);
    EXPECT_EQ(stage().activePluginIdentity(), control->identity());
    EXPECT_EQ(takePlayed(), "");

    const auto pixel = view().pixelAt(centreOf(*control));
    const QRectF here(pixel - QPointF(9, 9), QSizeF(18, 18));
    // The area for moving reaches from 9 left of the centre to 9 right of it; the one for resizing
    // is shifted by 12 and spans 3 to 21. At 2 to the left there is just the first, at 6 to the
    // right both overlap and resizing wins.
    view().setTrackingRects({{WsTrackingKey::Move, {here}}, {WsTrackingKey::ResizeLeft, {here.translated(12, 0)}}});
    mouse.move(centreOf(*control) - QPoint(2, 0));
    EXPECT_EQ(view().cursor().shape(), Qt::SplitVCursor);
    mouse.move(centreOf(*control) + QPoint(6, 0));
    EXPECT_EQ(view().cursor().shape(), Qt::SizeHorCursor);

    setMode(Edit);
    EXPECT_EQ(document.currentNode(), patch);
    window().setWindowMode(FullScreen);
    EXPECT_FALSE(stage().isDrawingPaused());
}

TEST_F(StageInWindow, tabStopsAtPlatesOnlyInLayoutMode)
{
    const auto plate = WsPluginFactory::pluginWithRectInShelfStandardWorkspace<WsPBackgroundPlugin>(
        {10, 10, 60, 60}, stage().shelfManager()->backingShelf(), stage());
    stage().addViewItems({plate});
    for (const auto mode : {Layout, Edit}) {
        setMode(mode);
        QList<Key> stops;
        // Four steps go round twice even if both the control and the plate are stops, so none is
        // missed.
        for (int step = 0; step < 4; ++step) {
            stage().setSelectionToNextObject(true);
            stops.append(stage().activePluginIdentity());
        }
        EXPECT_TRUE(stops.contains(control->identity()));
        EXPECT_EQ(stops.contains(plate->identity()), mode == Layout);
    }
}

TEST_F(StageInWindow, whatInterruptsADragLeavesItAsAStepOfUndo)
{
    setMode(Layout);
    undo.removeAllActions();
    const auto place = control->unitRect();
    // Both come in the middle of a drag. The drag has to end there and become a step of undo.
    const std::pair<const char*, std::function<void()>> interruptions[] = {
        {"an arrow key", [&] { QTest::keyClick(&view(), Qt::Key_Up); }},
        {"the window's close button",
            [&] {
                // The answer keeps the concert open, so closing it is refused and the test can go
                // on.
                const AlertAnswer answer("Cancel");
                EXPECT_FALSE(document.canClose());
            }},
    };
    for (const auto& [what, interrupt] : interruptions) {
        const auto at = centreOf(*control);
        Mouse mouse {view()};
        mouse.press(at);
        mouse.move(at + QPoint(20, 20));
        mouse.move(at + QPoint(40, 40));
        interrupt();
        // The button is still down, so moves and the release keep coming after the drag has been
        // ended.
        mouse.move(at + QPoint(60, 60));
        release(at + QPoint(60, 60), {});
        stage().calculate();
        settle();
        EXPECT_NE(control->unitRect(), place) << what;
        // The arrow key may add a step of its own, so everything is undone before the place is
        // compared.
        while (undo.canUndo())
            undo.undo();
        EXPECT_EQ(control->unitRect(), place) << what;
    }
}

TEST_F(StageInWindow, controlsKeepTheirProportionsInEveryMode)
{
    // A stored view of 2 to 1 would distort the controls if it were used as it is. The control
    // measures 20 by 20 units, so its sides have to stay equal within 3 percent.
    stage().viewState()->setViewSize({1400, 700});  // the screen has others
    window().standardWorkspaceController()->resetViewState();
    for (const auto mode : {Layout, FullScreen, Edit, Perform, FullScreen}) {
        setMode(mode);
        stage().calculate();
        const auto place = control->viewBoundsRect();
        EXPECT_NEAR(place.width() / place.height(), 1, 0.03) << int(mode);
    }
}

TEST_F(StageInWindow, theWheelTurnsControlsInFullScreenAndScrollsOtherwise)
{
    // Zooms in, so that outside full screen there is something to scroll.
    insertView().toggleMaxInMaxOut();
    const auto turnWheelOver = [&](const WsPluginOpenGL& turned) {
        const QPointF at = view().mapTo(window().window(), centreOf(turned));
        // 120 is one notch of an ordinary wheel, turned away from the user.
        QWheelEvent turn(at, window().window()->mapToGlobal(at), {}, {0, 120}, {}, {}, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(window().window()->windowHandle(), &turn);
    };
    for (const auto& [mode, played] : {std::pair(Edit, ""), {Perform, ""}, {FullScreen, "o"}}) {
        setMode(mode);
        turnWheelOver(*control);
        EXPECT_EQ(takePlayed(), played) << int(mode);
    }
    // The loop has ended in FullScreen, so this real control is turned in that mode.
    const auto fader = addMixerControl(stage(), "Horizontal Fader", {80, 40, 40, 20});
    patch->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(add(WsChannelType::Instrument, patch), kPnPan), 0,
        fader->identity());
    document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::Ordinary);
    fader->reloadAttributeDictionary();
    stage().calculate();
    const auto pan = patch->mappingForPluginIdentityAtIndex(fader->identity(), 0)->parameterMapping();
    const auto before = pan->inputFloatValue();
    turnWheelOver(*fader);
    stage().calculate();
    // Goes past the record of strokes to the parameter: one notch up makes the value larger.
    EXPECT_GT(pan->inputFloatValue(), before);
}

TEST_F(StageInWindow, controlsThatOverlapAreSelectedAtOnce)
{
    // The new controls begin at 30, 40 and 50 and are 20 wide. With the fixture's at 20, each
    // overlaps the next by 10.
    for (int x = 30; x < 60; x += 10)
        addControl<RecordingControl>({double(x), 40, 20, 20});
    setMode(Layout);
    int changes = 0;
    const QObject observer;
    // The observer is the context of the connection, which therefore ends together with the
    // counter it changes.
    QObject::connect(window().standardWorkspaceController(), &WsStandardWorkspaceController::didChangeSelection,
        &observer, [&] { ++changes; });
    stage().selectOverlappingObjects();
    EXPECT_EQ(window().standardWorkspaceController()->numberOfSelectedObjects(), 4);
    // One signal for four controls: they are selected in one go and not one by one.
    EXPECT_EQ(changes, 1);
}

TEST_F(StageInWindow, theStageFollowsThePreferredPerspective)
{
    const auto block = stage().viewState()->buildingBlockSize() + 1;
    // One more than it was, so that a reset to the default would be noticed.
    stage().viewState()->setBuildingBlockSize(block);
    UserSettings::standard().setValue(0.25, "ViewingDistance");
    // The notification is handled before post returns, so the setting can be removed at once.
    NotificationCenter::defaultCenter().post(WsPreferences::updateViewingDepthNotification);
    UserSettings::standard().remove("ViewingDistance");
    EXPECT_EQ(stage().viewState()->depth(), 4000);
    EXPECT_EQ(stage().viewState()->buildingBlockSize(), block);
    // Element 14 of the matrix moves along the z axis: a depth of 4000 puts the stage that far
    // away.
    EXPECT_TRUE(eventually([&] { return stage().calcDisplayMatrix()[14] == -4000; }));
}

TEST_F(StageInWindow, theConcertIsPlayedOnWhenAProjectorChangesTheScreen)
{
    for (const auto before : {Layout, Edit}) {
        setMode(before);
        setMode(FullScreen);
        auto* screen = window().window()->screen();
        // Nothing has really changed, but the signal is the same that a newly attached projector
        // causes. Full screen has to end in Perform, whatever mode came before it.
        emit screen->geometryChanged(screen->geometry());
        EXPECT_TRUE(eventually([&] { return window().windowMode() == Perform; })) << int(before);
    }
}

TEST_F(StageInWindow, otherWindowsLeaveTheStageAloneInFullScreen)
{
    // The second tool window is never shown. It tells whether leaving full screen brings back what
    // was hidden or simply opens everything.
    QWidget browser(window().window(), Qt::Tool), closed(window().window(), Qt::Tool);
    WsWindow otherConcert;
    otherConcert.show();
    browser.show();
    setMode(FullScreen);
    EXPECT_FALSE(browser.isVisible());
    EXPECT_TRUE(otherConcert.isVisible()) << "it would be active when it came back, and this concert silent";
    setMode(Edit);
    EXPECT_TRUE(browser.isVisible());
    EXPECT_FALSE(closed.isVisible());
}

TEST_F(StageInWindow, undoingAChangeOfTheLayoutShowsIt)
{
    const auto keyboard = addKeyboard();
    // Separates adding the keyboard from changing it. Otherwise one undo would remove the keyboard
    // that is to be shown.
    endAction();
    keyboard->setStartKey(48);
    undo.undo();
    EXPECT_EQ(window().windowMode(), Layout);
    EXPECT_EQ(stage().activePluginIdentity(), keyboard->identity());
}

TEST_F(StageInWindow, undoingAMappingOfTheLayoutShowsItsControl)
{
    setMode(Layout);
    endAction();
    manager.createAssignmentForPluginIdentityAndControllerOutputController(
        control->identity(), WsController(Port::all(), 0, 7, WsController::Absolute, 0, 7), std::nullopt);
    endAction();
    ASSERT_EQ(manager.parameterMappingMap()->objectsForKey(control->identity()).size(), 1);
    setMode(Edit);
    // Nothing is selected and another mode is on, so what is seen at the end can come only from
    // the undo.
    stage().removeAllKeyPluginElements();
    undo.undo();
    endAction();
    EXPECT_TRUE(manager.parameterMappingMap()->objectsForKey(control->identity()).isEmpty());
    EXPECT_EQ(window().windowMode(), Layout);
    EXPECT_TRUE(control->isSelectedPlugin());
}

TEST_F(StageInWindow, theCommandKeyDoesNotStickWhenTheFocusLeaves)
{
    setMode(Layout);
    view().setFocus();
    // Pressed and not released: once the focus has gone, the release would reach another widget
    // and the stage would never hear of it.
    QTest::keyPress(&view(), Qt::Key_Control);
    EXPECT_TRUE(stage().invertPanelLocking());
    view().clearFocus();
    EXPECT_FALSE(stage().invertPanelLocking());
}

TEST_F(StageInWindow, aPictureOfTheWindowHasThePartOfTheStageThatIsInView)
{
    setMode(Edit);
    // Keeps the lamp from fading between the event that lights it and the picture. The lamp is
    // calculated when centreOf asks for its place.
    stage().pauseCalculate();
    const auto lamp = addControl<WsPActivityPlugin>({60, 55, 10, 10});
    lamp->setOverrideObjectColor(true);
    lamp->setObjectColor(Qt::green);
    for (const bool isZoomed : {false, true}) {
        lamp->midiModel().controllerEvent(WsController::controllerWithNote(Port::all(), 1, 60, 100));
        const auto at = view().mapTo(window().window(), centreOf(*lamp));
        const auto color = snapshotOf(*window().window()).toImage().pixelColor(at);
        EXPECT_GT(color.green(), color.red() + 60) << isZoomed;
        // Prepares the second round, in which only a part of the stage is in view. After that
        // round the same call zooms out again.
        insertView().toggleMaxInMaxOut();
        insertView().scrollByXAndY(0.5, 1);
    }
    stage().unpauseCalculate();
}

TEST_F(StageInWindow, newControlsFromADoubleClickDoNotCoverEachOther)
{
    setMode(Layout);
    const QVariantMap kinds[] = {
        {{"Class", "WsPTextPlugin"}, {"Width", 14}, {"Height", 21}},
        {{"Class", "WsPKBPlugin"}, {"Width", 80}, {"Height", 18}, {"SitsOnShelf", true}},
    };
    for (const auto& kind : kinds) {
        WsPluginFactory::Controls made;
        for (int i = 0; i < 3; ++i) {
            view().createObject(kind);
            made.push_back(stage().activePluginElement());
            stage().calculate();  // a new shelf gets its place
            // Compares the new control with those made before it and skips itself. The distance is
            // the sum of both directions, so 1 across and 1 up are just enough.
            for (const auto& other : made) {
                const auto way = made.back()->renderLocation() - other->renderLocation();
                EXPECT_TRUE(other == made.back() || way.manhattanLength() >= 2)
                    << i << ": " << way.x() << ", " << way.y();
            }
        }
        // Further keyboards go on the shelf of the first one and do not each open a new shelf.
        EXPECT_EQ(made.front()->shelf(), made.back()->shelf());
    }
}

TEST_F(StageInWindow, theHeaderOffersTheLayoutsCommands)
{
    const auto other = addControl<RecordingControl>({60, 10, 10, 10});
    auto& header = window().window()->findChild<WorkspacePane*>()->header();
    EXPECT_EQ(header.segmentCount(), 1);
    setMode(Layout);
    ASSERT_EQ(header.segmentCount(), 2);
    view().selectAll();
    const auto menus = header.segment(1).menu()->actions();
    (*std::ranges::find(menus, "Align", &QAction::text))->menu()->actions().first()->trigger();
    // The first entry aligns left: x goes from 60 to the 20 of the leftmost control, while y stays
    // at 10.
    EXPECT_EQ(other->renderLocation(), QPointF(20, 10));
}

TEST_F(StageInWindow, aClickedControlIsGroupedWithThePlateUnderIt)
{
    // Spans 10 to 50 across and 30 to 70 up, so the control at 20 to 40 and 40 to 60 lies wholly
    // on it.
    const auto plate = addControl<WsPBackgroundPlugin>({10, 30, 40, 40});
    setMode(Layout);
    stage().regroupBackgroundObjects();
    mainThread.run();
    stage().setKeyPluginElement(control);

    const auto& commands = window().standardWorkspaceController()->layoutCommands();
    // The menu belongs to the caller. Its first entry is the one for the group.
    const std::unique_ptr<QMenu> menu(commands.menuForWsEvent(nullptr));
    auto* group = menu->actions().first();
    group->trigger();
    EXPECT_TRUE(plate->constrainedResize());
    EXPECT_EQ(undo.undoActionName(), "Group");
    // Asks again after the change, since the entry is valid only as long as there is something
    // left to group.
    EXPECT_FALSE(Commands::validate(*group)) << "they are one group already";
}

TEST_F(StageInWindow, theMenuKeyIsForTheSelectedControlNotForTheOneInTheMiddle)
{
    // Covers the middle of the stage, where the event below has its position.
    const auto middle = addControl<RecordingControl>({60, 35, 20, 20});
    setMode(Layout);
    stage().calculate();
    stage().setKeyPluginElement(control);
    // For the menu key, Qt gives a position that has nothing to do with the selection, here the
    // centre of the view. Going by it would select the wrong control.
    QContextMenuEvent press(
        QContextMenuEvent::Keyboard, view().rect().center(), view().mapToGlobal(view().rect().center()));
    QCoreApplication::sendEvent(&view(), &press);
    EXPECT_EQ(stage().keyPluginElementsSet(), WsStandardWorkspace::Controls {control});
    ASSERT_TRUE(QApplication::activePopupWidget());
    QApplication::activePopupWidget()->close();
}

TEST_F(StageInWindow, aGroupThatWasCutComesBackWholeWithItsMappings)
{
    const auto identity = control->identity();
    patch->setMappingAtIndexForPluginIdentity(WsBaseplateParameterMapping::mappingWithChannelParameterIndex(
                                                  add(WsChannelType::Instrument, patch), BaseplateParameter::Mute),
        0, identity);
    setMode(Layout);
    stage().setKeyPluginElement(control);
    stage().setGrouped(true);
    // Only the plate of the group is selected; the control on it has to go along with the cut.
    stage().setKeyPluginElement(stage().backgroundObjects().at(0));
    endAction();
    EXPECT_TRUE(Commands::send("cut", &view()));
    EXPECT_TRUE(stage().selectableViewItems().empty());
    EXPECT_TRUE(Commands::send("paste", &view()));
    // What comes back is a new object, so it is looked up on the stage instead of using the
    // fixture's pointer.
    ASSERT_EQ(stage().viewObjects().size(), 1);
    EXPECT_EQ(stage().viewObjects()[0]->identity(), identity) << "by which patches know its mappings";
    EXPECT_EQ(stage().backgroundObjects().at(0)->holdingPlugins(), stage().viewObjects());
}

TEST_F(StageInWindow, onlyWhatWasCutReturnsToItsPlaceNotWhatAnotherConcertHasCopiedSince)
{
    const auto other = addControl<RecordingControl>({80, 40, 20, 20});
    setMode(Layout);
    stage().setKeyPluginElement(other);
    // Holds the controls alone, as a copy from another concert would, without any sign of the cut
    // that follows.
    auto copied = std::make_unique<QMimeData>();
    copied->setData(pasteboardType::plugin, stage().encodedArchiveForCopyingTarget());
    stage().deleteAllKeyPluginElements();
    stage().setKeyPluginElement(control);
    EXPECT_TRUE(Commands::send("cut", &view()));
    // The clipboard takes ownership of the data, hence the release.
    QGuiApplication::clipboard()->setMimeData(copied.release());
    EXPECT_TRUE(Commands::send("paste", &view()));
    ASSERT_EQ(stage().viewObjects().size(), 1);
    // The copied control stood at 80, 40. It arrives 2 to the right and 2 lower, as a copy does,
    // and not at the place that the cut has left free.
    EXPECT_EQ(stage().viewObjects()[0]->renderLocation(), QPointF(82, 38));
}

TEST_F(StageInWindow, whatStandsAtTheEdgeIsCopiedToWhereThereIsRoom)
{
    // Three stand at the left or right border of the 140 units and the keyboard at the bottom,
    // where the usual shift of a copy could lead off the stage.
    const WsStandardWorkspace::Controls copied {addControl<RecordingControl>({120, 1, 20, 10}),
        addControl<RecordingControl>({0, 1, 20, 10}), addControl<RecordingControl>({120, 70, 20, 17}),
        addKeyboard({20, 0, 86, 12})};
    // A set, so two controls at the same place count once and a hidden copy makes the number too
    // small.
    const auto places = [&] {
        std::set<std::tuple<float, double, double>> all;
        for (const auto& control : stage().viewObjects()) {
            const auto place = control->renderLocation();
            all.emplace(control->shelf()->row(), place.x(), place.y());
        }
        return all;
    };
    setMode(Layout);
    const auto before = places();
    for (const auto& control : copied)
        for (const auto& commands : {QStringList {"copy", "paste", "paste"}, {"duplicate", "duplicate"}}) {
            endAction();
            // Selects the original again, since each paste or duplicate may leave its copy
            // selected.
            stage().setKeyPluginElement(control);
            for (const auto& command : commands) {
                EXPECT_TRUE(Commands::send(command, &view()));
                endAction();
            }
            // Both ways make two copies, each of which needs a place of its own.
            EXPECT_EQ(places().size(), before.size() + 2)
                << control->unitRect().x() << " by " << commands[0].toStdString();
            // One step for each copy brings back the former places, ready for the next round.
            undo.undo();
            undo.undo();
            EXPECT_EQ(places(), before);
        }
}

TEST_F(StageInWindow, hardwareLabelsAreAddedOneAfterTheOther)
{
    const MixerControl knobs[] = {addMixerControl(stage(), "Round Knob", {50, 40, 12, 20}),
        addMixerControl(stage(), "Round Knob", {70, 40, 12, 20})};
    setMode(Layout);
    stage().removeAllKeyPluginElements();
    auto& commands = window().standardWorkspaceController()->layoutCommands();
    // Without a selected control there is nothing from which to look for the next one.
    EXPECT_FALSE(commands.isEnabled("addHardwareLabelToNextObject"));
    stage().setKeyPluginElement(control);
    // Each command starts from the selected object: from the recording control to the first knob,
    // and from there to the second.
    for (const auto& knob : knobs) {
        EXPECT_FALSE(knob->showObjectName());
        EXPECT_TRUE(Commands::send("addHardwareLabelToNextObject", &view()));
        EXPECT_TRUE(knob->showObjectName());
        endAction();
        const auto* field = qobject_cast<QLineEdit*>(QApplication::focusWidget());
        ASSERT_TRUE(field) << "the label can be typed at once";
        QTest::keyClicks(QApplication::focusWidget(), "Encoder");
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
        EXPECT_EQ(knob->objectName(), "Encoder");
    }
    EXPECT_TRUE(knobs[1]->isSelectedPlugin());
}

TEST_F(StageInWindow, theInspectorAndThePaletteGoWhereTheModeHasThem)
{
    const auto* inspector = window().window()->findChild<InspectorPane*>();
    const auto* palette = window().paletteController()->paletteView();
    const auto& regions = *window().layoutController()->layoutView();
    // A pane may be visible in the wrong region, so both its visibility and its ancestor are asked
    // for.
    const auto shows = [](const QWidget* region, const QWidget* pane) {
        return pane->isVisible() && region->isAncestorOf(pane);
    };
    // The second round starts with panes that have already been moved and has to end in the same
    // arrangement.
    for (int round = 0; round < 2; ++round) {
        setMode(Layout);
        EXPECT_TRUE(shows(regions.leftView(), inspector));
        EXPECT_TRUE(shows(regions.bottomCenterView(), palette));
        EXPECT_FALSE(regions.rightView()->isVisible());
        setMode(Edit);
        EXPECT_TRUE(shows(regions.bottomCenterView(), inspector));
        EXPECT_FALSE(palette->isVisible());
        EXPECT_TRUE(regions.rightView()->isVisible());
    }
    // Each mode keeps the height of the lower region under a key of its own, so the palette and
    // the inspector do not inherit each other's.
    EXPECT_EQ(document.docValueForKey("bottom center view size layout"), 164);
    EXPECT_EQ(document.docValueForKey("bottom center view size"), 271);
}

TEST_F(StageInWindow, zoomingAndScrollingMoveTheControlsAndTheMouseFollows)
{
    setMode(Edit);
    // The comma matters: centreOf runs the calculation, after which the bounds are up to date.
    const auto whole = (centreOf(*control), control->viewBoundsRect());
    EXPECT_NEAR(whole.width(), whole.height(), 1) << "the stage keeps its proportions";
    insertView().toggleMaxInMaxOut();
    // Asks for far more than there is, so the stage goes to its end and the control must still be
    // hit by the click.
    insertView().scrollByXAndY(50, 0);
    Mouse {view()}.click(centreOf(*control));
    EXPECT_GT(control->viewBoundsRect().width(), 1.2 * whole.width());
    EXPECT_TRUE(control->isSelectedPlugin());
    insertView().toggleMaxInMaxOut();
    // Zooming out gives exactly the former bounds, although the stage was scrolled in between.
    EXPECT_EQ((centreOf(*control), control->viewBoundsRect()), whole);
}

TEST_F(StageInWindow, scrollBarsShowOnStageOnlyWhileThereIsSomethingToScroll)
{
    const auto scrollers = [&] {
        const auto all = insertView().findChildren<QScrollBar*>();
        return std::ranges::count_if(all, &QWidget::isVisible);
    };
    setMode(Edit);
    EXPECT_EQ(scrollers(), 2);
    setMode(Perform);
    EXPECT_EQ(scrollers(), 0);
    // Hidden scroll bars leave no gap: the view gets the whole height.
    EXPECT_EQ(view().height(), insertView().height());
    insertView().toggleMaxInMaxOut();
    EXPECT_EQ(scrollers(), 2);
    insertView().toggleMaxInMaxOut();
    EXPECT_EQ(scrollers(), 0);
    setMode(Edit);
    EXPECT_EQ(scrollers(), 2);
}

TEST_F(StageInWindow, namesInTheSelectorDoNotShrinkWhileItsRowsGrow)
{
    const QRectF place(2, 53.5, 29, 32);
    const auto selector = addControl<WsPSSPlugin>(place);
    const auto set = make<WsSet>(&document);
    document.concert()->addSet(set);
    patch->setName("A");
    set->addPatch(WsPatch::patchWithNameAndDocument("14H Long Way Home", &document));
    set->addPatch(WsPatch::patchWithNameAndDocument("14I Harbour Lights", &document));
    select(set->patches().first());
    setMode(Perform);
    stage().pauseCalculate();
    // The height of the smallest line that is shown.
    const auto heightOfLetters = [&](int rows) {
        selector->setItemsToDisplay(rows);
        // Three calculations by hand take the place of the paused ticks and let the new number of
        // rows take effect.
        for (int tick = 0; tick < 3; ++tick)
            stage().calculate();
        const auto picture = stage().snapshot();
        // Pixels for each unit of the stage: a picture 560 wide shows 140 units at 4 pixels each.
        const double block = picture.width() / stage().unitSize().width();
        // The selector without a border of 1 unit. Its upper edge is at 85.5 units from the
        // bottom, so at 4 pixels each a picture 350 high is read from row 350 - 338 = 12.
        const QRect area(int((place.left() + 1) * block), picture.height() - int((place.bottom() - 1) * block),
            int((place.width() - 2) * block), int((place.height() - 2) * block));
        int smallest = area.height(), height = 0;
        // Goes down row by row. Rows with a bright pixel belong to a line of text, and a row
        // without one ends the line. Runs of one or two rows are too thin for letters and do not
        // count.
        for (int y = area.top(); y <= area.bottom(); ++y) {
            bool hasText = false;
            for (int x = area.left(); x <= area.right(); ++x)
                hasText = hasText || picture.pixelColor(x, y).red() > 150;
            if (!hasText && height > 2)
                smallest = std::min(smallest, height);
            height = hasText ? height + 1 : 0;
        }
        return smallest;
    };
    int height = heightOfLetters(8);
    // If no text were found, the result would be the height of the whole area, so this also shows
    // that the letters were seen.
    ASSERT_LT(height, 40);
    for (const int rows : {5, 3}) {
        const int former = std::exchange(height, heightOfLetters(rows));
        // One pixel less is allowed, for rounding.
        EXPECT_GE(height, former - 1) << rows;
    }
    stage().unpauseCalculate();
}

TEST_F(StageInWindow, theLampShowsItsColourUntilItHasFaded)
{
    setMode(Perform);
    // While paused the lamp changes only with the calculations made here, so it cannot fade before
    // the first check.
    stage().pauseCalculate();
    const auto lamp = addControl<WsPActivityPlugin>({60, 30, 20, 20});
    lamp->setOverrideObjectColor(true);
    lamp->setObjectColor(Qt::green);
    const auto greenAtItsCentre = [&] {
        const auto picture = stage().snapshot();
        const auto stageSize = stage().unitSize();
        // The lamp spans 60 to 80 across and 30 to 50 up, so its centre is at 70, 40. The second
        // value is taken from 1 because pictures count from the top.
        return picture
            .pixelColor(
                int(70 / stageSize.width() * picture.width()), int((1 - 40 / stageSize.height()) * picture.height()))
            .green();
    };
    stage().calculate();
    lamp->midiModel().controllerEvent(WsController::controllerWithNote(Port::all(), 1, 60, 100));
    stage().calculate();
    EXPECT_GT(greenAtItsCentre(), 150);
    // From here on the ticks run by themselves and the lamp goes out without further input.
    stage().unpauseCalculate();
    EXPECT_TRUE(eventually([&] { return greenAtItsCentre() < 80; }));
}

TEST_F(StageInWindow, aClickReachesItsControlWithinATick)
{
    setMode(Perform);
    const auto at = centreOf(*control);
    Milliseconds longest {};
    for (int click = 0; click < 20; ++click) {
        longest = std::max(longest, timeOf([&] {
            Mouse {view()}.click(at);
            // Nothing calculates by hand here: the stage's own tick has to pick up the click, and
            // that is the time being measured.
            ASSERT_TRUE(eventually([&] { return control->played.get() == "v^"; }));
        }));
        // Emptied after the measurement, so that the next click does not find the strokes of this
        // one.
        control->played = QString();
    }
    reportTime("The slowest of 20 clicks", longest, Milliseconds(50));
}

TEST_F(StageInWindow, aSavedLayoutHasAPreviewThatOthersCanRead)
{
    const auto savedPreview = [&] {
        manager.cacheWorkspaceSnapshot();
        const TemporaryFolder folder;
        const auto path = (folder.path() / "workspace.layout").string();
        EXPECT_FALSE(manager.wrapperForLayout(false)->write(QString::fromStdString(path)));
        // Decodes the picture with a tool from outside the program, so the test would notice a
        // file that only the program itself can read.
        outputOf("opj_decompress -i '" + path + "/layoutPreview.jp2' -o '" + path + "/preview.ppm'");
        return QImage(QString::fromStdString(path + "/preview.ppm"));
    };
    const auto read = savedPreview();
    // The other variant of the wrapper comes without a preview.
    EXPECT_FALSE(manager.wrapperForLayout(true)->member("layoutPreview.jp2"));
    const auto shown = stage().snapshot();
    ASSERT_EQ(read.size(), shown.size());
    const QPoint low(read.width() / 2, read.height() - 5);
    // A few steps of difference are allowed, as the compression may change the colours slightly.
    EXPECT_NEAR(read.pixelColor(low).blue(), shown.pixelColor(low).blue(), 3);
    EXPECT_NEAR(read.pixelColor(low).red(), shown.pixelColor(low).red(), 3);

    stage().setShowingHUD(true);
    stage().calculate();
    // The tuner does show in a snapshot, which makes sure that the comparison after this one means
    // something.
    EXPECT_NE(stage().snapshot(), shown);
    EXPECT_EQ(savedPreview(), read) << "the tuner is no part of the layout";
}

// As with thousands of controls and no graphics card.
TEST_F(StageInWindow, aSaveKeepsThePreviousPictureIfDrawingTakesTooLong)
{
    const auto preview = [&] { return manager.wrapperForLayout(false)->member("layoutPreview.jp2")->contents(); };
    manager.cacheWorkspaceSnapshot();
    const auto before = preview();
    ASSERT_FALSE(before.isEmpty());
    // Changes the stage, so that an up-to-date preview would have to differ.
    addControl<WsPTextPlugin>({20, 20, 100, 60})->setBackgroundColor(Qt::red);
    // The first promise tells that the drawing thread is occupied, the second sets it free again.
    std::promise<void> isStuck, end;
    const auto drawing = std::async(std::launch::async, [&] {
        stage().runOnDrawThread([&] {
            isStuck.set_value();
            end.get_future().wait();
        });
    });
    // Without this wait, the snapshot could be drawn before the thread is blocked.
    isStuck.get_future().wait();
    // Has to return although the drawing thread is stuck; otherwise the test would hang here,
    // since it is freed only further down.
    manager.cacheWorkspaceSnapshot();
    EXPECT_EQ(preview(), before);
    end.set_value();
    drawing.wait();
    stage().calculate();
    manager.cacheWorkspaceSnapshot();
    // Once drawing is possible again, the next save takes the new picture, so giving up had no
    // lasting effect.
    EXPECT_NE(preview(), before);
}

TEST(StageOfOpenedConcert, keepsItsPictureUntilItIsDrawn)
{
    ConcertWithLayout concert;
    FileWrapper layout;
    layout.add("setup.layout", std::make_shared<FileWrapper>(concert.manager.saveData()));
    // These bytes are no picture at all. If they come back unchanged, the preview was passed on
    // and neither decoded nor drawn anew.
    layout.add("layoutPreview.jp2", std::make_shared<FileWrapper>(QByteArray("picture")));
    ASSERT_TRUE(concert.manager.openLayoutWithFileWrapper(layout));
    const auto saved = concert.manager.wrapperForLayout(false)->member("layoutPreview.jp2");
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->contents(), "picture");
}

TEST(Zoom, keepsTheProportionsAndItsLimits)
{
    const QSizeF layout(1680, 1050);
    WsZoom zoom;
    zoom.setSizes(layout, {840, 1050}, layout);
    // The rectangle is the visible part of the layout, in fractions of its size. To fit 1680 into
    // a width of 840 it is halved; a height of 1050 then shows 2100, twice the layout, with half a
    // height spare on either side.
    EXPECT_EQ(zoom.percentRect(), QRectF(0, -0.5, 1, 2));
    zoom.setSliderValue(0);
    // A slider value of 0 is the closest view, here one pixel for each of the layout's: 840 of
    // 1680 are in view, the middle half, and the full height.
    EXPECT_EQ(zoom.percentRect(), QRectF(0.25, 0, 0.5, 1));
    zoom.scrollBy(1, 1);
    EXPECT_DOUBLE_EQ(zoom.position(Qt::Horizontal), 0.4);
    // The full height is in view, so there is nothing to scroll and the position stays in the
    // middle.
    EXPECT_EQ(zoom.position(Qt::Vertical), 0.5);

    // A view without width can occur while a window is being laid out. It must not spoil the sizes
    // that follow.
    zoom.setSizes(layout, {0, 300}, layout);
    zoom.setSliderValue(1);
    zoom.setSizes(layout, {840, 420}, layout);
    // Now the height decides: 420 of 1050 is a factor of 0.4, at which 840 pixels show 2100, or
    // 1.25 widths, with an eighth spare on either side.
    EXPECT_EQ(zoom.percentRect(), QRectF(-0.125, 0, 1.25, 1)) << "all of it stays in view";
    zoom.maxIn();
    zoom.scrollBy(0, 50);
    // 420 of 1050 is 0.4 of the height. The scrolling stops at the end, so the view covers 0.6 to
    // 1, and the fractions count from the bottom.
    EXPECT_EQ(zoom.percentRect(), QRectF(0.25, 0.6, 0.5, 0.4)) << "the top of the layout";
    EXPECT_EQ(zoom.sliderValue(), 0);
}

TEST_F(StageInWindow, theLayoutToolbarFollowsModeAndSelection)
{
    const auto other = addControl<RecordingControl>({60, 10, 10, 10});
    const auto* toolbar = window().window()->findChild<WsLayoutToolbarView*>();
    const auto buttons = toolbar->findChildren<QAbstractButton*>();
    // The name has to exist, since the result of the search is used without a check.
    const auto button = [&](const char* name) { return *std::ranges::find(buttons, name, &QWidget::accessibleName); };
    auto* alignLeft = button("Align Left");
    EXPECT_FALSE(toolbar->isVisible());
    setMode(Layout);
    EXPECT_TRUE(toolbar->isVisible());
    EXPECT_FALSE(alignLeft->isEnabled());

    view().selectAll();
    ASSERT_TRUE(alignLeft->isEnabled());
    alignLeft->click();
    EXPECT_EQ(other->renderLocation(), QPointF(20, 10));

    // A third control, because distributing needs something between the outer two.
    addControl<RecordingControl>({90, 60, 10, 10});
    for (const bool isWithShelf : {false, true}) {
        if (isWithShelf)
            addKeyboard();
        view().selectAll();
        // A keyboard stands on its shelf and cannot move up or down freely, so with one selected
        // just the horizontal commands remain.
        for (const char* name : {"Align Top", "Align Vertical Center", "Align Bottom", "Distribute Vertically"})
            EXPECT_EQ(button(name)->isEnabled(), !isWithShelf) << name;
        EXPECT_TRUE(alignLeft->isEnabled() && button("Distribute Horizontally")->isEnabled());
    }
}

TEST_F(StageInWindow, anAspectRatioIsRefusedWhenControlsWouldNotFit)
{
    const auto farRight = addControl<RecordingControl>({120, 10, 10, 10});
    setMode(Layout);
    endAction();
    const auto choose = [&](const QString& title) {
        const auto items = window().window()->findChildren<QAction*>();
        auto* item = *std::ranges::find(items, title, &QAction::text);
        item->trigger();
        endAction();
        // The check mark is set when the item is validated, so it has to be asked for after the
        // command has run.
        Commands::validate(*item);
        return item->isChecked();
    };
    EXPECT_TRUE(choose("4:3"));
    // The width of 140 units stays and the height follows from it: 140 * 3 / 4 = 105.
    EXPECT_EQ(stage().unitSize(), QSizeF(140, 105));
    stage().calculate();
    EXPECT_NEAR(farRight->viewBoundsRect().width(), farRight->viewBoundsRect().height(), 1);
    {
        const AlertAnswer answer("OK");
        // Puts the focus elsewhere, so that it can be seen moving to the stage when the ratio is
        // refused.
        window().focusController().setCurrentController(window().paletteController());
        EXPECT_FALSE(choose("10:16 (Portrait)"));
    }
    // The control that stands in the way is selected, so the user sees which one to move.
    EXPECT_TRUE(farRight->isSelectedPlugin());
    EXPECT_EQ(window().focusController().currentController(), window().standardWorkspaceController());
    undo.undo();
    // One undo leads from 4:3 back to the start, so the refused ratio has left no step behind.
    EXPECT_EQ(stage().trueViewSize(), QSizeF(1680, 1050));
}

TEST_F(StageInWindow, undoShowsTheControlOfAChangedMappingButNotEachOfADeletedStrip)
{
    const auto piano = add(WsChannelType::Instrument, patch);
    const auto volume = addControl<RecordingControl>({50, 40, 20, 20});
    const auto pan = addControl<RecordingControl>({80, 40, 20, 20});
    // Each mapping becomes a step of its own, first the volume and then the pan.
    for (const auto& [mapped, parameter] : {std::pair(volume, kPnVolume), {pan, kPnPan}}) {
        endAction();
        patch->setMappingAtIndexForPluginIdentity(
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, parameter), 0, mapped->identity());
    }
    endAction();
    patch->deleteChannelInteractively(piano, true);
    endAction();
    const auto shownByUndo = [&] {
        // Selects a control that takes no part, so a change of the active one can come only from
        // the undo.
        stage().setActivePluginIdentity(control->identity());
        document.undoManager()->undo();
        endAction();
        return stage().activePluginIdentity();
    };
    // The first undo brings back the strip with both of its mappings, and the selection stays
    // where it was.
    EXPECT_EQ(shownByUndo(), control->identity());
    EXPECT_EQ(patch->parameterMappingsForPluginIdentity(pan->identity()).size(), 1) << "it is back";
    // The second undo takes back the pan mapping by itself, so its control is shown.
    EXPECT_EQ(shownByUndo(), pan->identity());

    // Now just the volume mapping is left. A deleted strip with one mapping must not be taken for
    // a change of that mapping.
    patch->deleteChannelInteractively(piano, true);
    endAction();
    EXPECT_EQ(shownByUndo(), control->identity()) << "also if it has a single one";
    EXPECT_EQ(patch->parameterMappingsForPluginIdentity(volume->identity()).size(), 1);

    const auto other = addPatch("Other");
    const auto alias = WsChannelAlias::aliasOfChannel(piano);
    other->addChannelInteractively(alias, false);
    other->setMappingAtIndexForPluginIdentity(
        WsBaseplateParameterMapping::mappingWithChannelParameterIndex(alias, kPnPan), 0, pan->identity());
    endAction();
    other->deleteChannelInteractively(alias, true);
    endAction();
    EXPECT_EQ(shownByUndo(), control->identity()) << "also if the strip is an alias";
    EXPECT_EQ(other->parameterMappingsForPluginIdentity(pan->identity()).size(), 1);
}

TEST_F(StageInWindow, undoOfALayoutMappingShowsTheLayoutBeforeItChanges)
{
    auto& layout = *document.layoutProxyNode();
    const auto identity = control->identity();
    setMode(Layout);
    endAction();
    layout.setPassThroughObjectForPluginIdentity(1, identity);
    const auto assigned = layout.mappingForPluginIdentityAtIndex(identity, 0);
    ASSERT_TRUE(assigned);
    endAction();
    // Leaves Layout mode, so that the undo has to return to it.
    setMode(Edit);

    std::vector<WsWindowMode> modes;
    const QObject observer;
    // Notes the mode at the moment the change is announced. A single entry of Layout means that
    // the window had switched before the layout changed, and that it was announced once.
    QObject::connect(
        &document, &WsDocument::layoutWillChange, &observer, [&] { modes.push_back(window().windowMode()); });
    document.undoManager()->undo();
    EXPECT_EQ(modes, std::vector {Layout});
    EXPECT_NE(layout.mappingForPluginIdentityAtIndex(identity, 0), assigned);
}
