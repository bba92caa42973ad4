// The manager's lookups of settings and folders.
#include <QDir>
#include <QFileInfo>
#include <algorithm>
#include <array>
#include <ranges>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "pelionloopbrowser/Packs/Paths.h"
#include "platform/base/Folders.h"

namespace {

const LBPreferences& preferences() { return LBPreferences::sharedPreferences(); }

}  // namespace

// Describes one kind of settings file. Channel strips and plug-in settings differ only in these
// values, so settings(), enabledSettings() and settingsFolders() work for both and reach the right
// preference and list through the member pointers.
struct DfVelvoManager::Place {
    QString subfolder;  // of the library
    QString name;       // of the folder in it: "Software/Keys", or the name of a plug-in
    QString extension;
    QString (LBPreferences::*factoryFolder)() const;  // shared by all libraries that have no folder of their own
    QStringList VelvoLibrary::*listed;

    QString folderIn(const QString& library) const { return library + '/' + subfolder + '/' + name; }
    // Has no subfolder in between, as the preference already leads to the folder for this kind of
    // file.
    QString sharedFolder() const { return (preferences().*factoryFolder)() + '/' + name; }
};

namespace {

QString nameOf(const QString& path) { return path.section('/', -1); }

// Drops the file name and the slash before it: "/a/b/c.cst" gives "/a/b".
QString folderOf(const QString& path) { return path.section('/', 0, -2); }

// A path that is already in the list moves to the end instead of keeping its place, so the last
// library to name a folder decides its position.
void appendOnce(QStringList& paths, const QString& path)
{
    paths.removeAll(path);
    paths.append(path);
}

// The categories of the listed channel strips of that type, if their folders exist. The files may be missing.
QStringList listedCategories(const VelvoLibrary& library, const QString& trackType)
{
    // Reads the type and category from the end of the path: ".../Software/Keys/Piano.cst" has the
    // type "Software" and the category "Keys". Each file adds its category, so the result has
    // duplicates, which the callers remove.
    QStringList categories;
    for (const auto& path : library.listedChannelStrips)
        if (path.section('/', -3, -3) == trackType && isFolder(folderOf(path)))
            categories.append(path.section('/', -2, -2));
    return categories;
}

// A library with a receipt does not count, even if its folder exists. The lookups across all
// enabled libraries then find its settings through its list of files alone.
bool hasFolderOfItsOwn(const VelvoLibrary& library)
{
    return library.receipt.isEmpty() && isFolder(library.instrumentLibrary);
}

}  // namespace

DfVelvoManager::Place DfVelvoManager::channelStrips(const QString& trackType, const QString& category)
{
    // An empty category gives the folder of the track type itself, such as "Software", whose
    // subfolders are the categories.
    return {.subfolder = "Track Settings",
        .name = category.isEmpty() ? trackType : trackType + '/' + category,
        .extension = "cst",
        .factoryFolder = &LBPreferences::factoryTrackSettingsFolder,
        .listed = &VelvoLibrary::listedChannelStrips};
}

DfVelvoManager::Place DfVelvoManager::plugInSettings(const QString& plugIn)
{
    return {.subfolder = "Plug-In Settings",
        .name = plugIn,
        .extension = "pst",
        .factoryFolder = &LBPreferences::factoryPlugInFolder,
        .listed = &VelvoLibrary::listedPlugInSettings};
}

// Gives a default library if the key is unknown or belongs to something other than an instrument
// library. Its empty paths and lists then lead the callers to their nullopt branch.
VelvoLibrary DfVelvoManager::instrumentLibrary(const QString& key) const
{
    const auto library = m_libraries.value(key);
    return library.isInstrumentLibrary() ? library : VelvoLibrary();
}

// ---- One library ---------------------------------------------------------------------------------------------------

