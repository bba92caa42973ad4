/*
 * Tests reading a whole file into memory. readFile gives the contents or nothing, and the reason
 * in an error code if one is passed. It has to refuse what is no ordinary file, what is larger
 * than the limit, and what a stranger's link leads to unless the stranger could read it himself.
 * The last tests put leases on files and change how the whole process handles SIGIO, the signal by
 * which the system asks for a lease back.
 */
#include "platform/base/ReadFile.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(ReadFile, readsWholeFilesAndNothingElse)
{
    const TemporaryFolder folder;
    const std::string text(40'000, 'x');
    const auto whole = readFile(folder.write("text", text));
    ASSERT_TRUE(whole);
    EXPECT_EQ(std::string(whole->begin(), whole->end()), text);
    // An empty file gives an empty vector, which callers can tell from a failure.
    EXPECT_EQ(readFile(folder.write("empty", "")), std::vector<uint8_t>());

    const auto pipe = folder.path() / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_FALSE(readFile(pipe)) << "it would wait for a writer";
    EXPECT_FALSE(readFile("/dev/zero")) << "it would never end";
    EXPECT_FALSE(readFile(folder.path()));
    EXPECT_FALSE(readFile(folder.path() / "none"));

    std::error_code error;
    // The limit itself is still allowed: 40,000 bytes pass with a limit of 40,000. With 39,999 the
    // file is refused, not cut short.
    EXPECT_TRUE(readFile(folder.path() / "text", text.size(), &error));
    EXPECT_FALSE(error);
    EXPECT_FALSE(readFile(folder.path() / "text", text.size() - 1, &error));
    EXPECT_EQ(error, std::errc::file_too_large);
    EXPECT_FALSE(readFile("", 1, &error));
    EXPECT_EQ(error, std::errc::no_such_file_or_directory);
}

// Somebody else's link could have this user show him a private file, or save it where he can read it.
TEST(ReadFile, followsLinksOfSomebodyElseOnlyToWhatHeCouldRead)
{
    namespace fs = std::filesystem;
    const TemporaryFolder folder;
    // Others may pass through the folder to a name they know but can't list it, so the modes of
    // the files below decide.
    fs::permissions(folder.path(), fs::perms(0711));
    fs::permissions(folder.write("home/private", "secret"), fs::perms(0600));
    fs::permissions(folder.write("home/open", "known"), fs::perms(0644));
    const auto link = folder.path() / "link";
    // Also false if the link could not be given away. That is why the readable file is tried first
    // and the test skipped if it fails: the refusals below would prove nothing.
    const auto isRead = [&](const char* target, const char* file) {
        fs::remove(link);
        fs::create_symlink(folder.path() / target, link);
        return giveToStranger(link) && readFile(file ? link / file : link);
    };
    if (!isRead("home/open", nullptr))
        GTEST_SKIP() << "only the administrator can make links for others";
    EXPECT_FALSE(isRead("home/private", nullptr));
    EXPECT_TRUE(isRead("home", "open"));
    // The link itself leads to a folder. What counts is the file that is reached through it in the
    // end.
    EXPECT_FALSE(isRead("home", "private"));
    fs::remove(link);
    fs::create_symlink(folder.path() / "home/private", link);
    EXPECT_TRUE(readFile(link)) << "it is the user's own";
}

// File servers hold a lease on a file while somebody uses it elsewhere. Anybody can on his own files.
TEST(ReadFile, waitsForAFileInUseOnlyAsLongAsAServerNeeds)
{
    const TemporaryFolder folder;
    const auto path = folder.write("song", "la la");
    // A signal handler can't capture anything, so it needs the descriptor in a static variable.
    static int leased = -1;
    const Descriptor holder(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    leased = holder.get();
    const auto takeLease = [] { return ::fcntl(leased, F_SETLEASE, F_WRLCK) == 0; };
    // Opening the file makes the system send SIGIO to the holder. The handler gives the lease back
    // at once, so the read goes on and succeeds.
    const auto before = std::signal(SIGIO, [](int) { ::fcntl(leased, F_SETLEASE, F_UNLCK); });
    if (!takeLease())
        GTEST_SKIP() << "this disk has no leases";
    EXPECT_TRUE(readFile(path));

    // With the signal ignored, nobody gives the lease back, and the read has to stop waiting by
    // itself.
    std::signal(SIGIO, SIG_IGN);
    std::error_code error;
    ASSERT_TRUE(takeLease());
    EXPECT_FALSE(readFile(path, 100, &error)) << "the system has waited until it took the lease away";
    EXPECT_EQ(error, std::errc::device_or_resource_busy);
    std::signal(SIGIO, before);
}

// Somebody else could hold up the program for hours, as he can have any number of files.
TEST(ReadFile, waitsForManyFilesInUseNoLongerThanForAFew)
{
    constexpr int numFiles = 500;
    const TemporaryFolder folder;
    // The descriptors have to stay open, since closing one would end its lease.
    std::vector<Descriptor> holders;
    const auto before = std::signal(SIGIO, SIG_IGN);
    for (int i = 0; i < numFiles; ++i) {
        const auto path = folder.write(std::to_string(i), "la la");
        holders.emplace_back(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
        if (::fcntl(holders.back().get(), F_SETLEASE, F_WRLCK) != 0)
            GTEST_SKIP() << "this disk has no leases";
    }
    // The clock starts once the leases are held, so that making the files does not count.
    const auto start = microsecondsNow();
    // Each file is read by a call of its own. To stay below the limit, the waiting has to be
    // bounded across calls and not just within one.
    for (int i = 0; i < numFiles; ++i)
        EXPECT_FALSE(readFile(folder.path() / std::to_string(i)));
    constexpr uint64_t most = 7'000'000;  // 20 ms for each are ten seconds
    EXPECT_LT(microsecondsNow() - start, most);
    std::signal(SIGIO, before);
}

}  // namespace
