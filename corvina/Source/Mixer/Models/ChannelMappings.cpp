#include "corvina/Source/Mixer/Models/ChannelMappings.h"

#include <algorithm>

#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Models/Archives/WsUnarchiverDelegate.h"
#include "corvina/Source/Models/Dictionaries/WsPluginHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/archives/Coder.h"

namespace channelMappings {

namespace {

constexpr auto mappingsKey = "parameterMappings";

// In older versions, channels stored their mappings themselves, without identity; some of these drove all channels of a
// keyboard.
void convertFormer(const std::shared_ptr<WsMapping>& mapping, const WsAbstractChannel& channel)
{
    if (auto* toKeyboard = dynamic_cast<WsTranslatingMIDIParameterMapping*>(mapping.get()))
        toKeyboard->convertToV2MappingWithChannel(channel);
    if (auto* parameter = dynamic_cast<WsAbstractChannelParameterMapping*>(mapping.get());
        parameter && !parameter->channelID())
        parameter->convertToV2MappingWithChannel(channel);
}

// Copied nodes have the settings of their controls in archives of their own.
bool isCopyingChannels(const Coder& coder)
{
    const auto* delegate = delegateOfCoder(coder);
    return delegate && delegate->delegateType() == WsUnarchiverDelegate::CopyChannels;
}

using Settings = WsPluginHierarchicalDictionary;

std::shared_ptr<Settings> settingsOf(const WsAbstractNode& node, const Key& control)
{
    return std::dynamic_pointer_cast<Settings>(node.engineNode()->dictForIdentity(control));
}
// Undo and redo exchange them again. The control's own object stays, as the screen shows it.
void exchangeSettings(WsAbstractNode& node, const Key& control, const std::shared_ptr<Settings>& others)
{
    if (const auto own = settingsOf(node, control))
        own->swapContents(*others);
    node.registerUndo([node = Object::self(&node), control, others] { exchangeSettings(*node, control, others); }, {});
    node.parameterMappingDidChangeForPluginIdentity(nullptr, control);
}
void addSettings(WsAbstractNode& node, const Key& control, const Settings& added)
{
    const auto own = settingsOf(node, control);
    const auto both = own ? std::dynamic_pointer_cast<Settings>(own->copy()) : nullptr;
    if (!both)
        return;
    both->addMaskedDictionary(added);
    exchangeSettings(node, control, both);
}

bool isAliasOfSong(const WsAbstractChannel* channel)
{
    return channel && channel->isAlias() && channel->ignoresMIDIInput();
}
// Whether the mapping drives the alias of a song from the same node. So its screen control drives both songs there.
bool drivesSongBeside(WsAbstractChannel& alias, const std::shared_ptr<WsMapping>& mapping)
{
    const auto* ofChannel = dynamic_cast<const WsChannelBasedParameterMapping*>(mapping.get());
    const auto other = ofChannel ? ofChannel->channel() : nullptr;
    return isAliasOfSong(other.get()) && other->originalChannel()->parent() == alias.originalChannel()->parent();
}

}  // namespace

// Each entry is a list: the screen control, the index among its mappings, the mapping, and whether the node overrides
// its parent's for this control. With the first mapping of a copied channel goes what the control has besides, such as
// its label and colours.
void encode(const WsAbstractChannel& channel, Coder& coder)
{
    QVariantList list;
    const auto node = channel.parent();
    const auto found = node ? node->parameterMappingsByIndexForChannel(channel) : WsMappingsByIndex();
    const auto settings =
        node && isCopyingChannels(coder) ? node->engineNode()->uiPluginDataDictionary() : Dictionary();
    for (const auto& [identity, byIndex] : found.asKeyValueRange()) {
        const auto all = node->parameterMappingsForPluginIdentity(identity);
        for (qsizetype index = 0; index < all.size(); ++index) {
            // A swell pedal that also drives an effect of the channel remains a swell pedal.
            if (!byIndex.contains(index) && !all[index]->isAutoAssociate())
                continue;
            QVariantList entry {
                identity.toVariant(), index, variantOf(all[index]), node->overrideParentMappingForIdentity(identity)};
            if (index == 0 && settings.contains(identity))
                entry.append(settings.value(identity));
            list.append(QVariant(entry));
        }
    }
    if (!list.isEmpty())
        coder.encodeObjectForKey(list, mappingsKey);
}

QVariant decode(const WsAbstractChannel& channel, Coder& coder)
{
    auto list = coder.decodeObjectForKey(mappingsKey);
    for (const auto& entry : list.toList())
        convertFormer(objectIn<WsMapping>(entry.toList().value(2)), channel);
    return list;
}

void bringBack(WsAbstractNode& node, const WsChannels& channels, Order order)
{
    WsMappingsByIndex arriving;
    for (const auto& channel : channels) {
        const auto archived = channel->takeArchivedMappings().toList();
        for (const auto& value : archived) {
            const auto entry = value.toList();
            const auto mapping = objectIn<WsMapping>(entry.value(2));
            const auto* ofChannel = dynamic_cast<const WsChannelBasedParameterMapping*>(mapping.get());
            if (!mapping)
                continue;
            const auto identity = Key::fromVariant(entry[0]);
            const auto others =
                order == Order::BehindOthers ? node.parameterMappingsForPluginIdentity(identity) : WsMappings();
            const bool didOverride = entry.value(3).toBool();
            if (!others.isEmpty() && didOverride && !node.overrideParentMappingForIdentity(identity))
                continue;
            // Or the button of a cue would also play the ambience whose level the alias changes there.
            if (isAliasOfSong(channel.get())
                && !std::ranges::all_of(others, [&](const auto& other) { return drivesSongBeside(*channel, other); }))
                continue;
            auto& byIndex = arriving[identity];
            constexpr auto passesOn = &WsMapping::isAutoAssociate;
            if (mapping->isAutoAssociate()
                && (std::ranges::any_of(byIndex, passesOn)
                    || std::ranges::any_of(node.parameterMappingsForPluginIdentity(identity), passesOn)))
                continue;
            if (const auto settings = objectIn<Settings>(entry.value(4)); settings && others.isEmpty())
                addSettings(node, identity, *settings);
            auto index = std::max<qsizetype>(entry[1].toLongLong(), 0) + others.size();
            while (byIndex.contains(index))  // the index is taken by a channel from another node
                ++index;
            byIndex.insert(index, ofChannel ? ofChannel->copyForChannel(channel) : mapping);
        }
    }
    if (!arriving.isEmpty())
        node.addParameterMappingsByIndexForPluginIdentities(arriving);
}

WsMappingsByIndex copyFor(const std::shared_ptr<WsAbstractChannel>& channel, WsMappingsByIndex mappings)
{
    for (auto& byIndex : mappings)
        for (auto& mapping : byIndex)
            mapping = dynamic_cast<const WsChannelBasedParameterMapping&>(*mapping).copyForChannel(channel);
    return mappings;
}

}  // namespace channelMappings
