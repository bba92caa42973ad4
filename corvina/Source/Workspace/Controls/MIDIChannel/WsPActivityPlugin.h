// A lamp that lights when MIDI comes in on its port and channel, and then fades. Each node can give it a colour.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTActivityItem.h"

class WsPActivityModel;
class WsRenderHost;
class WsRenderNode;

class WsPActivityPlugin : public WsPMIDIChannel {
public:
    static QString pluginName() { return QStringLiteral("Activity"); }
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    // The current node's own colour, else the one that it inherits, else the default.
    QColor objectColor() const;
    void setObjectColor(const QColor& color);
    // True if the node's own colour is the one that is shown.
    bool overrideObjectColor() const;
    void setOverrideObjectColor(bool overrides);

    QSizeF prototypeUnitSize() const override { return {8, 8}; }
    QSizeF minSize() const override { return {1, 1}; }
    QVariantMap objectType() const override;
    void teardown() override;

    // ---- Offered: Corvina does not call these ----

    // State after the last tick. Read it on the calculate thread, or while that thread is paused.
    const WsRTActivityItem& activityItem() const { return m_activityItem; }

protected:
    void initWithModel(const std::shared_ptr<WsPluginModel>& model) override;
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    std::unique_ptr<WsPMIDIModel> newMIDIModel() override;
    void loadPerformanceDataDict(WsMaskedDictionary&) override { resetObjectColor(); }
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    WsPActivityModel& model() const;
    void resetObjectColor();
    void advanceLamp(float interval);

    Guarded<std::optional<QColor>> m_newColor;  // applied in the next tick
    // Used only by the calculate thread.
    WsRTActivityItem m_activityItem;
    float m_litInterval = 0;  // seconds since it was lit
};

// Records whether the lamp has received an event.
class WsPAMainModel : public WsPMIDIModel {
public:
    explicit WsPAMainModel(WsPActivityPlugin& owner) : m_pluginOwner(owner) {}

    bool receivesAll() const override { return true; }
    void controllerEvent(const WsController& controller) override;
    // Returns true if an event has come since the last call.
    bool takeSeenMIDIEvent() { return std::exchange(m_seenMIDIEvent, false); }

private:
    WsPActivityPlugin& m_pluginOwner;
    bool m_seenMIDIEvent = false;
};
