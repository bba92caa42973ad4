// Saving of concerts. The old files are kept until the new ones are complete.
#include <QAction>
#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QScopedValueRollback>
#include <algorithm>
#include <optional>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/CopyingProgress.h"
#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/EndOfPerformance.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/SaveTarget.h"
#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "corvina/Source/Controllers/Exchange/WsSaveAsOptionsController.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/TextField.h"

namespace {

void addFile(FileWrapper& package, const QString& name, const QByteArray& contents)
{
    package.add(name, std::make_shared<FileWrapper>(contents));
}

QByteArray versionStub()
{
    WsKeyedArchiver archiver;
    archiver.encodeIntForKey(concertPackage::version, "Version");
    return archiver.finishEncoding();
}

// The window for messages about a concert, as another concert may be in front. Null before it is made.
QWidget* windowOf(const WsMainWindowController* controller) { return controller ? controller->window() : nullptr; }

DocumentError couldNotSave(const QString& path, const QString& reason)
{
    return {WsDocument::tr("The document \"%1\" could not be saved.").arg(fileNameInText(path)), reason};
}

QString changedMeanwhile()
{
    return WsDocument::tr("It was changed or moved since you opened or saved it, perhaps by somebody else. Choose Save "
                          "to decide what to do, or save yours under another name.");
}

QString takenMeanwhile()
{
    return WsDocument::tr("Somebody else has just saved a concert there. Choose another name.");
}

DocumentError errorOfSaving(const QString& path, int32_t status, const PnSaveToken& token)
{
    const auto tr = [](const char* text) { return WsDocument::tr(text); };
    const auto file = QString::fromStdString(token.failedFile);
    return couldNotSave(path,
        (file.isEmpty() ? QString()
                        : tr("\"%1\" could not be copied into the project's folder.").arg(nameInText(file)) + ' ')
            + textForFileStatus(status));
}

}  // namespace

// ---- The package ----

// The strips' own values where others are heard: strip, index and value of each. A backup copy needs both.
static QVariantList ownValuesOfStrips(const WsMixerModel& mixer, PNDOCUMENT project)
{
    QVariantList values;
    for (const auto& channel : mixer.channels()) {
        const auto strip = channel->instID();
        for (int32_t index = 0; index < kPnSendMute + kPnNumSends; ++index) {
            const auto own = index == kPnExpression ? std::nullopt : PnStripOwnValue(project, strip, index);
            if (own && *own != PnStripGetParam(project, strip, -1, index))
                values << strip << index << *own;
        }
    }
    return values;
}

// Throws ArchiveError if something cannot be stored.
std::shared_ptr<FileWrapper> WsDocument::fileWrapperForConcert() const
{
    QString problem;
    const auto project = pelionSongData(&problem);
    if (!project)
        throw ArchiveError(problem);

    const auto package = std::make_shared<FileWrapper>();
    addFile(*package, "concert.plist", versionStub());

    WsArchiverDelegate delegate(const_cast<WsDocument*>(this), WsArchiverDelegate::Concert);
    delegate.isBackup = m_isAutosaving;
    WsSplitKeyedArchiver archiver(*package);
    const bool compresses = !m_isAutosaving && UserSettings::standard().boolForKey("compressConcert");
    archiver.setDelegate(&delegate);
    archiver.setOutputFormat(PropertyListFormat::Binary);
    archiver.setShouldCompressFiles(compresses);

    archiver.openArchiveNamed("base");
    archiver.encodeIntForKey(concertPackage::version, "Version");
    archiver.encodeIntForKey(m_corvinaEngine->corvinaConfiguration().globalTuning(), "globalTuning");
    // Keep an output that this device lacks: the next computer compares it with its own, and warns.
    const int numOutputs = m_mixerModel->numOutputs();
    const bool isElsewhere = numOutputs > 0 && m_metronomeOutput >= numOutputs;
    archiver.encodeIntForKey(
        isElsewhere ? m_metronomeOutput : deviceRoutes::chosenOutput("metronomeOutputIndex"), "metronomeOutput");
    archiver.encodeObjectForKey(m_templatePatchesPath, "templatePatchesPath");
    archiver.openPackageNamed("Nodes");
    m_concert->encodeWithSplitCoder(archiver);
    archiver.closePackage();
    const auto current = lastPlayedNode();
    if (current && (current == m_concert || current->parent()))
        archiver.encodeExternalObjectForKey(current, "currentNode");
    archiver.closeArchive();

    archiver.openArchiveNamed("windowProperties");
    archiver.encodeObjectForKey(m_windowProperties, "windowProperties");
    archiver.closeArchive();
    archiver.openArchiveNamed("mixer");
    archiver.encodeObjectForKey(m_mixerModel, "mixerModel");
    if (m_isAutosaving)
        archiver.encodeObjectForKey(ownValuesOfStrips(*m_mixerModel, m_pelionDocument), "ownValuesOfStrips");
    archiver.closeArchive();
    archiver.finishEncoding();

    if (compresses && size_t(project->size()) <= largest::archive)
        addFile(*package, "pelionDataZ", compressed(*project));
    else
        addFile(*package, "pelionData", *project);
    if (isProject())
        addFile(*package, "isProject", {});
    package->add("workspace.layout", m_workspaceManager->wrapperForLayout(m_isAutosaving));
    return package;
}

