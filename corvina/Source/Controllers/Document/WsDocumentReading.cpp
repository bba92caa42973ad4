// Loading of concerts. All expected errors and all questions to the user come first, before the current concert has to
// stop playing.
#include <QFileInfo>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/WsAppDelegate.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/ShortList.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

// Scope guard for loading: collects alerts, stops the idle timer, shows progress, holds the MIDI lock.
class WsDocument::Loading {
public:
    // What is taken here is given back by the destructor. The early returns in
    // readFromFileWrapper() and an ArchiveError thrown by readContents() therefore also release
    // the MIDI lock, remove the progress bar and restart the idle timer.
    explicit Loading(WsDocument& document) : m_document(document)
    {
        PnAlertCollector::sharedInstance().startCollecting();
        if (m_documents)
            m_documents->setDocumentBeingRead(&document);
        if (auto* delegate = WsAppDelegate::sharedDelegate())
            delegate->stopIdleTimer();
        auto& bars = ProgressBarManager::sharedManager();
        // The document keeps the bar too, because isLoadingCancelled() asks it about the abort
        // button and the destructor needs it for the removal.
        const auto bar = m_document.m_loadingProgressBar = bars.createProgressBar();
        bars.setMaxValueForProgressBar(100, bar);
        bars.setIndeterminateForProgressBar(true, bar);  // until the instruments report their progress
        bars.setLabelForProgressBarUpdateWindow(tr("Loading Concert..."), bar, true);
        // Taken last here and released first in the destructor, so the work on timer, bar and
        // alerts at both ends runs without holding the lock.
        WsMIDILock();
    }

    ~Loading()
    {
        // Asked before anything is undone: the answer comes from the progress bar, which is
        // removed two steps further down, while it is needed at the very end.
        const bool isCancelled = m_document.isLoadingCancelled();
        WsMIDIUnlock();
        ProgressBarManager::sharedManager().removeProgressBar(m_document.m_loadingProgressBar);
        if (auto* delegate = WsAppDelegate::sharedDelegate())
            delegate->startIdleTimer();
        if (m_documents)
            m_documents->setDocumentBeingRead(nullptr);
        if (isCancelled)  // its messages would hold up what the user wants to do instead
            PnAlertCollector::sharedInstance().cancelCollecting();
        else
            PnAlertCollector::sharedInstance().finishCollecting();
    }

    // A copy would unlock, remove the bar and restart the timer a second time.
    Loading(const Loading&) = delete;
    Loading& operator=(const Loading&) = delete;

private:
    WsDocument& m_document;
    // May be null, so both ends check it. The initializer runs before the constructor's body,
    // which already uses it.
    WsDocumentController* const m_documents = WsDocumentController::sharedDocumentController();
};

