/*
 * Holds a concert together with its engine, mixer, windows and Pelion document, from construction
 * to teardown. The constructor sets up a complete, empty concert, so that the other methods find
 * all parts in place. documentDidBecomeMain connects the document to MIDI and makes its engine the
 * active one, and documentDidResignMain takes that back; m_isActive keeps the two in step. close
 * releases the parts in an order that their dependencies dictate, and also runs from the
 * destructor. Nodes and their counterparts in the engine are linked by a table that the nodes'
 * changes keep up to date.
 */
#include "corvina/Source/Controllers/Document/WsDocument.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsLoadInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/TextField.h"

// The plug-in manager is made from the Pelion document, so that member has to be declared first:
// members are initialized in the order of their declaration, not of this list.
WsDocument::WsDocument()
    : m_pelionDocument(PnDocumentCreate()),
      m_pluginManager(CPnPluginManager::pluginManagerWithDocument(m_pelionDocument)),
      m_corvinaEngine(make<WsCorvinaEngine>())
{
    WsLoadInfo::sharedInstance();
    PnApplicationRegisterMIDILocks(WsMIDILock, WsMIDIUnlock);
    registerPelionCallbacks();
    m_corvinaController = std::make_shared<WsCorvinaController>(m_corvinaEngine);
    m_corvinaController->setDocument(this);
    m_workspaceManager = std::make_shared<WsWorkspaceManager>(this);
    m_corvinaEngine->setDefaultsNode(m_workspaceManager->proxyEngineNode());
    m_layoutProxyNode = make<WsLayoutProxy>(this);
    // Has to come before setConcert, which tells the mixer model of the new concert only if there
    // is one.
    setMixerModel(make<WsMixerModel>());
    m_mixerModelController = std::make_unique<WsMixerModelController>(*this);
    m_mixerModelController->showProblem = [](const DocumentError& problem) {
        showStageMessage(Alert(Alert::Critical, problem.message, problem.suggestion), nullptr);
    };
    setConcert(make<WsConcert>(this));
    m_controllerEventManager = make<WsControllerEventManager>(*this);
    observeNotifications();
    // The outer function picks the node when it is called, and the inner one leads back to it
    // later. It holds the node weakly, so that it does not keep a removed one alive; showNode then
    // gets null.
    undoManager()->setPlaces([this] {
        // A selected patch can be edited while it waits for held keys.
        const auto* list = m_mainWindowController ? m_mainWindowController->outlineController() : nullptr;
        const auto chosen = list ? list->chosenNode() : nullptr;
        const auto edited = chosen && list->selectedNodes().contains(chosen) ? chosen : currentNode();
        return [this, node = std::weak_ptr(edited)] {
            m_mixerModel->endComparing();
            showNode(node.lock());
        };
    });
    // A concert without changes needs no backup copy.
    connect(this, &Document::editedChanged, this, [this] {
        if (!isDirty())
            m_autosavedConcert.remove();
    });
}

WsDocument::~WsDocument()
{
    close();
}

QString WsDocument::displayName() const
{
    return filePath().isEmpty() ? tr("Untitled Concert") : Document::displayName();
}

void WsDocument::showWindows()
{
    if (!m_mainWindowController)
        makeWindowControllers();
    m_mainWindowController->showWindow();
}

void WsDocument::makeWindowControllers()
{
    m_mainWindowController = new WsMainWindowController;
    m_mainWindowController->setDocument(this);
    // A node may have become current before there was a window to show it.
    if (currentNode())
        currentNodeDidChange();
}

void WsDocument::closeWindows()
{
    if (m_mainWindowController)
        m_mainWindowController->closeAndDelete();
}

QObject* WsDocument::commandTarget() const { return m_mainWindowController; }

