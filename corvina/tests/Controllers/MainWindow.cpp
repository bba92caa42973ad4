/*
 * Drives the main window of an open concert by commands, keys and window events, and checks which
 * patch plays, which pane has the keyboard, what the inspector shows and where the window lies.
 * Most tests share a fixture whose window is shown and active before they begin, as keyboard focus
 * depends on that. Where focus or selection has to follow a step, settle() comes between the step
 * and the check; slower effects are awaited with eventually(). The last tests need no concert and
 * check the rules for commands and window frames directly.
 */
#include <gmock/gmock.h>

#include <QAccessible>
#include <QAction>
#include <QCloseEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QMenuBar>
#include <QSet>
#include <QToolTip>

#include "corvina/Source/Controllers/Focus/WsFocusController.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Controllers/WsWindow.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Commands/NewChannelSheet.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Transitions/WsTransitionWindow.h"
#include "corvina/tests/Engine/EngineOnThisThread.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Screen.h"
#include "platform/ui/NumberField.h"

namespace {

// The concert is a member and so already open when the constructor's body runs; the controller is
// fetched only after the windows are shown. A test that needs an active window can rely on it from
// its first line.
struct MainWindow : testing::Test {
    MainWindow()
    {
        concert.document.showWindows();
        controller = concert.document.mainWindowController();
        EXPECT_TRUE(becomesActive(*controller->window()));
    }

    QString playing() const { return concert.document.currentNode()->name(); }
    // The tag travels as the action's data, as it would from a menu item: with switchPatch, 1 goes
    // forwards and 0 backwards. A command for which Commands::send() returns false fails the test.
    void send(const QString& command, int tag = 0)
    {
        QAction item;
        item.setData(tag);
        EXPECT_TRUE(Commands::send(command, &item)) << command.toStdString();
    }
    // Returns the field in the concert's inspector, in which the text is not yet committed.
    QWidget* typeTempo(const QString& text) const
    {
        // Selecting the concert itself brings up its inspector, which has to be filled before the
        // search below can find the field.
        auto* patchList = controller->outlineController();
        patchList->takeFocus();
        patchList->selectItemsByExtendingSelection({concert.document.concert()}, false);
        settle();
        for (auto* field : controller->window()->findChildren<NumberField*>()) {
            // The field has no name to go by, so it is known by its unit; hidden number fields are
            // passed over because they could not take the keyboard.
            if (!field->isVisible() || field->suffix() != " BPM")
                continue;
            field->setFocus();
            // With the old value selected, the typed text replaces it rather than being added to
            // it.
            field->selectAll();
            QTest::keyClicks(field, text);
            return field;
        }
        ADD_FAILURE() << "no tempo";
        return nullptr;
    }

