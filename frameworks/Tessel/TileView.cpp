/*
 * Keeps a row of child widgets in one list, m_tiles, from which positions, indexes and the order
 * of the children are derived. Changes of the selection end in select(), which compares old and
 * new, tells the subclass about the tiles concerned and emits one signal. A plain left press also
 * remembers the held tile; once the mouse has moved far enough, dragTo() reorders m_tiles while
 * the button is down, and endDrag() keeps that order or restores the former one. Only a finished
 * move reaches didMoveTileFromIndexToIndex().
 */
#include "frameworks/Tessel/TileView.h"

#include <QApplication>
#include <QMouseEvent>
#include <QScrollArea>
#include <QThread>
#include <QTimer>
#include <algorithm>
#include <chrono>
#include <utility>

#include "platform/ui/ancestorOfType.h"

namespace {

// Deferred until no nested event loop runs: a dialog may have been opened by a click on the tile, or by its menu, which
// Qt still uses when the dialog returns.
void deleteAtRest(QWidget* tile)
{
    constexpr std::chrono::milliseconds pause(100);
    // The program's own event loop has level 1, a dialog's loop at least 2. The tile is the
    // timer's context, so a tile deleted meanwhile cancels the next try.
    if (QThread::currentThread()->loopLevel() > 1)
        QTimer::singleShot(pause, tile, [tile] { deleteAtRest(tile); });
    else
        tile->deleteLater();
}

}  // namespace

TileView::TileView(QWidget* parent) : QWidget(parent) { setFocusPolicy(Qt::StrongFocus); }

// ---- Tiles ----

void TileView::setTiles(const QList<QWidget*>& tiles)
{
    // m_heldIndex counts in the old list, so a drag must end before that list is replaced.
    if (m_held && tiles != m_tiles)
        endDrag(false);
    const auto former = std::exchange(m_tiles, tiles);
    // m_selected itself still holds the removed tiles until select() compares: if a selected tile
    // goes, that alone makes select() announce a change.
    auto selected = m_selected;
    for (auto* tile : former) {
        if (m_tiles.contains(tile))
            continue;
        selected.removeOne(tile);
        tile->hide();
        deleteAtRest(tile);
    }
    for (auto* tile : m_tiles) {
        // setParent() hides a widget; layoutTiles() shows it again.
        if (tile->parentWidget() != this)
            tile->setParent(this);
    }
    raiseTilesInOrder();
    updateSize();
    select(selected);
}

// Screen readers use this order.
void TileView::raiseTilesInOrder()
{
    for (auto* tile : std::as_const(m_tiles))
        tile->raise();
}

QSize TileView::sizeHint() const
{
    QSize size(0, 0);
    for (const auto* tile : m_tiles)
        size = {size.width() + tile->sizeHint().width(), std::max(size.height(), tile->sizeHint().height())};
    return size;
}

void TileView::updateSize()
{
    updateGeometry();
    setMinimumSize(sizeHint());
    // The widths of tiles can change while the view keeps its size, and then no resize event
    // comes.
    layoutTiles();
}

void TileView::layoutTiles()
{
    int x = 0;
    for (auto* tile : std::as_const(m_tiles)) {
        const int width = tile->sizeHint().width();
        // The held tile follows the mouse, but its width still counts in x, which leaves a gap
        // where it would drop.
        tile->setGeometry(m_isDragging && tile == m_held ? m_heldX : x, 0, width, height());
        tile->show();
        x += width;
    }
    emit didLayOut();
}

void TileView::resizeEvent(QResizeEvent* /*event*/) { layoutTiles(); }

int TileView::indexOfTileAt(QPoint point) const
{
    const auto found = std::ranges::find_if(m_tiles, [&](const auto* tile) { return tile->geometry().contains(point); });
    return found == m_tiles.end() ? -1 : int(found - m_tiles.begin());
}

void TileView::scrollTileToVisible(QWidget* tile)
{
    if (auto* area = ancestorOfType<QScrollArea>(parentWidget()))
        area->ensureWidgetVisible(tile, 0, 0);
}

// ---- Selection ----

QList<QWidget*> TileView::selectedTiles() const
{
    QList<QWidget*> selected;
    std::ranges::copy_if(m_tiles, std::back_inserter(selected), [&](auto* tile) { return m_selected.contains(tile); });
    return selected;
}

QWidget* TileView::selectedTile() const
{
    const auto selected = selectedTiles();
    return selected.isEmpty() ? nullptr : selected.last();
}

QList<int> TileView::selectionIndexes() const
{
    QList<int> indexes;
    for (int index = 0; index < m_tiles.size(); ++index)
        if (m_selected.contains(m_tiles[index]))
            indexes.append(index);
    return indexes;
}

void TileView::setSelectionIndexes(const QList<int>& indexes)
{
    QList<QWidget*> tiles;
    for (const int index : indexes)
        if (index >= 0 && index < m_tiles.size())
            tiles.append(m_tiles[index]);
    select(tiles);
}

void TileView::selectAll() { select(m_tiles); }

