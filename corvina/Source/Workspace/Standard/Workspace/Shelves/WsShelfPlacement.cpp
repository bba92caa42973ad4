// The space on a shelf: what fits there, and what a control that is dragged over it snaps to.
#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/Shelves/WsShelfParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

namespace {

// The corner is rounded down and the size up, independently of each other: x 1.5 with a width of 2
// becomes 1 to 3, although the real right edge is at 3.5.
QRectF inWholeBlocks(const QRectF& rect)
{
    return {std::floor(rect.x()), std::floor(rect.y()), std::ceil(rect.width()), std::ceil(rect.height())};
}

// In whole blocks, a rectangle may seem to fit that leaves the stage by a part of one.
bool fits(const QRectF& rect, const QRectF& area, const QSizeF& stage)
{
    // The second test uses the exact rectangle. On a stage 10 blocks wide, x 8.5 with a width of 2
    // covers blocks 8 to 10 and passes the first test, but its edge at 10.5 fails the second.
    return encloses(area, inWholeBlocks(rect)) && encloses({{0, 0}, stage}, rect);
}

// The search along one axis for the feature of a dragged control that snaps.
class AxisSnap {
public:
    // The position starts at the low edge, so an axis on which nothing snaps returns the dragged
    // position unchanged.
    AxisSnap(const WsSpan& dragged, int wanted) : position(dragged.low), m_wanted(wanted) {}

    // Snaps `feature` to a `target` that is near. The closest target wins. For this comparison the previous match is
    // moved by `shift`, whichever feature it belongs to.
    bool offer(int featureFlag, float feature, float target, float shift = 0)
    {
        // Near means less than one block away, with the limit excluded: a feature at 4 does not
        // snap to 5. Of two targets at the same distance the earlier one stays.
        const bool isNear = double(feature) - 1 < target && target < double(feature) + 1;
        const bool isCloser = !m_isSnapped || std::abs(target - feature) < std::abs(position + shift - feature);
        if (!(m_wanted & featureFlag) || !isNear || !isCloser)
            return false;
        // This is the coordinate of the feature that matched, not necessarily the low edge. A
        // right edge at 6.7 that snaps to 7 gives position 7, and `flag` tells that it belongs to
        // the right edge.
        position = target;
        flag = featureFlag;
        m_isSnapped = true;
        return true;
    }

    // An edge meets the opposite edge of the other control only if `faces`: the two overlap on the other axis.
    void offerEdgesAndCenter(const WsSpan& dragged, const WsSpan& other, bool faces, std::array<int, 3> featureFlags)
    {
        const auto [low, high, center] = featureFlags;
        offer(low, dragged.low, other.low);
        if (faces)
            offer(low, dragged.low, other.high);
        offer(high, dragged.high, other.high, dragged.length);
        if (faces)
            offer(high, dragged.high, other.low);
        offer(center, dragged.center, other.center, dragged.length / 2);
    }

    float position;
    int flag = 0;

private:
    const int m_wanted;
    bool m_isSnapped = false;
};

}  // namespace

// ---- From the window to the shelf ----

QPointF WsShelf::convertPoint(const QPointF& windowPoint) const
{
    const auto ray = m_standardWorkspace->intersectionRayForPointTransformationMatrix(windowPoint, m_tMatrix);
    // Follows the ray to the plane z = 0, in which the shelf lies. From z 10 with a direction of
    // -2 per step, that takes 5 steps. A ray parallel to the plane divides by zero, and the test
    // for finite values turns the result into the point (0, 0).
    const auto hit = ray.origin + ray.direction * (-ray.origin.z / ray.direction.z);
    return std::isfinite(hit.x) && std::isfinite(hit.y) ? QPointF(hit.x, hit.y) : QPointF();
}

QPointF WsShelf::unrestrictedBlockLocationConvertingPoint(const QPointF& windowPoint) const
{
    return convertPoint(windowPoint) / buildingBlockSize();
}

