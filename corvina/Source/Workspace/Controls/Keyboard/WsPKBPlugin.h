// A keyboard on the stage: it stands for the hardware keyboard that it is assigned to. Its keys follow that
// one's notes, and the mouse plays them in its name. Above them it shows the layers that they play.
#pragma once

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"

class WsPKBBoardModel;
class WsPKBDrawKeyboard;
class WsPKBKeyFactory;
class WsPKBModel;
class WsRenderHost;
class WsRenderNode;
class WsRTItem;

class WsPKBPlugin : public WsPMIDIChannel {
public:
    // On a shelf.
    static constexpr float meshUnitsPerBlock = 0.02F;
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    WsPKBPlugin();
    ~WsPKBPlugin() override;
    void didEnterWorkspace() override;
    // Ends the note that the mouse holds.
    void teardown() override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // See WsPKBModel.
    int startKey() const;
    void setStartKey(int key);
    int keyboardSize() const;
    void setKeyboardSize(int size);
    int layerDisplayHeight() const;
    void setLayerDisplayHeight(int height);
    bool enableLayerDisplay() const;
    void setEnableLayerDisplay(bool enable);

    bool sitsOnShelf() const override { return true; }
    // The more keys, the wider.
    QSizeF prototypeUnitSize() const override;
    QSizeF minSize() const override { return {9, 8}; }
    void resetScalingFactor() override;
    QVariantMap objectType() const override;

    QRectF viewBoundsRect() const override { return m_exportedViewBounds; }
    bool isPointInEvent(const WsMouseEvent& event) const override;
    bool mouseEventRequiresHitTest(const WsMouseEvent&) const override { return true; }

    // On the calculate thread, or while that is paused.
    WsPKBBoardModel& boardModel() const;
    WsPKBDrawKeyboard& drawKeyboard() const { return *m_keyboard; }
    // For its case, keys and zones.
    void addRenderItem(WsRTItem& item);
    void deleteRenderItem(const WsRTItem& item);

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    std::unique_ptr<WsPMIDIModel> newMIDIModel() override;
    void initWithModel(const std::shared_ptr<WsPluginModel>& model) override;
    void nodeChanged() override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

    // Sliding over the keys plays one after the other; beside them the last one stays down.
    void mouseDown(const WsMouseEvent& event) override;
    void mouseDragged(const WsMouseEvent& event) override;
    void mouseUp(const WsMouseEvent&) override { releaseHeldKey(); }

private:
    WsPKBModel& model() const;
    void setNeedsUpdateKeyboardSize();
    void takeRangeFromModel();
    void zonesChanged();
    void updateZones();
    void releaseHeldKey();

    std::unique_ptr<WsPKBDrawKeyboard> m_keyboard;
    Observation m_panicObservation;
    Guarded<QRectF> m_exportedViewBounds;
    std::atomic<bool> m_updateKeyboardSize = true;
    bool m_hasOlderForm = false;

    // Of the calculate thread.
    std::shared_ptr<WsPKBKeyFactory> m_heldKey;  // by the mouse
    bool m_nodeDidChange = true;
    bool m_zonesDidChange = false;
};
