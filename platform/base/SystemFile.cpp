/*
 * Fills the caller's buffer with a single read; the returned view points into it, and a failed
 * read counts as empty.
 */
#include "platform/base/SystemFile.h"

#include <fcntl.h>

#include <algorithm>

#include "platform/base/Descriptor.h"

std::string_view readSystemFile(const char* path, std::span<char> room)
{
    const Descriptor file(::open(path, O_RDONLY | O_CLOEXEC));
    const ssize_t size = file.isOpen() ? ::read(file.get(), room.data(), room.size()) : 0;
    return {room.data(), size_t(std::max<ssize_t>(size, 0))};
}
