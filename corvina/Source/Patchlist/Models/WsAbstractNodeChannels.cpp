// The channels of a node.
#include <algorithm>
#include <numeric>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Models/ChannelMappings.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"

namespace {

// The instrument that a channel plays, or from which it receives an additional output; null for others.
std::shared_ptr<DfPlugIn> sourceOf(const WsAbstractChannel& channel)
{
    // An instrument channel and an aux fed by it can return the same plug-in here, and
    // updateChannelPlacement() compares these pointers to group them.
    if (channel.isSoftware())
        return channel.currentPlugInForSlot(0);
    return channel.isAux() ? channel.getSourceInstrument() : nullptr;
}

}  // namespace

// ---- In the mixer ----

void WsAbstractNode::setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel)
{
    // Entering the same mixer again would observe the channels and count their signal flow a
    // second time.
    if (mixerModel == this->mixerModel())
        return;
    // The node leaves while the old mixer is still set and enters when the new one is. This order
    // matters, because countSignalFlowInOf() and addAux() do nothing without a mixer.
    if (this->mixerModel())
        leaveMixer();
    m_mixerModel = mixerModel;
    if (mixerModel)
        enterMixer();
}

void WsAbstractNode::enterMixer()
{
    for (const auto& channel : channels())
        observeChannel(channel);
    {
        // Mappings that are restored because the node enters a mixer must not become undo steps of
        // their own.
        const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
        // The flag is cleared when it is used, so a later entrance brings the mappings back as
        // usual. During undo or redo the exchange isn't reached, and the flag stays as it is.
        if (!isUndoingOrRedoing() && std::exchange(m_wasCopiedOrImported, false))
            exchangeChannelMappingsAfterCopying();
        else
            channelMappings::bringBack(*this, channels(), channelMappings::Order::AsBefore);
    }
    for (const auto& channel : channels())
        channel->setParent(self(this));
    if (countSignalFlowInOf(channels()))
        post(signalFlowChangedNotification);
    updateChannelPlacement(); // auxes find their instruments through the mixer
    setChannelMappingsAwake(true);
    for (const auto& channel : channels()) {
        insertLayer(*channel);
        m_engineNode->setChannelEngine(channel->channelEngine());
    }
}

// Takes back the parents, observations, signal flow counts and layers that enterMixer() set up.
// The mappings are put to sleep first, before their channels lose their parent.
void WsAbstractNode::leaveMixer()
{
    setChannelMappingsAwake(false);
    if (countSignalFlowOutOf(channels()))
        post(signalFlowChangedNotification);
    for (const auto& channel : channels()) {
        channel->setParent(nullptr);
        ignoreChannel(channel);
        removeLayer(*channel);
    }
}

// Keeps the observations under the channel until ignoreChannel() erases them. The callbacks
// capture the node and the channel without owning them, so the observations must be erased before
// either is gone.
void WsAbstractNode::observeChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    auto& center = NotificationCenter::defaultCenter();
    std::vector<Observation> observations;
    const auto& owned = *channel;
    observations.push_back(channel->observe("name", [this, &owned](const auto&) { channelNameChanged(owned); }));
    if (channel->hasMIDIInput()) {
        // The layer already reports its new keyboard, so the old one has to come from the change.
        // A move from keyboard 0 to 2 removes the layer from 0, and insertLayer() then finds its
        // place among the layers of 2.
        observations.push_back(channel->observe("keyboardLayer.keyboardIndex", [this, &owned](const auto& change) {
            m_engineNode->removeLayerOnKeyboardNumber(owned.keyboardLayer(), change.oldValue.toInt());
            insertLayer(owned);
        }));
        observations.push_back(center.addObserver(WsAbstractChannel::keyboardLayerChangedNotification, channel,
            [this, &owned](const auto&) { keyboardLayerChanged(*owned.keyboardLayer()); }));
        observations.push_back(
            channel->observe("multiOutputInstrument", [this](const auto&) { updateChannelPlacement(); }));
    }
    if (channel->isAux()) {
        observations.push_back(center.addObserver(
            WsAbstractChannel::sourceChangedNotification, channel, [this] { updateChannelPlacement(); }));
        const std::weak_ptr aux = channel;
        observations.push_back(center.addObserver(
            WsAbstractChannel::inputChangedNotification, channel, [this, aux](const auto& change) {
                // The aux is taken from its old bus first and then entered under the new one.
                // Either step does nothing if the input in question isn't a bus.
                removeAux(aux.lock(), change.oldChannels);
                addAux(aux.lock(), change.newChannels);
            }));
    }
    m_channelObservations[channel] = std::move(observations);
    // The notification tells only of later changes, so the present input has to be entered here.
    if (channel->isAux())
        addAux(channel, channel->inputChannels());
}

