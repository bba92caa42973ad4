// The sampler's controls: numbers, ranges, names and ids in saved settings. Constant, so thread-safe.
#pragma once

#include <array>
#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

enum SamplerControl : short {
    kControlInstrument = 1,
    kControlEdit,
    kControlOptions,
    kControlVolume,             // dB
    kControlKeyScale,
    kControlBendUp,             // semitones
    kControlBendDown,           // -1: same as kControlBendUp
    kControlMonoMode,           // MonoMode
    kControlVoices,
    kControlTranspose = 12,
    kControlCoarseTune,
    kControlFineTune,
    kControlGlideTime,
    kControlPitcher,
    kControlPitcherVelocity,
    kControlFilter = 21,        // on or off
    kControlFilterType,
    kControlFilterFat,
    kControlCutoff = 26,        // in thousandths, like the next three
    kControlResonance,
    kControlDrive,
    kControlFilterKey,
    kControlLevelFixed = 33,    // in units of 0.5 dB, like the next one
    kControlLevelVelocity,
    kControlLFO1Delay = 38,     // ms; negative: fade-out
    kControlLFO1Rate,
    kControlLFO1Waveform,
    kControlLFO2Waveform,
    kControlLFO2Rate,
    kControlEnv1Attack,
    kControlEnv1AttackVelocity,
    kControlEnv1Decay,
    kControlEnv1Sustain,
    kControlEnv1Release,
    kControlTimeKey,
    kControlAttackCurve,
    kControlEnv2Attack,
    kControlEnv2AttackVelocity,
    kControlEnv2Decay,
    kControlEnv2Sustain,
    kControlEnv2Release,
    kControlVelocityOffset,
    kControlRandomDetune,
    kControlVelocityXFade,
    kControlXFadeType,
    kControlUnison,
    kControlLFO3Rate,
    kControlCoarseTuneRemote,   // a key, -1: off
    kControlHoldVia,            // a modulation source
    kControlFirstSlot,          // first of ten modulation slots, see SlotControl
    kControlPrevInstrument = 154,
    kControlNextInstrument,
    kControlCutoffOnOff         // for category samplers: combines cutoff and filter on/off
};

}  // namespace kxaudioengine
constexpr int kNumSamplerControls = 157;  // including 0, which is unused

inline namespace kxaudioengine {

// Controls of a modulation slot, relative to its first one.
enum SlotControl : short {
    kSlotHeader,
    kSlotDestination,
    kSlotSource,
    kSlotVia,
    kSlotAmount,                // in thousandths, like the next one
    kSlotAmountVia,
    kSlotInvert,
    kSlotInvertVia,
    kSlotBypass,
    kNumSlotControls
};

}  // namespace kxaudioengine
constexpr int kNumSlots = 10;
constexpr short slotControl(int slot, SlotControl control)
{
    return short(kControlFirstSlot + slot * kNumSlotControls + control);
}

inline namespace kxaudioengine {

enum MonoMode : Long { kPoly, kMono, kLegato };

struct SamplerControlInfo {
    uint16_t id = kNotStored;   // id in settings and instruments
    int16_t minimum = 0;
    Long maximum = 0;           // for the instrument and options controls, the host provides the maximum
    Long defaultValue = 0;
    std::string unit;
    std::string name;
    std::string shortName;
    std::string path;           // path of the control's group
    uint16_t format = 0;        // NumberFormat
    uint32_t flags = 0;         // flags for the host; the upper 8 bits are the number of the other control of a pair

    static constexpr uint16_t kNotStored = 16;
    short pairedControl() const { return short(flags >> 24); }
};

// Text format of a value: bits 0 to 2 are the number of decimals.
enum NumberFormat : uint16_t { kDecimals = 7, kPlus = 8, kPlusMinus = 16 };

}  // namespace kxaudioengine
constexpr uint32_t kControlMovesNoFader = 0x100;

extern const std::array<SamplerControlInfo, kNumSamplerControls> gSamplerControl;

constexpr bool isSamplerControl(int control) { return control >= 1 && control < kNumSamplerControls; }
// Finds the slot and kind of a slot's control; returns false for other controls.
bool isSlotControl(int control, int& slot, SlotControl& kind);
// True for ids of controls that are never saved.
bool IsRuntimeControl(int id);
// True if the control has its original default value and need not be saved.
bool IsDefaultValue(int control, Long value);