    OpenConcert concert;
    WsMainWindowController* controller = nullptr;
};

// The order is Piano, Organ, Strings, and it is a ring: a step forwards from Strings gives Piano,
// and a step backwards from Piano gives Strings. switchSet goes from Piano to Organ, the first
// patch of the set.
TEST_F(MainWindow, stepsThroughPatchesAndSets)
{
    const auto set = make<WsSet>(&concert.document);
    concert.document.concert()->addSet(set);
    set->addPatch(WsPatch::patchWithNameAndDocument("Organ", &concert.document));
    set->addPatch(WsPatch::patchWithNameAndDocument("Strings", &concert.document));
    for (const char* next : {"Organ", "Strings", "Piano"}) {
        send("switchPatch", 1);
        EXPECT_EQ(playing(), next);
    }
    send("switchPatch", 0);
    EXPECT_EQ(playing(), "Strings");
    send("switchPatch", 1);
    send("switchSet", 1);
    EXPECT_EQ(playing(), "Organ");

    for (const auto& patch : concert.document.concert()->patches())
        patch->setDisabled(true);
    send("switchPatch", 1);
    EXPECT_EQ(playing(), "Organ") << "without another patch, this one plays on";
}

using PlayedMainWindow = PlayedConcert;

TEST_F(PlayedMainWindow, tellsHowToPlayTheSongWhenPlayStartsTheBeat)
{
    document.showWindows();
    auto& controller = *document.mainWindowController();
    ASSERT_TRUE(becomesActive(*controller.window()));
    // Starts the beat, reads the tooltip at once and stops the beat again. It then waits until the
    // tooltip is gone, so that the text of one case cannot be taken for that of the next.
    const auto play = [&] {
        controller.togglePlayStop(nullptr);
        const auto told = QToolTip::text();
        controller.togglePlayStop(nullptr);
        QToolTip::hideText();
        EXPECT_TRUE(eventually([] { return !QToolTip::isVisible(); }));
        return told;
    };
    controller.setWindowMode(WsWindowMode::Edit);
    EXPECT_EQ(play(), "") << "there is no song";
    const auto song = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(song->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    song->setNameIsCustom("Waltz", true);
    // The hint depends on the selection: with no strip selected it names the strip to click, and
    // with the song's strip selected it goes straight to Play Song.
    controller.mixerViewController()->setSelectedChannels({});
    EXPECT_THAT(play().toStdString(), testing::HasSubstr("To play “Waltz”, click its channel strip"));
    controller.mixerViewController()->setSelectedChannels({song});
    EXPECT_THAT(play().toStdString(), testing::HasSubstr("To play the song, click Play Song"));
    // The same strip moves from the patch to the concert, so the way to it now leads through the
    // Patch List.
    patch->removeChannelInteractively(song, false);
    document.concert()->addChannelInteractively(song, false);
    EXPECT_THAT(play().toStdString(), testing::HasSubstr("” in the Patch List"));
    controller.setWindowMode(WsWindowMode::Perform);
    EXPECT_EQ(play(), "") << "on stage";
}

TEST_F(MainWindow, thePatchListIsTheSenderOfANewNodeAndReportsMultipleSelection)
{
    const auto organ = concert.addPatch("Organ");
    concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document);
    // Observers tell their own changes from those of others by the sender, as FollowingPane does
    // further down. A null sender would leave them unable to, so none may turn up among those
    // collected.
    QList<QObject*> senders;
    const auto observation = NotificationCenter::defaultCenter().addObserver(WsDocument::selectionChangedNotification,
        &concert.document, [&](const auto& change) { senders.append(change.sender); });
    concert.select(organ);
    auto* patchList = controller->outlineController();
    EXPECT_EQ(senders.value(0), patchList);
    EXPECT_FALSE(senders.contains(nullptr));

    // Starts from a selection of Piano alone, so that the observer added next sees only what the
    // multiple selection causes.
    patchList->selectItemsByExtendingSelection({concert.patch}, false);
    int patchChanges = 0;
    const auto played =
        NotificationCenter::defaultCenter().addObserver(WsCorvinaEngine::workspaceCurrentNodeChangedNotification,
            concert.document.corvinaEngine(), [&] { ++patchChanges; });
    patchList->selectItemsByExtendingSelection({organ, concert.patch}, false);
    EXPECT_TRUE(concert.document.patchlistHasMultipleSelection());
    EXPECT_EQ(patchChanges, 0) << "the same patch plays on";
    patchList->selectItemsByExtendingSelection({organ}, false);
    EXPECT_FALSE(concert.document.patchlistHasMultipleSelection());
}

// The sheet must keep to the patch for which it was opened, not to the one that is current when it
// is accepted. Here Piano is selected in between, yet the strip goes to the new patch, Piano stays
// empty, and the new patch becomes current again.
TEST_F(MainWindow, givesItsFirstStripToTheNewPatchWhenAnotherIsPlayedMeanwhile)
{
    auto* patchList = controller->outlineController();
    patchList->addPatchWithChannelStrip(nullptr);
    const auto added = concert.document.currentNode();
    auto* sheet = controller->window()->findChild<NewChannelSheet*>();
    ASSERT_TRUE(sheet && added != concert.patch);
    concert.select(concert.patch);  // as by a program change
    sheet->accept();
    EXPECT_EQ(added->countOfChannels(), 1);
    EXPECT_EQ(concert.patch->countOfChannels(), 0);
    EXPECT_EQ(concert.document.currentNode(), added);
    EXPECT_FALSE(patchList->creatingNewPatch());
}

// Return commits the tempo and gives the keyboard back to the patch list. Down is then sent to
// whatever has the focus, and only if that is the list does the selection move from the concert to
// its first patch, Piano.
TEST_F(MainWindow, returnsTheKeyboardFromAFieldOfTheInspectorToThePatchList)
{
    QTest::keyClick(typeTempo("121.37"), Qt::Key_Return);
    EXPECT_FLOAT_EQ(concert.document.concert()->tempo(), 121.37F) << "as exact as that of a recording";
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Down);
    EXPECT_EQ(playing(), "Piano");
}

// Tab and Shift+Tab each have to lead round the inspector and back to the tempo field, past more
// than three widgets and without leaving the inspector.
TEST_F(MainWindow, keepsTheInspectorWhenTabIsPressedInItsLastField)
{
    const auto* tempo = typeTempo("90");
    const auto* inspectors = controller->focusController().inspectorView();
    for (const auto key : {Qt::Key_Tab, Qt::Key_Backtab}) {
        QSet<const QWidget*> visited;
        do {
            QTest::keyClick(QApplication::focusWidget(), key);
            settle();
            ASSERT_TRUE(inspectors->isAncestorOf(QApplication::focusWidget()));
            // Ends the test if the focus circles among other widgets or stands still, as the loop
            // would then never reach the tempo field.
            ASSERT_FALSE(visited.contains(QApplication::focusWidget()));
            visited.insert(QApplication::focusWidget());
        } while (QApplication::focusWidget() != tempo);
        EXPECT_GT(visited.size(), 3);
    }
    // Return was never pressed: leaving the field by Tab is enough to commit the 90.
    EXPECT_EQ(concert.document.concert()->tempo(), 90);
}

