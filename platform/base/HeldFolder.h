// What the program may follow, move, copy and delete in a folder to which somebody else can write: a group's shared
// folder, or one from a stranger's archive. Not real-time safe.
//
// - Work in a folder that is held open. Nobody can then put a link in its place, as path() leads into the same folder.
// - On the way there, links are followed as Links.h says. Below it, none are: HeldFolder::folder() opens only real
//   folders.
// - A folder that the program has left there earlier is used only if isOwn(). If nobody else may see what is in it,
//   such as the trash, ownFolder() opens it.
// - Before a file or folder is replaced, behindLinks() decides which one that is.
// - What was checked is used through the same open folder. If that takes time, as when the user is asked, see fileAt().
#pragma once

#include <filesystem>
#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include "platform/base/Descriptor.h"
#include "platform/base/FileState.h"
#include "platform/base/ItemNumber.h"
#include "platform/base/OpenFile.h"
#include "platform/base/Permissions.h"

class HeldFolder {
public:
    HeldFolder() = default;
    // Follows links as Links.h says. If the folder cannot be opened, isOpen() is false and errno has the reason: EPERM
    // for a link that must not be followed.
    explicit HeldFolder(const std::filesystem::path& path);
    // A folder that was opened with O_PATH.
    explicit HeldFolder(Descriptor folder) : m_folder(std::move(folder)) {}
    // The folder that item() has returned; not open if that is something else.
    static HeldFolder of(const Descriptor& item);

    // A folder inside this one, by its relative path; not open if one of the components is a link.
    HeldFolder folder(const std::filesystem::path& inner) const;
    // Creates a folder directly inside this one, for all who may write into this one. Not open, with errno set, on
    // failure, also if the name is taken.
    HeldFolder make(const std::filesystem::path& name) const;
    // The same for this user alone; false on failure.
    bool makeClosed(const std::filesystem::path& name) const;

    bool isOpen() const { return m_folder.isOpen(); }
    // Whether both are the same folder, wherever it lies.
    bool isSameAs(const HeldFolder& other) const;
    // Leads into this very folder while it is held: see pathOf(). openFile() and CFileRef follow no link in it.
    std::filesystem::path path() const;
    // Where it lies now, without links; empty if it was deleted.
    std::filesystem::path place() const;
    // True if there is an item of that name, also if it is a link without a target.
    bool has(const std::filesystem::path& name) const;
    // Nullopt if there is no regular file of that name.
    std::optional<FileState> fileAt(const std::filesystem::path& name) const;
    // Holds the item of that name, whatever it is; not open if there is none. Other items cannot be mistaken for it
    // meanwhile, as the disk does not use its number again.
    Descriptor item(const std::filesystem::path& name) const;
    // True if the item of that name is this one.
    bool has(const std::filesystem::path& name, const Descriptor& item) const;
    // Of the folder itself if the name is empty.
    ItemNumber numberOf(const std::filesystem::path& name) const { return {m_folder.get(), name.c_str()}; }
    // The names of all items.
    std::vector<std::filesystem::path> members(std::error_code& error) const;
    bool isEmpty() const;

    // Those of this folder and of all above it.
    std::vector<Permissions> permissions() const;
    // The same if somebody else but the administrator could have given one of them, or what is in this one, the name of
    // another. Else empty. What they close to him stays closed in a copy: see Permissions::ofCopy().
    std::vector<Permissions> limitsIfShared() const;
    // Whether somebody else but the administrator may put items into this folder.
    bool isOpenToOthers() const;
    // Whether this user has the folder for himself, or the disk has no permissions. What the program makes so, such as
    // work folders, has nothing in it from others. They can give its name to another folder of this user, but cannot
    // move a closed one there from elsewhere.
    bool isClosedToOthers() const;
    // Call for a folder from makeClosed(): some servers open each new one to a group, and then this closes it. False if
    // it is another one that others can use, or has something in it.
    bool closeNew() const;
    // True if this user has created the folder. On a disk that does not know its users, such as some network folders
    // and USB sticks, true if it looks like one that this user has created.
    bool isOwn() const;
    // A folder inside this one that is closed to other users, as far as the disk has permissions. It is created if
    // necessary. Not open, with errno set, if somebody else has created it, or if it is a link.
    HeldFolder ownFolder(const std::filesystem::path& name) const;

    // Moves an item into another folder on the same disk. Never replaces anything there.
    [[nodiscard]] std::error_code moveTo(const HeldFolder& target, const std::filesystem::path& name) const
    {
        return moveTo(target, name, name);
    }
    [[nodiscard]] std::error_code moveTo(
        const HeldFolder& target, const std::filesystem::path& name, const std::filesystem::path& nameThere) const;
    // The same under the first free name.
    [[nodiscard]] std::error_code moveBeside(const HeldFolder& target, const std::filesystem::path& name) const;
    // Whether the permissions allow this user to move an item of that name elsewhere.
    bool mayMove(const std::filesystem::path& name) const;
    // Exchanges two items of that name in one step. Many removable disks cannot do that (invalid_argument).
    [[nodiscard]] std::error_code exchangeWith(const HeldFolder& other, const std::filesystem::path& name) const;
    // Removes a file, a link, or a folder recursively, as far as permissions allow. Empties write-protected folders,
    // too.
    void remove(const std::filesystem::path& name) const;
    // Removes a folder only if there is nothing in it. False, with errno set, on failure.
    bool removeEmpty(const std::filesystem::path& name) const;
    // The same, but there may be empty folders in it, which are removed in any case.
    bool removeWithEmptyFolders(const std::filesystem::path& name) const;

private:
    bool closeToOthers() const;
    void remove(const std::filesystem::path& name, int depth) const;

    Descriptor m_folder {-1};
};

// The name without what the file systems of USB sticks reject: "Why_.wav" for "Why?.wav".
std::filesystem::path nameForAnyDisk(const std::filesystem::path& name);

// The name with that number, as "Song 2.wav"; as it is for 1.
std::filesystem::path numbered(const std::filesystem::path& name, int number);

// Folders inside each other that a package may have. Each level keeps a file open while it is copied or removed.
constexpr int deepestFolder = 400;

// An item in a folder that is held open. It need not exist.
struct HeldPlace {
    HeldFolder folder;
    std::filesystem::path name;
    std::filesystem::path path() const { return folder.path() / name; }
};

// The place of an item by a path without links, such as a canonical one. If there is a link on the way now, somebody has
// put it there since: then the folder is not open.
HeldPlace placeWithoutLinks(const std::filesystem::path& path);

// The file or folder that is to be replaced, behind links at the end of the path. A link that must not be followed
// (Links.h) is replaced itself.
HeldPlace behindLinks(const std::filesystem::path& path, std::error_code& error);
