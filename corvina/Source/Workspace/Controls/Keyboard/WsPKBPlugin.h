// A keyboard on the stage, which represents the hardware keyboard that it is assigned to. Its keys follow the notes of
// the hardware keyboard, and keys that are clicked play as if they had been pressed there. The layers that the keys
// play are shown above them.
#pragma once

#include <map>
#include <optional>

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"

class WsKeyboardLayer;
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
    // Also ends the notes that the mouse and fingers hold.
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
    // The width depends on the number of keys.
    QSizeF prototypeUnitSize() const override;
    QSizeF minSize() const override { return {9, 8}; }
    void resetScalingFactor() override;
    QVariantMap objectType() const override;

    QRectF viewBoundsRect() const override { return m_exportedViewBounds; }
    bool isPointInEvent(const WsMouseEvent& event) const override;
    bool mouseEventRequiresHitTest(const WsMouseEvent&) const override { return true; }
    bool takesAllFingers() const override { return true; }
    void invokeMouseAction(WsMouseEvent& event) override;

    // The layer whose bar above the keys is at this pixel of the stage; null if there is none. Any thread.
    std::shared_ptr<WsKeyboardLayer> layerAt(const QPointF& pixel) const;
    // Whether the front of a bar hides what stands behind the keyboard there. Any thread.
    bool hidesWithBar(const QPointF& pixel) const;

    // On the calculate thread, or while that is paused.
    WsPKBBoardModel& boardModel() const;
    WsPKBDrawKeyboard& drawKeyboard() const { return *m_keyboard; }
    // Called by the keyboard's case, keys and zones.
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

    // Dragging over the keys plays one after the other. While the mouse is beside the keys, the last one stays down.
    void mouseDown(const WsMouseEvent& event) override;
    void mouseDragged(const WsMouseEvent& event) override;
    void mouseUp(const WsMouseEvent& event) override;

private:
    WsPKBModel& model() const;
    void setNeedsUpdateKeyboardSize();
    void takeRangeFromModel();
    void zonesChanged();
    void updateZones();
    // What holds a key: a finger, or the mouse, which has no number.
    using Pointer = std::optional<int>;
    void hold(Pointer pointer, const std::shared_ptr<WsPKBKeyFactory>& key, const WsMouseEvent& event);
    void release(Pointer pointer);
    bool isHeld(const WsPKBKeyFactory& key) const;

    std::unique_ptr<WsPKBDrawKeyboard> m_keyboard;
    Observation m_panicObservation, m_resignObservation;
    Guarded<QRectF> m_exportedViewBounds;
    struct Bar {
        QRectF bounds, front;
        std::shared_ptr<WsKeyboardLayer> layer;
    };
    Guarded<std::vector<Bar>> m_bars;
    std::atomic<bool> m_updateKeyboardSize = true;
    bool m_hasOlderForm = false;

    // Used only by the calculate thread.
    std::map<Pointer, std::shared_ptr<WsPKBKeyFactory>> m_heldKeys;
    bool m_nodeDidChange = true;
    bool m_zonesDidChange = false;
};
