#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

WsDocument* WsPluginController::document() const
{
    return m_plugin && m_plugin->standardWorkspace() ? m_plugin->workspaceManager().document() : nullptr;
}

std::shared_ptr<WsHardwareSetup> WsPluginController::hardwareSetup() const
{
    return document() ? m_plugin->workspaceManager().hardwareSetup() : nullptr;
}

std::optional<WsController> WsPluginController::controller() const
{
    const auto setup = hardwareSetup();
    return setup ? setup->uncheckedControllerForPluginIdentity(m_plugin->identity()) : std::nullopt;
}

WsMIDIPortReference WsPluginController::midiPort() const
{
    const auto assigned = controller();
    return assigned ? assigned->port() : WsMIDIPortReference::all();
}

int WsPluginController::midiChannel() const
{
    const auto assigned = controller();
    return assigned ? assigned->channelID() : -1;
}

void WsPluginController::willReloadValues()
{
    willChange("hasController");
    willChange("midiChannel");
}

void WsPluginController::didReloadValues()
{
    didChange("midiChannel");
    didChange("hasController");
}
