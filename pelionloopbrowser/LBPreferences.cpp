/*
 * Stores the loop browser's settings in the standard UserSettings and works out the folders for
 * loops, loop indexes and instrument libraries. Most folders start from a base that is either a
 * stored path or a built-in one in the machine's or user's support folder. Subfolders are put
 * together from that base at each call, so a new factory loop folder takes its subfolders with it.
 * Nothing here creates a folder.
 */
#include "pelionloopbrowser/LBPreferences.h"

#include <QFileInfo>
#include <QStandardPaths>

#include "platform/base/Folders.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

// These strings name values in stored settings. If one is changed, values saved under the former
// name are no longer found.
constexpr const char* appMusicFolderKey = "DfPrefs_AppMusicFolder";
constexpr const char* favoritePathsKey = "DfPrefs_FavoritePaths";
constexpr const char* customKeywordsKey = "DfPrefs_CustomKeywords_v8";
constexpr const char* customKeywords2Key = "DfPrefs_CustomKeywords2_v8";
constexpr const char* selectedViewKey = "DfPrefs_LoopBrowserActiveView";
constexpr const char* searchKeyLimitedKey = "DfPrefs_LoopSearchKeyLimited";
constexpr const char* indexToUserDirectoryKey = "DfPrefs_IndexToUserDirectoryEnabled";
constexpr const char* loopFolderKey = "DfPrefs_NewKorvanLoopFolder";
constexpr const char* oldLoopFolderKey = "DfPrefs_KorvanLoopFolder";
constexpr const char* loopIndexFolderKey = "DfPrefs_NewKorvanLoopIndexFolder";
constexpr const char* oldLoopIndexFolderKey = "DfPrefs_KorvanLoopIndexFolder";
constexpr const char* userLoopIndexFolderKey = "DfPrefs_KorvanLoopUserIndexFolder";

UserSettings& settings() { return UserSettings::standard(); }

QString supportFolder(Domain domain, const char* name)
{
    return QString::fromStdString((applicationSupportFolder(domain) / name).string());
}

QString userLoopFolder() { return supportFolder(Domain::User, "Audio/Korvan Loops"); }

QString machineInstrumentLibrary() { return supportFolder(Domain::Machine, "Brimble/Instrument Library"); }

QString folderForKey(const char* key, const QString& builtIn)
{
    const auto chosen = settings().stringForKey(key);
    // An empty path counts as not chosen, so storing one brings back the built-in folder. A chosen
    // path is returned without checking that it exists.
    return chosen.isEmpty() ? builtIn : chosen;
}

QStringList buttonLayout(const char* name)
{
    // A property list without a "Keywords" entry gives an empty list.
    return readPropertyListFile(resourceFolder() / name).toMap()["Keywords"].toStringList();
}

}  // namespace

LBPreferences& LBPreferences::sharedPreferences()
{
    // The object is created at the first call, so the defaults are registered before anything is
    // read through it.
    static LBPreferences preferences;
    return preferences;
}

LBPreferences::LBPreferences()
{
    // The getters for custom keywords and for indexing to the user's directory have no fallback of
    // their own and rely on these defaults. The selected view and the folders are absent because
    // their getters supply one.
    settings().registerDefaults({
        {appMusicFolderKey, machineInstrumentLibrary()},
        {customKeywordsKey, defaultButtons()},
        {customKeywords2Key, defaultButtons2()},
        {searchKeyLimitedKey, true},
        {indexToUserDirectoryKey, true},
    });
}

QStringList LBPreferences::defaultButtons() { return buttonLayout("ButtonDefaultsDict.plist"); }

QStringList LBPreferences::defaultButtons2() { return buttonLayout("ButtonDefaultsDict2.plist"); }

QStringList LBPreferences::customKeywords() const { return settings().value(customKeywordsKey).toStringList(); }

void LBPreferences::setCustomKeywords(const QStringList& keywords) { settings().setValue(keywords, customKeywordsKey); }

QStringList LBPreferences::customKeywords2() const { return settings().value(customKeywords2Key).toStringList(); }

void LBPreferences::setCustomKeywords2(const QStringList& keywords)
{
    settings().setValue(keywords, customKeywords2Key);
}

QStringList LBPreferences::favoritePaths() const { return settings().value(favoritePathsKey).toStringList(); }

void LBPreferences::setFavoritePaths(const QStringList& paths) { settings().setValue(paths, favoritePathsKey); }

int LBPreferences::loopBrowserSelectedView() const
{
    // A missing value is tested separately because 0 is itself a valid tag and could not be told
    // apart from it.
    if (!settings().value(selectedViewKey).isValid())
        return 1;
    const int tag = settings().intForKey(selectedViewKey);
    // Tags run from 0 to 2; a stored value outside that range, such as 5, selects 1. The setter
    // stores what it gets, so the range is enforced here.
    return tag < 0 || tag > 2 ? 1 : tag;
}

void LBPreferences::setLoopBrowserSelectedView(int tag) { settings().setValue(tag, selectedViewKey); }

bool LBPreferences::indexToUserDirectoryEnabled() const { return settings().boolForKey(indexToUserDirectoryKey); }