namespace {

// Free functions have no tr() of their own. With the class name as context, their texts share the
// translations of the methods of WsDocument.
QString tr(const char* text) { return QCoreApplication::translate("WsDocument", text); }

// Writes the setting back only if the engine settles on another rate. For example, if 96000 is
// wanted and 48000 is accepted, the setting becomes 48000; if both are 44100, it is left alone.
void useAcceptedSampleRate()
{
    auto& settings = UserSettings::standard();
    const double wanted = settings.doubleForKey("sampleRate");
    if (const double accepted = PnAudioSetSampleRate(wanted); accepted != wanted)
        settings.setValue(accepted, "sampleRate");
}

void readFormerMappings(Coder& coder)
{
    // The first name of a pair is the one found in old archives, the second is the class that is
    // created for it now. A class that the registry does not know is skipped, and its former name
    // then gets no replacement.
    const std::pair<const char*, const char*> names[] = {
        {"WsMIDIParameterMapping", "WsDirectToChannelMIDIParameterMapping"},
        {"WsDirectMIDIParameterMapping", "WsTranslatingMIDIParameterMapping"},
    };
    for (const auto& [former, present] : names)
        if (const auto* info = ClassRegistry::find(present))
            coder.setClassForClassName(info, former);
}

void warnOfUnreadLayout(const QString& path)
{
    Alert(Alert::Warning, tr("The layout of the concert \"%1\" could not be opened.").arg(fileNameInText(path)),
        tr("The concert plays without screen controls. Its layout, mappings and control settings are kept when you "
           "save, unless you build a new layout."))
        .runModal();
}

QString listOfNames(QStringList names)
{
    // Duplicates go before the limit of 20 is applied, so a name shared by several strips takes up
    // one place in the list. The parameter is a copy, as it is changed here.
    names.removeDuplicates();
    std::ranges::transform(names, names.begin(), nameInText);
    return shortList(names, 20).join(", ");
}

void warnOfMissingStrips(const QString& path, WsConcert& concert, const WsUnarchiverDelegate::MissingStrips& strips)
{
    // Restored and lost strips were noted by the unarchiver's delegate during decoding, but silent
    // aliases are looked up in the finished concert. This has to run after the nodes and the mixer
    // have been read.
    QStringList aliasesWithoutChannel;
    for (const auto& node : concert.allNodes()) {
        for (const auto& channel : node->channels()) {
            if (channel->isAliasWithoutChannel())
                aliasesWithoutChannel.append(channel->name());
        }
    }
    QStringList explanation;
    if (!strips.restored.isEmpty())
        explanation << tr("Brought back from the copies in their patches, so check their inputs and outputs: %1.")
                           .arg(listOfNames(strips.restored));
    if (!strips.lost.isEmpty())
        explanation << tr("Without their plug-ins and settings: %1.").arg(listOfNames(strips.lost));
    if (!aliasesWithoutChannel.isEmpty())
        explanation << tr("Silent, because they are aliases of channels that are gone: %1.")
                           .arg(listOfNames(aliasesWithoutChannel));
    // Each kind of loss adds one paragraph, so there are at most three in one message. If nothing
    // is missing, no message appears.
    if (!explanation.isEmpty())
        Alert(Alert::Warning, tr("Channel strips are missing in the concert \"%1\".").arg(fileNameInText(path)),
            explanation.join("\n\n"))
            .runModal();
}

// Returns false with a reason, or without one if the user decides against opening it.
bool confirmVersion(int version, DocumentError& error)
{
    // Serves both the refusal of a version that is too new and the question about one that may be
    // opened.
    const auto tooNew = tr("The Concert could not be opened, because it was created with a newer version of Corvina.");
    switch (concertPackage::fateOfVersion(version)) {
    case FileFate::Opens:
        return true;
    case FileFate::IsTooNew:
        error = {tooNew, tr("You have to update Corvina to the latest version to use this concert.")};
        return false;
    case FileFate::IsUnfinished:
        error = {tr("The Concert could not be opened, because it was created with a debug build."),
            tr("This Concert should no longer be used. It will need to be recreated.")};
        return false;
    case FileFate::MayOpen:
        break;
    }
    // The caller has filled this with the corruption error beforehand. If it stayed, a user who
    // chooses "Don't Open" would be told that the concert is damaged.
    error = {};
    Alert question(Alert::Warning, tooNew,
        tr("This concert may not behave as intended using this version of Corvina. It is recommended that you update "
           "Corvina to the latest version to use this concert."));
    question.setButtons(tr("Open"), tr("Don't Open"));
    // Default is the first button, "Open". Any other answer counts as a refusal.
    return question.runModal() == Alert::Default;
}

}  // namespace

// Both paths are the same for an ordinary concert. readPackage() recognises it by that and ignores
// an autosave member in it.
bool WsDocument::readFromURL(const QString& path, DocumentError* error) { return readPackage(path, path, error); }

