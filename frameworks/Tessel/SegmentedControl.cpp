/*
 * Draws and operates a row of connected buttons. Each Segment holds its content and state and
 * passes drawing and clicks to its SegmentedControl, which knows the whole row: it lays out the
 * segments, applies the tracking mode and emits the signals. Mouse and keyboard both end in
 * Segment::click(), which either reports a click or opens the segment's menu. m_keySegment must
 * stay a valid index while there are segments, since it is used for drawing and keys.
 */
#include "frameworks/Tessel/SegmentedControl.h"

#include <QKeyEvent>
#include <QMenu>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>

#include "frameworks/Tessel/theme.h"
#include "platform/ui/CellAccessibility.h"
#include "platform/ui/TextField.h"

void Segment::setLabel(const QString& label)
{
    m_label = label;
    accessibleName = label;
    // The default width depends on the content, so a new label can move all segments to the right
    // of it.
    control().setNeedsLayout();
    setNeedsDisplay();
}

void Segment::setImage(const Picture& image)
{
    m_image = image;
    control().setNeedsLayout();
    setNeedsDisplay();
}

// Null again once the menu has been deleted elsewhere; the segment then acts as a plain button.
QMenu* Segment::menu() const
{
    return m_menu;
}

void Segment::setMenu(QMenu* menu)
{
    m_menu = menu;
    control().setNeedsLayout();
    setNeedsDisplay();
}

void Segment::setSelected(bool isSelected)
{
    if (std::exchange(m_isSelected, isSelected) != isSelected)
        setNeedsDisplay();
}

// An image takes precedence over the label. A label 30.2 wide gives 31 + 14 = 45, which leaves 7
// on each side.
double Segment::width() const
{
    if (m_width > 0)
        return m_width;
    const QFontMetricsF metrics(control().font());
    const double content = m_image ? m_image.size().width() : metrics.horizontalAdvance(m_label);
    return std::ceil(content) + 14;
}

// 0 returns to the width that fits the content.
void Segment::setWidth(double width)
{
    if (std::exchange(m_width, width) != width)
        control().setNeedsLayout();
}

// Valid only once setSegmentCount() has added the segment to its row; setters that ask for a new
// layout need this, too.
SegmentedControl& Segment::control() const
{
    return *static_cast<SegmentedControl*>(view());
}

void Segment::draw(QPainter& painter)
{
    control().drawSegment(painter, *this);
}

void Segment::click(Click click)
{
    if (!m_menu) {
        // The control goes first, so the selection is already up to date when the segment's own
        // action runs.
        control().clickSegment(*this);
        Cell::click(click);
        return;
    }
    setPressed(true);
    // The connection owns the segment until the menu hides, even if the row drops it meanwhile.
    // Being single-shot, it does not pile up with each opening.
    const auto self = std::static_pointer_cast<Segment>(shared_from_this());
    QObject::connect(
        m_menu, &QMenu::aboutToHide, view(), [self] { self->setPressed(false); }, Qt::SingleShotConnection);
    // Listeners can still fill or update the menu here, as popup() comes after it and returns
    // without waiting for a choice.
    emit control().menuWillOpen();
    m_menu->popup(view()->mapToGlobal(frame().bottomLeft().toPoint()));
}

bool Segment::startTracking(QPointF point, Click click)
{
    if (!m_menu)
        return Cell::startTracking(point, click);
    this->click(click);  // menus open on press
    return true;
}

void Segment::stopTracking(bool mouseIsUp)
{
    if (!m_menu)  // otherwise it would look pressed while the menu is open
        Cell::stopTracking(mouseIsUp);
}

void Segment::continueTracking(QPointF point)
{
    if (!m_menu)
        Cell::continueTracking(point);
}

