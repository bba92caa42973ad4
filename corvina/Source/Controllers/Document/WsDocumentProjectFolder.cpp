// The project's folder on disk: copies files into it, renames, consolidates and cleans it up.
#include <sys/stat.h>

#include <QScopeGuard>
#include <QStandardPaths>
#include <algorithm>
#include <filesystem>
#include <optional>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/CopyingProgress.h"
#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/MovedFiles.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace fs = std::filesystem;

namespace {

// General folders of the user, such as the home folder: these are never a project's own.
QStringList standardFolders()
{
    using Paths = QStandardPaths;
    QStringList folders;
    // The system may name more than one folder for a location, and all of them are taken.
    for (const auto location : {Paths::HomeLocation, Paths::DesktopLocation, Paths::DocumentsLocation,
             Paths::MusicLocation, Paths::MoviesLocation, Paths::PicturesLocation, Paths::DownloadLocation})
        folders += Paths::standardLocations(location);
    return folders;
}

bool isStandardFolder(const QString& folder)
{
    // Compared as files and not as text, so that another spelling of the same path is recognized.
    return std::ranges::any_of(
        standardFolders(), [&](const auto& standard) { return QFileInfo(standard) == QFileInfo(folder); });
}

QString textForStandardFolder(const QString& folder)
{
    return WsDocument::tr("The concert lies in the folder \"%1\", which is not its own.").arg(fileNameInText(folder));
}

// The concerts in a folder and its subfolders, whose names need not be UTF-8. `closed` receives the folder at which
// this has failed, as when somebody else has closed it.
std::vector<fs::path> concertsIn(const fs::path& folder, fs::path& closed)
{
    std::vector<fs::path> concerts;
    std::error_code error;
    auto last = folder;
    // The error_code forms end the loop at the first failure instead of throwing. What was found
    // until then is still returned.
    for (fs::recursive_directory_iterator item(folder, error); !error && item != end(item); item.increment(error)) {
        // Kept outside the iterator, which no longer points to an item after a failure. It starts
        // as `folder`, so that a failure to open the folder itself can be named too.
        last = item->path();
        const auto name = QString::fromStdString(item->path().filename());
        const bool isConcert = name.endsWith(".concert", Qt::CaseInsensitive);
        // A concert is itself a folder, so the search does not go into it, nor into hidden
        // folders.
        if (name.startsWith('.') || isConcert)
            item.disable_recursion_pending();
        if (!name.startsWith('.') && isConcert)
            concerts.push_back(item->path());
    }
    if (error)
        closed = last;
    return concerts;
}

// Whether `item` is the folder of that concert, or a link.
bool isFolderOf(const std::optional<ConcertIdentity>& concert, const Descriptor& item)
{
    struct stat found {};
    // Asks the opened item and not its path, so the answer holds for exactly this item even if
    // another has since taken its name.
    return ::fstat(item.get(), &found) == 0 && (S_ISLNK(found.st_mode) || (concert && concert->folder == found.st_ino));
}

}  // namespace

int32_t WsDocument::copyProjectFiles(const QString& path, int saveKind, PnSaveToken& token)
{
    CopyingProgress progress;
    // Declared after `progress` and so run before that is destroyed. Otherwise the framework would
    // keep a callback that refers to a variable that is gone.
    const auto ends = qScopeGuard([&] { PnApplicationRegisterProgressCallback(m_pelionDocument, nullptr); });
    PnApplicationRegisterProgressCallback(m_pelionDocument, [&](const PnProgress& news) {
        progress = {QString::fromStdString(PnApplication_GetProgressText(news)), PnApplication_GetProgressValue(news)};
    });
    // The framework calls this with the copying that it has prepared. The result tells it whether
    // the work was waited for to its end.
    const auto run = [&](const PnCopying& copying) {
        const DiskWork work(copying.work);
        std::vector<fs::path> hanging;
        // The idle call makes the framework report through the callback above, which fills
        // `progress`. Only then is it returned for display.
        const auto idle = [&] {
            copying.idle();  // calls the above
            return progress;
        };
        // Large files also take long on a disk that answers.
        const auto isHanging = [&] { return !(hanging = filesThatHang(copying.places())).empty(); };
        // Reading hanging.front() relies on the first wait returning false only after isHanging()
        // has found a file. The second wait then names that file to the user.
        return waitWithProgress(work, tr("Copying Files into the Project..."), idle, isHanging)
            || waitForEndOf(work, QString::fromStdString(hanging.front()),
                m_mainWindowController ? m_mainWindowController->window() : nullptr);
    };
    // The recorded limits belong to the folder of the present concert, so a save to any other path
    // gets none.
    const auto limits = path == filePath() ? m_place.folder.limits() : std::vector<Permissions>();
    return PnDocumentPrepareSave(m_pelionDocument, PnSaveKind(saveKind), path.toStdString(), token, run, limits);
}

