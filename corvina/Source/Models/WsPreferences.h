// What the program knows of its user's files and habits: where support files lie, the icons, the last settings and
// folders. The preferences themselves stand in UserSettings::standard(); this registers their defaults.
//
//     const auto script = WsPreferences::getSupportFileInFolderWithDocument("launch.scpt", "Corvina Callbacks", false);
//
// Paths are full ones, and empty for none. Main thread only where icons or the open concert take part (`withDocument`),
// else from any thread but those that play.
#pragma once

#include <QStringList>
#include <QVariantMap>
#include <functional>
#include <vector>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "platform/base/NotificationName.h"
#include "platform/ui/Picture.h"

class WsPreferences {
public:
    // The preference "ViewingDistance" has changed. Without a sender.
    static constexpr NotificationName<> updateViewingDepthNotification {"Update Viewing Depth Notification"};

    // Registers the defaults, and posts notifications from now on. Called once, when the program starts.
    static void initialize();
    // The defaults that a folder holds for a kind of machine: those for all machines in BasePreferences.plist, others
    // in files whose names go on with the processor's name, the number of processors, both, the letters of the
    // machine's model, or all of the model. The later in this row holds.
    static QVariantMap basePreferences(
        const QString& folder, const QString& processor, int processorCount, const QString& model);

    // The program's name as users see it.
    static QString appDisplayName();

    // ---- Folders, whether they exist or not ----

    // What supports this program and its siblings: for all users of the machine, and for this one.
    static QString localApplicationSupportFolder();
    static QString userApplicationSupportFolder();
    // The same for the mastering program of the family.
    static QString localCutterbyFolder();
    static QString userCutterbyFolder();

    // Settings of plug-ins: those that come with the programs, and the user's.
    static QString factoryPlugInFolder();
    static QString userPlugInFolder();
    static QString factoryCutterbyPlugInFolder();
    static QString userCutterbyPlugInFolder();

    // Settings of channel strips; for one type of channel they lie in a folder of its own.
    static QString factoryChannelSettingsFolder();
    static QString userChannelSettingsFolder();
    static QString factoryChannelSettingsFolder(WsChannelType type);
    static QString userChannelSettingsFolder(WsChannelType type);
    static QString channelSettingsFolderName(WsChannelType type);
    // Those for the type that exist, beginning with the user's.
    static QStringList channelSettingsFolders(WsChannelType type);
    // The file for a setting of the user's. It lies in the folder, whatever the name is.
    static QString userChannelSettingPath(const QString& name, WsChannelType type);
    // The folder's name in content packs; empty for a type that they have no settings for.
    static QString velvoChannelSettingsFolderName(WsChannelType type);

    static QString audioRecordingsFolder();
    static void setAudioRecordingsFolder(const QString& path);

    // ---- Support files ----
    //
    // Looked for in the open concert (`withDocument`), among the user's files, among those for all users, and among
    // those that come with the program, in this order.

    // Tells where the open concert lies, for these calls; empty while there is none on the disk.
    static void setConcertFolder(std::function<QString()> folder);

    // Where the sampler's instruments lie among them.
    static constexpr const char* samplerInstrumentFolderName = "Sampler/Sampler Instruments";

    // The folders of that name that exist. With `createUserFolder` the user's is made when it is missing.
    static QStringList buildSupportFolderListWithDocumentCreateUserFolder(
        const QString& folderName, bool withDocument, bool createUserFolder);
    // All that lies in them.
    static QStringList buildSupportFileListWithDocument(const QString& folderName, bool withDocument);
    // Whether the open concert counts for these lists: the preference "scanConcerts" as it was when first asked.
    static bool documentScanningEnabled();

    // The files at that place below the support folders; and the first of them. For these the concert always counts.
    static QStringList findSupportFileWithDocument(const QString& relativePath, bool withDocument);
    static QString getSupportFileWithDocument(const QString& relativePath, bool withDocument);
    static QString getSupportFileInFolderWithDocument(
        const QString& fileName, const QString& folderName, bool withDocument);

    // ---- Icons of channels and nodes ----
    //
    // Icon 12 is the file 12.png of a support folder "Images"; 0 stands for no icon. They are listed once in a run. A
    // path from another machine, or to a file that has gone, finds the icon of the same file name.

    static QString getImagePath(const QString& fileName);
    static QString getImagePathForIconID(int iconID);

    struct Icon {
        QString path;
        QString menuTitle = {};  // in place of the picture; mostly empty
        Picture image() const { return Picture::file(path); }
    };
    static const std::vector<Icon>& icons();
    static QStringList iconPaths();
    static QString iconPathAtIndex(qsizetype index);
    static int iconIDAtIndex(qsizetype index);
    static int iconIDForPath(const QString& path);
    // -1 when there is no such icon.
    static qsizetype indexOfIconWithPath(const QString& path);
    static qsizetype indexOfIconWithID(int iconID);
    static Picture iconForPath(const QString& path);

    // ---- Settings of channel strips ----

    // The one that new channels begin with: the user's choice while its file exists, else the one that comes with the
    // program; empty when there is neither.
    static QString defaultChannelStripPathForChannelType(WsChannelType type);
    static void setDefaultChannelStripPathForChannelType(const QString& path, WsChannelType type);
    static QString channelStripPrefnameForChannelType(WsChannelType type);

    // The last ones used, newest first, with "~" for the home folder.
    static QStringList recentChannelStripSettingsForChannelType(WsChannelType type);
    static void addRecentChannelStripSettingForChannelType(const QString& path, WsChannelType type);
    // Puts an object in front of a list that holds each one once and at most `capacity` of them.
    static void addRecentObjectInArrayWithCapacity(const QString& object, QStringList& array, qsizetype capacity);

    // ---- Where file panels begin ----

    // By the type of file that a panel is for, such as "concert". Folders that are temporary or cannot be written to
    // are not remembered. One that has gone is forgotten, and the default taken and made.
    static QString currentOpenPanelDirectoryForType(const QString& type);
    static void setCurrentOpenPanelDirectoryForType(const QString& directory, const QString& type);

    // ---- Audio ----

    // The I/O buffer "AudioLatency" as PnStartup wants it: 512 gives 0, half of that -1.
    static int audioLatencyEnum();
    // Stores the preferences that go with the safety buffer being on or off.
    static void setAudioSafetyBuffer(bool isOn);
};
