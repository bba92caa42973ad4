/*
 * Resizes the selected controls by a handle, or their label areas by the middle one. The pointer,
 * snapped to guides, gives a growth in blocks that is added to each control's size at the press.
 * rectWithProperSizing() then applies the minimum size, the proportions and the usable area, and
 * setPluginToRect() accepts or rejects the outcome. Controls that a plate carries are scaled by
 * the factors it reached. The label variant replaces only the last part and passes a height
 * difference to the controls.
 */
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginResize.h"

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

std::shared_ptr<WsPluginManipulate> WsPluginResize::pluginResizeWithHandle(
    WsSelectionHandle handle, Control plugin, Controls objects, const WsMouseEvent& event)
{
    using enum WsSelectionHandle;
    using namespace WsAlignmentFlag;
    // The side holds the direction in which the handle makes the control grow: 1 to the right or
    // top, -1 to the left or bottom, 0 for an axis it does not pull. The flags name the edges that
    // move with it, which alone may snap.
    static constexpr std::tuple<WsSelectionHandle, Side, int> handles[] = {
        {TopLeft, {-1, 1}, LeftEdge | TopEdge},
        {TopRight, {1, 1}, RightEdge | TopEdge},
        {BottomLeft, {-1, -1}, LeftEdge | BottomEdge},
        {BottomRight, {1, -1}, RightEdge | BottomEdge},
        {Top, {0, 1}, TopEdge},
        {Bottom, {0, -1}, BottomEdge},
        {MidLeft, {-1, 0}, LeftEdge},
        {MidRight, {1, 0}, RightEdge},
    };
    if (plugin->locked())
        return nullptr;
    if (handle == MidPoint)
        return std::make_shared<WsPluginResizeMidPoint>(std::move(plugin), std::move(objects), event);
    for (const auto& [code, side, flags] : handles)
        if (code == handle)
            return std::make_shared<WsPluginResize>(side, flags, std::move(plugin), std::move(objects), event);
    return nullptr;
}

WsPluginResize::WsPluginResize(
    Side side, int alignmentFlags, Control plugin, Controls objects, const WsMouseEvent& event)
    : WsPluginManipulate(std::move(plugin), std::move(objects), alignmentFlags, event), m_side(side)
{
    // Puts the held point on the handle: for a width of 6, 0 on the left, 3 in the middle and 6 on
    // the right.
    m_mouseDragDelta = {m_originalRect.width() * (side.x() + 1) / 2, m_originalRect.height() * (side.y() + 1) / 2};
    // Comes before the first change of size, for the selected controls only.
    for (const auto& control : operationSet())
        control->beginScaling();
}

QPointF WsPluginResize::adjustDiffWithEvent(const WsMouseEvent& event)
{
    const auto pointer = m_shelf->unrestrictedBlockLocationConvertingPoint(event.location());
    // In an empty rectangle the edges all lie at the pointer, so whichever one snaps, the result
    // is the way of the handle. A right edge from 8 to a pointer at 9.5 gives 1.5.
    return adjustDiffWithRect({pointer, QSizeF(0, 0)}, event).diff;
}

bool WsPluginResize::resizeProportionally(const WsMouseEvent& event) const
{
    // Shift inverts the setting of the pressed control, and its answer holds for the whole
    // selection.
    return event.trueModifierFlags().testFlag(Qt::ShiftModifier) != m_plugin->constrainedResize();
}

bool WsPluginResize::resizeFromCenter(const WsMouseEvent& event) { return event.trueModifierFlags() & Qt::AltModifier; }

void WsPluginResize::continueWithEvent(const WsMouseEvent& event)
{
    const bool isCorner = m_side.x() != 0 && m_side.y() != 0;
    const auto way = adjustDiffWithEvent(event);
    // The sign turns a pull outwards into growth: a left handle moved by -2 gives +2, and an axis
    // with side 0 gives none.
    QSizeF growth(m_side.x() * way.x(), m_side.y() * way.y());
    for (const auto& control : operationSet()) {
        const auto start = original(*control).unitRect;
        const auto rect = rectWithProperSizing(*control, start.size() + growth, event);
        // With a corner handle, each control grows only as much as the previous one could.
        if (isCorner && !rect.isEmpty())
            growth = rect.size() - start.size();
        // If the plate keeps its rectangle, the controls on it are left alone too.
        if (!setPluginToRect(*control, rect))
            continue;
        // The plate's minimum size depends on the controls on it, so both stop together.
        const QSizeF factors(rect.width() / start.width(), rect.height() / start.height());
        for (const auto& held : carriedBy(*control))
            resizeHeldPlugin(*held, start.topLeft(), rect.topLeft(), factors);
    }
}

