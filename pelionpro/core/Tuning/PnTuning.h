// How a project's samplers are tuned: each of the 128 keys by some cents. From any thread but those that play, where
// nothing else is said.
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
        Adaptive = 3,  // thirds and fifths become pure in whatever chord sounds
    };
    enum AdaptiveType : int32_t {
        ThirdsAndFifths = 18,
        WithSevenths = 19,  // sevenths become pure, too
    };

    int32_t mode = Equal;
    std::string table;
    int32_t rootKey = 0;  // where the octave of the table or the offsets begins, from C

    // In cents, from -100 to 100.
    std::array<float, 12> offsets {};
    // By how much the highest key is raised and the lowest one lowered, from 0 to 200 cents. The keys between follow
    // evenly, from key 60 on.
    float stretchUpper = 0;
    float stretchLower = 0;

    int32_t adaptiveType = ThirdsAndFifths;
    int32_t adaptiveDepth = 100;  // percent

    bool operator==(const PnTuning&) const = default;
};

// What a project was tuned to last, key by key, in cents; zeros while the tuning is adaptive. Without the global detune.
struct CTuning {
    std::array<std::atomic<float>, 128> cents {};
};

// Heard at once, also by notes that are held. Values outside of their range give its nearer end, and what is no number 0.
// An unknown table or mode is logged, and gives equal temperament.
void PnSong_SetTuning(PNDOCUMENT document, const PnTuning& tuning);
// Stays the same object until the project is deleted. Null without one.
CTuning* PnSong_GetTuning(PNDOCUMENT document);
// Fills the list, in the order of menus, in UTF-8.
void GetTuningTableNames(std::vector<std::string>& names);

// Raises everything, from -100 to 100 cents: for a band whose piano is off.
void PnAudioSetGlobalDetune(int32_t cents);
int32_t PnAudioGetGlobalDetune();
