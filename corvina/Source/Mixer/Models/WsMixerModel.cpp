/*
 * Keeps the channels of a concert, found by instance or by UUID, and ties them to the strips of
 * the audio engine. Decoding fills the list; concertDidChange then adopts channels found in the
 * nodes, links aliases to their originals and creates the channels that others connect to. Later
 * changes go through insertChannel and removeChannel, which keep the list and both maps in step,
 * refresh connected channels and post notifications. User edits wrap these in undo steps. Reports
 * from the engine are passed on to the channel concerned, and the tuner runs on a channel outside
 * the list.
 */
#include "corvina/Source/Mixer/Models/WsMixerModel.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsChannelList.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Listening/PnTuner.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"

namespace {

// The key of m_channelsByInstID and m_deletedChannels. It leaves out the alias index, so an alias
// yields the key of its original.
qint32 instanceOf(const WsChannelID& id) { return PnInstance(qint32(id.type()), id.index()); }

// Channels that play an external signal share one pool of strips.
bool shareLimit(WsChannelType a, WsChannelType b) { return a == b || (hasInputStream(a) && hasInputStream(b)); }

}  // namespace

PNDOCUMENT WsMixerModel::pelionDocument() const { return m_document ? m_document->pelionDocument() : nullptr; }

// ---- The concert ----

void WsMixerModel::setDocument(ConcertDocument* document)
{
    // The old concert must let go of the model before the document is replaced, because it is
    // reached through m_document.
    if (m_document && m_document->concert())
        m_document->concert()->setMixerModel(nullptr);
    m_document = document;
    // Dropped for a null document as well; otherwise each call would add another set of handlers.
    m_deviceObservations.clear();
    if (document) {
        auto& center = NotificationCenter::defaultCenter();
        m_deviceObservations.push_back(
            center.addObserver(audioDriverChangeNotification, [this] { audioDeviceDidChange(); }));
        m_deviceObservations.push_back(center.addObserver(audioDevicesMovedNotification,
            [this] { NotificationCenter::defaultCenter().post(outputsChangedNotification, this); }));
    }
    concertDidChange();
}

void WsMixerModel::concertDidChange()
{
    const auto concert = m_document ? m_document->concert() : nullptr;
    if (!concert)
        return;
    // Decoded channels have no document yet, and some may not be in any node.
    for (const auto& channel : std::as_const(m_channels))
        channel->setDocument(m_document);
    // Aliases wait until all channels are inserted, because their originals may come later in the
    // nodes.
    WsChannels aliases, unknown;
    for (const auto& node : concert->allNodes()) {
        for (const auto& channel : node->channels()) {
            channel->setDocument(m_document);
            if (channel->isAlias())
                aliases.append(channel);
            else if (!m_channels.contains(channel))
                unknown.append(channel);
        }
    }
    // Register all channels before inserting any: when a channel is inserted, it creates those that it is connected to,
    // unless they are registered.
    for (const auto& channel : std::as_const(unknown))
        if (auto& known = m_channelsByInstID[instanceOf(*channel->channelID())]; !known)
            known = channel;
    // insertChannel first removes the entry registered for the same instance, so a channel that
    // sits in two nodes, and is therefore listed twice here, still ends up in m_channels once.
    for (const auto& channel : std::as_const(unknown))
        insertChannel(channel);
    for (const auto& alias : std::as_const(aliases)) {
        if (const auto original = channelForUUID(alias->UUID()))
            static_cast<WsChannelAlias&>(*alias).setOriginalChannel(original);
        else
            logMessage("The channel of the alias \"%s\" is missing.", qUtf8Printable(alias->name()));
    }
    concert->setMixerModel(self(this));
    // Creating strips needs the engine's document; without one, the concert keeps just the
    // channels it came with.
    if (pelionDocument())
        makeConnectedChannels();
}

void WsMixerModel::makeConnectedChannels()
{
    getChannelWithTypeIndexCreateIfMissing(WsChannelType::Master, 0, true);
    getChannelWithTypeIndexCreateIfMissing(WsChannelType::Output, 0, true);
    // Loops over a copy, because new channels are appended to m_channels on the way. These need no
    // visit: insertChannel calls makeConnectedChannels for them.
    const auto channels = m_channels;
    for (const auto& channel : channels)
        channel->makeConnectedChannels();
}

