/*
 * Checks how a stored alias finds its file again after renaming, replacing, moving or deleting. An
 * alias is made from a path, can pass through a property list, and is resolved anew with each
 * question, so its answers follow the state of the disk. A second way resolves it against a base
 * file.
 */
#include "kxfiles/Source/FileAlias.h"

#include <gtest/gtest.h>

#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Log.h"
#include "platform/testing/ExpectedRefusal.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

TEST(FileAliases, aFileIsFoundAfterItGotAnotherName)
{
    const TemporaryFolder folder;
    const auto path = folder.write("a/Take.aif");
    const auto alias = FileAlias::initWithFilePath(path);
    ASSERT_TRUE(alias);
    plist::Dictionary top;
    alias->encodeWithCoder(top);
    const auto stored = FileAlias::initWithCoder(top);
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->filePath(), path);

    const auto renamed = (folder.path() / "a/New.aif").string();
    fs::rename(path, renamed);
    // The file itself is followed first and its old path comes second. So the renamed file wins
    // even over a new one with the old name, and the path counts once the renamed file is gone.
    EXPECT_EQ(stored->filePath(), renamed);
    folder.write("a/Take.aif");
    EXPECT_EQ(stored->filePath(), renamed) << "another file has its old name";
    fs::remove(renamed);
    EXPECT_EQ(stored->filePath(), path) << "as when a file is saved anew";
    fs::remove_all(folder.path() / "a");
    int32_t error = 0;
    EXPECT_EQ(stored->filePath(&error), std::nullopt);
    EXPECT_EQ(error, kFileNotFound);
}

TEST(FileAliases, filesThatMoveTogetherAreFoundFromTheirBase)
{
    const TemporaryFolder folder;
    const auto sample = folder.write("old/samples/C3.aif");
    const auto base = folder.write("old/piano.ovt");
    const auto alias = FileAlias::initWithFilePath(sample, &base);
    ASSERT_TRUE(alias);
    fs::copy(folder.path() / "old", folder.path() / "copy", fs::copy_options::recursive);
    // The way from the base, samples/C3.aif, is applied to the copied base, while the plain
    // question still leads to the original.
    EXPECT_EQ(alias->filePathRelativeToPath(folder.path() / "copy/piano.ovt"), folder.path() / "copy/samples/C3.aif");
    EXPECT_EQ(alias->filePath(), sample);

    int32_t error = 0;
    EXPECT_EQ(alias->filePathRelativeToPath(folder.path() / "missing", &error), std::nullopt);
    EXPECT_EQ(error, kFileNotFound);
}

TEST(FileAliases, whatIsNoAliasMakesNone)
{
    const ExpectedRefusal refusal("targetPath");
    const TemporaryFolder folder;
    int32_t error = 0;
    EXPECT_FALSE(FileAlias::initWithFilePath(folder.path() / "missing", nullptr, &error));
    EXPECT_EQ(error, kFileNotFound);
    LogCapture log;
    EXPECT_FALSE(FileAlias::initWithFilePath(""));
    EXPECT_EQ(log.take(), "Invalid parameter not satisfying: targetPath\n");

    EXPECT_FALSE(FileAlias::initWithCoder(plist::Dictionary()));
    EXPECT_FALSE(FileAlias::initWithCoder({}));
    // Any bytes can be wrapped in an alias; that they mean nothing shows when it is resolved.
    EXPECT_EQ(FileAlias({ 1, 2, 3 }).filePath(), std::nullopt);
}
