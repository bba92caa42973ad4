/*
 * Builds the table of libraries in steps that all work on the same VelvoLibraries: the bundled
 * list, the stored values, the registered packages, the folders of other makers and the folders of
 * loops, and finally the removal of what is gone. Each step reads what is already in the table, so
 * their order matters. Stored values are laid over the factory entries, packages and folders fill
 * in or correct paths, and the removal judges by those paths. Paths are compared in resolved form
 * in most steps, so that two spellings of a folder do not become two libraries.
 */
#include "pelionloopbrowser/Packs/InstalledLibraries.h"

#include <pwd.h>
#include <unistd.h>

#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <algorithm>
#include <array>
#include <utility>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Packs/Paths.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

const LBPreferences& preferences() { return LBPreferences::sharedPreferences(); }

QString textOf(const std::filesystem::path& path) { return QFile::decodeName(path.c_str()); }

QString machineFolder(const char* name) { return textOf(applicationSupportFolder(Domain::Machine) / name); }

// The account's full name ends at the first comma, as other details can follow it: "Some Name,Room
// 5" gives "Some Name". The login name stands in for an empty one, and without an account the
// result is empty.
QString userName()
{
    const auto* account = getpwuid(getuid());
    if (!account)
        return {};
    const auto fullName = QString::fromLocal8Bit(account->pw_gecos).section(',', 0, 0);
    return fullName.isEmpty() ? QString::fromLocal8Bit(account->pw_name) : fullName;
}

void prependFolder(QStringList& names, const QString& folder)
{
    for (auto& name : names)
        name.prepend(folder + '/');
}

// ---- Registered packages -------------------------------------------------------------------------------------------

bool isPackage(const QVariant& entry)
{
    constexpr const char* keys[] = {"Instrument Library", "Receipt", "Korvan Loops Library", "Demo Songs",
        "Lanternfold Templates", "Show Content Update", "_DfKeyName_VelvoContentUpdatePath"};
    // One of the keys is enough, whatever its value. An entry that is not a map turns into an
    // empty one here and is thus refused.
    const auto contents = entry.toMap();
    return std::ranges::any_of(keys, [&](const char* key) { return contents.contains(key); });
}

// The installers' list determines who owns a folder; other claims are outdated.
void leaveFoldersToTheirOwners(VelvoLibraries& libraries, VelvoLibraries& packages)
{
    // Each kind of path has its own owners, so one package can own a folder of loops while another
    // owns the settings.
    for (const auto path : {&VelvoLibrary::instrumentLibrary, &VelvoLibrary::loopsLibrary, &VelvoLibrary::receipt}) {
        QHash<QString, QString> owners;
        // If two packages name the same folder, the one visited last owns it. The loop below then
        // clears the claim of the other, as it goes through the packages too.
        for (const auto& package : std::as_const(packages))
            if (!(package.*path).isEmpty())
                owners[package.*path] = package.key;
        // A folder that no package claims falls back to the library's own key and is left alone.
        // The paths in the table are resolved for the lookup, while those of the packages already
        // are, thanks to packageOf().
        for (auto* table : {&libraries, &packages})
            for (auto& library : *table)
                if (owners.value(resolvedPath(library.*path), library.key) != library.key)
                    (library.*path).clear();
    }
}

QStringList filesBelow(const QString& folder, const QString& extension)
{
    QStringList files;
    for (QDirIterator all(folder, {"*." + extension}, QDir::Files, QDirIterator::Subdirectories); all.hasNext();)
        files.append(all.next());
    return files;
}

// Adds the files that were found. A listed file of the same name that no longer exists has moved, and is removed.
void addListed(QStringList& listed, const QStringList& found)
{
    // A path that is both listed and found is taken out and added again at the end, so it stays in
    // the list once. If "/Old/Piano.cst" is listed and "/New/Piano.cst" is found, the old path
    // goes if its file is gone, and both stay if it still exists. Only the file name counts for
    // this, not the category.
    const QSet<QString> paths(found.begin(), found.end());
    QSet<QString> names;
    for (const auto& path : found)
        names.insert(QFileInfo(path).fileName());
    listed.removeIf([&](const QString& path) {
        return paths.contains(path) || (names.contains(QFileInfo(path).fileName()) && !QFileInfo::exists(path));
    });
    listed += found;
}

