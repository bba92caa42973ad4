// What the program may follow, move, copy and delete in a folder to which somebody else can write: a group's shared
// folder, or one from a stranger's archive. Not real-time safe.
//
// - Work in a folder that is held open. Nobody can then put a link in its place, as path() leads into the same folder.
// - Below it, no links are followed: HeldFolder::folder() opens real folders only.
// - A folder that the program has left there earlier is used only if isOwn(). If nobody else may see what is in it,
//   such as the trash, ownFolder() opens it.
// - Before a file or folder is replaced, behindLinks() decides which one that is.
#pragma once

#include <filesystem>
#include <system_error>
#include <vector>

#include "platform/base/Descriptor.h"

class HeldFolder {
public:
    HeldFolder() = default;
    // Follows links on the way, as the user has chosen this path. A link of somebody else, who may have put it there
    // since then, is followed only to a folder in which he could replace everything by himself. If the folder cannot be
    // opened, isOpen() is false and errno has the reason: EPERM for such a link.
    explicit HeldFolder(const std::filesystem::path& path);

    // A folder inside this one, by its relative path; not open if one of the components is a link.
    HeldFolder folder(const std::filesystem::path& inner) const;
    // Creates a folder directly inside this one. False with errno set on failure, also if the name is taken.
    bool make(const std::filesystem::path& name, mode_t mode = 0777) const;

    bool isOpen() const { return m_folder.isOpen(); }
    // Leads into this very folder while it is held. For system calls only: it means nothing to the user or to other
    // programs, and CFileRef resolves it.
    std::filesystem::path path() const;
    // Where it lies now, without links; empty if it was deleted.
    std::filesystem::path place() const;
    // True if there is an item of that name, also if it is a link without a target.
    bool has(const std::filesystem::path& name) const;
    // True if the item is somebody else's link to something outside that is closed to him. A copy of the link would
    // belong to this user, and be followed as his own.
    bool hasTrap(const std::filesystem::path& name) const;
    // The names of all items.
    std::vector<std::filesystem::path> members(std::error_code& error) const;

    // True if this user has created the folder. On a disk that does not know its users, such as some network folders
    // and USB sticks, true if it looks like one that this user has created.
    bool isOwn() const;
    // A folder inside this one that is closed to other users, as far as the disk has permissions. It is created if
    // necessary. Not open, with errno set, if somebody else has created it, or if it is a link.
    HeldFolder ownFolder(const std::filesystem::path& name) const;

    // Moves an item into another folder on the same disk. Never replaces anything there.
    [[nodiscard]] std::error_code moveTo(const HeldFolder& target, const std::filesystem::path& name) const;
    // Removes a file, a link, or a folder recursively, as far as permissions allow. Empties write-protected folders,
    // too.
    void remove(const std::filesystem::path& name) const;

private:
    bool closeToOthers() const;
    void remove(const std::filesystem::path& name, int depth) const;

    Descriptor m_folder {-1};
};

// Folders inside each other that a package may have. Each level keeps a file open while it is copied or removed.
constexpr int deepestFolder = 400;

// An item in a folder that is held open. It need not exist.
struct HeldPlace {
    HeldFolder folder;
    std::filesystem::path name;
    std::filesystem::path path() const { return folder.path() / name; }
};

// Follows links at the end of the path to the file or folder that is to be replaced. A link of somebody else is
// followed only within its own folder, as it could lead to private files. If it leads elsewhere, the link itself is
// replaced.
HeldPlace behindLinks(const std::filesystem::path& path, std::error_code& error);
