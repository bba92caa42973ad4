/*
 * Looks up the mappings that belong to a channel's plug-ins and rewrites, removes, restores or
 * reawakens them after the plug-ins have changed. The public functions first collect a flat list
 * of places from the nodes of the channel and its aliases, and change the nodes afterwards, so
 * nothing is modified while it is being walked. They run after the strip itself has changed: the
 * new contents are read from the project, while the former state comes in as moves, a slot or a
 * list. Functions that edit nodes hold an undo guard that follows the undo rule of the channel.
 */
#include "corvina/Source/Mixer/Models/PlugInMappings.h"

#include <algorithm>
#include <map>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"

namespace plugInMappings {

namespace {

// One mapping together with all that is needed to find it again: node, control and index.
// `mapping` shares ownership, which keeps `ofPlugIn` valid even after the node has dropped the
// mapping.
struct Place {
    std::shared_ptr<WsAbstractNode> node;
    Channel channel;  // as it is in the node or in a folder around it, so it may be an alias
    Key identity;
    qsizetype index = 0;
    std::shared_ptr<WsMapping> mapping;
    const WsPlugInBasedParameterMapping* ofPlugIn = nullptr;  // the same object
};

// Starts from the original channel, so the result is the same whichever member of the group is
// passed. Aliases outside a node are not in it, but the original is, even if it has no parent.
WsChannels withAliases(const Channel& channel)
{
    const auto original = channel->originalChannel();
    return WsChannels {original} + original->aliases();
}

std::vector<Place> mappingsOf(const Channel& channel)
{
    std::vector<Place> places;
    for (const auto& held : withAliases(channel)) {
        // A channel in a folder can also be used by mappings in the nodes below, so the whole
        // subtree is searched. Without a parent there is nothing to search.
        for (const auto& node : held->parent() ? held->parent()->allNodes() : WsNodes()) {
            const auto found = node->parameterMappingsByIndexForChannel(*held);
            for (const auto& [identity, byIndex] : found.asKeyValueRange()) {
                for (const auto& [index, mapping] : byIndex.asKeyValueRange()) {
                    // Mappings to something other than a plug-in, such as a volume, fail this cast
                    // and are left out.
                    if (const auto* ofPlugIn = dynamic_cast<const WsPlugInBasedParameterMapping*>(mapping.get()))
                        places.push_back({node, held, identity, index, mapping, ofPlugIn});
                }
            }
        }
    }
    return places;
}

// The channel or its alias in that node; null if there is none.
Channel standInFor(const Channel& channel, const std::shared_ptr<WsAbstractNode>& node)
{
    // The channel itself comes first, so it wins over an alias in the same node.
    const auto candidates = WsChannels {channel} + withAliases(channel);
    const auto found = std::ranges::find(candidates, node, &WsAbstractChannel::parent);
    return found == candidates.end() ? nullptr : *found;
}

using MappingsOfNodes = std::map<std::shared_ptr<WsAbstractNode>, WsMappingsByIndex>;

// Adds to `arriving` those of the mappings that can come back to the plug-in, which is in `slot` now.
void bringBack(const Channel& channel, int slot, const std::vector<Removed>& mappings, MappingsOfNodes& arriving)
{
    // A stored mapping refers to its node and channel weakly, and both may have gone or moved
    // since. It comes back only if the channel still belongs to this group and its parent still
    // covers the node.
    const auto held = withAliases(channel);
    for (const auto& [weakNode, weakTarget, identity, index, ofControl] : mappings) {
        const auto node = weakNode.lock();
        const auto target = weakTarget.lock();
        if (!node || !held.contains(target) || !target->parent() || !target->parent()->allNodes().contains(node))
            continue;
        // The control is free if each mapping it has now was already there when the plug-in left.
        // If it had a volume and a plug-in parameter and now has the volume alone, the parameter
        // returns; if it has got a pan meanwhile, that stays alone. A control without mappings is
        // free, too.
        const auto now = node->parameterMappingsForPluginIdentity(identity);
        const bool isFree = std::ranges::all_of(now, [&](const auto& mapping) {
            return std::ranges::any_of(ofControl, [&](const auto& before) { return before->isEqual(*mapping); });
        });
        if (isFree)
            arriving[node][identity][index] = dynamic_cast<const WsPlugInBasedParameterMapping&>(*ofControl[index])
                                                  .copyForChannelAndSlot(target, slot);
    }
}

// If the channel's change cannot be undone, neither must be the change of its mappings.
UndoRegistrationDisabled undoOnlyWith(const Channel& channel)
{
    // Callers keep the returned object in a local variable until their last change to a node. A
    // channel without document gets a guard for no undo manager.
    const bool isOff = channel->document() && channel->undoScope().rule == UndoRule::MarkOnly;
    return UndoRegistrationDisabled(isOff ? channel->document()->undoManager() : nullptr);
}

}  // namespace

void applyTransform(std::span<const PnSlotMove> moves, const Channel& from, const Channel& to)
{
    // Collected before any node changes, as the old slots are needed to match the moves.
    auto places = mappingsOf(from);
    // Plug-ins may also have moved within the destination strip. If both channels are the same
    // strip, this is skipped, or each mapping would be listed twice.
    if (to->instID() != from->instID())
        std::ranges::move(mappingsOf(to), std::back_inserter(places));

    // Grouped by node, so that each node gets its changes in one call. A null mapping at an index
    // means that it is removed.
    std::map<std::shared_ptr<WsAbstractNode>, WsMappingsByIndex> replaced;
    WsMappingsByIndex arriving;
    for (const auto& place : places) {
        const PnSlot slot {place.channel->instID(), place.ofPlugIn->plugInSlot()};
        const auto move = std::ranges::find(moves, slot, &PnSlotMove::from);
        if (move == moves.end())
            continue;
        // Within one strip the mapping keeps its channel. In another strip it needs a channel of
        // that strip in the same node, and the result is null if the node has none.
        const auto channel =
            move->to.instance == slot.instance ? place.channel : standInFor(to, place.channel->parent());
        replaced[place.node][place.identity][place.index] =
            channel ? place.ofPlugIn->copyForChannelAndSlot(channel, move->to.slot) : nullptr;
        if (!channel && place.node == from->parent())
            arriving[place.identity][place.index] = place.ofPlugIn->copyForChannelAndSlot(to, move->to.slot);
    }

    // Outgoing mappings are replaced first. The check below then sees the nodes without them, so a
    // mapping that has just left a patch does not keep itself from arriving in the folder above.
    const auto undoRule = undoOnlyWith(from);
    for (const auto& [node, mappings] : replaced)
        node->setParameterMappingsByIndexForPluginIdentities(mappings);
    const auto node = to->parent();
    if (!node)
        return;
    // A mapping of the concert would hide what the same control does in other patches.
    const auto nodes = node->allNodes();
    // An entry is a whole control with all its indexes, so a single mapping in another node below
    // the destination drops all that would arrive for this control.
    arriving.removeIf([&](const auto& entry) {
        return std::ranges::any_of(nodes, [&](const auto& other) {
            return other != node && !other->parameterMappingsForPluginIdentity(entry.key()).isEmpty();
        });
    });
    if (!arriving.isEmpty())
        node->addParameterMappingsByIndexForPluginIdentities(arriving);
}

void remove(const Channel& channel, int slot)
{
    const auto undoRule = undoOnlyWith(channel);
    // The slot is read after the change: if it holds a plug-in now, the old one was replaced,
    // otherwise removed.
    const bool isReplaced = PnInsertGet(channel->document()->pelionDocument(), channel->instID(), slot).has_value();
    for (const auto& place : mappingsOf(channel)) {
        // Bypass means the same for every plug-in, while other parameters are known by a number
        // that would now hit something unrelated.
        const bool bypassesNew = isReplaced && place.mapping->kind() == WsMapping::Kind::Bypass;
        if (place.ofPlugIn->plugInSlot() == slot && !bypassesNew)
            place.node->removeParameterMapping(place.mapping);
    }
}

// Empty slots give no entry, so a position in the result is not a slot number. The name is filled
// in only for a negative index; installed plug-ins are thus compared by slot and index alone.
PlugIns plugInsOf(const WsAbstractChannel& channel)
{
    PlugIns plugIns;
    const auto project = channel.document()->pelionDocument();
    for (int slot = 0; slot < plugInSlotCount; ++slot)
        if (const auto insert = PnInsertGet(project, channel.instID(), slot))
            plugIns.push_back({slot, insert->plugIn, insert->plugIn < 0 ? insert->name : std::string()});
    return plugIns;
}

// A mapping knows its parameter by number, which is another one in another plug-in.
void exchange(const Channel& channel, const PlugIns& before, RemovedByPlugIn& removed)
{
    const auto undoRule = undoOnlyWith(channel);
    auto now = plugInsOf(*channel);
    RemovedByPlugIn leaving;
    for (const auto& [node, held, identity, index, mapping, ofPlugIn] : mappingsOf(channel)) {
        // With A in slot 0 and B in slot 1 before, and A and C now, only mappings to slot 1 leave.
        // Mappings to a slot that was empty before are not touched.
        const auto plugIn = std::ranges::find(before, ofPlugIn->plugInSlot(), &PlugInInSlot::slot);
        if (plugIn != before.end() && std::ranges::count(now, *plugIn) == 0)
            leaving[*plugIn].push_back(
                {node, held, identity, index, node->parameterMappingsForPluginIdentity(identity)});
    }
    // Removed in a second pass, because each entry holds a snapshot of all mappings of its
    // control. Removing at once would leave later snapshots of the same control incomplete, and
    // their index could point at the wrong mapping.
    for (const auto& [plugIn, mappings] : leaving)
        for (const auto& each : mappings)
            each.node.lock()->removeParameterMapping(each.ofControl[each.index]);
    // `merge` moves over only plug-ins that are not in `leaving` yet, so what has just been
    // removed replaces an older record of the same plug-in in the same slot.
    leaving.merge(removed);
    removed = std::move(leaving);

    // Of equal plug-ins, those that return to their former slots take their mappings first.
    std::ranges::stable_partition(now, [&](const auto& plugIn) { return removed.contains(plugIn); });
    // Added to the nodes at the end, so that two plug-ins returning to the same control do not
    // block each other in the test of bringBack().
    MappingsOfNodes arriving;
    for (const auto& plugIn : now) {
        if (std::ranges::count(before, plugIn) > 0)
            continue;
        // The same slot is preferred; otherwise any record of an equal plug-in will do. If B left
        // slot 1 and appears in slot 3, its mappings are copied for slot 3.
        auto known = removed.find(plugIn);
        if (known == removed.end())
            known = std::ranges::find_if(removed, [&](const auto& entry) {
                return entry.first.catalogueIndex == plugIn.catalogueIndex && entry.first.name == plugIn.name;
            });
        // `extract` takes the record out of the map, so two equal plug-ins cannot both receive it.
        // It is used up even if some of its mappings cannot return.
        if (known != removed.end())
            bringBack(channel, plugIn.slot, removed.extract(known).mapped(), arriving);
    }
    for (const auto& [node, added] : arriving)
        node->addParameterMappingsByIndexForPluginIdentities(added);
}

void awakenAgain(const Channel& channel)
{
    const auto places = mappingsOf(channel);
    const auto engine = channel->document() ? channel->document()->corvinaEngine() : nullptr;
    if (places.empty() || !engine)
        return;
    for (const auto& place : places) {
        auto& mapping = dynamic_cast<WsChannelBasedParameterMapping&>(*place.mapping);
        // The mapping was awake for the former plug-ins, so it is put to sleep before it wakes in
        // the same channel.
        mapping.sleepInChannel();
        mapping.awakeInChannel(place.channel);
        engine->calculateThreadUpdateParameterWithIdentityReloading(place.mapping, place.identity, true);
    }
    // Once for all mappings, after the engine has been told about each of them.
    engine->updatePelionConfiguration(WsCorvinaConfiguration::Ordinary);
}

}  // namespace plugInMappings
