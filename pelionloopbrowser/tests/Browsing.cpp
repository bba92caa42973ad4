/*
 * Works a loop browser by simulated mouse and keyboard and checks what its list shows, what its
 * buttons allow and what the host is asked to do. The fixture fills a library with four loops and
 * records the host's play and stop requests, and a Browser then opens a window on that library and
 * reads the results back as plain text. Callbacks that a test replaces are set before its Browser
 * is built. Input is mostly followed by settle(), and whatever answers an alert is in place before
 * the step that raises it.
 */
#include <gtest/gtest.h>

#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QSet>
#include <QTimer>

#include "frameworks/Tessel/SegmentedControl.h"
#include "pelionloopbrowser/Browser/DfProBrowser.h"
#include "pelionloopbrowser/Browser/DfProSETableView.h"
#include "pelionloopbrowser/Browser/DfProSlider.h"
#include "pelionloopbrowser/Browser/LBLoopBrowserController.h"
#include "pelionloopbrowser/Browser/LoopBrowserView.h"
#include "pelionloopbrowser/Browser/LoopBrowserWindowController.h"
#include "pelionloopbrowser/Browser/LoopKeywordMatrix.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/Library/AddLoops.h"
#include "pelionloopbrowser/Library/LibraryJobs.h"
#include "pelionloopbrowser/Library/LoopFiles.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "pelionloopbrowser/tests/LoopLibrary.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/Screen.h"

namespace {

// A browser in its window, used as by its user.
struct Browser {
    explicit Browser(const LBPelionFunctions& host)
        : controller(LoopBrowserController::createLoopBrowserWindowController(host)),
          view(*controller->window()->findChild<LoopBrowserView*>())
    {
        controller->showWindow();
        // Keys are sent to the window and land where the focus is, so the tests need it active.
        // EXPECT is used because the ASSERT macros return from the function, which a constructor
        // does not allow.
        EXPECT_TRUE(becomesActive(*controller->window()));
    }

    // Finds the button by its present title, which the user can change. A reference has to be
    // returned even if nothing matches, so the failure is recorded and the reset button stands in.
    LoopKeywordMatrix::Button& button(const QString& title) const
    {
        for (const auto& button : view.matrix->buttons())
            if (button->title() == title)
                return *button;
        ADD_FAILURE() << "There is no button " << title.toStdString();
        return view.matrix->reset();
    }
    // The buttons are cells drawn by the matrix and not widgets, so the click goes to the matrix
    // at the middle of the cell's frame.
    void press(const QString& title) const { Mouse {*view.matrix}.click(button(title).frame().center().toPoint()); }
    // Looks the row up by name at the time of the click, so the loop has to be listed by then;
    // otherwise rowOf() gives -1 and there is no cell to hit.
    void click(const QString& loop, int column = LoopResults::Name) const
    {
        Mouse {*view.table->viewport()}.click(view.table->visualRect(view.results.index(rowOf(loop), column)).center());
        settle();
    }
    // The columns are the segment with index 2, while the setting for the same view is 0.
    void showColumns() const { Mouse {*view.modes}.click(view.modes->rectForSegment(2).center().toPoint()); }
    // The title has to be the whole text that the row displays, with the count where there is one,
    // as in "Clean (1)". The ASSERT leaves only this helper, so after a failure the test itself
    // goes on.
    void clickKeyword(const QString& title, int column, Qt::KeyboardModifiers modifiers = {}) const
    {
        auto& rows = *view.browser->matrixInColumn(column);
        const auto found = rows.model()->match(rows.model()->index(0, 0), Qt::DisplayRole, title, 1, Qt::MatchExactly);
        ASSERT_FALSE(found.isEmpty()) << title.toStdString();
        Mouse {*rows.viewport()}.click(rows.visualRect(found.first()).center(), modifiers);
        settle();
    }
    void type(Qt::Key key) const
    {
        // Sent to the window and not to a widget, so that Qt picks the receiver by focus and
        // handles shortcuts, as with a real key.
        QTest::keyClick(controller->window()->windowHandle(), key);
        settle();
    }
    // Return leaves the focus in the table, so a test that goes on editing the text has to focus
    // the field again.
    void search(const QString& text) const
    {
        view.searchField->setFocus();
        view.searchField->setText(text);
        type(Qt::Key_Return);
    }

