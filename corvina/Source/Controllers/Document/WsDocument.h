// A concert that is open: it owns everything that makes up the running concert, from the tree of nodes to the engine.
// Main thread only.
#pragma once

#include <QVariantMap>
#include <atomic>
#include <memory>
#include <optional>
#include <unordered_map>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/StripObjectType.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/DocumentError.h"
#include "platform/base/NotificationName.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"

class FileWrapper;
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

    // The document of a node, a channel or a window as the program has it: all of its documents are WsDocuments. Null
    // for null.
    static WsDocument* of(Document* document) { return static_cast<WsDocument*>(document); }
    static const WsDocument* of(const Document* document) { return static_cast<const WsDocument*>(document); }

    QString displayName() const override;
    void makeWindowControllers() override;
    // Asks whether to save what has changed, and saves it. False when the user goes on with the concert.
    bool canClose() override;
    // Ends everything in order. The destructor calls it, too.
    void close() override;

    // ---- Notifications, with the document as sender. ConcertDocument has further ones -------------------------------

    static constexpr NotificationName<> willLoadNotification {"Document Will Load Notification"};
    static constexpr NotificationName<> didBecomeMainNotification {"Document Did Become Main Notification"};
    static constexpr NotificationName<> didResignMainNotification {"Document Did Resign Main Notification"};
    // From the application's idle timer, for the active document.
    static constexpr NotificationName<> idleCallNotification {"Idle Call Notification"};
    static constexpr NotificationName<> panicNotification {"Panic Notification"};
    // Without a sender.
    static constexpr NotificationName<> audioDeviceChangedNotification {"Audio Device Changed"};

    // An input of a protected channel hears its own loudspeaker.
    static constexpr NotificationName<> audioDidFeedBackNotification {"Audio Did Feed Back Notification"};

    struct SelectionChange {
        QObject* sender = nullptr;  // the controller of the pane whose selection has changed
    };
    static constexpr NotificationName<SelectionChange> selectionChangedNotification {"Selection Changed Notification"};
    // patchlistHasMultipleSelection() has changed.
    static constexpr NotificationName<> patchlistHasMultipleSelectionNotification {
        "Patchlist Has Multiple Selection Notification"};

    // ---- The concert on the disk: see ConcertPackage.h -------------------------------------------------------------

    // Makes the new document the concert at that path, and the document controller's current one. Playing stops
    // meanwhile. False with the error when that fails, or without one when the user changes his mind; the document is
    // of no use then, and its owner deletes it.
    bool readFromURL(const QString& path, DocumentError* error = nullptr);
    // The same for the copy that a crash has left. The concert is the one at its own path again, with changes to save.
    bool readFromAutosavedConcert(const FoundConcert& found, DocumentError* error = nullptr);

    enum class SaveOperation { Save = 0, SaveAs = 1, SaveTo = 2 };
    // Writes the concert. After Save and SaveAs it lies at that path. When it fails, all stays as it was, on the disk
    // as here.
    bool saveToURLForSaveOperation(const QString& path, SaveOperation operation, DocumentError* error = nullptr);
    // Reads a layout file in place of the present layout, which stays when that fails. There is no way back: the undo
    // history ends here.
    bool openLayoutWithURL(const QString& path, DocumentError* error = nullptr);
    // Has a copy written, which is kept in case of a crash until the changes are saved or the concert closes.
    void performAutosave() { autosaveDocument(); }

    // Where the patches lie that match the template of this concert.
    QString templatePatchesPath() const { return m_templatePatchesPath; }
    void setTemplatePatchesPath(const QString& path) { m_templatePatchesPath = path; }

    // ---- Playing ---------------------------------------------------------------------------------------------------

    // The active document is the one that sounds and hears MIDI. The document controller sees to it that there is at
    // most one.
    bool isActive() const { return m_isActive; }
    void documentDidBecomeMain();
    void documentDidResignMain();

    // On while the concert is performed. Nothing is saved by itself then, except once at the beginning.
    bool liveMode() const { return m_isLive; }
    void setLiveMode(bool isLive);

    // The parts of the concert; null before they are made and after the document has closed.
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
    CPnPluginManager* pluginManager() const override { return m_pluginManager.get(); }

    const std::shared_ptr<WsHardwareSetup>& hardwareSetup() const override { return m_hardwareSetup; }
    void setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup);
    // The keyboards of the layout by their numbers. Who changes them, or what they are called, announces it.
    QVariantList keyboardIdentities() const;
    void keyboardIdentitiesUpdated();
    QList<Key> screenControls() const override;
    // Empty when no keyboard has the number.
    Key keyboardIdentityForKeyboardIndex(int index) const;

    // Assigns the controls of a device that a controller script describes to the layout's screen controls, if one of
    // its keyboards asks for that by the name "ASSIGN". The user is told what to do when there is no such device.
    // Nothing happens while Shift and Alt are held.
    void autoDeviceAssignment();
    const std::shared_ptr<WsLayoutProxy>& layoutProxyNode() const override { return m_layoutProxyNode; }

    // ---- What is played --------------------------------------------------------------------------------------------

    // The node that is played, or null.
    std::shared_ptr<WsAbstractNode> currentNode() const override;
    std::shared_ptr<WsAbstractNode> lastPlayedNode() const override;
    // Has a node played. Null changes nothing.
    void setCurrentNode(const std::shared_ptr<WsAbstractNode>& node);
    // Also switches the window to the mode in which the node is edited. One that has left the concert is not played.
    void showNode(const std::shared_ptr<WsAbstractNode>& node);
    // The patch list tells whether more than one node is selected there, and patchlistHasMultipleSelectionNotification
    // announces it. Choosing the current node again when that has changed announces the node again.
    void setPatchlistHasMultipleSelection(bool hasMultiple);
    bool patchlistHasMultipleSelection() const { return m_patchlistHasMultipleSelection; }

    // By the position among the enabled patches; what lies past one end goes on at the other.
    void selectPatchWithIndex(qsizetype index);
    // See WsCorvinaEngine::patchForProgramChange(). Numbers past 127 count as 127.
    void selectPatchWithProgramChange(int program);
    void next10Patch();
    void prev10Patch();
    // The neighbours of the current node's set; null when the concert has no sets.
    std::shared_ptr<WsAbstractNode> findNextSet() const;
    std::shared_ptr<WsAbstractNode> findPreviousSet() const;
    // "---" outside sets.
    QString currentSetName() const;
    // The file that the current patch was loaded from or, when it has none, the last one that had.
    QString currentPatchPath() const { return m_currentPatchPath; }
    // Takes that of a patch, or of a folder's first patch.
    void updateCurrentPatchPath(const std::shared_ptr<WsAbstractNode>& node);
    // True while one of the program's own patch files is read.
    bool isLoadingPatchFactory() const { return m_isLoadingPatchFactory; }
    void setLoadingPatchFactory(bool isLoading) { m_isLoadingPatchFactory = isLoading; }

    // While the layout is edited, its own node is the current one.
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

    // ---- The concert's project in the engine framework: DfPelion*.cpp -----------------------------------------------
    //
    // Without an open project these do nothing, and answer none, 0 or false.

    PNDOCUMENT pelionDocument() const override { return m_isPelionDocumentValid ? m_pelionDocument : nullptr; }
    // Opens what pelionSongData() has given, for a concert at that path. False when it is damaged; all stays as it was.
    bool openPelionDocument(const QByteArray& data, const QString& path);
    // Begins a concert that has nothing but a master and an output. Others are copies of a template.
    void openEmptyPelionDocument();
    // None when it cannot be had, which the error tells: such a concert must not be saved.
    std::optional<QByteArray> pelionSongData(QString* error = nullptr) const;
    // Lets the engine framework take over what has changed.
    void compile();

    // Strips by their type and their number within the type. -1 and None when there is none.
    qint32 getGInstIDForObjectTypeAtIndex(StripObjectType objectType, int index) const;
    StripObjectType getChannelObjectType(qint32 instID) const;
    // The device's.
    int numAudioInputs() const;

    // Silences everything that hangs; see WsMIDIPanic(). The outputs are muted meanwhile.
    void panicWithExternalInstrumentsAllNotesOff(bool externalInstruments, bool allNotesOff);
    // The transport. Toggling goes on from where it has stopped.
    bool sequencerIsPlaying() const;
    void sequencerStartWithRewind(bool rewinds);
    void sequencerStop();
    void sequencerToggleStartStop();
    void setPanLaw(int panLaw) override;

    // A project has a folder of its own, to which these kinds of files are copied.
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

    // Sets all of these as in the project that was saved last. For new concerts.
    void setupProjectFlags();

    // Each answers false with the error when nothing has changed, or without one where there is nothing to do. See
    // PnProjectFiles.h for the modes. Whatever plays goes on.
    bool renameProjectMode(const QString& name, int mode, DocumentError* error = nullptr);
    // Saves the concert. One that is no project becomes one, in a folder of its own beside where it was. Loops that are
    // left are copied all the same if shouldCopyLoopPlaybackFiles() says so.
    bool consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(int OVTMode, int halvernMode,
        int drumwellMode, int playbackLoopbackMode, bool deletesUnusedFolders, DocumentError* error = nullptr);
    // Throws away the copies that nothing uses.
    bool cleanUpProject(DocumentError* error = nullptr);
    // The project's folder; for a concert that is none, the one that consolidating would make.
    QString projectFolder() const;

    // The concert has no file any more, like one that was made from a template.
    void resetFileReference();
    // The path, or one like it where nothing is yet.
    static QString makeUniquePath(const QString& path);

    bool validate(const QString& command, QAction& item) override;

    void setShouldPostNotifications(bool shouldPost) { m_shouldNotify = shouldPost; }
    bool willPostNotifications() const override { return m_shouldNotify; }

