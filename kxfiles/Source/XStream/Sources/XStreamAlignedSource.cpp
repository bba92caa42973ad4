#include "kxfiles/Source/XStream/Sources/XStreamAlignedSource.h"

#include <algorithm>
#include <mutex>

namespace {

// Limits memory usage, as the size comes from the file's header.
constexpr uint32_t kLargestBuffer = 1 << 20;
// From this size on, copying the bytes a second time costs more than whole blocks could gain.
constexpr size_t kLongRead = 32768;
// Shorter reads span at most this many blocks. A larger buffer would only slow down opening a stream.
constexpr size_t kMostBlocks = kLongRead / XStreamAlignedSource::kAlignment + 1;

constexpr size_t inWholeBlocks(size_t size)
{
    return (size + XStreamAlignedSource::kAlignment - 1) / XStreamAlignedSource::kAlignment
        * XStreamAlignedSource::kAlignment;
}

}  // namespace

struct XStreamAlignedSource::SharedBuffer {
    struct alignas(kAlignment) Block {
        uint8_t bytes[kAlignment];
    };

    // Returns the buffer in use, or creates one of this size.
    static std::shared_ptr<SharedBuffer> acquire(uint32_t size)
    {
        static std::mutex currentMutex;
        static std::weak_ptr<SharedBuffer> current;
        const std::lock_guard lock(currentMutex);
        auto buffer = current.lock();
        if (!buffer) {
            buffer = std::make_shared<SharedBuffer>();
            buffer->numBlocks = std::min<size_t>(size / kAlignment, kMostBlocks);
            buffer->blocks = std::make_unique_for_overwrite<Block[]>(buffer->numBlocks);
            current = buffer;
        }
        return buffer;
    }

    std::span<uint8_t> bytes() { return {reinterpret_cast<uint8_t*>(blocks.get()), numBlocks * kAlignment}; }

    std::mutex mutex;
    size_t numBlocks = 0;
    std::unique_ptr<Block[]> blocks;  // not zeroed, as long reads bypass the buffer
};

XStreamAlignedSource::XStreamAlignedSource(std::unique_ptr<XStreamDataSource> inner, uint32_t bufferSize)
    : XStreamDataSource(false), m_inner(std::move(inner)), m_bufferSize(bufferSize)
{
}

OSStatus XStreamAlignedSource::ReadBytes(
    XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual)
{
    if (access.flags & kXStreamReadDirectly)
        return m_inner->ReadBytes(access, offset, buffer, actual);
    // Offsets from the end of the file cannot be aligned.
    const bool canAlign = m_shared && buffer.data() && buffer.size() < kLongRead
        && access.positionMode == kXStreamFromStart && offset >= 0;
    const auto lock = canAlign ? std::unique_lock(m_shared->mutex, std::try_to_lock) : std::unique_lock<std::mutex>();
    const OSStatus status =
        lock ? readBlocks(access, offset, buffer, actual) : m_inner->ReadBytes(access, offset, buffer, actual);
    return status == kFileEnd ? 0 : status;
}

OSStatus XStreamAlignedSource::readBlocks(
    XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual)
{
    for (actual = 0; actual < buffer.size();) {
        const int64_t position = offset + actual;
        const auto skip = size_t(position % kAlignment);
        const size_t remaining = buffer.size() - actual;
        const auto blocks =
            m_shared->bytes().first(std::min(inWholeBlocks(skip + remaining), m_shared->bytes().size()));
        uint32_t got = 0;
        const OSStatus status = m_inner->ReadBytes(access, position - int64_t(skip), blocks, got);
        const size_t useful = std::min(got > skip ? got - skip : 0, remaining);
        std::copy_n(&blocks[skip], useful, &buffer[actual]);
        actual += uint32_t(useful);
        if (status != 0 || got < blocks.size())
            return status;
    }
    return 0;
}

OSStatus XStreamAlignedSource::SetBufferSize(uint32_t size)
try {
    m_inner->SetBufferSize(size);
    SetBufferCapacity(uint32_t(inWholeBlocks(std::min(size, kLargestBuffer))) + kAlignment);
    if (!m_shared)
        m_shared = SharedBuffer::acquire(m_bufferSize);
    return 0;
} catch (const std::bad_alloc&) {
    return kFileNoMemory;
}

OSStatus XStreamAlignedSource::ReleaseBuffers()
{
    m_shared.reset();
    return 0;
}
