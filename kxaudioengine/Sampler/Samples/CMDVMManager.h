// Memory manager for samples. Allocates from the heap up to a limit, then from segments of 8 MB. Freed blocks leave
// gaps in a segment; if space is needed, the segment is compacted, unless one of its blocks is locked.
//
//     auto& memory = CMDVMManager::GetGlobalVMManager();
//     if (auto* block = memory.Allocate(size, CMDVMManager::kCaching)) {
//         void* samples = memory.Lock(block);                  // not moved until Unlock()
//
// The setting "OVTVMManager" contains the heap limit, the segment size and which usages may use segments. Thread-safe,
// but not real-time safe.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class CMDVMManager {
public:
    // Purpose of an allocation. For each there is a setting whether it may use segments.
    enum Usage { kStatic, kCaching, kStreaming, kDebug };
    enum EOption {
        kEnable = 0,       // segments are enabled; saved
        kPossible = 1,     // segments are possible; once 0, it stays 0
        kAbsMinMemGB = 2,  // minimum RAM for using segments; read-only
        kUseCM = 3         // use the heap first, up to its limit; saved
    };
    struct SVMBlock;
    static constexpr SVMBlock* NoHandle = nullptr;

    // `memoryMB`: the machine's RAM.
    explicit CMDVMManager(uint64_t memoryMB);
    ~CMDVMManager();
    CMDVMManager(const CMDVMManager&) = delete;
    CMDVMManager& operator=(const CMDVMManager&) = delete;
    // The instance that all samples share.
    static CMDVMManager& GetGlobalVMManager();

    // Allocates zeroed memory; returns NoHandle on failure.
    SVMBlock* Allocate(size_t size, Usage usage);
    void Free(SVMBlock* block);
    void* Lock(SVMBlock* block);
    void Unlock(SVMBlock* block);

    void SetOption(EOption option, uint32_t value);

    // ---- Offered: Corvina does not call these ----

    // Logs memory usage, optionally for each block. Only with the setting "VMVerbose".
    void Dump(bool blocks) const;
    uint32_t GetOption(EOption option) const;
    uint64_t AllocatedVMSize() const;  // total size of all segments in bytes
    size_t maxSegments() const { return m_maxSegments; }

private:
    struct SVMSegment;
    // The contents of the setting, with its key names.
    struct Preferences {
        uint32_t VMVerbose = 0;
        uint32_t VMDebug = 0;
        uint32_t VMCaching = 1;
        uint32_t VMStreaming = 0;
        uint32_t VMStatic = 0;
        uint32_t UseCM = 1;
        uint32_t DoPageAlign = 0;
        uint32_t MinCMSizeMB = 2048;
        uint32_t MaxCMSizeMB = 3072;
        uint32_t MinVMSizeMB = 2048;
        uint32_t VMSegSize = 2048;  // in pages
        uint32_t Enable = 1;
    };
    struct PreferenceKey;
    static const std::array<PreferenceKey, 12> s_keys;

    void ReadPrefs();
    void WritePrefs() const;
    bool mayUseSegments(Usage usage) const;
    SVMBlock* allocateOnHeap(size_t size);
    SVMBlock* allocateIn(SVMSegment& segment, size_t size) const;
    SVMSegment* FindFreeSpace(size_t size);
    SVMSegment* CreateNewVMSegment();
    void closeGaps(SVMSegment& segment) const;
    void log(const std::string& line) const;

    mutable std::mutex m_mutex;
    Preferences m_preferences;
    bool m_isPossible = false;
    size_t m_segmentBytes = 0;
    size_t m_maxSegments = 0;
    uint64_t m_heapShare = 0;  // bytes
    uint64_t m_heapUsed = 0;
    std::vector<std::unique_ptr<SVMSegment>> m_segments;
};