QList<VelvoLibrary> DfVelvoManager::sortedInstrumentLibrariesForTrackType(const QString& trackType) const
{
    // No value (nothing to look in) and an empty list (nothing found) count the same here: either
    // way the library is left out.
    auto libraries = sortedInstrLibraries();
    libraries.removeIf([&](const VelvoLibrary& library) {
        return categoryNamesForTrackTypeAndVelvoKeyName(trackType, library.key).value_or(QStringList()).isEmpty();
    });
    return libraries;
}

// The order of the cases matters. The old user key comes first, as its content is worked out from
// the shared folder, and a folder of the library's own goes before its list. Without a value, the
// library has neither, while an empty list means that the search found nothing.
std::optional<QStringList> DfVelvoManager::categoryNamesForTrackTypeAndVelvoKeyName(
    const QString& trackType, const QString& key) const
{
    const auto library = instrumentLibrary(key);
    QStringList categories;
    if (key == velvoKey::oldUser)
        categories = oldUserCategories(trackType);
    else if (!library.instrumentLibrary.isEmpty())
        categories = subfolders(channelStrips(trackType, {}).folderIn(library.instrumentLibrary));
    else if (!library.listedChannelStrips.isEmpty())
        categories = listedCategories(library, trackType);
    else
        return std::nullopt;
    categories.removeDuplicates();
    sortByName(categories);
    return categories;
}

std::optional<QStringList> DfVelvoManager::channelStripsForTrackTypeAndCategoryAndVelvoKeyName(
    const QString& trackType, const QString& category, const QString& key) const
{
    return settings(channelStrips(trackType, category), key);
}

std::optional<QStringList> DfVelvoManager::settingsForPlugInNameAndVelvoKeyName(
    const QString& plugIn, const QString& key) const
{
    return settings(plugInSettings(plugIn), key);
}

// Chooses its source in the same order as categoryNamesForTrackTypeAndVelvoKeyName(). If the
// library names an instrument folder, its list is not consulted, unlike in enabledSettings(),
// which combines both.
std::optional<QStringList> DfVelvoManager::settings(const Place& place, const QString& key) const
{
    const auto library = instrumentLibrary(key);
    QStringList files;
    if (key == velvoKey::oldUser)
        files = oldUserSettings(place);
    else if (!library.instrumentLibrary.isEmpty())
        files = filesIn(place.folderIn(library.instrumentLibrary), place.extension);
    else if (!(library.*place.listed).isEmpty())
        files = listedSettings(library, place);
    else
        return std::nullopt;
    sortByName(files);
    return files;
}

// The slash before the name makes whole folder names match: "/Software/Keys" fits the end of
// ".../Track Settings/Software/Keys", but "/Echo" does not fit ".../Tape Echo". Files that no
// longer exist are left out, although listedCategories() still shows their category while its
// folder exists.
QStringList DfVelvoManager::listedSettings(const VelvoLibrary& library, const Place& place)
{
    QStringList files;
    for (const auto& path : library.*place.listed)
        if (folderOf(path).endsWith('/' + place.name) && QFileInfo(path).isFile())
            files.append(path);
    files.removeDuplicates();
    return files;
}

// The shared folder mixes files of several libraries. Whatever m_listedSettings does not contain
// is taken for the user's. The comparison is by exact text, so the listed paths must be spelled
// the way filesIn() spells them.
QStringList DfVelvoManager::oldUserSettings(const Place& place) const
{
    auto files = filesIn(place.sharedFolder(), place.extension);
    files.removeIf([&](const QString& path) { return m_listedSettings.contains(path); });
    return files;
}

// Leaves out a category whose files all belong to listed libraries, so that the user does not get
// an empty one.
QStringList DfVelvoManager::oldUserCategories(const QString& trackType) const
{
    auto categories = subfolders(preferences().factoryTrackSettingsFolder() + '/' + trackType);
    categories.removeIf(
        [&](const QString& category) { return oldUserSettings(channelStrips(trackType, category)).isEmpty(); });
    return categories;
}

