/*
 * Keeps the record of one audio file of an instrument: its place, the description from its header
 * and, once loaded, its samples. The place and the description are stored in `header` and `data`,
 * while m_file and m_longPath hold what the record cannot. LoadAudioData opens the file, compares
 * it with the record, adapts the zones and then either leaves the samples on disk, converts them
 * to floats or keeps them packed. If `embeddedAt` is not 0, the samples lie within the
 * instrument's own file, and the searches and checks for a separate file are skipped.
 * DisposeAudioData must run before m_audio is replaced, or mAllocatedMem no longer matches the
 * samples in memory.
 */
#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"

#include <cmath>
#include <numbers>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/MDSamplerPrefs.h"
#include "kxaudioengine/Sampler/Samples/RootKeyOfName.h"
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"
#include "kxaudioengine/Sampler/Samples/SampleOnDisk.h"
#include "kxfiles/Source/AudioFileHeader.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Machine.h"
#include "platform/base/SpareMemory.h"

using bytes::fourCC;

namespace {

// Lengths and the end of the file are stored in 32 bits. Longer files are used up to this size,
// and a stored end of this value means that the real size is not known.
constexpr int32_t kLongestFile = INT32_MAX;
constexpr int64_t kMemoryLeft = 8;  // samples leave this part of the memory to plug-ins and other programs

// Stores the bytes of a path. If it is too long, removes its beginning and returns false: the path is then invalid, but
// its end still helps a search to identify the file.
bool storePath(std::span<char> field, std::string_view path)
{
    constexpr std::string_view kLeftOut = "...";
    // One byte is reserved for the terminating zero.
    const auto room = field.size() - 1;
    std::ranges::fill(field, '\0');
    if (path.size() <= room) {
        path.copy(field.data(), path.size());
        return true;
    }
    kLeftOut.copy(field.data(), kLeftOut.size());
    // A field of 64 bytes keeps "..." and the last 60 characters of the path. The shortened text
    // no longer starts with a slash, by which storedPlaces recognizes it.
    path.substr(path.size() - (room - kLeftOut.size())).copy(field.data() + kLeftOut.size(), room);
    return false;
}

// All records share this one wave, which is made at the first call and never counted in
// mAllocatedMem.
std::shared_ptr<const SampleAudio> sineWave()
{
    constexpr int kLength = 100;
    static const auto wave = [] {
        const auto audio = SampleAudio::make(kLength, 1);
        auto* samples = static_cast<float*>(audio->samples());
        for (int i = 0; i < kLength; ++i)
            samples[i] = float(std::sin(2 * std::numbers::pi * i / kLength));
        return audio;
    }();
    return wave;
}

}  // namespace

// Copies the record of `source` first, so that a given file can replace its place and, if it is
// readable, its description. The samples are not copied.
CSamplerFile::CSamplerFile(const CFileRef* file, const CSamplerFile* source) : CSamplerObject(kType, sizeof data, 0)
{
    if (source) {
        data = source->data;
        header.name = source->header.name;
        // The path in `data` can only be interpreted together with this flag.
        header.flags |= source->header.flags & kFilePathIsPOSIX;
        m_file = source->m_file;
        m_longPath = source->m_longPath;
    }
    if (file) {
        SetFileRef(*file);
        ReadAudioInfo();
    }
}

// Takes a header that has already been read, which saves opening the file again.
CSamplerFile::CSamplerFile(const CFileRef& file, const AudioFileInfo& info) : CSamplerFile()
{
    SetFileRef(file);
    takeAudioInfo(info);
}

CSamplerFile::~CSamplerFile() { DisposeAudioData(); }

// ---- the place

void CSamplerFile::SetFileRef(const CFileRef& file)
{
    m_file = file;
    storePlace();
    markMoved();
}