// Does nothing for a channel that isn't observed, as erase() then returns 0. A repeated call is
// therefore harmless to the table of auxes.
void WsAbstractNode::ignoreChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    if (m_channelObservations.erase(channel) && channel->isAux())
        removeAux(channel, channel->inputChannels());
}

// For an aux, the same list is passed as old and new: no aux has come or gone, but the channels
// and observers have to learn of the new name.
void WsAbstractNode::channelNameChanged(const WsAbstractChannel& channel)
{
    // Sends and outputs show the name of the aux that receives their bus.
    if (const auto bus = channel.isAux() ? channel.inputChannels().value(0) : nullptr; bus && bus->isBus())
        effectiveAuxesChangedForBus(bus, effectiveAuxesForBus(*bus), effectiveAuxesForBus(*bus));
    willChange("name");  // which is shown with that of the channel
    resetChannelName();
    updateEngine();
    didChange("name");
}

// The first channel gives its name to the whole node, and a node without channels gets an empty
// name. The comparison lets updateChannelPlacement() call this after each change without updating
// the names needlessly.
void WsAbstractNode::resetChannelName()
{
    const auto name = channels().isEmpty() ? QString() : channels().first()->name();
    if (name == m_engineNode->channelName())
        return;
    m_engineNode->setChannelName(name);
    updateNames();
}

// Updates the positions of the channels, and the groups that the mixer draws for channels with the same instrument.
void WsAbstractNode::updateChannelPlacement()
{
    // Goes through the channels once and corrects the part of the previous channel whenever a
    // group goes on. With three neighbours of one instrument, the first starts as None and becomes
    // First, the second goes from Last to Inner, and the third stays Last.
    std::shared_ptr<WsAbstractChannel> previous;
    std::shared_ptr<DfPlugIn> previousSource;
    int position = 0;
    for (const auto& channel : channels()) {
        channel->setIndexInParent(position++);
        const auto source = sourceOf(*channel);
        // An alias next to its own channel plays the same instrument but forms no group with it.
        // The previous channel can't be null here, because previousSource is set only together
        // with it.
        const bool isGrouped =
            source && source == previousSource && channel->originalChannel() != previous->originalChannel();
        if (isGrouped) {
            const bool isInner = previous->groupingPart() == WsGroupingPart::Last;
            previous->setGroupingPart(isInner ? WsGroupingPart::Inner : WsGroupingPart::First);
        }
        channel->setGroupingPart(isGrouped ? WsGroupingPart::Last : WsGroupingPart::None);
        previous = channel;
        previousSource = source;
    }
    resetChannelName();
    updateMultiOutputInstruments();
}

// ---- Reading ----

const std::shared_ptr<WsAbstractChannel>& WsAbstractNode::objectInChannelsAtIndex(qsizetype index) const
{
    return m_channelList->objectInChannelsAtIndex(index);
}

WsChannels WsAbstractNode::objectsInChannelsAtIndexes(const WsChannelList::Indexes& indexes) const
{
    return m_channelList->objectsInChannelsAtIndexes(indexes);
}

qsizetype WsAbstractNode::indexOfChannel(const std::shared_ptr<WsAbstractChannel>& channel) const
{
    return m_channelList->indexOfObjectInChannels(channel);
}

std::shared_ptr<WsAbstractChannel> WsAbstractNode::channelForChannelID(const WsChannelID& id) const
{
    return m_channelList->channelForChannelID(id);
}

qsizetype WsAbstractNode::insertionIndexForChannel(const WsAbstractChannel& channel) const
{
    return m_channelList->insertionIndexForChannel(channel);
}

// The channels of the outermost folder come first and the node's own last.
WsChannels WsAbstractNode::effectiveChannels() const
{
    const auto folder = parent();
    return folder ? folder->effectiveChannels() + channels() : channels();
}

