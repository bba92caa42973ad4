// Reads another source in whole blocks of 4096 bytes, through one buffer that all such sources share. The buffer lives
// from the first SetBufferSize() until its last user has gone. A read bypasses the buffer if it is long, if there is no
// buffer, or if another thread is using it, so that no stream waits for another stream's disk.
#pragma once

#include <memory>

#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"

class XStreamAlignedSource final : public XStreamDataSource {
public:
    static constexpr uint32_t kAlignment = 4096;

    XStreamAlignedSource(std::unique_ptr<XStreamDataSource> inner, uint32_t bufferSize);

    // At the end of the file, returns 0 with the available bytes. With kXStreamReadDirectly, returns the result of the
    // inner source.
    OSStatus ReadBytes(XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual) override;
    OSStatus WriteBytes(XStreamAccess access, int64_t offset, std::span<const uint8_t> data, uint32_t& actual) override
    {
        return m_inner->WriteBytes(access, offset, data, actual);
    }

    uint32_t GetBufferSize() const override { return m_bufferSize; }
    void SetBufferCapacity(uint32_t size) override { m_bufferSize = size; }
    // Makes this source a user of the shared buffer. The first user determines the buffer's size: `size` in whole
    // blocks, but not more than the longest read that uses the buffer, and one block more.
    OSStatus SetBufferSize(uint32_t size) override;
    OSStatus ReleaseBuffers() override;

    OSStatus GetSize(int64_t& size) override { return m_inner->GetSize(size); }
    OSStatus SetSize(int64_t size) override { return m_inner->SetSize(size); }
    OSStatus GetPos(int64_t& position) override { return m_inner->GetPos(position); }
    OSStatus GetPhysicalPos(int64_t& position) override { return m_inner->GetPhysicalPos(position); }
    OSStatus GetRefNum(int32_t& number) override { return m_inner->GetRefNum(number); }
    OSStatus GetLastReadTime(int64_t& time) override { return m_inner->GetLastReadTime(time); }
    bool CanSeek() const override { return m_inner->CanSeek(); }
    bool CanGetSize() const override { return m_inner->CanGetSize(); }
    bool CanSetSize() const override { return m_inner->CanSetSize(); }
    bool CanRead() const override { return m_inner->CanRead(); }
    bool CanWrite() const override { return m_inner->CanWrite(); }
    void Prefetch(int64_t offset, uint32_t count) override { m_inner->Prefetch(offset, count); }

private:
    struct SharedBuffer;

    OSStatus readBlocks(XStreamAccess access, int64_t offset, std::span<uint8_t> buffer, uint32_t& actual);

    const std::unique_ptr<XStreamDataSource> m_inner;
    uint32_t m_bufferSize;
    std::shared_ptr<SharedBuffer> m_shared;
};
