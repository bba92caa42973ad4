// Reads what tracks play, a block ahead of the device: the host's feeder names the regions of each block, and the disk
// thread puts their sound into the tracks' memory. What comes too late is silent, and everything else plays on.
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

class FilePlayer : public DiskWork, public std::enable_shared_from_this<FilePlayer> {
public:
    // A track, or an instrument that plays its freeze file.
    struct Track {
        std::shared_ptr<MDStream> stream;
        std::shared_ptr<ChannelMemory> memory;
        std::shared_ptr<ChannelMemory> right;  // without stereo streams: the next track's, for the right channel
        void* feederValue = nullptr;
        TChannelMode mode = kModeMono;
        bool isArmed = false;
        bool isFrozen = false;
        std::shared_ptr<ElasticPlayer> elastic;  // null: regions play as they lie in their files
    };

    explicit FilePlayer(EngineParts& parts) : m_parts(parts) {}

    // ---- The host's thread

    void setTracks(std::vector<Track> tracks);
    void setFeeder(CDriver::Feeder feeder);
    // Reads the first block of a time line that begins at `location`. The next ones follow as the device plays.
    void start(Long location);
    Long location() const { return m_location; }
    // After close() nothing is read, and the engine may go.
    void open();
    void close();

    // ---- The device's thread

    void playedTo(Position position);
    // The same while the files move both ways: the blocks before and behind the place are kept.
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
    std::atomic<Long> m_wanted = 0;    // the number of the block to be read next,
    std::atomic<Long> m_scrubbed = 0;  // or of the first of two while scrubbing

    std::mutex m_settings;
    std::vector<Track> m_tracks;
    CDriver::Feeder m_feeder = nullptr;

    std::mutex m_reading;  // for the rest
    bool m_isOpen = true;
    std::atomic<Long> m_location = 0;
    Long m_next = 0;
    std::array<Long, 2> m_filled {};  // which blocks lie in the tracks' memory
    // What is being filled.
    const Track* m_track = nullptr;
    MDMem* m_block = nullptr;
    MDMem* m_rightBlock = nullptr;
    bool m_hasRightSound = false;
    std::vector<float> m_samples;
};

}  // namespace kxaudioengine
