/*
 * Lets the user assign a port and channel to a keyboard control, from menus or by playing a note.
 * Both ways end in setControllerWithPortAndChannel(), which replaces the assignment in the
 * hardware setup. Learning is a small state machine around m_learningButton: starting it observes
 * the engine's MIDI activity, and the first note assigns and ends it. The keyboard's button also
 * keeps in step with the learn mode of the window, which outlives this inspector.
 */
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelController.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Inspectors/LearnRow.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MIDIPortChoices.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannel.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "platform/midi/CEv.h"
#include "platform/ui/Form.h"

WsPMIDIChannel& WsPMIDIChannelController::control() const { return static_cast<WsPMIDIChannel&>(*plugin()); }

QString WsPMIDIChannelController::name() const { return control().name(); }

void WsPMIDIChannelController::setName(const QString& name)
{
    // The calls around the change tell observers of the key; its text must match the Q_PROPERTY.
    // The other setters here do the same.
    willChange("name");
    control().setName(name);
    didChange("name");
}

int WsPMIDIChannelController::keyboardSensitivity() const { return control().keyboardSensitivity(); }

void WsPMIDIChannelController::setKeyboardSensitivity(int sensitivity)
{
    willChange("keyboardSensitivity");
    control().setKeyboardSensitivity(sensitivity);
    didChange("keyboardSensitivity");
}

int WsPMIDIChannelController::indexNumber() const { return control().indexNumber(); }

// ---- Port and channel ----

QStringList WsPMIDIChannelController::deviceList() const { return titlesOf(inputPortChoices()); }

// A port that is not in the menu gives -1, which is shown as the first entry.
int WsPMIDIChannelController::deviceIndex() const { return std::max(indexOfPort(inputPortChoices(), midiPort()), 0); }

void WsPMIDIChannelController::setDeviceIndex(int index)
{
    // An entry that has no port leaves the assignment as it is.
    if (const auto port = inputPortChoices().value(index).port)
        setMidiPort(*port);
}

QStringList WsPMIDIChannelController::channelList() const { return channelTitles(0, midiPort()); }

QString WsPMIDIChannelController::hardwareInputText() const
{
    const auto port = midiPort();
    if (port == WsMIDIPortReference::none())
        return tr("Not assigned to a MIDI input. Assign it in Layout mode.");
    const auto channel = channelList().value(channelIndex());
    return port == WsMIDIPortReference::all()
        ? tr("Listens to all MIDI inputs, %1. Layout mode changes this.").arg(channel)
        : tr("Listens to %1, %2. Layout mode changes this.").arg(WsMIDIPortDisplayName(port), channel);
}

QString WsPMIDIChannelController::mouseText()
{
    return tr("To play these keys with the mouse, click Perform.");
}

QString WsPMIDIChannelController::keyRangeText()
{
    return tr("To give a sound its part of the keys, click its bar over the keys, and drag the ends of the bar that "
              "appears below.");
}

void WsPMIDIChannelController::setMidiPort(WsMIDIPortReference port)
{
    setControllerWithPortAndChannel(port, port == WsMIDIPortReference::all() ? channelIndex() : 0);
}

void WsPMIDIChannelController::setControllerWithPortAndChannel(WsMIDIPortReference port, int channel)
{
    const auto setup = hardwareSetup();
    // Read before the change, since this is the assignment that has to be removed.
    const auto old = controller();
    const auto wanted = WsController::controllerWithNote(port, channel, 1, 0, WsController::KeyboardRange);
    // Comes before the comparison, so it also runs when the same port is chosen again.
    WsMIDIPortKeepDevice(port);
    if (old == wanted)
        return;
    // Encloses both steps, so that observers are told to read again only when the new assignment
    // is complete. Without the removal, the old controller would remain assigned to this identity
    // beside the new one.
    willReloadValues();
    if (old)
        setup->removePluginIdentityForController(control().identity(), *old);
    setup->setPluginIdentityForController(control().identity(), wanted);
    didReloadValues();
}

// ---- Learning ----

WsLearnSupport WsPMIDIChannelController::canEnableLearnMode() const
{
    return mode() == Mode::Layout && isAwake() ? WsLearnSupport::InspectorLearns : WsLearnSupport::None;
}

