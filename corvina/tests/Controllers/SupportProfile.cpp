// The archive that a user sends with a report.
#include "corvina/Source/Controllers/Support/SupportProfile.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

#include <QDir>
#include <QTimer>
#include <filesystem>
#include <fstream>

#include "platform/model/application/UserSettings.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

TEST(SupportProfile, holdsItsFilesAndTakesAnyNameAsAName)
{
    const TemporaryFolder folder;
    // Two settings with known texts: the first must turn up in the archive, the second must be
    // left out. Both are removed again once the archive is written.
    UserSettings::standard().setValue("a choice", "testOfSupportProfile");
    UserSettings::standard().setValue("a secret", "autosavingWriter");
    // In a shell these characters would split the name or run the command in it, and tar takes
    // what precedes a colon for the name of another machine.
    const auto path = QString::fromStdString(folder.path()) + "/a \"b\" $(touch broken) 'c':d.tgz";
    // Somebody else has made a file of that name, which is open to him.
    const auto open = std::filesystem::path(path.toStdString());
    std::ofstream(open) << "open";
    std::filesystem::permissions(open, std::filesystem::perms(0666));
    // The result counts as true on failure, as the tests further down show.
    ASSERT_FALSE(writeSupportProfile(path));
    UserSettings::standard().remove("testOfSupportProfile");
    UserSettings::standard().remove("autosavingWriter");
    // One file is left: no "broken" from a command that ran, and no half-written archive beside
    // it.
    EXPECT_EQ(
        QDir(QString::fromStdString(folder.path())).entryList(QDir::Files), QStringList(QFileInfo(path).fileName()));

    const auto forOthers = std::filesystem::perms::group_all | std::filesystem::perms::others_all;
    // The file began with 0666, so its old permissions must not survive the writing.
    EXPECT_EQ(std::filesystem::status(path.toStdString()).permissions() & forOthers, std::filesystem::perms::none);
    // The pattern spares the test from quoting the odd name, and tar reads from the pipe.
    const auto tar = "cd " + folder.path().string() + " && cat *.tgz | tar ";
    const auto names = outputOf(tar + "-tz");
    // The whole listing must match, so an entry outside such a folder fails. The name after the
    // slash may be empty, which admits the folder itself.
    EXPECT_THAT(names, MatchesRegex("(ProfileData_[0-9]{8}_[0-9]{6}/[a-z_.]*\n)+"));
    for (const char* name : {"df.txt", "folders.txt", "info.txt", "logs.txt", "lsof.txt", "ps.txt",
             "system_profile.spx", "top.txt", "com.korvan.corvina.plist"})
        EXPECT_THAT(names, HasSubstr(std::string("/") + name + "\n"));
    EXPECT_THAT(outputOf(tar + "-xzO --wildcards '*/com.korvan.corvina.plist'"),
        AllOf(HasSubstr("a choice"), Not(HasSubstr("a secret"))));
    EXPECT_THAT(outputOf(tar + "-xzO --wildcards '*/folders.txt'"), HasSubstr("#\n# ls -al /dev/snd/\n#\n"));
    EXPECT_THAT(outputOf(tar + "-xzO --wildcards '*/info.txt'"), HasSubstr("<key>Tessel</key>"));
}

TEST(SupportProfile, asksAllToolsAtOnceWhileTheWindowsGoOn)
{
    // Each of these two ends when the other has begun.
    const TemporaryFolder folder;
    // Run one after the other, the first script would wait for ever for the file of the second.
    const auto meet = [&](const std::string& tool, const std::string& other) {
        const auto place = folder.path().string() + "/begun-";
        const auto script = folder.write(tool,
            "#!/bin/sh\ntouch " + place + tool + "\nuntil [ -e " + place + other + " ]; do sleep 0.01; done\necho met\n");
        std::filesystem::permissions(script, std::filesystem::perms::owner_all);
    };
    meet("df", "top");
    meet("top", "df");
    // The folder comes first, so these two hide the real tools while the others are still found.
    const EnvironmentVariable tools("PATH", folder.path().string() + ':' + std::getenv("PATH"));
    bool areWindowsAlive = false;
    // A timer fires only from an event loop, so the flag is set only if events are handled during
    // the writing.
    QTimer::singleShot(0, [&] { areWindowsAlive = true; });
    const auto path = folder.path().string() + "/profile.tgz";
    EXPECT_FALSE(writeSupportProfile(QString::fromStdString(path)));
    EXPECT_TRUE(areWindowsAlive);
    for (const char* file : {"df.txt", "top.txt"})
        EXPECT_EQ(outputOf("tar -xzOf " + path + " --wildcards '*/" + file + "'"), "met\n");
}

TEST(SupportProfile, saysWhenItCannotBeWritten)
{
    const TemporaryFolder folder;
    // This makes a folder called profile.tgz with a file in it. One path thus lies in a folder
    // that does not exist, and the other is taken by a folder, whose content must survive.
    const auto file = folder.write("profile.tgz/song.txt");
    for (const auto& path : {std::filesystem::path("/nowhere/profile.tgz"), folder.path() / "profile.tgz"})
        EXPECT_TRUE(writeSupportProfile(QString::fromStdString(path))) << path;
    EXPECT_TRUE(std::filesystem::exists(file));
}

TEST(SupportProfile, isNotMadeOfEmptyFilesWhenTheDiskOfTemporaryOnesIsFull)
{
    const TemporaryFolder folder;
    const auto full = folder.path() / "full";
    std::filesystem::create_directory(full);
    // The order matters: the process first gets mounts of its own, then makes them private, and
    // only then mounts, so that the small disk does not show up in the rest of the system.
    if (::unshare(CLONE_NEWNS) != 0 || ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
        || ::mount("tmpfs", full.c_str(), "tmpfs", 0, "size=4k") != 0)
        GTEST_SKIP() << "needs the administrator";
    // 4096 bytes use up the 4k, so files can still be created there but stay empty.
    std::ofstream(full / "fill") << std::string(4096, 'x');
    const EnvironmentVariable place("TMPDIR", full);
    // The archive itself goes to a folder with room, so the failure must come from the temporary
    // files.
    EXPECT_TRUE(writeSupportProfile(QString::fromStdString(folder.path() / "profile.tgz")));
    ::umount(full.c_str());
}

}  // namespace
