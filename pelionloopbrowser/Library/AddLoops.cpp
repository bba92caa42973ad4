#include "pelionloopbrowser/Library/AddLoops.h"

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QPointer>
#include <QStandardPaths>
#include <QWidget>
#include <algorithm>
#include <memory>

#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/DfChmodUtility.h"
#include "pelionloopbrowser/Library/LibraryJobs.h"
#include "pelionloopbrowser/Library/LoopFiles.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/HeldFolder.h"
#include "platform/model/files/LinkedFolders.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

const auto localized = &LBResourceProvider::localizedString;

LBPreferences& preferences() { return LBPreferences::sharedPreferences(); }

// The destination of new loops, as set when the job started.
struct Destination {
    bool isUsersOwn = preferences().indexToUserDirectoryEnabled();
    QString folder = isUsersOwn ? preferences().userLoopLibraryFolder() : preferences().sharedUserLoopLibraryFolder();

    QString singleLoopsFolder() const { return DfCopyFilesController::singleLoopsFolder(folder); }
};

// Scope guard: write permission for the destination. Not needed for the user's own folder.
class WriteAccess {
public:
    explicit WriteAccess(const Destination& destination)
    {
        if (destination.isUsersOwn)
            return;
        m_rights = std::make_unique<DfChmodUtility>();
        m_isGranted = m_rights->createMissingPathsAndEnableFileRights();
    }

    // Alerts the user if permission was denied.
    bool isGranted(LibraryJob& job) const
    {
        if (!m_isGranted)
            job.ask({.title = localized("The loops could not be added"),
                .message =
                    localized("You are not allowed to change the loop library for all users of this computer.")});
        return m_isGranted;
    }

private:
    std::unique_ptr<DfChmodUtility> m_rights;
    bool m_isGranted = true;
};

void announceChangedLibrary(LibraryJob& job)
{
    job.onMainThread([] {
        auto& center = NotificationCenter::defaultCenter();
        center.post(loopbrowser::addDirectoriesFinished);
        center.post(loopbrowser::loopLibraryWillChange);
        center.post(loopbrowser::loopLibraryChanged);
    });
}

// Indexes each folder once. Returns false if the user cancels, or a folder cannot be indexed.
bool indexFolders(LibraryJob& job, QStringList folders, bool toUserDirectory)
{
    job.setLowerText(localized("Adding Loops to the Loop Browser"));
    job.setAnimated(true);
    folders.removeDuplicates();
    const bool isDone = std::ranges::all_of(folders, [&](const QString& folder) {
        return !job.isCanceled() && job.indexFolder(folder, toUserDirectory) != LibraryJob::Indexed::Failed;
    });
    job.setAnimated(false);
    return isDone && !job.isCanceled();
}

