// Grouped controls on the disk.
#include <gtest/gtest.h>

#include <QDir>
#include <QGuiApplication>
#include <QThreadPool>

#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/ItemExchange.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

class GroupedControls : public testing::Test {
protected:
    // write() takes the name by reference and changes it to the one the group really got, which is
    // what make() returns. What it returns itself is true for an error, hence the EXPECT_FALSE.
    static QString make()
    {
        KeyedArchiver archiver;
        archiver.encodeObjectForKey("{{10, 20}, {30, 40}}", "keyPluginElementsRect");
        QImage icon(20, 10, QImage::Format_ARGB32);
        icon.fill(Qt::red);
        QString name = "Grouped Control";
        EXPECT_FALSE(GroupedControl::write(archiver.finishEncoding(), icon, name));
        return name;
    }
    // Reads the disk anew at each call, so a test sees what was really written and not what an
    // item remembers.
    static QList<GroupedControl> all() { return GroupedControl::inFolder(GroupedControl::userFolder(), false); }
    static QVariantMap infoOf(const QString& path) { return readPropertyListFile(path + "/Info.plist").toMap(); }

private:
    // The folder has to be declared before the variable that uses its path. As members are
    // destroyed in reverse order, the environment is restored before the folder goes.
    const TemporaryFolder m_folder;
    const EnvironmentVariable m_dataHome {"XDG_DATA_HOME", m_folder.path()};
};

}  // namespace

TEST_F(GroupedControls, areNumberedAndOneThatIsDamagedDoesNotStopTheOthers)
{
    EXPECT_EQ(make().toStdString(), "Grouped Control");
    EXPECT_EQ(make().toStdString(), "Grouped Control 2");
    // A group's folder with nothing in it: it must be passed over without ending the search.
    ASSERT_TRUE(QDir(GroupedControl::userFolder()).mkpath("Damaged.mob"));
    const auto found = all();
    ASSERT_EQ(found.size(), 2);
    // The width is that of the archived rectangle {{10, 20}, {30, 40}}.
    EXPECT_EQ(found[0].creation["Width"], 30.F);
    EXPECT_EQ(found[0].icon.size(), QSize(20, 10));
    const auto infos = std::pair(infoOf(found[0].path), infoOf(found[1].path));
    EXPECT_NE(infos.first["CFBundleIdentifier"], infos.second["CFBundleIdentifier"]);

    // With the first one gone its name is free and is used again, though "Grouped Control 2" still
    // exists. The number is not a running count.
    ASSERT_TRUE(QDir(GroupedControl::userFolder() + "/Grouped Control.mob").removeRecursively());
    EXPECT_EQ(make().toStdString(), "Grouped Control");
}

TEST_F(GroupedControls, getTheNameThatIsTypedOrAFileNameCloseToIt)
{
    make();
    make();
    // One item goes through all cases in turn, so each rename starts from the name before. In
    // "../../Pads" the slashes and the leading dot become underscores.
    const struct {
        const char* typed;
        const char* fileName;
    } cases[] = {
        {"Pads", "Pads"},
        {"Pads", "Pads"},  // unchanged
        {"Low/High", "Low_High"},
        {"../../Pads", "_._.._Pads"},
        {"..", "_"},
        {".hidden", "_hidden"},
        {"Grouped Control", "Grouped Control 2"},  // taken
        {"  ", "Grouped Control 2"},               // no name
        {"Drums", "Drums"},
    };
    WsPaletteCollectionViewItem item(all()[0]);  // the second one
    for (const auto& [typed, fileName] : cases) {
        SCOPED_TRACE(typed);
        item.setDisplayName(typed);
        EXPECT_EQ(item.label().toStdString(), fileName);
        // Whatever was typed, the group must remain directly in the user's folder, and no second
        // copy may be left behind.
        EXPECT_EQ(QFileInfo(item.path()).path(), GroupedControl::userFolder());
        EXPECT_EQ(all().size(), 2);
        // The typed name is stored in the group's information only where the file name can't
        // express it: "Low/High" is shown as typed while the folder is "Low_High". After "Pads"
        // there must be no such entry.
        const bool isFileName = item.displayName() == item.label();
        EXPECT_EQ(infoOf(item.path()).contains("WsMetaObjectDisplayName"), !isFileName);
    }
    EXPECT_EQ(item.displayName(), "Drums");
}

