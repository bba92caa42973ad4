// A shelf's part of a tick: its matrices, its two edges, and the guides that show where a dragged control lines up.
#include <QLineF>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Standard/Workspace/Shelves/WsShelfParts.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

// Collects lines that run across a shelf.
struct GuideLines {
    void generateGuidesForDragRectTargetRect(const QRectF& dragged, const QRectF& target);

    // Flags of WsAlignmentFlag that say which alignments may give a guide.
    int style;
    float blockSize;
    QSizeF extent;  // in blocks
    // Four numbers for each line, x and y of its start and then of its end. WsShelf::guides()
    // relies on this order.
    std::vector<float> vertices {};
};

// Here the flags of the two centres name the direction of the guide, and not the axis as in snapping.
void GuideLines::generateGuidesForDragRectTargetRect(const QRectF& dragged, const QRectF& target)
{
    using namespace WsAlignmentFlag;
    const auto horizontal = [this](int flag, float y, float targetY) {
        // The comparison is exact, so a control that is merely close to the line gets no guide.
        const bool isDue = style & flag && y == targetY;
        if (isDue)
            vertices.insert(vertices.end(), {0, blockSize * y, blockSize * float(extent.width()), blockSize * y});
        return isDue;
    };
    const auto vertical = [this](int flag, float x, float targetX) {
        const bool isDue = style & flag && x == targetX;
        if (isDue)
            vertices.insert(vertices.end(), {blockSize * x, 0, blockSize * x, blockSize * float(extent.height())});
        return isDue;
    };
    const auto x = WsSpan::horizontal(dragged), targetX = WsSpan::horizontal(target);
    const auto y = WsSpan::vertical(dragged), targetY = WsSpan::vertical(target);

    // Both edges are tested before the results are combined, so that each can add its line. Joined
    // in one condition, the second would be skipped after a match.
    const bool bottom = horizontal(BottomEdge, y.low, targetY.low);
    const bool top = horizontal(TopEdge, y.high, targetY.high);
    // Rectangles of equal height that share both edges also share the centre, so a third line
    // would add nothing. The centre counts only when neither edge matches.
    if (!bottom && !top)
        horizontal(HorizontalCenter, y.center, targetY.center);
    const bool left = vertical(LeftEdge, x.low, targetX.low);
    const bool right = vertical(RightEdge, x.high, targetX.high);
    if (!left && !right)
        vertical(VerticalCenter, x.center, targetX.center);
    // The last resort, when no edge matches in either direction. The upper limit is the label's
    // here if alignedRect() has put the label's height in place of the control's.
    if (!bottom && !top && !left && !right)
        horizontal(LabelLine, y.high, targetY.high);
}

// The rectangle that is aligned: the control's, or its label's while the label is resized.
QRectF alignedRect(const WsPluginFactory& control, int style)
{
    auto rect = control.unitRect();
    if (const auto label = control.textUnitHeight(); label && style == WsAlignmentFlag::LabelLine)
        rect.setHeight(*label);
    return rect;
}

// Where an item that is dragged onto the stage would be dropped, with its middle at the point.
QRectF dropRectAt(QPointF point, const QVariantMap& draggingPlist)
{
    const QSizeF size(draggingPlist["Width"].toFloat(), draggingPlist["Height"].toFloat());
    // The half is rounded down to whole units: a width of 3 at x 5 starts at 4 and ends at 7.
    return {point - QPointF(std::floor(size.width() / 2), std::floor(size.height() / 2)), size};
}

void updateLockedLook(WsPluginFactory& control)
{
    // The former look counts as well as the present one, so a control is also redrawn when it
    // stops being locked.
    const auto* drawn = dynamic_cast<WsPluginOpenGL*>(&control);
    if ((drawn && drawn->wasDrawingAsLocked()) || control.drawAsLocked())
        control.setNeedsCalculate();
}

// Stores the value and tells whether it was a new one. The type comes from the field alone, which
// lets callers pass a braced list or a value that converts.
template <typename T>
bool exchangeDiffers(T& field, std::type_identity_t<T> value)
{
    const bool differs = field != value;
    field = std::move(value);
    return differs;
}

}  // namespace