// All files that the concert finds by their paths; nullopt if a plug-in cannot say which it uses.
std::optional<std::set<std::filesystem::path>> WsDocument::usedFiles() const
{
    auto files = PnDocumentUsedFiles(m_pelionDocument);
    const auto add = [&](const QString& path) {
        std::error_code error;
        const std::filesystem::path given = path.toStdString();
        if (auto file = isThere(given) ? std::filesystem::canonical(given, error) : given; files && !error)
            files->insert(std::move(file));
    };
    auto nodes = m_concert->allNodes();
    nodes.append(m_layoutProxyNode);
    for (const auto& node : std::as_const(nodes)) {
        add(node->imagePath());
        const auto mappings = node->engineNode()->parameterMappingMap()->objectEnumerator();
        for (const auto& action : objectsIn<WsActionParameterMapping>(mappings))
            add(action->stringReference());
    }
    return files;
}

// ---- Saving ----

bool WsDocument::saveToURLForSaveOperation(const QString& path, SaveOperation operation, DocumentError* error)
{
    auto* window = windowOf(m_mainWindowController);
    // Also the disk from which the user's own files are copied.
    const bool isElsewhere = path != filePath() && !filePath().isEmpty();
    return (!isElsewhere || waitForDiskOf(filePath(), window, DiskUse::Reads)) && waitForDiskOf(path, window)
        && startSaving(path, operation, error, Pace::AtOnce);
}

// A save that has begun. The disk may stop answering meanwhile.
struct WsDocument::Saving {
    // Shared with the thread that writes the package.
    struct Writing {
        QString path;  // as the user knows it
        std::shared_ptr<SaveTarget> target;
        std::shared_ptr<FileWrapper> package;
        ConcertPlace place;  // of the new package, once it is written
        std::optional<QString> problem;
        QStringList leftOut;       // files and folders of the user that are not in a copy
        bool isOvertaken = false;  // somebody else has saved the concert meanwhile

        Guarded<CopyingProgress> progress;

        static DiskWork start(const std::shared_ptr<Writing>& writing);
        void run();
    };
    std::shared_ptr<Writing> writing = std::make_shared<Writing>();
    SaveOperation operation = SaveOperation::Save;
    PnSaveToken token;
    UserFiles userFiles;             // as they are in the new package
    std::optional<SavePoint> point;  // if the user can go on editing before the save ends
    bool lacksLoop = false;          // a recorded loop could not be stored

    // Throws ArchiveError if something cannot be stored.
    void makePackage(const WsDocument& document);
    // Why the concert must not be saved there; nullopt if it can be.
    static std::optional<QString> obstacle(
        const WsDocument& document, const SaveTarget& target, const QString& path, SaveOperation operation);
};

std::optional<QString> WsDocument::Saving::obstacle(
    const WsDocument& document, const SaveTarget& target, const QString& path, SaveOperation operation)
{
    if (operation == SaveOperation::Save && target.isDiskMissing())
        return tr("Its disk is not connected, or its folder is gone. Connect the disk, or save the concert elsewhere.");
    if (target.isTaken())
        return tr("It has been replaced by another folder. Move that one away, or save the concert elsewhere.");
    if (target.isForPrograms())
        return tr("Plug-ins and other programs are loaded from that folder. Save it elsewhere.");
    if (target.isOverfull())
        return tr("There are too many other files in it. Move them away, or save the concert elsewhere.");
    if (path == document.filePath())
        return std::nullopt;
    // Two open concerts in one place would overwrite each other unnoticed.
    const auto* documents = WsDocumentController::sharedDocumentController();
    const auto* open = documents ? documents->documentAt(path) : nullptr;
    if (open && open != &document)
        return tr("The concert that it would replace is open. Close that one first, or choose another name.");
    return std::nullopt;
}

