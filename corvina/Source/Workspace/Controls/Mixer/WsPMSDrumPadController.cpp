#include "corvina/Source/Workspace/Controls/Mixer/WsPMSDrumPadController.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "platform/midi/CEv.h"

// ---- The pad's note ----

void WsPMSDrumPadController::setDrumPadPortChannelAndValue(WsMIDIPortReference port, int channel, int note)
{
    const auto identity = control().identity();
    const auto pad = WsController::controllerWithNote(port, channel, uint8_t(note), 0);
    willReloadValues();
    hardwareSetup()->setPluginIdentityForController(identity, pad);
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

void WsPMSDrumPadController::notificationCallback(const MIDIActivity& activity)
{
    const CEv event {.status = activity.mb0, .data1 = activity.mb1};
    if (!plugin() || (event.kind() != midi::NoteOn && event.kind() != midi::NoteOff))
        return;
    const auto assign = [&] { setDrumPadPortChannelAndValue(activity.port, event.channel(), activity.mb1); };
    if (auto* learn = learnController())
        learn->learn(assign);
    else
        assign();
}

void WsPMSDrumPadController::listenForNotes()
{
    m_activityObservation = NotificationCenter::defaultCenter().addObserver(WsCorvinaEngine::MIDIActivityNotification,
        document()->corvinaEngine(), [this](const auto& activity) { notificationCallback(activity); });
}

// ---- Mappings ----

bool WsPMSDrumPadController::isMappedToNote() const
{
    const auto mapping = currentParameterMapping();
    return mapping && mapping->isNoteMapping();
}

int WsPMSDrumPadController::rangeLow() const
{
    const auto note = isMappedToNote() ? currentParameterMapping()->controller() : std::nullopt;
    return note ? note->noteNumber() : WsPMixerController::rangeLow();
}

int WsPMSDrumPadController::rangeHigh() const
{
    const auto note = isMappedToNote() ? currentParameterMapping()->controller() : std::nullopt;
    return note ? note->noteNumber() : WsPMixerController::rangeHigh();
}

// ---- The layout's inspector ----

void WsPMSDrumPadController::awakeLayoutInspector()
{
    WsPMixerController::awakeLayoutInspector();
    auto& center = NotificationCenter::defaultCenter();
    observeWhileAwake(
        center.addObserver(WsDocument::learnEnabledNotification, document(), [this] { listenForNotes(); }));
    observeWhileAwake(
        center.addObserver(WsDocument::learnDisabledNotification, document(), [this] { m_activityObservation = {}; }));
    if (isLearning())
        listenForNotes();
}

void WsPMSDrumPadController::destroyLayoutInspector()
{
    m_activityObservation = {};
    WsPMixerController::destroyLayoutInspector();
}
