/*
 * Maps a file as memory shared by two processes and passes commands through its first four bytes.
 * The acquire load in `command` pairs with the release store in `setCommand`, so whoever sees a
 * new command also sees the data written before it.
 */
#include "frameworks/KxAudioUnitSupport/RemotehostPage.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <atomic>
#include <utility>

#include "platform/base/Descriptor.h"

namespace remotehost {

std::optional<Page> Page::map(const std::filesystem::path& file)
{
    // Closed on return; the mapping stays valid without it.
    const Descriptor page(::open(file.c_str(), O_RDWR | O_CLOEXEC));
    if (!page.isOpen())
        return std::nullopt;
    struct stat about {};
    // Accessing mapped memory past the end of the file would crash.
    const bool isLarge = fstat(page.get(), &about) == 0 && about.st_size >= off_t(kSize);
    void* bytes = isLarge ? mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, page.get(), 0) : MAP_FAILED;
    return bytes == MAP_FAILED ? std::nullopt : std::optional(Page(static_cast<uint8_t*>(bytes)));
}

// The source is left with null, so that only one object unmaps the memory.
Page::Page(Page&& other) noexcept : m_bytes(std::exchange(other.m_bytes, nullptr)) {}

Page::~Page()
{
    if (m_bytes)
        munmap(m_bytes, kSize);
}

Command Page::command() const
{
    return Command(std::atomic_ref(*reinterpret_cast<uint32_t*>(m_bytes)).load(std::memory_order_acquire));
}

void Page::setCommand(Command command)
{
    std::atomic_ref(*reinterpret_cast<uint32_t*>(m_bytes)).store(uint32_t(command), std::memory_order_release);
}

}  // namespace remotehost
