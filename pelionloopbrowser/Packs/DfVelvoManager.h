// Which libraries of settings and loops are installed, and which of them the user has switched on.
//
//     auto& packs = DfVelvoManager::sharedVelvoManager();
//     for (const auto& library : packs.sortedInstrumentLibrariesForTrackType("Software"))
//         for (const auto& category : packs.categoryNamesForTrackTypeAndVelvoKeyName("Software", library.key))
//             ...packs.channelStripsForTrackTypeAndCategoryAndVelvoKeyName("Software", category, library.key)
//
// The list of libraries is updated when loopbrowser::loopLibraryWillChange is posted. Code that displays libraries and
// observes this notification must first call sharedVelvoManager(), so that the manager is notified before it. Settings
// are read from disk in each call, so new ones appear at once. A track type is "Real", "Software" or "Master". Main
// thread only.
#pragma once

#include <QObject>
#include <QSet>
#include <functional>
#include <optional>
#include <vector>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "pelionloopbrowser/Packs/LoopFolders.h"
#include "pelionloopbrowser/Packs/VelvoLibrary.h"
#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observation.h"

class QComboBox;
class QMenu;
class QPoint;

class DfVelvoManager : public QObject, public JxSingleton<DfVelvoManager> {
    Q_OBJECT
public:
    // Posted when libraries of settings were enabled or disabled. For loops see LoopBrowserNotifications.h.
    static constexpr NotificationName<> instrumentLibraryChangedNotification {"DfVelvoInstrLibraryChanged"};

    static DfVelvoManager& sharedVelvoManager() { return sharedInstance(); }

    explicit DfVelvoManager(std::unique_ptr<LoopFolders> loops = LoopFolders::ofSearchEngine());
    ~DfVelvoManager() override;

    // ---- Libraries. The instrument side has settings, the loop side loops; a library can have both.

    VelvoLibraries instrumentLibraries() const;
    VelvoLibraries enabledInstrLibraries() const;
    QList<VelvoLibrary> sortedInstrLibraries() const { return sorted(instrumentLibraries()); }
    VelvoLibraries loopLibraries() const;
    VelvoLibraries enabledLoopLibraries() const;
    QList<VelvoLibrary> sortedLoopLibraries() const { return sorted(loopLibraries()); }

    static QString velvoDisplayNameOfLibrary(const VelvoLibrary& library, VelvoSide side);
    static QString velvoManufacturerNameOfLibrary(const VelvoLibrary& library);

    // Enables the libraries for which `isWanted` returns true, and disables the others; saves and announces the change.
    void enableLibraries(VelvoSide side, const std::function<bool(const VelvoLibrary&)>& isWanted);
    void setAllLibrariesEnabled();

    // ---- Settings of one library, enabled or not. nullopt if there is no such library.

    QList<VelvoLibrary> sortedInstrumentLibrariesForTrackType(const QString& trackType) const;
    std::optional<QStringList> categoryNamesForTrackTypeAndVelvoKeyName(
        const QString& trackType, const QString& key) const;
    // Full paths, by their names.
    std::optional<QStringList> channelStripsForTrackTypeAndCategoryAndVelvoKeyName(
        const QString& trackType, const QString& category, const QString& key) const;

    // ---- Folders. The factory folder comes first, and is included even if it does not exist.

    QStringList allTrackSettingsFoldersForTrackType(const QString& trackType) const;
    // True if the factory folders contain settings that belong to no library.
    bool isOldUserContentAvailable() const;

    // ---- Pop-ups and menus

    // Fills the pop-up, with which the user enables a single library, all or none.
    void setupLoopLibrPopUp(QComboBox& popUp);

    // ---- Offered: Corvina does not call these ----

    bool isUserInstrLibEnabled() const;
    std::optional<QStringList> settingsForPlugInNameAndVelvoKeyName(const QString& plugIn, const QString& key) const;

    // Settings of all enabled libraries. If two have the same name, the one in a library's own folder is used.
    QStringList enabledCategoryNamesForTrackType(const QString& trackType) const;
    QStringList enabledChannelStripsForTrackTypeAndCategory(const QString& trackType, const QString& category) const;
    QStringList enabledSettingsForPlugIn(const QString& plugIn) const;

    // The factory folder comes first, and is included even if it does not exist.
    QStringList allPlugInSettingsFoldersForPlugInName(const QString& plugIn) const;
    QStringList allSamplerInstrumentsPaths() const;
    QStringList availableInstrLibPaths() const;
    // The original location of loops that are now at `path`; empty if they belong to no library.
    QString defaultLoopLibraryPathForRelocatedPath(const QString& path) const;
    // Whether a setting of that name and category would hide one that was not created by the user.
    bool trackSettingExistsInNonUserFolder(const QString& path) const;
    bool plugInSettingExistsInNonUserFolder(const QString& path) const;
    QStringList lanternfoldTemplatePaths() const;
    // Fills the pop-up, with which the user enables a single library, all or none.
    void setupInstrLibrPopUp(QComboBox& popUp);
    void popUpContextLoopsMenu(const QPoint& globalPosition, QWidget* view);
    // Menus of settings. The data() of an action is the path of its file.
    void setupChannelStripsMenuForTrackType(QMenu& menu, const QString& trackType) const;
    void setupPlugInSettingsMenuForPlugInName(QMenu& menu, const QString& plugIn) const;
    static void setupFlatChannelStripsMenuForTrackTypeAndCategory(
        QMenu& menu, const QString& trackType, const QString& category);
    static void deleteSharedVelvoManager() { releaseSharedInstance(); }
    const VelvoLibraries& allLibraries() const { return m_libraries; }
    // True if there is a library that comes neither with the consumer product nor from a third party.
    bool isAnyKorvanVelvoAvailable() const;
    QStringList availableLoopPaths() const;
    QStringList lanternfoldTemplates() const;

private:
    struct Place;  // the location of one kind of settings in the folder of each library
    VelvoLibrary instrumentLibrary(const QString& key) const;
    static Place channelStrips(const QString& trackType, const QString& category);
    static Place plugInSettings(const QString& plugIn);
    static QStringList listedSettings(const VelvoLibrary& library, const Place& place);
    QStringList oldUserSettings(const Place& place) const;
    QStringList oldUserCategories(const QString& trackType) const;
    std::optional<QStringList> settings(const Place& place, const QString& key) const;
    QStringList enabledSettings(const Place& place) const;
    QStringList settingsFolders(const Place& place) const;

    void updateLibraries();
    void setAllLibraries(const VelvoLibraries& libraries);
    void setEnabled(VelvoLibrary& library, VelvoSide side, bool enabled);
    void setMissingLoopsEnabled(bool enabled);
    VelvoLibraries withAllEnabled();
    bool hasValidSelection() const;
    void announce(VelvoSide side);

    void setupLibraryPopUp(QComboBox& popUp, VelvoSide side);

    std::unique_ptr<LoopFolders> m_loops;
    VelvoLibraries m_libraries;
    QSet<QString> m_listedSettings;       // of all libraries
    bool m_ignoresNotifications = false;  // set while this object posts notifications
    std::vector<Observation> m_observations;
};
