// A grid of buttons of equal size that the user can reorder: with Ctrl held, a movable button can be dragged to a new
// place, and the others make room. Arrow keys move the focus, Space clicks. Main thread only.
//
//     DfDragMatrix matrix;
//     matrix.setCellSize(keyword.size());
//     for (int i = 0; i < rows * columns; ++i)
//         setUpJxButtonCell(*matrix.addButton(), JxButtonStyle::Toggle, keywordImage);
//     matrix.setColumns(columns);
//     connect(&matrix, &DfDragMatrix::reordered, this, &LoopBrowser::saveKeywords);
#pragma once

#include <memory>
#include <vector>

#include "frameworks/KxCore/ui/JxButtonCell.h"
#include "platform/ui/CellView.h"

class DfDragMatrix;

class JxMovableButtonCell : public JxButtonCell {
public:
    bool isMovable = true;

protected:
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    DfDragMatrix* matrix() const;
    bool m_isDragged = false;
};

class DfDragMatrix : public CellView {
    Q_OBJECT
public:
    explicit DfDragMatrix(QWidget* parent = nullptr);

    // The buttons in order, row by row.
    const std::vector<std::shared_ptr<JxMovableButtonCell>>& buttons() const { return m_buttons; }
    std::shared_ptr<JxMovableButtonCell> addButton();

    int columns() const { return m_columns; }
    void setColumns(int columns);
    void setCellSize(const QSizeF& size, const QSizeF& spacing = {});
    QSize sizeHint() const override;

    // True while the user is dragging a button.
    bool inMoveMode() const { return m_movedButton != nullptr; }
    // Cancels the drag and restores the previous order.
    void abortMoveMode();

    // The cell with the keyboard focus; null if no cell is clickable.
    std::shared_ptr<Cell> keyCell() const;

signals:
    void reordered();

protected:
    void layoutCells() override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    friend class JxMovableButtonCell;
    std::shared_ptr<Cell> cellBeside(const Cell& cell, QPoint direction) const;
    void startMoving(const JxMovableButtonCell& button);
    void moveTo(QPointF point);
    void stopMoving();

    std::vector<std::shared_ptr<JxMovableButtonCell>> m_buttons;
    std::vector<std::shared_ptr<JxMovableButtonCell>> m_formerOrder;
    const JxMovableButtonCell* m_movedButton = nullptr;
    std::weak_ptr<Cell> m_keyCell;
    int m_columns = 1;
    QSizeF m_cellSize {80, 20};
    QSizeF m_spacing;
};
