// How values travel between a mixer control's mappings and its item.
#include <algorithm>

#include "corvina/Source/Engine/Mapping/ControllerInput.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/Mapping/MappingTableBuilder.h"
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/midi/Midi.h"
#include "platform/model/application/UserSettings.h"

namespace {

// In seconds.
float momentaryDisplayTime()
{
    constexpr float usual = 0.15F;
    // Read once, on the first call, so a later change of the setting has no effect until the
    // program is started again. A setting of zero or less gives 0.15.
    static const auto chosen = float(UserSettings::standard().doubleForKey("momentaryDisplayTime"));
    return chosen > 0 ? chosen : usual;
}

// These two kinds make the control watch the engine's MIDI output, and let displayOf() check their
// controller for pitch bend.
bool isPassThrough(const WsMapping& mapping)
{
    return mapping.kind() == WsMapping::Kind::PassThrough || mapping.kind() == WsMapping::Kind::AutoAssociate;
}

// Also true if one of them refers to the other.
bool isSameMapping(WsMapping& a, WsMapping& b)
{
    const auto parameterA = a.parameterMapping(), parameterB = b.parameterMapping();
    // Either mapping may lack a parameter mapping, so both are checked before they are compared.
    return a.isEqual(b) || (parameterA && parameterB && parameterA->isEqual(*parameterB));
}

}  // namespace

// ---- From the engine ----

void WsPMixerPlugin::observeEngine()
{
    using Engine = WsCorvinaEngine;
    // The calculate thread reads what these handlers change, so m_display and m_newValue are only
    // touched while m_mlock is held.
    observeWorkspaceThread(Engine::workspaceControllerChangedNotification,
        [this](const Engine::ControllerChange& change) { handleControllerChangedNotification(change); });
    observeWorkspaceThread(Engine::workspaceParameterUpdatedNotification,
        [this](const Engine::ParameterUpdate& update) { handleElementChangedNotification(update); });
    observeWorkspaceThread(Engine::workspaceMIDIReconfiguredNotification, [this] { reloadMIDIController(); });
}

void WsPMixerPlugin::handleControllerChangedNotification(const WsCorvinaEngine::ControllerChange& change)
{
    if (!change.identities.contains(identity()))
        return;
    // The display takes the event in the layout state only. The item gets it below in every state,
    // provided there is a controller.
    controllerEventValueChanging(change.controller, true);
    if (change.controller)
        mixerItem()->controllerEvent(*change.controller);
}

void WsPMixerPlugin::handleElementChangedNotification(const WsCorvinaEngine::ParameterUpdate& update)
{
    if (update.identity != identity())
        return;
    // A reload is done in the layout state too, while a mere change of value is dropped there.
    if (update.reload)
        reloadNodeSettings();
    else if (!viewState()->isInLayoutState())  // there it shows its controller
        parameterMapsChangedValueChanging(update.mapping, true);
}

void WsPMixerPlugin::reloadMIDIController()
{
    // Does nothing outside the layout state, where controllerEventValueChanging() returns at once.
    // Without an assigned controller it brings back the placeholder text.
    controllerEventValueChanging(workspaceManager().controllerForPluginIdentity(identity()), true);
}

std::shared_ptr<WsParameterMapping> WsPMixerPlugin::parameterMapping() const
{
    // The copy shares ownership, so the mapping stays alive for the caller even if another thread
    // replaces m_display right after the lock is released.
    const std::lock_guard lock(m_mlock);
    return m_display.mapping;
}

bool WsPMixerPlugin::parameterMapsChangedForPluginIdentity()
{
    // Null stands for no particular mapping: the comparison is skipped and the display is built
    // anew in any case.
    const bool didRead = parameterMapsChangedValueChanging(nullptr, false);
    setNeedsCalculate();
    return didRead;
}

