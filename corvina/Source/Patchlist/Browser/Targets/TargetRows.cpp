/*
 * Translates browser rows to mappings and back, and works out what a control does when nothing is
 * mapped to it. mappingOf sorts a tag by its range and hands channel and keyboard tags to their
 * own methods, while rowOf starts from the kind of the mapping. Both directions count with the
 * offsets of targetTags, so a change to one needs its counterpart in the other. A row that leads
 * to no target gives null, and a mapping without a row gives nullopt. The free functions compare
 * the node's own mappings with those of its parent and of the layout, which setTarget needs before
 * it stores anything.
 */
#include "corvina/Source/Patchlist/Browser/Targets/TargetRows.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsDirectToChannelMIDIParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNameMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"
#include "corvina/Source/Mappings/Lists/WsLooperDataMapping.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mappings/WsSameAsInputMIDIParameterMapping.h"
#include "corvina/Source/Mappings/WsTranslatingMIDIParameterMapping.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "platform/midi/CEv.h"

namespace {

constexpr int octave = 12;

// Throws std::bad_cast if the type does not fit, so the kind has to be checked first.
template <typename Mapping>
const Mapping& as(const WsMapping& mapping)
{
    return dynamic_cast<const Mapping&>(mapping);
}

// Looks at the first slot only. Null if the node has no defaults node.
std::shared_ptr<WsMapping> mappingInLayout(const WsAbstractNode& node, const Key& identity)
{
    const auto defaults = node.defaultsNode();
    return defaults ? defaults->mappingForPluginIdentityAtIndex(identity, 0) : nullptr;
}

// It has the name of the control's message already before the engine plays it.
std::shared_ptr<WsMapping> newSameAsInput(const WsAbstractNode& node, const Key& identity)
{
    const auto mapping = WsSameAsInputMIDIParameterMapping::midiMappingWithIdentity(identity);
    if (const auto inLayout = mappingInLayout(node, identity))
        mapping->setProxiedMapping(inLayout->parameterMapping());
    return mapping;
}

}  // namespace

// The controller class is tested before the selector flag and wins over it. A description that
// lacks both keys gives Value.
TargetUser targetUserOf(const QVariantMap& objectType)
{
    const auto inspector = objectType[WsPluginObjectControllerClassKey].toString();
    if (inspector == "WsPMSDrumPadController")
        return TargetUser::DrumPad;
    if (inspector == "WsPLooperController")
        return TargetUser::Waveform;
    return objectType[WsPluginObjectSelectorTypeKey].toBool() ? TargetUser::List : TargetUser::Value;
}

bool isMappingBlocked(const WsAbstractNode& node, const Key& identity, int slot)
{
    // Empty slots and the empty mapping look the same, but only mappings are stored.
    const auto isMapped = [](const auto& mapping) { return mapping->kind() != WsMapping::Kind::None; };
    const auto inSlots = node.virtualMappingsForPluginIdentity(identity);
    // A slot outside the list counts as not blocked, and so does one that holds a real mapping.
    if (slot < 0 || slot >= inSlots.size() || isMapped(inSlots[slot]))
        return false;
    // Turns the slot into a place among the stored mappings by leaving out the empty-looking slots
    // before it. With a target in slot 0 and slot 1 looking empty, place is 1: an empty mapping
    // stored there means blocked, nothing stored there means free. Two empty-looking slots in a
    // row get the same place, which is why the slot beside a block counts as blocked too.
    const auto place = std::count_if(inSlots.begin(), inSlots.begin() + slot, isMapped);
    const auto stored = node.mappingForPluginIdentityAtIndex(identity, place);
    return stored && !isMapped(stored);
}

WsMapping::Kind kindInLayout(const WsAbstractNode& node, const Key& identity)
{
    const auto mapping = mappingInLayout(node, identity);
    return mapping ? mapping->kind() : WsMapping::Kind::None;
}

bool passesInputOn(const WsAbstractNode& node, const Key& identity)
{
    const auto kind = kindInLayout(node, identity);
    return kind == WsMapping::Kind::AutoAssociate || kind == WsMapping::Kind::TranslatingMIDI;
}

bool passesInputOnByDefault(const WsAbstractNode& node, const Key& identity)
{
    // An effective mapping in the parent also ends the default, even if the node itself has none.
    return passesInputOn(node, identity) && node.parameterMappingsForPluginIdentity(identity).isEmpty()
        && !node.effectiveParameterMappingExistsInParentForIdentity(identity);
}

