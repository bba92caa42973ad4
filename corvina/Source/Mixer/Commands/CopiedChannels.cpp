/*
 * Puts channels on the clipboard in three formats: the archived channels, their IDs, and a
 * property list that names the source process and document. in() reads only the last two and keeps
 * the archive as bytes, so canPaste() can decide without creating channels; read() then decodes
 * them. Once channels are in a node, ensureIsHeard() reroutes those whose bus nobody there hears,
 * following the groups that formerGroups() collects.
 */
#include "corvina/Source/Mixer/Commands/CopiedChannels.h"

#include <QRandomGenerator>
#include <QSet>
#include <algorithm>

#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/WsArchiverDelegate.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/base/Log.h"
#include "platform/model/archives/PropertyList.h"

namespace {

constexpr QLatin1StringView channelsType {"Mixer Channels Pboard Type"};
constexpr QLatin1StringView channelIDsType {"channelIDsPboardType"};
constexpr QLatin1StringView sourceType {"canCreateAliasesPboardType"};
constexpr const char* channelsKey = "channels";

WsNodes nodesOf(const WsChannels& channels)
{
    WsNodes nodes;
    for (const auto& channel : channels)
        if (const auto node = channel->parent())
            nodes.append(node);
    return nodes;
}

// Reduces an ID to alias index 0, so that a channel and all its aliases compare as equal.
std::shared_ptr<WsChannelID> originalOf(const WsChannelID& id) { return id.copyWithAliasIndex(0); }

// The first of the channels that the bus feeds, or null.
std::shared_ptr<WsAbstractChannel> groupOn(const WsChannelRoute& bus, const WsChannels& channels)
{
    const auto group = std::ranges::find_if(channels, [&](const auto& channel) { return channel->hearsBus(bus.index); });
    return group == channels.end() ? nullptr : *group;
}

}  // namespace

quint64 CopiedChannels::numberOf(const ConcertDocument& document)
{
    constexpr const char* property = "numberOnPasteboards";
    auto& object = const_cast<ConcertDocument&>(document);
    // The number is made on first use and then stays with the document as a dynamic property,
    // hence the const_cast. The shift clears the top bit, so the number also fits a signed 64-bit
    // integer.
    if (!object.property(property).isValid())
        object.setProperty(property, quint64(QRandomGenerator::system()->generate64() >> 1));
    return object.property(property).toULongLong();
}

std::unique_ptr<QMimeData> CopiedChannels::dataOf(const WsChannels& channels, ConcertDocument& document)
{
    // Has to stay in scope until finishEncoding() below, so that it covers the whole encoding.
    const savedValues::SavedForNow asTheySound(nodesOf(channels));
    WsArchiverDelegate delegate(&document, WsArchiverDelegate::CopyChannels);
    WsKeyedArchiver archiver;
    archiver.setDelegate(&delegate);
    archiver.encodeObjectForKey(listOf(channels), channelsKey);

    QVariantList ids;
    bool canCreateAliases = true;
    for (const auto& channel : channels) {
        canCreateAliases &= channel->canCreateAlias();
        // Global channels get no ID. As in() returns nothing for an empty list, data with only
        // such channels cannot be pasted.
        if (satisfied(!WsChannelTypeIsGlobal(channel->type()), "!WsChannelTypeIsGlobal(channel.type)"))
            ids.append(variantOf(channel->channelID()));
    }
    const QVariantMap source {{"canCreateAliases", canCreateAliases},
        {"sourcePID", QCoreApplication::applicationPid()}, {"sourceDocument", numberOf(document)}};

    auto data = std::make_unique<QMimeData>();
    data->setData(channelsType, archiver.finishEncoding());
    data->setData(channelIDsType, WsKeyedArchiver::archivedData(ids));
    data->setData(sourceType, writePropertyList(source, PropertyListFormat::Binary));
    return data;
}

std::optional<CopiedChannels> CopiedChannels::in(const QMimeData* data)
{
    if (!data || !data->hasFormat(channelsType))
        return std::nullopt;
    CopiedChannels copied;
    try {
        const auto ids = objectsIn<WsChannelID>(WsKeyedUnarchiver::unarchivedObject(data->data(channelIDsType)));
        copied.m_channelIDs = {ids.begin(), ids.end()};
    } catch (const ArchiveError& error) {
        logMessage("The clipboard holds damaged channels: %s", error.what());
        return std::nullopt;
    }
    if (copied.m_channelIDs.isEmpty())
        return std::nullopt;
    // Missing entries become 0, which does not match this process, so isFrom() then treats the
    // channels as foreign.
    const auto source = readPropertyList(data->data(sourceType)).toMap();
    copied.m_sourceProcess = source.value("sourcePID").toLongLong();
    copied.m_sourceDocument = source.value("sourceDocument").toULongLong();
    copied.m_archive = data->data(channelsType);
    return copied;
}

bool CopiedChannels::isFrom(const ConcertDocument& document) const
{
    // Both have to match: the process ID rules out another running program, and the document
    // number rules out another concert in this one, or an earlier process that had the same ID.
    return m_sourceProcess == QCoreApplication::applicationPid() && m_sourceDocument == numberOf(document);
}

