#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

#include <algorithm>
#include <chrono>
#include <shared_mutex>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/Log.h"
#include "platform/model/UserSettings.h"

namespace {

std::chrono::nanoseconds timeOfTick()
{
    constexpr int usualFrameRate = 30;
    const int frameRate = UserSettings::standard().intForKey("TargetFrameRate");
    return std::chrono::nanoseconds(std::chrono::seconds(1)) / (frameRate > 0 ? frameRate : usualFrameRate);
}

}  // namespace

WsStandardWorkspace::WsStandardWorkspace() = default;

WsStandardWorkspace::WsStandardWorkspace(WsWorkspaceManager& manager)
    : m_workspaceManager(&manager), m_pluginGroups(make<WsPluginGroups>())
{
    viewState()->setViewSize(WsViewState::defaultViewSize());
    m_shelfManager = make<WsShelfManager>(*this);
}

void WsStandardWorkspace::teardown()
{
    stopDrawing();
    const auto controls = std::exchange(m_viewItems, {});
    for (const auto& control : controls)
        control->teardown();
}

void WsStandardWorkspace::didBecomeCurrent()
{
    for (const auto& control : m_viewItems)
        control->didEnterWorkspace();
}

void WsStandardWorkspace::startDrawing()
{
    if (m_endThreadedCalculate || m_calculateThread.joinable())
        return;
    const auto engine = m_workspaceManager->corvinaEngine();
    m_calculateThread = std::thread([this, engine] { threadedCalculate(*engine); });
}

void WsStandardWorkspace::stopDrawing()
{
    {
        const std::lock_guard lock(m_endLock);
        m_endThreadedCalculate = true;
    }
    m_end.notify_all();
    if (m_calculateThread.joinable())
        m_calculateThread.join();
}

void WsStandardWorkspace::threadedCalculate(WsCorvinaEngine& engine)
{
    const auto period = timeOfTick();
    auto nextTick = std::chrono::steady_clock::now();
    {
        const std::shared_lock reading(m_viewItemsRWLock);
        engine.workspaceCenter().bindToCurrentThread();
    }
    std::unique_lock lock(m_endLock);
    while (!m_end.wait_until(lock, nextTick, [this] { return m_endThreadedCalculate; })) {
        lock.unlock();
        {
            const std::shared_lock reading(m_viewItemsRWLock);
            engine.calculateThreadDeliverWithSetup(m_workspaceManager->hardwareSetup());
        }
        nextTick = std::max(nextTick + period, std::chrono::steady_clock::now());  // ticks that were missed stay out
        lock.lock();
    }
    engine.workspaceCenter().unbind();
}

QSizeF WsStandardWorkspace::unitSize() const
{
    return viewState()->scaledSizeForSize(viewState()->viewSize());
}

void WsStandardWorkspace::addViewItems(const Controls& controls)
{
    if (controls.empty())
        return;
    {
        const std::unique_lock lock(m_viewItemsRWLock);
        m_viewItems.insert(m_viewItems.end(), controls.begin(), controls.end());
    }
    for (const auto& control : controls)
        m_workspaceManager->addScreenObject(*control);
    m_workspaceManager->document()->setDirty(true);
}

void WsStandardWorkspace::removeViewItems(const Controls& controls)
{
    const auto setup = m_workspaceManager->hardwareSetup();
    for (const auto& control : controls) {
        {
            const std::unique_lock lock(m_viewItemsRWLock);
            if (std::erase(m_viewItems, control) == 0)
                continue;
        }
        m_workspaceManager->removeScreenObject(*control);
        const auto identity = control->identity();
        if (const auto assigned = setup->uncheckedControllerForPluginIdentity(identity))
            setup->removePluginIdentityForController(identity, *assigned);
        setup->removePluginIdentity(identity);
        control->teardown();
        control->pluginModel()->setPlugin(nullptr);
        m_workspaceManager->document()->setDirty(true);
    }
}

WsStandardWorkspace::Controls WsStandardWorkspace::viewObjects() const
{
    const std::shared_lock lock(m_viewItemsRWLock);
    return m_viewItems;
}

QList<WsTypeAndPosition> WsStandardWorkspace::objectsTypesAndPositions() const
{
    auto controls = viewObjects();
    std::ranges::stable_sort(controls, [](const auto& a, const auto& b) { return a->sortByRenderLocation(*b) < 0; });
    QList<WsTypeAndPosition> all;
    for (const auto& control : controls)
        all.append({control->unitRect().bottomLeft(), control->extendedObjectType()});
    return all;
}

void WsStandardWorkspace::encodeWithCoder(Coder& coder) const
{
    const KeySet controls(m_viewItems.begin(), m_viewItems.end());
    coder.encodeObjectForKey(m_shelfManager, "ShelfManager");
    coder.encodeObjectForKey(QVariant::fromValue(controls), "PluginObjects");
    coder.encodeObjectForKey(m_pluginGroups, "pluginGroups");
}

std::shared_ptr<Object> WsStandardWorkspace::initWithCoder(Coder& coder)
{
    auto* delegate = dynamic_cast<WsOpenGLStateDelegate*>(coder.delegate());
    if (!delegate || delegate->standardWorkspace())
        throw ArchiveError(QStringLiteral("The archive is damaged: it holds a stage where none can be."));
    delegate->setStandardWorkspace(this);
    m_workspaceManager = &delegate->workspaceManager();
    m_shelfManager = coder.decodeObjectForKey<WsShelfManager>("ShelfManager");
    if (!m_shelfManager)
        throw ArchiveError(QStringLiteral("The archive is damaged: the stage has no shelves."));
    for (const auto& object : coder.decodeObjectForKey("PluginObjects").value<KeySet>())
        if (auto control = object.identity<WsPluginFactory>(); control && !control->isBackgroundObject())
            m_viewItems.push_back(std::move(control));
    m_pluginGroups = coder.decodeObjectForKey<WsPluginGroups>("pluginGroups");
    if (!m_pluginGroups)
        m_pluginGroups = make<WsPluginGroups>();
    return self(this);
}
