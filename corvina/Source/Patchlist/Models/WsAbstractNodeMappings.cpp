// The mappings of the screen controls on a node.
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsNoParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelMappings.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "platform/base/Log.h"

namespace {

// Own and effective lists both come out of the dictionary as variants, and this is where they
// become typed lists that the rest of the code can compare and edit.
WsMappings mappingsIn(const QVariant& list)
{
    const auto mappings = objectsIn<WsMapping>(list);
    return {mappings.begin(), mappings.end()};
}

// Gives null both for an empty slot and for a mapping of another kind, since a dynamic cast of
// null is null. Callers therefore need no null test of their own. The pointer is borrowed from the
// shared one.
WsChannelBasedParameterMapping* channelBased(const std::shared_ptr<WsMapping>& mapping)
{
    return dynamic_cast<WsChannelBasedParameterMapping*>(mapping.get());
}

// A mapping without a channel ID matches no channel, so it is never listed for one.
bool drives(const std::shared_ptr<WsMapping>& mapping, const WsChannelID& channel)
{
    const auto* ofChannel = channelBased(mapping);
    return ofChannel && ofChannel->channelID() && ofChannel->channelID()->isEqual(channel);
}

// -1 stands for a missing parameter mapping as well as for a missing controller, so two mappings
// without a controller count as having the same channel.
int32_t midiChannelOf(WsMapping& mapping)
{
    const auto parameter = mapping.parameterMapping();
    const auto controller = parameter ? parameter->controller() : std::nullopt;
    return controller ? controller->channelID() : -1;
}

// Mappings of channels are activated and deactivated with their node, so nodes cannot share them.
std::shared_ptr<WsMapping> copyToStore(const std::shared_ptr<WsMapping>& mapping)
{
    // The mapping must not be null here. The setters make sure of that by calling canBeStored
    // first.
    return channelBased(mapping) ? channelBased(mapping)->distinctCopy() : mapping->copy();
}

// The order of the tests matters: the null test has to come before index() is called. A mapping of
// a channel parameter also needs an index other than -1. Callers skip what fails here and store
// nothing for it.
bool canBeStored(const std::shared_ptr<WsMapping>& mapping, const Key& identity)
{
    return satisfied(identity != Key(), "pluginIdentity") && satisfied(mapping != nullptr, "newParameterMapping")
        && satisfied(!channelBased(mapping) || !channelBased(mapping)->isChannelParameter() || mapping->index() != -1,
            "![newParameterMapping isKindOfClass:[WsAbstractChannelParameterMapping class]] || "
            "[newParameterMapping index] != -1");
}

}  // namespace

// ---- Reading ----

WsMappings WsAbstractNode::parameterMappingsForPluginIdentity(const Key& identity) const
{
    // Only the node's own mappings, without those of its folders and without empty slots.
    // Positions in this list are therefore not slot numbers: with the slots [empty, A], A has
    // index 0 here but sits in slot 1.
    return mappingsIn(m_engineNode->parameterMappingMap()->objectsForKey(identity));
}

// An index outside the list gives null.
std::shared_ptr<WsMapping> WsAbstractNode::mappingForPluginIdentityAtIndex(const Key& identity, qsizetype index) const
{
    return parameterMappingsForPluginIdentity(identity).value(index);
}

// The slots are put together from two stores: the mappings in the engine node's dictionary and the
// places of the empty slots in m_virtualMappings. The result is a value. Editing methods change
// their copy of it and hand it to changeSlots, which alone compares, registers undo and stores.
MappingSlots WsAbstractNode::slotsForIdentity(const Key& identity) const
{
    const auto emptySlots = m_virtualMappings.find(identity);
    const bool hasNone = emptySlots == m_virtualMappings.end();
    return MappingSlots(
        parameterMappingsForPluginIdentity(identity), hasNone ? std::nullopt : std::optional(*emptySlots));
}

// The result is never empty and holds no null. A control without slots gives one placeholder, and
// the slots [A, empty] give [A, placeholder].
WsMappings WsAbstractNode::virtualMappingsForPluginIdentity(const Key& identity) const
{
    auto mappings = slotsForIdentity(identity).all();
    if (mappings.isEmpty())
        mappings.append(nullptr);
    std::ranges::replace(mappings, nullptr, WsNoParameterMapping::emptyMapping());
    return mappings;
}

