/*
 * Paints one tab and turns mouse tracking into selecting, dragging and closing. The state lives in
 * the WsTabbedViewObject and is read afresh at each drawing; only the measured widths are cached
 * here, so tabDidChange must run after a change of title, image or close button. A press goes
 * through startTracking, continueTracking for each move, and stopTracking, which decides between a
 * click and the end of a drag. Typed text is committed before a tab is selected, dragged or
 * closed.
 */
#include "corvina/Source/Controllers/Focus/WsPaneTabViewTabView.h"

#include <QFontMetricsF>
#include <QPainter>
#include <QPainterPath>
#include <utility>

#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "frameworks/Tessel/theme.h"
#include "platform/ui/TextField.h"

namespace {

constexpr double radius = 5;
// A drag that ends within this distance is a click.
constexpr double clickDistance = 8;
constexpr double smallestWidth = 100;
// The room beside the title for both sides together, as it is added once to the wanted width.
constexpr double sides = 40;
constexpr double imageGap = 4;

QFont titleFont() { return theme::font(9, true); }

}  // namespace

void WsPaneTabDeleteButton::draw(QPainter& painter)
{
    Picture::named(isPressed() ? "TabClose_Pressed" : "TabClose").draw(painter, frame());
}

// Typed text that is committed while the mouse is down is an undo step of its own, and not part of closing.
bool WsPaneTabDeleteButton::startTracking(QPointF point, Click click)
{
    commitEditing();
    return Cell::startTracking(point, click);
}

WsPaneTabViewTabView::WsPaneTabViewTabView(WsTabbedViewObject& tabObject)
    : m_tabObject(tabObject), m_deleteButton(std::make_shared<WsPaneTabDeleteButton>())
{
    isTab = true;
    // The action belongs to the button, which belongs to this cell. Closing the tab can release
    // the cell, so the local pointer keeps both until the action has returned. The pane is looked
    // up after the commit and can be null.
    m_deleteButton->action = [this](Click) {
        const auto keptAlive = shared_from_this();
        commitEditing();
        if (auto* shown = pane())
            shown->closeTab(shown->tabOf(m_tabObject));
    };
}

void WsPaneTabViewTabView::tabDidChange()
{
    accessibleName = m_tabObject.title();
    toolTip = m_tabObject.tooltip();
    setEnabled(!m_tabObject.disabled());
    m_deleteButton->accessibleName = WsPaneTabView::tr("Close %1").arg(m_tabObject.title());
    m_titleWidth = QFontMetricsF(titleFont()).horizontalAdvance(m_tabObject.title());
    const auto& image = m_tabObject.image();
    // Without an image or a close button, a title of 85.3 gives 125.3, rounded up to 126. A title
    // of 40 gives 80, which is raised to the smallest width of 100.
    const double wanted = sides + m_titleWidth + (image ? image.size().width() + imageGap : 0)
        + (m_tabObject.closable() ? Picture::named("TabClose").size().width() : 0);
    m_minimumWidth = std::max(smallestWidth, std::ceil(wanted));
    setNeedsDisplay();
}

void WsPaneTabViewTabView::setIsBeforeSelected(bool isBeforeSelected)
{
    if (std::exchange(m_isBeforeSelected, isBeforeSelected) != isBeforeSelected)
        setNeedsDisplay();
}

// ---- Drawing ----

void WsPaneTabViewTabView::draw(QPainter& painter)
{
    if (!m_tabObject.isDragging())  // while dragged, the pane draws it above the others
        drawTab(painter);
}

void WsPaneTabViewTabView::drawTab(QPainter& painter) const
{
    m_tabObject.isSelected() ? drawSelected(painter) : drawUnselected(painter);
    // Comes after the background, which would otherwise cover this line.
    painter.fillRect(QRectF(frame().topLeft(), QSizeF(frame().width(), 1)), theme::color("tabLineColor"));
    drawTitle(painter);
}

void WsPaneTabViewTabView::drawSelected(QPainter& painter) const
{
    if (pane()->style() == WsPaneTabView::Style::Raised) {
        // The lower corners are outside of the frame.
        drawGradientWithStartColor(painter, roundedRectPath(frame().adjusted(0, 0, 0, radius), radius),
            theme::color("tabHighlightColor"), theme::color("tabSelectedColor"), 90);
        return;
    }
    painter.fillRect(frame(), theme::color("tabSelectedColor"));
    painter.fillRect(QRectF(frame().right() - 1, frame().top(), 1, frame().height()), theme::color("tabLineColor"));
}

