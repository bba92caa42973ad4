// The inspectors of the selected screen controls, and the tabs of their mappings.
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsFocusController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsMultipleSelectionLayoutController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerModel.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"

namespace {

// Passes null through, so that an inspector without one of its views gets no tab for it:
// inspectors() skips null views.
std::shared_ptr<QWidget> contentOf(std::unique_ptr<QWidget> view)
{
    return view ? scrolledTabContent(std::move(view)) : nullptr;
}

}  // namespace

// ---- The inspector ----

void WsStandardWorkspaceController::setKeyPluginObjectTypes(const QList<QVariantMap>& types)
{
    // The list keeps one entry for each type, in the order of the selection. An entry can be null,
    // which the cast below and loadInspector() both allow for.
    QList<std::shared_ptr<WsPluginController>> controllers;
    for (const auto& type : types)
        controllers.append(objectIn<WsPluginController>(type[WsPluginObjectControllerKey]));
    // Learn mode goes on only while exactly one controller is selected and it is a
    // WsLearnableObject. This comes before the early return, so it also holds when the same
    // selection is set again.
    if (controllers.size() != 1 || !dynamic_cast<const WsLearnableObject*>(controllers.first().get()))
        m_mainWindowController.learnController().setLearnModeEnabled(false);
    // The same controllers in the same order and mode keep their inspector, with its views and
    // observations.
    if (controllers == m_lastSelectedControllers && windowMode() == m_lastWindowMode)
        return;
    // This must come before the two assignments, because it also empties
    // m_lastSelectedControllers, from which loadInspector() takes the controller.
    dropInspector();
    m_lastWindowMode = windowMode();
    m_lastSelectedControllers = controllers;
    // While performing there is no inspector, but the selection and the mode are remembered all
    // the same. Leaving that mode then counts as a change and loads the inspector.
    if (!isPerforming(windowMode()))
        loadInspector(types);
}

void WsStandardWorkspaceController::loadInspector(const QList<QVariantMap>& types)
{
    // dropInspector() has emptied these views, so one that is not assigned below stays null and
    // gets no tab.
    auto& views = m_currentInspectorViews;
    if (types.size() > 1) {
        // In the other modes, or if the layout controller has no view, the message takes its
        // place. With several controls m_pluginElementController stays null, so there are no
        // mapping tabs and nothing is observed.
        if (windowMode() == WsWindowMode::Layout) {
            m_multipleSelectionController = make<WsMultipleSelectionLayoutController>(*document(), types);
            views.attributes = contentOf(m_multipleSelectionController->newView());
        }
        if (!views.attributes)
            views.attributes = messageTabContent(tr("Multiple Screen Controls Selected"));
        return;
    }
    // value(0) is null for an empty list, so an empty selection and a null controller end in the
    // same way.
    const auto controller = m_lastSelectedControllers.value(0);
    if (!controller)
        return;
    // Set before observeInspector(), which reads the controller from this member, as
    // mappingController() does.
    m_pluginElementController = controller;
    if (windowMode() == WsWindowMode::Layout) {
        views.attributes = contentOf(controller->layoutInspectorView());
    } else if (document()->patchlistHasMultipleSelection()) {
        // Only the message is shown, but the controller stays set and is observed. As
        // views.mapping is null, inspectors() adds no mapping tabs.
        views.attributes = messageTabContent(tr("Multiple Patches Selected"));
    } else {
        auto made = controller->editInspectorViews();
        // Each of the three can be null. There is one mapping view for all mappings:
        // newMappingTab() puts the same widget into each of their tabs.
        views = {contentOf(std::move(made.attributes)), contentOf(std::move(made.mappingTable)),
            contentOf(std::move(made.mapping))};
    }
    // A mapping table alone does not count as an inspector. This is only logged, and the
    // controller is observed in any case.
    if (!views.attributes && !views.mapping)
        logText("Couldn't load inspector");
    observeInspector();
}

