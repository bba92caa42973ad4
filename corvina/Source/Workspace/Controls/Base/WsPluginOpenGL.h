// Base class of screen controls that the stage draws. It keeps the control's matrices, and calls the function below
// only in ticks in which something has changed. A derived class fills its render item there:
//
//     void WsPLamp::calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix& matrix, bool regenerate)
//     {
//         if (regenerate)
//             m_item.displayMatrix = matrix * WsMatrix::scale(scalingFactor());
//         queueRenderItem(m_item, WsRenderClass::of<WsPLamp>());
//     }
//
// The control's own points run from (0, 0) at its lower left corner to size(). The calculate thread writes the
// matrices; projecting with them is thread-safe, but not real-time safe.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderClass.h"

class WsPluginOpenGL : public WsPluginFactory {
public:
    QVariantMap extendedObjectType() const override;

    // The model-view matrix for the control's own coordinates. The second matrix also centres and scales a mesh.
    WsMatrix renderMatrix() const { return m_renderMatrix; }
    WsMatrix drawMatrix() const { return m_drawMatrix; }
    // The position of the mesh's origin in the control.
    virtual QPointF displayPointLocation() const { return {size().width() / 2, size().height() / 2}; }

    // Project a point of the control to the window, and to the point of the background that is seen there.
    QPointF projectPointToForeground(const QPointF& point) const;
    QPointF project3DPointToForeground(const glPoint3f& point) const;
    QPointF reprojectPointToBackground(const QPointF& point) const;
    QPointF reproject3DPointToBackground(const glPoint3f& point) const;
    // Stage units per pixel.
    float scalingToNonscaled() const;
    // The area of the window that the control covers.
    virtual QRectF viewBoundsRect() const;

    // True if the last tick has drawn the control as selected or aligned.
    bool wasDrawingAsLocked() const { return m_wasSelectedPlugin; }

    void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& transform, bool regenerate) override;
    // Has an item drawn at the control's place in the drawing order.
    void queueRenderItem(WsRTItem& item, const WsRenderClass& nodeClass, const WsRenderClass& parentClass = {}) const;

    // ---- Offered: Corvina does not call these ----

    // Turns the control about the horizontal and the vertical axis, in degrees from 0 to 360.
    void rightMouseDragged(const WsMouseEvent& event);
    QPointF trackBallRotation() const { return m_trackBallRotation; }
    // Stage units per mesh unit. On a shelf this is a quarter of the value on the panel.
    float pluginScaling() const { return m_pluginScaling; }

protected:
    // `regenerate`: the draw matrix, the selection or the stage's projection has changed.
    virtual void calculateWithIntervalTransformMatrixRegenerate(
        double /*interval*/, const WsMatrix& /*drawMatrix*/, bool /*regenerate*/)
    {
    }
    // True if this tick runs because setNeedsCalculate() was called.
    bool performCalculate() const { return m_performCalculate; }

private:
    void rebuildMatrices(const WsMatrix& transform);

    Guarded<WsMatrix> m_renderMatrix {WsMatrix::identity()};
    Guarded<WsMatrix> m_drawMatrix {WsMatrix::identity()};
    std::atomic<float> m_pluginScaling = 0;
    std::atomic<bool> m_wasSelectedPlugin = false;
    QPointF m_trackBallRotation;
    QSizeF m_lastUnitSize;
    bool m_performCalculate = false;
};
