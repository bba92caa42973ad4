// The channels that a channel's routes lead to.
#include <QSet>
#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace {

// Searches for a path to an output. Buses can form a loop, so each is visited only once.
class AudibleWay {
public:
    // Collects the channels that may pass a bus on. Without a document there is no mixer, and
    // buses and outputs lead nowhere.
    explicit AudibleWay(const WsAbstractChannel& start)
    {
        const auto* document = start.document();
        if (!document)
            return;
        m_mixer = document->mixerModel();
        // The channels of a folder are also audible through those of its current patch.
        const auto node = start.parent();
        const auto current = document->currentNode();
        // A channel without a node is heard through the current patch, and so is one whose node
        // contains that patch. Otherwise its own node counts. If there is no current patch in the
        // first case, the list stays empty and a bus can lead on only through its own output.
        if (const auto heard = !node || (current && current->isDescendantOfNode(*node)) ? current : node)
            m_channels = WsMixerModelController::channelsPlayingIn(*heard);
    }

    // One open send or the output is enough. The search goes on from a bus through leadsFromBus(),
    // which calls this again for the channels that hear the bus.
    bool leadsFrom(const WsAbstractChannel& channel)
    {
        for (int slot = 0; slot < channel.numSendSlots(); ++slot) {
            if (leadsFromSend(channel, slot))
                return true;
        }
        return leadsFromOutput(channel);
    }

    bool leadsFromOutput(const WsAbstractChannel& channel)
    {
        if (!isOpen(channel))
            return false;
        const auto output = channel.getOutputIndex();
        // Such a channel has no audio output to follow, so the way ends here and counts as
        // audible.
        if (!output)
            return true;
        if (output->isBus)
            return leadsFromBus(output->index);
        const auto next = find(WsChannelType::Output, output->index);
        // The output channel must exist and let sound through as well, as it can be muted or
        // turned down itself.
        return next && isOpen(*next);
    }

    bool leadsFromSend(const WsAbstractChannel& channel, int slot)
    {
        // A send in mode Pre is taken before the fader and the mute: with the channel muted, it
        // still leads to its bus, while one in another mode does not.
        return !channel.sendIsMutedForSlot(slot) && channel.sendVolumeForSlot(slot) > 0
            && (channel.sendModeForSlot(slot) == SendMode::Pre || isOpen(channel))
            && leadsFromBus(channel.sendOutputIndexForSlot(slot));
    }

private:
    static bool isOpen(const WsAbstractChannel& channel) { return !channel.isMuted() && channel.longVolume() > 0; }

    std::shared_ptr<WsAbstractChannel> find(WsChannelType type, qint32 index) const
    {
        return m_mixer ? m_mixer->getChannelWithTypeIndexCreateIfMissing(type, index, false) : nullptr;
    }

    bool leadsFromBus(qint32 index)
    {
        const auto bus = find(WsChannelType::Bus, index);
        // A bus met again adds nothing: its first visit is either still under way or has failed,
        // as success ends the search. The set is never emptied, so one AudibleWay can answer just
        // one question.
        if (!bus || !isOpen(*bus) || m_followedBuses.contains(index))
            return false;
        // Must come before the search goes on. If the aux of bus 1 sends to bus 2 and the aux of
        // bus 2 back to bus 1, the second visit to bus 1 stops here instead of recursing forever.
        m_followedBuses.insert(index);
        return leadsFromOutput(*bus) || std::ranges::any_of(m_channels, [&](const auto& channel) {
            return channel->hearsBus(index) && leadsFrom(*channel);
        });
    }

    std::shared_ptr<WsMixerModel> m_mixer;
    WsChannels m_channels;
    QSet<qint32> m_followedBuses;
};

// Turns a send into an output, so that connectedChannels() serves both.
PnStripOutput outputOfSend(qint32 bus) { return bus < 0 ? PnStripOutput() : PnStripOutput {PnStripOutput::Bus, bus}; }

}  // namespace

// ---- Neighbours ----

void WsAbstractChannel::makeConnectedChannels()
{
    // The lists are not needed here, just the effect of the last argument, which creates missing
    // channels. The setters of the routes call this before they work out the signal flow.
    connectedChannels(PnStripGetInput(pelionDocument(), instID()), true);
    connectedChannels(PnStripGetOutput(pelionDocument(), instID()), true);
    for (int slot = 0; slot < numSendSlots(); ++slot)
        connectedChannels(outputOfSend(sendOutputIndexForSlot(slot)), true);
}

WsChannels WsAbstractChannel::connectedChannels(const PnStripInput& input, bool createIfMissing) const
{
    WsChannels channels;
    const auto mixer = mixerModel();
    if (!mixer)
        return channels;
    const auto add = [&](WsChannelType type, int index) {
        if (const auto channel = mixer->getChannelWithTypeIndexCreateIfMissing(type, index, createIfMissing))
            channels.append(channel);
    };
    if (input.kind == PnStripInput::Bus)
        add(WsChannelType::Bus, input.index);
    // Input channels are stereo pairs of the device's inputs.
    if (input.kind == PnStripInput::DeviceInputs) {
        // The index counts in units of the channel's own width. Mono input 3 lies in pair 1,
        // stereo input 3 begins at 6 and is pair 3, and a channel six wide with index 1 covers 6
        // to 11, which is pairs 3 to 5.
        const int first = input.index * numChannels();
        for (int pair = first / 2; pair <= (first + numChannels() - 1) / 2; ++pair)
            add(WsChannelType::Input, pair);
    }
    return channels;
}

