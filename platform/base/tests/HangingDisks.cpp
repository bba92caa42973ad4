#include "platform/base/HangingDisks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <string>
#include <thread>

namespace fs = std::filesystem;

// As a damaged or malicious concert can name them. Each thread takes memory, and the system has only so many.
TEST(HangingDisks, areLookedForInManyFoldersWithFewThreads)
{
    std::vector<fs::path> folders;
    for (int i = 0; i < 20'000; ++i)
        folders.emplace_back("/nowhere/" + std::to_string(i));
    std::atomic<bool> ends = false;
    std::ptrdiff_t most = 0;
    std::thread counter([&] {
        while (!ends)
            most = std::max(most, std::distance(fs::directory_iterator("/proc/self/task"), fs::directory_iterator()));
    });
    EXPECT_TRUE(filesThatHang(folders, diskStart).empty());
    ends = true;
    counter.join();
    EXPECT_LT(most, 200);
}