// Derives the stored place from m_file, which must be set before.
void CSamplerFile::storePlace()
{
    const auto wholeName = m_file.GetFileName();
    const std::string path(m_file);
    setName(wholeName);
    // setName can shorten the name. The path field then gets the whole path with the file name
    // instead of just the folder, and isNameInPath recognizes this later.
    const bool isWhole = storePath(data.path, name() == wholeName ? filesystem::parentPath(path) : path);
    // The complete path is kept in memory when the record only has room for its end.
    m_longPath = isWhole ? "" : path;
    header.flags |= kFilePathIsPOSIX;
    data.kept72 = 0;
    data.kept76 = 0;
}

// Points the record to a file of the same name in another folder; no file is moved on disk.
void CSamplerFile::MoveToThisPath(const CFileRef& folder)
{
    CFileRef file = folder;
    file.AddToPath(fileName().c_str(), false);
    SetFileRef(file);
}

// True if the path includes the file name, because the name is too long for the header.
bool CSamplerFile::isNameInPath() const
{
    if (!(header.flags & kFilePathIsPOSIX))
        return false;
    auto stored = header.name;
    const auto last = filesystem::lastComponent(data.path.data());
    // Shortens the last part of the path in the same way as the header's name. If the results
    // agree although the last part differs from the name, the header holds a shortened file name;
    // otherwise the last part is a folder.
    storeText(stored, last);
    return stored == header.name && last != name();
}

std::string CSamplerFile::fileName() const
{
    return isNameInPath() ? filesystem::lastComponent(data.path.data()) : name();
}

// Returns the folder in the notation of the record: with colons if the path is not POSIX,
// otherwise with slashes and without the file name that may follow.
std::string CSamplerFile::storedFolder() const
{
    if (!(header.flags & kFilePathIsPOSIX))
        return storedText(data.path);
    return isNameInPath() ? filesystem::parentPath(data.path.data()) : std::string(data.path.data());
}

// Returns the possible locations of the file according to the record, most likely first.
std::vector<CFileRef> CSamplerFile::storedPlaces() const
{
    std::vector<CFileRef> places;
    // Comes first, because the path in the record is incomplete in this case.
    if (!m_longPath.empty())
        places.emplace_back(m_longPath.c_str());
    const auto path = storedFolder();
    if (header.flags & kFilePathIsPOSIX) {
        // Skips shortened paths, which begin with "..." and lead nowhere.
        if (path.starts_with('/'))
            places.emplace_back(path.c_str(), fileName().c_str());
        return places;
    }
    // The instrument may come from a machine whose start-up volume has another name.
    const auto volume = path.substr(0, path.find(':'));
    // Separates the volume so that it can be exchanged: "Disk:Audio" becomes "Disk" and ":Audio:".
    const auto folders = path.substr(volume.size()) + (path.ends_with(':') ? "" : ":");
    for (const auto& name : { volume, filesystem::volumeOfPath("/").name }) {
        CFileRef place;
        if (!path.empty() && place.SetFromHFSPath((name + folders).c_str(), true)
            && place.AddHFSNameToPath(this->name().c_str(), false))
            places.push_back(place);
    }
    return places;
}

// Searches only while m_file is not an existing file, so repeated calls are cheap once it has been
// found. True means that there is a place to try, not that the file exists.
bool CSamplerFile::GetFileRef(CFileRef& file)
{
    if (name().empty())
        return false;
    if (!m_file.IsFile()) {
        const auto places = storedPlaces();
        const auto found = std::ranges::find_if(places, &CFileRef::IsFile);
        if (found != places.end()) {
            m_file = *found;
            // Brings an older or outdated place in the record up to date, without calling
            // markMoved.
            storePlace();
        } else if (!m_file.IsValid() && !places.empty()) {
            // Nothing exists, so the most likely place is used, which gives callers a path to try
            // or to show.
            m_file = places.front();
        }
    }
    file = m_file;
    return true;
}

bool CSamplerFile::Compare(const CFileRef& file)
{
    CFileRef own;
    // The names are compared first, as GetFileRef may have to look for the file on disk.
    return compareIgnoringCase(file.GetFileName(), fileName()) == 0 && GetFileRef(own) && own == file;
}

