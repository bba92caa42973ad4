// How screen controls and plates come onto the stage and leave it, and which controls stand on which plate.
#include <algorithm>
#include <shared_mutex>

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/model/undo/UndoManager.h"

// ---- Adding and removing ----

void WsStandardWorkspace::addViewItems(const Controls& controls)
{
    // An empty list returns before the end of the method, so it registers no undo step and
    // announces no change of the selection.
    if (controls.empty())
        return;
    for (const auto& control : controls) {
        // Plates are not kept in m_viewItems but by m_pluginGroups. For them only the attributes
        // are reloaded and the selection is extended.
        if (!control->isBackgroundObject()) {
            // The lock covers just the search and the insertion. It is released before
            // addScreenObject(), which for a keyboard reads the list again through viewObjects()
            // and informs the document. The control must be in the list by then to be counted.
            std::unique_lock lock(m_viewItemsRWLock);
            if (std::ranges::count(m_viewItems, control) == 0)
                m_viewItems.push_back(control);
            lock.unlock();
            m_workspaceManager->addScreenObject(*control);
        }
        control->reloadAttributeDictionary();
        _addKeyPluginElement(control);
    }
    registerModelUndo(&WsStandardWorkspace::removePluginModelItems, controls, tr("Add Screen Control"));
    selectionChanged();
}

// Plates and other controls take separate ways: controls are retired in the loop, plates by
// _removeGroups(), and each way registers its own undo step. A control that is not on the stage is
// passed over and does not get into the undo step.
void WsStandardWorkspace::removeViewItems(const Controls& controls)
{
    Controls plates;
    Controls removed;
    {
        // Held over the whole loop, so that no tick meets a control that has left the list but is
        // not yet retired, or the reverse. _removeGroups() takes the same locks again, which works
        // because both can be entered repeatedly by one thread.
        const EditingLock lock(*this);
        for (const auto& control : controls) {
            if (control->isBackgroundObject()) {
                plates.push_back(control);
            } else if (std::erase(m_viewItems, control) > 0) {
                m_pluginGroups->removePluginFromBackground(*control);
                retire(control);
                removed.push_back(control);
            }
        }
        _removeGroups(plates);
    }
    // This part runs after the locks are released, because removeScreenObject() goes on to the
    // document. It also counts the remaining lamps and keyboards, so the controls must have left
    // the list before.
    const auto setup = m_workspaceManager->hardwareSetup();
    for (const auto& control : removed) {
        m_workspaceManager->removeScreenObject(*control);
        const auto identity = control->identity();
        if (const auto assigned = setup->uncheckedControllerForPluginIdentity(identity))
            setup->removePluginIdentityForController(identity, *assigned);
        setup->removePluginIdentity(identity);
    }
    registerModelUndo(&WsStandardWorkspace::addPluginModelItems, removed, tr("Remove Screen Control"));
    if (!plates.empty())
        lockedRegroupBackgroundObjects();  // what stood on them may lie on others too
    // If nothing was found to remove, the selection is as before and nobody is told.
    if (!removed.empty() || !plates.empty())
        selectionChanged();
}

// Removes the plates only; the controls that stood on them stay in the list of view items. A
// control without a group is skipped.
void WsStandardWorkspace::_removeGroups(const Controls& controls)
{
    const EditingLock lock(*this);
    Controls plates;
    for (const auto& control : controls) {
        const auto group = m_pluginGroups->groupForPlugin(*control);
        if (!group)
            continue;
        m_pluginGroups->removePluginGroup(*group);
        // emplace_back() returns the new element, so the plate is kept for the undo step and
        // retired in one go.
        retire(plates.emplace_back(group->backgroundPlugin()));
        m_workspaceManager->hardwareSetup()->removePluginIdentity(plates.back()->identity());
    }
    registerModelUndo(&WsStandardWorkspace::addPluginModelItems, plates, tr("Ungroup"));
}

// Only its model lives on, for undo.
void WsStandardWorkspace::retire(const Control& control)
{
    _removeKeyPluginElement(control);
    {
        // The last target is a shared pointer, so without this reset it would keep the control
        // alive after its teardown.
        const std::lock_guard lock(m_dragging->keyElementMonitor);
        if (m_dragging->lastTargetObject == control)
            m_dragging->lastTargetObject.reset();
    }
    // The model archives the control first, while it is still intact. addPluginModelItems() later
    // makes a new control from that archive.
    control->pluginModel()->archiveAndRemovePlugin();
    control->teardown();
}

