/*
 * Lays out the keyword columns: the constructor sets their number and selection, createColumnView
 * styles each list, and resizeEvent divides the width among them.
 */
#include "pelionloopbrowser/Browser/DfProBrowser.h"

#include "frameworks/Tessel/theme.h"

DfProBrowser::DfProBrowser(QWidget* parent) : DfBrowserControl(parent)
{
    setAccessibleName(tr("Keywords"));
    setFrameShape(StyledPanel);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setMinimumColumnCount(columns);
    setRowHeight(18);
    setSelectionMode(columns - 1, QAbstractItemView::ExtendedSelection);
}

QListView* DfProBrowser::createColumnView()
{
    auto* view = DfBrowserControl::createColumnView();
    view->setFont(theme::font(10));
    view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    view->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->setTextElideMode(Qt::ElideMiddle);
    addColumnGrip(view);
    return view;
}

// The columns share the width; the first one takes what is left over.
void DfProBrowser::resizeEvent(QResizeEvent* event)
{
    // A change of height alone keeps the widths the user has dragged.
    if (event->size().width() != event->oldSize().width()) {
        const int room = viewport()->width() - (columns - 1);  // without the lines between them
        // Integer division drops pixels: for a room of 302, two columns get 100 each and the first
        // 302 - 200 = 102.
        for (int column = 0; column < columns; ++column)
            setColumnWidth(column, column == 0 ? room - (columns - 1) * (room / columns) : room / columns);
    }
    DfBrowserControl::resizeEvent(event);
}
