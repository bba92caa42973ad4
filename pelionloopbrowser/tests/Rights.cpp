/*
 * Checks how DfChmodUtility lends folders of the administrator to a user and hands them back. It
 * gets its paths and a System when it is built, lends with
 * createMissingPathsAndEnableFileRights(), and restores in disableFileRights() or on destruction.
 * The System here runs the commands as real processes and records them, so the tests can count
 * them. Since owners are really changed, the tests are skipped unless they run as root.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QProcess>
#include <filesystem>

#include "pelionloopbrowser/Library/DfChmodUtility.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

constexpr uid_t nobody = 65534;

// Folders of the administrator, for a user who is nobody.
struct Rights : testing::Test {
    void SetUp() override
    {
        if (geteuid() != 0)
            GTEST_SKIP() << "only the administrator can give folders to others";
    }
    // Follows links, as the system does.
    static uid_t ownerOf(const fs::path& path)
    {
        struct stat item {};
        // A missing path gives uid_t(-1), which is not nobody, so it counts as not writable.
        return stat(path.c_str(), &item) == 0 ? item.st_uid : uid_t(-1);
    }

    const TemporaryFolder folder;
    // single lies within loops, and the folder above index is missing too, so parents have to be
    // made as well.
    const fs::path loops = folder.path() / "loops", single = loops / "single", index = folder.path() / "new/index";
    const QStringList paths {
        QString::fromStdString(loops), QString::fromStdString(index), QString::fromStdString(single)};
    bool isAdministrator = true;
    QStringList commands;
    const DfChmodUtility::System system {
        .isWritable = [](const QString& path) { return ownerOf(path.toStdString()) == nobody; },
        .runAsAdministrator =
            [this](const QStringList& command) {
                // Keeps the part before "--"; without one, indexOf gives -1 and mid() takes the
                // whole command. It is recorded even if it is then refused.
                commands.append(command.mid(0, command.indexOf("--")).join(' '));
                if (isAdministrator)
                    QProcess::execute(command.first(), command.mid(1));
            },
        .user = nobody,
    };
};

TEST_F(Rights, AreGivenForAWhileToTheUserOnly)
{
    fs::create_directory(loops);
    fs::permissions(loops, fs::perms(0755));
    // An owner who is neither root nor nobody shows that the earlier owner is restored, and not
    // simply root.
    ASSERT_EQ(chown(loops.c_str(), 1234, 0), 0);
    {
        DfChmodUtility rights(paths, system);
        EXPECT_TRUE(rights.createMissingPathsAndEnableFileRights());
        for (const auto& path : {loops, index, single}) {
            EXPECT_EQ(ownerOf(path), nobody) << path;
            EXPECT_EQ(fs::status(path).permissions(), fs::perms(0755)) << path;
        }
        // Lending three folders, two of them new, takes two commands. Handing them back is not
        // counted yet.
        EXPECT_EQ(commands.size(), 2) << "each may ask for the password";
    }
    // The block has ended, so the destructor has run.
    EXPECT_EQ(ownerOf(loops), 1234U);
    EXPECT_EQ(ownerOf(index), 0U);
    EXPECT_EQ(ownerOf(single), 0U);
}

TEST_F(Rights, AreNotGivenWhereALinkLeads)
{
    const auto target = folder.path() / "etc";
    for (const auto& path : {loops, index, target})
        fs::create_directories(path);
    // Built while single is missing; the link appears only afterwards, so the call itself has to
    // notice it.
    DfChmodUtility before(paths, system);
    fs::create_symlink(target, single);
    EXPECT_FALSE(before.createMissingPathsAndEnableFileRights());
    fs::remove(single);
    fs::create_directory(single);
    {
        DfChmodUtility rights(paths, system);
        EXPECT_TRUE(rights.createMissingPathsAndEnableFileRights());
        // Now the folder is swapped for a link after it was lent, so restoring must not change the
        // owner of the target.
        fs::remove(single);
        fs::create_symlink(target, single);
    }
    EXPECT_EQ(ownerOf(target), 0U);
    EXPECT_EQ(ownerOf(loops), 0U);
}

TEST_F(Rights, AreRefusedToOthers)
{
    isAdministrator = false;
    DfChmodUtility rights(paths, system);
    // runAsAdministrator returns nothing, so the failure has to be seen from the folders
    // themselves.
    EXPECT_FALSE(rights.createMissingPathsAndEnableFileRights());
    EXPECT_FALSE(fs::exists(loops));
    rights.disableFileRights();
    EXPECT_EQ(commands.size(), 1) << "there was nothing to restore";
}

TEST_F(Rights, AreNotAskedForWhenTheyAreThere)
{
    for (const auto& path : {loops, index, single}) {
        fs::create_directories(path);
        ASSERT_EQ(chown(path.c_str(), nobody, 0), 0);
    }
    DfChmodUtility rights(paths, system);
    EXPECT_TRUE(rights.createMissingPathsAndEnableFileRights());
    rights.disableFileRights();
    EXPECT_EQ(commands, QStringList());
}

}  // namespace
