/*
 * Puts each pane into a focussing box and moves these boxes between the regions of one layout view
 * when the window mode changes. setWindowMode() relies on the window controller already reporting
 * both the new and the old mode. It saves the old sizes, places the boxes, recalls the new sizes,
 * corrects the frames and finally restores the focus, in this order. The focus controller learns
 * of each box through addBox(), and a map remembers which box was current in each mode.
 */
#include "corvina/Source/Controllers/Focus/WsLayoutController.h"

#include <QApplication>
#include <QMenu>
#include <QShortcut>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Standard/Window/LayoutCommands.h"
#include "corvina/Source/Workspace/Standard/Window/WorkspacePane.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/ColorPanel.h"
#include "platform/ui/stayAbove.h"

namespace {

QMenu* newWorkspaceLayoutMenu(QWidget* parent)
{
    auto items = LayoutCommands::menuItems();
    for (auto& item : items)
        item.keys = {};  // the shortcuts belong to the main menu; if two items have the same one, neither works
    return Commands::menu({}, items, parent);
}

// Gives the keyboard to the next or previous pane that is shown. The inspector shows the selection of the pane that had
// the keyboard last. So a step forwards leads from each pane with a selection to the inspector, and from there to the
// next pane; a step back leads from the inspector to its pane.
void stepThroughPanes(const WsFocusController& focus, const WsLayoutView& layout, int step)
{
    // Boxes that the current mode does not use are found too, and are removed next. The order is
    // that of the child tree, where the left region comes first, then the top centre, the bottom
    // centre and the right.
    auto panes = layout.findChildren<WsFocussingBox*>();
    panes.removeIf([](const auto* pane) { return !pane->isVisible(); });
    const auto isInspector = [](const auto* pane) {
        return qobject_cast<const InspectorPane*>(pane->pane()) != nullptr;
    };
    const auto inspector = std::ranges::find_if(panes, isInspector);
    // The pointer is taken out of the list because removing the box below invalidates the
    // iterator.
    auto* const inspectorBox = inspector == panes.end() ? nullptr : *inspector;
    const bool isInInspector = inspectorBox && inspectorBox->isAncestorOf(QApplication::focusWidget());
    const auto* owner = focus.currentController();
    if (isInInspector && step < 0 && focus.currentBox())
        return focus.currentBox()->takeFocus();
    // With nothing selected, the inspector has only a message to show and is skipped.
    if (inspectorBox && !isInInspector && step > 0 && owner && owner->numberOfSelectedObjects() > 0)
        return inspectorBox->takeFocus();
    // The inspector is never the current box, so it has no place in the cycle. A step forwards
    // from it counts from the pane whose selection it shows.
    panes.removeOne(inspectorBox);
    // Adding the size keeps the remainder from becoming negative: with 3 panes, a step back from 0
    // gives (0 - 1 + 3) % 3 = 2. If the current pane is hidden or there is none, the index is -1
    // and the first pane gets the keys.
    const auto current = panes.indexOf(focus.currentBox());
    if (!panes.isEmpty())
        panes[current < 0 ? 0 : (current + step + panes.size()) % panes.size()]->takeFocus();
}

}  // namespace

// The members are initialized in the order of their declaration. newBox() uses the window
// controller and the layout view, so these two have to stay declared before the boxes.
WsLayoutController::WsLayoutController(
    WsMainWindowController* windowController, QWidget* patchList, WorkspacePane* workspace, QWidget* channelStrips)
    : m_windowController(windowController),
      m_layoutView(new WsLayoutView(WsDocument::of(windowController->document()))),
      m_workspace(workspace),
      m_workspaceLayoutMenu(newWorkspaceLayoutMenu(workspace)),
      m_patchlistBox(newBox(patchList, windowController->outlineController())),
      m_workspaceBox(newBox(workspace, windowController->standardWorkspaceController())),
      m_channelStripBox(newBox(channelStrips, windowController->mixerViewController())),
      m_inspectorBox(new WsFocussingBox(windowController->focusController().newInspectorPane(), nullptr, m_layoutView))
{
    m_inspectorBox->hide();
    // Registered although it has no owner, so that the focus controller recognizes keys in the
    // inspector.
    windowController->focusController().addBox(m_inspectorBox);
    const auto step = [this](int direction) {
        stepThroughPanes(m_windowController->focusController(), *m_layoutView, direction);
    };
    // Tab does not leave the stage.
    connect(new QShortcut(Qt::Key_F6, m_layoutView), &QShortcut::activated, m_layoutView, [step] {
        if (!enterMessage())
            step(1);
    });
    connect(
        new QShortcut(Qt::SHIFT | Qt::Key_F6, m_layoutView), &QShortcut::activated, m_layoutView, [step] { step(-1); });
    connect(static_cast<InspectorPane*>(m_inspectorBox->pane()), &InspectorPane::nextPaneWanted, m_layoutView, step);
    // Edit mode starts in the patch list. A mode without an entry starts in the workspace, see
    // saveAndRestoreFocusState().
    m_focusState[WsWindowMode::Edit] = m_patchlistBox;
    // The workspace is placed once and stays in the top centre in each mode. setWindowMode() only
    // fills the regions around it.
    m_layoutView->setContentForView(m_layoutView->topCenterView(), m_workspaceBox, {610, 281});
    connect(m_layoutView, &WsLayoutView::dividerMoved, this,
        [this] { m_layoutView->saveSizesForWindowMode(m_windowController->windowMode()); });
}