std::shared_ptr<WsMapping> WsAbstractNode::virtualMappingForPluginIdentityAtIndex(
    const Key& identity, qsizetype slot) const
{
    const auto mappings = virtualMappingsForPluginIdentity(identity);
    // Slot 0 always passes, because the list has at least one entry. Any other slot outside the
    // list is logged and answered with the placeholder instead of null.
    if (slot >= 0 && slot < mappings.size())
        return mappings[slot];
    logMessage("virtual index (%d) not less than count (%d)", int(slot), int(mappings.size()));
    return WsNoParameterMapping::emptyMapping();
}

WsMappings WsAbstractNode::effectiveParameterMappingsForPluginIdentity(const Key& identity) const
{
    return mappingsIn(m_engineNode->parameterMappingMap()->effectiveObjectsForKey(identity));
}

bool WsAbstractNode::effectiveParameterMappingExistsForPluginIdentity(const Key& identity) const
{
    return m_engineNode->parameterMappingMap()->effectiveObjectExistsForKey(identity);
}

// Asks the folder for its effective mapping, not just its own, so a mapping further up counts too.
// A node without a folder has nothing to inherit.
bool WsAbstractNode::effectiveParameterMappingExistsInParentForIdentity(const Key& identity) const
{
    const auto folder = parent();
    return folder && folder->effectiveParameterMappingExistsForPluginIdentity(identity);
}

bool WsAbstractNode::isParentMappingInForceForIdentity(const Key& identity) const
{
    // The override alone does not hide the folder's mapping; the node must also have a mapping of
    // its own. With the override set and an empty list, hasOwn is false and the parent's mapping
    // stays in force.
    const bool hasOwn =
        overrideParentMappingForIdentity(identity) && !parameterMappingsForPluginIdentity(identity).isEmpty();
    return !hasOwn && effectiveParameterMappingExistsInParentForIdentity(identity);
}

KeySet WsAbstractNode::effectiveMappedPluginIdentities() const
{
    return m_engineNode->parameterMappingMap()->effectiveMappedKeys();
}

bool WsAbstractNode::overrideParentMappingForIdentity(const Key& identity) const
{
    return m_engineNode->parameterMappingMap()->overrideForKey(identity);
}

// Here, unlike in isParentMappingInForceForIdentity, the override is enough, even if the node's
// own list is empty.
bool WsAbstractNode::parameterMappingActiveForIdentity(const Key& identity) const
{
    return overrideParentMappingForIdentity(identity) || !effectiveParameterMappingExistsInParentForIdentity(identity);
}

std::shared_ptr<WsAbstractNode> WsAbstractNode::nodeOverridingForObjectType(const QVariantMap& objectType)
{
    const auto folder = parent();
    if (!folder)
        return nullptr;
    const auto identity = Key::fromVariant(objectType["WsPluginObjectIdentityKey"]);
    const auto setting = objectType["WsPluginObjectPrimaryLookupKey"].toString();
    // The search starts at the folder's engine node, so what this node itself stores plays no part
    // in finding the owner.
    auto& above = *folder->engineNode();
    // Without a setting the question is who owns the control's mapping. With one, it is who owns
    // that setting in the control's own dictionary.
    const auto owner = setting.isEmpty()
        ? above.parameterMappingMap()->ownerForEffectiveObjectForKey(identity)
        : above.dictForIdentity(identity)->ownerForEffectiveObjectForKey(setting);
    if (!owner)
        return nullptr;
    // The owner is an engine node, but callers need the model node. Walking up from this node
    // finds the one that wraps it, or null if none on the way does.
    for (auto node = self(this); node; node = node->parent())
        if (node->engineNode() == owner)
            return node;
    return nullptr;
}

KeySet WsAbstractNode::pluginIdentitiesForParameterMapping(const std::shared_ptr<WsMapping>& mapping) const
{
    const auto identities = m_engineNode->parameterMappingMap()->reverseMapObjectForKey(mapping);
    return {identities.keyBegin(), identities.keyEnd()};
}

