/*
 * Finds out what an audio file contains and how its samples are stored. The first bytes select the
 * container; the description starts with the defaults for raw samples, and the reader for that
 * container then overwrites what it learns. AIFF, CAF and headerless files can fall back on the
 * stream reader, whose open stream is handed to the caller. Values that depend on the whole
 * description are derived at the end. An update of a header takes the same path through the
 * readers, followed by a fresh reading of the file.
 */
#include "kxfiles/Source/AudioFileInfo.h"

#include <array>
#include <cmath>

#include "frameworks/KxCore/core/ChannelLayout.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/CFileUtilNames.h"
#include "kxfiles/Source/Readers/AudioFileReading.h"
#include "kxfiles/Source/ResourceFork.h"

using bytes::fourCC;

namespace {

constexpr int32_t kCannotBeDescribed = -1;
constexpr int32_t kErrorCompressedWAVE = -2;
constexpr int32_t kErrorNoWAVEData = -3;

// Headers are read in many small pieces, most of them from the first few thousand bytes.
constexpr int32_t kReadCacheSize = 4096;

// The lists that callers can request: the field with the number of records, and the size of a record.
struct ListField {
    eGetDataType type;
    int32_t AudioFileInfo::*count;
    size_t recordSize;
};
constexpr ListField kListFields[] = {
    {eGetTransients, &AudioFileInfo::numTransients, sizeof(uint32_t)},
    {eGetMidi, &AudioFileInfo::midiSize, 1},
    {eGetChs, &AudioFileInfo::chsSize, 1},
    {eGetMagicCookie, &AudioFileInfo::cookieSize, 1},
    {eGetPacketOffsets, &AudioFileInfo::numPacketOffsets, sizeof(uint32_t)},
    {eGetAnnotation, &AudioFileInfo::annotationSize, 1},
    {eGetChtr, &AudioFileInfo::chtrSize, 1},
    {eGetMarkers, &AudioFileInfo::numMarkers, sizeof(AudioFileMarker)},
    {eGetTempoEvents, &AudioFileInfo::numTempoEvents, sizeof(AudioFileTempoEvent)},
    {eGetRegions, &AudioFileInfo::numRegions, sizeof(AudioFileRegion)},
};

// Only 12 of the 16 bytes are compared: the container's code at 0 and the content's code at 8,
// behind a 32-bit size. Sd2f stands for a file without a known start, and also for one whose start
// cannot be read.
uint32_t fileTypeFromStart(CFileIO& file)
{
    std::array<uint8_t, 16> start;
    if (file.Read(start.data(), 0, int32_t(start.size())) != kFileOk)
        return fourCC("Sd2f");
    const auto container = bytes::loadBig<uint32_t>(start.data());
    const auto content = bytes::loadBig<uint32_t>(start.data() + 8);
    if (container == fourCC("CAT ") && content == fourCC("REX2"))
        return fourCC("REX2");
    if (container == fourCC("FORM") && (content == fourCC("AIFF") || content == fourCC("AIFC")))
        return fourCC("AIFF");
    if (container == fourCC("caff"))
        return fourCC("caff");
    if (container == fourCC("RIFF") && content == fourCC("WAVE"))
        return fourCC("WAVE");
    if (container >> 8 == 0x053800)
        return fourCC("SFIL");
    return fourCC("Sd2f");
}

// Defaults for raw samples without a header: 16 bits, mono, 44100 Hz.
void describeAsRaw(AudioFileInfo& info)
{
    constexpr int64_t kLargestSize = int64_t(1) << 31;
    info.dataOffset = 0;
    // 88200 bytes give 44100 frames. From 2 GB on the count stays at 0x3FFFFFFF, which is also
    // what the largest smaller file gets.
    info.numFrames = info.fileSize < kLargestSize ? int32_t(info.fileSize / 2) : 0x3FFFFFFF;
    info.numChannels = 1;
    info.sampleRate = 44100;
    info.bitDepth = 16;
}

// Sets the default channels for a file that does not name their speakers.
void setDefaultChannels(AudioFileInfo& info)
{
    info.busFormat = defaultBusFormat(info.numChannels);
    std::ranges::fill(info.channelIDs, 0);
    // Up to eight channels are first marked as present without a speaker; the loop below then
    // replaces as many as the default format names.
    std::fill_n(info.channelIDs, std::clamp<int>(info.numChannels, 0, 8), int32_t(kChannelNone));
    if (info.busFormat != kBusUnknown) {
        int32_t* next = info.channelIDs;
        for (int bit = 0; bit < 32; ++bit)
            if (channelBitmap(info.busFormat) & (1U << bit))
                *next++ = channelIDForBitmapBit(bit);
    }
}

// True for formats that only the streaming layer could read. Played as raw samples they would be loud noise.
bool isOfOtherFormat(CFileIO& file)
{
    constexpr std::string_view kStarts[] = {"fLaC", "OggS", "RF64", "RIFX", "riff", "wvpk", "ID3"};
    constexpr uint32_t kTypes[] = {fourCC("MPG3"), fourCC("mpg4"), fourCC("M4A "), fourCC("adts"), fourCC("ac-3")};
    std::array<char, 8> start {};
    file.Read(start.data(), 0, int32_t(start.size()));
    const std::string_view text(start.data(), start.size());
    // In MPEG-4 files ftyp follows a 32-bit size, hence the match at bytes 4 to 7.
    return std::ranges::any_of(kStarts, [text](auto known) { return text.starts_with(known); })
        || text.ends_with("ftyp") || std::ranges::find(kTypes, CFileUtilFileType(file)) != std::end(kTypes);
}

// Describes a file without a known header. If it cannot be decoded as a stream, it contains raw samples, which its
// resources may describe, or has a format that is not supported here.
bool describeHeaderless(AudioFileReading& reading, uint32_t openFlags)
{
    const ResourceFork fork {std::string(reading.file)};
    const bool isSoundDesigner2 = describesSoundDesigner2(fork);
    // Works on a copy, so that an attempt that fails or finds no compressed sound leaves no fields
    // behind in the description.
    AudioFileInfo streamed = reading.info;
    const bool isStream = !isSoundDesigner2 && ReadStreamInfo(reading, openFlags, streamed);
    if (isStream && streamed.dataFormat == fourCC("COMP")) {
        reading.info = streamed;
        return true;
    }
    ReadSoundDesigner2Info(reading, fork);
    reading.info.isRaw = !isSoundDesigner2;
    // Without Sound Designer resources, a file that can be streamed but is not COMP is refused,
    // and so is one of a recognized other format; the rest passes as raw samples.
    return isSoundDesigner2 || (!isStream && !isOfOtherFormat(reading.file));
}

bool describeAIFF(AudioFileReading& reading, uint32_t openFlags)
{
    // The stream reader gets its chance only after the AIFF reader has refused the file, and
    // region resources are then not looked up.
    if (ReadAIFFInfo(reading) < 0)
        return ReadStreamInfo(reading, openFlags, reading.info);
    ReadRegionResource(reading, ResourceFork(std::string(reading.file)));
    return true;
}

// Compressed sound may be decoded to another rate than that of the file, in which its positions are stored.
void convertPositions(AudioFileReading& reading, int32_t storedRate)
{
    auto& info = reading.info;
    if (storedRate <= 0 || storedRate == info.sampleRate)
        return;
    const double ratio = double(info.sampleRate) / storedRate;
    const auto converted = [&](int64_t frame) {
        return int32_t(std::clamp<double>(std::round(double(frame) * ratio), 0, info.numFrames));
    };
    const auto convertStretch = [&](int32_t& start, int32_t& length) {
        // Both ends are converted and the length follows from them, so that it cannot drift from
        // the rounded end. At half the rate, start 1001 and length 1001 become 501 and 500, since
        // the end 2002 becomes 1001. The end needs the old start and is therefore computed first.
        const int32_t end = converted(int64_t(start) + length);
        start = converted(start);
        length = end - start;
    };
    convertStretch(info.loopStart, info.loopLength);
    convertStretch(info.regionStart, info.regionLength);
    // Scaled like the positions, but not limited to the length of the file.
    info.timestamp = std::llround(double(info.timestamp) * ratio);
    if (reading.wanted.is(eGetTransients) && info.numEighths > 0)  // otherwise there are none
        for (int32_t i = 0; i < info.numTransients; ++i) {
            uint32_t frame = 0;
            // Copied as bytes, since the caller's buffer need not be aligned for 32-bit numbers.
            std::memcpy(&frame, &reading.wanted.bytes()[size_t(i) * sizeof(frame)], sizeof(frame));
            reading.wanted.put(eGetTransients, i, uint32_t(converted(frame)));
        }
}

bool describeCAF(AudioFileReading& reading, uint32_t openFlags)
{
    if (ReadCAFInfo(reading) >= 0)
        return true;
    // Saved before the stream reader can replace it with the decoded rate, because
    // convertPositions needs both.
    const int32_t storedRate = reading.info.sampleRate;
    if (!ReadStreamInfo(reading, openFlags, reading.info))
        return false;
    convertPositions(reading, storedRate);
    return true;
}

bool describeWAVE(AudioFileReading& reading)
{
    const int32_t result = ReadWAVEInfo(reading);
    // WAVE has no fallback on the stream reader, so the reason for the failure is recorded here
    // for the caller.
    if (result < 0)
        reading.info.readError = result == kCompressedWAVE ? kErrorCompressedWAVE : kErrorNoWAVEData;
    return result >= 0;
}

bool describeByType(AudioFileReading& reading, uint32_t openFlags)
{
    switch (reading.info.fileType) {
    case fourCC("REX2"):
        // Nothing else is read for this type, so the raw defaults stay in place beside the flag.
        reading.info.isRex = true;
        return true;
    case fourCC("AIFF"): return describeAIFF(reading, openFlags);
    case fourCC("caff"): return describeCAF(reading, openFlags);
    case fourCC("WAVE"):
        return describeWAVE(reading);
    case fourCC("SFIL"): return ReadSoundDesigner1Info(reading) >= 0;
    default:
        return describeHeaderless(reading, openFlags);
    }
}

bool ReadAudioFileInfo(AudioFileReading& reading, uint32_t openFlags)
{
    auto& info = reading.info;
    info.fileSize = reading.file.GetEOF();
    info.fileType = fileTypeFromStart(reading.file);
    // Needs the file size from above, and must precede the reader, whose values would otherwise be
    // overwritten by the defaults.
    describeAsRaw(info);
    const bool isDescribed = describeByType(reading, openFlags);
    if (info.busFormat == kBusUnknown)
        setDefaultChannels(info);
    constexpr int kWidestSample = 32;  // no converter reads wider ones
    // A file of 64-bit samples is thus refused even if its header was understood.
    return isDescribed && info.bitDepth <= kWidestSample;
}

int32_t describe(
    const CFileRef& file, uint32_t openFlags, AudioFileInfo* info, const WantedList& wanted, OpenStream& stream)
{
    std::array<char, kReadCacheSize> cache;
    CFileIO io;
    // The cache is declared before the file object and so outlives it.
    io.SetCache(cache.data(), int32_t(cache.size()));
    if (const int32_t error = io.OpenRead(file, openFlags); error != kFileOk) {
        describeAsRaw(*info);
        info->busFormat = kBusMono;
        return error;
    }

    AudioFileReading reading {io, *info, wanted};
    const bool isDescribed = ReadAudioFileInfo(reading, openFlags);
    // Fills in the general reason only where describeWAVE has not stored a more exact one.
    if (!isDescribed && info->readError == 0)
        info->readError = kCannotBeDescribed;
    // GetAudioFileInfo may have put the room of the caller's buffer into numTransients. Without a
    // positive numEighths that number must not pass as a count of transients found, so both are
    // cleared.
    if (info->numEighths <= 0 || info->numTransients < 1) {
        info->numEighths = 0;
        info->numTransients = 0;
    }
    info->rootKey = std::min<uint8_t>(info->rootKey, 127);
    info->lowKey = 0;
    info->highKey = 127;
    info->isCompressed = info->dataFormat == fourCC("COMP");
    // Derived after the reading, since type, width and data format are settled only then.
    info->swapped = AudioFileDataNeedsSwap(info->fileType, info->bitDepth, info->dataFormat);
    info->isFloat = AudioFileDataIsFloat(info->fileType, info->bitDepth, info->dataFormat);
    stream = std::move(reading.stream);
    return isDescribed ? kFileOk : kFileBadParameter;
}

}  // namespace