// Keeps the side opposite the handle in place. For an edge handle, the middle of the other axis also stays.
QRectF WsPluginResize::anchored(const QSizeF& size, const QRectF& start) const
{
    // With a width grown from 4 to 6, the left side moves by 0 for a right handle, by -2 for a
    // left one, and by -1 for a top or bottom one.
    const auto growth = size - start.size();
    return {start.topLeft() - QPointF(growth.width() * (1 - m_side.x()), growth.height() * (1 - m_side.y())) / 2, size};
}

QRectF WsPluginResize::adjustToProportionalSizeFromRect(QSizeF size, const QRectF& start) const
{
    const double aspect = start.width() / start.height();
    // An edge handle pulls one axis only; the other follows from it by the original aspect.
    if (m_side.x() == 0)
        size.setWidth(aspect * size.height());
    if (m_side.y() == 0)
        size.setHeight(size.width() / aspect);
    return anchored(size, start);
}

// Sizes first, then clips. A proportional rectangle that was clipped is built again from the side
// that was cut, since clipping alone would spoil its aspect.
QRectF WsPluginResize::rectWithProperSizing(
    const WsPluginFactory& control, const QSizeF& proposed, const WsMouseEvent& event) const
{
    const auto start = original(control).unitRect;
    const auto usable = control.shelf()->usableAreaRect();
    const auto size = proposed.expandedTo(control.minSize());
    const double aspect = start.width() / start.height();
    const auto byWidth = [&](double width) { return adjustToProportionalSizeFromRect({width, width / aspect}, start); };
    const auto byHeight = [&](double height) {
        return adjustToProportionalSizeFromRect({aspect * height, height}, start);
    };

    const bool isProportional = resizeProportionally(event);
    auto rect = anchored(size, start);
    // The axis that grew more, relative to its start, decides: from 4 by 2 to a proposed 6 by 4,
    // the height doubles and the width does not, so the result is 8 by 4.
    if (!isProportional)
        rect &= usable;
    else if (size.height() / start.height() > size.width() / start.width())
        rect = byHeight(size.height());
    else
        rect = byWidth(size.width());
    if (resizeFromCenter(event)) {
        rect.moveCenter(start.center());
        rect &= usable;
    }
    if (!isProportional)
        return rect;
    const auto clipped = rect & usable;
    // Compared as floats, so that a tiny difference in double precision does not pass for
    // clipping.
    if (float(clipped.width()) != float(rect.width()))
        return byWidth(clipped.width());
    return float(clipped.height()) != float(rect.height()) ? byHeight(clipped.height()) : rect;
}

bool WsPluginResize::setPluginToRect(WsPluginFactory& control, const QRectF& rect) const
{
    // The origin is corrected before both tests, which would otherwise take a rounding error for a
    // change or for a place outside the stage.
    const auto placed = QRectF(withoutRoundingError(rect.topLeft()), rect.size());
    if (placed == control.unitRect() || !encloses({{0, 0}, m_standardWorkspace.unitSize()}, placed))
        return false;
    control.setUnitRect(placed);
    return true;
}

// `from` and `to`: the plate's origin before and after the resize.
void WsPluginResize::resizeHeldPlugin(
    WsPluginFactory& held, const QPointF& from, const QPointF& to, const QSizeF& factors) const
{
    const auto& place = original(held);
    // Starts from the places at the press, so repeated events do not compound the scaling. For a
    // plate that stays at 2 and grows by 1.5, a control at 4 with width 2 starts at 2 + 2 * 1.5 =
    // 5 and becomes 3 wide.
    const auto start = place.unitRect.translated(-from);
    if (place.originalLabelLocation)
        held.setLabelLocation(*place.originalLabelLocation * float(factors.height()));
    held.setUnitRect({to.x() + start.x() * factors.width(), to.y() + start.y() * factors.height(),
        start.width() * factors.width(), start.height() * factors.height()});
}

// ---- The label ----

WsPluginResizeMidPoint::WsPluginResizeMidPoint(Control plugin, Controls objects, const WsMouseEvent& event)
    : WsPluginResize({0, -1}, WsAlignmentFlag::LabelLine, std::move(plugin), std::move(objects), event)
{
    // On a shelf the way is measured from the point of the press itself. Elsewhere the held point
    // is the label line, whose location is divided by the block size to give blocks. Without a
    // label the handle's default stays.
    if (const auto label = m_plugin->labelLocation(); label && m_plugin->sitsOnShelf())
        m_originalRect.moveTopLeft(m_shelf->unrestrictedBlockLocationConvertingPoint(event.location()));
    else if (label)
        m_mouseDragDelta.setY(*label / m_plugin->viewState()->buildingBlockSize());
}

void WsPluginResizeMidPoint::continueWithEvent(const WsMouseEvent& event)
{
    const auto way = float(adjustDiffWithEvent(event).y());
    // On a shelf the sign is reversed: the same pull there changes the height the other way.
    for (const auto& control : operationSet())
        control->resizePluginAndTextWithHeightDiff(control->sitsOnShelf() ? -way : way);
}