KeySet WsAbstractNode::effectivePluginIdentitiesForParameterMapping(const std::shared_ptr<WsMapping>& mapping) const
{
    return m_engineNode->parameterMappingMap()->effectiveReverseKeysForObject(mapping);
}

WsMappingsByIndex WsAbstractNode::parameterMappingsByIndexForChannel(const WsAbstractChannel& channel) const
{
    return parameterMappingsByIndexForChannelID(*channel.channelID());
}

// Keeps the position each mapping has in the stored list, gaps included. If the channel drives A
// and C in [A, B, C], the entry is {0: A, 2: C}. Controls without a match get no entry at all,
// because found[identity] is touched only on a match.
WsMappingsByIndex WsAbstractNode::parameterMappingsByIndexForChannelID(const WsChannelID& id) const
{
    WsMappingsByIndex found;
    const auto lists = m_engineNode->parameterMappingMap()->_dictionaryEntries();
    for (const auto& [identity, list] : lists.asKeyValueRange()) {
        const auto mappings = mappingsIn(list);
        for (qsizetype index = 0; index < mappings.size(); ++index)
            if (drives(mappings[index], id))
                found[identity].insert(index, mappings[index]);
    }
    return found;
}

WsMappingsByIdentity WsAbstractNode::parameterMappingsForChannel(const WsAbstractChannel& channel) const
{
    WsMappingsByIdentity found;
    const auto byIndex = parameterMappingsByIndexForChannel(channel);
    for (const auto& [identity, mappings] : byIndex.asKeyValueRange())
        found.insert(identity, mappings.values());
    return found;
}

// Leaves out controls that the hardware setup does not know. Without a document or a setup there
// is nothing to compare with, and all mappings are returned.
WsMappingsByIdentity WsAbstractNode::activeParameterMappingsForChannel(const WsAbstractChannel& channel) const
{
    auto found = parameterMappingsForChannel(channel);
    if (const auto setup = m_document ? m_document->hardwareSetup() : nullptr)
        found.removeIf([&](const auto& entry) { return !setup->pluginIdentityExists(entry.key()); });
    return found;
}

// ---- Changing ----

bool WsAbstractNode::changeSlots(MappingSlots controlSlots, const Key& identity, const QString& actionName)
{
    // Repeated mappings go before the comparison, so an edit that only repeats a mapping counts as
    // no change. In that case false is returned and no undo step appears.
    controlSlots.removeRepeatedMappings();
    const auto old = slotsForIdentity(identity);
    if (controlSlots == old)
        return false;
    // The old slots are captured by value before anything is stored. Undoing runs restoreSlots,
    // which comes back through changeSlots and so registers the opposite step, which serves as
    // redo.
    registerUndo([node = self(this), old, identity] { node->restoreSlots(old, identity); }, actionName);
    storeSlots(controlSlots, identity);
    // A target can follow the first one in a part of its range only. When the first one goes, or all others, it covers
    // all of it.
    const auto before = old.mappings(), after = controlSlots.mappings();
    // Null if no mapping is left or if the first one is of another type; the block below is then
    // skipped.
    const auto next = std::dynamic_pointer_cast<WsParameterMapping>(after.value(0));
    const bool isLeftAlone = after.size() == 1 && before.size() > 1;
    // The mapping must have been there before, so a newly added one keeps its graph. Going from
    // [A, B] to [B] or from [A, B, C] to [B, C] clears B's graph, while moving from [A, B] to [B,
    // A] keeps it. That before contains after[0] also guarantees that before[0] exists.
    if (next && next->graphFollowsFirstTarget() && before.contains(after[0])
        && (isLeftAlone || !after.contains(before[0]))) {
        // Serves both directions: an empty graph switches following off, and a stored one switches
        // it on again.
        const auto setGraph = [next](const TransformGraph& graph) {
            next->setScalingGraph(graph);
            next->setGraphFollowsFirstTarget(!graph.isEmpty());
            next->setGraphIsRelative(false);
        };
        // The stored graph is read into the undo step before the call below clears it.
        registerUndo([setGraph, graph = next->storedGraph()] { setGraph(graph); }, actionName);
        setGraph({});
    }
    return true;
}

