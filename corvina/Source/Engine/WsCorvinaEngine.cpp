#include "corvina/Source/Engine/WsCorvinaEngine.h"

#include <QCoreApplication>
#include <QThread>
#include <algorithm>

#include "corvina/Source/Engine/NodeOrder.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsMapping.h"

namespace {

bool isEnabledSet(const WsNodeEngine& node)
{
    return typeid(node) == typeid(WsFolderEngine) && node.parent() && !node.disabled();
}

bool hasEnabledChild(const WsNodeEngine& folder)
{
    const auto children = static_cast<const WsFolderEngine&>(folder).children();
    return std::ranges::any_of(children, [](const auto& child) { return !child->disabled(); });
}

}  // namespace

WsCorvinaEngine::WsCorvinaEngine() : m_configuration(*this) {}

void WsCorvinaEngine::init()
{
    const auto passOn = [this](const Notification& changed) {
        m_workspaceCenter.post(changed.name, changed.sender, changed.userInfo);
    };
    auto& center = NotificationCenter::defaultCenter();
    m_visualParameterObservation = center.addObserver("Visual Parameter Changed Notification", passOn);
    m_processThread = std::thread([this] { process(); });
}

void WsCorvinaEngine::teardown()
{
    exit();
}

void WsCorvinaEngine::beginProcessing()
{
    m_isProcessing = true;
    m_processSemaphore.post();
}

void WsCorvinaEngine::exit()
{
    m_shouldExit = true;
    m_processSemaphore.post();
    if (m_processThread.joinable())
        m_processThread.join();
}

void WsCorvinaEngine::process()
{
    while (true) {
        m_processSemaphore.wait();
        if (m_shouldExit)
            return;
        if (!m_isProcessing)
            continue;
        const unsigned modes = m_configurationUpdates.exchange(0);
        using enum WsCorvinaConfiguration::UpdateMode;
        for (const auto mode : {Ordinary, PatchChange, ConcertOrPortsChanged})
            if (modes & 1U << mode)
                m_configuration.update(mode);
        if (modes & 1U << ConcertOrPortsChanged)
            postNotificationOnWorkspaceThreadWithUserInfoDict("WsWorkspaceThreadMIDIReconfigured");
    }
}

void WsCorvinaEngine::updatePelionConfiguration(WsCorvinaConfiguration::UpdateMode mode)
{
    m_configurationUpdates |= 1U << mode;
    m_processSemaphore.post();
}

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

void WsCorvinaEngine::setCurrentNode(const std::shared_ptr<WsNodeEngine>& node)
{
    postNotificationOnMainThread("Document Current Node Changing Notification");
    {
        const std::lock_guard lock(m_nodeLock);
        m_currentNode = node;
    }
    updatePelionConfiguration(WsCorvinaConfiguration::PatchChange);
    postNotificationOnWorkspaceThreadWithUserInfoDict("WsWorkspaceThreadCurrentNodeChanged");
    m_workspaceHearsOfNewNode = true;
    postNotificationOnMainThread("Document Current Node Changed Notification");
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

// The set that holds the node comes before it in order. But it is not the previous one: stepping back from its first
// patch would lead to that patch again.
std::shared_ptr<WsNodeEngine> WsCorvinaEngine::previousSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const
{
    const auto folder = node ? node->parent() : nullptr;
    const auto start = folder && folder->parent() ? folder : node;
    const auto set = nodeBefore(start, [](const auto& other) { return isEnabledSet(other) && hasEnabledChild(other); });
    return set ? set : nodeBefore(start, isEnabledSet);
}

void WsCorvinaEngine::postNotificationOnWorkspaceThreadWithUserInfoDict(
    const QString& name, const QVariantMap& userInfo)
{
    m_workspaceCenter.post(name, this, userInfo);
}

void WsCorvinaEngine::calculateThreadUpdateParameterWithIdentityReloading(
    const std::shared_ptr<WsMapping>& mapping, const Key& identity, bool reloading)
{
    postNotificationOnWorkspaceThreadWithUserInfoDict("WsWorkspaceThreadParameterUpdated",
        {{"parameterMapping", variantOf(mapping)}, {"identity", identity.toVariant()}, {"reload", reloading}});
}

void WsCorvinaEngine::postNotificationOnMainThread(const QString& name, const QVariantMap& userInfo)
{
    if (QThread::currentThread() == QCoreApplication::instance()->thread())
        NotificationCenter::defaultCenter().post(name, this, userInfo);
    else
        m_mainThreadNotifications.addObject({name, userInfo});
}

void WsCorvinaEngine::mainThreadDeliverInDocument(WsDocument*)
{
    while (const auto notification = m_mainThreadNotifications.dequeueObject())
        postNotificationOnMainThread(notification->name, notification->userInfo);
    if (m_nodesWereUpdated.exchange(false))
        postNotificationOnMainThread("Document Nodes Updated Notification");
    if (m_nodesWereReconfigured.exchange(false))
        postNotificationOnMainThread("Document Node Reconfigured Notification");
}

std::optional<WsController> WsCorvinaEngine::seenControllerOfController(const WsController& controller) const
{
    const std::lock_guard lock(m_controllerLock);
    const auto seen = m_seenControllers.find(controller.key());
    return seen == m_seenControllers.end() ? std::nullopt : std::optional(*seen);
}

void WsCorvinaEngine::addSeenController(const WsController& controller)
{
    const std::lock_guard lock(m_controllerLock);
    m_seenControllers.insert(controller.key(), controller);
}

void WsCorvinaEngine::updateAssignmentWithController(const WsController& controller)
{
    auto current = controller;
    if (const auto seen = seenControllerOfController(controller))
        current.setValue(seen->value());
    m_controllerActivity.addObject(current);
    updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

void WsCorvinaEngine::calculateThreadDeliverWithSetup(const std::shared_ptr<WsHardwareSetup>& setup)
{
    while (const auto controller = m_controllerActivity.dequeueObject()) {
        const auto driven = setup ? setup->effectivePluginElementIdentitiesForController(*controller) : KeySet();
        QVariantList identities;
        for (const auto& identity : driven)
            identities.append(identity.toVariant());
        m_workspaceCenter.post("WsWorkspaceThreadControllerChanged", this,
            {{"identities", identities}, {"controller", QVariant::fromValue(*controller)},
                {"engine", QVariant::fromValue(ObjectRef(self(this)))}});
    }
    // What was told at the last tick has been drawn since.
    if (m_workspaceShowsNewNode)
        postNotificationOnMainThread("WsWorkspaceThreadFinishedNodeChange");
    m_workspaceShowsNewNode = m_workspaceHearsOfNewNode.exchange(false);
    m_workspaceCenter.deliver();
}
