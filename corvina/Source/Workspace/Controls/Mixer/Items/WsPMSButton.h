// A button that is lit while its value is on. Pressing it has the same effect as pressing its hardware button.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTAbstractPad.h"

class WsPMSButton : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTButton& renderItem() override { return m_renderItem; }

    bool isButtonType() const override { return true; }
    void setHoldValueDisplayValue(bool holds, float displayValue) override;

    void pressDownAtPointWithEvent(const QPointF& point, const WsMouseEvent& event) override;
    void draggedWithEvent(const WsMouseEvent&) override {}
    void pressUpWithEvent(const WsMouseEvent& event) override;

protected:
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    WsRTButton m_renderItem;
    std::optional<float> m_holdValue;
};
