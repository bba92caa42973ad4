/*
 * Keeps the stage's camera matrices and converts points between the stage and the window. A new
 * size or visible part first goes into the live set, under a lock and with a flag raised.
 * takeOverMatrices later copies live to calc in one step, and the projections to and from the
 * window read calc, so they stay the same within a tick. Render commands carry viewport, sizes and
 * matrices to the drawing side.
 */
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsCamera.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"

namespace {

constexpr QRectF wholeStage(0, 0, 1, 1);

WsViewport viewportOf(const QSizeF& pixels) { return {0, 0, int(pixels.width()), int(pixels.height())}; }

// Keeps the proportions of the layout on a screen that has others.
WsMatrix letterbox(const QSizeF& screen, const QSizeF& layout)
{
    if (screen.isEmpty() || layout.isEmpty())
        return WsMatrix::identity();
    // Only one axis shrinks. A 4:3 layout on a 16:9 screen gives a ratio of 1.33, so x is scaled
    // by 0.75 and bars remain at the sides. A screen narrower than the layout gives a ratio below
    // 1, which scales y instead.
    const auto ratio = float((screen.width() / screen.height()) / (layout.width() / layout.height()));
    return ratio < 1 ? WsMatrix::scale(1, ratio, 1) : WsMatrix::scale(1 / ratio, 1, 1);
}

// A point that cannot be projected gives a default glPoint3f, so callers get a point in any case.
glPoint3f project(const auto& view, const WsMatrix& modelView, const glPoint3f& point)
{
    return WsGLProjectPoint({point.x, point.y, point.z, 1}, modelView, view.projectionMatrix, view.viewport)
        .value_or(glPoint3f());
}

// The depth is the window's: 0 lies on the near plane and 1 on the far plane.
glPoint3f unproject(const auto& view, const WsMatrix& modelView, const QPointF& point, float depth)
{
    return WsGLUnProjectPoint(
        {float(point.x()), float(point.y()), depth}, modelView, view.projectionMatrix, view.viewport);
}

// The point of the stage's plane that shows at a point of the window.
QPointF onStagePlane(const auto& view, const QPointF& windowPoint)
{
    // The stage's origin is projected to learn the depth of the plane, and the window point is
    // then taken back at that depth. This needs the plane to be parallel to the screen, so that
    // one depth holds for all of it.
    const float depth = project(view, view.displayMatrix, {}).z;
    const auto point = unproject(view, view.displayMatrix, windowPoint, depth);
    return {point.x, point.y};
}

}  // namespace

// ---- Setting -------------------------------------------------------------------------------------------------------

void WsStandardWorkspace::setViewSize(const QSizeF& size)
{
    // An empty size would lead to divisions by zero in the projection, so the last matrices stay.
    if (size.isEmpty())
        return;
    const auto state = viewState();
    const WsCamera camera {size / WsViewState::adjustedFactor(), state->depth()};
    state->setGLViewSize(camera.glViewSize);
    // Worked out before the lock is taken, because calculateProjectionMatrix itself reads the
    // shared geometry.
    const auto projection = calculateProjectionMatrix(camera.glViewSize, m_projection->read().percentRect, true);
    {
        // Size, matrices and flag change under one lock, so that takeOverMatrices cannot copy half
        // of a change.
        const std::lock_guard lock(m_projection->updateDisplayMatrixLock);
        auto& geometry = m_projection->state;
        geometry.calcGLViewSize = camera.glViewSize;
        geometry.live = {camera.displayMatrix(), projection, viewportOf(geometry.insetViewSize)};
        geometry.updateMatrixCache = true;
    }
    // At least 1 x 1, since an orthographic matrix of zero width or height would divide by zero.
    const auto screen = state->screenSize().expandedTo({1, 1});
    enqueueRenderCommand(RIS_GLVIEWSIZE, camera.glViewSize);
    // This matrix shows the whole stage, without the percent rect and without the letterbox.
    updateMatrixCommand(calculateProjectionMatrix(camera.glViewSize, wholeStage, false), RIS_PROJECTIONFULLMATRIX);
    updateMatrixCommand(WsMatrix::ortho(0, float(screen.width()), 0, float(screen.height()), 0, -1), RIS_ORTHOMATRIX);
}

