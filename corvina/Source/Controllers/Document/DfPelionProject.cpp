// The project's folder on disk: copies files into it, renames, consolidates and cleans it up.
#include <QDirIterator>
#include <QStandardPaths>
#include <algorithm>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "platform/base/MovedFiles.h"

namespace {

// Shows a progress bar if copying takes longer than a moment.
class CopyingProgress {
    // Lets tr() look up the text among those of WsDocument.
    Q_DECLARE_TR_FUNCTIONS(WsDocument)

public:
    explicit CopyingProgress(PNDOCUMENT project) : m_project(project)
    {
        // The callback holds `this`, so the object must neither be copied nor outlive its
        // registration.
        PnApplicationRegisterProgressCallback(project, [this](const PnProgress& progress) { show(progress); });
    }
    ~CopyingProgress()
    {
        // Comes first, so that no late report can make a new bar after the old one is removed.
        PnApplicationRegisterProgressCallback(m_project, nullptr);
        ProgressBarManager::sharedManager().removeProgressBar(m_bar);
    }
    CopyingProgress(const CopyingProgress&) = delete;
    CopyingProgress& operator=(const CopyingProgress&) = delete;

private:
    void show(const PnProgress& progress)
    {
        auto& bars = ProgressBarManager::sharedManager();
        if (m_bar == 0) {
            m_bar = bars.createProgressBar();
            bars.setMaxValueForProgressBar(100, m_bar);
            bars.setLabelForProgressBarUpdateWindow(tr("Copying Files into the Project..."), m_bar, false);
        }
        bars.setProgressInfoForProgressBarUpdateWindow(
            QString::fromStdString(PnApplication_GetProgressText(progress)), m_bar, false);
        bars.setProgressForProgressBarUpdateWindow(PnApplication_GetProgressValue(progress), m_bar, true);
    }

    const PNDOCUMENT m_project;
    uint32_t m_bar = 0;
};

// General folders of the user, such as the home folder: these are never a project's own.
bool isStandardFolder(const QString& folder)
{
    using Paths = QStandardPaths;
    // Compares whole paths: the music folder itself is a standard folder, but "Tour" inside it is
    // not.
    const auto is = [&](Paths::StandardLocation location) {
        return Paths::standardLocations(location).contains(folder);
    };
    return is(Paths::HomeLocation) || is(Paths::DesktopLocation) || is(Paths::DocumentsLocation)
        || is(Paths::MusicLocation) || is(Paths::MoviesLocation) || is(Paths::PicturesLocation)
        || is(Paths::DownloadLocation);
}

// The concerts in a folder and its subfolders.
QStringList concertsIn(const QString& folder)
{
    QStringList concerts;
    // Links are skipped, so the search cannot run in circles or leave the folder through them.
    for (const auto& entry : QDir(folder).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot | QDir::NoSymLinks)) {
        // A concert is itself a folder. It is listed and not searched, so nothing inside it is
        // taken for another concert.
        if (entry.suffix().compare("concert", Qt::CaseInsensitive) == 0)
            concerts += entry.filePath();
        else
            concerts += concertsIn(entry.filePath());
    }
    return concerts;
}

}  // namespace

int32_t WsDocument::copyProjectFiles(const QString& path, int saveKind, PnSaveToken& token)
{
    // Has to live until the engine returns, as its destructor ends the reports and removes the
    // bar.
    const CopyingProgress progress(m_pelionDocument);
    return PnDocumentPrepareSave(m_pelionDocument, PnSaveKind(saveKind), path.toStdString(), token);
}

// For a project this is the folder around the concert. For another concert it is a folder that
// does not exist yet: "/Music/Tour.concert" gives "/Music/Tour", or a variant of that name if it
// is taken. The answer thus changes with setProject(). It is empty for a concert that was never
// saved.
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
    // A document that the controller does not list, or not yet, must follow its concert too.
    if (std::ranges::find(documents, this) == documents.end())
        documents.push_back(this);
    for (auto* document : documents) {
        // The engine has the new path and the document still the old one. Where both agree or
        // either is empty, nothing has moved.
        const auto path = QString::fromStdString(PnDocumentGetPath(document->pelionDocument()));
        if (path.isEmpty() || document->filePath().isEmpty() || path == document->filePath())
            continue;
        document->setFilePath(path);
        document->m_autosavedConcert.concertDidMove(path);
    }
    // The remembered folder may have been renamed along with the project, which would leave the
    // file dialog without a place to start.
    if (!QFileInfo::exists(WsPreferences::currentOpenPanelDirectoryForType("concert")))
        WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(filePath()).absolutePath(), "concert");
}