// The consumer product comes in several packages, which the user sees as one library.
void addPartOfBrimble(VelvoLibraries& libraries, const VelvoLibrary& part)
{
    // Creates the entry if the table does not have one yet.
    auto& brimble = libraries[velvoKey::brimble];
    const auto isPartsLoops = [&](const QString& folder) { return isSamePath(folder, part.loopsLibrary); };
    if (!part.loopsLibrary.isEmpty() && std::ranges::none_of(brimble.loopFolders, isPartsLoops))
        brimble.loopFolders.append(part.loopsLibrary);
    // Files in the factory folder cannot be told apart as belonging to this part, since other
    // libraries list files there too. Only a separate folder is searched.
    const auto& settings = part.instrumentLibrary;
    if (settings.isEmpty() || isSamePath(settings, preferences().factoryInstrLibFolder()))
        return;
    addListed(brimble.listedChannelStrips, filesBelow(settings + "/Track Settings", "cst"));
    addListed(brimble.listedPlugInSettings, filesBelow(settings + "/Plug-In Settings", "pst"));
}

// Resolves the paths at once, because leaveFoldersToTheirOwners() uses them as they are to look up
// owners.
VelvoLibrary packageOf(const QString& key, const QVariantMap& entry)
{
    auto package = VelvoLibrary::fromPropertyList(key, entry);
    for (const auto path : {&VelvoLibrary::instrumentLibrary, &VelvoLibrary::loopsLibrary, &VelvoLibrary::receipt,
             &VelvoLibrary::templates})
        package.*path = resolvedPath((package.*path).trimmed());
    if (package.isByKorvan())
        package.manufacturer = "Korvan";
    return package;
}

void addPackage(VelvoLibraries& libraries, VelvoLibrary package)
{
    // A part is recognised by its key, which needs both the prefix and a dot, as in "Brimble 1.2".
    // It still gets an entry of its own, but a hidden one, so that lookups through the whole table
    // find its folders.
    if (package.isByKorvan() && package.key.startsWith("Brimble ") && package.key.contains('.')) {
        addPartOfBrimble(libraries, package);
        package.isHidden = true;
    }

    // Looked up only now, since addPartOfBrimble() may have added an entry to the table.
    const auto known = libraries.find(package.key);
    if (known == libraries.end()) {
        package.hasInstrumentsEnabled = true;
        // Only a new package is switched on. A known one keeps the user's choice, because the code
        // below does not touch that switch.
        libraries.insert(package.key, package);
        return;
    }
    // Empty values are skipped, so a package that does not name a folder, or has lost its claim to
    // it, does not erase what the table knows.
    for (const auto text : {&VelvoLibrary::manufacturer, &VelvoLibrary::instrumentLibrary, &VelvoLibrary::loopsLibrary,
             &VelvoLibrary::receipt, &VelvoLibrary::templates})
        if (!(package.*text).isEmpty())
            (*known).*text = package.*text;
    known->others.insert(package.others);
    // Once hidden, an entry stays so: a package can hide it here but not show it again.
    known->isHidden |= package.isHidden;
}

// ---- Folders of loops ----------------------------------------------------------------------------------------------

// A library for loops that do not belong to a pack. In the factory library, they are in a folder of their maker.
VelvoLibrary libraryOfLoops(const QString& folder)
{
    // The key is the resolved path, while loopsLibrary keeps the spelling that was passed in,
    // which is the one LoopFolders knows.
    const auto path = resolvedPath(folder);
    VelvoLibrary library {.key = path, .displayName = QFileInfo(folder).fileName(), .loopsLibrary = folder};
    const auto factory = resolvedPath(preferences().factoryLoopLibraryFolder()) + '/';
    // Exactly two levels below the factory folder name a maker: "Acme/Jam" gives "Acme". A folder
    // directly in it, or a deeper one, gets no maker here, and dropMissing() then enters the
    // unknown one.
    const auto names = path.startsWith(factory) ? path.mid(factory.size()).split('/') : QStringList();
    if (names.size() == 2)
        library.manufacturer = names[0];
    return library;
}

// ---- What is still there -------------------------------------------------------------------------------------------