void CSamplerFile::ClrLastSearchPath()
{
    mLastPathSearched.clear();
    mLastPathFound.clear();
}

std::string CSamplerFile::storedVolume() const
{
    const auto path = storedFolder();
    return header.flags & kFilePathIsPOSIX ? filesystem::volumeOfPath(path).name : path.substr(0, path.find(':'));
}

// ---- the description

bool CSamplerFile::ReadAudioInfo()
{
    CFileRef file;
    AudioFileInfo info;
    // On failure the former description stays as it was. Raw files are refused because they have
    // no header to describe them.
    if (!GetFileRef(file) || GetAudioFileInfo(file, &info) != kFileOk || info.isRaw)
        return false;
    takeAudioInfo(info);
    return true;
}

// Gets its own copy of the description, since limiting the length changes it.
void CSamplerFile::takeAudioInfo(AudioFileInfo info)
{
    // Must precede the assignments, as the file's size is converted to 32 bits below.
    LimitToMaxFileLength(info);
    data.dataStart = info.dataOffset;
    data.length = info.numFrames;
    data.sampleRate = info.sampleRate;
    data.bits = info.bitDepth;
    data.channels = info.numChannels;
    data.fileChannels = info.numChannels;
    data.needsSwap = info.swapped;
    data.fileType = info.fileType;
    data.fileEnd = int32_t(info.fileSize);
    data.isDecoded = info.isCompressed;
    data.dataFormat = info.dataFormat;
    data.speakers = 0;
    // Packs the speakers of eight channels into four bits each, the first channel lowest: the ids
    // 1 and 2 give 0x21.
    for (int i = 0; i < 8; ++i)
        data.speakers |= (uint32_t(info.channelIDs[i]) & 15) << (4 * i);
}

void CSamplerFile::LimitToMaxFileLength(AudioFileInfo& info)
{
    if (info.fileSize < kLongestFile)
        return;
    // Used if the header states no bit depth, as with compressed files, to avoid a division by
    // zero.
    constexpr int kUnknownFrame = 24;
    const int frameBytes = info.numChannels * ((info.bitDepth + 7) / 8);
    info.fileSize = kLongestFile;
    // With 24-bit stereo a frame has 6 bytes, so a header of 44 bytes leaves 357913933 frames.
    info.numFrames = (kLongestFile - info.dataOffset) / (frameBytes > 0 ? frameBytes : kUnknownFrame);
}

// Derives the byte order from the description alone, without opening the file. Decoded files keep
// their flag.
void CSamplerFile::CorrectSwapFlag()
{
    if (data.isDecoded)
        return;
    // Without a data format only the file type remains to decide: WAVE files are little-endian.
    data.needsSwap = data.dataFormat != 0 ? AudioFileDataNeedsSwap(data.fileType, data.bits, data.dataFormat)
                                          : data.fileType == fourCC("WAVE");
}

// Returns one bit per kind of difference. With `apply` false it only compares, so a caller can
// decide before anything changes. The volume is compared but never copied, and the data format is
// copied but not reported.
uint32_t CSamplerFile::UpdateFileInfo(const CSamplerFile& other, bool apply)
{
    uint32_t differences = 0;
    if (compareIgnoringCase(storedVolume(), other.storedVolume()) != 0)
        differences |= kDifferentVolume;
    const auto take = [&](auto SamplerFile::*field, Difference difference) {
        // The comparison has to come before the copy, which would hide the difference.
        if (data.*field != other.data.*field)
            differences |= difference;
        if (apply)
            data.*field = other.data.*field;
    };
    take(&SamplerFile::dataStart, kDifferentDataStart);
    take(&SamplerFile::length, kDifferentLength);
    take(&SamplerFile::sampleRate, kDifferentRate);
    take(&SamplerFile::bits, kDifferentBits);
    take(&SamplerFile::fileChannels, kDifferentChannels);
    take(&SamplerFile::needsSwap, kDifferentSwap);
    take(&SamplerFile::fileType, kDifferentType);
    take(&SamplerFile::fileEnd, kDifferentFileEnd);
    take(&SamplerFile::speakers, kDifferentSpeakers);
    if (apply)
        data.dataFormat = other.data.dataFormat;
    return differences;
}

