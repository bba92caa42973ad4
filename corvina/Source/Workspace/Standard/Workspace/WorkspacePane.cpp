/*
 * Stacks the header, the two names, the stage and the piano, and keeps the names up to date. Three
 * observations lead to updateNames(): a change of the current node, a change in the tree of nodes,
 * and a new name of the current node. The last belongs to one node, so it is renewed whenever the
 * current node changes.
 */
#include "corvina/Source/Workspace/Standard/Workspace/WorkspacePane.h"

#include <QLabel>
#include <QVBoxLayout>
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Keyboard/KeyboardScrollArea.h"
#include "corvina/Source/Keyboard/WsNewKeyboardView.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"
#include "frameworks/Tessel/theme.h"

WorkspacePane::WorkspacePane(WsDocument* document, QWidget* parent)
    : QWidget(parent)
    , m_document(document)
    , m_header(new SegmentedProjectHeader)
    , m_setName(new QLabel)
    , m_patchName(new QLabel)
{
    auto& center = NotificationCenter::defaultCenter();
    m_nodeObservation = center.addObserver(WsCorvinaEngine::currentNodeChangedNotification, document->corvinaEngine(),
        [this](const auto&) { currentNodeDidChange(); });
    // A patch can move to another set while it stays the current node, which changes the set's
    // name but not the node.
    m_treeObservation = center.addObserver(WsCorvinaEngine::nodesUpdatedNotification, document->corvinaEngine(),
        [this](const auto&) { updateNames(); });

    setFocusPolicy(Qt::StrongFocus);
    m_header->setFocusPolicy(Qt::NoFocus);
    m_header->setSegmentCount(1);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_header);
    for (auto* label : {m_setName, m_patchName}) {
        label->setAlignment(Qt::AlignCenter);
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
        layout->addWidget(label);
    }
    layout->addWidget(new WsStageView(document), 1);
    auto* piano = new QHBoxLayout;
    // The stretches have factor 0 against 1000, so they get space only when the piano cannot grow
    // further, and then they centre it.
    piano->addStretch();
    piano->addWidget(new KeyboardScrollArea(new WsNewKeyboardView), 1000);
    piano->addStretch();
    layout->addLayout(piano);
    // No notification tells of the node that is current already, so it is fetched once here.
    currentNodeDidChange();
}

void WorkspacePane::resizeEvent(QResizeEvent*)
{
    // At 1400 by 800 this is min(100, 50) = 50, so the set gets size 25 and the patch 50. At 280
    // by 300 it is 18, which is raised to 24.
    const int size = std::clamp(std::min(width() / 14, height() / 16), 24, 80);
    m_setName->setFont(theme::font(size / 2));
    m_patchName->setFont(theme::font(size, true));
}

void WorkspacePane::currentNodeDidChange()
{
    const auto node = m_document->currentNode();
    // Replaces the observation of the previous node. Without a node it becomes empty.
    m_nameObservation = node ? node->observe("name", [this](const auto&) { updateNames(); }) : Observation();
    updateNames();
}

void WorkspacePane::updateNames()
{
    const auto node = m_document->currentNode();
    // Only a patch can have a set to show. If its parent is some other kind of folder, the label
    // stays empty.
    const auto set = node && node->isPatch() ? node->parent() : nullptr;
    m_patchName->setText(node ? WsPatchListController::titleOf(*node) : QString());
    m_setName->setText(set && set->isSet() ? set->name() : QString());
}
