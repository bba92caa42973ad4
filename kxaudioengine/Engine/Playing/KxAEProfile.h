// Measures the load of one worker: a process level, the device callback or the disk. The worker opens and closes a
// measurement around each piece of work. The load is the busy share of the last cycle, from start to start. It can be
// read on any thread.
#pragma once

#include <array>
#include <atomic>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Position.h"

class KxAEProfile {
public:
    // Different kinds of work (0 to 7) may overlap; overlapping time is counted once.
    void open(int work);
    void close(int work);

    // The highest load since the last call by the same reader (0 or 1), from 0 to 120. 120 is one full CPU core.
    Long GetLoad(int reader);

    // Maximum since clearStatistics(), per mille.
    Long overallPeak() const { return m_overallPeak; }
    Long averageLoad() const;
    void clearStatistics();

    // The last peak, per mille, and the value of sSamplePos at that time.
    Long lastPeak() const { return m_lastPeak; }
    Position lastPeakPosition() const { return m_lastPeakPosition; }
    void clearLastPeak() { m_lastPeak = 0; }

    // The engine's position. Statistics start at 65536, after the start-up phase.
    static inline Relaxed<Position> sSamplePos = 0;

private:
    void measure(uint64_t now);

    std::array<std::atomic<uint8_t>, 8> m_nesting {};
    uint64_t m_lastStart = 0;  // in nanoseconds; only used by the worker
    Relaxed<uint64_t> m_lastEnd;

    std::array<std::array<Relaxed<Long>, 2>, 2> m_peaks {};  // for each reader two slots, one of which is being filled
    std::array<Relaxed<int>, 2> m_slot {};

    Relaxed<uint64_t> m_periodSum;
    Relaxed<uint64_t> m_busySum;
    Relaxed<Long> m_overallPeak = 0;
    Relaxed<Long> m_lastPeak = 0;
    Relaxed<Position> m_lastPeakPosition = 0;
};

// Profiles of levels 0 to 6, the device callback, and the disk.
extern std::array<KxAEProfile, kNumLevels> gProcessLoad;
extern KxAEProfile gDiskLoad;

// ---- For the host's meters -----------------------------------------------------------------------------------------

// The load of a CPU core, 0 to 120: the peak since the last call by the same reader (0 or 1).
Long MDGetCPULoad(int cpu, int reader);

// The number of CPU cores that the engine uses (0 means one), and the number to display.
extern std::atomic<Long> gCPU2InUse;
extern std::atomic<Long> gCPU2InUseDisplay;
// Index of the device level's profile: 7, or 6 with a safety buffer.
extern std::atomic<Long> gLevelCount;

// ---- Offered: Corvina does not call these ----

Long MDGetDiskLoad(int, int reader);
// The device level's last peak in percent, and how many frames ago it occurred.
Long MDGetCPULoadOfLastPeak(Long* samplesAgo, int reset);
// In percent: the average or maximum load of the disk or of all CPU cores.
Long MDMaxLoad(int disk, int average);
// Memory of the engine's buffers in bytes.
int64_t MDMemoryRequirement();