TEST_F(MainWindow, takesTheKeysBackFromItsMenuBarWhenTheUserReturnsToIt)
{
    const auto* pane = QApplication::focusWidget();
    ASSERT_TRUE(pane);
    // Puts the focus on the menu bar before another window takes over, so that plain restoring of
    // the last focus would return to the bar. The pane that had the keyboard before the bar has to
    // get it instead.
    controller->window()->findChild<QMenuBar*>()->setFocus();
    QWidget other;
    showOnScreen(other);
    showOnScreen(*controller->window());
    settle();
    EXPECT_EQ(QApplication::focusWidget(), pane);
}

TEST_F(MainWindow, takesTheKeysBackWhenTheUserLeavesAMenu)
{
    // Opens the third menu with the mouse, goes on to its neighbour with Right and leaves with
    // Escape, so the menu that closes last is not the one that was opened. The ASSERT macros
    // return from this lambda only, which must therefore return nothing; the test itself goes on.
    const auto leaveMenu = [this] {
        auto& bar = *controller->window()->findChild<QMenuBar*>();
        auto* concertMenu = bar.actions()[2];
        QTest::mouseClick(&bar, Qt::LeftButton, {}, bar.actionGeometry(concertMenu).center());
        ASSERT_TRUE(QApplication::activePopupWidget());
        QTest::keyClick(concertMenu->menu(), Qt::Key_Right);
        settle();
        ASSERT_TRUE(QApplication::activePopupWidget()) << "the next menu";
        QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Escape);
        settle();
    };
    for (const auto mode : {WsWindowMode::Perform, WsWindowMode::Edit}) {
        controller->setWindowMode(mode);
        settle();
        const auto* pane = QApplication::focusWidget();
        leaveMenu();
        EXPECT_EQ(QApplication::focusWidget(), pane) << "where Space ends a song, and a pedal's keys change the patch";
    }
    // A field with uncommitted text counts as much as a pane: the keys must come back to the field
    // itself, not just to the patch list whose selection it edits.
    const auto* field = typeTempo("90");
    leaveMenu();
    EXPECT_EQ(QApplication::focusWidget(), field) << "where Delete deletes no patch";
}

TEST_F(MainWindow, showsTheFocusWhereTheUserWorksByKeys)
{
    // Names the panes whose box shows the focus, joined by commas. Comparing with a single name
    // thus also proves that no second pane is framed at the same time.
    const auto framed = [this] {
        settle();
        QStringList panes;
        for (const auto* box : controller->window()->findChildren<WsFocussingBox*>()) {
            if (box->showsFocus())
                panes.append(box->pane()->metaObject()->className());
        }
        return panes.join(", ");
    };
    send("addPatch");
    EXPECT_EQ(framed(), "InspectorPane") << "where a sound is chosen from the library";
    controller->outlineController()->takeFocus();
    EXPECT_EQ(framed(), "PatchListPane");
    // The keyboard is now in the inspector, but the frame stays with the patch list; compare
    // addPatch above, after which the inspector is framed itself.
    typeTempo("90");
    EXPECT_EQ(framed(), "PatchListPane") << "whose selection is edited";
}

TEST_F(MainWindow, givesEachPaneTheKeyboardByKey)
{
    const auto panes = controller->window()->findChildren<WsFocussingBox*>();
    const auto steps = [&](Qt::KeyboardModifiers keys) {
        QStringList names;
        for (int step = 0; step < 4; ++step) {
            // Sent to the native window rather than to a widget, so that Qt passes the key to
            // whichever widget has the focus at that step.
            QTest::keyClick(controller->window()->windowHandle(), Qt::Key_F6, keys);
            settle();
            // Adds one name for each box that contains the focus. A step that ended in no pane, or
            // in two at once, would change the length of the list and fail the comparison.
            for (const auto* pane : panes)
                if (pane->isAncestorOf(QApplication::focusWidget()))
                    names.append(pane->pane()->metaObject()->className());
        }
        return names;
    };
    controller->outlineController()->takeFocus();
    const QStringList forwards {"InspectorPane", "WorkspacePane", "WsMixerViewController", "PatchListPane"};
    EXPECT_EQ(steps(Qt::NoModifier), forwards);
    // The way back is not the mirror image of the way forwards, as the inspector is left out: from
    // the patch list it goes to the mixer, the workspace, the patch list and the mixer again.
    EXPECT_EQ(steps(Qt::ShiftModifier), QStringList({forwards[2], forwards[1], forwards[3], forwards[2]}));
}