void WsPaneTabViewTabView::drawUnselected(QPainter& painter) const
{
    painter.fillRect(frame(), theme::color("tabStripColor"));
    const bool isTarget = m_tabObject.isDropTarget();
    // Paints a column one pixel wide, counted from the right edge. It ends two pixels above the
    // bottom of the frame.
    const auto column = [&](double fromRight, const QColor& color) {
        painter.fillRect(QRectF(frame().right() - fromRight, frame().top(), 1, frame().height() - 2), color);
    };
    const auto& edge = theme::color(isTarget ? "tabDropColor" : "tabHighlightColor");
    column(1, edge);
    column(2, theme::color(isTarget ? "tabDropLineColor" : "tabLineColor"));
    if (!m_isBeforeSelected)
        column(3, edge);
}

void WsPaneTabViewTabView::drawTitle(QPainter& painter) const
{
    painter.save();
    painter.setFont(titleFont());
    const auto& color = theme::color(m_tabObject.isSelected() ? "tabSelectedTextColor" : "tabTextColor");
    // Multiplying keeps an opacity that the caller has set: 0.5 becomes 0.2. It applies to the
    // image as well as the text.
    if (m_tabObject.disabled())
        painter.setOpacity(painter.opacity() * 0.4);
    auto area = frame();
    if (const auto& image = m_tabObject.image()) {
        const QSizeF size = image.size();
        // Image, gap and title are centred as one group. In a frame from 0 to 200, with a title of
        // 60 and an image of 16, the group is 80 wide: the image starts at 60, and the text is
        // centred at 110, so it starts at 80, after the gap of 4.
        const QPointF corner(frame().center().x() - (m_titleWidth + size.width() + imageGap) / 2,
            frame().center().y() - size.height() / 2);
        image.draw(painter, {corner, size});
        area.translate((size.width() + imageGap) / 2, 0);
    }
    const auto draw = [&](const QRectF& place, const QColor& ink) {
        painter.setPen(ink);
        painter.drawText(place, Qt::AlignCenter, m_tabObject.title());
    };
    // The same text one pixel lower acts as a shadow. It must be drawn first, to be under the real
    // title.
    draw(area.translated(0, 1), theme::color("tabLineColor"));
    draw(area, color);
    painter.restore();
}

// ---- The mouse ----

// What is still being typed belongs to the tab that was selected until now, even if both have the same fields.
void WsPaneTabViewTabView::click(Click)
{
    commitEditing();
    m_tabObject.select();
}

bool WsPaneTabViewTabView::startTracking(QPointF point, Click)
{
    // The last point starts at the press, so that a press without any movement still counts as a
    // click in stopTracking.
    m_pressPoint = m_lastPoint = point;
    m_pressOffset = point.x() - frame().left();
    return true;
}

void WsPaneTabViewTabView::continueTracking(QPointF point)
{
    m_lastPoint = point;
    if (!m_tabObject.draggable())
        return;
    // Only the first move of a drag finds the flag unset, so the text is committed once. The flag
    // also stops draw from painting the tab in its row.
    if (!std::exchange(m_tabObject.m_isDragging, true))
        commitEditing();
    // The tab keeps its place under the mouse: pressed at 130 with its left edge at 100, the
    // offset is 30, and a mouse at 150 puts the edge at 120.
    if (auto* shown = pane())
        shown->dragTabToOrigin(m_tabObject, point.x() - m_pressOffset);
}

void WsPaneTabViewTabView::stopTracking(bool mouseIsUp)
{
    const auto keptAlive = std::pair(shared_from_this(), pane()->tabOf(m_tabObject));  // the click may close the tab
    const bool wasDragged = std::exchange(m_tabObject.m_isDragging, false);
    // The distance counts only for a tab that was dragged, and only horizontally: after 7 pixels
    // it is still a click, after 8 it is not. Without a drag, it is enough that the last point is
    // in the frame.
    const bool isClick = mouseIsUp && frame().contains(m_lastPoint)
        && !(wasDragged && std::abs(m_lastPoint.x() - m_pressPoint.x()) >= clickDistance);
    if (isClick)
        click(Click::Single);
    // The pane is asked for again, as the click may have removed the tab from it.
    if (wasDragged && pane())
        pane()->endDragging();
}
