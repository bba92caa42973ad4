// Who may do what with a file or folder: its mode, and the access control list that it may have. Not real-time safe.
//
// With such a list, the group's bits in the mode are only a limit for all users and groups in it. So code that
// compares, copies or narrows permissions uses this class, and not the mode.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <system_error>
#include <vector>

class Descriptor;

struct Permissions {
    // Nullopt if the item is neither a file nor a folder.
    static std::optional<Permissions> of(const Descriptor& item);
    // The same by its path, which is faster. Follows no link at its end.
    static std::optional<Permissions> of(const std::filesystem::path& item);

    // Combinations are rights, too. Reach: use what is in a folder, or run a program.
    enum Right : uint8_t { Reach = 1, Write = 2, Read = 4, All = 7 };

    uid_t owner = 0;
    gid_t group = 0;
    bool isFolder = false;
    mode_t special = 0;  // S_ISGID and S_ISVTX of a folder
    uint8_t ofOwner = 0, ofGroup = 0, ofOthers = 0;
    // The list: users and groups with rights of their own.
    std::map<uid_t, uint8_t> users;
    std::map<gid_t, uint8_t> groups;
    std::vector<uint8_t> listOfNewItems;  // which a folder has for what is created in it, as the disk stores it

    friend bool operator==(const Permissions&, const Permissions&) = default;

    bool hasList() const { return !users.empty() || !groups.empty(); }
    // All rights that the group or anybody in the list has.
    uint8_t mostOfAnyMember() const;
    // Whether that user has these rights.
    bool allow(uid_t user, uint8_t rights) const;
    // Those of a new file in this folder.
    Permissions ofFileInside() const;
    // Without the rights of this user in the list, and those of a group that is only for him.
    Permissions ofOtherPeople() const;
    // Without all to whom `original` does not give that right.
    Permissions asClosedAs(const Permissions& original, Right right = Read) const;
    // For the copy of a file: without all who could not read the original in folders with these permissions. If there
    // are none (HeldFolder::limitsIfShared()), nobody is left out: the disk or the user's mask may have closed it.
    // `around` are those of the folders above the copy: it need not be closed to people who cannot get there anyway.
    Permissions ofCopy(const Permissions& original, const std::vector<Permissions>& folders,
        const std::vector<Permissions>& around = {}) const;

    // Those of a mode, which also tells whether the item is a folder. Without a list.
    static Permissions ofMode(mode_t mode, uid_t owner, gid_t group);
    // The rights as a mode, without the list.
    mode_t mode() const { return special | mode_t(ofOwner << 6 | ofGroup << 3 | ofOthers); }
    // Gives an item these rights. Its owner and group stay. False, with errno set, if that fails, unless the disk does
    // not store permissions.
    bool giveTo(const Descriptor& item) const;
    // For a new item of this user that replaces the one with these permissions: whoever could use that one can use the
    // new one, and nobody else. This user can always change it.
    bool giveToSuccessor(const Descriptor& fresh) const;
    // For a copy that stays beside the original: gives it these rights, as far as other new items there have them. Who
    // may change the original, or all files of a stick, need not change what this user has elsewhere. `folder` is the
    // one that contains the whole copy, if several people may share it.
    bool giveToCopy(const Descriptor& copy, const std::optional<Permissions>& folder = {}) const;
    // For a folder in which several people work: lets all who may write into it change a new item in it, too, as far as
    // they may read that. The members of a band could otherwise not save a concert that one of them has put there.
    void shareItem(const Descriptor& fresh) const;
};

// True for the errors with which a disk without permissions, times or links refuses to store them.
bool isMissingOnDisk(std::error_code error);
// For the result of a system call that sets permissions or times: true if it has succeeded, or if errno tells that the
// disk does not store them.
bool isSetIfPossible(int result);