TEST_F(MainWindow, saysToWhoComesByKeysThatSeveralThingsAreSelected)
{
    // The accessible name of the focused widget is what a screen reader speaks, so the message
    // must be there and not only be drawn in the inspector.
    const auto nameAfterF6 = [&] {
        settle();
        QTest::keyClick(controller->window()->windowHandle(), Qt::Key_F6);
        settle();
        return QAccessible::queryAccessibleInterface(QApplication::focusWidget())->text(QAccessible::Name);
    };
    concert.add(WsChannelType::Instrument, concert.patch);
    concert.add(WsChannelType::Instrument, concert.patch);
    auto* mixer = controller->mixerViewController();
    // The mixer takes the keyboard before its strips are selected, so that its selection is the
    // one the inspector describes; the patch list does the same in the second half.
    mixer->view()->setFocus();
    mixer->setSelectedChannels(concert.patch->channels());
    EXPECT_EQ(nameAfterF6(), "Multiple channel strips are currently selected.");

    const auto organ = concert.addPatch("Organ");
    concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document);
    controller->outlineController()->takeFocus();
    controller->outlineController()->selectItemsByExtendingSelection({organ, concert.patch}, false);
    EXPECT_EQ(nameAfterF6(), "Multiple patches are currently selected.");
}

TEST_F(MainWindow, namesWhatHasTheKeyboardInEachTabOfAStrip)
{
    concert.add(WsChannelType::Instrument, concert.patch);
    auto* mixer = controller->mixerViewController();
    mixer->view()->setFocus();
    mixer->setSelectedChannels({concert.patch->channels().first()});
    settle();
    QTest::keyClick(controller->window()->windowHandle(), Qt::Key_F6);
    QStringList names;
    // Ctrl+Page Down goes on to another tab after each look. Whatever has the focus must have a
    // name in each of the six rounds; if one is empty, the class of the widget is printed to help
    // find it.
    for (int tab = 0; tab < 6; ++tab) {
        settle();
        names << QAccessible::queryAccessibleInterface(QApplication::focusWidget())->text(QAccessible::Name);
        EXPECT_NE(names.last(), "") << QApplication::focusWidget()->metaObject()->className();
        QTest::keyClick(controller->window()->windowHandle(), Qt::Key_PageDown, Qt::ControlModifier);
    }
    EXPECT_TRUE(names.contains("Layer Editor")) << names.join(", ").toStdString();
}

TEST_F(MainWindow, givesThePatchListTheKeyboardToFindAPatch)
{
    // Takes the keyboard away from the list first; otherwise the check after Ctrl+F would pass
    // even if the shortcut did nothing.
    QTest::keyClick(controller->window()->windowHandle(), Qt::Key_F6);
    auto* list = controller->window()->findChild<WsPatchListOutlineView*>();
    ASSERT_FALSE(list->hasFocus());
    QTest::keyClick(controller->window()->windowHandle(), Qt::Key_F, Qt::ControlModifier);
    EXPECT_TRUE(list->hasFocus());
    QAction item;
    EXPECT_TRUE(controller->validate("allFindPatch", item));
    controller->setWindowMode(WsWindowMode::Layout);
    EXPECT_FALSE(controller->validate("allFindPatch", item)) << "there is no list";
}

TEST_F(MainWindow, returnsTheKeyboardFromAHiddenInspectorToThePaneWhoseSelectionItShows)
{
    auto& focus = controller->focusController();
    const auto boxes = controller->window()->findChildren<WsFocussingBox*>();
    // Repeats the check for each visible pane that has a controller, since it is the controller
    // that supplies the inspector with a selection.
    for (auto* box : boxes) {
        if (!box->controller() || !box->isVisible())
            continue;
        focus.setCurrentBox(box);
        // Stands in for any field of the inspector. It is a local of the loop's body, so it is
        // destroyed, and thereby removed from its parent, before the next pane has its turn.
        QLineEdit field(focus.inspectorView());
        field.show();
        field.setFocus();
        ASSERT_TRUE(field.hasFocus());
        send("toggleInspector");
        EXPECT_EQ(focus.currentBox(), box);
        EXPECT_TRUE(box->isAncestorOf(QApplication::focusWidget())) << box->pane()->metaObject()->className();
        // Shows the inspector again, as the field of the next round could not take the focus in a
        // hidden one.
        send("toggleInspector");
    }
}

TEST_F(MainWindow, asksWhetherToSaveWhatIsStillTypedWhenItIsClosed)
{
    // Makes the typed tempo the only possible reason for a question. canClose() has to commit the
    // text before it looks for changes, or it would find none and let the concert go; the answer
    // Cancel then keeps it open, with the new tempo in place.
    concert.document.setDirty(false);
    typeTempo("90");
    const AlertAnswer answer("Cancel");
    EXPECT_FALSE(concert.document.canClose());
    EXPECT_EQ(concert.document.concert()->tempo(), 90);
}