// Builds the display from the first effective mapping. Returns false if the changed mapping is a
// different one, and then nothing is touched. Also returns false if the mapping is foreign to the
// item, but by then the display has been replaced by an empty one.
bool WsPMixerPlugin::parameterMapsChangedValueChanging(const std::shared_ptr<WsMapping>& changed, bool isValueChanging)
{
    auto& manager = workspaceManager();
    const auto first = objectIn<WsMapping>(manager.effectiveParameterMappingsForPluginIdentity(identity()).value(0));
    if (changed && !(first && isSameMapping(*changed, *first)))
        return false;

    auto mapping = first ? first->parameterMapping() : nullptr;
    const auto assigned = manager.controllerForPluginIdentity(identity());
    const bool isInLayout = viewState()->isInLayoutState();
    // An auto-associated mapping counts as foreign if its controller is not one of the item's own
    // events. If it has no controller, a default one is tested.
    const bool isForeign =
        mapping && first->isAutoAssociate() && !mixerItem()->isOwnEvent(mapping->controller().value_or(WsController()));
    const bool isInForce = assigned || manager.effectiveParameterMappingExistsForPluginIdentity(identity());
    // In each of these cases the control counts as not mapped: it gets an empty display and stops
    // observing the output.
    if (isInLayout || isForeign || !isInForce || (mapping && mapping->kind() == WsMapping::Kind::None))
        mapping = nullptr;
    {
        const std::lock_guard lock(m_mlock);
        // The order matters. rememberMomentaryFeedback() may raise the value of the new display to
        // 1, and displayDidChange() must see that value when it records the peak.
        m_display = mapping ? displayOf(mapping, isValueChanging) : Display();
        m_isMappedToParameter = mapping != nullptr;
        rememberMomentaryFeedback();
        setObservesOutputActivity(mapping && isPassThrough(*mapping));
        displayDidChange();
    }
    // Fills the display that was just emptied. It has to wait until the block above has released
    // m_mlock, because controllerEventValueChanging() locks it again.
    if (isInLayout)
        controllerEventValueChanging(assigned, false);
    setNeedsCalculate();
    return !isForeign;
}

// Takes no lock and leaves m_display alone; the caller stores the result under m_mlock.
WsPMixerPlugin::Display WsPMixerPlugin::displayOf(
    const std::shared_ptr<WsParameterMapping>& mapping, bool isValueChanging) const
{
    if (!mapping->inputController())
        mapping->resetInputController();

    Display display;
    display.mapping = mapping;
    // A button shows just on or off. When the parameter itself is shown, a momentary mapping is
    // excepted below and shows its exact value.
    bool toggles = isButtonType();
    if (const auto input = mapping->inputController(); input && m_showInputValue) {
        display.displayString = input->displayValue();
        display.paramString = input->controllerName();
        display.fromCenter = input->autoCenters();
    } else {
        display.displayString = mapping->stringValue();
        display.paramString = mapping->name();
        display.fromCenter = mapping->controlFlags() & ControlFlag::Centred;
        toggles = toggles && !mapping->momentaryType();
    }
    // For a toggling button this is 0 or 1, never a value between them.
    display.value = toggles ? float(mapping->boolValue()) : mapping->inputFloatValue();
    display.pluginName = mapping->targetName();
    display.channelStripName = mapping->channelStripName();
    display.isValueChanging = isValueChanging;
    // pollMappingFor() dereferences the mapping whenever this flag is set, so the two must be set
    // together.
    display.isFastUpdateType = mapping->wantsFastUpdate();
    // The cast is unchecked and relies on every mapping of kind Level being a
    // WsLevelParameterMapping.
    if (mapping->kind() == WsMapping::Kind::Level)
        display.levels = std::static_pointer_cast<WsLevelParameterMapping>(mapping);
    const auto output = isPassThrough(*mapping) ? mapping->controller() : std::nullopt;
    // Only a pass-through mapping to pitch bend springs back. mouseUp() and scrollWheel() depend
    // on this through springsBack().
    display.resetToCenter = output && output->controllerID() == WsController::PitchBend;
    return display;
}

// The caller must hold m_mlock, since the feedback list and the flag are also used by the
// calculate thread.
void WsPMixerPlugin::rememberMomentaryFeedback()
{
    const auto& mapping = m_display.mapping;
    if (!mapping || !mapping->needsMomentaryFeedback())
        return;
    if (mapping->momentaryFeedback()) {
        // Or-ing keeps a light that was requested earlier and has not been picked up by a tick
        // yet.
        m_showMomentary |= isButtonType();
        m_feedbackResets.push_back({mapping, momentaryDisplayTime()});
    }
    // Until advanceMomentaryLight() takes the flag, later updates are shown as fully on too, so a
    // quick return to 0 does not hide the light.
    if (m_showMomentary)
        m_display.value = 1;
}

void WsPMixerPlugin::displayDidChange()
{
    // Keeps the highest value since the last tick, so that a short peak between two ticks still
    // gets shown. The caller must hold m_mlock.
    m_shouldShowValue = std::max(m_shouldShowValue, m_display.value);
    m_newValue = true;
}

