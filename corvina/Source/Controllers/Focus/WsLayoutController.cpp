#include "corvina/Source/Controllers/Focus/WsLayoutController.h"

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/Source/Workspace/Standard/Workspace/WorkspacePane.h"
#include "platform/model/UserSettings.h"

WsLayoutController::WsLayoutController(
    WsMainWindowController* windowController, QWidget* patchList, WorkspacePane* workspace, QWidget* channelStrips)
    : m_windowController(windowController)
    , m_layoutView(new WsLayoutView(static_cast<WsDocument*>(windowController->document())))
    , m_workspace(workspace)
{
    m_focusState[WsWindowMode::Edit] = addPane(m_layoutView->leftView(), patchList, {277, 0});
    m_workspaceBox = addPane(m_layoutView->topCenterView(), workspace, {610, 281});
    addPane(m_layoutView->rightView(), channelStrips, {224, 0});
    m_layoutView->bottomCenterView()->setMinSize({610, 271});
    connect(m_layoutView, &WsLayoutView::dividerMoved, this,
        [this] { m_layoutView->saveSizesForWindowMode(m_windowController->windowMode()); });
}

WsFocussingBox* WsLayoutController::addPane(WsLayoutSubview* region, QWidget* pane, QSize minSize)
{
    auto* box = new WsFocussingBox(pane);
    m_layoutView->setContentForView(region, box, minSize);
    m_windowController->focusController().addBox(box);
    return box;
}

void WsLayoutController::setWindowMode(WsWindowMode mode)
{
    auto* lastBox = m_windowController->focusController().currentBox();  // hiding it moves the keyboard
    const bool isEditing = !isPerforming(mode);
    const bool showsStrips = isEditing && !UserSettings::standard().boolForKey("Hide Channel Strips");
    m_workspace->header().segment(0).setLabel(isEditing ? tr("Workspace") : tr("Perform"));
    m_layoutView->saveSizesForWindowMode(m_windowController->oldWindowMode());
    m_layoutView->showRegion(WsLayoutRegionRight, showsStrips, !isEditing);
    m_layoutView->showRegion(WsLayoutRegionBottomCenter, false, true);
    m_layoutView->showRegion(WsLayoutRegionLeft, isEditing, !isEditing);
    if (isEditing)
        m_layoutView->recallSizesForWindowMode(mode);
    m_layoutView->correctViewFrames();
    saveAndRestoreFocusState(lastBox);
}

void WsLayoutController::saveAndRestoreFocusState(WsFocussingBox* lastBox)
{
    if (lastBox)
        m_focusState[m_windowController->oldWindowMode()] = lastBox;
    auto* box = m_focusState.value(m_windowController->windowMode(), m_workspaceBox);
    m_windowController->focusController().setCurrentBox(box);
    checkFocus();
}

void WsLayoutController::checkFocus()
{
    auto& focusController = m_windowController->focusController();
    const auto* box = focusController.currentBox();
    if (box && !box->isVisibleTo(m_layoutView))
        focusController.setCurrentBox(m_workspaceBox);
}