void WsShelf::setNeedsCalculate()
{
    // The shelf's own flag is set even after teardown, but the workspace is then left alone.
    m_needsCalculate = true;
    if (m_standardWorkspace && !m_didTeardown)
        m_standardWorkspace->setNeedsCalculate();
}

// Passes on only a change of control, and the background shelf passes nothing on, so the call goes
// one level deep at most.
void WsShelf::setDragPlugin(const Control& control)
{
    // The background shows when a control on another shelf reaches the middle of the stage.
    if (m_dragPlugin.exchange(control).lock() != control && !isBackgroundShelf() && m_standardWorkspace
        && !m_didTeardown)
        m_standardWorkspace->shelfManager()->backingShelf()->setDragPlugin(control);
    // Set even if the control is the same, because it may have moved and its guides with it.
    m_lines->linesChanged = true;
    setNeedsCalculate();
}

bool WsShelf::shouldDisplayShelfWithDragPlist(const QVariantMap& plist) const
{
    // A shelf that is itself being moved does not qualify here, though shouldDisplay() may still
    // show it for its active control.
    return m_gesture->manipulation != WsShelfManipulation::Moving
        && (plist["SitsOnShelf"].toBool() || std::ranges::any_of(plugins(), &WsPluginFactory::isSelectedPlugin));
}

bool WsShelf::shouldDisplay(const QVariantMap& draggingPlist) const
{
    if (shouldDisplayShelfWithDragPlist(draggingPlist))
        return true;
    const auto active = m_standardWorkspace->activePluginElement();
    // The background shows when no control is active or while some shelf is moved.
    if (isBackgroundShelf() && (!active || m_standardWorkspace->shelfManager()->isMovingShelf()))
        return true;
    return active && active->shelf().get() == this;
}

// Also updates the controls that are drawn as aligned.
std::vector<float> WsShelf::generateGuides()
{
    const auto dragged = dragPlugin();
    const auto draggedRect = dragged ? alignedRect(*dragged, m_manipulationStyle) : QRectF();
    // For a control from another shelf, the background looks only for the vertical line through
    // the middle of the stage.
    if (isBackgroundShelf() && dragged && dragged->shelf().get() != this)
        m_manipulationStyle = WsAlignmentFlag::VerticalCenter;

    GuideLines guides {m_manipulationStyle, buildingBlockSize(), blockSizeRespectingBounds()};
    if (isBackgroundShelf() && dragged)
        guides.generateGuidesForDragRectTargetRect(draggedRect, areaRect());
    for (const auto& item : m_standardWorkspace->selectableViewItems()) {
        // Without a drag or a style there is nothing to compare, and the loop only refreshes the
        // locked looks.
        if (dragged && guides.style) {
            // Only other controls on the dragged one's shelf count, and not those it has in its
            // background. The ones skipped here do not get their locked look refreshed either.
            if (item == dragged || item->shelf() != dragged->shelf() || dragged->hasObjectInBackground(*item))
                continue;
            guides.generateGuidesForDragRectTargetRect(draggedRect, alignedRect(*item, guides.style));
        }
        updateLockedLook(*item);
    }
    return std::move(guides.vertices);
}

void WsShelf::calculateDropSpotsTransformMatrix(
    const WsMatrix& transform, bool regenerate, const QVariantMap& draggingPlist, bool showHitPoint)
{
    // Cleared at the start, so that a change made during the tick asks for another one.
    m_needsCalculate = false;
    // The exchange stands first, so the flag is cleared even when regenerate is true. In the other
    // order, the matrices would be rebuilt once more on the next tick.
    const bool matricesChanged = m_forceMatrixUpdate.exchange(false) || regenerate;
    if (matricesChanged) {
        calculateRotationMatrix();
        m_storedTransformMatrix = transform;
    }
    if (!m_standardWorkspace->viewState()->isInLayoutState()) {
        endGesture();  // its release would be ignored
        removeLines();
        return;
    }
    m_shouldDisplayShelf = shouldDisplay(draggingPlist);
    const bool isUnderDrag = !draggingPlist.isEmpty() && showHitPoint;
    if (isUnderDrag)
        m_manipulationStyle = WsAlignmentFlag::Horizontal | WsAlignmentFlag::Vertical;
    const auto hitPoint = isUnderDrag ? m_lines->hitPoint.get() : std::nullopt;
    const bool areGuidesStale = takeGuideChanges(hitPoint ? dropRectAt(*hitPoint, draggingPlist) : QRectF());
    // No value means that the old guides stay; an empty list means that there are none now and the
    // old ones must go.
    const auto guides = areGuidesStale ? std::optional(generateGuides()) : std::nullopt;
    updateLines(guides, hitPoint || m_shouldDisplayShelf, matricesChanged);
}