void LBPreferences::setIndexToUserDirectoryEnabled(bool enabled)
{
    settings().setValue(enabled, indexToUserDirectoryKey);
}

QString LBPreferences::factoryLoopLibraryFolder() const
{
    return folderForKey(loopFolderKey, supportFolder(Domain::Machine, "Audio/Korvan Loops"));
}

void LBPreferences::setFactoryLoopLibraryFolder(const QString& path) { settings().setValue(path, loopFolderKey); }

// With "/Data/Loops" chosen as the factory folder, this gives "/Data/Loops/Korvan".
QString LBPreferences::korvanFactoryLoopLibraryFolder() const { return factoryLoopLibraryFolder() + "/Korvan"; }

// These user loops are inside the factory folder, which by default belongs to the machine. Loops
// in the user's own domain are in userLoopLibraryFolder().
QString LBPreferences::sharedUserLoopLibraryFolder() const { return factoryLoopLibraryFolder() + "/User Loops"; }

QString LBPreferences::factoryLoopLibrarySingleFileFolder() const
{
    return sharedUserLoopLibraryFolder() + "/SingleFiles";
}

// This base is fixed, so choosing another factory folder does not move the user's own loops.
QString LBPreferences::userLoopLibraryFolder() const { return userLoopFolder() + "/User Loops"; }

QString LBPreferences::userLoopLibrarySingleFileFolder() const { return userLoopLibraryFolder() + "/SingleFiles"; }

QString LBPreferences::oldFactoryLoopLibraryFolder() const
{
    // The old location has its own key and built-in path, so changing the current factory folder
    // leaves it as it is.
    return folderForKey(oldLoopFolderKey, supportFolder(Domain::Machine, "Brimble/Korvan Loops"));
}

QString LBPreferences::oldFactoryLoopLibrarySingleFileFolder() const
{
    return oldFactoryLoopLibraryFolder() + "/SingleFiles";
}

QString LBPreferences::factoryLoopIndexFolder() const
{
    return folderForKey(loopIndexFolderKey, supportFolder(Domain::Machine, "Audio/Korvan Loops Index"));
}

void LBPreferences::setFactoryLoopIndexFolder(const QString& path) { settings().setValue(path, loopIndexFolderKey); }

QString LBPreferences::oldFactoryLoopIndexFolder() const
{
    return folderForKey(oldLoopIndexFolderKey, supportFolder(Domain::Machine, "Brimble/Korvan Loops Index"));
}

QString LBPreferences::userLoopIndexFolder() const
{
    // The user's index has its own key and is in the user's domain, so it can be set independently
    // of the factory index.
    return folderForKey(userLoopIndexFolderKey, supportFolder(Domain::User, "Audio/Korvan Loops Index"));
}

void LBPreferences::setUserLoopIndexFolder(const QString& path) { settings().setValue(path, userLoopIndexFolderKey); }

QString LBPreferences::factoryInstrLibFolder() const
{
    // The consumer product installs this library, and notes in its own preferences where.
    const auto preferences = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    // The key is the one registered in the constructor, but it is read from the other product's
    // file and not from settings(), so the registered default does not apply here. The fallback
    // below takes its place. The file is read at each call, so a changed location is picked up
    // without a restart.
    const auto chosen =
        readPropertyListFile(preferences + "/com.korvan.brimble.plist").toMap()[appMusicFolderKey].toString();
    return chosen.isEmpty() ? machineInstrumentLibrary() : chosen;
}

QString LBPreferences::userInstrLibFolder() const { return supportFolder(Domain::User, "Brimble/Instrument Library"); }

QString LBPreferences::factoryPlugInFolder() const
{
    // Parent and subfolder are checked one after the other, as either may have the suffix. If only
    // the library has it, the result ends in "Instrument Library.localized/Plug-In Settings". The
    // parent has to be settled first, because the second check looks inside it.
    return checkLocalizedFolder(checkLocalizedFolder(factoryInstrLibFolder()) + "/Plug-In Settings");
}

QString LBPreferences::userPlugInFolder() const { return userInstrLibFolder() + "/Plug-In Settings"; }

QString LBPreferences::factoryTrackSettingsFolder() const
{
    return checkLocalizedFolder(checkLocalizedFolder(factoryInstrLibFolder()) + "/Track Settings");
}

QString LBPreferences::userTrackSettingsFolder() const
{
    // The user's library is checked at both levels too, in the same order as the factory one.
    return checkLocalizedFolder(checkLocalizedFolder(userInstrLibFolder()) + "/Track Settings");
}

QString LBPreferences::factorySamplerFolder() const { return factoryInstrLibFolder() + "/Sampler"; }

QString LBPreferences::factorySamplerInstrumentsFolder() const
{
    return factorySamplerFolder() + "/Sampler Instruments";
}

QString LBPreferences::checkLocalizedFolder(const QString& path)
{
    // On macOS, a folder with this suffix is displayed under a translated name, while its path on
    // disk keeps the suffix. The suffixed path is used only if it is a folder; otherwise the plain
    // path is returned, whether or not it exists.
    const auto localized = path + ".localized";
    return QFileInfo(localized).isDir() ? localized : path;
}
