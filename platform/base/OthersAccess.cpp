#include "platform/base/OthersAccess.h"

#include <unistd.h>

namespace {

// Those of `others` who can get to what is in the folder.
Permissions thoseWhoReach(const HeldFolder& folder, Permissions others)
{
    for (const auto& permissions : folder.permissions())
        others = others.asClosedAs(permissions, Permissions::Reach);
    return others;
}

// Those of `others` who can write into the folder.
Permissions thoseWhoFill(const HeldFolder& folder, const Permissions& others)
{
    const auto permissions = Permissions::of(folder.item("."));
    return thoseWhoReach(folder, permissions ? others.asClosedAs(*permissions, Permissions::Write) : others);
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
    return thoseWhoFill(folder, others);
}

}  // namespace

Permissions readersIn(const HeldFolder& folder)
{
    const auto permissions = Permissions::of(folder.item("."));
    return permissions ? thoseWhoReach(folder, permissions->ofFileInside().ofOtherPeople()) : Permissions();
}

bool canAllRead(const Permissions& readers, const HeldPlace& item)
{
    if (!readers.ofOthers && !readers.mostOfAnyMember())
        return true;
    const auto permissions = Permissions::of(item.folder.item(item.name));
    return thoseWhoReach(item.folder, permissions ? readers.asClosedAs(*permissions) : readers) == readers;
}

bool canMoreDelete(const HeldPlace& file, const HeldFolder& folder)
{
    const auto before = Permissions::of(file.folder.item("."));
    const auto deleters = deletersIn(folder);
    auto present = thoseWhoFill(file.folder, deleters);
    if (before && (before->special & S_ISVTX)) {
        present.ofGroup = present.ofOthers = 0;
        present.groups.clear();
        std::erase_if(present.users, [&](const auto& user) { return user.first != before->owner; });
    }
    return present != deleters;
}
