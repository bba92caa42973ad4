// A widget that consists of many lightweight cells: a channel strip, a pane header, a row of tabs, a keyboard. The view
// lays out and draws its cells and passes mouse events to them. Main thread only.
//
//     class StripView : public CellView {
//     public:
//         StripView()
//         {
//             m_mute = add(std::make_shared<MuteCell>());
//             m_mute->toolTip = tr("Mute");
//             m_mute->action = [this](Click) { editor()->setMuted(!channel()->isMuted()); };
//         }
//
//     protected:
//         void layoutCells() override { m_mute->setFrame({0, height() - 20, 20, 20}); }
//     };
#pragma once

#include <QWidget>
#include <concepts>
#include <functional>
#include <memory>
#include <vector>

#include "platform/ui/Cell.h"

class TextField;

class CellView : public QWidget {
    Q_OBJECT
public:
    explicit CellView(QWidget* parent = nullptr);
    ~CellView() override;

    // Cells are drawn in the order in which they were added; the topmost one under the mouse receives the click.
    template <std::derived_from<Cell> T>
    std::shared_ptr<T> add(std::shared_ptr<T> cell)
    {
        insert(m_cells, cell);
        return cell;
    }
    // For halos, drop guides and insertion lines: drawn above all cells and ignored by the mouse.
    template <std::derived_from<Cell> T>
    std::shared_ptr<T> addOverlay(std::shared_ptr<T> cell)
    {
        insert(m_overlays, cell);
        return cell;
    }
    void remove(const std::shared_ptr<Cell>& cell);
    const std::vector<std::shared_ptr<Cell>>& cells() const { return m_cells; }

    // The visible cell at that point, or null.
    std::shared_ptr<Cell> cellAt(QPointF point);

    // Schedules layoutCells() before the view is next drawn or clicked. Call it when anything that affects frames has
    // changed, except the view's size and the list of cells, which are handled automatically.
    void setNeedsLayout();

    // Opens a text field for editing in place. Return or a click elsewhere commits what the user has typed; Escape
    // cancels. Returns the field so that its font and alignment can be set; it deletes itself.
    TextField* editText(const QRectF& rect, const QString& text, std::function<void(const QString&)> take);

    // The slightly transparent picture of the cell that follows the mouse during a drag.
    QPixmap dragImage(const std::shared_ptr<Cell>& cell);

protected:
    // Sets the frame of every cell, or hides it. All layout belongs here.
    virtual void layoutCells() {}
    virtual void drawBackground(QPainter& /*painter*/) {}

    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    // Clicks that no cell accepts are passed to the parent widget.
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    friend class Cell;
    using Cells = std::vector<std::shared_ptr<Cell>>;

    void insert(Cells& cells, const std::shared_ptr<Cell>& cell);
    void layoutIfNeeded();
    void cellChanged(const Cell& cell);
    void press(QMouseEvent& event);
    void stopTracking(bool mouseIsUp);

    Cells m_cells;
    Cells m_overlays;
    std::shared_ptr<Cell> m_trackedCell;
    bool m_needsLayout = true;
    bool m_isLayingOut = false;
};
