/*
 * Decides which node of the concert is played and keeps the configuration, the mappings and the
 * listeners in step with it. Other threads leave their wishes in queues, flags or m_waitingNode
 * and then post a semaphore; the process thread wakes and works them off in a fixed order. The
 * node pointers are shared under m_nodeLock, and notifications for the main thread are queued
 * until that thread fetches them. init() starts the process thread, beginProcessing() lets it
 * work, and exit() joins it before the players are emptied.
 */
#include "corvina/Source/Engine/WsCorvinaEngine.h"

#include <QCoreApplication>
#include <QThread>
#include <algorithm>

#include "corvina/Source/Engine/Deliveries.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/NodeOrder.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/Actions/ActionTable.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/base/RealTimeThread.h"
#include "platform/model/application/RunOnMainThread.h"

namespace {

// Below all real-time threads: patch changes must neither wait for windows nor delay the audio.
constexpr int processPriority = 1;

thread_local bool t_isDispatchThread = false;

// A strip number of 0 or more addresses a strip of the project, a negative one the MIDI port. The
// slot and the value to return to have no meaning for a port and are dropped there.
void sendTo(PNDOCUMENT project, const PartDestination& destination, const CEv& event, int32_t slot = -1,
    std::optional<int32_t> returnsTo = {})
{
    if (destination.strip >= 0)
        PnSendCorvinaEvent(project, destination.strip, event, slot, returnsTo);
    else
        WsMIDISendEvent(destination.port, event);
}

// typeid compares the exact class, so a class derived from WsFolderEngine does not count as a set.
// The parent is required because the concert is a folder, too, but has none.
bool isEnabledSet(const WsNodeEngine& node)
{
    return typeid(node) == typeid(WsFolderEngine) && node.parent() && !node.disabled();
}

// The cast is unchecked: call this just for nodes that isEnabledSet() has accepted.
bool hasEnabledChild(const WsNodeEngine& folder)
{
    const auto children = static_cast<const WsFolderEngine&>(folder).children();
    return std::ranges::any_of(children, [](const auto& child) { return !child->disabled(); });
}

}  // namespace

void WsEngineMarkDispatchThread() { t_isDispatchThread = true; }

bool WsEngineIsDispatchThread() { return t_isDispatchThread; }

// The outputs capture this and look up the project each time they are called, so they follow a
// change of project. None of them may run before the constructor is through, as m_configuration
// may not exist yet.
WsCorvinaEngine::WsCorvinaEngine()
    : m_deliveries(std::make_unique<Deliveries>(*this)),
      m_partPlayer(makePartPlayer()),
      m_mappingEngine(std::make_unique<MappingEngine>(*this, *m_deliveries, *m_partPlayer,
          MappingPlayer::Outputs {
              .send = [this](auto... message) { sendTo(m_configuration.pelionDocument(), message...); },
              .isHeld =
                  [this](const mapping::Target& parameter) {
                      // A parameter counts as held if the project knows a value that it will
                      // return to.
                      return PnHeldValueReturnsTo(m_configuration.pelionDocument(), parameter.destination.strip,
                          parameter.slot, parameter.index)
                          .has_value();
                  },
              .report = [this] { wakeProcessThread(); },
          })),
      m_configuration(*this)
{
}

WsCorvinaEngine::~WsCorvinaEngine() = default;

std::unique_ptr<PartPlayer> WsCorvinaEngine::makePartPlayer()
{
    return std::make_unique<PartPlayer>(PartPlayer::Outputs {
        .send = [this](const auto&... message) { sendTo(m_configuration.pelionDocument(), message...); },
        .restoreExpression = [this](int32_t strip) { PnRestoreExpression(m_configuration.pelionDocument(), strip); },
        .selectPatch =
            [this](PartPlayer::PatchRequest request) {
                (void)m_deliveries->programChanges.addObjectWhilePlaying(std::move(request));
                // The request stays in the queue until process() takes it, so without this it
                // would wait for some other reason to wake.
                wakeProcessThread();
            },
        .released = [this] { wakeProcessThread(); },
        .holdOutside = [this](bool isHolding) { PnStripsHoldOutside(m_configuration.pelionDocument(), isHolding); },
        .transformed =
            [this](const WsController& input, const WsController& output) {
                (void)m_deliveries->transformed.addObjectWhilePlaying({input, output});
            },
        .wake = WsMIDIWake,
    });
}