void WsPMixerPlugin::setObservesOutputActivity(bool observes)
{
    // The engine is called only when the state really changes, so each add is matched by one
    // remove.
    if (std::exchange(m_outputActivityObserving, observes) == observes)
        return;
    auto& engine = *workspaceManager().corvinaEngine();
    if (observes)
        engine.addMidiActivityOutputObserver(this);
    else
        engine.removeMidiActivityOutputObserver(this);
}

void WsPMixerPlugin::controllerEventValueChanging(const std::optional<WsController>& controller, bool isValueChanging)
{
    const auto item = mixerItem();
    // Outside the layout state the display belongs to the parameter mapping. A missing controller
    // is let through, because it brings up the placeholder.
    if (!viewState()->isInLayoutState() || (controller && !item->isOwnEvent(*controller)))
        return;

    Display display;
    display.pluginName = display.channelStripName = tr("MIDI");
    const bool isAssigned = controller && controller->isValid();
    if (isAssigned) {
        display.displayString = controller->displayValue();
        display.paramString = controller->controllerName();
        display.value = controller->objectValue();
        display.isValueChanging = isValueChanging;
        display.fromCenter = controller->autoCenters();
    } else {
        // Without a valid controller the item shows one end of its range: "127" with value 1, or
        // "0" with value 0.
        const bool isAtMaximum = item->displayLayoutWithMaxValueByDefault();
        display.paramString = tr("Parameter");
        display.displayString = isAtMaximum ? QStringLiteral("127") : QStringLiteral("0");
        display.value = isAtMaximum ? 1 : 0;
    }
    {
        const std::lock_guard lock(m_mlock);
        m_display = std::move(display);
        // While this is false, mouseDown() fetches no mappings and setParameterMappingValueTo()
        // changes nothing.
        m_isMappedToParameter = false;
        displayDidChange();
    }
    // Sustain is passed on even when the display is only being refreshed, not just when the pedal
    // moves.
    if (isAssigned && controller->controllerID() == midi::Sustain)
        setOutputMappingMidiMessage(*controller);
    setNeedsCalculate();
}

void WsPMixerPlugin::outputActivityControllerEvent(const WsController& controller)
{
    const auto assigned = workspaceManager().controllerForPluginIdentity(identity());
    if (!assigned)
        return;
    // A controller assigned to all ports with channel 0 matches by its controller number alone.
    // Any other must be equal to the one that was sent.
    const bool hearsEverywhere = assigned->port() == WsMIDIPortReference::all() && assigned->channelID() == 0;
    if (*assigned != controller && !(hearsEverywhere && assigned->controllerID() == controller.controllerID()))
        return;
    {
        const std::lock_guard lock(m_mlock);
        // Only value and text change; the names stay. The peak is not recorded as in
        // displayDidChange(), so of several events between two ticks just the last one is shown.
        m_display.value = controller.objectValue();
        m_display.displayString = controller.displayValue();
        m_newValue = true;
    }
    setOutputMappingMidiMessage(controller);
}

void WsPMixerPlugin::setOutputMappingMidiMessage(const WsController& controller)
{
    workspaceManager().setOutputMappingFromPluginIdentityToController(identity(), controller);
    setNeedsCalculate();
}

// ---- To the item ----

void WsPMixerPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool regenerate)
{
    // The window's mode and the current node change at different moments, so the mode is checked here.
    if (const bool isInLayout = viewState()->isInLayoutState();
        std::exchange(m_wasInLayoutState, isInLayout) != isInLayout)
        parameterMapsChangedForPluginIdentity();

    // The order matters: the pending display goes first, then live values replace it, then the
    // momentary light is laid over them. The item calculates last, with everything it was given.
    const auto item = mixerItem();
    handPendingDisplayTo(*item);
    pollMappingFor(*item);
    advanceMomentaryLight(*item, float(interval));
    resetDueFeedback(float(interval));
    item->calculateWithIntervalTransformMatrixRegenerate(interval, drawMatrix, regenerate);
}

void WsPMixerPlugin::handPendingDisplayTo(WsPMixerItem& item)
{
    std::unique_lock lock(m_mlock);
    if (!m_newValue)
        return;
    // Copied so that the item is called without the lock.
    const Display display = m_display;
    const bool isMapped = m_isMappedToParameter;
    const float peak = std::exchange(m_shouldShowValue, 0);
    // If the value went to 1 and back to 0 between two ticks, peak is 1 and display.value is 0.
    // This tick shows 1 and leaves m_newValue set. At the next tick peak is 0, so 0 is shown and
    // m_newValue is cleared.
    const bool showsPastValue = peak > display.value;
    m_newValue = showsPastValue;
    lock.unlock();

    item.setIsMappedToParameter(isMapped);
    item.setFastUpdate(display.isFastUpdateType);
    item.setStringAndValueIsValueChanging(
        display.displayString, showsPastValue ? peak : display.value, display.isValueChanging);
    item.setPelionPluginName(display.pluginName);
    item.setParameterName(display.paramString);
    item.setChannelStripName(display.channelStripName);
    item.setFromCenter(display.fromCenter);
    // Clears the second value and the peak that an earlier level mapping may have left in the
    // item.
    if (!display.levels) {
        item.setNumValues(1);
        item.setPeakValueAtIndex(0, 0);
    }
    // The true value is still to be shown, so one more tick is needed.
    if (showsPastValue)
        setNeedsCalculate();
}