void WsDocument::Saving::makePackage(const WsDocument& document)
{
    const auto& package = writing->package = document.fileWrapperForConcert();
    const auto& target = *writing->target;
    const auto folder = target.original().isOpen() ? target.original().path() / "." : std::filesystem::path();
    package->copyPermissionsOf(folder);
    package->setLimits(target.limits());
    auto present = document.m_userFiles;
    if (target.others())
        present.moveTo(*target.others());
    userFiles = present.addTo(
        package, document.m_concert, QString::fromStdString(folder), [&] { return document.usedFiles(); },
        writing->leftOut);
    // The name in it is that of the template that the concert was made from.
    if (operation == SaveOperation::SaveTo && !target.replacesOriginal())
        package->leaveOut("template.plist");
}

DiskWork WsDocument::Saving::Writing::start(const std::shared_ptr<Writing>& writing)
{
    return DiskWork([writing] { writing->run(); });
}

void WsDocument::Saving::Writing::run()
{
    package->setMayReplace([this](const HeldFolder& former) { return target->isStill(former); });
    if (target->replacesAnother())
        package->setThrowAway(toTrash(target->place().toStdString()));
    else
        package->setWritten(target->written());
    FileWrapper::Untaken untaken;
    const auto error = package->write(target->place(), &untaken, [this](const QString& file, int percent) {
        progress = CopyingProgress {file, double(percent)};
    });
    // The files that were to be taken along go with a folder that somebody else has replaced. A single one can also go,
    // as programs that synchronise folders have files there for a moment.
    const bool isReplaced = error == std::errc::operation_canceled
        || (error == std::errc::no_such_file_or_directory && !target->isInItsPlace());
    isOvertaken = isReplaced || error == std::errc::no_such_file_or_directory;
    if (isReplaced)
        problem = target->isInPlace() ? changedMeanwhile() : takenMeanwhile();
    else if (error)
        problem = textForFailedWrite(error, untaken.failed);
    leftOut += untaken.leftOut;
    if (!error) {
        place = ConcertPlace::of(path);
        if (!place.identity || place.identity->folder != package->state().number)
            place = {.disk = place.disk, .path = target->place()};  // moved or exchanged since it was written
        place.keepLimits(package->limitsOnDisk());
        if (target->isInPlace())
            place.keepFolder(target->formerFolder());
        place.version = ConcertVersion(*package);
    }
    package.reset();
}

// Returns null if the disk stops answering, or if there is very much in the concert's folder. The concert is then saved
// later, unless that must be at once.
std::shared_ptr<SaveTarget> WsDocument::findTarget(const QString& path, Pace pace)
{
    const auto found = std::make_shared<std::shared_ptr<SaveTarget>>();
    const DiskWork work([found, place = m_place, present = filePath(), path] {
        *found = std::make_shared<SaveTarget>(place, present, path);
    });
    if (work.hasEnded(diskTimeout)
        || (pace == Pace::AtOnce && waitForAnswer(work, path, windowOf(m_mainWindowController))))
        return *found;
    if (pace != Pace::AtOnce) {
        waitForDisk(work, [this, found, path] {
            if (path == filePath() && canBeSaved())
                saveInPlace(Pace::IsLate, *found);
        });
    }
    return nullptr;
}