// If the header cannot be read, the zone gets the whole sample according to the record, and its
// keys and velocities stay as they are.
bool CSamplerFile::SearchInstrument(SamplerZone& zone, bool setVelocity, bool setKeyRange, int lowestOctave)
{
    CFileRef file;
    AudioFileInfo info;
    const bool isRead = GetFileRef(file) && GetAudioFileInfo(file, &info) == kFileOk;
    if (isRead)
        SearchInstrument(info, zone, setVelocity, setKeyRange, lowestOctave);
    else
        resetRange(zone);
    return isRead;
}

void CSamplerFile::resetRange(SamplerZone& zone) const
{
    zone.fineTune = 0;
    zone.sampleStart = 0;
    zone.sampleEnd = data.length;
    zone.loopStart = 0;
    // 0 marks a loop that is not set yet; the overload that evaluates the header replaces it by
    // the end of the sample.
    zone.loopEnd = 0;
    zone.loopCrossfade = 0;
    zone.kept36 = {};
    zone.kept48 = {};
}

// Starts with the whole sample and then takes each detail of the header that is plausible, so a
// damaged or missing entry leaves the default or the zone's former value.
void CSamplerFile::SearchInstrument(
    AudioFileInfo info, SamplerZone& zone, bool setVelocity, bool setKeyRange, int lowestOctave) const
{
    resetRange(zone);
    LimitToMaxFileLength(info);
    zone.sampleEnd = info.numFrames;

    // The values of the preference for the source of the root key.
    enum Source { FileThenName, NameThenFile, OnlyFile, OnlyName };
    auto* preferences = CMDPelionInterface::GetMDSamplerPrefs();
    const Long source = preferences ? preferences->GetRootKeySource() : FileThenName;
    const int keyOfFile = info.rootKey;
    const Long position = preferences ? preferences->GetRootKeyNamePosition() : 0;
    // 0 stands for "no key found", as it does for the key in the header.
    const int keyOfName = rootKeyOfName(m_file.GetFileName(), position, lowestOctave).value_or(0);
    int rootKey = keyOfFile;
    // With NameThenFile, a 60 in the name wins over a 48 in the header, but the 48 is used if the
    // name contains no key. The two Only settings never fall back to the other source.
    if (source == OnlyName || (source == NameThenFile && keyOfName > 0) || (source == FileThenName && keyOfFile == 0))
        rootKey = keyOfName;
    // If no source has a key, the zone keeps its own.
    if (rootKey > 0)
        zone.rootKey = int8_t(std::min(rootKey, 127));

    if (info.fineTune >= -50 && info.fineTune <= 50)
        zone.fineTune = info.fineTune;
    if (setKeyRange && source != OnlyName) {
        // 0 and 127 count as "not stated" and leave the zone's limits alone. The lower key is set
        // first, because the upper one is checked against it.
        if (info.lowKey > 0 && info.lowKey < 127)
            zone.keyLow = int8_t(info.lowKey);
        if (info.highKey >= zone.keyLow && info.highKey < 127)
            zone.keyHigh = int8_t(info.highKey);
    }
    if (setVelocity) {
        zone.velocityLow = 0;
        zone.velocityHigh = 127;
        if (info.lowVelocity > 0 && info.lowVelocity <= 127)
            zone.velocityLow = int8_t(info.lowVelocity);
        if (info.highVelocity >= zone.velocityLow && info.highVelocity <= 127)
            zone.velocityHigh = int8_t(info.highVelocity);
        // A range from 1 to 127 counts as complete, because a MIDI note-on with velocity 0 ends a
        // note. 64 to 127 switches the velocity range on.
        const bool isRange = zone.velocityLow > 1 || zone.velocityHigh != 127;
        zone.flags = uint8_t((zone.flags & ~kZoneVelocityOn) | (isRange ? kZoneVelocityOn : 0));
    }

    // Added in 64 bits, as the sum of two large values from a header could overflow 32 bits.
    const int64_t regionEnd = int64_t(info.regionStart) + info.regionLength;
    if (info.regionStart >= 0 && info.regionStart <= info.numFrames)
        zone.sampleStart = info.regionStart;
    if (info.regionLength > 0 && regionEnd >= zone.sampleStart && regionEnd <= info.numFrames)
        zone.sampleEnd = int32_t(regionEnd);

    const int64_t loopEnd = int64_t(info.loopStart) + info.loopLength;
    // A loop is taken as a whole or not at all: its length must be positive and both ends must lie
    // within the file.
    if (info.loopLength > 0 && info.loopStart >= 0 && loopEnd <= info.numFrames) {
        zone.loopStart = info.loopStart;
        zone.loopEnd = int32_t(loopEnd);
        zone.loopFlags |= kLoopOn;
        // The played part is extended to contain the loop: a region from 1000 to 5000 with a loop
        // from 500 to 6000 becomes 500 to 6000.
        zone.sampleStart = std::min(zone.sampleStart, zone.loopStart);
        zone.sampleEnd = std::max(zone.sampleEnd, zone.loopEnd);
    }
    if (zone.loopEnd == 0)
        zone.loopEnd = zone.sampleEnd;
}

