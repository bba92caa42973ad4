/*
 * Lends buffers to parts of files, linking part and entry both ways; the links change only under
 * the mutex.
 */
#include "kxloopmanagement/loop/Files/CBufferPool.h"

#include <algorithm>

namespace loop {

CBufferPool& CBufferPool::shared()
{
    static auto* pool = new CBufferPool;  // outlives every file
    return *pool;
}

void CBufferPool::assignBuffer(CPartialFileData& partial)
{
    const std::lock_guard lock(m_mutex);
    // A free entry has lastUse 0 while uses count from 1, so looking at the minimum is enough to
    // find one.
    auto oldest = std::ranges::min_element(m_entries, {}, &CBufferPoolEntry::lastUse);
    const bool isFree = oldest != m_entries.end() && !(*oldest)->owningFileData;
    if (!isFree && m_entries.size() < kMaxEntries)
        oldest = m_entries.insert(m_entries.end(), std::make_unique<CBufferPoolEntry>());
    auto& entry = **oldest;
    // The previous owner must lose its link, or it would still count as loaded and show another
    // part's samples.
    if (entry.owningFileData)
        entry.owningFileData->m_entry = nullptr;
    entry.owningFileData = &partial;
    entry.lastUse = ++m_uses;
    partial.m_entry = &entry;
}

void CBufferPool::markUsed(CPartialFileData& partial)
{
    const std::lock_guard lock(m_mutex);
    if (partial.m_entry)
        partial.m_entry->lastUse = ++m_uses;
}

void CBufferPool::release(CPartialFileData& partial)
{
    const std::lock_guard lock(m_mutex);
    if (!partial.m_entry)
        return;
    partial.m_entry->owningFileData = nullptr;
    partial.m_entry->lastUse = 0;
    partial.m_entry = nullptr;
}

}  // namespace loop