// Plug-ins are loaded again, or for the first time.
void WsMixerModel::audioDeviceDidChange()
{
    for (const auto& channel : channelsWithType(WsChannelType::Instrument))
        channel->updateInstrument();
    NotificationCenter::defaultCenter().post(outputsChangedNotification, this);
}

// A channel was added or removed: updates the channels connected to it.
void WsMixerModel::updateConnectionsTo(WsAbstractChannel& channel)
{
    if (channel.isSoftware())
        return channel.updateFedAuxes();
    // After an insertion the list includes the channel itself, after a removal it does not. The
    // copy keeps the loop valid if an update creates channels.
    const auto others = m_channels;
    for (const auto& other : others) {
        // For an aux, instruments with several outputs only announce a new count of used outputs;
        // their signal flow is not updated here.
        if (channel.isAux() && other->multiOutputInstrument())
            other->announceDidChange("numUsedMultiOutputs");
        else if (!channel.hasSends())
            other->updateSignalFlowEverywhere();
    }
}

bool WsMixerModel::debugAuditSignalFlow() const
{
    bool isRight = true;
    // The &= does not short-circuit, so each node is audited even after one has failed. Without a
    // concert the result is true.
    for (const auto& node : m_document && m_document->concert() ? m_document->concert()->allNodes() : WsNodes())
        isRight &= node->auditSignalFlow();
    return isRight;
}

// ---- Finding channels ----

WsChannels WsMixerModel::channelsWithType(WsChannelType type) const
{
    WsChannels channels;
    std::ranges::copy_if(
        m_channels, std::back_inserter(channels), [type](const auto& channel) { return channel->type() == type; });
    return channels;
}

WsChannels WsMixerModel::inputChannels() const
{
    return channelsWithType(WsChannelType::Input) + channelsWithType(WsChannelType::OtherInput);
}

std::shared_ptr<WsAbstractChannel> WsMixerModel::masterChannel() const
{
    return channelForInstID(PnInstance(kPnMasterStrip, 0));
}

std::shared_ptr<WsAbstractChannel> WsMixerModel::channelForChannelID(const WsChannelID& id) const
{
    const auto channel = channelForInstID(instanceOf(id));
    // Alias index 0 means the original. For other indices the whole ID must match one of its
    // aliases, or the result is null; the original is not a substitute.
    if (!channel || id.aliasIndex() == 0)
        return channel;
    const auto aliases = channel->aliases();
    const auto alias = std::ranges::find_if(aliases, [&](const auto& one) { return one->channelID()->isEqual(id); });
    return alias == aliases.end() ? nullptr : *alias;
}

// ---- Creating and deleting channels ----

std::shared_ptr<WsAbstractChannel> WsMixerModel::createChannelWithType(WsChannelType type, QString* error)
{
    // The group makes the attempt a single undo step, whatever is registered in between.
    if (m_document)
        m_document->undoManager()->beginUndoGrouping();
    std::shared_ptr<WsConcreteChannel> channel;
    if (const auto id = newChannelID(type, error))
        channel = make<WsConcreteChannel>(id);
    if (channel && !addChannel(channel))
        channel = nullptr;
    // On failure the caller calls undo(), which must not affect the user's earlier edits. So register an empty step.
    if (!channel)
        registerUndo([] {}, {});
    if (m_document)
        m_document->undoManager()->endUndoGrouping();
    return channel;
}

int WsMixerModel::countOfAvailableChannelsOfType(WsChannelType type) const
{
    if (!pelionDocument())
        return 0;
    const auto existing = std::ranges::count_if(
        m_channels, [type](const auto& channel) { return shareLimit(channel->type(), type); });
    // Clamped because a concert may hold more channels than the limit: 60 channels in a pool of 64
    // leave 4, and 70 leave 0, not -6.
    return std::max(PnStripLimit(qint32(type)) - int(existing), 0);
}

