// A concert that is open: it owns everything that makes up the running concert, from the tree of nodes to the engine.
// Main thread only.
#pragma once

#include <QVariantMap>
#include <atomic>
#include <memory>
#include <optional>
#include <unordered_map>

#include "frameworks/PelionPro/core/PnTypes.h"
#include "platform/model/Observable.h"
#include "platform/ui/Document.h"

class WsAbstractNode;
class WsConcert;
class WsControllerEventManager;
class WsCorvinaController;
class WsCorvinaEngine;
class WsHardwareSetup;
class WsLayoutProxy;
class WsMainWindowController;
class WsMixerModel;
class WsMixerModelController;
class WsNodeEngine;
class WsWorkspaceManager;

class WsDocument : public Document, public Observable {
    Q_OBJECT
    Q_PROPERTY(QVariantList keyboardIdentities READ keyboardIdentities)
    Q_PROPERTY(bool shouldCopyOVTFiles READ shouldCopyOVTFiles WRITE setShouldCopyOVTFiles)
    Q_PROPERTY(bool shouldCopyOVTSamples READ shouldCopyOVTSamples WRITE setShouldCopyOVTSamples)
    Q_PROPERTY(bool shouldCopyHalvernFiles READ shouldCopyHalvernFiles WRITE setShouldCopyHalvernFiles)
    Q_PROPERTY(bool shouldCopyDrumwellFiles READ shouldCopyDrumwellFiles WRITE setShouldCopyDrumwellFiles)
    Q_PROPERTY(bool shouldCopyLoopPlaybackFiles READ shouldCopyLoopPlaybackFiles WRITE setShouldCopyLoopPlaybackFiles)
public:
    WsDocument();
    ~WsDocument() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    QString displayName() const override;
    void makeWindowControllers() override;
    void close() override;

    // The active document is the one that sounds and hears MIDI. The document controller sees to it that there is at
    // most one.
    bool isActive() const { return m_isActive; }
    void documentDidBecomeMain();
    void documentDidResignMain();

