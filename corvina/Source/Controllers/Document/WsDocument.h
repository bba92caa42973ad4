// An open concert. Owns everything that belongs to it, from the tree of nodes to the engine. Main thread only.
#pragma once

#include <QVariantMap>
#include <atomic>
#include <memory>
#include <optional>
#include <unordered_map>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/ConcertPlace.h"
#include "corvina/Source/Controllers/Document/StripObjectType.h"
#include "corvina/Source/Controllers/Document/UserFiles.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/DocumentError.h"
#include "platform/base/Clock.h"
#include "platform/base/NotificationName.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Commands.h"

class CPnPluginManager;
class DiskWork;
class FileWrapper;
class SaveTarget;
struct PnPlugInChange;
struct PnProgress;
struct PnSaveToken;

class Coder;
class WsControllerEventManager;
class WsCorvinaController;
class WsMainWindowController;
class WsMixerModelController;
class WsWorkspaceManager;

class WsDocument : public ConcertDocument, public Observable, public CommandValidator {
    Q_OBJECT
    Q_PROPERTY(QVariantList keyboardIdentities READ keyboardIdentities)
    Q_PROPERTY(bool sequencerIsPlaying READ sequencerIsPlaying)
    Q_PROPERTY(bool shouldCopyOVTFiles READ shouldCopyOVTFiles WRITE setShouldCopyOVTFiles)
    Q_PROPERTY(bool shouldCopyOVTSamples READ shouldCopyOVTSamples WRITE setShouldCopyOVTSamples)
    Q_PROPERTY(bool shouldCopyHalvernFiles READ shouldCopyHalvernFiles WRITE setShouldCopyHalvernFiles)
    Q_PROPERTY(bool shouldCopyDrumwellFiles READ shouldCopyDrumwellFiles WRITE setShouldCopyDrumwellFiles)
    Q_PROPERTY(bool shouldCopyLoopPlaybackFiles READ shouldCopyLoopPlaybackFiles WRITE setShouldCopyLoopPlaybackFiles)
public:
    WsDocument();
    ~WsDocument() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // Casts the document of a node, channel or window: all documents of the program are WsDocuments. Null returns null.
    static WsDocument* of(Document* document) { return static_cast<WsDocument*>(document); }
    static const WsDocument* of(const Document* document) { return static_cast<const WsDocument*>(document); }

    QString displayName() const override;
    // Shows the main window, and creates it if needed.
    void showWindows();
    void makeWindowControllers();
    // Asks the user whether to save changes, and saves them. False if the user cancels closing.
    bool canClose() override;
    // Shuts everything down in the right order. Also called by the destructor.
    void close() override;

    // ---- Notifications, with the document as sender. ConcertDocument has further ones -------------------------------

    static constexpr NotificationName<> willLoadNotification {"Document Will Load Notification"};
    static constexpr NotificationName<> didBecomeMainNotification {"Document Did Become Main Notification"};
    static constexpr NotificationName<> didResignMainNotification {"Document Did Resign Main Notification"};
    // Posted by the application's idle timer, for the active document.
    static constexpr NotificationName<> idleCallNotification {"Idle Call Notification"};
    static constexpr NotificationName<> panicNotification {"Panic Notification"};
    // Posted without a sender.
    static constexpr NotificationName<> audioDeviceChangedNotification {"Audio Device Changed"};

    // A protected channel feeds back: its input receives its own loudspeaker.
    static constexpr NotificationName<> audioDidFeedBackNotification {"Audio Did Feed Back Notification"};

    struct SelectionChange {
        QObject* sender = nullptr;  // the controller of the pane whose selection has changed
    };
    static constexpr NotificationName<SelectionChange> selectionChangedNotification {"Selection Changed Notification"};
    // Posted when patchlistHasMultipleSelection() has changed.
    static constexpr NotificationName<> patchlistHasMultipleSelectionNotification {
        "Patchlist Has Multiple Selection Notification"};

    // ---- The concert on disk: see ConcertPackage.h -----------------------------------------------------------------

    // Loads the concert at that path into this new document, and makes it the document controller's current one.
    // Playing stops meanwhile. Returns false with an error on failure, or without one if the user cancels; the owner
    // must then delete the document.
    bool readFromURL(const QString& path, DocumentError* error = nullptr);
    // The same for a backup copy after a crash. The document gets the concert's original path, and has unsaved changes.
    // `isOutdated` is what wasSavedSince() has returned for it.
    bool readFromAutosavedConcert(const FoundConcert& found, bool isOutdated, DocumentError* error = nullptr);

