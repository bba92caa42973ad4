// Notifications between the loop browsers, the content pack manager and the host program. Posted to
// NotificationCenter::defaultCenter() on the main thread; the sender is null unless it is named here.
#pragma once

#include <QStringList>

#include "platform/base/NotificationName.h"

namespace loopbrowser {

// Posted before and after the set of loops or enabled packs changes.
inline constexpr NotificationName<> loopLibraryWillChange {"DfSearchEngineLoopLibraryWillChange Notification"};
inline constexpr NotificationName<> loopLibraryChanged {"DfSearchEngineLoopLibraryChanged Notification"};
// A folder of loops was switched on or off.
inline constexpr NotificationName<> hiddenPrefsChanged {"DfSearchEngineHiddenPrefsChanged"};
// The keyword buttons were reset to their defaults.
inline constexpr NotificationName<> resetKeywordButtons {"SearchEngineResetKeywordButtons Notification"};

// Post these to add loops as if they had been dropped on a browser; the second is for single files.
struct AddedPaths {
    QStringList paths;
};
inline constexpr NotificationName<AddedPaths> addDirectories {"DfSearchEngineAddDirectories Notification"};
inline constexpr NotificationName<AddedPaths> addSingleFiles {"DfSearchEngineAddSingleFilesNotification"};
inline constexpr NotificationName<> addDirectoriesFinished {"DfSearchEngineAddDirectoriesFinished Notification"};

// Posted between browsers; the sender is the LBLoopBrowserController.
inline constexpr NotificationName<> didStartPrelistening {"LBLoopBrowserDidStartPrelistening"};
inline constexpr NotificationName<> didChangeButtonLayout {"LBLoopBrowserDidChangeButtonLayout"};
inline constexpr NotificationName<> didChangePrelistenVolume {"LBLoopBrowserDidChangePrelistenVolume"};

// Posted by the host program.
inline constexpr NotificationName<> pelionDidStopPrelistening {"LBPelionDidStopPrelistening"};
inline constexpr NotificationName<> pelionDidChangeTransportStatus {"LBPelionDidChangeTransportStatus"};
inline constexpr NotificationName<> signatureChanged {"SignatureChanged Notification"};
inline constexpr NotificationName<> globalKeyChanged {"GlobalKeyChanged Notification"};
// The sender is the Document whose volume it is, or null for all.
inline constexpr NotificationName<> previewVolumeChanged {"previewVolumeChanged"};
// The sender is the Document that has come to the front.
inline constexpr NotificationName<> currentDocumentDidChange {
    "CPnDocumentControllerNotification_currentDocumentDidChange"};
inline constexpr NotificationName<> willChangeScreenset {"CPnLayoutManagerNotification_willChangeScreenset"};

}  // namespace loopbrowser
