// A widget of many parts that are no widgets themselves: a channel strip, a pane header, a row of tabs, a keyboard. The
// view lays out its cells, draws them, and hands them the mouse. Main thread only.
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

    // Cells are drawn in the order in which they were added; the last one under the mouse gets the click.
    template <std::derived_from<Cell> T>
    std::shared_ptr<T> add(std::shared_ptr<T> cell)
    {
        insert(m_cells, cell);
        return cell;
    }
    // Halos, drop guides and insertion lines: drawn above all cells, and the mouse does not see them.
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

    // Has layoutCells() called before the view is next drawn or clicked. Called when something has changed that decides
    // about frames; a new size and added or removed cells are seen to.
    void setNeedsLayout();

    // Lets the user edit a text in place. Return or a click anywhere else takes the text, if it was changed; Escape
    // drops it. Answers the field, which goes away by itself, for fonts and alignment.
    TextField* editText(const QRectF& rect, const QString& text, std::function<void(const QString&)> take);

    // What a drag of the cell shows under the mouse: its picture, a little transparent.
    QPixmap dragImage(const std::shared_ptr<Cell>& cell);

protected:
    // Gives each cell its frame, or hides it, in one walk through the view. Nothing else does.
    virtual void layoutCells() {}
    virtual void drawBackground(QPainter& /*painter*/) {}

    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    // A click that no cell takes is left to the parent widget.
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
