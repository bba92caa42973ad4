/*
 * Computes the outline and handle squares of a selected control, and finds the handle under the
 * mouse. The handle list serves drawing, hit testing and tracking alike, and virtual methods let
 * derived boxes extend it. Handle centres are in the control's own coordinates and are projected
 * to the stage's plane for hit tests and squares, or to the foreground for tracking rectangles.
 * Computing the lines fills an item kept in this object, which must happen before the item is
 * queued with addBox.
 */
#include "corvina/Source/Workspace/Standard/Selection/WsPGLSelectionBox.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Standard/Selection/WsPMixerSelectionBox.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

// In whole units.
QRectF WsSelectionHandleRect(const QPointF& center, double halfSize)
{
    // toAlignedRect grows the square outwards to whole numbers: a centre of 10.4 with a half size
    // of 2.5 spans 7.9 to 12.9 and becomes 7 to 13.
    return QRectF(center.x() - halfSize, center.y() - halfSize, 2 * halfSize, 2 * halfSize).toAlignedRect();
}

void WsSelectionAppendHandleSquare(const QPointF& center, std::vector<float>& boxes, float halfSize)
{
    const float left = float(center.x()) - halfSize, right = float(center.x()) + halfSize;
    const float low = float(center.y()) - halfSize, high = float(center.y()) + halfSize;
    // Four separate segments of two points, with x and y alone, so one square adds 16 floats.
    // There is no z because the centre has already been projected.
    boxes.insert(
        boxes.end(), {left, low, right, low, right, low, right, high, right, high, left, high, left, high, left, low});
}

// A tilted shelf shows its controls upside down.
WsTrackingKey trackingKeyOf(WsSelectionHandle handle, bool isUpright, bool swapsSides)
{
    using enum WsSelectionHandle;
    using Name = WsTrackingKey;
    switch (handle) {
    case TopLeft: return isUpright ? Name::ResizeTopLeft : Name::ResizeBottomLeft;
    case TopRight: return isUpright ? Name::ResizeTopRight : Name::ResizeBottomRight;
    case BottomLeft: return isUpright ? Name::ResizeBottomLeft : Name::ResizeTopLeft;
    case BottomRight: return isUpright ? Name::ResizeBottomRight : Name::ResizeTopRight;
    case Top: return swapsSides ? Name::ResizeBottom : Name::ResizeTop;
    case Bottom: return swapsSides ? Name::ResizeTop : Name::ResizeBottom;
    case MidLeft: return Name::ResizeLeft;
    case MidRight: return Name::ResizeRight;
    default: return Name::ResizeMid;
    }
}

}  // namespace

std::shared_ptr<WsPGLSelectionBox> WsPGLSelectionBox::selectionBoxWithPlugin(WsPluginFactory& control)
{
    // The mixer boxes and the plain one need the drawing interface, so the cast comes before the
    // choice of class.
    auto* drawn = dynamic_cast<WsPluginOpenGL*>(&control);
    if (!drawn)
        return nullptr;
    switch (control.selectionBoxClass()) {
    case WsSelectionBoxClass::Mixer2DGrid: return std::make_shared<WsPMixerSelection2DGrid>(*drawn);
    case WsSelectionBoxClass::Mixer3DShelf: return std::make_shared<WsPMixerSelection3DShelf>(*drawn);
    case WsSelectionBoxClass::Plain: break;
    }
    return std::make_shared<WsPGLSelectionBox>(*drawn);
}

void WsPGLSelectionBox::teardown() { m_plugin.standardWorkspace()->deleteRenderDrawItem(m_selectionBoxItem); }

// ---- Positions of the handles ----

float WsPGLSelectionBox::width() const { return float(m_plugin.size().width()); }

float WsPGLSelectionBox::height() const { return float(m_plugin.size().height()); }

