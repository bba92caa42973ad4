// A row of tiles, which are widgets that stand side by side, each as wide as its size hint. The user selects them by
// click: with Ctrl one more or less, with Shift all between, and beside the tiles none. A class of its own says which of
// them the user can drag to another place. Main thread only.
//
// A tile that leaves a press of the mouse to its parent is selected by it.
#pragma once

#include <QList>
#include <QPointer>
#include <QWidget>

class TileView : public QWidget {
    Q_OBJECT
public:
    explicit TileView(QWidget* parent = nullptr);

    const QList<QWidget*>& tiles() const { return m_tiles; }
    // Shows these tiles in this order. Those that are there already stay as they are, selected or not; the others go,
    // and are deleted. What changes of the selection is announced once.
    void setTiles(const QList<QWidget*>& tiles);

    // Ascending.
    QList<int> selectionIndexes() const;
    void setSelectionIndexes(const QList<int>& indexes);
    // In the order of the row.
    QList<QWidget*> selectedTiles() const;
    // The last of them, or null.
    QWidget* selectedTile() const;
    void selectAll();
    void deselectAll() { setSelectionIndexes({}); }
    // Selects the tile before the first or behind the last one that is selected; without a selection, that at the end
    // where the way begins.
    bool canMoveSelection(int direction) const { return indexBeside(direction) >= 0; }
    void moveSelection(int direction, bool extends);

    // Within a scroll area.
    void scrollTileToVisible(QWidget* tile);

    // All tiles side by side, or the size of a scroll area around them if that is larger.
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }
    // To be called when tiles have another size hint.
    void updateSize();

signals:
    void selectionDidChange();
    // The tiles have other places or sizes.
    void didLayOut();

protected:
    // Whether the user may drag the tile, and to which places.
    virtual bool canReorderTile(QWidget* /*tile*/) const { return false; }
    virtual bool canMoveTileToIndex(QWidget* /*tile*/, int /*index*/) const { return true; }
    // The user has moved the tile, which stands there now.
    virtual void didMoveTileFromIndexToIndex(QWidget* /*tile*/, int /*from*/, int /*to*/) {}
    virtual void tileSelectionDidChange(QWidget* /*tile*/, bool /*isSelected*/) {}

    // The index of the tile there, or -1.
    int indexOfTileAt(QPoint point) const;

    void resizeEvent(QResizeEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    void layoutTiles();
    void select(const QList<QWidget*>& tiles);
    int indexBeside(int direction) const;
    void dragTo(QPoint point);
    void endDrag(bool isDropped);

    QList<QWidget*> m_tiles;
    QList<QWidget*> m_selected;
    QPointer<QWidget> m_anchor;  // where a selection with Shift begins

    // The tile that is held. It has left its place once the mouse has moved far enough.
    QPointer<QWidget> m_held;
    QPoint m_pressPoint;
    int m_heldIndex = 0;  // its place before
    int m_homeX = 0;
    int m_heldX = 0;
    bool m_isDragging = false;
};
