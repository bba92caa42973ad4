/*
 * Runs the palette of a real main window, with the user's data folder moved to a temporary place.
 * A test selects a tab, collects the items behind its cells and passes the creation map of an item
 * to the collection view, which puts the control on the stage. Groups take a longer way: they are
 * written to the user's folder, and the palette then has to find them there. That happens some
 * time later, so such results are awaited with eventually() instead of being read at once.
 */
#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

#include "corvina/Source/Controllers/Focus/WsFocusController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionView.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"
#include "corvina/Source/Workspace/Palette/WsPaletteController.h"
#include "corvina/Source/Workspace/Palette/WsPluginPrototype.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "platform/base/Folders.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// The order of the members matters: the variable takes its value from the folder, and is destroyed
// before the folder is.
struct UsersFolder {
    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
};

// UsersFolder stands before ConcertWithLayout in the list of bases, so the variable is set before
// the document is built and is put away only after the document is gone. The other way round, the
// document would start with the real data folder of the user.
class PaletteInWindow : public testing::Test, private UsersFolder, protected ConcertWithLayout {
protected:
    PaletteInWindow()
    {
        document.showWindows();
        window().setWindowMode(WsWindowMode::Layout);
        EXPECT_TRUE(becomesActive(*window().window()));
    }

    WsMainWindowController& window() const { return *document.mainWindowController(); }
    // Looked up at each call and dereferenced without a check, so the palette view has to exist
    // already. The entries are searched below these tabs in the same way.
    WsPaneTabView& tabs() const { return *window().paletteController()->paletteView()->findChild<WsPaneTabView*>(); }
    WsPaletteCollectionView& entries() const { return *tabs().findChild<WsPaletteCollectionView*>(); }
    QStringList titles() const
    {
        QStringList all;
        for (int i = 0; i < tabs().numberOfTabs(); ++i)
            all.append(tabs().tabAtIndex(i)->title());
        return all;
    }
    // Leaves the given tab selected, since the cells can only be read from the collection view
    // after the switch. The index counts the tabs shown at that moment, so it shifts when a tab
    // comes or goes.
    WsPaletteController::Items itemsInTab(int index)
    {
        tabs().selectTabAtIndexPerformAction(index, true);
        WsPaletteController::Items items;
        for (const auto& cell : entries().cells())
            items.append(static_cast<const WsPluginPrototype&>(*cell).collectionViewItem());
        return items;
    }
};

}  // namespace

TEST_F(PaletteInWindow, offersEveryControlOfTheThemeWithItsPicture)
{
    QStringList classes;
    for (const auto& item : itemsInTab(0) + itemsInTab(1)) {
        classes.append(item->creation()["Class"].toString());
        EXPECT_GE(item->icon().width(), 100) << qPrintable(item->label());
        // With the stage emptied first, the count of 1 and the front element below can only belong
        // to this item.
        stage().removeAllKeyPluginElements();
        entries().objectWanted(item->creation(), false);
        ASSERT_EQ(stage().selectedKeyPluginElementsCount(), 1) << qPrintable(item->label());
        const auto size = stage().keyPluginElementsSet().front()->unitSize();
        EXPECT_GE(std::min(size.width(), size.height()), 5) << "too small to be seen: " << qPrintable(item->label());
    }
    const auto themed =
        readPropertyListFile(resourceFolder() / "Themes/Default.pte/Index.plist").toMap()["Mixer Items"].toMap();
    ASSERT_FALSE(themed.isEmpty());
    // Entries of the theme without a class are passed over; each of the others must have its class
    // among those collected from the first two tabs.
    for (const auto& [name, item] : themed.asKeyValueRange())
        if (const auto className = item.toMap()["Class"].toString(); !className.isEmpty())
            EXPECT_TRUE(classes.contains(className)) << qPrintable(name);
}

TEST_F(PaletteInWindow, aDoubleClickGivesTheKeysToTheNewControlButAScreenReaderStaysInThePalette)
{
    const auto item = itemsInTab(0).first();
    auto& focus = window().focusController();
    for (const bool refocuses : {false, true}) {
        // Each round starts from the palette; otherwise the expectation for the controller could
        // be met by what was current before.
        focus.setCurrentController(window().paletteController());
        entries().objectWanted(item->creation(), refocuses);
        settle();
        EXPECT_EQ(focus.currentController() == window().standardWorkspaceController(), refocuses);
        // After settling, the new control is selected only if it got the focus. The test above
        // asks before anything settles, and there finds one selected element even without
        // refocusing.
        EXPECT_EQ(stage().selectedKeyPluginElementsCount(), refocuses ? 1 : 0);
    }
}

TEST_F(PaletteInWindow, aGroupIsOfferedAsLongAsItIsOnTheDisk)
{
    const QStringList usual {"Panel Controls", "Shelf Controls", "Grouped Controls", "All Controls"};
    ASSERT_EQ(titles(), usual);
    // Index 3 is "All Controls" for now. Once the user's own tab appears at 3, the same tab is
    // found at 4, with one item more.
    const auto count = itemsInTab(3).size();
    const auto factory = itemsInTab(2);
    ASSERT_FALSE(factory.isEmpty());
    EXPECT_FALSE(factory[0]->isEditable());

    QString name = "Mine";
    ASSERT_FALSE(GroupedControl::write(factory[0]->creation()["ArchiveData"].toByteArray(), QImage(), name));
    // Nothing here tells the palette to update; it has to notice the folder itself. value(3) gives
    // an empty string while the list is too short, where an index operator would not allow it.
    EXPECT_TRUE(eventually([&] { return titles().value(3) == "My Grouped Controls"; }));
    EXPECT_EQ(itemsInTab(4).size(), count + 1);
    EXPECT_EQ(itemsInTab(3)[0]->label(), "Mine");
    EXPECT_FALSE(itemsInTab(3)[0]->icon().isNull()) << "it has no picture of its own";
    ASSERT_TRUE(QDir(GroupedControl::userFolder() + "/Mine.mob").removeRecursively());
    EXPECT_TRUE(eventually([&] { return titles() == usual; }));
    EXPECT_EQ(itemsInTab(3).size(), count);
}

