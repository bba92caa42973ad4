/*
 * Holds the stored name and keyboard sensitivity of a MIDI channel control. Setters record the old
 * value for undo before they overwrite it, while loading writes the fields directly and so leaves
 * no undo steps.
 */
#include "corvina/Source/Workspace/Controls/WsPMIDIChannelModel.h"

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Workspace/Controls/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/model/Coder.h"

void WsPMIDIChannelModel::setName(const QString& name)
{
    // Qt compares null and empty strings as equal, so an empty name leaves a null one null.
    if (name == m_name)
        return;
    // The first naming only marks the document as changed; there is no earlier name to return to.
    if (!m_name.isNull())
        registerUndo(&WsPMIDIChannel::setName, m_name, tr("Set Name"));
    else if (plugin() && plugin()->standardWorkspace())
        plugin()->workspaceManager().document()->setDirty(true);
    m_name = name;
}

void WsPMIDIChannelModel::setKeyboardSensitivity(int sensitivity)
{
    registerUndo(&WsPMIDIChannel::setKeyboardSensitivity, m_keyboardSensitivity, tr("Set Keyboard Sensitivity"));
    m_keyboardSensitivity = sensitivity;
}

void WsPMIDIChannelModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    coder.encodeIntForKey(m_keyboardSensitivity, "keyboardSensitivity");
    // An invalid variant converts back to a null string, which setName() tells apart from an empty
    // one.
    coder.encodeObjectForKey(m_name.isNull() ? QVariant() : QVariant(m_name), "name");
}

std::shared_ptr<Object> WsPMIDIChannelModel::initWithCoder(Coder& coder)
{
    // Values outside 0 to 127 are clamped on loading: 200 becomes 127.
    m_keyboardSensitivity = qBound(0, coder.decodeIntForKey("keyboardSensitivity"), 127);
    m_name = coder.decodeObjectForKey("name").toString();
    return WsPluginModel::initWithCoder(coder);
}