// Replaces the mappings but keeps the control's empty slots where they are. The undo step has no
// name of its own.
void WsAbstractNode::changeMappings(const WsMappings& mappings, const Key& identity)
{
    changeSlots(MappingSlots(mappings, slotsForIdentity(identity).emptySlots()), identity, {});
}

// The plain storing step, without undo or notifications. Mappings are compared by pointer, so an
// equal copy counts as new: the old object is forgotten and the copy is followed. Those that stay
// are left alone, which keeps their observation and their tie to the channel.
void WsAbstractNode::storeSlots(const MappingSlots& controlSlots, const Key& identity)
{
    const auto before = parameterMappingsForPluginIdentity(identity);
    const auto after = controlSlots.mappings();
    for (const auto& mapping : before)
        if (!after.contains(mapping))
            forgetMapping(mapping);
    m_engineNode->parameterMappingMap()->setObjectsForKey(listOf(after), identity);
    for (const auto& mapping : after)
        if (!before.contains(mapping))
            followMapping(mapping);
    // A control without empty slots has no entry, which is how slotsForIdentity recognizes that
    // there are none.
    if (const auto emptySlots = controlSlots.emptySlots())
        m_virtualMappings.insert(identity, *emptySlots);
    else
        m_virtualMappings.remove(identity);
}

// The node's mappings refer to channels of the concert from which it was copied. The new channels bring their own
// mappings, into the same slots. This is no edit: the other mappings of a control stay as they are.
void WsAbstractNode::exchangeChannelMappingsAfterCopying()
{
    // Storing the remaining mappings without empty slots removes the control's entry from
    // m_virtualMappings. The copy taken here is put back at the end, once the new channels have
    // brought their mappings.
    const auto emptySlots = m_virtualMappings;
    const auto lists = channelMappings();
    for (const auto& [identity, former] : lists.asKeyValueRange()) {
        auto others = parameterMappingsForPluginIdentity(identity);
        others.removeIf([&](const auto& mapping) { return former.contains(mapping); });
        storeSlots(MappingSlots(others), identity);
        parameterMappingDidChangeForPluginIdentity(nullptr, identity);
    }
    channelMappings::bringBack(*this, channels(), channelMappings::Order::AsBefore);
    m_virtualMappings = emptySlots;
}

void WsAbstractNode::restoreSlots(const MappingSlots& controlSlots, const Key& identity)
{
    willRestoreMappings();
    // Has to be read before changeSlots, or the loop below would compare the restored slots with
    // themselves and post nothing.
    const auto before = slotsForIdentity(identity);
    changeSlots(controlSlots, identity, {});
    for (qsizetype slot = 0; slot < controlSlots.all().size(); ++slot)
        if (controlSlots.mappingAt(slot) != before.mappingAt(slot))
            postSlotChange(slot, identity);
    parameterMappingDidChangeForPluginIdentity(nullptr, identity);
    if (const auto engine = this->engine())
        engine->reconfigureNodes();
}

void WsAbstractNode::postSlotChange(qsizetype slot, const Key& identity)
{
    post(mappingDidChangeNotification, {identity, slot, virtualMappingForPluginIdentityAtIndex(identity, slot)});
}

// A null mapping means that the control as a whole has changed. The last value posted is false
// only while a mapping is being moved.
void WsAbstractNode::parameterMappingDidChangeForPluginIdentity(
    const std::shared_ptr<WsMapping>& mapping, const Key& identity)
{
    post(effectiveMappingChangedNotification, {identity, mapping, !m_isMovingMapping});
    updateEngine();
}

// Nodes with own mappings for the control ignore a change further up.
void WsAbstractNode::inheritedMappingDidChange(const std::shared_ptr<WsMapping>& mapping, const Key& identity)
{
    if (parameterMappingsForPluginIdentity(identity).isEmpty())
        parameterMappingDidChangeForPluginIdentity(mapping, identity);
}

