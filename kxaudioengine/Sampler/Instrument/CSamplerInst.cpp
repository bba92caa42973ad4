/*
 * Manages an instrument's zones, groups and files in owning lists, and derives from them what
 * playback and the display use. Additions and removals go through insert and RemoveObject, which
 * also refresh the counts in the record. An object flagged as deleted stays in its list, so
 * pointers to it hold until CheckDeletedObjects clears the references and destroys it. Once edits
 * are finished, CompileMatrix updates the groups' masks, fits the zones to their loaded samples,
 * publishes a new ZoneMatrix if the instrument is in use, and assigns display rows.
 */
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"

#include <algorithm>
#include <bitset>
#include <unordered_set>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/Instrument/UniqueNames.h"
#include "kxaudioengine/Sampler/VSL.h"
#include "platform/base/TextEncoding.h"

CSamplerInst::CSamplerInst(bool doRegister)
    : CSamplerObject(kType, sizeof data, 0), m_matrix(ZoneMatrix::players())
{
    auto* manager = doRegister ? CMDPelionInterface::GetMDSamplerInstManager() : nullptr;
    // Without a manager the number is 0, so the name becomes "Instrument #1".
    setName(defaultSamplerName("Instrument", manager ? manager->RegisterInstrument(this) : 0));
}

CSamplerInst::~CSamplerInst()
{
    // Gives up the instrument's own use first, while all members still exist.
    if (hasOwnUse)
        DecRefCount();
    // Members are destroyed after this body, so the matrix is withdrawn while the objects it was
    // built from are still alive.
    m_matrix.publish(nullptr);
    if (vslHandle)
        gVSL_Interface.load()->VSLDispose(vslHandle);
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        manager->UnregisterInstrument(this);
}

std::string CSamplerInst::CreateInstNameWithoutExtension() const
{
    // The comparison below is case-sensitive: "Strings.ovt" becomes "Strings", but "Strings.OVT"
    // stays as it is.
    auto text = m_file.IsValid() ? m_file.GetFileName() : name();
    if (text.ends_with(kInstrumentExtension))
        text.resize(text.size() - kInstrumentExtension.size());
    return text;
}

void CSamplerInst::CreateInstNameWithoutExtension(char* text) const
{
    const auto whole = m_file.IsValid() ? m_file.GetFileName() : name();
    // One byte less than the buffer, which leaves room for the terminating zero written below.
    const auto shown = firstCharacters(withoutInstrumentExtension(whole), header.name.size() - 1);
    const auto end = shown.copy(text, shown.size());
    text[end] = '\0';
}

// ---- the objects

std::span<CSamplerInst::Objects> CSamplerInst::lists(Long type)
{
    // Any negative type selects all lists. Otherwise type 1 is m_lists[0], type 2 is m_lists[1]
    // and so on. The instrument's own type and types past the last list give an empty span, so
    // loops over the result simply do nothing.
    if (type < 0)
        return m_lists;
    if (type == kSamplerInst || type > kNumSamplerLists)
        return {};
    return std::span(m_lists).subspan(size_t(type) - 1, 1);
}

std::span<const CSamplerInst::Objects> CSamplerInst::lists(Long type) const
{
    return const_cast<CSamplerInst*>(this)->lists(type);
}

void CSamplerInst::Count()
{
    for (size_t i = 0; i < std::size(m_lists); ++i)
        data.counts[i] = Long(m_lists[i].size());
}

// With all lists selected, the index is tried in each list in turn, and the first list that is
// long enough supplies the object.
CSamplerObject* CSamplerInst::FindObject(Long type, Long index) const
{
    for (const auto& list : lists(type)) {
        if (index >= 0 && index < Long(list.size()))
            return list[size_t(index)].get();
    }
    return nullptr;
}

Long CSamplerInst::FindIndex(Long type, const CSamplerObject* object) const
{
    for (const auto& list : lists(type)) {
        const auto found = std::ranges::find(list, object, &std::unique_ptr<CSamplerObject>::get);
        // The position counts deleted objects that come before this one, so it can be passed to
        // FindObject with the object's own type.
        if (object && found != list.end() && !object->isDeleted())
            return Long(found - list.begin());
    }
    return -1;
}

// One above the highest id rather than the number of objects: ids 0, 1 and 5 give 6, and an empty
// list gives 0. Deleted objects count as long as they are in the list.
Long CSamplerInst::GetNextIndex(Long type) const
{
    Long next = 0;
    for (const auto& list : lists(type)) {
        for (const auto& object : list)
            next = std::max(next, object->header.id + 1);
    }
    return next;
}

