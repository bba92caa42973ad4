// Applies the active project's tuning to the samplers in each block, and tracks the sounding keys for adaptive tuning.
// A global object that outlives all real-time threads.
#pragma once

#include <array>
#include <atomic>
#include <mutex>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Tuning/TuningTables.h"
#include "platform/base/Published.h"

struct CEv;

namespace pelion {

// The sounding keys of each instrument, including those held by the sustain pedal. Real-time safe.
class SoundingKeys {
public:
    // Processes an event for an instrument strip.
    void follow(int32_t strip, const CEv& event);
    void clear(int32_t strip);

    // Counts the changes.
    uint32_t version() const { return m_version; }
    // The sounding pitch classes, one bit each, starting with C.
    uint32_t classes() const;

private:
    static constexpr size_t keyCount = 128, wordCount = keyCount / 64;
    using Keys = std::array<std::atomic<uint64_t>, wordCount>;
    struct Strip {
        Keys pressed {};
        Keys sustained {};
        std::atomic<bool> hasPedal = false;
    };
    std::array<Strip, 256> m_strips;
    std::atomic<uint32_t> m_version = 0;
};

class SamplerTuning {
public:
    static SamplerTuning& shared();

    // ---- Thread-safe, but not real-time safe

    // Sets the active project's tuning. Does nothing if it is unchanged.
    void setTuning(const PnTuning& tuning);
    void setDetune(int32_t cents);
    int32_t detune() const { return m_detune; }

    SoundingKeys keys;

private:
    static constexpr size_t numLevels = 16;

    // The table that the engine's threads read.
    struct Table {
        uint64_t number = 0;
        Cents cents {};
        bool isAdaptive = false;
        int32_t depth = 0;
        bool withSevenths = false;
    };
    // The state of one engine thread.
    struct Level {
        Cents cents {};  // rounded to whole cents
        bool isTuned = false;
        uint64_t table = 0;
        uint32_t keys = 0;
        std::array<float, 12> chord {};
    };

    SamplerTuning();
    void publish();
    // Call before each block. Returns whether the samplers of that level must apply a new table in it.
    bool updateLevel(size_t level);
    bool update(Level& level, const Table& table);

    std::mutex m_lock;
    PnTuning m_tuning;
    std::atomic<int32_t> m_detune = 0;
    uint64_t m_lastNumber = 0;
    Published<Table> m_table;
    std::array<Level, numLevels> m_levels;
};

}  // namespace pelion