void WsAbstractNode::setMappingAtIndexForPluginIdentity(
    const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity)
{
    if (!canBeStored(mapping, identity))
        return;
    auto controlSlots = slotsForIdentity(identity);
    // The old mapping tells a repeated setting from a real change, and it also chooses the name of
    // the undo step. The other slots are checked separately, with this one emptied, so that the
    // mapping is not found equal to the one it replaces.
    const auto old = controlSlots.mappingAt(slot);
    auto others = controlSlots;
    others.makeEmpty(slot);
    // Mappings that transpose the same keyboard are equal, even if their steps differ. So are those that pass a
    // controller on, even if their channels differ, but the channel decides whether a note is named as a drum.
    const bool isSetAgain = old && old->isEqual(*mapping) && mapping->kind() != WsMapping::Kind::Keyboard
        && !(mapping->kind() == WsMapping::Kind::AutoAssociate && midiChannelOf(*old) != midiChannelOf(*mapping));
    // Nothing is stored if the mapping is already in this slot or in another one of the control.
    // Listeners still learn of the attempt.
    if (isSetAgain || others.hasEqualMapping(*mapping)) {
        post(mappingWasSetAgainNotification, {identity, slot, mapping});
        return;
    }
    const auto stored = copyToStore(mapping);
    // One past the last slot is allowed and appends. With two slots, 5 becomes 2 and -1 becomes 0.
    slot = std::clamp<qsizetype>(slot, 0, controlSlots.all().size());
    controlSlots.set(slot, stored);
    changeSlots(controlSlots, identity, old ? tr("Change Parameter Mapping") : tr("Map Parameter"));
    // The value is saved for the stored copy, not for the mapping that was passed in.
    if (const auto driving = stored->parameterMapping())
        savedValues::save(*driving);
    postSlotChange(slot, identity);
    parameterMappingDidChangeForPluginIdentity(stored, identity);
}

void WsAbstractNode::insertParameterMappingAtVirtualIndexForPluginIdentity(
    const std::shared_ptr<WsMapping>& mapping, qsizetype slot, const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    // canBeStored comes first because the comparison dereferences the mapping. An equal mapping is
    // skipped silently here, whereas setMappingAtIndexForPluginIdentity posts a notification.
    if (!canBeStored(mapping, identity) || controlSlots.hasEqualMapping(*mapping))
        return;
    const auto stored = copyToStore(mapping);
    controlSlots.insert(slot, stored);
    changeSlots(controlSlots, identity, tr("Add Mapping"));
    parameterMappingDidChangeForPluginIdentity(stored, identity);
}

void WsAbstractNode::removeVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    // Must be asked before the slot is removed, since afterwards the number belongs to the next
    // slot.
    const bool isEmpty = !controlSlots.mappingAt(slot);
    controlSlots.remove(slot);
    changeSlots(controlSlots, identity, isEmpty ? tr("Remove Empty Mapping") : tr("Remove Mapping"));
    parameterMappingDidChangeForPluginIdentity(nullptr, identity);
}

// Turns inherited mappings into the node's own, as copies, so later edits here do not reach the
// folder. The control's former slots, empty ones included, are replaced entirely.
void WsAbstractNode::takeOverParentMappingsForIdentity(const Key& identity)
{
    WsMappings mappings;
    for (const auto& mapping : effectiveParameterMappingsForPluginIdentity(identity))
        mappings.append(copyToStore(mapping));
    changeSlots(MappingSlots(mappings), identity, tr("Map Parameter"));
    for (const auto& mapping : mappings)
        if (const auto driving = mapping->parameterMapping())
            savedValues::save(*driving);
    updateEngine();
}

void WsAbstractNode::newVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    controlSlots.addEmpty(slot);
    changeSlots(controlSlots, identity, tr("Add Empty Mapping"));
    updateEngine();
}

void WsAbstractNode::deleteVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    // Only an empty slot is taken out. If the slot holds a mapping, the slots go to changeSlots as
    // they were.
    if (!controlSlots.mappingAt(slot))
        controlSlots.take(slot);
    changeSlots(controlSlots, identity, tr("Remove Mapping"));
    parameterMappingDidChangeForPluginIdentity(nullptr, identity);
}