// Returns false without an error if the disk stops answering and the save may end later. It then ends by itself.
// `agreed` is what the concert will replace, if that was found earlier.
bool WsDocument::startSaving(const QString& path, SaveOperation operation, DocumentError* error, Pace pace,
    const std::shared_ptr<SaveTarget>& agreed)
{
    if (!agreed) {
        const bool isInPlace = path == filePath();
        followMove(filePath());
        followMove(path);
        if (isInPlace && path != filePath())
            return startSaving(filePath(), operation, error, pace);
    }
    if (operation == SaveOperation::SaveTo && path == filePath())  // a template that replaces the concert itself
        operation = SaveOperation::Save;
    m_workspaceManager->cacheWorkspaceSnapshot();  // first, as it takes as long as all the rest
    const auto target = agreed ? agreed : findTarget(path, pace);
    if (!target)
        return false;
    auto obstacle = Saving::obstacle(*this, *target, path, operation);
    if (const auto conflict = target->conflict(); !obstacle && conflict != SaveTarget::Conflict::None) {
        if (pace == Pace::MayEndLater)
            return settle(target);
        if (conflict != SaveTarget::Conflict::Gone || pace != Pace::AtOnce)
            obstacle = changedMeanwhile();
        if (pace == Pace::IsLate)
            m_undecided = target;
    }
    if (obstacle) {
        if (error)
            *error = couldNotSave(path, *obstacle);
        return false;
    }
    const auto saving = std::make_shared<Saving>();
    saving->writing->path = path;
    saving->writing->target = target;
    saving->operation = operation;
    const PnLoopsOfSave loops;
    if (!prepareSaving(*saving, error))
        return false;
    saving->lacksLoop = loops.areLost();
    return writeSaving(saving, error, pace);
}

// Copies the project's files, and makes the package of what is heard and shown now.
bool WsDocument::prepareSaving(Saving& saving, DocumentError* error)
{
    m_mixerModel->endComparing();  // so that the stored values are those that are heard
    if (const auto node = lastPlayedNode())
        savedValues::saveAll(*node);
    PnApplicationSavePreferences();
    const auto& path = saving.writing->path;
    if (const auto status = copyProjectFiles(path, int(saving.operation), saving.token)) {
        if (error && status != kFileUserCancelled)
            *error = errorOfSaving(path, status, saving.token);
        return false;
    }
    try {
        saving.makePackage(*this);
        return true;
    } catch (const ArchiveError& problem) {
        saving.writing->problem = problem.text();
        return endSaving(saving, error);
    }
}

bool WsDocument::writeSaving(const std::shared_ptr<Saving>& saving, DocumentError* error, Pace pace)
{
    const auto& writing = *saving->writing;
    const auto work = Saving::Writing::start(saving->writing);
    if (waitWithProgress(
            work, tr("Copying Files into the Concert..."), [&] { return writing.progress.get(); },
            [] { return true; })) {
        const bool isSaved = endSaving(*saving, error);
        m_wasSaveOvertaken = writing.isOvertaken;
        const bool maySettle = writing.isOvertaken && writing.target->isInPlace() && pace == Pace::MayEndLater;
        return maySettle ? saveAfterOthers(*saving, error) : isSaved;
    }
    if (pace == Pace::AtOnce) {
        if (waitForEndOf(work, writing.path, windowOf(m_mainWindowController)))
            return endSaving(*saving, error);
        PnDocumentConcludeSave(m_pelionDocument, false, saving->token);
        return false;
    }
    saving->point = savePoint();
    waitForDisk(work, [this, saving, place = filePath()] {
        DocumentError problem;
        const bool isElsewhere = place != filePath();  // the user has saved it there meanwhile
        if (!isElsewhere && !endSaving(*saving, &problem))
            presentLate(problem);
    });
    return false;
}

// Something has changed in the concert's folder while the new package was written. If only a file of the user has come
// or gone, tries again.
bool WsDocument::saveAfterOthers(const Saving& saving, DocumentError* error)
{
    constexpr int mostTries = 10;
    const auto& path = saving.writing->path;
    for (int tries = 1;; ++tries) {
        const auto present = findTarget(path, Pace::MayEndLater);
        *error = {};
        if (!present || present->conflict() != SaveTarget::Conflict::None)
            return present && settle(present);
        m_wasSaveOvertaken = false;
        const bool isSaved = startSaving(path, saving.operation, error, Pace::AtOnce, present);
        if (isSaved || !m_wasSaveOvertaken || tries == mostTries)
            return isSaved;
    }
}