// Returns the first channel with a hardware input. If there is none, the first one that listens to
// a bus is taken, and null if no channel has an input.
std::shared_ptr<WsAbstractChannel> WsAbstractNode::channelForTuning() const
{
    std::shared_ptr<WsAbstractChannel> behindBus;
    for (const auto& channel : channels()) {
        const auto input = channel->hasInputStream() ? channel->getInputIndex() : std::nullopt;
        if (input && !input->isBus)
            return channel;
        if (input && !behindBus)
            behindBus = channel;
    }
    return behindBus;
}

bool WsAbstractNode::compareActive() const
{
    return std::ranges::any_of(effectiveChannels(), [](const auto& channel) { return channel->compareActive(); });
}

// Also switches the channels of the enclosing folders, which other nodes in these folders share.
void WsAbstractNode::setCompareActive(bool active)
{
    const auto channels = effectiveChannels();
    for (const auto& channel : channels)
        channel->setCompareActive(active);
}

bool WsAbstractNode::compareEnabled() const
{
    return std::ranges::any_of(effectiveChannels(), [](const auto& channel) { return channel->compareEnabled(); });
}

// ---- Inserting, removing, moving ----

bool WsAbstractNode::canAddChannelsOfTypeInteractively(WsChannelType type, bool /*interactively*/) const
{
    return type == WsChannelType::Audio || type == WsChannelType::Instrument || type == WsChannelType::Aux
        || type == WsChannelType::ExternalInstrument;
}

// Prepares the channels first, then puts them into the list, and only then tells observers, who
// thus find channels with a parent, a position and a layer. If the list refuses the indexes,
// nothing changes and no undo step is registered.
void WsAbstractNode::insertChannelsAtIndexesInteractively(
    const WsChannels& channels, const WsChannelList::Indexes& indexes, bool interactively)
{
    if (channels.isEmpty() || !m_channelList->checkInsertion(channels, indexes))
        return;
    // Paired with removeChannelsInOperation() below. Don't leave the method between the two.
    m_channelList->addChannelsInOperation(channels);
    const bool isPlaying = isPlayingNow();
    for (const auto& channel : channels) {
        satisfied(canAddChannelsOfTypeInteractively(channel->type(), interactively),
            "[self canAddChannelsOfType:channel.type interactively:interactively]");
        observeChannel(channel);
        if (m_document)
            channel->setDocument(m_document);
        m_engineNode->setChannelEngine(channel->channelEngine());
        // An alias has no strip of its own, so the original channel is switched on.
        if (isPlaying)
            channel->originalChannel()->setActiveState(true);
        channel->setParent(self(this));
    }
    // The flow is counted before the channels are in the list, but announced only after that.
    // Until then auditSignalFlow() would find a difference, since it starts from the channels in
    // the list.
    const bool hasOtherSignalFlow = countSignalFlowInOf(channels);
    m_channelList->insertObjectsInChannelsAtIndexes(channels, indexes);
    m_channelList->removeChannelsInOperation(channels);
    updateChannelPlacement();
    // Has to follow the insertion into the list, because insertLayer() derives the place of a
    // layer from the channels before it.
    for (const auto& channel : channels)
        insertLayer(*channel);

    if (hasOtherSignalFlow)
        post(signalFlowChangedNotification);
    post(channelsAddedNotification, {channels, indexes, interactively});
    // Inserting and removing register each other with the same indexes, which is how redo works,
    // too.
    registerUndo([node = self(this), indexes, interactively] {
        node->removeChannelsAtIndexesInteractively(indexes, interactively);
    }, tr("Add Channel"));
    channelMappings::bringBack(*this, channels, channelMappings::Order::BehindOthers);
}

