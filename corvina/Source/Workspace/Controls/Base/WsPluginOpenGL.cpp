/*
 * Turns a control's place, shelf and stage transform into matrices once per tick, and lets the
 * derived class calculate only if something has changed. A tick first takes the pending requests,
 * then rebuilds the matrices if needed, updates the selection box, and finally calls the derived
 * class, which can queue its item for drawing. The projections read the render matrix that the
 * last rebuild stored, so a moved control projects to its old place until the next rebuild. They
 * need a control that is on a stage.
 */
#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Workspace/Standard/Selection/WsPGLSelectionBox.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

namespace {

// The control's own plane is z = 0; points in front of it or behind it go through the 3D variants.
glPoint3f onPlane(const QPointF& point) { return {float(point.x()), float(point.y()), 0}; }

WsMatrix translation(const QPointF& offset) { return WsMatrix::translation(float(offset.x()), float(offset.y())); }

}  // namespace

QVariantMap WsPluginOpenGL::extendedObjectType() const
{
    auto type = WsPluginFactory::extendedObjectType();
    type[WsPluginObjectViewRectKey] = viewBoundsRect();
    return type;
}

QPointF WsPluginOpenGL::projectPointToForeground(const QPointF& point) const
{
    return project3DPointToForeground(onPlane(point));
}

QPointF WsPluginOpenGL::project3DPointToForeground(const glPoint3f& point) const
{
    return standardWorkspace()->projectPointToWindowWithMatrix(point, renderMatrix());
}

QPointF WsPluginOpenGL::reprojectPointToBackground(const QPointF& point) const
{
    return reproject3DPointToBackground(onPlane(point));
}

QPointF WsPluginOpenGL::reproject3DPointToBackground(const glPoint3f& point) const
{
    return standardWorkspace()->reprojectPointToBackgroundWithMatrix(point, renderMatrix());
}

float WsPluginOpenGL::scalingToNonscaled() const
{
    return standardWorkspace()->scaling() * WsViewState::adjustedFactor();
}

QRectF WsPluginOpenGL::viewBoundsRect() const
{
    // Each side is taken from the two corners that bound it, because perspective or a tilted shelf
    // can turn the rectangle into a trapezoid. With left corners at x = 10 and x = 14, the left
    // side is 10. This relies on left corners staying left of the right ones, and lower corners
    // below the upper ones, in the window.
    const auto size = this->size();
    const auto lowerLeft = projectPointToForeground({0, 0});
    const auto lowerRight = projectPointToForeground({size.width(), 0});
    const auto upperLeft = projectPointToForeground({0, size.height()});
    const auto upperRight = projectPointToForeground({size.width(), size.height()});
    return {QPointF(std::min(lowerLeft.x(), upperLeft.x()), std::min(lowerLeft.y(), lowerRight.y())),
        QPointF(std::max(lowerRight.x(), upperRight.x()), std::max(upperLeft.y(), upperRight.y()))};
}

void WsPluginOpenGL::rightMouseDragged(const WsMouseEvent& event)
{
    // Adding 360 keeps the result of fmod() from going negative for a small backward turn: 10 with
    // a delta of -30 gives 340, not -20. Forward, 350 with a delta of 20 gives 730 and wraps to
    // 10.
    const auto turned = [](double angle, double delta) { return std::fmod(angle + delta + 360, 360); };
    m_trackBallRotation = {
        turned(m_trackBallRotation.x(), event.deltaY()), turned(m_trackBallRotation.y(), event.deltaX())};
}

void WsPluginOpenGL::calculateDynamicsWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& transform, bool regenerate)
{
    // Leaves before any request is taken, so that it is still pending when the control is on a
    // stage.
    if (!standardWorkspace())
        return;
    // Taken before the derived class runs, so that a setNeedsCalculate() made during the
    // calculation counts for the next tick. WsPDebugPlugin relies on this to run in every tick.
    m_performCalculate = takeNeedsCalculate();
    const bool isHighlighted = (isSelectedPlugin() || locked()) && !standardWorkspace()->inDrawOverlayScreenMode();
    // The exchange stores the new state and returns the old one, so this is true only in the tick
    // in which the highlight goes on or off.
    const bool highlightChanged = m_wasSelectedPlugin.exchange(isHighlighted) != isHighlighted;
    const bool rebuilds = regenerate || needsUpdateMatrix() || highlightChanged;
    // Must come before the box and the derived class, which both use the new matrices below.
    if (rebuilds)
        rebuildMatrices(transform);

    if (const auto box = selectionBox()) {
        // The box also places the badge of a control without a mapping.
        if (m_performCalculate || isHighlighted || (isInEditState() && !isMappedToParameter()))
            box->calculateBoxesWithTransformMatrixRenderMatrixRegenerate(
                transform, renderMatrix(), rebuilds || m_performCalculate);
        // While highlighted, the box is added again with each rebuild. When the highlight ends,
        // highlightChanged is true and isHighlighted is false, so the box is removed once.
        if (isHighlighted && rebuilds)
            box->addBox();
        else if (highlightChanged)
            box->removeBox();
    }

    if (m_performCalculate || rebuilds)
        calculateWithIntervalTransformMatrixRegenerate(interval, drawMatrix(), rebuilds);
    if (rebuilds)
        setGlowNeedsRender();
}

void WsPluginOpenGL::queueRenderItem(
    WsRTItem& item, const WsRenderClass& nodeClass, const WsRenderClass& parentClass) const
{
    item.order = drawingOrder();
    standardWorkspace()->addRenderDrawItemOfClassParentClassInBoundsRect(
        item, nodeClass, parentClass, viewBoundsRect());
}

void WsPluginOpenGL::rebuildMatrices(const WsMatrix& transform)
{
    // The default QSizeF is (-1, -1), so the first rebuild with a real size also resets the
    // factor.
    if (const auto size = unitSize(); std::exchange(m_lastUnitSize, size) != size)
        resetScalingFactor();
    // The result is not needed, only that the request is cleared. Clearing it before the positions
    // are read lets a move during the rebuild request another one.
    takeNeedsUpdateMatrix();

    const auto shelf = this->shelf();
    // Read the products from right to left: a point of the control is moved to its render point,
    // then placed by the shelf, then by the stage.
    const auto onShelf = shelf ? transform * shelf->transformationMatrix() : transform;
    const auto render = onShelf * translation(renderPoint());
    m_pluginScaling = viewState()->scaling() / (sitsOnShelf() ? 4.0F : 1.0F);
    m_renderMatrix = render;
    // The scale stands last, so it applies to the mesh but not to the offset of its origin. The
    // render matrix stays without it, as projections take points in the control's own units.
    m_drawMatrix = render * translation(displayPointLocation()) * WsMatrix::scale(m_pluginScaling);
}
