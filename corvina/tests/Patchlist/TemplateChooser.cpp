// The concerts that the template chooser offers, and its window.
#include <gtest/gtest.h>

#include <QAccessible>
#include <QDir>
#include <QPushButton>
#include <QSignalSpy>
#include <QSlider>
#include <QToolButton>
#include <algorithm>

#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowTableView.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowTemplateCatalog.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"
#include "corvina/Source/Patchlist/Templates/WsImageBrowserSubtitleView.h"
#include "corvina/Source/Patchlist/Templates/WsImageBrowserView.h"
#include "corvina/Source/Patchlist/Templates/WsImageFlowView.h"
#include "corvina/tests/Controllers/Notifications.h"
#include "frameworks/Tessel/SegmentedControl.h"
#include "platform/base/Folders.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Gives each test an empty data folder and cleared settings. A test first makes concert folders
// and stores settings, then builds a catalog, which userCategories() turns into short texts to
// compare. The members are initialized before the constructor's body runs, so XDG_DATA_HOME
// already points to the temporary folder there, and it still does in the destructor's body.
struct TemplateChooser : testing::Test {
    TemplateChooser()
    {
        // Settings left from an earlier run would change the category, view or filter with which a
        // test begins.
        for (const char* key : keys)
            UserSettings::standard().remove(key);
    }
    ~TemplateChooser() override
    {
        // Cleared again because the tests store settings themselves, for example the filter "Old",
        // which would hide concerts from whatever runs next.
        for (const char* key : keys)
            UserSettings::standard().remove(key);
    }

    // Paths are within the user's folder of templates, which is returned.
    static QString makeFolders(const QStringList& paths)
    {
        // A path that begins with "../" lands beside this folder instead of in it. Tests use that
        // for concerts that must not count as templates.
        const auto own = WsPreferences::userApplicationSupportFolder() + "/Corvina Concerts";
        // A whole path is made at once, so "Tour 2/Set 9.concert" yields both the category and the
        // concert. A folder that is already there is no failure.
        for (const auto& path : paths)
            EXPECT_TRUE(QDir().mkpath(own + '/' + path));
        return own;
    }
    // "Category: item, item" for each category that begins behind the recent concerts.
    static QStringList userCategories(const WsFanshowTemplateCatalog& catalog)
    {
        QStringList texts;
        // The user's categories follow the recent concerts, so starting one behind them leaves out
        // whatever the program itself offers.
        for (int i = catalog.indexOfCategoryWithDisplayName("Recent Concerts") + 1; i < catalog.categories().size();
             ++i) {
            const auto& category = catalog.categories().at(i);
            QStringList titles;
            for (const auto& item : category.items)
                titles.append(item->imageTitle());
            // A category without concerts still gives a text, such as "Play: " with its trailing
            // space, so tests can tell an empty category from an absent one.
            texts.append(category.name + ": " + titles.join(", "));
        }
        return texts;
    }

    // These keys are removed before and after each test. A setting that the chooser stores but
    // that is absent here would carry over from one test to the next.
    static constexpr std::array keys {"RecentConcerts", "filterTemplateCategories", "selectedTemplatePath",
        "selectedCategoryName", "templatePickerView", "templatePickerZoom", "templatePickerFrame"};
    // Must be declared before dataHome, which takes its path. In reverse order of destruction, the
    // variable is also given up before the folder.
    const TemporaryFolder home;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", home.path()};
};

TEST_F(TemplateChooser, sortsTheUsersTemplatesIntoCategories)
{
    // Each path is a case: numbers sort by value (2 before 10, 9 before 10), "Vol. 1.5" keeps what
    // follows its dot, and a folder without concerts stays as an empty category. Theatre.concert
    // in a folder of its own name joins "My Templates" and makes no category "Theatre".
    makeFolders({"Show.concert", "Tour 10/B.concert", "Tour 2/Set 10.concert", "Tour 2/Set 9.concert", "Vol. 1.5/Notes",
        "Theatre/Theatre.concert/isProject", "Old Gigs/X.concert", "Oldies.concert"});
    // The value comes first, then the key. The filter hides the category "Old Gigs" as well as the
    // single concert "Oldies", and it has to be stored before the catalog is built.
    UserSettings::standard().setValue("Old", "filterTemplateCategories");
    EXPECT_EQ(userCategories(WsFanshowTemplateCatalog()),
        QStringList({"My Templates: Show, Theatre", "Tour 2: Set 9, Set 10", "Tour 10: B", "Vol. 1.5: "}));
}