// Each concert reads all of them as it opens.
TEST_F(GroupedControls, ofSomebodyElseFillNeitherTimeNorMemory)
{
    const auto folder = [](const QString& name) { return GroupedControl::userFolder() + '/' + name + ".mob/"; };
    const auto first = folder(make());
    // At one bit per pixel this takes 2 MiB, and next to nothing as a compressed file, but 64 MiB
    // once it is unpacked to 32 bits. The size of the file tells nothing about the cost.
    QImage icon(4096, 4096, QImage::Format_Mono);
    icon.fill(0);
    ASSERT_TRUE(icon.save(first + "Icon.tiff", "PNG"));
    KeyedArchiver archiver;
    archiver.encodeObjectForKey("{{10, 20}, {30, 40}}", "keyPluginElementsRect");
    archiver.encodeObjectForKey(QByteArray(60 << 20, 0), "filler");
    QFile large(first + "Object.mobData");
    // The file stays open while the groups are read through links to it, so it has to be flushed
    // first.
    ASSERT_TRUE(large.open(QIODevice::WriteOnly) && large.write(archiver.finishEncoding()) > 0 && large.flush());
    // The links make six large groups out of one pair of files, so little room on the disk can
    // still ask for a lot of memory.
    for (int i = 0; i < 5; ++i) {
        const auto next = folder(make());
        for (const auto* file : {"Icon.tiff", "Object.mobData"})
            ASSERT_TRUE(QFile::remove(next + file) && QFile::link(first + file, next + file));
    }
    QStringList damaged;
    make();
    const auto found = GroupedControl::inFolder(GroupedControl::userFolder(), false, &damaged);
    EXPECT_EQ(found.size(), 5) << "four large ones, and the last";
    // Seven groups in all: of the six large ones four are read and two are refused, and the small
    // one made last must still get through. Icons that are read come shrunk from 4096 to 512.
    EXPECT_EQ(damaged.size(), 2);
    EXPECT_EQ(std::ranges::count_if(found, [](const auto& group) { return group.icon.width() == 512; }), 4);
    EXPECT_EQ(found.last().icon.size(), QSize(20, 10));
}

TEST_F(GroupedControls, ofSomebodyElseDoNotTakeTheRoomOfTheUsersOwn)
{
    make();
    for (int i = 0; i < 4; ++i) {
        // The exclamation mark sorts before letters, so these would come ahead of the user's
        // group. Resizing makes a file of 64 MiB with hardly anything on the disk. What is refused
        // must not count against the room for the rest.
        const auto path = QString("%1/!%2.mob").arg(GroupedControl::userFolder()).arg(i);
        ASSERT_TRUE(QDir().mkdir(path));
        QFile hole(path + "/Object.mobData");
        ASSERT_TRUE(hole.open(QIODevice::WriteOnly) && hole.resize(64 << 20));
    }
    QStringList damaged;
    EXPECT_EQ(GroupedControl::inFolder(GroupedControl::userFolder(), false, &damaged).size(), 1);
    EXPECT_EQ(damaged.size(), 4);
}

// Each concert reads them when it opens, and whoever shares the folder can have filled it.
TEST_F(GroupedControls, areReadUpToANumber)
{
    make();
    for (int i = 0; i < 1100; ++i)
        QDir().mkdir(GroupedControl::userFolder() + '/' + QString::number(i) + ".mob");
    QStringList damaged;
    const auto found = GroupedControl::inFolder(GroupedControl::userFolder(), false, &damaged);
    // There are 1101 folders, and the empty ones count as damaged. Only the sum is certain, as the
    // order decides whether the real group is among the first 1000.
    EXPECT_EQ(found.size() + damaged.size(), 1000);
}

// A group that was copied from somebody else can have links to the user's files.
TEST_F(GroupedControls, leaveWhatTheirLinksLeadTo)
{
    make();
    WsPaletteCollectionViewItem item(all()[0]);
    const auto own = [](const QString& name) { return GroupedControl::userFolder() + "/own " + name; };
    const QStringList names {"Info.plist", "Icon.tiff"};
    QList<std::optional<QByteArray>> before;
    for (const auto& name : names) {
        // The real files move out of the group under another name and links take their place, so
        // writing through a link would change the moved files.
        ASSERT_TRUE(QFile::rename(item.path() + '/' + name, own(name)));
        ASSERT_TRUE(QFile::link(own(name), item.path() + '/' + name));
        before.append(contentsOfFile(own(name)));
    }
    QImage icon(48, 48, QImage::Format_ARGB32);
    icon.fill(Qt::blue);
    // The description goes to Info.plist and the picture to Icon.tiff, so both links are put to
    // the test. Each has to be replaced by a file of the group's own.
    item.setToolTip("For the left hand");
    item.setIcon(icon);
    for (int i = 0; i < names.size(); ++i) {
        EXPECT_TRUE(contentsOfFile(own(names[i])) == before[i]) << names[i].toStdString();
        EXPECT_FALSE(QFileInfo(item.path() + '/' + names[i]).isSymLink()) << names[i].toStdString();
    }
    EXPECT_EQ(all()[0].icon.pixelColor(24, 24), QColor(Qt::blue));
    EXPECT_EQ(all()[0].description, "For the left hand");
}

// Whoever shares the library can put one in the place of a group that the palette still shows.
TEST_F(GroupedControls, areDeletedWithoutWhatALinkInTheirPlaceLeadsTo)
{
    make();
    WsPaletteCollectionViewItem item(all()[0]);
    const auto music = GroupedControl::userFolder() + "/Music";
    ASSERT_TRUE(QFile::rename(item.path(), music) && QFile::link(music, item.path()));
    EXPECT_TRUE(item.deleteObject());
    EXPECT_TRUE(QFileInfo(music).isDir());
    // isSymLink() looks at the entry itself, so it would also notice a link that leads nowhere.
    EXPECT_FALSE(QFileInfo(item.path()).isSymLink());
}