void WsStandardWorkspace::reshapeWithSize(const QSizeF& size)
{
    {
        const std::lock_guard lock(m_projection->updateDisplayMatrixLock);
        auto& geometry = m_projection->state;
        // Written as a negation so that a size that is not a number counts as empty too.
        const bool isEmpty = !(size.width() >= 1 && size.height() >= 1);
        // Remembers that the view was empty, so that the next real size is applied even if it is
        // the old one. After 800 x 600, then 0 x 0, then 800 x 600 again, the third call goes on
        // although insetViewSize never changed.
        const bool mustReshape = std::exchange(geometry.mustReshape, isEmpty);
        if (isEmpty || (size == geometry.insetViewSize && !mustReshape))
            return;
        // Must be stored before setViewSize runs, which builds the viewport and the scale from it.
        geometry.insetViewSize = size;
    }
    enqueueRenderCommand(RIS_VIEWPORT, viewportOf(size));
    setViewSize(viewState()->viewSize());
}

void WsStandardWorkspace::setPercentRect(const QRectF& rect)
{
    const auto before = m_projection->read();
    // An empty part would make the scale divide by zero.
    if (rect == before.percentRect || rect.isEmpty())
        return;
    const auto projection = calculateProjectionMatrix(before.calcGLViewSize, rect, true);
    const std::lock_guard lock(m_projection->updateDisplayMatrixLock);
    m_projection->state.percentRect = rect;
    m_projection->state.live.projectionMatrix = projection;
    m_projection->state.updateMatrixCache = true;
}

WsMatrix WsStandardWorkspace::calculateProjectionMatrix(
    const QSizeF& glViewSize, const QRectF& percentRect, bool scalingForFullScreen)
{
    const auto state = viewState();
    // Window pixels per view unit. With bounds 1920 wide, a GL view 960 wide, half of it visible
    // and a factor of 1, this is 1920 / (960 * 0.5) = 4, and scaling() returns 0.25. Each call
    // stores it, so the last call decides what scaling() returns.
    m_projection->scaling =
        float(viewBoundsRect().width() / (glViewSize.width() * percentRect.width()) / WsViewState::adjustedFactor());
    const auto projection = WsCamera {glViewSize, state->depth()}.projection(percentRect);
    // Multiplied on the right, the letterbox scales the stage before the projection applies.
    if (scalingForFullScreen && (state->isInLiveState() || state->enteringFullScreen()))
        return projection * letterbox(viewBoundsRect().size(), state->viewSize());
    return projection;
}

// In the tick that takes over new matrices, all view items regenerate, so that none of them uses the old ones.
void WsStandardWorkspace::takeOverMatrices()
{
    {
        const std::lock_guard lock(m_projection->updateDisplayMatrixLock);
        // Reading the flag also clears it, so a tick without a change ends here and the items need
        // not regenerate.
        if (!std::exchange(m_projection->state.updateMatrixCache, false))
            return;
        m_projection->state.calc = m_projection->state.live;
    }
    setUpdateMatrix();
    // The same mouse position now lies over another point of the stage, so the rubber band has to
    // be worked out again.
    if (m_dragging->inSelectDrag)
        postToMainThread([](WsStandardWorkspace& workspace) {
            // Asked again, because the drag may have ended before the main thread gets here.
            if (workspace.m_dragging->inSelectDrag)
                workspace.followRubberBand();
        });
}

// Gives a new renderer its full starting state. setViewSize brings the live set up to date but
// does not queue the viewport or the live projection and display matrices, so they follow here.
void WsStandardWorkspace::queueViewGeometry()
{
    setViewSize(viewState()->viewSize());
    const auto view = m_projection->read().live;
    enqueueRenderCommand(RIS_VIEWPORT, view.viewport);
    updateMatrixCommand(view.projectionMatrix, RIS_PROJECTIONMATRIX);
    updateMatrixCommand(view.displayMatrix, RIS_MODELVIEWMATRIX);
}

// ---- Sizes ---------------------------------------------------------------------------------------------------------

QSizeF WsStandardWorkspace::glViewSize() const { return m_projection->read().calcGLViewSize; }

QSizeF WsStandardWorkspace::trueViewSize() const { return viewState()->viewSize(); }

