/*
 * Connects a control that stands for a keyboard with the hardware setup, the engine's controller
 * events and the shelf. The plugin's identity is the link between them: the setup finds the
 * assigned port and channel by it, and copies of it go to the MIDI model and the shelf whenever it
 * is set. The displayed name is worked out from the assignment at each call, unless the user has
 * given one.
 */
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelModel.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

void WsPMIDIChannel::initWithModelInStandardWorkspace(
    const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
{
    WsPluginOpenGL::initWithModelInStandardWorkspace(model, workspace);
    workspaceManager().hardwareSetup()->setPluginIdentityForController(identity(), WsController::keyboardType());
}

void WsPMIDIChannel::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    // Made first, because setIdentity() uses m_midiModel and must find it if the base class sets
    // the identity while it initialises.
    m_midiModel = newMIDIModel();
    WsPluginOpenGL::initWithModel(model);
    announceIdentity();
}

void WsPMIDIChannel::setIdentity(const std::shared_ptr<WsPluginIdentity>& identity)
{
    WsPluginOpenGL::setIdentity(identity);
    announceIdentity();
}

void WsPMIDIChannel::announceIdentity()
{
    m_midiModel->setIdentity(identity());
    if (const auto shelf = this->shelf())
        shelf->setKeyboardIdentity(identity());
}

void WsPMIDIChannel::didEnterWorkspace()
{
    WsPluginOpenGL::didEnterWorkspace();
    // A model that receives all gets each change that has a controller and must filter for itself,
    // as the lamp's does. The others get only changes that list this control's identity.
    observeWorkspaceThread(WsCorvinaEngine::workspaceControllerChangedNotification, [this](const auto& change) {
        if (change.controller && (m_midiModel->receivesAll() || change.identities.contains(identity())))
            m_midiModel->controllerEvent(*change.controller);
    });
}

WsPMIDIChannelModel& WsPMIDIChannel::model() const { return static_cast<WsPMIDIChannelModel&>(*pluginModel()); }

int WsPMIDIChannel::indexNumber() const
{
    return int(workspaceManager().hardwareSetup()->keyboardIdentities().indexOf(identity()));
}

QString WsPMIDIChannel::baseName() const
{
    const int index = indexNumber();
    // The index counts from 0 and the name from 1, so index 0 gives number 1. A control that is
    // not in the layout has index -1 and gets no name.
    return index < 0 ? QString() : QStringLiteral("%1 %2").arg(tr("Keyboard")).arg(index + 1);
}

QString WsPMIDIChannel::name() const
{
    if (const auto given = model().name(); !given.isEmpty())
        return given;
    const auto setup = workspaceManager().hardwareSetup();
    const auto own = setup->uncheckedControllerForPluginIdentity(identity());
    // There is no single port to name here. The last generated name stays in use, so a control
    // that is switched from one port to all ports keeps its label.
    if (!own || own->port() == WsMIDIPortReference::all()) {
        const QString last = m_placeholderName;
        return last.isEmpty() ? baseName() : last;
    }
    if (own->channelID() < 0)
        return {};

    // Counts the keyboards that come before this one with the same port and channel. If two do,
    // the number is 3 and is added to the name; the first one gets no number.
    int number = 1;
    for (const auto& keyboard : setup->keyboardIdentities()) {
        const auto other = setup->uncheckedControllerForPluginIdentity(keyboard);
        if (!other || keyboard == identity())
            break;
        if (other->port() == own->port() && other->channelID() == own->channelID())
            ++number;
    }
    // Channel 0 stands for all channels. Both texts go into one arg() call below, so a "%2" within
    // a port name is not taken for a place to fill.
    const auto channels = own->channelID() == 0 ? QStringLiteral("1-16") : QString::number(own->channelID());
    auto name = QStringLiteral("%1 (%2)").arg(WsMIDIPortDisplayName(own->port()), channels);
    if (number > 1)
        name += ' ' + QString::number(number);
    m_placeholderName = name;
    return name;
}

void WsPMIDIChannel::setName(const QString& name) { model().setName(name); }

int WsPMIDIChannel::keyboardSensitivity() const { return model().keyboardSensitivity(); }

void WsPMIDIChannel::setKeyboardSensitivity(int sensitivity)
{
    // The value is kept twice, in the model and in the hardware setup. Undo calls this setter,
    // too, and so brings both back.
    model().setKeyboardSensitivity(sensitivity);
    workspaceManager().hardwareSetup()->setGlobalSettingKeyWithValueAndIdentity(
        sensitivitySetting, sensitivity, identity());
}

QVariantMap WsPMIDIChannel::objectType() const
{
    auto type = WsPluginOpenGL::objectType();
    type[WsPluginObjectKeyboardTypeKey] = true;
    type[WsPluginObjectKeyboardNameKey] = name();
    type[WsPluginObjectKeyboardSensitivityKey] = keyboardSensitivity();
    return type;
}