void WsAbstractNode::moveVirtualMappingAtIndexToIndexForPluginIdentity(
    qsizetype from, qsizetype to, const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    controlSlots.move(from, to);
    if (!changeSlots(controlSlots, identity, tr("Move Parameter Mapping")))
        return;
    // The flag is up only during the notification below, whose last value is then false. The
    // rollback restores the former value on every way out.
    const QScopedValueRollback moving(m_isMovingMapping, true);
    parameterMappingDidChangeForPluginIdentity(nullptr, identity);
}

void WsAbstractNode::convertToVirtualMappingAtIndexForPluginIdentity(qsizetype slot, const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    // A control without slots still shows one placeholder, so slot 0 is accepted even then. Higher
    // numbers must be existing slots.
    if (slot >= std::max<qsizetype>(controlSlots.all().size(), 1))
        return;
    controlSlots.makeEmpty(slot);
    changeSlots(controlSlots, identity, tr("Remove Mapping"));
    parameterMappingDidChangeForPluginIdentity(nullptr, identity);
    postSlotChange(slot, identity);
}

void WsAbstractNode::removeAllParameterMappingsForPluginIdentity(const Key& identity)
{
    auto controlSlots = slotsForIdentity(identity);
    // Runs from the last slot to the first, so that removing one does not shift those still to
    // come.
    for (auto slot = controlSlots.all().size(); slot-- > 0;)
        controlSlots.remove(slot);
    if (changeSlots(controlSlots, identity, tr("Unmap Parameter")))  // nothing changes while the Delete key repeats
        parameterMappingDidChangeForPluginIdentity(nullptr, identity);
}

void WsAbstractNode::removeParameterMapping(const std::shared_ptr<WsMapping>& mapping)
{
    const auto identities = pluginIdentitiesForParameterMapping(mapping);
    for (const auto& identity : identities) {
        // The search runs over all slots because the removal expects a slot number, which counts
        // empty slots too. These are null, hence the test before isEqual.
        const auto controlSlots = slotsForIdentity(identity).all();
        const auto isSame = [&](const auto& other) { return other && other->isEqual(*mapping); };
        const auto slot = std::ranges::find_if(controlSlots, isSame) - controlSlots.begin();
        removeVirtualMappingAtIndexForPluginIdentity(slot, identity);
    }
    // The folder does the same and passes the call on, so the mapping disappears from all levels
    // above as well.
    if (const auto folder = parent())
        folder->removeParameterMapping(mapping);
}

// Mappings that cannot be stored are left out, and the others are stored as copies. The control's
// empty slots stay.
void WsAbstractNode::setParameterMappingsForPluginIdentity(const WsMappings& mappings, const Key& identity)
{
    WsMappings stored;
    for (const auto& mapping : mappings)
        if (canBeStored(mapping, identity))
            stored.append(copyToStore(mapping));
    changeMappings(stored, identity);
    parameterMappingDidChangeForPluginIdentity(nullptr, identity);
}

// ---- Several screen controls at once ----

void WsAbstractNode::setParameterMappingsByIndexForPluginIdentities(const WsMappingsByIndex& mappings)
{
    for (const auto& [identity, byIndex] : mappings.asKeyValueRange()) {
        MappingSlots own(parameterMappingsForPluginIdentity(identity));
        // Runs from the highest index down, because taking one out shifts those behind it. Taking
        // 2 and then 0 from [A, B, C] leaves [B]; the other way round, index 2 would no longer
        // exist. A null entry asks for removal.
        for (auto entry = byIndex.end(); entry != byIndex.begin();) {
            --entry;
            if (!*entry)
                own.take(entry.key());
            else if (canBeStored(*entry, identity))
                own.set(entry.key(), copyToStore(*entry));
        }
        // The indexes count stored mappings only, so the work is done without empty slots.
        // changeMappings adds them again.
        changeMappings(own.mappings(), identity);
    }
    mappingsDidChange(mappings);
}