void WsStandardWorkspaceController::observeInspector()
{
    // The handler keeps its own copy of this pointer, so it goes on serving the controller it was
    // made for until dropInspector() clears the observations.
    const auto inspector = m_pluginElementController;
    if (windowMode() == WsWindowMode::Layout) {
        m_inspectorObservations.push_back(
            NotificationCenter::defaultCenter().addObserver(WsControllerEventManager::controllerLearnedNotification,
                document()->controllerEventManager(), [this, inspector](const auto& learned) {
                    if (!learnModeEnabled())  // the last notification can arrive late
                        return;
                    m_mainWindowController.learnController().learn(
                        [&] { inspector->handleLearnedEventNotification(learned.controller); }, learned.controller);
                }));
    }
    if (mappingController())
        observeMappings();
}

void WsStandardWorkspaceController::observeMappings()
{
    // The handlers below ask mappingController() each time instead of keeping a pointer, and do
    // nothing if it is null.
    auto& center = NotificationCenter::defaultCenter();
    m_inspectorObservations.push_back(
        m_pluginElementController->observe("parametersActive", [this](const auto& change) {
            // Whether parameters are active decides if inspectors() adds the mapping tabs, so only
            // a real change of the value rebuilds them.
            if (change.oldValue != change.newValue)
                showInspectorsAnew();
        }));
    // An additional mapping gets a graph with which it follows the first one. Undo and redo restore that graph
    // themselves.
    const auto controllerFor = [this](const WsAbstractNode::SlotMapping& change) {
        // No sender is given to addObserver(), so a change has to be matched to this control by
        // its plugin identity. A result other than null also promises that change.mapping is set,
        // and both handlers dereference it without another test.
        auto* controller = mappingController();
        const bool isEdited = controller && controller->plugin() && change.mapping
            && change.identity == controller->plugin()->identity() && windowMode() == WsWindowMode::Edit
            && !undoManager()->isUndoing() && !undoManager()->isRedoing();
        return isEdited ? controller : nullptr;
    };
    m_inspectorObservations.push_back(
        center.addObserver(WsAbstractNode::mappingDidChangeNotification, [this, controllerFor](const auto& change) {
            auto* controller = controllerFor(change);
            if (!controller)
                return;
            const auto action = undoManager()->undoActionName();  // keep the name: the user has chosen a target
            controller->makeGraphForMapping(*change.mapping);
            undoManager()->setActionName(action);
        }));
    m_inspectorObservations.push_back(
        center.addObserver(WsAbstractNode::mappingWasSetAgainNotification, [controllerFor](const auto& change) {
            auto* controller = controllerFor(change);
            // value() gives null for a slot outside the list, so the test below covers that case
            // and a missing controller together.
            const auto inSlot = controller ? controller->parameterMappings().value(change.slot) : nullptr;
            if (inSlot && inSlot->isEqual(*change.mapping))  // else another slot has it, and keeps its graph
                controller->makeGraphForMapping(*change.mapping);
        }));
    m_inspectorObservations.push_back(
        center.addObserver(WsPMixerModel::selectMappingIndexForUndoNotification, [this](const auto& undone) {
            auto* controller = mappingController();
            if (!controller || (!undoManager()->isUndoing() && !undoManager()->isRedoing()))
                return;
            // The index is set first, because currentMappingTabShouldOpen() reads it to find the
            // tab. If a tab other than a mapping's is open, only the index changes.
            controller->setCurrentMappingIndex(undone.mappingIndex);
            if (m_mappingTabIsSelected)
                currentMappingTabShouldOpen();
        }));
}

void WsStandardWorkspaceController::dropInspector()
{
    // Observations end first, so that what happens while the views are destroyed no longer reaches
    // the handlers.
    m_inspectorObservations.clear();
    m_lastSelectedControllers.clear();
    // The member is null before destroyViews() runs, so code called from there finds no mapping
    // controller in a half dismantled inspector.
    if (const auto controller = std::exchange(m_pluginElementController, nullptr))
        controller->destroyViews();
    if (const auto controller = std::exchange(m_multipleSelectionController, nullptr))
        controller->clear();
    m_currentInspectorViews = {};
}

