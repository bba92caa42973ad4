// The items on a shelf that are dragged, and have a bar of lights: the foot pedal and the wheel.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMShelfItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTSLightWheel.h"

class WsPMLightWheel : public WsPMShelfItem {
public:
    WsRTSLightWheel& renderItem() override { return m_renderItem; }

protected:
    using WsPMShelfItem::WsPMShelfItem;
    static PreloadObjects withLights(PreloadObjects objects);
    void fillRenderItem(const WsMatrix& bodyMatrix, const WsMatrix& partMatrix) override;

private:
    WsRTSLightWheel m_renderItem;
};

class WsPMSExpressionPedal : public WsPMLightWheel {
public:
    WsPMSExpressionPedal() : WsPMLightWheel({.mainObject = "Base", .movingObject = "Pedal", .changesOutline = true}) {}
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    PreloadObjects preloadObjectsDict() const override;
    // Proposes expression, or else volume.
    std::optional<WsController> defaultController() const override;

protected:
    WsMatrix movement() const override;
};

class WsPMSModWheel : public WsPMLightWheel {
public:
    WsPMSModWheel() : WsPMLightWheel({.mainObject = "Housing"}) {}
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    PreloadObjects preloadObjectsDict() const override;
    // Proposes pitch bend, or else modulation, or else channel pressure.
    std::optional<WsController> defaultController() const override;

protected:
    WsMatrix movement() const override;
};

// Kept because existing layouts can contain this class name.
class WsPMSPitchWheel : public WsPMSModWheel {};
