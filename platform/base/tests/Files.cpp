/*
 * Files are saved in temporary folders, and the tests then look at contents, permissions, links
 * and the number of items around them. A save returns an error code, so EXPECT_FALSE stands for
 * success and EXPECT_TRUE for some error. replaceFileByWriting and the callback for replaced files
 * let a test act in the middle of a save. Two more groups check whether an open file still begins
 * as before, and which folders follow from the environment variables.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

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

// Counts the direct members, hidden ones and folders included, so that a forgotten temporary file
// shows up as one too many.
size_t filesIn(const fs::path& folder)
{
    return static_cast<size_t>(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
}

// Follows links, and gives 0 if there is no such item, since the structure starts out zeroed. The
// mask leaves the nine permission bits.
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
    // The second descriptor is open for writing only. Put in the place of the first one, it makes
    // each read fail although the file itself is in order.
    const int file = ::open(path.c_str(), O_RDONLY), unreadable = ::open(path.c_str(), O_WRONLY);
    // Keeps the readable open file alive while dup2 gives its number to the other one.
    const int readable = ::dup(file);
    FileBeginning beginning(file);
    ::dup2(unreadable, file);
    // Another link changes the link count and the status time of the file, but not its contents.
    fs::create_hard_link(path, folder.path() / "link");  // as a save does
    EXPECT_FALSE(beginning.isSame());
    ::dup2(readable, file);
    // The failed read must not be remembered as a change: the same object has to answer correctly
    // once reading works again.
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
    // New files usually get 0666 without the bits of the mask: 0666 less 027 is 0640. The mask
    // belongs to the whole process, so it is put back at once.
    const auto mask = umask(027);
    EXPECT_FALSE(replaceFile(path, "first"));
    umask(mask);
    EXPECT_EQ(modeOf(path), 0640U);

    ::chmod(path.c_str(), 0604);
    EXPECT_FALSE(replaceFile(path, "second"));
    // 0604 is a mode that this mask does not give to a new file, so it can only come from the
    // replaced one.
    EXPECT_EQ(modeOf(path), 0604U);
    EXPECT_EQ(contentsOf(path), "second");
    EXPECT_EQ(filesIn(folder.path()), 1U);
}

TEST(ReplaceFile, FollowsLinksToTheFileThatTheyNameEvenBeforeItExists)
{
    const TemporaryFolder folder;
    fs::create_directory(folder.path() / "far");
    // A chain of two relative links. The second one is resolved from its own folder, so "file"
    // means far/file and not a file beside the first link.
    fs::create_symlink("far/link", folder.path() / "link");
    fs::create_symlink("file", folder.path() / "far/link");
    // In the first round far/file does not exist yet and has to be created through the links; in
    // the second it is replaced.
    for (const auto* text : {"first", "second"}) {
        EXPECT_FALSE(replaceFile(folder.path() / "link", text));
        EXPECT_TRUE(fs::is_symlink(folder.path() / "link"));
        EXPECT_TRUE(fs::is_symlink(folder.path() / "far/link"));
        EXPECT_EQ(contentsOf(folder.path() / "far/file"), text);
    }
    // A link to itself has no end, so the save must report an error instead of following it
    // forever.
    fs::create_symlink("round", folder.path() / "round");
    EXPECT_TRUE(replaceFile(folder.path() / "round", "text"));
}

// Settings from a stranger's archive can be links, which are the user's own once he has unpacked them.
TEST(ReplaceFile, FollowsNoLinkToAnotherKindOfFile)
{
    const TemporaryFolder folder;
    const fs::path diary = folder.write("diary.txt", "secret"), profile = folder.path() / ".profile";
    const auto setting = folder.path() / "Strings.pst";
    // The diary exists and the profile does not. Both have another extension than the .pst link,
    // so the link itself gives way to a normal file.
    for (const auto& target : {diary, profile}) {
        fs::remove(setting);
        fs::create_symlink(target, setting);
        EXPECT_FALSE(replaceFile(setting, "loud"));
        EXPECT_TRUE(!fs::is_symlink(setting) && contentsOf(setting) == "loud");
    }
    EXPECT_EQ(contentsOf(diary), "secret");
    EXPECT_FALSE(fs::exists(profile));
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
    // Only the soft limit is lowered, to 1000 bytes. The hard one stays, or a normal user could
    // not raise the limit again afterwards.
    const rlimit small {1000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // Writing beyond the limit sends SIGXFSZ, which ends the program by default. When it is
    // ignored, the write fails with EFBIG instead.
    const auto handler = ::signal(SIGXFSZ, SIG_IGN);
    EXPECT_EQ(replaceFile(path, std::string(2000, 'x')), std::errc::file_too_large);
    setrlimit(RLIMIT_FSIZE, &before);
    ::signal(SIGXFSZ, handler);

    // Root may write to files whatever their mode is, so the refusal can be seen only as a normal
    // user.
    if (geteuid() != 0) {
        ::chmod(path.c_str(), 0444);
        EXPECT_EQ(replaceFile(path, "new"), std::errc::permission_denied);
    }
    EXPECT_EQ(contentsOf(path), "old");
    // None of the failed saves may leave a half written file beside the old one.
    EXPECT_EQ(filesIn(folder.path()), 1U);
}

// Somebody who shares the folder can give the file's name to another one of the user, as soon as the new one is
// written.
TEST(ReplaceFile, ReplacesNoOtherFileThatHasTheNameByThen)
{
    // Without an old file, the diary is moved to the free name. Otherwise the two change places,
    // so that an item exists under the name at each moment.
    for (const bool isNew : {false, true}) {
        const TemporaryFolder folder;
        const auto song = folder.path() / "song";
        const fs::path diary = folder.write("diary.txt", "Dear diary");
        if (!isNew)
            folder.write("song", "old");
        fs::permissions(folder.path(), fs::perms(0777));
        const auto error = replaceFileByWriting(song, [&](int file) {
            // The link in /proc tells where the new file is being written. Its folder has to be
            // closed to others, even though the one around it is open to all.
            const auto fresh = fs::read_symlink("/proc/self/fd/" + std::to_string(file));
            EXPECT_EQ(fs::status(fresh.parent_path()).permissions(), fs::perms(0700)) << "he can exchange the new one";
            EXPECT_EQ(::renameat2(AT_FDCWD, diary.c_str(), AT_FDCWD, song.c_str(), isNew ? 0 : RENAME_EXCHANGE), 0);
            return std::error_code();
        });
        // The name no longer leads to what was there when the save began, so the save gives up and
        // the diary stays.
        EXPECT_EQ(error, std::errc::operation_canceled);
        EXPECT_EQ(contentsOf(song), "Dear diary");
        EXPECT_EQ(filesIn(folder.path()), isNew ? 1U : 2U);
        // A save that begins now finds the diary as the old file, and replaces it as usual.
        EXPECT_FALSE(replaceFile(song, "new"));
        EXPECT_EQ(contentsOf(song), "new");
    }
}

// He may also have done so before the user has chosen the name. The trash may not take the file.
TEST(ReplaceFile, ThrowsAwayWhatAChosenNameHadWhereOthersCanWrite)
{
    for (const bool isTaken : {true, false}) {
        const TemporaryFolder folder, trash;
        const fs::path song = folder.write("song.cst", "Dear diary");
        // Gets the folder that holds the replaced file, and its name there. If it does nothing,
        // the file has to reappear beside the new one as "song 2.cst".
        const auto throwAway = [&](const HeldFolder& replaced, const fs::path& name) {
            if (isTaken)
                EXPECT_FALSE(replaced.moveTo(HeldFolder(trash.path()), name));
        };
        fs::permissions(folder.path(), fs::perms(0777));
        EXPECT_FALSE(replaceFile(song, "new", NewFile::LikeOld, throwAway));
        EXPECT_EQ(contentsOf(song), "new");
        EXPECT_EQ(contentsOf(isTaken ? trash.path() / "song.cst" : folder.path() / "song 2.cst"), "Dear diary");
        EXPECT_EQ(filesIn(folder.path()), isTaken ? 1U : 2U);
    }
}

// A stranger's archive can have a link of that name to one of the user's own.
TEST(ReplaceFile, ThrowsAwayWhatAChosenNameLeadsTo)
{
    const TemporaryFolder folder, trash;
    const fs::path own = folder.write("library/Lead.cst", "my sound"), link = folder.path() / "Lead.cst";
    // The link and its target have the same extension, so the save goes through the link. What is
    // thrown away is therefore the contents of the library's file.
    fs::create_symlink("library/Lead.cst", link);
    const auto throwAway = [&](const HeldFolder& replaced, const fs::path& name) {
        EXPECT_FALSE(replaced.moveTo(HeldFolder(trash.path()), name));
    };
    EXPECT_TRUE(isThrownAway(link));
    EXPECT_FALSE(replaceFile(link, "new", NewFile::LikeOld, throwAway));
    EXPECT_EQ(contentsOf(own), "new");
    EXPECT_EQ(contentsOf(trash.path() / "Lead.cst"), "my sound");
    // Under its own name in a folder of this user, the file is simply replaced: the callback is
    // passed again, yet the trash still has one item.
    EXPECT_FALSE(isThrownAway(own));
    EXPECT_FALSE(replaceFile(own, "newer", NewFile::LikeOld, throwAway));
    EXPECT_EQ(filesIn(trash.path()), 1U);
}

// Two of them may save their settings for the first time.
TEST(ReplaceFile, ReplacesWhatAnotherProgramOfTheUserHasJustWritten)
{
    const TemporaryFolder folder;
    EXPECT_FALSE(replaceFileByWriting(folder.path() / "settings", [&](int file) {
        // This save runs from beginning to end while the outer one is still writing. The folder is
        // not opened to others here, so the outer save may replace the result.
        EXPECT_FALSE(replaceFile(folder.path() / "settings", "first"));
        return ::write(file, "last", 4) == 4 ? std::error_code() : std::make_error_code(std::errc::io_error);
    }));
    EXPECT_EQ(contentsOf(folder.path() / "settings"), "last");
    EXPECT_EQ(filesIn(folder.path()), 1U);
}

TEST(ReplaceFile, LeavesAWholeFileWhenTheProgramIsKilled)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "concert";
    constexpr size_t size = 1'000'000;
    ASSERT_FALSE(replaceFile(path, std::string(size, 'a')));
    // The pause grows from 5 to 24 milliseconds, so that the kills hit different moments of a
    // save.
    for (int round = 0; round < 20; ++round) {
        const auto child = fork();
        if (child == 0) {
            // The child saves without end, each time with another letter, and leaves the loop only
            // when it is killed.
            for (char letter = 'a';; letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1))
                (void)replaceFile(path, std::string(size, letter));
        }
        sleepMicroseconds(5'000 + 1'000 * static_cast<uint64_t>(round));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        const auto now = contentsOf(path);
        // Any of the letters will do, but it must fill the whole size: a shortened file or a
        // mixture of two saves differs from this string.
        ASSERT_EQ(now, std::string(size, now.at(0)));
    }
}

TEST(Folders, FollowTheDesktopsVariables)
{
    const struct {
        const char* userData;
        const char* machineData;
        const char* user;
        // Empty variables give the defaults, and relative entries are skipped. In the last case
        // /usr/local/share wins although it comes second, and loses its closing slash.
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

    // Other disks have their trash at the top, either as .Trash-1000 or as .Trash/1000 for a user
    // with the number 1000.
    const auto user = std::to_string(getuid());
    EXPECT_TRUE(isInTrash("/home/player/.local/share/Trash/files/My.concert"));
    EXPECT_TRUE(isInTrash("/media/stick/.Trash-" + user + "/files/My.concert"));
    EXPECT_TRUE(isInTrash("/media/disk/.Trash/" + user + "/files/Folder/My.concert"));
    // The two steps up lead out of the trash again, to /home/player/.local/share/My.concert, so
    // comparing the beginning of the path is not enough.
    EXPECT_FALSE(isInTrash("/home/player/.local/share/Trash/files/../../My.concert"));
    EXPECT_FALSE(isInTrash("/home/player/Trash/files/My.concert"));

    EXPECT_TRUE(isEmptiedLater("/home/player/.local/share/Trash/files/My.concert"));
    EXPECT_FALSE(isEmptiedLater("/run/user/1000/gvfs/smb-share:server=nas,share=band/My.concert"));

    EXPECT_TRUE(isOfInstallation("/opt/corvina/share/corvina/Sampler/Piano.ovt"));
    EXPECT_FALSE(isOfInstallation("/home/player/.local/share/Corvina/Sampler/Piano.ovt"));
}

}  // namespace