// ---- the samples

Long CSamplerFile::LoadAudioData(const CSamplerInst& instrument, Zones zones)
{
    // Frees the former samples first, so that old and new ones are not in memory together.
    DisposeAudioData();
    if (m_isSine)
        m_audio = sineWave();
    // A file that no zone uses is not loaded; this counts as success, with no samples.
    if (m_isSine || zones.empty())
        return kFileOk;
    CMDPelionInterface::MDbusy();
    // Records of older instruments do not distinguish 32-bit integers from floats, and lack the speakers of files with
    // more than two channels.
    const bool lacksFormat = data.bits == 32 && data.dataFormat == 0;
    const bool lacksSpeakers = data.fileChannels > 2 && data.speakers == 0;
    // Remembered so that the record is marked as changed only if reading the header again added
    // something.
    const std::pair before(data.dataFormat, data.speakers);
    if ((lacksFormat || lacksSpeakers) && embeddedAt == 0 && ReadAudioInfo()
        && std::pair(data.dataFormat, data.speakers) != before)
        markMoved();
    // Kept here because the header can be read again during loading, and fitZones needs the length
    // from before that.
    const auto length = data.length;
    auto status = loadOnce(instrument, zones, length);
    // kFileEnd means that the file no longer fits the record. It is tried once more with the new
    // description; a second failure is returned.
    if (status == kFileEnd && embeddedAt == 0 && ReadAudioInfo()) {  // the file was replaced by a different one
        markMoved();
        status = loadOnce(instrument, zones, length);
    }
    return status;
}

// Zones and loops that ended with the file end with it again, as a new recording can be longer.
void CSamplerFile::fitZones(Zones zones, int32_t formerLength) const
{
    for (auto* zone : zones) {
        for (int32_t* end : {&zone->data.sampleEnd, &zone->data.loopEnd}) {
            if (*end == formerLength)
                *end = data.length;
        }
    }
}

