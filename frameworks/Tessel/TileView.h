// A row of widgets (tiles), each as wide as its size hint. A click selects a tile; Ctrl+click toggles it, Shift+click
// selects a range, and a click beside the tiles clears the selection. Subclasses define which tiles can be reordered by
// dragging. Main thread only.
//
// A tile is selected by a mouse press if it does not handle the press itself.
#pragma once

#include <QList>
#include <QPointer>
#include <QWidget>

class TileView : public QWidget {
    Q_OBJECT
public:
    explicit TileView(QWidget* parent = nullptr);

    const QList<QWidget*>& tiles() const { return m_tiles; }
    // Shows these tiles in this order. Existing tiles keep their selection; tiles that are not in the list are deleted.
    // A change of the selection is announced once.
    void setTiles(const QList<QWidget*>& tiles);

    // In ascending order.
    QList<int> selectionIndexes() const;
    void setSelectionIndexes(const QList<int>& indexes);
    // In the order of the row.
    QList<QWidget*> selectedTiles() const;
    // The last selected tile, or null.
    QWidget* selectedTile() const;
    void selectAll();
    void deselectAll() { setSelectionIndexes({}); }
    // Moves the selection to the tile before the first or after the last selected one. Without a selection, starts with
    // the first or last tile, depending on the direction.
    bool canMoveSelection(int direction) const { return indexBeside(direction) >= 0; }
    void moveSelection(int direction, bool extends);

    // Scrolls the surrounding scroll area.
    void scrollTileToVisible(QWidget* tile);

    // The total size of all tiles, but at least the size of the surrounding scroll area.
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }
    // Call it when size hints of tiles have changed.
    void updateSize();

signals:
    void selectionDidChange();
    // Emitted when tiles have moved or changed their size.
    void didLayOut();

protected:
    // Whether the user can drag the tile, and to which positions.
    virtual bool canReorderTile(QWidget* /*tile*/) const { return false; }
    virtual bool canMoveTileToIndex(QWidget* /*tile*/, int /*index*/) const { return true; }
    // Called after the user has moved the tile.
    virtual void didMoveTileFromIndexToIndex(QWidget* /*tile*/, int /*from*/, int /*to*/) {}
    virtual void tileSelectionDidChange(QWidget* /*tile*/, bool /*isSelected*/) {}

    // The index of the tile at that point, or -1.
    int indexOfTileAt(QPoint point) const;

    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void raiseTilesInOrder();
    void layoutTiles();
    void select(const QList<QWidget*>& tiles);
    // Of several selected tiles, the outermost if there is none beside it: so that one is selected alone again.
    int indexBeside(int direction) const;
    void dragTo(QPoint point);
    void endDrag(bool isDropped);

    QList<QWidget*> m_tiles;
    QList<QWidget*> m_selected;
    QPointer<QWidget> m_anchor;  // start of a range selection with Shift

    // The tile under the pressed mouse button. The drag starts once the mouse has moved far enough.
    QPointer<QWidget> m_held;
    QPoint m_pressPoint;
    int m_heldIndex = 0;  // its original index
    int m_homeX = 0;
    int m_heldX = 0;
    bool m_isDragging = false;
};