// Picks the lowest free index in up to three searches, each less strict: first sparing deleted and
// awaited numbers, then awaited ones only, then neither. Returns null, with the error set if
// requested, when the pool is full or the engine has no document.
std::shared_ptr<WsChannelID> WsMixerModel::newChannelID(WsChannelType type, QString* error)
{
    // An aux that waits for a missing instrument must not get the audio of a new one.
    QSet<qint32> awaited;
    for (const auto& aux : type == WsChannelType::Instrument ? auxChannels() : WsChannels())
        awaited.insert(aux->sourceInstID().value_or(-1));
    // A deleted channel reserves its number only while something, such as an undo step, still
    // holds it; then its weak pointer has not expired. With 0 and 2 in use and 1 deleted but held,
    // the strict search gives 3 and the other gives 1.
    const auto findFreeIndex = [&](bool sparesDeleted) {
        qint32 index = 0;
        while (m_channelsByInstID.contains(PnInstance(qint32(type), index))
            || awaited.contains(PnInstance(qint32(type), index))
            || (sparesDeleted && !m_deletedChannels.value(PnInstance(qint32(type), index)).expired()))
            ++index;
        return index;
    };
    if (countOfAvailableChannelsOfType(type) == 0) {
        if (error)
            *error = tr("Maximum number of channels reached.");
        return nullptr;
    }
    auto index = findFreeIndex(true);
    // Then new channels get the numbers of deleted ones. Undo removes the new channel before it restores the other.
    if (index >= PnStripLimit(qint32(type)))
        index = findFreeIndex(false);
    // Last resort: awaited numbers are given away too. This finds an index below the limit,
    // because the count above has shown that fewer channels than that exist.
    if (index >= PnStripLimit(qint32(type))) {
        awaited.clear();
        index = findFreeIndex(false);
    }
    return std::make_shared<WsChannelID>(type, index);
}

// The strip comes first, so a failure leaves neither an undo step nor a list entry. Also serves as
// the undo of a deletion, and then gets the same channel object back.
bool WsMixerModel::addChannel(const std::shared_ptr<WsConcreteChannel>& channel)
{
    channel->setDocument(m_document);
    if (!channel->createStrip())
        return false;
    registerUndo([model = self(this), channel] { model->deleteChannel(channel); }, tr("Add Channel"));
    insertChannel(channel);
    return true;
}

// Returns the channel at a fixed index, and may create it as a side effect of loading or routing,
// thus without undo. Creation needs a document, and for global types a concert. If createIfMissing
// is false, a missing channel gives null without an error.
std::shared_ptr<WsAbstractChannel> WsMixerModel::getChannelWithTypeIndexCreateIfMissing(
    WsChannelType type, qint32 index, bool createIfMissing, QString* error)
{
    if (index < 0 || index >= PnStripLimit(qint32(type))) {
        if (error)
            *error = tr("Maximum number of channels reached.");
        return nullptr;
    }
    if (const auto channel = channelForInstID(PnInstance(qint32(type), index)); channel || !createIfMissing)
        return channel;
    const auto channel = make<WsConcreteChannel>(std::make_shared<WsChannelID>(type, index));
    channel->setDocument(m_document);
    if (!channel->createStrip()) {
        if (error)
            *error = tr("Maximum number of channels reached.");
        return nullptr;
    }
    // Stays in force until the function returns, so it also covers connected channels that
    // insertChannel creates in turn.
    const UndoRegistrationDisabled disabled(m_document->undoManager());
    insertChannel(channel);
    if (WsChannelTypeIsGlobal(type))
        m_document->concert()->addChannelInteractively(channel, false);
    return channel;
}

void WsMixerModel::concertWasSaved()
{
    for (const auto& channel : std::as_const(m_channels))
        ChannelStripSetting::of(*channel).keepSound(*channel);
}

void WsMixerModel::endComparing()
{
    // The copy keeps the loop valid if a channel's reaction changes the list.
    for (const auto& channel : WsChannels(m_channels))
        channel->setCompareActive(false);
}

void WsMixerModel::deleteChannels(const WsChannels& channels)
{
    for (const auto& channel : channels) {
        const auto concrete = std::dynamic_pointer_cast<WsConcreteChannel>(channel);
        // A channel passed twice is skipped the second time, since removeChannel has already taken
        // it out of the list.
        if (!concrete || !m_channels.contains(channel))  // aliases are in nodes only
            continue;
        // Aliases go while their original still exists. Undo runs backwards, so the original is
        // back before steps registered here are undone.
        for (const auto& alias : channel->aliases())
            alias->parent()->removeChannelInteractively(alias, false);
        // The step holds the channel, which keeps the object alive and its number reserved in
        // m_deletedChannels.
        registerUndo([model = self(this), concrete] { model->addChannel(concrete); }, tr("Delete Channel"));
        concrete->deleteStrip();
        removeChannel(channel);
    }
}