bool isInstalled(const VelvoLibrary& library)
{
    // The old user entry has no folders of its own to check, so it would fail the tests below.
    if (library.key == velvoKey::oldUser || library.isKept)
        return true;
    // A receipt decides alone: without it the library counts as removed, even if its folders
    // remain. Only its name is used, and it is looked for in the Receipts folders of the machine
    // and of the user, wherever the registered path points.
    if (!library.receipt.isEmpty()) {
        const auto name = "/Receipts/" + QFileInfo(library.receipt).fileName();
        return std::ranges::any_of(std::array {Domain::Machine, Domain::User},
            [&](Domain domain) { return isFolder(textOf(applicationSupportFolder(domain)) + name); });
    }
    // One remaining folder is enough.
    return isFolder(library.instrumentLibrary) || isFolder(library.loopsLibrary) || isFolder(library.templates)
        || library.others.contains("_DfDemoSongCurrentPaths");
}

}  // namespace

VelvoLibraries velvo::factoryLibraries()
{
    VelvoLibraries libraries;
    // If the list cannot be read as a map, the loop has nothing to do and the three fixed
    // libraries below are still added.
    const auto contents = readPropertyListFile(resourceFolder() / "Velvo Libraries.plist").toMap();
    for (const auto& [key, entry] : contents.asKeyValueRange()) {
        auto library = VelvoLibrary::fromPropertyList(key, entry.toMap());
        prependFolder(library.listedChannelStrips, preferences().factoryInstrLibFolder());
        prependFolder(library.listedPlugInSettings, preferences().factoryInstrLibFolder());
        // Copied before the names are changed in place, so that each folder is listed twice: "Jam"
        // ends up below the current factory folder and, further back in the list, below the old
        // one.
        auto oldLoops = library.loopFolders;
        prependFolder(library.loopFolders, preferences().korvanFactoryLoopLibraryFolder());
        prependFolder(oldLoops, preferences().oldFactoryLoopLibraryFolder());
        library.loopFolders += oldLoops;
        libraries.insert(key, library);
    }
    const auto add = [&](const VelvoLibrary& library) { libraries.insert(library.key, library); };
    add({.key = velvoKey::user,
        .manufacturer = userName(),
        .instrumentLibrary = preferences().userInstrLibFolder(),
        .loopsLibrary = preferences().userLoopLibrarySingleFileFolder()});
    add({.key = velvoKey::oldUser,
        .displayName = LBResourceProvider::localizedString("Shared Brimble Settings on this computer")});
    add({.key = velvoKey::sharedLoops,
        .displayName = LBResourceProvider::localizedString("Shared Loops on this computer"),
        .loopFolders = {preferences().factoryLoopLibrarySingleFileFolder(),
            preferences().oldFactoryLoopLibrarySingleFileFolder()}});
    // Sets the switch for every entry. The shared loops are the exception, as that library has no
    // instruments.
    for (auto& library : libraries)
        library.hasInstrumentsEnabled = library.key != velvoKey::sharedLoops;
    return libraries;
}

void velvo::addStored(VelvoLibraries& libraries, const QVariantMap& stored)
{
    // Kept aside because a stored entry for the user may replace these values in the loop. They
    // are put back afterwards, so the account's name and the folders from the preferences win over
    // stored ones.
    const auto user = libraries.value(velvoKey::user);
    for (const auto& [key, entry] : stored.asKeyValueRange()) {
        // Merges as property lists, so a stored entry replaces only the values it contains and the
        // rest stays as the factory has it. A key that is not in the table starts from a default
        // library.
        auto merged = libraries.value(key).toPropertyList();
        merged.insert(entry.toMap());
        libraries[key] = VelvoLibrary::fromPropertyList(key, merged);
    }
    auto& ofUser = libraries[velvoKey::user];
    ofUser.manufacturer = user.manufacturer;
    ofUser.instrumentLibrary = user.instrumentLibrary;
    ofUser.loopsLibrary = user.loopsLibrary;
}

void velvo::addRegistered(VelvoLibraries& libraries)
{
    const auto path = machineFolder("Brimble/Package Registry.plist");
    const auto registry = readPropertyListFile(path);
    if (registry.typeId() != QMetaType::QVariantMap) {
        logText("Missing plist: \"" + path.toStdString() + "\"");
        return;
    }
    // All packages are read before the first is added, because the owner of a folder is known only
    // once every claim is in.
    VelvoLibraries packages;
    for (const auto& [key, entry] : registry.toMap().asKeyValueRange()) {
        if (isPackage(entry))
            packages[key] = packageOf(key, entry.toMap());
        else
            logText("Invalid entry found in \"" + path.toStdString() + "\" for key \"" + key.toStdString() + "\"");
    }
    // Has to come before the packages are merged, or an outdated claim would be copied into the
    // table.
    leaveFoldersToTheirOwners(libraries, packages);
    for (const auto& package : std::as_const(packages))
        addPackage(libraries, package);
}

