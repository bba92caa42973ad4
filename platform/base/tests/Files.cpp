#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/base/Clock.h"
#include "platform/base/FileBeginning.h"
#include "platform/base/Folders.h"
#include "platform/base/ReplaceFile.h"
#include "platform/testing/ContentsOf.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

size_t filesIn(const fs::path& folder)
{
    return static_cast<size_t>(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
}

unsigned modeOf(const fs::path& path)
{
    struct stat status {};
    ::stat(path.c_str(), &status);
    return status.st_mode & 0777;
}

TEST(FileBeginning, IsTheSameAgainAfterAFailedRead)
{
    const TemporaryFolder folder;
    const auto path = folder.write("sound", "header and samples");
    const int file = ::open(path.c_str(), O_RDONLY), unreadable = ::open(path.c_str(), O_WRONLY);
    const int readable = ::dup(file);
    FileBeginning beginning(file);
    ::dup2(unreadable, file);
    fs::create_hard_link(path, folder.path() / "link");  // as a save does
    EXPECT_FALSE(beginning.isSame());
    ::dup2(readable, file);
    EXPECT_TRUE(beginning.isSame());
    std::ofstream(path) << "another header, and samples";
    EXPECT_FALSE(beginning.isSame());
    for (const int descriptor : {file, unreadable, readable})
        ::close(descriptor);
}

TEST(ReplaceFile, KeepsPermissionsAndGivesNewFilesTheUsualOnes)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "settings";
    const auto mask = umask(027);
    EXPECT_FALSE(replaceFile(path, "first"));
    umask(mask);
    EXPECT_EQ(modeOf(path), 0640U);

    ::chmod(path.c_str(), 0604);
    EXPECT_FALSE(replaceFile(path, "second"));
    EXPECT_EQ(modeOf(path), 0604U);
    EXPECT_EQ(contentsOf(path), "second");
    EXPECT_EQ(filesIn(folder.path()), 1U);
}

TEST(ReplaceFile, FollowsLinksToTheFileThatTheyNameEvenBeforeItExists)
{
    const TemporaryFolder folder;
    fs::create_directory(folder.path() / "far");
    fs::create_symlink("far/link", folder.path() / "link");
    fs::create_symlink("file", folder.path() / "far/link");
    for (const auto* text : {"first", "second"}) {
        EXPECT_FALSE(replaceFile(folder.path() / "link", text));
        EXPECT_TRUE(fs::is_symlink(folder.path() / "link"));
        EXPECT_TRUE(fs::is_symlink(folder.path() / "far/link"));
        EXPECT_EQ(contentsOf(folder.path() / "far/file"), text);
    }
    fs::create_symlink("round", folder.path() / "round");
    EXPECT_TRUE(replaceFile(folder.path() / "round", "text"));
}

TEST(ReplaceFile, ReportsFailureAndChangesNothing)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "concert";
    EXPECT_FALSE(replaceFile(path, "old"));
    EXPECT_TRUE(replaceFile(folder.path(), "text")) << "a folder";
    EXPECT_TRUE(replaceFile("/dev/null", "text")) << "no file";
    EXPECT_EQ(replaceFile(folder.path() / "none/file", "text"), std::errc::no_such_file_or_directory);

    // A full disk.
    rlimit before {};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small {1000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const auto handler = ::signal(SIGXFSZ, SIG_IGN);
    EXPECT_EQ(replaceFile(path, std::string(2000, 'x')), std::errc::file_too_large);
    setrlimit(RLIMIT_FSIZE, &before);
    ::signal(SIGXFSZ, handler);

    if (geteuid() != 0) {
        ::chmod(path.c_str(), 0444);
        EXPECT_EQ(replaceFile(path, "new"), std::errc::permission_denied);
    }
    EXPECT_EQ(contentsOf(path), "old");
    EXPECT_EQ(filesIn(folder.path()), 1U);
}

// Somebody who shares the folder can exchange the new file for another one of the user, and fill the disk.
TEST(ReplaceFile, DeletesNoOtherFileWhenItFails)
{
    for (const int mode : {0700, 0777}) {
        const TemporaryFolder folder;
        const fs::path diary = folder.write("diary.txt", "Dear diary");
        fs::permissions(folder.path(), fs::perms(mode));
        const auto error = replaceFileByWriting(folder.path() / "song", [&](int file) {
            const auto fresh = fs::read_symlink("/proc/self/fd/" + std::to_string(file));
            EXPECT_EQ(::renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, diary.c_str(), RENAME_EXCHANGE), 0);
            return std::make_error_code(std::errc::no_space_on_device);
        });
        EXPECT_EQ(error, std::errc::no_space_on_device);
        EXPECT_TRUE(std::ranges::any_of(fs::directory_iterator(folder.path()),
            [](const auto& item) { return contentsOf(item.path()) == "Dear diary"; }));
    }
}

TEST(ReplaceFile, LeavesAWholeFileWhenTheProgramIsKilled)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "concert";
    constexpr size_t size = 1'000'000;
    ASSERT_FALSE(replaceFile(path, std::string(size, 'a')));
    for (int round = 0; round < 20; ++round) {
        const auto child = fork();
        if (child == 0) {
            for (char letter = 'a';; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1))
                (void)replaceFile(path, std::string(size, letter));
        }
        sleepMicroseconds(5'000 + 1'000 * static_cast<uint64_t>(round));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        const auto now = contentsOf(path);
        ASSERT_EQ(now, std::string(size, now.at(0)));
    }
}

TEST(Folders, FollowTheDesktopsVariables)
{
    const struct {
        const char* userData;
        const char* machineData;
        const char* user;
        const char* machine;
    } cases[] = {
        {"", "", "/home/player/.local/share", "/usr/local/share"},
        {"/data", "/opt/share:/usr/share", "/data", "/opt/share"},
        {"relative", "relative:/opt/share", "/home/player/.local/share", "/opt/share"},
        {"", "/var/lib/packages/share:/usr/local/share/:/usr/share", "/home/player/.local/share", "/usr/local/share"},
    };
    const EnvironmentVariable home("HOME", "/home/player");
    const EnvironmentVariable userData("XDG_DATA_HOME", "");
    const EnvironmentVariable machineData("XDG_DATA_DIRS", "");
    for (const auto& example : cases) {
        setenv("XDG_DATA_HOME", example.userData, 1);
        setenv("XDG_DATA_DIRS", example.machineData, 1);
        EXPECT_EQ(applicationSupportFolder(Domain::User), example.user);
        EXPECT_EQ(applicationSupportFolder(Domain::Machine), example.machine);
    }

    const auto user = std::to_string(getuid());
    EXPECT_TRUE(isInTrash("/home/player/.local/share/Trash/files/My.concert"));
    EXPECT_TRUE(isInTrash("/media/stick/.Trash-" + user + "/files/My.concert"));
    EXPECT_TRUE(isInTrash("/media/disk/.Trash/" + user + "/files/Folder/My.concert"));
    EXPECT_FALSE(isInTrash("/home/player/.local/share/Trash/files/../../My.concert"));
    EXPECT_FALSE(isInTrash("/home/player/Trash/files/My.concert"));

    EXPECT_TRUE(isOfInstallation("/opt/corvina/share/corvina/Sampler/Piano.ovt"));
    EXPECT_FALSE(isOfInstallation("/home/player/.local/share/Corvina/Sampler/Piano.ovt"));
}

}  // namespace