UndoScope WsMixerModel::undoScope() const { return { m_document.data() }; }

void WsMixerModel::renewUUIDs()
{
    // The keys change with the UUIDs, so this map is rebuilt. The map by instance stays valid.
    m_channelsByUUID.clear();
    for (const auto& channel : std::as_const(m_channels)) {
        channel->renewUUID();
        m_channelsByUUID[channel->UUID()] = channel;
    }
}

void WsMixerModel::insertChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    willChange("channels");
    // Keeps one list entry for each instance. If none is registered, value() gives null and
    // nothing is removed.
    m_channels.removeOne(m_channelsByInstID.value(instanceOf(*channel->channelID())));
    m_channels.append(channel);
    m_channelsByInstID[instanceOf(*channel->channelID())] = channel;
    m_channelsByUUID[channel->UUID()] = channel;
    // Frees the reserved number. True if a channel with this number was deleted before, even if
    // this is a different one.
    const bool isBack = m_deletedChannels.remove(instanceOf(*channel->channelID()));
    didChange("channels");
    // Must follow the registration above: channels created here may connect back to this one and
    // have to find it, or they would create it again.
    channel->makeConnectedChannels();
    // A bus that returns may already have routes to it, so the channels that use it need an
    // update.
    if (isBack || !channel->isBus()) // a bus is created for the first route to it
        updateConnectionsTo(*channel);
    announce(channelAddedNotification, channel);
}

void WsMixerModel::removeChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    willChange("channels");
    m_channels.removeOne(channel);
    m_channelsByInstID.remove(instanceOf(*channel->channelID()));
    m_channelsByUUID.remove(channel->UUID());
    // Stored as a weak pointer, so the entry alone does not keep the channel alive.
    m_deletedChannels[instanceOf(*channel->channelID())] = channel;
    didChange("channels");
    // Comes after the removal, so that the others no longer find the channel when they update.
    updateConnectionsTo(*channel);
    announce(channelRemovedNotification, channel);
}

void WsMixerModel::announce(NotificationName<ChannelChange> name, const std::shared_ptr<WsAbstractChannel>& channel)
{
    auto& center = NotificationCenter::defaultCenter();
    center.post(name, this, {channel});
    // Outputs and buses are destinations for other channels, so their coming and going also
    // changes the choice of outputs.
    if (channel->isOutput() || channel->isBus())
        center.post(outputsChangedNotification, this);
}

void WsMixerModel::stripsDidChange(std::span<const PnStripChange> changes)
{
    for (const auto& [instance, slot, index] : changes) {
        const auto channel = channelForInstID(instance);
        if (!channel)
            continue;
        // A slot from 0 up names a plug-in, and the index is not passed on. A negative slot means
        // the strip itself, where the index tells a changed delay from a changed parameter.
        if (slot >= 0)
            channel->plugInParameterDidChange(slot);
        else if (index == kPnDelayChanged)
            channel->post(WsAbstractChannel::latencyChangedNotification);
        else
            channel->parameterDidChange(index);
    }
}

void WsMixerModel::plugInsDidReload()
{
    for (const auto& channel : WsChannels(m_channels))
        channel->plugInsDidReload();
    // Posted last, so that observers find all channels updated.
    NotificationCenter::defaultCenter().post(plugInsReloadedNotification, this);
}

// ---- The tuner ----

bool WsMixerModel::isTunerEnabled() const { return m_isTunerEnabled; }

