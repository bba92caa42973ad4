/*
 * Arranges the palette's entries in a grid and tracks which one is selected. The view's width and
 * the number of entries decide the cell width, from which follow the columns, the rows and the
 * minimum height. Both new content and resizing therefore recalculate the height. Deleting is only
 * announced by a signal.
 */
#include "corvina/Source/Workspace/Palette/WsPaletteCollectionView.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollArea>
#include <algorithm>

#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"
#include "corvina/Source/Workspace/Palette/WsPluginPrototype.h"

WsPaletteCollectionView::WsPaletteCollectionView(WsDocument& document, QWidget* parent)
    : CellView(parent), m_document(document)
{
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleName(tr("Palette"));
}

void WsPaletteCollectionView::setContent(const QList<Item>& content)
{
    // Loops over a copy of the list, because remove() changes the one that the view holds.
    for (const auto& cell : std::vector(cells()))
        remove(cell);
    for (const auto& item : content)
        add(std::make_shared<WsPluginPrototype>(item));
    updateHeight();
    // Items are compared by pointer, so the selection survives only if the same object is in the
    // new content.
    if (m_selectedItem && !content.contains(m_selectedItem))
        setSelectedItem(nullptr);
}

// ---- The selection ----

void WsPaletteCollectionView::setSelectedItem(const Item& item)
{
    // Selecting the same item again emits no signal.
    if (item == m_selectedItem)
        return;
    m_selectedItem = item;
    update();
    emit selectionChanged();
}

void WsPaletteCollectionView::selectItem(const Item& item)
{
    setFocus();
    setSelectedItem(item);
}

void WsPaletteCollectionView::scrollToSelectedItem()
{
    // A scroll area puts its widget into a viewport, so the area itself is the grandparent.
    auto* area = parentWidget() ? qobject_cast<QScrollArea*>(parentWidget()->parentWidget()) : nullptr;
    for (const auto& cell : cells()) {
        if (!area || !cell->isSelected())
            continue;
        // Margins of half a cell around the middle bring the whole cell into sight, not just its
        // centre.
        const auto middle = cell->frame().center().toPoint();
        area->ensureVisible(middle.x(), middle.y(), cellWidth() / 2, WsPluginPrototype::size.height() / 2);
    }
}

void WsPaletteCollectionView::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
        emit deleteWanted();
    else
        event->ignore();
}

// ---- Appearance ----

// Narrower than usual if all entries then fit into one row. Several rows fill the width.
int WsPaletteCollectionView::cellWidth() const
{
    const int usual = WsPluginPrototype::size.width();
    // Counting at least one entry avoids a division by zero in an empty palette.
    const int fitting = width() / std::max(int(cells().size()), 1);
    if (fitting >= WsPluginPrototype::minWidth)
        return std::min(fitting, usual);
    // Rounds to the nearest number of usual cells. If the usual width were 80 and the minimum 60,
    // 30 entries in a width of 1000 would get 1040 / 80 = 13 per row, each 76 wide.
    const int perRow = std::max((width() + usual / 2) / usual, 1);
    return std::max(width() / perRow, WsPluginPrototype::minWidth);
}

void WsPaletteCollectionView::updateHeight()
{
    // Rounds up, so a partly filled row counts: 27 entries in 13 columns need 3 rows. No entries
    // give a height of 0.
    const int rows = (int(cells().size()) + columns() - 1) / columns();
    setMinimumHeight(rows * WsPluginPrototype::size.height());
}

void WsPaletteCollectionView::resizeEvent(QResizeEvent* event)
{
    CellView::resizeEvent(event);
    updateHeight();
}

void WsPaletteCollectionView::layoutCells()
{
    const QSize size(cellWidth(), WsPluginPrototype::size.height());
    for (int i = 0; const auto& cell : cells()) {
        // Fills row by row with integer division: in 13 columns, index 14 lands in column 1 of row
        // 1, both counted from 0.
        cell->setFrame({QPointF(i % columns() * size.width(), i / columns() * size.height()), QSizeF(size)});
        ++i;
    }
}

// The same background as the stage.
void WsPaletteCollectionView::drawBackground(QPainter& painter) { painter.fillRect(rect(), QColor(0x0D, 0x10, 0x16)); }
