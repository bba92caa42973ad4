// The column browser with folders, dictionaries and texts.
#include "corvina/tests/Patchlist/BrowserForTests.h"

#include <QDir>

#include "corvina/Offered/Patchlist/WsBrowserArrayItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserDictionaryItem.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"

namespace {

// Drives a column browser with clicks, key presses and changes to real files, and checks which
// rows show and which are chosen. A reload runs from the controller to the root item, which turns
// a path into a selection; a click or key runs the other way and ends as an entry in the root's
// history. The root gets its rows from a function that a test can replace before it reloads.
// Actions can be delayed and file changes come in later, so such outcomes are polled for.
constexpr int fileTag = 100;

// Shows what a function makes, and notes what is chosen.
struct Root : WsBrowserItem {
    Root() : WsBrowserItem(nullptr) {}
    bool isLeafAtIndex(int) override { return false; }
    // Asks makeItems afresh at every call, so a test can swap the function between two reloads. It
    // must be set by then, as calling an empty std::function throws.
    WsBrowserItems childrenAtIndex(int) override { return makeItems(); }
    void reload(const QVariant& object) override
    {
        // Only text that begins with a slash selects a row; words such as "all" ask for no
        // selection. The tag has to be the one that the file item was given, since tag and path
        // together name the row.
        if (const auto path = object.toString(); path.startsWith('/'))
            parent()->setSelectionWithTagAndReference(fileTag, path);
    }
    bool action(const WsBrowserRow& row) override
    {
        chosen.append(row.reference.toString());
        if (whenChosen)
            whenChosen();
        return true;
    }

    std::function<WsBrowserItems()> makeItems;
    std::function<void()> whenChosen;
    // Every action adds an entry, repeated rows included, and nothing here empties the list.
    // Comparing the whole history therefore also reveals an action too many.
    QStringList chosen;
};

struct BrowserTest : testing::Test {
    BrowserTest()
    {
        UserSettings::standard().remove("browserKeyboardDelay");
        // The controller is looked up when the function runs, not here, so it also serves one that
        // a test puts in place later.
        root->makeItems = [this]() -> WsBrowserItems {
            return {std::make_shared<WsBrowserFileSystemItem>(
                &*controller, WsBrowserFileSystemItem::Configuration {.tag = fileTag,
                                  .basePaths = {path("factory"), path("user")},
                                  .extensions = {"cst"}})};
        };
        browser.resize(700, 200);
        showOnScreen(browser);
    }
    void write(std::initializer_list<const char*> names) const
    {
        for (const auto* name : names)
            folder.write(name);
    }
    QString path(const QString& name) const { return QString::fromStdString(folder.path()) + '/' + name; }
    // Both names are relative to the temporary folder. The target need not exist, which is how a
    // dead link is made. A failed assertion leaves only this helper, not the calling test.
    void link(const QString& target, const QString& name) const
    {
        ASSERT_TRUE(QFile::link(path(target), path(name)));
    }
    QString found() const { return selectionIn(browser); }
    bool waitForChoice(const QStringList& choices) const
    {
        return eventually([&] { return root->chosen == choices; });
    }

