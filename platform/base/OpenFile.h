// Opens files from untrusted sources. Not real-time safe.
#pragma once

#include <sys/stat.h>

#include <filesystem>

// Like open() with O_CLOEXEC, but only for regular files, as reading a pipe or device might never end. These fail at
// once with ENOTSUP or EISDIR. Returns -1 with `errno` set on failure.
int openFile(const std::filesystem::path& path, int flags, struct stat& status, mode_t modeOfNew = 0666);
