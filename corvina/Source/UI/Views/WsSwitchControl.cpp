/*
 * Builds a row of toggle cells and keeps selection, dividers and layout in step. Both configuring
 * functions create cells and hand them to setButtonCellsAndDividerCells(), which ties each
 * button's callbacks to its index. A click runs the action, which selects the button and then
 * emits clicked(); a change of a button's state reaches the dividers through mirrorInDividers().
 * Divider i lies between buttons i and i + 1, and selection, highlighting, tool tips and layout
 * rely on that.
 */
#include "corvina/Source/UI/Views/WsSwitchControl.h"

#include <QMouseEvent>
#include <algorithm>

#include "corvina/Source/UI/Cells/WsSegmentButtonCell.h"

namespace {

// The desktop activates a window before it delivers the click.
constexpr std::chrono::milliseconds activationToClick(50);

template <typename T = WsSwitchButtonCell>
std::shared_ptr<T> toggleWithImage(WsImageSet image)
{
    auto cell = std::make_shared<T>();
    cell->style = JxButtonStyle::Toggle;
    cell->setImageID(image);
    return cell;
}

// Visible, but ignored by clicks and screen readers.
class DividerCell : public WsSwitchButtonCell {
    bool isClickable() const override { return false; }
    bool startTracking(QPointF, Click) override { return true; }
    void continueTracking(QPointF) override {}
    void stopTracking(bool) override {}
};

WsSwitchControl::ButtonCells dividersFor(size_t buttonCount, WsImageSet image)
{
    WsSwitchControl::ButtonCells dividers;
    // Starts at 1 so that no buttons give no dividers; buttonCount - 1 would wrap around for an
    // unsigned zero.
    for (size_t i = 1; i < buttonCount; ++i)
        dividers.push_back(toggleWithImage<DividerCell>(image));
    return dividers;
}

}  // namespace

void WsSwitchControl::setButtonCellsAndDividerCells(ButtonCells buttons, ButtonCells dividers)
{
    while (!cells().empty())
        remove(cells().back());
    m_buttonCells = std::move(buttons);
    m_dividerCells = std::move(dividers);
    // Cells from outside may be of any button type, while divideWidth() needs
    // WsSegmentButtonCells. configureAsSegmentedTextButtonSwitch() therefore sets this again after
    // its call.
    m_divideFrameWidthForCells = false;
    for (int index = 0; index < buttonCount(); ++index) {
        const auto button = add(m_buttonCells[size_t(index)]);
        button->didChangeState = [this, index] { mirrorInDividers(index); };
        // The selection changes before the signal, so a slot that asks for selectedIndex() gets
        // the new one.
        button->action = [this, index](Click) {
            setSelectedIndex(index);
            emit clicked(index);
        };
    }
    for (const auto& divider : m_dividerCells)
        add(divider);
    // Selects without emitting clicked(), as does every direct call of setSelectedIndex().
    setSelectedIndex(0);
    updateGeometry();
}

void WsSwitchControl::configForButtonCells(const std::vector<WsImageSet>& buttons, WsImageSet divider)
{
    ButtonCells cells;
    for (const auto image : buttons)
        cells.push_back(toggleWithImage(image));
    setButtonCellsAndDividerCells(cells, dividersFor(cells.size(), divider));
}

void WsSwitchControl::configureAsSegmentedTextButtonSwitch(
    WsImageSet leftCap, WsImageSet rightCap, WsImageSet segment, WsImageSet divider, int buttonCount)
{
    ButtonCells cells;
    for (int i = 0; i < buttonCount; ++i) {
        const auto cell = toggleWithImage<WsSegmentButtonCell>(segment);
        // A single button is both first and last and gets both caps.
        cell->setCapImageIDs(i == 0 ? leftCap : WsImageSet::None, i == buttonCount - 1 ? rightCap : WsImageSet::None);
        cell->showsTitle = true;
        cells.push_back(cell);
    }
    setButtonCellsAndDividerCells(cells, dividersFor(cells.size(), divider));
    m_divideFrameWidthForCells = true;
}

void WsSwitchControl::setToolTipForButtonCellWithIndex(const QString& text, int index)
{
    buttonCell(index).toolTip = text;
    // The last button has no divider after it.
    if (index < int(m_dividerCells.size()))
        dividerCell(index).toolTip = text;
}

