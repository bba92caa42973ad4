// Assigns the controls that a layout leaves open when a device is connected or a concert is opened.
#include <QCoreApplication>
#include <QPointer>
#include <algorithm>
#include <optional>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Standard/Layout/ControlPairing.h"
#include "corvina/Source/Workspace/Standard/Layout/DeviceAssignment.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/undo/UndoManager.h"

namespace {

// The alert that asks for a device, while it is on the screen. It closes when a device is connected.
std::optional<Alert> shownDeviceAlert;

struct AskingKeyboard {
    Key identity;
    bool isOnScreen = false;  // a keyboard with keys, not only a lamp
};

// The first keyboard that is called "ASSIGN" and has a controller.
std::optional<AskingKeyboard> askingKeyboard(const WsDocument& document)
{
    auto controls = document.workspaceManager()->objectsTypesAndPositions();
    sortInReadingOrder(controls);
    for (const auto& control : std::as_const(controls)) {
        const auto kind = control.kind();
        if ((kind == "Keyboard" || kind == "Activity") && control.type[WsPluginObjectKeyboardNameKey] == "ASSIGN"
            && document.hardwareSetup()->uncheckedControllerForPluginIdentity(control.identity()))
            return AskingKeyboard {control.identity(), kind == "Keyboard"};
    }
    return {};
}

QString tr(const char* text) { return QCoreApplication::translate("WsDocument", text); }

struct ConnectedDevices {
    bool areDescribed = false;  // at least one of them has a description of its controls
    QVariantMap assigned;       // the description of the one that was assigned; empty if none fits
};

// Assigns the first device that fits the layout.
ConnectedDevices assignDevice(WsDocument& document)
{
    ConnectedDevices devices;
    for (int32_t index = 0;; ++index) {
        const auto device = WsMIDIPortControllerInfo(WsMIDIPortReference::all(), index);
        if (!device)
            return devices;
        devices.areDescribed = true;
        if (DeviceAssignment(document, *device).assign()) {
            devices.assigned = *device;
            return devices;
        }
    }
}

void tell(Alert& alert, const char* silencedBy, const std::function<void(Alert::Answer)>& end = nullptr)
{
    alert.setDontWarnDefaultsKey(silencedBy, Alert::Default);
    showStageMessage(alert, end, InFullScreen::EndsIt);
}

void askForDevice()
{
    Alert alert(Alert::Warning, tr("No MIDI device connected"),
        tr("No MIDI controller or other device is currently connected to your computer. Please connect the MIDI "
           "devices you plan to use before attempting to assign or map controls."));
    shownDeviceAlert = alert;
    tell(alert, "dontWarnAgain_NoMIDIDevice", [](auto) { shownDeviceAlert.reset(); });
}

void tellHowToAssign()
{
    Alert alert(Alert::Warning, tr("Hardware controls are not yet assigned"),
        tr("The knobs, buttons, and other controls on your keyboard controller are not yet assigned to the screen "
           "controls in your Corvina concert. To assign hardware controls, follow these steps:\n\n- Click the Layout "
           "button to enter Layout mode\n- Select the onscreen control you want to assign\n- Click the Learn button\n- "
           "Move the hardware control on your controller"));
    tell(alert, "dontWarnAgain_NoMatchingMIDIDevice");
}

void tellPresetOf(const QVariantMap& device)
{
    const auto preset = device["preset_name"].toString();
    if (preset.isEmpty())
        return;
    Alert alert(Alert::Informational, tr("Creating MIDI keyboard assignments"),
        tr("Please select '%1' on your %2 %3.")
            .arg(preset, device["manufacturer"].toString(), device["model"].toString()));
    tell(alert, "dontWarnAgain_DeviceInstructions");
}

}  // namespace

void WsDocument::autoDeviceAssignment()
{
    const auto keyboard = m_hardwareSetup ? askingKeyboard(*this) : std::nullopt;
    if (!keyboard || WsModifierKeysAreDown(Qt::ShiftModifier | Qt::AltModifier))
        return;
    const QPointer<WsDocument> guard(this);  // the concert may close while an alert is shown
    const bool hasDevice = WsMIDIScriptedInputState() != 0;
    if (shownDeviceAlert && !hasDevice)
        return;
    if (shownDeviceAlert)
        shownDeviceAlert->close();
    if (!hasDevice) {
        if (m_alreadyShowedAssignmentWarning || !keyboard->isOnScreen)
            return;
        m_alreadyShowedAssignmentWarning = true;
        return askForDevice();
    }

    // Opening a concert must neither register undo nor mark it as changed: the device is assigned again next time.
    const bool wasDirty = isDirty();
    ConnectedDevices devices;
    {
        const UndoRegistrationDisabled quiet(wasDirty ? nullptr : undoManager());
        devices = assignDevice(*this);
        if (!devices.areDescribed && !m_alreadyShowedAssignmentWarning)
            m_workspaceManager->standardWorkspace()->setNameForKeyboardIdentity("", keyboard->identity);
        m_workspaceManager->refreshAssignments();
        m_corvinaEngine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    }
    if (!wasDirty)
        updateChangeCount(ChangeKind::Cleared);
    tellPresetOf(devices.assigned);
    if (guard && !devices.areDescribed && !std::exchange(m_alreadyShowedAssignmentWarning, true))
        tellHowToAssign();
}
