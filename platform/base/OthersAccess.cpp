#include "platform/base/OthersAccess.h"

#include <sys/stat.h>
#include <unistd.h>

namespace {

// Those of `others` who can get to what is in a folder. `folders` has its permissions and those of all above it.
Permissions thoseWhoReach(const std::vector<Permissions>& folders, Permissions others)
{
    for (const auto& permissions : folders)
        others = others.asClosedAs(permissions, Permissions::Reach);
    return others;
}

// Those of `others` who can write into the folder.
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
    auto others = Permissions::of(folder.item(".")).value_or(Permissions()).ofOtherPeople();
    const auto owner = others.owner;
    if (others.special & S_ISVTX) {
        others.ofGroup = others.ofOthers = 0;
        others.users.clear();
        others.groups.clear();
    }
    if (owner != ::geteuid() && owner != 0)
        others.users[owner] = Permissions::All;
    return thoseWhoFill(folder.permissions(), others);
}

}  // namespace

Permissions readersIn(const HeldFolder& folder)
{
    const auto permissions = Permissions::of(folder.item("."));
    return permissions ? thoseWhoReach(folder.permissions(), permissions->ofFileInside().ofOtherPeople())
                       : Permissions();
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