void WsAbstractNode::removeChannelsAtIndexesInteractively(const WsChannelList::Indexes& indexes, bool interactively)
{
    // Fetched first, because after the removal the indexes stand for other channels.
    const auto channels = objectsInChannelsAtIndexes(indexes);
    if (channels.isEmpty())
        return;
    // Counted out while the channels are still connected. The result is kept, and the change is
    // announced once the list is up to date.
    const bool hasOtherSignalFlow = countSignalFlowOutOf(channels);
    for (const auto& channel : channels) {
        ignoreChannel(channel);
        channel->setParent(nullptr);
        for (const auto& node : allNodes())  // the patches of a folder can drive its channels
            node->removeParameterMappingsForPluginIdentities(node->parameterMappingsForChannel(*channel));
        m_lastSelectedChannels.removeOne(channel);
    }
    m_channelList->removeObjectsFromChannelsAtIndexes(indexes);
    const auto current = m_document ? m_document->currentNode() : nullptr;
    const auto playing = current ? current->effectiveChannels() : WsChannels();
    for (const auto& channel : channels) {
        // The strip plays on if the current node also has it by another channel. Otherwise it is silent at once: there
        // is nothing left with which the user could mute it.
        const auto strip = channel->originalChannel();
        if (std::ranges::none_of(playing, [&](const auto& other) { return other->originalChannel() == strip; }))
            strip->setActiveState(false, isPlayingNow());
        // An alias shares the twin and the keyboard layer of its channel. Keep them if another channel in this node
        // uses them.
        const auto twin = channel->channelEngine();
        // The removed channels are no longer in the list at this point, so a match means that a
        // remaining channel shares the twin.
        if (std::ranges::any_of(this->channels(), [&](const auto& other) { return other->channelEngine() == twin; }))
            continue;
        m_engineNode->removeChannelForChannelID(twin->channelID());
        removeLayer(*channel);
    }
    updateChannelPlacement();

    post(channelsRemovedNotification, {channels, indexes, interactively});  // first, while the mixer has them selected
    if (hasOtherSignalFlow)
        post(signalFlowChangedNotification);
    // The undo step holds the channels themselves, so they stay alive and return as the same
    // objects.
    registerUndo([node = self(this), channels, indexes, interactively] {
        node->insertChannelsAtIndexesInteractively(channels, indexes, interactively);
    }, tr("Remove Channels"));
}

// A folder plays whenever the current node is somewhere below it, as its channels are among the
// effective ones of that node.
bool WsAbstractNode::isPlayingNow() const
{
    const auto current = m_document ? m_document->currentNode() : nullptr;
    return current && (current.get() == this || current->isDescendantOfNode(*this));
}

void WsAbstractNode::insertChannelAtIndexInteractively(
    const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index, bool interactively)
{
    insertChannelsAtIndexesInteractively({channel}, {index}, interactively);
}

void WsAbstractNode::addChannelInteractively(const std::shared_ptr<WsAbstractChannel>& channel, bool interactively)
{
    insertChannelAtIndexInteractively(channel, insertionIndexForChannel(*channel), interactively);
}

// Finds a place for each channel in the present list, then shifts it by the number of channels
// inserted before it. Places 1, 1 and 3 become the indexes 1, 2 and 5.
void WsAbstractNode::addChannelsInteractively(const WsChannels& channels, bool interactively)
{
    const auto place = [this](const auto& channel) { return insertionIndexForChannel(*channel); };
    WsChannels sorted;
    // The upper bound keeps channels with equal places in the order in which they were passed.
    for (const auto& channel : channels)
        sorted.insert(std::ranges::upper_bound(sorted, place(channel), {}, place), channel);
    WsChannelList::Indexes indexes;
    for (const auto& channel : std::as_const(sorted))
        indexes.append(place(channel) + indexes.size());
    insertChannelsAtIndexesInteractively(sorted, indexes, interactively);
    // Set after the call, to replace the name that the insertion gave to the undo step. The
    // methods below that remove and delete do the same.
    setActionName(tr("Add Channels"));
}

void WsAbstractNode::removeChannelAtIndexInteractively(qsizetype index, bool interactively)
{
    removeChannelsAtIndexesInteractively({index}, interactively);
    setActionName(tr("Remove Channel"));
}

void WsAbstractNode::removeChannelInteractively(const std::shared_ptr<WsAbstractChannel>& channel, bool interactively)
{
    removeChannelAtIndexInteractively(indexOfChannel(channel), interactively);
}

// Removes the channels from the node and then has the mixer delete them, too, whereas removing
// alone leaves the mixer out. The channels are fetched beforehand, since the indexes no longer
// lead to them after the removal.
void WsAbstractNode::deleteChannelsAtIndexesInteractively(const WsChannelList::Indexes& indexes, bool interactively)
{
    const auto channels = objectsInChannelsAtIndexes(indexes);
    removeChannelsAtIndexesInteractively(indexes, interactively);
    if (const auto mixer = mixerModel())
        mixer->deleteChannels(channels);
    else
        logText("Deleting channels without mixerModel");
    setActionName(tr("Remove Channels"));
}