void WsDocument::documentDidBecomeMain()
{
    // Sets the flag and tests its former value in one step, so a repeated call changes nothing.
    if (std::exchange(m_isActive, true))
        return;
    PnApplicationSetLiveMode(m_isLive);
    // Held until the document, its input handler and its engine are all switched, so that no MIDI
    // event meets a mixture of two documents.
    WsMIDILock();
    PnDocumentSetActiveDocument(pelionDocument());
    // A concert that is being read is compiled when it is complete.
    const auto* documents = WsDocumentController::sharedDocumentController();
    if (!documents || !documents->isLoading())
        compile();
    WsMIDISetActiveDocument(this);
    // The handler keeps a plain pointer to the manager, which must therefore outlive its use. For
    // that reason close() resets the manager only after the document has resigned.
    WsMIDIRegisterInputActivityHandler(this, [manager = m_controllerEventManager.get()](auto port, const CEv& event) {
        manager->midiActivityInputMidiEvent(port, event);
    });
    m_corvinaController->setActiveEngine(m_corvinaEngine);
    WsMIDIUnlock();
    // The limits also make the cast fit: without them, a setting of 300 would become 44 in eight
    // bits, whereas now it becomes 100.
    m_corvinaEngine->corvinaConfiguration().setGlobalTuning(
        int8_t(std::clamp(UserSettings::standard().intForKey("globalTuning"), -100, 100)));
    observePlugIns();
    m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::ConcertOrPortsChanged);
    if (m_mainWindowController)
        m_mainWindowController->replaceImageWithContext();
    NotificationCenter::defaultCenter().post(didBecomeMainNotification, this);
}

void WsDocument::documentDidResignMain()
{
    if (!m_isActive)
        return;
    commitEditing();  // perhaps in a plug-in window, which closes here
    m_isActive = false;
    // A window that is closing needs no image in place of its context.
    if (m_mainWindowController && !m_mainWindowController->focusController().isClosing())
        m_mainWindowController->replaceContextWithImage();
    m_pluginManager->closeAllPlugins();
    m_observationsWhileActive.clear();  // after the windows, which can report changes as they close
    m_corvinaController->setActiveEngine(nullptr);
    PnApplicationSetLiveMode(false);
    WsMIDILock();
    WsMIDISetActiveDocument(nullptr);
    WsMIDIUnlock();
    NotificationCenter::defaultCenter().post(didResignMainNotification, this);
}

void WsDocument::close()
{
    // Observers and delayed calls go first, so that none of them runs while the parts they use are
    // being released.
    m_observations.clear();
    m_delayed.cancelAll();
    if (m_mainWindowController)
        m_mainWindowController->focusController().setIsClosing(true);
    if (m_isLive)
        setLiveMode(false);
    if (m_isActive)
        m_pluginManager->closeAllPlugins();
    // Otherwise it was never opened, is already closed, or lies on a disk that does not answer.
    if ((m_isActive || m_mainWindowController) && !m_isWaitingForDisk)
        runEventScript("close.scpt", *this);
    if (m_isActive)
        UserSettings::standard().remove("metronomeEnabled");
    Document::close();
    m_autosavedConcert.remove();
    // The removal has to be finished before the copies are listed below, or this document's own
    // copy could still be among them.
    m_autosavedConcert.wait();
    // The sounds are only given up if no backup copy is left that may need them. If an obstacle
    // keeps the copies from being found, an empty list proves nothing, so the sounds are kept.
    if (m_pelionDocument && obstacleToAutosavedConcerts().isEmpty() && autosavedConcerts().isEmpty())
        PnDocumentAutosavedSounds(m_pelionDocument).allAreGone();
    documentDidResignMain();
    WsMIDIReturnAssignment();
    m_mainWindowController = nullptr;
    // A second call ends here, such as that of the destructor after an explicit close. Everything
    // above must therefore cope with parts that are already gone.
    if (!m_corvinaEngine)
        return;
    m_corvinaController.reset();
    m_corvinaEngine->exit();
    m_workspaceManager->teardown();
    m_mixerModelController.reset();
    // Mixer and concert are detached while the engine still exists, as setConcert uses it also for
    // null.
    setMixerModel(nullptr);
    setConcert(nullptr);
    m_controllerEventManager.reset();
    // Each setDocument(nullptr) has to lead to removeEngineNode, or this loop would not end. The
    // copy of the pointer keeps the node alive while its entry is erased.
    while (!m_nodeEngineTranslator.empty())  // the layout's node, and nodes that were never added to the concert
        std::shared_ptr(m_nodeEngineTranslator.begin()->second)->setDocument(nullptr);
    m_layoutProxyNode.reset();
    m_hardwareSetup.reset();
    m_workspaceManager.reset();
    // The stage's thread has ended. Deliver its pending notifications here, as they keep the engine alive.
    m_corvinaEngine->workspaceCenter().bindToCurrentThread();
    m_corvinaEngine->workspaceCenter().unbind();
    m_corvinaEngine.reset();
    m_isPelionDocumentValid = false;
    clearPelionCallbacks();
    // The manager was made from the Pelion document, so it goes before that.
    m_pluginManager.reset();
    PnDocumentClose(m_pelionDocument);
    // Leaves null behind, which a later close() checks for.
    PnDocumentDelete(std::exchange(m_pelionDocument, nullptr));
}