// A project lives in the folder around its concert. For any other concert this proposes a new
// folder beside it, without making it: "/Music/Live.v2.concert" gives "/Music/Live.v2", or another
// name if that is taken. Without a path the result is empty.
QString WsDocument::projectFolder() const
{
    const QFileInfo concert(filePath());
    if (filePath().isEmpty() || isProject())
        return filePath().isEmpty() ? QString() : concert.absolutePath();
    return makeUniquePath(concert.absolutePath() + '/' + concert.completeBaseName());
}

// ---- Paths ----

void WsDocument::concertsDidMove()
{
    const auto* controller = WsDocumentController::sharedDocumentController();
    auto documents = controller ? controller->documents() : std::vector<WsDocument*>();
    // The controller may be missing or not list this document, which must be updated all the same.
    if (std::ranges::find(documents, this) == documents.end())
        documents.push_back(this);
    for (auto* document : documents) {
        // The framework already knows the new path and filePath() still gives the old one. A
        // difference marks a moved document, and there can be several when a folder with more than
        // one open concert was renamed.
        const auto path = QString::fromStdString(PnDocumentGetPath(document->pelionDocument()));
        if (path.isEmpty() || document->filePath().isEmpty() || path == document->filePath())
            continue;
        document->moveTo(path);
        // Resolving the links would block on a disk that does not answer, so the path is then
        // recorded as it is.
        document->m_place.path = doesDiskAnswer(path) ? QFileInfo(path).canonicalFilePath() : path;
        rememberFolderOfConcert(path, document->m_place.folder);
        document->m_autosavedConcert.concertDidMove(path);
    }
    // The folder remembered for the open panel may have vanished with the move. The concert's new
    // folder then takes its place.
    if (!QFileInfo::exists(WsPreferences::currentOpenPanelDirectoryForType("concert")))
        WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(filePath()).absolutePath(), "concert");
}

bool WsDocument::renameProjectMode(const QString& name, int mode, DocumentError* error)
{
    if (!pelionDocument() || filePath().isEmpty() || !waitForDiskOf(filePath(), nullptr))
        return false;
    // A project folder with the extension of concerts would look like a concert, and the one in it could not be opened.
    const QString extension = ".concert";
    auto newName = name.trimmed();
    // Trimmed again after the extension is cut: " Tour .concert " becomes "Tour .concert", then
    // "Tour".
    if (newName.endsWith(extension, Qt::CaseInsensitive))
        newName = newName.chopped(extension.size()).trimmed();
    const auto folder = QFileInfo(filePath()).absolutePath();
    // Every mode but kPnRenameConcert is refused when the concert lies directly in a general
    // folder, such as the desktop, and the framework is then not called at all.
    const bool isKept = mode != kPnRenameConcert && isStandardFolder(folder);
    const int32_t status =
        isKept ? int32_t(kFileAccessDenied) : PnDocumentRenameProject(pelionDocument(), newName.toStdString(), mode);
    // A positive status means renamed. Zero returns false without a text, and only a negative
    // status fills `error`.
    if (status > 0) {
        concertsDidMove();
        return true;
    }
    if (status < 0 && error) {
        *error = {tr("\"%1\" could not be renamed.").arg(nameInText(displayName())),
            isKept ? textForStandardFolder(folder) : textForFileStatus(status)};
    }
    return false;
}

// ---- Files ----