    enum class SaveOperation { Save = 0, SaveAs = 1, SaveTo = 2 };
    // Writes the concert. Save and SaveAs also make `path` the concert's path. SaveTo writes a template, without the
    // name of the one that the concert was made from. On failure, the document and the files on disk are unchanged. If
    // the disk does not answer, the user can cancel, which returns false without an error.
    bool saveToURLForSaveOperation(const QString& path, SaveOperation operation, DocumentError* error = nullptr);
    // Whether this concert lies there, also if it was renamed or moved in a file manager since it was read or saved.
    bool isAt(const QString& path) const;
    // If the concert is no longer in its place, but in the folder of `path`, takes over its new path there. Also finds
    // that folder if it was renamed.
    void followMove(const QString& path);
    // If something else lies there than was opened or saved last, such as a newer version from another computer, asks
    // the user whether to open it. False if the concert is to stay as it is.
    bool offerOtherVersion();
    // Replaces the layout by that of a layout file; on failure the layout is unchanged. Cannot be undone, and clears
    // the undo history.
    bool openLayoutWithURL(const QString& path, DocumentError* error = nullptr);
    // Writes a backup copy, which is kept until the changes are saved or the concert closes.
    void performAutosave() { autosaveDocument(); }

    // The folder with patches that match the template of this concert.
    QString templatePatchesPath() const { return m_templatePatchesPath; }
    void setTemplatePatchesPath(const QString& path) { m_templatePatchesPath = path; }

    // ---- Playing ---------------------------------------------------------------------------------------------------

    // The active document is the one that produces sound and receives MIDI. The document controller ensures that there
    // is at most one.
    bool isActive() const { return m_isActive; }
    void documentDidBecomeMain();
    void documentDidResignMain();

    // True while the concert is performed. Autosave is then off, except once at the beginning.
    bool liveMode() const { return m_isLive; }
    void setLiveMode(bool isLive);