void WsAbstractNode::addParameterMappingsByIndexForPluginIdentities(const WsMappingsByIndex& mappings)
{
    for (const auto& [identity, byIndex] : mappings.asKeyValueRange()) {
        MappingSlots own(parameterMappingsForPluginIdentity(identity));
        // Here the indexes are taken in rising order, so each is a position in the finished list:
        // adding {0: X, 2: Y} to [A] gives [X, A, Y].
        for (const auto& [index, mapping] : byIndex.asKeyValueRange())
            if (canBeStored(mapping, identity) && !own.hasEqualMapping(*mapping))
                own.insert(index, copyToStore(mapping));
        changeMappings(own.mappings(), identity);
    }
    mappingsDidChange(mappings);
}

// Called after all controls have been changed, so listeners see the finished state. It passes on
// the caller's mappings, not the stored copies, and null for entries that were removed.
void WsAbstractNode::mappingsDidChange(const WsMappingsByIndex& mappings)
{
    for (const auto& [identity, byIndex] : mappings.asKeyValueRange())
        for (const auto& mapping : byIndex)
            parameterMappingDidChangeForPluginIdentity(mapping, identity);
}

void WsAbstractNode::removeParameterMappingsByIndexForPluginIdentities(const WsMappingsByIndex& mappings)
{
    WsMappingsByIdentity removed;
    for (const auto& [identity, byIndex] : mappings.asKeyValueRange()) {
        const auto own = parameterMappingsForPluginIdentity(identity);
        for (const auto& [index, mapping] : byIndex.asKeyValueRange()) {
            // All mappings are looked up before any is removed, since removal shifts the indexes.
            // What stands at the index is what gets removed; the mapping passed in only serves as
            // a check, and null skips that check.
            const auto found = own.value(index);
            satisfied(!mapping || (found && found->isEqual(*mapping)),
                "[[(NSDictionary *)mappingsForIdentity objectForKey:indexNumber] isEqual:oldMapping]");
            if (found)
                removed[identity].append(found);
        }
    }
    removeParameterMappingsForPluginIdentities(removed);
    if (const auto engine = this->engine())
        engine->reconfigureNodes();
}

void WsAbstractNode::removeParameterMappingsForPluginIdentities(const WsMappingsByIdentity& mappings)
{
    for (const auto& [identity, removed] : mappings.asKeyValueRange()) {
        auto own = parameterMappingsForPluginIdentity(identity);
        // Compares with isEqual, so an equal copy is enough to find the mapping. A mapping that is
        // not found is reported and the others are still removed.
        for (const auto& mapping : removed)
            satisfied(own.removeIf([&](const auto& other) { return other->isEqual(*mapping); }), "index != NSNotFound");
        changeMappings(own, identity);
        parameterMappingDidChangeForPluginIdentity(nullptr, identity);
    }
}

// ---- Ties between mappings and channels ----

WsMappingsByIdentity WsAbstractNode::channelMappings() const
{
    WsMappingsByIdentity found;
    const auto lists = m_engineNode->parameterMappingMap()->_dictionaryEntries();
    for (const auto& [identity, list] : lists.asKeyValueRange())
        for (const auto& mapping : mappingsIn(list))
            if (channelBased(mapping))
                found[identity].append(mapping);
    return found;
}

// Looks among the node's own channels first and then upwards through the folders, since a mapping
// can refer to a channel of a folder. Null if no level knows the channel.
std::shared_ptr<WsAbstractChannel> WsAbstractNode::channelOf(const WsChannelBasedParameterMapping& mapping) const
{
    const auto id = mapping.channelID();
    const auto own = id ? channelForChannelID(*id) : nullptr;
    const auto folder = parent();
    return own || !folder ? own : folder->channelOf(mapping);
}

void WsAbstractNode::setChannelMappingsAwake(bool areAwake)
{
    // Remembered so that mappings added later are woken, or left asleep, like those already here;
    // followMapping and forgetMapping read it.
    m_areChannelMappingsAwake = areAwake;
    const auto lists = channelMappings();
    for (const auto& mappings : lists)
        for (const auto& mapping : mappings) {
            auto& ofChannel = *channelBased(mapping);
            if (const auto channel = channelOf(ofChannel))
                areAwake ? ofChannel.awakeInChannel(channel) : ofChannel.sleepInChannel();
        }
}

