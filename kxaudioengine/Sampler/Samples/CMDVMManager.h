// Memory for samples. It comes from the heap until that has given its share, and from then on out of segments of 8 MB,
// in which block lies behind block. Blocks that are freed leave gaps. When their room is needed, the blocks behind them
// move up, unless somebody has locked one of the segment.
//
//     auto& memory = CMDVMManager::GetGlobalVMManager();
//     if (auto* block = memory.Allocate(size, CMDVMManager::kCaching)) {
//         void* samples = memory.Lock(block);                  // stays where it is until Unlock()
//
// How much the heap gives, how large segments are and who may take them is in the setting "OVTVMManager". Thread-safe,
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
    // What memory is for. A setting for each says whether it may lie in segments.
    enum Usage { kStatic, kCaching, kStreaming, kDebug };
    enum EOption {
        kEnable = 0,       // segments are wanted; stored
        kPossible = 1,     // there can be segments; once 0, it stays 0
        kAbsMinMemGB = 2,  // with less memory in the machine there are none; cannot be set
        kUseCM = 3         // the heap gives its share first; stored
    };
    struct SVMBlock;
    static constexpr SVMBlock* NoHandle = nullptr;

    // For a machine with so much memory.
    explicit CMDVMManager(uint64_t memoryMB);
    ~CMDVMManager();
    CMDVMManager(const CMDVMManager&) = delete;
    CMDVMManager& operator=(const CMDVMManager&) = delete;
    // The one that all samples share.
    static CMDVMManager& GetGlobalVMManager();

    // Cleared memory, or NoHandle.
    SVMBlock* Allocate(size_t size, Usage usage);
    void Free(SVMBlock* block);
    void* Lock(SVMBlock* block);
    void Unlock(SVMBlock* block);

    uint32_t GetOption(EOption option) const;
    void SetOption(EOption option, uint32_t value);

    uint64_t AllocatedVMSize() const;  // of all segments, in bytes
    size_t maxSegments() const { return m_maxSegments; }
    // Logs what is in use, and on request every block. Only with the setting "VMVerbose".
    void Dump(bool blocks) const;

private:
    struct SVMSegment;
    // The values of the setting, which has them under these names.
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
