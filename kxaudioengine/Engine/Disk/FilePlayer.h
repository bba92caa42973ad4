// Streams the files of tracks, one block ahead of the device: the host's feeder returns the regions of each block, and
// the disk thread writes their sound into the tracks' memory. Data that arrive too late are replaced by silence; other
// tracks are not affected.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Disk/DiskThread.h"
#include "kxaudioengine/Engine/Disk/ElasticPlayer.h"
#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Streams/MDMem.h"

class MDStream;

inline namespace kxaudioengine {
struct EngineParts;

class FilePlayer : public DiskJob, public std::enable_shared_from_this<FilePlayer> {
public:
    // A track, or a frozen instrument that plays its freeze file.
    struct Track {
        std::shared_ptr<MDStream> stream;
        std::shared_ptr<ChannelMemory> memory;
        std::shared_ptr<ChannelMemory> right;  // with mono streams: memory of the next track, for the right channel
        void* feederValue = nullptr;
        TChannelMode mode = kModeMono;
        bool isArmed = false;
        bool isFrozen = false;
        std::shared_ptr<ElasticPlayer> elastic;  // null: regions play without time stretching
    };

    explicit FilePlayer(EngineParts& parts) : m_parts(parts) {}

    // ---- Host thread

    void setTracks(std::vector<Track> tracks);
    void setFeeder(CDriver::Feeder feeder);
    // Reads the first block, starting at `location` on the timeline. Further blocks are read as the device advances.
    void start(Long location);
    Long location() const { return m_location; }
    // After close() nothing is read any more, so the engine can be destroyed.
    void open();
    void close();

    // ---- Device thread

    void playedTo(Position position);
    // Call it instead while scrubbing: keeps the blocks before and after the position, as files can move in both
    // directions.
    void scrubbedTo(Position position);

    void work() override;

private:
    void readSoon();
    void fill(Long number);
    bool isLate(Position start) const;
    void playRegion(const AREGION& region, Long windowStart, const AREGION* before);
    bool readSamples(MDFile& file, const AREGION& region, Long first, Long frames);
    void deliver(const MDFile& file, Long offset, Long frames, float gain, Long fadeFrames);

    EngineParts& m_parts;
    std::atomic<Long> m_wanted = 0;    // number of the next block to read
    std::atomic<Long> m_scrubbed = 0;  // number of the first of two blocks while scrubbing

    std::mutex m_settings;
    std::vector<Track> m_tracks;
    CDriver::Feeder m_feeder = nullptr;

    std::mutex m_reading;  // guards the members below
    bool m_isOpen = true;
    std::atomic<Long> m_location = 0;
    Long m_next = 0;
    std::array<Long, 2> m_filled {};  // numbers of the blocks in the tracks' memory
    // The track that is being filled.
    const Track* m_track = nullptr;
    MDMem* m_block = nullptr;
    MDMem* m_rightBlock = nullptr;
    bool m_hasRightSound = false;
    std::vector<float> m_samples;
};

}  // namespace kxaudioengine