bool WsDocument::endSaving(const Saving& saving, DocumentError* error)
{
    constexpr qsizetype mostLeftOutShown = 10;
    const auto& path = saving.writing->path;
    const auto& problem = saving.writing->problem;
    if (problem && error)
        *error = couldNotSave(path, *problem);
    if (const auto status = PnDocumentConcludeSave(m_pelionDocument, !problem, saving.token); status && !problem) {
        if (error)
            *error = errorOfSaving(path, status, saving.token);
        return false;
    }
    if (const auto& leftOut = saving.writing->leftOut; !problem && !leftOut.isEmpty())
        Alert(Alert::Warning, tr("\"%1\" was saved without some of its files.").arg(fileNameInText(path)),
            tr("Others have closed or removed them, or a disk cannot read or store them:") + '\n'
                + shortList(leftOut, mostLeftOutShown).join('\n'))
            .openFor(windowOf(m_mainWindowController), [](auto) {});
    if (problem || saving.operation == SaveOperation::SaveTo)
        return !problem;

    m_userFiles = saving.userFiles;
    const bool isElsewhere = path != filePath();
    if (isElsewhere)
        moveTo(path);
    m_place = saving.writing->place;
    if (isElsewhere)
        rememberFolderOfConcert(path, m_place.folder);
    if (saving.point)
        wasSaved(*saving.point);
    else
        updateChangeCount(ChangeKind::Cleared);
    m_isHalfDirty = PnSaveLacksFiles(saving.token);
    m_mixerModel->concertWasSaved();
    rememberProjectFlags();
    if (!saving.lacksLoop)
        return true;
    updateChangeCount(ChangeKind::Done);
    if (error)
        *error = {tr("The recorded loop could not be saved."), tr("Make room on the disk, and save again."), true};
    return false;
}

// ---- Backup copies ----

// Only the work that needs the concert is done here; writing to disk happens in the background. The project keeps its
// path, so that relative references to files still work when the copy is opened.
void WsDocument::writeAutosavedCopy()
{
    if (!pelionDocument())
        return;
    if (const auto obstacle = obstacleToAutosavedConcerts(); !obstacle.isEmpty())
        return didEndAutosaving(obstacle);
    const QScopedValueRollback autosaves(m_isAutosaving, true);
    const AutosavedSounds::Collecting collecting(PnDocumentAutosavedSounds(m_pelionDocument));
    const auto end = [this, copy = collecting.copy()](std::error_code problem) {
        if (!problem && m_pelionDocument)
            PnDocumentAutosavedSounds(m_pelionDocument).copyWasWritten(copy);
        didEndAutosaving(QString::fromStdString(problem ? problem.message() : std::string()));
    };
    try {
        const auto package = fileWrapperForConcert();
        const auto folders = m_userFiles.foldersIn(*package, m_concert);
        m_autosavedConcert.write(package, filePath(), folders, m_place, [this, end](std::error_code problem) {
            QMetaObject::invokeMethod(this, [=] { end(problem); }, Qt::QueuedConnection);
        });
    } catch (const ArchiveError& damage) {
        logMessage("The concert cannot be saved by itself: %s", damage.what());
        didEndAutosaving(damage.text());
    }
}

// Reports the first failure after a successful copy. During a performance, and while another question is open (such as
// whether to save the concert), the message and the next copy are postponed.
void WsDocument::didEndAutosaving(const QString& problem)
{
    didAutosave(problem.isEmpty());
    const auto* documents = WsDocumentController::sharedDocumentController();
    const auto* inFront = documents ? documents->currentDocument() : nullptr;
    const bool isPerformance = m_isLive || (inFront && inFront->m_isLive);
    if (problem.isEmpty()) {
        m_hasToldOfMissingCopy = false;
    } else if (m_pelionDocument && isDirty() && !isPerformance && !QApplication::activeModalWidget()
        && !std::exchange(m_hasToldOfMissingCopy, true)) {
        const auto advice = tr("The copy that brings them back could not be written. Save the concert to keep them.");
        Alert(Alert::Warning, tr("A crash would lose the changes to \"%1\".").arg(nameInText(displayName())),
            advice + "\n\n" + problem)
            .openFor(windowOf(m_mainWindowController), [](auto) {});
    }
}

// The copy blocks the main thread for a moment, so it is made when the user does not notice.
bool WsDocument::isGoodTimeToAutosave() const
{
    const auto* documents = WsDocumentController::sharedDocumentController();
    return !m_isLive && QGuiApplication::mouseButtons() == Qt::NoButton && !(documents && documents->isLoading());
}

