/*
 * Loads, resets and compares the sound of a channel strip and marks its changes. Loading and its
 * undo both pass through replace(), which takes a snapshot of the strip, swaps the data and
 * registers the snapshot as the way back. Edits set two marks, one against the file and one
 * against the kept sound, and m_generation tells undo whether an old mark still fits. Edits, loads
 * and unmuting end a comparison first, so that they work on the edited sound.
 */
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"

#include <QScopedValueRollback>

#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/undo/AllOrNothing.h"

ChannelStripSetting& ChannelStripSetting::of(const WsAbstractChannel& channel) { return *channel.m_shared->setting; }

// Sets the mark against the file without undo or notifications; sinceKept and the kept sound stay
// as they are.
void ChannelStripSetting::restore(const Origin& origin, bool isDirty)
{
    m_origin = origin;
    m_changes.sinceLoading = isDirty;
}

// ---- Marks for changes ----

template <typename Change>
void ChannelStripSetting::announcing(WsAbstractChannel& channel, Change change)
{
    const auto before = std::pair(m_origin, isDirty());
    const bool couldCompare = canCompare();
    channel.announceWillChange("isChannelStripDirty");
    change();
    channel.announceDidChange("isChannelStripDirty");
    // The two marks are reported separately. Going from {true, false} to {true, true} with a kept
    // sound leaves isDirty() as it was but makes canCompare() true, so just the compare
    // notification is posted.
    if (std::pair(m_origin, isDirty()) != before) {
        channel.post(WsAbstractChannel::stripDirtyNotification);
        channel.postStateChange(WsChannelStateReason::StripChanged);
    }
    if (canCompare() != couldCompare)
        channel.post(WsAbstractChannel::resetCompareToggledNotification);
}

void ChannelStripSetting::setChanges(WsAbstractChannel& channel, Changes changes)
{
    if (changes == m_changes)
        return;
    // Undo runs setChanges() again, which registers the redo. The generation stays the same on
    // this path, so undo and redo keep matching until something else raises it.
    channel.registerUndo(
        [shared = Object::self(&channel), old = m_changes, generation = m_generation] {
            if (auto& setting = of(*shared); setting.m_generation == generation)
                setting.setChanges(*shared, old);
        },
        {});
    announcing(channel, [&] { m_changes = changes; });
}

void ChannelStripSetting::willEdit(WsAbstractChannel& channel)
{
    compare(channel, false);
    setChanges(channel, {true, true});
}

void ChannelStripSetting::didChange(WsAbstractChannel& channel)
{
    if (isEditing || channel.m_shared->isChangingPlugIns)
        return;
    // Raised even if both marks are set already, or undoing an earlier edit would clear them
    // despite this change.
    ++m_generation;
    if (m_changes != Changes {true, true})
        announcing(channel, [&] { m_changes = {true, true}; });
}

void ChannelStripSetting::didSave(WsAbstractChannel& channel, const Origin& origin)
{
    ++m_generation;
    // sinceKept stays, so a saved strip can still be compared with the sound kept before.
    announcing(channel, [&] {
        m_origin = origin;
        m_changes.sinceLoading = false;
    });
}

// ---- Loading ----

ChannelStripSetting::State ChannelStripSetting::stateOf(const WsAbstractChannel& channel) const
{
    return {PnStripGetData(channel.pelionDocument(), channel.instID()), m_origin, m_changes, m_kept,
        channel.isBypassingInput(WsAbstractChannel::InputBypass::Setting), m_sendsMutedForFeedback, m_removedMappings};
}