    // Joins the names in row order, so that one comparison checks both which loops are listed and
    // their order. An empty list gives "".
    QString loops() const
    {
        QStringList names;
        for (int row = 0; row < view.results.rowCount(); ++row)
            names.append(view.results.index(row, LoopResults::Name).data().toString());
        return names.join(", ");
    }
    // Counts the place in the joined text: with "Funk, Kick" listed, Kick is row 1. Gives -1 for a
    // loop that is not listed, and works only for names without ", ".
    int rowOf(const QString& loop) const { return int(loops().split(", ").indexOf(loop)); }
    // Reads the play mark through its accessible text, as the icon itself cannot be compared. The
    // result is also empty if the marked loop is not in the present list.
    QString playing() const
    {
        for (int row = 0; row < view.results.rowCount(); ++row)
            if (view.results.index(row, LoopResults::Icon).data(Qt::AccessibleTextRole) == "Playing")
                return view.results.index(row, LoopResults::Name).data().toString();
        return {};
    }

    const std::unique_ptr<LoopBrowserWindowController> controller;
    LoopBrowserView& view;
};

QAction& itemOf(const QMenu& menu, const QString& title)
{
    for (auto* item : menu.actions())
        if (item->text() == title)
            return *item;
    // Nothing can stand in for a missing item, so this throws, which GoogleTest reports as a
    // failure of the test.
    throw std::runtime_error("There is no item " + title.toStdString());
}

struct Browsing : testing::Test {
    Browsing()
    {
        // The path is kept because some tests delete this file or look for it among the favorites.
        funk = library.add("Funk.wav", {"Drums", "Ensemble", "Clean"});
        // The tempo and root note matter to the test of the match column, which computes with
        // both.
        library.add("Kick.wav", {"Drums", "Single", "Dark"}, {.tempo = 92.5F, .rootNote = 50});
        library.add("Line.wav", {"Bass", "Single"}, {.isMidi = true});
        // The only loop that is not in 4/4, so it shows whether the signature filter is at work.
        library.add("Waltz.wav", {"Bass", "Ensemble"}, {.signature = {3, 4}});
        // Follows the four additions, so that the keywords take them in before a browser opens.
        sharedSEWrapper().reloadKeywords();

        // Returning true tells the browser that the loop plays; with false it leaves its play mark
        // where it was. A call is noted as "play Funk in -2", where -2 is what arrives as long as
        // no key has been chosen.
        host.startPrelisten = [this](const QString& path, int key) {
            calls.append(QString("play %1 in %2").arg(QFileInfo(path).baseName()).arg(key));
            return true;
        };
        host.stopPrelisten = [this] { calls.append("stop"); };
    }