void WsMixerModel::setTunerEnabledNumChannelsInputIndexInputIsBus(
    bool isOn, int numChannels, qint32 inputIndex, bool inputIsBus)
{
    // A request without a valid input or an engine document switches the tuner off.
    isOn = isOn && inputIndex >= 0 && pelionDocument();
    // Created when first needed and then kept. It never passes through insertChannel, so it is not
    // among the concert's channels.
    if (isOn && !m_tunerChannel) {
        m_tunerChannel = make<WsConcreteChannel>(std::make_shared<WsChannelID>(WsChannelType::Tuner, 0));
        m_tunerChannel->setDocument(m_document);
    }
    const auto kind = inputIsBus ? PnStripInput::Bus : PnStripInput::DeviceInputs;
    // Called even if the tuner is already on, because the input may have changed.
    PnTunerSet(pelionDocument(), isOn, numChannels, isOn ? PnStripInput {kind, inputIndex} : PnStripInput());
    // The exchange stores the new state and returns the old one in one step. A change of input
    // alone posts nothing.
    if (m_isTunerEnabled.exchange(isOn) != isOn)
        NotificationCenter::defaultCenter().post(ConcertDocument::tunerChangedNotification, m_document.data(), {isOn});
}

// Nothing means that the tuner is off; a reading with its default values means that it is on but
// hears no pitch.
std::optional<WsMixerModel::TunerReading> WsMixerModel::getTunerNoteCentsOctave() const
{
    if (!m_isTunerEnabled)
        return std::nullopt;
    TunerReading reading;
    const double frequency = PnTunerRead(pelionDocument());
    if (frequency <= 0)
        return reading;
    const auto& settings = UserSettings::standard();
    constexpr int notesInOctave = 12;
    constexpr int noteOfA = 69;
    // The key is fractional, with 69 for 440 Hz, and the global tuning counts in cents. 445 Hz
    // gives about 69.196; with a tuning of 20 it gives 68.996, which reads as 0.4 cents flat.
    const double key =
        noteOfA + notesInOctave * std::log2(frequency / 440) - settings.intForKey("globalTuning") / 100.0;
    const int nearest = int(std::lround(key));
    // Notes count from 1 for C, so key 69 gives 69 % 12 + 1 = 10, an A.
    reading.note = nearest % notesInOctave + 1;
    reading.cents = float(100 * (key - nearest));
    // Key 60 gives 60 / 12 = 5, so middle C is in octave 4 if the setting is on and in octave 3
    // otherwise.
    reading.octave = nearest / notesInOctave - (settings.boolForKey("MiddleC") ? 1 : 2);
    return reading;
}

// ---- Names ----

int WsMixerModel::numBusses() const { return PnStripLimit(kPnBusStrip); }

QString WsMixerModel::nameForBusWithIndex(int index) const
{
    return index < 0 ? tr("No Output") : tr("Bus %1").arg(index + 1);
}

int WsMixerModel::numOutputs() const { return PnAudioGetNumOutputPairs(); }

QString WsMixerModel::nameForOutputWithIndexAbbreviate(int index, bool abbreviate) const
{
    // The index counts stereo pairs from 0, device channels count from 1: index 1 starts at
    // channel 3 and covers 3 and 4.
    return index < 0 ? tr("No Output") : labelForDeviceChannels(WsChannelType::Output, 2 * index + 1, 2, abbreviate);
}

QString WsMixerModel::nameForAudioInputWithIndexNumChannelsAbbreviate(int index, int numChannels, bool abbreviate) const
{
    // The index counts groups of numChannels: index 2 starts at channel 3 in mono, but at channel
    // 5 in stereo.
    return index < 0 ? tr("No Input")
                     : labelForDeviceChannels(WsChannelType::Input, index * numChannels + 1, numChannels, abbreviate);
}

QString WsMixerModel::description() const
{
    QStringList channels;
    for (const auto& channel : m_channels)
        channels.append(QStringLiteral("%1 \"%2\"").arg(channel->channelID()->description(), channel->name()));
    return channels.join('\n');
}

// ---- Archives ----

void WsMixerModel::encodeWithCoder(Coder& coder) const
{
    // Only the channels are stored; both maps are rebuilt from them on decoding.
    coder.encodeExternalCollectionForKey(channelValues(), "channels");
}

std::shared_ptr<Object> WsMixerModel::initWithCoder(Coder& coder)
{
    // Fills the list and the maps directly instead of through insertChannel, so nothing is posted
    // and no connected channels are created. concertDidChange does the rest once there is a
    // document.
    m_channels = WsChannelList::channelsIn(coder.decodeExternalCollectionForKey("channels"));
    for (const auto& channel : std::as_const(m_channels)) {
        m_channelsByInstID[instanceOf(*channel->channelID())] = channel;
        m_channelsByUUID[channel->UUID()] = channel;
    }
    return shared_from_this();
}
