/*
 * Reads and writes an open descriptor at explicit positions, so the kernel's file offset plays no
 * part and the current position is a number kept here. Sequential writes collect in a write cache
 * whose first byte belongs at m_position. Reading, changing the length and moving blocks flush it
 * first, so that the descriptor sees the pending bytes, and changes to the file mark the read
 * cache as empty. A failed flush keeps its bytes for another attempt until the write cache is
 * removed. Create() and Open() begin with Close(), which resets everything but the read cache's
 * memory.
 */
#include "kxfiles/Source/CFileIO.h"

#include "frameworks/KxCore/core/Checksum.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/OpenFile.h"

namespace {

int32_t firstError(int32_t first, int32_t second) { return first != kFileOk ? first : second; }

// Reads `count` bytes, or fewer if the file ends before, and returns their number in `got`.
int32_t readUpTo(int file, void* buffer, int64_t position, int32_t count, int32_t* got)
{
    // pread may deliver less than it was asked for: if 100 bytes are wanted and 60 arrive, the
    // next call asks for 40 at position + 60. A call interrupted by a signal is repeated.
    for (*got = 0; *got < count;) {
        const auto n = ::pread(file, static_cast<char*>(buffer) + *got, size_t(count - *got), position + *got);
        if (n == 0)
            break;
        if (n > 0)
            *got += int32_t(n);
        else if (errno != EINTR)
            return fileStatusFromErrno(errno);
    }
    return kFileOk;
}

int32_t readAll(int file, void* buffer, int64_t position, int32_t count)
{
    int32_t got = 0;
    const auto status = readUpTo(file, buffer, position, count, &got);
    // Only a successful but short read becomes kFileEnd; a disk error keeps its own status.
    return status == kFileOk && got < count ? int32_t(kFileEnd) : status;
}

int32_t writeAll(int file, const void* buffer, int64_t position, int32_t count)
{
    // An error can come after a part of the data has been written; that part stays in the file.
    for (int32_t done = 0; done < count;) {
        const auto n = ::pwrite(file, static_cast<const char*>(buffer) + done, size_t(count - done), position + done);
        if (n >= 0)
            done += int32_t(n);
        else if (errno != EINTR)
            return fileStatusFromErrno(errno);
    }
    return kFileOk;
}

// Allocates the disk space for a longer file, if the file system supports that.
int32_t reserve(int file, int64_t oldLength, int64_t newLength)
{
    // Mode 0 also extends the file's length. The new length must be greater than the old one, as
    // fallocate rejects a range of 0 bytes.
    while (::fallocate(file, 0, oldLength, newLength - oldLength) != 0) {
        const int error = errno;
        if (error == EINTR)
            continue;
        if (error == EOPNOTSUPP)
            return kFileOk;
        // Release the space that was allocated before the disk was full.
        return ::ftruncate(file, oldLength) == 0 ? fileStatusFromErrno(error) : fileStatusFromErrno(errno);
    }
    return kFileOk;
}

int32_t checkRange(int64_t position, int32_t count)
{
    if (position < 0)
        return kFileBeforeStart;
    return count < 0 ? kFileBadParameter : kFileOk;
}

}  // namespace

CFileIO::CFileIO(const CFileRef& file, uint32_t openMode) { Open(file, openMode); }

CFileIO::~CFileIO() { Close(); }

