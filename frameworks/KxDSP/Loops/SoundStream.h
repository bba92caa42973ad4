// A sound file that a real-time thread can read from any of its markers at once. The beginning of the file and of each
// marker stays in memory; the rest is read ahead by a thread of the owner's, which calls work() again and again.
//
// Memory is in blocks. The real-time thread holds up to two of them, one for each voice.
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

    // Reads the file's beginning, so that it can be played at once; ask isReadable(). The file has frames.
    SoundStream(std::string path, std::unique_ptr<KxDSPSoundFile> file, std::unique_ptr<KxDSPSoundFile> sameFile,
        double sampleRate);

    bool isReadable() const { return has(0); }
    const std::string& path() const { return m_path; }
    int64_t length() const { return m_length; }
    const std::vector<LoopView::Marker>& markers() const { return m_markers; }
    const std::shared_ptr<SoundOverview>& overview() const { return m_overview; }

    // Whether all that may be played next is in memory. Thread-safe.
    bool isReadAhead() const;

    // ---- The reading thread

    enum class Work { Done, MoreToDo, OverviewComplete, FileFails };
    // Reads one block of what is missing, the most urgent first.
    Work work();

    // ---- The real-time thread

    // Where it will go on reading, so that the blocks behind are fetched. Returns whether that is news.
    bool follow(int64_t frame, bool cycles);

    // A sound that fades out from there on keeps its memory, though follow() goes elsewhere. Say it first.
    void keepEnding(int64_t frame) { m_ending = frame / kBlockFrames; }

    struct Frames {
        const float* left = nullptr;  // null: not in memory yet
        const float* right = nullptr;
        int32_t count = 0;            // up to the block's end, or the file's
    };
    // The memory stays until the same voice, 0 or 1, asks again or lets go.
    Frames frames(int64_t frame, int voice);
    void letGo(int voice) { m_held[size_t(voice)] = kNone; }
    // Whether frames() would find it.
    bool has(int64_t frame) const { return find(frame / kBlockFrames) != kNone; }

private:
    static constexpr int32_t kNone = -1;
    static constexpr int32_t kNumAhead = 32;
    static constexpr int32_t kNumMoving = kNumAhead + 16;
    static constexpr size_t kMostMarkersKept = 64;
    static constexpr double kKeptSeconds = 0.5;

    struct Block {
        std::atomic<int64_t> number = kNone;
        std::unique_ptr<float[]> samples;  // the left channel, then the right one
    };

    void keepBlocks(double sampleRate);
    int32_t find(int64_t number) const;
    int32_t freeBlock(int64_t first, bool cycles);
    bool isAhead(int64_t number, int64_t first, bool cycles) const;
    Work fetch(int32_t block, int64_t number);
    Work extendOverview();

    const std::string m_path;
    const std::unique_ptr<KxDSPSoundFile> m_file;
    std::unique_ptr<KxDSPSoundFile> m_fileForOverview;  // reads on from its own place
    const int64_t m_length;
    const int64_t m_numBlocks;
    std::vector<LoopView::Marker> m_markers;
    std::shared_ptr<SoundOverview> m_overview;
    int64_t m_overviewEnd = 0;

    std::vector<Block> m_kept;  // by number; a number is set when its samples are there
    std::vector<int64_t> m_keptNumbers;
    size_t m_nextKept = 0;
    std::array<Block, kNumMoving> m_moving;
    int32_t m_lastTaken = 0;
    bool m_hasFailed = false;

    std::atomic<int64_t> m_firstWanted = 0;  // a block's number
    std::atomic<bool> m_cycles = false;
    std::atomic<bool> m_isFollowed = false;
    std::atomic<int64_t> m_ending = kNone;  // a block's number; the one behind it may be reached too
    std::array<std::atomic<int32_t>, 2> m_held {kNone, kNone};  // indexes of moving blocks
};