void WsCorvinaEngine::init()
{
    const auto passOn = [this](NoDetails, const NotificationSender& layer) {
        m_workspaceCenter.post(WsKeyboardLayer::visualParameterChangedNotification, layer);
    };
    auto& center = NotificationCenter::defaultCenter();
    m_visualParameterObservation = center.addObserver(WsKeyboardLayer::visualParameterChangedNotification, passOn);
    // The thread may start early, since it does no work until beginProcessing().
    m_processThread = std::thread([this] { process(); });
}

void WsCorvinaEngine::teardown()
{
    exit();
}

void WsCorvinaEngine::beginProcessing()
{
    // Wishes from before this call have used up their wake-ups but are still in their queues and
    // flags. The flag must be set before the post, so that the pass that it causes catches up on
    // them.
    m_isProcessing = true;
    m_processSemaphore.post();
}

void WsCorvinaEngine::exit()
{
    m_shouldExit = true;
    m_processSemaphore.post();
    // A second call ends here, as does a call without init().
    if (!m_processThread.joinable())
        return;
    m_processThread.join();
    // The thread has ended, so no pass can use the players any more. The project is given up last
    // because the players' outputs read it whenever they send.
    m_partPlayer->endAll();
    m_partPlayer->perform(nullptr);
    m_mappingEngine->clear();
    m_configuration.setPelionDocument(nullptr);
}

void WsCorvinaEngine::process()
{
    becomeRealTime(processPriority);
    std::optional<PartPlayer::PatchRequest> lastRequest;
    while (true) {
        // While the main thread is asked to change the node, the wait has a limit. Otherwise a
        // busy main thread would never be noticed, and the change would hang until something else
        // posted.
        if (m_isChangingOnMainThread)
            (void)m_processSemaphore.waitFor(longestWaitForTyping);
        else
            m_processSemaphore.wait();
        if (m_shouldExit)
            return;
        if (!m_isProcessing)
            continue;
        // This comes before changeToWaitingNode() so that the change happens in the same pass.
        // Each request replaces the waiting node of the one before: if programs 3 and 7 are queued
        // and lead to two patches, just the patch for 7 is changed to, and just 7 is answered.
        while (const auto request = m_deliveries->programChanges.dequeueObject()) {
            selectOnProcessThread(patchForProgramChange(request->program));
            lastRequest = request;
        }
        m_mappingEngine->handleReports();
        changeToWaitingNode();
        // Read before the update. If the main thread finishes its change during the update, this
        // update may have missed the new node, so the answer is kept in lastRequest for the next
        // pass.
        const bool hasChanged = !m_isTyping || !m_isChangingOnMainThread;
        updateConfiguration();
        if (lastRequest && hasChanged)
            m_partPlayer->didAnswer(*std::exchange(lastRequest, {}));
        m_configuration.followOutsideTempo();
        m_deliveries->deliverOnProcessThread();
    }
}

void WsCorvinaEngine::updateConfiguration()
{
    // Takes all wishes at once and clears them. One that arrives during the update sets its bit
    // anew and has its own post, so it is not lost.
    const unsigned modes = m_configurationUpdates.exchange(0);
    using enum WsCorvinaConfiguration::UpdateMode;
    // A patch change includes everything that the other updates do.
    for (const auto mode : {PatchChange, ConcertOrPortsChanged, Ordinary}) {
        // One update is enough for several wishes. The bits are 1 for Ordinary, 2 for PatchChange
        // and 4 for ConcertOrPortsChanged: with 5, the loop skips PatchChange, updates for
        // ConcertOrPortsChanged and leaves out Ordinary.
        if (modes & 1U << mode) {
            m_configuration.update(mode);
            break;
        }
    }
    // The announcements go by the requested bits, not by the mode that was applied: with 6, there
    // is one update for PatchChange, but both blocks run. They follow the update so that listeners
    // find the new configuration.
    if (modes & 1U << PatchChange) {
        mappingEventWithInfo(MappingEvent::nodeChanged);
        listEvent(ListEvent::nodeChanged);
    }
    if (modes & 1U << ConcertOrPortsChanged) {
        m_mappingEngine->repeatFeedback();
        postNotificationOnWorkspaceThreadWithUserInfoDict(workspaceMIDIReconfiguredNotification);
    }
}

void WsCorvinaEngine::updatePelionConfiguration(WsCorvinaConfiguration::UpdateMode mode)
{
    // The bit must be set before the post, or the thread could wake, find nothing to do and sleep
    // again.
    m_configurationUpdates |= 1U << mode;
    m_processSemaphore.post();
}