    // The parts of the concert; null before they are created, and after the document has closed.
    const std::shared_ptr<WsConcert>& concert() const override { return m_concert; }
    void setConcert(const std::shared_ptr<WsConcert>& concert);
    const std::shared_ptr<WsMixerModel>& mixerModel() const override { return m_mixerModel; }
    void setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel);
    WsMixerModelController* mixerModelController() const { return m_mixerModelController.get(); }
    const std::shared_ptr<WsWorkspaceManager>& workspaceManager() const { return m_workspaceManager; }
    const std::shared_ptr<WsControllerEventManager>& controllerEventManager() const { return m_controllerEventManager; }
    const std::shared_ptr<WsCorvinaEngine>& corvinaEngine() const override { return m_corvinaEngine; }
    const std::shared_ptr<WsCorvinaController>& corvinaController() const { return m_corvinaController; }
    WsMainWindowController* mainWindowController() const { return m_mainWindowController; }
    QObject* commandTarget() const override;
    CPnPluginManager* pluginManager() const { return m_pluginManager.get(); }

    const std::shared_ptr<WsHardwareSetup>& hardwareSetup() const override { return m_hardwareSetup; }
    void setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup);
    // The keyboards of the layout by number. Call keyboardIdentitiesUpdated() after changing them or their names.
    QVariantList keyboardIdentities() const;
    void keyboardIdentitiesUpdated();
    QList<Key> screenControls() const override;

    // If a keyboard of the layout has the name "ASSIGN", assigns the controls of a device with a controller script to
    // the layout's screen controls. If there is no such device, the user gets instructions. Has no effect while Shift
    // and Alt are held.
    void autoDeviceAssignment();
    const std::shared_ptr<WsLayoutProxy>& layoutProxyNode() const override { return m_layoutProxyNode; }

    // ---- The current node ------------------------------------------------------------------------------------------

    // The node that is played, or null.
    std::shared_ptr<WsAbstractNode> currentNode() const override;
    std::shared_ptr<WsAbstractNode> lastPlayedNode() const override;
    // Makes the node current, so that it is played. Null has no effect.
    void setCurrentNode(const std::shared_ptr<WsAbstractNode>& node);
    // Also switches the window to the mode for editing this node. Nodes that are no longer in the concert are ignored.
    void showNode(const std::shared_ptr<WsAbstractNode>& node);
    // The patch list reports whether several nodes are selected there; patchlistHasMultipleSelectionNotification
    // announces it. After a change, setting the current node again announces the node again.
    void setPatchlistHasMultipleSelection(bool hasMultiple);
    bool patchlistHasMultipleSelection() const { return m_patchlistHasMultipleSelection; }

    // "---" outside of sets.
    QString currentSetName() const;
    // The file from which the current patch was loaded; if it has none, that of the last patch that had one.
    QString currentPatchPath() const { return m_currentPatchPath; }
    // Uses the path of a patch, or of a folder's first patch.
    void updateCurrentPatchPath(const std::shared_ptr<WsAbstractNode>& node);
    // True while a patch file that comes with the program is being read.
    void setLoadingPatchFactory(bool isLoading) { m_isLoadingPatchFactory = isLoading; }

    // While the layout is edited, the layout's own node is current.
    void switchToLayoutProxyNode();
    void restoreNode();

    void nodesWillBeAdded(const QList<std::shared_ptr<WsAbstractNode>>& /*nodes*/) override { emit treeWillChange(); }
    void nodesWillBeDeleted(const QList<std::shared_ptr<WsAbstractNode>>& nodes) override;

    void setNodeForEngineNode(
        const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin) override;
    void removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin) override;
    std::shared_ptr<WsAbstractNode> nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const override;

    void setDirty(bool dirty) override;
    bool isDirty() const { return isDocumentEdited(); }
    void setHalfDirty(bool halfDirty) override { m_isHalfDirty = halfDirty; }
    bool isHalfDirty() const { return m_isHalfDirty; }
    bool canBeSaved() const { return isDirty() || isHalfDirty(); }

    // The state of windows and views, which is saved with the concert. Setting a value makes the document half dirty.
    QVariant docValueForKey(const QString& key) const { return m_windowProperties.value(key); }
    void setDocValueForKey(const QVariant& value, const QString& key);

    // ---- The concert's project in the engine framework: WsDocumentPlaying.cpp, ...Project.cpp, ...ProjectFolder.cpp -
    //
    // Without an open project, these have no effect and return nullopt, 0 or false.

    PNDOCUMENT pelionDocument() const override { return m_isPelionDocumentValid ? m_pelionDocument : nullptr; }
    // Opens data from pelionSongData() for a concert at that path. Returns false if the data is damaged, and changes
    // nothing; or if the user has cancelled.
    bool openPelionDocument(const QByteArray& data, const QString& path);
    // Starts a concert that has only a master and an output. Other new concerts are copies of a template.
    void openEmptyPelionDocument();
    // Empty on failure, with the reason in `error`. Do not save the concert then.
    std::optional<QByteArray> pelionSongData(QString* error = nullptr) const;
    // Makes the engine framework apply pending changes.
    void compile();

    // Look up strips by type and number within the type. Return -1 and None if there is none.
    qint32 getGInstIDForObjectTypeAtIndex(StripObjectType objectType, int index) const;
    StripObjectType getChannelObjectType(qint32 instID) const;
    // Those of the audio device.
    int numAudioInputs() const;

    // Stops all hanging notes: see WsMIDIPanic(). The outputs are muted meanwhile.
    void panicWithExternalInstrumentsAllNotesOff(bool externalInstruments, bool allNotesOff);
    // The transport. It continues from where it was stopped, unless it rewinds.
    bool sequencerIsPlaying() const;
    void sequencerStartWithRewind(bool rewinds);
    void sequencerStop();
    // Whether Stop has something to end: the transport, or a song, which plays with or without it.
    bool canStopPlaying() const;
    // Songs that have started after this time, in microseconds, play on.
    void stopPlaying(uint64_t time = microsecondsNow());
    // Ends both, or starts the transport.
    void sequencerToggleStartStop();
    void setPanLaw(int panLaw) override;

    // A project has its own folder, to which these kinds of files are copied.
    bool isProject() const;
    void setProject(bool isProject);
    bool shouldCopyOVTFiles() const;
    void setShouldCopyOVTFiles(bool copies);
    bool shouldCopyOVTSamples() const;
    void setShouldCopyOVTSamples(bool copies);
    bool shouldCopyHalvernFiles() const;
    void setShouldCopyHalvernFiles(bool copies);
    bool shouldCopyDrumwellFiles() const;
    void setShouldCopyDrumwellFiles(bool copies);
    bool shouldCopyLoopPlaybackFiles() const;
    void setShouldCopyLoopPlaybackFiles(bool copies);

    // Copies all of these from the project that was saved last. For new concerts.
    void setupProjectFlags();

    // These return false with an error if nothing was changed, or without one if there is nothing to do. The modes are
    // those of PnProjectFiles.h. Playing continues.
    bool renameProjectMode(const QString& name, int mode, DocumentError* error = nullptr);
    // Saves the concert. If it is not a project yet, it becomes one, in a new folder next to its old location. Loops
    // with the mode "leave" are still copied if shouldCopyLoopPlaybackFiles() is set.
    bool consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(int OVTMode, int halvernMode,
        int drumwellMode, int playbackLoopbackMode, bool deletesUnusedFolders, DocumentError* error = nullptr);
    // Deletes copied files that are not in use.
    bool cleanUpProject(DocumentError* error = nullptr);
    // The project's folder; if the concert is not a project, the folder that consolidating would create.
    QString projectFolder() const;

    // Makes the concert untitled, like a new one from a template.
    void resetFileReference();
    // The path itself, or a similar one that does not exist yet.
    static QString makeUniquePath(const QString& path);

    bool validate(const QString& command, QAction& item) override;

    bool willPostNotifications() const override { return m_shouldNotify; }

    // ---- Offered: Corvina does not call these ----

    // Empty if there is no keyboard with this number.
    Key keyboardIdentityForKeyboardIndex(int index) const;

    // Selects by position among the enabled patches, wrapping around at both ends.
    void selectPatchWithIndex(qsizetype index);
    // See WsCorvinaEngine::patchForProgramChange(). Numbers above 127 count as 127.
    void selectPatchWithProgramChange(int program);

    void setShouldPostNotifications(bool shouldPost) { m_shouldNotify = shouldPost; }
    void next10Patch();
    void prev10Patch();
    // The sets next to that of the current node; null if the concert has no sets.
    std::shared_ptr<WsAbstractNode> findNextSet() const;
    std::shared_ptr<WsAbstractNode> findPreviousSet() const;
    bool isLoadingPatchFactory() const { return m_isLoadingPatchFactory; }

