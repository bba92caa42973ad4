// A sample file of an instrument: its path, sample format, pitch and loop. Holds the sample data while the instrument
// is in use.
//
// The location is stored as file name and folder path (or as the path of the file itself, if the name is too long). A
// path that is too long for the record follows it in the instrument file.
// Older instruments use ":" in paths; both forms can be read, and the location is updated once the file has been found.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <span>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"
#include "kxfiles/Source/CFileRef.h"

class CFileIO;
class CSamplerInst;
class CSamplerZone;
struct AudioFileInfo;

class CSamplerFile : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerFile;
    static constexpr int kMostChannels = kNumChannelSlots;  // files with more channels are not played

    // With `file`, reads its description; with `source`, copies its record and name. Either may be null.
    explicit CSamplerFile(const CFileRef* file = nullptr, const CSamplerFile* source = nullptr);
    // With a description that was read before.
    CSamplerFile(const CFileRef& file, const AudioFileInfo& info);
    ~CSamplerFile() override;

    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }

    // ---- Location

    // Sets another file, and marks the object as modified.
    void SetFileRef(const CFileRef& file);
    // Changes the folder, keeping the file name.
    void MoveToThisPath(const CFileRef& folder);
    // Gets the file's location, or the last known one if it is missing. Returns false if the object has no name.
    bool GetFileRef(CFileRef& file);
    bool Compare(const CFileRef& file);
    // The complete file name; name() is truncated to the size of the record.
    std::string fileName() const;
    // The folder's path as stored, with "/" or, without the flag kFilePathIsPOSIX, with ":".
    std::string storedFolder() const;
    static constexpr int32_t kLongestPath = 4095;
    // The file's whole path if the record has only its end; otherwise empty.
    const std::string& longPath() const { return m_longPath; }
    void setLongPath(std::string path) { m_longPath = std::move(path); }

    // For hosts that let the user look for missing samples: the folder that he has chosen last.
    static inline std::string mLastPathChosen;

    // ---- Description

    // Reads the file's description into the record. Returns false on failure.
    bool ReadAudioInfo();
    // Truncates sizes to 32 bits, as they are stored.
    static void LimitToMaxFileLength(AudioFileInfo& info);
    void CorrectSwapFlag();
    // The result of UpdateFileInfo().
    enum Difference : uint32_t {
        kDifferentVolume = 0x1,
        kDifferentDataStart = 0x2,
        kDifferentSwap = 0x4,
        kDifferentRate = 0x8,
        kDifferentBits = 0x10,
        kDifferentFileEnd = 0x20,
        kDifferentType = 0x40,
        kDifferentLength = 0x80,
        kDifferentChannels = 0x100,
        kDifferentSpeakers = 0x200
    };
    // Sets a zone's root key, tuning, ranges, part and loop from the file's header and (depending on the preferences)
    // its name; the root key stays if there is none. Returns false if the file cannot be read; then the zone's range
    // and loop are reset. For `lowestOctave` see rootKeyOfName().
    bool SearchInstrument(SamplerZone& zone, bool setVelocity, bool setKeyRange, int lowestOctave = -2);
    // The same with a description that was read before: to read that of a long compressed file takes a while.
    void SearchInstrument(
        AudioFileInfo info, SamplerZone& zone, bool setVelocity, bool setKeyRange, int lowestOctave) const;

    // ---- Sample data

    // The zones that play the file, see CSamplerInst::zonesOfFiles().
    using Zones = std::span<CSamplerZone* const>;

    // Loads the samples if there are zones. Returns 0 or an error code.
    Long LoadAudioData(const CSamplerInst& instrument, Zones zones);
    void DisposeAudioData();
    // Whether the file was written anew since its samples were loaded.
    bool isOutdated();
    // Whether both have loaded the file before, or both after it was written anew.
    bool hasSamplesOf(const CSamplerFile& other) const { return m_written == other.m_written; }
    // Takes the samples of the same file in another copy of the instrument.
    void takeAudioData(CSamplerFile& other, Zones zones);
    // Reads the samples as interleaved floats into a buffer for length × fileChannels values.
    Long ReadAudioData(const CSamplerInst& instrument, float* samples);
    // The loaded samples, or null.
    const std::shared_ptr<const SampleAudio>& audio() const { return m_audio; }
    Long TouchMemory() const;
    // Replaces the sample by a 440 Hz sine, which needs no file.
    void SetSineWave();
    // Total size of all loaded samples in bytes.
    static inline std::atomic<int64_t> mAllocatedMem = 0;

    // Offset of the samples in the instrument file, if they are embedded there; 0: separate file.
    int64_t embeddedAt = 0;

    SamplerFile data;

    // ---- Offered: Corvina does not call these ----

    // For hosts that look for missing samples by themselves: the last missing folder, and where its samples were found.
    static inline std::string mLastPathSearched;
    static inline std::string mLastPathFound;
    static void ClrLastSearchPath();
    // Compares with another description and optionally copies it. Returns the differences.
    uint32_t UpdateFileInfo(const CSamplerFile& other, bool apply);

    // Copies or moves the file into a folder. With `takeNew`, the object then refers to the copy. If the file is
    // missing and `askAgain` is not 0, asks the host and stores the answer in `askAgain`. Returns true if the file
    // exists there now.
    bool CopyMove(const CFileRef& folder, int& askAgain, bool copy, bool takeNew);

private:
    void takeAudioInfo(AudioFileInfo info);
    void resetRange(SamplerZone& zone) const;
    void storePlace();
    bool isNameInPath() const;
    std::vector<CFileRef> storedPlaces() const;
    std::string storedVolume() const;
    void markMoved() { header.flags |= kObjectModified | kFileMoved; }
    Long loadOnce(const CSamplerInst& instrument, Zones zones, int32_t formerLength);
    void fitZones(Zones zones, int32_t formerLength) const;
    std::filesystem::file_time_type timeOfFile();
    bool isLikeRecord(const CFileRef& file) const;
    Long openSamples(const CSamplerInst& instrument, CFileIO& file, int64_t& position);
    Long readFloats(CFileIO& file, int64_t position, float* samples) const;
    std::shared_ptr<SampleAudio> leaveOnDisk(Zones zones, const CFileRef& place, int64_t position);
    std::vector<SampleAudio::Part> beginningsOf(Zones zones, Long numFrames) const;
    Long replaceSource(const CFileRef& source, const CFileRef& target);
    NToFloatConverter converter() const;
    int bytesPerSample() const { return (data.bits + 7) / 8; }
    int64_t packedSize() const { return int64_t(data.length) * data.fileChannels * bytesPerSample(); }

    CFileRef m_file;  // actual location
    std::string m_longPath;
    std::filesystem::file_time_type m_written {};  // time of the file whose samples are loaded
    bool m_isSine = false;
    std::shared_ptr<const SampleAudio> m_audio;
};