void WsAbstractNode::deleteChannelAtIndexInteractively(qsizetype index, bool interactively)
{
    deleteChannelsAtIndexesInteractively({index}, interactively);
    setActionName(tr("Delete Channel"));
}

void WsAbstractNode::deleteChannelInteractively(const std::shared_ptr<WsAbstractChannel>& channel, bool interactively)
{
    deleteChannelAtIndexInteractively(indexOfChannel(channel), interactively);
}

void WsAbstractNode::deleteChannelsInteractively(const WsChannels& channels, bool interactively)
{
    WsChannelList::Indexes indexes;
    for (const auto& channel : channels)
        indexes.append(indexOfChannel(channel));
    // The channels can be passed in any order, but their indexes go on in ascending order:
    // channels at 4 and 1 give 1 and 4.
    std::ranges::sort(indexes);
    deleteChannelsAtIndexesInteractively(indexes, interactively);
    setActionName(tr("Delete Channels"));
}

void WsAbstractNode::deleteAllChannelsInteractively(bool interactively)
{
    WsChannelList::Indexes indexes(countOfChannels());
    // For three channels this gives 0, 1, 2. An empty node is left alone.
    std::iota(indexes.begin(), indexes.end(), 0);
    if (!indexes.isEmpty())
        deleteChannelsAtIndexesInteractively(indexes, interactively);
}

bool WsAbstractNode::canMoveChannelToIndex(const WsAbstractChannel& channel, qsizetype index) const
{
    return m_channelList->canMoveChannelToIndex(channel, index);
}

void WsAbstractNode::moveChannelToIndex(const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index)
{
    const auto from = indexOfChannel(channel);
    m_channelList->moveChannelToIndex(channel, index);
    // The list may refuse the move, or the channel may already be there. Then there is nothing to
    // announce or to undo.
    if (indexOfChannel(channel) == from)
        return;
    updateChannelPlacement();
    // The order of the layers on a keyboard follows that of the channels, so the layer is inserted
    // again at its new place.
    insertLayer(*channel);
    post(channelMovedNotification, {channel->channelID(), from, index});
    registerUndo([node = self(this), channel, from] { node->moveChannelToIndex(channel, from); }, tr("Move Channel"));
}

// ---- Where the sound goes ----

bool WsAbstractNode::countSignalFlowIn(const WsChannels& channels)
{
    // Counts how many connections lead to a channel, and lists it on the first one. If two
    // channels of the node feed the same output, its count is 2, but it is listed once. The result
    // tells whether the list has grown.
    bool hasChanged = false;
    for (const auto& channel : channels) {
        // The order of the conditions matters. A bus isn't counted at all, and an aux is counted
        // but neither listed nor followed. Since a channel is followed only at its first count, a
        // loop in the signal flow comes to an end.
        if (channel->isBus() || ++m_signalFlowCounts[channel->channelID()] > 1 || channel->isAux())
            continue;
        m_signalFlowChannels.append(channel);
        countSignalFlowIn(channel->signalFlowChannels());
        hasChanged = true;
    }
    return hasChanged;
}

// The reverse of countSignalFlowIn(): a count of 2 drops to 1 and the channel stays, while a count
// of 1 drops to 0 and it goes, along with the flow behind it. The counts balance only if the same
// lists are passed as before.
bool WsAbstractNode::countSignalFlowOut(const WsChannels& channels)
{
    bool hasChanged = false;
    for (const auto& channel : channels) {
        const auto count = m_signalFlowCounts.find(channel->channelID());
        if (count == m_signalFlowCounts.end() || --*count > 0)
            continue;
        m_signalFlowCounts.erase(count);
        // An aux has a count but isn't in the list, so the flow behind it isn't counted out, just
        // as it wasn't counted in.
        if (!m_signalFlowChannels.removeOne(channel))
            continue;
        countSignalFlowOut(channel->signalFlowChannels());
        hasChanged = true;
    }
    return hasChanged;
}

