/*
 * Turns the times at which workers start and stop into loads for the host's meters. open() and
 * close() find the outer edges of overlapping work, and each new start makes measure() evaluate
 * the cycle before it. The result goes into separate peaks for two readers and into long-term
 * statistics. The functions at the end combine the profiles of several workers into values per
 * core or for the whole engine.
 */
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"

#include <algorithm>

#include "kxaudioengine/Engine/Streams/EngineMemory.h"
#include "platform/base/Clock.h"

std::array<KxAEProfile, kNumLevels> gProcessLoad;
KxAEProfile gDiskLoad;
std::atomic<Long> gCPU2InUse = 0;
std::atomic<Long> gCPU2InUseDisplay = 0;
std::atomic<Long> gLevelCount = 7;

namespace {

constexpr Long kWholeProcessor = 120;

bool anyOpen(const std::array<std::atomic<uint8_t>, 8>& nesting)
{
    return std::any_of(nesting.begin(), nesting.end(), [](const auto& count) { return count.load() != 0; });
}

Long perMille(uint64_t busy, uint64_t period) { return period ? Long(busy * 1000 / period) : 0; }
// Half a core, 500 per mille, is shown as 60. Loads below 9 per mille round down to 0.
Long shown(Long perMilleLoad) { return perMilleLoad * kWholeProcessor / 1000; }

}  // namespace

void KxAEProfile::open(int work)
{
    // Tested before counting up, so only work that starts on an idle worker begins a new cycle.
    const bool idle = !anyOpen(m_nesting);
    ++m_nesting[size_t(work)];
    if (idle)
        measure(nanosecondsNow());
}

void KxAEProfile::close(int work)
{
    // Must match an earlier open(): the counter is unsigned, and going below 0 would make the
    // worker look busy from then on.
    --m_nesting[size_t(work)];
    if (!anyOpen(m_nesting))
        m_lastEnd = nanosecondsNow();
}

void KxAEProfile::measure(uint64_t now)
{
    // Starts at 1 ms and 11 ms with an end at 4 ms give 3 ms of work in 10 ms, or 300 per mille.
    // The first call has no earlier start and just stores the time.
    const uint64_t end = m_lastEnd;
    const uint64_t busy = end > m_lastStart ? end - m_lastStart : 0;
    const uint64_t period = m_lastStart ? now - m_lastStart : 0;
    m_lastStart = now;
    if (period == 0)
        return;

    const Long load = perMille(busy, period);
    for (size_t reader = 0; reader < m_peaks.size(); ++reader) {
        auto& peak = m_peaks[reader][size_t(m_slot[reader].get())];
        peak = std::max(peak.get(), load);
    }
    if (sSamplePos <= 65536)
        return;
    m_periodSum.add(period);
    m_busySum.add(busy);
    m_overallPeak = std::max(m_overallPeak.get(), load);
    if (load > m_lastPeak) {
        m_lastPeak = load;
        m_lastPeakPosition = sSamplePos;
    }
}

Long KxAEProfile::GetLoad(int reader)
{
    const size_t pair = size_t(reader & 1);
    const int slot = m_slot[pair];
    const Long peak = m_peaks[pair][size_t(slot)];
    if (peak == 0)
        return 0;
    // The other slot is emptied before the switch, so the worker begins the next peak at 0.
    m_peaks[pair][size_t(1 - slot)] = 0;
    m_slot[pair] = 1 - slot;
    return shown(peak);
}

Long KxAEProfile::averageLoad() const { return perMille(m_busySum, m_periodSum); }

void KxAEProfile::clearStatistics()
{
    for (auto& pair : m_peaks)
        pair[0] = pair[1] = 0;
    m_periodSum = uint64_t(0);
    m_busySum = uint64_t(0);
    m_overallPeak = 0;
    m_lastPeak = 0;
}

Long MDGetCPULoad(int cpu, int reader)
{
    if (cpu < 0 || cpu >= kNumLevels)
        return 0;
    Long load = gProcessLoad[size_t(cpu)].GetLoad(reader);
    const Long last = std::max(gCPU2InUse.load() - 1, 0);
    // The last core in use also carries the device level. With four cores, core 3 includes it and
    // the others do not.
    if (cpu == last && last != kDeviceLevel) {
        load += gProcessLoad[kDeviceLevel].GetLoad(reader);
        if (gLevelCount == 6)
            load += gProcessLoad[6].GetLoad(reader);
    }
    return load;
}

Long MDGetDiskLoad(int, int reader) { return gDiskLoad.GetLoad(reader); }

Long MDGetCPULoadOfLastPeak(Long* samplesAgo, int reset)
{
    auto& profile = gProcessLoad[size_t(gLevelCount.load())];
    const Long peak = profile.lastPeak();
    // Read before the reset, which would otherwise make the peak 0.
    const Position ago = KxAEProfile::sSamplePos - profile.lastPeakPosition();
    *samplesAgo = peak ? Long(std::clamp<Position>(ago, 0, INT32_MAX)) : 0;
    if (reset)
        profile.clearLastPeak();
    return peak / 10;
}

Long MDMaxLoad(int disk, int average)
{
    const auto loadOf = [=](const KxAEProfile& profile) {
        return average ? profile.averageLoad() : profile.overallPeak();
    };
    Long load = 0;
    if (disk) {
        load = loadOf(gDiskLoad);
    } else {
        for (const auto& profile : gProcessLoad)
            load += loadOf(profile);
    }
    // The sum can exceed one core, so the cap grows with their number: 400 percent for four.
    return std::min(load / 10, 100 * std::max(gCPU2InUse.load(), 1));
}

int64_t MDMemoryRequirement() { return engineMemoryInUse(); }
