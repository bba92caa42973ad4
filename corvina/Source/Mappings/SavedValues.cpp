#include "corvina/Source/Mappings/SavedValues.h"

#include <algorithm>
#include <set>

#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/midi/Midi.h"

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

// Starting a song or loop is not an edit.
bool startsPlayback(const WsParameterMapping& mapping)
{
    return mapping.controlFlags() & ControlFlag::NotSaved;
}

// The value to save after an edit: a song or loop is saved as off.
int32_t valueOfEdit(const WsParameterMapping& mapping, int32_t value) { return startsPlayback(mapping) ? 0 : value; }

std::shared_ptr<WsCorvinaEngine> engineOf(const WsParameterMapping& mapping)
{
    const auto* ofChannel = dynamic_cast<const WsAbstractChannelParameterMapping*>(&mapping);
    const auto channel = ofChannel ? ofChannel->channel() : nullptr;
    const auto* document = channel ? channel->document() : nullptr;
    return document ? document->corvinaEngine() : nullptr;
}

// What a patch has set for itself is not the value of its set's control. An expression pedal may be missing when the
// concert is opened again: the patch must not stay as silent as it has left it.
int32_t valueToSave(const WsParameterMapping& mapping)
{
    const auto engine = engineOf(mapping);
    const auto lent = engine ? engine->mappingEngine().lentValueOf(mapping) : std::nullopt;
    const int32_t value = lent.value_or(mapping.currentValueToSave());
    const bool isSetByPedal = engine && mapping::Target::of(mapping).isExpressionOfStrip()
        && engine->mappingEngine().isExpressionSetByPedal(mapping.destination());
    return isSetByPedal ? std::max(value, mapping.savedValue()) : value;
}

enum class Edit { OfPlayedPatch, OfAllPatches };

// Where the played patch has its own value, the one that the other patches get from the set or the concert. Returns
// false if that stays as it is.
bool changeValueOfOthers(const WsParameterMapping& mapping, int32_t value, Edit edit)
{
    const auto engine = value < 0 ? nullptr : engineOf(mapping);
    return !engine || engine->mappingEngine().changeLentValue(mapping, value, edit == Edit::OfAllPatches);
}

// Saves those of the node's mappings to the channel that `isMeant` selects. Adds their former values.
void saveIn(
    const WsAbstractNode& node, const WsAbstractChannel& channel, const auto& isMeant, Edit edit, Former& former)
{
    for (const auto& mappings : node.parameterMappingsForChannel(channel)) {
        for (const auto& mapping : mappings) {
            const auto parameter =
                std::dynamic_pointer_cast<WsAbstractChannelParameterMapping>(mapping->parameterMapping());
            if (!parameter || !isMeant(*parameter)
                || !changeValueOfOthers(*parameter, valueOfEdit(*parameter, parameter->currentValueToSave()), edit))
                continue;
            former.emplace_back(parameter, parameter->savedValue());
            save(*parameter);
        }
    }
}

// In each channel's node, and if the played patch is inside that node, also in the patch, as its controls can drive the
// channel.
void saveWherePlayed(const WsChannels& channels, const auto& isMeant)
{
    Former former;
    for (const auto& channel : channels) {
        const auto top = channel->parent();
        const auto played = channel->document() ? channel->document()->lastPlayedNode() : nullptr;
        auto node = played && played->isDescendantOfNode(*top) ? played : top;
        for (; node != top->parent(); node = node->parent())
            saveIn(*node, *channel, isMeant, Edit::OfPlayedPatch, former);
    }
}