// Adds the signal flow of these channels to the count, and observes its changes until countSignalFlowOutOf() is called.
bool WsAbstractNode::countSignalFlowInOf(const WsChannels& ownChannels)
{
    bool hasChanged = false;
    // Without a mixer nothing is counted or observed, and countSignalFlowOutOf() later skips these
    // channels because they have no observation.
    for (const auto& channel : mixerModel() ? ownChannels : WsChannels()) {
        channel->updateSignalFlow();
        hasChanged |= countSignalFlowIn(channel->signalFlowChannels());
        m_signalFlowObservations[channel]
            = NotificationCenter::defaultCenter().addObserver(WsAbstractChannel::signalFlowChangedNotification, channel,
                [this](const auto& change) { signalFlowOfChannelChanged(change); });
    }
    return hasChanged;
}

bool WsAbstractNode::countSignalFlowOutOf(const WsChannels& ownChannels)
{
    bool hasChanged = false;
    for (const auto& channel : ownChannels) {
        // Done before the observation ends, so that a change announced by the update still reaches
        // signalFlowOfChannelChanged(). The list counted out afterwards then matches the one that
        // was counted in.
        channel->updateSignalFlow();
        if (m_signalFlowObservations.erase(channel))
            hasChanged |= countSignalFlowOut(channel->signalFlowChannels());
    }
    return hasChanged;
}

// Counts the signal flow anew from the node's channels, by the rules of countSignalFlowIn() but
// with a work list instead of recursion. The channels turn up in another order that way, so the
// lists are compared as permutations.
bool WsAbstractNode::auditSignalFlow() const
{
    QHash<Key, int> counts;
    WsChannels listed;
    WsChannels unvisited = mixerModel() ? channels() : WsChannels();
    while (!unvisited.isEmpty()) {
        for (const auto& next : unvisited.takeLast()->signalFlowChannels()) {
            if (!next->isBus() && ++counts[next->channelID()] == 1 && !next->isAux()) {
                listed.append(next);
                unvisited.append(next);
            }
        }
    }
    if (counts == m_signalFlowCounts && std::ranges::is_permutation(listed, m_signalFlowChannels))
        return true;
    logMessage("The signal flow of \"%s\" is miscounted.", qUtf8Printable(name()));
    // Joins the keys of both tables, so that an ID missing from one of them is printed, too, with
    // 0 on that side.
    for (const auto& id : KeySet(counts.keyBegin(), counts.keyEnd())
            + KeySet(m_signalFlowCounts.keyBegin(), m_signalFlowCounts.keyEnd()))
        logMessage("    %s: counted %d, found %d", qUtf8Printable(id.description()), m_signalFlowCounts.value(id),
            counts.value(id));
    return false;
}

// If the flow changes from X to X and Y, the count of X goes from 1 to 2 and back to 1, while Y
// rises to 1. In the reverse order X would leave the list and return, and a change would be
// announced even for equal lists.
void WsAbstractNode::signalFlowOfChannelChanged(const WsAbstractChannel::ConnectionChange& change)
{
    // Add before removing, so that channels in both lists stay.
    const bool hasGot = countSignalFlowIn(change.newChannels);
    const bool hasLost = countSignalFlowOut(change.oldChannels);
    if (hasLost || hasGot)
        post(signalFlowChangedNotification);
}

// ---- Auxes, instruments with several outputs ----

WsChannels WsAbstractNode::auxesForBus(const WsAbstractChannel& bus) const
{
    const auto* auxes = m_auxesByInputBus.objectsForKey(bus.channelID());
    return auxes ? *auxes : WsChannels();
}

// The node's own auxes come first and those of the outermost folder last, which is the reverse of
// effectiveChannels().
WsChannels WsAbstractNode::effectiveAuxesForBus(const WsAbstractChannel& bus) const
{
    const auto folder = parent();
    return folder ? auxesForBus(bus) + folder->effectiveAuxesForBus(bus) : auxesForBus(bus);
}

WsMutableArrayDictionary<std::shared_ptr<WsAbstractChannel>> WsAbstractNode::effectiveAuxesByInputBus() const
{
    auto auxes = m_auxesByInputBus;
    if (const auto folder = parent())
        auxes.addObjectsFromArrayDictionary(folder->effectiveAuxesByInputBus());
    return auxes;
}