bool WsDocument::readFromAutosavedConcert(const FoundConcert& found, bool isOutdated, DocumentError* error)
{
    // Reads the files of the copy, but under the path of the concert, so that the document belongs
    // to the original and not to the copy.
    if (!readPackage(found.copy, found.concertPath, error, found.folder.get()))
        return false;
    // If the copy comes with a known version and its folders and is not outdated, nothing is
    // needed from the original, and its disk is not read. Otherwise the original is tried, if the
    // concert has a path.
    const bool isAsItWas = found.version.isKnown() && !found.folders.isEmpty() && !isOutdated;
    std::shared_ptr<FileWrapper> original;
    if (!isAsItWas && !found.concertPath.isEmpty()) {
        // The path is copied into the work, so that it does not depend on `found`. The error is
        // dropped, because the steps below cope with a missing original.
        original = readInTime([path = found.concertPath] {
            std::error_code ignored;
            return concertPackage::read(path, ignored);
        });
    }
    // The version noted with the copy wins, even if the copy is outdated. Failing that, the
    // original on disk supplies it, but not for an outdated copy. In the remaining cases it stays
    // a default ConcertVersion.
    m_place.version = found.version.isKnown() ? found.version
        : original && !isOutdated             ? ConcertVersion(*original)
                                              : ConcertVersion();
    m_place.keepLimits(found.limits);
    // The folders noted with the copy are preferred unless it is outdated; then those of the
    // original are used. If neither is available, the user's files stay as readContents() found
    // them in the copy.
    if (!found.folders.isEmpty() && !isOutdated)
        m_userFiles.moveTo(found.folders);
    else if (original)
        m_userFiles.moveTo(*original);
    m_autosavedConcert.adopt(found);
    // Reading has just cleared the change count, but what the copy holds is not in the saved
    // concert yet. Without this the user could close it without being asked to save.
    setDirty(true);
    return true;
}

// `path` is the concert's own path, which differs from that of a backup copy. That is `held`, as another one may have
// got its path.
bool WsDocument::readPackage(
    const QString& packagePath, const QString& path, DocumentError* error, const HeldFolder* held)
{
    // Damage is the assumed reason until something more exact replaces it. That is why the handler
    // for ArchiveError below only has to log.
    auto problem = concertPackage::corruptionError();
    const auto couldNotBeOpened = [&](const QString& reason) {
        return DocumentError {tr("The document \"%1\" could not be opened.").arg(fileNameInText(packagePath)), reason};
    };
    try {
        std::error_code cause;
        const auto place = held ? QString::fromStdString(held->path()) : packagePath;
        const QFileInfo file(place);
        // A concert is a folder, so a plain file is turned away unread. `cause` then stays empty,
        // which is why the choice of the reason below looks at isFile() first.
        const auto package = file.isFile() ? nullptr : concertPackage::readToOpen(place, cause);
        // Somebody may have given a concert this file to pass it off as a backup copy.
        if (package && packagePath == path)
            package->leaveOut(concertPackage::autosaveMember);
        if (!package)
            problem = couldNotBeOpened(file.isFile() ? tr("It is not a concert.")
                    : cause == std::errc::device_or_resource_busy
                    ? tr("Somebody else is using its files. Try again later.")
                    : QString::fromStdString(cause.message()));
        else if (readFromFileWrapper(*package, path, problem))
            return true;
    } catch (const MissingMemberError& missing) {
        logMessage("%s: %s", qUtf8Printable(packagePath), missing.what());
        problem = concertPackage::missingMemberError(packagePath, missing.path);
    } catch (const ArchiveError& damage) {
        logMessage("%s: %s", qUtf8Printable(packagePath), damage.what());
    } catch (const std::bad_alloc&) {
        problem = couldNotBeOpened(tr("There is not enough memory for it."));
    }
    // Name the file: several concerts may be opening.
    const QFileInfo file(path);
    const auto name = nameInText(file.fileName());
    // An empty problem means that the user has decided against loading, and it must stay empty.
    // Otherwise the name is added if the text lacks it, for instance when a message names the
    // backup copy, whose file name differs from that of the concert.
    if (problem && !(problem.message + problem.suggestion).contains(name))
        problem.suggestion += "\n\n" + tr("This is the concert \"%1\".").arg(inOneLine(file.path()) + '/' + name);
    // Reached on failure only; after a success the caller's error is left as it was.
    if (error)
        *error = problem;
    return false;
}

