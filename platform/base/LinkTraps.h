// Links that somebody else may have put where this user opens a file. Not real-time safe.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>

class Descriptor;
class HeldFolder;

// Whether a link of that owner leads to a file or folder that he could not read himself: followed, it would have this
// user read out, replace or move one of his private files. `target` is the path without links to which it leads.
bool isTrap(const std::filesystem::path& link, uid_t owner, const std::filesystem::path& target);

// True if the item, which HeldFolder::item() has opened, is somebody else's link to something outside the folder that
// is closed to him. A copy of the link would belong to this user, and be followed as his own.
bool isTrap(const Descriptor& item, const HeldFolder& folder);

// Where a file or folder lies, without links. Nullopt if there is none, or if one of the links on the way there is a
// trap: also the user's own links can lead to one of somebody else.
std::optional<std::filesystem::path> realPathToRead(const std::filesystem::path& path);

// Where a regular file lies, without links. Empty if there is none, or if only a link of somebody else's that
// behindLinks() (HeldFolder.h) does not follow leads there: it could be one of the user's private files.
std::filesystem::path realPathOfFile(const std::filesystem::path& path);
