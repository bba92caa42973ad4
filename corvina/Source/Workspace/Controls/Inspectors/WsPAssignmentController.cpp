/*
 * Reads and changes which MIDI message moves a control, which keyboard the message is passed
 * through to, and where the control's value is sent. The getters work out menu titles and indexes
 * from the hardware setup and the layout on each call, so nothing here can go stale. Most setters
 * go through editController() or editOutputController(), which change a copy of the stored
 * controller and hand it back to the setup as a whole. When the setup announces an assignment,
 * controllerAssignmentChanged() makes the pass-through and the output follow it, except during
 * undo and redo.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsPAssignmentController.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/Learning/WsControllerEventManager.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Inspectors/LearnRow.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MIDIPortChoices.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MessageChoices.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Form.h"
#include "platform/ui/literalTitle.h"

namespace {

constexpr int32_t noteOffset = 256;  // how far below the controller of its number a note is stored

// A channel that stands for a single one.
bool isSingle(int channel) { return channel > 0; }

// The hardware setup does not register undo for its settings.
void setFeedbackEnabled(WsDocument& document, const Key& identity, bool isEnabled)
{
    const auto setup = document.hardwareSetup();
    const bool wasEnabled =
        setup->globalSettingValueForKeyAndIdentity(WsHardwareSetup::outputEnabledSetting, identity).toBool();
    // A setting that stays the same leaves no undo step behind.
    if (wasEnabled == isEnabled)
        return;
    // The undo step calls this function again, which registers the opposite step, and so redo
    // works too. It captures values only, and gets the document when it runs.
    document.undoManager()->registerUndo(
        &document, [identity, wasEnabled](WsDocument& changed) { setFeedbackEnabled(changed, identity, wasEnabled); });
    setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, isEnabled, identity);
}

}  // namespace

std::shared_ptr<WsLayoutProxy> WsPAssignmentController::layout() const { return document()->layoutProxyNode(); }

// ---- The message that moves the control ----

WsController WsPAssignmentController::controllerToEdit() const
{
    // An unassigned control yields the default controller, so that menus have something to show
    // and the first edit something to start from. Use controller() to find out whether anything is
    // assigned.
    return controller().value_or(WsLayoutProxy::defaultController());
}

bool WsPAssignmentController::isAssignedToNote() const { return controllerToEdit().type() == WsController::Note; }

template <typename Edit>
void WsPAssignmentController::editController(const Edit& edit)
{
    // Works on a copy, so that an edit of several fields reaches the setup as one change.
    auto edited = controllerToEdit();
    edit(edited);
    willReloadValues();
    hardwareSetup()->assignController(plugin()->identity(), edited);
    didReloadValues();
}

QStringList WsPAssignmentController::deviceList() const { return titlesOf(inputPortChoices()); }

// A port that is not among the choices shows the first entry.
int WsPAssignmentController::deviceIndex() const { return std::max(indexOfPort(inputPortChoices(), midiPort()), 0); }

void WsPAssignmentController::setDeviceIndex(int index)
{
    // An entry without a port, or an index out of range, changes nothing.
    if (const auto port = inputPortChoices().value(index).port)
        setMidiPort(*port);
}

void WsPAssignmentController::setMidiPort(WsMIDIPortReference port)
{
    editController([port](WsController& edited) { edited.setPort(port); });
}

QStringList WsPAssignmentController::channelList() const { return channelTitles(firstChannel(), midiPort()); }

// The index counts from the start of the menu, which differs between controls. A channel below the
// start shows the first entry.
int WsPAssignmentController::channelIndex() const { return std::max(midiChannel() - firstChannel(), 0); }

void WsPAssignmentController::setMidiChannel(int channel)
{
    editController([channel](WsController& edited) { edited.setChannelID(channel); });
}

int WsPAssignmentController::hardwareAssignType() const
{
    const auto assigned = controller();
    // The result is a position counted from ButtonSingle, which is 0. -1 stands for unassigned,
    // and also for types that the user cannot choose.
    const int type = assigned ? assigned->type() : WsController::Invalid;
    switch (type) {
    case WsController::Baseplate:
    case WsController::Internal:
    case WsController::Invalid:
    case WsController::Synthesized:
    case WsController::KeyboardRange: return -1;
    default: {
        // Any other type that is not in the menu is shown as Absolute.
        const bool isInMenu = type >= WsController::ButtonSingle && type <= WsController::DirectionAndSpeedInverse;
        return (isInMenu ? type : int(WsController::Absolute)) - WsController::ButtonSingle;
    }
    }
}

// A change to or from the type Note turns controller N into note N, and vice versa.
void WsPAssignmentController::setHardwareAssignType(int position)
{
    constexpr int last = WsController::DirectionAndSpeedInverse - WsController::ButtonSingle;
    // The inverse of hardwareAssignType(): -1 removes the type, and a position outside the menu
    // gives Absolute.
    const int type = position == -1         ? int(WsController::Invalid)
        : position >= 0 && position <= last ? WsController::ButtonSingle + position
                                            : int(WsController::Absolute);
    editController([type](WsController& edited) {
        // Has to be read before setType(), because the number is converted according to the old
        // type.
        const int old = edited.type();
        edited.setType(type);  // from now on, no message changes it
        if (type == old)
            return;
        // A note is stored 256 below its number: controller 64 becomes 64 - 256 = -192 as a note,
        // and -192 + 256 = 64 again when the type changes back. The check with isNote() keeps a
        // number that already is a note from being moved twice.
        if (old == WsController::Note)
            edited.setControllerID(edited.controllerID() + noteOffset);
        else if (type == WsController::Note && !MessageChoices::isNote(edited.controllerID()))
            edited.setControllerID(edited.controllerID() - noteOffset);
    });
    // Read again after the edit, so that the event manager gets the controller as it is now
    // stored.
    if (const auto assigned = controller())
        document()->controllerEventManager()->learnController(*assigned);
}

QStringList WsPAssignmentController::hardwareTypeList()
{
    // After the first title, the order has to be that of the types from ButtonSingle to
    // DirectionAndSpeedInverse, because a type is identified by its position.
    return {'!' + tr("Unassigned"), tr("Single Press Button"), tr("Alternating Button"), tr("Momentary Button"),
        tr("Note"), tr("Absolute"), tr("Relative (2's Complement)"), tr("Relative (Signed Magnitude)"),
        tr("Direction and Speed"), tr("Direction and Speed, Inverted")};
}

QStringList WsPAssignmentController::midiNumberList() const { return MessageChoices(controllerToEdit()).titles(); }

int WsPAssignmentController::hardwareAssignNumber() const
{
    // The choices depend on the controller, so the index is valid only in the menu built from the
    // same one, as in midiNumberList().
    const auto assigned = controllerToEdit();
    return MessageChoices(assigned).indexOf(assigned.controllerID());
}

// The device's script defines how the values of its controls are to be read.
void WsPAssignmentController::setHardwareAssignNumber(int position)
{
    const auto number = MessageChoices(controllerToEdit()).controllerIDAt(position);
    // An entry without a number cannot be assigned. Reloading makes the menu show the current
    // number again.
    if (!number)
        return reloadValues();
    editController([&](WsController& edited) {
        // Set first, because the script is searched for the controller with its new number.
        edited.setControllerID(*number);
        int32_t steps = 0, minimum = 0, maximum = 0;
        // A note is not looked up. It takes the same way as a controller that the script does not
        // know: type, steps and range stay as they are.
        const auto type = edited.type() == WsController::Note
            ? int32_t(WsController::Invalid)
            : WsMIDIFindScriptItemForController(edited, &steps, &minimum, &maximum);
        if (type == WsController::Invalid)
            return;
        edited.setType(type);
        edited.setSteps(steps);
        edited.setMinValue(minimum);
        edited.setMaxValue(maximum);
    });
}

int WsPAssignmentController::midiValue() const
{
    const auto assigned = controller();
    return assigned ? assigned->midiByte1() : 0;
}

void WsPAssignmentController::setMidiValue(int note)
{
    editController([note](WsController& edited) {
        // Builds a new controller from port, channel and type, so other properties of the old one
        // are not carried over.
        edited = WsController::controllerWithNote(edited.port(), edited.channelID(), uint8_t(note), 0, edited.type());
    });
}

bool WsPAssignmentController::selectsPatches() const
{
    const auto assigned = controller();
    const auto concert = document()->concert();
    // True only for a program change that arrives on the port and channel from which the concert
    // takes its own. The same message from another device moves the control as usual.
    if (!assigned || !concert || assigned->controllerID() != WsController::ProgramChange)
        return false;
    const MIDIInput taken {concert->programChangePort(), concert->programChangeChannel()};
    return taken.includes({assigned->port(), assigned->channelID()});
}

QString WsPAssignmentController::hardwareNote() const
{
    const bool isInLayout = mode() == Mode::Layout;
    // An unassigned control explains how to connect something, but not in layout mode, and not if
    // it only shows values. An assigned one gets the general hint while its device is online, and
    // the device's name in either mode while it is offline. The row is hidden while the text is
    // empty.
    if (!isHardwareAssigned())
        return isInLayout || isDisplayOnly() ? QString()
                                             : tr("To use this control, click Perform. To connect a pedal, button or "
                                                  "knob, click Layout, and then Learn.");
    if (!WsMIDIPortIsOffline(midiPort()))
        return isInLayout ? QString()
                          : tr("To use this control, click Perform. To connect another pedal, button or knob, click "
                               "Layout, and then Learn.");
    const auto text = isInLayout
        ? tr("“%1” moves this control, but is not connected. To use another device, click Learn.")
        : tr("“%1” moves this control, but is not connected. To use another device, click Layout, and then Learn.");
    return text.arg(WsMIDIPortName(midiPort()));
}

QString WsPAssignmentController::selectsPatchesNote()
{
    return tr(
        "These program changes select patches, and do not move the control. To change this, select the concert in "
        "the Patch List, and choose another device for \"Program Changes from\".");
}

QString WsPAssignmentController::sharedHardwareNote() const
{
    const auto assigned = hardwareSetup()->controllerForPluginIdentity(plugin()->identity());
    if (!assigned || assigned->type() == WsController::KeyboardRange)
        return {};
    QStringList names;
    for (const auto& identity : hardwareSetup()->effectivePluginElementIdentitiesForController(*assigned)) {
        const auto other = hardwareSetup()->controllerForPluginIdentity(identity);
        const auto control = plugin()->standardWorkspace()->pluginForIdentity(identity);
        // Leaves out the control itself, controls that are not in the workspace, and key ranges,
        // which share a device without being moved by the same message.
        if (identity != plugin()->identity() && control && other && other->type() != WsController::KeyboardRange)
            names.append(control->objectType().value(WsPluginImageNameKey).toString());
    }
    // Sorted, so that the text does not depend on the order in which the setup returns the
    // controls.
    names.sort();
    return names.isEmpty() ? QString() : tr("The same hardware also moves: %1.").arg(names.join(", "));
}

// ---- Passing through ----

QStringList WsPAssignmentController::passThroughOptions() const
{
    const auto mapping = layout()->mappingForPluginIdentityAtIndex(plugin()->identity(), 0);
    // Asks for enough names to include the current destination: a mapping to the keyboard with
    // index 2 needs at least 3, even if the layout has fewer keyboards.
    const int count = mapping && mapping->kind() == WsMapping::Kind::TranslatingMIDI ? mapping->index() + 1 : 0;
    QStringList titles {'!' + tr("Multiple Selected"), tr("Do not pass through"), tr("Automatic")};
    for (const auto& name : plugin()->workspaceManager().keyboardObjectNamesMin(count))
        titles.append(literalTitle(name));
    return titles;
}

int WsPAssignmentController::passThroughObject() const
{
    const auto mapping = layout()->mappingForPluginIdentityAtIndex(plugin()->identity(), 0);
    if (!mapping) {
        // Without an assigned controller, a missing mapping is nothing unusual and is not logged.
        if (hardwareSetup()->controllerForPluginIdentity(plugin()->identity()))
            logMessage("No pass through parameter mapping in layout, defaulting for %s",
                qPrintable(plugin()->identity().description()));
        return WsLayoutProxy::Automatic;
    }
    if (mapping->kind() == WsMapping::Kind::None)
        return WsLayoutProxy::DoNotPass;
    // Keyboards follow the fixed options: index 2 becomes FirstKeyboard + 2.
    return mapping->kind() == WsMapping::Kind::AutoAssociate ? int(WsLayoutProxy::Automatic)
                                                             : mapping->index() + WsLayoutProxy::FirstKeyboard;
}

void WsPAssignmentController::setPassThroughObject(int option)
{
    willChange("passThroughObject");
    layout()->setPassThroughObjectForPluginIdentity(option, plugin()->identity());
    didChange("passThroughObject");
}

// Keeps the destination that the user has chosen, and updates it for the new controller.
void WsPAssignmentController::updatePassThrough(const WsController& assigned)
{
    const auto identity = plugin()->identity();
    // A function, because setPassThroughObject() can replace the mapping, which then has to be
    // fetched again.
    const auto mappingOfLayout = [&] {
        const auto mapping = layout()->mappingForPluginIdentityAtIndex(identity, 0);
        return mapping ? mapping->parameterMapping() : nullptr;
    };
    auto mapping = mappingOfLayout();
    // A mapping that was set automatically may be replaced by a new automatic choice. One that the
    // user has chosen is kept, and only its controller is updated below.
    if (!mapping || mapping->wasAutoset()) {
        setPassThroughObject(
            WsMIDIControllerPassesThrough(midiPort(), assigned) ? WsLayoutProxy::Automatic : WsLayoutProxy::DoNotPass);
        mapping = mappingOfLayout();
        // Marks the choice as automatic, so that the next assignment can change it again.
        if (mapping && mapping->kind() != WsMapping::Kind::None)
            mapping->setWasAutoset(true);
    }
    if (!mapping || !mapping->controller())
        return;
    // The mapping gets its own copy of the controller, so the value in the assignment itself is
    // untouched.
    auto atRest = assigned;
    atRest.setValue(-1);
    const auto following = std::dynamic_pointer_cast<WsParameterMapping>(mapping->copy());
    // Set explicitly, so that a destination chosen by the user still counts as such after the
    // exchange.
    following->setWasAutoset(mapping->wasAutoset());
    following->setController(atRest);
    layout()->setMappingAtIndexForPluginIdentity(following, 0, identity);
}

// ---- Feedback to the hardware ----

std::optional<WsController> WsPAssignmentController::outputController() const
{
    return hardwareSetup()->uncheckedOutputControllerForPluginIdentity(plugin()->identity());
}

// Edits the output message. If none was set up, starts from the message that the control is assigned to.
template <typename Edit>
void WsPAssignmentController::editOutputController(const Edit& edit)
{
    auto edited = outputController();
    if (!edited) {
        edited = controllerToEdit();
        // The message starts without a device, and on channel 1: the channel of the assignment may
        // stand for several, while the output menu starts at 1.
        edited->setPort(WsMIDIPortReference::none());
        edited->setChannelID(1);
    }
    edit(*edited);
    willReloadValues();
    hardwareSetup()->setPluginIdentityForOutputController(plugin()->identity(), edited);
    didReloadValues();
}

QStringList WsPAssignmentController::outputDeviceList() const { return titlesOf(feedbackPortChoices(midiPort())); }

int WsPAssignmentController::outputDeviceIndex() const
{
    constexpr int none = 1;
    // An output whose port is not among the choices is shown as the entry at 1, and 0 is never
    // returned.
    return std::max(indexOfPort(feedbackPortChoices(midiPort()), outputMidiPort()), none);
}

void WsPAssignmentController::setOutputDeviceIndex(int index)
{
    const auto port = feedbackPortChoices(midiPort()).value(index).port;
    if (!port)
        return;
    // Choosing no device also turns the output off. The device is stored in either case.
    setOutputEnabled(*port != WsMIDIPortReference::none());
    setOutputMidiPort(*port);
    // The output takes over a single input channel: with input on channel 5, it sends on 5. If the
    // input stands for several channels, the output channel stays as it was.
    if (isSingle(midiChannel()))
        setOutputMidiChannel(midiChannel());
}

WsMIDIPortReference WsPAssignmentController::outputMidiPort() const
{
    const auto output = outputController();
    // Without an output, this and outputMidiChannel() give the values with which
    // editOutputController() starts a new one, so the menus match what the first edit will change.
    return output ? output->port() : WsMIDIPortReference::none();
}

void WsPAssignmentController::setOutputMidiPort(WsMIDIPortReference port)
{
    editOutputController([port](WsController& edited) { edited.setPort(port); });
}

QStringList WsPAssignmentController::outputChannelList() const { return channelTitles(1, outputMidiPort()); }

int WsPAssignmentController::outputMidiChannel() const
{
    const auto output = outputController();
    return output ? output->channelID() : 1;
}

void WsPAssignmentController::setOutputMidiChannel(int channel)
{
    editOutputController([channel](WsController& edited) { edited.setChannelID(channel); });
}

bool WsPAssignmentController::isOutputEnabled() const
{
    return hardwareSetup()
        ->globalSettingValueForKeyAndIdentity(WsHardwareSetup::outputEnabledSetting, plugin()->identity())
        .toBool();
}

void WsPAssignmentController::setOutputEnabled(bool isEnabled)
{
    willReloadValues();
    setFeedbackEnabled(*document(), plugin()->identity(), isEnabled);
    didReloadValues();
}

bool WsPAssignmentController::isOutputAvailable() const
{
    const auto choices = feedbackPortChoices(midiPort());
    // A single entry with a port leaves nothing to choose from.
    return std::ranges::count_if(choices, [](const auto& choice) { return choice.port.has_value(); }) > 1;
}

// Without a script, the output that the user has chosen is kept if it belongs to the same device.
void WsPAssignmentController::assignBestOutputDevice()
{
    // The port from the device's script comes first. If it names none, the current output stays as
    // long as it is offered for the input device, and otherwise the output ends up without a
    // device.
    auto best = WsMIDIScriptOutputPortForController(midiPort(), controllerToEdit());
    if (best == WsMIDIPortReference::none() && indexOfPort(feedbackPortChoices(midiPort()), outputMidiPort()) >= 0)
        best = outputMidiPort();
    const int channel = isSingle(midiChannel()) ? midiChannel() : outputMidiChannel();
    // Writes nothing if nothing would change. In particular, no output is created just to say that
    // there is no device.
    if (best == outputMidiPort() && (channel == outputMidiChannel() || !outputController()))
        return;
    setOutputMidiPort(best);
    setOutputMidiChannel(channel);
    setOutputEnabled(best != WsMIDIPortReference::none());
}

void WsPAssignmentController::followWithOutput(const WsHardwareSetup::Change& change)
{
    const auto output = outputController();
    // The output follows only if it sent the message of the old assignment. If controller 7 both
    // moved the control and was sent back, and 10 is learned, the output sends 10 as well. An
    // output with a message of its own keeps it.
    const bool isSameMessage = output && change.oldController && change.controller
        && output->controllerID() == change.oldController->controllerID();
    if (isSameMessage)
        editOutputController([&](WsController& edited) {
            edited = *change.controller;
            // The new message brings the input's port and channel with it, so those of the output
            // are put back.
            edited.setPort(output->port());
            edited.setChannelID(output->channelID());
        });
    assignBestOutputDevice();
}

// ---- The layout's inspector ----

// During undo and redo, what would be updated here is restored by undo steps of its own.
void WsPAssignmentController::controllerAssignmentChanged(const WsHardwareSetup::Change& change)
{
    // Every change in the setup arrives here, including those of other controls.
    if (!plugin() || change.identity != plugin()->identity())
        return;
    willReloadValues();
    const auto* undo = document()->undoManager();
    if (!undo->isUndoing() && !undo->isRedoing()) {
        // Removing the assignment leaves pass-through and output alone.
        if (change.controller)
            updatePassThrough(*change.controller);
        // A change that carries an output controller is not followed, so that an output that was
        // set deliberately is not replaced at once.
        if (!change.outputController && change.controller)
            followWithOutput(change);
    }
    didReloadValues();
}

void WsPAssignmentController::awakeLayoutInspector()
{
    WsPMappingController::awakeLayoutInspector();
    auto& center = NotificationCenter::defaultCenter();
    observeWhileAwake(center.addObserver(WsHardwareSetup::assignmentChangedNotification, hardwareSetup(),
        [this](const auto& change) { controllerAssignmentChanged(change); }));
    // The pass-through menu shows a mapping of the layout, which can also change from elsewhere.
    observeWhileAwake(
        center.addObserver(WsAbstractNode::effectiveMappingChangedNotification, layout(), [this] { reloadValues(); }));
    // Titles with note names depend on the middle C setting, and the device menus on the MIDI
    // configuration.
    observeWhileAwake(center.addObserver(middleCNotification, [this] { reloadValues(); }));
    observeWhileAwake(center.addObserver(MIDIConfChangedNotification, [this] { reloadValues(); }));
}

// The rows are hidden for controls that only show values.
void WsPAssignmentController::addAssignmentRows(Form& form)
{
    // Also called for a selection of several controls. The rows therefore refer to keys alone, and
    // the object that the form is given has to answer them.
    form.title(tr("Hardware Assignment"));
    form.popUp(tr("Device:"), "deviceIndex", "deviceList").shown("!isDisplayOnly");
    form.popUp(tr("Channel:"), "channelIndex", "channelList").shown("!isDisplayOnly");
    form.popUp(tr("Type:"), "hardwareTypeRow", "hardwareTypeList").shown("hasMessageMenus");
    form.popUp(tr("Number:"), "hardwareAssignNumber", "midiNumberList").shown("hasMessageMenus");
    // An alternative to the menus for type and number, shown under a condition of its own.
    form.number(tr("Note:"), "midiValue",
            {.maximum = midi::highestValue, .formatter = &SegmentedNoteFormatter::sharedSegmentedNoteFormatter()})
        .shown("hasNoteField");
    form.note("selectsPatchesNote").shown("selectsPatches");
    addLearnRow(form, "isLearning", tr("Learn the hardware control"),
        tr("Click, press your pedal or button, or turn your knob, and click again."))
        .shown("!isDisplayOnly");
    form.note("hardwareNote").shown("hardwareNote");
    form.note("sharedHardwareNote").shown("sharedHardwareNote");
    form.popUp(tr("MIDI Thru:"), "passThroughObject", "passThroughOptions").shown("hasMessageMenus");
    form.title(tr("Send Value to"));
    // Stays visible but disabled when there is no choice of device.
    form.popUp(tr("Device:"), "outputDeviceIndex", "outputDeviceList")
        .enabled("isOutputAvailable")
        .shown("hasMessageMenus");
    // The channel can be set once a device has been chosen, because that turns the output on.
    form.popUp(tr("Channel:"), "outputChannelIndex", "outputChannelList")
        .enabled("isOutputEnabled")
        .shown("hasMessageMenus");
}
