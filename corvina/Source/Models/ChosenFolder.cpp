/*
 * Remembers a folder by its number and by the permissions that limit who could exchange it, and
 * converts both to and from a property list. stored() and from() mirror each other, as do
 * storedLimits() and limitsFrom(), so a change to one side's keys or order needs the same change
 * on the other.
 */
#include "corvina/Source/Models/ChosenFolder.h"

#include <sys/stat.h>

#include <map>

#include "platform/base/OthersAccess.h"

namespace {

constexpr const char* numberKey = "number";
constexpr const char* createdKey = "created";
constexpr const char* limitsKey = "limits";

// An access control list, by the numbers of its users or groups.
QVariantMap storedList(const std::map<uint32_t, uint8_t>& list)
{
    QVariantMap stored;
    // Keys of a QVariantMap are strings, so "1000" sorts before "501" here; the std::map in
    // listFrom() is in numeric order again.
    for (const auto& [number, rights] : list)
        stored[QString::number(number)] = int(rights);
    return stored;
}

std::map<uint32_t, uint8_t> listFrom(const QVariantMap& stored)
{
    std::map<uint32_t, uint8_t> list;
    for (const auto& [number, rights] : stored.asKeyValueRange())
        list[number.toUInt()] = uint8_t(rights.toUInt() & Permissions::All);
    return list;
}

}  // namespace

bool ChosenFolder::isMoreClosedThan(const HeldFolder& folder) const
{
    // The same folder gives false, even if its permissions have changed since it was chosen.
    return folder.numberOf({}) != m_number && isMoreOpen(folder, m_limits);
}

ChosenFolder ChosenFolder::from(const QVariantMap& stored)
{
    ChosenFolder folder;
    // A missing entry reads as 0, and missing limits as an empty list.
    folder.m_number.number = stored[numberKey].toULongLong();
    folder.m_number.created = stored[createdKey].toLongLong();
    folder.m_limits = limitsFrom(stored[limitsKey].toList());
    return folder;
}

QVariantMap ChosenFolder::stored() const
{
    return {{numberKey, QString::number(m_number.number)}, {createdKey, QString::number(m_number.created)},
        {limitsKey, storedLimits(m_limits)}};
}

QVariantList storedLimits(const std::vector<Permissions>& limits)
{
    QVariantList list;
    // The QVariant around the inner list matters: appending a bare QVariantList would join its
    // elements to the outer one, so two folders would give ten entries instead of two.
    for (const auto& folder : limits)
        list.append(QVariant(QVariantList {
            folder.owner, folder.group, folder.mode(), storedList(folder.users), storedList(folder.groups)}));
    return list;
}

std::vector<Permissions> limitsFrom(const QVariantList& stored)
{
    std::vector<Permissions> limits;
    for (const auto& folder : stored) {
        const auto numbers = folder.toList();
        // The positions are those of storedLimits(): owner, group, mode, users, groups. The
        // directory type is added to the mode, so octal 0750 becomes 040750.
        auto access = Permissions::ofMode(
            S_IFDIR | numbers.value(2).toUInt(), numbers.value(0).toUInt(), numbers.value(1).toUInt());
        access.users = listFrom(numbers.value(3).toMap());
        access.groups = listFrom(numbers.value(4).toMap());
        limits.push_back(access);
    }
    return limits;
}
