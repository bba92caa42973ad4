/*
 * Turns the selected screen control into the first column of a browser, and a chosen row into a
 * stored mapping. reload takes the control's state from the workspace or a describing map and
 * keeps it in the members that childrenAtIndex, selectObject and action read later, so it has to
 * run before them. TargetRows converts in both directions: selectObject looks for the row of a
 * mapping, action makes the mapping of a row. Before action stores a new target it refuses
 * duplicates and asks about a parent's mapping; store then writes to the node and has the browser
 * updated once.
 */
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"

#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Patchlist/Browser/Targets/ActionTargets.h"
#include "corvina/Source/Patchlist/Browser/Targets/ChannelTargets.h"
#include "corvina/Source/Patchlist/Browser/Targets/MIDITargets.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetTags.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Alert.h"
#include "resources/KxResources/KxResources.h"

using namespace targetTags;

namespace {

// Set by selectObject when the row of a parameter is found only with hidden ones listed. It stays
// true after a success, so that the row remains in the list, and goes back to false when the next
// mapping is selected.
constexpr char showHiddenForNow[] = "parameters_ShowHiddenTemp";

// Returns the description of the control that is selected in the workspace, or `object` itself if that is a
// description. Empty if there is none.
QVariantMap controlIn(const QVariant& object)
{
    // With several controls selected, the first one counts; with none, value(0) yields an empty
    // map.
    if (const auto* workspace = browserObjectIn<WsStandardWorkspaceController>(object))
        return workspace->selectedObjects().value(0);
    return object.toMap();
}

// Each mapping to "Same as Input" equals only itself.
bool haveSameTarget(const WsMapping& one, const WsMapping& other)
{
    constexpr auto sameAsInput = WsMapping::Kind::SameAsInput;
    return one.isEqual(other) || (one.kind() == sameAsInput && other.kind() == sameAsInput);
}

}  // namespace

// ---- The selected control ------------------------------------------------------------------------------------------

bool WsMappingParentItem::isValidForObject(const QVariant& object)
{
    // A describing map is accepted whatever it holds. A workspace is accepted only if its first
    // selected control has a mapping controller.
    return object.metaType() == QMetaType::fromType<QVariantMap>()
        || objectIn<WsPMappingController>(controlIn(object)[WsPluginObjectControllerKey]);
}

void WsMappingParentItem::reload(const QVariant& object)
{
    const auto control = controlIn(object);
    const auto node = parent()->document()->currentNode();
    const bool isSelection = browserObjectIn<WsStandardWorkspaceController>(object) != nullptr;
    // A describing map gets no controller here, even if it names one. Then the slot is 0, no
    // parent mapping is assumed, and the row of an empty slot is selected at the end.
    const auto controller =
        isSelection ? objectIn<WsPMappingController>(control[WsPluginObjectControllerKey]) : nullptr;
    m_node = node;
    m_pluginController = controller;
    m_plugin = Key::fromVariant(control[WsPluginObjectIdentityKey]);
    m_user = targetUserOf(control);
    m_hasParentMapping = controller && node && node->effectiveParameterMappingExistsInParentForIdentity(m_plugin);
    // A mapping of its own needs both: one that is active in the node, and a controller that is
    // set to override the parent.
    m_hasMapping =
        controller && node && node->parameterMappingActiveForIdentity(m_plugin) && controller->overrideParent();
    // While the parent's mapping is in force, the control's own one is not, such as one that came with a pasted strip.
    const bool isOwn = controller && !isInherited();
    // Comes last because it reads the members set above. A slot past the end of the mappings gives
    // null, which selects the row of an empty slot.
    selectObject(variantOf(isOwn ? controller->parameterMappings().value(currentMappingIndex()) : nullptr));
}

// The slot whose target the browser shows. It is 0 if the controller is gone or the control came
// as a map.
int WsMappingParentItem::currentMappingIndex() const
{
    const auto controller = m_pluginController.lock();
    return controller ? controller->currentMappingIndex() : 0;
}

// True if the control, without any other mapping, sends its messages to the instruments.
bool WsMappingParentItem::translatesInput() const
{
    const auto node = m_node.lock();
    return node && m_plugin != Key() && !isForLists() && passesInputOn(*node, m_plugin);
}

bool WsMappingParentItem::hasOtherTargets() const
{
    const auto node = m_node.lock();
    auto mappings = node ? node->virtualMappingsForPluginIdentity(m_plugin) : WsMappings();
    // The current slot is taken out by its index, not by comparison. Entries of the kind None are
    // no targets and do not count.
    if (currentMappingIndex() < mappings.size())
        mappings.removeAt(currentMappingIndex());
    return std::ranges::any_of(mappings, [](const auto& other) { return other->kind() != WsMapping::Kind::None; });
}