void velvo::addThirdParty(VelvoLibraries& libraries)
{
    QSet<QString> known;
    // Folders that some library already uses, for instance a registered package, are skipped below
    // and do not become a second library.
    for (const auto& library : std::as_const(libraries))
        known.insert(resolvedPath(library.instrumentLibrary));
    const auto root = machineFolder("Brimble Content");
    for (const auto& manufacturer : subfolders(root)) {
        for (const auto& product : subfolders(root + '/' + manufacturer)) {
            const auto folder = root + '/' + manufacturer + '/' + product + "/Instrument Library";
            if (!isFolder(folder) || known.contains(resolvedPath(folder)))
                continue;
            // Two makers can have a product of the same name.
            const bool isTaken = isFolder(libraries.value(product).instrumentLibrary);
            // If "Jam" is in the table and its folder exists, another maker's product gets the key
            // "Acme/Jam". If the folder of "Jam" is gone, the key counts as free, and the entry
            // found under it receives the new folder and keeps its other values.
            const auto key = isTaken ? manufacturer + '/' + product : product;
            if (const auto library = libraries.find(key); library != libraries.end())
                library->instrumentLibrary = folder;  // it was moved
            else
                libraries.insert(key,
                    {.key = key,
                        .displayName = product,
                        .manufacturer = manufacturer,
                        .hasInstrumentsEnabled = true,
                        .instrumentLibrary = folder});
        }
    }
}

void velvo::followLoopFolders(VelvoLibraries& libraries, LoopFolders& loops)
{
    QMap<QString, QString> searched;  // by resolved path
    for (const auto& folder : loops.folders()) {
        const bool isMissing = !isFolder(folder);
        loops.setMissing(folder, isMissing);
        // A folder that exists but has no loops is forgotten, unless it is unfinished. A missing
        // one is still searched for, so its library keeps the path.
        if (!isMissing && loops.isEmpty(folder) && !loops.isUnfinished(folder))
            loops.forget(folder);
        else
            searched[resolvedPath(folder)] = folder;
    }
    for (auto& library : libraries) {
        // Starts without a folder of loops, so a library keeps one only if LoopFolders still knows
        // it.
        const auto former = std::exchange(library.loopsLibrary, {});
        const auto take = [&](const QString& candidate) {
            // Takes the folder out of the map, so it goes to one library only and what remains at
            // the end belongs to none. A hit also replaces the candidate with the spelling from
            // LoopFolders.
            const auto folder = searched.take(resolvedPath(candidate));
            if (folder.isEmpty())
                return candidate;
            library.loopsLibrary = folder;
            library.hasLoopsEnabled = loops.isEnabled(folder);
            return folder;
        };
        for (auto& candidate : library.loopFolders)
            candidate = take(candidate);
        // Tried last, and a later hit replaces an earlier one, so the former folder wins over
        // those in the list if it is still unclaimed.
        take(former);
    }
    // Each folder that no library took becomes a library of its own, with the resolved path as its
    // key.
    for (const auto& folder : std::as_const(searched)) {
        auto library = libraryOfLoops(folder);
        library.hasLoopsEnabled = loops.isEnabled(folder);
        libraries.insert(library.key, library);
    }
}

void velvo::dropMissing(VelvoLibraries& libraries, const VelvoLibraries& factory, LoopFolders& loops)
{
    // Loops on the web have no folder here that could prove them installed, so they are kept on
    // the word of LoopFolders.
    libraries.removeIf([&](const VelvoLibraries::iterator& entry) {
        return !isInstalled(*entry) && !loops.isOnTheWeb(entry->loopsLibrary);
    });
    for (auto& library : libraries) {
        if (library.manufacturer.isEmpty())
            library.manufacturer = unknownManufacturer;
        // A factory name replaces the one in the table, which may come from stored values. The key
        // is the last resort for a library that has no name at all.
        if (const auto name = factory.value(library.key).displayName; !name.isEmpty())
            library.displayName = name;
        if (library.displayName.isEmpty())
            library.displayName = library.key;
    }
}
