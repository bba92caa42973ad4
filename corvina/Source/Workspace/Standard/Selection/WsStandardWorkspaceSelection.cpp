// Which screen controls are selected: the key elements.
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/model/undo/UndoManager.h"

// Returns a copy made under the lock. Callers can walk it while the selection changes, and its
// shared pointers keep the controls alive meanwhile.
WsStandardWorkspace::Controls WsStandardWorkspace::keyPluginElementsSet() const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return m_dragging->keyPluginElements;
}

// Callers such as _selectPlugin and activePluginElement already hold keyElementMonitor when they
// come here, so that mutex has to be recursive.
bool WsStandardWorkspace::isKeyPluginElement(const Control& control) const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return std::ranges::count(m_dragging->keyPluginElements, control) > 0;
}

size_t WsStandardWorkspace::selectedKeyPluginElementsCount() const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    return m_dragging->keyPluginElements.size();
}

// Controls without a controller are left out, so the result can be shorter than the selection and
// its indexes need not match.
std::vector<std::shared_ptr<WsPluginController>> WsStandardWorkspace::keyPluginElementsControllers() const
{
    std::vector<std::shared_ptr<WsPluginController>> controllers;
    for (const auto& control : keyPluginElementsSet())
        if (auto controller = control->controller())
            controllers.push_back(std::move(controller));
    return controllers;
}

// The dragged control wins as long as it is still selected; otherwise the one selected first
// counts. Null means that nothing is selected.
WsStandardWorkspace::Control WsStandardWorkspace::activePluginElement() const
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    if (isKeyPluginElement(m_dragging->draggingPlugin))
        return m_dragging->draggingPlugin;
    return m_dragging->keyPluginElements.empty() ? nullptr : m_dragging->keyPluginElements.front();
}

// Any selected control passes this test, not just the one that activePluginElement returns, but
// none does while the selection outline is hidden.
bool WsStandardWorkspace::isActivePluginElement(const Control& control) const
{
    return showOutlineSelection() && isKeyPluginElement(control);
}

QMenu* WsStandardWorkspace::keyPluginElementMenuForEvent(const WsMouseEvent& event) const
{
    // One copy serves both the size check and the access to the front, so a change on another
    // thread cannot empty the list between them.
    const auto selected = keyPluginElementsSet();
    return viewState()->isInLayoutState() && selected.size() == 1 ? selected.front()->menuForMouseEvent(event) : nullptr;
}

// ---- Changes that are not announced ----

void WsStandardWorkspace::_selectPlugin(const Control& control)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    // Lookup and insertion share one lock, which keeps each control in the list at most once and
    // in the order of selection. The mode is not checked, and the control must not be null.
    if (!isKeyPluginElement(control))
        m_dragging->keyPluginElements.push_back(control);
    control->setSelected(true);
}

// Unlike _selectPlugin this accepts null and does nothing outside layout mode, where several
// selected controls are not allowed.
void WsStandardWorkspace::_addKeyPluginElement(const Control& control)
{
    if (control && viewState()->isInLayoutState())
        _selectPlugin(control);
}

void WsStandardWorkspace::_removeKeyPluginElement(const Control& control)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    // The flag is cleared only on a control that really was in the list, so a call with an
    // unselected or null control has no effect.
    if (std::erase(m_dragging->keyPluginElements, control) > 0)
        control->setSelected(false);
}

void WsStandardWorkspace::_removeAllKeyPluginElements()
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    // The exchange empties the list before the first flag is cleared, so code that asks for the
    // selection during the loop already finds it empty.
    for (const auto& control : std::exchange(m_dragging->keyPluginElements, {}))
        control->setSelected(false);
    // A shelf stays the target: it needs the release, which ends the undo group of its move.
    if (auto& target = m_dragging->lastTargetObject; target && target->isPluginObject())
        target.reset();
}

// Selects the controls that are either in `controls` or were selected when the rubber band began, but not both. Returns
// true if the selection has changed.
bool WsStandardWorkspace::_smartSelectUnselectSet(const Controls& controls)
{
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    const auto before = keyPluginElementsSet();
    // The work starts from the selection at the beginning of the drag, not from the present one,
    // so a control that the band leaves again gets its earlier state back. With A and B selected
    // at the start and a band over B and C, B is erased, C is appended, and A and C remain.
    auto wanted = m_dragging->dragKeyPluginElements;
    // The list was saved when the drag began, so it may still hold controls that have been torn
    // down since.
    std::erase_if(wanted, [](const Control& control) { return control->isTornDown(); });
    for (const auto& control : controls)
        if (std::erase(wanted, control) == 0)
            wanted.push_back(control);
    // Only the differences are applied: controls that stay selected keep their flag and their
    // position in the list.
    for (const auto& control : before)
        if (std::ranges::count(wanted, control) == 0)
            _removeKeyPluginElement(control);
    for (const auto& control : wanted)
        _addKeyPluginElement(control);
    // The real list is compared, not the wanted one, because _addKeyPluginElement refuses
    // additions outside layout mode.
    return m_dragging->keyPluginElements != before;
}