// Looks through the plug-ins first and then the three track types, and stops at the first file
// that belongs to no library.
bool DfVelvoManager::isOldUserContentAvailable() const
{
    return std::ranges::any_of(subfolders(preferences().factoryPlugInFolder()),
               [&](const QString& plugIn) { return !oldUserSettings(plugInSettings(plugIn)).isEmpty(); })
        || std::ranges::any_of(std::array {"Real", "Software", "Master"},
            [&](const char* trackType) { return !oldUserCategories(trackType).isEmpty(); });
}

// ---- All libraries that are switched on ----------------------------------------------------------------------------

QStringList DfVelvoManager::enabledCategoryNamesForTrackType(const QString& trackType) const
{
    // Here the listed categories are added to those from the folder, whereas the lookup for a
    // single library uses one or the other.
    QStringList categories;
    for (const auto& library : enabledInstrLibraries()) {
        if (library.key == velvoKey::oldUser)
            categories += oldUserCategories(trackType);
        else if (hasFolderOfItsOwn(library))
            categories += subfolders(channelStrips(trackType, {}).folderIn(library.instrumentLibrary));
        categories += listedCategories(library, trackType);
    }
    categories.removeDuplicates();
    sortByName(categories);
    return categories;
}

QStringList DfVelvoManager::enabledChannelStripsForTrackTypeAndCategory(
    const QString& trackType, const QString& category) const
{
    return enabledSettings(channelStrips(trackType, category));
}

QStringList DfVelvoManager::enabledSettingsForPlugIn(const QString& plugIn) const
{
    return enabledSettings(plugInSettings(plugIn));
}

// Settles clashes of file names in two passes. Listed and shared files go in first and folders of
// the libraries' own second, so a file in such a folder replaces a listed one of the same name,
// whichever library that came from. In the second pass the first library in sorted order wins: if
// A and B both have "Piano.cst", B's goes in first and A's replaces it.
QStringList DfVelvoManager::enabledSettings(const Place& place) const
{
    const auto libraries = sorted(enabledInstrLibraries());
    QMap<QString, QString> byName;  // later files replace earlier ones of the same name
    const auto add = [&](const QStringList& files) {
        for (const auto& path : files)
            byName[nameOf(path)] = path;
    };
    for (const auto& library : libraries)
        add(library.key == velvoKey::oldUser ? oldUserSettings(place) : listedSettings(library, place));
    for (const auto& library : libraries | std::views::reverse)  // in reverse, so that the user's own settings win
        if (hasFolderOfItsOwn(library))
            add(filesIn(place.folderIn(library.instrumentLibrary), place.extension));
    QStringList files = byName.values();
    sortByName(files);
    return files;
}

// ---- Folders -------------------------------------------------------------------------------------------------------

QStringList DfVelvoManager::settingsFolders(const Place& place) const
{
    // The shared folder comes first and is not checked, so the result is never empty and may name
    // a folder that does not exist. Folders of the libraries are added only if they exist.
    QStringList folders {place.sharedFolder()};
    // The test for an empty path matters because folderIn() would otherwise give a path from the
    // root of the disk, such as "/Track Settings/Software".
    for (const auto& library : m_libraries)  // including those that are hidden, as they are part of another one
        if (const auto folder = place.folderIn(library.instrumentLibrary);
            !library.instrumentLibrary.isEmpty() && isFolder(folder))
            folders.append(folder);
    return folders;
}

QStringList DfVelvoManager::allTrackSettingsFoldersForTrackType(const QString& trackType) const
{
    return settingsFolders(channelStrips(trackType, {}));
}

QStringList DfVelvoManager::allPlugInSettingsFoldersForPlugInName(const QString& plugIn) const
{
    return settingsFolders(plugInSettings(plugIn));
}

QStringList DfVelvoManager::allSamplerInstrumentsPaths() const
{
    QStringList folders {preferences().factorySamplerInstrumentsFolder()};
    for (const auto& library : m_libraries)
        if (const auto folder = library.instrumentLibrary + "/Sampler/Sampler Instruments";
            !library.instrumentLibrary.isEmpty() && isFolder(folder))
            appendOnce(folders, folder);
    return folders;
}

