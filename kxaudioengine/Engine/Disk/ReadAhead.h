// Reads a file block by block ahead of somebody who plays it: a sampler's voice, or a plug-in with a loop. The player
// never waits; the disk thread fills the blocks that it asks for.
//
// For slow disks the settings "MD_NumFileBlocksPerTrack" (above 7), "MD_AdditionalFileBlocks" and "MD_DoubleFileBlockSize"
// have it keep more and larger blocks. They are read when a reader is made.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Disk/DiskThread.h"
#include "kxaudioengine/Engine/Streams/EngineMemory.h"

inline namespace kxaudioengine {

// Sound in a file.
class FrameSource {
public:
    virtual ~FrameSource() = default;
    // Interleaved floats. Frames that the file does not have are silent; so are all after an error, which is returned.
    // Any thread that may wait for a disk.
    virtual Long read(float* samples, Long start, Long frames) = 0;
    virtual Long numFrames() const = 0;
    virtual Long numChannels() const = 0;
    virtual std::string name() const = 0;
};

class ReadAhead final : public DiskWork, public std::enable_shared_from_this<ReadAhead> {
public:
    ReadAhead();
    Long blockFrames() const { return m_blockFrames; }
    // As many may be wanted at once; a few more stay for what has been played.
    int blocksAhead() const { return int(m_blocks.size()) - kBlocksBehind; }

    // ---- One real-time thread at a time

    // False while somebody else uses it, or the disk thread has not yet let go of what was read before.
    bool begin(const std::shared_ptr<FrameSource>& source);
    // The frames from `position` on as far as they lie side by side, whose number `count` becomes; or null, also for what
    // could not be read.
    const float* find(int64_t position, Long& count);
    // Has the block around `position` read, unless it is there.
    void want(int64_t position);
    void end();
    bool hasFailed() const { return m_hasFailed; }

    // ---- The disk threads

    void work() override;

    // Waits until nothing is being read anywhere, at most two seconds: for who plays faster than time.
    static void waitUntilIdle();
    // Frames that a player has needed before they were there. Thread-safe.
    static void countMissed(Long frames) { s_numMissed.fetch_add(frames, std::memory_order_relaxed); }
    static int64_t numMissed() { return s_numMissed; }
    // True once when so much was missed lately that it is no more a late beginning here and there. To be asked about 25
    // times a second.
    static bool hasFallenBehind();
    // A file that could not be read, once for each; or nothing.
    static std::string takeProblem();
    static void tellProblem(const std::string& name);
    static void forgetProblems();

private:
    static constexpr int64_t kNothing = -1;
    static constexpr int kBlocksBehind = 3;

    struct Block {
        SoundBuffer samples;
        // The real-time thread's:
        int64_t number = kNothing;
        uint64_t lastUse = 0;
        // Between the two:
        std::atomic<int64_t> toRead = kNothing;
        std::atomic<bool> isRead = false;
        bool hasFailed = false;  // with isRead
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

// Readers for all voices that read from the disk.
class ReadAheadPool {
public:
    static constexpr size_t kMost = 512;

    // Host's thread, before the first voice.
    static void fill();
    // Null when all are at work. Real-time threads.
    static ReadAhead* take(const std::shared_ptr<FrameSource>& source);
};

// A voice's reader, which it gives back.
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
