// Which symbolic links the program follows. Not real-time safe.
//
// A concert can lie where others can write: in a group's shared folder, or one from a stranger's archive. With a link
// they could have this user read out, replace or delete his own private files. So one rule holds for all links:
//
//     A link of somebody else is followed only to what he could use in the same way himself.
//
// Links of this user and of the administrator are followed, and so is one that only gives another name to an item
// beside it: whoever can make that link can rename the item. All parts of a path count, and also links behind links.
// The program never makes a copy of somebody else's link, as that would be this user's.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <system_error>

#include "platform/base/Descriptor.h"

enum class LinkUse : uint8_t {
    Read,     // a file is read, or a folder listed
    Replace,  // the item is replaced, moved or deleted
    Fill,     // items in the folder are
};

// The file or folder to which a path leads.
struct LinkedItem {
    Descriptor folder {-1};      // in which it lies; not open if a folder on the way is missing
    std::filesystem::path name;  // its name there
    Descriptor item {-1};        // opened with O_PATH; not open if it does not exist
    std::error_code error;       // why it is not open: operation_not_permitted if a link must not be followed
};
LinkedItem followLinks(const std::filesystem::path& path, LinkUse use);

// Where a file or folder lies that is to be read, without links. Nullopt if there is none, if a link must not be
// followed, or if the path names it as one that a program has open: a concert could name all of these.
std::optional<std::filesystem::path> realPathToRead(const std::filesystem::path& path);

// Files that were reached through a link in their place since the program started. Such a link would lead nowhere if
// the file were moved. Thread-safe.
void rememberLinkedFile(const std::filesystem::path& file);
bool isLinkedFile(const std::filesystem::path& file);

// Whether a link may be copied: `link` is open with O_PATH, and lies in `folder`. False for every link of somebody else,
// wherever it leads: the copy would belong to this user, and be followed as his own, while the other one could move it,
// or give its target's name to something private. If the disk does not show who has made the link, its target must be
// on that disk.
bool mayCopyLink(const Descriptor& link, const std::filesystem::path& folder);

// The name of the item to which a link leads if that lies beside it, so that a copy can have the item itself in the
// link's place. Empty if it lies elsewhere, if there is none, or if the link must not be followed.
std::filesystem::path itemBeside(const Descriptor& link, const std::filesystem::path& folder);

// Whether the user has created an item in that folder, by the owner that the disk shows. On a disk that does not know
// its users, such as some network folders and USB sticks, true if it looks like one that this user creates.
bool isOfThisUser(uid_t owner, const std::filesystem::path& folder);