void WsPMIDIChannelController::setLearnModeForLearnButton(bool learns, LearnButton button)
{
    const bool canLearn = canEnableLearnMode() != WsLearnSupport::None;
    // A start is refused if learning is impossible or this button already learns, and a stop if
    // nothing learns. A learn notification from the document that only repeats the present state
    // therefore ends here.
    if (learns ? !canLearn || button == m_learningButton : !isLearning())
        return;
    willReloadValues();
    m_learningButton = learns ? button : LearnButton::None;
    // Moving from one button to another does not pass through a stop, so what the former button
    // has set up is dropped here.
    m_activityObservation = {};
    m_escapeKey.reset();
    if (learns && button != LearnButton::Keyboard) {
        m_escapeKey = std::make_unique<EscapeKey>([this, undo = undoOfLearning()] {
            setLearnModeForLearnButton(false, LearnButton::None);
            undo();
        });
    }
    if (learns) {
        // Only the engine of this document is observed. The activity carries plain MIDI bytes, and
        // the third is converted from its 7-bit form to the value that CEv uses.
        m_activityObservation = NotificationCenter::defaultCenter().addObserver(
            WsCorvinaEngine::MIDIActivityNotification, document()->corvinaEngine(), [this](const auto& activity) {
                notificationCallback(activity.port,
                    {.status = activity.mb0, .data1 = activity.mb1, .value = CEv::fromValue7(activity.mb2)});
            });
    }
    didReloadValues();
    // Passes learnKeyboard() and not learns: starting the button for the lowest key switches the
    // window's learn mode off. m_learningButton is already set by now, so a notification sent in
    // answer finds the new state.
    if (auto* learn = learnController())
        learn->setLearnModeEnabled(learnKeyboard());
}

void WsPMIDIChannelController::notificationCallback(WsMIDIPortReference port, const CEv& event)
{
    // A released key is taken as well as a pressed one. Other messages, such as controllers, are
    // passed over and learning goes on.
    if (!learnKeyboard() || (event.kind() != midi::NoteOn && event.kind() != midi::NoteOff))
        return;
    // The assignment is wrapped so that the window's learn controller can carry it out. Without
    // such a controller it is made directly.
    const auto assign = [&] { setControllerWithPortAndChannel(port, event.channel()); };
    if (auto* learn = learnController())
        learn->learn(assign);
    else
        assign();
    setLearnKeyboard(false);
}

// ---- The panes ----

std::unique_ptr<Form> WsPMIDIChannelController::newAssignmentForm()
{
    // The quoted keys are the names of this class's Q_PROPERTYs, which keys() makes available.
    // Renaming a property means changing its row here, too.
    auto form = newForm();
    form->title(tr("Hardware Input"));
    form->text(tr("Name:"), "name");
    form->popUp(tr("MIDI Port:"), "deviceIndex", "deviceList");
    form->popUp(tr("Channel:"), "channelIndex", "channelList").enabled("isMIDIChannelUsed");
    addLearnRow(*form, "learnKeyboard", tr("Learn port and channel"), tr("Click, and press any key of your keyboard."));
    return form;
}

WsPluginController::Views WsPMIDIChannelController::newEditViews()
{
    // Outside layout mode the assignment is only described, by texts that are properties like the
    // others.
    auto form = newForm();
    form->note("mouseText");
    form->title(tr("Hardware Input"));
    form->note("hardwareInputText");
    form->note("keyRangeText");
    return {.attributes = std::move(form)};
}

void WsPMIDIChannelController::awakeLayoutInspector()
{
    WsPluginController::awakeLayoutInspector();
    auto& center = NotificationCenter::defaultCenter();
    // The assignment and the list of ports can change outside this inspector, so both lead to a
    // fresh reading of all values.
    observeWhileAwake(center.addObserver(WsHardwareSetup::assignmentChangedNotification, [this] { reloadValues(); }));
    observeWhileAwake(center.addObserver(MIDIConfChangedNotification, [this] { reloadValues(); }));
    observeWhileAwake(
        center.addObserver(WsDocument::learnEnabledNotification, document(), [this] { setLearnKeyboard(true); }));
    // The check keeps the learning of the lowest key alive: starting it turns the window's learn
    // mode off, and that must not end it.
    observeWhileAwake(center.addObserver(WsDocument::learnDisabledNotification, document(), [this] {
        if (learnKeyboard())
            setLearnKeyboard(false);
    }));
    // Learning goes on here if another control was learning before.
    if (const auto* learn = learnController(); learn && learn->learnModeEnabled())
        setLearnKeyboard(true);
}

void WsPMIDIChannelController::destroyLayoutInspector()
{
    // The state is cleared directly and not by setLearnKeyboard(false), which would switch off the
    // learn mode of the window. That mode stays on, so the inspector of the next control can go on
    // learning.
    m_activityObservation = {};
    m_escapeKey.reset();
    m_learningButton = LearnButton::None;
    WsPluginController::destroyLayoutInspector();
}
