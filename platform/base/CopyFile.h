// Copying files and folders as fast as the disk allows, and removing them. Not real-time safe.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <system_error>
#include <vector>

#include "platform/base/Descriptor.h"
#include "platform/base/ItemNumber.h"
#include "platform/base/Permissions.h"

// Copies a file's contents, and the permissions, dates and attributes that the target disk supports, to a path that
// must not exist yet. Nobody else may do more with it than with other new files there. The owner may change the copy,
// even if the original is read-only. Refuses what openFile() refuses. Leaves nothing behind on failure. `progress`
// receives percentages in steps of at least 5.
[[nodiscard]] std::error_code copyFile(const std::filesystem::path& from, const std::filesystem::path& to,
    const std::function<void(int percent)>& progress = nullptr);

// Copies extended attributes, such as a comment.
void copyAttributes(const std::filesystem::path& from, const std::filesystem::path& to);

struct CopiedFile {
    Permissions original;
    Descriptor copy {-1};  // whatever somebody else has put in its place by now
};

struct ItemCopying {
    // use hard links where the disk supports them: instant, for an original that is about to be deleted
    bool sharesContents = false;
    std::vector<std::filesystem::path>* notShared = nullptr;  // receives the files that were copied all the same
    ItemNumbers* taken = nullptr;                             // receives the originals of all items in the copy
    // skip links and pipes if the target disk does not support them, as USB sticks, and links that mayCopyLink()
    // (Links.h) refuses. Otherwise the copying fails. In either case itemBeside() is copied in place of a refused link.
    bool leavesOutLinks = false;
    bool isFile = false;          // fails if the item is something else, which somebody may have put in its place
    bool unlocks = false;         // let the owner change the copy, even if the original is read-only
    // The copy replaces the original, so all who could use that can use it: see Permissions::giveToSuccessor().
    // Otherwise Permissions::giveToCopy() decides.
    bool replacesOriginal = false;
    // Of a folder that several people may share: see Permissions::shareItem(). They could otherwise not remove a copied
    // folder.
    std::optional<Permissions> sharedIn = {};
    // The caller can move the item instead: fail with permission_denied at what must stay somebody else's, such as
    // links that mayCopyLink() refuses, at files of others whose contents cannot be shared, and at folders that lie too
    // deep in each other.
    bool canBeMoved = false;
    struct CopiedFile* copied = nullptr;  // receives the file that was copied, if it is one
    // skip what others have closed or removed, and what a disk cannot read or store
    bool leavesOutUnreadable = false;
    std::vector<std::filesystem::path>* leftOut = nullptr;  // receives what was skipped
    // If the original is inside this folder: no link is followed on the way from there, as in packages of strangers.
    std::filesystem::path within = {};
    // Receives the percentages of copyFile() for each file that is so large that the user may have to wait.
    std::function<void(const std::filesystem::path& file, int percent)> progress = nullptr;
};

// Copies a file, or a folder recursively, to a path that must not exist yet. Symbolic links are copied as links, never
// followed. Leaves nothing behind on failure; `failed` then receives the path that could not be copied. The error is
// std::errc::illegal_byte_sequence if the disk refuses its name.
[[nodiscard]] std::error_code copyItem(const std::filesystem::path& from, const std::filesystem::path& to,
    ItemCopying how = {}, std::filesystem::path* failed = nullptr);

// HeldFolder::remove() for an item in a folder that no other user can write to.
void removeItem(const std::filesystem::path& path);
