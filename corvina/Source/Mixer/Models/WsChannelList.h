// The channels of a node in the order of the mixer, with outputs and the master last. Every change is announced under
// the key "channels", with the indexes. Main thread only.
//
// Several indexes are passed in ascending order, as they are when the list contains all of these channels.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsChannelList : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(QVariantList channels READ channelValues)

public:
    using Indexes = QList<qsizetype>;

    // The channels in an archived list, each once: damaged archives can name one a million times.
    static WsChannels channelsIn(const QVariant& archived);

    const QMetaObject& keys() const override { return staticMetaObject; }

    const WsChannels& channels() const { return m_channels; }
    qsizetype countOfChannels() const { return m_channels.size(); }
    // All except outputs and the master.
    qsizetype countOfNormalChannels() const;
    const std::shared_ptr<WsAbstractChannel>& objectInChannelsAtIndex(qsizetype index) const;
    WsChannels objectsInChannelsAtIndexes(const Indexes& indexes) const;
    // The index of exactly this object, or -1.
    qsizetype indexOfObjectInChannels(const std::shared_ptr<WsAbstractChannel>& channel) const;
    // Null if there is none. Also finds channels that are just being inserted.
    std::shared_ptr<WsAbstractChannel> channelForChannelID(const WsChannelID& id) const;

    // Where to insert a new channel: after the other normal ones, or for an output by its number.
    qsizetype insertionIndexForChannel(const WsAbstractChannel& channel) const;
    void insertObjectsInChannelsAtIndexes(const WsChannels& channels, const Indexes& indexes);
    void removeObjectsFromChannelsAtIndexes(const Indexes& indexes);
    // Checks the preconditions of an insertion, for callers that have work to do before it.
    bool checkInsertion(const WsChannels& channels, const Indexes& indexes) const;
    // Appends it.
    void addChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void removeChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    // Normal channels must stay before outputs and the master.
    bool canMoveChannelToIndex(const WsAbstractChannel& channel, qsizetype index) const;
    // Has no effect if canMoveChannelToIndex() is false.
    void moveChannelToIndex(const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index);

    // Called by the node before and after it inserts channels.
    void addChannelsInOperation(const WsChannels& channels) { m_channelsInOperation += channels; }
    void removeChannelsInOperation(const WsChannels& channels);

    // An external list is archived as references to channels that are stored elsewhere.
    bool isExternal() const { return m_isExternal; }
    // These use keys in the archive of the node itself. Reading returns null if there is no list.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    qsizetype countOfChannelsWithType(WsChannelType type) const;
    void removeAllChannels();
    void setIsExternal(bool isExternal) { m_isExternal = isExternal; }

private:
    QVariantList channelValues() const;

    WsChannels m_channels;
    WsChannels m_channelsInOperation;
    bool m_isExternal = false;
};
