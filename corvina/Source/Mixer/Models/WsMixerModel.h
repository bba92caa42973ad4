// All channels of a concert: those of its nodes, without aliases, and the buses and inputs that no node holds. Main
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
    // New and deleted channels are announced by these, and under the key "channels".
    struct ChannelChange {
        std::shared_ptr<WsAbstractChannel> channel;
    };
    static constexpr NotificationName<ChannelChange> channelAddedNotification {
        "Mixer Model Channel Added Notification"};
    static constexpr NotificationName<ChannelChange> channelRemovedNotification {
        "Mixer Model Channel Removed Notification"};
    // Follows them for an output or a bus, and is posted when the audio device has changed.
    static constexpr NotificationName<> outputsChangedNotification {"Outputs Changed Notification"};
    static constexpr NotificationName<> plugInsReloadedNotification {"Mixer Model Plug-ins Reloaded Notification"};

    const QMetaObject& keys() const override { return staticMetaObject; }

    // The document calls this when the model becomes its own, and with null before it is another's or none's.
    void setDocument(ConcertDocument* document);
    // The document has another concert, whose nodes belong to the mixer from here on, or has opened the project of the
    // one that it has. A concert with a project has a master and outputs.
    void concertDidChange();

    // ---- Channels --------------------------------------------------------------------------------------------------

    const WsChannels& channels() const { return m_channels; }
    WsChannels auxChannels() const { return channelsWithType(WsChannelType::Aux); }
    WsChannels inputChannels() const;
    // Null when there is none; all of these need the same time, however many channels there are.
    std::shared_ptr<WsAbstractChannel> masterChannel() const;
    std::shared_ptr<WsAbstractChannel> channelForChannelID(const WsChannelID& id) const;
    std::shared_ptr<WsAbstractChannel> channelForInstID(qint32 id) const { return m_channelsByInstID.value(id); }
    std::shared_ptr<WsAbstractChannel> channelForUUID(const QString& id) const { return m_channelsByUUID.value(id); }

    // A new channel that is in no node yet. Null when there can be no more; `error` then says why to the user.
    //
    // Whoever does not keep it, or got none, may take back the action with one undo(). That never reaches what the user
    // did before; undoNestedGroup(), right after this call, takes back no more than this.
    virtual std::shared_ptr<WsAbstractChannel> createChannelWithType(WsChannelType type, QString* error = nullptr);
    // How many more of the type there can be.
    int countOfAvailableChannelsOfType(WsChannelType type) const;
    // For buses, inputs and outputs, which exist as soon as something is connected to them. Without undo.
    std::shared_ptr<WsAbstractChannel> getChannelWithTypeIndexCreateIfMissing(
        WsChannelType type, qint32 index, bool createIfMissing, QString* error = nullptr);
    // Undo brings them back as they were. Their aliases leave their nodes.
    virtual void deleteChannels(const WsChannels& channels);
    void deleteChannel(const std::shared_ptr<WsAbstractChannel>& channel) { deleteChannels({channel}); }

    // For whoever makes a channel himself: an identity that is free, or null, and the channel, which gets its strip.
    std::shared_ptr<WsChannelID> newChannelID(WsChannelType type, QString* error = nullptr);
    bool addChannel(const std::shared_ptr<WsConcreteChannel>& channel);

    // What every channel can be compared with from now on: see WsAbstractChannel::setCompareActive().
    void concertWasSaved();
    // Brings the edited sound of all channels back.
    void endComparing();

    // Values of strips that events have changed.
    void stripsDidChange(std::span<const PnStripChange> changes);
    // The engine has made its plug-ins anew: their mappings sleep and wake, and plugInsReloadedNotification is posted.
    void plugInsDidReload();

    // ---- The tuner -------------------------------------------------------------------------------------------------

    // Listens to an input of the device, or to a bus, without being heard itself. Any channel's own bypass of its input
    // makes no difference to it. Without undo.
    bool isTunerEnabled() const;
    void setTunerEnabledNumChannelsInputIndexInputIsBus(bool isOn, int numChannels, qint32 inputIndex, bool inputIsBus);
    struct TunerReading {
        int note = 0;     // 0 for none, 1 for C to 12 for B
        float cents = 0;  // from the note, as the preference "globalTuning" places it
        int octave = 0;   // as the preference "MiddleC" counts them
    };
    // None while the tuner is off. Any thread.
    std::optional<TunerReading> getTunerNoteCentsOctave() const;
    // The channel that listens; null until the tuner has been on. No node holds it, and channels() does not list it.
    std::shared_ptr<WsAbstractChannel> debugTunerChannel() const { return m_tunerChannel; }

    // ---- Names -----------------------------------------------------------------------------------------------------
    //
    // Index -1 stands for the choice to have none.

    int numBusses() const;
    QString nameForBusWithIndex(int index) const;
    // In stereo pairs.
    int numOutputs() const;
    QString nameForOutputWithIndexAbbreviate(int index, bool abbreviate) const;
    QString nameForAudioInputWithIndexNumChannelsAbbreviate(int index, int numChannels, bool abbreviate) const;

    // ReWire does not exist on this system: there are no sources, and no index has names.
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

    // Compares what each node has counted of its signal flow with a fresh walk, and logs what differs. True when
    // nothing does.
    bool debugAuditSignalFlow() const;
    QString description() const override;

    // Channels of nodes are written as references, so nodes are read first. The concert and the mixer model find each
    // other when the document has both.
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
    Observation m_deviceObservation;
    WsChannels m_channels;
    QHash<qint32, std::shared_ptr<WsAbstractChannel>> m_channelsByInstID;
    QHash<QString, std::shared_ptr<WsAbstractChannel>> m_channelsByUUID;
    // Undo can bring deleted channels back, so their numbers are not free until it has forgotten them.
    QHash<qint32, std::weak_ptr<WsAbstractChannel>> m_deletedChannels;
};