// Makes one attempt with the present description. m_audio is set only after everything has been
// read, so a failure leaves the record without samples and mAllocatedMem unchanged.
Long CSamplerFile::loadOnce(const CSamplerInst& instrument, Zones zones, int32_t formerLength)
{
    // Files with too many channels are skipped without an error, so they do not stop the
    // instrument from loading.
    if (data.fileChannels > kMostChannels)
        return kFileOk;
    CFileIO file;
    int64_t position = 0;
    // Taken before the file is opened: if it is changed during loading, isOutdated notices it
    // later.
    m_written = timeOfFile();
    if (const auto status = openSamples(instrument, file, position); status != kFileOk)
        return status;
    // Must follow openSamples, which may have updated the length.
    fitZones(zones, formerLength);

    // The size as floats: 10 seconds of stereo at 48000 Hz take 480000 × 2 × 4 = 3840000 bytes.
    const int64_t size = int64_t(data.length) * data.fileChannels * int64_t(sizeof(float));
    // Decoded samples are kept completely in memory, and their size says little about that of the
    // file, so they may take half of the available memory at most.
    if (data.isDecoded && size > int64_t(std::min<uint64_t>(largest::sampleInMemory, availableMemory() / 2)))
        return kFileTooLarge;
    // Only uncompressed samples in a file of their own can be left on disk, since they are read at
    // positions calculated from the frame.
    if (!data.isDecoded && embeddedAt == 0 && MDStreamsSample(size)) {
        if (const auto audio = leaveOnDisk(zones, file, position)) {
            m_audio = audio;
            mAllocatedMem += int64_t(audio->memorySize());
            return kFileOk;
        }
    }
    auto* preferences = CMDPelionInterface::GetMDSamplerPrefs();
    const bool asFloats = data.isDecoded || (preferences && preferences->KeepSamplesAsFloat());
    if (!hasSpareMemory(asFloats ? size : packedSize(), kMemoryLeft))
        return kMemFullErr;
    // Packed samples stay in the file's format and get a converter for later; compressed files are
    // decoded to floats anyway.
    const auto audio = asFloats ? SampleAudio::make(data.length, data.fileChannels)
                                : SampleAudio::make(data.length, data.fileChannels, bytesPerSample(), converter());
    if (!audio)
        return kMemFullErr;
    const auto status = asFloats ? readFloats(file, position, static_cast<float*>(audio->samples()))
                                 : file.Read(audio->samples(), position, int32_t(packedSize()));
    if (status != kFileOk)
        return status;
    m_audio = audio;
    mAllocatedMem += int64_t(audio->memorySize());
    return kFileOk;
}

// Loads only the first second of each zone (the last one for reverse playback). Returns null if the sample is not
// longer than that, if it cannot be read, or if there are more beginnings than fit into the memory: the caller then
// tries to load it completely.
std::shared_ptr<SampleAudio> CSamplerFile::leaveOnDisk(Zones zones, const CFileRef& place, int64_t position)
{
    const auto numFrames = Long(MDCalcDDSStartBufferSize(data.sampleRate));
    if (numFrames < 1 || data.length <= numFrames)
        return nullptr;
    const auto source = SampleOnDisk::make(
        place, { position, data.length, data.fileChannels, bytesPerSample(), converter() });
    if (!source)
        return nullptr;
    std::vector<SampleAudio::Part> parts = beginningsOf(zones, numFrames);
    int64_t size = 0;
    for (const auto& part : parts)
        size += part.frames * data.fileChannels * int64_t(sizeof(float));
    if (!hasSpareMemory(size, kMemoryLeft))
        return nullptr;
    for (auto& part : parts) {
        part.samples.resize(size_t(part.frames) * size_t(data.fileChannels));
        constexpr int64_t kMostFrames = 1 << 20;
        // Reads blocks of 1048576 frames: a part of 2500000 frames takes two full blocks and one
        // of 402848. If one fails, the parts read so far are given up.
        for (int64_t done = 0; done < part.frames; done += kMostFrames) {
            const auto frames = Long(std::min(part.frames - done, kMostFrames));
            if (source->read(&part.samples[size_t(done * data.fileChannels)], Long(part.first + done), frames)
                != kFileOk)
                return nullptr;
        }
    }
    return SampleAudio::makeOnDisk(source, std::move(parts));
}

