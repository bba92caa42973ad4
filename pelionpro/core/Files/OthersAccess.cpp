/*
 * Tells whether a file would be open to more people in a folder than where it lies now. Both
 * questions start with the other people whom the folder admits and narrow them down by the file's
 * present place: if anybody is lost on the way, the folder admits more.
 */
#include "pelionpro/core/Files/OthersAccess.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/Permissions.h"

namespace fs = std::filesystem;

namespace pelion {

namespace {

// Those of `others` who have that right for the item, and get there.
Permissions thoseWith(Permissions::Right right, const fs::path& item, Permissions others)
{
    // For Read on /a/b/c.wav, the file must grant Read, but /a/b, /a and / only Reach.
    for (auto part = item;; part = part.parent_path()) {
        if (const auto permissions = Permissions::of(part))
            others = others.asClosedAs(*permissions, part == item ? right : Permissions::Reach);
        if (!part.has_relative_path())
            return others;
    }
}

// Others who can delete files of this user in the folder.
Permissions deletersIn(const fs::path& folder)
{
    auto others = Permissions::of(folder).value_or(Permissions()).ofOtherPeople();
    const auto owner = others.owner;
    // In a sticky folder, write access is not enough to delete files of somebody else; the
    // folder's owner still can, so he is added below.
    if (others.special & S_ISVTX) {
        others.ofGroup = others.ofOthers = 0;
        others.users.clear();
        others.groups.clear();
    }
    if (owner != ::geteuid() && owner != 0)
        others.users[owner] = Permissions::All;
    return thoseWith(Permissions::Write, folder, std::move(others));
}

}  // namespace

bool canMoreRead(const fs::path& file, const fs::path& folder)
{
    const auto permissions = Permissions::of(folder);
    const auto readers =
        permissions ? thoseWith(Permissions::Read, folder, permissions->ofFileInside().ofOtherPeople()) : Permissions();
    return thoseWith(Permissions::Read, file, readers) != readers;
}

bool canMoreDelete(const fs::path& file, const fs::path& folder)
{
    const auto place = file.parent_path();
    const auto before = Permissions::of(place);
    const auto deleters = deletersIn(folder);
    auto present = thoseWith(Permissions::Write, place, deleters);
    // The same rule for the present place: if user 7 owns it and the deleters are 7 and 8, only 7
    // remains, so the result is true.
    if (before && (before->special & S_ISVTX)) {
        present.ofGroup = present.ofOthers = 0;
        present.groups.clear();
        std::erase_if(present.users, [&](const auto& user) { return user.first != before->owner; });
    }
    return present != deleters;
}

}  // namespace pelion