void WsPMixerPlugin::pollMappingFor(WsPMixerItem& item)
{
    std::unique_lock lock(m_mlock);
    // Such mappings are read at every tick instead of waiting for a notification. The request at
    // the end keeps the ticks coming as long as the flag is set.
    if (!m_display.isFastUpdateType)
        return;
    const Display display = m_display;
    lock.unlock();

    const auto& mapping = *display.mapping;
    // Other items can have a level mapping too, but they show its plain value without peaks.
    const auto levels = item.type().isLevelMeterType ? display.levels : nullptr;
    const int numLevels = display.levels ? display.levels->numLevels() : 1;  // which changes with the strip's format
    item.setNumValues(unsigned(numLevels));
    float shown = 0;
    if (levels && numLevels > 1) {
        for (const int channel : {0, 1}) {
            const float level = levels->floatValueAtIndex(channel);
            item.setValueAtIndex(level, channel);
            item.setPeakValueAtIndex(levels->peakValueAtIndex(channel), channel);
            // The item's main value is the louder of the two channels: levels of 0.3 and 0.7 give
            // 0.7.
            shown = std::max(shown, level);
        }
    } else {
        shown = mapping.floatValue();
        if (levels)
            item.setPeakValueAtIndex(levels->peakValue(), 0);
    }
    item.setStringAndValueIsValueChanging(mapping.stringValue(), shown, display.isValueChanging);
    setNeedsCalculate();
}

void WsPMixerPlugin::advanceMomentaryLight(WsPMixerItem& item, float interval)
{
    std::unique_lock lock(m_mlock);
    // Taken and cleared in one step under the lock, so each request starts the light once.
    const bool begins = std::exchange(m_showMomentary, false);
    lock.unlock();

    // A new request restarts the full time. With 0.15 seconds and ticks of 0.0625, the rest is
    // 0.0875, then 0.025, then 0, and the light goes out.
    m_momentaryDisplayTime = begins ? momentaryDisplayTime() : std::max(m_momentaryDisplayTime - interval, 0.0F);
    item.setHoldValueDisplayValue(m_momentaryDisplayTime > 0, 1);
    if (m_momentaryDisplayTime > 0)
        setNeedsCalculate();
}

// The calculate thread has no timers, so its ticks count the delays down.
void WsPMixerPlugin::resetDueFeedback(float interval)
{
    // Collected first, so that the engine is called after m_mlock is released.
    std::vector<std::shared_ptr<WsParameterMapping>> due;
    {
        const std::lock_guard lock(m_mlock);
        for (auto& reset : m_feedbackResets) {
            reset.delay -= interval;
            if (reset.delay <= 0)
                due.push_back(reset.mapping);
        }
        // Uses the same test as the loop, so a reset is either due or kept, and none is carried
        // out twice.
        std::erase_if(m_feedbackResets, [](const FeedbackReset& reset) { return reset.delay <= 0; });
        if (!m_feedbackResets.empty())
            setNeedsCalculate();
    }
    for (const auto& mapping : due)
        workspaceManager().corvinaEngine()->resetMomentaryFeedback(mapping, identity());
}

// ---- From the mouse ----

MappingEngine& WsPMixerPlugin::mappingEngine() const { return workspaceManager().corvinaEngine()->mappingEngine(); }

void WsPMixerPlugin::setParameterMappingValueTo(float value)
{
    // During a gesture the mappings fetched at the press must still be in force; otherwise the
    // drag would move a parameter that was mapped in the meantime. Without a pressed item, as with
    // the wheel, there is nothing to compare.
    const bool hasOtherMappings =
        m_pressedItem && !(m_pressedMappings && mappingEngine().isInForce(*m_pressedMappings));
    if (m_isMappedToParameter && !hasOtherMappings)
        workspaceManager().setParameterMappingFromPluginIdentityToValue(identity(), value);
}