void WsDocument::setLiveMode(bool isLive)
{
    m_isLive = isLive;
    if (m_isActive)
        PnApplicationSetLiveMode(isLive);
    if (isLive && UserSettings::standard().doubleForKey("autosavingDelay") != 0 && hasUnautosavedChanges())
        m_delayed.perform("performAutosave", 0, [this] { performAutosave(); });
}

// ---- Project flags ----

// Stored as the default for the next new concert.
void WsDocument::rememberProjectFlags() const
{
    auto& settings = UserSettings::standard();
    settings.setValue(isProject(), "project_isProject");
    if (!isProject())
        return;
    settings.setValue(shouldCopyOVTFiles(), "project_copyOVTFiles");
    settings.setValue(shouldCopyOVTSamples(), "project_copyOVTSamples");
    settings.setValue(shouldCopyHalvernFiles(), "project_copyHalvernFiles");
    settings.setValue(shouldCopyDrumwellFiles(), "project_copyDrumwellFiles");
    settings.setValue(shouldCopyLoopPlaybackFiles(), "project_copyLoopPlaybackFiles");
}

void WsDocument::setupProjectFlags()
{
    const auto& settings = UserSettings::standard();
    setProject(settings.boolForKey("project_isProject"));
    setShouldCopyOVTFiles(settings.boolForKey("project_copyOVTFiles"));
    setShouldCopyOVTSamples(settings.boolForKey("project_copyOVTSamples"));
    setShouldCopyHalvernFiles(settings.boolForKey("project_copyHalvernFiles"));
    setShouldCopyDrumwellFiles(settings.boolForKey("project_copyDrumwellFiles"));
    setShouldCopyLoopPlaybackFiles(settings.boolForKey("project_copyLoopPlaybackFiles"));
}

// ---- Commands ----

void WsDocument::saveDocument(QObject*) { save(); }

// False also if the concert will be saved later.
bool WsDocument::save()
{
    if (filePath().isEmpty())
        return saveAs();
    if (!m_isWaitingForDisk) {
        // To find it again would take as long, and end in the same message.
        const auto found = std::exchange(m_undecided, nullptr);
        if (found && found->path() == filePath() && doesDiskAnswer(filePath()))
            return settle(found);
        const auto work = waitingForDiskOf(filePath());
        if (work.hasEnded(diskTimeout))
            return saveInPlace(Pace::MayEndLater);
        saveAfter(work);
    }
    tellOfWaiting();
    return false;
}

bool WsDocument::saveInPlace(Pace pace, const std::shared_ptr<SaveTarget>& agreed)
{
    DocumentError error;
    if (startSaving(filePath(), SaveOperation::Save, &error, pace, agreed))
        return true;
    if (m_isWaitingForDisk)
        tellOfWaiting();
    if (pace == Pace::IsLate)
        presentLate(error);
    else
        presentError(error, windowOf(m_mainWindowController));
    return false;
}

// The user may be playing by now.
void WsDocument::presentLate(const DocumentError& error) const
{
    if (error)
        showStageMessage(Alert(Alert::Critical, error.message, error.suggestion), {});
}

// ---- A disk that does not answer ----

// Calls `next` when it does, unless the concert has been closed.
void WsDocument::waitForDisk(const DiskWork& work, const std::function<void()>& next)
{
    m_isWaitingForDisk = true;
    work.then(this, [this, next] {
        m_isWaitingForDisk = false;
        if (m_waitingMessage)
            m_waitingMessage->close();
        if (m_pelionDocument)
            next();
        if (m_waitingQuestion && !m_isWaitingForDisk)
            m_waitingQuestion->close();
    });
}

// Saves the concert when its disk answers.
void WsDocument::saveAfter(const DiskWork& work)
{
    waitForDisk(work, [this, path = filePath()] {
        if (path == filePath() && canBeSaved())
            saveInPlace(Pace::IsLate);
    });
}

void WsDocument::tellOfWaiting()
{
    if (m_waitingMessage)
        m_waitingMessage->close();
    const auto advice = tr("The concert is saved as soon as possible. Meanwhile you can go on playing and editing, or "
                           "save it elsewhere.");
    m_waitingMessage.emplace(Alert::Informational, tr("Waiting for the disk of \"%1\".").arg(nameInText(displayName())),
        stateOfDisk(filePath()) + ' ' + advice);
    if (auto* window = windowOf(m_mainWindowController))
        m_waitingMessage->showBeside(window, [](auto) {});
}

