// An open MPEG-4 file of sound: its first track of sound, with AAC or lossless packets. A new file is kept in memory
// and written when it is closed. Only sound at 44100 Hz with at least 64 kbit/s is read, and only from files without
// chapters and pictures, unless the caller accepts others (kXStreamAcceptsAnyMovie).
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFile.h"

class MP4MediaAtom;
class MP4Movie;
class MP4TrackAtom;

class MPEG4AudioFile final : public XStreamFile {
public:
    explicit MPEG4AudioFile(uint32_t fileType);
    ~MPEG4AudioFile() override;

    OSStatus Create(const std::string& path, const AudioStreamBasicDescription& format, uint32_t flags,
        uint32_t permissions) override;
    OSStatus Close() override;

    // Not supported: the file only has packets.
    OSStatus ReadBytes(XStreamAccess, int64_t, std::span<uint8_t>, uint32_t& numBytes) override;
    OSStatus WriteBytes(XStreamAccess, int64_t, std::span<const uint8_t>, uint32_t& numBytes) override;
    OSStatus ReadPackets(XStreamAccess access, PacketRead& read) override;
    // Packets can only be appended.
    OSStatus WritePackets(XStreamAccess access, PacketWrite& write) override;

    bool IsDataFormatSupported(const AudioStreamBasicDescription& format) const override;

    OSStatus GetPropertyInfo(uint32_t id, XStreamPropertyInfo& info) override;
    OSStatus GetProperty(uint32_t id, XStreamPropertyCell cell) override;
    // Accepts the data format, the magic cookie and, for a new file, the valid frames.
    OSStatus SetProperty(uint32_t id, std::span<const uint8_t> data) override;

    // Blobs are the items of the movie's user data.
    OSStatus GetBlobCount(uint32_t type, uint32_t& count) override;
    OSStatus GetBlobTypeCount(uint32_t& count) override;
    OSStatus GetBlobSize(uint32_t type, uint32_t index, uint32_t& size) override;
    OSStatus ReadBlob(uint32_t type, uint32_t index, XStreamPropertyCell cell) override;
    // Always appends.
    OSStatus WriteBlob(uint32_t type, uint32_t index, std::span<const uint8_t> data) override;

private:
    OSStatus OpenFromDataSource(uint32_t flags, uint32_t permissions) override;
    OSStatus InitializeDataSource() override;
    OSStatus ValidateDataSize(int64_t dataEnd) const override { return dataEnd >= 0 ? 0 : kFileBadParameter; }
    OSStatus GetMagicCookieDataInfo(XStreamPropertyInfo& info) override;
    OSStatus GetMagicCookieData(std::vector<uint8_t>& cookie) override;
    OSStatus SetMagicCookieData(std::span<const uint8_t> cookie) override;
    OSStatus GetChannelLayoutInfo(XStreamPropertyInfo& info) override;
    OSStatus GetChannelLayout(std::vector<uint8_t>& layout) override;

    OSStatus parseMovie();
    OSStatus findSound();
    OSStatus readAACDescription();
    OSStatus readLosslessDescription(std::span<const uint8_t> entry);
    OSStatus countPackets();
    // Determines the valid frames from the track's edits, if it has any.
    void readValidFrames();
    int64_t frameCount();

    // Creates the media, and returns the description of its samples.
    OSStatus prepareWriting(std::vector<uint8_t>& description);
    uint32_t framesIn(std::span<const uint8_t> packet) const;
    OSStatus finishMovie();

    void setLayoutTag(uint32_t tag);

    bool m_isNew = false;  // for writing
    bool m_acceptsAny = false;
    std::unique_ptr<MP4Movie> m_movie;
    MP4TrackAtom* m_track = nullptr;
    MP4MediaAtom* m_media = nullptr;
    std::vector<uint8_t> m_magicCookie;
    std::vector<uint8_t> m_channelLayout;
    // The frames that are sound; empty if unknown.
    std::optional<XStreamPacketTableInfo> m_validFrames;
};