// Whether the parent's mapping would apply if the current slot were empty. That requires all other slots to be empty.
bool WsMappingParentItem::canLeaveToParent() const
{
    const auto node = m_node.lock();
    if (!node || !m_hasParentMapping)
        return false;
    const auto current = node->virtualMappingForPluginIdentityAtIndex(m_plugin, currentMappingIndex());
    // The current slot alone must account for what the node has stored. If this slot is stored and
    // the node holds 1 mapping, 1 == 1 allows it; with a second slot in use, 2 == 1 fails; with an
    // empty current slot and 1 mapping elsewhere, 1 == 0 fails. A block has the kind None but
    // counts as stored, so it is asked for separately.
    const bool isStored =
        current->kind() != WsMapping::Kind::None || isMappingBlocked(*node, m_plugin, currentMappingIndex());
    return isInherited() || node->parameterMappingsForPluginIdentity(m_plugin).size() == qsizetype(isStored);
}

// ---- The first column ----------------------------------------------------------------------------------------------

WsBrowserItems WsMappingParentItem::childrenAtIndex(int)
{
    // The first row has the tag noMapping in each case, but its title says what an empty slot
    // leads to: the parent's mapping, the patch list, the control's usual messages or nothing. The
    // order of the tests matters, as a parent's mapping comes before the control's own default.
    WsBrowserItems items;
    const auto add = [&](const QString& title, int tag, const char* icon = "Icon_None") {
        items.append(std::make_shared<WsBrowserItem>(parent(), title, tag, PelionImageFromName(icon)));
    };
    const bool translates = translatesInput();
    const bool listsPatches = m_user == TargetUser::List;
    const bool leavesToParent = canLeaveToParent();
    if (leavesToParent) {
        add(tr("Existing Parent Mapping"), noMapping);
        if (!isForLists())
            add(tr("Block Parent Mapping"), block);
    } else if (listsPatches) {
        add(tr("Patch List"), noMapping);
    } else if (translates && currentMappingIndex() == 0 && !hasOtherTargets()) {
        // Passing the input on is the default only for the first slot, and only without other
        // targets; an empty second slot is shown as None.
        add(tr("Same as Input"), noMapping, "Icon_MIDI_Event");
        add(tr("Block"), block);
    } else {
        add(tr("None"), noMapping);
    }
    if (isForLists()) {
        // The noMapping row means the parent's mapping here, so the patch list needs a row with a
        // tag of its own.
        if (listsPatches && leavesToParent)
            add(tr("Patch List"), patchList, "Icon_Patch");
        items.append(std::make_shared<WsMappingLooperChannelsItem>(
            parent(), listsPatches ? tr("Loop Regions") : tr("Waveform"), m_user));
        return items;
    }

    // An empty slot does not mean the input in these cases, so it is offered as a target to be
    // stored.
    if (translates && (leavesToParent || hasOtherTargets()))
        add(tr("Same as Input"), sameAsInput, "Icon_MIDI_Event");
    items.append(std::make_shared<WsBrowserActionsParentItem>(
        parent(), tr("Actions"), actionsFolder, PelionImageFromName("Icon_Folder")));
    items.append(std::make_shared<WsMappingChannelsItem>(parent(), m_node.lock(), m_user));
    items.append(std::make_shared<WsBrowserKeyboardParentItem>(parent(), tr("Send to All"), keyboardsFolder,
        PelionImageFromName("Icon_MIDI_Event_Folder"), MIDITargetPlace {.user = m_user}));
    return items;
}

// ---- The row of a mapping ------------------------------------------------------------------------------------------

std::shared_ptr<WsBrowserItem> WsMappingParentItem::selectObject(const QVariant& object)
{
    // Without a mapping or a node, the row of an empty slot is selected. A null result means that
    // there is no such row, which the steps below use to try the next candidate.
    const auto mapping = objectIn<WsMapping>(object);
    const auto node = m_node.lock();
    const auto select = [this](const TargetRow& row) {
        return parent()->setSelectionWithTagAndReference(row.tag, row.reference);
    };
    if (!mapping || !node)
        return select({noMapping});
    auto& settings = UserSettings::standard();
    // Hidden parameters that were listed for an earlier mapping go away before the new row is
    // looked up.
    settings.setValue(false, showHiddenForNow);
    if (mapping->kind() == WsMapping::Kind::None) {
        // Not every first column has a row for a block, so the row of an empty slot is the
        // fallback.
        const auto found = isMappingBlocked(*node, m_plugin, currentMappingIndex()) ? select({block}) : nullptr;
        return found ? found : select({noMapping});
    }
    const auto row = TargetRows {*parent()->document(), *node, m_plugin, m_user}.rowOf(*mapping);
    if (!row)
        return nullptr;
    if (const auto found = select(*row))
        return found;
    // This may be the default behaviour of a control without a mapping.
    if (row->tag == sameAsInput || row->tag == patchList)
        return select({noMapping});
    if (mapping->kind() != WsMapping::Kind::PlugInParameter)
        return nullptr;
    // The search is repeated with hidden parameters listed as well. If that fails too, the setting
    // is withdrawn, so that the list does not stay longer for nothing.
    settings.setValue(true, showHiddenForNow);
    const auto hidden = select(*row);
    if (!hidden)
        settings.setValue(false, showHiddenForNow);
    return hidden;
}