// Goes on by itself when the concert has been saved. The copy for the next start lies on another disk, unless the home
// folder does not answer either.
bool WsDocument::confirmClosingUnsaved()
{
    const auto advice = tr("If you close it now, Corvina keeps your changes, and offers them when it starts again.");
    Alert question(Alert::Warning, tr("\"%1\" is not saved yet.").arg(nameInText(displayName())),
        stateOfDisk(filePath()) + ' ' + advice);
    question.setButtons(tr("Wait"), {}, tr("Close"));
    m_waitingQuestion = question;
    const auto answer = question.runModalAbove(windowOf(m_mainWindowController));
    m_waitingQuestion.reset();
    if (!m_isWaitingForDisk)
        return canClose();
    if (answer != Alert::Other)
        return false;
    performAutosave();
    if (m_autosavedConcert.leave())
        return true;
    presentError(
        {tr("The changes could not be kept."), tr("Save the concert elsewhere.")}, windowOf(m_mainWindowController));
    return false;
}

void WsDocument::saveDocumentAs(QObject*) { saveAs(); }

bool WsDocument::saveAs(const QString& name)
{
    const auto present = filePath().isEmpty() ? displayName() + ".concert" : QFileInfo(filePath()).fileName();
    WsSaveAsOptionsController options(*this);
    const auto path =
        askWhereToSavePackage(tr("Save"), QDir(concertPackage::panelFolder()).filePath(name.isEmpty() ? present : name),
            concertPackage::panelType(), options.panelOptions());
    if (path.isEmpty())
        return false;
    options.apply();
    DocumentError error;
    if (saveToURLForSaveOperation(path, SaveOperation::SaveAs, &error))
        return true;
    presentError(error, windowOf(m_mainWindowController));
    if (!error.isPartial)
        options.takeBack();
    return false;
}

void WsDocument::revertDocumentToSaved(QObject*)
{
    Alert question(Alert::Warning,
        tr("Do you want to revert to the most recently saved version of \"%1\"?").arg(nameInText(displayName())),
        tr("Your current changes will be lost."));
    question.setButtons(tr("Cancel"), tr("Revert"));
    if (!isDirty())
        lookForUnreportedChanges(*this, diskTimeout);
    if (!canBeSaved() || question.runModal() == Alert::Alternate)
        WsDocumentController::sharedDocumentController()->revertDocument(this);
}

bool WsDocument::canClose()
{
    // The window's close button ends neither typing nor a drag.
    commitEditing();
    if (m_mainWindowController)
        m_mainWindowController->standardWorkspaceController()->finishLayoutDrag();
    if (!isDirty())
        lookForUnreportedChanges(*this, diskTimeout);
    // First, as "Save" would end what the audience hears.
    if (!confirmEndOfPerformance(*this))
        return false;
    const EndOfPerformanceIsConfirmed isConfirmed;
    if (!isDirty())
        return true;
    if (m_isWaitingForDisk)
        return confirmClosingUnsaved();
    // Several concerts can have the same name, so show which one the question is about.
    const auto* documents = WsDocumentController::sharedDocumentController();
    if (m_mainWindowController && documents && documents->currentDocument() != this)
        showWindows();
    Alert question(Alert::Warning,
        tr("Do you want to save the changes you made in \"%1\"?").arg(nameInText(displayName())),
        tr("Your changes will be lost if you don't save them."));
    question.setButtons(tr("Save"), tr("Cancel"), tr("Don't Save"));
    switch (question.runModalAbove(windowOf(m_mainWindowController))) {
    case Alert::Default:
        PnLoopersEndTakes(pelionDocument());
        return save() || (m_isWaitingForDisk && confirmClosingUnsaved());
    case Alert::Other: return true;
    default: return false;
    }
}

bool WsDocument::validate(const QString& command, QAction&)
{
    if (command == "nextPatch" || command == "previousPatch" || command == "nextSet" || command == "previousSet")
        return m_corvinaEngine && m_corvinaEngine->windowMode() != WsWindowMode::Layout;
    if (command == "saveDocument") {
        if (!canBeSaved())
            lookForUnreportedChanges(*this, diskTimeout);  // a new mix may be all that there is to save
        return canBeSaved();
    }
    if (command == "revertDocumentToSaved")
        return !filePath().isEmpty() && (canBeSaved() || wasWrittenByOthers());
    return true;
}
