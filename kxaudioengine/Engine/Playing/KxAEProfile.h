// How busy one worker is: a process level, the device's own call or the disk. The worker opens and closes a measurement
// around each piece of work; a load is the busy share of the last cycle, from start to start. Meters read from other
// threads.
#pragma once

#include <array>
#include <atomic>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Position.h"

class KxAEProfile {
public:
    // Kinds of work (0 to 7) may overlap; the time counts once.
    void open(int work);
    void close(int work);

    // The highest load since the same reader (0 or 1) asked last: 0 to 120, which is a whole processor.
    Long GetLoad(int reader);

    // Since clearStatistics(), per mille.
    Long overallPeak() const { return m_overallPeak; }
    Long averageLoad() const;
    void clearStatistics();

    // The last peak, per mille, and sSamplePos at that time.
    Long lastPeak() const { return m_lastPeak; }
    Position lastPeakPosition() const { return m_lastPeakPosition; }
    void clearLastPeak() { m_lastPeak = 0; }

    // Where the engine is. Statistics begin at 65536, when everything has settled.
    static inline Relaxed<Position> sSamplePos = 0;

private:
    void measure(uint64_t now);

    std::array<std::atomic<uint8_t>, 8> m_nesting {};
    uint64_t m_lastStart = 0;  // nanoseconds; the worker's own
    Relaxed<uint64_t> m_lastEnd;

    std::array<std::array<Relaxed<Long>, 2>, 2> m_peaks {};  // for each reader the slot being filled, and the other
    std::array<Relaxed<int>, 2> m_slot {};

    Relaxed<uint64_t> m_periodSum;
    Relaxed<uint64_t> m_busySum;
    Relaxed<Long> m_overallPeak = 0;
    Relaxed<Long> m_lastPeak = 0;
    Relaxed<Position> m_lastPeakPosition = 0;
};

// Levels 0 to 6, the device's call, and the disk.
extern std::array<KxAEProfile, kNumLevels> gProcessLoad;
extern KxAEProfile gDiskLoad;

// ---- For the host's meters -----------------------------------------------------------------------------------------

// The load of a processor, 0 to 120; each reader (0 or 1) gets the peak since it asked last.
Long MDGetCPULoad(int cpu, int reader);
Long MDGetDiskLoad(int, int reader);
// The device level's last peak in per cent, and how many frames ago it was.
Long MDGetCPULoadOfLastPeak(Long* samplesAgo, int reset);
// Per cent, of the disk or of all processors, on average or at most.
Long MDMaxLoad(int disk, int average);
// Bytes of the engine's buffers.
int64_t MDMemoryRequirement();

// The processors that the engine uses (0 stands for one) and the number to show.
extern std::atomic<Long> gCPU2InUse;
extern std::atomic<Long> gCPU2InUseDisplay;
// 7, or 6 with a safety buffer: which profile is the device level's.
extern std::atomic<Long> gLevelCount;