void CSamplerInst::insert(std::unique_ptr<CSamplerObject> object, bool sorted)
{
    // The type is not checked here, so it must be one that has a list.
    auto& list = m_lists[object->type() - 1];
    auto place = list.end();
    if (sorted && object->type() == kSamplerFile) {
        const auto pathOf = [](const auto& file) { return static_cast<const CSamplerFile&>(*file).data.path.data(); };
        // Inserts before the first file whose path is greater, so a file with an equal path goes
        // after the existing one. This yields a sorted list only if the list was sorted before.
        place = std::ranges::find_if(
            list, [&](const auto& other) { return compareIgnoringCase(pathOf(other), pathOf(object)) > 0; });
    }
    list.insert(place, std::move(object));
    Count();
    header.flags |= kObjectModified;
}

// Ownership passes to the caller; a discarded result destroys the object. Returns null, and
// changes nothing, if the object is in no list.
std::unique_ptr<CSamplerObject> CSamplerInst::RemoveObject(CSamplerObject* object)
{
    for (auto& list : m_lists) {
        const auto found = std::ranges::find(list, object, &std::unique_ptr<CSamplerObject>::get);
        if (found == list.end())
            continue;
        auto removed = std::move(*found);
        list.erase(found);
        Count();
        header.flags |= kObjectModified;
        return removed;
    }
    return nullptr;
}

void CSamplerInst::SetObjectFlags(Long type, uint32_t flags, uint32_t ifAll)
{
    for (const auto& list : lists(type)) {
        for (const auto& object : list) {
            // With `ifAll` 0 the condition holds for every object of the type.
            if ((object->header.flags & ifAll) == ifAll)
                object->header.flags |= flags;
        }
    }
}

Long CSamplerInst::DelObjectFlags(Long type, uint32_t flags)
{
    Long changed = 0;
    for (const auto& list : lists(type)) {
        for (const auto& object : list) {
            // An object that has just some of the flags keeps them and is not counted.
            if ((object->header.flags & flags) != flags)
                continue;
            object->header.flags &= ~flags;
            ++changed;
        }
    }
    return changed;
}

CSamplerFile* CSamplerInst::FindFile(const CFileRef& file) const
{
    for (auto& own : all<CSamplerFile>()) {
        if (own.Compare(file))
            return &own;
    }
    return nullptr;
}

CSamplerGroup* CSamplerInst::groupWithReference(Long reference) const
{
    for (auto& group : all<CSamplerGroup>()) {
        if (group.reference == reference)
            return &group;
    }
    return nullptr;
}

CSamplerInst::ZonesOfFiles CSamplerInst::zonesOfFiles() const
{
    ZonesOfFiles zones;
    for (auto& zone : all<CSamplerZone>()) {
        // Files without a living zone get no entry, so look them up with find or contains rather
        // than assume that they are present.
        if (!zone.isDeleted() && zone.file)
            zones[zone.file].push_back(&zone);
    }
    return zones;
}

Long CSamplerInst::CheckZoneUsesObject(const CSamplerObject* object, bool clear)
{
    return checkReferences([=](const CSamplerObject* other) { return other == object; }, clear);
}

// Returns how many zones and groups refer to one of these objects, and optionally clears the references.
Long CSamplerInst::checkReferences(const std::function<bool(const CSamplerObject* object)>& isMeant, bool clear)
{
    // Zones flagged as deleted are counted too, as they still hold their pointers. A zone that
    // matches with both its group and its file counts twice.
    Long uses = 0;
    const auto check = [&](auto*& reference, int32_t& index) {
        if (!reference || !isMeant(reference))
            return;
        ++uses;
        // Pointer and stored index are cleared together, so that both say "none".
        if (clear) {
            reference = nullptr;
            index = -1;
        }
    };
    for (auto& zone : all<CSamplerZone>()) {
        check(zone.group, zone.data.groupIndex);
        check(zone.file, zone.data.fileIndex);
    }
    for (auto& group : all<CSamplerGroup>())
        check(group.linked, group.data.linkedIndex);
    return uses;
}

void CSamplerInst::CheckDeletedObjects()
{
    // References are cleared before the objects are destroyed. In the other order zones and groups
    // would be left with dangling pointers, and the predicate itself would read freed memory.
    const auto end = [&](const auto& isUnwanted) {
        checkReferences([&](const CSamplerObject* object) { return isUnwanted(*object); }, true);
        for (auto& list : m_lists) {
            if (std::erase_if(list, [&](const auto& object) { return isUnwanted(*object); }) > 0)
                header.flags |= kObjectModified;
        }
    };
    end([](const CSamplerObject& object) { return object.isDeleted(); });
    // Collected after the first pass, when deleted zones are gone. A file whose last zone has just
    // been destroyed is therefore removed in the same call.
    std::unordered_set<const CSamplerObject*> used;
    for (const auto& zone : all<CSamplerZone>())
        used.insert(zone.file);
    end([&](const CSamplerObject& object) { return object.type() == kSamplerFile && !used.contains(&object); });
    Count();
}