// Like the other getters, this returns a shared pointer copied under the lock, so the node stays
// alive for the caller even if another thread replaces it meanwhile.
std::shared_ptr<WsFolderEngine> WsCorvinaEngine::concertNode() const
{
    const std::lock_guard lock(m_nodeLock);
    return m_concertNode;
}

void WsCorvinaEngine::setConcertNode(const std::shared_ptr<WsFolderEngine>& node)
{
    const std::lock_guard lock(m_nodeLock);
    m_concertNode = node;
}

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::defaultsNode() const
{
    const std::lock_guard lock(m_nodeLock);
    return m_defaultsNode;
}

void WsCorvinaEngine::setDefaultsNode(const std::shared_ptr<WsNodeEngine>& node)
{
    const std::lock_guard lock(m_nodeLock);
    m_defaultsNode = node;
}

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::currentNode() const
{
    const std::lock_guard lock(m_nodeLock);
    return m_currentNode;
}

// The node that the selection is heading for. Steps count from it, so two quick steps to the next
// patch move on by two even if the first change is still waiting.
std::shared_ptr<WsNodeEngine> WsCorvinaEngine::chosenNode() const
{
    const std::lock_guard lock(m_nodeLock);
    return m_waitingNode ? m_waitingNode : m_currentNode;
}

void WsCorvinaEngine::setCurrentNode(const std::shared_ptr<WsNodeEngine>& node)
{
    // While m_isTyping is set, the change has to happen on the main thread. Other threads
    // therefore just leave the node for the process thread, which asks the main thread for it.
    if (m_isTyping && !isMainThread())
        return selectOnProcessThread(node);
    {
        const std::lock_guard lock(m_nodeLock);
        if (isDeleted(node))
            return;
        if (mustWaitForKeys(node)) {
            m_waitingNode = node;
            m_processSemaphore.post();  // the last key may just have been released
            return;
        }
    }
    // Called without the lock, as replaceCurrentNode() takes it itself and notifies observers, who
    // may ask for the current node.
    replaceCurrentNode(node);
}

void WsCorvinaEngine::replaceCurrentNode(const std::shared_ptr<WsNodeEngine>& node)
{
    // Sent before the exchange, so that observers called at once on the main thread still find the
    // old node.
    postNotificationOnMainThread(currentNodeChangingNotification);
    {
        const std::lock_guard lock(m_nodeLock);
        // A node that was still waiting is dropped, or it would later replace this newer choice.
        m_waitingNode = nullptr;
        m_currentNode = node;
    }
    announceNewNode();
}

// Moves off a current node that is no longer in the concert. The given node is the wanted
// successor; if it is deleted as well, the concert itself takes its place. Held keys do not delay
// this.
void WsCorvinaEngine::leaveDeletedNode(const std::shared_ptr<WsNodeEngine>& node)
{
    std::shared_ptr<WsNodeEngine> successor;
    {
        const std::lock_guard lock(m_nodeLock);
        if (!isDeleted(m_currentNode))
            return;
        successor = isDeleted(node) ? m_concertNode : node;
    }
    replaceCurrentNode(successor);
}

// Call with m_nodeLock held. Just a change between two different nodes of the concert can wait;
// going to or from the defaults node happens at once. Being in the concert also implies that
// m_currentNode is not null, which the second line relies on.
bool WsCorvinaEngine::mustWaitForKeys(const std::shared_ptr<WsNodeEngine>& next) const
{
    const bool isPatchChange = next != m_currentNode && isInConcert(next) && isInConcert(m_currentNode);
    return isPatchChange && m_currentNode->defersPatchChange() && m_partPlayer->isHolding();
}

bool WsCorvinaEngine::isInConcert(std::shared_ptr<WsNodeEngine> node) const
{
    // Climbs from parent to parent, so the concert itself counts as inside. Without a concert, the
    // climb ends at null and the answer is false.
    while (node && node != m_concertNode)
        node = node->parent();
    return node != nullptr;
}

// Call with m_nodeLock held. The defaults node lies outside the concert and is exempt. Null is not
// deleted, and without a concert nothing is.
bool WsCorvinaEngine::isDeleted(const std::shared_ptr<WsNodeEngine>& node) const
{
    return node && m_concertNode && node != m_defaultsNode && !isInConcert(node);
}

