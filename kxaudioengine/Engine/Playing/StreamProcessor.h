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
    void clearTimeStretchBus(const ProcessBlock& block);
    void StreamProcessing(const ProcessBlock& block);
    void feedMirrors(const ProcessBlock& block);

    EngineParts& m_parts;
    std::array<LevelScratch, kNumLevels> m_scratch;
    std::array<Position, kNumLevels> m_inputPos {};  // position in the device's input, by level
    double m_scrubPos = 0;                       // scrub position of the live level
};

}  // namespace kxaudioengine