// The parts, without their samples. Beginnings that overlap are one part, as thousands of zones can share a file.
std::vector<SampleAudio::Part> CSamplerFile::beginningsOf(Zones zones, Long numFrames) const
{
    std::vector<std::pair<int64_t, int64_t>> ranges;
    for (const auto* zone : zones) {
        const bool isReverse = zone->data.flags & kZoneReverse;
        // For reverse playback the part ends at the zone's end. `first` can be negative here if
        // the zone ends early.
        const int64_t first = isReverse ? int64_t(zone->data.sampleEnd) - numFrames : zone->data.sampleStart;
        // The margin is added after limiting, so a part can begin before frame 0 and end behind
        // the last frame.
        const int64_t begin = std::max<int64_t>(first, 0) - SampleAudio::kMargin;
        // Calculated from the unlimited start, so a reversed zone that ends at frame 1000 does not
        // get more than that plus the margin.
        const int64_t end = std::min<int64_t>(first + numFrames, data.length) + SampleAudio::kMargin;
        if (begin < end)
            ranges.emplace_back(begin, end);
    }
    // Sorted by beginning, so that one pass can join them by looking only at the last part.
    std::ranges::sort(ranges);
    std::vector<SampleAudio::Part> parts;
    for (const auto& [begin, end] : ranges) {
        // Without margins and with 48000 frames each, zones starting at 0 and 30000 share a part
        // from 0 to 78000, and one at 100000 gets its own. Ranges that just touch are joined as
        // well.
        if (parts.empty() || begin > parts.back().first + parts.back().frames)
            parts.push_back({Long(begin), end - begin, {}});
        else
            parts.back().frames = std::max(parts.back().frames, end - parts.back().first);
    }
    return parts;
}

void CSamplerFile::DisposeAudioData()
{
    // The sine wave is shared and was never added to the count, so it must not be subtracted.
    if (m_audio && m_audio != sineWave())
        mAllocatedMem -= int64_t(m_audio->memorySize());
    m_audio = nullptr;
}

// Returns the remembered time if the samples are embedded or the file's time cannot be read, so a
// file that is temporarily missing does not count as changed.
std::filesystem::file_time_type CSamplerFile::timeOfFile()
{
    CFileRef file;
    std::error_code error;
    const bool hasFile = embeddedAt == 0 && GetFileRef(file);
    const auto time = hasFile ? std::filesystem::last_write_time(std::string(file), error) : m_written;
    return error ? m_written : time;
}

bool CSamplerFile::isOutdated() { return m_audio && timeOfFile() != m_written; }

// Takes over samples that another record has loaded, together with the description and the place
// they belong to. mAllocatedMem stays as it is, because the samples only change their owner.
void CSamplerFile::takeAudioData(CSamplerFile& other, Zones zones)
{
    DisposeAudioData();
    // Has to be read before `data` is overwritten; fitZones compares the ends of the zones with
    // it.
    const auto formerLength = data.length;
    data = other.data;
    m_file = other.m_file;
    m_written = other.m_written;
    // Leaves the other record empty, so that its destructor does not subtract the same samples
    // again.
    m_audio = std::exchange(other.m_audio, nullptr);
    fitZones(zones, formerLength);
}

// Reads the samples as floats without storing them in the record. `samples` needs room for the
// length times the number of channels in the file.
Long CSamplerFile::ReadAudioData(const CSamplerInst& instrument, float* samples)
{
    CFileIO file;
    int64_t position = 0;
    const auto status = openSamples(instrument, file, position);
    return status == kFileOk ? readFloats(file, position, samples) : status;
}

