/*
 * Checks what WsPreferences stores, which defaults it gives and in which folders it looks, with a
 * temporary folder in place of the user's home. The fixture points the environment variables for
 * home, data and temporary files into that folder, and the tests write files there and compare the
 * paths that come back. Preferences are read and written through the standard UserSettings, which
 * the tests and WsPreferences share. A value that is set hides the registered default, and
 * removing it uncovers the default again. Several tests build up such a state step by step, so the
 * order of their lines matters.
 */
#include "corvina/Source/Models/WsPreferences.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFileInfo>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

QString textOf(const std::filesystem::path& path) { return QString::fromStdString(path.string()); }

// A user with a home of his own, on a machine whose folder for all users is empty.
struct Preferences : testing::Test {
    // The variables are set by the member initializers before this body runs. The folders
    // "home/data" and "machine" are not made here and are missing until something is written to
    // them.
    Preferences()
    {
        for (const char* name : {"home", "temporary"})
            std::filesystem::create_directories(folder.path() / name);
    }

    // Must stay the first member, because the variables below use its path in their initializers.
    // They are also destroyed before it.
    const TemporaryFolder folder;
    const EnvironmentVariable home {"HOME", folder.path() / "home"};
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path() / "home/data"};
    const EnvironmentVariable dataOfAll {"XDG_DATA_DIRS", folder.path() / "machine"};
    const EnvironmentVariable temporary {"TMPDIR", folder.path() / "temporary"};
    UserSettings& settings = UserSettings::standard();
};

TEST_F(Preferences, haveDefaultsForEachKindOfMachine)
{
    // Gives each key the file's own suffix as its value, so a value tells which file it came from.
    // For example, write("2", "cdefg") makes BasePreferences2.plist, in which c to g are all "2".
    const auto write = [&](const std::string& suffix, const std::string& keys) {
        std::string values;
        for (const char key : keys)
            values += std::string("<key>") + key + "</key><string>" + suffix + "</string>";
        folder.write(
            "BasePreferences" + suffix + ".plist", "<plist version=\"1.0\"><dict>" + values + "</dict></plist>");
    };
    // Each file has one key less than the one before it, from the general to the special. A key
    // therefore shows the last file that still contains it, and the list as a whole shows which
    // file prevails over which.
    write("", "abcdefg");
    write("PowerPC", "bcdefg");
    write("2", "cdefg");
    write("PowerPC2", "defg");
    write("Abc", "efg");
    write("Abc12,3", "fg");
    write("Intel", "g");
    const auto defaults = [&](const char* processor, int count, const QString& model) {
        QStringList texts;
        // The values come in the order of the keys a to g, so the place in the joined text stands
        // for the key.
        for (const auto& value : WsPreferences::basePreferences(textOf(folder.path()), processor, count, model))
            texts.append(value.toString());
        return texts.join('|');
    };
    // Here a is only in the general file, b comes from the processor, c from the count, d from
    // both together, e from the model without its number, and f and g from the full model.
    EXPECT_EQ(defaults("PowerPC", 2, "Abc12,3"), "|PowerPC|2|PowerPC2|Abc|Abc12,3|Abc12,3");
    EXPECT_EQ(defaults("Intel", 4, ""), "||||||Intel") << "an unknown model changes nothing";
    // The model acts like "Abc", so its "../" does not lead out of the folder. No file exists for
    // "Intel2", so d keeps the value for two processors.
    EXPECT_EQ(defaults("Intel", 2, "../Abc"), "||2|2|Abc|Abc|Abc") << "a model is no path";

    LogCapture log;
    EXPECT_TRUE(WsPreferences::basePreferences("/nowhere", "Intel", 2, "Abc").isEmpty());
    EXPECT_EQ(log.take(), "BasePreferences.plist missing\n");
}

TEST_F(Preferences, comeWithTheProgram)
{
    // Set before initialize(), which must register its values as defaults and not write over the
    // user's.
    settings.setValue(64, "AudioLatency");
    WsPreferences::initialize();
    EXPECT_EQ(settings.intForKey("AudioLatency"), 64) << "the user's value holds";
    settings.remove("AudioLatency");
    EXPECT_GT(settings.intForKey("AudioLatency"), 0);
    EXPECT_GT(settings.doubleForKey("sampleRate"), 0);
    // The stored key has the opposite sense: a safety buffer that is on is stored as a
    // SmallDiscBuffer that is off.
    WsPreferences::setAudioSafetyBuffer(true);
    EXPECT_FALSE(settings.boolForKey("SmallDiscBuffer"));
    WsPreferences::setAudioSafetyBuffer(false);
    EXPECT_TRUE(settings.boolForKey("SmallDiscBuffer"));
}

