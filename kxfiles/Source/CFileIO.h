// A file that is read and written in pieces, at given positions or one piece after another. Small pieces go through a read
// cache and a write cache, when the owner sets them; the file always reads as if nothing were cached.
//     CFileIO file(reference, CFileIO::kReadOnly);
//     char chunk[8];
//     if (file.Read(chunk, 12, sizeof(chunk)) == kFileOk) ...
// Operations answer a FileStatus. One thread at a time; never a real-time thread.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileStatus.h"

// The part that is a CFileRef names the open file; it is invalid while no file is open.
class CFileIO : public CFileRef {
public:
    // Open modes are bits. Others change nothing here, and are kept for derived classes.
    enum OpenMode : uint32_t { kReadOnly = 0, kReadWrite = 1 };

    CFileIO() = default;
    CFileIO(const CFileRef& file, uint32_t openMode);  // opens; ask isOpen()
    ~CFileIO();                                        // closes
    CFileIO(const CFileIO&) = delete;
    CFileIO& operator=(const CFileIO&) = delete;

    // Closes the file that is open and opens another. A missing file gives kFileNotFound, a folder kFileBadParameter. When
    // pending bytes of the old file cannot be written, the new one is open all the same, and the answer is that error.
    int32_t Open(const CFileRef& file, uint32_t openMode);
    int32_t OpenRead(const CFileRef& file, uint32_t openMode) { return Open(file, openMode & ~uint32_t(kReadWrite)); }
    int32_t OpenReadWrite(const CFileRef& file, uint32_t openMode) { return Open(file, openMode | kReadWrite); }

    // Writes what is pending and closes. The answer is the first error; the file is closed in any case.
    int32_t Close();

    bool isOpen() const { return m_file >= 0; }
    bool isWritable() const { return isOpen() && (m_openMode & kReadWrite); }
    uint32_t openMode() const { return m_openMode; }

    // Reads exactly `count` bytes at an absolute position; the current position stays. kFileEnd when fewer are there.
    int32_t Read(void* buffer, int64_t position, int32_t count);

    // Reads at the current position, which moves on by `count` when that succeeds.
    int32_t Read(void* buffer, int32_t count);

    // Reads as many bytes as the file is long, from the current position; so call it at position 0.
    int32_t Read(std::vector<uint8_t>* contents);

    // Moves the current position back; kFileBeforeStart when that would be before the start, where it then is.
    int32_t UnRead(int32_t count);

    // The current position, behind the bytes that wait in the write cache.
    int64_t position() const { return m_position + m_writePending; }

    // Writes at the current position, which moves on by `count`. With a write cache the bytes may wait there.
    int32_t Write(const void* buffer, int32_t count);

    // Writes at an absolute position at once; the current position stays. Bytes that wait in the write cache are written
    // first, and the answer is the first error.
    int32_t Write(const void* buffer, int64_t position, int32_t count);

    // Writes the bytes that wait in the write cache.
    int32_t FlushWCache();

    // Replaces the write cache by one of `size` bytes, after a flush that must succeed. Close() removes it.
    int32_t SetWCache(int32_t size);
    int32_t SetWCache(std::unique_ptr<char[]> buffer, int32_t size);

    // Removes the write cache; bytes that wait in it are lost.
    void DeAllocWCache();

    // Replaces the read cache: by one of its own, or by the caller's memory, which must outlive the file or the next call.
    // Null or a size of 0 removes it. It outlives Close().
    void SetCache(int32_t size);
    void SetCache(char* buffer, int32_t size);

    // The length, bytes that wait in the write cache included.
    int64_t GetEOF() const;
    int32_t GetEOF(int64_t* length) const;

    // Sets the length; a current position beyond it moves to the end. A file that grows gets its place on the disk at once,
    // so that a disk that is too full answers here.
    int32_t SetEOF(int64_t length);

    // Moves everything from position `from` to the end of the file, so that it begins at `to`; the file grows or shrinks.
    // kFileNotOpenForWriting when it is not.
    int32_t BlockMove(int64_t from, int64_t to);

    // The CRC-32 of as many bytes as the file is long, from the current position, which moves on; 0xFFFFFFFF after an
    // error. So call it at position 0.
    uint32_t CRC();

private:
    bool readFromCache(void* buffer, int64_t position, int32_t count);

    int m_file = -1;
    uint32_t m_openMode = 0;
    int64_t m_position = 0;  // pending bytes belong here and after

    char* m_cache = nullptr;
    std::unique_ptr<char[]> m_ownCache;
    int32_t m_cacheSize = 0;
    int64_t m_cachePosition = 0;
    int32_t m_cacheValid = 0;

    std::unique_ptr<char[]> m_writeCache;
    int32_t m_writeSize = 0;
    int32_t m_writePending = 0;
};