WsChannels WsAbstractChannel::connectedChannels(const PnStripOutput& output, bool createIfMissing) const
{
    const auto mixer = output.kind == PnStripOutput::None ? nullptr : mixerModel();
    if (!mixer)
        return {};
    const bool isBus = output.kind == PnStripOutput::Bus;
    const auto channel = mixer->getChannelWithTypeIndexCreateIfMissing(
        isBus ? WsChannelType::Bus : WsChannelType::Output, output.index, createIfMissing);
    if (!channel)
        return {};
    const auto node = parent();
    // The auxes are those that the channel's own node hears on this bus, so the same bus can lead
    // to other channels in another patch.
    return isBus && node ? WsChannels {channel} + node->effectiveAuxesForBus(*channel) : WsChannels {channel};
}

WsChannels WsAbstractChannel::inputChannels() const
{
    return connectedChannels(PnStripGetInput(pelionDocument(), instID()), false);
}

WsChannels WsAbstractChannel::signalFlowChannels() const
{
    const auto mixer = mixerModel();
    // An output channel leads to the master alone. Without a master it is treated like the others.
    if (isOutput() && mixer && mixer->masterChannel())
        return {mixer->masterChannel()};
    WsChannels channels;
    // Two sends to the same bus put it into the list twice. updateSignalFlow() compares the lists
    // in this order, so changing the order here would count as a change.
    for (int slot = 0; slot < numSendSlots(); ++slot)
        channels += connectedChannels(outputOfSend(sendOutputIndexForSlot(slot)), false);
    return channels + inputChannels() + connectedChannels(PnStripGetOutput(pelionDocument(), instID()), false);
}

int WsAbstractChannel::signalFlowUseCount() const
{
    const auto mixer = mixerModel();
    if (!mixer)
        return 0;
    const auto isThis = [this](const auto& channel) { return channel.get() == this; };
    // Counts channels and not routes: one with two sends to this bus counts once.
    return int(std::ranges::count_if(mixer->channels(),
        [&](const auto& channel) { return std::ranges::any_of(channel->signalFlowChannels(), isThis); }));
}

bool WsAbstractChannel::isUnused() const
{
    // The click reaches its output without a channel that leads there, so the use count alone
    // would call that output unused.
    const bool playsClick = isOutput() && index() == deviceRoutes::chosenOutput("metronomeOutputIndex");
    return isDeleteAllowed() && (isOutput() || isBus()) && parent() && signalFlowUseCount() == 0 && !playsClick;
}

// ---- Changes ----

void WsAbstractChannel::updateSignalFlow(bool isNewMapping)
{
    ConnectionChange change {{}, signalFlowChannels(), isNewMapping};
    // Only weak references are kept, so channels that were deleted since are missing from the old
    // list.
    for (const auto& announced : m_announcedSignalFlow) {
        if (auto channel = announced.lock())
            change.oldChannels.append(std::move(channel));
    }
    if (change.newChannels == change.oldChannels)
        return;
    // Stored before the notification, for two reasons: the lists are moved away with it, and a
    // listener that causes another update must be compared with the new state.
    m_announcedSignalFlow.assign(change.newChannels.cbegin(), change.newChannels.cend());
    NotificationCenter::defaultCenter().post(signalFlowChangedNotification, this, std::move(change));
    // Other patches' auxes may have to play now.
    if (const auto engine = m_document ? m_document->corvinaEngine() : nullptr)
        engine->reconfigureNodes();
}

void WsAbstractChannel::updateSignalFlowEverywhere(bool isNewMapping)
{
    // Works on a copy, so a listener that changes the shared list does not disturb the loop.
    const auto channels = m_shared->channels;
    for (auto* channel : channels)
        channel->updateSignalFlow(isNewMapping);
}

// The lists are those of the node that holds the auxes. Nodes below may have more auxes, so the channel ignores these
// lists and looks for itself.
void WsAbstractChannel::signalFlowAuxesChangedForBus(const WsAbstractChannel& bus, const WsChannels&, const WsChannels&)
{
    const auto output = getOutputIndex();
    const bool isOutputBus = output && output->isBus && output->index == bus.index();
    QList<int> sends;
    for (int slot = 0; slot < numSendSlots(); ++slot) {
        if (sendOutputIndexForSlot(slot) == bus.index())
            sends.append(slot);
    }
    if (!isOutputBus && sends.isEmpty())
        return;
    // Done even if the document posts no notifications at the moment, so that the remembered
    // signal flow stays up to date.
    updateSignalFlow();
    if (!m_document || !m_document->willPostNotifications())
        return;
    auto& center = NotificationCenter::defaultCenter();
    // The bus in the slot is the same, but nameForOutputBusAtIndex() depends on the auxes, so what
    // is shown for the slot may have changed.
    for (const int slot : std::as_const(sends))
        center.post(sendOutputChangedNotification, this, {slot});
    if (isOutputBus)
        center.post(ConcertDocument::channelStateChangedNotification, document(),
            {WsChannelStateReason::OutputChanged, channelID()});
}

// ---- Audibility ----

bool WsAbstractChannel::isSignalFlowAudible() const { return AudibleWay(*this).leadsFrom(*this); }

// Leaves the sends of this channel aside, though those of channels further along still count. A
// new AudibleWay is made for the question because it remembers the buses it has followed.
bool WsAbstractChannel::isOutputSignalFlowAudible() const { return AudibleWay(*this).leadsFromOutput(*this); }

bool WsAbstractChannel::isSendSignalFlowAudibleForSlot(int slot) const
{
    // Answers for one slot, so a view can tell a send that leads nowhere from others of the same
    // channel that are heard.
    return AudibleWay(*this).leadsFromSend(*this, slot);
}
