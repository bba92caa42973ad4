/*
 * Matches the items in a device's description with the screen controls of the current layout and
 * writes the result to the hardware setup, the workspace and the layout's mappings. The
 * constructor collects the screen controls as a sorted list of free ones, and each matched item
 * takes one out of it. On the way, the controllers and pad notes in use are recorded. Once all
 * items are done, these records decide what happens to the controls that are still free: a pad
 * moves to another note, a keyboard loses its name, and other controls may lose their controller
 * and mappings.
 */
#include "corvina/Source/Workspace/Standard/Layout/DeviceAssignment.h"

#include <QHash>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Standard/Layout/ControlPairing.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"

namespace {

// Note n has the ID -256 + n, so note 36 is -220.
constexpr int32_t firstNote = -256;  // in WsController::controllerID()

bool isKeyboard(const QString& kind) { return kind == "Keyboard" || kind == "Activity"; }

// The kinds of screen controls, by the names that the items of a device use for them.
const QMultiHash<QString, QString>& objectTypesByKind()
{
    // One kind can accept several object types, so lookups ask for the pair: a "Knob" takes a
    // "VFader" item, but a "Wheel" does not. A kind that is not listed here is neither assigned
    // nor released.
    static const QMultiHash<QString, QString> objectTypes {
        {"Keyboard", "Keyboard"},
        {"Activity", "Keyboard"},
        {"Button", "Button"},
        {"Sustain Pedal", "Sustain Pedal"},
        {"Pedal", "Pedal"},
        {"Wheel", "Wheel"},
        {"Knob", "Volume"},
        {"Knob", "VFader"},
        {"Knob", "HFader"},
        {"Knob", "Knob"},
        {"Fader", "Volume"},
        {"Fader", "VFader"},
        {"Fader", "HFader"},
        {"Fader", "Knob"},
        {"Drum Pedal", "Drumpad"},
        {"Text Parameter", "Text"},
    };
    return objectTypes;
}

// Identities of the buttons for these labels, in the layout that was made for this device.
const QStringList* buttonsForLabel(const QVariantMap& device, const QString& label)
{
    static const QHash<QString, QStringList> buttons {
        {"Effect 1", {"AC3B22F4-324A-4905-BF53-4245D02E8F74", "912979AA-301B-4376-BB4A-134FE6E493B6"}},
        {"Effect 2", {"C60D4DDF-9A1B-4744-9552-13BA4617362D", "66D61F78-281A-44B2-8C63-4165F9243117"}},
        {"Effect 3", {"A1936BC6-67C1-46F9-B595-3AC28379CB41", "54425482-9AA9-47C6-97BE-5CE2CFB72ADB"}},
        {"Effect 4", {"656BF3B4-44F8-4EC5-A520-0839C4471117", "215CB5AD-05BD-43A2-96B8-84F3890BD7A6"}},
        {"Effect 5", {"24872797-E403-4666-B82C-6FE990C8B4D6", "51EC54F6-4057-4C6D-B70E-5364F419A88A"}},
        {"Record", {"EF3E6B5A-1D9D-42C4-A68A-1E2B4EC9615D"}},
        {"Play", {"12747112-EBB8-42A5-9EC1-4182E07B6A94", "AE9EFBEB-C87C-4ABE-B47E-B2A6C04AD52B"}},
        {"Rewind", {"3278154F-5E18-44AA-A403-FDF49246A136", "29E28E5A-49ED-46AF-86BE-B0A777E49216"}},
        {"Forward", {"485F1686-CFDB-49EA-A1CA-95244A440660", "72CA60AC-5310-43CD-B696-246E1C396B10"}},
        {"Return", {"111F3FA7-732A-44CC-AE91-91C9D3F6096B"}},
        {"Next", {"0C410944-0DBA-4DA0-A399-C8DA87782024"}},
        {"Previous", {"13DD93B9-844F-4346-A46E-77B0AAE630CC"}},
    };
    // Null means that the label puts no restriction on the choice of a button. That holds for
    // other devices, and for labels that are not in the table.
    if (device["manufacturer"] != "Apogee Electronics" || device["model"] != "GiO")
        return nullptr;
    const auto found = buttons.constFind(label);
    return found == buttons.constEnd() ? nullptr : &*found;
}

}  // namespace