void WsAbstractNode::addAux(const std::shared_ptr<WsAbstractChannel>& aux, const WsChannels& inputChannels)
{
    // Only the first input channel counts. An aux with a hardware input isn't entered, nor is one
    // in a node without a mixer.
    if (!mixerModel() || inputChannels.isEmpty() || !inputChannels.first()->isBus())
        return;
    const auto& bus = inputChannels.first();
    // Taken before the change, because the channels are told both the old and the new list. It
    // also shows whether the aux is already entered, here or in a folder above.
    const auto before = effectiveAuxesForBus(*bus);
    if (before.contains(aux))
        return;
    m_auxesByInputBus.insertObjectSortedUsingSelectorForKey(
        aux, [](const auto& a, const auto& b) { return a->compare(*b); }, bus->channelID());
    effectiveAuxesChangedForBus(bus, before, effectiveAuxesForBus(*bus));
}

void WsAbstractNode::removeAux(const std::shared_ptr<WsAbstractChannel>& aux, const WsChannels& inputChannels)
{
    // Looks only at the node's own table, so an aux of an enclosing folder isn't removed from
    // here.
    if (inputChannels.isEmpty() || !auxesForBus(*inputChannels.first()).contains(aux))
        return;
    const auto& bus = inputChannels.first();
    const auto before = effectiveAuxesForBus(*bus);
    m_auxesByInputBus.removeObjectForKey(aux, bus->channelID());
    effectiveAuxesChangedForBus(bus, before, effectiveAuxesForBus(*bus));
}

// Tells the node's channels first, so that their signal flow is adapted before the placement is
// updated and others are notified.
void WsAbstractNode::effectiveAuxesChangedForBus(
    const std::shared_ptr<WsAbstractChannel>& bus, const WsChannels& oldAuxes, const WsChannels& newAuxes)
{
    for (const auto& channel : channels())
        channel->signalFlowAuxesChangedForBus(*bus, oldAuxes, newAuxes);
    updateChannelPlacement();
    post(effectiveAuxesChangedNotification, {bus});
}

// Returns true if an aux already listens to the bus or a new one could be added. On false, the
// error comes either from here or from the mixer. The bus must really be one.
bool WsAbstractNode::ensureAuxExistsForBus(const std::shared_ptr<WsAbstractChannel>& bus, QString* error)
{
    satisfied(bus->isBus(), "bus.isBus");
    const auto mixer = m_document ? m_document->mixerModel() : nullptr;
    const auto concert = m_document ? m_document->concert() : nullptr;
    if (!mixer || !concert) {
        if (error)
            *error = tr("“%1” belongs to no open concert.").arg(name());
        return false;
    }
    // A node outside the tree has no auxes from the concert yet, but will have them. So check the concert's auxes, too.
    const auto listens = [&](const auto& one) { return one->isAux() && one->hearsBus(bus->index()); };
    if (std::ranges::any_of(effectiveChannels(), listens) || !concert->auxesForBus(*bus).isEmpty())
        return true;
    const auto aux = mixer->createChannelWithType(WsChannelType::Aux, error);
    if (!aux)
        return false;
    // Set before the aux is added, so that observeChannel() finds its bus and enters it in the
    // table at once.
    aux->setInputIndexIsBus(bus->index(), true);
    aux->setOutputIndexIsBus(0, false);
    aux->setShouldCreateSignalFlowAuxes(true);
    // With this setting the aux belongs to this node alone. Otherwise it goes into the concert,
    // where the nodes below find it through effectiveAuxesForBus().
    const bool isLocal = UserSettings::standard().boolForKey("createLocalAuxes");
    (isLocal ? *this : static_cast<WsAbstractNode&>(*concert)).addChannelInteractively(aux, false);
    return true;
}

QVariantList WsAbstractNode::multiOutputInstrumentValues() const { return listOf(m_multiOutputInstruments); }

QVariantList WsAbstractNode::effectiveMultiOutputInstrumentValues() const
{
    return listOf(m_effectiveMultiOutputInstruments);
}

