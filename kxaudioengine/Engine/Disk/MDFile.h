// An audio file that the host has registered with the engine: tracks play it, recordings and bounces write it. The host
// knows it by its address only. Where nothing else is said, any thread that may wait for a disk.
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

    // Reads the file's description and opens it. 0, or a FileStatus. Host's thread.
    Long open(const UserFileInfo* userInfo, bool withoutMarkers);
    void close();
    bool isOpen() const;

    const CFileRef& place() const { return m_place; }
    std::string name() const override { return m_place.GetFileName(); }
    Long numChannels() const override { return m_numChannels; }
    Long numFrames() const override { return m_numFrames; }
    const AudioFileInfo& info() const { return m_info; }

    Long read(float* samples, Long start, Long frames) override;
    // The bytes as they lie in the file; of a compressed one as many bytes of samples.
    Long readBytes(void* buffer, int64_t position, Long count);

    // ---- Recording

    // Opens the file for writing: 0, or a FileStatus. Compressed ones refuse. Host's thread; so is the next one.
    Long beginRecording();
    // Has the header tell what is there, and opens the file for playing again.
    Long endRecording();
    // False also when the recording has ended by itself: on a full disk, or when the file can grow no longer.
    bool isRecording() const { return m_isRecording; }
    void stopRecording() { m_isRecording = false; }

    // Interleaved floats, with the file's channels. The file grows as it has to.
    Long write(const float* samples, Long start, Long frames);
    // Makes the file so long, in its header too.
    Long SetEOF(Long frames);
    // How long it may become.
    Long mostFrames() const;

    // ---- What the host attaches. Host's thread

    MDFile* linked = nullptr;      // the right half of a pair of mono files,
    MDFile* linkedFrom = nullptr;  // and the other way round
    // Drawn while the file records. Null ends it.
    void attachOverview(std::vector<char>* overview);
    std::vector<char>* overview() const;
    CChunkData* pitchChunk = nullptr;

    // ---- What elastic playback knows about the file

    struct Elastic {
        std::vector<float> samples;  // the whole file, or nothing
        std::vector<Long> markers;   // transients, ascending
        float numEighths = 0;
        Long rootKey = 0;  // 0: none
    };
    // Never null. A file that is opened again or recorded gets another one, while players keep theirs.
    std::shared_ptr<const Elastic> elastic() const
    {
        const std::lock_guard lock(m_elasticMutex);
        return m_elastic;
    }

private:
    Long openForPlaying();
    Long writeHeader();
    Elastic loadElastic(const UserFileInfo* userInfo) const;
    void setElastic(Elastic elastic);

    const CFileRef m_place;
    AudioFileInfo m_info;
    std::atomic<Long> m_numChannels = 0;
    std::atomic<Long> m_numFrames = 0;
    std::atomic<bool> m_isRecording = false;
    mutable std::mutex m_elasticMutex;  // never held while a disk works
    std::shared_ptr<const Elastic> m_elastic = std::make_shared<Elastic>();

    // For the rest. The host's thread takes it with patience: a disk may hang.
    mutable std::mutex m_mutex;
    CAudioFileIO m_audio;  // while it plays,
    CFileIO m_target;      // or while it records
    std::vector<char> m_packed;
    Long m_framesInHeader = 0;
    std::unique_ptr<MDOverview> m_overview;
};

inline namespace kxaudioengine {

// The files of one engine, the newest first. What still plays a file keeps it alive.
class MDFiles {
public:
    void add(std::shared_ptr<MDFile> file);
    // Null when it is none of them.
    std::shared_ptr<MDFile> find(const MDFile* file) const;
    std::shared_ptr<MDFile> remove(const MDFile* file);
    std::vector<std::shared_ptr<MDFile>> all() const;
    void clear();

private:
    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<MDFile>> m_files;
};

}  // namespace kxaudioengine