// ---- Areas ----

QSizeF WsShelf::blockSize() const { return m_standardWorkspace->unitSize(); }

float WsShelf::maxHeightRespectingBounds() const
{
    // The window point is at y 0, halfway across the stage; its place on the shelf, in blocks,
    // tells how far the shelf can extend.
    return float(unrestrictedBlockLocationConvertingPoint({buildingBlockSize() * blockSize().width() / 2, 0}).y());
}

QRectF WsShelf::usableAreaRect() const
{
    const auto size = blockSize();
    const auto height = isBackgroundShelf() ? float(size.height()) : maxHeightRespectingBounds();
    return {0, 0, std::floor(float(size.width())), std::floor(height)};
}

// An empty shelf counts as filled to its maximum. Otherwise the highest top edge decides, rounded
// up: tops at 1.5 and 2.2 give 3.
float WsShelf::currHeight() const
{
    if (isBackgroundShelf())
        return float(blockSize().height());
    const auto controls = plugins();
    if (controls.empty())
        return std::floor(maxHeightRespectingBounds());
    float height = std::numeric_limits<float>::lowest();
    for (const auto& control : controls)
        height = std::max(height, WsSpan::vertical(control->unitRect()).high);
    return std::ceil(height);
}

QRectF WsShelf::areaRect() const
{
    auto area = usableAreaRect();
    if (!isBackgroundShelf())
        area.setHeight(currHeight());
    return area;
}

QSizeF WsShelf::blockSizeRespectingBounds() const
{
    return isBackgroundShelf() ? blockSize() : blockSizeRespectingBoundsWithMatrix(storedTransformMatrix() * m_tMatrix);
}

QSizeF WsShelf::blockSizeRespectingBoundsWithMatrix(const WsMatrix& modelView) const
{
    const float block = buildingBlockSize();
    const auto width = float(blockSize().width());
    const auto rowAtDepth = [&](float depth) {
        const glPoint3f middle {block * width / 2, block * depth, 0};
        return m_standardWorkspace->reprojectPointToBackgroundWithMatrix(middle, modelView).y() / block;
    };
    // The height on the stage is the distance between the rows where the shelf's two ends appear.
    // If depth 0 is shown at row 6 and the far end at row 2, the result is 4.
    return {width, rowAtDepth(0) - rowAtDepth(currHeight())};
}

// ---- What fits ----

bool WsShelf::isRectInBounds(const QRectF& rect) const { return fits(rect, areaRect(), blockSize()); }

// Measures against all the usable space, whereas isRectInBounds() stops at the current height. If
// the controls reach 3 of 8 possible blocks, a control at y 3 is refused there but can be accepted
// here.
bool WsShelf::isBackgroundRectInBounds(const QRectF& rect) const { return fits(rect, usableAreaRect(), blockSize()); }

// Touching the area with a part is enough, so a drop may stick out.
bool WsShelf::isRectInDropBounds(const QRectF& rect) const { return overlaps(areaRect(), inWholeBlocks(rect)); }

bool WsShelf::isRectInMaxBounds(const QRectF& rect) const
{
    auto size = blockSize();
    if (!isBackgroundShelf()) {
        const auto bottom = unrestrictedBlockLocationConvertingPoint({size.width() / 2, 0});
        size.setHeight(std::min(size.height(), std::floor(bottom.y())));
    }
    // One block is kept free on every side: an area of 10 by 8 leaves 1 to 9 across and 1 to 7
    // upwards.
    return encloses(QRectF({0, 0}, size).adjusted(1, 1, -1, -1), inWholeBlocks(rect));
}

