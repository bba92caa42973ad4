/*
 * Reads and writes a descriptor at explicit offsets, so that threads do not disturb each other
 * through the descriptor's own position. Each transfer first resolves its offset to one from the
 * start of the file, then loops until all bytes are moved, the file ends or the system fails. The
 * remembered position and read time are atomics that serve the getters; no transfer depends on
 * them. System errors pass through the virtual statusOf(), by which the fork source reports its
 * own kind of status.
 */
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"
#include "platform/base/Clock.h"

XStreamFileSource::XStreamFileSource(int descriptor, uint32_t permissions, bool closeOnDelete)
    : XStreamDataSource(closeOnDelete), m_descriptor(descriptor), m_permissions(permissions)
{
}

XStreamFileSource::~XStreamFileSource()
{
    // Read at destruction, so SetCloseOnDelete() can still hand over or keep the descriptor until
    // then.
    if (m_closeOnDelete)
        close(m_descriptor);
}

OSStatus XStreamFileSource::ReadBytes(XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual)
{
    actual = 0;
    if (!buffer.data())
        return kFileBadParameter;
    // Comes before resolve(), so the trace shows the offset as the caller gave it, even for a read
    // from the end.
    if (xstream::preferences::tracesReads())
        trace(offset, buffer.size());
    if (const OSStatus status = resolve(access.positionMode, offset))
        return status;
    size_t done = 0;
    while (done < buffer.size()) {
        const ssize_t count = pread(m_descriptor, &buffer[done], buffer.size() - done, offset + int64_t(done));
        if (count == 0)
            break;
        // An interrupted call is repeated. Any other error leaves `actual` at 0 and the position
        // as it was, though the buffer may already hold some bytes.
        if (count < 0 && errno != EINTR)
            return statusOf(errno);
        done += size_t(std::max<ssize_t>(count, 0));
    }
    actual = uint32_t(done);
    m_position = offset + actual;
    return done == 0 || done == buffer.size() ? 0 : kFileEnd;
}

OSStatus XStreamFileSource::WriteBytes(
    XStreamAccess access, int64_t offset, std::span<const uint8_t> data, uint32_t& actual)
{
    actual = 0;
    if (!data.data())
        return kFileBadParameter;
    int64_t position = offset;
    if (const OSStatus status = resolve(access.positionMode, position))
        return status;
    // An offset from the end passes only if it resolves to itself, as in an empty file. With 100
    // bytes in the file, offset 0 from the end becomes 100 and is refused.
    if (position != offset)
        return statusOf(EINVAL);
    for (size_t done = 0; done < data.size();) {
        const ssize_t count = pwrite(m_descriptor, &data[done], data.size() - done, offset + int64_t(done));
        // Bytes written before an error stay in the file, although `actual` remains 0.
        if (count < 0 && errno != EINTR)
            return statusOf(errno);
        done += size_t(std::max<ssize_t>(count, 0));
    }
    actual = uint32_t(data.size());
    m_position = offset + actual;
    return 0;
}

OSStatus XStreamFileSource::GetSize(int64_t& size)
{
    struct stat status {};
    const bool isKnown = fstat(m_descriptor, &status) == 0;
    size = isKnown ? status.st_size : -1;
    return isKnown ? 0 : statusOf(errno);
}

OSStatus XStreamFileSource::SetSize(int64_t size) { return ftruncate(m_descriptor, size) == 0 ? 0 : statusOf(errno); }

OSStatus XStreamFileSource::GetPos(int64_t& position)
{
    position = m_position;
    return 0;
}

OSStatus XStreamFileSource::GetPhysicalPos(int64_t& position)
{
    position = 0;
    return 0;
}

OSStatus XStreamFileSource::GetRefNum(int32_t& number)
{
    number = m_descriptor;
    return 0;
}

OSStatus XStreamFileSource::GetLastReadTime(int64_t& time)
{
    time = m_lastReadTime;
    return 0;
}

void XStreamFileSource::Prefetch(int64_t offset, uint32_t count)
{
    ReadAdvise(offset, count);
    // Changes only what GetPos() reports.
    Seek(offset);
}

void XStreamFileSource::ReadAdvise(int64_t offset, uint32_t count)
{
    posix_fadvise(m_descriptor, offset, count, POSIX_FADV_WILLNEED);
}

// Converts the offset to one from the start of the file.
OSStatus XStreamFileSource::resolve(uint16_t positionMode, int64_t& offset)
{
    if (positionMode != kXStreamFromEnd)
        return positionMode == kXStreamFromStart ? 0 : kFileBadParameter;
    int64_t size = 0;
    if (const OSStatus status = GetSize(size))
        return status;
    // From the end, offset -10 in a file of 100 bytes becomes 90.
    return __builtin_add_overflow(offset, size, &offset) ? statusOf(EOVERFLOW) : 0;
}

void XStreamFileSource::trace(int64_t offset, size_t count)
{
    const auto now = int64_t(microsecondsNow());
    // The exchange gives each of several concurrent reads its own predecessor. Threads may get
    // here in another order than they read the clock, so a negative gap counts as 0.
    const int64_t sinceLast = std::max<int64_t>(now - m_lastReadTime.exchange(now), 0);
    std::printf(
        "****** *** %03d %7ld %012lld %012lld %012.6f %012.6f ***       ***       ***       ***       *         "
        "*         *         *         *         *          *\n",
        m_descriptor, long(count), static_cast<long long>(offset), 0LL, double(now) / 1e6, double(sinceLast) / 1e6);
}

OSStatus XStreamForkSource::GetPhysicalPos(int64_t& position)
{
    position = 0;
    return -1;
}

OSStatus XStreamForkSource::GetLastReadTime(int64_t& time)
{
    time = 0;
    return -1;
}