void WsCorvinaEngine::selectOnProcessThread(const std::shared_ptr<WsNodeEngine>& next)
{
    // Searches that find no patch pass null, which must leave the present choice alone.
    if (!next)
        return;
    const std::lock_guard lock(m_nodeLock);
    m_waitingNode = next;
    m_processSemaphore.post();
}

void WsCorvinaEngine::changeToWaitingNode()
{
    {
        const std::lock_guard lock(m_nodeLock);
        // The node may have been deleted while it was waiting.
        if (isDeleted(m_waitingNode))
            m_waitingNode = nullptr;
        if (!m_waitingNode || mustWaitForKeys(m_waitingNode))
            return;
        // True means that the main thread has been asked and still has time. After that time, this
        // thread makes the change itself and clears m_isTyping; the late call on the main thread
        // then finds nothing waiting and changes nothing.
        if (m_isTyping && changeOnMainThread())
            return;
        m_isTyping = false;
        m_currentNode = std::exchange(m_waitingNode, nullptr);
    }
    postNotificationOnMainThread(currentNodeChangingNotification);
    announceNewNode();
}

// Returns false if the main thread is too busy.
bool WsCorvinaEngine::changeOnMainThread()
{
    // The exchange lets the first call alone post the request. Later calls, while it is pending,
    // just compare the time that has passed with the limit.
    if (m_isChangingOnMainThread.exchange(true))
        return microsecondsNow() < m_changeRequestedAt + longestWaitForTyping;
    m_changeRequestedAt = microsecondsNow();
    callOnMainThread([weak = std::weak_ptr(self(this))] {
        const auto engine = weak.lock();
        if (!engine)
            return;
        if (const auto node = engine->chosenNode(); node != engine->currentNode())
            engine->setCurrentNode(node);
        engine->m_isTyping = engine->chosenNode() != engine->currentNode();  // it may wait for held keys
        engine->m_isChangingOnMainThread = false;
        engine->wakeProcessThread();
    });
    return true;
}

void WsCorvinaEngine::announceNewNode()
{
    updatePelionConfiguration(WsCorvinaConfiguration::PatchChange);
    postNotificationOnWorkspaceThreadWithUserInfoDict(workspaceCurrentNodeChangedNotification);
    // Set after the post. If it were set first, the workspace's thread could take the flag before
    // the announcement was queued and report the change as finished one tick too early.
    m_workspaceHearsOfNewNode = true;
    // The stage's thread handles this at its next tick, and this notification makes it tick at once.
    NotificationCenter::defaultCenter().post(workspaceCurrentNodeChangedNotification, this);
    postNotificationOnMainThread(currentNodeChangedNotification);
    // On the main thread, notifications are passed on directly and need no delivery.
    if (isMainThread())
        return;
    // Do not wait for the next delivery, as the new node's channels are silent until then.
    callOnMainThread([weak = std::weak_ptr(self(this))] {
        if (const auto engine = weak.lock())
            engine->deliverNotifications();
    });
}

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::patchForProgramChange(int program) const
{
    const auto hasProgram = [=](const std::shared_ptr<WsNodeEngine>& node) {
        return node && node->answersProgramChange(program);
    };
    const auto chosen = chosenNode();
    const auto concert = concertNode();
    // A chosen patch that answers the program itself stays. If two patches answer program 5 and
    // the second is chosen, another program change 5 does not jump to the first.
    if (!concert || m_windowMode == WsWindowMode::Layout || (chosen && chosen == defaultsNode()) || hasProgram(chosen))
        return nullptr;
    const auto patches = concert->enabledChildren();
    const auto patch = std::ranges::find_if(patches, hasProgram);
    return patch == patches.end() ? nullptr : *patch;
}

void WsCorvinaEngine::executeActionTypeValueFlipped(int actionIndex, int value, bool flipped)
{
    // Actions that do not select a node have no such function.
    const auto select = rowOf(WsAction(actionIndex)).done.select;
    if (!select || m_windowMode == WsWindowMode::Layout)
        return;
    const auto node = select(*this, flipped ? chosenNode() : nullptr, value);
    // A set is replaced by the enabled patch that follows it. If nothing was found, null passes
    // through here and is ignored.
    selectOnProcessThread(dynamic_cast<const WsFolderEngine*>(node.get()) ? nextPatchAfterNode(node) : node);
}

