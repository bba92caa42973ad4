#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

void WsPMIDIChannel::initWithModelInStandardWorkspace(
    const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
{
    WsPluginFactory::initWithModelInStandardWorkspace(model, workspace);
    workspaceManager().hardwareSetup()->setPluginIdentityForController(identity(), WsController::keyboardType());
}

void WsPMIDIChannel::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    m_midiModel = newMIDIModel();
    WsPluginFactory::initWithModel(model);
    shelf()->setKeyboardIdentity(identity());
}

void WsPMIDIChannel::setIdentity(const std::shared_ptr<WsPluginIdentity>& newIdentity)
{
    WsPluginFactory::setIdentity(newIdentity);
    shelf()->setKeyboardIdentity(newIdentity);
}

void WsPMIDIChannel::didEnterWorkspace()
{
    WsPluginFactory::didEnterWorkspace();
    observeWorkspaceThread(WsCorvinaEngine::workspaceControllerChangedNotification,
        [this](const auto& change) { handleControllerChangedNotification(change); });
}

void WsPMIDIChannel::handleControllerChangedNotification(const WsCorvinaEngine::ControllerChange& change) const
{
    if (change.controller && change.identities.contains(identity()))
        m_midiModel->controllerEvent(*change.controller);
}

WsPMIDIChannelModel& WsPMIDIChannel::model() const
{
    return static_cast<WsPMIDIChannelModel&>(*pluginModel());
}

int WsPMIDIChannel::indexNumber() const
{
    return int(workspaceManager().hardwareSetup()->keyboardIdentities().indexOf(identity()));
}

QString WsPMIDIChannel::baseName() const
{
    const int index = indexNumber();
    return index < 0 ? QString() : QStringLiteral("%1 %2").arg(tr("Keyboard")).arg(index + 1);
}

QString WsPMIDIChannel::name() const
{
    if (!model().name().isEmpty())
        return model().name();
    const auto port = controller()->midiPort();
    const int channel = controller()->midiChannel();
    if (port == WsMIDIPortReference::all())
        return m_placeholderName.isEmpty() ? baseName() : m_placeholderName;
    if (channel < 0)
        return {};

    int number = 1;
    const auto setup = workspaceManager().hardwareSetup();
    for (const auto& keyboard : setup->keyboardIdentities()) {
        const auto other = setup->uncheckedControllerForPluginIdentity(keyboard);
        if (!other || keyboard == identity())
            break;
        if (other->port() == port && other->channelID() == channel)
            ++number;
    }
    const auto channels = channel == 0 ? QStringLiteral("1-16") : QString::number(channel);
    m_placeholderName = QStringLiteral("%1 (%2)").arg(WsMIDIPortDisplayName(port), channels);
    if (number > 1)
        m_placeholderName += ' ' + QString::number(number);
    return m_placeholderName;
}

void WsPMIDIChannel::setName(const QString& name)
{
    model().setName(name);
}

int WsPMIDIChannel::keyboardSensitivity() const
{
    return model().keyboardSensitivity();
}

void WsPMIDIChannel::setKeyboardSensitivity(int sensitivity)
{
    model().setKeyboardSensitivity(sensitivity);
    workspaceManager().hardwareSetup()->setGlobalSettingKeyWithValueAndIdentity(
        "keySensitivity", sensitivity, identity());
}

QVariantMap WsPMIDIChannel::objectType() const
{
    auto type = WsPluginFactory::objectType();
    type["WsPluginObjectKeyboardTypeKey"] = true;
    type["WsPluginObjectKeyboardNameKey"] = name();
    type["WsPluginObjectKeyboardSensitivityKey"] = keyboardSensitivity();
    return type;
}