public slots:
    void saveDocument(QObject* sender = nullptr);
    // Asks where.
    void saveDocumentAs(QObject* sender = nullptr);
    // Closes the concert and opens it again as it is on the disk.
    void revertDocumentToSaved(QObject* sender = nullptr);

    // The next enabled patch, and the first one of the next enabled set. After the last one comes the first.
    void nextPatch(QObject* sender = nullptr);
    void previousPatch(QObject* sender = nullptr);
    void nextSet(QObject* sender = nullptr);
    void previousSet(QObject* sender = nullptr);

signals:
    // Nodes come into the concert or leave it: time to show it for editing.
    void treeWillChange();

protected:
    void writeAutosavedCopy() override;
    bool isGoodTimeToAutosave() const override;

private:
    // Reading.
    class Loading;
    bool readPackage(const QString& package, const QString& path, DocumentError* error);
    bool readFromFileWrapper(const FileWrapper& package, const QString& path, DocumentError& error);
    void readContents(Coder& coder, const FileWrapper& package);
    void warnOfSilence() const;

    // Writing.
    std::shared_ptr<FileWrapper> fileWrapperForConcert() const;
    bool write(const QString& path, DocumentError* error) const;
    int32_t copyProjectFiles(const QString& path, int saveKind, PnSaveToken& token);
    void rememberProjectFlags() const;
    void rememberDisk();
    bool isDiskMissing() const;
    bool save();
    bool saveAs();
    bool saveAndTell(const QString& path, SaveOperation operation);
    void concertsDidMove();
    void didEndAutosaving(const QString& problem);  // empty after a good one

    // What others tell the document.
    void registerPelionCallbacks();
    void clearPelionCallbacks();
    void observeNotifications();
    void observePlugIns();
    std::string pluginWindowTitle(qint32 instID) const;
    std::string channelStripName(qint32 instID) const;
    void documentStartupText(const PnProgress& progress) const;
    void audioDeviceAdded() const;
    void transportStateChangedIsPlaying(bool isPlaying);
    void midiDeviceChanged();
    void currentNodeDidChange();
    void plugInPresetChanged(qint32 instID, int slot, bool isInstrument);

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
    WsMainWindowController* m_mainWindowController = nullptr;  // owned with the other window controllers

    std::unordered_map<std::shared_ptr<WsNodeEngine>, std::shared_ptr<WsAbstractNode>> m_nodeEngineTranslator;
    QVariantMap m_windowProperties;
    QString m_templatePatchesPath;
    QString m_currentPatchPath;
    std::weak_ptr<WsAbstractNode> m_savedNode;  // while the layout is edited
    uint32_t m_loadingProgressBar = 0;
    std::vector<Observation> m_observations;
    std::vector<Observation> m_observationsWhileActive;
    DelayedCalls m_delayed;
    AutosavedConcert m_autosavedConcert;
    bool m_sequencerShouldStartOnSwitch = false;  // back from the layout
    bool m_isAutosaving = false;
    bool m_hasToldOfMissingCopy = false;
    bool m_isLive = false;
    bool m_isLoadingPatchFactory = false;
    bool m_patchlistHasMultipleSelection = false;
    bool m_patchlistHadMultipleSelection = false;  // at the last choice
    bool m_isActive = false;
    bool m_isHalfDirty = false;
    std::optional<quint64> m_disk;  // where the concert was read or saved
    bool m_shouldNotify = true;
    bool m_alreadyShowedAssignmentWarning = false;
};
