// Opens files from untrusted sources. Not real-time safe.
#pragma once

#include <sys/stat.h>

#include <filesystem>

#include "platform/base/Descriptor.h"

// Like open() with O_CLOEXEC, but only for regular files, as reading a pipe or device might never end. These fail at
// once with ENOTSUP or EISDIR. In a HeldFolder, a link is not followed (ELOOP). Elsewhere, links that lead to a file
// that is only read are followed as Links.h says, so that nobody can have a private file of the user's shown, and saved
// where he reads it (EPERM). Returns -1 with `errno` set on failure.
int openFile(const std::filesystem::path& path, int flags, struct stat& status, mode_t modeOfNew = 0666);

// A path that leads to this very file or folder while it is open, whatever is moved to its place meanwhile. For system
// calls and libraries: it means nothing to the user or to other programs.
std::filesystem::path pathOf(int descriptor);
inline std::filesystem::path pathOf(const Descriptor& item) { return pathOf(item.get()); }
// True for such a path, and for one that begins with it.
bool isPathOfDescriptor(const std::filesystem::path& path);