bool WsDocument::consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
    int OVTMode, int halvernMode, int drumwellMode, int playbackLoopbackMode, bool deletesUnusedFolders,
    DocumentError* error)
{
    if (!pelionDocument() || filePath().isEmpty() || !waitForDiskOf(filePath(), nullptr))
        return false;
    // A concert outside a project's folder gets one. The old file is kept until the new folder is complete.
    const auto before = filePath();
    const fs::path old = before.toStdString();
    // Opened before anything is saved, so that later exactly this item goes to the trash.
    // isFolderOf() makes sure that it is still the concert that this document stands for, or a
    // link.
    const auto opened = HeldFolder(old.parent_path()).item(old.filename());
    const bool isReplaced = !isProject() && isFolderOf(m_place.identity, opened);
    // Must be read now, as the save below turns the concert into a project.
    const bool wasProject = isProject();
    // Asked only once: as soon as the new folder exists, projectFolder() would propose another
    // one.
    const auto folder = projectFolder();
    const auto path = folder + '/' + QFileInfo(before).fileName();
    // A project that already copies its loops goes on doing so, even if the caller wants to leave
    // them.
    const bool copiesLoops = playbackLoopbackMode == kPnLeaveFiles && shouldCopyLoopPlaybackFiles();
    PnConsolidation consolidation {
        .instruments = OVTMode,
        .impulseResponses = halvernMode,
        .drumSamples = drumwellMode,
        .loops = copiesLoops ? kPnCopyFiles : playbackLoopbackMode,
        .deletesEmptyFolders = deletesUnusedFolders,
    };
    for (const auto& standard : standardFolders())
        consolidation.keptFolders.push_back(standard.toStdString());
    // The framework calls this in the course of the consolidation. It switches the settings,
    // saves, and takes both the settings and the new folder back if the save fails.
    const auto save = [&] {
        const fs::path place = folder.toStdString();
        const bool isNewFolder = !wasProject && HeldFolder(place.parent_path()).make(place.filename()).isOpen();
        // These are noted before the settings change, for the way back after a failed save.
        const bool copiedInstruments = shouldCopyOVTFiles(), copiedSamples = shouldCopyOVTSamples();
        const bool copiedLoops = shouldCopyLoopPlaybackFiles();
        setProject(true);
        // A new project goes on copying the kinds of files that it takes now: sounds that are added later belong to it.
        if (!wasProject && consolidation.instruments != kPnLeaveFiles) {
            setShouldCopyOVTFiles(true);
            setShouldCopyOVTSamples(true);
        }
        if (!wasProject && consolidation.loops != kPnLeaveFiles)
            setShouldCopyLoopPlaybackFiles(true);
        DocumentError problem;
        if (saveToURLForSaveOperation(path, wasProject ? SaveOperation::Save : SaveOperation::SaveAs, &problem))
            return true;
        if (error)
            *error = problem;
        // After a partial save the new settings and the folder stay, so the steps below must not
        // undo them.
        if (problem.isPartial)
            return false;
        setProject(wasProject);
        setShouldCopyOVTFiles(copiedInstruments);
        setShouldCopyOVTSamples(copiedSamples);
        setShouldCopyLoopPlaybackFiles(copiedLoops);
        // Only a folder that was made here is removed, and rmdir() leaves it if there is anything
        // in it.
        if (isNewFolder && doesDiskAnswer(folder))
            QDir().rmdir(folder);
        return false;
    };
    if (PnDocumentConsolidateProject(pelionDocument(), consolidation, save) <= 0)
        return false;
    // The old concert goes to the trash only after the consolidation has succeeded, so a failure
    // leaves it in its place. The move is remembered only if the trash has taken it.
    if (isReplaced && CFileUtilMoveToTrash(old, opened))
        rememberMovedFile(old, path.toStdString());
    return true;
}