WsFocussingBox* WsLayoutController::newBox(QWidget* pane, QObject* controller)
{
    // The cast gives null for a null controller and for one that is no inspector owner. Such a
    // pane can have the focus, but the inspector then has nothing to show for it.
    auto* box = new WsFocussingBox(pane, dynamic_cast<WsInspectorOwner*>(controller), m_layoutView);
    box->hide();
    m_windowController->focusController().addBox(box);
    return box;
}

void WsLayoutController::setPaletteView(QWidget* palette, QObject* controller)
{
    // The box stays hidden until setWindowMode() next places it for layout mode.
    m_paletteBox = newBox(palette, controller);
}

WsLayoutSubview* WsLayoutController::inspectorRegion() const
{
    const bool isInLayout = m_windowController->windowMode() == WsWindowMode::Layout;
    return isInLayout ? m_layoutView->leftView() : m_layoutView->bottomCenterView();
}

// Without a pane the region is hidden and locked.
void WsLayoutController::place(WsLayoutRegion region, WsFocussingBox* box, QSize minSize, const char* hidingSetting)
{
    // The minimum is set even without a box, because recallSizesForWindowMode() and the height
    // calculation in correctViewFrames() also use the minimum of hidden regions.
    if (box)
        m_layoutView->setContentForView(m_layoutView->viewOfRegion(region), box, minSize);
    else
        m_layoutView->viewOfRegion(region)->setMinSize(minSize);
    // A region that the user has hidden is not locked, so its divider still accepts a double click
    // at the window's edge.
    const bool isHiddenByUser = hidingSetting && UserSettings::standard().boolForKey(hidingSetting);
    m_layoutView->showRegion(region, box && !isHiddenByUser, !box);
}

void WsLayoutController::setWindowMode(WsWindowMode mode)
{
    auto& focusController = m_windowController->focusController();
    auto* lastBox = focusController.currentBox();  // hiding it moves the focus
    // If the keys are in the inspector, hiding that would give them to another pane, and deselect what is on the stage.
    if (lastBox)
        focusController.setCurrentBox(lastBox);
    WsGraphPanelController::sharedInstance().closeGraphPanel();
    // Has to come before the boxes are placed: sizeOf() never returns less than the minimum, so
    // the minimums of the new mode would distort the sizes of the old one.
    if (!isPerforming(m_windowController->oldWindowMode()))  // while performing, the panes are hidden
        m_layoutView->saveSizesForWindowMode(m_windowController->oldWindowMode());
    m_layoutView->setFillsScreen(mode == WsWindowMode::FullScreen);
    m_workspaceBox->setHasFrame(mode != WsWindowMode::FullScreen);
    if (mode == WsWindowMode::Layout) {
        m_workspace->updateWorkspaceTitleMenu(tr("Layout"), m_workspaceLayoutMenu);
        // Placing a box hides the one that its region held before, but leaves it there. The
        // inspector's box is used in two regions; it moves to the new one and is shown again when
        // its own turn comes.
        place(WsLayoutRegionRight, nullptr, {224, 0});
        place(WsLayoutRegionBottomCenter, m_paletteBox, {250, 164});
        place(WsLayoutRegionLeft, m_inspectorBox, {277, 642}, "Hide Layout Inspector");
    } else if (mode == WsWindowMode::Edit) {
        m_workspace->updateWorkspaceTitleMenu(tr("Workspace"));
        place(WsLayoutRegionRight, m_channelStripBox, {224, 0}, "Hide Channel Strips");
        place(WsLayoutRegionLeft, m_patchlistBox, {277, 0});
        place(WsLayoutRegionBottomCenter, m_inspectorBox, {610, 271}, "Hide Edit Inspector");
    } else {
        m_workspace->updateWorkspaceTitleMenu(tr("Perform"));
        for (const auto region : {WsLayoutRegionRight, WsLayoutRegionBottomCenter, WsLayoutRegionLeft})
            m_layoutView->showRegion(region, false, true);
        ColorPanel::close();
    }
    // The minimums of the new mode must be set by now, since the stored sizes are limited to them.
    // The recalled sizes take effect when the frames are corrected.
    if (!isPerforming(mode))
        m_layoutView->recallSizesForWindowMode(mode);
    m_layoutView->correctViewFrames();
    saveAndRestoreFocusState(lastBox);
}

void WsLayoutController::saveAndRestoreFocusState(WsFocussingBox* lastBox)
{
    // Uses the box noted before the panes were hidden, because hiding may have made another one
    // current.
    if (lastBox)
        m_focusState[m_windowController->oldWindowMode()] = lastBox;
    auto* box = m_focusState.value(m_windowController->windowMode(), m_workspaceBox);
    m_windowController->focusController().setCurrentBox(box);
    // The remembered pane can be in a region that the user has hidden since, such as the channel
    // strips. The workspace then gets the focus.
    checkFocus();
}

void WsLayoutController::checkFocus()
{
    auto& focusController = m_windowController->focusController();
    const auto* box = focusController.currentBox();
    // Asks only whether something up to the layout view is hidden, so the answer is also right
    // before the window is shown.
    if (box && !box->isVisibleTo(m_layoutView))
        focusController.setCurrentBox(m_workspaceBox);
}
