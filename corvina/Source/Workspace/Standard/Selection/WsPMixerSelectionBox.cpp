/*
 * Extends the plain selection box with a handle for the label's edge, and places the badge in the
 * render item of a mixer control. Both variants let the base compute the outline first, since that
 * clears the item, and then append their own lines and squares. The panel variant works in the
 * control's plane, whereas the shelf variant adds a flap whose direction follows the shelf's
 * rotation.
 */
#include "corvina/Source/Workspace/Standard/Selection/WsPMixerSelectionBox.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

void WsPMixerSelectionBox::calculateWithRenderItem(WsRTMixerItem& item) const
{
    constexpr float side = 32;
    const auto corner = m_plugin.reprojectPointToBackground(m_plugin.widgetLowerRightCorner());
    const auto x = float(corner.x()), y = float(corner.y());
    // The matrix is the one stored in the selection box's item, so the box must have been
    // calculated with `regenerate` before this call.
    item.badgeMatrix = selectionBoxItem().transformMatrix;
    // Each vertex is x, y and the texture position. The square extends left and up from the
    // corner, so for a corner at (100, 0) it covers x from 68 to 100 and y from 0 to 32.
    item.badgeVertices = {{{x - side, y, 0, 0}, {x, y, 1, 0}, {x, y + side, 1, 1}, {x - side, y + side, 0, 1}}};
}

// ---- On the panel ----

WsPGLSelectionBox::Handles WsPMixerSelection2DGrid::handles() const
{
    auto all = WsPMixerSelectionBox::handles();
    if (m_plugin.isLabelShowing())
        all.push_back({WsSelectionHandle::MidPoint, {width() / 2, labelLocation()}});
    return all;
}

void WsPMixerSelection2DGrid::calculateLines()
{
    WsPMixerSelectionBox::calculateLines();
    // Without the outline the line and square are left out, but handles() still lists the handle,
    // so the mouse can grab it.
    if (!m_plugin.standardWorkspace()->showOutlineSelection() || !m_plugin.isLabelShowing())
        return;
    const float w = width(), y = labelLocation(), gap = handleGap();
    appendLine({gap, y}, {w / 2 - gap, y});
    appendLine({w / 2 + gap, y}, {w - gap, y});
    appendHandleSquares({{WsSelectionHandle::MidPoint, {w / 2, y}}});
}

// ---- On a shelf ----

glPoint3f WsPMixerSelection3DShelf::flap() const
{
    const auto shelf = m_plugin.shelf();
    const float angle = shelf ? shelf->rotationAngle() : 0;
    // At an angle of 0, or without a shelf, the flap points along z: a label bottom of -20 gives
    // (0, 0, 20). At a quarter turn it gives (0, 20, 0).
    return glPoint3f {0, std::sin(angle), std::cos(angle)} * -m_plugin.labelBottomLocation();
}

WsPGLSelectionBox::Handles WsPMixerSelection3DShelf::ownHandles() const
{
    auto own = sideHandles(height() / 2);
    if (m_plugin.isLabelShowing())
        own.push_back({WsSelectionHandle::MidPoint, glPoint3f {width() / 2, height()} + flap()});
    return own;
}

WsPGLSelectionBox::Handles WsPMixerSelection3DShelf::handles() const
{
    // The base adds just the corners here, because showNonproportionalScalers is false, so the
    // side handles from ownHandles are not listed twice.
    auto all = WsPMixerSelectionBox::handles();
    std::ranges::copy(ownHandles(), std::back_inserter(all));
    return all;
}

bool WsPMixerSelection3DShelf::isPointOnHandle(const QPointF& point, const Handle& handle) const
{
    if (handle.code != WsSelectionHandle::MidPoint)
        return WsPMixerSelectionBox::isPointOnHandle(point, handle);
    // The label's edge is tested against the exact square, without the rounding and the margin
    // that the other handles get.
    const auto way = point - m_plugin.reproject3DPointToBackground(handle.center);
    return std::max(std::abs(way.x()), std::abs(way.y())) <= cornerBoxInset();
}

bool WsPMixerSelection3DShelf::isPointInEvent(const WsMouseEvent& event) const
{
    // This uses the unadjusted location, to match the foreground projection of the two corners;
    // the handle test in the base takes the adjusted one.
    const auto point = event.location();
    const auto first = m_plugin.projectPointToForeground({0, 0});
    const auto last = m_plugin.project3DPointToForeground(glPoint3f {width()} - flap());
    return WsPMixerSelectionBox::isPointInEvent(event)
        || (point.y() <= first.y() && point.y() >= last.y() && point.x() >= first.x() && point.x() <= last.x());
}

void WsPMixerSelection3DShelf::calculateLines()
{
    WsPMixerSelectionBox::calculateLines();
    if (m_plugin.isInEditState())
        return;
    if (m_plugin.isLabelShowing()) {
        // The flap's sides start a gap away from the corner handles, and its free edge leaves room
        // for the label's handle: with a width of 100 and a gap of 5 it runs from 0 to 45 and from
        // 55 to 100.
        const float w = width(), h = height(), gap = handleGap();
        const auto onFreeEdge = [edge = flap(), h](float x) { return glPoint3f {x, h} + edge; };
        appendLine({0, h, gap}, onFreeEdge(0));
        appendLine(onFreeEdge(0), onFreeEdge(w / 2 - gap));
        appendLine(onFreeEdge(w / 2 + gap), onFreeEdge(w));
        appendLine(onFreeEdge(w), {w, h, gap});
    }
    appendHandleSquares(ownHandles());
}
