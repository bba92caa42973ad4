// The data source over a descriptor. Failures are the system's `errno`.
#pragma once

#include <atomic>

#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"

class XStreamFileSource : public XStreamDataSource {
public:
    XStreamFileSource(int descriptor, uint32_t permissions, bool closeOnDelete);
    ~XStreamFileSource() override;

    // At the end of the file, returns kFileEnd if there were some bytes, and 0 if there were none.
    OSStatus ReadBytes(XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual) override;
    // Sets `actual` to 0 unless all bytes were written.
    OSStatus WriteBytes(XStreamAccess access, int64_t offset, std::span<const uint8_t> data, uint32_t& actual) override;

    OSStatus GetSize(int64_t& size) override;
    OSStatus SetSize(int64_t size) override;
    OSStatus GetPos(int64_t& position) override;
    void Seek(int64_t offset) override { m_position = offset; }
    OSStatus GetPhysicalPos(int64_t& position) override;
    OSStatus GetRefNum(int32_t& number) override;
    OSStatus GetLastReadTime(int64_t& time) override;
    bool CanRead() const override { return m_permissions & kXStreamRead; }
    bool CanWrite() const override { return m_permissions & kXStreamWrite; }
    void Prefetch(int64_t offset, uint32_t count) override;
    void ReadAdvise(int64_t offset, uint32_t count) override;

private:
    // Converts an `errno` to a status.
    virtual OSStatus statusOf(int error) const { return error; }
    OSStatus resolve(uint16_t positionMode, int64_t& offset);
    void trace(int64_t offset, size_t count);

    const int m_descriptor;
    const uint32_t m_permissions;
    std::atomic<int64_t> m_position = 0;
    std::atomic<int64_t> m_lastReadTime = 0;
};

// The data source over the data fork of a file with two forks, which here is the file itself. Failures are
// FileStatuses.
class XStreamForkSource final : public XStreamFileSource {
public:
    using XStreamFileSource::XStreamFileSource;

    // Not available for forks: these return -1.
    OSStatus GetPhysicalPos(int64_t& position) override;
    OSStatus GetLastReadTime(int64_t& time) override;

private:
    OSStatus statusOf(int error) const override { return fileStatusFromErrno(error); }
};