// ---- Changes ----

void WsStandardWorkspace::setKeyPluginElement(const Control& control)
{
    // Null is a valid argument and means that nothing is to be selected.
    if (!control)
        return removeAllKeyPluginElements();
    {
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        // Learning is handed to the control before the early return below, so picking the control
        // that is already selected still makes it the one that learns.
        setLearnModeEnabledInPlugin(learnModeEnabled(), control);
        const auto before = keyPluginElementsSet();
        // In edit state, selecting the sole selected control again is not announced. In other
        // states the announcement goes out even if nothing has changed.
        if (viewState()->isInEditState() && before == Controls {control})
            return;
        for (const auto& other : before)
            if (other != control)
                _removeKeyPluginElement(other);
        _selectPlugin(control);
    }
    selectionChanged();
}

void WsStandardWorkspace::selectForUndo(const Control& control)
{
    const auto state = undoManager()->state();
    // The first call after the undo manager's state has changed starts a new selection, and later
    // calls in the same state add to it. If three controls report in one state in layout mode, the
    // first replaces the selection and the other two join it.
    const bool isFirst = std::exchange(m_stateOfLastUndo, state) != state;
    // Only layout mode allows several selected controls.
    const bool isAlone = isFirst || !viewState()->isInLayoutState();
    const auto before = keyPluginElementsSet();
    if (isAlone ? before == Controls {control} : std::ranges::count(before, control) > 0)
        setLearnModeEnabledInPlugin(learnModeEnabled(), control);  // no new inspector, as the user may be typing there
    else
        isAlone ? setKeyPluginElement(control) : addKeyPluginElement(control);
}

void WsStandardWorkspace::addKeyPluginElement(const Control& control)
{
    // This comes before the checks, so learning ends even if the control is null or the mode
    // forbids adding it.
    setLearnModeEnabledInPlugin(false, control);
    if (!control || !viewState()->isInLayoutState())
        return;
    _selectPlugin(control);
    selectionChanged();
}

void WsStandardWorkspace::removeKeyPluginElement(const Control& control)
{
    if (!control)
        return;
    _removeKeyPluginElement(control);
    selectionChanged();
}

void WsStandardWorkspace::smartAddRemoveKeyPluginElement(const Control& control)
{
    if (viewState()->isInLayoutState()) {
        // The lock spans test and change, so the toggle acts on the state it has seen. While the
        // outline is hidden the test fails, and a selected control stays selected instead of being
        // removed.
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        if (isActivePluginElement(control))
            _removeKeyPluginElement(control);
        else
            _addKeyPluginElement(control);
    }
    selectionChanged();
}

void WsStandardWorkspace::selectAllPluginElements()
{
    if (!viewState()->isInLayoutState())
        return;
    // The quiet method is used for each control, so the whole selection leads to one announcement.
    for (const auto& control : selectableViewItems())
        _selectPlugin(control);
    selectionChanged();
}

void WsStandardWorkspace::removeAllKeyPluginElements()
{
    setLearnModeEnabledInPlugin(false, nullptr);
    _removeAllKeyPluginElements();
    selectionChanged();
}

void WsStandardWorkspace::deletePluginElements(const Controls& controls)
{
    setLearnModeEnabledInPlugin(false, nullptr);
    {
        // The inner block ends the life of this object before selectionChanged is called, since
        // that method returns at once while multiPluginElementOps is above zero.
        const MultiPluginElementOp quiet(*this);
        // The selection is emptied before the controls are removed, so it never lists a control
        // that has left the stage.
        _removeAllKeyPluginElements();
        removeItems(controls);
        cleanupPlugins();
    }
    selectionChanged();
}

void WsStandardWorkspace::dragSelectPluginElements(const QRectF& band)
{
    // In edit state a band can start a selection but not alter an existing one.
    if (viewState()->isInEditState() && areKeyPluginElementsSelected())
        return;
    auto touched = selectableViewItems();
    std::erase_if(
        touched, [&](const Control& control) { return !control->acceptsFocus() || !control->isRectInBounds(band); });
    // A band that grows without changing the selection causes no announcement.
    if (_smartSelectUnselectSet(touched))
        selectionChanged();
}

// This is a query with a side effect: it tells whether some control does not fit into the size,
// and it changes the selection to point such controls out. If all fit, the selection is left
// alone.
bool WsStandardWorkspace::itemExistsSelectOutsideOfTargetSize(const QSizeF& size)
{
    auto outside = selectableViewItems();
    std::erase_if(outside, [&](const Control& control) { return control->objectInSize(size); });
    if (!outside.empty() && _smartSelectUnselectSet(outside))
        selectionChanged();
    return !outside.empty();
}