void WsShelf::removeLines()
{
    const std::lock_guard lock(m_lines->lock);
    // The exchange removes the item once. It also makes updateLines() treat the lines as new when
    // the shelf is shown again.
    if (std::exchange(m_lines->hasBeenInserted, false))
        m_standardWorkspace->removeRenderDrawItem(m_lines->shelfItem);
}

bool WsShelf::takeGuideChanges(const QRectF& dropRect)
{
    auto& lines = *m_lines;
    const float depth = std::max(currHeight(), 1.0F);
    const std::lock_guard lock(lines.lock);
    // The background hears of a new control but not of its movements on another shelf, so it
    // rebuilds its guides on each tick while one is dragged.
    bool haveChanged = lines.linesChanged.exchange(false) || (isBackgroundShelf() && dragPlugin());
    // Joined with |= and not ||, so that every remembered value is updated even after a difference
    // has been found.
    haveChanged |= exchangeDiffers(lines.lastTryRect, dropRect);
    haveChanged |= exchangeDiffers(lines.oldCurrHeight, depth);
    haveChanged |= exchangeDiffers(lines.lastDrawSize, blockSize());
    return haveChanged;
}

void WsShelf::updateLines(const std::optional<std::vector<float>>& guides, bool isShown, bool matricesChanged)
{
    auto& workspace = *m_standardWorkspace;
    auto& lines = *m_lines;
    auto& item = lines.shelfItem;
    const bool showsLines = workspace.drawShelfDropSpots() && objectInSize(blockSize());
    const bool isManipulated = isBackgroundShelf() ? bool(dragPlugin()) : workspace.shelfManager()->isMovingShelf();
    // Edges end on whole blocks: with blocks of 10, a width of 12.7 gives 120, and a depth of 0.4
    // counts as 1 and gives 10.
    const float width = buildingBlockSize() * std::floor(float(blockSize().width()));
    const float back = buildingBlockSize() * std::floor(std::max(currHeight(), 1.0F));

    // Held from the comparison to the insertion, so that removeShelf() deletes the item either
    // before the teardown test or after it has been added.
    const std::lock_guard lock(lines.lock);
    // An item that is not inserted yet counts as changed, whatever the comparisons below find.
    item.linesChanged = !lines.hasBeenInserted;
    if (guides)
        item.linesChanged |= exchangeDiffers(item.gridVertices, *guides);
    // Two lines across the shelf, the front edge at depth 0 and the back edge. The background
    // shelf has no edges.
    if (!isBackgroundShelf())
        item.linesChanged |= exchangeDiffers(item.edgeVertices, {0, 0, width, 0, 0, back, width, back});
    bool differs = item.linesChanged || matricesChanged;
    differs |= exchangeDiffers(item.showsLines, showsLines);
    differs |= exchangeDiffers(item.isHidden, !isShown);
    differs |= exchangeDiffers(item.isManipulated, isManipulated);
    differs |= exchangeDiffers(item.manipulation, m_gesture->manipulation);
    // With nothing new, the item that is already inserted stays as it is.
    if (!differs || m_didTeardown)
        return;
    item.onBackgroundShelf = isBackgroundShelf();
    item.transformMatrix = storedTransformMatrix() * m_tMatrix;
    workspace.addRenderDrawItemOfClassParentClassInBoundsRect(
        item, WsRenderClass::shelf(), {}, workspace.viewBoundsRect());
    lines.hasBeenInserted = true;
}

QList<QLineF> WsShelf::guides() const
{
    const std::lock_guard lock(m_lines->lock);
    const auto& ends = m_lines->shelfItem.gridVertices;
    QList<QLineF> lines;
    // Takes four numbers at a time, so 8 give two lines. An empty list gives none, and the bound
    // keeps the reads inside the list.
    for (size_t i = 0; i + 3 < ends.size(); i += 4)
        lines.append({ends[i], ends[i + 1], ends[i + 2], ends[i + 3]});
    return lines;
}
