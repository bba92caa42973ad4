/*
 * Links the cells to two events of the surrounding program: a change of the focused window and a
 * request for a context menu.
 */
#include "corvina/Source/UI/Views/WsSwitchButtonView.h"

#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QWindow>

#include "corvina/Source/UI/Cells/WsSwitchButtonCell.h"

WsSwitchButtonView::WsSwitchButtonView(QWidget* parent) : CellView(parent)
{
    connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, [this] { update(); });
}

void WsSwitchButtonView::contextMenuEvent(QContextMenuEvent* event)
{
    // Null if there is no cell here or it is of another type; the request then goes on to the
    // parent widget.
    const auto cell = std::dynamic_pointer_cast<WsSwitchButtonCell>(cellAt(event->pos()));
    if (cell && cell->showContextMenu)
        cell->showContextMenu(event->globalPos());
    else
        event->ignore();
}