void WsStandardWorkspaceController::inspectorWillLoseFocus()
{
    // dropInspector() leaves the old tabs in m_inspectors until inspectors() rebuilds them; here
    // they go at once. As the remembered selection is empty now, selecting the same control again
    // loads its inspector anew.
    dropInspector();
    m_inspectors.clear();
}

void WsStandardWorkspaceController::showInspectorsAnew()
{
    auto& focus = m_mainWindowController.focusController();
    if (focus.currentController() == this)
        focus.reloadData();
}

// Null while the inspector is not one of mappings.
WsPMappingController* WsStandardWorkspaceController::mappingController() const
{
    // Casting null gives null, so this also covers an empty selection and one of several controls.
    return dynamic_cast<WsPMappingController*>(m_pluginElementController.get());
}

// ---- The tabs ----

WsInspectorOwner::Tabs WsStandardWorkspaceController::inspectors()
{
    // Builds the list anew in a fixed order: attributes, mapping table, then one tab for each
    // mapping. The other methods rely on mapping i being at m_firstMappingTab + i. With both fixed
    // tabs present m_firstMappingTab is 2, and the third mapping is at tab 4.
    const auto& views = m_currentInspectorViews;
    m_inspectors.clear();
    const auto add = [&](const std::shared_ptr<QWidget>& view, const QString& title) {
        if (view)
            m_inspectors.append(WsTabbedViewObject::tabWithViewTitle(view, title));
    };
    add(views.attributes, document()->patchlistHasMultipleSelection() ? QString() : tr("Attributes"));
    const auto* controller = mappingController();
    const bool hasMappings = controller && controller->parametersActive();
    if (hasMappings)
        add(views.mappingTable, tr("Mappings"));
    // Set even if no mapping tabs follow. It then equals the size of the list, which is how the
    // other methods recognize that there are none.
    m_firstMappingTab = int(m_inspectors.size());
    if (hasMappings && views.mapping) {
        const int count = int(controller->parameterMappings().size());
        for (int index = 0; index < count; ++index)
            m_inspectors.append(newMappingTab(index));
    }
    return m_inspectors;
}

// A single mapping stays where it is.
std::shared_ptr<WsTabbedViewObject> WsStandardWorkspaceController::newMappingTab(int index) const
{
    // Needs a mapping controller, which both callers have checked, and a mapping already present
    // at the index if the title is to come from it.
    const auto mappings = mappingController()->parameterMappings();
    QStringList path;
    for (const auto& step : WsMappingParentItem::browserPathForMappingPluginAtIndexDocument(
             mappings.value(index), mappingController()->plugin()->identity(), index, *document()))
        path.append(step.text);
    const auto mapping = mappings.value(index) ? mappings[index]->parameterMapping() : nullptr;
    // The title is the last step of the path: "Mixer" and "Volume" give the title "Volume" and the
    // tooltip "/Mixer/Volume". Without a path it is the name of the mapping, and without either it
    // is empty, since value(-1) gives an empty string.
    const auto title = !path.isEmpty() || !mapping ? path.value(path.size() - 1) : mapping->name();
    const auto tab = WsTabbedViewObject::tabWithViewTitle(m_currentInspectorViews.mapping, title);
    tab->setTooltip("/" + path.join("/"));
    tab->setClosable(mappings.size() > 1);
    tab->setDraggable(mappings.size() > 1);
    tab->setPadding(0);
    return tab;
}