void WsAbstractNode::updateMultiOutputInstruments()
{
    std::vector<std::shared_ptr<DfPlugIn>> instruments;
    for (const auto& channel : channels())
        if (auto instrument = channel->multiOutputInstrument())
            instruments.push_back(std::move(instrument));
    // Compares the plug-ins by identity and order, so observers hear only of real changes,
    // although this runs with every update of the placement.
    if (instruments == m_multiOutputInstruments)
        return;
    willChange("multiOutputInstruments");
    m_multiOutputInstruments = instruments;
    didChange("multiOutputInstruments");
    updateEffectiveMultiOutputInstruments();
}

void WsAbstractNode::updateEffectiveMultiOutputInstruments()
{
    // The node's own instruments come first, followed by those of its parent folder.
    auto instruments = m_multiOutputInstruments;
    if (const auto folder = parent())
        instruments.insert(
            instruments.end(), folder->m_multiOutputInstruments.begin(), folder->m_multiOutputInstruments.end());
    if (instruments == m_effectiveMultiOutputInstruments)
        return;
    willChange("effectiveMultiOutputInstruments");
    m_effectiveMultiOutputInstruments = instruments;
    didChange("effectiveMultiOutputInstruments");
}

// ---- Keyboard layers ----

void WsAbstractNode::insertLayer(const WsAbstractChannel& channel)
{
    const auto layer = channel.keyboardLayer();
    if (!layer)
        return;
    // The index of a layer is the number of earlier channels with a layer on the same keyboard. If
    // the channels before it are on keyboards 0, 1 and 0, a layer on keyboard 0 gets index 2.
    // Layers on other keyboards and channels without one don't count.
    const int keyboard = layer->keyboardIndex();
    const auto isBefore = [&](const auto& other) { return other.get() != &channel; };
    const auto place = std::ranges::find_if_not(channels(), isBefore);
    const auto index = std::count_if(channels().begin(), place, [keyboard](const auto& other) {
        return other->keyboardLayer() && other->keyboardLayer()->keyboardIndex() == keyboard;
    });
    m_engineNode->insertLayerAtIndexOnKeyboardNumber(layer, index, keyboard);
}

void WsAbstractNode::removeLayer(const WsAbstractChannel& channel)
{
    if (const auto layer = channel.keyboardLayer())
        m_engineNode->removeLayerOnKeyboardNumber(layer, layer->keyboardIndex());
}

void WsAbstractNode::keyboardLayerChanged(const WsKeyboardLayer& layer) const
{
    // The set updates a keyboard only once, even if several settings name it: a layer on 0 with
    // settings for 1, 2 and 1 updates 0, 1 and 2. The changed settings are included because they
    // can name further keyboards.
    QSet<int> keyboards {layer.keyboardIndex()};
    const auto settings = layer.multitimbralSettings() + layer.changedMultitimbralSettings();
    for (const auto& setting : settings)
        keyboards.insert(setting.keyboardIndex);
    for (const int keyboard : std::as_const(keyboards))
        m_engineNode->updateEffectiveKeyboardSetupForIndexNumber(keyboard);
}

WsKeyboardLayers WsAbstractNode::keyboardLayersForIndex(int keyboardIndex) const
{
    return m_engineNode->keyboardLayersForIndexNumber(keyboardIndex);
}

WsKeyboardLayers WsAbstractNode::effectiveKeyboardLayersForIndex(int keyboardIndex) const
{
    return m_engineNode->effectiveKeyboardLayersForIndex(keyboardIndex);
}

void WsAbstractNode::countLayerColors(ColorCounts& counts) const
{
    for (const auto& channel : channels())
        if (const auto layer = channel->keyboardLayer())
            ++counts[layer->color().rgb()];
}

// Counts the colors in this node and its enclosing folders, whose layers sound along with its own.
QColor WsAbstractNode::leastUsedLayerColor() const
{
    ColorCounts counts;
    countLayerColors(counts);
    for (auto folder = parent(); folder; folder = folder->parent())
        folder->WsAbstractNode::countLayerColors(counts);
    auto colors = WsColorSource::defaultLayerColors();
    colors.removeIf([](const QColor& color) { return !color.isValid(); });
    // A color that isn't in use counts as 0, as the lookup adds it with that value. Among equals
    // the first in the palette wins: counts of 2, 0 and 0 give the second color.
    const auto least = std::ranges::min_element(colors, {}, [&](const QColor& color) { return counts[color.rgb()]; });
    // Blue is the fallback for a palette without any valid color.
    return least == colors.end() ? QColor(Qt::blue) : *least;
}