TEST_F(Preferences, giveTheLatencyInSteps)
{
    // The step is the binary logarithm of frames / 512, rounded down: 100 / 512 gives about -2.4
    // and so -3, and 1024 / 512 gives 1. Zero and negative values have no logarithm and get -10,
    // one below the step for a single frame.
    const std::pair<int, int> steps[] {
        {-5, -10}, {0, -10}, {1, -9}, {2, -8}, {3, -8}, {32, -4}, {100, -3}, {512, 0}, {1024, 1}};
    for (const auto& [frames, step] : steps) {
        settings.setValue(frames, "AudioLatency");
        EXPECT_EQ(WsPreferences::audioLatencyEnum(), step) << frames;
    }
    settings.remove("AudioLatency");
}

TEST_F(Preferences, findSupportFilesFromTheConcertToTheProgram)
{
    WsDocumentController documents;
    documents.setTemplatePath(keyboardTemplate());
    registerClasses();
    ASSERT_TRUE(documents.openUntitledDocumentAndDisplay(false));
    const auto usersFolder = WsPreferences::userApplicationSupportFolder();
    EXPECT_EQ(usersFolder, textOf(folder.path() / "home/data/Pelion"));
    // The same relative path exists in the folders of the user, the machine and the concert, so
    // the order of the results shows the order of the search.
    folder.write("home/data/Pelion/Images/12.png");
    folder.write("machine/Pelion/Images/12.png");
    folder.write("Live.concert/Images/12.png");
    // A file below "0.png" makes "0.png" itself a folder, which the check with icon -3 relies on.
    folder.write("Live.concert/Images/0.png/folder");
    const auto concert = textOf(folder.path() / "Live.concert"), machine = textOf(folder.path() / "machine/Pelion");

    const auto find = [](bool withDocument) {
        return WsPreferences::findSupportFileWithDocument("Images/12.png", withDocument);
    };
    ASSERT_EQ(find(true).size(), 3) << "the concert has not been saved; the program has an icon 12, too";
    EXPECT_EQ(find(true).first(), usersFolder + "/Images/12.png");
    EXPECT_EQ(find(true)[1], machine + "/Images/12.png");
    // From here on the document has a path, and its folder comes before the user's. A search
    // without the document still leaves it out.
    documents.currentDocument()->setFilePath(concert);
    EXPECT_EQ(find(true).first(), concert + "/Images/12.png");
    EXPECT_EQ(find(false).first(), usersFolder + "/Images/12.png");
    EXPECT_EQ(WsPreferences::getImagePathForIconID(12), concert + "/Images/12.png");
    EXPECT_FALSE(WsPreferences::getImagePathForIconID(-3).startsWith(concert)) << "a folder is no picture";
    EXPECT_EQ(WsPreferences::getSupportFileWithDocument("Images/none.png", true), "");

    const auto folders = [](const QString& name, bool createsUserFolder) {
        return WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(name, true, createsUserFolder);
    };
    // Only the first two are compared, as other folders may follow them.
    EXPECT_EQ(folders("Images", false).mid(0, 2), (QStringList {usersFolder + "/Images", machine + "/Images"}));
    // A folder that does not exist is left out of the list, unless the user's own is to be
    // created.
    EXPECT_EQ(folders("Corvina Callbacks", false), QStringList());
    EXPECT_EQ(folders("Corvina Callbacks", true), QStringList(usersFolder + "/Corvina Callbacks"));
    // The mask drops Qt's bits for the file's owner, which are above 0x0fff, and keeps those for
    // the current user, the group and others. 0x0700 means that the user may do everything and
    // nobody else anything.
    EXPECT_EQ(QFileInfo(usersFolder + "/Corvina Callbacks").permissions() & 0x0fff, QFile::Permissions(0x0700));
    documents.currentDocument()->close();
}

TEST_F(Preferences, listIconsByTheirNumbers)
{
    const auto paths = WsPreferences::iconPaths();
    ASSERT_GT(paths.size(), 20);
    EXPECT_EQ(WsPreferences::icons().front().menuTitle, "No Icon");
    EXPECT_EQ(WsPreferences::icons()[1].menuTitle, "");
    // Strictly ascending, so no number occurs twice either.
    for (int i = 1; i < paths.size(); ++i)
        EXPECT_LT(WsPreferences::iconIDAtIndex(i - 1), WsPreferences::iconIDAtIndex(i));
    const auto index = WsPreferences::indexOfIconWithID(12);
    EXPECT_EQ(WsPreferences::iconIDAtIndex(index), 12);
    // The icon is found by the number in the file's name and not by its folder, so a path that was
    // stored on another machine still leads to the icon here.
    EXPECT_EQ(WsPreferences::indexOfIconWithPath("/another/machine/12.png"), index);
    EXPECT_TRUE(WsPreferences::iconForPath("/another/machine/12.png"));
    EXPECT_EQ(WsPreferences::indexOfIconWithPath("/another/machine/9999.png"), -1);
    EXPECT_FALSE(WsPreferences::iconForPath("/another/machine/9999.png"));
    // One past the last index gives an empty path.
    EXPECT_EQ(WsPreferences::iconPathAtIndex(paths.size()), "");
}

