// For developers: shows how many times a second the stage calculates this control, and below that how many times it is
// drawn. It changes with every tick, so both numbers are the maximum for this machine. Its inspector moves the stage's
// lights.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/Debug/StageLights.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsRenderHost;
class WsRenderNode;
class WsTextAutoSizing;

// Shared by the calculate thread, the draw thread and the inspector.
struct DebugDisplay {
    std::shared_ptr<WsTextAutoSizing> text;
    std::atomic<unsigned> frameCount = 0;  // frames since the text was last updated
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
    // The text with the two numbers. Any thread.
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

    // Used only by the calculate thread.
    WsRTDebugItem m_item;
    unsigned m_tickCount = 0;
    double m_countedTime = 0;
};
