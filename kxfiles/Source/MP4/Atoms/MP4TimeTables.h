// Decoding and presentation times of samples. Samples count from 1.
#pragma once

#include <optional>

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

class MP4TimeToSampleAtom final : public MP4FullAtom {
public:
    // A run of samples with the same duration.
    struct Run {
        uint32_t count = 0;
        uint32_t duration = 0;
        friend bool operator==(const Run&, const Run&) = default;
    };

    static constexpr uint64_t kNoTime = UINT64_MAX;

    // The result of findSampleAtTime(): the starts of the samples around a time, or kNoTime.
    struct Place {
        uint64_t previous = kNoTime;
        uint64_t exact = kNoTime;  // only of the first sample of a run
        uint64_t next = kNoTime;
        uint32_t sample = 0;  // the sample at that time; 0: past the end
        uint32_t duration = 0;

        uint64_t decodeTime() const { return exact != kNoTime ? exact : previous != kNoTime ? previous : next; }
    };

    MP4TimeToSampleAtom() : MP4FullAtom(bytes::fourCC("stts"), "time to sample") {}

    const std::vector<Run>& runs() const { return m_runs; }
    // After the last sample, returns kNoTime and the duration 0.
    void getDecodeTime(uint32_t sample, uint64_t& time, uint32_t& duration) const;
    Place findSampleAtTime(int64_t time) const;
    uint32_t getTotalDuration() const { return m_totalDuration; }
    // Pass a single duration for all new samples, or one for each.
    MP4Err addDurations(uint32_t count, std::span<const uint32_t> durations);

private:
    void codeFields(MP4Coder& coder) override;

    void append(const Run& run);

    std::vector<Run> m_runs;
    uint32_t m_totalDuration = 0;  // cached, as it is requested after each fragment
    // The position of the last lookup, so that reading samples in order does not search from the start each time.
    struct Cache {
        size_t run = 0;
        uint64_t firstSample = 1;
        uint64_t time = 0;
    };
    mutable Cache m_cache;
};

// Offsets from the decoding time to the presentation time of samples.
class MP4DecodingOffsetAtom final : public MP4FullAtom {
public:
    struct Run {
        uint32_t count = 0;
        uint32_t offset = 0;
        friend bool operator==(const Run&, const Run&) = default;
    };

    MP4DecodingOffsetAtom() : MP4FullAtom(bytes::fourCC("ctts"), "decoding offset") {}

    const std::vector<Run>& runs() const { return m_runs; }
    // Returns nullopt after the last run.
    std::optional<uint32_t> getDecodingOffset(uint32_t sample) const;
    // Pass a single offset for all new samples, one for each, or none for 0. Samples without one also get 0.
    MP4Err addDecodingOffsets(
        uint32_t firstSample, uint32_t count, const std::optional<std::span<const uint32_t>>& offsets);

private:
    void codeFields(MP4Coder& coder) override;
    void append(uint32_t count, uint32_t offset);

    std::vector<Run> m_runs;
    uint64_t m_samplesCovered = 0;  // number of samples in all runs
};

class MP4DegradationPriorityAtom final : public MP4FullAtom {
public:
    MP4DegradationPriorityAtom() : MP4FullAtom(bytes::fourCC("stdp"), "degradation priority") {}

    std::vector<uint16_t> priorities;

private:
    void codeFields(MP4Coder& coder) override;
};