// Sets the flag but destroys nothing; that takes a later CheckDeletedObjects. A group that is used
// by a zone flagged as deleted still counts as used.
Long CSamplerInst::RemoveUnusedGroups()
{
    std::unordered_set<const CSamplerGroup*> used;
    for (const auto& zone : all<CSamplerZone>())
        used.insert(zone.group);
    Long removed = 0;
    for (auto& group : all<CSamplerGroup>()) {
        if (group.isDeleted() || used.contains(&group))
            continue;
        group.header.flags |= kObjectDeleted;
        ++removed;
    }
    return removed;
}

void CSamplerInst::EnsureUniqueNameForObject(CSamplerObject* object)
{
    // FindIndex also turns away deleted objects and those of other instruments, whose names need
    // not differ from the ones here.
    if (!object || (object->type() != kSamplerZone && object->type() != kSamplerGroup)
        || FindIndex(object->type(), object) < 0)
        return;
    std::vector<std::string> others;
    for (const auto& other : m_lists[object->type() - 1]) {
        // Names of deleted objects are free to be used again.
        if (other.get() != object && !other->isDeleted())
            others.push_back(other->name());
    }
    object->setName(uniqueNameForCopy(object->name(), others, object->header.name.size() - 1));
}

std::vector<CSamplerZone*> CSamplerInst::CopyLastPlayedZonesReferences() const
{
    const int key = playing.lastKey;
    // Velocity 0 is treated as 1, the lowest that a range is compared with.
    const int velocity = std::clamp<int>(playing.lastVelocity, 1, 127);
    std::vector<CSamplerZone*> zones;
    for (auto& zone : all<CSamplerZone>()) {
        const auto& own = zone.data;
        const auto* group = zone.livingGroup();
        const bool hasKey = key >= own.keyLow && key <= own.keyHigh;
        // A zone's velocity range counts only if its flag is set, whereas the range of a living
        // group applies in any case. With velocity 90, a zone from 1 to 64 without the flag
        // matches, unless its group ends below 90.
        const bool hasVelocity
            = !(own.flags & kZoneVelocityOn) || (velocity >= own.velocityLow && velocity <= own.velocityHigh);
        const bool isInGroup = !group || (velocity >= group->data.velocityLow && velocity <= group->data.velocityHigh);
        if (!zone.isDeleted() && hasKey && hasVelocity && isInGroup)
            zones.push_back(&zone);
    }
    return zones;
}

Long CSamplerInst::TouchSampleMemory() const
{
    Long sum = 0;
    for (const auto& file : all<CSamplerFile>())
        sum += file.TouchMemory();
    return sum;
}

// ---- playing

void CSamplerInst::CompileMatrix()
{
    // Masks and zone ranges are brought up to date first, as the ZoneMatrix is then built from
    // this instrument as it stands.
    for (auto& group : all<CSamplerGroup>())
        group.CompileSelectByBitMask();
    // Without users no matrix is published, but the masks and display rows are still updated.
    if (isInUse()) {
        for (auto& zone : all<CSamplerZone>()) {
            // The length is applied only to zones whose file has audio; the others keep their
            // ranges.
            if (!zone.isDeleted() && zone.file && zone.file->audio())
                zone.fitInto(zone.file->data.length);
        }
        m_matrix.publish(std::make_unique<ZoneMatrix>(*this));
    }
    layOutRows();
}

// Puts each zone into the first row in which all its keys are free. Zones with keys 0 to 59, 48 to
// 72 and 60 to 127, in this order, get rows 0, 1 and 0.
void CSamplerInst::layOutRows()
{
    constexpr size_t kNumRows = 140;
    using Keys = std::bitset<ZoneMatrix::kNumKeys>;
    std::array<Keys, kNumRows> rows;
    const auto place = [&](CSamplerZone& zone) {
        Keys keys;
        for (int key = std::max<int>(zone.data.keyLow, 0); key <= zone.data.keyHigh; ++key)
            keys.set(size_t(key));
        const auto free = std::ranges::find_if(rows, [&](const Keys& row) { return (row & keys).none(); });
        // If all rows are occupied at these keys, the zone keeps its previous row.
        if (free == rows.end())
            return;
        *free |= keys;
        zone.displayRow = Long(free - rows.begin());
    };

    // By group; zones without a group come last.
    std::unordered_map<const CSamplerGroup*, std::vector<CSamplerZone*>> zones;
    // Zones of a deleted group are filed under null, and so are placed with those that have no
    // group.
    for (auto& zone : all<CSamplerZone>()) {
        if (!zone.isDeleted())
            zones[zone.livingGroup()].push_back(&zone);
    }
    const auto placeZonesOf = [&](const CSamplerGroup* group) {
        for (auto* zone : zones[group])
            place(*zone);
    };
    // Goes through the group list rather than the map, whose order is unspecified, so the rows
    // follow the order of the groups.
    for (const auto& group : all<CSamplerGroup>())
        placeZonesOf(&group);
    placeZonesOf(nullptr);
}