void setTarget(WsAbstractNode& node, const std::shared_ptr<WsMapping>& target, int slot, const Key& identity)
{
    // Has to run before the target is stored, because afterwards the node has a mapping and the
    // default no longer shows. For an unmapped wheel that gets a target in slot 1, "Same as Input"
    // goes to slot 0 first. A target for slot 0 itself replaces the default.
    if (slot > 0 && passesInputOnByDefault(node, identity))
        node.setMappingAtIndexForPluginIdentity(newSameAsInput(node, identity), 0, identity);
    node.setMappingAtIndexForPluginIdentity(target, slot, identity);
}

// Counts the filled slots before this one: with plug-ins in slots 0 and 2 only, slot 2 is at
// position 1. The first plug-in also gives 0, so the result alone does not tell it from an empty
// slot.
int findVisiblePluginForChannelInSlot(const WsAbstractChannel& channel, int slot)
{
    if (slot < 0 || slot >= channel.numberOfSlots() || !channel.currentPlugInForSlot(slot))
        return 0;
    int position = 0;
    for (int before = 0; before < slot; ++before)
        position += channel.currentPlugInForSlot(before) ? 1 : 0;
    return position;
}

int findVisiblePluginForChannelInPosition(const WsAbstractChannel& channel, int position)
{
    for (int slot = 0; slot < channel.numberOfSlots(); ++slot)
        if (channel.currentPlugInForSlot(slot) && position-- == 0)
            return slot;
    return channel.numberOfSlots();
}

// ---- From the row to the mapping -----------------------------------------------------------------------------------

std::shared_ptr<WsMapping> TargetRows::mappingOf(const TargetRow& row) const
{
    using namespace targetTags;
    const int tag = row.tag;
    if (tag == block)
        return WsNoParameterMapping::emptyMapping();
    if (tag == sameAsInput)
        return newSameAsInput(node, identity);
    if (tag == patchList)
        return WsConcertListMapping::mappingWithEngine(document.corvinaEngine());
    if (tag >= firstAction && tag <= lastAction) {
        const auto script = row.reference.toString();
        // The script action needs a file. Without one the row is the folder of scripts itself, and
        // a directory is a folder inside it.
        const bool isFolder =
            tag - firstAction == int(WsAction::Script) && (script.isEmpty() || isDirectory(script));
        return isFolder ? nullptr
                        : WsActionParameterMapping::actionMappingWithIndexReferenceDocument(
                              tag - firstAction, script, &document);
    }
    if (channels.contains(tag))
        return mappingOfChannel(row);
    return keyboards.contains(tag) ? mappingOfKeyboard(tag) : nullptr;
}

std::shared_ptr<WsMapping> TargetRows::mappingOfChannel(const TargetRow& row) const
{
    using namespace targetTags;
    const int index = channels.indexOf(row.tag);
    // A tag can name a channel that the node does not have: index 5 in a node with three channels
    // gives null.
    if (index >= node.countOfChannels())
        return nullptr;
    const auto& channel = node.objectInChannelsAtIndex(index);
    const int offset = channels.offsetOf(row.tag);
    const auto message = [&](int status, int data) {
        return WsDirectToChannelMIDIParameterMapping::midiMappingWithChannelStatusData(channel, status, data);
    };
    if (offset >= firstStripParameter && offset <= lastStripParameter)
        return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, offset - firstStripParameter);
    // The distance from inputLevel is the parameter index, 0 for the input level itself.
    // rowOfChannel adds it back.
    if (offset == inputLevel || offset == level)
        return WsLevelParameterMapping::levelMappingWithChannelParameterIndex(channel, offset - inputLevel);
    if (offset == channelPressure)
        return message(midi::ChannelPressure, 0);
    if (offset == programChange)
        return message(midi::ProgramChange, 0);
    if (offset == pitchBend)
        return message(midi::PitchBend, 0);
    // Drum pads and other controls share these 128 tags. firstMessage + 60 is note 60 for a pad
    // and controller 60 for a knob.
    if (offset >= firstMessage && offset < firstMessage + 128)
        return message(user == TargetUser::DrumPad ? midi::NoteOn : midi::ControlChange, offset - firstMessage);
    // A plug-in row without a reference is only a folder. Testing for a number instead of for 0
    // matters, because 0 is a valid parameter index.
    bool isNumber = false;
    const int reference = row.reference.toInt(&isNumber);
    if (offset < firstPlugIn || !isNumber)
        return nullptr;

    // For loop regions and looper data this is the slot itself, for the other references the
    // position among the visible plug-ins. With plug-ins in slots 0 and 2, the loops of the second
    // are at firstPlugIn + 2, but its parameters are at firstPlugIn + 1. The two loop references
    // must therefore be handled before the conversion below.
    const int place = offset - firstPlugIn;
    if (reference == loopRegions)
        return WsLoopRegionListMapping::mappingWithChannelSlot(channel, place);
    if (reference == looperData)
        return WsLooperDataMapping::mappingWithChannelSlot(channel, place);
    const int slot = findVisiblePluginForChannelInPosition(*channel, place);
    if (slot >= channel->numberOfSlots())
        return nullptr;
    switch (reference) {
    case bypass: return WsBypassParameterMapping::mappingWithChannelSlot(channel, slot);
    case presetName: return WsPlugInPresetNameMapping::mappingWithChannelSlot(channel, slot);
    case presetNumber: return WsPlugInPresetNumberMapping::mappingWithChannelSlot(channel, slot);
    // Any other number is taken as a parameter index, so the named references have to stay apart
    // from those indexes.
    default: return WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(channel, slot, reference);
    }
}