// Counts the calls of performNextPatch. As a slot it can be invoked by name through Qt's
// meta-object, which needs Q_OBJECT, and for a class declared in a .cpp file also the .moc file
// included at the end.
class CountedPatches : public WsWindow {
    Q_OBJECT
public:
    int steps = 0;
public slots:
    void performNextPatch(QObject*) { ++steps; }
};

TEST(PageTurner, playsTheNextPatchOnceForEachPress)
{
    CountedPatches window;
    showOnScreen(window);
    window.setFocus();
    // A key that is held down sends further presses marked as repeats. Of these four only the
    // first and the last are presses of their own, so two steps are expected.
    for (const bool isRepeated : {false, true, true, false}) {
        QKeyEvent press(QEvent::KeyPress, Qt::Key_PageDown, {}, {}, isRepeated);
        QCoreApplication::sendEvent(&window, &press);
    }
    EXPECT_EQ(window.steps, 2);
}

TEST_F(MainWindow, isMaximizedAgainWhenTheConcertIsOpenedAgain)
{
    WsWindow window;
    window.setGeometry(0, 20, 640, 480);  // leaves space for a title bar
    window.setWindowState(Qt::WindowMaximized);
    // The two windows share nothing but the document: one writes its state there, and the other
    // has to restore it from there, as happens between two openings of a concert.
    window.storeWindowFrame(concert.document);
    WsWindow next;
    next.correctWindowFrame(concert.document);
    EXPECT_TRUE(next.isMaximized());
}

TEST_F(MainWindow, isNotSavedAsOnTheMainScreenWhenItHasJustLeftIt)
{
    WsWindow window;
    // Nothing lets events run between moving the window and storing its frame, so the answer has
    // to follow from the new geometry. A window at 5000 lies beyond the main screen, one at 100 on
    // it.
    for (const auto& [left, isOnMainScreen] : {std::pair {100, true}, {5000, false}}) {
        window.setGeometry(left, 100, 640, 480);
        window.storeWindowFrame(concert.document);
        EXPECT_EQ(concert.document.docValueForKey("Corvina Window On Main Screen").toBool(), isOnMainScreen) << left;
    }
}

TEST_F(MainWindow, keepsItsTitleBarInSightOnAnotherScreen)
{
    const std::pair<const char*, bool> concerts[] {
        {"0 0 1366 768", true},  // was maximized on a screen of this size
        {"200 60 1300 940", false},
    };
    for (const auto& [frame, isMaximized] : concerts) {
        // The value comes first and the key second. With an empty value for the maximized state,
        // only the frame is left to judge by.
        concert.document.setDocValueForKey(frame, "Corvina Window Frame");
        concert.document.setDocValueForKey({}, "Corvina Window Maximized");
        WsWindow window;
        window.correctWindowFrame(concert.document);
        EXPECT_EQ(window.isMaximized(), isMaximized) << frame;
        // geometry() leaves out the window's frame, so its top has to lie below that of the
        // available area for a title bar to have space above it.
        EXPECT_GT(window.geometry().top(), window.screen()->availableGeometry().top()) << frame;
    }
}

TEST_F(MainWindow, comesBackFromAScreenThatIsNoLongerThere)
{
    auto* window = controller->window();
    const auto isSeen = [&] { return window->screen()->geometry().contains(window->geometry()); };
    // Two ways to be out of sight: with only a strip of about 50 pixels left at the right edge,
    // and wholly beyond the screen.
    for (const int left : {window->screen()->geometry().right() - 50, 5000}) {
        window->setGeometry(left, 100, 640, 480);
        settle();
        EXPECT_FALSE(isSeen());
        // Emitting the signal by hand stands in for unplugging a screen. The window need not
        // return at once, so the check waits for it.
        emit qGuiApp->screenRemoved(window->screen());
        EXPECT_TRUE(eventually(isSeen)) << left;
    }
    window->move(window->screen()->geometry().right() - 50, 100);
    settle();
    // This time no screen goes away; the one that the window is on reports a new geometry, and
    // that has to bring the window back as well.
    emit window->screen()->geometryChanged({});
    EXPECT_TRUE(eventually(isSeen)) << "a projector that has come back with fewer pixels";
}

TEST_F(MainWindow, comesBackFromAMissingScreenWhenItIsNoLongerMaximized)
{
    auto* window = controller->window();
    const auto isSeen = [&] { return window->screen()->geometry().contains(window->geometry()); };
    window->setGeometry(5000, 100, 640, 480);
    window->setWindowState(Qt::WindowMaximized);
    emit qGuiApp->screenRemoved(window->screen());
    // While the window is maximized it must be left as it is, although its normal frame still lies
    // at 5000. That frame matters only when the maximized state ends, and then the window has to
    // come back by itself.
    EXPECT_TRUE(staysTrue([&] { return window->isMaximized(); }, std::chrono::milliseconds(600)));
    window->setWindowState(Qt::WindowNoState);
    EXPECT_TRUE(eventually(isSeen));
}

