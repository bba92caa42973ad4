/*
 * A small tree with a link back to its top is searched with different limits, and its top folder
 * is listed with and without hidden items.
 */
#include "platform/base/FilesBelow.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/testing/TemporaryFolder.h"

// Others may have filled a shared folder with them.
TEST(FilesBelow, areFoundInAllFoldersButNoMoreThanWanted)
{
    const TemporaryFolder folder;
    for (const char* file : {"a.pst", "b.txt", "In/c.pst", "In/Deep/d.pst"})
        folder.write(file, "");
    // If this link were followed, the same files would be found again and again below In/Back.
    std::filesystem::create_directory_symlink(folder.path(), folder.path() / "In/Back");
    const auto count = [&](const FilesWanted& wanted) { return filesBelow(folder.path(), wanted).size(); };
    EXPECT_EQ(count({}), 4U);
    EXPECT_EQ(count({.extension = ".pst"}), 3U);
    EXPECT_EQ(count({.extension = ".pst", .mostFiles = 2}), 2U);
    // The limit counts what is looked at, and the order of a folder is not fixed, so fewer than
    // two files may be among the first two items.
    EXPECT_LE(count({.mostItems = 2}), 2U);
    EXPECT_EQ(filesBelow(folder.path() / "gone").size(), 0U);

    folder.write(".hidden");
    // a.pst, b.txt, In and .hidden are the four; what lies inside In does not count here.
    EXPECT_EQ(itemsIn(folder.path(), 10).size(), 4U);
    EXPECT_EQ(itemsIn(folder.path(), 2).size(), 2U);
    EXPECT_EQ(visibleItemsIn(folder.path()).size(), 3U);
    EXPECT_EQ(visibleItemsIn(folder.path() / "gone").size(), 0U);
}
