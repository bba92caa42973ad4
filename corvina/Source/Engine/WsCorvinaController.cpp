/*
 * Passes reports of the engine framework about plug-in parameters and tempo on to one performance
 * engine. A parameter report is sorted by its index and hint; an ordinary one is turned into a
 * mapping and then takes the same two public paths as a change made in the mixer. The performance
 * engine is held weakly, so a report that comes after its end is dropped. The callbacks belong to
 * one project at a time, which is remembered so that they can be taken back from it.
 */
#include "corvina/Source/Engine/WsCorvinaController.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "frameworks/KxDSP/CHost.h"
#include "pelionpro/core/PnCallbacks.h"

WsCorvinaController::WsCorvinaController(const std::shared_ptr<WsCorvinaEngine>& engine) : m_engine(engine)
{
    const auto update = [this] {
        if (const auto current = m_engine.lock())
            current->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
    };
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(WsCorvinaEngine::nodeReconfiguredNotification, engine, update));
}

// The registered callbacks capture this, so they are taken back before the members go.
WsCorvinaController::~WsCorvinaController() { setActiveEngine(nullptr); }

void WsCorvinaController::setActiveEngine(const std::shared_ptr<WsCorvinaEngine>& engine)
{
    // The old project has to lose its callbacks before m_reportingProject is overwritten, as
    // nothing else here remembers it.
    PnApplicationRegisterPluginUIParameterchangeCallback(m_reportingProject, nullptr);
    PnApplicationRegisterTempoCallback(m_reportingProject, nullptr);
    m_reportingProject = engine ? engine->corvinaConfiguration().pelionDocument() : nullptr;
    PnApplicationRegisterPluginUIParameterchangeCallback(
        m_reportingProject, [this](const auto& change) { plugInParameterDidChange(change); });
    // The reported tempo is ignored because tempoChanged() takes it from the MIDI layer.
    PnApplicationRegisterTempoCallback(m_reportingProject, [this](double) {
        if (const auto current = m_engine.lock())
            current->corvinaConfiguration().tempoChanged();
    });
}

void WsCorvinaController::parameterTouchedAndUpdated(const std::shared_ptr<WsParameterMapping>& mapping)
{
    const auto engine = m_engine.lock();
    if (!engine || !mapping)
        return;
    // The new value goes out even while a reset or compare is in progress; just the touch is held
    // back then.
    engine->parameterValueDidChange(mapping);
    if (!engine->corvinaConfiguration().resetCompareInProgress())
        engine->postNotificationOnMainThread(WsCorvinaEngine::parameterTouchedNotification, {mapping});
}

void WsCorvinaController::parameterValueDidChange(const std::shared_ptr<WsParameterMapping>& mapping)
{
    if (const auto engine = m_engine.lock())
        engine->parameterValueDidChange(mapping);
}

float WsCorvinaController::inverseFloatValueForMapping(const WsParameterMapping& mapping)
{
    return mapping.inverseFloatValue();
}

void WsCorvinaController::plugInParameterDidChange(const PnParameterChange& change)
{
    const auto engine = m_engine.lock();
    if (!engine)
        return;
    const auto channel = m_document ? m_document->mixerModel()->channelForInstID(change.instance) : nullptr;
    // Requests and negative indices are sorted out first, so that parameterDidChange() gets
    // nothing but real parameter indices. A request to keep settings marks the document as changed
    // even if no channel is found.
    if (change.index == HostRequest::KeepSettings) {
        if (channel)
            channel->plugInParameterDidChange(change.slot);
        if (m_document)
            m_document->setDirty(true);
    } else if (change.index < 0) {
        engine->postNotificationOnMainThread(
            WsCorvinaEngine::parameterHintSpecialNotification, {change.instance, change.slot, change.index});
    } else if (change.hint == PnParameterChange::Reconfigured) {
        engine->postNotificationOnMainThread(WsCorvinaEngine::parametersReconfiguredNotification);
        engine->listEvent(ListEvent::reloadDataSource);
        engine->reconfigureNodes();
    } else if (channel) {
        parameterDidChange(channel, change);
    }
}

void WsCorvinaController::parameterDidChange(
    const std::shared_ptr<WsAbstractChannel>& channel, const PnParameterChange& change)
{
    if (channel->shouldInhibitExternalUpdates() || !channel->currentPlugInForSlot(change.slot))
        return;
    // A touch counts as an edit by the user, so it also settles a comparison and is recorded in
    // the saved values. Other changes just refresh the channel and the controls.
    const bool isTouched = change.hint == PnParameterChange::Touched;
    if (isTouched)
        channel->takeComparedPlugIn(change.slot);
    channel->plugInParameterDidChange(change.slot);
    if (isTouched)
        savedValues::didEditPlugIn(*channel, change.slot, change.index);
    const auto mapping =
        WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, change.slot, change.index);
    // The name and flags of a parameter are known only while the mapping is awake.
    mapping->awakeInChannel(channel);
    isTouched ? parameterTouchedAndUpdated(mapping) : parameterValueDidChange(mapping);
    mapping->sleepInChannel();
}
