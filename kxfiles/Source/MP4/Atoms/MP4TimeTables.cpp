/*
 * Keeps durations and presentation offsets as runs of equal values, and converts between sample
 * numbers and times by walking these runs. Appending merges a value into the last run if it is
 * equal, which keeps the tables short. Totals are updated with each append and computed again
 * after coding. Lookups of decode times remember the run they ended in, so reading in order
 * continues from there.
 */
#include "kxfiles/Source/MP4/Atoms/MP4TimeTables.h"

namespace {

// Both kinds of runs consist of two 32-bit fields.
constexpr size_t kRunSize = 8;

}  // namespace

// ---- Time to sample

void MP4TimeToSampleAtom::codeFields(MP4Coder& coder)
{
    const uint32_t count = coder.count(m_runs);
    coder.list(m_runs, count, kRunSize, [&](Run& run) {
        coder.field(run.count, "count");
        coder.field(run.duration, "duration");
    });
    m_totalDuration = 0;
    for (const auto& run : m_runs)
        m_totalDuration += run.count * run.duration;
}

void MP4TimeToSampleAtom::getDecodeTime(uint32_t sample, uint64_t& time, uint32_t& duration) const
{
    // The cache stands at the start of a run and only moves forward, so an earlier sample needs a
    // restart.
    if (sample < m_cache.firstSample)
        m_cache = {};
    for (; m_cache.run < m_runs.size(); ++m_cache.run) {
        const auto& run = m_runs[m_cache.run];
        // With runs of 3 samples of 100 and 2 of 50, sample 5 is not in the first run. That leaves
        // time 300 and firstSample 4, and the second run gives 300 + 1 * 50 = 350.
        if (m_cache.firstSample + run.count > sample) {
            time = m_cache.time + (sample - m_cache.firstSample) * run.duration;
            duration = run.duration;
            return;
        }
        m_cache.time += uint64_t(run.count) * run.duration;
        m_cache.firstSample += run.count;
    }
    // Without this reset the cache would stay behind the last run and miss samples that append()
    // later adds to it.
    m_cache = {};
    time = kNoTime;
    duration = 0;
}

MP4TimeToSampleAtom::Place MP4TimeToSampleAtom::findSampleAtTime(int64_t time) const
{
    Place place;
    // Before the start there is only a next sample, the first one at time 0.
    if (time < 0) {
        place.next = m_runs.empty() ? kNoTime : 0;
        return place;
    }
    const auto wanted = uint64_t(time);
    uint64_t start = 0, firstSample = 1;  // of the run
    for (const auto& run : m_runs) {
        if (run.count == 0)
            continue;
        const uint64_t end = start + uint64_t(run.count) * run.duration;
        // The time is the start of this run. A previous sample found in the run before stays in
        // place.
        if (start == wanted) {
            place.exact = start;
            place.sample = uint32_t(firstSample);
            place.duration = run.duration;
            if (start + run.duration <= end) {
                place.next = start + run.duration;
                return place;
            }
        } else {
            place.previous = start;
        }
        // For runs of 3 samples of 100 and 2 of 50, time 300 ends the first run: previous is 200
        // and sample is 4. The second run then starts at 300 and sets duration 50 and next 350.
        if (end < wanted) {
            place.previous = end;
        } else if (end == wanted) {
            // If there is a next run, it determines this more precisely.
            place.previous = wanted - run.duration;
            place.exact = wanted;
            place.sample = uint32_t(firstSample + run.count);
            place.duration = run.duration;
        } else {
            // The time lies strictly inside the run, so its duration cannot be 0 here. In the same
            // example, time 360 gives index 1, thus sample 5, previous 350 and next 400. Exact
            // stays unset.
            const uint64_t index = (wanted - start) / run.duration;
            place.sample = uint32_t(firstSample + index);
            place.duration = run.duration;
            place.previous = start + index * run.duration;
            place.next = place.previous + run.duration;
            return place;
        }
        firstSample += run.count;
        start = end;
    }
    // Past the end, sample is still 0 and previous is the end of the last run that has samples.
    return place;
}

void MP4TimeToSampleAtom::append(const Run& run)
{
    m_totalDuration += run.count * run.duration;
    // Extending the last run does not move the start of any run, so the lookup cache stays valid.
    if (!m_runs.empty() && m_runs.back().duration == run.duration)
        m_runs.back().count += run.count;
    else
        m_runs.push_back(run);
}

MP4Err MP4TimeToSampleAtom::addDurations(uint32_t count, std::span<const uint32_t> durations)
{
    if (count == 0)
        return MP4ErrNone;
    if (durations.size() != 1 && durations.size() != count)
        return MP4ErrBadArgument;
    // Separate durations go in one by one and are merged by append(): 100, 100, 50 become a run of
    // 2 and a run of 1.
    const uint32_t samplesOfEach = durations.size() == 1 ? count : 1;
    for (const uint32_t duration : durations)
        append({samplesOfEach, duration});
    return MP4ErrNone;
}

// ---- Decoding offsets

void MP4DecodingOffsetAtom::codeFields(MP4Coder& coder)
{
    const uint32_t count = coder.count(m_runs);
    coder.list(m_runs, count, kRunSize, [&](Run& run) {
        coder.field(run.count, "count");
        coder.field(run.offset, "decodingOffset");
    });
    m_samplesCovered = 0;
    for (const auto& run : m_runs)
        m_samplesCovered += run.count;
}

std::optional<uint32_t> MP4DecodingOffsetAtom::getDecodingOffset(uint32_t sample) const
{
    uint64_t lastSample = 0;
    for (const auto& run : m_runs) {
        // This is the number of the last sample in the run. With runs of 2 and 3 samples, sample 3
        // is in the second, as 2 < 3 <= 5.
        lastSample += run.count;
        if (lastSample >= sample)
            return run.offset;
    }
    return std::nullopt;
}

void MP4DecodingOffsetAtom::append(uint32_t count, uint32_t offset)
{
    if (count == 0)
        return;
    if (!m_runs.empty() && m_runs.back().offset == offset)
        m_runs.back().count += count;
    else
        m_runs.push_back({count, offset});
    m_samplesCovered += count;
}

MP4Err MP4DecodingOffsetAtom::addDecodingOffsets(
    uint32_t firstSample, uint32_t count, const std::optional<std::span<const uint32_t>>& offsets)
{
    // Offsets can only be appended. This also keeps the subtraction below from going under 0.
    if (firstSample <= m_samplesCovered)
        return MP4ErrBadArgument;
    // Earlier batches may have had no offsets, and their samples get 0. With 10 covered and
    // firstSample 14, samples 11 to 13 are filled.
    append(uint32_t(firstSample - m_samplesCovered - 1), 0);
    if (offsets && offsets->size() != 1 && offsets->size() != count)
        return MP4ErrBadArgument;
    if (!offsets || offsets->size() == 1)
        append(count, offsets ? offsets->front() : 0);
    else
        for (const uint32_t offset : *offsets)
            append(1, offset);
    return MP4ErrNone;
}

void MP4DegradationPriorityAtom::codeFields(MP4Coder& coder)
{
    // No count is stored, so on reading the remaining bytes determine it: 10 bytes hold 5
    // priorities.
    coder.table(priorities, coder.isReading() ? coder.left() / sizeof(uint16_t) : 0);
}