int32_t CFileIO::Create(const CFileRef& file, uint16_t permissions, uint32_t type, uint32_t creator)
{
    CFileRef wanted = file;  // `file` may be this object
    // Close() invalidates this object's path, so the copy above must be made before it.
    const auto closed = Close();
    if (!wanted.GetPath())
        return kFileBadParameter;
    // O_EXCL makes the test for an existing file and the creation one step. Because it has
    // succeeded, the sidecar removed below can't belong to a file that is still in use under this
    // name.
    m_file = ::open(wanted.GetPath(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode_t(permissions));
    if (m_file < 0)
        return fileStatusFromErrno(errno);
    removeSidecar(wanted.GetPath());  // left over from an earlier file of that name
    if (creator != 0 || type != 0)
        writeFinderInfo(pathOf(m_file), {type, creator, 0});
    m_openMode = kReadWrite;
    CFileRef::operator=(std::move(wanted));
    return closed;
}

int32_t CFileIO::Open(const CFileRef& file, uint32_t openMode)
{
    CFileRef wanted = file;  // `file` may be this object
    const auto closed = Close();
    if (!wanted.Exists())
        return kFileNotFound;
    // CFileRef has followed links. One that is there now was put there since, and what it leads to must not be written.
    const int forWriting = O_RDWR | (isPathOfDescriptor(wanted.GetPath()) ? 0 : O_NOFOLLOW);
    struct stat status {};
    m_file = openFile(wanted.GetPath(), openMode & kReadWrite ? forWriting : O_RDONLY, status);
    if (m_file < 0)
        return errno == EISDIR || errno == ENOTSUP ? int32_t(kFileBadParameter) : fileStatusFromErrno(errno);
    m_openMode = openMode;
    CFileRef::operator=(std::move(wanted));
    return closed;
}

int32_t CFileIO::Close()
{
    auto status = FlushWCache();
    // After a failed flush this drops the pending bytes; otherwise they would be written into the
    // next file that is opened.
    DeAllocWCache();
    m_position = 0;
    m_cacheValid = 0;
    if (isOpen() && ::close(m_file) != 0)
        status = firstError(status, fileStatusFromErrno(errno));
    // Linux releases the descriptor even if close() reports an error, so it must not be closed
    // again: its number may already belong to another file.
    m_file = -1;
    m_openMode = 0;
    Invalidate();
    return status;
}

int32_t CFileIO::Read(void* buffer, int64_t position, int32_t count)
{
    if (!isOpen())
        return kFileBadReference;
    if (const auto status = checkRange(position, count); status != kFileOk)
        return status;
    if (const auto status = FlushWCache(); status != kFileOk)
        return status;
    // False from the cache is not an error. The direct read then finds the exact status, such as
    // kFileEnd.
    return readFromCache(buffer, position, count) ? int32_t(kFileOk) : readAll(m_file, buffer, position, count);
}

// Reads from the cache, and first fills it if it does not contain the bytes. Returns false if they do not fit into it,
// or the file ends before them.
bool CFileIO::readFromCache(void* buffer, int64_t position, int32_t count)
{
    if (count == 0)  // there may be neither a buffer nor a cache
        return true;
    if (count > m_cacheSize)
        return false;
    // With a cache of 4096 bytes, reading 8 bytes at 100 loads 100 to 4195. Later reads within
    // that range only copy; 8 bytes at 4190 would end at 4198, so the cache is filled again from
    // 4190.
    if (position < m_cachePosition || position + count > m_cachePosition + m_cacheValid) {
        m_cachePosition = position;
        if (readUpTo(m_file, m_cache, position, m_cacheSize, &m_cacheValid) != kFileOk)
            m_cacheValid = 0;
        if (m_cacheValid < count)
            return false;
    }
    std::memcpy(buffer, m_cache + (position - m_cachePosition), size_t(count));
    return true;
}

int32_t CFileIO::Read(void* buffer, int32_t count)
{
    const auto status = Read(buffer, position(), count);
    // Read() has flushed the write cache, so m_position now is the whole current position and
    // `count` can simply be added.
    if (status == kFileOk)
        m_position += count;
    return status;
}

int32_t CFileIO::Read(std::vector<uint8_t>* contents)
{
    contents->clear();
    int64_t length = 0;
    if (const auto status = GetEOF(&length); status != kFileOk)
        return status;
    if (length > INT32_MAX)
        return kFileTooLarge;
    contents->resize(size_t(length));
    return Read(contents->data(), int32_t(length));
}

int32_t CFileIO::UnRead(int32_t count)
{
    // Calculated before the flush, which moves the pending bytes into m_position. With m_position
    // 100, 20 bytes pending and a count of 30, the result is 90 either way, but the pending bytes
    // must reach the file at 100 first.
    const auto wanted = position() - count;
    if (const auto status = FlushWCache(); status != kFileOk)
        return status;
    m_position = std::max<int64_t>(0, wanted);
    return wanted < 0 ? kFileBeforeStart : kFileOk;
}

int32_t CFileIO::Write(const void* buffer, int32_t count)
{
    if (!isWritable())
        return isOpen() ? kFileWritePermission : kFileBadReference;
    if (count < 0)
        return kFileBadParameter;
    m_cacheValid = 0;
    // If 90 of 100 bytes are used, 10 more are collected here, but 11 cause a flush and then go
    // directly to the file, not into the emptied cache. Without a cache both sizes are 0.
    if (count <= m_writeSize - m_writePending) {
        std::memcpy(m_writeCache.get() + m_writePending, buffer, size_t(count));
        m_writePending += count;
        return kFileOk;
    }
    auto status = FlushWCache();
    if (status == kFileOk)
        status = writeAll(m_file, buffer, m_position, count);
    if (status == kFileOk)
        m_position += count;
    return status;
}

int32_t CFileIO::Write(const void* buffer, int64_t position, int32_t count)
{
    if (!isWritable())
        return isOpen() ? kFileWritePermission : kFileBadReference;
    if (const auto status = checkRange(position, count); status != kFileOk)
        return status;
    m_cacheValid = 0;
    // The cached bytes are older, so they must be written first: where the ranges overlap, the new
    // data have to win.
    const auto flushed = FlushWCache();
    return firstError(flushed, writeAll(m_file, buffer, position, count));
}

int32_t CFileIO::FlushWCache()
{
    if (m_writePending == 0)
        return kFileOk;
    const auto status = writeAll(m_file, m_writeCache.get(), m_position, m_writePending);
    // Moving the start by the number of written bytes while emptying the cache leaves position()
    // unchanged. After an error neither changes, so the next flush writes the same bytes to the
    // same place.
    if (status == kFileOk)
        m_position += std::exchange(m_writePending, 0);
    return status;
}

int32_t CFileIO::SetWCache(int32_t size)
{
    return SetWCache(size > 0 ? std::make_unique_for_overwrite<char[]>(size_t(size)) : nullptr, size);
}

int32_t CFileIO::SetWCache(std::unique_ptr<char[]> buffer, int32_t size)
{
    if (const auto status = FlushWCache(); status != kFileOk)
        return status;
    m_writeCache = std::move(buffer);
    m_writeSize = m_writeCache ? size : 0;
    return kFileOk;
}

void CFileIO::DeAllocWCache()
{
    m_writeCache.reset();
    m_writeSize = 0;
    m_writePending = 0;
}

void CFileIO::SetCache(int32_t size)
{
    auto own = size > 0 ? std::make_unique_for_overwrite<char[]>(size_t(size)) : nullptr;
    // This call releases m_ownCache, so the new memory is held in `own` until afterwards.
    SetCache(own.get(), size);
    m_ownCache = std::move(own);
}

void CFileIO::SetCache(char* buffer, int32_t size)
{
    m_ownCache.reset();
    m_cache = buffer;
    m_cacheSize = buffer ? std::max(0, size) : 0;
    m_cacheValid = 0;
}

int64_t CFileIO::GetEOF() const
{
    int64_t length = 0;
    GetEOF(&length);
    return length;
}

// Pending bytes count only as far as they reach beyond the end: with 100 bytes on disk and 30
// pending, the length is 120 if they start at 90, but 100 if they start at 10.
int32_t CFileIO::GetEOF(int64_t* length) const
{
    if (!length)
        return kFileBadParameter;
    struct stat info {};
    *length = 0;
    if (!isOpen() || ::fstat(m_file, &info) != 0)
        return isOpen() ? fileStatusFromErrno(errno) : int32_t(kFileBadReference);
    *length = m_writePending > 0 ? std::max<int64_t>(info.st_size, position()) : info.st_size;
    return kFileOk;
}

int64_t CFileIO::numLinks() const
{
    struct stat info {};
    return isOpen() && ::fstat(m_file, &info) == 0 ? int64_t(info.st_nlink) : 0;
}

int32_t CFileIO::SetEOF(int64_t length)
{
    if (!isWritable())
        return isOpen() ? kFileWritePermission : kFileBadReference;
    if (length < 0)
        return kFileBeforeStart;
    // Bytes still pending after the change could make a shortened file longer again.
    if (const auto status = FlushWCache(); status != kFileOk)
        return status;
    m_cacheValid = 0;
    m_position = std::min(m_position, length);
    if (const auto old = GetEOF(); length > old) {
        if (const auto status = reserve(m_file, old, length); status != kFileOk)
            return status;
    }
    return ::ftruncate(m_file, length) == 0 ? int32_t(kFileOk) : fileStatusFromErrno(errno);
}

int32_t CFileIO::BlockMove(int64_t from, int64_t to)
{
    if (!isWritable())
        return kFileNotOpenForWriting;
    if (from < 0 || to < 0)
        return kFileBeforeStart;
    if (from == to)
        return kFileOk;
    if (const auto status = FlushWCache(); status != kFileOk)
        return status;
    m_cacheValid = 0;

    const auto length = GetEOF();
    // If `from` is beyond the end, there is nothing to move and only the length is set to `to`.
    from = std::min(from, length);
    const auto tail = length - from;
    const bool grows = to > from;
    // A growing file gets its length first, so that a full disk is reported before anything has
    // moved. A shrinking one is cut last, when its tail has been copied.
    auto status = grows ? SetEOF(to + tail) : int32_t(kFileOk);
    std::vector<char> block(size_t(std::min<int64_t>(tail, 1 << 20)));
    for (int64_t moved = 0; moved < tail && status == kFileOk;) {
        const auto count = int32_t(std::min<int64_t>(int64_t(block.size()), tail - moved));
        // The ranges may overlap, so moving up starts at the tail's end and moving down at its
        // beginning. A tail of 3 MiB is copied from offsets 2, 1 and 0 MiB when it moves up, and
        // 0, 1 and 2 MiB when it moves down.
        const auto offset = grows ? tail - moved - count : moved;
        status = readAll(m_file, block.data(), from + offset, count);
        if (status == kFileOk)
            status = writeAll(m_file, block.data(), to + offset, count);
        moved += count;
    }
    return status == kFileOk && !grows ? SetEOF(to + tail) : status;
}

uint32_t CFileIO::CRC()
{
    constexpr uint32_t kError = 0xFFFFFFFF;
    std::vector<char> block(10240);
    uint32_t crc = 0;
    for (auto left = GetEOF(); left > 0;) {
        const auto count = int32_t(std::min<int64_t>(left, int64_t(block.size())));
        if (Read(block.data(), count) != kFileOk)
            return kError;
        // Each block continues from the previous result, so the file need not fit into memory.
        crc = JxCRC32(crc, block.data(), count);
        left -= count;
    }
    return crc;
}