// Whether the user has pressed the button beside "Loading Concert...". Nothing that cannot be undone has happened until
// the concert becomes the current one.
bool WsDocument::isLoadingCancelled() const
{
    // Means something only while a Loading guard exists, as the guard creates the bar and removes
    // it.
    return ProgressBarManager::sharedManager().isProgressBarAborted(m_loadingProgressBar);
}

// Runs in three stages: checks and the question about the version, then the block with the Loading
// guard in which this concert takes over, then messages and the event script. False with a filled
// error is a failure; false with an empty one means that the user has stopped it.
bool WsDocument::readFromFileWrapper(const FileWrapper& package, const QString& path, DocumentError& error)
{
    // Concerts from newer versions may have other members, so check the version first.
    const auto missing = concertPackage::missingMember(package);
    const auto corruption =
        missing.isEmpty() ? concertPackage::corruptionError() : concertPackage::missingMemberError(path, missing);
    // Set before the first check, so that a plain "return false" below reports a damaged or
    // incomplete concert.
    error = corruption;

    WsUnarchiverDelegate delegate(this, WsUnarchiverDelegate::Concert);
    WsSplitKeyedUnarchiver unarchiver(package);
    unarchiver.setDelegate(&delegate);
    // Concerts come in two forms: split into several archives, of which "base" is the first, or as
    // one combined archive named "concert". If neither can be used, the corruption error stands.
    const bool isSplit = package.member("base.plistZ") || package.member("base.plist");
    if (!isSplit
        && !unarchiver.useCombinedArchiveNamedCompressedSuffixAuxiliaryDirectory("concert", "DataZ", nullptr))
        return false;
    unarchiver.openArchiveNamed("base");
    if (!unarchiver.containsValueForKey("Version"))
        return false;
    const int version = unarchiver.decodeIntForKey("Version");
    m_metronomeOutput = unarchiver.decodeIntForKey("metronomeOutput");
    if (!confirmVersion(version, error))
        return false;
    // confirmVersion() has emptied the error if it asked the user and got "Open". The checks that
    // follow need the corruption error again.
    error = corruption;
    const auto project = concertPackage::pelionData(package);
    if (!project || !missing.isEmpty())
        return false;
    {
        // Lives to the end of this block. All that adds to the collected alerts or asks about
        // cancelling must stay inside it.
        const Loading loading(*this);
        setFilePath(path);
        // If the disk does not answer, the place holds the path alone. It then has no identity,
        // and the comparison below is skipped.
        m_place = doesDiskAnswer(path) ? ConcertPlace::of(path) : ConcertPlace {.path = path};
        if (m_place.identity && m_place.identity->folder != package.state().number)
            m_place.identity.reset();  // exchanged while it was read; or the package is a backup copy
        // Limits and version are those of the package that was read, not of whatever lies at the
        // path by now.
        m_place.keepLimits(package.limitsOnDisk());
        m_place.version = ConcertVersion(package);
        // Copied before keepFolder() is called on the place, because the folder found now is the
        // one to be remembered at the end of this block.
        const auto present = m_place.folder;
        const bool isFolderExchanged = doesDiskAnswer(path) && m_place.keepFolder(folderOfRecentConcert(path));
        const auto isCancelled = [this] { return isLoadingCancelled(); };
        // Fails either through the user or through the data. Only a cancellation clears the error;
        // otherwise the corruption error set above is reported.
        if (!openPelionDocument(*project, path)) {
            if (isCancelled())
                error = {};
            return false;
        }
        unarchiver.setVersion(version);
        // Has to come before readContents(), as a replaced class name helps only objects that are
        // decoded afterwards. The last version with the former names is included.
        if (version <= concertPackage::lastVersionWithFormerMappings)
            readFormerMappings(unarchiver);
        readContents(unarchiver, package);
        unarchiver.finishDecoding();
        // So that the concert can be played at once when it is open.
        if (!PnApplicationWaitForInstruments(isCancelled)) {
            // The last point at which the user can stop the loading. From here on the concert
            // becomes the current one, and the cancel button decides only whether the collected
            // alerts are dropped.
            error = {};
            return false;
        }
        NotificationCenter::defaultCenter().post(willLoadNotification, this);
        UserSettings::standard().remove("metronomeEnabled");  // of the concert before, or of a crash
        useAcceptedSampleRate();
        if (auto* documents = WsDocumentController::sharedDocumentController())
            documents->setCurrentDocument(this);
        compile();
        m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::ConcertOrPortsChanged);
        m_corvinaEngine->updatedNodes();
        // A backup copy keeps the sound of the last moment, instead of restoring the patch's saved values.
        if (package.member(concertPackage::autosaveMember))
            m_corvinaEngine->mappingEngine().keepValuesOf(m_corvinaEngine->currentNode());
        m_corvinaEngine->beginProcessing();
        // Whatever reading has left in the undo history or in the change count is no edit of the
        // user. readFromAutosavedConcert() marks a recovered concert as changed only after this.
        undoManager()->removeAllActions();
        updateChangeCount(ChangeKind::Cleared);
        m_isHalfDirty = false;
        // Added while the guard still collects, so these sentences are shown together with the
        // other alerts of loading, or dropped with them after a cancellation.
        for (const auto& sentence : missingThings::connectionsOf(*this)
                + missingThings::metronomeOf(*this, m_metronomeOutput) + missingThings::scriptsOf(*this))
            PnAlertCollector::sharedInstance().add(sentence);
        if (!package.member(concertPackage::autosaveMember)) {  // that one stays as closed as it was
            if (isFolderExchanged)
                PnAlertCollector::sharedInstance().add(
                    tr("Another folder has taken the place of \"%1\", and more people can use what is in it. To keep "
                       "the concert \"%2\" to yourself, save it elsewhere.")
                        .arg(inOneLine(QFileInfo(path).path()), fileNameInText(path)));
            rememberFolderOfConcert(path, present);  // the user has been told
        }
    }
    // The guard is gone by now, so the MIDI lock is free and the progress bar removed while the
    // modal messages below wait for an answer.
    NotificationCenter::defaultCenter().post(didLoadNotification, this);
    if (m_workspaceManager->hasUnreadLayout())
        warnOfUnreadLayout(path);
    warnOfMissingStrips(path, *concert(), delegate.missingStrips());
    warnOfSilence();
    korvanScript::askForEventScripts(*this);
    // Comes last, when the concert is current and the messages above have been answered.
    runEventScript("open.scpt", *this);
    return true;
}