std::shared_ptr<WsMapping> TargetRows::mappingOfKeyboard(int tag) const
{
    using namespace targetTags;
    const int keyboard = keyboards.indexOf(tag);
    const int offset = keyboards.offsetOf(tag);
    const auto message = [&](int status, int data, bool isOfStrip = false) {
        auto controller = WsController::controllerFromStatusData(status, data);
        // Marks messages from the channel strip folder, so that rowOfKeyboard can lead back to
        // that folder and not to the plain controller of the same number.
        controller.setIsBaseplate(isOfStrip);
        return WsTranslatingMIDIParameterMapping::midiMappingWithIndexAndController(uint32_t(keyboard), controller);
    };
    // For pads the offset is the note number, counted from the base and not from firstMessage.
    // This has to come first, since the tests below read the same offsets as other messages.
    if (user == TargetUser::DrumPad)
        return offset < 128 ? message(midi::NoteOn, offset) : nullptr;
    if (offset == octaveUp || offset == octaveDown)
        return WsKeyboardParameterMapping::keyboardMappingWithEngineIndexAndOffset(
            document.corvinaEngine(), keyboard, offset == octaveUp ? octave : -octave);
    if (offset == channelPressure)
        return message(midi::ChannelPressure, 0);
    if (offset == programChange)
        return message(midi::ProgramChange, 0);
    if (offset == pitchBend)
        return message(midi::PitchBend, 0);
    // Tested before firstMessage because the strip range lies above it and the last test has no
    // upper limit.
    if (offset >= firstStripController) {
        const int parameter = offset - firstStripController;
        // These three, volume, pan and expression in the MIDI standard, go out as control changes,
        // the others as SetParameter.
        const bool isController = parameter == 7 || parameter == 10 || parameter == 11;
        return message(isController ? midi::ControlChange : midi::SetParameter, parameter, true);
    }
    return offset >= firstMessage ? message(midi::ControlChange, offset - firstMessage) : nullptr;
}

// ---- From the mapping to the row -----------------------------------------------------------------------------------

std::optional<TargetRow> TargetRows::rowOf(const WsMapping& mapping) const
{
    using enum WsMapping::Kind;
    switch (mapping.kind()) {
    case None: return TargetRow {targetTags::block};
    case SameAsInput: return TargetRow {targetTags::sameAsInput};
    case ConcertList: return TargetRow {targetTags::patchList};
    case Action: {
        // An empty script becomes an invalid QVariant, so that the result equals a row that was
        // made without a reference.
        const auto script = as<WsActionParameterMapping>(mapping).stringReference();
        return TargetRow {targetTags::firstAction + mapping.index(), script.isEmpty() ? QVariant() : QVariant(script)};
    }
    case Keyboard:
    case TranslatingMIDI: return rowOfKeyboard(mapping);
    // Kinds that belong to no channel end up here too and come back as nullopt.
    default: return rowOfChannel(mapping);
    }
}