// Keeps references into the document, which must therefore outlive this object, but its own copy
// of the description. Controls without a kind are logged and stay in the list, where they match no
// item and are skipped on release.
DeviceAssignment::DeviceAssignment(WsDocument& document, const QVariantMap& device)
    : m_document(document),
      m_workspace(*document.workspaceManager()),
      m_setup(*document.hardwareSetup()),
      m_device(device),
      m_free(m_workspace.objectsTypesAndPositions())
{
    sortInReadingOrder(m_free);
    for (const auto& control : std::as_const(m_free))
        if (control.kind().isEmpty())
            logMessage("Workspace object name not set (%s)", qPrintable(control.identity().description()));
}

bool DeviceAssignment::assign()
{
    bool hasAssigned = false;
    // The order of the items matters, as each one takes the first control that fits and leaves the
    // rest to later items. The |= still calls assignItem() after an earlier success, which a
    // short-circuiting || would not.
    for (const auto& item : m_device["items"].toList())
        hasAssigned |= assignItem(item.toMap());
    if (!hasAssigned)
        return false;
    // This has to wait until all items are done, because followPads() and stillDrives() need the
    // complete records of used notes and assigned controllers.
    for (const auto& control : std::as_const(m_free))
        releaseLeftover(control);
    return true;
}

// True for a control, but not for a keyboard.
bool DeviceAssignment::assignItem(const QVariantMap& item)
{
    const int32_t type = WsController::controllerTypeByString(item["midiType"].toString());
    const auto controllerAt = [&](const char* port) {
        return WsController::controllerFromMIDI(item["midi"], WsMIDIGetPortReference(item[port]), type);
    };
    // An item with an unknown MIDI type, or without a usable input controller, is skipped before
    // it can use up a screen control.
    const auto input = type == WsController::Invalid ? std::nullopt : controllerAt("inport");
    if (!input)
        return false;
    const auto objectType = item["objectType"].toString();
    const auto label = item["label"].toString();
    const auto control = std::ranges::find_if(m_free, [&](const WsTypeAndPosition& each) {
        if (!objectTypesByKind().contains(each.kind(), objectType) || !isMeantFor(label, each))
            return false;
        const auto present = m_setup.uncheckedControllerForPluginIdentity(each.identity());
        // A "Volume" item is choosier than the others: it goes only to a control whose present
        // controller is already MIDI volume. A knob that has another controller, or none, stays
        // free for later items.
        return objectType != "Volume" || (present && present->controllerID() == midi::Volume);
    });
    if (control == m_free.end())
        return false;
    // Identity and kind are read before the erase, which invalidates the iterator.
    const auto identity = control->identity();
    const bool isOfKeyboard = isKeyboard(control->kind());
    m_free.erase(control);
    if (isOfKeyboard) {
        assignKeyboard(identity, *input, label);
        // The keyboard is assigned by now, but false keeps it from counting in assign(). Otherwise
        // a device with only a keyboard would release all the other controls.
        return false;
    }
    // An ID of -220 gives note 36, which is marked as used. An ordinary controller ID such as 7
    // gives 263 and is ignored, so the index stays within the 128 entries.
    if (const int32_t note = input->controllerID() - firstNote; objectType == "Drumpad" && note >= 0 && note < 128)
        m_padNotes[size_t(note)] = true;
    assignControl(identity, *input, controllerAt("outport"));
    return true;
}

bool DeviceAssignment::isMeantFor(const QString& label, const WsTypeAndPosition& control) const
{
    // Only screen controls of the kind "Button" are restricted by the label. Other kinds pass, and
    // the object type alone decides about them.
    const auto* buttons = buttonsForLabel(m_device, label);
    if (!buttons || control.kind() != "Button")
        return true;
    const auto identity = control.identity().identity<WsPluginIdentity>();
    return identity && buttons->contains(identity->uuidString());
}