// They would keep the program from starting.
TEST_F(TemplateChooser, listsALimitedNumberOfSomebodyElsesTemplatesAndTheUsersOwn)
{
    makeFolders({"Tour/Mine.concert"});
    // Band alone reaches the limit for templates. Were it allowed to use all of it, nothing would
    // remain for Tour.
    for (int i = 0; i < largest::templates; ++i)
        makeFolders({QStringLiteral("Band/%1.concert").arg(i)});
    const auto categories = userCategories(WsFanshowTemplateCatalog());
    ASSERT_EQ(categories.size(), 2);
    // Titles are plain numbers here, so commas only separate them: "0, 1, 2" has two commas and
    // three titles. One category may take half of the limit.
    EXPECT_EQ(categories[0].count(',') + 1, largest::templates / 2);
    EXPECT_EQ(categories[1], "Tour: Mine");
}

// Whoever shares the library could otherwise read in a new concert what that one has.
TEST_F(TemplateChooser, leavesOutAPrivateConcertToWhichAMatesLinkLeads)
{
    // Private lies beside the folder of templates, so its concert can only be reached through the
    // links made below.
    const auto own = makeFolders({"Tour/Mine.concert", "Play", "../Private/Solo.concert/isProject"}).toStdString();
    // Each pair is the place of a link and its target within Private. The three cases are a link
    // beside a real concert, one alone in a category, and one that poses as a category, where the
    // empty target means Private itself.
    const std::pair<const char*, const char*> links[] = {
        {"Tour/Band.concert", "Solo.concert"}, {"Play/Act.concert", "Solo.concert"}, {"Duo", ""}};
    for (const auto& [link, target] : links) {
        std::filesystem::create_directory_symlink(own + "/../Private/" + target, own + '/' + link);
        // The links must belong to another user, because that ownership is what the test is about.
        // Skipping leaves the test at once, and the fixture still cleans up.
        if (!giveToStranger(own + '/' + link))
            GTEST_SKIP() << "only the administrator can make links for others";
    }
    // The categories Play and Tour stay, without the linked concerts. Duo, itself a link, is
    // missing altogether.
    EXPECT_EQ(userCategories(WsFanshowTemplateCatalog()), QStringList({"Play: ", "Tour: Mine"}));
}

