// The path in the browser that leads to the target of a mapping.
#include <QFileInfo>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"
#include "corvina/Source/Mappings/WsKeyboardParameterMapping.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Patchlist/Browser/Targets/ActionTargets.h"
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "resources/KxResources/KxResources.h"

namespace {

MappingPathStep step(const QString& text, const char* icon) { return {text, PelionImageFromName(icon)}; }

}  // namespace

// Builds the path from the mapping alone, from the outermost folder to the target, without opening
// a column. The slot index matters only for the empty mapping, which by itself does not tell
// whether a slot is blocked, inherited or left to the control's default. The path is empty if
// there is no mapping, or if a keyboard is transposed by anything but one octave.
MappingPath WsMappingParentItem::browserPathForMappingPluginAtIndexDocument(
    const std::shared_ptr<WsMapping>& mapping, const Key& identity, int index, const WsDocument& document)
{
    using enum WsMapping::Kind;
    const auto node = document.currentNode();
    const auto driving = mapping ? mapping->parameterMapping() : nullptr;
    const auto name = driving ? driving->name() : QString();
    // Reads driving without a test, as toKeyboard does with mapping. Both may therefore run only
    // after the null check below, and channel only for kinds that have a parameter mapping.
    const auto channel = [&] { return step(driving->channelStripName(), "Icon_ChannelStrips"); };
    const auto toKeyboard = [&](const MappingPathStep& last) {
        const auto& manager = document.workspaceManager();
        // Asks for index + 1 names, so that index 2 asks for three. An index outside the list
        // gives an empty title.
        const auto keyboards = manager ? manager->keyboardObjectNamesMin(mapping->index() + 1) : QStringList();
        return MappingPath {step(tr("Send to All"), "Icon_MIDI_Event_Folder"),
            step(keyboards.value(mapping->index()), "Icon_Folder"), last};
    };
    if (!mapping)
        return {};
    const bool isInherited = node && node->isParentMappingInForceForIdentity(identity);
    const MappingPath ofParent {step(tr("Existing Parent Mapping"), "Icon_None")};
    switch (mapping->kind()) {
    case ConcertList: return isInherited ? ofParent : MappingPath {step(tr("Patch List"), "Icon_Folder")};
    case LoopRegionList: return isInherited ? ofParent : MappingPath {step(tr("Loop Regions"), "Icon_Folder")};
    case LooperData: return isInherited ? ofParent : MappingPath {{tr("Waveform")}};
    // The order decides. A block set in this node comes before what the parent maps, and that
    // comes before what the control does by itself. The defaults are shown for slot 0 only, so
    // further empty slots do not repeat them.
    case None: {
        if (node && isMappingBlocked(*node, identity, index))
            return {step(tr("Block Parent Mapping"), "Icon_None")};
        if (isInherited)
            return ofParent;
        // Only the node's own mappings are tested here, because an inherited one has already
        // returned above.
        if (node && index == 0 && kindInLayout(*node, identity) == ConcertList
            && node->parameterMappingsForPluginIdentity(identity).isEmpty())
            return {step(tr("Patch List"), "Icon_Folder")};
        if (node && index == 0 && passesInputOnByDefault(*node, identity))
            return {step(tr("Same as Input"), "Icon_MIDI_Event")};
        return {step(name, "Icon_None")};
    }
    case DirectToChannelMIDI: {
        const auto controller = driving->controller();
        const bool isNote = controller && controller->type() == WsController::Note;
        // A note is titled by the controller's display value, other messages by the name of the
        // mapping.
        return {channel(), step("MIDI", "Icon_MIDI_Event_Folder"),
            step(isNote ? tr("Note: %1").arg(controller->displayValue()) : name, "Icon_MIDI_Event")};
    }
    case PlugInParameter:
    case Bypass:
    case PlugInPresetName:
    case PlugInPresetNumber: {
        const auto& ofPlugIn = dynamic_cast<const WsPlugInParameterMapping&>(*mapping);
        // Without a plug-in the step keeps its place in the path, with an empty title.
        const auto plugIn = ofPlugIn.plugIn();
        return {channel(),
            step(plugIn ? plugIn->shortName() : QString(),
                ofPlugIn.plugInSlot() == 0 ? "Icon_Plugin_Create" : "Icon_Plugin_Distortion"),
            step(name, "Icon_ChannelStrips")};
    }
    case Baseplate:
    case Level: return {channel(), step(name, "Icon_ChannelStrips")};
    case Keyboard: {
        const int offset = dynamic_cast<const WsKeyboardParameterMapping&>(*mapping).offset();
        if (offset == 12)
            return toKeyboard(step(tr("Transpose Octave Up"), "Icon_Transpose_Up"));
        // Other offsets have no row in the browser, and rowOfKeyboard returns nothing for them
        // either.
        return offset == -12 ? toKeyboard(step(tr("Transpose Octave Down"), "Icon_Transpose_Down")) : MappingPath();
    }
    case TranslatingMIDI: return toKeyboard(step(name, "Icon_MIDI_Event"));
    case SameAsInput:
    case PassThrough:
    case AutoAssociate: return {step(name, "Icon_MIDI_Event")};
    case Action: {
        const auto& action = dynamic_cast<const WsActionParameterMapping&>(*mapping);
        const auto display = displayOfAction(action.actionIndex());
        MappingPath path {step(tr("Actions"), "Icon_Folder"), {display.name, display.image}};
        // A script adds a third step for its file, titled without the folder and the last suffix:
        // "Fade.Out.scpt" becomes "Fade.Out". The cell is used only to get the file's icon.
        if (action.action() == WsAction::Script) {
            WsBrowserCell cell;
            cell.setSmallIconForFile(action.stringReference());
            path.append({QFileInfo(action.stringReference()).completeBaseName(), cell.iconImage});
        }
        return path;
    }
    }
    // Reached by a kind without a case above: a single step with the mapping's name and no icon.
    return {{name}};
}
