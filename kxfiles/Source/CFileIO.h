// Random and sequential access to a file, with optional read and write caches for small blocks. Reads always see data
// that are still in the write cache.
//     CFileIO file(reference, CFileIO::kReadOnly);
//     char chunk[8];
//     if (file.Read(chunk, 12, sizeof(chunk)) == kFileOk) ...
// Functions return a FileStatus. Not real-time safe; use it from one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileStatus.h"

// The CFileRef base refers to the open file; it is invalid while no file is open.
class CFileIO : public CFileRef {
public:
    // Open modes are bit flags. Other bits are ignored here, but preserved for derived classes.
    enum OpenMode : uint32_t { kReadOnly = 0, kReadWrite = 1 };

    CFileIO() = default;
    CFileIO(const CFileRef& file, uint32_t openMode);  // opens the file; check isOpen()
    ~CFileIO();                                        // closes
    CFileIO(const CFileIO&) = delete;
    CFileIO& operator=(const CFileIO&) = delete;

    // Creates an empty file and opens it for writing; returns kFileExists if the path is taken. Type and creator are
    // four-character codes; 0: none.
    int32_t Create(const CFileRef& file, uint16_t permissions, uint32_t type = 0, uint32_t creator = 0);

    // Closes the file that is open and opens another. A missing file gives kFileNotFound, a folder kFileBadParameter.
    // If cached data of the old file cannot be written, returns that error, but the new file is open anyway.
    int32_t Open(const CFileRef& file, uint32_t openMode);
    int32_t OpenRead(const CFileRef& file, uint32_t openMode) { return Open(file, openMode & ~uint32_t(kReadWrite)); }
    int32_t OpenReadWrite(const CFileRef& file, uint32_t openMode) { return Open(file, openMode | kReadWrite); }

    // Writes cached data and closes the file, even after an error. Returns the first error.
    int32_t Close();

    bool isOpen() const { return m_file >= 0; }
    bool isWritable() const { return isOpen() && (m_openMode & kReadWrite); }
    int descriptor() const { return m_file; }  // see pathOf(); -1 if no file is open
    uint32_t openMode() const { return m_openMode; }

    // Reads exactly `count` bytes at an absolute position, without changing the current position. Returns kFileEnd if
    // there are fewer.
    int32_t Read(void* buffer, int64_t position, int32_t count);

    // Reads at the current position and, on success, advances it by `count`.
    int32_t Read(void* buffer, int32_t count);

    // Reads as many bytes as the file's length, starting at the current position. Call it at position 0.
    int32_t Read(std::vector<uint8_t>* contents);

    // Calculates the CRC-32 of as many bytes as the file's length, starting at the current position, which is advanced.
    // Returns 0xFFFFFFFF on errors. Call it at position 0.
    uint32_t CRC();

    // The current position, including bytes in the write cache.
    int64_t position() const { return m_position + m_writePending; }

    // Writes at the current position and advances it by `count`. The data may stay in the write cache.
    int32_t Write(const void* buffer, int32_t count);

    // Flushes the write cache, then writes immediately at an absolute position, without changing the current position.
    // Returns the first error.
    int32_t Write(const void* buffer, int64_t position, int32_t count);

    // Flushes the write cache.
    int32_t FlushWCache();

    // Removes the write cache and discards its data.
    void DeAllocWCache();

    // Replaces the read cache by a new one or by the caller's memory, which must stay valid until the next call or
    // destruction. Null or a size of 0 removes the cache. Close() keeps it.
    void SetCache(int32_t size);
    void SetCache(char* buffer, int32_t size);

    // The file's length, including data in the write cache.
    int64_t GetEOF() const;
    int32_t GetEOF(int64_t* length) const;
    // The number of names that the open file has on its disk: 0 when it has been deleted, and on the file systems that
    // don't count them.
    int64_t numLinks() const;

    // Sets the file's length; a current position beyond it moves to the end. Disk space is allocated immediately, so
    // that a full disk is reported here.
    int32_t SetEOF(int64_t length);

    // Moves everything from position `from` to the end of the file to position `to`; the file grows or shrinks
    // accordingly. Returns kFileNotOpenForWriting if it is read-only.
    int32_t BlockMove(int64_t from, int64_t to);

    // ---- Offered: Corvina does not call these ----

    // Moves the current position back. Returns kFileBeforeStart, and stops at the start, if `count` is too large.
    int32_t UnRead(int32_t count);

    // Flushes the write cache and, if that succeeds, replaces it by one of `size` bytes. Close() removes it.
    int32_t SetWCache(int32_t size);
    int32_t SetWCache(std::unique_ptr<char[]> buffer, int32_t size);

private:
    bool readFromCache(void* buffer, int64_t position, int32_t count);

    int m_file = -1;
    uint32_t m_openMode = 0;
    int64_t m_position = 0;  // file position where the data of the write cache start

    char* m_cache = nullptr;
    std::unique_ptr<char[]> m_ownCache;
    int32_t m_cacheSize = 0;
    int64_t m_cachePosition = 0;
    int32_t m_cacheValid = 0;

    std::unique_ptr<char[]> m_writeCache;
    int32_t m_writeSize = 0;
    int32_t m_writePending = 0;
};
