/*
 * Changes, copies and stores the settings of a stage keyboard. A setter hands the field, the new
 * value, the matching setter of the plugin and the name of the step to changeAttribute. Copying
 * goes through these setters, while decoding writes the fields directly and limits what it reads.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBModel.h"

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "platform/model/archives/Coder.h"

void WsPKBModel::setStartKey(int key)
{
    changeAttribute(m_startKey, key, &WsPKBPlugin::setStartKey, tr("Set Start Key"));
}

void WsPKBModel::setKeyboardSize(int size)
{
    changeAttribute(m_keyboardSize, size, &WsPKBPlugin::setKeyboardSize, tr("Set Keyboard Size"));
}

void WsPKBModel::setLayerDisplayHeight(int height)
{
    changeAttribute(m_layerDisplayHeight, height, &WsPKBPlugin::setLayerDisplayHeight, tr("Set Layer Display Height"));
}

void WsPKBModel::setEnableLayerDisplay(bool enable)
{
    changeAttribute(m_enableLayerDisplay, enable, &WsPKBPlugin::setEnableLayerDisplay,
        enable ? tr("Show Layer Display") : tr("Hide Layer Display"));
}

void WsPKBModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPMIDIChannelModel::copyAttributesTo(other);
    // `other` must be a WsPKBModel too, as the cast does not check it.
    auto& model = static_cast<WsPKBModel&>(other);
    model.setStartKey(startKey());
    model.setKeyboardSize(keyboardSize());
    model.setLayerDisplayHeight(layerDisplayHeight());
    model.setEnableLayerDisplay(enableLayerDisplay());
}

void WsPKBModel::encodeWithCoder(Coder& coder) const
{
    WsPMIDIChannelModel::encodeWithCoder(coder);
    coder.encodeIntForKey(m_startKey, "startKey");
    coder.encodeIntForKey(m_keyboardSize, "keyboardSize");
    coder.encodeIntForKey(m_layerDisplayHeight, "layerDisplayHeight");
    coder.encodeBoolForKey(m_enableLayerDisplay, "enableLayerDisplay");
}

std::shared_ptr<Object> WsPKBModel::initWithCoder(Coder& coder)
{
    // The start key has to be read first, because it limits the size: the last key may not lie
    // above note 127. A stored start of 100 with 61 keys gives 28 keys, notes 100 to 127.
    m_startKey = qBound(0, coder.decodeIntForKey("startKey"), 127);
    m_keyboardSize = qBound(0, coder.decodeIntForKey("keyboardSize"), 128 - startKey());
    m_layerDisplayHeight = qBound(0, coder.decodeIntForKey("layerDisplayHeight"), 127);
    m_enableLayerDisplay = coder.decodeBoolForKey("enableLayerDisplay");
    return WsPMIDIChannelModel::initWithCoder(coder);
}
