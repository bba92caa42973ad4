/*
 * Hands out zeroed blocks of memory, from the heap or from large mapped segments. Allocate()
 * returns a handle rather than an address, because closeGaps() may move the blocks of a segment to
 * join its free space. Lock() gives the address and pins the segment until Unlock(), and Free()
 * ends the life of the handle. The settings decide how memory is divided between heap and
 * segments. One mutex guards blocks, segments and options; the private helpers expect their caller
 * to hold it.
 */
#include "kxaudioengine/Sampler/Samples/CMDVMManager.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "frameworks/KxCore/core/JxHardwareUtilities.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace {

constexpr uint32_t kMinMemoryGB = 5;
constexpr uint64_t kMegabyte = 1 << 20;
constexpr size_t kPage = 4096;
constexpr size_t kAlignment = 64;  // for SIMD code
constexpr std::string_view kSetting = "OVTVMManager";

// roundUp(100, 64) is 128; multiples of the step stay as they are.
constexpr size_t roundUp(size_t size, size_t step) { return (size + step - 1) / step * step; }

std::string text(auto number) { return std::to_string(number); }

}  // namespace

// The handle that callers hold. The object itself stays in place, while `address` changes when
// gaps are closed. In a segment, `size` is the rounded size; on the heap it is the size asked for.
struct CMDVMManager::SVMBlock {
    SVMSegment* segment = nullptr;  // null: on the heap
    uint8_t* address = nullptr;
    size_t size = 0;
    bool isAllocated = true;
};

// The blocks lie next to each other without space between them, so `used` is the sum of their
// sizes, freed ones included, and `used` minus `garbage` is what callers still hold.
struct CMDVMManager::SVMSegment {
    uint8_t* memory = nullptr;
    std::vector<std::unique_ptr<SVMBlock>> blocks;  // in order of address; the last one is in use
    size_t used = 0;                                // start of the free space
    size_t garbage = 0;                             // bytes of freed blocks before `used`
    // Calls of Lock() without their Unlock(), counted for all blocks together. Nothing in the
    // segment may move unless this is 0.
    int locks = 0;
};

// Ties the name of a stored setting to its field, so that reading, writing and logging can share
// one table.
struct CMDVMManager::PreferenceKey {
    std::string_view name;
    uint32_t Preferences::*value;
};

// VMVerbose comes first, so that ReadPrefs() already obeys its stored value when it logs the keys
// that are present.
constexpr std::array<CMDVMManager::PreferenceKey, 12> CMDVMManager::s_keys { {
    { "VMVerbose", &Preferences::VMVerbose },
    { "VMDebug", &Preferences::VMDebug },
    { "VMCaching", &Preferences::VMCaching },
    { "VMStreaming", &Preferences::VMStreaming },
    { "VMStatic", &Preferences::VMStatic },
    { "UseCM", &Preferences::UseCM },
    { "DoPageAlign", &Preferences::DoPageAlign },
    { "MinCMSizeMB", &Preferences::MinCMSizeMB },
    { "MaxCMSizeMB", &Preferences::MaxCMSizeMB },
    { "MinVMSizeMB", &Preferences::MinVMSizeMB },
    { "VMSegSize", &Preferences::VMSegSize },
    { "Enable", &Preferences::Enable },
} };

// ---- Life ----------------------------------------------------------------------------------------------------------

CMDVMManager::CMDVMManager(uint64_t memoryMB)
{
    // Has to come first: log() depends on VMVerbose, and the number of segments on m_segmentBytes.
    ReadPrefs();
    log("System has " + text(memoryMB) + " MB");
    const auto& preferences = m_preferences;
    const bool isWanted
        = preferences.VMCaching || preferences.VMStreaming || preferences.VMStatic || preferences.VMDebug;
    if (memoryMB < kMinMemoryGB * 1024 || !isWanted) {
        log("Not enough memory for utilizing virtual memory");
        return;
    }
    m_isPossible = true;
    // The inner minimum keeps the difference from wrapping below zero. With 16384 MB, a
    // MinVMSizeMB of 4096 and a MaxCMSizeMB of 8192, the heap gets 8192 MB and the segments the
    // other 8192 MB, or 128 segments of 64 MB. Allocate() limits the heap by m_heapShare, not by
    // this number.
    const uint64_t heapMB = std::min<uint64_t>(
        memoryMB - std::min<uint64_t>(preferences.MinVMSizeMB, memoryMB), preferences.MaxCMSizeMB);
    const uint64_t segmentsMB = memoryMB - std::min(heapMB, memoryMB);
    m_maxSegments = segmentsMB * kMegabyte / m_segmentBytes;
    log("Using " + text(heapMB) + " MB of conventional memory");
    log("Using " + text(segmentsMB) + " MB/" + text(m_maxSegments) + " segments of virtual memory");
}

