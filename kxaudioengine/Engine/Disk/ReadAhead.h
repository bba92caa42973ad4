// Streams a file for a real-time player, such as a sampler voice or a loop plug-in. The player requests blocks and
// never waits; the disk thread fills them.
//
// For slow disks the settings "MD_NumFileBlocksPerTrack" (above 7), "MD_AdditionalFileBlocks" and
// "MD_DoubleFileBlockSize" increase the number and size of blocks. They are read when a ReadAhead is created.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Disk/DiskThread.h"
#include "kxaudioengine/Engine/Streams/EngineMemory.h"

inline namespace kxaudioengine {

// A source of audio frames in a file.
class FrameSource {
public:
    virtual ~FrameSource() = default;
    // Reads interleaved floats. Frames outside the file are silent. On an error, returns its code and fills the rest
    // with silence. Blocks on the disk.
    virtual Long read(float* samples, Long start, Long frames) = 0;
    virtual Long numFrames() const = 0;
    virtual Long numChannels() const = 0;
    virtual std::string name() const = 0;
};

class ReadAhead final : public DiskJob, public std::enable_shared_from_this<ReadAhead> {
public:
    ReadAhead();
    Long blockFrames() const { return m_blockFrames; }
    // How many blocks can be requested at a time. A few more are kept for frames that were already played.
    int blocksAhead() const { return int(m_blocks.size()) - kBlocksBehind; }

    // ---- One real-time thread at a time

    // Starts using the reader for a source. Returns false while it is in use, or while the disk thread is still
    // finishing earlier requests.
    bool begin(const std::shared_ptr<FrameSource>& source);
    // Returns the frames from `position` on that are contiguous in memory, and sets `count` to their number. Returns
    // null if they are not loaded or could not be read.
    const float* find(int64_t position, Long& count);
    // Requests the block that contains `position`, unless it is loaded.
    void want(int64_t position);
    void end();
    bool hasFailed() const { return m_hasFailed; }

    // ---- The disk threads

    void work() override;

    // Waits until all pending reads are finished, at most two seconds. For faster-than-real-time rendering.
    static void waitUntilIdle();
    // Counts frames that were not loaded in time. Thread-safe.
    static void countMissed(Long frames) { s_numMissed.fetch_add(frames, std::memory_order_relaxed); }
    static int64_t numMissed() { return s_numMissed; }
    // Returns true once if so many frames were missed recently that the disk is too slow, not just late at the start of
    // a file. Call it about 25 times a second.
    static bool hasFallenBehind();
    // Returns the name of a file that could not be read, once for each file; otherwise an empty string.
    static std::string takeProblem();
    static void tellProblem(const std::string& name);
    static void forgetProblems();

private:
    static constexpr int64_t kNothing = -1;
    static constexpr int kBlocksBehind = 3;

    struct Block {
        SoundBuffer samples;
        // Only used on the real-time thread:
        int64_t number = kNothing;
        uint64_t lastUse = 0;
        // Shared by the real-time thread and the disk thread:
        std::atomic<int64_t> toRead = kNothing;
        std::atomic<bool> isRead = false;
        bool hasFailed = false;  // valid if isRead is set
    };
    void fill(Block& block, int64_t number);

    const Long m_blockFrames;
    std::vector<Block> m_blocks;
    uint64_t m_time = 0;
    std::shared_ptr<FrameSource> m_source;
    std::atomic<bool> m_isFree = true;
    std::atomic<bool> m_hasEnded = false;
    std::atomic<bool> m_hasFailed = false;
    static inline std::atomic<int64_t> s_numMissed = 0;
};

// A pool of readers for all voices that stream from disk.
class ReadAheadPool {
public:
    static constexpr size_t kMost = 512;

    // Host thread, before the first voice is started.
    static void fill();
    // Returns null if all readers are in use. Real-time safe.
    static ReadAhead* take(const std::shared_ptr<FrameSource>& source);
};

// Owns a voice's reader and returns it to the pool.
class ReadAheadHold {
public:
    ReadAheadHold() = default;
    explicit ReadAheadHold(ReadAhead* reader) : m_reader(reader) {}
    ~ReadAheadHold() { reset(); }
    ReadAheadHold(ReadAheadHold&& other) noexcept : m_reader(std::exchange(other.m_reader, nullptr)) {}
    ReadAheadHold& operator=(ReadAheadHold&& other) noexcept
    {
        if (this != &other) {
            reset();
            m_reader = std::exchange(other.m_reader, nullptr);
        }
        return *this;
    }

    void reset()
    {
        if (ReadAhead* reader = std::exchange(m_reader, nullptr))
            reader->end();
    }
    ReadAhead* get() const { return m_reader; }

private:
    ReadAhead* m_reader = nullptr;
};

}  // namespace kxaudioengine
