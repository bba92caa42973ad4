// The patch list on the screen, worked with mouse and keys.
#include <QAbstractItemModelTester>
#include <QDragMoveEvent>
#include <QLineEdit>
#include <QPointingDevice>
#include <QScrollBar>
#include <QToolTip>

#include "corvina/Source/Patchlist/PatchListDragData.h"
#include "corvina/Source/Patchlist/PatchListPane.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/tests/Patchlist/Models/ConcertForTests.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "frameworks/Tessel/theme.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"

namespace {

// The tests act on the screen as a user does and then compare the rows, the selection and the
// patch that plays. The concert holds Piano and a set with Organ and Strings, so the list's
// numbers are 1, 2 and 3, as a set has none. Members are built in the order of their declaration,
// so the patches are there before the pane, and the constructor's body finds all of them ready.
struct PatchList : ConcertForTests {
    PatchList()
    {
        theme::apply();
        pane.resize(240, 400);
        showOnScreen(pane);
        list.setFocus();
    }

    // Lets the program do what it does between two actions of the user.
    void turn()
    {
        document.corvinaEngine()->mainThreadDeliverInDocument(&document);
        settle();
    }
    QModelIndex rowOf(const std::shared_ptr<WsAbstractNode>& node) const
    {
        // The cast is not checked, so the view has to keep an ObjectModel as its model. An index
        // is good only until the model changes, which is why the tests ask for it again at each
        // use instead of keeping it.
        return static_cast<ObjectModel*>(list.model())->indexOf(variantOf(node));
    }
    void click(const std::shared_ptr<WsAbstractNode>& node, Qt::KeyboardModifiers modifiers = {})
    {
        // The click goes to the middle of the row as it lies now. A row in a closed set has an
        // empty rectangle and one that is scrolled away lies outside the viewport, so the row has
        // to be in sight beforehand.
        Mouse {*list.viewport()}.click(list.visualRect(rowOf(node)).center(), modifiers);
    }
    QString selected() { return names(pane.controller().selectedNodes()); }
    QString playing() const { return document.currentNode()->name(); }
    // Walks down the view rather than the model: indexBelow() passes over the rows of closed sets.
    // The first row is the concert's own and mid(1) drops it, so the concert at the start gives
    // "Piano Set".
    QString shown() const
    {
        QStringList rows;
        for (auto row = list.model()->index(0, 0); row.isValid(); row = list.indexBelow(row))
            rows << row.data().toString();
        return rows.mid(1).join(' ');
    }
    // Needs a name editor that is already open. The ASSERT leaves only this helper when there is
    // none, and the calling test goes on. Selecting the text first makes the typed name replace
    // the old one, whatever was selected before.
    void typeName(const QString& name)
    {
        auto* editor = list.findChild<QLineEdit*>();
        ASSERT_TRUE(editor);
        EXPECT_EQ(editor->accessibleName(), "Name");
        editor->selectAll();
        QTest::keyClicks(editor, name);
        QTest::keyClick(editor, Qt::Key_Return);
        turn();
    }

