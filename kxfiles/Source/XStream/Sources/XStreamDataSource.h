// The bytes of one file. File objects never touch a descriptor, but go through their data source; formats probe unknown
// files through a temporary one. Reads may come from several threads at a time.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kxfiles/Source/XStream/XStreamTypes.h"

class XStreamDataSource {
public:
    virtual ~XStreamDataSource();
    XStreamDataSource(const XStreamDataSource&) = delete;
    XStreamDataSource& operator=(const XStreamDataSource&) = delete;

    // `offset` counts from where the position mode says. What a short read returns depends on the kind of source.
    virtual OSStatus ReadBytes(XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual) = 0;
    virtual OSStatus WriteBytes(
        XStreamAccess access, int64_t offset, std::span<const uint8_t> data, uint32_t& actual) = 0;

    // For headers. `offset` counts from the start. Returns kFileEnd if there are fewer bytes.
    OSStatus ReadExactly(int64_t offset, std::span<uint8_t> buffer);
    // Reads into newly allocated memory. Allocates nothing if the file is shorter than that.
    OSStatus ReadBlock(int64_t offset, int64_t size, std::vector<uint8_t>& block);
    OSStatus WriteExactly(int64_t offset, std::span<const uint8_t> data);

    virtual OSStatus GetSize(int64_t& size) = 0;
    virtual OSStatus SetSize(int64_t size) = 0;

    virtual OSStatus GetPhysicalPos(int64_t& position) = 0;
    // The descriptor.
    virtual OSStatus GetRefNum(int32_t& number) = 0;
    virtual void SetCloseOnDelete(bool closes) { m_closeOnDelete = closes; }

    virtual bool CanRead() const = 0;
    virtual bool CanWrite() const = 0;

    virtual uint32_t GetBufferSize() const { return 0; }
    virtual void SetBufferCapacity(uint32_t) {}
    virtual OSStatus SetBufferSize(uint32_t) { return 0; }

    // For grouping reads. No source supports this, so these have no effect.
    uint32_t GetTransactionGroup() const { return 0; }
    uint32_t GetTransactionSubgroup() const { return 0; }
    uint32_t GetTransactionCount() const { return 0; }
    uint32_t GetReadOrder() const { return 0; }
    bool GetPrerollMode() const { return false; }
    void SetTransactionGroup(uint32_t) {}
    void SetTransactionSubgroup(uint32_t) {}
    void SetReadOrder(uint32_t) {}
    void SetPrerollMode(bool) {}

    // Visits every source of the process, the newest first. One may be half made or half destroyed on another thread,
    // so `visit` must call nothing virtual.
    static void ForEachLiveSource(const std::function<void(XStreamDataSource&)>& visit);

    // ---- Offered: Corvina does not call these ----

    // Like ReadBytes(), then calls the completion, whatever the result. Always synchronous.
    OSStatus ReadBytesAsync(XStreamAccess access, int64_t offset, XStreamCompletion completion,
        std::span<uint8_t> buffer, uint32_t& actual);
    OSStatus WriteBytesAsync(XStreamAccess access, int64_t offset, XStreamCompletion completion,
        std::span<const uint8_t> data, uint32_t& actual);
    // Returns 'off?' for files of 4 GiB or more.
    OSStatus GetSize32(uint32_t& size);

    // The position after the last read, write or Seek().
    virtual OSStatus GetPos(int64_t& position) = 0;
    virtual void Seek(int64_t) {}
    // When the last traced read began, in microseconds.
    virtual OSStatus GetLastReadTime(int64_t& time) = 0;

    virtual bool CanSeek() const { return true; }
    virtual bool CanGetSize() const { return true; }
    virtual bool CanSetSize() const { return true; }

    // Hints that these bytes will be read soon. Prefetch() also seeks there.
    virtual void Prefetch(int64_t /*offset*/, uint32_t /*count*/) {}
    virtual void ReadAdvise(int64_t /*offset*/, uint32_t /*count*/) {}
    virtual OSStatus ReleaseBuffers() { return 0; }
    virtual OSStatus FlushBuffers() { return 0; }
    void SetTransactionCount(uint32_t) {}

protected:
    explicit XStreamDataSource(bool closeOnDelete);

    bool m_closeOnDelete;

private:
    XStreamDataSource* m_prev = this;  // links all existing sources in a ring
    XStreamDataSource* m_next = this;
};
