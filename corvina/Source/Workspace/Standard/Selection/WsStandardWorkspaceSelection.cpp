// Which screen controls are selected: the key elements.
#include <algorithm>

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/model/RunOnMainThread.h"

WsStandardWorkspace::Controls WsStandardWorkspace::keyPluginElementsSet() const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return m_dragging->keyPluginElements;
}

WsStandardWorkspace::Control WsStandardWorkspace::activePluginElement() const
{
    const auto selected = keyPluginElementsSet();
    return selected.empty() ? nullptr : selected.front();  // TODO(draggingPlugin): that one, when it is selected
}

WsStandardWorkspace::Controls WsStandardWorkspace::selectableViewItems() const
{
    const std::shared_lock lock(m_viewItemsRWLock);
    auto items = m_viewItems;
    std::ranges::copy(m_pluginGroups->backgroundObjectsSet(), std::back_inserter(items));
    return items;
}

// ---- Changes ----

void WsStandardWorkspace::replaceKeyPluginElements(const Controls& controls)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    for (const auto& old : std::exchange(m_dragging->keyPluginElements, controls))
        old->setSelected(std::ranges::count(controls, old) > 0);
    for (const auto& control : controls)
        control->setSelected(true);
}

void WsStandardWorkspace::setKeyPluginElement(const Control& control)
{
    if (!control)
        return removeAllKeyPluginElements();
    // TODO(WsLearnController): setLearnModeEnabledInPlugin(learnModeEnabled(), control)
    if (viewState()->isInEditState() && keyPluginElementsSet() == Controls {control})
        return;
    replaceKeyPluginElements({control});
    selectionChanged();
}

void WsStandardWorkspace::smartAddRemoveKeyPluginElement(const Control& control)
{
    if (viewState()->isInLayoutState()) {
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        auto selected = keyPluginElementsSet();
        if (std::erase(selected, control) == 0)
            selected.push_back(control);
        replaceKeyPluginElements(selected);
    }
    selectionChanged();
}

void WsStandardWorkspace::removeAllKeyPluginElements()
{
    // TODO(WsLearnController): setLearnModeEnabledInPlugin(false, nullptr)
    {
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        replaceKeyPluginElements({});
        m_dragging->lastTargetObject.reset();
    }
    selectionChanged();
}

void WsStandardWorkspace::setSelectionToNextObject(bool forwards)
{
    // The panel, then the shelves from the top.
    const auto rank = [](const Control& control) {
        const auto shelf = control->shelf();
        return std::pair(!shelf->isBackgroundShelf(), -shelf->row());
    };
    auto order = selectableViewItems();
    std::ranges::stable_sort(order, [&](const Control& a, const Control& b) {
        return rank(a) == rank(b) ? a->sortByRenderLocation(*b) < 0 : rank(a) < rank(b);
    });
    if (order.empty())
        return removeAllKeyPluginElements();
    if (!forwards)
        std::ranges::reverse(order);
    const auto current = size_t(std::ranges::find(order, activePluginElement()) - order.begin());
    setKeyPluginElement(order[current + 1 < order.size() ? current + 1 : 0]);
}

void WsStandardWorkspace::selectProperElementsAfterModeSwitch() { setKeyPluginElement(activePluginElement()); }

void WsStandardWorkspace::selectionChanged()
{
    const auto announce = [stage = weak_from_this()] {
        const auto workspace = std::static_pointer_cast<WsStandardWorkspace>(stage.lock());
        if (!workspace || workspace->m_didTeardown)
            return;
        if (auto* controller = workspace->workspaceManager().standardWorkspaceController())
            controller->postSelectionChangedNotification();
    };
    runOnMainThread(announce);
    setNeedsCalculate();  // TODO(updateAllTrackingRects): set `updateTrackingRects`
}

// ---- By identity ----

WsStandardWorkspace::Control WsStandardWorkspace::pluginForIdentity(const Key& identity) const
{
    const auto items = selectableViewItems();
    const auto found = std::ranges::find(items, identity, &WsPluginFactory::identity);
    return found == items.end() ? nullptr : *found;
}

QVariantMap WsStandardWorkspace::activeObjectType() const
{
    const auto control = activePluginElement();
    return control ? control->extendedObjectType() : QVariantMap();
}

Key WsStandardWorkspace::activePluginIdentity() const
{
    const auto control = activePluginElement();
    return control ? control->identity() : Key();
}

QList<QVariantMap> WsStandardWorkspace::keyPluginElementsObjectTypes() const
{
    const std::shared_lock lock(m_viewItemsRWLock);
    QList<QVariantMap> types;
    for (const auto& control : keyPluginElementsSet())
        types.append(control->extendedObjectType());
    return types;
}

void WsStandardWorkspace::setActivePluginIdentity(const Key& identity)
{
    if (const auto control = pluginForIdentity(identity))
        setKeyPluginElement(control);
}

void WsStandardWorkspace::setNameForKeyboardIdentity(const QString& name, const Key& identity)
{
    if (const auto keyboard = std::dynamic_pointer_cast<WsPMIDIChannel>(pluginForIdentity(identity)))
        keyboard->setName(name);
}

void WsStandardWorkspace::setSensitivityForKeyboardIdentity(int sensitivity, const Key& identity)
{
    if (const auto keyboard = std::dynamic_pointer_cast<WsPMIDIChannel>(pluginForIdentity(identity)))
        keyboard->setKeyboardSensitivity(sensitivity);
}

void WsStandardWorkspace::activePluginPostPluginParameterLearnedNotification(const ParameterLearned& details) const
{
    NotificationCenter::defaultCenter().post(
        parameterLearnedNotification, activePluginIdentity().identity<WsPluginIdentity>(), details);
}
