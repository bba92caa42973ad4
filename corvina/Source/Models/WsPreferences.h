// Locations of support files, icons, recent settings and recent folders. The preferences themselves are in
// UserSettings::standard(); this class registers their defaults.
//
//     const auto script = WsPreferences::getSupportFileInFolderWithDocument("launch.scpt", "Corvina Callbacks", false);
//
// Paths are absolute, or empty if there is no such file. Functions that involve icons or the open concert
// (`withDocument`) are for the main thread only; the others are thread-safe, but not real-time safe.
#pragma once

#include <QStringList>
#include <QVariantMap>
#include <functional>
#include <vector>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "platform/base/NotificationName.h"
#include "platform/model/application/Picture.h"

class HeldFolder;

class WsPreferences {
public:
    // The preference "ViewingDistance" has changed. Posted without a sender.
    static constexpr NotificationName<> updateViewingDepthNotification {"Update Viewing Depth Notification"};

    // Registers the defaults, and starts to post notifications. Call once, when the program starts.
    static void initialize();
    // Reads defaults for this kind of machine from a folder. BasePreferences.plist is for all machines. Further files
    // have a suffix, and each overrides those before it: the processor's name, the number of processors, both, the
    // letters of the machine's model, the complete model.
    static QVariantMap basePreferences(
        const QString& folder, const QString& processor, int processorCount, const QString& model);

    // The program's name for users.
    static QString appDisplayName();

    // ---- Folders, which need not exist ----

    // Support files of this program and related ones: for all users of the machine, and for the current user.
    static QString localApplicationSupportFolder();
    static QString userApplicationSupportFolder();

    // Settings of plug-ins: the ones that come with the programs, and the user's own.
    static QString factoryPlugInFolder();
    static QString userPlugInFolder();

    // Settings of channel strips. Each type of channel has its own subfolder.
    static QString factoryChannelSettingsFolder();
    static QString userChannelSettingsFolder();
    static QString factoryChannelSettingsFolder(WsChannelType type);
    static QString userChannelSettingsFolder(WsChannelType type);
    static QString channelSettingsFolderName(WsChannelType type);
    // The existing folders for this type, starting with the user's.
    static QStringList channelSettingsFolders(WsChannelType type);
    // The file for a user's setting of that name. Always inside the folder, even if the name contains path separators.
    static QString userChannelSettingPath(const QString& name, WsChannelType type);
    // The folder's name in content packs; empty for types without settings there.
    static QString velvoChannelSettingsFolderName(WsChannelType type);

    static QString audioRecordingsFolder();
    // The folder must exist.
    static void setAudioRecordingsFolder(const QString& path);
    // False if another folder has its name by now, in which others can read or delete more. `folder` is open there.
    static bool isChosenForRecordings(const HeldFolder& folder);

    // ---- Support files ----
    //
    // Searched in this order: the open concert (`withDocument`), the user's files, those for all users, and those that
    // come with the program.

    // Sets the function that returns the folder of the open concert, or an empty path if there is none on disk.
    static void setConcertFolder(std::function<QString()> folder);
    static QString concertFolder();

    // The subfolder with the sampler's instruments.
    static constexpr const char* samplerInstrumentFolderName = "Sampler/Sampler Instruments";

    // The existing folders of that name, without those on disks that do not answer. `createUserFolder` creates the
    // user's folder if it is missing.
    static QStringList buildSupportFolderListWithDocumentCreateUserFolder(
        const QString& folderName, bool withDocument, bool createUserFolder);
    // Whether these include the open concert: the preference "scanConcerts", read only once.
    static bool documentScanningEnabled();

    // All files with that path relative to a support folder, and the first of them. These always search the open
    // concert, too, if `withDocument` is set.
    static QStringList findSupportFileWithDocument(const QString& relativePath, bool withDocument);
    static QString getSupportFileWithDocument(const QString& relativePath, bool withDocument);
    static QString getSupportFileInFolderWithDocument(
        const QString& fileName, const QString& folderName, bool withDocument);

    // ---- Icons of channels and nodes ----
    //
    // Icon 12 is the file 12.png in a support folder "Images"; 0 means no icon. The list is read once for each concert.
    // For a path from another machine, or to a missing file, the icon with the same file name is found.

    static QString getImagePath(const QString& fileName);
    static QString getImagePathForIconID(int iconID);

    struct Icon {
        QString path;
        QString menuTitle = {};  // shown instead of the picture; usually empty
    };
    static const std::vector<Icon>& icons();
    // Empty if there is no such icon, as when another concert has fewer.
    static QString iconPathAtIndex(qsizetype index);
    static Picture iconAtIndex(qsizetype index);
    static int iconIDAtIndex(qsizetype index);
    static int iconIDForPath(const QString& path);
    // -1 if there is no such icon.
    static qsizetype indexOfIconWithPath(const QString& path);
    static qsizetype indexOfIconWithID(int iconID);
    static Picture iconForPath(const QString& path);

    // ---- Settings of channel strips ----

    // The initial setting of new channels: the user's choice if the file exists, else the one that comes with the
    // program; empty if there is neither.
    static QString defaultChannelStripPathForChannelType(WsChannelType type);
    static void setDefaultChannelStripPathForChannelType(const QString& path, WsChannelType type);
    static QString channelStripPrefnameForChannelType(WsChannelType type);

    // Recently used settings, newest first, with "~" for the home folder.
    static QStringList recentChannelStripSettingsForChannelType(WsChannelType type);
    static void addRecentChannelStripSettingForChannelType(const QString& path, WsChannelType type);
    // Puts an object at the front of a list without duplicates, and limits the list to `capacity` entries.
    static void addRecentObjectInArrayWithCapacity(const QString& object, QStringList& array, qsizetype capacity);

    // ---- Initial folders of file dialogs ----

    // One folder for each type of file, such as "concert". Temporary and read-only folders are not remembered. If the
    // folder no longer exists, the default is used, and created if necessary. Empty while the folder's disk does not
    // answer.
    static QString currentOpenPanelDirectoryForType(const QString& type);
    static void setCurrentOpenPanelDirectoryForType(const QString& directory, const QString& type);

    // ---- Audio ----

    // Converts the I/O buffer size "AudioLatency" for PnStartup: 512 gives 0, half of that -1.
    static int audioLatencyEnum();
    // Stores the preferences that belong to the safety buffer being on or off.
    static void setAudioSafetyBuffer(bool isOn);

    // ---- Offered: Corvina does not call these ----

    // The folders for support files and settings of plug-ins, of the related mastering program.
    static QString localCutterbyFolder();
    static QString userCutterbyFolder();
    static QString factoryCutterbyPlugInFolder();
    static QString userCutterbyPlugInFolder();
    static QStringList iconPaths();
};
