// One open sound file: its data format and counts, its bytes and packets of sound, and its properties. Each file format
// derives from it, parses its header in OpenFromDataSource() and writes its sizes back in UpdateSize().
//
// It does not lock itself: to share it between threads, call it through its Gate().
#pragma once

#include <memory>

#include "kxfiles/Source/XStream/Files/XStreamPacketTable.h"
#include "kxfiles/Source/XStream/Files/XStreamUseGate.h"
#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"
#include "kxfiles/Source/XStream/Utility/XStreamPropertyValue.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"

class CAChannelLayout;
class CADictionary;
struct FSRef;

class XStreamFile {
public:
    // A request to read packets. Returns fewer packets if `buffer` is too small.
    struct PacketRead {
        int64_t startPacket = 0;
        uint32_t numPackets = 0;  // in: requested; out: read
        std::span<uint8_t> buffer;
        AudioStreamPacketDescription* descriptions = nullptr;  // with room for all requested packets, or null
        uint32_t numBytes = 0;                                 // out
    };

    struct PacketWrite {
        int64_t startPacket = 0;
        uint32_t numPackets = 0;  // in: supplied; out: written
        std::span<const uint8_t> data;
        const AudioStreamPacketDescription* descriptions = nullptr;  // required if the packets differ in size
    };

    virtual ~XStreamFile();

    XStreamUseGate& Gate() { return m_gate; }

    // ---- Opening and closing

    // As Open(). With a client format, a file whose own format is not supported fails with 'fmt?'.
    OSStatus OpenWithFormat(
        const std::string& path, const AudioStreamBasicDescription* clientFormat, uint32_t flags, uint32_t permissions);

    // Why the file has not been opened.
    XStreamRefusal Refusal() const { return m_refusal; }

    // The descriptor is read-only whatever the permissions are, so nothing in an opened file can be changed.
    virtual OSStatus Open(const std::string& path, uint32_t flags, uint32_t permissions);
    // Never replaces a file. With read permission it fails, because the empty file is parsed.
    virtual OSStatus Create(
        const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions);
    // Writes deferred sizes and returns the status. The file is closed in any case.
    virtual OSStatus Close();

    // Writes deferred sizes, and optimizes the file if necessary.
    OSStatus Flush();
    OSStatus UpdateSizeIfDirty();
    // Moves the sound to the end of the file, where it can grow.
    virtual OSStatus Optimize();
    bool IsOptimized() const { return m_optimized; }

    // ---- The sound. Byte positions count from its start. A read that reaches the end returns kFileEnd with the
    // available data.

    virtual OSStatus ReadBytes(XStreamAccess access, int64_t startByte, std::span<uint8_t> buffer, uint32_t& numBytes);
    virtual OSStatus WriteBytes(
        XStreamAccess access, int64_t startByte, std::span<const uint8_t> data, uint32_t& numBytes);
    // The default implementations are for packets of equal size.
    virtual OSStatus ReadPackets(XStreamAccess access, PacketRead& read);
    virtual OSStatus WritePackets(XStreamAccess access, PacketWrite& write);

    const AudioStreamBasicDescription& DataFormat() const { return m_dataFormat; }
    // Also writes the format into the header.
    virtual OSStatus SetDataFormat(const AudioStreamBasicDescription& format);
    virtual bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const = 0;

    // Not const, as some formats count on first use.
    virtual int64_t GetNumBytes() { return m_numBytes; }
    virtual int64_t GetNumPackets() { return m_numPackets; }
    virtual OSStatus PacketToFrame(int64_t packet, int64_t& frame);
    virtual OSStatus FrameToPacket(int64_t frame, int64_t& packet, uint32_t& frameOffset);

    // Null unless the file is open.
    XStreamDataSource* DataSource() const { return m_dataSource.get(); }

    // ---- Properties, as listed in XStreamProperty

    virtual OSStatus GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info);
    virtual OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell);
    virtual OSStatus SetProperty(uint32_t id, std::span<const uint8_t> data);

    // ---- Blobs: the file's chunks, by type and by their number among those of that type

    // Creates a file together with its resource fork.
    static OSStatus CreateResourceFileAtPath(const std::string& path, FSRef& file);
    // Completes a description that has its format ID, rate, channels and, for linear PCM, bits.
    static OSStatus FillStreamDescriptionForCompressionType(AudioStreamBasicDescription& format, bool isFloat);

    // ---- Offered: Corvina does not call these ----

    // As Create(), but 'fmt?' for a format that is not valid or not supported.
    OSStatus CreateChecked(
        const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions);
    // Empties a file that exists, and gives it a new header.
    virtual OSStatus Initialize(
        const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags, uint32_t permissions);
    virtual bool IsDataFormatValid(const AudioStreamBasicDescription& format) const;

    virtual OSStatus GetBlobCount(uint32_t /*type*/, uint32_t& /*count*/) { return kXStreamUnsupportedOperation; }
    virtual OSStatus GetBlobTypeCount(uint32_t& /*count*/) { return kXStreamUnsupportedOperation; }
    virtual OSStatus GetBlobSize(uint32_t /*type*/, uint32_t /*index*/, uint32_t& /*size*/)
    {
        return kXStreamUnsupportedOperation;
    }
    virtual OSStatus ReadBlob(uint32_t /*type*/, uint32_t /*index*/, XStreamPropertyCell)
    {
        return kXStreamUnsupportedOperation;
    }
    virtual OSStatus WriteBlob(uint32_t /*type*/, uint32_t /*index*/, std::span<const uint8_t>)
    {
        return kXStreamUnsupportedOperation;
    }

