// All channels of a concert: those of its nodes, without aliases, and the buses and inputs that are in no node. Main
// thread only.
#pragma once

#include <QHash>
#include <span>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/model/undo/UndoableObject.h"

class WsConcreteChannel;
struct PnStripChange;

class WsMixerModel : public UndoableObject {
    Q_GADGET
    Q_PROPERTY(QVariantList channels READ channelValues)
    Q_DECLARE_TR_FUNCTIONS(WsMixerModel)

public:
    // Posted when channels were created or deleted, which is also announced under the key "channels".
    struct ChannelChange {
        std::shared_ptr<WsAbstractChannel> channel;
    };
    static constexpr NotificationName<ChannelChange> channelAddedNotification {
        "Mixer Model Channel Added Notification"};
    static constexpr NotificationName<ChannelChange> channelRemovedNotification {
        "Mixer Model Channel Removed Notification"};
    // Posted after those two for an output or a bus, and when the audio device has changed.
    static constexpr NotificationName<> outputsChangedNotification {"Outputs Changed Notification"};
    static constexpr NotificationName<> plugInsReloadedNotification {"Mixer Model Plug-ins Reloaded Notification"};

    const QMetaObject& keys() const override { return staticMetaObject; }

    // The document calls this when it takes over the model, and with null before it releases the model.
    void setDocument(ConcertDocument* document);
    // Call when the document has another concert, whose nodes use this mixer from now on, or when it has opened the
    // project of its concert. A concert with a project has a master and outputs.
    void concertDidChange();

    // ---- Channels --------------------------------------------------------------------------------------------------

    const WsChannels& channels() const { return m_channels; }
    WsChannels auxChannels() const { return channelsWithType(WsChannelType::Aux); }
    WsChannels inputChannels() const;
    // Null if there is none. All of these take constant time.
    std::shared_ptr<WsAbstractChannel> masterChannel() const;
    std::shared_ptr<WsAbstractChannel> channelForChannelID(const WsChannelID& id) const;
    std::shared_ptr<WsAbstractChannel> channelForInstID(qint32 id) const { return m_channelsByInstID.value(id); }
    std::shared_ptr<WsAbstractChannel> channelForUUID(const QString& id) const { return m_channelsByUUID.value(id); }
    // Call when the concert was made from another one. Otherwise a patch that goes from one to the other would take
    // this concert's channel for the one that it shares there.
    void renewUUIDs();

    // Creates a channel that is in no node yet. Returns null if there can be no more; `error` then has a reason for the
    // user.
    //
    // To discard the new channel, or what a failed call has left, call undo() once. It never affects earlier edits.
    // Right after this call, undoNestedGroup() undoes only this call.
    virtual std::shared_ptr<WsAbstractChannel> createChannelWithType(WsChannelType type, QString* error = nullptr);
    // How many more channels of this type can be created.
    int countOfAvailableChannelsOfType(WsChannelType type) const;
    // For buses, inputs and outputs, which are created when something is connected to them. Cannot be undone.
    std::shared_ptr<WsAbstractChannel> getChannelWithTypeIndexCreateIfMissing(
        WsChannelType type, qint32 index, bool createIfMissing, QString* error = nullptr);
    // Undo restores the channels completely. Their aliases are removed from their nodes.
    virtual void deleteChannels(const WsChannels& channels);
    void deleteChannel(const std::shared_ptr<WsAbstractChannel>& channel) { deleteChannels({channel}); }

    // For callers that create a channel themselves: an unused identity or null, and adding the channel, which gives it
    // a strip.
    std::shared_ptr<WsChannelID> newChannelID(WsChannelType type, QString* error = nullptr);
    bool addChannel(const std::shared_ptr<WsConcreteChannel>& channel);

    // Makes the current sound of all channels the one to compare with: see WsAbstractChannel::setCompareActive().
    void concertWasSaved();
    // Returns all channels to their edited sound.
    void endComparing();

    // Call when events have changed values of strips.
    void stripsDidChange(std::span<const PnStripChange> changes);
    // Call when the engine has created its plug-ins again: reconnects their mappings, and posts
    // plugInsReloadedNotification.
    void plugInsDidReload();

    // ---- The tuner -------------------------------------------------------------------------------------------------

    // Receives an input of the device, or a bus, without being audible. Also works if a channel has muted that input.
    // Cannot be undone.
    bool isTunerEnabled() const;
    void setTunerEnabledNumChannelsInputIndexInputIsBus(bool isOn, int numChannels, qint32 inputIndex, bool inputIsBus);
    struct TunerReading {
        int note = 0;     // 0 for none, 1 for C to 12 for B
        float cents = 0;  // relative to the note, whose pitch depends on the preference "globalTuning"
        int octave = 0;   // counted according to the preference "MiddleC"
    };
    // Empty while the tuner is off. Any thread.
    std::optional<TunerReading> getTunerNoteCentsOctave() const;
    // The channel that the tuner uses; null until it was first switched on. It is in no node and not in channels().
    std::shared_ptr<WsAbstractChannel> debugTunerChannel() const { return m_tunerChannel; }

    // ---- Names -----------------------------------------------------------------------------------------------------
    //
    // Index -1 returns the name for "none".

    int numBusses() const;
    QString nameForBusWithIndex(int index) const;
    // In stereo pairs.
    int numOutputs() const;
    QString nameForOutputWithIndexAbbreviate(int index, bool abbreviate) const;
    QString nameForAudioInputWithIndexNumChannelsAbbreviate(int index, int numChannels, bool abbreviate) const;

    // ReWire is not supported on this system: there are no sources, and names are empty for all indexes.
    virtual int getNumReWireSourcesForNumChannels(int /*numChannels*/) const { return 0; }
    struct ReWireNames {
        QString deviceName;
        QString sourceName;
    };
    virtual std::optional<ReWireNames> getReWireDeviceNameSourceNameAtSourceIndexNumChannelsAbbreviated(
        int /*index*/, int /*numChannels*/, bool /*abbreviated*/) const
    {
        return std::nullopt;
    }

    // Compares the use counts of each node with a newly computed signal flow, and logs differences. True if there are
    // none.
    bool debugAuditSignalFlow() const;
    QString description() const override;

    // Channels of nodes are archived as references, so nodes must be read first. The document connects the concert and
    // the mixer model when it has both.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    QVariantList channelValues() const { return listOf(m_channels); }
    WsChannels channelsWithType(WsChannelType type) const;
    PNDOCUMENT pelionDocument() const;
    void insertChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void removeChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void announce(NotificationName<ChannelChange> name, const std::shared_ptr<WsAbstractChannel>& channel);
    UndoScope undoScope() const override;
    void makeConnectedChannels();
    void updateConnectionsTo(WsAbstractChannel& channel);
    void audioDeviceDidChange();

    QPointer<ConcertDocument> m_document;
    std::shared_ptr<WsAbstractChannel> m_tunerChannel;
    std::atomic<bool> m_isTunerEnabled = false;
    std::vector<Observation> m_deviceObservations;
    WsChannels m_channels;
    QHash<qint32, std::shared_ptr<WsAbstractChannel>> m_channelsByInstID;
    QHash<QString, std::shared_ptr<WsAbstractChannel>> m_channelsByUUID;
    // Undo can restore deleted channels, so their numbers stay reserved as long as undo refers to them.
    QHash<qint32, std::weak_ptr<WsAbstractChannel>> m_deletedChannels;
};
