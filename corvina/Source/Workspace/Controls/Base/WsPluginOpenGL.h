// The base of screen controls that the stage draws. It keeps the control's matrices, and calls its calculation only in
// a tick in which something has changed. A kind of control fills its render item there:
//
//     void WsPLamp::calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix& matrix, bool regenerate)
//     {
//         if (regenerate)
//             m_item.displayMatrix = matrix * WsMatrix::scale(scalingFactor());
//         standardWorkspace()->addRenderDrawItemOfClassParentClassInBoundsRect(
//             m_item, WsRenderClass::of<WsPLamp>(), {}, viewBoundsRect());
//     }
//
// The control's own points run from (0, 0) at its lower left corner to size(). The calculate thread writes the
// matrices; any thread but those that play may project with them.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

class WsPluginOpenGL : public WsPluginFactory {
public:
    QVariantMap extendedObjectType() const override;

    // From the control's own points to the eye. The second also centres and scales a mesh.
    WsMatrix renderMatrix() const { return m_renderMatrix; }
    WsMatrix drawMatrix() const { return m_drawMatrix; }
    // Units of the stage for each unit of a mesh: on a shelf a quarter of those on the panel.
    float pluginScaling() const { return m_pluginScaling; }
    // Where the origin of its mesh lies.
    virtual QPointF displayPointLocation() const { return {size().width() / 2, size().height() / 2}; }

    // One of the control's own points in the window, and the point of the background that is seen there.
    QPointF projectPointToForeground(const QPointF& point) const;
    QPointF project3DPointToForeground(const glPoint3f& point) const;
    QPointF reprojectPointToBackground(const QPointF& point) const;
    QPointF reproject3DPointToBackground(const glPoint3f& point) const;
    // Units of the stage for each pixel.
    float scalingToNonscaled() const;
    // What it covers of the window.
    virtual QRectF viewBoundsRect() const;

    // Whether the last tick has drawn it as selected or lined up.
    bool wasDrawingAsLocked() const { return m_wasSelectedPlugin; }

    // Turns the control about the horizontal and the vertical axis, in degrees from 0 to 360.
    // Offered to other programs: Corvina does not run it.
    void rightMouseDragged(const WsMouseEvent& event);
    QPointF trackBallRotation() const { return m_trackBallRotation; }

    void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& transform, bool regenerate) override;

protected:
    // `regenerate`: the draw matrix, the selection or the stage's projection is new.
    virtual void calculateWithIntervalTransformMatrixRegenerate(
        double /*interval*/, const WsMatrix& /*drawMatrix*/, bool /*regenerate*/)
    {
    }
    // Whether this tick runs because setNeedsCalculate() was called.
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