    // The parts of the concert; null before they are made and after the document has closed.
    const std::shared_ptr<WsConcert>& concert() const { return m_concert; }
    void setConcert(const std::shared_ptr<WsConcert>& concert);
    const std::shared_ptr<WsMixerModel>& mixerModel() const { return m_mixerModel; }
    void setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel);
    WsMixerModelController* mixerModelController() const { return m_mixerModelController.get(); }
    const std::shared_ptr<WsWorkspaceManager>& workspaceManager() const { return m_workspaceManager; }
    const std::shared_ptr<WsControllerEventManager>& controllerEventManager() const { return m_controllerEventManager; }
    const std::shared_ptr<WsCorvinaEngine>& corvinaEngine() const { return m_corvinaEngine; }
    const std::shared_ptr<WsCorvinaController>& corvinaController() const { return m_corvinaController; }
    WsMainWindowController* mainWindowController() const { return m_mainWindowController; }

    // Which controllers drive the layout's screen controls; null without a layout.
    const std::shared_ptr<WsHardwareSetup>& hardwareSetup() const { return m_hardwareSetup; }
    void setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup);
    // The keyboards of the layout by their numbers. Who changes them, or what they are called, announces it.
    QVariantList keyboardIdentities() const;
    void keyboardIdentitiesUpdated();
    // The node that stands for the layout while that is edited.
    const std::shared_ptr<WsLayoutProxy>& layoutProxyNode() const { return m_layoutProxyNode; }

    // ---- What is played --------------------------------------------------------------------------------------------

    // The node that is played, or null.
    std::shared_ptr<WsAbstractNode> currentNode() const;
    // Has the node played. A patch may wait until the keys are up; null changes nothing.
    void setCurrentNode(const std::shared_ptr<WsAbstractNode>& node);
    // By the place among the patches that can be played, where the first follows the last.
    void selectPatchWithIndex(int index);
    // The name of the set that the current patch is in; "---" outside of sets.
    QString currentSetName() const;

    // Folders call these before nodes come into the concert and leave it. Another node is played in place of one that
    // goes.
    void nodesWillBeAdded(const QList<std::shared_ptr<WsAbstractNode>>& /*nodes*/) { emit treeWillChange(); }
    void nodesWillBeDeleted(const QList<std::shared_ptr<WsAbstractNode>>& nodes);

    // Which node of the model belongs to a node of the engine. The nodes themselves keep this up to date.
    void setNodeForEngineNode(const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin);
    void removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin);
    std::shared_ptr<WsAbstractNode> nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const;

    // Dirty: closing asks whether to save. Changes that register undo make the document dirty by themselves; others
    // call setDirty(). Half dirty: there is something to save, but nothing worth asking for, such as the window's
    // place.
    void setDirty(bool dirty);
    bool isDirty() const { return isDocumentEdited(); }
    void setHalfDirty(bool halfDirty) { m_isHalfDirty = halfDirty; }
    bool isHalfDirty() const { return m_isHalfDirty; }
    bool canBeSaved() const { return isDirty() || isHalfDirty(); }

    // The state of windows and views, which is saved with the concert. Setting a value makes the document half dirty.
    QVariant docValueForKey(const QString& key) const { return m_windowProperties.value(key); }
    void setDocValueForKey(const QVariant& value, const QString& key);

    // ---- The concert's project in the engine framework: Models/PelionInterface -------------------------------------
    //
    // Without an open project these do nothing, and answer none, 0 or false.

    // Null until openPelionDocument() has succeeded. Any thread.
    PNDOCUMENT pelionDocument() const { return m_isPelionDocumentValid ? m_pelionDocument : nullptr; }
    // Opens what pelionSongData() has given, for a concert at that path. False when it is damaged; all stays as it was.
    bool openPelionDocument(const QByteArray& data, const QString& path);
    // None when it cannot be had, which the error tells: such a concert must not be saved.
    std::optional<QByteArray> pelionSongData(QString* error = nullptr) const;
    // Lets the engine framework take over what has changed.
    void compile();

    // Strips by the character of their type, '@' to 'I', and their number within the type. -1 and 0 when there is none.
    qint32 getGInstIDForObjectTypeAtIndex(char objectType, int index) const;
    char getChannelObjectType(qint32 instID) const;
    // The device's.
    int numAudioInputs() const;

    // Silences everything that hangs; see WsMIDIPanic(). The outputs are muted meanwhile.
    void panicWithExternalInstrumentsAllNotesOff(bool externalInstruments, bool allNotesOff);
    // See PnPanLaw.
    void setPanLaw(int panLaw);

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

    // The concert has no file any more, like one that was made from a template.
    void resetFileReference();
    // The path, or one like it where nothing is yet.
    static QString makeUniquePath(const QString& path);

    // Channels ask this before they announce changes.
    void setShouldPostNotifications(bool shouldPost) { m_shouldNotify = shouldPost; }
    bool willPostNotifications() const { return m_shouldNotify; }

public slots:
    // Step through the patches that can be played, and through the first ones of the sets. Without another one, the
    // current one plays on.
    void previousPatch(QObject* sender = nullptr);
    void nextPatch(QObject* sender = nullptr);
    void previousSet(QObject* sender = nullptr);
    void nextSet(QObject* sender = nullptr);

signals:
    // Nodes come into the concert or leave it: time to show it for editing.
    void treeWillChange();

private:
    void playNode(const std::shared_ptr<WsNodeEngine>& node);
    void setFlag(int flag, bool value, std::initializer_list<const char*> keys);

    PNDOCUMENT m_pelionDocument;
    std::atomic<bool> m_isPelionDocumentValid = false;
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
    bool m_isActive = false;
    bool m_isHalfDirty = false;
    bool m_shouldNotify = true;
};