void TileView::select(const QList<QWidget*>& tiles)
{
    // Set first, so that the hook and the signal's receivers already find the new selection.
    const auto former = std::exchange(m_selected, tiles);
    bool isChanged = std::ranges::any_of(former, [&](auto* tile) { return !m_tiles.contains(tile); });
    for (auto* tile : std::as_const(m_tiles)) {
        const bool isSelected = tiles.contains(tile);
        if (isSelected == former.contains(tile))
            continue;
        isChanged = true;
        tileSelectionDidChange(tile, isSelected);
    }
    if (isChanged)
        emit selectionDidChange();
}

int TileView::indexBeside(int direction) const
{
    const auto selected = selectionIndexes();
    const int count = int(m_tiles.size());
    // With no tiles, both directions give -1.
    if (selected.isEmpty())
        return direction > 0 && count > 0 ? 0 : count - 1;
    const int outermost = direction > 0 ? selected.last() : selected.first();
    const int index = outermost + direction;
    if (index >= 0 && index < count)
        return index;
    // With 1, 2 and 3 of four tiles selected, going right finds no 4 and returns 3; with 3 alone
    // it returns -1.
    return selected.size() > 1 ? outermost : -1;
}

void TileView::moveSelection(int direction, bool extends)
{
    const int index = indexBeside(direction);
    const auto selected = selectionIndexes();
    if (index < 0 || (extends && selected.contains(index)))
        return;
    setSelectionIndexes((extends ? selected : QList<int>()) + QList<int> {index});
    m_anchor = m_tiles[index];
    scrollTileToVisible(m_tiles[index]);
}

// ---- Mouse ----

void TileView::mousePressEvent(QMouseEvent* event)
{
    const int index = indexOfTileAt(event->position().toPoint());
    if (index < 0)
        return deselectAll();
    auto* tile = m_tiles[index];
    if (event->modifiers() & Qt::ShiftModifier && m_anchor) {
        // From anchor 1, a click on 3 gives mid(1, 3), tiles 1 to 3. An anchor that has left the
        // row has index -1, and the range then starts at tile 0. The anchor itself stays for the
        // next Shift+click.
        const auto [first, last] = std::minmax({index, int(m_tiles.indexOf(m_anchor.data()))});
        return select(m_tiles.mid(std::max(first, 0), last - std::max(first, 0) + 1));
    }
    m_anchor = tile;
    if (event->modifiers() & Qt::ControlModifier) {
        auto tiles = m_selected;
        if (!tiles.removeOne(tile))
            tiles.append(tile);
        return select(tiles);
    }
    if (event->button() == Qt::LeftButton) {
        m_held = tile;
        m_heldIndex = index;
        m_pressPoint = event->position().toPoint();
    }
    select({tile});
}

void TileView::mouseMoveEvent(QMouseEvent* event)
{
    if (!m_held)
        return;
    if (!(event->buttons() & Qt::LeftButton))
        return endDrag(false);
    const auto point = event->position().toPoint();
    if (!m_isDragging) {
        if (std::abs(point.x() - m_pressPoint.x()) < QApplication::startDragDistance())
            return;
        // Forgetting the tile keeps further moves from asking again until the next press.
        if (!canReorderTile(m_held)) {
            m_held = nullptr;
            return;
        }
        m_isDragging = true;
        m_homeX = m_held->x();
        m_held->raise();
    }
    dragTo(point);
}

// Other tiles make room once the dragged tile covers half of them.
void TileView::dragTo(QPoint point)
{
    // std::clamp needs an upper bound that is not below the lower one, even if the view is
    // narrower than the tile.
    m_heldX = std::clamp(m_homeX + point.x() - m_pressPoint.x(), 0, std::max(width() - m_held->width(), 0));
    int index = 0;
    int x = 0;
    for (const auto* tile : std::as_const(m_tiles)) {
        if (tile == m_held)
            continue;
        const int width = tile->sizeHint().width();
        // x runs as if the held tile were taken out. With widths of 40, the others have their
        // middles at 20, 60 and 100; a held tile at 80 has passed two of them and gets index 2.
        index += x + width / 2 < m_heldX;
        x += width;
    }
    const auto present = m_tiles.indexOf(m_held.data());
    if (index != present && canMoveTileToIndex(m_held, index))
        m_tiles.move(present, index);
    layoutTiles();
    scrollTileToVisible(m_held);
}

void TileView::mouseReleaseEvent(QMouseEvent* /*event*/) { endDrag(true); }
// A scroll area does not notice that a hidden view changes its size.
void TileView::showEvent(QShowEvent* /*event*/) { updateGeometry(); }
void TileView::hideEvent(QHideEvent* /*event*/) { endDrag(false); }

void TileView::endDrag(bool isDropped)
{
    // Clearing the held tile makes a second call do nothing, such as for the release that follows
    // after the view was hidden.
    auto* tile = std::exchange(m_held, nullptr).data();
    if (!tile || !std::exchange(m_isDragging, false))
        return;
    const int index = int(m_tiles.indexOf(tile));
    if (!isDropped)
        m_tiles.move(index, m_heldIndex);
    raiseTilesInOrder();
    layoutTiles();
    // Called last, so that the override finds the final order and no drag.
    if (isDropped && index != m_heldIndex)
        didMoveTileFromIndexToIndex(tile, m_heldIndex, index);
}
