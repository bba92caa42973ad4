/*
 * Takes a snapshot of the aliases that vanish with a cut strip and builds new ones from it when
 * the strip is pasted. The constructor must run while the aliases are still in their nodes, since
 * it asks the nodes for positions and mappings. The snapshot travels as a dynamic property of the
 * document, and bringBack() finds each channel again by its UUID. Nodes are held weakly, so one
 * deleted in between is passed over.
 */
#include "corvina/Source/Mixer/Models/CutAliases.h"

#include <algorithm>
#include <map>

#include "corvina/Source/Mixer/Models/ChannelMappings.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"

using channelMappings::copyFor;

namespace {

constexpr const char* propertyOfDocument = "cutAliases";

}  // namespace

CutAliases::CutAliases(const WsChannels& channels)
{
    for (const auto& channel : channels) {
        for (const auto& alias : channel->isAlias() ? WsChannels() : channel->aliases()) {
            if (channels.contains(alias))
                continue;
            const auto node = alias->parent();
            auto& cut = m_aliases.emplace_back(
                Alias {alias->UUID(), alias->channelID()->aliasIndex(), node, node->indexOfChannel(alias), {}});
            for (const auto& driving : node->allNodes())
                cut.mappings.emplace_back(driving, copyFor(alias, driving->parameterMappingsByIndexForChannel(*alias)));
        }
    }
    // bringBack() inserts in this order, so that each index is right when its turn comes. If X and
    // Y were cut from a, X, Y, b, then X goes in at 1 and Y at 2. With Y first, the result would
    // be a, X, b, Y.
    std::ranges::stable_sort(m_aliases, {}, &Alias::index);
}

void CutAliases::keepIn(ConcertDocument& document) const
{
    document.setProperty(propertyOfDocument, QVariant::fromValue(*this));
}

CutAliases CutAliases::of(const ConcertDocument& document)
{
    // Without the property, value() gives an empty CutAliases, and bringBack() then does nothing.
    return document.property(propertyOfDocument).value<CutAliases>();
}

void CutAliases::bringBack(const WsChannels& pasted) const
{
    // Add the mappings of a node at once, as a screen control can drive several of the strips.
    std::map<std::shared_ptr<WsAbstractNode>, WsMappingsByIndex> driving;
    for (const auto& cut : m_aliases) {
        const auto node = cut.node.lock();
        const auto isOriginal = [&](const auto& channel) { return !channel->isAlias() && channel->UUID() == cut.uuid; };
        const auto channel = std::ranges::find_if(pasted, isOriginal);
        if (channel == pasted.end() || !node || !node->mixerModel())
            continue;
        // A node that already has a strip of this channel gets no second one.
        const auto sharesIt = [&](const auto& other) { return other->originalChannel() == *channel; };
        if (std::ranges::any_of(node->channels(), sharesIt))
            continue;
        // An alias that was cut together with the channel may have got the number.
        auto id = (*channel)->channelID()->copyWithAliasIndex(cut.number);
        if (node->mixerModel()->channelForChannelID(*id))
            id = (*channel)->newAliasID();
        const auto alias = make<WsChannelAlias>(id);
        alias->setDocument((*channel)->document());
        alias->setOriginalChannel(*channel);
        // The node may have become shorter since the cut: index 5 in a node with 3 channels
        // becomes 3, the end.
        node->insertChannelAtIndexInteractively(alias, std::min(cut.index, node->countOfChannels()), false);
        // Patches that were deleted or moved out of this node since the cut get no mappings back.
        for (const auto& [weak, mappings] : cut.mappings)
            if (const auto driver = weak.lock(); driver && (driver == node || driver->isDescendantOfNode(*node)))
                for (const auto& [identity, byIndex] : copyFor(alias, mappings).asKeyValueRange())
                    driving[driver][identity].insert(byIndex);
    }
    for (const auto& [node, mappings] : driving)
        node->addParameterMappingsByIndexForPluginIdentities(mappings);
}