    std::shared_ptr<WsPatch> piano = addPatch("Piano", *concert);
    std::shared_ptr<WsSet> set = addSet("Set");
    std::shared_ptr<WsPatch> organ = addPatch("Organ", *set);
    std::shared_ptr<WsPatch> strings = addPatch("Strings", *set);
    // The pane is declared after the patches so that it opens on a filled concert. The list refers
    // into the pane and the tester takes the list's model, so these three have to stay in this
    // order.
    PatchListPane pane {&document};
    WsPatchListOutlineView& list = pane.outlineView();
    // Checks the model's signals and indexes at each change in the tests that use this fixture. A
    // contradiction ends the process at once, so a crash here points to the model and not to the
    // test's own expectations.
    QAbstractItemModelTester tester {list.model(), QAbstractItemModelTester::FailureReportingMode::Fatal};
};

TEST_F(PatchList, playsWhatIsSelectedAndFollowsWhatIsPlayed)
{
    EXPECT_EQ(shown(), "Piano Set");
    click(piano);
    EXPECT_EQ(playing(), "Piano");
    document.setCurrentNode(strings);  // a program change, or a key of the main window
    turn();
    // The set was closed until now. Following Strings, which lies in it, has opened it.
    EXPECT_EQ(shown(), "Piano Set Organ Strings");
    EXPECT_EQ(selected(), "Strings");
    EXPECT_TRUE(isUpToDate(pane));

    click(piano, Qt::ControlModifier);
    EXPECT_EQ(selected(), "Piano Strings");
    // Piano was clicked last but stands above Strings, so "first" goes by the order of the list
    // and not by that of the clicks.
    EXPECT_EQ(playing(), "Piano") << "the first selected one";
    controls::keep(screenOf(pane), "several patches");
    QTest::keyClick(&list, Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(selected(), "Piano Set Organ Strings");
    click(piano);
    QTest::keyClick(&list, Qt::Key_Down);
    EXPECT_EQ(playing(), "Set");
    // Piano is under the pointer, yet the Set goes on playing: the right button must not change
    // the sound on its way to a menu.
    QTest::mouseClick(list.viewport(), Qt::RightButton, {}, list.visualRect(rowOf(piano)).center());
    EXPECT_EQ(playing(), "Set");

    click(organ);
    list.collapse(rowOf(set));
    EXPECT_EQ(selected(), "Set") << "the set stands for what it hides";
    list.collapse(rowOf(concert));
    EXPECT_EQ(shown(), "Piano Set") << "the concert never folds up";
    turn();
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(PatchList, shiftSelectsFromThePatchThatAPedalHasChosen)
{
    const auto flute = addPatch("Flute", *set);
    const auto harp = addPatch("Harp", *set);
    const auto choose = [&](const auto& patch) {
        document.setCurrentNode(patch);
        turn();
    };
    click(piano);
    // The program change moves the start of the range from Piano to Strings. The Shift click on
    // Harp therefore takes Strings, Flute and Harp. Had the start stayed at Piano, the Set and
    // Organ would be selected too.
    choose(strings);
    click(harp, Qt::ShiftModifier);
    EXPECT_EQ(selected(), "Strings Flute Harp");
    click(piano);
    choose(strings);
    const auto press = [&](Qt::Key key) {
        QTest::keyClick(&list, key, Qt::ShiftModifier);
        return selected();
    };
    // The start stays at Strings while the other end moves: up to Organ, back to Strings itself,
    // then below it to Flute. The second key makes the range smaller instead of adding a row.
    EXPECT_EQ(press(Qt::Key_Up), "Organ Strings");
    EXPECT_EQ(press(Qt::Key_Down), "Strings");
    EXPECT_EQ(press(Qt::Key_Down), "Strings Flute");

    click(organ);
    // The Control click adds Flute and makes it the new start. The range from Flute to Harp then
    // joins Organ, which stays selected although it lies outside that range.
    click(flute, Qt::ControlModifier);
    click(harp, Qt::ShiftModifier);
    EXPECT_EQ(selected(), "Organ Flute Harp") << "from the last clicked one";
}

TEST_F(PatchList, thePlusButtonWithAltOrShiftWaitsForAChannelStrip)
{
    auto& header = *pane.findChild<SegmentedProjectHeader*>();
    // The segment's rectangle is in the header's coordinates, while the click is sent to the
    // window of the pane, so the point is mapped before use.
    const auto plus = header.rectForSegment(1).center().toPoint();
    for (const auto modifier : {Qt::NoModifier, Qt::AltModifier, Qt::ShiftModifier}) {
        QTest::mouseClick(pane.windowHandle(), Qt::LeftButton, modifier, header.mapTo(&pane, plus));
        EXPECT_EQ(pane.controller().creatingNewPatch(), modifier != Qt::NoModifier);
        // Ends the waiting that Alt has begun, so that the round with Shift starts from a state in
        // which nothing waits. In the first round there is nothing to cancel, as the plain click
        // has made its patch at once: three patches and this one give the 4 below.
        pane.controller().didCancelCreateChannel();
        turn();
    }
    EXPECT_EQ(concert->patchCount(), 4) << "one is new";
}

TEST_F(PatchList, letsGoOfAClosedConcert)
{
    // With a patch selected and playing, the list has something to let go of. After the close even
    // the concert's row is gone, and a key that arrives late must find no row to move to.
    click(piano);
    document.close();
    EXPECT_EQ(list.model()->rowCount(), 0);
    QTest::keyClick(&list, Qt::Key_Down);
    settle();
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(PatchList, renamesInPlace)
{
    click(piano);
    Mouse {*list.viewport()}.doubleClick(list.visualRect(rowOf(piano)).center());
    controls::keep(screenOf(pane), "edited name");
    // Nothing is selected by hand here, so the result "Upright" also shows that the editor opens
    // with the whole old name selected.
    QTest::keyClicks(list.findChild<QLineEdit*>(), "Upright");
    {
        // Another window takes the activation from the pane, and that alone stores the typed name.
        // The block destroys this window before the pane is shown again. typeName() then finds an
        // editor without a further double click.
        QWidget message;
        showOnScreen(message);
        EXPECT_EQ(piano->name(), "Upright");
    }
    showOnScreen(pane);
    typeName("Grand");
    EXPECT_EQ(piano->name(), "Grand");
    EXPECT_TRUE(list.hasFocus() && selected() == "Grand");
    // Each stored name is an undo step of its own, so the way back leads from Grand over Upright
    // to Piano.
    for (const char* names : {"Upright Set", "Piano Set"}) {
        undo.undo();
        turn();
        EXPECT_EQ(shown(), names);
    }
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(PatchList, goesOnWithANameWhileAProgramChangeChoosesAnotherPatch)
{
    click(piano);
    Mouse {*list.viewport()}.doubleClick(list.visualRect(rowOf(piano)).center());
    // The editor belongs to Piano and stays open while the selection moves to Strings. The name
    // must go to the patch it was begun for, not to the one that plays when Return comes.
    document.setCurrentNode(strings);
    turn();
    EXPECT_EQ(selected(), "Strings");
    typeName("Grand");
    EXPECT_EQ(piano->name(), "Grand");
    EXPECT_EQ(playing(), "Strings");
    document.setCurrentNode(organ);
    turn();
    // Down has to start from Organ, which the program change has chosen, and not from the row
    // whose name was edited. One step below Organ is Strings.
    QTest::keyClick(&list, Qt::Key_Down);
    EXPECT_EQ(playing(), "Strings");
}

TEST_F(PatchList, addsPatchesAndSets)
{
    list.expand(rowOf(set));
    click(organ);
    // Empties the undo list, so that canUndo() further down tells whether anything is left besides
    // what this test does.
    undo.removeAllActions();
    Commands::send("addPatch");
    turn();
    // The new patch comes right after the selected one and in the same set. Not counting the set,
    // it is the third patch after Piano and Organ, hence the number 3.
    EXPECT_EQ(shown(), "Piano Set Organ Untitled Patch Strings");
    const auto added = std::dynamic_pointer_cast<WsPatch>(document.currentNode());
    ASSERT_TRUE(added);
    EXPECT_EQ(added->patchChangeNumber(), 3);
    // Nobody has double-clicked: adding a patch opens its name for editing. Creating and naming
    // are two steps, so two undos lead back to Organ and two redos to Brass.
    typeName("Brass");
    EXPECT_EQ(shown(), "Piano Set Organ Brass Strings");
    undo.undo();
    undo.undo();
    turn();
    EXPECT_EQ(shown(), "Piano Set Organ Strings");
    EXPECT_EQ(playing(), "Organ");
    EXPECT_FALSE(undo.canUndo());
    undo.redo();
    undo.redo();
    turn();
    EXPECT_EQ(shown(), "Piano Set Organ Brass Strings");
    EXPECT_EQ(playing(), "Brass");

    Commands::send("addSet");
    turn();
    // Brass plays inside the Set, yet the new set is not put into it. It goes to the top level, in
    // front of the set that holds the selection.
    EXPECT_EQ(shown(), "Piano Untitled Set Set Organ Brass Strings");
    EXPECT_EQ(undo.undoActionName(), "Create New Set");
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(PatchList, deletesWithAllThatIsBelow)
{
    // The strip shows that undo brings back the contents of a patch and not just its row.
    // endAction() closes this change before the undo list is emptied.
    addStrip(*organ);
    endAction();
    list.expand(rowOf(set));
    // The set and a patch inside it are both selected, so Organ is reached in two ways. It must
    // still be removed once and come back once, as a single step. The second round shows that undo
    // also works after a redo.
    click(set);
    click(organ, Qt::ControlModifier);
    undo.removeAllActions();
    QTest::keyClick(&list, Qt::Key_Delete);
    turn();
    EXPECT_EQ(shown(), "Piano");
    EXPECT_EQ(playing(), "Piano");
    EXPECT_TRUE(isUpToDate(pane));
    for (int round = 0; round < 2; ++round) {
        undo.undo();
        turn();
        EXPECT_EQ(shown(), "Piano Set Organ Strings");
        EXPECT_EQ(organ->countOfChannels(), 1);
        EXPECT_FALSE(undo.canUndo()) << "one step";
        undo.redo();
        turn();
        EXPECT_EQ(shown(), "Piano");
    }
    click(concert);
    QTest::keyClick(&list, Qt::Key_Delete);
    EXPECT_EQ(shown(), "Piano") << "the concert stays, and so does what is in it";
}

TEST_F(PatchList, quickSearchFindsNumbersAndNamesOfRowsThatShow)
{
    // Types and waits until the search has run. Called with an empty text it just waits, which
    // lets a search that was begun before come to its end.
    const auto search = [&](const QString& text) {
        QTest::keyClicks(&list, text);
        QTest::qWait(600);  // it searches half a second after the last key
        settle();
        return selected();
    };
    click(piano);
    EXPECT_EQ(search("or"), "Piano") << "the set is closed";
    list.expand(rowOf(set));
    // A single letter finds nothing although Organ is in sight, while the single digit "2" further
    // down is a search and finds the second patch.
    EXPECT_EQ(search("o"), "Piano") << "one letter is no search";
    // The event is made by hand because keyClick() does not tell whether the list has accepted it.
    // An ignored key goes on to the parent widgets and so can reach the window.
    QKeyEvent space(QEvent::KeyPress, Qt::Key_Space, Qt::NoModifier, " ");
    QApplication::sendEvent(&list, &space);
    EXPECT_FALSE(space.isAccepted()) << "the window plays and stops with it";
    EXPECT_EQ(search("sT"), "Strings");
    EXPECT_EQ(search("2"), "Organ");
    EXPECT_EQ(playing(), "Organ");
    // Left alone, this "3" would choose Strings, the third patch. The program change comes first
    // and must end the search, or the sound would jump away from Piano half a second later.
    QTest::keyClicks(&list, "3");
    document.setCurrentNode(piano);  // a program change
    EXPECT_EQ(search({}), "Piano");
    click(organ);
    UserSettings::standard().setValue(true, "DisableQuickSearch");
    EXPECT_EQ(search("pi"), "Organ");
    UserSettings::standard().remove("DisableQuickSearch");
}

TEST_F(PatchList, aSearchIsCorrectedAndEndedByKeysThatEditThePatchOtherwise)
{
    const auto press = [&](Qt::Key key) { QTest::keyClick(&list, key); };
    list.expand(rowOf(set));
    click(piano);
    // "2" would choose Organ after the wait. Escape drops it, so Piano goes on playing.
    QTest::keyClicks(&list, "2");
    press(Qt::Key_Escape);
    QTest::qWait(600);
    EXPECT_EQ(playing(), "Piano");
    // No row begins with "ste". Backspace takes off the last letter, and Return searches for "st"
    // at once without the half second of waiting.
    QTest::keyClicks(&list, "ste");
    press(Qt::Key_Backspace);
    press(Qt::Key_Return);
    EXPECT_EQ(selected(), "Strings");
    press(Qt::Key_Return);
    EXPECT_EQ(list.findChild<QLineEdit*>(), nullptr) << "the same key once too often";
    // The first press takes back the "x" or ends the search. The second comes when nothing is left
    // to correct and would delete the selected patch, so the list has to swallow it for a while.
    for (const auto key : {Qt::Key_Backspace, Qt::Key_Backspace, Qt::Key_Delete}) {
        QTest::keyClicks(&list, "x");
        press(key);
        press(key);
    }
    turn();
    EXPECT_EQ(shown(), "Piano Set Organ Strings");
    // The key is pressed again at each try, because the list takes it as an edit only after some
    // time. The try that removes Strings also ends the loop, so no second patch is lost.
    EXPECT_TRUE(eventually([&] {  // when the search is over
        press(Qt::Key_Delete);
        turn();
        return shown() == "Piano Set Organ";
    }));
    QTest::keyClicks(&list, "x");
    click(organ);
    press(Qt::Key_Delete);
    turn();
    EXPECT_EQ(shown(), "Piano Set") << "a click ends the search";
    // Return chooses Piano and Shift with Down adds the Set below it. That move ends the search,
    // so Delete works at once and takes both rows, the last ones left.
    QTest::keyClicks(&list, "pi");
    press(Qt::Key_Return);
    QTest::keyClick(&list, Qt::Key_Down, Qt::ShiftModifier);
    press(Qt::Key_Delete);
    turn();
    EXPECT_EQ(shown(), "") << "so does a further row";
}

TEST_F(PatchList, aPerformerFindsCuesThatBeginWithANumberAlsoInClosedSets)
{
    addPatch("9A Storm", *set);
    addPatch("9B Harbour", *addSet("Second Set"));
    // The counter is the number each patch gets in the list. Piano, Organ, Strings, 9A Storm and
    // 9B Harbour are 1 to 5, so these six are 6 to 11 and "9" finds one of them.
    for (int i = 6; i < 12; ++i)
        addPatch("Patch", *concert);
    turn();
    ASSERT_EQ(shown(), "Piano Set Second Set Patch Patch Patch Patch Patch Patch");
    // Starts each search from Piano with the sets closed. A result of "Piano" in the cases below
    // therefore means that nothing was found and the sound has stayed. "second" is such a case, as
    // it names a set and no patch.
    const auto find = [&](const QString& text) {
        click(piano);
        list.collapseAll();
        pane.controller().processQuickSearchWithStringRestrictToPatches(text, true);
        return playing();
    };
    const std::pair<QString, QString> cases[] {{"9a", "9A Storm"}, {"9B", "9B Harbour"}, {"9", "Patch"}, {"2", "Organ"},
        {"9C", "Piano"}, {"99", "Piano"}, {"second", "Piano"}};
    for (const auto& [text, found] : cases)
        EXPECT_EQ(find(text), found) << text.toStdString();
    // Searched again because the last case of the loop was "second", and the tooltip tells of the
    // latest search.
    find("9C");
    EXPECT_EQ(QToolTip::text(), "“9C” was not found.");
    organ->setName("7");
    EXPECT_EQ(find("7"), "7") << "the cue, not the seventh patch";
    piano->setName("25 Finale");
    click(organ);
    EXPECT_EQ(find("25"), "25 Finale") << "no patch has this number";
}

TEST_F(PatchList, aPerformerFindsTheBarOfTheScoreWherePatchesAreCalledAfterBars)
{
    piano->setName("1 Overture");
    organ->setName("3 Recitative");
    strings->setName("31 Aria");
    addPatch("43 Storm", *concert);
    turn();
    const auto find = [&](const QString& text) {
        document.setCurrentNode(piano);
        turn();
        pane.controller().processQuickSearchWithStringRestrictToPatches(text, true);
        return playing();
    };
    // Three names compete. Organ's number is exactly 3, the name of Strings begins with 31 and
    // Strings is also the third patch. The whole number in the name wins.
    EXPECT_EQ(find("3"), "3 Recitative") << "not the third patch";
    EXPECT_EQ(find("43"), "43 Storm");
    EXPECT_EQ(find("4"), "43 Storm") << "the fourth patch, as none begins with this number";
    for (const QString name : {"2a Aria", "00 Silence"}) {
        strings->setName(name);
        EXPECT_EQ(find("3"), "3 Recitative") << "these are numbers of the score, too";
    }
    // Now the third patch has no number in its name, so its place in the list counts and beats "3
    // Recitative". In the loop before, "2a" and "00" were numbers of its own and kept it from
    // being found by its place.
    strings->setName("Aria");
    EXPECT_EQ(find("3"), "Aria") << "its name has no number, so the list's counts";
    EXPECT_EQ(find("٣"), "Aria") << "typed on an Arabic keyboard";
    // Digits are compared by their value and not by their character. The names now begin with 3
    // and 31 in Arabic digits, and a 3 typed in either script finds the first of them.
    organ->setName("٣ لحن");
    strings->setName("٣١ مطلع");
    for (const auto* text : {"3", "٣"})
        EXPECT_EQ(find(text), organ->name()) << text;
    EXPECT_EQ(find("0"), "1 Overture") << "not found";
    piano->setName("Overture");
    organ->setName("01 Recitative");
    // "1" finds the first patch by its place, as its name has lost its number. "01" is taken as
    // written and finds the name that begins so. "04" begins no name and falls back to the fourth
    // patch.
    EXPECT_EQ(find("1"), "Overture");
    EXPECT_EQ(find("01"), "01 Recitative") << "the list's numbers have no zero";
    EXPECT_EQ(find("04"), "43 Storm") << "no name begins so";
}

TEST_F(PatchList, aPerformerFindsSongsWithoutTypingTheirAccentsEmojisAndFileNumbers)
{
    piano->setName("Über Nacht");
    organ->setName("Can’t Wait");
    strings->setName("Señorita");
    addPatch("Oh Well", *concert);
    addPatch("Öland", *concert);
    addPatch("‘Round Midnight", *concert);
    addPatch("Don´t Stop", *concert);
    addPatch("❤️‍🔥 Élodie", *concert);
    // The name begins with an invisible right-to-left mark. Nobody types it, so the search has to
    // pass over it to find the first letters.
    addPatch(u"\u200Fשיר"_qs, *concert);
    addPatch("1-17 My Way", *concert);
    addPatch("Organ Bass", *concert);
    addPatch("Organ", *concert);
    turn();
    // Accents count only when they are typed: "ö" finds Öland, while "o" stops at Oh Well, which
    // stands before it. A whole name goes before a longer one, so "organ" finds Organ although
    // Organ Bass comes first in the list.
    const std::pair<QString, QString> cases[] {{"uber", "Über Nacht"}, {"can't", "Can’t Wait"}, {"SENO", "Señorita"},
        {"ö", "Öland"}, {"o", "Oh Well"}, {"'ro", "‘Round Midnight"}, {"don't", "Don´t Stop"},
        {"elo", "❤️‍🔥 Élodie"}, {"round", "‘Round Midnight"}, {"❤", "❤️‍🔥 Élodie"},
        {"שי", u"\u200Fשיר"_qs}, {"?", u"\u200Fשיר"_qs}, {"my", "1-17 My Way"}, {"organ", "Organ"},
        {"organ b", "Organ Bass"}};
    for (const auto& [text, found] : cases) {
        pane.controller().processQuickSearchWithStringRestrictToPatches(text, true);
        EXPECT_EQ(playing(), found) << text.toStdString();
    }
}

TEST_F(PatchList, aPerformerFindsTheSongOfTonightBeforeThoseThatAreSkippedOrInClosedSets)
{
    piano->setName("Song");
    piano->setDisabled(true);
    organ->setName("Song");
    const auto tonight = addPatch("Song in F", *addSet("Tonight"));
    turn();
    const auto finds = [&](const std::shared_ptr<WsPatch>& patch) {
        document.setCurrentNode(strings);
        turn();
        list.collapseAll();
        // Opens just the set of tonight, so its song is in sight and Organ's is not. Piano is in
        // sight and first in the list, but skipped. Being played counts before being in sight, and
        // that before the place in the list.
        list.expand(rowOf(tonight->parent()));
        pane.controller().processQuickSearchWithStringRestrictToPatches("song", true);
        return document.currentNode() == patch;
    };
    EXPECT_TRUE(finds(tonight));
    tonight->setDisabled(true);
    EXPECT_TRUE(finds(organ)) << "in a closed set";
    organ->setDisabled(true);
    EXPECT_TRUE(finds(piano)) << "All are skipped.";
}

using LongPatchList = ConcertForTests;

TEST_F(LongPatchList, selectsQuicklyAmongAThousandPatches)
{
    WsNodes patches;
    for (int i = 0; i < 1000; ++i)
        patches.append(WsPatch::patchWithNameAndDocument("Patch", &document));
    // This fixture has no pane, so the time measured is that of one view and one controller. The
    // patches are in the concert before the controller is made, which keeps the filling out of the
    // measurement.
    WsPatchListOutlineView view;
    concert->insertChildrenAtIndex(patches, 0);
    WsPatchListController controller(&document, view);
    showOnScreen(view);
    const auto selecting = timeOf([&] {
        // Takes every fiftieth patch, from 0 to 950, so that each selection jumps to a distant
        // row.
        for (int i = 0; i < 20; ++i)
            controller.selectItemsByExtendingSelection({patches[i * 50]}, false);
    });
    EXPECT_EQ(document.currentNode(), patches[950]);
    reportTime("Selecting one of 1,000 patches", selecting / 20, Milliseconds(10));
    const auto scrolling = timeOf([&] {
        for (int i = 0; i < 20; ++i) {
            // The scroll bar limits values beyond its end. repaint() draws before it returns, so
            // the drawing falls within the measured time, while update() would leave it for later.
            view.verticalScrollBar()->setValue(i * 1000);
            view.viewport()->repaint();
        }
    });
    reportTime("Drawing a scrolled list of 1,000 patches", scrolling / 20, Milliseconds(16));
}

// Holds the selected rows over a point, as a drag does that rests there.
void dragOver(WsPatchListOutlineView& list, const QMimeData& data, QPoint point)
{
    // The events go straight to the viewport, so no real drag runs and nothing blocks. A view
    // expects the enter before the move. No drop or leave follows, so the list stays in its
    // dragging state until the test sends a QDragLeaveEvent, and the data has to live until then.
    QDragEnterEvent enter(point, Qt::MoveAction | Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(list.viewport(), &enter);
    QDragMoveEvent move(point, Qt::MoveAction | Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(list.viewport(), &move);
    EXPECT_TRUE(move.isAccepted());
}

TEST_F(PatchList, opensASetAndScrollsWhileADragRestsThere)
{
    for (int i = 0; i < 30; ++i)
        addPatch("Patch", *concert);
    turn();
    click(piano);
    list.collapse(rowOf(set));
    const auto dragged = pane.controller().writeItems(pane.controller().selectedNodes());
    dragOver(list, *dragged, list.visualRect(rowOf(set)).center());
    EXPECT_TRUE(eventually([&] { return list.isExpanded(rowOf(set)); }));

    auto& scrollBar = *list.verticalScrollBar();
    // Three pixels from the edge the list scrolls by itself for as long as the drag rests there.
    // The thirty patches make it longer than the pane, so there is a way to go in both directions.
    dragOver(list, *dragged, {60, list.viewport()->height() - 3});
    EXPECT_TRUE(eventually([&] { return scrollBar.value() == scrollBar.maximum(); }));
    dragOver(list, *dragged, {60, 3});
    EXPECT_TRUE(eventually([&] { return scrollBar.value() == 0; }));
    QDragLeaveEvent leave;
    QApplication::sendEvent(list.viewport(), &leave);
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(PatchList, aDragThatRestsBesideAClosedSetIsDroppedThere)
{
    for (int i = 0; i < 9; ++i)  // with the set's patches, rows have to be lower
        addPatch("Patch", *concert);
    const auto last = addPatch("Last", *concert);
    turn();
    click(last);
    list.collapse(rowOf(set));
    turn();
    const auto dragged = pane.controller().writeItems(pane.controller().selectedNodes());
    const auto frame = list.visualRect(rowOf(set));
    // Two pixels inside the upper or lower edge means a place beside the set and not in it. The
    // set must stay closed there, or its patches would push that place away from under the
    // pointer.
    for (const int y : {frame.top() + 2, frame.bottom() - 2}) {
        dragOver(list, *dragged, {60, y});
        EXPECT_TRUE(staysTrue([&] { return !list.isExpanded(rowOf(set)); }, std::chrono::seconds(1)));
    }
    dragOver(list, *dragged, frame.center());
    EXPECT_TRUE(eventually([&] { return list.isExpanded(rowOf(set)); }));
    settle();
    // Opening adds rows that would make the others lower. While the drag lasts, the set keeps its
    // place and height so that the target stays under the pointer. The rows shrink after the
    // leave.
    EXPECT_EQ(list.visualRect(rowOf(set)).top(), frame.top());
    EXPECT_EQ(list.visualRect(rowOf(set)).height(), frame.height());
    QDragLeaveEvent leave;
    QApplication::sendEvent(list.viewport(), &leave);
    EXPECT_TRUE(eventually([&] { return list.visualRect(rowOf(set)).height() < frame.height(); }));
}

TEST_F(PatchList, aDoubleClickEditsTheNameOnlyWhenTheButtonIsUpAsItCanBeginADrag)
{
    click(piano);
    QPointF place = list.visualRect(rowOf(piano)).center();
    // Sends press and release one by one, so that a test can look at the list between them. The
    // place is captured by reference: changing it later moves the events that follow.
    const auto send = [&](QEvent::Type type, Qt::MouseButtons held, Qt::KeyboardModifiers modifiers = {}) {
        QMouseEvent event(type, place, list.viewport()->mapToGlobal(place), Qt::LeftButton, held, modifiers);
        QApplication::sendEvent(list.viewport(), &event);
        settle();
    };
    send(QEvent::MouseButtonDblClick, Qt::LeftButton);
    EXPECT_FALSE(list.findChild<QLineEdit*>());
    send(QEvent::MouseButtonRelease, {});
    typeName("Grand");
    EXPECT_EQ(piano->name(), "Grand");

    click(set);
    click(piano, Qt::ControlModifier);
    // On the press both rows stay selected because a drag may begin. Only the release shows that
    // there was none, and then the double click narrows the selection to the row it hit.
    send(QEvent::MouseButtonDblClick, Qt::LeftButton);
    EXPECT_EQ(selected(), "Grand Set") << "all are dragged";
    send(QEvent::MouseButtonRelease, {});
    EXPECT_EQ(selected(), "Grand");

    click(set, Qt::ControlModifier);
    send(QEvent::MouseButtonDblClick, Qt::LeftButton, Qt::ControlModifier);
    EXPECT_FALSE(list.findChild<QLineEdit*>()) << "copies are dragged";
    EXPECT_EQ(selected(), "Grand Set");

    // All rows get lower when a set opens, so that another one comes under the pointer.
    send(QEvent::MouseButtonRelease, {});
    const auto last = addSet("Last");
    for (int i = 0; i < 6; ++i)
        addPatch("Patch", *last);
    turn();
    click(piano);
    // Eight pixels to the left of the row's own rectangle, where a click opens the set instead of
    // selecting it. The ASSERT below makes sure that the rows have moved, so the second click of
    // the pair meets another row and must not choose it.
    place = list.visualRect(rowOf(last)).topLeft() + QPoint(-8, 8);
    send(QEvent::MouseButtonPress, Qt::LeftButton);
    send(QEvent::MouseButtonRelease, {});
    ASSERT_NE(list.indexAt(place.toPoint()), rowOf(last));
    send(QEvent::MouseButtonDblClick, Qt::LeftButton);
    EXPECT_EQ(playing(), "Grand");
}

TEST_F(PatchList, aFingerScrollsAndDragsOnlyAfterALongPress)
{
    for (int i = 0; i < 30; ++i)
        addPatch("Patch", *concert);
    const auto bass = addPatch("Bass", *concert);
    const auto lead = addPatch("Lead", *concert);
    turn();
    click(piano);
    const std::unique_ptr<QPointingDevice> screen(QTest::createTouchDevice());
    // The sequence sends its events when it is destroyed, at the end of each statement. Press,
    // moves and release therefore reach the list one after the other.
    const auto touch = [&] { return QTest::touchEvent(list.viewport(), screen.get()); };
    const QPoint low(100, 250);
    touch().press(1, low);
    touch().move(1, low - QPoint(0, 60));
    touch().move(1, low - QPoint(0, 120));
    touch().release(1, low - QPoint(0, 120));
    // The finger went up by 60 twice, so the list has moved by 120. The row under the press was
    // not chosen.
    EXPECT_EQ(list.verticalScrollBar()->value(), 120);
    EXPECT_EQ(playing(), "Piano");

    list.scrollToBottom();
    const auto place = list.visualRect(rowOf(bass)).center();
    touch().press(1, place);
    touch().release(1, place);
    EXPECT_EQ(playing(), "Bass");
    touch().press(1, list.visualRect(rowOf(lead)).center());
    EXPECT_TRUE(eventually([&] { return playing() == "Lead"; })) << "held, and can be dragged now";
    touch().release(1, list.visualRect(rowOf(lead)).center());
    EXPECT_EQ(playing(), "Lead");

    const auto tap = [&](QPoint at) {
        touch().press(1, at);
        touch().release(1, at);
    };
    const int bottom = list.verticalScrollBar()->value();
    tap(place);
    // This press follows the tap at the same place and could pass for a second tap. As the finger
    // moves, it has to scroll, by 60 towards the top, and must not open the name.
    touch().press(1, place);
    touch().move(1, place + QPoint(0, 60));
    touch().release(1, place + QPoint(0, 60));
    EXPECT_EQ(list.verticalScrollBar()->value(), bottom - 60) << "a swipe right after a tap";
    EXPECT_FALSE(list.findChild<QLineEdit*>());

    list.scrollToBottom();
    tap(list.visualRect(rowOf(lead)).center());
    tap(list.visualRect(rowOf(lead)).center());
    const auto* name = list.findChild<QLineEdit*>();
    ASSERT_TRUE(name);
    EXPECT_EQ(name->selectedText(), "Lead") << "typing replaces it";
}

TEST_F(PatchList, sharesItsHeightAndMakesSkippedRowsThin)
{
    // With few rows they are as high as 46. Thirty patches more bring them down to 22, and the
    // list scrolls instead of squeezing them further.
    EXPECT_EQ(list.cellHeight(), 46);
    for (int i = 0; i < 30; ++i)
        addPatch("Patch", *concert);
    turn();
    EXPECT_EQ(list.cellHeight(), 22);
    list.expand(rowOf(set));
    set->setDisabled(true);
    piano->setDisabled(true);
    turn();
    EXPECT_EQ(list.visualRect(rowOf(piano)).height(), 12);
    // A skipped set has no children in the model, although it was open before. Its patches return
    // when it is no longer skipped.
    EXPECT_FALSE(list.model()->hasChildren(rowOf(set)));
    EXPECT_TRUE(isUpToDate(pane));
    controls::keep(screenOf(pane), "patch list");
    set->setDisabled(false);
    turn();
    EXPECT_TRUE(list.model()->hasChildren(rowOf(set)));
}

}  // namespace