int32_t GetAudioFileInfo(
    const CFileRef& file, uint32_t openFlags, AudioFileInfo* info, void* buffer, int32_t bufferSize, eGetDataType type)
{
    *info = AudioFileInfo();
    const WantedList wanted(type, buffer, bufferSize);
    // The count field of the requested list carries in how many records the buffer has room for.
    // This has to follow the reset of the description, which would erase it.
    for (const auto& list : kListFields)
        if (list.type == type)
            info->*list.count = wanted.room(list.recordSize);
    OpenStream stream;
    return describe(file, openFlags, info, wanted, stream);
}

// Hands the opened stream to the caller, while GetAudioFileInfo drops it on return.
int32_t describeAudioFile(const CFileRef& file, uint32_t openFlags, AudioFileInfo& info, OpenStream& stream)
{
    info = {};
    return describe(file, openFlags, &info, {}, stream);
}

void UpdateAudioFileHeader(const CFileRef& file, int64_t addedBytes, int32_t numChannels, int32_t sampleRate,
                           AudioFileInfo* info)
{
    *info = AudioFileInfo();
    CFileIO io;
    if (io.OpenReadWrite(file, 0) != kFileOk)
        return;
    const AudioFileUpdate update {addedBytes, sampleRate, numChannels};
    AudioFileReading reading {io, *info, {}, &update};
    // The result is ignored, because the description is read anew below.
    ReadAudioFileInfo(reading, 0);
    // Closed before the file is opened again, so that the final description tells what the file
    // now contains and not what the update intended.
    io.Close();
    GetAudioFileInfo(file, 0, info);
}