bool ChannelStripSetting::replace(
    WsAbstractChannel& channel, const State& state, const QString& actionName, Mappings mappings)
{
    const auto old = stateOf(channel);
    // Undo takes the removed mappings from its snapshot, while loading continues with the current
    // ones and lets the exchange work on them.
    auto removed = mappings == Mappings::All ? state.removedMappings : m_removedMappings;
    savedValues::willReplaceSound(channel);
    const bool isReplaced = channel.replaceStrip([&] {
        const auto project = channel.pelionDocument();
        const auto strip = channel.instID();
        // Must be read before the data is set, as the strip has other plug-ins afterwards.
        const auto before = plugInMappings::plugInsOf(channel);
        const bool isSet =
            state.data.empty() ? PnStripReset(project, strip) : PnStripSetData(project, strip, state.data);
        if (isSet && mappings == Mappings::OfSamePlugIns)
            plugInMappings::exchange(Object::self(&channel), before, removed);
        return isSet;
    });
    if (!isReplaced)
        return false;
    // Filled at the end, after the undo step has been registered; the shared object lets that step
    // see the values all the same.
    const auto saved = std::make_shared<savedValues::Former>();
    channel.registerUndo(
        [shared = Object::self(&channel), old, actionName, saved] {
            // The user may have begun comparing since; replace() would then take its snapshot for
            // redo from the kept sound.
            of(*shared).compare(*shared, false);
            of(*shared).replace(*shared, old, actionName, Mappings::All);
            savedValues::giveBack(*saved);
        },
        actionName);
    channel.setBypassingInput(state.isBypassingInput);
    m_sendsMutedForFeedback = state.sendsMutedForFeedback;
    m_removedMappings = std::move(removed);
    ++m_generation;
    // Marks and kept sound change inside one call, as canCompare() depends on both and is checked
    // before and after.
    announcing(channel, [&] {
        m_origin = state.origin;
        m_changes = state.changes;
        setKept(state.kept);
    });
    *saved = savedValues::didReplaceStrip(channel);
    return true;
}

bool ChannelStripSetting::load(WsAbstractChannel& channel, const Setting& setting, const QString& actionName)
{
    const auto info = PnGetStripDataInfo(setting.data);
    // Empty data needs no info, as it stands for a reset; other data must be readable and fit the
    // channel's type.
    if (channel.instID() < 0 || !channel.hasChannelStripSetting()
        || (!setting.data.empty() && (!info || !channelStripSettingFits(WsChannelType(info->type), channel.type()))))
        return false;
    compare(channel, false);

    const bool isLoaded = allOrNothing(*channel.document()->undoManager(), [&] {
        // Create the auxes first, as this can fail if there are too many.
        for (const auto bus : info ? info->sendBuses : std::vector<int32_t>())
            if (!channel.ensureAuxForBus(bus, nullptr))
                return false;
        const bool bypassesInput = info && setting.restoresInputMonitoring
            ? info->isInputBypassed
            : channel.isBypassingInput(WsAbstractChannel::InputBypass::Setting);
        // Resetting the strip is an edit of the previous setting.
        const State state {setting.data, setting.origin, {false, setting.data.empty()},
            setting.data.empty() ? m_kept : std::make_shared<const std::vector<uint8_t>>(setting.data), bypassesInput};
        // Loaded data becomes the kept sound with both marks clear, so comparing has to wait for
        // an edit. A reset keeps the former sound and sets sinceKept, so the empty strip can be
        // compared with it at once. Either way the set of muted sends starts empty.
        if (!replace(channel, state, actionName, Mappings::OfSamePlugIns))
            return false;
        const auto& name = state.origin.name;
        if (!channel.isNameCustom())
            channel.setNameIsCustom(name.isEmpty() ? channel.labelAbbreviated(false) : name, false);
        return true;
    });
    if (isLoaded)
        channel.setActionName(actionName);
    return isLoaded;
}

// ---- Comparing ----

void ChannelStripSetting::setKept(const Sound& sound)
{
    // Compares pointers, not bytes: equal data in a new vector counts as another sound.
    if (sound == m_kept)
        return;
    m_kept = sound;
    m_keptInstruments = sound ? PnKeepInstruments(*sound) : nullptr;
}