// Those of a library, without links. A band may share it, so not where a mate's link leads to what he cannot read.
QStringList foldersIn(const QString& library)
{
    QStringList folders;
    for (const auto& entry : QDir(library).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (const auto place = placeToRead(entry.filePath()); !place.isEmpty())
            folders.append(place);
    return folders;
}

void forgetFolders(LibraryJob& job, const QStringList& folders)
{
    job.onMainThread([&] {
        for (const auto& folder : folders)
            sharedSEWrapper().deleteDirectory(enginePath(folder));
    });
}

QStringList loopFilesIn(const QString& path)
{
    if (!QFileInfo(path).isDir())
        return {path};
    QStringList files;
    for (QDirIterator entry(path, QDir::Files, QDirIterator::Subdirectories); entry.hasNext();)
        if (const auto file = entry.next(); DfCopyFilesController::hasLoopExtension(file))
            files.append(file);
    return files;
}

// The added files that the browser does not show, so that the user can be told.
QStringList loopsLeftOut(LibraryJob& job, const QStringList& added)
{
    QStringList files;
    for (const auto& path : added)
        files += loopFilesIn(path);
    job.onMainThread(
        [&] { files.removeIf([](const QString& file) { return sharedSEWrapper().isFileIndexed(enginePath(file)); }); });
    return files;
}

// ---- Copying -------------------------------------------------------------------------------------------------------

// The user no longer waits for the index, but the loops are in the library.
void indexLater(LibraryJob& job, const QStringList& folders, const Destination& destination)
{
    job.onMainThread([&] {
        LibraryJobs::shared().add(nullptr, [=](LibraryJob& later) {
            const WriteAccess access(destination);
            indexFolders(later, folders, destination.isUsersOwn);
            announceChangedLibrary(later);
        });
    });
}

struct CopiedLoops {
    QStringList places;        // of the files and folders, without links
    QStringList leftOut = {};  // files that the browser does not show
    bool areIndexed = false;
};

CopiedLoops copyLoops(LibraryJob& job, const QStringList& paths, bool movesFiles, const Destination& destination)
{
    const WriteAccess access(destination);
    if (!access.isGranted(job))
        return {};
    job.setLowerText(localized("Importing Loops"));
    const auto result = DfCopyFilesController(job.panel(),
        {.files = paths,
            .destination = destination.folder,
            .moves = movesFiles,
            .isForAllUsers = !destination.isUsersOwn})
                            .copyFiles();
    if (result.copied.isEmpty())
        return {};
    forgetFolders(job, result.replaced);
    CopiedLoops copied;
    QStringList folders;
    for (const auto& path : result.copied) {
        const auto place = copied.places.emplaceBack(DfResolveAliasPath(path));
        folders.append(QFileInfo(place).isDir() ? place : QFileInfo(place).path());
    }
    copied.areIndexed = indexFolders(job, folders, destination.isUsersOwn);
    if (copied.areIndexed)
        copied.leftOut = loopsLeftOut(job, copied.places);
    else if (job.isCanceled())
        indexLater(job, folders, destination);
    return copied;
}

void tellOfLeftOut(LibraryJob& job, const QStringList& files)
{
    if (!files.isEmpty())
        job.ask(DfCopyFilesController::noLoops(files));
}

// ---- Use in place --------------------------------------------------------------------------------------------------

// The folder of the library that contains the path; empty if there is none.
QString folderInLibrary(const QString& path, const QString& library)
{
    const auto place = DfResolveAliasPath(path);
    for (const auto& folder : foldersIn(library))
        if (isPathInFolder(place, folder))
            return folder;
    return {};
}

// Returns false if the user does not want the folder, or it cannot be linked.
bool linkFolder(LibraryJob& job, const QString& folder, const Destination& destination)
{
    const auto place = QDir(destination.folder).filePath(QFileInfo(folder).fileName());
    const bool isLibrarysOwn = place == destination.singleLoopsFolder();
    if (isLibrarysOwn)
        QDir().mkpath(place);  // so that the alias gets another name
    const bool isTaken = !isLibrarysOwn && (QFileInfo::exists(place) || QFileInfo(place).isSymLink());
    // Others who share the library can exchange it while the user is asked.
    const HeldFolder library(destination.folder.toStdString());
    const auto name = QFileInfo(place).fileName().toStdString();
    const auto item = library.item(name);
    const auto answer = isTaken ? job.ask(DfCopyFilesController::folderIsThere(place)) : Alert::Other;
    const bool isWanted = answer == Alert::Default || answer == Alert::Other;
    const auto alias = isWanted ? DfCreateFolderAlias(folder, destination.folder) : QString();
    if (alias.isEmpty()) {
        forgetFolders(job, {folder});
        if (isWanted)
            job.ask({.title = localized("The loops could not be added"), .message = folder});
        return false;
    }
    if (answer != Alert::Default)
        return true;
    const auto former = DfResolveAliasPath(place);
    if (!library.has(name, item) || !throwAwayReplaced(library, place))
        return true;  // the new one has another name then
    if (!former.isEmpty())
        forgetFolders(job, {former});
    QFile::rename(alias, place);
    return true;
}

// Indexes the folder, and links it into the library if it contains loops and is not there yet. Reports files that are
// not loops only at the end, as the program may exit before the user has answered.
void useFolder(LibraryJob& job, const QString& path, const Destination& destination)
{
    const auto folder = DfResolveAliasPath(path);
    const auto known = folderInLibrary(folder, destination.folder);
    const auto indexed = job.indexFolder(known.isEmpty() ? folder : known, destination.isUsersOwn);
    if (indexed == LibraryJob::Indexed::Failed || job.isCanceled())
        return;
    const bool hasLoops = indexed != LibraryJob::Indexed::NoLoops;
    if (hasLoops && known.isEmpty() && !linkFolder(job, folder, destination))
        return;
    const auto leftOut = loopsLeftOut(job, {folder});
    if (!hasLoops || !leftOut.isEmpty())
        job.ask(DfCopyFilesController::noLoops(leftOut));
}

void useInPlace(LibraryJob& job, const QStringList& paths, const Destination& destination)
{
    QStringList files;
    {
        const WriteAccess access(destination);
        if (!access.isGranted(job))
            return;
        QDir().mkpath(destination.folder);
        job.setLowerText(localized("Adding Loops to the Loop Browser"));
        job.setAnimated(true);
        for (const auto& path : paths) {
            if (job.isCanceled())
                break;
            if (QFileInfo(path).isDir())
                useFolder(job, path, destination);
            else
                files.append(path);
        }
        job.setAnimated(false);
    }
    if (!files.isEmpty() && !job.isCanceled())
        tellOfLeftOut(job, copyLoops(job, files, false, destination).leftOut);
}

enum class Way { Copy, Move, UseInPlace, ReIndexAll, Cancel };

Way chosenWay(const QString& title, const char* message, const char* otherButton, Way otherWay)
{
    Alert alert(Alert::Informational, localized(title), localized(message));
    alert.setButtons(localized(otherButton), localized("Cancel"), localized("Current Location"));
    switch (alert.runModal()) {
    case Alert::Default: return otherWay;
    case Alert::Other: return Way::UseInPlace;
    default: return Way::Cancel;
    }
}

Way wayFor(const QStringList& paths)
{
    const auto first = std::ranges::find_if(paths, [](const QString& path) { return QFileInfo::exists(path); });
    const auto place = first == paths.end() ? QString() : DfResolveAliasPath(*first);
    const auto lies = [&](const QString& folder) {
        const auto resolved = DfResolveAliasPath(folder);
        return !place.isEmpty() && !resolved.isEmpty() && isPathInFolder(place, resolved);
    };
    if (lies(preferences().factoryLoopLibraryFolder()))
        return Way::ReIndexAll;
    if (!place.isEmpty() && !QFileInfo(place).isWritable())
        return Way::Copy;
    const auto desktop = QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
    if (QDir(desktop) != QDir::home() && lies(desktop))
        return chosenWay("Adding Loops to the Loop Browser",
            "The loops will be added to the loop browser, where they will be available for use in your songs. Choose "
            "whether to have Pelion move the loops to the Korvan Loops folder, or use them from their current "
            "location.",
            "Move to Loops Folder", Way::Move);
    if (place.isEmpty() || DfVolumeRootPathForPath(place) != DfVolumeRootPathForPath(QDir::homePath()))
        return chosenWay("Adding Loops From Another Disk or Partition",
            "The loops will be added to the loop browser, where they will be available for use in your songs. Choose "
            "whether to have Pelion copy the loops to the Korvan Loops folder, or use them from their current "
            "location.",
            "Copy to Loops Folder", Way::Copy);
    return Way::UseInPlace;
}

// ---- The whole library ---------------------------------------------------------------------------------------------

struct LibraryFolders {
    QStringList ofAllUsers;
    QStringList own = foldersIn(preferences().userLoopLibraryFolder());
    // If the user cannot write the index for all users, these loops are indexed in the user's own index.
    bool canWriteForAllUsers = QFileInfo(preferences().factoryLoopIndexFolder()).isWritable();

    LibraryFolders()
    {
        // The packs that came with a product contain folders of loops.
        for (const auto& pack : foldersIn(preferences().factoryLoopLibraryFolder()))
            ofAllUsers += foldersIn(pack);
        ofAllUsers += foldersIn(preferences().oldFactoryLoopLibraryFolder());
    }
    bool contains(const QString& folder) const { return ofAllUsers.contains(folder) || own.contains(folder); }
};

// Whether it is the home folder, or one above. In a library that somebody has sent, a link or an unfinished index can
// name these, and would have the whole disk searched for loops.
bool holdsLibrary(const QString& folder)
{
    return isPathInFolder(DfResolveAliasPath(preferences().userLoopLibraryFolder()), folder);
}

void indexAll(LibraryJob& job)
{
    LibraryFolders library;
    // Forget folders that are no longer in the library. The others keep their index until they are reindexed, in case
    // the user cancels.
    QStringList gone, known;
    job.onMainThread([&] {
        for (const auto& root : sharedSEWrapper().indexFiles()) {
            const auto folder = pathFromEngine(root);
            (library.contains(folder) ? known : gone).append(folder);
        }
    });
    forgetFolders(job, gone);
    library.own.removeIf([&](const QString& folder) { return !known.contains(folder) && holdsLibrary(folder); });
    indexFolders(job, library.ofAllUsers, !library.canWriteForAllUsers);
    indexFolders(job, library.own, true);
}

// Indexes folders of the library that have no index, and folders whose indexing was interrupted when the program
// exited. The latter may not be linked into the library yet. But somebody else who can write indexes could name private
// folders in one, to read there what lies in them.
void indexUnfinishedFolders(LibraryJob& job)
{
    const LibraryFolders library;
    auto folders = library.ofAllUsers + library.own;
    job.onMainThread([&] {
        const auto interrupted = sharedSEWrapper().interruptedDirectories();
        for (const auto& root : sharedSEWrapper().indexFiles()) {
            const auto folder = pathFromEngine(root);
            if (std::ranges::find(interrupted, root) == interrupted.end())
                folders.removeAll(folder);
            else if (!library.contains(folder) && QFileInfo(folder).isDir() && !sharedSEWrapper().isIndexShared(root))
                folders.append(folder);
        }
    });
    folders.removeIf(holdsLibrary);
    bool hasNews = false;
    for (const auto& folder : std::as_const(folders)) {
        const bool isForAllUsers = library.canWriteForAllUsers && library.ofAllUsers.contains(folder);
        const auto indexed = job.indexFolder(folder, !isForAllUsers);
        if (indexed == LibraryJob::Indexed::Failed)
            break;
        if (indexed == LibraryJob::Indexed::NoLoops)
            continue;
        hasNews = true;
        if (!library.contains(folder))
            DfCreateFolderAlias(folder, preferences().userLoopLibraryFolder());
    }
    if (hasNews)  // otherwise do not disturb searches
        announceChangedLibrary(job);
}

}  // namespace

