/*
 * Keeps the settings of a keyboard control. Each setter registers the old value for undo, with the
 * plug-in's setter to restore it, and only then stores the new one; in the other order undo would
 * restore the new value. The settings are archived by key, and the numbers are limited to their
 * ranges when decoded.
 */
#include "corvina/Source/Workspace/Controls/WsPKBModel.h"

#include "corvina/Source/Workspace/Controls/WsPKBPlugin.h"
#include "platform/model/Coder.h"

void WsPKBModel::setStartKey(int key)
{
    registerUndo(&WsPKBPlugin::setStartKey, m_startKey, tr("Set Start Key"));
    m_startKey = key;
}

void WsPKBModel::setKeyboardSize(int size)
{
    registerUndo(&WsPKBPlugin::setKeyboardSize, m_keyboardSize, tr("Set Keyboard Size"));
    m_keyboardSize = size;
}

void WsPKBModel::setLayerDisplayHeight(int height)
{
    registerUndo(&WsPKBPlugin::setLayerDisplayHeight, m_layerDisplayHeight, tr("Set Layer Display Height"));
    m_layerDisplayHeight = height;
}

void WsPKBModel::setEnableLayerDisplay(bool enable)
{
    registerUndo(&WsPKBPlugin::setEnableLayerDisplay, m_enableLayerDisplay,
        enable ? tr("Show Layer Display") : tr("Hide Layer Display"));
    m_enableLayerDisplay = enable;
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
    // Needs the start key decoded above. Keys run from 0 to 127, so a start key of 100 leaves room
    // for at most 28, and the keyboard cannot reach past the last key.
    m_keyboardSize = qBound(0, coder.decodeIntForKey("keyboardSize"), 128 - m_startKey);
    m_layerDisplayHeight = qBound(0, coder.decodeIntForKey("layerDisplayHeight"), 127);
    m_enableLayerDisplay = coder.decodeBoolForKey("enableLayerDisplay");
    return WsPMIDIChannelModel::initWithCoder(coder);
}