    TemporaryFolder folder;
    WsBrowser browser;
    std::shared_ptr<Root> root = std::make_shared<Root>();
    // A test that changes a setting emplaces a new controller, which destroys the old one first.
    // As the last member it is destroyed before the root, the browser and the folder.
    std::optional<WsBrowserMainController> controller {std::in_place, browser, nullptr, root};
};

TEST_F(BrowserTest, opensEqualFoldersOfSeveralPlacesTogether)
{
    // Keys lies in both places and becomes one row, while the two Pad files keep a row each. Four
    // names must be left out: a wrong extension, none at all, a hidden file, and Case.CST, whose
    // extension differs in case.
    write({"factory/Keys/Grand.cst", "factory/Pad.cst", "factory/notes.txt", "factory/Bass", "factory/.hidden.cst",
        "user/Keys/Mine.cst", "user/Pad.cst", "user/Case.CST"});
    controller->reload("all");
    EXPECT_EQ(titlesIn(browser, 0), "Keys> Pad Pad");
    clickRow(browser, "Keys", 0);
    EXPECT_EQ(titlesIn(browser, 1), "Grand Mine");
    clickRow(browser, "Mine", 1);
    // Opening a folder counts as a choice, too. The merged row reports its path in factory, the
    // first base path, although Mine lies in user.
    EXPECT_TRUE(waitForChoice({path("factory/Keys"), path("user/Keys/Mine.cst")}));
    EXPECT_TRUE(isUpToDate(browser));
}

// As when a band shares its sounds on a server.
TEST_F(BrowserTest, showsTheOtherFoldersWhileANetworkDiskHangs)
{
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    write({"factory/Pad.cst", "real/Keys/Grand.cst", "real/Keys/Bass.cst"});
    // The link is local but its target is on the server, so its row has to go when the server
    // hangs, while Pad stays.
    std::filesystem::create_symlink(server.path + "/Keys/Bass.cst", folder.path() / "factory/Link.cst");
    root->makeItems = [this]() -> WsBrowserItems {
        return {std::make_shared<WsBrowserFileSystemItem>(&*controller,
            WsBrowserFileSystemItem::Configuration {
                .tag = fileTag, .basePaths = {path("factory"), path("disk")}, .extensions = {"cst"}})};
    };
    // A disk on a busy machine can also take too long.
    const auto reload = [&] { controller->reload(path("disk/Keys/Grand.cst")); };
    EXPECT_TRUE(eventually([&] { return titlesIn(browser, 0) == "Keys> Link Pad"; }, reload));
    server.hang();
    reload();
    // Checked without waiting: the reload itself must come back with the local file while the
    // server is silent.
    EXPECT_EQ(titlesIn(browser, 0), "Pad");
    server.answer();
    EXPECT_TRUE(eventually([&] { return found() == "Keys/Grand"; }, reload));

    const QStringList choices {path("disk/Keys/Bass.cst"), path("disk/Keys/Grand.cst")};
    clickRow(browser, "Bass", 1);
    EXPECT_TRUE(waitForChoice(choices.first(1)));
    clickRow(browser, "Grand", 1);
    EXPECT_TRUE(waitForChoice(choices));
    server.hang();
    clickRow(browser, "Bass", 1);
    EXPECT_TRUE(eventually([&] { return titlesIn(browser, 0) == "Pad"; }));
    EXPECT_EQ(root->chosen, choices) << "it would be loaded";
    server.answer();
}

TEST_F(BrowserTest, listsNamesAsFileManagersDo)
{
    write({"factory/Track 2.cst", "factory/track 10.cst", "factory/Zoo.cst", "user/bass.cst", "user/Track 1.cst",
        "user/Track.cst"});
    controller->reload("all");
    // Case does not count, and digits are compared as numbers: track 10 comes after Track 2,
    // though 1 sorts before 2 as text.
    EXPECT_EQ(titlesIn(browser, 0), "bass Track Track 1 Track 2 track 10 Zoo");
}

// A concert's own folders are listed, too, and others may be able to write to them.
TEST_F(BrowserTest, listsNothingBehindALinkThatTheUserMustNotFollow)
{
    write({"home/Felt.cst"});
    QDir().mkpath(path("user"));
    for (const char* name : {"user/Own", "user/Mate"})
        link("home", name);
    // Both links have the same target, so handing Mate to another user is the one difference
    // between the two rows.
    if (!giveToStranger(path("user/Mate").toStdString()))
        GTEST_SKIP() << "needs the administrator";
    controller->reload("all");
    for (const auto& [row, settings] : {std::pair("Own", "Felt"), {"Mate", ""}}) {
        clickRow(browser, row, 0);
        EXPECT_EQ(titlesIn(browser, 1), settings) << row;
    }
}

TEST_F(BrowserTest, findsASettingInWhicheverFolderItLies)
{
    write({"factory/Keys/Grand.cst", "elsewhere/Soft/Felt.cst", "user/Keys/Mine.cst"});
    link("elsewhere", "user/Linked");
    link("user", "other way");
    link("gone", "user/Dead.cst");
    link("user/Keys", "user/Keys/circle");
    // A path is matched by the file it leads to, not by its text. elsewhere/Soft/Felt.cst lies in
    // no base path, yet is found as Linked/Soft/Felt because user/Linked leads there. For a
    // missing file not even its folder is selected.
    for (const auto& [file, row] : std::initializer_list<std::pair<const char*, const char*>> {
             {"factory/Keys/Grand.cst", "Keys/Grand"},
             {"user/Keys/Mine.cst", "Keys/Mine"},
             {"other way/Keys/Mine.cst", "Keys/Mine"},
             {"elsewhere/Soft/Felt.cst", "Linked/Soft/Felt"},
             {"user/Linked/Soft/Felt.cst", "Linked/Soft/Felt"},
             {"user/Keys", "Keys"},
             {"elsewhere/Soft", "Linked/Soft"},
             {"user/Keys/Gone.cst", ""},
         }) {
        controller->reload(path(file));
        EXPECT_EQ(found(), row) << file;
    }
    EXPECT_EQ(titlesIn(browser, 0), "Keys> Linked>") << "a dead link is left out";
    for (const auto& [file, row] : {std::pair("user/Keys/Mine.cst", "Keys/Mine"), {"user", "Keys"}}) {
        // The second round builds on the first. It starts with Keys/Mine selected and passes user,
        // which has no row of its own, so Keys stays open and Mine loses its mark.
        controller->reloadMaintainSelectionNeedsFullReload(path(file), true, false);
        EXPECT_EQ(found(), row) << "the folder stays open, but no file is marked for another object";
    }
}

TEST_F(BrowserTest, showsTheFoundRowAlsoWhereOnlyTwoColumnsHaveRoom)
{
    write({"factory/Keys/Grand.cst", "factory/Pad.cst"});
    browser.resize(500, 200);
    const auto isInView = [&](int column) {
        const auto* view = browser.matrixInColumn(column);
        return browser.viewport()->rect().contains(QRect(view->mapTo(browser.viewport(), QPoint()), view->size()));
    };
    controller->reload(path("factory/Pad.cst"));
    EXPECT_TRUE(isInView(0)) << "not the empty columns behind it";
    controller->reload(path("factory/Keys/Grand.cst"));
    EXPECT_TRUE(isInView(1));
}

TEST_F(BrowserTest, followsWhatAFileManagerDoesInTheFoldersThatShow)
{
    write({"factory/Keys/Grand.cst", "elsewhere/Felt.cst"});
    controller->reload("all");
    clickRow(browser, "Keys", 0);
    write({"user/Keys/Mine.cst"});  // a folder that was not there
    EXPECT_TRUE(eventually([&] { return titlesIn(browser, 1) == "Grand Mine"; }));
    clickRow(browser, "Mine", 1);
    QDir().rename(path("user/Keys/Mine.cst"), path("user/Keys/Yours.cst"));
    // The column can be gone while the rows are rebuilt, so its existence is checked before
    // titlesIn reads it.
    EXPECT_TRUE(eventually([&] { return browser.columnCount() > 1 && titlesIn(browser, 1) == "Grand Yours"; }));
    EXPECT_EQ(found(), "Keys") << "what is left of the way to the file that has gone";

    link("elsewhere", "user/Linked");
    EXPECT_TRUE(eventually([&] { return titlesIn(browser, 0) == "Keys> Linked>"; }));
    clickRow(browser, "Linked", 0);
    write({"elsewhere/Soft.cst"});
    EXPECT_TRUE(eventually([&] { return browser.columnCount() > 1 && titlesIn(browser, 1) == "Felt Soft"; }));
}

TEST_F(BrowserTest, keepsTheSelectedOneOfTwoFilesWithTheSameNameWhenAnotherFileIsAdded)
{
    write({"factory/Pad.cst", "user/Pad.cst"});
    controller->reload("all");
    // Both rows are called Pad, so the test goes by row number. A sorts before them and moves the
    // selected second Pad from row 1 to row 2.
    browser.selectRow(1, 0);
    write({"user/A.cst"});
    EXPECT_TRUE(eventually([&] { return titlesIn(browser, 0) == "A Pad Pad"; }));
    EXPECT_EQ(browser.selectedRow(0), 2);
}

TEST_F(BrowserTest, runsTheActionOfTheRowThatStaysSelected)
{
    UserSettings::standard().setValue(0.3, "browserKeyboardDelay");
    controller.emplace(browser, nullptr, root);
    write({"user/A.cst", "user/B.cst", "user/C.cst", "user/D.cst"});
    controller->reload("all");
    clickRow(browser, "A", 0);
    for (int i = 0; i < 3; ++i)
        QTest::keyClick(browser.windowHandle(), Qt::Key_Down);
    // The keys pass B and C and end on D within the delay. A, B and C must leave no entry, as a
    // new selection replaces the waiting action.
    EXPECT_TRUE(waitForChoice({path("user/D.cst")}));
    QTest::keyClick(browser.windowHandle(), Qt::Key_Return);
    EXPECT_TRUE(waitForChoice({path("user/D.cst"), path("user/D.cst")}));

    QTest::keyClick(browser.windowHandle(), Qt::Key_Up);
    settle();
    controller->clearActionDelay();
    QTest::keyClick(browser.windowHandle(), Qt::Key_Escape);
    EXPECT_EQ(found(), "");
    // The wait of 400 ms is longer than the delay of 300 ms, so an action for C that was still
    // pending would show up as a third entry.
    EXPECT_TRUE(staysTrue([&] { return root->chosen.size() == 2; }, std::chrono::milliseconds(400)));
}

TEST_F(BrowserTest, runsTheActionOfTheRowThatWasClickedThoughAReloadSelectsAnother)
{
    UserSettings::standard().setValue(0.2, "browserKeyboardDelay");
    controller.emplace(browser, nullptr, root);
    write({"user/A.cst", "user/B.cst"});
    controller->reload(path("user/A.cst"));
    clickRow(browser, "B", 0);
    // B is still waiting for its 0.2 s when this selects A again. The action has to keep the
    // clicked row and not read the selection when it runs.
    controller->reload(path("user/A.cst"));
    EXPECT_EQ(found(), "A");
    EXPECT_TRUE(waitForChoice({path("user/B.cst")}));
}

TEST_F(BrowserTest, keepsTheRowWhileItsActionRebuildsTheColumns)
{
    write({"user/A.cst", "user/B.cst"});
    controller->reload("all");
    root->whenChosen = [&] {
        // Reloads are blocked while an action runs, so this one is dropped and the root info stays
        // at "all".
        controller->reload("ignored");
        EXPECT_EQ(controller->rootInfo(), "all");
        // Lifting the block by hand lets the next reload rebuild the columns in the middle of the
        // action, while its row is still in use.
        controller->setReloadBlocked(false);
        controller->reload("all");
    };
    clickRow(browser, "B", 0);
    EXPECT_TRUE(waitForChoice({path("user/B.cst")}));
    EXPECT_FALSE(controller->reloadBlocked());
}

TEST_F(BrowserTest, findsTheNextRowAndWrapsOnce)
{
    write({"factory/Strings/Pad.cst", "factory/Strings/Solo.cst", "user/Pad 2.cst", "user/Strings/Silk Pad.cst",
        "user/Csárdás.cst"});
    // The two links lead factory and user into each other, so a search that followed them blindly
    // would go round for ever.
    link("factory", "user/circle");
    link("user", "factory/back");
    controller->reload("all");
    QStringList matches;
    EXPECT_TRUE(controller->findInBrowser("pad"));
    do {
        matches.append(found().section('/', -1));
        ASSERT_LT(matches.size(), 10);
        EXPECT_TRUE(controller->findNext());
    } while (found().section('/', -1) != matches.first());
    matches.sort();
    EXPECT_EQ(matches, QStringList({"Pad", "Pad 2", "Silk Pad"}));
    EXPECT_TRUE(controller->findInBrowser("csardas"));
    EXPECT_FALSE(controller->findInBrowser("Str")) << "a folder is no match";
    EXPECT_EQ(found(), "");
    EXPECT_FALSE(controller->findInBrowser(""));
}

TEST_F(BrowserTest, doesNotSearchTheWholeDiskBehindALink)
{
    write({"user/Pad.cst"});
    for (int i = 0; i < largest::settingFolders; ++i)
        folder.write("elsewhere/Folder " + std::to_string(i) + "/Lead.cst");
    // Zoo sorts after the Folder rows, so the limit on folders is used up before the search gets
    // to Organ.
    folder.write("elsewhere/Zoo/Organ.cst");
    link("elsewhere", "user/Linked");
    ASSERT_TRUE(QFile::link("/", path("user/Disk")));
    controller->reload("all");
    EXPECT_TRUE(controller->findInBrowser("Pad"));
    EXPECT_TRUE(controller->findInBrowser("Lead"));
    EXPECT_FALSE(controller->findInBrowser("Organ"));
}

TEST_F(BrowserTest, isHeldByTheLastControllerThatWasReloaded)
{
    write({"user/A.cst"});
    const auto texts = std::make_shared<Root>();
    {
        WsBrowserMainController other(browser, nullptr, texts);
        texts->makeItems = [&]() -> WsBrowserItems {
            return {std::make_shared<WsBrowserArrayItem>(&other, "Texts", 7, QStringList {"one", "two"})};
        };
        controller->reload("all");
        other.reload("all");
        EXPECT_EQ(titlesIn(browser, 0), "one two");
        // Neither this call nor the next may take the browser back from other. A plain reload
        // does, as the end of the test shows.
        controller->reloadMaintainSelectionNeedsFullReload("all", true, false);
        controller->fsPathsWereUpdated();
        EXPECT_EQ(titlesIn(browser, 0), "one two");
        clickRow(browser, "two", 0);
        EXPECT_TRUE(eventually([&] { return texts->chosen == QStringList("two"); }));
    }
    EXPECT_EQ(titlesIn(browser, 0), "");
    controller->reload("all");
    EXPECT_EQ(titlesIn(browser, 0), "A");
}

TEST_F(BrowserTest, showsDictionariesWhateverTheirKeysAre)
{
    const auto locked = QString("Mix") + WsBrowserDictionaryItem::lockedExtension;
    // A map cannot hold the key Osc. 1 twice. The extension keeps the leaf's key apart from the
    // dictionary's and is left out of the title, so both rows read Osc. 1.
    const auto leaf = QString("Osc. 1") + WsBrowserDictionaryItem::leafExtension;
    const QVariantMap parameters {
        {"Osc. 1", QVariantMap {{"Wave 10", 10}, {"Wave 9", 9}}}, {leaf, 3}, {locked, 4}, {"Empty", QVariantMap()}};
    root->makeItems = [&]() -> WsBrowserItems {
        return {std::make_shared<WsBrowserDictionaryItem>(&*controller, "Parameter", 7, parameters)};
    };
    controller->reload("all");
    EXPECT_EQ(titlesIn(browser, 0), "Empty> Mix Osc. 1> Osc. 1");
    browser.selectRow(2, 0);
    EXPECT_EQ(titlesIn(browser, 1), "Wave 9 Wave 10");
    browser.selectRow(0, 0);
    EXPECT_EQ(browser.columnCount(), 2);
    EXPECT_EQ(titlesIn(browser, 1), "");
    // Tag 7 is the item's and 9 the value of Wave 9. The lookup has to open Osc. 1 itself, as
    // Empty is selected before.
    EXPECT_TRUE(controller->setSelectionWithTagAndReference(7, 9));
    EXPECT_EQ(found(), "Osc. 1/Wave 9");
}

TEST_F(BrowserTest, movesFromPlaceToPlace)
{
    write({"user/A.cst"});
    QWidget window;
    window.resize(600, 300);
    auto* first = new WsBrowserPlace(browser, WsBrowser::Inspector, &window);
    first->resize(300, 200);
    showOnScreen(window);
    controller->reload("all");
    EXPECT_EQ(browser.parentWidget(), first);
    EXPECT_EQ(browser.size(), first->size());
    EXPECT_TRUE(isUpToDate(window));
    auto* second = new WsBrowserPlace(browser, WsBrowser::MappingInspector, &window);
    delete first;
    second->resize(400, 100);
    second->show();
    EXPECT_EQ(browser.parentWidget(), second);
    EXPECT_TRUE(browser.isVisible());
    EXPECT_EQ(browser.size(), second->size());
    // The browser is a member of the fixture, but Qt deletes a widget's children along with it.
    // The place has to let go of the browser first, or it would be destroyed twice.
    delete second;
    EXPECT_FALSE(browser.isVisible());
    EXPECT_EQ(titlesIn(browser, 0), "A");
}

TEST_F(BrowserTest, opensALargeFolderAtOnce)
{
    constexpr int count = 10'000;
    for (int i = 0; i < count; ++i)
        folder.write("user/Large/Setting " + std::to_string(i * 7919 % count) + ".cst");
    // A folder that has just changed is listed at each reload, as it could change again at the same time.
    using Time = std::filesystem::file_time_type;
    last_write_time(folder.path() / "user/Large", Time::clock::now() - std::chrono::minutes(1));
    controller->reload("all");
    settle();
    const auto open = [&] {
        browser.selectRow(0, 0);
        deliverEvents();
    };
    reportTime("Opening a column of 10,000 settings", timeOf(open), std::chrono::milliseconds(50));
    EXPECT_EQ(browser.matrixInColumn(1)->model()->rowCount(), count);
    reportTime("Selecting one of 10,000 settings",
        timeOf([&] { controller->reload(path("user/Large/Setting 5000.cst")); }), std::chrono::milliseconds(50));
    EXPECT_EQ(found(), "Large/Setting 5000");

    write({"user/Large/One more.cst"});  // others may fill a folder that they share
    controller->reload("all");
    open();
    // The new file changes the folder, so it is listed again, but the column stops at 10,000 rows.
    EXPECT_EQ(browser.matrixInColumn(1)->model()->rowCount(), count);
}

}  // namespace