TEST_F(PaletteInWindow, anIconOfThePaletteIsRecognizedWhenItIsReadAgain)
{
    const auto& icons = window().paletteController()->paletteIcons();
    ASSERT_GT(icons.size(), 10);
    const auto copy = itemsInTab(2)[0]->creation()["ArchiveData"].toByteArray();
    // The same group is stored once with each icon, so that reading the folder brings the pictures
    // back. They are compared by content, which means that writing and reading must not change a
    // pixel.
    for (const auto& icon : icons) {
        QString name = "Mine";
        ASSERT_FALSE(GroupedControl::write(copy, icon, name));
    }
    for (const auto& control : GroupedControl::inFolder(GroupedControl::userFolder(), false))
        EXPECT_TRUE(icons.contains(control.icon)) << qPrintable(control.path);
}

// A JPEG of some kilobytes can have thousands of empty scans, and take minutes.
TEST_F(PaletteInWindow, aGroupGetsItsIconFromAPictureThatIsNoTrap)
{
    QString name = "Mine";
    ASSERT_FALSE(GroupedControl::write(itemsInTab(2)[0]->creation()["ArchiveData"].toByteArray(), QImage(), name));
    // Also selects the group, which is how the next line gets hold of its item.
    window().paletteController()->showNewGroupedControl(name);
    const auto item = entries().selectedItem();
    ASSERT_TRUE(item);
    const auto before = item->icon();
    const auto choose = [&](const std::string& path) {
        // The click further down does not return while the modal dialog is open, so the answer has
        // to be queued before it. The timer then fires in the event loop of the dialog.
        QTimer::singleShot(0, window().window(), [=] {
            auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            // This is the object name inside Qt's own dialog; a native one has no such child.
            dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(path));
            // accept() is protected in QFileDialog but public in QDialog. The call is virtual, so
            // the file dialog still handles it.
            static_cast<QDialog*>(dialog)->accept();
        });
        for (auto* button : window().focusController().inspectorView()->findChildren<QPushButton*>())
            if (button->text() == "Choose Image…")
                button->click();
    };
    const TemporaryFolder files;
    const auto start = qUncompress(QByteArray::fromBase64(
        "AAAISnja+3/j/wMGAS83TzcGRkYGBkYgZPh/m8EZyKMM/D/EwM3B/IL5BSOjIMP/IwwiIJNRAUhUAF30wf9bDByMGGpHwSgYBaNg"
        "FIyCUTBIQD20rma0B2IAjI0UKw=="));
    // The scans take 12 × 2000 = 24,000 bytes, so the size of the file says nothing about the time
    // it could take to decode.
    const auto scans = QByteArray::fromHex("ffda0008010100013f100001").repeated(2000);
    const AlertAnswer answer("OK");
    choose(files.write("trap.jpg", (start + scans + QByteArray::fromHex("ffd9")).toStdString()));
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(item->icon(), before);
    // An ordinary picture must change the icon; without this, the unchanged icon above could
    // merely mean that the choice never arrived.
    choose(resourceFolder() / "pictures/plus.png");
    EXPECT_NE(item->icon(), before);
}

TEST_F(PaletteInWindow, aDamagedGroupIsNamedWhenThePaletteReadsItOrWhenItIsUsed)
{
    auto archive = readPropertyList(itemsInTab(2)[0]->creation()["ArchiveData"].toByteArray()).toMap();
    auto objects = archive["$objects"].toList();
    for (auto& object : objects) {
        auto fields = object.toMap();
        if (!fields.contains("pluginIdentity"))
            continue;
        // The archive stays a readable property list, and only the reference leads to entry 0
        // instead of the plugin's identity. That is why this group still gets into the palette and
        // fails only when it is used.
        fields["pluginIdentity"] = QVariant::fromValue(ArchiveUid {0});
        // toMap() gave a copy, so the changed fields must be put back into the list, and the list
        // into the archive.
        object = fields;
    }
    archive["$objects"] = objects;
    QString name = "Knobs";
    ASSERT_FALSE(GroupedControl::write(writePropertyList(archive, PropertyListFormat::Binary), {}, name));
    ASSERT_TRUE(QDir(GroupedControl::userFolder()).mkpath("Empty.mob"));

    const AlertAnswer answer("OK");
    window().paletteController()->update();
    // The second update must not repeat the message, since the whole list of messages is compared.
    window().paletteController()->update();
    QStringList messages {"\"Empty.mob\" is damaged and cannot be used."};
    EXPECT_TRUE(eventually([&] { return answer.messages() == messages; }));

    const auto own = itemsInTab(3);
    // Only "Knobs.mob" is offered; the empty folder was reported and left out.
    ASSERT_EQ(own.size(), 1);
    const auto before = stage().viewObjects().size();
    entries().objectWanted(own[0]->creation(), false);
    messages.append("The grouped control \"Knobs.mob\" is damaged.");
    EXPECT_TRUE(eventually([&] { return answer.messages() == messages; }));
    deliverEvents();  // closes the alert
    EXPECT_EQ(stage().viewObjects().size(), before);
}
