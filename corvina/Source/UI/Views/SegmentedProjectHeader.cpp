/*
 * Lays out and draws a row of segments above a thin line. layoutCells() first sets the widths,
 * then turns them into frames by way of offsetOfSegment(), which segmentAtPoint() also uses, so
 * drawing and hit testing agree. The last segment ends at the header's edge, whatever its own
 * width. Clicks without an action and opening menus hand the focus to the primary pane.
 */
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"

#include <QPainter>
#include <QPainterPath>

#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/Tessel/theme.h"

namespace {

// The space between the header's line and the pane.
constexpr int gap = 5;
constexpr int radius = 5;

void drawMenuIndicator(QPainter& painter, const QRectF& frame)
{
    const auto triangle = Picture::named("List_Glyphs_ListHdrTri");
    const QPointF center(frame.left() + 2, std::floor(frame.center().y()) - 1);
    const auto place = WsRectPlaceAtPosition({QPointF(), triangle.size()}, WsPositionCenter, center);
    // Not left of the segment, where it would be cut off: in a segment that starts at 100, a place
    // at 98.5 is floored to 98 and then moved to 100.
    drawAtPoint(painter, triangle, {std::max(std::floor(place.x()), frame.left()), place.y()});
}

}  // namespace

SegmentedProjectHeader::SegmentedProjectHeader(QWidget* parent) : SegmentedControl(parent)
{
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    connect(this, &SegmentedControl::clicked, this, [this](int index) {
        if (!segment(index).action && m_primaryPaneView)
            m_primaryPaneView->setFocus();
    });
    // Menus validate their items for the focused widget.
    connect(this, &SegmentedControl::menuWillOpen, this, [this] {
        // Has to happen before the menu opens, or its items would be validated for the widget that
        // had the focus until then.
        if (m_primaryPaneView)
            m_primaryPaneView->setFocus(Qt::PopupFocusReason);
    });
}

void SegmentedProjectHeader::setShowsFocus(bool showsFocus)
{
    if (std::exchange(m_showsFocus, showsFocus) != showsFocus)
        update();
}

void SegmentedProjectHeader::setIsOpen(bool isOpen)
{
    m_isOpen = isOpen;
    update();
}

void SegmentedProjectHeader::setShowMenuIndicator(bool showMenuIndicator)
{
    m_showMenuIndicator = showMenuIndicator;
    update();
}

void SegmentedProjectHeader::setHandleResize(bool handleResize)
{
    m_handleResize = handleResize;
    setNeedsLayout();
}

int SegmentedProjectHeader::segmentAtPoint(QPointF point) const
{
    for (int index = 0; index < segmentCount(); ++index) {
        // The line after a segment counts as part of it. Only x matters, and a point left of the
        // header gives 0.
        if (point.x() < offsetOfSegment(index + 1))
            return index;
    }
    return -1;
}

// A line of one point separates the segments.
int SegmentedProjectHeader::offsetOfSegment(int index) const
{
    if (index == segmentCount())
        return width();
    int offset = 0;
    for (int i = 0; i < index; ++i)
        offset += int(segment(i).width()) + 1;
    return offset;
}

QString SegmentedProjectHeader::toolTipAtLocation(QPointF point) const
{
    const int index = segmentAtPoint(point);
    return index >= 0 && !segment(index).toolTip.isEmpty() ? segment(index).toolTip : toolTip();
}

void SegmentedProjectHeader::resetSegmentSizes()
{
    // A single segment needs no width, because its frame reaches from 0 to the header's width.
    if (!m_handleResize || segmentCount() < 2)
        return;
    // With three segments in a width of 240, this is 240 - 48 - 1 = 191. If segment 1 is 23 wide,
    // the segments start at 0, 192 and 216, and the last one gets the remaining 24.
    segment(0).setWidth(width() - 24 * (segmentCount() - 1) - 1);
    for (int index = 1; index < segmentCount(); ++index)
        segment(index).setWidth(segment(index).menu() ? 25 : 23);
}

