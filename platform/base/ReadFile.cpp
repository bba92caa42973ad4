/*
 * Reads a file in one go into memory that the caller supplies once the size is known and within
 * the limit, and reports every failure as an error code, running out of memory included.
 */
#include "platform/base/ReadFile.h"

#include <fcntl.h>

#include <cerrno>
#include <new>
#include <stdexcept>

#include "platform/base/Descriptor.h"
#include "platform/base/OpenFile.h"

namespace {

std::error_code readAll(int file, std::span<uint8_t> room)
{
    // read() may deliver less than asked, so the room shrinks until it is full. An empty room
    // succeeds without a read.
    while (!room.empty()) {
        const auto count = ::read(file, room.data(), room.size());
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return count < 0 ? lastError() : std::make_error_code(std::errc::io_error);  // it has become shorter
        room = room.subspan(size_t(count));
    }
    return {};
}

}  // namespace

std::error_code readFile(const std::filesystem::path& path, size_t mostBytes,
    const std::function<std::span<uint8_t>(size_t size)>& makeRoom)
{
    struct stat status {};
    const Descriptor file(openFile(path, O_RDONLY, status));
    if (!file.isOpen())
        return lastError();
    const auto size = size_t(status.st_size);
    // Checked before makeRoom() is called, so a file that is too large costs no memory. Bytes
    // added to the file later are not read.
    if (size > mostBytes)
        return std::make_error_code(std::errc::file_too_large);
    // Covers makeRoom(), which may throw while it allocates.
    try {
        return readAll(file.get(), makeRoom(size));
    } catch (const std::bad_alloc&) {
        return std::make_error_code(std::errc::not_enough_memory);
    } catch (const std::length_error&) {
        return std::make_error_code(std::errc::file_too_large);
    }
}

std::optional<std::vector<uint8_t>> readFile(
    const std::filesystem::path& path, size_t mostBytes, std::error_code* error)
{
    std::vector<uint8_t> contents;
    const auto problem = readFile(path, mostBytes, [&](size_t size) {
        contents.resize(size);
        return std::span(contents);
    });
    // Also set after success, which clears an earlier error of the caller.
    if (error)
        *error = problem;
    return problem ? std::nullopt : std::optional(std::move(contents));
}
