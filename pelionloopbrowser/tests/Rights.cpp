#include <gtest/gtest.h>

#include <QProcess>
#include <filesystem>

#include "pelionloopbrowser/Library/DfChmodUtility.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

// Folders that only the administrator may change.
struct Rights : testing::Test {
    int mode(const char* name) const { return int(fs::status(folder.path() / name).permissions()); }

    const TemporaryFolder folder;
    QStringList paths {
        QString::fromStdString(folder.path() / "loops"), QString::fromStdString(folder.path() / "new/index")};
    bool isAdministrator = true;
    QStringList commands;
    DfChmodUtility::System system {
        .isWritable =
            [](const QString& path) { return (int(fs::status(path.toStdString()).permissions()) & 0002) != 0; },
        .runAsAdministrator =
            [this](const QStringList& command) {
                commands.append(command.mid(0, command.indexOf("--")).join(' '));
                if (isAdministrator)
                    QProcess::execute(command.first(), command.mid(1));
            },
    };
};

TEST_F(Rights, AreGivenForAWhile)
{
    fs::create_directory(folder.path() / "loops");
    fs::permissions(folder.path() / "loops", fs::perms(0750));
    {
        DfChmodUtility rights(paths, system);
        EXPECT_TRUE(rights.createMissingPathsAndEnableFileRights());
        EXPECT_EQ(mode("loops"), 0777);
        EXPECT_EQ(mode("new/index"), 0777);
        EXPECT_EQ(commands, QStringList({"/bin/mkdir -p -m755", "/bin/chmod 777"}));
    }
    EXPECT_EQ(mode("loops"), 0750);
    EXPECT_EQ(mode("new/index"), 0755);
}

TEST_F(Rights, AreGivenInFoldersOfAGroup)
{
    fs::create_directory(folder.path() / "loops");
    fs::permissions(folder.path() / "loops", fs::perms(02755));
    {
        DfChmodUtility rights(paths, system);
        EXPECT_TRUE(rights.createMissingPathsAndEnableFileRights());
        EXPECT_EQ(mode("loops"), 02777);
    }
    EXPECT_EQ(mode("loops"), 02755);
}

TEST_F(Rights, AreRefusedToOthers)
{
    isAdministrator = false;
    DfChmodUtility rights(paths, system);
    EXPECT_FALSE(rights.createMissingPathsAndEnableFileRights());
    EXPECT_FALSE(fs::exists(folder.path() / "loops"));
    rights.disableFileRights();
    EXPECT_EQ(commands.size(), 1) << "there was nothing to restore";
}

TEST_F(Rights, AreNotAskedForWhenTheyAreThere)
{
    for (const char* name : {"loops", "new/index"}) {
        fs::create_directories(folder.path() / name);
        fs::permissions(folder.path() / name, fs::perms(0777));
    }
    DfChmodUtility rights(paths, system);
    EXPECT_TRUE(rights.createMissingPathsAndEnableFileRights());
    rights.disableFileRights();
    EXPECT_EQ(commands, QStringList());
}

}  // namespace