int WsStandardWorkspaceController::selectedTabIndex() const
{
    if (windowMode() != WsWindowMode::Edit)
        return 0;
    auto* controller = mappingController();
    const bool hasMappingTabs = controller && m_firstMappingTab < m_inspectors.size();
    // The remembered index can come from a control with more tabs, so it counts only if this one
    // has such a tab.
    if (!hasMappingTabs)
        return m_selectedInspectorIndex < m_inspectors.size() ? m_selectedInspectorIndex : 0;
    // For a control that was never mapped, open the tab in which it can be mapped.
    const bool opensFirst = controller->editInspectorJustOpened() && controller->isInDefaultMappingState();
    // The first mapping tab wins over the current index. With m_firstMappingTab at 2 and mapping 1
    // current, the result is 3, or 2 for a control that was never mapped.
    if (opensFirst || m_mappingTabIsSelected)
        return m_firstMappingTab + (opensFirst ? 0 : controller->currentMappingIndex());
    // No mapping tab is selected here, so a remembered index in their range is out of date and the
    // first tab opens instead.
    return m_selectedInspectorIndex < m_firstMappingTab ? m_selectedInspectorIndex : 0;
}

QMenu* WsStandardWorkspaceController::inspectorMenu()
{
    const bool hasMappingTabs = mappingController() && m_firstMappingTab < m_inspectors.size();
    if (windowMode() != WsWindowMode::Edit || !hasMappingTabs)
        return nullptr;
    auto& browser = m_mainWindowController.browserController();
    browser.updateMenu();
    return browser.currentMenu();
}

bool WsStandardWorkspaceController::canAddTabs() const
{
    // True does not promise a tab: newTab() also checks the number of mappings and can still
    // return null.
    const auto* controller = mappingController();
    return controller && controller->supportsMultimappings() && controller->parametersActive()
        && m_currentInspectorViews.mapping && windowMode() == WsWindowMode::Edit;
}

bool WsStandardWorkspaceController::hasGraph() const
{
    const auto* controller = mappingController();
    return controller && controller->supportsMultimappings() && controller->mappingIsSelected();
}

bool WsStandardWorkspaceController::canRemoveSelectedMapping() const
{
    // The last mapping has to stay, the same rule by which newMappingTab() makes a single tab
    // impossible to close.
    const auto* controller = mappingController();
    return controller && m_mappingTabIsSelected && controller->parameterMappings().size() > 1;
}

void WsStandardWorkspaceController::currentMappingTabShouldOpen()
{
    // value() gives null for an index without a tab, and then nothing opens.
    if (const auto* controller = mappingController())
        if (const auto tab = m_inspectors.value(m_firstMappingTab + controller->currentMappingIndex()))
            tab->select();
}

void WsStandardWorkspaceController::openMappingToLearn()
{
    const auto* controller = mappingController();
    if (windowMode() == WsWindowMode::Edit && !m_mappingTabIsSelected && controller && controller->parametersActive())
        currentMappingTabShouldOpen();
}

// Undo can remove the tab that learns, or bring back one before it. Another mapping would then learn in its place.
void WsStandardWorkspaceController::endLearningIfTabsChanged(const Key& identity)
{
    const auto* controller = mappingController();
    // This has to run before inspectors() rebuilds the list, or the counts would agree again. With
    // m_firstMappingTab at 2 and five tabs there were three mappings; if an undo leaves two,
    // learning ends.
    const auto tabs = m_inspectors.size() - m_firstMappingTab;  // still those from before
    if (controller && tabs > 0 && identity == activePluginIdentity() && controller->parameterMappings().size() != tabs)
        m_mainWindowController.learnController().setLearnModeEnabled(false);
}

// ---- User actions on tabs ----

void WsStandardWorkspaceController::tabWasSelectedAtIndex(WsTabbedViewObject& /*tab*/, int index)
{
    // Selections in other modes are not recorded, so the tab remembered for edit mode outlasts a
    // visit to them.
    if (windowMode() != WsWindowMode::Edit || !m_pluginElementController)
        return;
    m_selectedInspectorIndex = index;
    auto* controller = mappingController();
    m_mappingTabIsSelected = controller && index >= m_firstMappingTab;
    if (!m_mappingTabIsSelected)
        m_mainWindowController.learnController().setLearnModeEnabled(false);
    if (!controller)
        return;
    // With m_firstMappingTab at 2, tab 3 selects mapping 1, tab 0 selects none, and tab 1, the
    // table, keeps the selected mapping or else takes the first.
    if (m_mappingTabIsSelected)
        controller->setCurrentMappingIndex(index - m_firstMappingTab);
    else if (index == 0)
        controller->setCurrentMappingIndex(-1);
    else if (!controller->mappingIsSelected())  // in the table one is always selected
        controller->setCurrentMappingIndex(0);
    if (m_mappingTabIsSelected)
        m_mainWindowController.browserController().update();
}