// He can also put a folder there that only the user can read.
TEST_F(GroupedControls, leaveAnotherFolderThatHasGotTheirNameWhenTheyAreDeleted)
{
    make();
    WsPaletteCollectionViewItem item(all()[0]);
    const auto takes = GroupedControl::userFolder() + "/Takes";
    // The group moves aside, and a folder with other contents gets the very path that the item
    // remembers. The path alone must not be enough to delete it.
    ASSERT_TRUE(QDir().mkpath(takes + "/Solo") && QFile::rename(item.path(), takes + ".mob"));
    ASSERT_TRUE(QFile::rename(takes, item.path()));
    const AlertAnswer answer("OK");
    EXPECT_FALSE(item.deleteObject());
    EXPECT_TRUE(QFileInfo(item.path() + "/Solo").isDir());
}

// In a library that several users share, one can give the folder's name to a private one of another at any moment.
TEST_F(GroupedControls, areNotRenamedBehindTheLinkOfSomebodyElse)
{
    const TemporaryFolder folder;
    const auto shared = folder.path() / "Shared", home = folder.path() / "home", link = folder.path() / "link";
    for (const auto& place : {shared, home}) {
        QString name = "Knobs";
        ASSERT_FALSE(GroupedControl::write("copy", {}, name, QString::fromStdString(place)));
    }
    // The stranger can't enter this folder, but the user's own process can, so a rename that
    // follows the link would reach into it.
    std::filesystem::permissions(home, std::filesystem::perms(0700));
    std::filesystem::create_directory_symlink(home, link);
    if (!giveToStranger(link))
        GTEST_SKIP() << "needs the administrator";
    // While this object lives, the folder and the link keep changing places, so a path that was
    // just checked may lead elsewhere a moment later.
    const ItemExchange exchange(shared, link);
    for (int i = 0; i < 300; ++i) {
        for (const auto& [before, after] : {std::pair("Knobs", "Faders"), {"Faders", "Knobs"}}) {
            auto path = QString::fromStdString(shared) + '/' + before + ".mob";
            (void)GroupedControl::rename(path, after);
            ASSERT_TRUE(std::filesystem::exists(home / "Knobs.mob"));
        }
    }
}

// Its name was free when the user made the new one.
TEST_F(GroupedControls, replaceNoneThatSomebodyElseHasJustRenamed)
{
    const auto isMine = [](const std::filesystem::path& group) {
        return contentsOfFile(QString::fromStdString(group / "Object.mobData")) == "mine";
    };
    for (int i = 0; i < 100; ++i) {
        const TemporaryFolder folder;
        const auto free = folder.path() / "Faders.mob", other = folder.path() / "Knobs.mob";
        folder.write("Knobs.mob/Object.mobData", "mine");
        std::filesystem::create_symlink("nothing", free);
        {
            const ItemExchange exchange(free, other);
            while (!std::filesystem::is_directory(free)) {}  // until it has begun
            QString name = "Faders";
            (void)GroupedControl::write("copy", {}, name, QString::fromStdString(folder.path()));
        }
        QThreadPool::globalInstance()->waitForDone();  // deletes what was replaced
        // It may have got another name.
        ASSERT_TRUE(std::ranges::any_of(std::filesystem::directory_iterator(folder.path()), isMine)) << i;
    }
}

TEST_F(GroupedControls, keepWhatIsChangedButThoseOfTheProgramDoNotChange)
{
    make();
    // The picture is three times as wide as high, so within 48 by 48 it fills 48 by 16, from row
    // 16 to 31. Row 24 has its colour, still half transparent, and row 2 is in the empty margin.
    QImage large(300, 100, QImage::Format_Indexed8);
    const QColor glassy(0, 0, 255, 128);
    large.setColorTable({glassy.rgba()});
    large.fill(0);
    const auto icon = WsPaletteCollectionViewItem::checkAndResizeImage(large);
    WsPaletteCollectionViewItem item(all()[0]);
    item.setToolTip("For the left hand");
    item.setIcon(icon);
    EXPECT_EQ(all()[0].description, "For the left hand");
    EXPECT_EQ(all()[0].icon.size(), QSize(48, 48));
    EXPECT_EQ(all()[0].icon.pixelColor(24, 24), glassy);
    EXPECT_EQ(all()[0].icon.pixelColor(24, 2).alpha(), 0);
    // A true result means an error here, and the icon that was there before must survive it.
    EXPECT_TRUE(GroupedControl::setIcon(item.path(), QImage())) << "no file can be made of it";
    EXPECT_EQ(all()[0].icon.size(), QSize(48, 48));

    // The same folder is read as if it belonged to the program. Such an item ignores new names and
    // descriptions and refuses to be deleted, which is then checked on the disk.
    WsPaletteCollectionViewItem factory(GroupedControl::inFolder(GroupedControl::userFolder(), true)[0]);
    factory.setDisplayName("Mine");
    factory.setToolTip("Mine");
    EXPECT_FALSE(factory.deleteObject());
    EXPECT_EQ(all()[0].label(), "Grouped Control");
    EXPECT_EQ(all()[0].description, "For the left hand");
}
