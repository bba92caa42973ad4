// Base class for files that consist only of consecutive compressed frames, without a table of their offsets: MP3, AAC
// in ADTS frames, and AC-3. Each frame is a packet. Frames are found by their headers, only as far as needed for a
// read.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFile.h"

inline namespace kxfiles {

// Reads a file's frame headers in blocks.
class ScanWindow {
public:
    explicit ScanWindow(XStreamDataSource& source) : m_source(source) {}

    // Returns `count` bytes from that offset on; fewer at the end of the file, and none after a failure. Valid until
    // the next call.
    std::span<const uint8_t> at(int64_t offset, size_t count);
    // The status of the failed read, or 0.
    OSStatus status() const { return m_status; }

private:
    XStreamDataSource& m_source;
    std::vector<uint8_t> m_bytes;
    int64_t m_start = 0;
    OSStatus m_status = 0;
};

// How far a frame is searched for: farther than the largest tags, and done in less than 0.1 s.
constexpr int64_t kLongestSearch = 1 << 24;

class FramedAudioFile : public XStreamFile {
public:
    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;

    // Returns kFileEnd after the last packet.
    OSStatus ReadPackets(XStreamAccess access, PacketRead& read) override;
    // Packets can only be appended, and must have descriptions.
    OSStatus WritePackets(XStreamAccess access, PacketWrite& write) override;
    // Finds all frames.
    int64_t GetNumPackets() override;
    OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell) override;

protected:
    using XStreamFile::XStreamFile;

    OSStatus InitializeDataSource() override;
    // Ignored: the frames contain everything that a decoder needs.
    OSStatus SetMagicCookieData(std::span<const uint8_t>) override { return 0; }

    // Adds frames to the packet table until it has `wanted`. Sets m_isScanned after the last frame of the file.
    virtual OSStatus findFrames(int64_t wanted) = 0;
    OSStatus findAllFrames();

    // The header before each packet: its size for reading, and its bytes for writing.
    virtual uint32_t headerSizeOf(std::span<const uint8_t> /*startOfFrame*/) const { return 0; }
    virtual OSStatus makeHeader(std::span<const uint8_t> /*packet*/, std::vector<uint8_t>& /*header*/) { return 0; }

    bool m_isScanned = false;

private:
    using Entries = std::span<const XStreamPacketTable::Entry>;
    OSStatus describe(Entries frames, PacketRead& read);
    OSStatus readFrames(XStreamAccess access, Entries frames, PacketRead& read);
};

}  // namespace kxfiles
