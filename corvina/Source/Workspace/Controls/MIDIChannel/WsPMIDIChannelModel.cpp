#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "platform/model/Coder.h"

void WsPMIDIChannelModel::setName(const QString& name)
{
    change(unobserved, m_name, name, throughControl(&WsPMIDIChannel::setName), tr("Set Name"));
}

void WsPMIDIChannelModel::setKeyboardSensitivity(int sensitivity)
{
    change(unobserved, m_keyboardSensitivity, sensitivity, throughControl(&WsPMIDIChannel::setKeyboardSensitivity),
        tr("Set Keyboard Sensitivity"), IfEqual::Change);
}

void WsPMIDIChannelModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    coder.encodeIntForKey(m_keyboardSensitivity, "keyboardSensitivity");
    coder.encodeObjectForKey(m_name.isNull() ? QVariant() : QVariant(m_name), "name");
}

std::shared_ptr<Object> WsPMIDIChannelModel::initWithCoder(Coder& coder)
{
    m_keyboardSensitivity = qBound(0, coder.decodeIntForKey("keyboardSensitivity"), 127);
    m_name = coder.decodeObjectForKey("name").toString();
    return WsPluginModel::initWithCoder(coder);
}
