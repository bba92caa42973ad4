/*
 * Keeps a keyboard control's name and sensitivity, and copies and archives them. Changes go
 * through changeAttribute() with the control's setter, so undo takes the path of a normal change
 * and reaches the hardware setup, too.
 */
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"

#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "platform/model/archives/Coder.h"

void WsPMIDIChannelModel::setName(const QString& name)
{
    changeAttribute(m_name, name, &WsPMIDIChannel::setName, tr("Set Name"), IfEqual::Ignore);
}

void WsPMIDIChannelModel::setKeyboardSensitivity(int sensitivity)
{
    changeAttribute(
        m_keyboardSensitivity, sensitivity, &WsPMIDIChannel::setKeyboardSensitivity, tr("Set Keyboard Sensitivity"));
}

void WsPMIDIChannelModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPluginModel::copyAttributesTo(other);
    auto& model = static_cast<WsPMIDIChannelModel&>(other);
    model.setName(name());
    model.setKeyboardSensitivity(keyboardSensitivity());
}

void WsPMIDIChannelModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    coder.encodeIntForKey(keyboardSensitivity(), "keyboardSensitivity");
    // A null name is written as an empty QVariant, which keeps it distinct from a name that is an
    // empty string.
    coder.encodeObjectForKey(name().isNull() ? QVariant() : QVariant(name()), "name");
}

std::shared_ptr<Object> WsPMIDIChannelModel::initWithCoder(Coder& coder)
{
    // Brings an archived value into range, so 200 becomes 127. The fields are set directly,
    // because reading an archive must not register undo.
    m_keyboardSensitivity = qBound(0, coder.decodeIntForKey("keyboardSensitivity"), 127);
    m_name = decodeName(coder, "name");
    return WsPluginModel::initWithCoder(coder);
}
