#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <algorithm>

#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/WsPatchListCell.h"
#include "frameworks/Tessel/theme.h"
#include "platform/ui/Commands.h"
#include "platform/ui/ObjectModel.h"

namespace {

int countShownRows(const QTreeView& outline, const QModelIndex& parent)
{
    const int children = outline.model()->rowCount(parent);
    int count = children;
    for (int row = 0; row < children; ++row) {
        const auto index = outline.model()->index(row, 0, parent);
        if (outline.isExpanded(index))
            count += countShownRows(outline, index);
    }
    return count;
}

}  // namespace

WsPatchListOutlineView::WsPatchListOutlineView(QWidget* parent) : QTreeView(parent)
{
    setAccessibleName(tr("Patch List"));
    setItemDelegate(new WsPatchListCell(*this));
    setHeaderHidden(true);
    setFrameShape(QFrame::NoFrame);
    setIndentation(14);
    setSelectionMode(ExtendedSelection);
    setEditTriggers(DoubleClicked | EditKeyPressed);
    setExpandsOnDoubleClick(false);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    connect(this, &QTreeView::expanded, this, [this] { scheduleDelayedItemsLayout(); });
    connect(this, &QTreeView::collapsed, this, [this] { scheduleDelayedItemsLayout(); });
}

bool WsPatchListOutlineView::hasKeyboard() const
{
    const auto* focus = QApplication::focusWidget();
    return focus && (focus == this || isAncestorOf(focus));
}

int WsPatchListOutlineView::shownRowOf(QModelIndex index) const
{
    int row = 0;
    while ((index = indexAbove(index)).isValid())
        ++row;
    return row;
}

QModelIndex WsPatchListOutlineView::indexOfShownRow(int row) const
{
    auto index = model()->index(0, 0);
    for (auto next = indexBelow(index); row > 0 && next.isValid(); next = indexBelow(next), --row)
        index = next;
    return index;
}

void WsPatchListOutlineView::selectAll()
{
    QItemSelection rows;
    for (auto row = indexBelow(model()->index(0, 0)); row.isValid(); row = indexBelow(row))
        rows.select(row, row);
    if (!rows.isEmpty())
        selectionModel()->select(rows, QItemSelectionModel::ClearAndSelect);
}

// ---- Heights ----

void WsPatchListOutlineView::doItemsLayout()
{
    if (const int rows = model() ? countShownRows(*this, {}) : 0) {
        m_cellHeight = std::clamp(height() / rows - 2, 22, 46);
        // High rows can be read from further away.
        setFont(theme::font(10 + (m_cellHeight - 22) / 6));
    }
    QTreeView::doItemsLayout();
}

void WsPatchListOutlineView::resizeEvent(QResizeEvent* event)
{
    QTreeView::resizeEvent(event);
    scheduleDelayedItemsLayout();
}

// ---- Drawing ----

void WsPatchListOutlineView::drawRow(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    auto row = option;
    const auto& highlight = theme::color(hasKeyboard() ? "solidSelectionColor" : "secondarySelectedControlColor");
    row.palette.setColor(QPalette::Highlight, highlight);
    if (selectionModel()->isSelected(index))
        painter->fillRect(option.rect, highlight);
    QTreeView::drawRow(painter, row, index);
}

void WsPatchListOutlineView::drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const
{
    const auto node = objectIn<WsAbstractNode>(index.data(rowObjectRole));
    if (node && node->isSet() && !node->disabled())
        QTreeView::drawBranches(painter, rect, index);
}

// ---- Keys and mouse ----

void WsPatchListOutlineView::focusInEvent(QFocusEvent* event)
{
    QTreeView::focusInEvent(event);
    emit becameFirstResponder();
}

void WsPatchListOutlineView::keyPressEvent(QKeyEvent* event)
{
    const auto key = event->key();
    if (key == Qt::Key_Delete || key == Qt::Key_Backspace)
        Commands::send("delete_", this);
    else if ((key == Qt::Key_Return || key == Qt::Key_Enter) && state() != EditingState)
        edit(currentIndex());
    else
        QTreeView::keyPressEvent(event);
}

void WsPatchListOutlineView::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton && !indexAt(event->position().toPoint()).isValid())
        Commands::send("addPatch", this);
    else
        QTreeView::mouseDoubleClickEvent(event);
}
