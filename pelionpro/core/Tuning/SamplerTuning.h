// Hands the tuning of the active project to the samplers, block by block, and knows which keys sound, as an adaptive
// tuning follows them. There is one in the program, and it outlives all threads that play.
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

// The keys of each instrument that sound, also by the sustain pedal. Any thread, the playing ones too.
class SoundingKeys {
public:
    // An event for the instrument strip of that number.
    void follow(int32_t strip, const CEv& event);
    void clear(int32_t strip);

    // Counts the changes.
    uint32_t version() const { return m_version; }
    // A bit for each key of the octave, from C on.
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

    // ---- Any thread but those that play

    // Of the active project. Nothing happens when it is the one before.
    void setTuning(const PnTuning& tuning);
    void setDetune(int32_t cents);
    int32_t detune() const { return m_detune; }

    SoundingKeys keys;

private:
    static constexpr size_t numLevels = 16;

    // What the engine's threads read.
    struct Table {
        uint64_t number = 0;
        Cents cents {};
        bool isAdaptive = false;
        int32_t depth = 0;
        bool withSevenths = false;
    };
    // What a thread of the engine has made of it.
    struct Level {
        Cents cents {};  // whole ones
        bool isTuned = false;
        uint64_t table = 0;
        uint32_t keys = 0;
        std::array<float, 12> chord {};
    };

    SamplerTuning();
    void publish();
    // Whether the samplers of that level are to take over a table in this block.
    bool isDue(size_t level);
    bool update(Level& level, const Table& table);

    std::mutex m_lock;
    PnTuning m_tuning;
    std::atomic<int32_t> m_detune = 0;
    uint64_t m_lastNumber = 0;
    Published<Table> m_table;
    std::array<Level, numLevels> m_levels;
};

}  // namespace pelion