// The keyboard keeps the range of its keys.
void DeviceAssignment::assignKeyboard(const Key& identity, const WsController& controller, const QString& name)
{
    m_workspace.standardWorkspace()->setNameForKeyboardIdentity(name, identity);
    // Starts from the present controller and replaces only its port and channel, so its other
    // properties survive. A keyboard that has no controller yet starts from a plain one of the
    // keyboard type.
    auto keyboard = m_setup.uncheckedControllerForPluginIdentity(identity).value_or(WsController::keyboardType());
    keyboard.setPort(controller.port());
    keyboard.setChannelID(controller.channelID());
    m_setup.setPluginIdentityForController(identity, keyboard);
    m_document.keyboardIdentitiesUpdated();
}

void DeviceAssignment::assignControl(
    const Key& identity, const WsController& input, const std::optional<WsController>& output)
{
    m_setup.setGlobalSettingKeyWithValueAndIdentity(
        WsHardwareSetup::outputEnabledSetting, output.has_value(), identity);
    m_workspace.createAssignmentForPluginIdentityAndControllerOutputController(identity, input, output);
    const bool passesThrough = WsMIDIControllerPassesThrough(input.port(), input);
    m_document.layoutProxyNode()->setPassThroughObjectForPluginIdentity(
        passesThrough ? WsLayoutProxy::Automatic : WsLayoutProxy::DoNotPass, identity);
    // Recorded for stillDrives(), which compares leftover controls with it.
    m_assigned.append(input);
}

// ---- Screen controls without a counterpart on the device ----

void DeviceAssignment::releaseLeftover(const WsTypeAndPosition& control)
{
    const auto kind = control.kind();
    const auto identity = control.identity();
    const auto controller = m_setup.uncheckedControllerForPluginIdentity(identity);
    if (!controller || !objectTypesByKind().contains(kind))
        return;
    // A leftover keyboard loses only its name and keeps its controller. Without the name "ASSIGN",
    // it no longer makes autoDeviceAssignment() ask for a device.
    if (isKeyboard(kind)) {
        m_workspace.standardWorkspace()->setNameForKeyboardIdentity("", identity);
    } else if (kind == "Drum Pedal") {
        followPads(identity, *controller);
    } else if (!stillDrives(identity, *controller)) {
        m_setup.removePluginIdentityForController(identity, *controller);
        m_document.layoutProxyNode()->removeAllParameterMappingsForPluginIdentity(identity);
    }
}

// Gives a further pad the next note that no pad of the device uses.
void DeviceAssignment::followPads(const Key& identity, WsController controller)
{
    const auto lowest = std::ranges::find(m_padNotes, true);
    if (lowest == m_padNotes.end())
        return;
    // The search starts at the lowest used note, so gaps are filled first: with 36 and 38 in use,
    // the next pads get 37 and 39. If no note up to 127 is free, the pad shares the lowest one.
    const auto next = std::find(lowest, m_padNotes.end(), false);
    const auto note = next == m_padNotes.end() ? lowest : next;
    *note = true;
    // The controller is a copy, so port and channel stay those the pad had before, and only the
    // note changes.
    controller.setControllerID(firstNote + int32_t(note - m_padNotes.begin()));
    m_workspace.createAssignmentForPluginIdentityAndControllerOutputController(identity, controller);
}

// True if the message passes through to the instruments, and no control of the device sends it.
bool DeviceAssignment::stillDrives(const Key& identity, const WsController& controller) const
{
    // The ID is compared in addition to matchesController(); a control counts as taken only if
    // both agree with one assigned input.
    const bool isTaken = std::ranges::any_of(m_assigned, [&](const WsController& other) {
        return controller.matchesController(other) && controller.controllerID() == other.controllerID();
    });
    const auto mapping = m_document.layoutProxyNode()->mappingForPluginIdentityAtIndex(identity, 0);
    return !isTaken && mapping && mapping->kind() == WsMapping::Kind::AutoAssociate
        && WsMIDIControllerPassesThrough(controller.port(), controller);
}
