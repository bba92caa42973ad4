// How files are opened that may come from strangers. Not real-time safe.
#pragma once

#include <sys/stat.h>

#include <filesystem>

// Works as open() with O_CLOEXEC, but only for files: a pipe or a device might never end. It is refused with ENOTSUP or
// EISDIR, and not waited for. Returns -1 with `errno` set when it fails.
int openFile(const std::filesystem::path& path, int flags, struct stat& status, mode_t modeOfNew = 0666);
