// A dial that fills clockwise with the value.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTProgressIndicator.h"

// Keeps no state besides its render item: a tick overwrites the matrices and the fill from the
// current value, whether or not a regeneration is asked for.
class WsPMSProgressIndicator : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTProgressIndicator& renderItem() override { return m_renderItem; }

protected:
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    WsRTProgressIndicator m_renderItem;
};
