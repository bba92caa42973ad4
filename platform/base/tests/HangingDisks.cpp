/*
 * Asks for files on disks that do not answer, and measures what this costs in threads and in time.
 * The first test passes many folders at once while a second thread counts the threads of the
 * process. The other one lets a mounted server stop answering, asks for files on it in several
 * ways, and expects them back when it answers again.
 */
#include "platform/base/HangingDisks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/testing/HangingServer.h"

namespace fs = std::filesystem;

// As a damaged or malicious concert can name them. Each thread takes memory, and the system has only so many.
TEST(HangingDisks, areLookedForInManyFoldersWithFewThreads)
{
    std::vector<fs::path> folders;
    for (int i = 0; i < 20'000; ++i)
        folders.emplace_back("/nowhere/" + std::to_string(i));
    std::atomic<bool> ends = false;
    std::ptrdiff_t most = 0;
    // /proc/self/task has one entry for each thread of the process. Only this thread writes the
    // highest count, and it is read after the join.
    std::thread counter([&] {
        while (!ends)
            most = std::max(most, std::distance(fs::directory_iterator("/proc/self/task"), fs::directory_iterator()));
    });
    EXPECT_TRUE(filesThatHang(folders, diskStart).empty());
    ends = true;
    counter.join();
    EXPECT_LT(most, 200);
}

TEST(HangingDisks, holdUpTheProgramOnlyOnceForAllTheirFolders)
{
    constexpr int numFolders = 40;
    const TemporaryFolder folder;
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    const auto song = [&](int number) { return fs::path(server.path) / std::to_string(number) / "song.wav"; };
    for (int i = 0; i < numFolders; ++i)
        folder.write("real/" + std::to_string(i) + "/song.wav");
    // These two links lead to the server from a local folder, so the beginning of a path does not
    // tell which disk has to answer.
    fs::create_directory_symlink(server.path, folder.path() / "link");
    fs::create_symlink(song(0), folder.path() / "linked.wav");
    folder.write("local/song.wav");
    server.hang();
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < numFolders; ++i) {
        EXPECT_FALSE(isThere(song(i)));
        EXPECT_FALSE(isThere(folder.path() / "link" / std::to_string(i) / "song.wav"));
    }
    EXPECT_FALSE(isThere(server.path));
    EXPECT_FALSE(isThere(folder.path() / "linked.wav"));
    // Eighty questions in the loop and two after it: if each waited for itself, this would take 82
    // timeouts instead of fewer than five.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5 * diskTimeout);
    // A file on a disk that answers must still be found while the server hangs.
    EXPECT_TRUE(isThere(folder.path() / "local/song.wav"));
    server.answer();
    // The server may not be noticed at once when it is back, so each file gets some time to
    // reappear.
    for (int i = 0; i < numFolders; ++i)
        EXPECT_TRUE(eventually([&] { return isThere(song(i)); })) << i;
}
