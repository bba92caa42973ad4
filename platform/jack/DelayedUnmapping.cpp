/*
 * Redirects a loaded library's calls of munmap() to a function that queues each region and frees
 * it later. delayUnmapping() finds the library's table of called functions through its dynamic
 * section, and replace() overwrites the entry for munmap. From then on the library's threads share
 * one queue under a mutex. No timer runs, so old regions are freed only during later calls.
 */
#include "platform/jack/DelayedUnmapping.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <cstring>
#include <deque>
#include <mutex>

#include "platform/base/Clock.h"

namespace {

struct Unmapped {
    void* address;
    size_t size;
    uint64_t time;
};

int unmapLater(void* address, size_t size)
{
    static std::mutex mutex;
    static auto& waiting = *new std::deque<Unmapped>;  // the library's threads can outlive static objects
    const uint64_t now = microsecondsNow();
    const std::lock_guard lock(mutex);
    waiting.push_back({address, size, now});
    // The entry just added is not older than the delay, so the loop stops there at the latest and
    // never empties the queue. A region queued at 1,000,000 goes with the first call after
    // 4,000,000.
    for (; waiting.front().time + unmappingDelay < now; waiting.pop_front())
        munmap(waiting.front().address, waiting.front().size);
    return 0;
}

// The loader has filled a table with the addresses of the functions that the library calls, and made it read-only.
void replace(void** entry, void* function)
{
    const auto pageSize = static_cast<uintptr_t>(sysconf(_SC_PAGESIZE));
    // mprotect() needs the start of a page: with pages of 4096 bytes, 0x5018 becomes 0x5000.
    void* const page = reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(entry) & ~(pageSize - 1));
    if (mprotect(page, pageSize, PROT_READ | PROT_WRITE) == 0)
        __atomic_store_n(entry, function, __ATOMIC_RELEASE);
}

}  // namespace

bool delayUnmapping(const char* library)
{
    void* const handle = dlopen(library, RTLD_LAZY | RTLD_NOLOAD);
    const link_map* map = nullptr;
    if (!handle || dlinfo(handle, RTLD_DI_LINKMAP, &map) != 0)
        return false;
    const ElfW(Rela)* calls = nullptr;
    const ElfW(Sym)* symbols = nullptr;
    const char* names = nullptr;
    size_t size = 0;
    for (const auto* entry = map->l_ld; entry->d_tag != DT_NULL; ++entry) {
        if (entry->d_tag == DT_JMPREL)
            calls = reinterpret_cast<const ElfW(Rela)*>(entry->d_un.d_ptr);
        else if (entry->d_tag == DT_PLTRELSZ)
            size = entry->d_un.d_val;
        else if (entry->d_tag == DT_SYMTAB)
            symbols = reinterpret_cast<const ElfW(Sym)*>(entry->d_un.d_ptr);
        else if (entry->d_tag == DT_STRTAB)
            names = reinterpret_cast<const char*>(entry->d_un.d_ptr);
    }
    // The size is in bytes, and stays 0 if the library has no such table.
    for (size_t i = 0; i < size / sizeof *calls; ++i) {
        if (std::strcmp(names + symbols[ELF64_R_SYM(calls[i].r_info)].st_name, "munmap") != 0)
            continue;
        replace(reinterpret_cast<void**>(map->l_addr + calls[i].r_offset), reinterpret_cast<void*>(&unmapLater));
        return true;
    }
    return false;
}