// Throws ArchiveError if anything is missing. Expects the archive "base" to be open.
void WsDocument::readContents(Coder& coder, const FileWrapper& package)
{
    m_templatePatchesPath = coder.decodeObjectForKey("templatePatchesPath").toString();
    // Leads older concerts to the present folder name: "01 Corvina Templates/Keys" becomes "01
    // Pre-Mapped/Keys". Other paths stay as they are, and the next save stores the new form.
    m_templatePatchesPath.replace("01 Corvina Templates", "01 Pre-Mapped");

    // The nodes belong to the new mixer, which is read after them.
    setMixerModel(nullptr);
    // Split archives keep the nodes in a package of their own, combined ones hold the whole tree
    // under "concert". Both ways yield a WsAbstractNode, so the cast also gives null if the root
    // is some other kind of node.
    coder.openPackageNamed("Nodes");
    const auto concert = std::dynamic_pointer_cast<WsConcert>(coder.allowsSplitCoding()
            ? WsAbstractNode::decodeNodeWithSplitCoder(coder)
            : coder.decodeObjectForKey<WsAbstractNode>("concert"));
    if (!concert)
        throw ArchiveError(QStringLiteral("The archive holds no concert."));
    setConcert(concert);
    coder.closePackage();
    // Starts from the package that was read. For a backup copy, readFromAutosavedConcert() may
    // move these files to other folders afterwards.
    m_userFiles = UserFiles(concert, package);

    auto current = objectIn<WsAbstractNode>(coder.decodeExternalObjectForKey("currentNode"));
    // A node without a parent that is not the concert itself hangs outside the tree. It is
    // replaced by the concert, and the last step of this method then moves on to a patch.
    if (!current || (current != concert && !current->parent())) {
        logText("Archived currentNode node not in concert hierarchy, fixing...");
        current = concert;
    }

    // Concerts in this form are always saved with a layout. If it is gone, it counts as damaged, like an empty folder.
    auto layout = package.member(concertPackage::layoutMember);
    if (!layout && coder.allowsSplitCoding() && !coder.containsValueForKey("liveModePlacement"))
        layout = std::make_shared<FileWrapper>();
    QString problem;
    // Not fatal: the failure is only logged here, and the user is told after loading, when
    // readFromFileWrapper() asks hasUnreadLayout().
    if (layout && !m_workspaceManager->openLayoutWithFileWrapper(*layout, &problem))
        logMessage("The layout cannot be read: %s", qUtf8Printable(problem));
    if (coder.containsValueForKey("liveModePlacement"))
        m_workspaceManager->loadData(coder.decodeObjectForKey("liveModePlacement").toByteArray());
    // Noted before the fallback below loads something in its place, because the mappings may be
    // optimized only against the concert's own layout.
    const bool hasLayout = m_workspaceManager->didLoadWorkspace();
    if (!hasLayout) {
        logText("No layout found.");
        m_workspaceManager->loadData();
    }
    setPanLaw(concert->panLaw());
    // The archives are opened one at a time, so "base" must be closed before the next one.
    // Everything needed from it has to be decoded above this line.
    coder.closeArchive();

    coder.openArchiveNamed("windowProperties");
    if (coder.containsValueForKey("windowProperties"))
        m_windowProperties = coder.decodeObjectForKey("windowProperties").toMap();
    coder.closeArchive();

    coder.openArchiveNamed("mixer");
    const auto mixer = coder.decodeObjectForKey<WsMixerModel>("mixerModel");
    // A concert cannot do without its mixer, unlike the window properties above, which may be
    // absent. The exception ends in readPackage(), which reports damage.
    if (!mixer)
        throw ArchiveError(QStringLiteral("The archive holds no mixer."));
    setMixerModel(mixer);
    // Written for backup copies only. The list is flat, with strip, index and value in turn. An
    // incomplete group at the end is ignored: with 7 entries the loop runs for i = 0 and i = 3,
    // and stops at 6, as 6 + 2 is not below 7.
    if (coder.containsValueForKey("ownValuesOfStrips")) {
        const auto values = coder.decodeObjectForKey("ownValuesOfStrips").toList();
        for (qsizetype i = 0; i + 2 < values.size(); i += 3)
            PnStripReturnLater(m_pelionDocument, values[i].toInt(), values[i + 1].toInt(), values[i + 2].toInt());
    }
    coder.closeArchive();

    // With the temporary, empty layout, all mappings would seem to belong to deleted controls.
    if (hasLayout) {
        for (const auto& node : concert->allNodes())
            node->optimizeNode();
        m_layoutProxyNode->optimizeNode();
    }

    m_corvinaEngine->corvinaConfiguration().startWithTimeOf(*concert->engineNode());
    setCurrentNode(current);
    // True for a set or the concert itself, which also stands in above for a node that was not
    // found.
    if (!current->isPatch())
        nextPatch();  // or else the keyboards would be silent
}

