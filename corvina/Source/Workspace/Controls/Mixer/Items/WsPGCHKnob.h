// The two knobs: a cap that turns, in a ring of lights.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTCHKnob.h"

// The directional one, with a pointer.
class WsPGCHKnob : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTCHKnob& renderItem() override { return m_renderItem; }

protected:
    virtual float lightIntensity() const { return activeBrightness() * 1.12F + 1.75F; }
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    WsRTCHKnob m_renderItem;
};

// The round one, with a dot.
class WsPMSVeskKnob : public WsPGCHKnob {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;

protected:
    float lightIntensity() const override { return activeBrightness() * 1.05F + 1.3F; }
};
