#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBModel.h"

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "platform/model/Coder.h"

void WsPKBModel::setStartKey(int key)
{
    change(unobserved, m_startKey, key, throughControl(&WsPKBPlugin::setStartKey), tr("Set Start Key"),
        IfEqual::Change);
}

void WsPKBModel::setKeyboardSize(int size)
{
    change(unobserved, m_keyboardSize, size, throughControl(&WsPKBPlugin::setKeyboardSize), tr("Set Keyboard Size"),
        IfEqual::Change);
}

void WsPKBModel::setLayerDisplayHeight(int height)
{
    change(unobserved, m_layerDisplayHeight, height, throughControl(&WsPKBPlugin::setLayerDisplayHeight),
        tr("Set Layer Display Height"), IfEqual::Change);
}

void WsPKBModel::setEnableLayerDisplay(bool enable)
{
    change(unobserved, m_enableLayerDisplay, enable, throughControl(&WsPKBPlugin::setEnableLayerDisplay),
        enable ? tr("Show Layer Display") : tr("Hide Layer Display"), IfEqual::Change);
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
    m_startKey = qBound(0, coder.decodeIntForKey("startKey"), 127);
    m_keyboardSize = qBound(0, coder.decodeIntForKey("keyboardSize"), 128 - m_startKey);
    m_layerDisplayHeight = qBound(0, coder.decodeIntForKey("layerDisplayHeight"), 127);
    m_enableLayerDisplay = coder.decodeBoolForKey("enableLayerDisplay");
    return WsPMIDIChannelModel::initWithCoder(coder);
}
