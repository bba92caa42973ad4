// A label alone, which fills the control, with or without a frame. The mouse does not play it.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTText.h"

class WsPMSTextParam : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    std::shared_ptr<WsPluginController> newController(WsPMixerPlugin& control) const override;
    WsRTText& renderItem() override { return m_renderItem; }

    // Replaces the base class's defaults instead of adding to them; only the label colour is set.
    void setDefaultsForMixerItem() override { setLabelColor(defaultLabelColor()); }
    void setShowTextFrame(bool shows) override { setSetting(m_shouldShowTextFrame, shows); }
    // The label is the content of this item, so it cannot be hidden.
    bool isLabelShowing() const override { return true; }
    float textUnitHeight() const override { return 0; }
    float labelLocation() const override;
    bool useMixerItemScaling() const override { return false; }

    // The three empty overrides keep the base class's mouse handling from running, so that a press
    // or drag has no effect here.
    void pressDownAtPointWithEvent(const QPointF&, const WsMouseEvent&) override {}
    void draggedWithEvent(const WsMouseEvent&) override {}
    void pressUpWithEvent(const WsMouseEvent&) override {}

protected:
    void resetTextMatrix(const WsMatrix& drawMatrix) override;
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix&, bool) override;

private:
    WsRTText m_renderItem;
    // Written by setShowTextFrame() and applied to the render item at the next tick. It is atomic
    // so that the two may happen on different threads.
    std::atomic<bool> m_shouldShowTextFrame = false;
};
