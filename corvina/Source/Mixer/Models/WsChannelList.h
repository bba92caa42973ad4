// The channels of a node, in the order in which the mixer shows them: outputs and the master behind all others. Every
// change is announced under the key "channels", with the indexes. Main thread only.
//
// Indexes that go with several channels are given in ascending order, each as it is when all channels are in the list.
#pragma once

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsChannelList : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(QVariantList channels READ channelValues)

public:
    using Indexes = QList<qsizetype>;

    const QMetaObject& keys() const override { return staticMetaObject; }

    const WsChannels& channels() const { return m_channels; }
    qsizetype countOfChannels() const { return m_channels.size(); }
    qsizetype countOfChannelsWithType(WsChannelType type) const;
    // All but outputs and the master.
    qsizetype countOfNormalChannels() const;
    const std::shared_ptr<WsAbstractChannel>& objectInChannelsAtIndex(qsizetype index) const;
    WsChannels objectsInChannelsAtIndexes(const Indexes& indexes) const;
    // The index of this very channel, or -1.
    qsizetype indexOfObjectInChannels(const std::shared_ptr<WsAbstractChannel>& channel) const;
    // Null when there is none. Channels that are just being inserted are found, too.
    std::shared_ptr<WsAbstractChannel> channelForChannelID(const WsChannelID& id) const;

    // Where a new channel belongs: a normal one behind the other normal ones, an output by its number.
    qsizetype insertionIndexForChannel(const WsAbstractChannel& channel) const;
    void insertObjectsInChannelsAtIndexes(const WsChannels& channels, const Indexes& indexes);
    void removeObjectsFromChannelsAtIndexes(const Indexes& indexes);
    // The preconditions of an insertion, for callers that have things to do before it.
    bool checkInsertion(const WsChannels& channels, const Indexes& indexes) const;
    // Appends it.
    void addChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void removeChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void removeAllChannels();
    // A normal channel stays among the normal ones.
    bool canMoveChannelToIndex(const WsAbstractChannel& channel, qsizetype index) const;
    // Does nothing when the channel cannot be moved there.
    void moveChannelToIndex(const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index);

    // A node calls these before and after it inserts channels.
    void addChannelsInOperation(const WsChannels& channels) { m_channelsInOperation += channels; }
    void removeChannelsInOperation(const WsChannels& channels);

    // An external list is archived as references to channels that live elsewhere.
    bool isExternal() const { return m_isExternal; }
    void setIsExternal(bool isExternal) { m_isExternal = isExternal; }
    // A node writes and reads its list among its own keys. Reading gives null when there is no list.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    QVariantList channelValues() const;

    WsChannels m_channels;
    WsChannels m_channelsInOperation;
    bool m_isExternal = false;
};