void WsStandardWorkspace::setSelectionToNextObject(bool forwards)
{
    const auto shelves = m_shelfManager->orderedShelves();
    // The rank is the position of the control's shelf in the ordered list. A shelf that is not in
    // the list gets the end position, so its controls come last.
    const auto rank = [&](const Control& control) { return std::ranges::find(shelves, control->shelf()); };
    auto order = viewState()->isInLayoutState() ? selectableViewItems() : viewObjects();
    std::ranges::stable_sort(order, [&](const Control& a, const Control& b) {
        // Shelves decide first and the location only within a shelf. The stable sort leaves
        // controls that compare as equal in their former order, so repeated calls go round in the
        // same way.
        return rank(a) == rank(b) ? a->sortByRenderLocation(*b) < 0 : rank(a) < rank(b);
    });
    if (order.empty())
        return removeAllKeyPluginElements();
    if (!forwards)
        std::ranges::reverse(order);
    // If no control is active, or the active one is not in the list, this is the size of the list.
    // With four controls, both 3 (the last) and 4 (not found) fail the test below and lead to
    // index 0. Going backwards works alike on the reversed list.
    const auto current = size_t(std::ranges::find(order, activePluginElement()) - order.begin());
    setKeyPluginElement(order[current + 1 < order.size() ? current + 1 : 0]);
}

void WsStandardWorkspace::selectProperElementsAfterModeSwitch()
{
    setLearnModeEnabledInPlugin(false, nullptr);
    // A selection of several controls shrinks to the active one, as the new mode may allow only
    // one. Without an active control the call clears the selection.
    setKeyPluginElement(activePluginElement());
    if (showsFPSMeter())
        m_threads->fpsMeter.resetPeak();
}

void WsStandardWorkspace::selectionChanged()
{
    if (m_dragging->multiPluginElementOps > 0)
        return;
    // The weak pointer keeps a waiting announcement from prolonging the life of the stage. The
    // stage may also still exist but be torn down by then, which is why both are checked when the
    // call runs.
    const auto announce = [stage = weak_from_this()] {
        const auto workspace = std::static_pointer_cast<WsStandardWorkspace>(stage.lock());
        if (!workspace || workspace->m_didTeardown)
            return;
        if (auto* controller = workspace->workspaceManager().standardWorkspaceController())
            controller->postSelectionChangedNotification();
    };
    runOnMainThread(announce);
    m_threads->updateTrackingRects = true;
    setNeedsCalculate();
}

// ---- Learning ----

void WsStandardWorkspace::learnModeStateUpdated(bool isEnabled)
{
    m_learnModeEnabled = isEnabled;
    enqueueRenderCommand(RIS_CONTENTSCHANGED);
}

// Outside learn mode this does nothing. Otherwise it records which control learns, or none if
// isEnabled is false.
void WsStandardWorkspace::setLearnModeEnabledInPlugin(bool isEnabled, const Control& control)
{
    const auto& manager = workspaceManager().document()->controllerEventManager();
    if (!manager || !manager->isLearnMode())
        return;
    const std::lock_guard lock(m_dragging->keyElementMonitor);
    // The queue is cleared only if the control that learned before still exists, so its waiting
    // events do not reach the next one. The weak pointer is expired if no control was learning.
    if (!m_dragging->lastLearningPlugin.expired() && learnModeEnabled())
        manager->clearLearnQueue();
    m_dragging->lastLearningPlugin = isEnabled ? control : nullptr;
}

// ---- By identity ----

WsStandardWorkspace::Control WsStandardWorkspace::pluginForIdentity(const Key& identity) const
{
    // Only selectable controls are searched; an identity that belongs to none of them yields null.
    const auto items = selectableViewItems();
    const auto found = std::ranges::find(items, identity, &WsPluginFactory::identity);
    return found == items.end() ? nullptr : *found;
}

QVariantMap WsStandardWorkspace::activeObjectType() const
{
    const auto control = activePluginElement();
    return control ? control->extendedObjectType() : QVariantMap();
}

// Without a selection the result is a default Key, which callers have to expect.
Key WsStandardWorkspace::activePluginIdentity() const
{
    const auto control = activePluginElement();
    return control ? control->identity() : Key();
}

QList<QVariantMap> WsStandardWorkspace::keyPluginElementsObjectTypes() const
{
    // The view lock comes before the selection lock, which keyPluginElementsSet takes inside the
    // loop.
    const std::shared_lock lock(m_viewItemsRWLock);
    QList<QVariantMap> types;
    for (const auto& control : keyPluginElementsSet())
        types.append(control->extendedObjectType());
    return types;
}

void WsStandardWorkspace::setActivePluginIdentity(const Key& identity)
{
    // An unknown identity leaves the selection as it is instead of clearing it.
    if (const auto control = pluginForIdentity(identity))
        setKeyPluginElement(control);
}

void WsStandardWorkspace::setNameForKeyboardIdentity(const QString& name, const Key& identity)
{
    // The cast gives null both for an unknown identity and for a control of another type, so
    // either case is ignored.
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
