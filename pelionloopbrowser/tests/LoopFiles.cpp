/*
 * Exercises the file helpers of the loop library on real folders and links: making aliases with
 * free names, resolving and removing them, creating directories with given permissions, and
 * comparing paths. Each LoopFiles test starts in a temporary folder of its own, with a Drums
 * folder that holds one file and an empty library folder, and reaches both through path(). The
 * tests of containment and volumes need no fixture and take fixed paths.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "pelionloopbrowser/Library/LoopFiles.h"
#include "platform/base/HeldFolder.h"
#include "platform/testing/ItemExchange.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

struct LoopFiles : testing::Test {
    LoopFiles()
    {
        folder.write("Drums/beat.wav");
        fs::create_directory(folder.path() / "library");
    }

    QString path(const char* name) const { return QString::fromStdString((folder.path() / name).string()); }

    const TemporaryFolder folder;
};

TEST_F(LoopFiles, GiveAnAliasANameThatIsFree)
{
    folder.write("library/Drums/other.wav");
    // The library already holds a real folder named Drums, so the first alias gets the suffix 2
    // and the next one 3. The trailing slash must not change the name.
    EXPECT_EQ(DfCreateFolderAlias(path("Drums/"), path("library")), path("library/Drums 2"));
    EXPECT_EQ(DfCreateFolderAlias(path("Drums"), path("library")), path("library/Drums 3"));
    EXPECT_EQ(DfResolveAliasPath(path("library/Drums 3")), path("Drums"));
    EXPECT_TRUE(DfIsAliasFile(path("library/Drums 3")));
    EXPECT_FALSE(DfIsAliasFile(path("library/Drums")));
    // A name with %1 would be garbled if it were put together with QString::arg. The first alias
    // takes the plain name, the second gets the suffix.
    folder.write("50%1/beat.wav");
    DfCreateFolderAlias(path("50%1"), path("library"));
    EXPECT_EQ(DfCreateFolderAlias(path("50%1"), path("library")), path("library/50%1 2"));
    EXPECT_EQ(DfCreateFolderAlias(path("Gone"), path("library")), "");
    EXPECT_EQ(DfCreateFolderAlias(path("Drums"), path("Drums/beat.wav")), "");
}

TEST_F(LoopFiles, StayWhenTheirAliasIsRemoved)
{
    DfCreateFolderAlias(path("Drums"), path("library"));
    EXPECT_TRUE(removeFromLibrary(path("library/Drums/"))) << "the slash does not make it the folder itself";
    // symlink_status looks at the link itself; following it could not tell a dangling link from
    // none.
    EXPECT_FALSE(fs::exists(fs::symlink_status(folder.path() / "library/Drums")));
    EXPECT_TRUE(fs::exists(folder.path() / "Drums/beat.wav"));

    const auto alias = DfCreateFolderAlias(path("Drums"), path("library"));
    // Without its target an alias resolves to nothing and no longer counts as one, yet it can
    // still be removed.
    fs::remove_all(folder.path() / "Drums");
    EXPECT_EQ(DfResolveAliasPath(alias), "");
    EXPECT_FALSE(DfIsAliasFile(alias));
    EXPECT_TRUE(removeFromLibrary(alias));
}

TEST_F(LoopFiles, LeaveAClosedFolderClosedThatGetsTheNameOfANewOne)
{
    folder.write("diary/today.txt", "secret");
    const HeldFolder all(folder.path());
    const auto diary = all.folder("diary");
    fs::permissions(diary.path(), fs::perms::owner_all);
    const ItemExchange mate(folder.path() / "loops", folder.path() / "diary");
    for (int i = 0; i < 1000; ++i) {
        DfCreateDirectoriesRecursively(path("loops"), 0777);
        // owner_all is 0700. The 0777 asked for the new folder would show here if it had reached
        // the diary.
        ASSERT_EQ(fs::status(diary.path()).permissions(), fs::perms::owner_all) << i;
        // Either name may stand for the held diary now, so isSameAs decides which folder is the
        // new one to remove. If only the name loops is left, the diary gets its own name back for
        // the next round.
        while (all.has("loops") && all.has("diary"))
            all.removeEmpty(all.folder("loops").isSameAs(diary) ? "diary" : "loops");
        if (all.has("loops"))
            ASSERT_FALSE(all.moveTo(all, "loops", "diary"));
    }
}

TEST_F(LoopFiles, GetFoldersWithTheGivenPermissions)
{
    EXPECT_TRUE(DfCreateDirectoriesRecursively(path("a/b/c"), 0770));
    EXPECT_EQ(fs::status(folder.path() / "a/b").permissions(), fs::perms(0770));
    // The folder exists, so the call returns false and 0770 stays.
    EXPECT_FALSE(DfCreateDirectoriesRecursively(path("a/b"), 0700));
    EXPECT_EQ(fs::status(folder.path() / "a/b").permissions(), fs::perms(0770));
}

TEST(LoopFolders, HoldWhatLiesInThemByComponents)
{
    EXPECT_TRUE(isPathInFolder("/loops/a/b", "/loops/a/"));
    EXPECT_TRUE(isPathInFolder("/loops", "/loops"));
    EXPECT_TRUE(isPathInFolder("/loops", "/"));
    // The text begins with "/loops", but the first component is another one.
    EXPECT_FALSE(isPathInFolder("/loops of mine/a", "/loops"));
    EXPECT_FALSE(isPathInFolder("/loops/../a", "/loops"));
}

TEST(Volumes, AreKnownByWhatLiesOnThem)
{
    EXPECT_FALSE(DfVolumeRootPathForPath("/").isEmpty());
    EXPECT_GT(DfFreeBytesOnVolumeOfPath("/tmp"), 0u);
    EXPECT_EQ(DfFreeBytesOnVolumeOfPath("/nowhere/at all"), 0u);
    EXPECT_EQ(DfVolumeRootPathForPath("/nowhere/at all"), "");
}

}  // namespace