void ChannelStripSetting::keepSound(const WsAbstractChannel& channel)
{
    // During a comparison the strip holds the kept sound itself, and without changes since then
    // there is nothing new to keep.
    if (m_isComparing || (m_kept && !m_changes.sinceKept))
        return;
    const auto data = PnStripGetData(channel.pelionDocument(), channel.instID());
    setKept(data.empty() ? nullptr : std::make_shared<const std::vector<uint8_t>>(data));
    m_changes.sinceKept = false;
    // Undo steps from before refer to the former kept sound. If an edit registered its old marks
    // at generation 4, this makes it 5, and undoing that edit leaves the marks alone.
    ++m_generation;
}

void ChannelStripSetting::compare(WsAbstractChannel& channel, bool withKeptSound)
{
    // Makes it harmless to end a comparison that isn't running. Past this line, starting one
    // implies that m_kept is set.
    if (withKeptSound == m_isComparing || (withKeptSound && !canCompare()))
        return;
    const auto project = channel.pelionDocument();
    PnPlugInReportEdits(project);  // which belong to the sound that was heard
    // Switching back and forth is listening, not editing, so it must leave no undo steps.
    const UndoRegistrationDisabled disabled(channel.document() ? channel.document()->undoManager() : nullptr);
    const bool hasSwitched = channel.replaceStrip([&] {
        return withKeptSound ? PnStripBeginCompare(project, channel.instID(), *m_kept)
                             : PnStripEndCompare(project, channel.instID());
    });
    m_isComparing = hasSwitched && withKeptSound;
    channel.post(WsAbstractChannel::resetCompareToggledNotification);
}

// ---- Feedback ----

void ChannelStripSetting::changeSendsMutedForFeedback(WsAbstractChannel& channel, const Sends& sends)
{
    if (sends == m_sendsMutedForFeedback)
        return;
    channel.registerUndo([shared = Object::self(&channel),
                             old = m_sendsMutedForFeedback] { of(*shared).changeSendsMutedForFeedback(*shared, old); },
        {});
    m_sendsMutedForFeedback = sends;
}

void ChannelStripSetting::muteForFeedback(WsAbstractChannel& channel)
{
    auto sends = m_sendsMutedForFeedback;
    if (channel.isOutputSignalFlowAudible()) {
        channel.setMuted(true);
        sends.set(sendSlotCount);
    }
    // A bit is added just for a send that this call has muted; bits from earlier calls stay.
    for (int slot = 0; slot < channel.numUsedSendSlots(); ++slot)
        if (channel.isSendSignalFlowAudibleForSlot(slot) && channel.setSendMutedForSlot(true, slot))
            sends.set(size_t(slot));
    if (sends == m_sendsMutedForFeedback)
        return;
    changeSendsMutedForFeedback(channel, sends);
    channel.setActionName(WsAbstractChannel::tr("Change Mute"));
}

// If sends 0 and 2 were muted for feedback and the user unmutes 2, only bit 0 remains. Muting 2
// again by hand then survives the unmuting of the channel.
void ChannelStripSetting::didUnmuteSend(WsAbstractChannel& channel, int slot)
{
    auto sends = m_sendsMutedForFeedback;
    changeSendsMutedForFeedback(channel, sends.reset(size_t(slot)));
}

void ChannelStripSetting::unmuteSends(WsAbstractChannel& channel)
{
    const auto sends = m_sendsMutedForFeedback;
    if (sends.none())
        return;
    compare(channel, false);  // the sends of the edited sound are muted
    // Cleared before the loop, which works from the copy; a didUnmuteSend() for one of these slots
    // then finds its bit gone and registers nothing.
    changeSendsMutedForFeedback(channel, {});
    // Stops before the last bit, which stands for the channel itself, as the caller has already
    // unmuted that.
    for (int slot = 0; slot < sendSlotCount; ++slot)
        if (sends[size_t(slot)])
            channel.setSendMutedForSlot(false, slot);
    savedValues::didEditStrip(channel, BaseplateParameter::Mute);
    channel.setActionName(WsAbstractChannel::tr("Change Mute"));
}
