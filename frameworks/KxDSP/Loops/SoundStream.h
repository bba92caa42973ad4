// A streamed sound file that a real-time thread can start at any of its markers without delay. The data at the file's
// start and at each marker stay in memory; the rest is read ahead by a thread of the owner, which calls work()
// repeatedly.
//
// Data are stored in blocks. The real-time thread uses up to two blocks at a time, one for each voice.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/Loops/LoopView.h"

class SoundStream {
public:
    static constexpr int32_t kBlockFrames = 4096;

    // What the disk tells of a file, also if its folder was moved; all 0 if it is missing.
    struct Version {
        uint64_t number = 0;  // changes when another file takes its place
        uint64_t disk = 0;    // changes when it is unplugged and comes back: what was open there stays dead
        int64_t size = 0;
        int64_t written = 0;  // in nanoseconds
        static Version of(const std::string& path);
        friend bool operator==(const Version&, const Version&) = default;
    };
    struct Source {
        std::string path;
        Version version {};   // from before the file was opened, so that later changes are noticed
        bool isCopy = false;  // another file plays in its place
    };

    // Loads the file's beginning, so that it can be played at once; then check isReadable(). The file must not be
    // empty.
    SoundStream(Source source, std::unique_ptr<KxDSPSoundFile> file, double sampleRate, bool makesOverview = true);

    bool isReadable() const { return has(0); }
    const std::string& path() const { return m_source.path; }
    double sampleRate() const { return m_sampleRate; }
    int64_t length() const { return m_length; }
    const std::vector<LoopView::Marker>& markers() const { return m_markers; }
    const std::shared_ptr<SoundOverview>& overview() const { return m_overview; }

    // Whether all data that may be played next are in memory. Thread-safe.
    bool isReadAhead() const;
    // Whether another program is writing the file, such as a new mix. The sound then does not end with it, but waits in
    // silence for more. Thread-safe.
    bool isGrowing() const { return m_isGrowing; }
    void setGrowing(bool isGrowing) { m_isGrowing = isGrowing && !m_source.isCopy; }

    // Loads what is played next from `frame`. Call it before others use the stream.
    void readFrom(int64_t frame);

    // ---- Reading thread

    enum class Work { Done, MoreToDo, OverviewComplete, FileFails };
    // Loads one missing block, the most urgent one first.
    Work work();
    // Whether there is another file now, or this one was written to since it was opened. Call it when the sound starts,
    // and when the file fails.
    bool isOutdated() const;
    // Call it regularly while it plays: it looks at the file once a second. Another file that has taken its place is
    // left for the next start.
    enum class Change {
        None,
        Written,
        IsMissed  // another program is writing the file, and nothing has been heard for two seconds
    };
    Change look();

    // ---- The real-time thread

    // Sets the playback position, so that the following blocks are loaded. Returns whether there is new work for the
    // reading thread.
    bool follow(int64_t frame, bool cycles);

    // Keeps the data for a sound that is fading out from `frame`, while follow() moves elsewhere. Call it before
    // follow().
    void keepEnding(int64_t frame) { m_ending = frame / kBlockFrames; }

    struct Frames {
        const float* left = nullptr;  // null: not loaded yet
        const float* right = nullptr;
        int32_t count = 0;            // up to the end of the block or file
    };
    // Returns frames for a voice (0 or 1). The data are valid until the same voice calls this again or releases them.
    Frames frames(int64_t frame, int voice);
    void letGo(int voice) { m_held[size_t(voice)] = kNone; }
    // Whether the frame is loaded.
    bool has(int64_t frame) const { return find(frame / kBlockFrames) != kNone; }

private:
    static constexpr int32_t kNone = -1;
    static constexpr int32_t kNumAhead = 32;
    static constexpr int32_t kNumMoving = kNumAhead + 16;
    static constexpr size_t kMostMarkersKept = 64;
    static constexpr double kKeptSeconds = 0.5;

    struct Block {
        std::atomic<int64_t> number = kNone;
        std::unique_ptr<float[]> samples;  // left channel, followed by the right one
    };

    void keepBlocks(double sampleRate);
    int32_t find(int64_t number) const;
    int32_t freeBlock(int64_t first, bool cycles);
    bool isAhead(int64_t number, int64_t first, bool cycles) const;
    Work fetch(int32_t block, int64_t number);
    Work extendOverview();

    const Source m_source;
    std::atomic<bool> m_isGrowing = false;
    Version m_seen;  // at the last look
    int32_t m_numCalmLooks = 0;
    int32_t m_numSilentLooks = 0;
    uint32_t m_lookedAt = 0;
    std::atomic<uint32_t> m_numFollowed = 0;  // blocks
    const double m_sampleRate;
    const std::unique_ptr<KxDSPSoundFile> m_file;
    std::unique_ptr<KxDSPSoundFile> m_fileForOverview;  // the same file with its own position, while it is read
    const int64_t m_length;
    const int64_t m_numBlocks;
    std::vector<LoopView::Marker> m_markers;
    std::shared_ptr<SoundOverview> m_overview;
    int64_t m_overviewEnd = 0;
    bool m_isOverviewComplete;

    std::vector<Block> m_kept;  // permanently loaded blocks; m_keptNumbers is set once the samples are loaded
    std::vector<int64_t> m_keptNumbers;
    size_t m_nextKept = 0;
    std::array<Block, kNumMoving> m_moving;
    int32_t m_lastTaken = 0;
    bool m_hasFailed = false;

    std::atomic<int64_t> m_firstWanted = 0;  // block number
    std::atomic<bool> m_cycles = false;
    std::atomic<bool> m_isFollowed = false;
    // number of the block in which a sound fades out; the next block may be needed, too
    std::atomic<int64_t> m_ending = kNone;
    std::array<std::atomic<int32_t>, 2> m_held {kNone, kNone};  // indices of the blocks that the voices are using
};