QSizeF WsStandardWorkspace::viewDisplaySize() const { return WsViewState::screenSize(); }

QRectF WsStandardWorkspace::viewBoundsRect() const { return {{0, 0}, m_projection->read().insetViewSize}; }

QSizeF WsStandardWorkspace::unitSize() const { return viewState()->scaledSizeForSize(trueViewSize()); }

float WsStandardWorkspace::scaling() const { return 1 / m_projection->scaling; }

// Adds the corner of the visible part to the scaled window offset. With a view 960 wide, a part
// that starts at 0.25, a scaling of 0.25 and a factor of 1, x = 100 becomes 240 + 25 = 265.
QPointF WsStandardWorkspace::convertedPointWithPoint(const QPointF& point) const
{
    const auto geometry = m_projection->read();
    const auto view = geometry.calcGLViewSize * WsViewState::adjustedFactor();
    return QPointF(view.width() * geometry.percentRect.x(), view.height() * geometry.percentRect.y())
        + point * scaling();
}

// ---- Between the stage and the window ------------------------------------------------------------------------------

WsMatrix WsStandardWorkspace::calcDisplayMatrix() const { return m_projection->read().calc.displayMatrix; }

QPointF WsStandardWorkspace::projectPointToWindowWithMatrix(const glPoint3f& point, const WsMatrix& modelView) const
{
    const auto window = project(m_projection->read().calc, modelView, point);
    return {window.x, window.y};
}

// Projects the size as the way from the origin to the opposite corner. A side is negative if the
// matrix mirrors that axis.
QSizeF WsStandardWorkspace::projectSizeToWindowWithSizeWithMatrix(const QSizeF& size, const WsMatrix& modelView) const
{
    const auto view = m_projection->read().calc;
    const auto way =
        project(view, modelView, {float(size.width()), float(size.height()), 0}) - project(view, modelView, {});
    return {way.x, way.y};
}

glPoint3f WsStandardWorkspace::unProjectWithModelViewMatrixPoint(
    const WsMatrix& modelView, const glPoint3f& windowPoint) const
{
    return unproject(m_projection->read().calc, modelView, {windowPoint.x, windowPoint.y}, windowPoint.z);
}

// Finds where on the stage's plane a point appears to lie, seen from the camera. For a point in
// front of or behind the plane, this differs from its own x and y.
QPointF WsStandardWorkspace::reprojectPointToBackgroundWithMatrix(
    const glPoint3f& point, const WsMatrix& modelView) const
{
    const auto view = m_projection->read().calc;
    const auto window = project(view, modelView, point);
    return onStagePlane(view, {window.x, window.y});
}

// The ray starts on the near plane and its segment ends on the far plane, both in the coordinates
// that modelView starts from. An object can thus be tested with its untransformed points. The
// second value is the direction with length 1, so a segment of (0, 0, -50) gives (0, 0, -1).
baryIntersectRay WsStandardWorkspace::intersectionRayForPointModelViewMatrix(
    const QPointF& point, const WsMatrix& modelView) const
{
    const auto view = m_projection->read().calc;
    const auto origin = unproject(view, modelView, point, 0);
    const auto segment = unproject(view, modelView, point, 1) - origin;
    return {origin, segment * (1 / segment.length()), segment};
}

baryIntersectRay WsStandardWorkspace::intersectionRayForPointTransformationMatrix(
    const QPointF& point, const WsMatrix& toStage) const
{
    // toStage applies first and the display matrix after it, so the ray comes out in the object's
    // own coordinates.
    return intersectionRayForPointModelViewMatrix(point, calcDisplayMatrix() * toStage);
}

glPoint3f WsStandardWorkspace::projectByMultiplyingMatrixPoint(const WsMatrix& toStage, const glPoint3f& point) const
{
    // Read once, so that display matrix, projection and viewport come from the same take-over.
    const auto view = m_projection->read().calc;
    return project(view, view.displayMatrix * toStage, point);
}

void WsStandardWorkspace::setAdjustLocationInEvent(WsMouseEvent& event) const
{
    // Uses the matrices of the last take-over, so the mouse is matched with the same view as the
    // hit tests.
    event.setAdjustedLocation(onStagePlane(m_projection->read().calc, event.location()));
}
