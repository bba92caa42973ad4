/*
 * Keeps the ordered channels of a node, with normal channels expected before global ones. Adding
 * and removing go through two methods that take indexes, check them, and announce the change
 * around it; a move does the same for the range it shifts. The list does not sort by itself:
 * callers get a fitting place from insertionIndexForChannel. Channels in operation are kept apart
 * and are found by their ID, but are neither counted nor saved.
 */
#include "corvina/Source/Mixer/Models/WsChannelList.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <set>

#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

namespace {

bool isGlobal(const std::shared_ptr<WsAbstractChannel>& channel) { return WsChannelTypeIsGlobal(channel->type()); }

WsChannelList::Indexes indexesFrom(qsizetype first, qsizetype count)
{
    WsChannelList::Indexes indexes(count);
    std::iota(indexes.begin(), indexes.end(), first);
    return indexes;
}

bool areAscendingBelow(const WsChannelList::Indexes& indexes, qsizetype count)
{
    // With less_equal, equal neighbors count as unsorted, so {1, 1} fails and {1, 2} passes. As
    // the indexes rise strictly, testing the first and the last covers those between.
    return std::ranges::is_sorted(indexes, std::less_equal())
        && (indexes.isEmpty() || (indexes.first() >= 0 && indexes.last() < count));
}

}  // namespace

WsChannels WsChannelList::channelsIn(const QVariant& archived)
{
    // Drops repeated references to the same object and keeps the first, in the archived order. Two
    // different objects with equal IDs both stay.
    std::set<const WsAbstractChannel*> known;
    WsChannels channels;
    for (const auto& channel : objectsIn<WsAbstractChannel>(archived))
        if (known.insert(channel.get()).second)
            channels.append(channel);
    return channels;
}

QVariantList WsChannelList::channelValues() const { return listOf(m_channels); }

qsizetype WsChannelList::countOfChannelsWithType(WsChannelType type) const
{
    return std::ranges::count_if(m_channels, [type](const auto& channel) { return channel->type() == type; });
}

qsizetype WsChannelList::countOfNormalChannels() const
{
    return std::ranges::count_if(m_channels, std::not_fn(isGlobal));
}

const std::shared_ptr<WsAbstractChannel>& WsChannelList::objectInChannelsAtIndex(qsizetype index) const
{
    // The method returns a reference, so the empty result needs an object that outlives the call.
    static const std::shared_ptr<WsAbstractChannel> none;
    return satisfied(index >= 0 && index < m_channels.size(), "index < count") ? m_channels[index] : none;
}

WsChannels WsChannelList::objectsInChannelsAtIndexes(const Indexes& indexes) const
{
    WsChannels channels;
    for (const auto index : indexes)
        if (const auto& channel = objectInChannelsAtIndex(index))
            channels.append(channel);
    return channels;
}

qsizetype WsChannelList::indexOfObjectInChannels(const std::shared_ptr<WsAbstractChannel>& channel) const
{
    return m_channels.indexOf(channel);
}

std::shared_ptr<WsAbstractChannel> WsChannelList::channelForChannelID(const WsChannelID& id) const
{
    // The list is searched first, so its channel wins if one in operation has the same ID.
    for (const auto* channels : { &m_channels, &m_channelsInOperation })
        for (const auto& channel : *channels)
            if (channel->channelID()->isEqual(id))
                return channel;
    return nullptr;
}

qsizetype WsChannelList::insertionIndexForChannel(const WsAbstractChannel& channel) const
{
    // The number of normal channels is also the position of the first global one, provided that
    // the order is kept. With three normal and two global channels, a new normal one goes to index
    // 3.
    const auto first = m_channels.begin() + countOfNormalChannels();
    if (!WsChannelTypeIsGlobal(channel.type()))
        return first - m_channels.begin();
    // Takes the place before the first global channel that sorts higher. Among equal ones, the new
    // channel comes last.
    const auto next = std::find_if(
        first, m_channels.end(), [&](const auto& other) { return other->compare(channel) > 0; });
    return next - m_channels.begin();
}

