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

    // So many bytes from that offset on; fewer at the end of the file, and after a failure none. They last until the
    // next call.
    std::span<const uint8_t> at(int64_t offset, size_t count);
    // That of the read that failed.
    OSStatus status() const { return m_status; }

private:
    XStreamDataSource& m_source;
    std::vector<uint8_t> m_bytes;
    int64_t m_start = 0;
    OSStatus m_status = 0;
};

class FramedAudioFile : public XStreamFile {
public:
    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;

    // Returns kFileEnd after the last packet.
    OSStatus ReadPackets(XStreamAccess access, PacketRead& read) override;
    // Packets can only be appended, and need descriptions.
    OSStatus WritePackets(XStreamAccess access, PacketWrite& write) override;
    // Finds all frames.
    int64_t GetNumPackets() override;
    OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell) override;

protected:
    using XStreamFile::XStreamFile;

    OSStatus InitializeDataSource() override;
    // The frames say all that a decoder needs.
    OSStatus SetMagicCookieData(std::span<const uint8_t>) override { return 0; }

    // Adds frames to the packet table until it has so many, or all. Sets m_isScanned at the last one.
    virtual OSStatus findFrames(int64_t wanted) = 0;
    OSStatus findAllFrames();

    // What each frame has before its packet: its size in a frame that is read, and the bytes for one that is written.
    virtual uint32_t headerSizeOf(std::span<const uint8_t> /*startOfFrame*/) const { return 0; }
    virtual OSStatus makeHeader(std::span<const uint8_t> /*packet*/, std::vector<uint8_t>& /*header*/) { return 0; }

    bool m_isScanned = false;

private:
    using Entries = std::span<const XStreamPacketTable::Entry>;
    OSStatus describe(Entries frames, PacketRead& read);
    OSStatus readFrames(XStreamAccess access, Entries frames, PacketRead& read);
};

}  // namespace kxfiles