QStringList DfVelvoManager::availableInstrLibPaths() const
{
    // Everything is collected first and checked at the end, so here the factory folder is dropped
    // too if it does not exist.
    QStringList folders {preferences().factoryInstrLibFolder()};
    for (const auto& library : m_libraries)
        appendOnce(folders, library.instrumentLibrary);
    folders.removeIf([](const QString& folder) { return !isFolder(folder); });
    return folders;
}

QStringList DfVelvoManager::availableLoopPaths() const
{
    QStringList folders;
    // The single loopsLibrary counts only if the library has no list of loop folders.
    for (const auto& library : loopLibraries())
        folders += library.loopFolders.isEmpty() ? QStringList(library.loopsLibrary) : library.loopFolders;
    folders.removeIf([](const QString& folder) { return !isFolder(folder); });
    return folders;
}

// Gives the default place of the whole library, not of the path inside it: for "/X/Jam/Beats" in
// the library "Jam" by "Acme" at "/X/Jam", the result is "Acme/Jam" in the factory loop folder.
// The first library that matches decides.
QString DfVelvoManager::defaultLoopLibraryPathForRelocatedPath(const QString& path) const
{
    for (const auto& library : loopLibraries()) {
        // The added slash keeps "/X/Jam 2" from counting as a part of "/X/Jam".
        if (path != library.loopsLibrary && !path.startsWith(library.loopsLibrary + '/'))
            continue;
        // The default path contains the maker's name, so without a known maker there is none to
        // give.
        if (library.manufacturer == unknownManufacturer)
            return {};
        const auto name = library.displayName.startsWith("Brimble") ? "Korvan Loops for Brimble" : library.displayName;
        return preferences().factoryLoopLibraryFolder() + '/' + library.manufacturer + '/' + name;
    }
    return {};
}

// Takes the type, category and file from the last three parts of the path, so a path with fewer
// parts gives false. For ".../Software/Keys/Piano.cst" it looks for "Keys/Piano.cst" in each
// "Software" folder except the user's, hidden libraries included.
bool DfVelvoManager::trackSettingExistsInNonUserFolder(const QString& path) const
{
    const auto trackType = path.section('/', -3, -3);
    const auto ofUser = preferences().userTrackSettingsFolder() + '/' + trackType;
    return !trackType.isEmpty()
        && std::ranges::any_of(allTrackSettingsFoldersForTrackType(trackType), [&](const QString& folder) {
               return folder != ofUser && QFileInfo::exists(folder + '/' + path.section('/', -2));
           });
}

// Works like the check for track settings, but one level less deep: the folder right above the
// file has to be named after the plug-in.
bool DfVelvoManager::plugInSettingExistsInNonUserFolder(const QString& path) const
{
    const auto plugIn = path.section('/', -2, -2);
    const auto ofUser = preferences().userPlugInFolder() + '/' + plugIn;
    return !plugIn.isEmpty()
        && std::ranges::any_of(allPlugInSettingsFoldersForPlugInName(plugIn),
            [&](const QString& folder) { return folder != ofUser && QFileInfo::exists(folder + '/' + nameOf(path)); });
}

// The machine's folder comes first. None of these folders is checked, so callers have to cope with
// missing ones.
QStringList DfVelvoManager::lanternfoldTemplatePaths() const
{
    const auto ofMachine = applicationSupportFolder(Domain::Machine) / "Brimble/Lanternfold";
    QStringList folders {QString::fromStdString(ofMachine.string())};
    for (const auto& library : m_libraries)
        if (!library.templates.isEmpty())
            folders.append(library.templates);
    return folders;
}

QStringList DfVelvoManager::lanternfoldTemplates() const
{
    QStringList files;
    // AllEntries lets templates that are folders through as well as plain files, and CaseSensitive
    // makes the endings match in lower case only. A missing folder simply adds nothing.
    for (const auto& folder : lanternfoldTemplatePaths())
        for (const auto& name : QDir(folder).entryList({"*.ltfd", "*.qltfd"}, QDir::AllEntries | QDir::CaseSensitive))
            files.append(folder + '/' + name);
    return files;
}