float WsPGLSelectionBox::cornerBoxInset() const
{
    // With a scale of 0.5 and a pixel ratio of 2 this gives 2.5, so a square 5 units wide.
    return m_plugin.scalingToNonscaled() * 2.5F * WsViewState::pixelRatio();
}

float WsPGLSelectionBox::handleGap() const { return m_plugin.drawAsLocked() ? 0 : cornerBoxInset(); }

float WsPGLSelectionBox::labelLocation() const
{
    // Without a visible label the side handles sit halfway up. A visible label that has no
    // location puts them at 0, level with the bottom corners.
    return m_plugin.isLabelShowing() ? m_plugin.labelLocation().value_or(0) : height() / 2;
}

bool WsPGLSelectionBox::showNonproportionalScalers() const
{
    // The workspace's inverted locking brings the side handles back for a control that is
    // constrained.
    return !m_plugin.constrainedResize() || m_plugin.standardWorkspace()->invertPanelLocking();
}

WsPGLSelectionBox::Handles WsPGLSelectionBox::handles() const
{
    using enum WsSelectionHandle;
    const float w = width(), h = height();
    // The corners come first because hitHandleForEvent takes the first match: on a control so
    // small that squares overlap, a corner wins over a side.
    Handles all {{BottomLeft, {0, 0}}, {TopLeft, {0, h}}, {BottomRight, {w, 0}}, {TopRight, {w, h}}};
    if (showNonproportionalScalers())
        std::ranges::copy(sideHandles(labelLocation()), std::back_inserter(all));
    return all;
}

WsPGLSelectionBox::Handles WsPGLSelectionBox::sideHandles(float sideHeight) const
{
    using enum WsSelectionHandle;
    const float w = width(), h = height();
    return {{MidLeft, {0, sideHeight}}, {Bottom, {w / 2, 0}}, {Top, {w / 2, h}}, {MidRight, {w, sideHeight}}};
}

bool WsPGLSelectionBox::isPointOnHandle(const QPointF& point, const Handle& handle) const
{
    // The mouse counts as a square of 2 by 2 units, which adds a margin of 1. With an inset of 2.5
    // and a centre at 0 the handle spans -3 to 3, so points nearer than 4 along both axes hit it.
    const auto square = WsSelectionHandleRect(m_plugin.reproject3DPointToBackground(handle.center), cornerBoxInset());
    return square.intersects({point.x() - 1, point.y() - 1, 2, 2});
}

WsSelectionHandle WsPGLSelectionBox::hitHandleForEvent(const WsMouseEvent& event) const
{
    for (const auto& handle : handles())
        if (isPointOnHandle(event.adjustedLocation(), handle))
            return handle.code;
    return WsSelectionHandle::None;
}

bool WsPGLSelectionBox::isPointInEvent(const WsMouseEvent& event) const
{
    return hitHandleForEvent(event) != WsSelectionHandle::None;
}

WsTrackingRects WsPGLSelectionBox::trackingRects() const
{
    // A locked control shows no handles, so it gets no rectangles either, although
    // hitHandleForEvent still finds its handles.
    if (m_plugin.drawAsLocked())
        return {};
    const auto diagonal =
        m_plugin.projectPointToForeground({width(), height()}) - m_plugin.projectPointToForeground({0, 0});
    // Converts the inset from stage units to foreground pixels by the projected width: a control
    // 200 wide that covers 400 pixels turns 2.5 into 5.
    const double halfSize = cornerBoxInset() * diagonal.x() / width();
    const auto shelf = m_plugin.shelf();
    // A control without a shelf counts as not upright, which swaps its top and bottom corners in
    // trackingKeyOf.
    const bool isUpright = shelf && shelf->isBackgroundShelf();
    const bool swapsSides = m_plugin.selectionBoxClass() == WsSelectionBoxClass::Mixer3DShelf;
    WsTrackingRects rects;
    for (const auto& [code, center] : handles())
        rects[trackingKeyOf(code, isUpright, swapsSides)].append(
            WsSelectionHandleRect(m_plugin.project3DPointToForeground(center), halfSize));
    return rects;
}