// Window managers fill the screen on which the window was before it was maximized.
TEST_F(MainWindow, fillsTheScreenToWhichItWasDraggedWhileMaximized)
{
    auto* window = controller->window();
    const auto* screen = window->screen();
    // Leaves the normal frame far from the screen noted above, as it is when a maximized window
    // has been dragged elsewhere. The switch to full screen has to bring that frame onto the
    // window's screen without losing the maximized state.
    window->setGeometry(5000, 100, 640, 480);
    window->setWindowState(Qt::WindowMaximized);
    controller->setWindowMode(WsWindowMode::FullScreen);
    EXPECT_TRUE(screen->geometry().contains(window->normalGeometry()));
    EXPECT_TRUE(window->isMaximized()) << "again after full screen";
}

TEST_F(MainWindow, isNotClosedByTheWindowManagerInFullScreen)
{
    // The answer has to exist while the event is handled: it replies Cancel and keeps the
    // messages, whose number tells whether a question was asked. The event is refused in both
    // modes, but only Edit mode asks first.
    const auto questionsWhenClosedIn = [&](WsWindowMode mode) {
        controller->setWindowMode(mode);
        const AlertAnswer answer("Cancel");
        QCloseEvent event;
        // An event made by the program is not spontaneous; with this mark it looks as if it came
        // from the window system.
        QSpontaneKeyEvent::setSpontaneous(&event);
        qApp->notify(controller->window(), &event);  // sendEvent() would reset that
        EXPECT_FALSE(event.isAccepted());
        return answer.messages().size();
    };
    EXPECT_EQ(questionsWhenClosedIn(WsWindowMode::FullScreen), 0) << "such as by Alt+F4";
    EXPECT_EQ(questionsWhenClosedIn(WsWindowMode::Edit), 1);
}

TEST_F(MainWindow, saysInTheInspectorThatNothingIsSelectedAnyMore)
{
    auto* patchList = controller->outlineController();
    patchList->takeFocus();
    settle();
    // Looks only at visible labels, as a hidden one with the same text would not be seen by the
    // user.
    const auto isSaid = [this] {
        return std::ranges::any_of(controller->window()->findChildren<QLabel*>(),
            [](const auto* label) { return label->isVisible() && label->text().startsWith("Nothing Selected"); });
    };
    EXPECT_FALSE(isSaid());
    // Clears the selection of the list only; the current patch is not touched, so Piano goes on
    // playing.
    patchList->deselectSelection();
    settle();
    EXPECT_TRUE(isSaid());
    EXPECT_EQ(playing(), "Piano");
}

// A pane whose selection follows the patch that is played, as the patch list's does.
struct FollowingPane : QObject, WsInspectorOwner {
    explicit FollowingPane(WsDocument& document)
        : m_observation(NotificationCenter::defaultCenter().addObserver(
              WsDocument::selectionChangedNotification, &document, [this, &document](const auto& change) {
                  // Without this check the pane would answer its own notification with another
                  // one, and so on without end.
                  if (change.sender != this)
                      NotificationCenter::defaultCenter().post(
                          WsDocument::selectionChangedNotification, &document, {.sender = this});
              }))
    {
    }
    qsizetype numberOfSelectedObjects() const override { return 0; }
    QString headerTitle() const override { return "Following"; }
    Tabs inspectors() override { return {}; }
    // Called before the inspector is filled from this pane, so the count tells how often that
    // happens.
    void inspectorWillReload() override { ++reloads; }

    int reloads = 0;

private:
    Observation m_observation;
};

TEST_F(MainWindow, fillsTheInspectorOnceForANewPatch)
{
    const auto organ = concert.addPatch("Organ");
    FollowingPane pane(concert.document);
    auto& focus = controller->focusController();
    auto* former = focus.currentBox();
    WsFocussingBox box(new QWidget, &pane, controller->window());
    focus.addBox(&box);
    focus.setCurrentBox(&box);
    // Making the box current may already have filled the inspector, so only what follows is
    // counted. The selection of Organ sends two notifications, the patch list's and the pane's
    // reply, but may lead to one reload only.
    const int before = pane.reloads;
    concert.select(organ);
    EXPECT_EQ(pane.reloads, before + 1);
    // The box and the pane are locals and end with the test, so the focus controller must not be
    // left with that box as its current one.
    focus.setCurrentBox(former);
}

TEST_F(MainWindow, playsAPatchInPerformMode)
{
    // With the concert selected, no patch is. Perform mode, which tag 3 stands for, has to choose
    // one by itself, here Piano, and the engine has to learn of the mode too.
    concert.select(concert.document.concert());
    EXPECT_EQ(controller->windowMode(), WsWindowMode::Edit);
    send("setWindowViewMode", 3);
    EXPECT_EQ(controller->windowMode(), WsWindowMode::Perform);
    EXPECT_EQ(playing(), "Piano");
    EXPECT_EQ(concert.document.corvinaEngine()->windowMode(), WsWindowMode::Perform);
    concert.addPatch("Organ");
    EXPECT_EQ(controller->windowMode(), WsWindowMode::Edit) << "a changed tree is shown for editing";
}

