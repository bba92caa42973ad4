/*
 * Opens a file with XStream and describes it by the sound that it decodes to: 16-bit samples, with
 * a frame count and size to match. ReadStreamInfo gets each value through getProperty and refuses
 * linear PCM, formats that cannot be decoded and unusable numbers. The open stream goes into
 * reading only after all checks have passed; on the other paths the local OpenStream keeps it.
 */
#include <cmath>
#include <limits>
#include <memory>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"
#include "platform/audio/codecs/AudioFormats.h"

using bytes::fourCC;

namespace {

constexpr int32_t kDecodedRate = 44100;
constexpr int8_t kDecodedBits = 16;

bool getProperty(const OpenStream& stream, XStreamProperty property, auto& value)
{
    return XStreamGetProperty(stream.get(), property, value) == 0;
}

bool isDecoded(uint32_t fileType)
{
    constexpr uint32_t kDecoded[] = {fourCC("AIFF"), fourCC("adts"), fourCC("Sd2f"), fourCC("SFIL"), fourCC("WAVE"),
                                     fourCC("caff"), fourCC("MPG3"), fourCC("Mp3 "), fourCC("MP3 "), fourCC("mpg3"),
                                     fourCC("MP3!"), fourCC("mp3!"), fourCC("MPEG"), fourCC("mpg4"), fourCC("M4A "),
                                     fourCC("M4V ")};
    return std::ranges::find(kDecoded, fileType) != std::end(kDecoded);
}

// The number of frames before decoding; 0 if the stream does not know it.
double framesOf(const OpenStream& stream, uint32_t fileType, uint32_t framesPerPacket)
{
    int64_t count = 0;
    if (getProperty(stream, kXStreamFrameCount, count) && count > 0)
        return double(count);
    // MPG3 files are asked for an estimated packet count, the other types for the stated one.
    const bool hasPackets = fileType == fourCC("MPG3") ? getProperty(stream, kXStreamEstimatedPacketCount, count)
                                                       : getProperty(stream, kXStreamPacketCount, count);
    return hasPackets ? double(count) * framesPerPacket : 0;
}

// AAC with a low sample rate often uses spectral band replication: it decodes to twice the stated rate, and mono can
// become stereo. Only the decoder knows.
AudioStreamBasicDescription fullFormatOf(AudioStreamBasicDescription format)
{
    constexpr double kFastestWithReplication = 24000;
    if (format.formatID == kFormatAAC && format.sampleRate <= kFastestWithReplication) {
        format.sampleRate *= 2;
        format.channelsPerFrame += format.channelsPerFrame == 1 ? 1 : 0;
    }
    return format;
}

}  // namespace

uint32_t streamFlagsOf(uint32_t openMode)
{
    return (openMode & kAcceptsEstimatedLength ? kXStreamAcceptsEstimates : 0U)
        | (openMode & kAcceptsAnyMovie ? kXStreamAcceptsAnyMovie : 0U);
}

bool ReadStreamInfo(AudioFileReading& reading, uint32_t openFlags, AudioFileInfo& info)
{
    XStreamRef opened = nullptr;
    if (XStreamOpenWithFileRef(reading.file, streamFlagsOf(openFlags), kXStreamRead, 0, nullptr, nullptr, &opened) != 0)
        return false;
    OpenStream stream(opened);

    getProperty(stream, kXStreamFinderType, info.fileType);
    // Types outside the list count as success, but only the file type is requested for them and no
    // stream is handed over.
    if (!isDecoded(info.fileType))
        return true;
    AudioStreamBasicDescription format;
    if (!getProperty(stream, kXStreamDataFormat, format) || format.formatID == kLinearPCM
        || !audioformat::isDecodable(format.formatID))
        return false;
    // The frame count belongs to the stated rate, so that rate is saved before fullFormatOf may
    // double it. 1000 frames at 22050 become 2000 at 44100.
    const double statedRate = format.sampleRate;
    if (openFlags & kKeepsSampleRate)
        format = fullFormatOf(format);
    const double rate = openFlags & kKeepsSampleRate ? std::round(format.sampleRate) : kDecodedRate;
    const double frames = framesOf(stream, info.fileType, format.framesPerPacket) * rate / statedRate;
    // A stated rate of 0 makes the division above infinite or NaN, which fails here. The upper
    // limits protect the casts to int32_t and int8_t below.
    const bool isUsable = frames >= 1 && std::isfinite(frames) && rate <= std::numeric_limits<int32_t>::max() && format.channelsPerFrame >= 1
        && format.channelsPerFrame <= uint32_t(std::numeric_limits<int8_t>::max());
    if (!isUsable)
        return false;

    info.dataFormat = fourCC("COMP");
    info.dataOffset = 0;
    info.bitDepth = kDecodedBits;
    info.sampleRate = int32_t(rate);
    info.numChannels = int8_t(format.channelsPerFrame);
    // Longer sounds are cut to the largest int32_t before the cast.
    info.numFrames = int32_t(std::min<double>(frames, std::numeric_limits<int32_t>::max()));
    // The size is that of the decoded samples, not of the file: 1000 stereo frames take 4000
    // bytes. The first factor is widened so that the product is computed in 64 bits.
    info.fileSize = int64_t(info.numFrames) * (kDecodedBits / 8) * info.numChannels;
    reading.stream = std::move(stream);
    return true;
}