    LoopLibrary library;
    QString funk;
    LBPelionFunctions host;
    QStringList calls;  // that the host got
};

TEST_F(Browsing, NarrowsTheLoopsWithEachKeyword)
{
    const Browser browser(host);
    // With nothing chosen the list is empty; it takes the All button to see everything.
    EXPECT_EQ(browser.loops(), "");
    EXPECT_FALSE(browser.button("Reset").isEnabled());
    EXPECT_FALSE(browser.button("Jazz").isEnabled()) << "no loop has it";

    browser.press("Drums");
    EXPECT_EQ(browser.loops(), "Funk, Kick");
    EXPECT_EQ(browser.view.itemCount->text(), "2 items");
    // Neither Funk nor Kick has Bass, so pressing it could only empty the list. Such buttons are
    // disabled.
    EXPECT_FALSE(browser.button("Bass").isEnabled());
    // Keywords of the buttons narrow each other: Drums has Funk and Kick, Single has Kick and
    // Line, and only Kick has both.
    browser.press("Single");
    EXPECT_EQ(browser.loops(), "Kick");
    EXPECT_EQ(browser.view.itemCount->text(), "1 item");
    EXPECT_FALSE(browser.button("Clean").isEnabled());
    // A second press takes the keyword back, which leaves Single alone.
    browser.press("Drums");
    EXPECT_EQ(browser.loops(), "Kick, Line") << "and no waltz, as the signature is 4/4";
    EXPECT_TRUE(browser.button("Bass").isEnabled());

    // All turns the single keywords off and lists the waltz too, whatever the signature box says.
    browser.press("All");
    EXPECT_EQ(browser.loops(), "Funk, Kick, Line, Waltz");
    EXPECT_FALSE(browser.button("Single").isOn());
    browser.press("Bass");
    EXPECT_FALSE(browser.button("All").isOn());
    // Waltz has Bass as well, but once All is off the signature counts again.
    EXPECT_EQ(browser.loops(), "Line");
    browser.press("Reset");
    EXPECT_EQ(browser.loops(), "");
    EXPECT_FALSE(browser.button("Bass").isOn());
    EXPECT_FALSE(browser.button("Reset").isEnabled());
    EXPECT_TRUE(isUpToDate(*browser.controller->window()));
}

TEST_F(Browsing, FindsLoopsOfAnotherSignature)
{
    const Browser browser(host);
    browser.press("Ensemble");
    // Funk and Waltz are both ensembles; the 4/4 that is set at the start keeps the waltz out.
    EXPECT_EQ(browser.loops(), "Funk");
    // Qt emits activated only when the user picks an item, not when code sets the index, so the
    // signal is emitted by hand. The other combo boxes here are worked in the same way.
    const auto choose = [&](const char* signature) {
        auto& box = *browser.view.signature;
        box.setCurrentIndex(box.findText(signature));
        emit box.activated(box.currentIndex());
    };
    choose("3/4");
    EXPECT_EQ(browser.loops(), "Waltz");
    choose("Any Signature");
    EXPECT_EQ(browser.loops(), "Funk, Waltz");
}

TEST_F(Browsing, SearchesTheLibrariesThatAreChosen)
{
    const Browser browser(host);
    auto& libraries = *browser.view.libraries;
    EXPECT_EQ(libraries.currentText(), "Show All");
    OwnHome::write(library.home.user() + "/Mine/Jazz Drums.wav", silentLoop());
    // The folder is added while the browser is open, so this also checks that the box of libraries
    // takes in the new entry, which bears the folder's name.
    LoopBrowserController::addIndexDirectory(library.home.user() + "/Mine");
    browser.press("Drums");
    EXPECT_EQ(browser.loops(), "Funk, Jazz Drums, Kick");
    libraries.setCurrentText("Mine");
    emit libraries.activated(libraries.currentIndex());
    EXPECT_EQ(browser.loops(), "Jazz Drums") << "the keyword is still chosen";
}

TEST_F(Browsing, SearchesNamesAmongTheChosenKeywordsOrAmongAll)
{
    const Browser browser(host);
    browser.search("k");
    // Case does not matter, but the place does: Funk ends in k and is still not found.
    EXPECT_EQ(browser.loops(), "Kick");
    // After Return the first result is selected and the table has the focus, so the arrow keys and
    // Space work on the results at once.
    EXPECT_EQ(browser.view.table->selectedRow(), 0);
    EXPECT_TRUE(browser.view.table->hasFocus());
    browser.press("Drums");
    // Pressing a keyword drops the text, and the next text then searches among the loops of that
    // keyword.
    EXPECT_EQ(browser.view.searchField->text(), "");
    browser.search("fun");
    EXPECT_EQ(browser.loops(), "Funk");
    EXPECT_TRUE(browser.button("Drums").isOn());
    browser.view.searchField->setFocus();
    browser.view.searchField->selectAll();
    // Emptying the field needs no Return: the list goes back to all loops of Drums by itself.
    browser.type(Qt::Key_Backspace);
    EXPECT_EQ(browser.loops(), "Funk, Kick");
}

TEST_F(Browsing, LeavesTheKeyboardToTheSearchFieldWhenTheLibraryChanges)
{
    const Browser browser(host);
    auto& field = *browser.view.searchField;
    field.setFocus();
    QTest::keyClicks(&field, "fuk");
    // The cursor is put between u and k. If the change of library moved it to the end, the n would
    // give "fukn", and if it selected the text, the n would replace it all.
    field.setCursorPosition(2);
    auto& center = NotificationCenter::defaultCenter();
    center.post(loopbrowser::loopLibraryWillChange);
    center.post(loopbrowser::loopLibraryChanged);
    EXPECT_TRUE(field.hasFocus());
    browser.type(Qt::Key_N);
    EXPECT_EQ(field.text(), "funk");
}

TEST_F(Browsing, ShowsFavorites)
{
    const Browser browser(host);
    EXPECT_FALSE(browser.button("Favorites").isEnabled());
    browser.press("All");
    browser.click("Line");
    browser.click("Funk", LoopResults::Favorites);
    // The click on the favorites column of Funk must not move the selection away from Line.
    EXPECT_EQ(browser.view.table->selectedRow(), browser.rowOf("Line"));
    EXPECT_EQ(LBPreferences::sharedPreferences().favoritePaths(), QStringList(funk));
    browser.press("Favorites");
    EXPECT_EQ(browser.loops(), "Funk");
    EXPECT_FALSE(browser.button("Bass").isEnabled());
    browser.search("funk");
    EXPECT_EQ(browser.loops(), "Funk");
    EXPECT_TRUE(browser.button("Favorites").isOn()) << "the text searches among them";
    browser.search("kick");
    // Kick is in the library but is no favorite, so it is not found while Favorites is on.
    EXPECT_EQ(browser.loops(), "");
    browser.press("All");
    // A second click in the column takes the favorite back. It was the only one, so the button is
    // disabled again.
    browser.click("Funk", LoopResults::Favorites);
    EXPECT_FALSE(browser.button("Favorites").isEnabled());
    EXPECT_EQ(browser.loops(), "Funk, Kick, Line, Waltz");
}

TEST_F(Browsing, PlaysTheLoopThatIsClickedAndStopsItWithTheNextClick)
{
    const Browser browser(host);
    browser.press("All");
    browser.click("Funk");
    EXPECT_EQ(browser.playing(), "Funk");
    browser.click("Kick");
    EXPECT_EQ(browser.playing(), "Kick");
    browser.click("Kick");
    EXPECT_EQ(browser.playing(), "");
    // There is no stop between the two loops: the second start replaces the first, and only the
    // click on the loop that plays stops it.
    EXPECT_EQ(calls, QStringList({"play Funk in -2", "play Kick in -2", "stop"}));

    calls.clear();
    browser.type(Qt::Key_Space);
    // Moving the selection while a loop plays starts the next one, so Down leads from Kick to Line
    // without another Space.
    browser.type(Qt::Key_Down);
    EXPECT_EQ(browser.playing(), "Line");
    browser.type(Qt::Key_Space);
    EXPECT_EQ(calls, QStringList({"play Kick in -2", "play Line in -2", "stop"}));
    EXPECT_TRUE(isUpToDate(*browser.view.table->viewport()));
}

TEST_F(Browsing, HasOnePlayMarkForAllBrowsers)
{
    const Browser first(host);
    const Browser second(host);
    for (const auto* browser : {&first, &second})
        browser->press("All");
    first.click("Funk");
    EXPECT_EQ(first.playing(), "Funk");
    // Starting a loop in one browser has to clear the mark in the other, as the host plays one
    // loop at a time.
    second.click("Kick");
    EXPECT_EQ(first.playing(), "");
    EXPECT_EQ(second.playing(), "Kick");
    LoopBrowserController::sendPelionDidStopPrelisteningToRegisteredLoopBrowsers();
    EXPECT_EQ(second.playing(), "");
}

TEST_F(Browsing, KeepsTheLoopThatPlaysWhenTheNextCannotBePlayed)
{
    // Refuses Kick alone. This replaces the callback that notes starts, so calls holds only stops
    // in this test.
    host.startPrelisten = [](const QString& path, int) { return !path.endsWith("Kick.wav"); };
    const Browser browser(host);
    browser.press("All");
    browser.click("Funk");
    browser.click("Kick");
    EXPECT_EQ(browser.playing(), "Funk");
    // Kick is selected while Funk still plays. Space stops Funk and does not go on to try Kick.
    browser.type(Qt::Key_Space);
    EXPECT_EQ(browser.playing(), "") << "the key that starts and stops does one of them";
    browser.click("Funk");
    calls.clear();
    browser.press("Drums");
    EXPECT_EQ(calls, QStringList("stop")) << "as a new search does";
    EXPECT_EQ(browser.playing(), "");
}

TEST_F(Browsing, PlaysInAnotherKeyUnlessTheSongPlays)
{
    bool isPlaying = false;
    host.isPlaying = [&] { return isPlaying; };
    const Browser browser(host);
    browser.press("All");
    browser.click("Funk");
    auto& key = *browser.view.playKey;
    key.setCurrentIndex(key.findText("D"));
    emit key.activated(key.currentIndex());
    // The loop that plays is started again in the new key as soon as the key is chosen.
    EXPECT_EQ(calls.last(), "play Funk in 2");
    isPlaying = true;
    // The browser asks isPlaying again on this notice; changing the variable alone would not reach
    // it.
    LoopBrowserController::sendPelionDidChangeTransportStatusToRegisteredLoopBrowsers();
    EXPECT_FALSE(key.isEnabled());
    EXPECT_EQ(key.currentData(), LBPrelistenKey::Project);
    isPlaying = false;
    LoopBrowserController::sendPelionDidChangeTransportStatusToRegisteredLoopBrowsers();
    // The user's key is only set aside while the song plays and comes back afterwards.
    EXPECT_EQ(key.currentText(), "D");
}

TEST_F(Browsing, BearsAHostThatCanDoNothing)
{
    // No callback is set here, so each use of the host has to do without an answer: the volume
    // shows 0.75 and the match is 0.
    const Browser browser({});
    browser.press("All");
    browser.click("Funk");
    browser.type(Qt::Key_Space);
    browser.type(Qt::Key_Return);
    EXPECT_EQ(browser.playing(), "");
    EXPECT_EQ(browser.view.volume->doubleValue(), 0.75);
    EXPECT_EQ(browser.view.results.loop(0).fileMatch(), 0);
    QTest::keyClick(browser.view.volume, Qt::Key_Right);
    EXPECT_FALSE(browser.view.takeRegions(QMimeData()));
}

TEST_F(Browsing, ShowsTheSameMatchAfterTheSongHasChanged)
{
    // Puts both arguments into one number, so that one comparison checks them. Kick's root note 50
    // arrives as 2 (50 modulo 12) and its tempo 92.5 as 925000, which gives 2 * 10000000 + 925000
    // = 20925000.
    host.fileMatch = [](int rootNote, int tempo) { return rootNote * 10'000'000 + tempo; };
    const Browser browser(host);
    browser.press("Drums");
    const auto match = [&] { return browser.view.results.loop(browser.rowOf("Kick")).fileMatch(); };
    EXPECT_EQ(match(), 20'925'000);
    // Computing the match again has to start from the loop's own values. If the converted ones
    // were stored and converted once more, the number would differ.
    browser.controller->updateMatchColumn();
    EXPECT_EQ(match(), 20'925'000);
}

TEST_F(Browsing, MovesTheVolumeByAsMuchAsTheMouse)
{
    float volume = 0.5F;
    double shown = -1;
    host.setPrelistenVolume = [&](float newVolume) { volume = newVolume; };
    host.prelistenVolume = [&] { return volume; };
    // A null event means that the tooltip is to go away, which is noted as -1.
    host.volumeTooltip = [&](const QMouseEvent* event, double value) { shown = event ? value : -1; };
    const Browser browser(host);
    auto& slider = *browser.view.volume;
    Mouse mouse {slider};
    // Pressing near the left end must not make the volume jump there; it stays at 0.5 until the
    // mouse moves.
    mouse.press({3, 5});
    EXPECT_NEAR(volume, 0.5, 0.001);
    // A quarter of the width adds a quarter of the range: 0.5 + 0.25 = 0.75. The wider tolerance
    // allows for the division in whole pixels.
    mouse.move({3 + slider.width() / 4, 5});
    EXPECT_NEAR(volume, 0.75, 0.01);
    EXPECT_NEAR(shown, volume, 0.001);
    mouse.release({3 + slider.width() / 4, 5});
    EXPECT_EQ(shown, -1);
    // The host changes the volume by itself here, and the slider reads it anew only on the
    // notification.
    volume = 0.1F;
    NotificationCenter::defaultCenter().post(loopbrowser::previewVolumeChanged);
    EXPECT_NEAR(slider.doubleValue(), 0.1, 0.001);
}

TEST_F(Browsing, TellsWhenALoopIsGone)
{
    const Browser browser(host);
    browser.press("All");
    // Deleted after the list was filled, so the row is still there to be clicked.
    QFile::remove(funk);
    const AlertAnswer answer("Continue");
    browser.click("Funk");
    EXPECT_EQ(answer.messages(), QStringList("Can't Find Loop"));
    // The missing file is noticed before the host is asked to play.
    EXPECT_EQ(calls, QStringList());
}

TEST_F(Browsing, DoesNotWaitForAServerThatHangs)
{
    const TemporaryFolder folder;
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    folder.write("real/Funk.wav");
    // The library's folder makes way for a link of the same name, so that the paths of its loops
    // now lead to the server.
    QDir(library.root()).removeRecursively();
    QFile::link(QString::fromStdString(server.path), library.root());
    const Browser browser(host);
    browser.press("All");
    // The server hangs only after the list is filled. The click then has to report the loop as
    // missing instead of waiting for the file.
    server.hang();
    {
        const AlertAnswer answer("Continue");
        browser.click("Funk");
        EXPECT_EQ(answer.messages(), QStringList("Can't Find Loop"));
    }
    NotificationCenter::defaultCenter().post(loopbrowser::loopLibraryWillChange);  // as when the window opens
    server.answer();
    // The server may need a while to come back, so the click waits until the file can be seen
    // again.
    EXPECT_TRUE(eventually([&] { return isThere((library.root() + "/Funk.wav").toStdString()); }));
    browser.click("Funk");
    EXPECT_EQ(calls, QStringList("play Funk in -2"));
}

TEST_F(Browsing, CanBeClosedWhileItAsks)
{
    const auto loop =
        OwnHome::write(LBPreferences::sharedPreferences().userLoopLibrarySingleFileFolder() + "/Kick.wav");
    // Two ways to a question that waits for the user: removing a loop, and playing one whose file
    // is gone. In the second, row 0 is Funk, as All lists it first.
    const std::function<void(LoopBrowserView&)> questions[] = {
        [&](auto& view) { looplibrary::removeLoop(loop, view.window()); },
        [&](auto& view) {
            QFile::remove(funk);
            view.table->selectRowAndShow(0);
            view.table->doKeyCommand();
            settle();
        },
    };
    for (const auto& ask : questions) {
        auto browser = std::make_unique<Browser>(host);
        browser->press("All");
        bool hasAsked = false;
        // The question keeps ask() from returning, so the browser has to be closed from a timer,
        // which still fires while the dialog waits. It looks every 10 ms and has to be started
        // before ask().
        QTimer look;
        look.callOnTimeout([&] {
            if (!QApplication::activeModalWidget())
                return;
            look.stop();
            hasAsked = true;
            // Destroys the window while its own question is open. The code that asked continues
            // afterwards and must not touch the view any more.
            browser = nullptr;
        });
        look.start(10);
        ask(browser->view);
        EXPECT_TRUE(hasAsked);
    }
    // Closing the window does not count as a yes to the removal.
    EXPECT_TRUE(QFile::exists(loop));
}

TEST_F(Browsing, LeavesOtherKeysToTheProgramButNotThoseOfItsLists)
{
    // Stands for the program's window and notes the keys that the browser passes on to it.
    struct Window : QWidget {
        void keyPressEvent(QKeyEvent* event) override { keys.append(event->key()); }
        QList<int> keys;
    } program;
    program.show();
    const Browser browser(host);
    browser.controller->showWindow(&program);
    ASSERT_TRUE(becomesActive(*browser.controller->window()));
    browser.press("All");
    // Waltz is the last row, so Down has nowhere to go in the table and yet must not reach the
    // program.
    browser.click("Waltz");
    browser.type(Qt::Key_Down);
    browser.view.searchField->setFocus();
    // A field of one line has no use for Down either, but it is kept from the program all the
    // same.
    browser.type(Qt::Key_Down);
    browser.type(Qt::Key_F5);
    EXPECT_EQ(program.keys, QList<int>({Qt::Key_F5}));
}

TEST_F(Browsing, OpensInTheMiddleOfTheProgramAndIsClosedWithoutIt)
{
    QWidget program;
    program.setGeometry(400, 50, 800, 800);
    // The program has the same shortcut for closing. With the browser in front, it must hide the
    // browser and not trigger this action.
    QAction close;
    close.setShortcut(QKeySequence::Close);
    program.addAction(&close);
    bool closesProgram = false;
    QObject::connect(&close, &QAction::triggered, [&] { closesProgram = true; });
    program.show();
    const Browser browser(host);
    auto* window = browser.controller->window();
    browser.controller->showWindow(&program);
    ASSERT_TRUE(becomesActive(*window));
    settle();
    EXPECT_NEAR(window->geometry().center().x(), program.geometry().center().x(), 20);
    QTest::keyClick(window->windowHandle(), Qt::Key_W, Qt::ControlModifier);
    EXPECT_TRUE(window->isHidden());
    EXPECT_FALSE(closesProgram);
}

TEST_F(Browsing, SearchesOnThoughTheFirstLoopIsGone)
{
    const Browser browser(host);
    QFile::remove(funk);
    browser.search("funk");
    // Selecting the first result after a search raises no alert about the missing file, unlike a
    // click on its row.
    EXPECT_EQ(browser.view.table->selectedRow(), 0);
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST_F(Browsing, ShowsALoopThatTheProgramHasMadeThoughItsWindowIsClosed)
{
    const auto made = OwnHome::write(createdLoopsFolder() + "/Jazz Drums.wav", silentLoop());
    const Browser browser(host);
    browser.controller->startImportSheetForCreatedLoop(made, true);
    // The import runs as a job, so its results can be checked only after this wait.
    LibraryJobs::shared().waitForEnd();
    EXPECT_TRUE(browser.button("Drums").isOn());
    EXPECT_EQ(browser.loops(), "Jazz Drums");
    EXPECT_EQ(browser.view.table->selectedRow(), 0);
    // The import takes the file out of the folder for created loops, so it is written anew for the
    // second round.
    EXPECT_FALSE(QFile::exists(made));

    OwnHome::write(made, silentLoop());
    {
        // This browser is gone before its import ends. The result then has to turn up in the one
        // that is still open.
        const Browser closing(host);
        closing.controller->startImportSheetForCreatedLoop(made, false);
    }
    // The name is taken by the first import, so the second one asks. The answer has to be ready
    // before the wait in which the question comes up.
    const AlertAnswer answer("Add loop using a new name");
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(browser.loops(), "Jazz Drums 2, Jazz Drums");
}

TEST_F(Browsing, ShowsTheFirstDroppedFileThatIsALoop)
{
    const auto text = OwnHome::write(library.home.user() + "/Jazz Notes.wav");
    const auto loop = OwnHome::write(library.home.user() + "/Jazz Drums.wav", silentLoop());
    const Browser browser(host);
    const AlertAnswer answer("OK");
    // The file that is no loop comes first, so selecting simply the first path would fail.
    browser.view.addSingleLoops({text, loop});
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(browser.loops(), "Jazz Drums");
    EXPECT_EQ(browser.view.table->selectedRow(), 0);
    EXPECT_EQ(answer.messages().size(), 1) << "the other one is named";
}

TEST_F(Browsing, TellsWhenThereAreNoLoops)
{
    sharedSEWrapper().deleteDirectory(enginePath(library.root()));
    // The alert comes up while the browser opens, so its answer has to exist before the browser
    // does.
    const AlertAnswer answer("OK");
    const Browser browser(host);
    EXPECT_EQ(answer.messages(), QStringList("No Korvan Loops found"));
}

TEST_F(Browsing, ListsInAMenuTheKeywordsThatFindNoRoom)
{
    const Browser browser(host);
    auto& matrix = *browser.view.matrix;
    // Looks the cell up at each call, so that no pointer is kept while the matrix lays out its
    // cells again. It relies on the cell being there even while it is hidden.
    const auto moreButton = [&] {
        const auto cell = std::ranges::find_if(
            matrix.cells(), [](const auto& cell) { return cell->accessibleName == "More keywords"; });
        return std::static_pointer_cast<JxButtonCell>(*cell);
    };
    EXPECT_TRUE(moreButton()->isHidden());
    // Leaves the matrix so little room that Bass still fits while Dark has to move into the menu.
    browser.controller->setSettingsWithDict({{"LBSplitterPosition", 43.0}});
    settle();
    ASSERT_FALSE(moreButton()->isHidden());
    EXPECT_FALSE(browser.button("Bass").isHidden());
    EXPECT_TRUE(browser.button("Dark").isHidden());

    Mouse {matrix}.click(moreButton()->frame().center().toPoint());
    auto* menu = matrix.findChild<QMenu*>();
    ASSERT_TRUE(menu);
    itemOf(*menu, "Dark").trigger();
    menu->close();
    EXPECT_EQ(browser.loops(), "Kick");
    // The chosen keyword has no visible button, so the one that opens the menu is shown as on in
    // its place.
    EXPECT_TRUE(moreButton()->isOn());
    browser.press("Reset");
    EXPECT_FALSE(moreButton()->isOn());
}

TEST_F(Browsing, SearchesInColumns)
{
    const Browser browser(host);
    browser.showColumns();
    EXPECT_EQ(LBPreferences::sharedPreferences().loopBrowserSelectedView(), 0);
    browser.clickKeyword("By Instruments", 0);
    browser.clickKeyword("Drums", 1);
    // The first two columns only lead to a keyword; loops are listed once something in the third
    // is chosen. Its first row is the keyword itself with the count of its loops.
    EXPECT_EQ(browser.loops(), "");
    EXPECT_EQ(browser.view.browser->matrixInColumn(2)->model()->index(0, 0).data(), "Drums (2)");
    {
        // Another browser changes view and keyword meanwhile, which must not disturb the columns
        // chosen here.
        const Browser other(host);
        other.controller->setSettingsWithDict({{"LBSelectedView", 1}});
        other.press("Bass");
    }
    browser.clickKeyword("Clean (1)", 2);
    EXPECT_EQ(browser.loops(), "Funk");
    // Choices within a column add up, where buttons narrow each other: Clean gives Funk and Single
    // adds Kick.
    browser.clickKeyword("Single (1)", 2, Qt::ControlModifier);
    EXPECT_EQ(browser.loops(), "Funk, Kick");
}

TEST_F(Browsing, HasANameForAllThatTheKeyboardReaches)
{
    const Browser browser(host);
    for (const int view : {1, 0}) {
        browser.controller->setSettingsWithDict({{"LBSelectedView", view}});
        settle();
        QSet<QWidget*> reached;
        // Tab goes round in a circle, so the loop ends at the first widget seen before, or when
        // nothing has the focus.
        for (auto* widget = QApplication::focusWidget(); widget && !reached.contains(widget);
             widget = QApplication::focusWidget()) {
            reached.insert(widget);
            EXPECT_NE(widget->accessibleName(), "") << widget->metaObject()->className();
            browser.type(Qt::Key_Tab);
        }
        // Without this the test would pass even if Tab got stuck on the first widget.
        EXPECT_GE(reached.size(), 9);
    }
}

TEST_F(Browsing, KeepsTheKeywordsThatTheUserGivesItsButtons)
{
    const Browser browser(host);
    const Browser other(host);
    auto& matrix = *browser.view.matrix;
    // The reference is kept because the title changes below, after which button("Bass") would find
    // nothing.
    auto& bass = browser.button("Bass");
    // The place is taken before the change, as Bass is no longer in the list afterwards.
    const auto place = LBPreferences::sharedPreferences().customKeywords().indexOf("Bass");
    matrix.keywordMenuWanted(bass, {});
    auto* menu = matrix.findChild<QMenu*>();
    ASSERT_TRUE(menu);
    itemOf(*itemOf(*menu, "Descriptors").menu(), "Dark").trigger();
    menu->close();
    EXPECT_EQ(bass.title(), "Dark");
    EXPECT_EQ(LBPreferences::sharedPreferences().customKeywords()[place], "Dark");
    EXPECT_EQ(LBPreferences::sharedPreferences().customKeywords2(), LBPreferences::defaultButtons2());
    // The other open browser shows the new keyword too, on the button at the same place.
    EXPECT_EQ(other.view.matrix->buttons()[size_t(place)]->title(), "Dark");

    LoopBrowserController::resetButtonLayout();
    EXPECT_EQ(bass.title(), "Bass");
}

TEST_F(Browsing, KeepsWhatIsChosenWhenTheLibraryChanges)
{
    const Browser browser(host);
    browser.press("Drums");
    auto& center = NotificationCenter::defaultCenter();
    center.post(loopbrowser::loopLibraryWillChange);
    // The loop is added between the two notifications, as the first announces the change and the
    // second makes the browsers search again.
    library.add("New.wav", {"Drums"});
    center.post(loopbrowser::loopLibraryChanged);
    EXPECT_TRUE(browser.button("Drums").isOn());
    EXPECT_EQ(browser.loops(), "Funk, Kick, New");
}

TEST_F(Browsing, KeepsWhatIsChosenInColumnsWhenTheLibraryChanges)
{
    const Browser browser(host);
    browser.press("Bass");
    browser.showColumns();
    auto& center = NotificationCenter::defaultCenter();
    const auto changeLibrary = [&](const QString& newLoop) {
        center.post(loopbrowser::loopLibraryWillChange);
        library.add(newLoop, {"Drums", "Single"});
        center.post(loopbrowser::loopLibraryChanged);
    };
    changeLibrary("New.wav");
    EXPECT_EQ(browser.loops(), "") << "a button that is out of sight chooses nothing";

    browser.clickKeyword("By Instruments", 0);
    browser.clickKeyword("Drums", 1);
    browser.clickKeyword("Clean (1)", 2);
    browser.clickKeyword("Single (2)", 2, Qt::ControlModifier);
    changeLibrary("Newer.wav");
    // The new loop turns "Single (2)" into "Single (3)", so the choice has to be kept by keyword
    // and not by the row's text. Clean gives Funk, Single the other three.
    EXPECT_EQ(browser.loops(), "Funk, Kick, New, Newer");
    browser.search("new");
    changeLibrary("Newest.wav");
    EXPECT_EQ(browser.loops(), "New, Newer, Newest");
    EXPECT_EQ(browser.view.searchField->text(), "new");
}

TEST_F(Browsing, StoresItsColumnsOnceTheUserHasLetGo)
{
    int timesStored = 0;
    const auto observation =
        UserSettings::standard().observe("LOOPBROWSER_TABLEVIEW", [&](const auto&) { ++timesStored; });
    const auto widen = [](const Browser& browser, int width) {
        browser.view.table->horizontalHeader()->resizeSection(LoopResults::Name, width);
    };
    {
        const Browser browser(host);
        auto& window = *browser.controller->window();
        // Resizing the window may change the columns as well, but is no reason to store them.
        window.resize(window.width() + 100, window.height());
        settle();
        // Goes through 21 widths in steps of one pixel, as a drag does. None is stored on the way,
        // and one store follows after a pause.
        for (int width = 140; width <= 160; ++width)
            widen(browser, width);
        EXPECT_EQ(timesStored, 0);
        EXPECT_TRUE(eventually([&] { return timesStored > 0; }));
        EXPECT_EQ(timesStored, 1);
    }
    // A new browser starts with the last width of the drag.
    EXPECT_EQ(Browser(host).view.table->horizontalHeader()->sectionSize(LoopResults::Name), 160);
}

TEST_F(Browsing, LivesInAWindowOfTheProgram)
{
    const auto controller =
        LoopBrowserController::createLoopBrowserWindowController(host, LoopBrowserController::ViewMode::ViewOfHost);
    auto window = std::make_unique<QWidget>();
    auto* view = controller->getLBViewAndSwitchToViewMode();
    // The host's window becomes the parent and so owns the view, which is deleted with it while
    // the controller lives on.
    view->setParent(window.get());
    EXPECT_EQ(controller->getLBViewAndSwitchToViewMode(), view);
    EXPECT_FALSE(controller->window());
    controller->setSettingsWithDict({{"LBSelectedView", 2}});
    EXPECT_EQ(controller->getSettingsDict()["LBSelectedView"], 2);
    window.reset();  // with the view
    EXPECT_EQ(controller->controller(), nullptr);
    // Notices and updates still reach a controller whose view is gone, and have to pass without
    // effect.
    LoopBrowserController::sendPelionDidStopPrelisteningToRegisteredLoopBrowsers();
    controller->updateMatchColumn();
}

}  // namespace
