// The host program's entry point to the loop browser: opens browsers, notifies them of changes in the host, and manages
// the indexed folders. Main thread only.
//
//     m_browser = LoopBrowserController::createLoopBrowserWindowController(host);
//     m_browser->showWindow();
#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/model/application/Picture.h"

class LoopBrowserWindowController;
class QPoint;
struct LBPelionFunctions;

class LoopBrowserController {
public:
    LoopBrowserController() = delete;

    enum class ViewMode : bool { OwnWindow, ViewOfHost };

    // All browsers use the functions of the latest call. Include Browser/LoopBrowserWindowController.h to use what is
    // returned. The first call opens the index of loops.
    static std::unique_ptr<LoopBrowserWindowController> createLoopBrowserWindowController(
        const LBPelionFunctions& functions, ViewMode viewMode = ViewMode::OwnWindow,
        bool showNoLoopsInstalledWarning = true);
    // Call it at the end of the program, after closing the last browser.
    static void deleteSharedObjects();

    // Call it when a loop has ended, or was stopped by other code than a browser.
    static void sendPelionDidStopPrelisteningToRegisteredLoopBrowsers();
    // Call it when the song was started or stopped.
    static void sendPelionDidChangeTransportStatusToRegisteredLoopBrowsers();

    struct IndexDirectory {
        QString path;
        bool isEnabled = true;
        long size = 0;  // the number of loops
    };
    static std::vector<IndexDirectory> indexFilesDictionaries();

    // The drag picture of a loop; see LBResourceProvider.
    static Picture dragImageForString(const QString& title, bool isMidi, QPoint* dragImageOffset = nullptr);

    // ---- Offered: Corvina does not call these ----

    // The folders of loops and of index files for all users. Set them before creating the first browser.
    static void setLoopLibraryFolder(const QString& path);
    static QString loopLibraryFolder();
    static void setLoopIndexFolder(const QString& path);
    static QString loopIndexFolder();

    // Adds a folder to the user's library in place, and indexes it. Returns when that is finished, running the event
    // loop meanwhile. Does nothing if the path is not a folder.
    static void addIndexDirectory(const QString& path);
    // Reindexes a folder synchronously.
    static void reIndexDirectory(const QString& path);
    // Removes a folder from the index. A folder inside the user's library is deleted; others stay on disk.
    static void deleteIndexDirectory(const QString& path);
    // Whether searches include the folder's loops.
    static void setIndexDirectoryEnabled(const QString& path, bool enabled);
    // Runs the event loop until background indexing has ended. `isCanceled` is polled; if it returns true, indexing is
    // cancelled.
    static void waitForEndOfIndexing(const std::function<bool()>& isCanceled = {});
    // Finds a loop by name. Tempo and root note must match unless they are 0; then they are set to the loop's values.
    static std::optional<QString> findPathForLoopnameTempoRootNote(const QString& name, int& tempo, int& rootNote);
    // Resets the keyword buttons to their defaults.
    static void resetButtonLayout();
};
