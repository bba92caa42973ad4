/*
 * Keeps samples in the file's data without any header, and their rate, sample size and channel
 * count as text in three resources. Opening for reading parses those resources and takes the
 * length of the data as the byte count. Create, Initialize and SetDataFormat set m_dataFormat
 * first and then have WriteResources store it. The resources are reached through m_path, so
 * openFork has to come before WriteResources in a new file.
 */
#include "kxfiles/Source/XStream/Formats/SD2AudioFile.h"

#include <fcntl.h>

#include <cerrno>
#include <charconv>
#include <filesystem>

#include "kxfiles/Source/FileSystem.h"
#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "platform/audio/codecs/AudioFormats.h"

namespace {

constexpr uint32_t kTextResource = bytes::fourCC("STR ");
struct ResourceName {
    std::string_view name;
    int16_t id;
};
constexpr ResourceName kSampleRate {"sample-rate", 1001}, kSampleSize {"sample-size", 1000},
    kChannels {"channels", 1002};
constexpr uint32_t kFlags = kPCMIsSigned | kPCMIsBigEndian;

// The number at the start of a text resource; nullopt if there is none. Some programs misspell the resource's name, so
// it is also searched by id. Independent of the locale.
template <typename T>
std::optional<T> readNumber(const ResourceFork& fork, const ResourceName& resource)
{
    const auto* named = fork.find(kTextResource, resource.name);
    const auto* data = named ? named : fork.find(kTextResource, resource.id);
    if (!data || data->empty())
        return std::nullopt;
    // The first byte holds the text's length, and the text follows without a terminator.
    const auto* text = reinterpret_cast<const char*>(data->data()) + 1;
    T number = 0;
    // The stored length is capped by the bytes present, so a wrong one cannot lead past the
    // resource. With a length of 5 and 6 bytes in all, 5 characters are parsed.
    std::from_chars(text, text + std::min<size_t>(data->front(), data->size() - 1), number);
    return number;
}

void writeNumber(ResourceFork& fork, const ResourceName& resource, auto number, auto... format)
{
    char text[64];
    // With fixed notation and 4 decimals, 44100 becomes "44100.0000", stored after a length byte
    // of 10.
    const auto end = std::to_chars(text, std::end(text), number, format...).ptr;
    ByteWriter data;
    data.write<uint8_t>(uint8_t(end - text));
    data.writeText({text, size_t(end - text)});
    // readNumber looks by name first, so an entry of this name under another id could hide the new
    // one.
    fork.remove(kTextResource, resource.name);
    fork.set(kTextResource, resource.id, resource.name, data.data());
}

}  // namespace

bool SD2AudioFile::IsDataFormatSupported(const AudioStreamBasicDescription& format) const
{
    // Samples of one byte have no byte order, so big-endian is only demanded of larger packets.
    const uint32_t needed = kPCMIsPacked | (format.bytesPerPacket == 1 ? uint32_t(kPCMIsSigned) : kFlags);
    return format.formatID == kLinearPCM && (format.formatFlags & needed) == needed;
}

// ---- Resources

OSStatus SD2AudioFile::ReadResources()
{
    constexpr uint32_t kWidestSample = 8, kMostChannels = 1024;
    const ResourceFork fork(m_path);
    const auto rate = readNumber<double>(fork, kSampleRate);
    const auto size = readNumber<uint32_t>(fork, kSampleSize), channels = readNumber<uint32_t>(fork, kChannels);
    if (!rate || !size || !channels)
        return kXStreamInvalidFile;
    // Refusing 0 for either value also keeps the packet size, the divisor below, from being 0.
    if (*size == 0 || *size > kWidestSample || *channels == 0 || *channels > kMostChannels)
        return kXStreamUnsupportedFormat;
    // The resource counts bytes per sample: 2 means 16 bits. WriteResources divides by 8 for the
    // reverse.
    const auto format = audioformat::linearPCM(*rate, *channels, 8 * *size, kFlags);
    UpdateDataFormat(format);
    int64_t numBytes = 0;
    if (const OSStatus status = DataSource()->GetSize(numBytes))
        return status;
    SetNumBytes(numBytes);
    // Rounds down: 10 bytes of 16-bit stereo are 2 packets, though the byte count stays 10.
    SetNumPackets(numBytes / format.bytesPerPacket);
    m_maxPacketSize = format.bytesPerPacket;
    return 0;
}

OSStatus SD2AudioFile::WriteResources()
{
    constexpr int kDecimals = 4;
    ResourceFork fork(m_path);
    writeNumber(fork, kSampleRate, m_dataFormat.sampleRate, std::chars_format::fixed, kDecimals);
    writeNumber(fork, kSampleSize, m_dataFormat.bitsPerChannel / 8);
    writeNumber(fork, kChannels, m_dataFormat.channelsPerFrame);
    return fork.save();
}

// ---- Opening

OSStatus SD2AudioFile::Open(const std::string& path, uint32_t flags, uint32_t permissions)
{
    if (const OSStatus status = XStreamFile::Open(path, flags, permissions))
        return status;
    const OSStatus status = permissions & kXStreamRead ? ReadResources() : 0;
    // A file whose resources cannot be used is not left open; the caller gets the reason from
    // ReadResources, not the result of Close.
    if (status != 0)
        Close();
    return status;
}

OSStatus SD2AudioFile::openFork(const std::string& path, uint32_t permissions)
{
    // Opened for reading and writing whatever the permissions, which are only recorded in
    // m_permissions. The file must already exist, which is why Create makes it first.
    const int descriptor = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (descriptor < 0)
        return fileStatusFromErrno(errno);
    SetDataSource(std::make_unique<XStreamForkSource>(descriptor, kXStreamReadWrite, true));
    m_permissions = permissions;
    // Made absolute so that later access to the resources does not depend on the current
    // directory.
    m_path = std::filesystem::absolute(path);
    return 0;
}

OSStatus SD2AudioFile::Create(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t, uint32_t permissions)
{
    FSRef file;
    if (const OSStatus status = CreateResourceFileAtPath(path, file))
        return status;
    if (const OSStatus status = openFork(path, permissions))
        return status;
    if (const OSStatus status = UpdateDataFormat(format))
        return status;
    m_maxPacketSize = format.bytesPerFrame;
    return WriteResources();
}

OSStatus SD2AudioFile::Initialize(
    const std::string& path, const AudioStreamBasicDescription& format, uint32_t, uint32_t permissions)
{
    if (const OSStatus status = openFork(path, permissions))
        return status;
    // The result is ignored because an existing fork serves just as well.
    createResourceFork(m_path);  // fails if it already has one
    SetNumBytes(0);
    SetNumPackets(0);
    // Drops the old samples, matching the counts just set to 0.
    if (const OSStatus status = DataSource()->SetSize(0))
        return status;
    if (const OSStatus status = UpdateDataFormat(format))
        return status;
    m_maxPacketSize = format.bytesPerFrame;
    return WriteResources();
}

OSStatus SD2AudioFile::SetDataFormat(const AudioStreamBasicDescription& format)
{
    const OSStatus status = XStreamFile::SetDataFormat(format);
    // WriteResources stores m_dataFormat, so it runs only after the base class has taken the new
    // format.
    return status != 0 ? status : WriteResources();
}
