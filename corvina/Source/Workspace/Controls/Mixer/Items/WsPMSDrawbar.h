// An organ's drawbar, which slides upwards into its slot with the value; inverted, it is pulled out with the value.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTDrawbar.h"

class WsPMSDrawbar : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTDrawbar& renderItem() override { return m_renderItem; }

    bool displayLayoutWithMaxValueByDefault() const override { return invertDisplay(); }

protected:
    float dragDistance(const WsMouseEvent& event) const override;
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    WsRTDrawbar m_renderItem;
};
