/*
 * Arranges four regions around movable dividers and keeps their sizes per window mode in the
 * document. The region widgets themselves hold the sizes, even while hidden: setSizeOf() resizes a
 * region, and correctViewFrames() reads the sizes back, makes them fit and computes the real
 * geometry. Changing a size therefore has to be followed by correctViewFrames(), as the mouse
 * handlers do. They find a divider by its position next to the top centre, which takes up whatever
 * space the others leave.
 */
#include "corvina/Source/Controllers/Focus/WsLayoutView.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScreen>
#include <QVBoxLayout>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsFocussingBox.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"
#include "platform/model/application/UserSettings.h"

namespace {

// Also the thickness of the dividers, which have no widgets: the mouse grabs the bare gap.
constexpr int gap = 6;
constexpr int largestLeftWidth = 500;
constexpr int usualInspectorWidth = 330;  // enough for its longest texts next to the scroll bar
// Keeps a size read from a document small enough for the sums in correctViewFrames().
constexpr int largestStoredSize = 10000;

QString sizeKey(const char* name, WsWindowMode mode)
{
    // Layout mode has its own sizes, for example under "left view size layout". Other modes use
    // the plain name.
    return QString(name) + (mode == WsWindowMode::Layout ? " layout" : "");
}

// The cursor for a divider that can only move in one direction: a bar with an arrow. Qt has no such cursor.
QCursor oneWayCursor(QPoint direction)
{
    constexpr int side = 24;
    QPixmap picture(side, side);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    // Turns the shape, which is drawn pointing right, into the given direction and moves its
    // origin to the middle. For (0, -1), the tip at (11.5, 0) lands at (12, 0.5), so it points up.
    painter.setTransform({qreal(direction.x()), qreal(direction.y()), qreal(-direction.y()), qreal(direction.x()),
        side / 2.0, side / 2.0});
    painter.setPen(Qt::white);
    painter.setBrush(Qt::black);
    const QPointF pointingRight[] = {{-1.5, -8.5}, {1.5, -8.5}, {1.5, -1.5}, {5.5, -1.5}, {5.5, -5.5}, {11.5, 0},
        {5.5, 5.5}, {5.5, 1.5}, {1.5, 1.5}, {1.5, 8.5}, {-1.5, 8.5}};
    painter.drawPolygon(pointingRight, std::size(pointingRight));
    painter.end();
    // Without a given hot spot Qt uses the middle of the picture, which is where the bar is.
    return QCursor(picture);
}

}  // namespace

// ---- WsLayoutSubview -----------------------------------------------------------------------------------------------

WsLayoutSubview::WsLayoutSubview(QWidget* parent) : QWidget(parent)
{
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    setCursor(Qt::ArrowCursor);  // not the cursor of the dividers
    // A new widget counts as hidden until it is shown, and the layout view asks isHidden() to
    // decide whether a region takes up space, even before the window appears.
    show();
}

bool WsLayoutSubview::showsFocus() const
{
    // Boxes of other window modes remain in the region as hidden children and must not count.
    return std::ranges::any_of(findChildren<WsFocussingBox*>(Qt::FindDirectChildrenOnly),
        [](const auto* box) { return !box->isHidden() && box->showsFocus(); });
}

// ---- WsLayoutView --------------------------------------------------------------------------------------------------

WsLayoutView::WsLayoutView(WsDocument* document, QWidget* parent)
    : QWidget(parent),
      m_document(document),
      m_leftView(new WsLayoutSubview(this)),
      m_topCenterView(new WsLayoutSubview(this)),
      m_bottomCenterView(new WsLayoutSubview(this)),
      m_rightView(new WsLayoutSubview(this)),
      m_drawsFocusRing(!UserSettings::standard().boolForKey("HideFocusRing"))
{
    // Without tracking, moves arrive only while a button is held, and the cursor would not change
    // over a divider.
    setMouseTracking(true);
    setSizeOf(m_leftView, 250);
    setSizeOf(m_bottomCenterView, 250);
    setSizeOf(m_rightView, 276);
}

