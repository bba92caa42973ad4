// The controls of a channel strip, worked by keys.
#include <algorithm>

#include "corvina/Source/Mixer/Views/Strip/DrawnCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripSliderCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "platform/ui/CellAccessibility.h"

// From top to bottom.
std::vector<std::shared_ptr<Cell>> WsChannelStripView::cellsForKeys()
{
    // Frames and hidden states are results of the layout, so a pending one has to be done before
    // they are read.
    layoutCells();
    std::vector<std::shared_ptr<Cell>> found;
    std::ranges::copy_if(cells(), std::back_inserter(found), [](const auto& cell) {
        return !cell->isHidden() && cell->isEnabled() && cell->isClickable() && !cell->accessibleName.isEmpty();
    });
    // Cells at the same height go from left to right, such as a send and its knob if their tops
    // are equal. Cells with equal corners keep the order in which they were added.
    std::ranges::stable_sort(
        found, {}, [](const auto& cell) { return std::pair(cell->frame().top(), cell->frame().left()); });
    return found;
}

void WsChannelStripView::setCellWithKeys(const std::shared_ptr<Cell>& cell)
{
    m_cellWithKeys = cell;
    setNeedsLayout();
    ::setCellWithKeys(*this, cell);
}

bool WsChannelStripView::stepThroughCells(bool isForwards)
{
    // A cell that has since been hidden or disabled is not found, and stepping starts as if no
    // cell had the keys.
    const auto all = cellsForKeys();
    const auto current = std::ranges::find(all, cellWithKeys());
    const int last = int(all.size()) - 1;
    // With no current cell, forwards gives 0, the first cell, and backwards gives -2. From the
    // last of five cells, forwards gives 5, which is past the end.
    const int index = (current == all.end() ? -1 : int(current - all.begin())) + (isForwards ? 1 : -1);
    setCellWithKeys(index >= 0 && index <= last ? all[size_t(index)] : nullptr);
    // False tells the caller that the step left the strip. Going back from the first cell gives
    // -1, which still counts as inside: no cell has the keys then, but the strip keeps its turn.
    return index >= -1 && index <= last;
}

std::shared_ptr<Cell> WsChannelStripView::cellLike(const Cell& other)
{
    // Matches by accessible name, so the cell of another strip, such as its volume, leads to the
    // same control here. If that control is hidden or missing, the result is null.
    const auto all = cellsForKeys();
    const auto found = std::ranges::find(all, other.accessibleName, &Cell::accessibleName);
    return found == all.end() ? nullptr : *found;
}

bool WsChannelStripView::performKey(int key)
{
    constexpr int page = 10;
    const auto cell = cellWithKeys();
    if (!cell)
        return false;
    const auto slider = std::dynamic_pointer_cast<WsChannelStripSliderCell>(cell);
    switch (key) {
    case Qt::Key_Space:
    case Qt::Key_Return:
    case Qt::Key_Enter: cell->click(); return true;
    case Qt::Key_Escape: setCellWithKeys(nullptr); return true;
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
        // The arrow and page keys count as handled on other cells too, so they do nothing else
        // while a button has the keys.
        if (slider) {
            const int steps = key == Qt::Key_PageUp || key == Qt::Key_PageDown ? page : 1;
            slider->step(key == Qt::Key_Up || key == Qt::Key_PageUp ? steps : -steps);
        }
        return true;
    default: return false;
    }
}

// Only while the mixer has the keyboard focus.
void WsChannelStripView::layOutKeyRing()
{
    const auto cell = cellWithKeys();
    const bool isShown = cell && !cell->isHidden() && parentWidget() && parentWidget()->hasFocus();
    // The ring is one pixel larger on each side than the cell. Its line, 2 pixels wide, is
    // centered on the edge of the cell and so just fits into this frame.
    if (isShown)
        m_keyRing->setFrame(cell->frame().adjusted(-1, -1, 1, 1));
    m_keyRing->setHidden(!isShown);
}