protected:
    explicit XStreamFile(uint32_t fileType) : m_fileType(fileType) {}

    // Reads the header. Open() and Create() end with it.
    virtual OSStatus OpenFromDataSource(uint32_t /*flags*/, uint32_t /*permissions*/) { return 0; }
    // Writes the header of an empty file.
    virtual OSStatus InitializeDataSource() { return 0; }
    // Writes the counts into the header.
    virtual OSStatus UpdateSize() { return 0; }
    // Whether the file can hold so many bytes of sound.
    virtual OSStatus ValidateDataSize(int64_t /*dataEnd*/) const { return 0; }

    // Takes the format without writing it. From the second call on, another packet size changes the packet count.
    virtual OSStatus UpdateDataFormat(const AudioStreamBasicDescription& format);
    virtual void SetNumBytes(int64_t count) { m_numBytes = count; }
    virtual void SetNumPackets(int64_t count) { m_numPackets = count; }

    // Implementation of the properties. Cookies and layouts are returned as bytes, layouts in native byte order.
    virtual OSStatus GetMagicCookieDataInfo(XStreamPropertyInfo&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetMagicCookieData(std::vector<uint8_t>&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus SetMagicCookieData(std::span<const uint8_t>) { return kXStreamNoChunk; }
    virtual OSStatus GetMarkerListInfo(XStreamPropertyInfo&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetMarkerList(XStreamMarkerList&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus SetMarkerList(const XStreamMarkerList&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetRegionListInfo(XStreamPropertyInfo&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetRegionList(XStreamRegionList&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus SetRegionList(const XStreamRegionList&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetChannelLayoutInfo(XStreamPropertyInfo&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetChannelLayout(std::vector<uint8_t>&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus SetChannelLayout(const CAChannelLayout&) { return kXStreamUnsupportedProperty; }
    virtual OSStatus GetInfoDictionaryInfo(XStreamPropertyInfo& info);
    // Adds the duration.
    virtual OSStatus GetInfoDictionary(CADictionary& dictionary);
    virtual OSStatus SetInfoDictionary(const CADictionary&) { return kXStreamUnsupportedProperty; }

    // Stores the reason, and returns 'fmt?'.
    OSStatus refuse(XStreamRefusal reason)
    {
        m_refusal = reason;
        return kXStreamUnsupportedFormat;
    }

    void SetDataSource(std::unique_ptr<XStreamDataSource> source) { m_dataSource = std::move(source); }
    // Takes over the descriptor, and reads and writes through it from now on.
    void AttachDataSources(int descriptor);
    bool HasWritePermission() const { return m_permissions & kXStreamWrite; }
    void AddDuration(CADictionary& dictionary, double frames) const;

    uint32_t m_fileType;
    std::string m_path;
    uint32_t m_permissions = 0;
    AudioStreamBasicDescription m_dataFormat;
    int64_t m_dataOffset = 0;
    uint32_t m_maxPacketSize = 0;
    std::optional<XStreamPacketTable> m_packetTable;
    bool m_optimized = true;  // nothing follows the sound
    bool m_sizeDirty = false;

private:
    OSStatus openDescriptor(const std::string& path, int openFlags, uint32_t permissions);
    OSStatus finishOpening(uint32_t flags);
    OSStatus countsChanged();
    OSStatus updateByteCount(int64_t count);
    OSStatus shortenToBytes(int64_t count);
    OSStatus shortenToPackets(int64_t count);
    OSStatus getSourceProperty(uint32_t id, XStreamPropertyCell cell);

    XStreamUseGate m_gate;
    std::unique_ptr<XStreamDataSource> m_dataSource;
    int64_t m_numBytes = 0;
    int64_t m_numPackets = 0;
    uint32_t m_deferSizeUpdates = 1;
    bool m_keepCountsOnFormatChange = true;
    XStreamRefusal m_refusal = XStreamRefusal::Unknown;
};