bool WsDocument::cleanUpProject(DocumentError* error)
{
    // These cases return false without a text. Everything refused further down goes through `fail`
    // and gives a reason.
    if (!pelionDocument() || filePath().isEmpty() || !isProject() || m_isLive || !waitForDiskOf(filePath(), nullptr))
        return false;
    const auto fail = [&](const QString& reason) {
        if (error)
            *error = {tr("The project \"%1\" could not be cleaned up.").arg(nameInText(displayName())), reason};
        return false;
    };
    if (isStandardFolder(projectFolder()))
        return fail(textForStandardFolder(projectFolder()));
    // If the autosaved concerts cannot be looked through, their files could seem unused, so
    // nothing is cleaned up.
    if (const auto obstacle = obstacleToAutosavedConcerts(); !obstacle.isEmpty())
        return fail(obstacle);
    // Concerts that use the files can be anywhere. If one is overlooked, its files can be restored from the trash.
    std::vector<std::pair<fs::path, fs::path>> elsewhere;  // and where their files are relative to
    // For an autosaved concert the two paths differ: its data is read from the copy, but its file
    // references start from the concert's own path. For the recent concerts below they are the
    // same.
    for (const auto& found : autosavedConcerts())
        elsewhere.emplace_back(found.copy.toStdString(), found.concertPath.toStdString());
    for (const auto& concert : recentConcerts())
        elsewhere.emplace_back(concert.toStdString(), concert.toStdString());
    const auto closed = std::make_shared<fs::path>();
    // Holds copies and a shared pointer, but neither `this` nor references to local variables, so
    // it does not depend on this call still running.
    const auto findOthers = [elsewhere, closed, folder = fs::path(projectFolder().toStdString())] {
        std::vector<PnStoredProject> others;
        const auto add = [&](const fs::path& package, const fs::path& path) {
            const auto data = doesDiskAnswer(package)
                ? concertPackage::pelionDataOfConcert(package).value_or(QByteArray())
                : QByteArray();
            // A concert that cannot be read is added with empty data instead of being left out.
            // Left out, its files would look as if nobody used them.
            others.push_back({{data.begin(), data.end()}, path});
        };
        for (const auto& concert : concertsIn(folder, *closed))
            add(concert, concert);
        // An entry without data stands for the concerts that the search could not reach.
        if (!closed->empty())
            others.push_back({{}, folder});  // nobody knows what the others use
        for (const auto& [package, path] : elsewhere)
            add(package, path);
        return others;
    };
    const auto library = WsPreferences::userApplicationSupportFolder().toStdString();
    auto* window = m_mainWindowController ? m_mainWindowController->window() : nullptr;
    // Set by the question and read by `run`, which thereby knows whether it waits for the search
    // or for the removal.
    bool isAgreed = false;
    const auto isAllowed = [&](const std::vector<std::string>& files) {
        QStringList names;
        for (const auto& file : files)
            names.append(inOneLine(QString::fromStdString(file)));
        names.sort(Qt::CaseInsensitive);
        // The names are sorted, each is brought into one line, and the list is shortened to 20, so
        // that the alert keeps a readable size.
        Alert question(Alert::Warning, tr("Do you want to move these files to the trash? No concert uses them."),
            shortList(names, 20).join('\n'));
        question.setButtons(tr("Cancel"), tr("Move to Trash"));
        return isAgreed = question.runModalAbove(window) == Alert::Alternate;
    };
    const auto run = [&](const PnCopying& cleaning) {
        const DiskWork work(cleaning.work);
        // Work that ends within diskTimeout shows nothing. After that the user sees one of two
        // waits, depending on whether the removal has been agreed to.
        return work.hasEnded(diskTimeout)
            || (isAgreed ? waitForRemoval(work, filePath(), window) : waitForAnswer(work, filePath(), window));
    };
    const int32_t status = PnDocumentCleanUpProject(pelionDocument(), findOthers, library, isAllowed, run);
    // Zero means that nothing was cleaned up. If the search failed at a folder, the user is told
    // its name here instead of the general reason below.
    if (status == 0 && !closed->empty())
        return fail(tr("You cannot open the folder \"%1\". A concert in it may use the files, so all of them stay.")
                        .arg(fileNameInText(QString::fromStdString(closed->string()))));
    // `fail` is called only if the status is not positive, and its false becomes the result.
    return status > 0
        || fail(status < 0 ? textForFileStatus(status)
                           : tr("A concert or a plug-in cannot say which files it uses, so all files stay."));
}