// Unlike addViewItems(), this does nothing outside layout mode.
void WsStandardWorkspace::addItems(const Controls& controls)
{
    if (viewState()->isInLayoutState())
        addViewItems(controls);
}

void WsStandardWorkspace::removeItems(const Controls& controls)
{
    if (viewState()->isInLayoutState())
        removeViewItems(controls);
}

// Removes shelves without controls, but only while the drop spots are drawn, and then the items
// that have no shelf or a negative coordinate or size. An item at (0, 0) of 4 by 2 blocks has the
// minimum 0 and stays; one at x = -1 goes.
void WsStandardWorkspace::cleanupPlugins()
{
    if (drawShelfDropSpots()) {
        const EditingLock lock(*this);
        for (const auto& shelf : m_shelfManager->shelves())
            if (!shelf->containsPlugins())
                m_shelfManager->removeShelf(shelf);
    }
    auto misplaced = selectableViewItems();
    std::erase_if(misplaced, [](const Control& control) {
        const auto rect = control->unitRect();
        return control->shelf() && std::min({rect.x(), rect.y(), rect.width(), rect.height()}) >= 0;
    });
    removeItems(misplaced);
}

// ---- Undo ----

// The undo step is removed when the document gets another stage.
void WsStandardWorkspace::registerUndo(std::function<void(WsStandardWorkspace&)> step, const QString& name)
{
    // The step holds the stage weakly, so that the undo stack does not keep it alive. If the stage
    // is gone or torn down, the step does nothing.
    undoManager()->registerUndoForTarget(this, [stage = std::weak_ptr(self(this)), step = std::move(step)] {
        const auto workspace = stage.lock();
        if (!workspace || workspace->m_didTeardown)
            return;
        if (auto* controller = workspace->workspaceManager().standardWorkspaceController())
            controller->setToLayoutMode();
        step(*workspace);
    });
    undoManager()->setActionName(name);
}

// Keeps models instead of controls, because a removed control is torn down and undo makes another
// one from its model. The steps register their own reverse: deleting registers
// addPluginModelItems(), and when undo runs that, addViewItems() registers
// removePluginModelItems() for redo.
void WsStandardWorkspace::registerModelUndo(
    void (WsStandardWorkspace::*step)(const Models&), const Controls& controls, const QString& name)
{
    Models models;
    for (const auto& control : controls)
        models.push_back(control->pluginModel());
    if (!models.empty())
        registerUndo([step, models](WsStandardWorkspace& workspace) { (workspace.*step)(models); }, name);
}

void WsStandardWorkspace::newlyCreatedUndoForSelection()
{
    registerModelUndo(&WsStandardWorkspace::removePluginModelItems, keyPluginElementsSet(), tr("Add Screen Control"));
}

// The new controls are selected quietly within the block. Only after it, when notifications are on
// again and the locks are released, does addViewItems() announce the selection, register the
// reverse step and enter the controls in the setup.
void WsStandardWorkspace::addPluginModelItems(const Models& models)
{
    Controls controls;
    {
        const MultiPluginElementOp quiet(*this);
        const EditingLock lock(*this);
        for (const auto& model : models)
            if (auto control = model->unarchivePluginIntoShelfInStandardWorkspace(*this))
                controls.push_back(std::move(control));
        if (!controls.empty())
            selectForUndo(controls.front());  // deselects what this step of undo has not brought back
    }
    addViewItems(controls);
    // The controls come back without regard to plates, so the plates are assigned again by
    // position.
    lockedRegroupBackgroundObjects();
}

void WsStandardWorkspace::removePluginModelItems(const Models& models)
{
    Controls controls;
    // A model whose control no longer exists is skipped.
    for (const auto& model : models)
        if (model->plugin())
            controls.push_back(self(model->plugin()));
    removeViewItems(controls);
}