// Without a controller, a control on a shelf springs back like a pedal, and a button on the panel latches.
bool WsPMixerPlugin::tellsRelease() const
{
    // Dereferences m_pressedMappings, so callers must check that first, as the three methods below
    // do.
    return m_pressedMappings->controller ? m_pressedMappings->tellsRelease() : sitsOnShelf();
}

bool WsPMixerPlugin::holdsMappings() const
{
    return m_pressedMappings && tellsRelease()
        && std::ranges::any_of(m_pressedMappings->records, &mapping::Record::isMomentary);
}

void WsPMixerPlugin::pressButton()
{
    // The press is told whether a release will follow, which is what separates a momentary button
    // from a latching one.
    if (m_pressedMappings)
        mappingEngine().moveOnScreen(
            *m_pressedMappings, mapping::press(*m_pressedMappings->state, mapping::top, tellsRelease()));
}

void WsPMixerPlugin::releaseButton()
{
    // A latching control ignores the release and keeps the state its press gave it.
    if (m_pressedMappings && tellsRelease())
        mappingEngine().moveOnScreen(*m_pressedMappings, mapping::release);
}

void WsPMixerPlugin::setParameterToDefault()
{
    const auto mapping = parameterMapping();
    if (!mapping || mixerItem()->type().isDisplayOnly)
        return;
    // A temporary record, made only to convert the default value to a position on the mapping's
    // curve.
    const auto record = mapping::TableBuilder::createCorvinaMappingForMappingLink({nullptr, mapping, {}, 0, 0});
    // An empty range has no positions to convert to. Dividing by mapping::top turns the position
    // into a fraction, so a default at the top gives 1.
    if (record.curve && mapping->maxLongValue() > mapping->minLongValue())
        setParameterMappingValueTo(mapping::positionOfValue(record, mapping->defaultLongValue()) / mapping::top);
}

QPointF WsPMixerPlugin::adjustedAndScaledMousePointForPoint(const QPointF& point) const
{
    const auto view = viewState();
    // Render locations count from 1. With location (3, 2), blocks of 40 and a scaling of 2, the
    // point (100, 60) loses (80, 40) and becomes (10, 10).
    return (point - (renderLocation() - QPointF(1, 1)) * view->buildingBlockSize()) / view->scaling();
}

// The modifier keys at the press apply to the whole gesture, so a pressed button is always released.
void WsPMixerPlugin::mouseDown(const WsMouseEvent& event)
{
    // Returns before m_pressedItem is set, so the drag and the release that follow do nothing.
    if (event.modifierFlags() & Qt::ControlModifier)
        return setParameterToDefault();
    const auto view = viewState();
    const QPointF halfBlock(view->buildingBlockSize() / 2 / view->scaling(), 0);
    // Fetched once and kept until the release. It is set before the item gets the press, because
    // pressButton() and holdsMappings() read it.
    m_pressedMappings = m_isMappedToParameter ? mappingEngine().controlOnScreen(identity()) : nullptr;
    // Remembered here, since the display may change before the button is released.
    m_pressSpringsBack = springsBack();
    // The same item gets the drags and the release, even if mixerItem() returns another one by
    // then.
    m_pressedItem = mixerItem();
    m_pressedItem->pressDownAtPointWithEvent(
        adjustedAndScaledMousePointForPoint(event.adjustedLocation()) - halfBlock, event);
}

void WsPMixerPlugin::mouseDragged(const WsMouseEvent& event)
{
    if (m_pressedItem)
        m_pressedItem->draggedWithEvent(event);
}

bool WsPMixerPlugin::springsBack() const
{
    const std::lock_guard lock(m_mlock);
    return m_display.resetToCenter;
}

// A mouse wheel sends no release, so a pitch wheel would not spring back.
void WsPMixerPlugin::scrollWheel(const WsMouseEvent& event)
{
    if (!springsBack())
        mixerItem()->draggedWithEvent(event);
}

void WsPMixerPlugin::mouseUp(const WsMouseEvent& event)
{
    if (!m_pressedItem)
        return;
    // The item comes first: releaseButton() needs m_pressedMappings, which is cleared below.
    m_pressedItem->pressUpWithEvent(event);
    m_pressedItem = nullptr;
    const auto mappings = std::exchange(m_pressedMappings, nullptr);
    // Half of mapping::top is the center, where a pitch wheel rests. It follows the item's own
    // release, so the center is the last position sent.
    if (mappings && m_pressSpringsBack)
        mappingEngine().moveOnScreen(*mappings, mapping::moveTo(*mappings->state, mapping::top / 2));
}
