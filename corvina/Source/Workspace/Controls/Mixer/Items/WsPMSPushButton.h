// The items on a shelf that are on or off: the foot switch and the sustain pedal. Pressing one has the same effect as
// pressing its hardware control, but a toggle switches on release.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMShelfItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSPushButton.h"

class WsPMSPushButton : public WsPMShelfItem {
public:
    WsRTSPushButton& renderItem() override { return m_renderItem; }

    bool isButtonType() const override { return true; }

    void pressDownAtPointWithEvent(const QPointF& point, const WsMouseEvent& event) override;
    void draggedWithEvent(const WsMouseEvent&) override {}
    void pressUpWithEvent(const WsMouseEvent& event) override;

protected:
    using WsPMShelfItem::WsPMShelfItem;
    void fillRenderItem(const WsMatrix& bodyMatrix, const WsMatrix& partMatrix) override;

private:
    WsRTSPushButton m_renderItem;
};

class WsPMSStompBox : public WsPMSPushButton {
public:
    WsPMSStompBox() : WsPMSPushButton({.mainObject = "Housing", .movingObject = "Knob", .changesOutline = true}) {}
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    PreloadObjects preloadObjectsDict() const override { return {{"Light", false}, {"Housing", true}, {"Knob", true}}; }

protected:
    WsMatrix movement() const override;
};

class WsPMSSustainPedal : public WsPMSPushButton {
public:
    WsPMSSustainPedal() : WsPMSPushButton({.mainObject = "Housing", .movingObject = "Housing Top"}) {}
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    PreloadObjects preloadObjectsDict() const override;
    // Proposes sustain, even if another control already has it.
    std::optional<WsController> defaultController() const override;

protected:
    WsMatrix movement() const override;
};
