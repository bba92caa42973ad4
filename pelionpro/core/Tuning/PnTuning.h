// Tuning of a project's samplers: an offset in cents for each of the 128 keys. Thread-safe but not real-time safe,
// unless noted.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

struct PnTuning {
    enum Mode : int32_t {
        Equal = 0,
        Table = 1,     // one of GetTuningTableNames()
        Offsets = 2,
        Adaptive = 3,  // pure thirds and fifths in the current chord
    };
    enum AdaptiveType : int32_t {
        ThirdsAndFifths = 18,
        WithSevenths = 19,  // also pure sevenths
    };

    int32_t mode = Equal;
    std::string table;
    int32_t rootKey = 0;  // start of the octave for tables and offsets; 0 is C

    // In cents, from -100 to 100.
    std::array<float, 12> offsets {};
    // Stretch tuning: how much the highest key is raised and the lowest key lowered, from 0 to 200 cents. Keys in
    // between are interpolated linearly from key 60.
    float stretchUpper = 0;
    float stretchLower = 0;

    int32_t adaptiveType = ThirdsAndFifths;
    int32_t adaptiveDepth = 100;  // in percent

    bool operator==(const PnTuning&) const = default;
};

// The current tuning of each key in cents, without the global detune. All zeros while the tuning is adaptive.
struct CTuning {
    std::array<std::atomic<float>, 128> cents {};
};

// Takes effect at once, including held notes. Values are clamped to their ranges; NaN becomes 0. An unknown table or
// mode is logged and gives equal temperament.
void PnSong_SetTuning(PNDOCUMENT document, const PnTuning& tuning);
// Returns the same object until the project is deleted; null without a project.
CTuning* PnSong_GetTuning(PNDOCUMENT document);
// Fills the list, in the order of menus, in UTF-8.
void GetTuningTableNames(std::vector<std::string>& names);

// Detunes all samplers by -100 to 100 cents, to match acoustic instruments.
void PnAudioSetGlobalDetune(int32_t cents);
int32_t PnAudioGetGlobalDetune();
