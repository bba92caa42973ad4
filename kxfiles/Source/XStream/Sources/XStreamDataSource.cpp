/*
 * Keeps a process-wide ring of the live data sources and builds whole-block helpers on the virtual
 * calls of each kind of source. The base constructor and destructor link and unlink a source under
 * one mutex. The helpers pass a default access and turn short reads into an error, so callers need
 * not know how a particular source reports them.
 */
#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"

#include <mutex>

namespace {

// Global, as streams stay open when the manager is replaced.
std::mutex ringMutex;
// The newest source, or null when there is none. ringMutex guards it and the links of each source.
XStreamDataSource* ringHead = nullptr;

}  // namespace

XStreamDataSource::XStreamDataSource(bool closeOnDelete) : m_closeOnDelete(closeOnDelete)
{
    const std::lock_guard lock(ringMutex);
    // Goes between the oldest and the newest source. With A alone in the ring, a new B gets A as
    // both neighbours, and A gets B.
    if (ringHead) {
        m_next = ringHead;
        m_prev = ringHead->m_prev;
        m_prev->m_next = m_next->m_prev = this;
    }
    ringHead = this;
}

XStreamDataSource::~XStreamDataSource()
{
    const std::lock_guard lock(ringMutex);
    m_prev->m_next = m_next;
    m_next->m_prev = m_prev;
    // A source that is alone is its own neighbour, so the ring becomes empty.
    if (ringHead == this)
        ringHead = m_next == this ? nullptr : m_next;
}

void XStreamDataSource::ForEachLiveSource(const std::function<void(XStreamDataSource&)>& visit)
{
    // The mutex is not recursive, so `visit` must not make or destroy a source.
    const std::lock_guard lock(ringMutex);
    for (auto* source = ringHead; source; source = source->m_next == ringHead ? nullptr : source->m_next)
        visit(*source);
}

OSStatus XStreamDataSource::ReadBytesAsync(
    XStreamAccess access, int64_t offset, XStreamCompletion completion, std::span<uint8_t> buffer, uint32_t& actual)
{
    const OSStatus status = ReadBytes(access, offset, buffer, actual);
    completion();
    return status;
}

OSStatus XStreamDataSource::WriteBytesAsync(
    XStreamAccess access, int64_t offset, XStreamCompletion completion, std::span<const uint8_t> data, uint32_t& actual)
{
    const OSStatus status = WriteBytes(access, offset, data, actual);
    completion();
    return status;
}

OSStatus XStreamDataSource::ReadExactly(int64_t offset, std::span<uint8_t> buffer)
{
    uint32_t actual = 0;
    const OSStatus status = buffer.empty() ? 0 : ReadBytes({}, offset, buffer, actual);
    // The count decides, as some sources return 0 for a short read.
    return status == 0 && actual < buffer.size() ? kFileEnd : status;
}

OSStatus XStreamDataSource::ReadBlock(int64_t offset, int64_t size, std::vector<uint8_t>& block)
{
    int64_t fileSize = 0;
    if (const OSStatus status = GetSize(fileSize))
        return status;
    // Subtracting avoids the overflow that offset + size could cause. With 100 bytes in the file,
    // 20 bytes at 90 fail because 20 > 10.
    if (offset < 0 || size < 0 || size > fileSize - offset)
        return kFileEnd;
    // ReadBytes() counts in 32 bits.
    if (size > UINT32_MAX)
        return kXStreamTooLarge;
    block.resize(size_t(size));
    return ReadExactly(offset, block);
}

OSStatus XStreamDataSource::WriteExactly(int64_t offset, std::span<const uint8_t> data)
{
    uint32_t actual = 0;
    return data.empty() ? 0 : WriteBytes({}, offset, data, actual);
}

OSStatus XStreamDataSource::GetSize32(uint32_t& size)
{
    int64_t wholeSize = 0;
    if (const OSStatus status = GetSize(wholeSize))
        return status;
    if (wholeSize > UINT32_MAX)
        return kXStreamTooLarge;
    size = uint32_t(wholeSize);
    return 0;
}
