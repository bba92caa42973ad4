/*
 * Assigns a drum pad to a note, and shows the note of a mapping that plays notes as both ends of
 * its range. A port, channel or note chosen in the inspector and a note learned from the hardware
 * all end in setDrumPadPortChannelAndValue, which writes the assignment as a whole. What learns
 * depends on the mode: the pad itself in layout mode, otherwise the selected mapping.
 */
#include "corvina/Source/Workspace/Controls/Mixer/WsPMSDrumPadController.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"

// ---- The pad's note ----

void WsPMSDrumPadController::setDrumPadPortChannelAndValue(WsMIDIPortReference port, int channel, int note)
{
    const auto identity = control().identity();
    const auto pad = WsController::controllerWithNote(port, channel, uint8_t(note), 0);
    willReloadValues();
    hardwareSetup()->setPluginIdentityForController(identity, pad);
    // Index 0 is the pad's first mapping, which is replaced to follow the new note.
    document()->layoutProxyNode()->setMappingAtIndexForPluginIdentity(
        make<WsAutoAssociateParameterMapping>(pad), 0, identity);
    control().learnedController(pad);
    didReloadValues();
}

WsLearnSupport WsPMSDrumPadController::canEnableLearnMode() const
{
    if (mode() == Mode::Layout)
        return isAwake() ? WsLearnSupport::InspectorLearns : WsLearnSupport::None;
    return mappingIsSelected() ? WsPMixerController::canEnableLearnMode() : WsLearnSupport::None;
}

void WsPMSDrumPadController::handleLearnedEventNotification(const WsController& learned)
{
    // Events of another type are dropped, so a knob moved meanwhile leaves the pad's note alone.
    if (learned.type() == WsController::Note)
        setDrumPadPortChannelAndValue(learned.port(), learned.channelID(), learned.noteNumber());
}

// ---- Mappings ----

bool WsPMSDrumPadController::isMappedToNote() const
{
    const auto mapping = currentParameterMapping();
    return mapping && mapping->isNoteMapping();
}

int WsPMSDrumPadController::rangeLow() const
{
    // Even a note mapping may have no controller, and then the ordinary range is used.
    const auto note = isMappedToNote() ? currentParameterMapping()->controller() : std::nullopt;
    return note ? note->noteNumber() : WsPMixerController::rangeLow();
}

int WsPMSDrumPadController::rangeHigh() const
{
    const auto note = isMappedToNote() ? currentParameterMapping()->controller() : std::nullopt;
    return note ? note->noteNumber() : WsPMixerController::rangeHigh();
}