public slots:
    // If the disk does not answer, the concert is saved as soon as it does, and can be played and edited meanwhile.
    void saveDocument(QObject* sender = nullptr);
    // Asks the user for the path.
    void saveDocumentAs(QObject* sender = nullptr);
    // Closes the concert and opens it again from disk.
    void revertDocumentToSaved(QObject* sender = nullptr);

    // The next enabled patch, and the first patch of the next enabled set. Wraps around.
    void nextPatch(QObject* sender = nullptr);
    void previousPatch(QObject* sender = nullptr);
    void nextSet(QObject* sender = nullptr);
    void previousSet(QObject* sender = nullptr);

signals:
    // Emitted before nodes are added to the concert or removed, so that the concert can be shown for editing.
    void treeWillChange();

protected:
    void writeAutosavedCopy() override;
    bool isGoodTimeToAutosave() const override;
    void closeWindows() override;

private:
    // Reading.
    class Loading;
    bool readPackage(
        const QString& package, const QString& path, DocumentError* error, const HeldFolder* held = nullptr);
    bool isLoadingCancelled() const;
    bool readFromFileWrapper(const FileWrapper& package, const QString& path, DocumentError& error);
    void readContents(Coder& coder, const FileWrapper& package);
    void warnOfSilence() const;

    // Writing.
    std::shared_ptr<FileWrapper> fileWrapperForConcert() const;
    std::optional<std::set<std::filesystem::path>> usedFiles() const;
    struct Saving;
    // Whether a save ends before its function returns, may end later if the disk stops answering, or has begun late.
    enum class Pace { AtOnce, MayEndLater, IsLate };
    std::shared_ptr<SaveTarget> findTarget(const QString& path, Pace pace);
    bool startSaving(const QString& path, SaveOperation operation, DocumentError* error, Pace pace,
        const std::shared_ptr<SaveTarget>& agreed = nullptr);
    // The steps of a save, once its place is known. They return false if it has failed, or has not ended yet.
    bool prepareSaving(Saving& saving, DocumentError* error);
    bool writeSaving(const std::shared_ptr<Saving>& saving, DocumentError* error, Pace pace);
    bool saveAfterOthers(const Saving& saving, DocumentError* error);
    bool endSaving(const Saving& saving, DocumentError* error);
    int32_t copyProjectFiles(const QString& path, int saveKind, PnSaveToken& token);
    void rememberProjectFlags() const;
    void moveTo(const QString& path);  // after it was saved or renamed there
    bool save();
    bool saveInPlace(Pace pace, const std::shared_ptr<SaveTarget>& agreed = nullptr);
    bool saveAs(const QString& name = {});  // the name that the dialog suggests
    bool settle(const std::shared_ptr<SaveTarget>& target);
    bool wasWrittenByOthers() const;  // true also if they have written the same: does not compare the contents
    void presentLate(const DocumentError& error) const;
    void waitForDisk(const DiskWork& work, const std::function<void()>& next);
    void saveAfter(const DiskWork& work);
    void tellOfWaiting();
    bool confirmClosingUnsaved();
    void concertsDidMove();
    void didEndAutosaving(const QString& problem);  // `problem` is empty on success

    // Notifications from other parts of the program.
    void registerPelionCallbacks();
    void clearPelionCallbacks();
    void observeNotifications();
    void connectPlugInWindows();
    void observePlugIns();
    std::string pluginWindowTitle(qint32 instID) const;
    std::string channelStripName(qint32 instID) const;
    void documentStartupText(const PnProgress& progress) const;
    void audioDeviceAdded() const;
    void transportStateChangedIsPlaying(bool isPlaying);
    void midiDeviceChanged();
    void currentNodeDidChange();
    void plugInSettingsChanged(const PnPlugInChange& change, bool isTouched);

    void playNode(const std::shared_ptr<WsNodeEngine>& twin);
    void stepPatches(int count);
    void setFlag(int flag, bool value, std::initializer_list<const char*> keys);

    PNDOCUMENT m_pelionDocument;
    std::atomic<bool> m_isPelionDocumentValid = false;
    std::unique_ptr<CPnPluginManager> m_pluginManager;
    std::shared_ptr<WsConcert> m_concert;
    std::shared_ptr<WsMixerModel> m_mixerModel;
    std::unique_ptr<WsMixerModelController> m_mixerModelController;
    std::shared_ptr<WsWorkspaceManager> m_workspaceManager;
    std::shared_ptr<WsControllerEventManager> m_controllerEventManager;
    std::shared_ptr<WsCorvinaEngine> m_corvinaEngine;
    std::shared_ptr<WsCorvinaController> m_corvinaController;
    std::shared_ptr<WsHardwareSetup> m_hardwareSetup;
    std::shared_ptr<WsLayoutProxy> m_layoutProxyNode;
    WsMainWindowController* m_mainWindowController = nullptr;  // deleted by closeWindows()

    std::unordered_map<std::shared_ptr<WsNodeEngine>, std::shared_ptr<WsAbstractNode>> m_nodeEngineTranslator;
    QVariantMap m_windowProperties;
    QString m_templatePatchesPath;
    int m_metronomeOutput = 0;  // the pair that the metronome had when the concert was saved
    QString m_currentPatchPath;
    std::weak_ptr<WsAbstractNode> m_savedNode;  // while the layout is edited
    uint32_t m_loadingProgressBar = 0;
    std::vector<Observation> m_observations;
    std::vector<Observation> m_observationsWhileActive;
    DelayedCalls m_delayed;
    AutosavedConcert m_autosavedConcert;
    UserFiles m_userFiles;
    bool m_sequencerShouldStartOnSwitch = false;  // when leaving the layout
    bool m_isAutosaving = false;
    bool m_hasToldOfMissingCopy = false;
    bool m_isWaitingForDisk = false;  // to save the concert
    std::optional<Alert> m_waitingMessage;
    std::optional<Alert> m_waitingQuestion;   // whether to close the concert before it is saved
    bool m_wasSaveOvertaken = false;          // the last save: see saveAfterOthers()
    std::shared_ptr<SaveTarget> m_undecided;  // what a late save has found, which could not ask the user
    bool m_isLive = false;
    bool m_isLoadingPatchFactory = false;
    bool m_patchlistHasMultipleSelection = false;
    bool m_isActive = false;
    bool m_isHalfDirty = false;
    ConcertPlace m_place;
    bool m_shouldNotify = true;
    bool m_alreadyShowedAssignmentWarning = false;
};
