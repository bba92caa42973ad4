/*
 * Stacks a header above tabs and steers the keyboard within the pane. Keys that the focused child
 * leaves unhandled arrive here, where Delete and Backspace become a command unless a list has the
 * focus. Tab is searched for along the window's focus chain but confined to this pane; a list with
 * nowhere else to go emits a signal instead.
 */
#include "corvina/Source/Controllers/Focus/InspectorPane.h"

#include <QAbstractItemView>
#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QVBoxLayout>

#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "platform/ui/Commands.h"
#include "platform/ui/ancestorOfType.h"

// Both children are created without a parent; adding them to the layout makes this pane their
// owner.
InspectorPane::InspectorPane(QWidget* parent)
    : QWidget(parent), m_header(new SegmentedProjectHeader), m_tabView(new WsPaneTabView)
{
    m_header->setFocusPolicy(Qt::NoFocus);
    m_tabView->setStyle(WsPaneTabView::Style::Flat);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_header);
    layout->addWidget(m_tabView, 1);
}

void InspectorPane::setInspectorHeader(const QString& title, bool hasPlusButton, QMenu* gearMenu)
{
    m_tabView->setAccessibleName(title);
    m_header->setSegmentCount(1);  // resets the other segments
    // The title comes first, then the plus button, then the menu. With both extras there are 3
    // segments and the menu has index 2; without the plus button it has index 1.
    m_header->setSegmentCount(1 + int(hasPlusButton) + int(gearMenu != nullptr));
    m_header->segment(0).setLabel(title);
    if (hasPlusButton) {
        auto& add = m_header->segment(1);
        add.setImage(Picture::named("plus"));
        add.toolTip = tr("Add a new mapping");
        add.action = [this](Click) { m_tabView->createTab(); };
    }
    if (gearMenu) {
        auto& actions = m_header->segment(m_header->segmentCount() - 1);
        actions.setImage(Picture::named("action"));
        actions.toolTip = tr("Inspector actions");
        actions.setMenu(gearMenu);
    }
}

bool InspectorPane::listHasKeyboard() const
{
    // False also when no widget has the focus, or when the list belongs to another pane.
    return isAncestorOf(ancestorOfType<QAbstractItemView>(QApplication::focusWidget()));
}

void InspectorPane::keyPressEvent(QKeyEvent* event)
{
    if ((event->key() != Qt::Key_Delete && event->key() != Qt::Key_Backspace) || listHasKeyboard())
        return QWidget::keyPressEvent(event);
    // A temporary action sends the command once and is gone when the method returns.
    QAction item;
    Commands::connect(&item, "delete_");
    item.trigger();
}

// Tab stays among the fields: if another pane got the keyboard, the inspectors would change while the user fills them
// in. It leaves a list that is alone here.
bool InspectorPane::focusNextPrevChild(bool next)
{
    auto* current = focusWidget();
    if (!current || !current->isVisible())  // Qt also calls it when a widget is hidden
        return QWidget::focusNextPrevChild(next);
    // The focus chain runs through the whole window, hence the test for this pane. Empty lists are
    // passed over.
    const auto takesTab = [this](const QWidget& widget) {
        const auto* list = qobject_cast<const QAbstractItemView*>(&widget);
        const bool isEmpty = list && list->model() && list->model()->rowCount(list->rootIndex()) == 0;
        return isAncestorOf(&widget) && widget.isVisible() && widget.isEnabled() && !widget.focusProxy() && !isEmpty
            && widget.focusPolicy() & Qt::TabFocus;
    };
    auto* widget = current;
    // The chain is a ring, so the search ends at the starting widget if nothing else qualifies.
    do {
        widget = next ? widget->nextInFocusChain() : widget->previousInFocusChain();
    } while (widget != current && !takesTab(*widget));
    if (widget == current && listHasKeyboard()) {
        emit nextPaneWanted(next ? 1 : -1);
        return true;
    }
    // A lone field simply gets the focus again. Returning true keeps Qt from searching further.
    widget->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
    return true;
}