// In all nodes that can drive the strip.
Former saveEverywhere(WsAbstractChannel& strip, const auto& isMeant)
{
    Former former;
    for (const auto& channel : heldChannels(strip))
        for (const auto& node : channel->parent()->allNodes())
            saveIn(*node, *channel, isMeant, Edit::OfAllPatches, former);
    return former;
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

// See ControlFlag::OfSong.
bool isOfSong(const WsAbstractChannel& strip, const WsParameterMapping& mapping)
{
    const auto plugIn = mapping.kind() == PlugInParameter ? strip.currentPlugInForSlot(mapping.slot()) : nullptr;
    return plugIn && plugIn->controlFlags(mapping.index()) & ControlFlag::OfSong;
}

// Those of the played patch that drive the strip.
std::vector<std::shared_ptr<WsParameterMapping>> playedOfSong(const WsAbstractChannel& strip)
{
    std::vector<std::shared_ptr<WsParameterMapping>> found;
    const auto played = strip.document() ? strip.document()->lastPlayedNode() : nullptr;
    for (const auto& parameter : played ? parametersOf(*played) : std::set<std::shared_ptr<WsParameterMapping>>()) {
        const auto* ofChannel = dynamic_cast<const WsAbstractChannelParameterMapping*>(parameter.get());
        const auto channel = ofChannel ? ofChannel->channel() : nullptr;
        if (channel && channel->instID() == strip.instID() && isOfSong(strip, *parameter))
            found.push_back(parameter);
    }
    return found;
}

// As saveEverywhere(), after the strip's instrument has got another sound. That has its own values of controllers such
// as drawbars, too, but an instrument does not tell them.
Former saveNewSound(WsAbstractChannel& strip, const auto& isMeant)
{
    const auto controllers = PnStripSoundControllers(strip.document()->pelionDocument(), strip.instID());
    const auto isDrawbar = [&](const WsParameterMapping& mapping) {
        return mapping.kind() == DirectToChannelMIDI && mapping.midiStatus() == midi::ControlChange
            && std::ranges::any_of(controllers, [&](const CEv& event) { return event.isController(mapping.index()); });
    };
    auto former = saveEverywhere(strip,
        [&](const auto& mapping) { return (isMeant(mapping) || isDrawbar(mapping)) && !isOfSong(strip, mapping); });
    for (const auto& parameter : playedOfSong(strip))
        if (const int32_t value = parameter->savedValue(); value >= 0)
            PnStripSetParam(
                strip.document()->pelionDocument(), strip.instID(), parameter->slot(), parameter->index(), value);
    for (const auto& [parameter, value] : former) {
        if (isDrawbar(*parameter))
            static_cast<WsDirectToChannelMIDIParameterMapping&>(*parameter).forgetValue();
    }
    return former;
}

void setSavedValues(const Former& former)
{
    for (const auto& [parameter, value] : former) {
        parameter->setSavedValue(value);
        parameter->setHasSavedValue(value >= 0);
    }
}

}  // namespace

void giveBack(const Former& former)
{
    for (const auto& [parameter, value] : former)
        changeValueOfOthers(*parameter, value, Edit::OfAllPatches);
    setSavedValues(former);
}

void save(WsParameterMapping& mapping) { mapping.setSavedValue(valueOfEdit(mapping, valueToSave(mapping))); }

void saveAll(const WsAbstractNode& node)
{
    for (const auto& parameter : parametersOf(node))
        parameter->setSavedValue(valueToSave(*parameter));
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

SavedForNow::~SavedForNow() { setSavedValues(m_former); }

void didEditStrip(WsAbstractChannel& channel, int32_t parameter)
{
    saveWherePlayed(editedChannels(channel), [=](const WsParameterMapping& mapping) {
        const auto message = mapping.kind() == DirectToChannelMIDI ? mapping.controller() : std::nullopt;
        const bool isOfStrip = mapping.kind() == Baseplate || mapping.kind() == Bypass
            || (message && WsDirectToChannelMIDIParameterMapping::setsStrip(*message, mapping.destination()));
        return isOfStrip && mapping.index() == parameter;
    });
}

void didEditPlugIn(WsAbstractChannel& channel, int slot, int32_t parameter)
{
    saveWherePlayed(editedChannels(channel), [=](const WsParameterMapping& mapping) {
        return mapping.kind() == PlugInParameter && mapping.slot() == slot && mapping.index() == parameter
            && !startsPlayback(mapping);
    });
}

void willReplaceSound(WsAbstractChannel& channel)
{
    // Undo can have just come to the patch, whose values are not in force yet.
    if (const auto* undo = channel.document() ? channel.document()->undoManager() : nullptr;
        undo && (undo->isUndoing() || undo->isRedoing()))
        return;
    for (const auto& parameter : playedOfSong(channel))
        save(*parameter);
}

Former didReplaceSetting(WsAbstractChannel& channel, int slot)
{
    const auto isOfPlugIn = [=](const WsParameterMapping& mapping) {
        const bool isOfSetting = mapping.kind() == PlugInParameter || mapping.kind() == PlugInPresetNumber;
        return isOfSetting && mapping.slot() == slot && !startsPlayback(mapping);
    };
    return slot < channel.plugInSlotBase() ? saveNewSound(channel, isOfPlugIn) : saveEverywhere(channel, isOfPlugIn);
}

void didAddAlias(const std::shared_ptr<WsAbstractChannel>& alias)
{
    saveWherePlayed({alias}, [](const WsParameterMapping& mapping) { return !startsPlayback(mapping); });
}

Former didReplaceStrip(WsAbstractChannel& channel)
{
    return saveNewSound(channel, [](const WsParameterMapping& mapping) { return mapping.hasSavedValue(); });
}

}  // namespace savedValues
