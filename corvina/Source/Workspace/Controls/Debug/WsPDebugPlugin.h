// For developers: shows how often in a second the stage calculates it, and below that how often it is drawn. It changes
// with each tick, so that both are the most that the machine can do. Its inspector moves the stage's lights.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/Debug/StageLights.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsRenderHost;
class WsRenderNode;
class WsTextAutoSizing;

// What the ticks, the frames and the inspector share.
struct DebugDisplay {
    std::shared_ptr<WsTextAutoSizing> text;
    std::atomic<unsigned> frameCount = 0;  // since the text was last written
    StageLights lights;
};

struct WsRTDebugItem : WsRTItem {
    using WsRTItem::WsRTItem;

    WsMatrix displayMatrix = WsMatrix::identity();
    std::shared_ptr<DebugDisplay> display;

    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<WsRTDebugItem>(*this); }
};

class WsPDebugPlugin : public WsPluginOpenGL {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    WsPDebugPlugin();
    StageLights& lights() const { return m_item.display->lights; }
    // The two numbers. Any thread.
    QString displayString() const;

    QSizeF prototypeUnitSize() const override { return {4, 4}; }
    QSizeF minSize() const override { return {4, 4}; }
    void teardown() override;

protected:
    std::shared_ptr<WsPluginController> newController() override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    void countTick(double interval);

    // Of the calculate thread.
    WsRTDebugItem m_item;
    unsigned m_tickCount = 0;
    double m_countedTime = 0;
};