bool WsDocument::openLayoutWithURL(const QString& path, DocumentError* error)
{
    std::error_code cause;
    const auto layout = FileWrapper::readToImport(path, cause);
    QString problem = QString::fromStdString(cause.message());
    // Noted before the new layout is opened, so that the same node can be made current again
    // afterwards.
    const auto node = currentNode();
    const bool isTooLarge = layout && !expandMembers(*layout);
    if (isTooLarge)
        problem = tr("It is too large.");
    if (!layout || isTooLarge || !m_workspaceManager->openLayoutWithFileWrapper(*layout, &problem)) {
        // Without a reason the caller's error is left untouched, and the method just returns
        // false.
        if (error && !problem.isEmpty())
            *error = {tr("The layout \"%1\" could not be opened.").arg(fileNameInText(path)), problem};
        return false;
    }
    // The undo history refers to controls that no longer exist.
    undoManager()->removeAllActions();
    // Counts as a change although the undo history is empty, since the layout is stored in the
    // concert and has to be saved with it.
    updateChangeCount(ChangeKind::Done);
    if (node && !(m_corvinaEngine->windowMode() == WsWindowMode::Layout))
        setCurrentNode(node);
    m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    return true;
}

void WsDocument::warnOfSilence() const
{
    const auto master = m_mixerModel->masterChannel();
    // Without an explanation of its own, a warning gets the text about the precaution against loud
    // audio. Each kind has its own key, so turning one off leaves the others on.
    const auto warn = [](const QString& message, const QString& key, const QString& explanation = {}) {
        Alert warning(Alert::Warning, message,
            explanation.isEmpty()
                ? tr("This is a precautionary measure to prevent potential feedback or loud audio from your speakers.")
                : explanation);
        warning.setDontWarnDefaultsKey(key, Alert::Default);
        warning.runModal();
    };
    // Volume and mute are checked separately. If the master is both at zero and muted, two
    // messages appear, as the user has to change both.
    if (master && master->longVolume() == 0)
        warn(tr("This concert will not produce any audio output until you adjust the master volume."),
            "dontWarnAgain_masterMutedVolume");
    if (master && master->isMuted())
        warn(tr("This concert will not produce any audio output until you change the master mute setting. "),
            "dontWarnAgain_masterMuted");
    // Without patches there is nothing whose sound could be missed, so the strips of the concert
    // are not examined. The master was checked regardless.
    if (concert()->patchCount() == 0)
        return;
    // The patches do not show these.
    QStringList silent;
    QStringList soloed;
    for (const auto& strip : concert()->channels()) {
        // An output counts as silent if it is muted or its fader is at zero, but not if it is
        // unused.
        if (strip->isOutput() && (strip->isMuted() || strip->longVolume() == 0) && !strip->isUnused())
            silent.append(strip->name());
        // A soloed strip without MIDI or audio input is passed over.
        if (strip->isSoloed() && (strip->hasMIDIInput() || strip->hasAudioInput()))
            soloed.append(strip->name());
    }
    if (!silent.isEmpty())
        warn(tr("Nothing is heard from %1: M is on there, or the fader is down.").arg(shortListOf(silent)),
            "dontWarnAgain_silentOutputs", tr("To change this, click the top row of the Patch List."));
    // One strip and several need different sentences but share one key, so turning off either form
    // turns off both.
    if (soloed.size() == 1)
        warn(tr("Only \"%1\" is heard, as its S is on.").arg(nameInText(soloed.first())), "dontWarnAgain_soloed",
            tr("To hear your patches, click the top row of the Patch List, and then the S of that channel strip."));
    else if (!soloed.isEmpty())
        warn(tr("Only these are heard, as their S is on: %1.").arg(shortListOf(soloed)), "dontWarnAgain_soloed",
            tr("To hear your patches, click the top row of the Patch List, and then the S of each of these channel "
               "strips."));
}
