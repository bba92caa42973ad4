/*
 * Lights a pad from incoming notes and plays its note on a mouse press. Incoming events pass
 * isOwnEvent() and end in pushKey() or releaseKey(), which set the value that the next calculation
 * turns into colour. A press sends a note and leaves the lighting of an assigned pad to the
 * returning event; a pad without a complete assignment is lit directly. endPress() undoes whatever
 * the press began, and runs on release, before another press and at teardown.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSDrumPads.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMSDrumPadController.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderAbstractPad.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/midi/Midi.h"

namespace {

// Full scale of a MIDI velocity: divides a note's value into the light's range of 0 to 1, and
// multiplies the pressure of a mouse press.
constexpr int loudestHit = 127;

}  // namespace

std::unique_ptr<WsRenderNode> WsPMSDrumPads::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderDrumPad>(workspace, meshInWorkspace(workspace, "Drum Pad"));
}

std::shared_ptr<WsPluginController> WsPMSDrumPads::newController(WsPMixerPlugin& control) const
{
    return make<WsPMSDrumPadController>(control);
}

const WsPMixerItemType& WsPMSDrumPads::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "Drum Pad",
        .objectType = {{WsPluginObjectNameKey, "Drum Pedal"}},
        .typeClass = WsRenderClass::of<WsPMSDrumPads>(),
        .unitSize = {12, 17},
        .controlSize = {measures::pad::size, measures::pad::size},
        .takesAllFingers = true,
    };
    return type;
}

void WsPMSDrumPads::teardown()
{
    endPress();
    WsPMixerItem::teardown();
}

// A pad that was held while the layout was saved would stay lit.
std::shared_ptr<Object> WsPMSDrumPads::initWithCoder(Coder& coder)
{
    const auto item = WsPMixerItem::initWithCoder(coder);
    releaseKey();
    return item;
}

// ---- Note ----

std::optional<WsController> WsPMSDrumPads::assignedController() const
{
    return control().workspaceManager().controllerForPluginIdentity(control().identity());
}

std::optional<WsController> WsPMSDrumPads::unassignedController() const
{
    auto stored =
        control().workspaceManager().hardwareSetup()->uncheckedControllerForPluginIdentity(control().identity());
    // Nothing is returned for a valid assignment either; a press asks assignedController() first
    // and comes here only when that has no result.
    if (!stored || stored->isUnassignedController() || stored->isValid())
        return {};
    if (stored->isUnassignedPort())
        stored->setPort(WsMIDIPortReference::all());
    if (stored->isUnassignedChannel())
        stored->setChannelID(0);
    return stored;
}

std::optional<WsController> WsPMSDrumPads::defaultController() const
{
    constexpr int bassDrum = 36, noteCount = 128;
    const auto setup = control().workspaceManager().hardwareSetup();
    for (int step = 0; step < noteCount; ++step) {
        // The search wraps around: after note 127, at step 92, it goes on with 0 and ends at 35.
        // If all 128 notes are taken, nothing is proposed.
        const auto note =
            WsController::controllerWithNote(WsMIDIPortReference::all(), 0, uint8_t((bassDrum + step) % noteCount), 0);
        if (setup->pluginElementIdentitiesForController(note).isEmpty())
            return note;
    }
    return {};
}

bool WsPMSDrumPads::learnedController(const WsController& controller)
{
    if (controller.type() != WsController::Note)
        return false;
    m_noteNumber = controller.noteNumber();
    return true;
}

bool WsPMSDrumPads::isOwnEvent(const WsController& controller)
{
    // The assignment may have changed since the last event, so its note is read afresh. Without an
    // assignment the last known note stays in force, for example the one from learnedController().
    if (const auto assigned = assignedController())
        m_noteNumber = assigned->noteNumber();
    return controller.type() == WsController::Note && controller.noteNumber() == m_noteNumber;
}

void WsPMSDrumPads::controllerEvent(const WsController& controller)
{
    if (!isOwnEvent(controller))
        return;
    // In MIDI a note-on with velocity 0 also ends the note.
    if (controller.midiStatus() == midi::NoteOff || controller.value() <= 0)
        releaseKey();
    else
        pushKey(float(controller.value()) / loudestHit);
}

// ---- Light ----

void WsPMSDrumPads::pushKey(float velocity)
{
    constexpr float faintestVisible = 0.16F;
    // Soft hits are raised to a visible level: velocity 10 of 127 is about 0.08 and shows as 0.16.
    // Zero stays dark.
    setInternalValue(velocity > 0 ? std::max(velocity, faintestVisible) : 0);
    // Remembered apart from the value, which releaseKey() may reset before the next calculation.
    m_undrawnHit = value();
    setNeedsCalculate();
}

void WsPMSDrumPads::releaseKey()
{
    setInternalValue(0);
    setNeedsCalculate();
}

void WsPMSDrumPads::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool)
{
    // If a hit of 0.8 has ended before this tick, the value is 0 but 0.8 is still shown once. The
    // exchange clears the hit, and the further calculation requested below then draws the pad
    // dark; without that request it would stay lit.
    const float shown = std::max(std::exchange(m_undrawnHit, 0), value());
    if (shown != value())
        setNeedsCalculate();
    auto& item = m_renderItem;
    item.padColor = item.lightColor = item.objectColor.withAlpha(item.objectColor.a * shown);
    item.isLit = shown > 0;
    item.padMatrix = displayMatrix;
    queueRenderItem();
}

// ---- The mouse ----

bool WsPMSDrumPads::drivesSomething() const
{
    const auto mappings =
        control().workspaceManager().effectiveParameterMappingsForPluginIdentity(control().identity());
    // A mapping of kind None does not count, so a pad that has only such mappings sends no note.
    return std::ranges::any_of(
        objectsIn<WsMapping>(mappings), [](const auto& mapping) { return mapping->kind() != WsMapping::Kind::None; });
}

// An assigned pad lights when its note comes back from the engine.
void WsPMSDrumPads::pressDownAtPointWithEvent(const QPointF&, const WsMouseEvent& event)
{
    endPress();  // of another finger
    const auto assigned = assignedController();
    const auto controller = assigned ? assigned : unassignedController();
    if (!controller)
        return;
    // A pressure of 0.5 gives 63.5, rounded to 64. The lower limit is 1 because a velocity of 0
    // would mean the end of the note.
    const int velocity = std::clamp(int(std::lround(event.pressure() * loudestHit)), 1, loudestHit);
    // Set before the return below, so that a pad that lights up without sending a note still goes
    // dark on release.
    m_isLitByPress = !assigned;
    if (m_isLitByPress)
        pushKey(float(velocity) / loudestHit);
    if (!drivesSomething() || controller->type() != WsController::Note)
        return;
    // Kept with its port, channel and note, so that the release ends exactly this note even if the
    // pad is reassigned meanwhile.
    m_soundingNote = WsController::controllerWithNote(
        controller->port(), controller->channelID(), controller->noteNumber(), uint8_t(velocity));
    WsWorkspaceManager::sendNoteMessage(*m_soundingNote);
}

void WsPMSDrumPads::endPress()
{
    // Both members are cleared as they are read, so a second call finds nothing to end and sends
    // no second note-off. An assigned pad that sent no note is left as it is, since its light
    // belongs to incoming events.
    bool darkens = std::exchange(m_isLitByPress, false);
    if (auto note = std::exchange(m_soundingNote, std::nullopt)) {
        note->setValue(0);
        WsWorkspaceManager::sendNoteMessage(*note);
        darkens = true;  // with another assignment, the note's end would not come back to this pad
    }
    if (darkens)
        releaseKey();
}
