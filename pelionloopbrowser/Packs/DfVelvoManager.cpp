/*
 * Keeps the installed libraries and their on/off flags in m_libraries and mirrors them in the user
 * settings. updateLibraries() rebuilds the list from the factory, stored, registered and
 * third-party libraries and the loop folders, while enableLibraries() and setAllLibrariesEnabled()
 * change the flags. Each of these stores its result through setAllLibraries(), and changed flags
 * are then made known by announce(). Loop flags are also written to m_loops, folder by folder.
 */
#include "pelionloopbrowser/Packs/DfVelvoManager.h"

#include <QDir>
#include <QScopedValueRollback>
#include <algorithm>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "pelionloopbrowser/Packs/InstalledLibraries.h"
#include "pelionloopbrowser/Packs/Paths.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

constexpr const char* databaseKey = "QVDDatabase9";
constexpr const char* versionKey = "QVDVersion9";
constexpr const char* currentVersion = "9.3";

UserSettings& userSettings() { return UserSettings::standard(); }

// If the versions differ, the stored database is not read, and the constructor enables all
// libraries.
bool isStoredVersionCurrent() { return userSettings().stringForKey(versionKey) == currentVersion; }

VelvoLibraries those(VelvoLibraries libraries, const std::function<bool(const VelvoLibrary&)>& areWanted)
{
    libraries.removeIf([&](const VelvoLibraries::iterator& library) { return !areWanted(*library); });
    return libraries;
}

// The pop-up can only show one library or all.
bool isOneOrAll(const VelvoLibraries& enabled, const VelvoLibraries& all)
{
    // Of 3 libraries, 1 or 3 enabled ones pass, 0 or 2 do not. With no libraries at all, 0 == 0
    // passes.
    return enabled.size() == 1 || enabled.size() == all.size();
}

}  // namespace

DfVelvoManager::DfVelvoManager(std::unique_ptr<LoopFolders> loops) : m_loops(std::move(loops))
{
    const auto& preferences = LBPreferences::sharedPreferences();
    for (const auto& folder : {preferences.userLoopIndexFolder(), preferences.userLoopLibrarySingleFileFolder()})
        QDir().mkpath(folder);
    updateLibraries();
    // No notification here: observers would call the singleton during its construction.
    if (!isStoredVersionCurrent() || !hasValidSelection())
        setAllLibraries(withAllEnabled());
    // Written only after updateLibraries(), which has to see the old version in order to skip a
    // database stored under it.
    userSettings().setValue(currentVersion, versionKey);

    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(loopbrowser::loopLibraryWillChange, [this] {
        if (m_ignoresNotifications)
            return;
        updateLibraries();
        // If a library was added switched off, a selection of 3 of 3 becomes 3 of 4, which the
        // pop-up cannot show; then all are enabled.
        if (!hasValidSelection())
            setAllLibrariesEnabled();
    }));
    m_observations.push_back(center.addObserver(loopbrowser::hiddenPrefsChanged, [this] {
        if (m_ignoresNotifications)
            return;
        updateLibraries();
        announce(VelvoSide::Loops);
    }));
}

DfVelvoManager::~DfVelvoManager() = default;

// ---- What is installed ---------------------------------------------------------------------------------------------

void DfVelvoManager::updateLibraries()
{
    // The factory list is kept unaltered because dropMissing() needs it after the other steps have
    // worked on `libraries`. The result is saved at the end, but nothing is posted here.
    const auto factory = velvo::factoryLibraries();
    auto libraries = factory;
    if (isStoredVersionCurrent())
        velvo::addStored(libraries, userSettings().value(databaseKey).toMap());
    velvo::addRegistered(libraries);
    velvo::addThirdParty(libraries);
    velvo::followLoopFolders(libraries, *m_loops);
    velvo::dropMissing(libraries, factory, *m_loops);

    m_listedSettings.clear();
    // Gathered before the oldUser library may be removed below, so the set also has what that
    // library lists.
    for (const auto& library : libraries)
        for (const auto* list : {&library.listedChannelStrips, &library.listedPlugInSettings})
            m_listedSettings.unite({list->begin(), list->end()});
    if (!isOldUserContentAvailable())
        libraries.remove(velvoKey::oldUser);
    setAllLibraries(libraries);
}

void DfVelvoManager::setAllLibraries(const VelvoLibraries& libraries)
{
    // The stored map is replaced as a whole, so a library that is absent from `libraries` loses
    // its stored entry too.
    m_libraries = libraries;
    QVariantMap stored;
    for (const auto& library : libraries)
        stored[library.key] = library.toPropertyList();
    userSettings().setValue(stored, databaseKey);
}

VelvoLibraries DfVelvoManager::instrumentLibraries() const
{
    return those(m_libraries, &VelvoLibrary::isInstrumentLibrary);
}

VelvoLibraries DfVelvoManager::enabledInstrLibraries() const
{
    return those(instrumentLibraries(), &VelvoLibrary::hasInstrumentsEnabled);
}