SegmentedControl::SegmentedControl(QWidget* parent) : CellView(parent)
{
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

// Adds or removes at the end, so the remaining segments keep their content and state. The count
// must not be negative.
void SegmentedControl::setSegmentCount(int count)
{
    while (segmentCount() < count)
        m_segments.push_back(add(std::make_shared<Segment>()));
    while (segmentCount() > count) {
        remove(m_segments.back());
        m_segments.pop_back();
    }
    // The inner maximum keeps the bounds in order for an empty row. With 3 segments left, a key
    // segment of 4 becomes 2.
    m_keySegment = std::clamp(m_keySegment, 0, std::max(count - 1, 0));
    updateGeometry();
}

int SegmentedControl::selectedSegment() const
{
    const auto selected = std::ranges::find_if(m_segments, &Segment::isSelected);
    return selected == m_segments.end() ? -1 : int(selected - m_segments.begin());
}

// -1 deselects all. Emits nothing, so it can be called from a handler of clicked().
void SegmentedControl::setSelectedSegment(int index)
{
    for (int i = 0; i < segmentCount(); ++i)
        segment(i).setSelected(i == index);
}

// Lays out first, because frames can be out of date after a change of content or width.
QRectF SegmentedControl::rectForSegment(int index)
{
    layoutCells();
    return segment(index).frame();
}

// Passing the result to setUniformWidth() makes all segments as wide as the widest. Widths set
// earlier count here, so pass 0 there first to measure the content anew.
double SegmentedControl::maxSegmentWidth() const
{
    double width = 0;
    for (const auto& segment : m_segments)
        width = std::max(width, segment->width());
    return width;
}

void SegmentedControl::setUniformWidth(double width)
{
    for (const auto& segment : m_segments)
        segment->setWidth(width);
    updateGeometry();
}

QSize SegmentedControl::sizeHint() const
{
    double width = 0;
    for (const auto& segment : m_segments)
        width += segment->width();
    return {int(std::ceil(width)), 21};
}

void SegmentedControl::clickSegment(const Segment& clicked)
{
    int index = 0;
    // Compares addresses, so the segment must belong to this row.
    while (&segment(index) != &clicked)
        ++index;
    // Arrow keys go on from the segment that was clicked last.
    if (std::exchange(m_keySegment, index) != index)
        update();
    // With SelectOne, clicking the selected segment leaves it selected; Momentary changes nothing.
    if (m_tracking == Tracking::SelectOne)
        setSelectedSegment(index);
    else if (m_tracking == Tracking::SelectAny)
        segment(index).setSelected(!clicked.isSelected());
    emit this->clicked(index);
}

void SegmentedControl::layoutCells()
{
    double x = 0;
    for (const auto& segment : m_segments) {
        segment->setFrame(QRectF(x, 0, segment->width(), height()));
        x += segment->width();
    }
}

void SegmentedControl::drawSegmentBackground(QPainter& painter, const Segment& segment) const
{
    const auto& frame = segment.frame();
    // The bar is drawn at its full size for each segment, so that only its outer corners are
    // round. This needs a painter clipped to the segment, or its colour would cover the others.
    // The half pixels centre the thin outline on whole pixels.
    const auto whole = QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5);
    const bool isOn = segment.isSelected() || segment.isPressed();
    painter.setPen(palette().color(QPalette::Window).darker(160));
    painter.setBrush(palette().color(isOn ? QPalette::Highlight : QPalette::Button));
    painter.drawRoundedRect(whole, 3, 3);
    // The line separates the segment from the next one; the last has none.
    if (&segment != m_segments.back().get())
        painter.drawLine(QPointF(frame.right() - 0.5, whole.top()), QPointF(frame.right() - 0.5, whole.bottom()));
}

void SegmentedControl::drawSegment(QPainter& painter, const Segment& segment)
{
    const auto& frame = segment.frame();
    const bool isOn = segment.isSelected() || segment.isPressed();
    drawSegmentBackground(painter, segment);
    // Set after the background, so a disabled segment fades its content but not its part of the
    // bar.
    painter.setOpacity(segment.isEnabled() && isEnabled() ? 1 : 0.4);
    if (const auto& image = segment.image()) {
        const QSizeF size = image.size();
        image.draw(painter, {frame.center() - QPointF(size.width(), size.height()) / 2, size});
    } else {
        painter.setPen(palette().color(isOn ? QPalette::HighlightedText : QPalette::ButtonText));
        painter.drawText(frame, Qt::AlignCenter, segment.label());
    }
    if (hasFocus() && &segment == m_segments[size_t(m_keySegment)].get()) {
        painter.setPen(theme::color("paneFocusColor"));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(frame.adjusted(2.5, 2.5, -2.5, -2.5), 2, 2);
    }
}

void SegmentedControl::mousePressEvent(QMouseEvent* event)
{
    commitEditing();  // buttons do not take the focus, and typed text is not part of their action
    CellView::mousePressEvent(event);
}

void SegmentedControl::keyPressEvent(QKeyEvent* event)
{
    const int step = event->key() == Qt::Key_Left ? -1 : event->key() == Qt::Key_Right ? 1 : 0;
    if (step != 0 && segmentCount() > 0) {
        // Stops at both ends instead of wrapping around. Moving does not select or click anything;
        // Space does that.
        m_keySegment = std::clamp(m_keySegment + step, 0, segmentCount() - 1);
        update();
        readOutKeySegment();
    } else if (event->key() == Qt::Key_Space && m_keySegment < segmentCount() && segment(m_keySegment).isEnabled()) {
        segment(m_keySegment).click();
    } else {
        CellView::keyPressEvent(event);
    }
}

void SegmentedControl::readOutKeySegment()
{
    // The check of the focus matters for the queued call from focusInEvent(), which can arrive
    // when the focus has already gone.
    setCellWithKeys(*this, hasFocus() && segmentCount() > 0 ? m_segments[size_t(m_keySegment)] : nullptr);
}

void SegmentedControl::focusInEvent(QFocusEvent*)
{
    // Skips a title only if another segment follows it.
    if (m_keySegment + 1 < segmentCount() && segment(m_keySegment).isTitle)
        ++m_keySegment;  // the first button is what one comes for
    update();
    // After this event, Qt announces the control itself.
    QMetaObject::invokeMethod(this, &SegmentedControl::readOutKeySegment, Qt::QueuedConnection);
}

void SegmentedControl::focusOutEvent(QFocusEvent*)
{
    update();
    setCellWithKeys(*this, nullptr);
}