std::optional<TargetRow> TargetRows::rowOfChannel(const WsMapping& mapping) const
{
    using namespace targetTags;
    using enum WsMapping::Kind;
    const auto* ofChannel = dynamic_cast<const WsChannelBasedParameterMapping*>(&mapping);
    const auto& nodeChannels = node.channels();
    // Channels are matched by ID, so a channel that has moved within the node gives the tag of its
    // present position. A mapping that is not based on a channel, or has no channel ID, finds
    // nothing.
    const auto found = std::ranges::find_if(nodeChannels, [&](const auto& channel) {
        return ofChannel && ofChannel->channelID() && ofChannel->channelID()->isEqual(*channel->channelID());
    });
    const auto index = found - nodeChannels.begin();
    // Channels from channels.count on have no tags of their own.
    if (found == nodeChannels.end() || index >= channels.count)
        return {};
    const auto& channel = *found;
    const int base = channels.base(int(index));
    // Goes from slot to visible position, the reverse of the lookup in mappingOfChannel.
    const auto plugIn = [&](int slot, int reference) {
        return TargetRow {base + firstPlugIn + findVisiblePluginForChannelInSlot(*channel, slot), reference};
    };
    switch (mapping.kind()) {
    case Baseplate: return TargetRow {base + firstStripParameter + mapping.index()};
    case Level: return TargetRow {base + inputLevel + mapping.index()};
    case Bypass: return plugIn(as<WsBypassParameterMapping>(mapping).bypassSlot(), bypass);
    case PlugInPresetName: return plugIn(as<WsPlugInParameterMapping>(mapping).plugInSlot(), presetName);
    case PlugInPresetNumber: return plugIn(as<WsPlugInParameterMapping>(mapping).plugInSlot(), presetNumber);
    case PlugInParameter: return plugIn(as<WsPlugInParameterMapping>(mapping).plugInSlot(), mapping.index());
    case LoopRegionList:
        // Uses the slot unconverted, as mappingOfChannel expects for both loop references.
        return TargetRow {base + firstPlugIn + as<WsLoopRegionListMapping>(mapping).plugInSlot(), loopRegions};
    case LooperData:
        return TargetRow {base + firstPlugIn + as<WsLooperDataMapping>(mapping).plugInSlot(), looperData};
    case DirectToChannelMIDI: {
        const auto& message = as<WsDirectToChannelMIDIParameterMapping>(mapping);
        switch (message.midiStatus()) {
        case midi::ChannelPressure: return TargetRow {base + channelPressure};
        case midi::ProgramChange: return TargetRow {base + programChange};
        case midi::PitchBend: return TargetRow {base + pitchBend};
        // Notes and controllers share these tags. On the way back, mappingOfChannel chooses
        // between them by user.
        default: return TargetRow {base + firstMessage + message.midiData()};
        }
    }
    default: return {};
    }
}

std::optional<TargetRow> TargetRows::rowOfKeyboard(const WsMapping& mapping) const
{
    using namespace targetTags;
    // Checked before the base is computed, since an index outside the range could give a tag that
    // belongs to something else.
    if (mapping.index() < 0 || mapping.index() >= keyboards.count)
        return {};
    const int base = keyboards.base(mapping.index());
    if (mapping.kind() == WsMapping::Kind::Keyboard) {
        const int offset = as<WsKeyboardParameterMapping>(mapping).offset();
        // The browser has no transpose rows for drum pads, and for other controls only those of
        // one octave up or down.
        if (user == TargetUser::DrumPad || std::abs(offset) != octave)
            return {};
        return TargetRow {base + (offset > 0 ? octaveUp : octaveDown)};
    }
    const auto controller = as<WsTranslatingMIDIParameterMapping>(mapping).controller();
    if (!controller)
        return {};
    // The same tags stand for notes on drum pads, and for other messages on all other controls.
    const bool isNote = controller->type() == WsController::Note;
    if (isNote != (user == TargetUser::DrumPad))
        return {};
    // Swaps firstMessage for firstStripController in the sum below. Strip parameter 7 becomes base
    // + firstStripController + 7, the tag that WsBrowserKeyboardBaseplateItem gives to its row.
    const int stripOffset = controller->isBaseplate() ? firstStripController - firstMessage : 0;
    switch (controller->controllerID()) {
    case WsController::ChannelPressure: return TargetRow {base + channelPressure};
    case WsController::ProgramChange: return TargetRow {base + programChange};
    case WsController::PitchBend: return TargetRow {base + pitchBend};
    default: return TargetRow {base + firstMessage + stripOffset + controller->controllerID()};
    }
}