void WsCorvinaEngine::updatedNodes()
{
    // The flag gathers any number of updates until the next delivery on the main thread, which
    // announces them once.
    m_nodesWereUpdated = true;
    updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    listEvent(ListEvent::updated);
    const std::lock_guard lock(m_nodeLock);
    if (isDeleted(m_waitingNode))
        m_waitingNode = nullptr;
}

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::nextPatchAfterNode(const std::shared_ptr<WsNodeEngine>& node) const
{
    return node ? node->nextEnabledNodeOfClass(typeid(WsNodeEngine)) : nullptr;
}

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::previousPatchAfterNode(const std::shared_ptr<WsNodeEngine>& node) const
{
    return node ? node->prevEnabledNodeOfClass(typeid(WsNodeEngine)) : nullptr;
}

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::nextSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const
{
    return nodeAfter(node, isEnabledSet);
}

// A set comes before its nodes. But the set of the current node does not count as the previous one: stepping back from
// its first patch would select the same patch again.
std::shared_ptr<WsNodeEngine> WsCorvinaEngine::previousSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const
{
    // Starts from the node's own set if it is in one. A folder without a parent is the concert, so
    // a node directly below it is its own start.
    const auto folder = node ? node->parent() : nullptr;
    const auto start = folder && folder->parent() ? folder : node;
    // Sets without an enabled node are passed over at first, because selecting one leads on to the
    // next patch. With set A, an empty set B and then set C, going back from the first patch of C
    // to B would end at that patch again, so A is taken.
    const auto set = nodeBefore(start, [](const auto& other) { return isEnabledSet(other) && hasEnabledChild(other); });
    return set ? set : nodeBefore(start, isEnabledSet);
}

void WsCorvinaEngine::calculateThreadUpdateParameterWithIdentityReloading(
    const std::shared_ptr<WsMapping>& mapping, const Key& identity, bool reloading)
{
    postNotificationOnWorkspaceThreadWithUserInfoDict(
        workspaceParameterUpdatedNotification, {mapping, identity, reloading});
}

void WsCorvinaEngine::passOnToMainThread(Notification notification)
{
    // A notification from the main thread is passed on at once and may overtake queued ones from
    // other threads.
    if (isMainThread())
        NotificationCenter::defaultCenter().passOn(notification);
    else
        m_mainThreadNotifications.addObject(std::move(notification));
}

void WsCorvinaEngine::deliverNotifications()
{
    while (const auto notification = m_mainThreadNotifications.dequeueObject())
        passOnToMainThread(*notification);
}

void WsCorvinaEngine::mainThreadDeliverInDocument(ConcertDocument* document)
{
    const auto keepsAlive = self(this);  // a command may close the concert
    deliverNotifications();
    // The flag is cleared before the observers run, so an update that they cause is announced at
    // the next delivery.
    if (m_nodesWereUpdated.exchange(false)) {
        mappingEventWithInfo(MappingEvent::nodesUpdate);
        postNotificationOnMainThread(nodesUpdatedNotification);
    }
    if (m_nodesWereReconfigured.exchange(false))
        postNotificationOnMainThread(nodeReconfiguredNotification);
    m_mappingEngine->lookForChanges();
    m_deliveries->deliverOnMainThread();
    // Commands come last because one may close the concert, and the steps above still need it.
    m_deliveries->deliverCommands(Deliveries::Which::All, commandTargetOf(document));
}

void WsCorvinaEngine::mainThreadDeliverUrgentActions(ConcertDocument* document)
{
    const auto keepsAlive = self(this);
    m_deliveries->deliverCommands(Deliveries::Which::Urgent, commandTargetOf(document));
}

std::function<QObject*()> WsCorvinaEngine::commandTargetOf(ConcertDocument* document) const
{
    // The target is looked up when the function is called, not now: an earlier command may have
    // closed the document, which makes the QPointer null. In the layout window there is no target,
    // either. The function captures this, so the callers keep the engine alive around it.
    return [this, document = QPointer(document)]() -> QObject* {
        return document && m_windowMode != WsWindowMode::Layout ? document->commandTarget() : nullptr;
    };
}

// ---- Mappings ----

void WsCorvinaEngine::sendValueUpdatesForMapping(const std::shared_ptr<WsParameterMapping>& mapping)
{
    // Unlike parameterValueDidChange(), this leaves momentary feedback alone and hands no changed
    // value to the deliveries.
    if (mapping)
        m_mappingEngine->follow(*mapping, MappingEngine::Cause::Program);
}

