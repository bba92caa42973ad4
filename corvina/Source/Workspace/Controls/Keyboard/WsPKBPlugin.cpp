#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBController.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBModel.h"

namespace {

bool isBlackKey(int note) { return 0b010101001010 >> note % 12 & 1; }

// A keyboard does not end with a black key.
int whiteKeyCount(int startKey, int keyboardSize)
{
    int count = 0;
    for (int key = startKey; key < startKey + keyboardSize; ++key)
        count += !isBlackKey(key);
    return count + (keyboardSize > 0 && isBlackKey(startKey + keyboardSize - 1));
}

}  // namespace

std::shared_ptr<WsPluginModel> WsPKBPlugin::newModel() const { return make<WsPKBModel>(); }

std::shared_ptr<WsPluginController> WsPKBPlugin::newController() { return make<WsPKBController>(*this); }

WsPKBModel& WsPKBPlugin::model() const { return static_cast<WsPKBModel&>(*pluginModel()); }

int WsPKBPlugin::startKey() const { return model().startKey(); }

void WsPKBPlugin::setStartKey(int key)
{
    if (key != startKey())
        model().setStartKey(key);
}

int WsPKBPlugin::keyboardSize() const { return model().keyboardSize(); }

void WsPKBPlugin::setKeyboardSize(int size)
{
    if (size != keyboardSize())
        model().setKeyboardSize(size);
}

int WsPKBPlugin::layerDisplayHeight() const { return model().layerDisplayHeight(); }

void WsPKBPlugin::setLayerDisplayHeight(int height) { model().setLayerDisplayHeight(height); }

bool WsPKBPlugin::enableLayerDisplay() const { return model().enableLayerDisplay(); }

void WsPKBPlugin::setEnableLayerDisplay(bool enable) { model().setEnableLayerDisplay(enable); }

QSizeF WsPKBPlugin::prototypeUnitSize() const
{
    constexpr double width = 86;
    constexpr int whiteKeysOfWidth = 36;
    const int whiteKeys = pluginModel() ? whiteKeyCount(startKey(), keyboardSize()) : 0;
    return {whiteKeys ? width * whiteKeys / whiteKeysOfWidth : width, 20};
}

void WsPKBPlugin::resetScalingFactor()
{
    WsPMIDIChannel::resetScalingFactor();
    setScalingFactor(2 * scalingFactor());
}

QVariantMap WsPKBPlugin::objectType() const
{
    auto type = WsPMIDIChannel::objectType();
    type[WsPluginObjectNameKey] = "Keyboard";
    type[WsPluginImageNameKey] = "Keyboard";
    type[WsPluginObjectKeyboardStartKeyKey] = startKey();
    type[WsPluginObjectKeyboardSizeKey] = keyboardSize();
    return type;
}
