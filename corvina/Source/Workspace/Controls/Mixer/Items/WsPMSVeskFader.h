// The two faders: a cap on a track of lights that stretches to the control's length. One node draws both.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTFader.h"

class WsPMSVeskFader : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTFader& renderItem() override { return m_renderItem; }

protected:
    virtual bool isVertical() const { return true; }
    void calculateItemWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& displayMatrix, bool regenerate) override;

private:
    void layOutTrack(const WsMatrix& displayMatrix);

    WsRTFader m_renderItem;
    WsMatrix m_faderDisplayMatrix;  // with y along the track
    float m_travel = 0;             // of the cap
};

class WsPMSVeskHFader : public WsPMSVeskFader {
public:
    const WsPMixerItemType& type() const override;

protected:
    bool isVertical() const override { return false; }
    float dragDistance(const WsMouseEvent& event) const override;
};
