// A meter whose needle has a mass: it swings past a new value, bounces off its stops, and falls more slowly than it
// rises.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTVUMeter.h"

class WsPMSVUMeter : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTVUMeter& renderItem() override { return m_renderItem; }

    // ---- Offered: Corvina does not call these ----

    // Where the last tick has drawn the needle: 0 at the left end of the scale, 1 at the right one.
    float needlePosition() const { return m_lastDispValue; }

protected:
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    void moveNeedleTowards(float target);

    WsRTVUMeter m_renderItem;
    // In degrees from upright.
    float m_heldTarget = 0;
    float m_angle = 0;
    float m_speed = 0;
    float m_lastDispValue = 0;
};