// ---- Render item ----

void WsPGLSelectionBox::calculateBoxesWithTransformMatrixRenderMatrixRegenerate(
    const WsMatrix& transform, const WsMatrix& renderMatrix, bool regenerate)
{
    // Where there is no halo, the outline shows the selection in edit mode too.
    const bool showsInEditState = !m_plugin.standardWorkspace()->blurIsEnabled() && m_plugin.isInEditState();
    const auto unitRect = m_plugin.unitRect();
    // Just the rectangle and the edit state are compared. After other changes, such as to the
    // label, the lock or the layout state, the caller has to pass `regenerate`, or the old lines
    // stay.
    if (!regenerate && unitRect == m_oldUnitRect && showsInEditState == m_didDrawBoxEditState)
        return;
    m_oldUnitRect = unitRect;
    m_didDrawBoxEditState = showsInEditState;

    auto& item = m_selectionBoxItem;
    // A control that has merely moved keeps the matrices from the last regeneration.
    if (regenerate) {
        item.transformMatrix = transform;
        item.renderMatrix = renderMatrix;
    }
    item.allowsResize = m_plugin.allowsResize();
    item.sitsOnShelf = m_plugin.sitsOnShelf();
    if (m_plugin.viewState()->isInLayoutState() || showsInEditState)
        calculateLines();
}

void WsPGLSelectionBox::calculateLines()
{
    // Clearing happens here, so an override must call this method before it appends lines of its
    // own.
    m_selectionBoxItem.lines.clear();
    m_selectionBoxItem.boxes.clear();
    m_selectionBoxItem.constrainedResize = m_plugin.constrainedResize();

    const float w = width(), h = height(), side = labelLocation();
    const float corner = handleGap();
    // Each side of the outline is two segments that leave room for a handle in between. With a
    // width of 100 and gaps of 5 the bottom runs from 5 to 45 and from 55 to 95. Without side
    // handles the gap is 0, and the segments meet at 50.
    const float gap = showNonproportionalScalers() ? corner : 0;
    appendLine({corner, 0}, {w / 2 - gap, 0});
    appendLine({w / 2 + gap, 0}, {w - corner, 0});
    appendLine({w, corner}, {w, side - gap});
    appendLine({w, side + gap}, {w, h - corner});
    appendLine({w - corner, h}, {w / 2 + gap, h});
    appendLine({w / 2 - gap, h}, {corner, h});
    appendLine({0, h - corner}, {0, side + gap});
    appendLine({0, side - gap}, {0, corner});
    // The qualified name bypasses the override on purpose: derived boxes append the squares of
    // their extra handles themselves, and a virtual call would add those twice.
    appendHandleSquares(WsPGLSelectionBox::handles());
}

void WsPGLSelectionBox::appendLine(const glPoint3f& from, const glPoint3f& to)
{
    auto& lines = m_selectionBoxItem.lines;
    lines.insert(lines.end(), {from.x, from.y, from.z, to.x, to.y, to.z});
}

void WsPGLSelectionBox::appendHandleSquares(const Handles& handles)
{
    if (m_plugin.drawAsLocked())
        return;
    // The squares are stored projected onto the stage's plane, unlike the lines, which stay in the
    // control's own coordinates.
    for (const auto& handle : handles)
        WsSelectionAppendHandleSquare(
            m_plugin.reproject3DPointToBackground(handle.center), m_selectionBoxItem.boxes, cornerBoxInset());
}

void WsPGLSelectionBox::addBox()
{
    m_plugin.standardWorkspace()->addRenderDrawItemOfClassParentClassInBoundsRect(
        m_selectionBoxItem, WsRenderClass::selectionBox(), {}, m_plugin.viewBoundsRect());
}

void WsPGLSelectionBox::removeBox() { m_plugin.standardWorkspace()->removeRenderDrawItem(m_selectionBoxItem); }