namespace looplibrary {

void searchEngineAddDirectories(const QStringList& paths, QWidget* windowOfDrop)
{
    const QPointer window = windowOfDrop;  // it can be closed while the user is asked
    const auto way = paths.isEmpty() ? Way::Cancel : wayFor(paths);
    switch (way) {
    case Way::Cancel: return;
    case Way::ReIndexAll: return searchEngineReIndexAll(window);
    case Way::Copy:
    case Way::Move: return addLoops(paths, way == Way::Move, window);
    case Way::UseInPlace:
        return LibraryJobs::shared().add(window, [paths, destination = Destination()](LibraryJob& job) {
            useInPlace(job, paths, destination);
            announceChangedLibrary(job);
        });
    }
}

void addLoops(
    const QStringList& paths, bool movesFiles, QWidget* window, std::function<void(const QString& path)> added)
{
    LibraryJobs::shared().add(window, [=, destination = Destination()](LibraryJob& job) {
        const auto copied = copyLoops(job, paths, movesFiles, destination);
        if (copied.places.isEmpty())
            return;
        announceChangedLibrary(job);
        const auto isShown = [&](const QString& path) { return !copied.leftOut.contains(path); };
        const auto first = std::ranges::find_if(copied.places, isShown);
        if (added && copied.areIndexed && first != copied.places.end())
            job.onMainThread([&] { added(*first); });
        tellOfLeftOut(job, copied.leftOut);
    });
}

void searchEngineReIndexAll(QWidget* window)
{
    LibraryJobs::shared().add(window, [](LibraryJob& job) {
        indexAll(job);
        announceChangedLibrary(job);
    });
}

void indexUnfinished() { LibraryJobs::shared().add(nullptr, indexUnfinishedFolders); }

void searchEngineReindexUserSingleFiles(QWidget* window)
{
    LibraryJobs::shared().add(window, [folder = preferences().userLoopLibrarySingleFileFolder()](LibraryJob& job) {
        indexFolders(job, {DfResolveAliasPath(folder)}, true);
        announceChangedLibrary(job);
    });
}

void addFolder(const QString& path)
{
    const Destination own {.isUsersOwn = true, .folder = preferences().userLoopLibraryFolder()};
    LibraryJobs::shared().add(nullptr, [=](LibraryJob& job) {
        QDir().mkpath(own.folder);
        const auto folder = DfResolveAliasPath(DfCreateFolderAlias(path, own.folder));
        if (folder.isEmpty())
            return;
        job.indexFolder(folder, true);
        announceChangedLibrary(job);
    });
}

void reIndexFolder(const QString& path)
{
    LibraryJobs::shared().add(nullptr, [=, toUser = preferences().indexToUserDirectoryEnabled()](LibraryJob& job) {
        indexFolders(job, {path}, toUser);
        announceChangedLibrary(job);
    });
}

void removeLoop(const QString& path, QWidget* windowOfLoop)
{
    const QPointer window = windowOfLoop;  // it can be closed while the user is asked
    const QFileInfo loop(path);
    const auto folder = DfResolveAliasPath(preferences().userLoopLibrarySingleFileFolder());
    if (folder.isEmpty() || QFileInfo(loop.canonicalFilePath()).path() != folder)
        return;
    // Others may be able to exchange it while the user is asked.
    const HeldFolder held(loop.path().toStdString());
    const auto name = loop.fileName().toStdString();
    const auto item = held.item(name);
    Alert alert(Alert::Informational, localized("Delete Korvan Loop?"),
        localized(
            "Do you want to permanently remove this Korvan Loop from the loop library and from the existing song?"));
    alert.setButtons(localized("No"), {}, localized("Yes"));  // Escape presses the first, as there is no second
    if (alert.runModal() != Alert::Other)
        return;
    if (!FileRemoval(held).remove(name, item))
        Alert(Alert::Warning, localized("The loop could not be deleted."), qt_error_string()).runModal();
    searchEngineReindexUserSingleFiles(window);
}

}  // namespace looplibrary
