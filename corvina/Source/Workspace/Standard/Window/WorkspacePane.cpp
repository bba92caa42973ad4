/*
 * Stacks a header above a row with the insert view and the layout tool bar, and hides the header
 * in full screen. The header's title and menu are set later through updateWorkspaceTitleMenu().
 */
#include "corvina/Source/Workspace/Standard/Window/WorkspacePane.h"

#include <QVBoxLayout>

#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsLayoutToolbarView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/model/application/Picture.h"

WorkspacePane::WorkspacePane(WsStandardWorkspaceController& controller, QWidget* parent)
    : QWidget(parent), m_header(new SegmentedProjectHeader)
{
    auto* insertView = controller.newInsertView();
    m_header->setFocusPolicy(Qt::NoFocus);
    m_header->setSegmentCount(1);
    m_header->setPrimaryPaneView(insertView);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_header);

    auto* toolbar = new WsLayoutToolbarView(controller, this);
    auto* row = new QHBoxLayout;
    row->addWidget(insertView, 1);
    // The insert view already stands at 0, so index 1 puts the tool bar after it and 0 before it.
    // The setting is read only here.
    row->insertWidget(toolbar->swapped() ? 1 : 0, toolbar);
    layout->addLayout(row, 1);
    // Focus given to the pane goes to the insert view.
    setFocusProxy(insertView);
    connect(&controller, &WsStandardWorkspaceController::didUpdateViewState, m_header,
        [this](WsWindowMode mode) { m_header->setHidden(mode == WsWindowMode::FullScreen); });
}

void WorkspacePane::updateWorkspaceTitleMenu(const QString& title, QMenu* menu)
{
    // The second segment exists only with a menu, so the count must be set before segment(1) is
    // used.
    m_header->setSegmentCount(menu ? 2 : 1);
    m_header->segment(0).setLabel(title);
    if (!menu)
        return;
    auto& button = m_header->segment(1);
    button.setImage(Picture::named("action"));
    button.setMenu(menu);
    button.toolTip = tr("Workspace actions");
}
