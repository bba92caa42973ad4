/*
 * Gives the host program its access to the loop browser: windows, folders of loops, notices and
 * settings. Functions that need the search engine first call setUpSearchOnce(), which also
 * subscribes to requests for adding loops. Adding and indexing folders runs as a background job,
 * for which the caller waits in an event loop, whereas deleting and enabling folders happens at
 * once. Changes are then announced through the notification center.
 */
#include "pelionloopbrowser/LoopBrowserController.h"

#include <QApplication>
#include <QDir>
#include <QEventLoop>
#include <QFileInfo>
#include <QTimer>
#include <utility>

#include "frameworks/KxCore/ui/JxButtonCell.h"
#include "pelionloopbrowser/Browser/LBLoopBrowserController.h"
#include "pelionloopbrowser/Browser/LoopBrowserWindowController.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/AddLoops.h"
#include "pelionloopbrowser/Library/LibraryJobs.h"
#include "pelionloopbrowser/Library/LoopFiles.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "platform/base/Notices.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

LBPreferences& preferences() { return LBPreferences::sharedPreferences(); }

// Remains true after deleteSharedObjects(), so that the observers below are not added twice. The
// engine comes back by itself with the next sharedSEWrapper().
bool isSearchSetUp = false;

void setUpSearchOnce()
{
    // The flag is set before the work, so a nested call returns at once instead of starting over.
    if (std::exchange(isSearchSetUp, true))
        return;
    LBResourceProvider::initialize();
    JxButtonCell::setInactiveWindowMode(false);
    sharedSEWrapper();

    auto& center = NotificationCenter::defaultCenter();
    // Static, so that the observations outlive this call. The active window is looked up when a
    // request arrives, not now.
    static const Observation observations[] = {
        center.addObserver(loopbrowser::addDirectories,
            [](const auto& added) {
                looplibrary::searchEngineAddDirectories(added.paths, QApplication::activeWindow());
            }),
        center.addObserver(loopbrowser::addSingleFiles,
            [](const auto& added) { looplibrary::addLoops(added.paths, false, QApplication::activeWindow()); }),
    };
}

void announceChangedLibrary()
{
    auto& center = NotificationCenter::defaultCenter();
    center.post(loopbrowser::loopLibraryWillChange);
    center.post(loopbrowser::loopLibraryChanged);
}

// The link in the user's library that leads to the folder. The folder's disk may currently be missing.
QString aliasInUserLibrary(const QString& folder)
{
    // Empty if the folder cannot be reached, for instance because its disk is missing. Then just
    // the stored target of a link can be compared, without resolving it.
    const auto place = DfResolveAliasPath(folder);
    const QDir library(preferences().userLoopLibraryFolder());
    // QDir::System is needed to list broken links as well, such as those to a missing disk.
    for (const auto& entry : library.entryInfoList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot))
        if (entry.isSymLink()
            && (entry.symLinkTarget() == QDir::cleanPath(folder)
                || (!place.isEmpty() && entry.canonicalFilePath() == place)))
            return entry.filePath();
    return {};
}

// True if the folder itself is in the library, not only a link to it.
bool isFolderOfUserLibrary(const QString& path)
{
    const auto library = DfResolveAliasPath(preferences().userLoopLibraryFolder());
    const auto folder = DfResolveAliasPath(path);
    // Both paths are resolved, so a link in the library that leads elsewhere does not count. The
    // library itself is excluded, as deleteIndexDirectory() would otherwise delete it whole.
    return !library.isEmpty() && !folder.isEmpty() && folder != library && isPathInFolder(folder, library);
}

}  // namespace

std::unique_ptr<LoopBrowserWindowController> LoopBrowserController::createLoopBrowserWindowController(
    const LBPelionFunctions& functions, ViewMode viewMode, bool showNoLoopsInstalledWarning)
{
    setUpSearchOnce();
    // Set before the window is constructed, so that the functions are there when its browser is
    // created.
    LBLoopBrowserController::setPelionFunctions(functions);
    return std::make_unique<LoopBrowserWindowController>(viewMode, showNoLoopsInstalledWarning);
}

void LoopBrowserController::deleteSharedObjects()
{
    // Without this check, LibraryJobs::shared() would create the jobs and their panel just to stop
    // them.
    if (!isSearchSetUp)
        return;
    // Jobs use the engine on the main thread, so they must end before it is deleted. Calls they
    // have left in the queue are given up and do nothing when they run.
    LibraryJobs::shared().stop();
    deleteSharedSEWrapper();
    DfSearchEngineWrapper::deleteSharedObjects();
}

void LoopBrowserController::sendPelionDidStopPrelisteningToRegisteredLoopBrowsers()
{
    NotificationCenter::defaultCenter().post(loopbrowser::pelionDidStopPrelistening);
}

void LoopBrowserController::sendPelionDidChangeTransportStatusToRegisteredLoopBrowsers()
{
    NotificationCenter::defaultCenter().post(loopbrowser::pelionDidChangeTransportStatus);
}

void LoopBrowserController::setLoopLibraryFolder(const QString& path)
{
    preferences().setFactoryLoopLibraryFolder(path);
}