void WsSwitchControl::setSelectedIndex(int index)
{
    m_selectedIndex = index;
    const bool isButton = index >= 0 && index < buttonCount();
    for (int i = 0; i < buttonCount(); ++i)
        buttonCell(i).setOn(i == index);
    // Turns on the dividers on both sides of the selected button. With four buttons and index 2,
    // these are dividers 1 and 2; with index 0, only divider 0.
    for (int i = 0; i < int(m_dividerCells.size()); ++i)
        dividerCell(i).setOn(isButton && (i == index || i == index - 1));
}

// The dividers next to the selected button look pressed when it is pressed.
void WsSwitchControl::mirrorInDividers(int index)
{
    // Only the selected button may change the highlights; a press on a neighbour would otherwise
    // alter the divider that they share.
    if (!buttonCell(index).isOn())
        return;
    // The bounds drop the missing divider at either end: of three buttons, button 0 has divider 0,
    // button 1 has 0 and 1, and button 2 has only 1.
    for (int i = std::max(index - 1, 0); i <= index && i < int(m_dividerCells.size()); ++i)
        dividerCell(i).setHighlighted(buttonCell(index).isPressed());
}

bool WsSwitchControl::showsDisabledWhenNotMainWindow() const
{
    // One such button is enough; the dividers are not asked.
    return std::ranges::any_of(m_buttonCells, &WsSwitchButtonCell::showsDisabledWhenNotMainWindow);
}

void WsSwitchControl::setShowsDisabledWhenNotMainWindow(bool showsDisabled)
{
    for (const auto* cells : {&m_buttonCells, &m_dividerCells}) {
        for (const auto& cell : *cells)
            cell->showsDisabledWhenNotMainWindow = showsDisabled;
    }
    update();
}

QSize WsSwitchControl::sizeHint() const
{
    QSizeF size(0, 0);
    for (const auto* cells : {&m_buttonCells, &m_dividerCells}) {
        // Widths add up and the greatest height counts: two buttons of 30 by 20 and a divider of 1
        // by 22 give 61 by 22.
        for (const auto& cell : *cells)
            size = {size.width() + cell->cellSize().width(), std::max(size.height(), cell->cellSize().height())};
    }
    return size.toSize();
}

void WsSwitchControl::layoutCells()
{
    // Has to come first, because the placing below reads the cell sizes that this sets.
    if (m_divideFrameWidthForCells && buttonCount() > 0)
        divideWidth();
    double x = 0;
    const auto place = [&](WsSwitchButtonCell& cell) {
        cell.setFrame({QPointF(x, 0), cell.cellSize()});
        // For a QRectF, right() is exactly x plus width, so the next cell starts without a gap or
        // an overlap.
        x = cell.frame().right();
    };
    for (int index = 0; index < buttonCount(); ++index) {
        place(buttonCell(index));
        if (index < int(m_dividerCells.size()))
            place(dividerCell(index));
    }
}

// Each divider takes one point; the last button gets the remaining width.
void WsSwitchControl::divideWidth()
{
    const int count = buttonCount();
    // At width 200 with three buttons, the share is (200 - 3) / 3 = 65. The last button starts at
    // 2 * 66 = 132 and gets 68, which takes up what the division dropped.
    const int share = (width() - count) / count;
    // The cast is unchecked and holds only while m_divideFrameWidthForCells is set.
    for (int index = 0; index < count; ++index)
        static_cast<WsSegmentButtonCell&>(buttonCell(index))
            .setWidth(index + 1 < count ? share : width() - index * (share + 1));
}

bool WsSwitchControl::event(QEvent* event)
{
    if (event->type() == QEvent::WindowActivate && underMouse())
        m_activatingClick.setRemainingTime(activationToClick);
    return WsSwitchButtonView::event(event);
}

void WsSwitchControl::mousePressEvent(QMouseEvent* event)
{
    // A timer that was never started counts as expired, so clicks work before any activation has
    // been seen.
    if (m_acceptsFirstMouse || m_activatingClick.hasExpired())
        WsSwitchButtonView::mousePressEvent(event);
    event->accept();  // prevents dragging the window
}
