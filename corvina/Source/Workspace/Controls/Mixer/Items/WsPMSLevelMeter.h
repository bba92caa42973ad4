// The two level meters: a column of lights for each of one or two channels, with a light for its peak. A single column
// shows the item's value.
#pragma once

#include <array>

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMeter.h"

class WsPMSLevelMeter : public WsPMixerItem {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;
    WsRTMeter& renderItem() override { return m_renderItem; }
    std::shared_ptr<WsPluginController> newController(WsPMixerPlugin& control) const override;

    void setNumValues(unsigned count) override;
    void setValueAtIndex(float level, int channel) override;
    void setPeakValueAtIndex(float peak, int channel) override;

protected:
    virtual bool isVertical() const { return true; }
    // Returns true only if another light is the highest, so that smaller changes do not cause a redraw.
    bool setInternalValue(float value) override;
    void calculateItemWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& displayMatrix, bool regenerate) override;

private:
    struct Column {
        float level = 0;
        float peak = 0;
    };

    int highestLight(float level) const;
    int peakLight(float peak) const { return std::max(highestLight(peak) - 1, 0); }
    WsLightSet litLights(const Column& column) const;
    void layOutLights(const WsMatrix& displayMatrix);

    WsRTMeter m_renderItem;
    std::array<Column, 2> m_columns;  // left and right
};

class WsPMSHLevelMeter : public WsPMSLevelMeter {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    const WsPMixerItemType& type() const override;

protected:
    bool isVertical() const override { return false; }
    float dragDistance(const WsMouseEvent& event) const override;
};
