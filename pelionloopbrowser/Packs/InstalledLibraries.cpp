#include "pelionloopbrowser/Packs/InstalledLibraries.h"

#include <pwd.h>
#include <unistd.h>

#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QSet>
#include <algorithm>
#include <array>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Packs/Paths.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/PropertyList.h"

namespace {

const LBPreferences& preferences() { return LBPreferences::sharedPreferences(); }

QString textOf(const std::filesystem::path& path) { return QFile::decodeName(path.c_str()); }

QString machineFolder(const char* name) { return textOf(applicationSupportFolder(Domain::Machine) / name); }

std::optional<QVariantMap> dictionaryFile(const QString& path)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        return std::nullopt;
    const auto contents = readPropertyList(file.readAll());
    return contents.typeId() == QMetaType::QVariantMap ? std::optional(contents.toMap()) : std::nullopt;
}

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
    const auto contents = entry.toMap();
    return std::ranges::any_of(keys, [&](const char* key) { return contents.contains(key); });
}

// The installer knows who owns a folder now; whoever claims it, too, has it from former times.
void takeFoldersFromOthers(VelvoLibraries& libraries, const VelvoLibrary& package)
{
    for (auto& library : libraries) {
        if (library.key == package.key)
            continue;
        for (const auto path : {&VelvoLibrary::instrumentLibrary, &VelvoLibrary::loopsLibrary, &VelvoLibrary::receipt})
            if (isSamePath(library.*path, package.*path))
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

// A file that was listed in another place and is there no more has moved here.
void addListed(QStringList& listed, const QStringList& found)
{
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
    auto& brimble = libraries[velvoKey::brimble];
    const auto isPartsLoops = [&](const QString& folder) { return isSamePath(folder, part.loopsLibrary); };
    if (!part.loopsLibrary.isEmpty() && std::ranges::none_of(brimble.loopFolders, isPartsLoops))
        brimble.loopFolders.append(part.loopsLibrary);
    const auto& settings = part.instrumentLibrary;
    if (settings.isEmpty() || isSamePath(settings, preferences().factoryInstrLibFolder()))
        return;
    addListed(brimble.listedChannelStrips, filesBelow(settings + "/Track Settings", "cst"));
    addListed(brimble.listedPlugInSettings, filesBelow(settings + "/Plug-In Settings", "pst"));
}

void addPackage(VelvoLibraries& libraries, VelvoLibrary package)
{
    for (const auto path : {&VelvoLibrary::instrumentLibrary, &VelvoLibrary::loopsLibrary, &VelvoLibrary::receipt,
             &VelvoLibrary::templates})
        if (!(package.*path).isEmpty())
            package.*path = resolvedPath((package.*path).trimmed());
    if (package.isByKorvan())
        package.manufacturer = "Korvan";
    takeFoldersFromOthers(libraries, package);
    if (package.isByKorvan() && package.key.startsWith("Brimble ") && package.key.contains('.')) {
        addPartOfBrimble(libraries, package);
        package.isHidden = true;
    }

    const auto known = libraries.find(package.key);
    if (known == libraries.end()) {
        package.hasInstrumentsEnabled = true;
        libraries.insert(package.key, package);
        return;
    }
    for (const auto text : {&VelvoLibrary::manufacturer, &VelvoLibrary::instrumentLibrary, &VelvoLibrary::loopsLibrary,
             &VelvoLibrary::receipt, &VelvoLibrary::templates})
        if (!(package.*text).isEmpty())
            (*known).*text = package.*text;
    known->others.insert(package.others);
    known->isHidden |= package.isHidden;
}

// ---- Folders of loops ----------------------------------------------------------------------------------------------

// Takes the folder when it is one of the library's, and returns whether it is.
bool takeLoopFolder(VelvoLibrary& library, const QString& folder)
{
    const auto candidate = std::ranges::find_if(
        library.loopFolders, [&](const QString& candidate) { return isSamePath(candidate, folder); });
    if (candidate != library.loopFolders.end())
        *candidate = folder;
    else if (!isSamePath(library.loopsLibrary, folder))
        return false;
    library.loopsLibrary = folder;
    return true;
}

// Loops that came without a pack. In the factory's library they lie in a folder of their maker.
VelvoLibrary libraryOfLoops(const QString& folder)
{
    const auto path = resolvedPath(folder);
    VelvoLibrary library {.key = path, .displayName = QFileInfo(folder).fileName(), .loopsLibrary = folder};
    const auto factory = resolvedPath(preferences().factoryLoopLibraryFolder()) + '/';
    const auto names = path.startsWith(factory) ? path.mid(factory.size()).split('/') : QStringList();
    if (names.size() == 2)
        library.manufacturer = names[0];
    return library;
}

// ---- What is still there -------------------------------------------------------------------------------------------

bool isInstalled(const VelvoLibrary& library)
{
    if (library.key == velvoKey::oldUser || library.isKept)
        return true;
    if (!library.receipt.isEmpty()) {
        const auto name = "/Receipts/" + QFileInfo(library.receipt).fileName();
        return std::ranges::any_of(std::array {Domain::Machine, Domain::User},
            [&](Domain domain) { return isFolder(textOf(applicationSupportFolder(domain)) + name); });
    }
    return isFolder(library.instrumentLibrary) || isFolder(library.loopsLibrary) || isFolder(library.templates)
        || library.others.contains("_DfDemoSongCurrentPaths");
}

}  // namespace

VelvoLibraries velvo::factoryLibraries()
{
    VelvoLibraries libraries;
    const auto contents = dictionaryFile(textOf(resourceFolder() / "Velvo Libraries.plist")).value_or(QVariantMap());
    for (const auto& [key, entry] : contents.asKeyValueRange()) {
        auto library = VelvoLibrary::fromPropertyList(key, entry.toMap());
        prependFolder(library.listedChannelStrips, preferences().factoryInstrLibFolder());
        prependFolder(library.listedPlugInSettings, preferences().factoryInstrLibFolder());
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
    for (auto& library : libraries)
        library.hasInstrumentsEnabled = library.key != velvoKey::sharedLoops;
    return libraries;
}

void velvo::addStored(VelvoLibraries& libraries, const QVariantMap& stored)
{
    const auto user = libraries.value(velvoKey::user);
    for (const auto& [key, entry] : stored.asKeyValueRange()) {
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
    const auto registry = dictionaryFile(path);
    if (!registry) {
        logText("Missing plist: \"" + path.toStdString() + "\"");
        return;
    }
    for (const auto& [key, entry] : registry->asKeyValueRange()) {
        if (isPackage(entry))
            addPackage(libraries, VelvoLibrary::fromPropertyList(key, entry.toMap()));
        else
            logText("Invalid entry found in \"" + path.toStdString() + "\" for key \"" + key.toStdString() + "\"");
    }
}

void velvo::addThirdParty(VelvoLibraries& libraries)
{
    const auto root = machineFolder("Brimble Content");
    for (const auto& manufacturer : subfolders(root)) {
        for (const auto& product : subfolders(root + '/' + manufacturer)) {
            const auto folder = root + '/' + manufacturer + '/' + product + "/Instrument Library";
            if (!isFolder(folder))
                continue;
            const auto isThere = [&](const VelvoLibrary& library) {
                return isSamePath(library.instrumentLibrary, folder);
            };
            if (std::ranges::any_of(libraries, isThere))
                continue;
            // Two makers can have a product of the same name.
            const bool isTaken = isFolder(libraries.value(product).instrumentLibrary);
            const auto key = isTaken ? manufacturer + '/' + product : product;
            if (const auto known = libraries.find(key); known != libraries.end())
                known->instrumentLibrary = folder;  // it was moved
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
    QStringList searched;
    for (const auto& folder : loops.folders()) {
        if (isFolder(folder) && loops.isEmpty(folder) && !loops.isIndexing())
            loops.forget(folder);
        else
            searched.append(folder);
    }
    for (auto& library : libraries)
        if (std::ranges::none_of(
                searched, [&](const QString& folder) { return isSamePath(folder, library.loopsLibrary); }))
            library.loopsLibrary.clear();
    for (const auto& folder : searched) {
        auto owner =
            std::ranges::find_if(libraries, [&](VelvoLibrary& library) { return takeLoopFolder(library, folder); });
        if (owner == libraries.end()) {
            const auto library = libraryOfLoops(folder);
            owner = libraries.insert(library.key, library);
        }
        owner->hasLoopsEnabled = loops.isEnabled(folder);
    }
}

void velvo::dropMissing(VelvoLibraries& libraries, const VelvoLibraries& factory, LoopFolders& loops)
{
    libraries.removeIf([&](const VelvoLibraries::iterator& entry) {
        if (isInstalled(*entry) || loops.isOnTheWeb(entry->loopsLibrary))
            return false;
        loops.setEnabled(entry->loopsLibrary, false);
        return true;
    });
    for (auto& library : libraries) {
        if (library.manufacturer.isEmpty())
            library.manufacturer = unknownManufacturer;
        if (const auto name = factory.value(library.key).displayName; !name.isEmpty())
            library.displayName = name;
        if (library.displayName.isEmpty())
            library.displayName = library.key;
    }
}
