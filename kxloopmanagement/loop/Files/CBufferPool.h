// A pool of buffers for converted parts of long files. If no buffer is free, the least recently used one is reassigned.
// Thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace loop {

class CPartialFileData;

struct CBufferPoolEntry {
    static constexpr size_t kSize = 32768;
    std::array<uint8_t, kSize> buffer;
    uint64_t lastUse = 0;  // value of the pool's use counter at the last access
    CPartialFileData* owningFileData = nullptr;
};

class CBufferPool {
public:
    static constexpr size_t kMaxEntries = 1000;

    static CBufferPool& shared();

    void assignBuffer(CPartialFileData& partial);
    void markUsed(CPartialFileData& partial);
    void release(CPartialFileData& partial);

private:
    std::mutex m_mutex;
    std::vector<std::unique_ptr<CBufferPoolEntry>> m_entries;  // allocated on demand
    uint64_t m_uses = 0;
};

// A part of a long file. It is loaded while it owns a buffer.
class CPartialFileData {
public:
    CPartialFileData() = default;
    CPartialFileData(const CPartialFileData&) = delete;
    CPartialFileData& operator=(const CPartialFileData&) = delete;
    ~CPartialFileData() { CBufferPool::shared().release(*this); }

    bool isLoaded() const { return m_entry; }
    std::span<uint8_t> buffer() const { return m_entry->buffer; }

private:
    friend CBufferPool;
    CBufferPoolEntry* m_entry = nullptr;
};

}  // namespace loop