VelvoLibraries DfVelvoManager::loopLibraries() const { return those(m_libraries, &VelvoLibrary::isLoopLibrary); }

VelvoLibraries DfVelvoManager::enabledLoopLibraries() const
{
    return those(loopLibraries(), &VelvoLibrary::hasLoopsEnabled);
}

bool DfVelvoManager::isUserInstrLibEnabled() const
{
    const auto ofUser = enabledInstrLibraries().value(velvoKey::user);
    return isFolder(ofUser.instrumentLibrary);
}

bool DfVelvoManager::isAnyKorvanVelvoAvailable() const
{
    return std::ranges::any_of(m_libraries, [](const VelvoLibrary& library) {
        return library.isByKorvan() && library.key != velvoKey::brimble && !library.key.startsWith("Brimble ");
    });
}

QString DfVelvoManager::velvoDisplayNameOfLibrary(const VelvoLibrary& library, VelvoSide side)
{
    if (library.key != velvoKey::user)
        return library.displayName;
    return LBResourceProvider::localizedString(side == VelvoSide::Instruments ? "My Brimble Settings" : "My Loops");
}

QString DfVelvoManager::velvoManufacturerNameOfLibrary(const VelvoLibrary& library)
{
    return library.manufacturer == unknownManufacturer ? LBResourceProvider::localizedString("Other")
                                                       : library.manufacturer;
}

// ---- What is switched on -------------------------------------------------------------------------------------------

bool DfVelvoManager::hasValidSelection() const
{
    return isOneOrAll(enabledInstrLibraries(), instrumentLibraries())
        && isOneOrAll(enabledLoopLibraries(), loopLibraries());
}

// For loops this writes to m_loops at once, before the caller has stored the changed library. A
// library without loopFolders is treated as having a single folder, loopsLibrary.
void DfVelvoManager::setEnabled(VelvoLibrary& library, VelvoSide side, bool enabled)
{
    if (side == VelvoSide::Instruments) {
        library.hasInstrumentsEnabled = enabled;
        return;
    }
    library.hasLoopsEnabled = enabled;
    const auto folders = library.loopFolders.isEmpty() ? QStringList(library.loopsLibrary) : library.loopFolders;
    for (const auto& folder : folders)
        m_loops->setEnabled(folder, enabled);
}

void DfVelvoManager::enableLibraries(VelvoSide side, const std::function<bool(const VelvoLibrary&)>& isWanted)
{
    // The flags are changed in a copy while the loop reads m_libraries, so `isWanted` sees each
    // library with its former flags.
    auto libraries = m_libraries;
    for (const auto& library : side == VelvoSide::Instruments ? instrumentLibraries() : loopLibraries())
        setEnabled(libraries[library.key], side, isWanted(library));
    setAllLibraries(libraries);
    // Counted after saving, so the new flags decide: choosing one of 3 libraries gives 1 == 3, and
    // loops on missing disks are disabled; "Show All" gives 3 == 3, and they are enabled.
    if (side == VelvoSide::Loops)
        setMissingLoopsEnabled(enabledLoopLibraries().size() == loopLibraries().size());
    announce(side);
}

// Loops on a missing disk belong to no library. They are enabled or disabled with the others, for when the disk is
// back.
void DfVelvoManager::setMissingLoopsEnabled(bool enabled)
{
    for (const auto& folder : m_loops->folders())
        if (!isFolder(folder))
            m_loops->setEnabled(folder, enabled);
}

VelvoLibraries DfVelvoManager::withAllEnabled()
{
    auto libraries = m_libraries;
    for (auto& library : libraries) {
        setEnabled(library, VelvoSide::Instruments, true);
        // Without this check, setEnabled() would pass an empty path to m_loops for a library that
        // has no loops.
        if (!library.loopFolders.isEmpty() || !library.loopsLibrary.isEmpty())
            setEnabled(library, VelvoSide::Loops, true);
    }
    setMissingLoopsEnabled(true);
    return libraries;
}

void DfVelvoManager::setAllLibrariesEnabled()
{
    setAllLibraries(withAllEnabled());
    announce(VelvoSide::Instruments);
    announce(VelvoSide::Loops);
}

void DfVelvoManager::announce(VelvoSide side)
{
    // The manager observes loopLibraryWillChange itself. Without the guard, switching off all of
    // several libraries would fail hasValidSelection() in that observer, which would switch
    // everything on again.
    const QScopedValueRollback guard(m_ignoresNotifications, true);
    auto& center = NotificationCenter::defaultCenter();
    if (side == VelvoSide::Instruments) {
        center.post(instrumentLibraryChangedNotification);
        return;
    }
    // The new flags are already saved when the first of the pair is posted.
    center.post(loopbrowser::loopLibraryWillChange);
    center.post(loopbrowser::loopLibraryChanged);
}
