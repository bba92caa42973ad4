/*
 * Finds a plug-in afresh on each call from its document, strip instance and slot number, and
 * passes the request on: to the slot's editing object for editors and windows, to its Lv2Node for
 * files and window support, or to the slot itself for instruments. A slot that isn't found, or
 * lacks the part in question, gives null, false or an empty result. When the editing object says
 * that a plug-in's own window changed settings, the idle, close and check functions post
 * plugInChangedInWindowNotification with the strip and slot.
 */
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"

#include <filesystem>

#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Notices.h"

using namespace pelion;
using std::filesystem::path;

KxDSPEditor* PnPlugInEditor(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found && found->editing() ? &found->editing()->editor() : nullptr;
}

void PnPlugInCloseEditor(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    // Goes straight to the editing object, because asking for the editor could open one merely to
    // close it.
    if (const PlugInSlot* found = slotAt(document, instance, slot); found && found->editing())
        found->editing()->closeEditor();
}

// ---- Third-party plug-ins

namespace {

Lv2Node* lv2NodeAt(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    // The cast gives null for an empty slot as well as for a plug-in of another kind, so callers
    // need a single check.
    return found ? dynamic_cast<Lv2Node*>(found->plugIn()) : nullptr;
}

SlotEditing* editingAt(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->editing() : nullptr;
}

}  // namespace

bool PnPlugInIsStuck(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const auto* editing = editingAt(document, instance, slot);
    return editing && editing->isStuck();
}

bool PnPlugInHasOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const auto* node = lv2NodeAt(document, instance, slot);
    return node && node->about().hasOwnWindow;
}

bool PnPlugInOpenOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot, uintptr_t parent,
    std::function<void(int width, int height)> resize)
{
    auto* editing = editingAt(document, instance, slot);
    return editing && editing->openWindow(parent, std::move(resize));
}

void PnPlugInReportEdits(PNDOCUMENT document)
{
    if (!document)
        return;
    {
        // The inner block ends the lock before reportChanges() runs, so the document's reports are
        // not made while MIDI is locked out.
        const MidiLock lock;
        pelion::SlotEditing::passOnReports();
    }
    document->reportChanges();
}

bool PnPlugInIdleOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot, bool runsWithProgram)
{
    auto* editing = editingAt(document, instance, slot);
    // Asked before the window idles, so the change is posted even if idleWindow() then returns
    // false.
    if (editing && editing->hasChangedByMessages())
        notices::post(plugInChangedInWindowNotification, document, {instance, slot});
    return editing && editing->idleWindow(runsWithProgram);
}

void PnPlugInCloseOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    auto* editing = editingAt(document, instance, slot);
    // The result of closeWindow() tells whether there is a change to post, not whether a window
    // was closed.
    if (editing && editing->closeWindow())
        notices::post(plugInChangedInWindowNotification, document, {instance, slot});
}

void PnPlugInCheckOwnWindows(PNDOCUMENT document)
{
    if (!document)
        return;
    // Changes are gathered first and posted afterwards, since an observer that alters strips or
    // slots would otherwise upset the loops below.
    std::vector<PnPlugInChange> changes;
    for (const auto& [instance, strip] : document->strips()) {
        for (int number = 0; const auto& slot : strip->plugInSlots) {
            if (slot && slot->editing() && slot->editing()->hasChangedInWindow())
                changes.push_back({instance, number});
            // Empty slots are counted too: if slot 0 is empty and slot 1 has changed, the change
            // is {instance, 1}.
            ++number;
        }
    }
    for (const auto& change : changes)
        notices::post(plugInChangedInWindowNotification, document, change);
}

std::vector<PnPlugInFile> PnPlugInFiles(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    std::vector<PnPlugInFile> files;
    if (const auto* node = lv2NodeAt(document, instance, slot)) {
        for (auto& path : node->playedFiles())
            files.push_back({node->about().files[files.size()].name, std::move(path), false});
    }
    if (const auto* found = slotAt(document, instance, slot); found && found->takesAudioFiles()) {
        const auto played = PnPlugInUsedFiles(document, instance, slot);
        files.push_back({"Audio File", played.empty() ? std::string() : played.front(), true});
    }
    return files;
}

bool PnPlugInSetFile(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& path)
{
    // Such a slot offers one file, hence index 0 only. PnPlugInLoadFile() returns 0 on success.
    if (const auto* found = slotAt(document, instance, slot); found && found->takesAudioFiles())
        return index == 0 && PnPlugInLoadFile(document, instance, slot, path) == 0;
    auto* node = lv2NodeAt(document, instance, slot);
    // A negative index must be refused before the cast, which would turn -1 into a huge number.
    if (!node || index < 0 || !node->playFile(size_t(index), path))
        return false;
    document->knownFiles.others.insert(path);
    return true;
}

std::string PnPlugInWindowTitle(PNDOCUMENT document, int32_t instance)
{
    return document && document->callbacks.pluginWindowTitle ? document->callbacks.pluginWindowTitle(instance) : "";
}

std::string PnPlugInUserSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& name)
{
    const auto insert = PnInsertGet(document, instance, slot);
    const auto* record = insert ? PnPlugInRecordAt(insert->plugIn) : nullptr;
    // The length of 2 makes the null character part of the search; without it the literal would
    // end after the slash. Refusing a leading dot also rules out "..".
    if (!record || name.empty() || name.starts_with('.') || name.find_first_of({"/\0", 2}) != std::string::npos)
        return {};
    const path folder = PnPlugInSettingFolder(insert->plugIn, true);
    // A disk that doesn't answer could block the main thread, so the folder is left alone then.
    // Errors are ignored, and the path is returned even if the folder could not be created.
    if (std::error_code error; doesDiskAnswer(folder))
        create_directories(folder, error);
    const auto extension = "." + PnPlugInSettingExtension(insert->plugIn);
    return folder / (name.ends_with(extension) ? name : name + extension);
}

// ---- Samplers

bool PnPlugInTakesInstruments(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found && found->takesInstruments();
}

std::string PnPlugInInstrumentPath(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->instrumentPath() : "";
}

std::string PnPlugInTriedPath(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const PlugInSlot* found = slotAt(document, instance, slot);
    return found ? found->triedPath() : "";
}

bool PnSamplerInstrumentsAreArriving() { return PnRuntime::shared().instruments.areArriving(); }