bool WsDocument::renameProjectMode(const QString& name, int mode, DocumentError* error)
{
    if (!pelionDocument() || filePath().isEmpty())
        return false;
    const auto folder = QFileInfo(filePath()).absolutePath();
    // The other modes can rename the folder around the concert, which must not happen to the
    // desktop or the home folder. Renaming just the concert is allowed there.
    const bool isKept = mode != kPnRenameConcert && isStandardFolder(folder);
    const int32_t status =
        isKept ? int32_t(kFileAccessDenied) : PnDocumentRenameProject(pelionDocument(), name.trimmed().toStdString(), mode);
    // The engine returns a positive number for success and a negative file status for failure. 0
    // gives false without an error text, so callers must not expect one each time this fails.
    if (status > 0) {
        concertsDidMove();
        return true;
    }
    if (status < 0 && error) {
        *error = {tr("\"%1\" could not be renamed.").arg(displayName()),
            isKept ? tr("The concert lies in the folder \"%1\", which is not its own.").arg(QFileInfo(folder).fileName())
                   : textForFileStatus(status)};
    }
    return false;
}

// ---- Files ----

bool WsDocument::consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
    int OVTMode, int halvernMode, int drumwellMode, int playbackLoopbackMode, bool deletesUnusedFolders,
    DocumentError* error)
{
    if (!pelionDocument() || filePath().isEmpty())
        return false;
    // A concert outside a project's folder gets one. The old file is kept until the new folder is complete.
    const auto before = filePath();
    // These have to be read before `save` runs, because it calls setProject(true) and
    // projectFolder() would then name the folder around the old concert. For a project, `path` is
    // the same as `before`.
    const bool wasProject = isProject();
    const auto folder = projectFolder();
    const auto path = folder + '/' + QFileInfo(before).fileName();
    // The user's preference to copy loops replaces only "leave files"; any other mode that the
    // caller chose stays.
    const bool copiesLoops = playbackLoopbackMode == kPnLeaveFiles && shouldCopyLoopPlaybackFiles();
    const PnConsolidation consolidation {
        .instruments = OVTMode,
        .impulseResponses = halvernMode,
        .drumSamples = drumwellMode,
        .loops = copiesLoops ? kPnCopyFiles : playbackLoopbackMode,
        .deletesEmptyFolders = deletesUnusedFolders,
    };
    // Handed to the engine, which calls it as part of the consolidation. It undoes its own changes
    // if saving fails, so that the document is again what it was.
    const auto save = [&] {
        // False if the folder was there already, so that a failure does not remove a folder that
        // this call has not made.
        const bool isNewFolder = !wasProject && QDir().mkdir(folder);
        setProject(true);
        if (saveToURLForSaveOperation(path, wasProject ? SaveOperation::Save : SaveOperation::SaveAs, error))
            return true;
        setProject(wasProject);
        // Removes the folder only if it is empty. Anything already copied into it stays.
        if (isNewFolder)
            QDir().rmdir(folder);
        return false;
    };
    if (PnDocumentConsolidateProject(pelionDocument(), consolidation, save) <= 0)
        return false;
    // Reached only when the consolidation has succeeded. The move is noted only if the old concert
    // really went to the trash; if that fails, the old one stays where it is and the result is
    // still true.
    if (!wasProject && CFileUtilMoveToTrash(CFileRef(before.toUtf8().constData())) == kFileOk)
        noteMovedFile(before.toStdString(), path.toStdString());
    return true;
}

bool WsDocument::cleanUpProject(DocumentError* error)
{
    if (!pelionDocument() || filePath().isEmpty() || !isProject() || m_isLive)
        return false;
    std::vector<PnStoredProject> others;
    // `package` is where the data is read and `path` is the concert it speaks for. They differ
    // only for autosaved copies.
    const auto add = [&](const QString& package, const QString& path) {
        // A concert whose data cannot be read is still listed, with empty data, so that the engine
        // learns of it.
        const auto data = concertPackage::pelionDataOfConcert(package).value_or(QByteArray());
        others.push_back({{data.begin(), data.end()}, path.toStdString()});
    };
    // Finds this concert as well, in the state in which it was last saved. Nothing removes
    // duplicates, so a recent concert in this folder is listed twice.
    for (const auto& concert : concertsIn(projectFolder()))
        add(concert, concert);
    // An autosaved copy may use files that its saved concert does not, so both count.
    for (const auto& [copy, concert] : autosavedConcerts())
        add(copy, concert);
    // Concerts that use the files can be anywhere. If one is overlooked, its files can be restored from the trash.
    for (const auto& concert : recentConcerts())
        add(concert, concert);
    const int32_t status = PnDocumentCleanUpProject(pelionDocument(), others);
    if (status > 0)
        return true;
    // Unlike in renameProjectMode(), 0 has a text of its own here: the engine has refused because
    // it cannot tell which files are in use.
    if (error) {
        *error = {tr("The project \"%1\" could not be cleaned up.").arg(displayName()),
            status < 0 ? textForFileStatus(status)
                       : tr("A concert or a plug-in cannot say which files it uses, so all files stay.")};
    }
    return false;
}