// Redo selects what it adds.
void WsStandardWorkspace::selectModelItemsAgain(const Models& models)
{
    Controls controls;
    for (const auto& model : models)
        if (model->plugin())
            controls.push_back(self(model->plugin()));
    // The step registers itself again, so that it passes back and forth between undo and redo.
    registerModelUndo(&WsStandardWorkspace::selectModelItemsAgain, controls, tr("Add Screen Control"));
    if (undoManager()->isUndoing())
        for (const auto& control : controls)
            selectForUndo(control);
}

// ---- Plates ----

void WsStandardWorkspace::regroupBackgroundObjects()
{
    postToMainThread([](WsStandardWorkspace& workspace) { workspace.lockedRegroupBackgroundObjects(); });
}

// Assigns controls to plates by position. A control belongs to a plate that is on the same shelf
// and encloses it entirely; partial overlap does not count.
void WsStandardWorkspace::lockedRegroupBackgroundObjects()
{
    const std::unique_lock lock(m_viewItemsRWLock);
    const auto plates = m_pluginGroups->backgroundObjectsSet();
    bool hasChanged = false;
    for (const auto& control : m_viewItems) {
        const auto carries = [&](const Control& plate) {
            return plate->shelf() == control->shelf() && encloses(plate->unitRect(), control->unitRect());
        };
        const auto own = m_pluginGroups->backgroundObjectForPlugin(*control);
        // A control stays with its plate as long as it lies on it, even if a newer plate covers it
        // too. It also stays while the two are on different shelves.
        if (own && (carries(own) || own->shelf() != control->shelf()))
            continue;
        // The newest plate first, so that a copied group that overlaps its original gets the copied controls.
        if (const auto plate = std::find_if(plates.rbegin(), plates.rend(), carries); plate != plates.rend())
            m_pluginGroups->addPluginToBackground(control, **plate);
        else if (own)
            m_pluginGroups->removePluginFromBackground(*control);
        else
            continue;
        hasChanged = true;
    }
    // The inspectors are reloaded once for the whole pass, and not at all if no control has
    // changed its plate.
    if (hasChanged)
        postToMainThread([](const WsStandardWorkspace& workspace) {
            for (const auto& plate : workspace.backgroundObjects())
                if (const auto inspector = plate->controller())
                    inspector->reloadValues();  // it offers grouping while there is something to group
        });
}

WsStandardWorkspace::Control WsStandardWorkspace::backgroundObjectForPlugin(const WsPluginFactory& control) const
{
    return m_pluginGroups ? m_pluginGroups->backgroundObjectForPlugin(control) : nullptr;
}

// ---- Copies ----

WsStandardWorkspace::Controls WsStandardWorkspace::viewObjects() const
{
    // Returns a copy, so that callers can go through it without the lock while the list changes,
    // as when loadData() hands it to removeViewItems().
    const std::shared_lock lock(m_viewItemsRWLock);
    return m_viewItems;
}

WsStandardWorkspace::Controls WsStandardWorkspace::backgroundObjects() const
{
    return m_pluginGroups->backgroundObjectsSet();
}

WsStandardWorkspace::Controls WsStandardWorkspace::selectableViewItems() const
{
    auto items = viewObjects();
    std::ranges::copy(backgroundObjects(), std::back_inserter(items));
    return items;
}

std::vector<std::shared_ptr<WsViewItem>> WsStandardWorkspace::viewItems() const
{
    std::vector<std::shared_ptr<WsViewItem>> items;
    std::ranges::copy(selectableViewItems(), std::back_inserter(items));
    // Shelves take part only while their drop spots are drawn.
    if (drawShelfDropSpots())
        std::ranges::copy(m_shelfManager->shelves(), std::back_inserter(items));
    return items;
}

WsStandardWorkspace::Controls WsStandardWorkspace::viewObjectsInReadingOrder() const
{
    auto controls = viewObjects();
    // Stable, so that controls that compare as equal keep their order in the list.
    std::ranges::stable_sort(controls, [](const auto& a, const auto& b) { return a->sortByRenderLocation(*b) < 0; });
    return controls;
}

QList<WsTypeAndPosition> WsStandardWorkspace::objectsTypesAndPositions() const
{
    QList<WsTypeAndPosition> all;
    // The position is the corner at y plus height: a control at (2, 3) of 4 by 2 blocks is listed
    // at (2, 5).
    for (const auto& control : viewObjectsInReadingOrder())
        all.append({control->unitRect().bottomLeft(), control->extendedObjectType()});
    return all;
}
