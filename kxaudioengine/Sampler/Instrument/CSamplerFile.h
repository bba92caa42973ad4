// A sample file of an instrument: where it is, what form its samples have and what it says of its pitch and loop. While
// the instrument is in use it holds the samples.
//
// The file's place is stored as its name and the path of its folder (of the file itself, when the name is too long to
// store). Older instruments have paths with ":"; both are read, and the place is stored anew once the file has been
// found.
#pragma once

#include <atomic>
#include <memory>

#include "frameworks/KxCore/core/SampleConverters.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"
#include "kxfiles/Source/CFileRef.h"

class CFileIO;
class CSamplerInst;
struct AudioFileInfo;

inline namespace kxaudioengine {
class SampleAudio;
}  // namespace kxaudioengine

class CSamplerFile : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerFile;
    static constexpr int kMostChannels = kNumChannelSlots;  // files with more are not played

    // With a file, describes it; with a source, begins with its record and name. Either may be null.
    explicit CSamplerFile(const CFileRef* file = nullptr, const CSamplerFile* source = nullptr);
    ~CSamplerFile() override;

    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }

    // ---- the place

    // Names another file, and marks the object as changed.
    void SetFileRef(const CFileRef& file);
    // The same for the file of its own name in that folder.
    void MoveToThisPath(const CFileRef& folder);
    // Where the file is, or was when it is not found. False for an object without a name.
    bool GetFileRef(CFileRef& file);
    bool Compare(const CFileRef& file);
    // The file's name, of which name() has only as much as the record holds.
    std::string fileName() const;
    // The path of its folder as the record has it, with "/" or, without the flag kFilePathIsPOSIX, with ":".
    std::string storedFolder() const;

    // For the host's search for missing samples: the folder that the user chose last, and the last one that was
    // missing, with the one that its samples were found in.
    static inline std::string mLastPathChosen;
    static inline std::string mLastPathSearched;
    static inline std::string mLastPathFound;
    static void ClrLastSearchPath();

    // ---- the description

    // Describes the file in the record; false when that is not possible.
    bool ReadAudioInfo();
    // Sizes are stored in 32 bits: cuts what lies beyond.
    static void LimitToMaxFileLength(AudioFileInfo& info);
    void CorrectSwapFlag();
    // Compares with another description, and on request takes that over. Answers the differences.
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
    uint32_t UpdateFileInfo(const CSamplerFile& other, bool apply);
    // Sets a zone to what the file's header, and as the preferences say its name, tell: root key, tuning, ranges, part
    // and loop. False when the file cannot be described; the zone's range and loop are reset then, too.
    bool SearchInstrument(SamplerZone& zone, bool setVelocity, bool setKeyRange);

    // ---- the samples

    // Loads the samples, if a zone of the instrument plays them. 0, or an error.
    Long LoadAudioData(const CSamplerInst& instrument);
    void DisposeAudioData();
    // Reads the samples as floats, the channels of a frame side by side, into room for length × fileChannels of them.
    Long ReadAudioData(const CSamplerInst& instrument, float* samples);
    // The loaded samples, or null.
    const std::shared_ptr<const SampleAudio>& audio() const { return m_audio; }
    Long TouchMemory() const;
    // Becomes a tone of 440 Hz, which needs no file.
    void SetSineWave();
    // The bytes that all loaded samples take.
    static inline std::atomic<int64_t> mAllocatedMem = 0;

    // The samples lie inside the instrument file, from this place on; 0: they have a file of their own.
    int64_t embeddedAt = 0;

    // ---- for the host

    // Copies or moves the file into a folder. With `takeNew` a copied object then names the copy. A file that is
    // missing asks the host, while `askAgain` is not 0, and `askAgain` becomes the answer. True when the file is there
    // now.
    bool CopyMove(const CFileRef& folder, int& askAgain, bool copy, bool takeNew);

    SamplerFile data;

private:
    void storePlace();
    bool isNameInPath() const;
    std::vector<CFileRef> storedPlaces() const;
    std::string storedVolume() const;
    void noteChange() { header.flags |= kObjectModified | kFileMoved; }
    Long loadOnce(const CSamplerInst& instrument);
    Long openSamples(const CSamplerInst& instrument, CFileIO& file, int64_t& position);
    Long readFloats(CFileIO& file, int64_t position, float* samples) const;
    std::shared_ptr<SampleAudio> leaveOnDisk(const CSamplerInst& instrument, const CFileRef& place, int64_t position);
    Long replaceSource(const CFileRef& source, const CFileRef& target);
    NToFloatConverter converter() const;
    int bytesPerSample() const { return (data.bits + 7) / 8; }
    int64_t packedSize() const { return int64_t(data.length) * data.fileChannels * bytesPerSample(); }

    CFileRef m_file;  // where it was found
    bool m_isSine = false;
    std::shared_ptr<const SampleAudio> m_audio;
};
