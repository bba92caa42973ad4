// A keyboard on the stage: it stands for the hardware keyboard that it is assigned to.
#pragma once

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"

class WsPKBModel;

class WsPKBPlugin : public WsPMIDIChannel {
public:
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

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;

private:
    WsPKBModel& model() const;
};
