#include "corvina/Source/Mappings/SavedValues.h"

#include <algorithm>
#include <set>

#include "corvina/Source/Engine/Mapping/MappingTable.h"
#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "corvina/Source/Patchlist/Models/WsReversingHierarchicalDictionary.h"
#include "platform/model/application/UserSettings.h"

namespace savedValues {

namespace {

using enum WsMapping::Kind;

// The channel and its aliases, as far as they are in nodes.
WsChannels heldChannels(WsAbstractChannel& channel)
{
    auto held = WsChannels {channel.originalChannel()} + channel.aliases();
    held.removeIf([](const auto& one) { return !one->parent(); });
    return held;
}

// See saveAll().
std::set<std::shared_ptr<WsParameterMapping>> parametersOf(const WsAbstractNode& node)
{
    std::set<std::shared_ptr<WsParameterMapping>> parameters;
    for (const auto& identity : node.effectiveMappedPluginIdentities())
        for (const auto* owner = &node; owner; owner = owner->parent().get())
            for (const auto& mapping : owner->effectiveParameterMappingsForPluginIdentity(identity))
                if (const auto parameter = mapping->parameterMapping())
                    parameters.insert(parameter);
    return parameters;
}

// Which is not an edit.
bool startsPlayback(const WsParameterMapping& mapping)
{
    return mapping.controlFlags() & ControlFlag::LeavesDocumentUnchanged;
}

// In the channel's node, and in the played patch if it is inside: it can drive the channel, too.
void visitParameters(const WsChannels& channels, const auto& visit)
{
    for (const auto& channel : channels) {
        const auto top = channel->parent();
        const auto played = channel->document() ? channel->document()->lastPlayedNode() : nullptr;
        auto node = played && played->isDescendantOfNode(*top) ? played : top;
        for (; node != top->parent(); node = node->parent())
            for (const auto& mappings : node->parameterMappingsForChannel(*channel))
                for (const auto& mapping : mappings)
                    if (const auto parameter = mapping->parameterMapping())
                        visit(*parameter);
    }
}

void saveWhere(const WsChannels& channels, const auto& isMeant)
{
    visitParameters(channels, [&](WsParameterMapping& parameter) {
        if (isMeant(parameter))
            save(parameter);
    });
}

// Each patch that shares a strip has its own saved values, so an edit only changes those of the played patches. But a
// plug-in's window can be open while another patch is played.
WsChannels editedChannels(WsAbstractChannel& channel)
{
    const auto played = channel.document() ? channel.document()->lastPlayedNode() : nullptr;
    const auto held = heldChannels(channel);
    auto inForce = held;
    inForce.removeIf([&](const auto& one) {
        return !played || (one->parent() != played && !played->isDescendantOfNode(*one->parent()));
    });
    return inForce.isEmpty() ? held : inForce;
}

}  // namespace

bool areRestored(const WsAbstractNode& node, const Key& control)
{
    const auto settings = node.engineNode()->dictForIdentity(control);
    const int own = settings->effectiveObjectForKey("patchChangeBehavior").toInt();
    const int behavior = own ? own : UserSettings::standard().intForKey("PatchChangeBehavior");
    return mapping::PatchChangeBehavior(behavior) != mapping::PatchChangeBehavior::Keep;
}

void save(WsParameterMapping& mapping)
{
    mapping.setSavedValue(startsPlayback(mapping) ? 0 : mapping.currentValueToSave());
}

void saveAll(const WsAbstractNode& node)
{
    for (const auto& parameter : parametersOf(node))
        parameter->setSavedValue(parameter->currentValueToSave());
}

SavedForNow::SavedForNow(const WsNodes& nodes)
{
    const auto* document = nodes.isEmpty() ? nullptr : nodes.first()->document();
    const auto played = document ? document->lastPlayedNode() : nullptr;
    if (!played || !(nodes.contains(played) || played->isDescendantOfNodeInArray(nodes)))
        return;
    for (const auto& parameter : parametersOf(*played)) {
        const auto ofChannel = std::dynamic_pointer_cast<WsAbstractChannelParameterMapping>(parameter);
        if (!ofChannel || startsPlayback(*ofChannel))  // or the copy would begin its song by itself
            continue;
        m_former.emplace_back(ofChannel, ofChannel->savedValue());
        save(*ofChannel);
    }
}

SavedForNow::~SavedForNow()
{
    for (const auto& [parameter, value] : m_former) {
        parameter->setSavedValue(value);
        parameter->setHasSavedValue(value >= 0);
    }
}

void didEditStrip(WsAbstractChannel& channel, int32_t parameter)
{
    saveWhere(editedChannels(channel), [=](const WsParameterMapping& mapping) {
        const auto message = mapping.kind() == DirectToChannelMIDI ? mapping.controller() : std::nullopt;
        const bool isOfStrip = mapping.kind() == Baseplate || mapping.kind() == Bypass
            || (message && WsDirectToChannelMIDIParameterMapping::setsStrip(*message, mapping.destination()));
        return isOfStrip && mapping.index() == parameter;
    });
}

void didEditPlugIn(WsAbstractChannel& channel, int slot, std::optional<int32_t> parameter)
{
    saveWhere(editedChannels(channel), [=](const WsParameterMapping& mapping) {
        const bool isOfPlugIn =
            mapping.kind() == PlugInParameter || (!parameter && mapping.kind() == PlugInPresetNumber);
        return isOfPlugIn && mapping.slot() == slot && (!parameter || mapping.index() == *parameter)
            && !startsPlayback(mapping);
    });
}

void didSaveConcert(const WsNodes& nodes)
{
    for (const auto& node : nodes) {
        const auto mappings = node->engineNode()->parameterMappingMap()->_dictionaryEntries();
        for (const auto& [control, list] : mappings.asKeyValueRange()) {
            const bool areTheyRestored = areRestored(*node, control);
            for (const auto& parameter : objectsIn<WsAbstractChannelParameterMapping>(list.toList())) {
                parameter->setResetValue(parameter->savedValue());
                parameter->setHasResetValue(areTheyRestored && parameter->hasSavedValue());
            }
        }
    }
}

std::map<std::pair<int32_t, int32_t>, int32_t> valuesToCompare(WsAbstractChannel& channel)
{
    constexpr auto sideEffects =
        ControlFlag::LeavesDocumentUnchanged | ControlFlag::MomentaryFeedback | ControlFlag::NotAutomatable;
    std::map<std::pair<int32_t, int32_t>, int32_t> values;
    visitParameters(editedChannels(channel), [&](const WsParameterMapping& mapping) {
        const auto kind = mapping.kind();
        // The expression is the pedal's.
        const bool isCompared = kind == Bypass
            || (kind == Baseplate && mapping.index() != BaseplateParameter::Expression)
            || (kind == PlugInParameter && !(mapping.controlFlags() & sideEffects));
        const auto* parameter = dynamic_cast<const WsAbstractChannelParameterMapping*>(&mapping);
        if (isCompared && parameter && parameter->hasResetValue())
            values.try_emplace({mapping.slot(), mapping.index()}, parameter->resetValue());
    });
    return values;
}

void didAddAlias(const std::shared_ptr<WsAbstractChannel>& alias)
{
    saveWhere({alias}, [](const WsParameterMapping& mapping) { return !startsPlayback(mapping); });
}

void didReplaceStrip(WsAbstractChannel& channel)
{
    visitParameters(heldChannels(channel), [](WsParameterMapping& mapping) {
        if (!mapping.hasSavedValue())
            return;
        save(mapping);
        if (auto* parameter = dynamic_cast<WsAbstractChannelParameterMapping*>(&mapping))
            parameter->setHasResetValue(false);
    });
}

}  // namespace savedValues
