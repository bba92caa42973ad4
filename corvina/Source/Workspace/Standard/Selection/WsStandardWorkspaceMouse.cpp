// Which object a mouse event is for, and what a click does to the selection before the object gets it.
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

using Targets = std::vector<WsEvent::Target>;
using enum WsEventType;

bool isPress(WsEventType type) { return type == LeftMouseDown || type == RightMouseDown || type == OtherMouseDown; }

bool isRelease(WsEventType type) { return type == LeftMouseUp || type == RightMouseUp || type == OtherMouseUp; }

// A handle of any candidate wins over the body of another.
WsEvent::Target firstHit(const Targets& candidates, const WsMouseEvent& event)
{
    for (const auto hits :
        {&LiveClickEventHandlerProtocol::isPointInActionEvent, &LiveClickEventHandlerProtocol::isPointInEvent})
        for (const auto& candidate : candidates)
            if (candidate->acceptsFocus() && (*candidate.*hits)(event))
                return candidate;
    return nullptr;
}

}  // namespace

// In the order in which the mouse tries them. The caller has the view items locked.
Targets WsStandardWorkspace::_mouseCandidates(const WsMouseEvent& event) const
{
    const auto state = viewState();
    const auto& plates = m_pluginGroups->backgroundObjectsSet();
    if (state->isInEditState() && event.modifierFlags() & Qt::AltModifier)
        return {plates.begin(), plates.end()};

    auto controls = m_viewItems;
    std::ranges::stable_sort(controls, [](const auto& a, const auto& b) { return a->sortByRenderOrder(*b) < 0; });
    if (!state->isPerforming())
        std::ranges::stable_partition(controls, &WsPluginFactory::isSelectedPlugin);
    Targets candidates(controls.begin(), controls.end());
    if (state->isInLayoutState())
        candidates.insert(candidates.end(), plates.begin(), plates.end());
    // TODO(WsRTShelfItem): in layout mode also the shelves, sorted: first when `mouseHitPrefersShelves`, else last
    return candidates;
}

WsEvent::Target WsStandardWorkspace::targetObjectForEvent(const WsMouseEvent& event)
{
    const std::shared_lock reading(m_viewItemsRWLock);
    const bool searches = isPress(event.type()) || event.type() == ScrollWheel;
    const auto hit = searches ? firstHit(_mouseCandidates(event), event) : nullptr;
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    if (!searches)
        return m_dragging->lastTargetObject;
    m_dragging->lastTargetObject = event.type() == ScrollWheel ? nullptr : hit;
    return hit;
}

bool WsStandardWorkspace::mouseEvent(const std::shared_ptr<WsMouseEvent>& event)
{
    if (selectableObjectsHidden())
        return false;
    setAdjustLocationInEvent(*event);
    event->autoSetTargetObjectInStandardWorkspace(*this);
    if (isRelease(event->type())) {
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        m_dragging->lastTargetObject.reset();
    }

    const bool isLayout = viewState()->isInLayoutState();
    const bool isEdit = viewState()->isInEditState();
    const auto keys = event->modifierFlags() & ~Qt::KeypadModifier;
    const auto control = std::dynamic_pointer_cast<WsPluginFactory>(event->targetObject());
    const bool wasSelected = control && control->isSelectedPlugin();
    if (!event->targetObject() && (isLayout || isEdit)) {
        if (isEdit || !keys)
            removeAllKeyPluginElements();
        // TODO(mouseDragSelection): in layout mode begin it, and setInMouseDrag(true) on the workspace controller
        return true;
    }
    if (control && !wasSelected && (isEdit || (isLayout && !keys)))
        setKeyPluginElement(control);
    if (control && !wasSelected && isEdit) {  // the first click only selects
        m_dragging->inAction = true;
        return false;
    }

    if (event->type() == LeftMouseDown) {
        const bool wantsHandle = (keys & (Qt::AltModifier | Qt::ControlModifier)) == Qt::AltModifier;
        const auto hasHandle = [&](const Control& key) {
            return key->acceptsFocus() && key->isPointInActionEvent(*event);
        };
        m_dragging->inAction = wantsHandle && std::ranges::any_of(keyPluginElementsSet(), hasHandle);
        if (wantsHandle && !inAction())
            return false;
    }
    eventQueue().addEvent(event);
    return wasSelected || !isEdit;
}

bool WsStandardWorkspace::inAction() const { return m_dragging->inAction; }

void WsStandardWorkspace::setMousePrefersShelves(bool prefers) { m_dragging->mouseHitPrefersShelves = prefers; }

bool WsStandardWorkspace::invertPanelLocking() const { return m_dragging->invertPanelLocking; }

void WsStandardWorkspace::setInvertPanelLocking(bool inverts)
{
    if (m_dragging->invertPanelLocking.exchange(inverts) != inverts)
        setUpdateMatrix();
}
