/*
 * Checks what LBPreferences answers for a user without settings, and how it treats values that are
 * set, out of range or written by another program. The fixture first makes a home, which points
 * the environment to temporary folders and clears the settings, and then takes the shared
 * preferences; the expected default paths therefore start at folders of that home.
 */
#include <gtest/gtest.h>

#include "kxloopmanagement/loop/KeywordDictionary.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/tests/OwnHome.h"
#include "platform/model/archives/PropertyList.h"

namespace {

struct Preferences : testing::Test {
    // Has to stay the first member: members are initialised in order, and the two below must find
    // the changed environment.
    const OwnHome home;
    LBPreferences& preferences = LBPreferences::sharedPreferences();
    UserSettings& settings = UserSettings::standard();
};

TEST_F(Preferences, suitAFreshUser)
{
    EXPECT_TRUE(preferences.indexToUserDirectoryEnabled());
    EXPECT_EQ(preferences.loopBrowserSelectedView(), 1);
    EXPECT_EQ(preferences.favoritePaths(), QStringList());
    EXPECT_EQ(preferences.userLoopIndexFolder(), home.user() + "/Audio/Korvan Loops Index");
    EXPECT_EQ(preferences.factoryLoopIndexFolder(), home.machine() + "/Audio/Korvan Loops Index");
    EXPECT_EQ(preferences.factoryInstrLibFolder(), home.machine() + "/Brimble/Instrument Library");
    EXPECT_EQ(preferences.customKeywords(), LBPreferences::defaultButtons());
    EXPECT_EQ(preferences.customKeywords2(), LBPreferences::defaultButtons2());
}

// Without it a button would stay empty.
TEST_F(Preferences, comeWithButtonsForKnownKeywords)
{
    const QStringList sets {"Brass", "Woodwind", "All Effects", "Boom", "Effects"};  // each stands for several keywords
    for (const auto& layout : {LBPreferences::defaultButtons(), LBPreferences::defaultButtons2()}) {
        // The 56 entries include empty ones, which the loop passes over.
        EXPECT_EQ(layout.size(), 14 * 4);
        for (const auto& keyword : layout)
            if (!keyword.isEmpty() && !sets.contains(keyword))
                EXPECT_TRUE(loop::KeywordDictionary::shared().find(keyword.toStdString())) << keyword.toStdString();
    }
}

TEST_F(Preferences, giveAFolderThatIsSetToAllBelowIt)
{
    preferences.setFactoryLoopLibraryFolder("/loops");
    EXPECT_EQ(preferences.factoryLoopLibrarySingleFileFolder(), "/loops/User Loops/SingleFiles");
    // An empty path takes the setting back, so the default below the machine folder counts again.
    preferences.setFactoryLoopLibraryFolder("");
    EXPECT_EQ(preferences.korvanFactoryLoopLibraryFolder(), home.machine() + "/Audio/Korvan Loops/Korvan");
}

TEST_F(Preferences, takeNoViewThatDoesNotExist)
{
    // 0 and 2 come back as stored, while 3 and -1 give 1, the view of a fresh user.
    for (const auto& [stored, view] : {std::pair(0, 0), {2, 2}, {3, 1}, {-1, 1}}) {
        preferences.setLoopBrowserSelectedView(stored);
        EXPECT_EQ(preferences.loopBrowserSelectedView(), view) << stored;
    }
}

TEST_F(Preferences, findTheInstrumentLibraryWhereItsOwnProductHasPutIt)
{
    const auto library = home.machine() + "/elsewhere";
    // The preferences object exists before this file is written, so the folder has to be looked up
    // when it is asked for.
    OwnHome::write(home.preferences() + "/com.korvan.brimble.plist",
        writePropertyList(QVariantMap {{"DfPrefs_AppMusicFolder", library}}, PropertyListFormat::Binary));
    EXPECT_EQ(preferences.factoryTrackSettingsFolder(), library + "/Track Settings");
    // Writing the file also makes the folder above it. Its localized name now wins, so the earlier
    // answer must not be kept.
    OwnHome::write(library + "/Track Settings.localized/file");
    EXPECT_EQ(preferences.factoryTrackSettingsFolder(), library + "/Track Settings.localized");
}

}  // namespace
