/*
 * Numbers URIs from 1 up. A hash picks one of 4096 linked lists for a URI, and a second array
 * leads from a number back to its entry. Both are read without a lock, since an entry is complete
 * before an atomic store publishes it and is not changed afterwards. Adding takes the mutex.
 */
#include "frameworks/KxAudioUnitSupport/UriMap.h"

#include <array>
#include <atomic>
#include <cstring>
#include <mutex>
#include <string>

namespace {

constexpr size_t kNumLists = 4096;
constexpr size_t kMostUris = 1 << 16;

struct Entry {
    std::string uri;
    uint32_t number = 0;
    const Entry* next = nullptr;
};

// Entries are never removed.
struct Table {
    std::array<std::atomic<const Entry*>, kNumLists> lists {};
    std::array<std::atomic<const Entry*>, kMostUris> numbers {};
    uint32_t last = 0;
    std::mutex adding;
};

Table& table()
{
    // Never deleted, so strings from unmap() stay valid even while static objects are destroyed at
    // exit.
    static auto& instance = *new Table;
    return instance;
}

size_t listOf(const char* uri)
{
    uint32_t hash = 2166136261;  // FNV-1a
    for (; *uri; ++uri)
        hash = (hash ^ uint8_t(*uri)) * 16777619;
    return hash % kNumLists;
}

uint32_t find(const Entry* entry, const char* uri)
{
    while (entry && std::strcmp(entry->uri.c_str(), uri) != 0)
        entry = entry->next;
    return entry ? entry->number : 0;
}

}  // namespace

uint32_t uris::map(const char* uri)
{
    Table& all = table();
    auto& list = all.lists[listOf(uri)];
    if (const uint32_t known = find(list.load(std::memory_order_acquire), uri))
        return known;
    const std::lock_guard lock(all.adding);
    const Entry* first = list.load();
    // Another thread can have added the URI between the first search and the lock.
    if (const uint32_t known = find(first, uri))
        return known;
    // The last number given out is 65,535, the highest index of `numbers`.
    if (all.last + 1 >= kMostUris)
        return 0;
    const auto* entry = new Entry {uri, ++all.last, first};
    // Comes before the list, so that a number found there can already be unmapped.
    all.numbers[entry->number].store(entry, std::memory_order_release);
    list.store(entry, std::memory_order_release);
    return entry->number;
}

const char* uris::unmap(uint32_t number)
{
    const Entry* entry = number < kMostUris ? table().numbers[number].load(std::memory_order_acquire) : nullptr;
    return entry ? entry->uri.c_str() : nullptr;
}