void SegmentedProjectHeader::layoutCells()
{
    resetSegmentSizes();
    for (int index = 0; index < segmentCount(); ++index) {
        const int left = offsetOfSegment(index);
        // Drawing depends on this flag, so a segment counts as the title only after a layout.
        segment(index).isTitle = index == 0;
        segment(index).setFrame(QRectF(left, 0, offsetOfSegment(index + 1) - left, height()));
    }
}

// The strip above the line, with its upper corners rounded.
QPainterPath SegmentedProjectHeader::pathForControlBackground() const
{
    QPainterPath strip;
    strip.addRect(0, 0, width(), height() - gap);
    // The rounded rectangle reaches below the strip, so its lower corners are cut away. At a
    // height of 24 the strip ends at 19, while the rectangle goes on to 29 and its lower corners
    // begin at 24.
    return strip & roundedRectPath(QRectF(0, 0, width(), height() + radius), radius);
}

void SegmentedProjectHeader::drawBackground(QPainter& painter)
{
    const auto& ground = theme::color("paneHeaderColor");
    drawGradientWithStartColor(
        painter, pathForControlBackground(), m_showsFocus ? theme::color("paneHeaderFocusColor") : ground, ground, 90);
    // At a height of 24 the line lies at 19, and the 4 points below it stay unpainted here.
    painter.fillRect(QRectF(0, height() - gap, width(), 1), theme::color("paneHeaderLineColor"));
}

void SegmentedProjectHeader::drawSegment(QPainter& painter, const Segment& segment)
{
    const auto frame = segment.frame().adjusted(0, 0, 0, -gap);
    if (!segment.isTitle && (segment.isPressed() || segment.isSelected())) {
        // The painter is clipped to the segment, so the last one keeps the header's round corner.
        drawGradientWithStartColor(painter, pathForControlBackground(), theme::color("paneHeaderPressedColor"),
            theme::color("solidSelectionColor"), 270);
    }
    // The frame includes the separating line as its last point. The last segment has none, as it
    // ends at the header's edge.
    if (&segment != &this->segment(segmentCount() - 1))
        painter.fillRect(QRectF(frame.right() - 1, 0, 1, frame.height()), theme::color("paneHeaderLineColor"));

    // After the separator, which keeps its full strength. The picture, label and triangle that
    // follow are dimmed.
    if (!segment.isEnabled() || !isEnabled())
        painter.setOpacity(0.4);
    // The title shows its label even if it has a picture.
    if (!segment.isTitle && segment.image()) {
        const auto place = drawingRectAligned(segment.image(), frame, WsPositionCenter);
        drawInRect(painter, segment.image(), WsRectFloor(place.translated(segment.menu() ? 0 : -1, 0)));
    } else {
        drawLabel(painter, segment, frame);
    }
    // A segment is passed without its index, so its centre is used to find it.
    if (segment.menu() && showMenuIndicatorForSegment(segmentAtPoint(frame.center())))
        drawMenuIndicator(painter, frame);
}

void SegmentedProjectHeader::drawLabel(QPainter& painter, const Segment& segment, const QRectF& frame) const
{
    painter.setFont(theme::font(segment.isTitle ? 11 : 9, true));
    const auto area = segment.isTitle ? frame.adjusted(6, 0, -4, 0) : frame;
    // Shortened in the middle, so that the beginning and end of a long title stay readable.
    const auto text = painter.fontMetrics().elidedText(segment.label(), Qt::ElideMiddle, int(area.width()));
    const int alignment = segment.isTitle ? int(Qt::AlignLeft | Qt::AlignVCenter) : Qt::AlignCenter;
    painter.setPen(theme::color("paneHeaderLineColor"));
    // The same text in the line's colour, one point lower, shows as an edge below the letters. It
    // must be drawn first, or it would cover them.
    painter.drawText(area.translated(0, 1), alignment, text);
    painter.setPen(theme::color("paneHeaderTextColor"));
    painter.drawText(area, alignment, text);
}