QString LoopBrowserController::loopLibraryFolder() { return preferences().factoryLoopLibraryFolder(); }

void LoopBrowserController::setLoopIndexFolder(const QString& path) { preferences().setFactoryLoopIndexFolder(path); }

QString LoopBrowserController::loopIndexFolder() { return preferences().factoryLoopIndexFolder(); }

// ---- Folders of loops ----------------------------------------------------------------------------------------------

void LoopBrowserController::waitForEndOfIndexing(const std::function<bool()>& isCanceled)
{
    // A separate event loop, which also ends when the program quits.
    QEventLoop wait;
    // Ends the wait if indexing is over or the caller cancels. An empty isCanceled means that the
    // caller cannot cancel.
    const auto look = [&] {
        if (!sharedSEWrapper().isBackgroundIndexingRunning() || (isCanceled && isCanceled()))
            wait.quit();
    };
    // The timer is needed for isCanceled, as no notice announces cancelling.
    QTimer repeat;
    repeat.callOnTimeout(&wait, look);
    repeat.start(50);
    // Ends the wait sooner than the next tick. The check is queued to the thread of the event
    // loop, whichever thread sends the notice.
    const notices::Listener listener([&](const Notice& notice) {
        if (notice.name == DfSearchEngineWrapper::indexingFinishedNotification)
            QMetaObject::invokeMethod(&wait, look, Qt::QueuedConnection);
    });
    // The first check is queued too, as quit() has no effect before exec() has started. If nothing
    // is being indexed, the wait ends almost at once.
    QMetaObject::invokeMethod(&wait, look, Qt::QueuedConnection);
    wait.exec();
    // Still running here means that the caller cancelled or the program is quitting, so indexing
    // is not left behind.
    if (sharedSEWrapper().isBackgroundIndexingRunning())
        sharedSEWrapper().cancelIndexing();
}

void LoopBrowserController::addIndexDirectory(const QString& path)
{
    if (!QFileInfo(path).isDir())
        return;
    setUpSearchOnce();
    looplibrary::addFolder(path);
    // Waits for all jobs, including those that were queued before. Events are handled meanwhile,
    // so other code of the program can run before this returns.
    LibraryJobs::shared().waitForEnd();
}

void LoopBrowserController::reIndexDirectory(const QString& path)
{
    setUpSearchOnce();
    looplibrary::reIndexFolder(path);
    LibraryJobs::shared().waitForEnd();
}

void LoopBrowserController::deleteIndexDirectory(const QString& path)
{
    setUpSearchOnce();
    sharedSEWrapper().deleteDirectory(enginePath(path));
    // The link is looked for first: if the folder is used in place, just the link goes and the
    // loops stay where they are. A folder that lies in the library itself is deleted with its
    // loops. For other folders, removing them from the index is enough.
    if (const auto alias = aliasInUserLibrary(path); !alias.isEmpty())
        removeFromLibrary(alias);
    else if (isFolderOfUserLibrary(path))
        removeFromLibrary(DfResolveAliasPath(path));
    announceChangedLibrary();
}

void LoopBrowserController::setIndexDirectoryEnabled(const QString& path, bool enabled)
{
    setUpSearchOnce();
    // An empty path changes no folder, but the notice is still sent, so browsers can be told to
    // refresh this way.
    if (!path.isEmpty())
        sharedSEWrapper().setDirectoryEnabled(enginePath(path), enabled);
    NotificationCenter::defaultCenter().post(loopbrowser::hiddenPrefsChanged);
}

std::vector<LoopBrowserController::IndexDirectory> LoopBrowserController::indexFilesDictionaries()
{
    setUpSearchOnce();
    auto& engine = sharedSEWrapper();
    std::vector<IndexDirectory> directories;
    // The engine is asked with its own bytes, and the path is converted just for the result.
    // Callers can pass that back, as the other functions use enginePath().
    for (const auto& path : engine.indexFiles())
        directories.push_back(
            {pathFromEngine(path), engine.isDirectoryEnabled(path), engine.numberOfIndexFilesForDirectory(path)});
    return directories;
}

// ---- For the host program ------------------------------------------------------------------------------------------

void LoopBrowserController::resetButtonLayout()
{
    // Both sets are stored before the notice, so that browsers that read them in response get the
    // default buttons.
    preferences().setCustomKeywords(LBPreferences::defaultButtons());
    preferences().setCustomKeywords2(LBPreferences::defaultButtons2());
    NotificationCenter::defaultCenter().post(loopbrowser::resetKeywordButtons);
}

Picture LoopBrowserController::dragImageForString(const QString& title, bool isMidi, QPoint* dragImageOffset)
{
    return LBResourceProvider::shared().dragImageForString(title, isMidi, dragImageOffset);
}

std::optional<QString> LoopBrowserController::findPathForLoopnameTempoRootNote(
    const QString& name, int& tempo, int& rootNote)
{
    setUpSearchOnce();
    // The name is converted like a path, since the engine works with the bytes of file names. If
    // no loop is found, the result is nullopt rather than an empty path.
    const auto path = sharedSEWrapper().findPathForLoopnameTempoRootNote(enginePath(name), tempo, rootNote);
    return path ? std::optional(pathFromEngine(*path)) : std::nullopt;
}