// False if another program has written the file anew with the same size, such as to put its tags elsewhere: its samples
// would be played as noise. A header that cannot be read tells nothing.
bool CSamplerFile::isLikeRecord(const CFileRef& file) const
{
    AudioFileInfo info;
    if (GetAudioFileInfo(file, &info) != kFileOk || info.isRaw)
        return true;
    return !info.isCompressed && info.dataOffset == data.dataStart && info.bitDepth == data.bits
        && info.numChannels == data.fileChannels
        && info.isFloat == AudioFileDataIsFloat(data.fileType, data.bits, data.dataFormat);
}

// Opens the file that contains the samples. Returns kFileEnd if it does not match the record.
Long CSamplerFile::openSamples(const CSamplerInst& instrument, CFileIO& file, int64_t& position)
{
    // Embedded samples are read from the instrument's file; otherwise GetFileRef replaces this
    // place.
    CFileRef place = instrument.file();
    if (embeddedAt == 0 && !GetFileRef(place))
        return kFileNotFound;
    if (const auto status = file.OpenRead(place, 0); status != kFileOk)
        return status;
    // Another program may have replaced the compressed file by an uncompressed one, whose header is then in the record.
    if (data.isDecoded && !ReadAudioInfo())
        return kFileBadFormat;
    // The position stays 0, as readFloats leaves it to the decoder to find the samples.
    if (data.isDecoded)
        return kFileOk;

    data.channels = data.fileChannels;
    // The start of the data counts from the beginning of the embedded file: 1000 and 44 give 1044.
    position = embeddedAt + data.dataStart;
    const auto size = file.GetEOF();
    // The size is compared only where it is known: not within an instrument, and not for files
    // that were cut to the longest size.
    const bool isSameFile = embeddedAt != 0 || data.fileEnd == kLongestFile || data.fileEnd == size;
    // Checked before packedSize() is used below. The limit of four bytes also lets readFloats
    // convert in place.
    const bool isDescribed = data.dataStart >= 0 && data.length >= 0 && data.fileChannels > 0 && bytesPerSample() > 0
        && bytesPerSample() <= int(sizeof(float));
    // The size must fit into 32 bits because it is passed to Read as such.
    const bool isThere = isDescribed && packedSize() <= kLongestFile && position + packedSize() <= size;
    return isSameFile && isThere && (embeddedAt != 0 || isLikeRecord(place)) ? kFileOk : kFileEnd;
}

Long CSamplerFile::readFloats(CFileIO& file, int64_t position, float* samples) const
{
    if (data.isDecoded) {
        CAudioFileIO sound(file, CFileIO::kReadOnly);  // somebody may have put another file there by now
        // The buffer was sized for the recorded number of channels, so a file with a different
        // number would not fit.
        return sound.info().numChannels == data.fileChannels ? sound.Read(samples, 0, data.length) : int32_t(kFileEnd);
    }
    // Reads the packed samples into the float buffer itself and converts them there, which needs
    // no second buffer. They fit because a packed sample is never larger than a float.
    const auto status = file.Read(samples, position, int32_t(packedSize()));
    if (status == kFileOk)
        converter()(samples, samples, int64_t(data.length) * data.fileChannels, nullptr);
    return status;
}

NToFloatConverter CSamplerFile::converter() const
{
    const bool isFloat = AudioFileDataIsFloat(data.fileType, data.bits, data.dataFormat);
    // A negative size stands for floats: -4 selects them, and positive sizes select integers.
    return GetConvertNToFloat(isFloat ? -int(sizeof(float)) : bytesPerSample(), data.needsSwap);
}

Long CSamplerFile::TouchMemory() const { return m_audio ? m_audio->TouchMemory() : 0; }

// Replaces the file by a test tone. The flag makes later calls of LoadAudioData use the wave again
// instead of looking for a file.
void CSamplerFile::SetSineWave()
{
    DisposeAudioData();
    m_isSine = true;
    m_audio = sineWave();
    data.length = m_audio->length();
    // One period has 100 frames, so this rate gives 440 Hz.
    data.sampleRate = 44000;
    data.bits = 16;
    data.channels = data.fileChannels = 1;
    data.fileEnd = data.length * bytesPerSample();
}
