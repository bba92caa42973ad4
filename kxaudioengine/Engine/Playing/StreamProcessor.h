// Processes the streams by level and block: each reads its input, runs its plug-ins and mixes into its destinations. A
// level runs on one thread at a time and reads only data that lower levels have finished.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

inline namespace kxaudioengine {

class StreamProcessor {
public:
    explicit StreamProcessor(EngineParts& parts) : m_parts(parts) {}

    // Allocates the levels' buffers. Returns 0 or kMemFullErr. This and reset(): host thread, before playback starts.
    Long allocate();
    // Sets the position of all levels to `start`.
    void reset(Position start);

    // Processes the next block of a level and advances its EngineState::levelPos. Called on the level's thread.
    void Process(eProcessLevel level, PlanReader& reader);
    // Skips the next block of a level.
    void skip(eProcessLevel level, PlanReader& reader);

private:
    ProcessBlock nextBlock(eProcessLevel level, const RoutingPlan& plan);
    void finish(const ProcessBlock& block);
    void clearAhead(const ProcessBlock& block);
    void findUncleared(const ProcessBlock& block);
    void clearTimeStretchBus(const ProcessBlock& block);
    bool isAtRest(const RoutingPlan& plan, size_t level) const;
    void StreamProcessing(const ProcessBlock& block);
    void feedMirrors(const ProcessBlock& block);

    EngineParts& m_parts;
    std::array<LevelScratch, kNumLevels> m_scratch;
    std::array<Position, kNumLevels> m_inputPos {};  // position in the device's input, by level
    double m_scrubPos = 0;                       // scrub position of the live level

    // A level is skipped from `begin` on, as long as neither the plan nor EngineState::numChanges has changed.
    struct Rest {
        uint64_t plan = 0;  // RoutingPlan::number
        uint32_t changes = 0;
        Position begin = 0;
    };
    std::array<Rest, kNumLevels> m_rests;

    // The blocks of channel memory that level 0 is clearing, as of that plan.
    std::vector<MDMem*> m_uncleared;  // never grows beyond its capacity
    uint64_t m_planOfUncleared = 0;
};

}  // namespace kxaudioengine