// Checks here whether the channels still exist. Updating the clipboard with each change of the mixer would overwrite
// what other programs have copied.
bool CopiedChannels::canPaste(const WsAbstractNode& node, bool asAliases) const
{
    const bool isAllowed = std::ranges::all_of(
        m_channelIDs, [&](const auto& id) { return node.canAddChannelsOfTypeInteractively(id->type(), true); });
    const bool holdsAlias = std::ranges::any_of(m_channelIDs, [](const auto& id) { return id->aliasIndex() != 0; });
    // Copies without any alias among them need only the type check, so they can come from any
    // concert. Everything else depends on channels that must still exist in the source document.
    if (!isAllowed || (!asAliases && !holdsAlias))
        return isAllowed;
    if (!node.document() || !isFrom(*node.document()))
        return false;
    return std::ranges::all_of(m_channelIDs, [&](const auto& id) {
        const auto original = originalOf(*id);
        // Comparing originals also finds sibling aliases: if the node has alias 1 of a channel,
        // alias 2 is refused, since both reduce to index 0.
        const bool isThere = std::ranges::any_of(node.channels(),
            [&](const auto& channel) { return originalOf(*channel->channelID())->isEqual(*original); });
        if (isThere || (!asAliases && id->aliasIndex() == 0))
            return !isThere;
        // To paste as aliases, the copied channel itself must still be in the mixer. For an alias
        // among plain copies its original must be: alias index 2 is looked up as index 0.
        const auto channel = node.mixerModel()->channelForChannelID(asAliases ? *id : *original);
        return channel && channel->canCreateAlias();
    });
}

WsChannels CopiedChannels::read(const WsAbstractNode& node, bool asAliases) const
{
    WsUnarchiverDelegate delegate(
        node.document(), asAliases ? WsUnarchiverDelegate::AliasChannels : WsUnarchiverDelegate::CopyChannels);
    // The delegate has to know the source before decoding begins, as it takes part in creating the
    // channels.
    delegate.setIsFromDocument(isFrom(*node.document()));
    WsKeyedUnarchiver unarchiver(m_archive);
    unarchiver.setDelegate(&delegate);
    const auto decoded = objectsIn<WsAbstractChannel>(unarchiver.decodeObjectForKey(channelsKey));
    const WsChannels channels(decoded.begin(), decoded.end());
    QSet<const WsAbstractChannel*> seen;
    for (const auto& channel : channels) {
        // The archive may come from another program and can differ from the IDs that canPaste()
        // saw, so each decoded channel is checked again. It must suit the node, belong to no node
        // yet, occur only once and, if aliases are wanted, be one.
        const bool fits = node.canAddChannelsOfTypeInteractively(channel->type(), true) && !channel->parent()
            && !seen.contains(channel.get()) && (!asAliases || channel->isAlias());
        if (!fits)
            throw ArchiveError(tr("It holds something other than channel strips for this place."));
        seen.insert(channel.get());
    }
    if (channels.isEmpty())
        throw ArchiveError(tr("It holds no channel strips."));
    return channels;
}

WsChannels CopiedChannels::formerGroups(const ConcertDocument& document) const
{
    if (!isFrom(document))
        return {};
    WsChannels groups;
    for (const auto& id : m_channelIDs) {
        const auto channel = document.mixerModel()->channelForChannelID(*id);
        if (const auto node = channel ? channel->parent() : nullptr)
            groups += node->effectiveChannels();
    }
    // The order matters, because groupOn() takes the first match: a group that played with the
    // copied channels wins over another on the same bus. Repeated channels do no harm.
    return groups + document.mixerModel()->channels();
}

void CopiedChannels::ensureIsHeard(WsAbstractChannel& channel, const WsAbstractNode& node, const WsChannels& groups)
{
    auto output = channel.getOutputIndex().value_or(WsChannelRoute());
    // Captures `output` by reference, so each call judges the route that the loop below has
    // reached. A route that is not a bus counts as heard.
    const auto isHeard = [&] { return !output.isBus || groupOn(output, node.effectiveChannels()); };
    if (channel.isAlias() || isHeard())
        return;
    // Groups can play into others, even in a circle.
    for (auto left = groups.size() + 1; !isHeard() && left > 0; --left) {
        // Follows the sound one group further each time. If the strip plays to bus 5 and the
        // former aux on bus 5 plays to bus 7, bus 7 is tried next; where no group is found, the
        // first output ends the search. The limit allows one step for each group and one for that
        // last fallback.
        const auto group = groupOn(output, groups);
        output = group ? group->getOutputIndex().value_or(WsChannelRoute()) : WsChannelRoute {0, false};
    }
    // After a circle the route is still an unheard bus, so the channel keeps its output. A
    // negative index is not set either.
    if (isHeard() && output.index >= 0)
        channel.setOutputIndexIsBus(output.index, output.isBus);
}

void CopiedChannels::ensureAreHeard(const WsNodes& nodes, const WsChannels& groups)
{
    for (const auto& top : nodes)
        for (const auto& node : top->allNodes())
            for (const auto& channel : node->channels()) {
                const auto output = channel->getOutputIndex().value_or(WsChannelRoute());
                // The patches of a set may have groups for its strips.
                const bool isHeardBelow = output.isBus && std::ranges::any_of(node->allNodes(), [&](const auto& below) {
                    return groupOn(output, below->channels()) != nullptr;
                });
                if (!isHeardBelow)
                    ensureIsHeard(*channel, *node, groups);
            }
}
