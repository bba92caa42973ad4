#include "corvina/Source/Workspace/Palette/WsPaletteCollectionView.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollArea>
#include <algorithm>

#include "corvina/Source/Workspace/Palette/WsPaletteCollectionViewItem.h"
#include "corvina/Source/Workspace/Palette/WsPluginPrototype.h"
#include "frameworks/Tessel/theme.h"

WsPaletteCollectionView::WsPaletteCollectionView(WsDocument& document, QWidget* parent)
    : CellView(parent), m_document(document)
{
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleName(tr("Palette"));
}

void WsPaletteCollectionView::setContent(const QList<Item>& content)
{
    for (const auto& cell : std::vector(cells()))
        remove(cell);
    for (const auto& item : content)
        add(std::make_shared<WsPluginPrototype>(item));
    updateHeight();
    if (m_selectedItem && !content.contains(m_selectedItem))
        setSelectedItem(nullptr);
}

// ---- The selection ----

void WsPaletteCollectionView::setSelectedItem(const Item& item)
{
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
    auto* area = parentWidget() ? qobject_cast<QScrollArea*>(parentWidget()->parentWidget()) : nullptr;
    for (const auto& cell : cells()) {
        if (!area || !cell->isSelected())
            continue;
        const auto middle = cell->frame().center().toPoint();
        area->ensureVisible(middle.x(), middle.y(), WsPluginPrototype::size.width() / 2,
            WsPluginPrototype::size.height() / 2);
    }
}

void WsPaletteCollectionView::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
        emit deleteWanted();
    else
        event->ignore();
}

// ---- Its look ----

int WsPaletteCollectionView::columns() const { return std::max(1, width() / WsPluginPrototype::size.width()); }

void WsPaletteCollectionView::updateHeight()
{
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
    const auto size = WsPluginPrototype::size;
    for (int i = 0; const auto& cell : cells()) {
        cell->setFrame({QPointF(i % columns() * size.width(), i / columns() * size.height()), QSizeF(size)});
        ++i;
    }
}

// The same ground as that of the stage.
void WsPaletteCollectionView::drawBackground(QPainter& painter) { painter.fillRect(rect(), QColor(0x0D, 0x10, 0x16)); }