// ---- Choosing a row ------------------------------------------------------------------------------------------------

bool WsMappingParentItem::action(const WsBrowserRow& row)
{
    const auto node = m_node.lock();
    if (!node || m_plugin == Key())
        return true;
    // Handled before the questions below, since emptying a slot cannot make a duplicate.
    if (row.tag == noMapping) {
        node->convertToVirtualMappingAtIndexForPluginIdentity(currentMappingIndex(), m_plugin);
        return true;
    }
    const TargetRows rows {*parent()->document(), *node, m_plugin, m_user};
    const auto mapping = rows.mappingOf({row.tag, row.reference});
    if (!mapping)
        return true;
    const auto current = node->virtualMappingForPluginIdentityAtIndex(m_plugin, currentMappingIndex());
    if (isDuplicate(*mapping, *current)) {
        Alert alert(Alert::Critical, tr("Parameter already mapped"),
            tr("A parameter can not be mapped multiple times to the same control."));
        alert.setButtons(tr("Cancel"));
        alert.setDontWarnDefaultsKey("dontWarnAgain_mappingAlreadyExists", Alert::Default);
        alert.runModal();
        updateRows();
        return true;
    }
    if (isInherited()) {
        // A program change may have come while the question was open.
        if (!confirmOverride() || parent()->document()->currentNode() != node) {
            updateRows();
            return true;
        }
        // Set before store() writes the mapping, which is meant to take the place of the parent's.
        if (const auto controller = m_pluginController.lock())
            controller->setOverrideParent(true);
        parent()->setReloadBlocked(false);  // the rows have changed
    }
    store(mapping, *current);
    return true;
}

// Choosing the stored target once more is no duplicate, and blocks may repeat. For example, with
// slot 0 on a level and slot 1 on pitch bend, choosing that level is refused for slot 1 but
// accepted for slot 0. The caller must keep the node alive, as action does.
bool WsMappingParentItem::isDuplicate(const WsMapping& mapping, const WsMapping& current) const
{
    if (mapping.kind() == WsMapping::Kind::None || haveSameTarget(mapping, current))
        return false;
    const auto mappings = m_node.lock()->virtualMappingsForPluginIdentity(m_plugin);
    return std::ranges::any_of(mappings, [&](const auto& other) { return haveSameTarget(mapping, *other); });
}

// An answer other than Default counts as a refusal and leaves the parent's mapping in force.
bool WsMappingParentItem::confirmOverride() const
{
    Alert alert(Alert::Warning, tr("Do you want to override the parent mapping?"),
        tr("If you override the existing mapping, it will only be mapped in the current patch. No other patches will "
           "be affected."));
    alert.setButtons(tr("Override"), tr("Cancel"));
    alert.setDontWarnDefaultsKey("dontWarnAgain_OverrideParentMapping", Alert::Default);
    return alert.runModal() == Alert::Default;
}

// Changes to the node can reload the rows through WsBrowserController::update, even between the
// removal of the old mapping and the storing of the new one. Updates are therefore ignored until
// both are done.
void WsMappingParentItem::store(const std::shared_ptr<WsMapping>& mapping, const WsMapping& current)
{
    const auto node = m_node.lock();
    if (!node || !parent()->document())
        return;
    const int index = currentMappingIndex();
    auto* browser = browserController();
    if (browser)
        browser->setIgnoresUpdate(true);
    // Some targets are equal but have different rows. The node would ignore an equal mapping, so remove the old one
    // first.
    const TargetRows rows {*parent()->document(), *node, m_plugin, m_user};
    if (mapping->isEqual(current) && rows.rowOf(*mapping) != rows.rowOf(current))
        node->convertToVirtualMappingAtIndexForPluginIdentity(index, m_plugin);
    setTarget(*node, mapping, index, m_plugin);
    if (browser) {
        // Updates are allowed again first, since update() returns at once while they are ignored.
        browser->setIgnoresUpdate(false);
        browser->update();
    }
}

// Null while there is no document or the document has no window, so callers test the result.
WsBrowserController* WsMappingParentItem::browserController() const
{
    const auto* window = parent()->document() ? parent()->document()->mainWindowController() : nullptr;
    return window ? &window->browserController() : nullptr;
}

// Selects the row of the stored mapping again.
void WsMappingParentItem::updateRows() const
{
    parent()->setReloadBlocked(false);
    if (auto* browser = browserController())
        browser->update();
}
