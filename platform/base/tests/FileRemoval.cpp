/*
 * Files are removed through a callback that looks at the file first, and the callback itself
 * changes the folder in between, as somebody else could at that moment.
 */
#include "platform/base/FileRemoval.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>

#include "platform/testing/ContentsOf.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

// Somebody who shares the folder can exchange the two, and cannot delete the take himself.
TEST(FileRemoval, leavesAFileThatTakesThePlaceOfAnotherOneAtTheLastMoment)
{
    const TemporaryFolder folder;
    const auto loop = folder.path() / "loop.wav", take = folder.path() / "take.wav";
    fs::permissions(folder.path(), fs::perms(0777));
    const auto isLoop = [](const HeldPlace& item) { return contentsOf(item.path()) == "loop"; };
    for (const bool isExchanged : {true, false}) {
        folder.write("loop.wav", "loop");
        folder.write("take.wav", "take");
        int numLooks = 0;
        // The answer is worked out before the exchange. The first look therefore approves the
        // loop, while the name already leads to the take when remove goes on.
        const auto isIt = [&](const HeldPlace& item) {
            const bool result = isLoop(item);
            if (++numLooks == 1 && isExchanged)
                ::renameat2(AT_FDCWD, loop.c_str(), AT_FDCWD, take.c_str(), RENAME_EXCHANGE);
            return result;
        };
        EXPECT_EQ(FileRemoval(HeldFolder(folder.path())).remove("loop.wav", isIt), !isExchanged);
        // After the exchange, "take" stands under loop.wav and has to stay there. Without it,
        // loop.wav is gone and take.wav is untouched.
        EXPECT_EQ(contentsOf(isExchanged ? loop : take), "take");
        EXPECT_EQ(fs::exists(loop), isExchanged);
        // Counting the items also shows that no helper file or folder is left behind.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), isExchanged ? 2 : 1);
    }
}

// He also takes all names under which it could be put back.
TEST(FileRemoval, keepsAFileThatCannotBePutBack)
{
    const TemporaryFolder folder;
    fs::permissions(folder.path(), fs::perms(0777));
    folder.write("loop.wav", "take");
    int numLooks = 0;
    // The first look approves the file, so the removal begins. The second one takes the numbered
    // names and then refuses, which leaves the file without a place to return to.
    const auto isIt = [&](const HeldPlace&) {
        if (++numLooks == 1)
            return true;
        for (int number = 1; number <= 1000; ++number)
            folder.write(numbered("loop.wav", number), "loop");
        return false;
    };
    EXPECT_FALSE(FileRemoval(HeldFolder(folder.path())).remove("loop.wav", isIt));
    // The search goes by contents and into subfolders, because the test does not prescribe where
    // the file is kept, only that it still exists.
    EXPECT_TRUE(std::ranges::any_of(fs::recursive_directory_iterator(folder.path()),
        [](const auto& item) { return item.is_regular_file() && contentsOf(item.path()) == "take"; }));
}