TEST_F(Preferences, rememberSettingsOfChannelStrips)
{
    const auto instrument = WsChannelType::Instrument;
    const auto recent = [&] { return WsPreferences::recentChannelStripSettingsForChannelType(instrument).join(' '); };
    const auto use = [&](const QString& path) {
        WsPreferences::addRecentChannelStripSettingForChannelType(path, instrument);
    };
    settings.setValue(3, "NumberOfRecentCSTs");
    for (const char* path : {"/a", "/b", "/c"})
        use(path);
    // A path that is used again moves to the front and is not listed twice: "/c /b /a" becomes "/b
    // /c /a".
    use("/b");
    EXPECT_EQ(recent(), "/b /c /a");
    // The fourth path pushes out the oldest, "/a", as the limit is three. Paths within the home
    // folder are kept with "~".
    use(QDir::homePath() + "/d");
    EXPECT_EQ(recent(), "~/d /b /c");
    // The lists of all channel types share one preference, a map with the number of the type as
    // its key.
    EXPECT_EQ(settings.value("RecentCSTs").toMap().keys(), QStringList("2"));

    const auto own = QString::fromStdString(folder.write("home/own.cst"));
    settings.setValue("#default.cst", "FactoryDefaultCST_Inst");
    WsPreferences::setDefaultChannelStripPathForChannelType(own, instrument);
    EXPECT_EQ(WsPreferences::defaultChannelStripPathForChannelType(instrument), own);
    // With the user's file gone, the factory's name counts again. That file does not exist yet, so
    // the result is empty until it is written below.
    QFile::remove(own);
    EXPECT_EQ(WsPreferences::defaultChannelStripPathForChannelType(instrument), "");
    const auto factory = folder.write("machine/Pelion/Channel Strip Settings/Instrument/#default.cst");
    EXPECT_EQ(WsPreferences::defaultChannelStripPathForChannelType(instrument), QString::fromStdString(factory));

    const auto users = WsPreferences::userChannelSettingsFolder(instrument);
    // The dot in "2.5" must not be taken for the start of a suffix that ".cst" would replace.
    EXPECT_EQ(WsPreferences::userChannelSettingPath("Lead 2.5", instrument), users + "/Lead 2.5.cst");
    // Each slash becomes "_", which gives ".._.._AC_DC", and the dots at the start are dropped.
    // The file thus stays in the user's folder and is not hidden.
    EXPECT_EQ(WsPreferences::userChannelSettingPath("../../AC/DC", instrument), users + "/_.._AC_DC.cst");
    EXPECT_EQ(WsPreferences::userChannelSettingPath("Who?", instrument), users + "/Who_.cst");
    const auto earlier = users + "/Who?.cst";
    ASSERT_TRUE(QDir().mkpath(users) && QFile(earlier).open(QFile::WriteOnly));
    // A question mark is replaced in new names, but a file that already has one in its name is
    // still found under it.
    EXPECT_EQ(WsPreferences::userChannelSettingPath("Who?", instrument), earlier);
}

TEST_F(Preferences, rememberWhereFilePanelsWere)
{
    const auto make = [&](const char* name) {
        std::filesystem::create_directories(folder.path() / name);
        return textOf(folder.path() / name);
    };
    const auto directory = [] { return WsPreferences::currentOpenPanelDirectoryForType("concert"); };
    const auto set = [](const QString& path) { WsPreferences::setCurrentOpenPanelDirectoryForType(path, "concert"); };
    EXPECT_EQ(directory(), "");
    const auto concerts = make("home/Concerts");
    set(concerts);
    EXPECT_EQ(settings.stringForKey("WsCurrentOpenPanelPath_concert"), "~/Concerts");
    set(make("temporary/upload"));
    set("/nowhere");
    // Neither the folder for temporary files nor one that does not exist was remembered, so the
    // last usable choice still holds.
    EXPECT_EQ(directory(), concerts);

    // The remembered folder is gone now, so the registered default takes its place.
    QDir(concerts).removeRecursively();
    settings.registerDefaults({{"WsCurrentOpenPanelPath_concert", "~/Music/Concerts"}});
    EXPECT_EQ(directory(), textOf(folder.path() / "home/Music/Concerts"));
    EXPECT_TRUE(QFileInfo(directory()).isDir()) << "the default is made when it is missing";

    WsPreferences::initialize();
    const auto isOffered = [](const char* type, const char* name) {
        // Asked for before the list is built, because asking makes a missing default folder, and
        // the list leaves out folders that do not exist.
        const auto chosen = WsPreferences::currentOpenPanelDirectoryForType(type);
        return WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(name, false, false).contains(chosen);
    };
    EXPECT_TRUE(isOffered("concertTemplate", "Corvina Concerts")) << "a new template is one that the chooser finds";
    EXPECT_TRUE(isOffered("patch", "Corvina Patches")) << "a saved patch is one that the library finds";
    for (const char* type : {"layout", "plates"})
        EXPECT_TRUE(QFileInfo(WsPreferences::currentOpenPanelDirectoryForType(type)).isDir()) << type;
}

}  // namespace
