// Plays the streams, level by level and block by block: each hears its input, runs its plug-ins and mixes into its
// destinations. A level runs on one thread at a time and reads only what lower levels have finished.
#pragma once

#include "kxaudioengine/Engine/Playing/ProcessBlock.h"

inline namespace kxaudioengine {

class StreamProcessor {
public:
    explicit StreamProcessor(EngineParts& parts) : m_parts(parts) {}

    // Makes the levels' buffers: 0 or kMemFullErr. Host's thread, before anything plays; so is the next one.
    Long allocate();
    // All levels begin at `start`.
    void reset(Position start);

    // Plays the next block of a level and raises its EngineState::levelPos. The level's thread.
    void Process(eProcessLevel level, PlanReader& reader);
    // Leaves the next block of a level out.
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
    std::array<Position, kNumLevels> m_inputPos {};  // how much of the device's input each level has taken
    double m_scrubPos = 0;                       // the live level's
};

}  // namespace kxaudioengine
