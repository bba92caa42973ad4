/*
 * Checks how the loop browser adds, removes and switches off folders of loops. They go in and out
 * through static methods of LoopBrowserController, and the result is read from the entries of the
 * user's loop library folder, where an added folder shows up under its own name while its files
 * stay where they are. An observer counts the change notifications, which also shows when a call
 * had no effect.
 */
#include <gtest/gtest.h>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/Library/LoopFiles.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "pelionloopbrowser/tests/LoopLibrary.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

struct FoldersOfLoops : testing::Test {
    QStringList names() const
    {
        // System makes QDir list dangling links too, so an added folder whose target is gone is
        // still seen.
        return QDir(LBPreferences::sharedPreferences().userLoopLibraryFolder())
            .entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot);
    }

    LoopLibrary library;
    const QString mine = library.home.user() + "/My Loops";
    int changes = 0;
    // Declared after the counter that its callback writes to, and so destroyed before it.
    const Observation observation = NotificationCenter::defaultCenter().addObserver(
        loopbrowser::loopLibraryChanged, [this](const auto&) { ++changes; });
};

TEST_F(FoldersOfLoops, AreAddedWhereTheyLie)
{
    const auto file = OwnHome::write(mine + "/beat.wav");
    LoopBrowserController::addIndexDirectory(mine);
    EXPECT_EQ(names(), QStringList("My Loops"));
    EXPECT_EQ(changes, 1);
    LoopBrowserController::deleteIndexDirectory(mine);
    EXPECT_EQ(names(), QStringList());
    EXPECT_TRUE(QFile::exists(file));

    // A file, a missing folder and an empty path are all refused without a notification: the count
    // stays at 2, one for the adding and one for the deleting above.
    for (const QString& path : {file, mine + "/none", QString()})
        LoopBrowserController::addIndexDirectory(path);
    EXPECT_EQ(changes, 2);
}

TEST_F(FoldersOfLoops, AreDeletedOnlyWithinTheLibrary)
{
    const auto elsewhere = OwnHome::write(mine + "/beat.wav");
    LoopBrowserController::deleteIndexDirectory(mine);
    EXPECT_TRUE(QFile::exists(elsewhere)) << "it was never added";

    const auto folder = LBPreferences::sharedPreferences().userLoopLibraryFolder();
    OwnHome::write(folder + "/Copied/beat.wav");
    LoopBrowserController::deleteIndexDirectory(folder + "/Copied");
    EXPECT_EQ(names(), QStringList());
    // The library folder itself must not be deleted through this call, though folders in it are.
    LoopBrowserController::deleteIndexDirectory(folder);
    EXPECT_TRUE(QDir(folder).exists());
}

TEST_F(FoldersOfLoops, AreForgottenWhenTheirDiskIsGone)
{
    OwnHome::write(mine + "/beat.wav");
    LoopBrowserController::addIndexDirectory(mine);
    QDir(mine).removeRecursively();
    // A path that was never added leaves the dangling entry alone; only the path that the entry
    // led to removes it.
    LoopBrowserController::deleteIndexDirectory(library.home.user() + "/other");
    EXPECT_EQ(names(), QStringList("My Loops"));
    LoopBrowserController::deleteIndexDirectory(mine);
    EXPECT_EQ(names(), QStringList());
}

TEST_F(FoldersOfLoops, AreSwitchedOff)
{
    library.add("Funk Beat 01.wav", {"Drums"});
    LoopBrowserController::setIndexDirectoryEnabled(library.root(), false);
    const auto folders = LoopBrowserController::indexFilesDictionaries();
    ASSERT_EQ(folders.size(), 1u);
    EXPECT_EQ(folders[0].path, library.root());
    EXPECT_FALSE(folders[0].isEnabled);
    // An empty path switches nothing on.
    LoopBrowserController::setIndexDirectoryEnabled({}, true);
    EXPECT_FALSE(LoopBrowserController::indexFilesDictionaries()[0].isEnabled);
}

}  // namespace
