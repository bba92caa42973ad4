// The way into the loop browser for the program that has one: opens browsers, tells them what happens outside, and
// maintains the folders of loops that they search. Main thread only.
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

#include "platform/ui/Picture.h"

class LoopBrowserWindowController;
class QPoint;
struct LBPelionFunctions;

class LoopBrowserController {
public:
    LoopBrowserController() = delete;

    enum class ViewMode : bool { OwnWindow, ViewOfHost };

    // All browsers use the functions that came last. Include Browser/LoopBrowserWindowController.h to use what is
    // returned. The first call opens the index of loops.
    static std::unique_ptr<LoopBrowserWindowController> createLoopBrowserWindowController(
        const LBPelionFunctions& functions, ViewMode viewMode = ViewMode::OwnWindow,
        bool showNoLoopsInstalledWarning = true);
    // At the end of the program, after the last browser.
    static void deleteSharedObjects();

    // A loop has ended by itself, or was stopped by something else than a browser.
    static void sendPelionDidStopPrelisteningToRegisteredLoopBrowsers();
    // The song was started or stopped.
    static void sendPelionDidChangeTransportStatusToRegisteredLoopBrowsers();

    // The loops and the index for all users of the machine. Set before the first browser is made.
    static void setLoopLibraryFolder(const QString& path);
    static QString loopLibraryFolder();
    static void setLoopIndexFolder(const QString& path);
    static QString loopIndexFolder();

    // Adds a folder to the user's library, where it lies, and indexes it. Returns when that is done; the program goes
    // on meanwhile. Nothing happens for what is no folder.
    static void addIndexDirectory(const QString& path);
    // Returns when it is done.
    static void reIndexDirectory(const QString& path);
    // Forgets a folder. One that lies in the user's library is deleted from there; any other one stays on the disk.
    static void deleteIndexDirectory(const QString& path);
    // Whether the folder's loops are found.
    static void setIndexDirectoryEnabled(const QString& path, bool enabled);
    struct IndexDirectory {
        QString path;
        bool isEnabled = true;
        long size = 0;  // the number of loops
    };
    static std::vector<IndexDirectory> indexFilesDictionaries();
    // Runs the program's event loop until indexing in the background has ended. When `isCanceled` returns true, which
    // is asked again and again, indexing is given up.
    static void waitForEndOfIndexing(const std::function<bool()>& isCanceled = {});

    // Gives the keyword buttons their first keywords back.
    static void resetButtonLayout();

    // What the pointer takes along when a loop is dragged; see LBResourceProvider.
    static Picture dragImageForString(const QString& title, bool isMidi, QPoint* dragImageOffset = nullptr);
    // The loop of that name. A tempo or root note other than 0 must fit; one of 0 is filled in.
    static std::optional<QString> findPathForLoopnameTempoRootNote(const QString& name, int& tempo, int& rootNote);
};
