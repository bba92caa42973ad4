// The base of a screen control that draws its picture off screen, into a texture of its own size, which the stage shows
// as a rectangle.
#pragma once

#include "corvina/Offered/Workspace/WsRPBufferItem.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"

class GLContext;
class WsRenderHost;
class WsRenderNode;

class WsPluginOGLContext : public WsPluginOpenGL {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    // The control's size in whole pixels.
    QSize renderSize() const { return {int(size().width()), int(size().height())}; }
    // Calls `draw` on the draw thread with the pixel buffer bound, waits until it has returned, and shows the result on
    // the stage. Does nothing on a stage without a context. Call it again after the size has changed. Main thread only.
    void drawIntoPixelBuffer(const std::function<void(GLContext&)>& draw);

    void teardown() override;

protected:
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    class PixelBuffer;

    Guarded<std::shared_ptr<PixelBuffer>> m_pixelBuffer;
    WsRPBufferItem m_pbufferItem;
};
