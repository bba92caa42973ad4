#include "kxfiles/Source/SoundInMemory.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"
#include "platform/base/Bytes.h"
#include "platform/base/OpenFile.h"
#include "platform/base/WaveChunks.h"

using bytes::fourCC;

namespace {

constexpr int64_t kSampleSize = sizeof(float);

// How many times larger compressed sound can become.
constexpr int64_t kGrowth = 4;  // of samples with 8 bits
constexpr int64_t kGrowthOfMP3 = 100;
constexpr int64_t kGrowthOfIMAADPCM = 8;
constexpr int64_t kGrowthOfOtherWAVE = 20;  // GSM

struct OpenSound {
    explicit OpenSound(const std::filesystem::path& path) : file(openFile(path, O_RDONLY, status)) {}

    // Skips tags, which can stand before any sound. Returns false if there are too many.
    bool readStart()
    {
        constexpr int mostTags = 100;
        off_t start = 0;
        for (int i = 0; i < mostTags; ++i) {
            head = {};
            if (::pread(file.get(), head.data(), head.size(), start) < 0 || !text().starts_with("ID3"))
                return true;
            start += 10 + ((head[6] & 127) << 21 | (head[7] & 127) << 14 | (head[8] & 127) << 7 | (head[9] & 127));
        }
        return false;
    }
    std::string_view text() const { return {reinterpret_cast<const char*>(head.data()), head.size()}; }

    struct stat status {};
    const Descriptor file;
    std::array<uint8_t, 64> head {};
};

constexpr size_t kFormatInFLAC = 18;

int64_t channelsInFLAC(uint64_t format) { return int64_t(format >> 41 & 7) + 1; }

// Without a length, as in files that were written into a pipe, plug-ins get the largest number, and crash.
int64_t samplesInFLAC(const OpenSound& sound)
{
    const auto format = bytes::loadBig<uint64_t>(&sound.head[kFormatInFLAC]);
    const auto frames = int64_t(format & 0xF'FFFF'FFFF);
    return (frames > 0 ? frames : kEndlessSound) * channelsInFLAC(format);
}

int64_t channelsInOgg(const OpenSound& sound)
{
    constexpr size_t codecAt = 28, flacAt = 37;
    constexpr int64_t mostOfOthers = 2;  // such as Speex
    const auto codec = sound.text().substr(codecAt);
    if (codec.starts_with("\177FLAC"))
        return channelsInFLAC(bytes::loadBig<uint64_t>(&sound.head[flacAt + kFormatInFLAC]));
    if (codec.starts_with("OpusHead"))
        return sound.head[37];
    return codec.starts_with("\1vorbis") ? sound.head[39] : mostOfOthers;
}

// The position after the stream's last page, which is in the last 64 KB unless other data follow.
int64_t samplesInOgg(const OpenSound& sound)
{
    constexpr std::string_view startOfPage("OggS\0", 5);
    constexpr size_t positionAt = 6, streamAt = 14, headerSize = 18;
    constexpr off_t step = 1 << 17, mostRead = 64 << 20;  // the file can be a hole of terabytes
    const auto stream = sound.text().substr(streamAt, 4);
    const int64_t channels = std::max<int64_t>(channelsInOgg(sound), 1);
    std::vector<char> part(step + headerSize);
    const off_t size = sound.status.st_size;
    for (off_t end = size; end > std::max<off_t>(size - mostRead, 0); end -= step) {
        const off_t start = std::max<off_t>(end - step, 0);
        const auto length = ::pread(sound.file.get(), part.data(), size_t(end - start) + headerSize, start);
        const std::string_view text(part.data(), size_t(std::max<ssize_t>(length, 0)));
        int64_t frames = -1;  // as in a page in which no packet ends
        for (auto page = text.find(startOfPage); page != text.npos; page = text.find(startOfPage, page + 1)) {
            if (text.size() - page >= headerSize && text.substr(page + streamAt, 4) == stream)
                frames = std::max(frames, bytes::loadLittle<int64_t>(&text[page + positionAt]));
        }
        if (frames >= 0)
            return std::min(frames, kEndlessSound) * channels;
    }
    return kEndlessSound;
}

// Nullopt for sound that the program itself does not read.
std::optional<int64_t> samplesInStream(const OpenSound& sound, bool isMP3)
{
    // These two are not recognised by their first bytes alone.
    const uint32_t type = isMP3 ? fourCC("MPG3") : sound.text().substr(4, 4) == "ftyp" ? fourCC("m4af") : 0;
    constexpr uint32_t flags = kXStreamAcceptsEstimates | kXStreamAcceptsAnyMovie;
    XStreamRef stream = nullptr;
    if (XStreamOpen(pathOf(sound.file).c_str(), flags, kXStreamRead, type, nullptr, nullptr, &stream) != 0)
        return std::nullopt;
    AudioStreamBasicDescription format;
    XStreamGetProperty(stream, kXStreamDataFormat, format);
    // Some plug-ins rely on the length that the file states, others count its packets.
    int64_t frames = 0, packets = 0, statedPackets = 0;
    XStreamGetProperty(stream, kXStreamFrameCount, frames);
    XStreamGetProperty(stream, kXStreamPacketCount, packets);
    XStreamGetProperty(stream, kXStreamEstimatedPacketCount, statedPackets);
    XStreamClose(stream);
    if (format.channelsPerFrame == 0 || format.framesPerPacket == 0)
        return std::nullopt;
    // A damaged file can state any numbers.
    const int64_t framesPerPacket = std::min(format.framesPerPacket, 1U << 20);
    const int64_t channels = std::min(format.channelsPerFrame, 1U << 10);
    frames = std::max(frames, std::min(std::max(packets, statedPackets), kEndlessSound) * framesPerPacket);
    return std::min(frames, kEndlessSound) * channels;
}

int64_t growthOf(const OpenSound& sound, const std::filesystem::path& path, bool isMP3)
{
    if (isMP3)
        return kGrowthOfMP3;
    AudioFileInfo info;
    if (!sound.text().starts_with("RIFF") || GetAudioFileInfo(CFileRef(path.c_str()), &info) == 0)
        return kGrowth;
    constexpr uint32_t mp3InWAVE = 85;
    return info.dataFormat == wave::IMAADPCM ? kGrowthOfIMAADPCM
        : info.dataFormat == mp3InWAVE       ? kGrowthOfMP3
                                             : kGrowthOfOtherWAVE;
}

}  // namespace

int64_t sizeOfSoundInMemory(const std::filesystem::path& path)
{
    constexpr off_t largestCounted = 256 << 20;  // whose frames are counted within a second or a few
    OpenSound sound(path);
    if (!sound.file.isOpen())
        return 0;
    if (!sound.readStart())
        return kEndlessSound;
    const auto start = sound.text();
    if (start.starts_with("RIFF") && start.substr(8, 4) == "sfbk")
        return sound.status.st_size;
    if (start.starts_with("fLaC"))
        return samplesInFLAC(sound) * kSampleSize;
    if (start.starts_with("OggS"))
        return samplesInOgg(sound) * kSampleSize;
    const bool isMP3 = sound.head[0] == 0xFF && (sound.head[1] & 0xE0) == 0xE0 && (sound.head[1] & 6) != 0;  // or AAC
    if (!isMP3 || sound.status.st_size <= largestCounted) {
        if (const auto samples = samplesInStream(sound, isMP3))
            return *samples * kSampleSize;
    }
    return growthOf(sound, path, isMP3) * sound.status.st_size;
}
