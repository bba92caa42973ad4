// Rows of equally large buttons that the user can put into another order: with Ctrl held, a movable button is dragged
// to its new place, and the others make room. The arrow keys go from button to button, Space clicks. Main thread only.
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

    // The buttons in their order, row by row.
    const std::vector<std::shared_ptr<JxMovableButtonCell>>& buttons() const { return m_buttons; }
    std::shared_ptr<JxMovableButtonCell> addButton();

    int columns() const { return m_columns; }
    void setColumns(int columns);
    void setCellSize(const QSizeF& size, const QSizeF& spacing = {});
    QSize sizeHint() const override;

    // True while the user drags a button to another place.
    bool inMoveMode() const { return m_movedButton != nullptr; }
    // Puts the buttons back into the order that they had before.
    void abortMoveMode();

    // The cell that the keyboard clicks, or null when none can be clicked.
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