bool WsShelf::isProjectedRectInBounds(const QRectF& rect, const QRectF& windowBounds) const
{
    std::vector<float> xs, ys;
    for (const auto& corner : {rect.topLeft(), rect.topRight(), rect.bottomLeft(), rect.bottomRight()}) {
        const auto shown =
            m_standardWorkspace->projectByMultiplyingMatrixPoint(m_tMatrix, {float(corner.x()), float(corner.y()), 0});
        xs.push_back(shown.x);
        ys.push_back(shown.y);
    }
    // Compares the box around the projected corners, so a tilted rectangle can pass although only
    // its box reaches into the window. Merely touching the edge does not count.
    return std::ranges::max(xs) > windowBounds.left() && std::ranges::min(xs) < windowBounds.right()
        && std::ranges::max(ys) > windowBounds.top() && std::ranges::min(ys) < windowBounds.bottom();
}

QList<QRectF> WsShelf::mainTestObjectsWhenIgnoringObjects(const Controls& ignored) const
{
    QList<QRectF> rects;
    for (const auto& control : plugins())
        if (std::ranges::count(ignored, control) == 0)
            rects.append(control->unitRect());
    return rects;
}

bool WsShelf::doesRectIntersectObjectIgnoringObjects(const QRectF& rect, const Controls& ignored) const
{
    const auto isHit = [&](const QRectF& other) { return overlaps(rect, other); };
    // Leaving the bounds counts as a hit, so false means that the place is both inside and free.
    return !isRectInBounds(rect) || std::ranges::any_of(mainTestObjectsWhenIgnoringObjects(ignored), isHit);
}

// ---- Snapping and dropping ----

QPointF WsShelf::restrictRectIgnoringPluginsOfType(const QRectF& rect, const Controls& ignored, int& flags) const
{
    using namespace WsAlignmentFlag;
    const auto x = WsSpan::horizontal(rect), y = WsSpan::vertical(rect);
    AxisSnap snapX(x, flags), snapY(y, flags);
    const auto area = areaRect();
    snapX.offer(HorizontalCenter, x.center, WsSpan::horizontal(area).center);
    snapY.offer(VerticalCenter, y.center, WsSpan::vertical(area).center);

    for (const auto& control : plugins()) {
        if (std::ranges::count(ignored, control) > 0)
            continue;
        const auto other = control->unitRect();
        const auto otherX = WsSpan::horizontal(other), otherY = WsSpan::vertical(other);
        snapX.offerEdgesAndCenter(x, otherX, otherY.overlaps(y), {LeftEdge, RightEdge, HorizontalCenter});
        snapY.offerEdgesAndCenter(y, otherY, otherX.overlaps(x), {BottomEdge, TopEdge, VerticalCenter});
        // The low edge can also meet the other control's text line: with its low edge at 2 and a
        // text height of 0.5, the target is 2.5. If this wins, the horizontal match found so far
        // is no longer reported in `flags`.
        if (const auto label = control->textUnitHeight(); label && snapY.offer(LabelLine, y.low, otherY.low + *label))
            snapX.flag = 0;
    }
    flags = snapX.flag | snapY.flag;
    return {snapX.position, snapY.position};
}

QPointF WsShelf::hitPointAtDragLocation(
    const QPointF& windowPoint, bool sitsOnShelf, const QSizeF& size, const QPointF& offset) const
{
    const auto origin =
        unrestrictedBlockLocationConvertingPoint(windowPoint) - QPointF(size.width(), size.height()) / 2;
    // The offset applies only where the item could land: over the area, and either on the
    // background or with an item that sits on shelves. Elsewhere the plain origin is returned.
    const bool canLand = isRectInDropBounds({origin, size}) && (isBackgroundShelf() || sitsOnShelf);
    return canLand ? origin + offset : origin;
}

void WsShelf::setHitPointAtDragLocationAndDragPlist(const QPointF& windowPoint, const QVariantMap& plist)
{
    // Missing entries read as 0, which leaves the hit point at the pointer itself.
    const QSizeF size(plist["Width"].toFloat(), plist["Height"].toFloat());
    m_lines->hitPoint = hitPointAtDragLocation(windowPoint, plist["SitsOnShelf"].toBool(), size);
    setNeedsCalculate();
}