TEST_F(MainWindow, fadesFromModeToModeForWhoWantsIt)
{
    const auto pictures = [&] { return controller->window()->findChildren<WsTransitionWindow*>().size(); };
    controller->setWindowMode(WsWindowMode::Perform);
    EXPECT_EQ(pictures(), 0);
    // User settings outlive this test, so the value is removed right after the one switch that
    // needs it, before any check. The picture is a child of the window while it fades and has to
    // be gone afterwards.
    UserSettings::standard().setValue(true, "showTransitions");
    controller->setWindowMode(WsWindowMode::Edit);
    UserSettings::standard().remove("showTransitions");
    EXPECT_EQ(pictures(), 1);
    EXPECT_TRUE(eventually([&] { return pictures() == 0; }));
}

// It is there until the event loop turns, which can be after the next concert has opened.
TEST_F(MainWindow, ofAClosedConcertIsNotConcernedWithTheNext)
{
    concert.document.close();
    OpenConcert next;
    next.add(WsChannelType::Aux, next.patch)->setInputIndexIsBus(0, true);
    // Setting and removing the value gives two occasions on which a controller of the closed
    // concert, if it still reacted, could change strips. The next concert's patch must keep
    // exactly the one it was given.
    UserSettings::standard().setValue(true, "AlwaysShowMaster");
    UserSettings::standard().remove("AlwaysShowMaster");
    EXPECT_EQ(next.patch->countOfChannels(), 1);
}

// The user may be choosing the next concert.
TEST_F(MainWindow, ofAClosedConcertDoesNothingMore)
{
    concert.document.close();
    const auto timers = controller->findChildren<QTimer*>();
    // Without any timers the loop below would pass without checking a thing.
    EXPECT_FALSE(timers.isEmpty());
    for (const auto* timer : timers)
        EXPECT_FALSE(timer->isActive()) << timer->interval();
}

TEST_F(MainWindow, undoesOnlyWhileEditing)
{
    QAction undo;
    // Clears whatever was registered up to here, so that the first validate() finds nothing to
    // undo.
    concert.undo.removeAllActions();
    EXPECT_FALSE(controller->validate("undo", undo));
    concert.patch->setName("Organ");
    EXPECT_TRUE(controller->validate("undo", undo));
    // validate() also writes the title of the menu item; more than five characters means that the
    // name of an action follows "Undo ".
    EXPECT_TRUE(undo.text().startsWith("Undo ") && undo.text().size() > 5) << undo.text().toStdString();
    controller->setWindowMode(WsWindowMode::Perform);
    EXPECT_FALSE(controller->validate("undo", undo));
    controller->setWindowMode(WsWindowMode::Edit);
    send("undo");
    EXPECT_EQ(playing(), "Piano");
}

TEST_F(MainWindow, returnsToWhereAChangeWasMadeBeforeItIsUndoneOrRedone)
{
    const auto organ = concert.addPatch("Organ");
    concert.undo.removeAllActions();
    // The four changes below are made in one go. Unless grouping is turned off, they could end up
    // in a single undo step, while the test needs one for each.
    concert.undo.setGroupsByEvent(false);
    const auto place = [&] { return std::pair(controller->windowMode(), concert.document.currentNode()); };
    std::vector<decltype(place())> places, seen;
    // Registers itself, so undoing it runs it again. That notes the place at which the undo
    // happens and at the same time registers the redo, which works in the same way.
    const std::function<void()> change = [&] {
        concert.undo.registerUndo(change);
        seen.push_back(place());
    };
    const std::function<void()> goSomewhere[] = {
        [&] { concert.document.setCurrentNode(organ); },
        [&] { controller->setWindowMode(WsWindowMode::Layout); },
        [&] { controller->setWindowMode(WsWindowMode::Edit); },
        [&] { concert.document.setCurrentNode(concert.patch); },
    };
    // Each change is made at a place that differs from the one before in either the mode or the
    // node, never in both.
    for (const auto& go : goSomewhere) {
        go();
        change();
    }
    // Keeps the places of the changes and empties the list, so that it next collects only those of
    // the undos.
    places = std::exchange(seen, {});
    // The last change was made in Edit mode, so even the first undo has to change the mode before
    // it runs.
    controller->setWindowMode(WsWindowMode::Layout);
    for (size_t i = 0; i < places.size(); ++i)
        send("undo");
    // Undo visits the places from the last to the first, redo from the first to the last.
    EXPECT_EQ(std::exchange(seen, {}), decltype(places)(places.rbegin(), places.rend()));
    controller->setWindowMode(WsWindowMode::Layout);
    for (size_t i = 0; i < places.size(); ++i)
        send("redo");
    EXPECT_EQ(seen, places);
}

