// An audio file that the host has registered with the engine: played by tracks, written by recordings and bounces. The
// host uses its address as a handle. Thread-safe, unless noted, but functions may block on the disk.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "kxaudioengine/Engine/Disk/ReadAhead.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/MDOverview.h"

class MDFile : public FrameSource {
public:
    explicit MDFile(const CFileRef& place) : m_place(place) {}
    ~MDFile() override;

    // Reads the file's header and opens it. Returns 0 or a FileStatus. Host thread.
    Long open(const UserFileInfo* userInfo, bool withoutMarkers);
    void close();
    bool isOpen() const;

    const CFileRef& place() const { return m_place; }
    std::string name() const override { return m_place.GetFileName(); }
    Long numChannels() const override { return m_numChannels; }
    Long numFrames() const override { return m_numFrames; }
    const AudioFileInfo& info() const { return m_info; }

    Long read(float* samples, Long start, Long frames) override;
    // Reads raw bytes of the file's sound data; for compressed files, decoded samples.
    Long readBytes(void* buffer, int64_t position, Long count);

    // ---- Recording

    // Opens the file for writing. Returns 0 or a FileStatus; fails for compressed files. This and the next one: host
    // thread.
    Long beginRecording();
    // Completes the header and reopens the file for playback, unless it has been moved. Returns kFileNotFound if it has
    // been deleted meanwhile.
    Long endRecording();
    // Also false if the recording has stopped by itself, because the disk is full or the file has reached its maximum
    // size.
    bool isRecording() const { return m_isRecording; }
    void stopRecording() { m_isRecording = false; }

    // Writes interleaved floats with the file's channel count. The file grows as needed, until the disk has only the
    // room left that concerts need to be saved: then returns kFileDiskFull. Notices within seconds that the file has
    // been deleted, and then returns kFileNotFound.
    Long write(const float* samples, Long start, Long frames);
    // Sets the file's length, including its header.
    Long SetEOF(Long frames);
    // The maximum length of the file in frames.
    Long mostFrames() const;

    // ---- Attachments by the host. Host thread

    MDFile* linked = nullptr;      // right channel of a pair of mono files
    MDFile* linkedFrom = nullptr;  // left channel of the pair
    // Updates the waveform overview while recording. Null stops that.
    void attachOverview(std::vector<char>* overview);
    std::vector<char>* overview() const;
    CChunkData* pitchChunk = nullptr;

    // ---- Analysis data for time stretching

    struct Elastic {
        std::vector<float> samples;  // the whole file, or empty
        std::vector<Long> markers;   // transients, sorted
        float numEighths = 0;
        Long rootKey = 0;  // 0: unknown
    };
    // Never null. Reopening or recording the file replaces the object; players keep the old one.
    std::shared_ptr<const Elastic> elastic() const
    {
        const std::lock_guard lock(m_elasticMutex);
        return m_elastic;
    }

private:
    Long openForPlaying();
    bool isDeleted() const { return m_isLinked && m_target.numLinks() == 0; }
    Long writeHeader();
    Long flush();
    Elastic loadElastic(const UserFileInfo* userInfo) const;
    void setElastic(Elastic elastic);

    const CFileRef m_place;
    AudioFileInfo m_info;
    std::atomic<Long> m_numChannels = 0;
    std::atomic<Long> m_numFrames = 0;
    std::atomic<bool> m_isRecording = false;
    mutable std::mutex m_elasticMutex;  // never held during disk access
    std::shared_ptr<const Elastic> m_elastic = std::make_shared<Elastic>();

    // Guards the other members. The host thread locks it with a timeout, as a disk may hang.
    mutable std::mutex m_mutex;
    CAudioFileIO m_audio;  // open for playback
    CFileIO m_target;      // open for recording
    std::vector<char> m_packed;
    Long m_framesInHeader = 0;
    uint64_t m_nextFlush = 0;  // in microseconds
    bool m_isLinked = false;  // the file system counted the links of m_target when it was opened
    std::unique_ptr<MDOverview> m_overview;
};

inline namespace kxaudioengine {

// The files of one engine, newest first. Players keep their files alive.
class MDFiles {
public:
    void add(std::shared_ptr<MDFile> file);
    // Returns null if it is not in the list.
    std::shared_ptr<MDFile> find(const MDFile* file) const;
    std::shared_ptr<MDFile> remove(const MDFile* file);
    std::vector<std::shared_ptr<MDFile>> all() const;
    void clear();

private:
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<MDFile>> m_files;
};

}  // namespace kxaudioengine