void WsCorvinaEngine::parameterValueDidChange(const std::shared_ptr<WsParameterMapping>& mapping)
{
    if (!mapping)
        return;
    // Set before the mapping is followed, so that what follows it already finds the feedback on.
    // resetMomentaryFeedback() ends it.
    if (mapping->needsMomentaryFeedback())
        mapping->setMomentaryFeedback(true);
    m_mappingEngine->follow(*mapping, MappingEngine::Cause::User);
    m_deliveries->valueDidChange(mapping);
}

void WsCorvinaEngine::resetMomentaryFeedback(const std::shared_ptr<WsParameterMapping>& mapping, const Key& identity)
{
    if (!mapping)
        return;
    mapping->setMomentaryFeedback(false);
    calculateThreadUpdateParameterWithIdentityReloading(mapping, identity, false);
}

void WsCorvinaEngine::mappingEventWithInfo(const QString& event, const MappingEventInfo& info)
{
    // The event is stored before the wake-up, so that the pass finds it.
    m_deliveries->addMappingEvent(event, info);
    wakeProcessThread();
}

void WsCorvinaEngine::listEvent(const QString& event) { m_deliveries->addListEvent(event); }

void WsCorvinaEngine::setupActionParameterMapping(const std::shared_ptr<WsParameterMapping>& mapping)
{
    // The weak pointer lets an action that is removed before the main thread gets here go without
    // being set up.
    callOnMainThread([weak = std::weak_ptr(mapping)] {
        if (const auto action = weak.lock())
            action->setupObject();
    });
}

void WsCorvinaEngine::performMWCActionWithSelectorControllerAndMapping(const QByteArray& selector,
    const std::optional<WsController>& controller, const std::shared_ptr<WsParameterMapping>& mapping,
    int32_t outgoingLongValue)
{
    // The command is just queued here; the main thread runs it from one of its two deliveries,
    // which also find its target.
    m_deliveries->addCommand(selector, {mapping, controller, outgoingLongValue});
}

// ---- Controllers ----

void WsCorvinaEngine::addMidiActivityInputObject(MIDIActivity activity) { m_deliveries->addInputActivity(activity); }

std::optional<WsController> WsCorvinaEngine::seenControllerOfController(const WsController& controller) const
{
    return m_deliveries->find(Deliveries::Known::Seen, controller);
}

void WsCorvinaEngine::addSeenController(const WsController& controller)
{
    m_deliveries->add(Deliveries::Known::Seen, controller);
}

std::optional<WsController> WsCorvinaEngine::learnedControllerOfController(const WsController& controller) const
{
    return m_deliveries->find(Deliveries::Known::Learned, controller);
}

void WsCorvinaEngine::addLearnedController(const WsController& controller)
{
    m_deliveries->add(Deliveries::Known::Learned, controller);
}

void WsCorvinaEngine::removeLearnedController(const WsController& controller)
{
    m_deliveries->remove(Deliveries::Known::Learned, controller);
}

void WsCorvinaEngine::resetLearnedControllers() { m_deliveries->forgetLearnedControllers(); }

void WsCorvinaEngine::updateAssignmentWithController(const WsController& controller)
{
    // An unassigned controller still has its key, so other controls with this key would show as unassigned, too.
    if (controller.isValid()) {
        // Shows the value that the hardware was last seen with, if there is one, instead of the
        // value that came with the assignment.
        auto current = controller;
        if (const auto seen = seenControllerOfController(controller))
            current.setValue(seen->value());
        m_deliveries->showController(current);
    }
    // Also needed for an unassigned controller, as its removal changes what is played.
    updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void WsCorvinaEngine::addMidiActivityOutputObserver(WsMidiActivityOutputObserver* observer)
{
    m_deliveries->addOutputObserver(observer);
}

void WsCorvinaEngine::removeMidiActivityOutputObserver(WsMidiActivityOutputObserver* observer)
{
    m_deliveries->removeOutputObserver(observer);
}

void WsCorvinaEngine::calculateThreadDeliverWithSetup(const std::shared_ptr<WsHardwareSetup>& setup)
{
    m_deliveries->deliverOnCalculateThread(setup.get());
    // Announcements of the last tick have been drawn by now.
    if (m_workspaceShowsNewNode)
        postNotificationOnMainThread(finishedNodeChangeNotification);
    // The flag is taken before the delivery, so the announcement that belongs to it is already
    // queued and goes out in this tick. The next tick then reports the change as finished.
    m_workspaceShowsNewNode = m_workspaceHearsOfNewNode.exchange(false);
    m_workspaceCenter.deliver();
}
