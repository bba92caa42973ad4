/*
 * Builds the browser rows for the MIDI messages a control can send. Each folder adds offsets from
 * targetTags to its own tag, and TargetRows later takes a chosen tag apart by the same offsets, so
 * the numbering here has to agree with mappingOfChannel and mappingOfKeyboard. The place handed to
 * a folder decides which names it asks for and whether a keyboard offers notes or controllers.
 */
#include "corvina/Source/Patchlist/Browser/Targets/MIDITargets.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsMIDINames.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "resources/KxResources/KxResources.h"

using namespace targetTags;

std::shared_ptr<WsBrowserItem> WsMIDIBrowserItem::itemForMessage(const QString& name, int tag) const
{
    const bool isUnused = name.startsWith('-');
    // The marker is cut from the title, so "-Foo" appears as a disabled "Foo".
    auto item = std::make_shared<WsBrowserItem>(
        parent(), isUnused ? name.mid(1) : name, tag, PelionImageFromName("Icon_MIDI_Event"));
    item->setEnabled(!isUnused);
    return item;
}

WsBrowserItems WsBrowserMIDIParentItem::childrenAtIndex(int)
{
    WsBrowserItems items {
        itemForMessage(tr("Pitch Bend"), tag() + pitchBend),
        itemForMessage(tr("Channel Pressure"), tag() + channelPressure),
        itemForMessage(tr("Program Change"), tag() + programChange),
    };
    // Counts on for disabled names too, because the distance from firstMessage is the number that
    // gets sent: the eighth name has firstMessage + 7 and stands for controller 7.
    int message = firstMessage;
    for (const auto& name : WsMIDIControllerNames(place().port, place().channel))
        items.append(itemForMessage(name, tag() + message++));
    return items;
}

WsBrowserItems WsBrowserMIDINotesParentItem::childrenAtIndex(int)
{
    WsBrowserItems items;
    int message = firstMessage;
    // Numbers rise while rows are prepended, so note 0 ends up at the bottom.
    for (const auto& name : WsMIDINoteNames(place().port, place().channel))
        items.prepend(itemForMessage(name, tag() + message++));
    return items;
}

// ---- Keyboards -----------------------------------------------------------------------------------------------------

// The selected keyboard is listed even if it is no longer in the layout.
WsBrowserItems WsBrowserKeyboardParentItem::childrenAtIndex(int)
{
    const auto manager = parent()->document() ? parent()->document()->workspaceManager() : nullptr;
    if (!manager)
        return {};
    WsBrowserItems items;
    // A selected keyboard with index 3 asks for at least four names. The list is then cut to
    // keyboards.count, beyond which there are no tags.
    const int selected = keyboards.indexOf(parent()->selectionTag());
    for (const auto& name : manager->keyboardObjectNamesMin(std::max(selected + 1, 1)).mid(0, keyboards.count)) {
        const int base = keyboards.base(int(items.size()));
        const auto title = tr("%1 Destinations").arg(name);
        const auto icon = PelionImageFromName("Icon_MIDI_Event");
        if (place().user == TargetUser::DrumPad)  // its notes begin at the base
            items.append(std::make_shared<WsBrowserMIDINotesParentItem>(
                parent(), title, base - firstMessage, icon, place()));
        else
            items.append(std::make_shared<WsBrowserKeyboardItem>(parent(), title, base, icon, place()));
    }
    return items;
}

bool WsBrowserKeyboardParentItem::mayHoldTagAtIndex(int tag, int) { return keyboards.contains(tag); }

WsBrowserItems WsBrowserKeyboardItem::childrenAtIndex(int index)
{
    const auto folder = PelionImageFromName("Icon_Folder");
    // Both folders take the keyboard's own tag, so that their rows count from the same base as the
    // messages listed beside them.
    return WsBrowserItems {
               std::make_shared<WsBrowserKeyboardActionsParentItem>(parent(), tr("Actions"), tag(), folder),
               std::make_shared<WsBrowserKeyboardBaseplateItem>(
                   parent(), tr("Channel Strip Parameters"), tag(), folder, MIDITargetPlace {.user = place().user}),
           }
        + WsBrowserMIDIParentItem::childrenAtIndex(index);
}

bool WsBrowserKeyboardItem::mayHoldTagAtIndex(int tag, int)
{
    // Compares keyboards, not rows, so a tag inside either subfolder matches as well.
    return keyboards.indexOf(tag) == keyboards.indexOf(this->tag());
}

WsBrowserItems WsBrowserKeyboardActionsParentItem::childrenAtIndex(int)
{
    return {
        std::make_shared<WsBrowserItem>(
            parent(), tr("Transpose Octave Up"), tag() + octaveUp, PelionImageFromName("Icon_Transpose_Up")),
        std::make_shared<WsBrowserItem>(
            parent(), tr("Transpose Octave Down"), tag() + octaveDown, PelionImageFromName("Icon_Transpose_Down")),
    };
}

WsBrowserItems WsBrowserKeyboardBaseplateItem::childrenAtIndex(int)
{
    WsBrowserItems items;
    int parameter = firstStripController;
    for (const auto& name : WsMIDIBaseplateControllerNames(place().port, place().channel)) {
        if (!name.startsWith('-'))
            items.append(itemForMessage(name, tag() + parameter));
        // Counts skipped names too, or the rows after them would stand for the wrong parameter.
        ++parameter;
    }
    return items;
}
