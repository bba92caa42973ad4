// An open CAF file, with its packet table, magic cookie, channel layout, markers, regions and information. A chunk that
// finds no free space goes to the end of the file; the sound can then grow again only after Flush().
#pragma once

#include <functional>

#include "kxfiles/Source/XStream/Files/XStreamChunkContainer.h"

class CAFStringTable;

class CAFAudioFile final : public XStreamChunkContainer {
public:
    CAFAudioFile();

    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    OSStatus SetDataFormat(const AudioStreamBasicDescription& format) override;
    // Everything except unsigned samples, which the format lacks.
    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;

    // Without a buffer, only returns the descriptions of packets of varying size.
    OSStatus ReadPackets(XStreamAccess access, PacketRead& read) override;
    // Packets of varying size can only be appended.
    OSStatus WritePackets(XStreamAccess access, PacketWrite& write) override;

    OSStatus GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info) override;
    OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell) override;
    OSStatus SetProperty(uint32_t id, std::span<const uint8_t> data) override;

    // ---- Offered: Corvina does not call these ----

    // For debugging, to standard output. In CAFPrinting.cpp.
    OSStatus PrintChunkList() const;
    OSStatus PrintChunksOnDisk();
    OSStatus PrintPacketTable();

private:
    static constexpr int64_t kFileHeaderSize = 8;
    static constexpr int64_t kChunkHeaderSize = 12;
    static constexpr uint32_t kPacketTableChunk = bytes::fourCC("pakt");

    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus InitializeDataSource() override { return WriteNewFileHeader(); }
    OSStatus UpdateSize() override;
    OSStatus ValidateDataSize(int64_t dataEnd) const override { return dataEnd >= 0 ? 0 : kFileBadParameter; }
    std::vector<uint8_t> FileHeader(int64_t fileSize) const override;
    OSStatus ParseFile();
    OSStatus WriteNewFileHeader();

    // In CAFPackets.cpp.
    OSStatus ParsePacketTable();
    OSStatus WritePacketTable();
    OSStatus ReadPacketsFromTable(XStreamAccess access, PacketRead& read);
    OSStatus AppendPackets(XStreamAccess access, PacketWrite& write);
    OSStatus setPacketTableInfo(const XStreamPacketTableInfo& info);
    bool hasVariablePackets() const { return m_dataFormat.bytesPerPacket == 0 || m_dataFormat.framesPerPacket == 0; }
    int64_t framesInAllPackets();
    int64_t validFrameCount();

    // In CAFMetadata.cpp.
    OSStatus GetMarkerListInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMarkerList(XStreamMarkerList& list) override;
    OSStatus SetMarkerList(const XStreamMarkerList& list) override;
    OSStatus GetRegionListInfo(XStreamPropertyInfo& info) override;
    OSStatus GetRegionList(XStreamRegionList& list) override;
    OSStatus SetRegionList(const XStreamRegionList& list) override;
    OSStatus GetInfoDictionaryInfo(XStreamPropertyInfo& info) override;
    OSStatus GetInfoDictionary(CADictionary& dictionary) override;
    OSStatus SetInfoDictionary(const CADictionary& dictionary) override;
    OSStatus LoadStringTable(CAFStringTable& table);
    // Loads the markers or regions in the first chunk of this type, and the table of names.
    OSStatus LoadList(
        uint32_t type, uint32_t& smpteTimeType, const std::function<void(ByteReader&, const CAFStringTable&)>& load);
    OSStatus StoreList(
        uint32_t type, uint32_t smpteTimeType, const std::function<void(ByteWriter&, CAFStringTable&)>& store);

    uint32_t m_editCount = 0;  // as read from the file
    bool m_edited = false;
    int64_t m_validFrames = -1;  // -1: all but the priming and remainder frames
    int32_t m_primingFrames = 0;
    int32_t m_remainderFrames = 0;
};