bool WsChannelList::checkInsertion(const WsChannels& channels, const Indexes& indexes) const
{
    // The indexes are those that the channels will have afterwards, so the limit is the later
    // size. In a list of three, two channels can be added at {3, 4}.
    return satisfied(channels.size() == indexes.size(), "channels.count == indexes.count")
        && satisfied(areAscendingBelow(indexes, m_channels.size() + channels.size()), "indexes.lastIndex < count");
}

void WsChannelList::insertObjectsInChannelsAtIndexes(const WsChannels& channels, const Indexes& indexes)
{
    if (!checkInsertion(channels, indexes))
        return;
    willChange("channels");
    // Inserting in ascending order puts each channel at its final place, since later insertions
    // lie behind it.
    for (qsizetype i = 0; i < channels.size(); ++i)
        m_channels.insert(indexes[i], channels[i]);
    didChange("channels", indexes);
}

void WsChannelList::removeObjectsFromChannelsAtIndexes(const Indexes& indexes)
{
    if (!satisfied(areAscendingBelow(indexes, m_channels.size()), "indexes.lastIndex < count"))
        return;
    willChange("channels");
    // Goes from back to front, because a removal shifts what follows. For {1, 3}, removing 1 first
    // would move the channel at 3 to 2.
    for (qsizetype i = indexes.size(); i-- > 0;)
        m_channels.removeAt(indexes[i]);
    didChange("channels", indexes);
}

void WsChannelList::addChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    insertObjectsInChannelsAtIndexes({ channel }, { m_channels.size() });
}

void WsChannelList::removeChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // A channel that is not in the list has index -1, which the check of the indexes rejects, so
    // nothing is removed.
    removeObjectsFromChannelsAtIndexes({ indexOfObjectInChannels(channel) });
}

void WsChannelList::removeAllChannels() { removeObjectsFromChannelsAtIndexes(indexesFrom(0, m_channels.size())); }

bool WsChannelList::canMoveChannelToIndex(const WsAbstractChannel& channel, qsizetype index) const
{
    const auto normal = countOfNormalChannels();
    // A channel can move just within its own group, which keeps normal channels before global
    // ones.
    return WsChannelTypeIsGlobal(channel.type()) ? index >= normal && index < m_channels.size()
                                                 : index >= 0 && index < normal;
}

void WsChannelList::moveChannelToIndex(const std::shared_ptr<WsAbstractChannel>& channel, qsizetype index)
{
    const auto from = indexOfObjectInChannels(channel);
    if (from < 0 || from == index || !canMoveChannelToIndex(*channel, index))
        return;
    willChange("channels");
    m_channels.move(from, index);
    // A move also shifts the channels in between, so the whole range is reported: from 1 to 4,
    // these are the indexes 1, 2, 3 and 4.
    didChange("channels", indexesFrom(std::min(from, index), std::abs(from - index) + 1));
}

void WsChannelList::removeChannelsInOperation(const WsChannels& channels)
{
    m_channelsInOperation.removeIf([&](const auto& channel) { return channels.contains(channel); });
}

void WsChannelList::encodeWithCoder(Coder& coder) const
{
    if (m_channels.size() > largest::channelsInNode)  // it could not be read again
        throw ArchiveError(QStringLiteral("A patch has more than %1 channels.").arg(largest::channelsInNode));
    coder.encodeBoolForKey(m_isExternal, "isExternal");
    if (m_isExternal)
        coder.encodeExternalCollectionForKey(channelValues(), "channels");
    else
        coder.encodeObjectForKey(channelValues(), "channels");
}

std::shared_ptr<Object> WsChannelList::initWithCoder(Coder& coder)
{
    // Archives may hold the channels under either key; the first is preferred if both exist. With
    // neither, there is no list to read and the result is null.
    const auto* key = coder.containsValueForKey("channels") ? "channels" : "Mixer_channels";
    if (!coder.containsValueForKey(key))
        return nullptr;
    // Must be read before the channels, as it decides how they are stored in the archive.
    m_isExternal = coder.decodeBoolForKey("isExternal");
    m_channels = channelsIn(m_isExternal ? coder.decodeExternalCollectionForKey(key) : coder.decodeObjectForKey(key));
    // The limit is the same as for writing, and it applies after repeated channels have been
    // dropped.
    if (m_channels.size() > largest::channelsInNode)
        throw ArchiveError(QStringLiteral("The archive holds more channels than any patch has."));
    return shared_from_this();
}
