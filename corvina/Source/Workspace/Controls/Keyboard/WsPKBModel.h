// The stored settings of a keyboard on the stage. Setters register undo.
#pragma once

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"

class WsPKBModel : public WsPMIDIChannelModel {
    Q_DECLARE_TR_FUNCTIONS(WsPKBModel)
public:
    // The note of the lowest key, and the number of keys.
    int startKey() const { return m_startKey; }
    void setStartKey(int key);
    int keyboardSize() const { return m_keyboardSize; }
    void setKeyboardSize(int size);
    // The number of rows above the keys in which the played layers are shown.
    int layerDisplayHeight() const { return m_layerDisplayHeight; }
    void setLayerDisplayHeight(int height);
    bool enableLayerDisplay() const { return m_enableLayerDisplay; }
    void setEnableLayerDisplay(bool enable);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::atomic<int> m_startKey = 36;
    std::atomic<int> m_keyboardSize = 61;
    std::atomic<int> m_layerDisplayHeight = 3;
    std::atomic<bool> m_enableLayerDisplay = true;
};
