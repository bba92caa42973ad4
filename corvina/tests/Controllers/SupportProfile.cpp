// The archive that a user sends with a report.
#include "corvina/Source/Controllers/Support/SupportProfile.h"

#include <gmock/gmock.h>

#include <QDir>

#include "platform/model/UserSettings.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

TEST(SupportProfile, holdsItsFilesAndTakesAnyNameAsAName)
{
    const TemporaryFolder folder;
    UserSettings::standard().setValue("a choice", "testOfSupportProfile");
    const auto path = QString::fromStdString(folder.path()) + "/a \"b\" $(touch broken) 'c':d.tgz";
    ASSERT_FALSE(writeSupportProfile(path));
    UserSettings::standard().remove("testOfSupportProfile");
    EXPECT_EQ(
        QDir(QString::fromStdString(folder.path())).entryList(QDir::Files), QStringList(QFileInfo(path).fileName()));

    const auto tar = "cd " + folder.path().string() + " && cat *.tgz | tar ";
    const auto names = outputOf(tar + "-tz");
    EXPECT_THAT(names, MatchesRegex("(ProfileData_[0-9]{8}_[0-9]{6}/[a-z_.]*\n)+"));
    for (const char* name : {"df.txt", "folders.txt", "info.txt", "logs.txt", "lsof.txt", "ps.txt",
             "system_profile.spx", "top.txt", "com.korvan.corvina.plist"})
        EXPECT_THAT(names, HasSubstr(std::string("/") + name + "\n"));
    EXPECT_THAT(outputOf(tar + "-xzO --wildcards '*/com.korvan.corvina.plist'"), HasSubstr("a choice"));
    EXPECT_THAT(outputOf(tar + "-xzO --wildcards '*/folders.txt'"), HasSubstr("#\n# ls -al /dev/snd/\n#\n"));
    EXPECT_THAT(outputOf(tar + "-xzO --wildcards '*/info.txt'"), HasSubstr("<key>Tessel</key>"));
}

TEST(SupportProfile, saysWhenItCannotBeWritten) { EXPECT_TRUE(writeSupportProfile("/nowhere/profile.tgz")); }

}  // namespace