CMDVMManager::~CMDVMManager()
{
    // Segments are unmapped with the size they were mapped with, so m_segmentBytes must not change
    // while there are segments. Blocks on the heap are in no list and stay until Free().
    for (const auto& segment : m_segments)
        munmap(segment->memory, m_segmentBytes);
}

// Never destroyed, as samples can be freed after all other objects.
CMDVMManager& CMDVMManager::GetGlobalVMManager()
{
    static auto& manager = *new CMDVMManager(JxHardwareUtilities::memorySize() / kMegabyte);
    return manager;
}

void CMDVMManager::log(const std::string& line) const
{
    if (m_preferences.VMVerbose)
        logText(line);
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void CMDVMManager::ReadPrefs()
{
    constexpr uint32_t kMostPages = 1 << 18;  // 1 GB
    const Setting stored = settings::value(kSetting);
    for (const auto& [name, value] : s_keys) {
        if (stored[name].isNone())
            continue;
        // A negative number is stored as 0; a missing one was skipped above and keeps its default.
        m_preferences.*value = uint32_t(std::max(stored[name].toInt(int(m_preferences.*value)), 0));
        log("    " + std::string(name) + " parameter present");
    }
    // At least one page, as the constructor divides by the size of a segment.
    m_preferences.VMSegSize = std::clamp(m_preferences.VMSegSize, 1U, kMostPages);
    m_segmentBytes = m_preferences.VMSegSize * kPage;
    const uint32_t most = m_preferences.MaxCMSizeMB;
    // The heap share of Allocate(): a maximum of 1000 and a minimum of 200 give 800 MB. A minimum
    // above the maximum gives 0.
    m_heapShare = (most - std::min(m_preferences.MinCMSizeMB, most)) * kMegabyte;

    log("OVT VM manager parameters:");
    for (const auto& [name, value] : s_keys)
        log("    " + std::string(name) + " = " + text(m_preferences.*value) + " (" + text(Preferences().*value) + ")");
}

// Stores values that differ from their defaults or have been stored before.
void CMDVMManager::WritePrefs() const
{
    // Starting from the stored dictionary keeps entries that are not in s_keys.
    auto stored = settings::value(kSetting).dictionary();
    for (const auto& [name, value] : s_keys) {
        // A value that is back at its default must still replace a stored one, or the old number
        // would return with the next ReadPrefs().
        if (stored.contains(name) || m_preferences.*value != Preferences().*value)
            stored.insert_or_assign(std::string(name), Setting(m_preferences.*value));
    }
    settings::setValue(kSetting, stored);
}

uint32_t CMDVMManager::GetOption(EOption option) const
{
    const std::lock_guard lock(m_mutex);
    switch (option) {
    case kEnable: return m_preferences.Enable;
    case kPossible: return m_isPossible;
    case kAbsMinMemGB: return kMinMemoryGB;
    case kUseCM: return m_preferences.UseCM;
    default: return 0;
    }
}

void CMDVMManager::SetOption(EOption option, uint32_t value)
{
    const std::lock_guard lock(m_mutex);
    // This option can be switched off but not on again, since the constructor has decided whether
    // segments are possible. It is not stored.
    if (option == kPossible)
        m_isPossible = m_isPossible && value != 0;
    if (option != kEnable && option != kUseCM)
        return;
    uint32_t& stored = option == kEnable ? m_preferences.Enable : m_preferences.UseCM;
    if (std::exchange(stored, value) != value)
        WritePrefs();
}

bool CMDVMManager::mayUseSegments(Usage usage) const
{
    // Indexed by `usage`, so the order has to match the values of that enumeration.
    const std::array<uint32_t, 4> allowed { m_preferences.VMStatic, m_preferences.VMCaching, m_preferences.VMStreaming,
        m_preferences.VMDebug };
    return m_isPossible && m_preferences.Enable && allowed[usage];
}

// ---- Blocks --------------------------------------------------------------------------------------------------------

CMDVMManager::SVMBlock* CMDVMManager::Allocate(size_t size, Usage usage)
{
    const std::lock_guard lock(m_mutex);
    // With UseCM, the heap comes first until its share is used up: at 799 of 800 MB, a block of 2
    // MB goes to the segments. Without it, the heap's turn comes when the last segment has been
    // created.
    const bool isHeapsTurn
        = m_preferences.UseCM ? m_heapUsed + size <= m_heapShare : m_segments.size() >= m_maxSegments;
    if (isHeapsTurn || size > m_segmentBytes || !mayUseSegments(usage))
        return allocateOnHeap(size);

    // Rounded sizes keep the next block aligned as well. A request for 100 bytes takes 128, or
    // 4096 with DoPageAlign; one for 0 bytes still takes a full step and so gets an address of its
    // own.
    size = std::min(roundUp(std::max<size_t>(size, 1), m_preferences.DoPageAlign ? kPage : kAlignment), m_segmentBytes);
    SVMSegment* segment = FindFreeSpace(size);
    if (!segment)
        segment = CreateNewVMSegment();
    // If no segment can be made, the result is NoHandle; the heap is not tried at this point.
    return segment ? allocateIn(*segment, size) : NoHandle;
}

CMDVMManager::SVMBlock* CMDVMManager::allocateOnHeap(size_t size)
{
    // Asks for at least one byte, so that null can mean nothing but failure. The memory is zeroed,
    // like that of blocks in segments.
    auto* memory = static_cast<uint8_t*>(std::calloc(std::max<size_t>(size, 1), 1));
    if (!memory)
        return NoHandle;
    m_heapUsed += size;
    return new SVMBlock { nullptr, memory, size };
}

CMDVMManager::SVMBlock* CMDVMManager::allocateIn(SVMSegment& segment, size_t size) const
{
    auto& block = segment.blocks.emplace_back(new SVMBlock { &segment, segment.memory + segment.used, size });
    segment.used += size;
    // Needed because the space may still hold data of blocks that were freed or moved.
    std::memset(block->address, 0, size);
    return block.get();
}

void CMDVMManager::Free(SVMBlock* block)
{
    if (!block)
        return;
    const std::lock_guard lock(m_mutex);
    SVMSegment* segment = block->segment;
    if (!segment) {
        m_heapUsed -= block->size;
        std::free(block->address);
        delete block;
        return;
    }
    // A block before others that are in use stays in the list as garbage, until those behind it
    // are freed or closeGaps() drops it.
    block->isAllocated = false;
    segment->garbage += block->size;
    auto& blocks = segment->blocks;
    // Takes freed blocks off the end, so that the last one is in use again. With blocks of 64, 128
    // and 64 bytes, freeing the second leaves 128 bytes of garbage; freeing the third then removes
    // both and `used` falls from 256 to 64.
    while (!blocks.empty() && !blocks.back()->isAllocated) {
        segment->used -= blocks.back()->size;
        segment->garbage -= blocks.back()->size;
        blocks.pop_back();
    }
}

// The address holds until the matching Unlock(); after that the block may move. Blocks on the heap
// do not move and are not counted. The handle must not be null.
void* CMDVMManager::Lock(SVMBlock* block)
{
    const std::lock_guard lock(m_mutex);
    if (block->segment)
        ++block->segment->locks;
    return block->address;
}

void CMDVMManager::Unlock(SVMBlock* block)
{
    const std::lock_guard lock(m_mutex);
    if (block->segment)
        --block->segment->locks;
}

// ---- Segments ------------------------------------------------------------------------------------------------------

CMDVMManager::SVMSegment* CMDVMManager::FindFreeSpace(size_t size)
{
    // Free space at the end of a segment is preferred, as it can be used without moving anything.
    const auto hasRoom = [&](const auto& segment) { return m_segmentBytes - segment->used >= size; };
    if (const auto found = std::ranges::find_if(m_segments, hasRoom); found != m_segments.end())
        return found->get();
    // Garbage counts as room if no block of the segment is locked. With 64 MB, of which 60 are
    // used and 10 of these are garbage, 4 MB are free at the end, but 14 MB after the gaps are
    // closed.
    const auto canHaveRoom = [&](const auto& segment) {
        return segment->locks == 0 && m_segmentBytes - segment->used + segment->garbage >= size;
    };
    const auto found = std::ranges::find_if(m_segments, canHaveRoom);
    if (found == m_segments.end())
        return nullptr;
    log("Garbage collection on VM segment " + text(found - m_segments.begin()));
    closeGaps(**found);
    return found->get();
}

// Moves the remaining blocks to the start of the segment. Addresses from an earlier Lock() become
// stale, so `locks` must be 0; the handles stay valid, as only their `address` is updated.
void CMDVMManager::closeGaps(SVMSegment& segment) const
{
    std::erase_if(segment.blocks, [](const auto& block) { return !block->isAllocated; });
    uint8_t* end = segment.memory;
    for (const auto& block : segment.blocks) {
        // The old and new place of a block can overlap, which memmove allows. As the blocks are in
        // order of address, none is written over before it has been moved itself.
        std::memmove(end, block->address, block->size);
        block->address = end;
        end += block->size;
    }
    segment.used = size_t(end - segment.memory);
    log("Free'd " + text(std::exchange(segment.garbage, 0)) + " bytes of garbage");
}

CMDVMManager::SVMSegment* CMDVMManager::CreateNewVMSegment()
{
    if (m_segments.size() >= m_maxSegments) {
        log("Out of VM segments");
        return nullptr;
    }
    // The system provides pages of such a mapping when they are first touched, so a new segment
    // costs mainly address space at first.
    void* memory = mmap(nullptr, m_segmentBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) {
        log("Failed to allocate VM segment (return code " + text(errno) + ")");
        return nullptr;
    }
    log("Allocated VM segment " + text(m_segments.size()));
    auto& segment = m_segments.emplace_back(new SVMSegment);
    segment->memory = static_cast<uint8_t*>(memory);
    log("Total VM allocated: " + text(m_segments.size() * m_segmentBytes / kMegabyte) + " MB");
    return segment.get();
}

// ---- What is in use ------------------------------------------------------------------------------------------------

uint64_t CMDVMManager::AllocatedVMSize() const
{
    const std::lock_guard lock(m_mutex);
    // Counts whole segments, with their free space and garbage, but not the heap.
    return m_segments.size() * m_segmentBytes;
}

void CMDVMManager::Dump(bool blocks) const
{
    const std::lock_guard lock(m_mutex);
    log("CMDVMManager::Dump ---------------------------------------");
    if (m_maxSegments == 0) {
        log("(VM not active)");
        return;
    }
    // Counts what callers hold, without the gaps. Like the other lines, it is logged only with
    // VMVerbose.
    size_t used = 0;
    for (const auto& segment : m_segments)
        used += segment->used - segment->garbage;
    log(text(m_segments.size()) + " of " + text(m_maxSegments) + " VM segments allocated");
    log(text(m_segments.size() * m_segmentBytes / kMegabyte) + " MB of VM allocated");
    log(text(used / kMegabyte) + " MB of VM used");
    if (!blocks)
        return;
    for (size_t i = 0; i < m_segments.size(); ++i) {
        const auto& segment = *m_segments[i];
        log("VM segment " + text(i) + ":");
        log("    u32Lock            = " + text(segment.locks));
        log("    u32Garbage         = " + text(segment.garbage));
        for (const auto& block : segment.blocks) {
            log("        u32Offset       = " + text(block->address - segment.memory));
            log("        u32Size         = " + text(block->size));
            log(std::string("        bAllocated      = ") + (block->isAllocated ? "true" : "false"));
        }
    }
    log("--------------------------------------------------------");
}