std::shared_ptr<WsTabbedViewObject> WsStandardWorkspaceController::newTab()
{
    auto* controller = mappingController();
    if (!satisfied(controller != nullptr, "[selectedControl isKindOfClass:[WsPMappingController class]]"))
        return nullptr;
    // With a limit of 4, three mappings can get a fourth, but four get no more. A single mapping
    // passes whatever the limit is, so a second one can always be added to it.
    auto count = controller->parameterMappings().size();
    if (count != 1 && count >= UserSettings::standard().intForKey("DefaultMaxMappings"))
        return nullptr;
    const auto node = document()->currentNode();
    const auto identity = controller->plugin()->identity();
    // What the control does now would end when another target is chosen.
    if (node->isParentMappingInForceForIdentity(identity)) {
        node->takeOverParentMappingsForIdentity(identity);
        showInspectorsAnew();  // with a tab for each of them
        // Read again, because the takeover can change the number of mappings, and the new one has
        // to go behind the last of them.
        count = mappingController()->parameterMappings().size();
    }
    node->newVirtualMappingAtIndexForPluginIdentity(count, identity);
    // The tab of a single mapping was made fixed. Now that a second one joins it, it gets what
    // newMappingTab() gives to tabs of several. Mapping tabs come last, so it is the last in the
    // list.
    if (count == 1 && !m_inspectors.isEmpty()) {
        m_inspectors.last()->setDraggable(true);
        m_inspectors.last()->setClosable(true);
    }
    // The mapping has to exist by now, because newMappingTab() reads the controller's mappings for
    // the title and for their number.
    m_inspectors.append(newMappingTab(int(count)));
    return m_inspectors.last();
}

void WsStandardWorkspaceController::tabWasClosed(WsTabbedViewObject& tab)
{
    const auto found = std::ranges::find(m_inspectors, &tab, &std::shared_ptr<WsTabbedViewObject>::get);
    // Negative for the attributes and the table, which have no mapping to remove. With
    // m_firstMappingTab at 2, tab 3 stands for mapping 1. For an unknown tab the number means
    // nothing, hence the test of `found`.
    const int index = int(found - m_inspectors.begin()) - m_firstMappingTab;
    auto* controller = mappingController();
    if (found == m_inspectors.end() || index < 0
        || !satisfied(controller != nullptr, "[selectedControl isKindOfClass:[WsPMappingController class]]"))
        return;
    m_mainWindowController.learnController().setLearnModeEnabled(false);  // or else the mapping in the next tab learns
    controller->removeMappingAtIndex(index);
}

void WsStandardWorkspaceController::tabWasDraggedFromIndexToIndex(WsTabbedViewObject& /*tab*/, int from, int to)
{
    auto* controller = mappingController();
    // Neither end of the move may be a fixed tab, so the mapping tabs stay together behind those.
    if (from < m_firstMappingTab || to < m_firstMappingTab
        || !satisfied(controller != nullptr, "[selectedControl isKindOfClass:[WsPMappingController class]]"))
        return;
    // Tabs and mappings move in step, so that tab m_firstMappingTab + i still belongs to mapping
    // i. With m_firstMappingTab at 2, a drag from 4 to 2 moves mapping 2 to 0.
    m_inspectors.move(from, to);
    controller->moveMappingAtIndexToIndex(from - m_firstMappingTab, to - m_firstMappingTab);
    // Read after the move, so that the remembered tab follows the controller's current mapping.
    if (m_mappingTabIsSelected)
        m_selectedInspectorIndex = m_firstMappingTab + controller->currentMappingIndex();
}