TEST_F(TemplateChooser, takesNameAndTextFromTheTemplate)
{
    const auto own = makeFolders({"Plain.concert", "Told.concert", "Damaged.concert"});
    // The file is closed when the lambda returns, so the text is on disk before a catalog or an
    // item reads it.
    const auto describe = [&](const char* concert, const QByteArray& text) {
        QFile file(own + '/' + concert + "/template.plist");
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(text) > 0);
    };
    const QVariantMap texts {{"Name", "Sunday Service"}, {"Description", "Organ and choir"}};
    describe("Told.concert", writePropertyList(QVariantMap {{"_LOCALIZABLE_", texts}}, PropertyListFormat::Xml));
    // The list breaks off before its end. The concert must still be offered, under the name of its
    // folder.
    describe("Damaged.concert", "<plist><dict>");
    EXPECT_EQ(userCategories(WsFanshowTemplateCatalog()), QStringList("My Templates: Damaged, Plain, Sunday Service"));
    EXPECT_EQ(WsFanshowConcertItem(own + "/Told.concert").imageSubtitle(), "Organ and choir");
    // Passing true makes the item a template, whose subtitle stays empty when it has no
    // description. Compare the last check of this test, where the same concert without that
    // argument shows its path.
    EXPECT_EQ(WsFanshowConcertItem(own + "/Plain.concert", true).imageSubtitle(), "");
    // One letter with 500,000 combining accents looks like a single character but has 500,001 code
    // units. A limit that counted visible characters would let it through.
    const QString accents = 'e' + QString(500'000, QChar(0x301));  // would take half a minute to draw
    const QVariantMap strange {{"Name", accents}, {"Description", accents}};
    describe("Plain.concert", writePropertyList(QVariantMap {{"_LOCALIZABLE_", strange}}, PropertyListFormat::Xml));
    const WsFanshowConcertItem item(own + "/Plain.concert");
    // The limit covers name and description together, about a million code units before they are
    // cut.
    EXPECT_LT(item.imageTitle().size() + item.imageSubtitle().size(), 10'000);
    QFile::remove(own + "/Plain.concert/template.plist");
    EXPECT_TRUE(WsFanshowConcertItem(own + "/Plain.concert").imageSubtitle().startsWith(own))
        << "a recent one, beside an older copy";
}

TEST_F(TemplateChooser, listsRecentConcertsBehindAllTemplates)
{
    const auto own = makeFolders({"Show.concert"});
    // The same folder is now listed twice, once as a template and once as a recent concert.
    // isTemplate() tells the two items apart.
    addRecentConcert(own + "/Show.concert");
    WsFanshowTemplateCatalog catalog;
    const auto& all = catalog.items();
    // Guards the access to the last two items below.
    ASSERT_GE(all.size(), 3);
    // In the flat list of items the recent concerts come last, although their category stands
    // before the user's own categories.
    EXPECT_TRUE(all.at(all.size() - 2)->isTemplate());
    EXPECT_FALSE(all.last()->isTemplate()) << "it opens as itself";
    EXPECT_EQ(all.last()->path(), own + "/Show.concert");

    clearRecentConcerts();
    // The catalog was built while the concert was still recent, so it has to be told to read the
    // list again.
    catalog.updateRecents();
    EXPECT_TRUE(catalog.items().last()->isTemplate());
    catalog.setSelectedIndex(catalog.indexOfCategoryWithDisplayName("Recent Concerts"));
    // With the empty category of recent concerts selected there is no template to begin with, and
    // the answer is notFound instead of an index into another category.
    EXPECT_EQ(catalog.firstTemplateIndex(), WsFanshowTemplateCatalog::notFound);
    // This is the folder that holds the templates, not a concert, so no item has its path.
    EXPECT_EQ(catalog.indexOfItemAtPath(own), WsFanshowTemplateCatalog::notFound);
}

TEST_F(TemplateChooser, saysThatThereAreNoRecentConcerts)
{
    // Declared before the views, which are temporaries and keep a pointer to it, so it outlives
    // them.
    WsFanshowTemplateCatalog catalog;
    catalog.setSelectedIndex(catalog.recentCategoryIndex());
    const auto isSaidBy = [&](auto&& view) {
        // The view is never shown, so it needs a size of its own before grab() can draw it.
        view.resize(400, 300);
        view.setDataSource(&catalog);
        const auto shown = view.grab().toImage();
        // The copy has the same size and format, so the comparison below depends on the pixels
        // alone. It fails for a view that stayed entirely black.
        auto black = shown;
        black.fill(Qt::black);
        return shown != black && view.accessibleDescription() == "No concerts yet";
    };
    EXPECT_TRUE(isSaidBy(WsImageFlowView()));
    EXPECT_TRUE(isSaidBy(WsImageBrowserView()));
}

// Adds the real window and drives it with key presses and clicks. The base fixture is built first,
// so the window already finds the temporary data folder and cleared settings.
struct TemplateChooserWindow : TemplateChooser {
    TemplateChooserWindow()
    {
        // Records a choice as text: "B new" when a new document is to be made from B.concert, or
        // "B" when that concert itself is opened.
        chooser.didSelectTemplate = [this](const QString& path, bool newDocument) {
            chosen = QFileInfo(path).completeBaseName() + (newDocument ? " new" : "");
        };
    }
    using Offer = WsFanshowWindowController::Offer;
    void show(Offer offer = Offer::Templates)
    {
        chooser.show(offer);
        // The assertion needs a function that returns nothing. Keys only reach the window once it
        // is active, so each test calls show() before it presses any.
        ASSERT_TRUE(becomesActive(chooser));
    }
    // The key goes to the window rather than to a certain widget, so it takes the same way through
    // the keyboard focus as one that the user presses.
    void press(Qt::Key key) { QTest::keyClick(chooser.windowHandle(), key); }
    void click(const QWidget& widget)
    {
        // The point is converted to the window's coordinates, so the widget must lie within the
        // chooser. Whatever is at that point receives the click.
        QTest::mouseClick(chooser.windowHandle(), Qt::LeftButton, {}, widget.mapTo(&chooser, widget.rect().center()));
    }

    // Must stay before flow and grid, which are looked up in it. Both views have to exist as soon
    // as the window is constructed, before it is shown.
    WsFanshowWindowController chooser;
    WsImageFlowView& flow = *chooser.findChild<WsImageFlowView*>();
    WsImageBrowserView& grid = *chooser.findChild<WsImageBrowserView*>();
    QString chosen;
};

TEST_F(TemplateChooserWindow, tellsScreenReadersWhichConcertIsInFront)
{
    makeFolders({"Gigs/A.concert", "Gigs/B.concert"});
    show();
    // Twenty is more than the number of categories. Further presses stay on the last one, here
    // Gigs.
    for (int i = 0; i < 20; ++i)
        press(Qt::Key_Down);  // to the last category
    settle();
    const auto* list = QAccessible::queryAccessibleInterface(&flow);
    EXPECT_EQ(list->childCount(), 2);
    // A is in front at first, so Right leads to B and Left back to A.
    for (const auto& [key, name] : {std::pair(Qt::Key_Right, "B"), {Qt::Key_Left, "A"}}) {
        press(key);
        // Asked for again after each key, since another child has the focus then.
        const auto* front = list->focusChild();
        ASSERT_TRUE(front);
        EXPECT_EQ(front->text(QAccessible::Name), name);
        EXPECT_TRUE(front->state().focused);
    }
}

// Qt then makes new rows for screen readers, while these still ask for the name of the former one.
TEST_F(TemplateChooserWindow, doesNotReloadTheCategoriesInWhichTheUserMoves)
{
    show();
    const auto& categories = *chooser.findChild<WsFanshowTableView*>();
    // Watches only from here on, so that filling the list while the window opens does not count.
    const QSignalSpy reloads(categories.model(), &QAbstractItemModel::layoutChanged);
    press(Qt::Key_Down);
    EXPECT_EQ(categories.currentIndex().row(), 1);
    EXPECT_EQ(reloads.size(), 0);
}

TEST_F(TemplateChooserWindow, readsOutTheCategoryThatIsChosenWhileTheConcertsHaveTheKeys)
{
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    makeFolders({"Gigs/A.concert", "Gigs/B.concert"});
    show();
    // Created after show(), so that it holds only what the key presses announce.
    const Notifications notifications;
    for (int i = 0; i < 20; ++i)
        press(Qt::Key_Down);  // to the last category
    // Only the last text counts, as the categories passed on the way may be read out too. If
    // nothing was announced, the index is -1 and value() gives an empty text, which fails the
    // check without a crash.
    EXPECT_EQ(notifications.texts.value(notifications.texts.size() - 1), "Gigs, 2 to choose from");
}

TEST_F(TemplateChooserWindow, choosesWithTheKeyboardAndRemembersIt)
{
    makeFolders({"Gigs/A.concert", "Gigs/B.concert"});
    show();
    EXPECT_TRUE(flow.isVisible());
    EXPECT_EQ(flow.selectedIndex(), 0);
    for (int i = 0; i < 20; ++i)
        press(Qt::Key_Down);  // to the last category
    press(Qt::Key_Right);
    // Return is pressed only after the movement to B has ended.
    EXPECT_TRUE(eventually([&] { return bool(isUpToDate(chooser)); })) << "it glides";
    press(Qt::Key_Return);
    EXPECT_TRUE(eventually([&] { return !chosen.isEmpty(); }));
    EXPECT_EQ(chosen, "B new");
    EXPECT_FALSE(chooser.isVisible());

    show();
    // The same window opens again with Gigs and its second concert, B, as they were left.
    EXPECT_EQ(flow.selectedIndex(), 1);
    press(Qt::Key_Up);  // the recent concerts: none
    EXPECT_FALSE(chooser.allowSelection());
    // Otherwise "B new" from the first part would still be there and hide whether Return chose
    // something.
    chosen.clear();
    press(Qt::Key_Return);
    // Nothing is expected to happen, so there is no condition to wait for. This gives a wrong
    // choice the time to arrive.
    settle();
    EXPECT_TRUE(chooser.isVisible());
    press(Qt::Key_Escape);
    EXPECT_FALSE(chooser.isShown());
    EXPECT_EQ(chosen, "");
}

TEST_F(TemplateChooserWindow, beginsWithTheLatestConcertAndOffersTemplatesForANewOne)
{
    // Shows lies outside the folder of templates, so its concerts can appear only as recent ones.
    const auto own = makeFolders({"../Shows/A.concert", "../Shows/B.concert"});
    const auto chosenAtOnce = [&](Offer offer) {
        // Cleared each time, or the wait below would end at once with the former choice.
        chosen.clear();
        show(offer);
        press(Qt::Key_Return);
        EXPECT_TRUE(eventually([&] { return !chosen.isEmpty(); }));
        return chosen;
    };
    const auto firstTemplate = chosenAtOnce(Offer::RecentConcerts);
    EXPECT_TRUE(firstTemplate.endsWith(" new")) << "there are no recent concerts";
    addRecentConcert(own + "/../Shows/A.concert");
    addRecentConcert(own + "/../Shows/B.concert");
    EXPECT_EQ(chosenAtOnce(Offer::RecentConcerts), "B");
    // A is in the list already. Adding it again brings it to the front, ahead of B.
    addRecentConcert(own + "/../Shows/A.concert");
    EXPECT_EQ(chosenAtOnce(Offer::RecentConcerts), "A");
    EXPECT_EQ(chosenAtOnce(Offer::Templates), firstTemplate);
}

TEST_F(TemplateChooserWindow, offersARecentConcertWhoseDiskIsPluggedInLater)
{
    const auto own = makeFolders({"Gigs/A.concert"});
    // Stick does not exist yet, so this recent concert cannot be found when the window opens.
    addRecentConcert(own + "/../Stick/Show.concert");
    show();
    makeFolders({"../Stick/Show.concert"});
    for (int i = 0; i < 20; ++i)
        press(Qt::Key_Down);  // to the last category
    // Gigs is the only category behind the recent concerts, so a single step up reaches them. By
    // now the folder exists, and the concert can be chosen.
    press(Qt::Key_Up);        // the recent concerts
    press(Qt::Key_Return);
    EXPECT_TRUE(eventually([&] { return chosen == "Show"; })) << qUtf8Printable(chosen);
}

TEST_F(TemplateChooserWindow, leavesTheArrowKeysToTheConcertsAfterAClickElsewhere)
{
    makeFolders({"Gigs/A.concert", "Gigs/B.concert"});
    show();
    auto& categories = *chooser.findChild<WsFanshowTableView*>();
    const auto last = categories.model()->index(categories.model()->rowCount() - 1, 0);
    // Has to come before visualRect(), which gives an empty rectangle for a row that is scrolled
    // out of sight.
    categories.scrollTo(last);
    const auto place = categories.viewport()->mapTo(&chooser, categories.visualRect(last).center());
    // The category is clicked before each key, so both directions are tried right after the list
    // had the mouse. The list must keep its row while the concerts move.
    for (const auto& [key, selected] : {std::pair(Qt::Key_Right, 1), {Qt::Key_Left, 0}}) {
        QTest::mouseClick(chooser.windowHandle(), Qt::LeftButton, {}, place);
        EXPECT_EQ(categories.currentIndex(), last);
        press(key);
        EXPECT_EQ(flow.selectedIndex(), selected);
    }
    const auto buttons = chooser.findChildren<QPushButton*>();
    // Takes the first push button that is not the default one. The algorithm returns an iterator
    // to a pointer, hence the two asterisks.
    auto& open = **std::ranges::find_if_not(buttons, &QPushButton::isDefault);
    click(open);  // opens the file panel
    press(Qt::Key_Right);
    EXPECT_EQ(flow.selectedIndex(), 1);
    open.setFocus();
    press(Qt::Key_Return);
    settle();
    // A choice would close the window. That it is still open shows that Return went to the focused
    // button and not to the default one.
    EXPECT_TRUE(chooser.isVisible()) << "the same panel, and no new concert";
}

TEST_F(TemplateChooserWindow, keepsTheSelectionInTheOtherViewAndFindsNewTemplates)
{
    const auto own = makeFolders({"A.concert", "B.concert"});
    // Stored before show(), so the window begins in the category that holds A and B.
    UserSettings::standard().setValue("My Templates", "selectedCategoryName");
    show();
    press(Qt::Key_Right);
    auto& modes = *chooser.findChild<SegmentedControl*>();
    QTest::mouseClick(
        chooser.windowHandle(), Qt::LeftButton, {}, modes.mapTo(&chooser, modes.rectForSegment(0).center().toPoint()));
    ASSERT_TRUE(grid.isVisible());
    EXPECT_EQ(grid.selectedIndex(), 1);
    // Made while the window is open. The grid has to notice it without any action by the user.
    ASSERT_TRUE(QDir(own).mkdir("C.concert"));
    EXPECT_TRUE(eventually([&] { return grid.model()->rowCount() == 3; }));
    // C sorts behind B, so B keeps index 1 and must stay selected through the reload.
    EXPECT_EQ(grid.selectedIndex(), 1);
    EXPECT_TRUE(isUpToDate(chooser));

    const auto buttons = chooser.findChildren<QToolButton*>();
    ASSERT_EQ(buttons.size(), 2);
    const auto widthAfterClickOn = [&](const QToolButton* button) {
        click(*button);
        return grid.iconSize().width();
    };
    // Taken before both clicks, as each changes the size. The second click starts from the
    // enlarged pictures and must still end below this width, so it does more than undo the first.
    const int usual = grid.iconSize().width();
    EXPECT_GT(widthAfterClickOn(buttons.last()), usual);
    EXPECT_LT(widthAfterClickOn(buttons.first()), usual);
    click(*chooser.findChild<QSlider*>());
    press(Qt::Key_Left);
    EXPECT_EQ(grid.selectedIndex(), 0) << "the slider leaves the arrow keys to the concerts";
    settle();

    const auto third = grid.viewport()->mapTo(&chooser, grid.visualRect(grid.model()->index(2, 0)).center());
    QTest::mouseClick(chooser.windowHandle(), Qt::LeftButton, {}, third);
    EXPECT_EQ(chooser.findChild<WsImageBrowserSubtitleView*>()->currentTitle(), "C");
    // A click with Control usually deselects a selected item in Qt's lists, and a click on empty
    // space clears the selection. Here C must survive both.
    QTest::mouseClick(chooser.windowHandle(), Qt::LeftButton, Qt::ControlModifier, third);
    click(grid);  // below the concerts
    EXPECT_EQ(grid.selectedIndex(), 2);
    QTest::mouseDClick(chooser.windowHandle(), Qt::LeftButton, {}, third);
    EXPECT_TRUE(eventually([&] { return chosen == "C new"; }));
}

TEST_F(TemplateChooserWindow, staysOpenWhenTheChosenCategoryIsDeleted)
{
    constexpr int numFolders = 100;
    QStringList folders;
    // Each concert has a folder of its own, so this makes 100 categories, "Tour 0" to "Tour 99".
    for (int i = 0; i < numFolders; ++i)
        folders.append(QString("Tour %1/A.concert").arg(i));
    auto own = QDir(makeFolders(folders));
    show();
    auto& categories = *chooser.findChild<WsFanshowTableView*>();
    const int before = categories.model()->rowCount();
    // A step as large as the number of rows goes past the end from any row and stops at the last
    // one, which is about to be deleted.
    categories.selectNeighbour(before);  // the last one
    EXPECT_TRUE(own.removeRecursively());
    // All of the user's folders vanish while one is selected. If there were 105 rows before, 5
    // must remain.
    EXPECT_TRUE(eventually([&] { return categories.model()->rowCount() == before - numFolders; }));
    EXPECT_TRUE(isUpToDate(chooser));
}

TEST_F(TemplateChooser, readsThePictureOfAConcertAgainWhenItHasChanged)
{
    const auto concert = QString::fromStdString(home.path()) + "/Show.concert";
    const auto preview = concert + "/workspace.layout/layoutPreview.jp2";
    ConcertThumbnails thumbnails;
    const auto becomes = [&](const auto& isWanted) {
        // One check is enough to notice the change. The new picture may come later, so pictureOf()
        // is asked repeatedly until it is the wanted one.
        thumbnails.checkForChanges();
        return eventually([&] { return isWanted(thumbnails.pictureOf(concert)); });
    };
    // The concert does not exist yet, so this is the picture that stands in for a missing preview.
    // It is kept to recognize that state later.
    const auto drawn = thumbnails.pictureOf(concert);
    QImage shown;
    for (const QString original : {"Keyboards/Stage Keys", "Playing Along/Backing"}) {
        QDir().mkpath(QFileInfo(preview).path());
        const auto path = QString::fromStdString(resourceFolder()) + "/Corvina Concerts/" + original
            + ".concert/workspace.layout/layoutPreview.jp2";
        // QFile::copy() does not overwrite, so the preview of the former round has to go first.
        QFile::remove(preview);
        ASSERT_TRUE(QFile::copy(path, preview));
        // In the first round shown is still a null image, so any preview differs from it. In the
        // second, the picture must also differ from the first preview, or an outdated one would
        // pass.
        EXPECT_TRUE(becomes([&](const Picture& picture) { return picture != drawn && picture.image() != shown; }));
        shown = thumbnails.pictureOf(concert).image();
    }
    QFile::remove(preview);
    // Without its preview the concert returns to the picture it had at the beginning.
    EXPECT_TRUE(becomes([&](const Picture& picture) { return picture == drawn; }));
}

}  // namespace
