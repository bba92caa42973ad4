#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"

#include <QPainter>
#include <QPainterPath>

#include "frameworks/Tessel/theme.h"

namespace {

// Below the header's line there is a gap to the pane.
constexpr int gap = 5;
constexpr int radius = 5;

}  // namespace

SegmentedProjectHeader::SegmentedProjectHeader(QWidget* parent) : SegmentedControl(parent)
{
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    connect(this, &SegmentedControl::clicked, this, [this](int index) {
        if (!segment(index).action && m_primaryPaneView)
            m_primaryPaneView->setFocus(Qt::MouseFocusReason);
    });
}

void SegmentedProjectHeader::setShowsFocus(bool showsFocus)
{
    if (std::exchange(m_showsFocus, showsFocus) != showsFocus)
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
        if (point.x() < offsetOfSegment(index + 1))
            return index;
    }
    return -1;
}

// Where a segment begins. One point between two of them is for the line that separates them.
int SegmentedProjectHeader::offsetOfSegment(int index) const
{
    if (index == segmentCount())
        return width();
    int offset = 0;
    for (int i = 0; i < index; ++i)
        offset += int(segment(i).width()) + 1;
    return offset;
}

void SegmentedProjectHeader::resetSegmentSizes()
{
    if (!m_handleResize || segmentCount() < 2)
        return;
    segment(0).setWidth(width() - 24 * (segmentCount() - 1) - 1);
    for (int index = 1; index < segmentCount(); ++index)
        segment(index).setWidth(segment(index).menu() ? 25 : 23);
}

void SegmentedProjectHeader::layoutCells()
{
    resetSegmentSizes();
    for (int index = 0; index < segmentCount(); ++index) {
        const int left = offsetOfSegment(index);
        segment(index).setFrame(QRectF(left, 0, offsetOfSegment(index + 1) - left, height()));
    }
}

void SegmentedProjectHeader::drawBackground(QPainter& painter)
{
    const QRectF strip(0, 0, width(), height() - gap);
    QPainterPath shape;
    shape.addRoundedRect(strip.adjusted(0, 0, 0, radius), radius, radius);  // the lower corners are cut off
    QLinearGradient gradient(strip.topLeft(), strip.bottomLeft());
    gradient.setColorAt(0, m_showsFocus ? theme::color("paneHeaderFocusColor") : theme::color("paneHeaderColor"));
    gradient.setColorAt(1, theme::color("paneHeaderColor"));
    painter.setClipRect(strip);
    painter.fillPath(shape, gradient);
    painter.setClipping(false);
    painter.fillRect(QRectF(0, strip.bottom(), strip.width(), 1), theme::color("paneHeaderLineColor"));
}

void SegmentedProjectHeader::drawSegment(QPainter& painter, const Segment& segment)
{
    const auto frame = segment.frame().adjusted(0, 0, 0, -gap);
    const bool isTitle = &segment == &this->segment(0);
    const bool isLast = &segment == &this->segment(segmentCount() - 1);
    if (!isTitle && (segment.isPressed() || segment.isSelected()))
        painter.fillRect(frame, theme::color("solidSelectionColor"));
    if (!segment.isEnabled())
        painter.setOpacity(0.4);

    const auto& image = segment.image();
    if (!isTitle && image) {
        const QPointF corner(std::floor(frame.center().x() - image.size().width() / 2.0 - (segment.menu() ? 0 : 1)),
            std::floor(frame.center().y() - image.size().height() / 2.0));
        image.draw(painter, {corner, image.size()});
    } else {
        painter.setFont(theme::font(isTitle ? 11 : 9, true));
        const auto text = isTitle ? frame.adjusted(6, 0, -4, 0) : frame;
        const auto shown = painter.fontMetrics().elidedText(segment.label(), Qt::ElideMiddle, int(text.width()));
        const auto alignment = isTitle ? Qt::AlignLeft | Qt::AlignVCenter : Qt::AlignCenter;
        painter.setPen(theme::color("paneHeaderLineColor"));
        painter.drawText(text.translated(0, 1), int(alignment), shown);
        painter.setPen(theme::color("paneHeaderTextColor"));
        painter.drawText(text, int(alignment), shown);
    }
    if (segment.menu() && (isTitle || m_showMenuIndicator)) {
        const auto triangle = Picture::named("List_Glyphs_ListHdrTri");
        triangle.draw(painter, {QPointF(frame.left(), std::floor(frame.center().y() - 3)), triangle.size()});
    }
    const QRectF separator(frame.right() - 1, frame.top(), 1, frame.height());
    if (!isLast)
        painter.fillRect(separator, theme::color("paneHeaderLineColor"));
}