TEST_F(MainWindow, undoesAChangeInThePatchThatWaitedForHeldKeys)
{
    const auto organ = concert.addPatch("Organ");
    concert.add(WsChannelType::Instrument, concert.patch);
    // Makes Piano hold back a change of patch while keys are down, which the note played below
    // brings about.
    concert.patch->engineNode()->setDefersPatchChange(true);
    EngineOnThisThread engine(concert.document);
    engine.rebuild();
    // Status 0x90 is a MIDI note-on, here for key 60; it stays held until the note-off, 0x80,
    // further down.
    engine.play(0x90, 60, 100);
    concert.undo.removeAllActions();
    concert.undo.setGroupsByEvent(false);
    concert.document.corvinaEngine()->mainThreadDeliverInDocument(&concert.document);
    settle();
    controller->outlineController()->selectItemsByExtendingSelection({organ}, false);
    concert.select(organ);
    ASSERT_EQ(playing(), "Piano");
    ASSERT_EQ(controller->outlineController()->selectedNodes(), WsNodes {organ});
    // Registered while the list already shows Organ but Piano still plays. The change belongs to
    // the selected patch, so undoing it later must not lead back to Piano.
    concert.undo.registerUndo([] {});
    engine.play(0x80, 60, 0);
    // With the key released, selecting Organ again makes it the patch that plays.
    concert.select(organ);
    ASSERT_EQ(playing(), "Organ");
    send("undo");
    EXPECT_EQ(playing(), "Organ");
}

TEST_F(MainWindow, hasNewPatchesOnlyWhileEditing)
{
    QAction item;
    EXPECT_TRUE(controller->validate("addPatch", item));
    controller->setWindowMode(WsWindowMode::Perform);
    EXPECT_FALSE(controller->validate("addPatch", item)) << "the silent one would be played";
}

TEST(CommandGate, decidesByTheModeOfTheWindow)
{
    using enum WsWindowMode;
    // Each row lists the modes in which a command is to be available; in the others it must be
    // refused. The loop goes through four modes and leaves out None, so its presence in a row has
    // no effect on the result.
    const struct {
        const char* command;
        QList<WsWindowMode> modes;
    } cases[] {
        {"performNextPatch", {Perform, FullScreen}},
        {"performClose", {Layout, Edit, Perform}},
        {"fullScreenResetMIDI", {FullScreen}},
        {"allTogglePlayStop", {None, Layout, Edit, Perform, FullScreen}},
        {"setWindowViewMode", {None, Layout, Edit, Perform, FullScreen}},
        {"newDocument", {None, Layout, Edit, Perform}},
        {"terminate", {None, Layout, Edit, Perform}},
        {"saveDocument", {None, Layout, Edit, Perform}},
    };
    for (const auto& test : cases)
        for (const auto mode : {Layout, Edit, Perform, FullScreen})
            EXPECT_EQ(WsApplication::hasCommandInMode(test.command, mode), test.modes.contains(mode))
                << test.command << " in mode " << int(mode);
    // The full-screen form is the command with its first letter raised and "fullScreen" before it.
    // terminate has none and gives an empty string, which agrees with its row above.
    EXPECT_EQ(WsApplication::fullScreenCommand("resetMIDI"), "fullScreenResetMIDI");
    EXPECT_EQ(WsApplication::fullScreenCommand("switchSet"), "fullScreenSwitchSet");
    EXPECT_EQ(WsApplication::fullScreenCommand("terminate"), "");
}

TEST(WindowFrames, stayOnTheScreen)
{
    // The screen covers 0 to 1024 across and 20 to 768 down. A frame that fits is only moved: one
    // 600 high at 300 would end at 900, so its top goes up to 768 - 600 = 168. One too wide is cut
    // to 1024, and one too large both ways becomes the largest frame.
    const QRect screen(0, 20, 1024, 748);
    EXPECT_EQ(WsWindow::correctedFrame({100, 100, 800, 600}, screen), QRect(100, 100, 800, 600));
    EXPECT_EQ(WsWindow::correctedFrame({-50, 100, 800, 600}, screen), QRect(0, 100, 800, 600));
    EXPECT_EQ(WsWindow::correctedFrame({300, 100, 1200, 600}, screen), QRect(0, 100, 1024, 600));
    EXPECT_EQ(WsWindow::correctedFrame({0, 300, 800, 600}, screen), QRect(0, 168, 800, 600));
    // Ends exactly at 40 + 728 = 768, the lower edge, and so must not be moved.
    EXPECT_EQ(WsWindow::correctedFrame({0, 40, 800, 728}, screen), QRect(0, 40, 800, 728)) << "below a low title bar";
    EXPECT_EQ(WsWindow::correctedFrame({5000, -3000, 2000, 2000}, screen), WsWindow::largestFrame(screen));
}

}  // namespace

#include "MainWindow.moc"