void WsDocument::setConcert(const std::shared_ptr<WsConcert>& concert)
{
    if (concert == m_concert)
        return;
    // The member changes before anybody is told, so whoever asks for the concert meanwhile gets
    // the new one. The local pointer keeps the old one alive until it is detached below.
    const auto old = std::exchange(m_concert, concert);
    m_savedNode.reset();
    if (concert) {
        concert->setDocument(this);
        if (m_mixerModel)
            m_mixerModel->concertDidChange();
    }
    m_corvinaEngine->setConcertNode(
        concert ? std::static_pointer_cast<WsFolderEngine>(concert->engineNode()) : nullptr);
    // Only when one concert replaces another. The first one, from the constructor, and the null
    // from close() leave the engine's current node alone.
    if (concert && old)
        m_corvinaEngine->setCurrentNode(concert->engineNode());
    // The old concert is detached only now, when the engine already has the new nodes.
    if (old) {
        old->setMixerModel(nullptr);
        old->setDocument(nullptr);
    }
    m_corvinaEngine->updatedNodes();
}

void WsDocument::setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup)
{
    m_hardwareSetup = setup;
    m_corvinaEngine->corvinaConfiguration().setHardwareSetup(setup);
    m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

QList<Key> WsDocument::screenControls() const
{
    QList<Key> identities;
    for (const auto& control : m_workspaceManager->objectsTypesAndPositions())
        identities.append(control.identity());
    return identities;
}

// A keyboard whose identity is a text gets an invalid value instead of being left out, so that the
// positions still match the indexes of keyboardIdentityForKeyboardIndex.
QVariantList WsDocument::keyboardIdentities() const
{
    QVariantList identities;
    if (m_hardwareSetup)
        for (const auto& keyboard : m_hardwareSetup->keyboardIdentities())
            identities.append(keyboard.isText() ? QVariant() : keyboard.toVariant());
    return identities;
}

Key WsDocument::keyboardIdentityForKeyboardIndex(int index) const
{
    const auto keyboards = m_hardwareSetup ? m_hardwareSetup->keyboardIdentities() : QList<Key>();
    // Gives a default Key for an index out of range, also a negative one, and if there is no
    // hardware setup.
    return keyboards.value(index);
}

void WsDocument::keyboardIdentitiesUpdated()
{
    // The list is not stored here but made from the hardware setup on request, so observers only
    // need to be told.
    willChange("keyboardIdentities");
    didChange("keyboardIdentities");
}

void WsDocument::setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel)
{
    if (mixerModel == m_mixerModel)
        return;
    // The old model lets go of the document before the new one gets it, so the two are never
    // attached together.
    if (m_mixerModel)
        m_mixerModel->setDocument(nullptr);
    m_mixerModel = mixerModel;
    if (mixerModel)
        mixerModel->setDocument(this);
}

void WsDocument::setNodeForEngineNode(
    const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin)
{
    m_nodeEngineTranslator[twin] = node;
}

void WsDocument::removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin)
{
    m_nodeEngineTranslator.erase(twin);
}

std::shared_ptr<WsAbstractNode> WsDocument::nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const
{
    if (!twin)
        return nullptr;
    // A missing twin is an ordinary case and gives null silently, but an unknown one is logged, as
    // each engine node in use should have been entered by setNodeForEngineNode.
    if (const auto found = m_nodeEngineTranslator.find(twin); found != m_nodeEngineTranslator.end())
        return found->second;
    logMessage("No valid node found for engine node %p.", static_cast<const void*>(twin.get()));
    return nullptr;
}

void WsDocument::setDirty(bool dirty)
{
    // False is ignored: this method can add a change, but not take one back.
    if (dirty)
        updateChangeCount(ChangeKind::Done);
}

void WsDocument::setDocValueForKey(const QVariant& value, const QString& key)
{
    // The value is not compared with the former one, so storing an equal one sets the mark as
    // well.
    m_windowProperties[key] = value;
    setHalfDirty(true);
}
