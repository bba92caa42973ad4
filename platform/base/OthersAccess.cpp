#include "platform/base/OthersAccess.h"

#include <sys/stat.h>
#include <unistd.h>

#include <utility>

namespace {

// Those of `others` who can surely get to what is in a folder. `folders` has its permissions and those of all above it.
Permissions thoseWhoReach(const std::vector<Permissions>& folders, Permissions others)
{
    for (const auto& permissions : folders)
        others = others.asClosedAs(permissions, Permissions::Reach);
    return others;
}

// The rights of those in `before` who are missing in `after`, apart from single users.
uint8_t rightsLost(const Permissions& before, const Permissions& after)
{
    uint8_t lost = (after.ofOthers ? 0 : before.ofOthers) | (after.ofGroup ? 0 : before.ofGroup);
    for (const auto& [group, rights] : before.groups)
        lost |= after.groups.contains(group) ? 0 : rights;
    return lost;
}

// Those of `others` who can perhaps get to what is in the folder. Who is one of all others in an inner folder may get
// through the outer one as its owner or by its group: that of a band is often closed to everybody else.
Permissions thoseWhoMayReach(const std::vector<Permissions>& folders, Permissions others)
{
    const auto top = Permissions::of(std::filesystem::path("/")).value_or(Permissions());
    for (auto permissions : folders) {
        permissions.ofOwner = Permissions::All;  // he can take any right that he lacks
        auto next = others.asClosedAs(permissions, Permissions::Reach);
        const auto lost = rightsLost(others, next);
        const auto add = [&](auto& list, auto id, uint8_t rights) {
            if (lost && (rights & Permissions::Reach))
                list[id] |= lost;
        };
        const auto open = permissions.ofOtherPeople();
        // Containers show the administrator as somebody else, who owns the top folder.
        if (open.owner != ::geteuid() && open.owner != 0 && open.owner != top.owner)
            add(next.users, open.owner, open.ofOwner);
        if (open.group != 0 && open.group != top.group)
            add(next.groups, open.group, open.ofGroup);
        for (const auto& [user, rights] : open.users)
            add(next.users, user, rights);
        for (const auto& [group, rights] : open.groups)
            add(next.groups, group, rights);
        others = std::move(next);
    }
    return others;
}

// Adds the owner of a folder, who can do this with all that is in it.
Permissions withOwner(Permissions others, uint8_t rights)
{
    if (others.owner != ::geteuid() && others.owner != 0)
        others.users[others.owner] = rights;
    return others;
}

// Those of `others` who can surely write into the folder.
Permissions thoseWhoFill(const std::vector<Permissions>& folders, const Permissions& others)
{
    return thoseWhoReach(folders, folders.empty() ? others : others.asClosedAs(folders.front(), Permissions::Write));
}

// Those of `deleters` who can delete files of this user in the folder.
Permissions thoseWhoDelete(const std::vector<Permissions>& folders, const Permissions& deleters)
{
    auto present = thoseWhoFill(folders, deleters);
    if (!folders.empty() && (folders.front().special & S_ISVTX)) {
        present.ofGroup = present.ofOthers = 0;
        present.groups.clear();
        std::erase_if(present.users, [&](const auto& user) { return user.first != folders.front().owner; });
    }
    return present;
}

// Others who can delete files of this user in the folder.
Permissions deletersIn(const HeldFolder& folder)
{
    const auto permissions = Permissions::of(folder.item(".")).value_or(Permissions());
    auto others = permissions.ofOtherPeople();
    if (others.special & S_ISVTX) {
        others.ofGroup = others.ofOthers = 0;
        others.users.clear();
        others.groups.clear();
    }
    return thoseWhoMayReach(
        folder.permissions(), withOwner(others.asClosedAs(permissions, Permissions::Write), Permissions::All));
}

}  // namespace

Permissions readersIn(const HeldFolder& folder)
{
    const auto permissions = Permissions::of(folder.item("."));
    if (!permissions)
        return {};
    const auto others = permissions->ofFileInside().ofOtherPeople();
    return thoseWhoMayReach(folder.permissions(), withOwner(others, Permissions::Read | Permissions::Write));
}

bool canAllRead(const Permissions& readers, const HeldPlace& item)
{
    if (!readers.ofOthers && !readers.mostOfAnyMember())
        return true;
    const auto permissions = Permissions::of(item.folder.item(item.name));
    return thoseWhoReach(item.folder.permissions(), permissions ? readers.asClosedAs(*permissions) : readers)
        == readers;
}

bool canMoreDelete(const HeldPlace& file, const HeldFolder& folder)
{
    const auto deleters = deletersIn(folder);
    return thoseWhoDelete(file.folder.permissions(), deleters) != deleters;
}

bool isMoreOpen(const HeldFolder& folder, const std::vector<Permissions>& limits)
{
    if (limits.empty())
        return false;
    const auto readers = readersIn(folder), deleters = deletersIn(folder);
    return readers.ofCopy(limits.front().ofFileInside(), limits) != readers
        || thoseWhoDelete(limits, deleters) != deleters;
}