void WsLayoutView::setContentForView(WsLayoutSubview* region, QWidget* content, QSize minSize)
{
    // The others stay children of the region, ready to be shown again in another mode.
    for (auto* other : region->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
        if (other != content)
            other->hide();
    region->setMinSize(minSize);
    region->layout()->addWidget(content);
    // Qt hides a widget when it gets another parent, so content that comes from another region has
    // to be shown again.
    content->show();
}

WsLayoutSubview* WsLayoutView::viewOfRegion(WsLayoutRegion region) const
{
    switch (region) {
    case WsLayoutRegionLeft: return m_leftView;
    case WsLayoutRegionBottomCenter: return m_bottomCenterView;
    case WsLayoutRegionRight: return m_rightView;
    default: return m_topCenterView;
    }
}

void WsLayoutView::showRegion(WsLayoutRegion region, bool isShown, bool locked)
{
    if (auto* view = viewOfRegion(region); view != m_topCenterView) {
        // Comes before the early return, because the lock can change while the visibility stays
        // the same.
        view->setLocked(locked);
        // True if the region already is as wanted.
        if (view->isHidden() != isShown)
            return;
        view->setVisible(isShown);
        // Keeps the left edge of an expanded bottom region in place. Showing a left region of 250
        // moves the centre 256 to the right with its gap, so the indent drops by 256.
        if (view == m_leftView)
            m_bottomViewIndent =
                m_bottomViewIsExpanded ? m_bottomViewIndent + (isShown ? -1 : 1) * (sizeOf(view) + gap) : 0;
    }
    // A drag in progress ends here, as its region may be the one that has just been hidden.
    m_currentResizingView = nullptr;
    unsetCursor();
    correctViewFrames();
}

// ---- Geometry ------------------------------------------------------------------------------------------------------

int WsLayoutView::minimumCenterWidth() const
{
    return std::max(m_topCenterView->minWidth(), m_bottomCenterView->isHidden() ? 0 : m_bottomCenterView->minWidth());
}

// The size that the region's divider changes: the height of the bottom centre, the width of the others.
int WsLayoutView::sizeOf(const WsLayoutSubview* region) const
{
    // At least the minimum, even if the widget still has a smaller size from before its minimum
    // was raised.
    return region == m_bottomCenterView ? std::max(region->height(), region->minHeight())
                                        : std::max(region->width(), region->minWidth());
}

void WsLayoutView::setSizeOf(WsLayoutSubview* region, int size)
{
    if (region == m_bottomCenterView)
        region->resize(region->width(), size);
    else
        region->resize(size, region->height());
}

// The space below title bar, menus and tool bar. On a small screen, inspectors scroll and the workspace gets narrower
// instead of extending beyond its edges.
QSize WsLayoutView::largestSizeOnScreen() const
{
    // On a screen with 900 available pixels, a title bar of 28 and bars of 60 leave 812. The
    // result is kept from becoming negative.
    const QSize frame = window()->frameGeometry().size() - window()->size();
    const QSize bars(0, mapTo(window(), QPoint()).y());
    return (screen()->availableGeometry().size() - frame - bars).expandedTo({0, 0});
}

void WsLayoutView::correctViewFrames()
{
    const bool hasLeft = !m_leftView->isHidden();
    const bool hasRight = !m_rightView->isHidden();
    const bool hasBottom = !m_bottomCenterView->isHidden();
    // One gap at each outer edge and one beside each visible side region: 4 gaps, or 24 pixels,
    // with both.
    const int centerWidth = minimumCenterWidth() + gap * (2 + hasLeft + hasRight);
    const int centerHeight = m_topCenterView->minHeight() + 2 * gap;
    const int sideHeight = std::max(m_leftView->minHeight(), m_rightView->minHeight()) + 2 * gap;
    const int wantedHeight =
        std::max(sideHeight, centerHeight + (hasBottom ? m_bottomCenterView->minHeight() + gap : 0));
    const int wantedWidth =
        centerWidth + (hasLeft ? m_leftView->minWidth() : 0) + (hasRight ? m_rightView->minWidth() : 0);
    if (!window()->isFullScreen())  // there, the title bar and the tool bar are missing
        setMinimumSize(QSize(wantedWidth, wantedHeight).boundedTo(largestSizeOnScreen()));
    if (!m_isInWindow)
        return;  // the initial size is too small and would shrink the regions

    // Shrink the wider side first.
    int left = hasLeft ? sizeOf(m_leftView) : 0;
    int right = hasRight ? sizeOf(m_rightView) : 0;
    int excess = centerWidth + left + right - width();
    const auto giveWay = [&](int& size, const WsLayoutSubview* region) {
        // With a centre of 634 including gaps, sides of 330 and 276 and a window of 1200, the
        // excess is 40. If the left minimum is 277, the left side gives all of it and becomes 290.
        // A negative excess gives 0, so nothing grows, and a hidden side with size 0 gives nothing
        // either.
        const int given = std::clamp(excess, 0, std::max(0, size - region->minWidth()));
        size -= given;
        excess -= given;
    };
    // Decided once, because giving way changes both values.
    const bool isLeftFirst = left > right;
    if (isLeftFirst)
        giveWay(left, m_leftView);
    giveWay(right, m_rightView);
    if (!isLeftFirst)
        giveWay(left, m_leftView);

    QRect center = m_fillsScreen ? rect() : rect().adjusted(gap, gap, -gap, -gap);
    if (hasLeft) {
        // The shrunk width becomes the region's size. It does not grow back by itself when the
        // window gets wider.
        m_leftView->setGeometry(center.x(), center.y(), left, center.height());
        center.setLeft(center.left() + left + gap);
    }
    if (hasRight) {
        // QRect::right() is the last column inside, hence the 1. With a centre ending at 1193 and
        // a width of 276, the region starts at 918, and the centre then ends at 911, which leaves
        // 6 columns for the gap.
        m_rightView->setGeometry(center.right() + 1 - right, center.y(), right, center.height());
        center.setRight(center.right() - right - gap);
    }
    if (hasBottom) {
        // The top centre keeps its minimum height at the expense of the bottom region, but not
        // below the minimum of the latter.
        const int bottom = std::max(m_bottomCenterView->minHeight(),
            std::min(sizeOf(m_bottomCenterView), center.height() - gap - m_topCenterView->minHeight()));
        // A negative indent extends the region to the left, beyond the edge of the centre.
        m_bottomCenterView->setGeometry(
            center.x() + m_bottomViewIndent, center.bottom() + 1 - bottom, center.width() - m_bottomViewIndent, bottom);
        center.setBottom(center.bottom() - bottom - gap);
    }
    m_topCenterView->setGeometry(center);
    update();
}

void WsLayoutView::saveSizesForWindowMode(WsWindowMode mode)
{
    if (mode == WsWindowMode::None)
        return;
    m_document->setDocValueForKey(double(sizeOf(m_bottomCenterView)), sizeKey("bottom center view size", mode));
    m_document->setDocValueForKey(double(sizeOf(m_leftView)), sizeKey("left view size", mode));
    m_document->setDocValueForKey(double(sizeOf(m_rightView)), sizeKey("right view size", mode));
}

void WsLayoutView::recallSizesForWindowMode(WsWindowMode mode)
{
    const auto stored = [&](const char* name, int minimum, int usual = 0) {
        const auto size = m_document->docValueForKey(sizeKey(name, mode));
        // fmax() ignores a value that is not a number and returns the minimum. With a minimum of
        // 277, a stored 100 becomes 277 and a stored 20000 becomes 10000.
        return int(std::fmin(std::fmax(size.isValid() ? size.toDouble() : usual, minimum), largestStoredSize));
    };
    const int left =
        stored("left view size", m_leftView->minWidth(), mode == WsWindowMode::Layout ? usualInspectorWidth : 0);
    const int right = stored("right view size", m_rightView->minWidth());
    const int bottom = stored("bottom center view size", m_bottomCenterView->minHeight());
    // A region can have a minimum of 0 and no stored size. All three then keep their present
    // sizes, rather than one of them collapsing.
    if (left <= 0 || right <= 0 || bottom <= 0)
        return;
    setSizeOf(m_leftView, left);
    setSizeOf(m_rightView, right);
    setSizeOf(m_bottomCenterView, bottom);
}

// Not called before the window is shown.
void WsLayoutView::resizeEvent(QResizeEvent*)
{
    m_isInWindow = true;
    correctViewFrames();
}

void WsLayoutView::paintEvent(QPaintEvent*)
{
    if (!m_drawsFocusRing || m_fillsScreen)
        return;
    // At most one region shows the focus, so painting ends with the first one found.
    for (const auto* region : {m_leftView, m_topCenterView, m_rightView, m_bottomCenterView}) {
        if (!region->showsFocus() || region->isHidden())
            continue;
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setBrush(WsThemeColor::paneFocusColor());
        painter.setPen(WsThemeColor::paneFocusOuterHighlightColor());
        // The regions are children and cover the middle of this shape, so only its edge remains
        // visible in the gap. The half pixels put the thin line on pixel centres, where it stays
        // sharp.
        painter.drawRoundedRect(QRectF(region->geometry()).adjusted(-3.5, -3.5, 3.5, 2.5), 8, 8);
        return;
    }
}

// ---- Dividers ------------------------------------------------------------------------------------------------------

// The distance from the window's edge at which the region is.
int WsLayoutView::distanceFromBorder(const WsLayoutSubview* region, QPoint point) const
{
    // In a window 1200 wide, x = 914 is 286 from the border of the right region.
    return region == m_leftView ? point.x() : region == m_rightView ? width() - point.x() : height() - point.y();
}

// Limited so that the centre keeps its minimum size.
int WsLayoutView::largestSizeOf(const WsLayoutSubview* region) const
{
    // The region can grow by what the top centre has to spare: at a height of 300, with a top
    // centre of 400 and a minimum of 281, up to 419.
    if (region == m_bottomCenterView)
        return sizeOf(region) + m_topCenterView->height() - m_topCenterView->minHeight();
    const int size = sizeOf(region) + m_topCenterView->width() - minimumCenterWidth();
    return region == m_leftView ? std::min(size, largestLeftWidth) : size;
}

// The region whose divider is at this point. The divider of a hidden region is at the window's edge.
WsLayoutSubview* WsLayoutView::dividerAt(QPoint point) const
{
    const QRect center = m_topCenterView->geometry();
    const int sideHeight = height() - 2 * gap;
    // The strips adjoin the top centre. If the left region is hidden, the centre starts right
    // after the outer gap, so the strip is that gap. When the view fills the screen there is no
    // outer gap, and the strip of a hidden side lies outside.
    const std::pair<WsLayoutSubview*, QRect> dividers[] = {
        {m_leftView, {center.left() - gap, gap, gap, sideHeight}},
        {m_rightView, {center.right() + 1, gap, gap, sideHeight}},
        {m_bottomCenterView, {center.left(), center.bottom() + 1, center.width(), gap}},
    };
    const auto* found = std::ranges::find_if(
        dividers, [&](const auto& divider) { return !divider.first->locked() && divider.second.contains(point); });
    return found == std::end(dividers) ? nullptr : found->first;
}

void WsLayoutView::updateCursor(QPoint point)
{
    // During a drag the cursor belongs to the dragged divider, even if the pointer has run ahead
    // of it.
    const auto* region = m_currentResizingView ? m_currentResizingView : dividerAt(point);
    if (!region)
        return unsetCursor();
    const bool isBottom = region == m_bottomCenterView;
    const QPoint growing = isBottom ? QPoint(0, -1) : QPoint(region == m_leftView ? 1 : -1, 0);
    // At the minimum, or hidden, the region can only grow, so the arrow points that way. At its
    // largest size the arrow is reversed. If both apply, this case wins.
    if (region->isHidden() || sizeOf(region) <= (isBottom ? region->minHeight() : region->minWidth()))
        setCursor(oneWayCursor(growing));
    else if (sizeOf(region) >= largestSizeOf(region))
        setCursor(oneWayCursor(-growing));
    else
        setCursor(isBottom ? Qt::SizeVerCursor : Qt::SizeHorCursor);
}

void WsLayoutView::mousePressEvent(QMouseEvent* event)
{
    const QPoint point = event->position().toPoint();
    auto* region = event->button() == Qt::LeftButton ? dividerAt(point) : nullptr;
    // A hidden region cannot be dragged open; its divider reacts to double clicks only.
    if (!region || region->isHidden())
        return;
    m_currentResizingView = region;
    // Keeps the divider from jumping to the pointer. For a right region of 276 grabbed at x = 914
    // of 1200, the offset is 286 - 276 = 10; at x = 900 the size becomes 300 - 10 = 290.
    m_mouseDownOffset = distanceFromBorder(region, point) - sizeOf(region);
}

void WsLayoutView::mouseDoubleClickEvent(QMouseEvent* event)
{
    auto* region = event->button() == Qt::LeftButton ? dividerAt(event->position().toPoint()) : nullptr;
    if (region)
        emit dividerDoubleClicked(region);
}

void WsLayoutView::mouseMoveEvent(QMouseEvent* event)
{
    const QPoint point = event->position().toPoint();
    auto* region = m_currentResizingView;
    if (!region)
        return updateCursor(point);
    const int smallest = region == m_bottomCenterView ? region->minHeight() : region->minWidth();
    const int wanted = distanceFromBorder(region, point) - m_mouseDownOffset;
    // The minimum is applied last and wins if the window is too small for both limits.
    // std::clamp() would not allow the largest size to be below the smallest.
    const int size = std::max(smallest, std::min(wanted, largestSizeOf(region)));
    if (size == sizeOf(region))
        return;
    setSizeOf(region, size);
    correctViewFrames();
    updateCursor(point);
    // Emitted after the correction, so that a receiver that saves the sizes gets those that are
    // really shown.
    emit dividerMoved();
}

void WsLayoutView::mouseReleaseEvent(QMouseEvent* event)
{
    // Cleared first, so that the cursor is chosen by what is under the pointer now.
    m_currentResizingView = nullptr;
    updateCursor(event->position().toPoint());
}