// storeSlots follows only the mappings it adds. This one covers those that are already in the
// dictionary.
void WsAbstractNode::followAllMappings()
{
    const auto lists = channelMappings();
    for (const auto& mappings : lists)
        for (const auto& mapping : mappings)
            followMapping(mapping);
}

void WsAbstractNode::followMapping(const std::shared_ptr<WsMapping>& mapping)
{
    auto* ofChannel = channelBased(mapping);
    if (!ofChannel)
        return;
    if (const auto channel = m_areChannelMappingsAwake ? channelOf(*ofChannel) : nullptr)
        ofChannel->awakeInChannel(channel);
    // The observer holds bare pointers to the node and the mapping, so it must not outlive either.
    // forgetMapping ends it by erasing the entry. There is one entry per mapping object, however
    // many controls use it.
    m_mappingObservations[mapping] = mapping->observeKeys([this, changed = mapping.get()](const QString& key) {
        if (key == "name" || key == "targetName" || key == "patchChangeBehavior")
            showAgain(Object::self(changed));
    });
    mapping->resetInputController();
}

void WsAbstractNode::forgetMapping(const std::shared_ptr<WsMapping>& mapping)
{
    auto* ofChannel = channelBased(mapping);
    if (!ofChannel)
        return;
    m_mappingObservations.erase(mapping);
    if (m_areChannelMappingsAwake && channelOf(*ofChannel))
        ofChannel->sleepInChannel();
}

// Refreshes each control of this node that uses the mapping. Without an engine there is nothing to
// refresh.
void WsAbstractNode::showAgain(const std::shared_ptr<WsMapping>& mapping) const
{
    const auto engine = this->engine();
    if (!engine)
        return;
    const auto identities = pluginIdentitiesForParameterMapping(mapping);
    for (const auto& identity : identities)
        engine->calculateThreadUpdateParameterWithIdentityReloading(mapping, identity, true);
}

// ---- After reading ----

void WsAbstractNode::optimizeNode()
{
    const auto setup = m_document ? m_document->hardwareSetup() : nullptr;
    if (!setup)
        return;
    const auto map = m_engineNode->parameterMappingMap();
    const auto lists = map->_dictionaryEntries();
    // Controls that have only empty slots are missing from the dictionary, so their identities are
    // added from m_virtualMappings.
    const KeySet identities = KeySet(lists.keyBegin(), lists.keyEnd())
        + KeySet(m_virtualMappings.keyBegin(), m_virtualMappings.keyEnd());
    // Gives each place its own channel mapping object. If two controls shared one, removing it
    // from the first would end its observation and put it to sleep for the second too. The first
    // place met keeps the original, so the bare pointers in the set stay valid.
    QSet<const WsMapping*> met;
    map->setOptimizingNode(true);
    for (const auto& identity : identities) {
        const auto mappings = parameterMappingsForPluginIdentity(identity);
        for (auto index = mappings.size(); index-- > 0;) {
            const auto& mapping = mappings[index];
            if (!channelBased(mapping))
                continue;
            if (!met.contains(mapping.get())) {
                met.insert(mapping.get());
                continue;
            }
            const auto own = copyToStore(mapping);
            map->setObjectAtIndexForKey(own, size_t(index), identity);
            // The copy went straight into the dictionary, past storeSlots, so it has to be
            // followed here. The original is not forgotten, because it still stands in another
            // place.
            followMapping(own);
        }
    }
    map->setOptimizingNode(false);

    const auto vanished = identities - setup->pluginIdentitiesFiltering(identities);
    // Storing no slots removes both the mappings and the empty slots of controls that the setup no
    // longer returns. Going through storeSlots leaves no undo step.
    for (const auto& identity : vanished)
        storeSlots(MappingSlots(), identity);
    // Settings are checked separately, because a control can have settings without having any
    // mapping or slot.
    const auto withSettings = m_engineNode->_uiPluginDataDictIdentities();
    m_engineNode->removePluginAttributesForIdentities(withSettings - setup->pluginIdentitiesFiltering(withSettings));
}
