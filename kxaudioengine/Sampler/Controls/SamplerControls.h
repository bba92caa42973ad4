// The sampler's controls: their numbers, and for each its range, names and place in settings. Constant; from any
// thread.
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
    kControlBendDown,           // -1: as kControlBendUp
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
    kControlCutoff = 26,        // thousandths, as the next three
    kControlResonance,
    kControlDrive,
    kControlFilterKey,
    kControlLevelFixed = 33,    // half decibels, as the next one
    kControlLevelVelocity,
    kControlLFO1Delay = 38,     // ms; below 0 a decay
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
    kControlFirstSlot,          // ten modulation slots, see SlotControl
    kControlPrevInstrument = 154,
    kControlNextInstrument,
    kControlCutoffOnOff         // for category samplers: cutoff and filter in one
};

}  // namespace kxaudioengine
constexpr int kNumSamplerControls = 157;  // with 0, which is none

inline namespace kxaudioengine {

// The controls of a modulation slot, from its first one.
enum SlotControl : short {
    kSlotHeader,
    kSlotDestination,
    kSlotSource,
    kSlotVia,
    kSlotAmount,                // thousandths, as the next one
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
    uint16_t id = kNotStored;   // in settings and instruments
    int16_t minimum = 0;
    Long maximum = 0;           // the host's objects tell those of the instrument and the options
    Long defaultValue = 0;
    std::string unit;
    std::string name;
    std::string shortName;
    std::string path;           // of the group that the control belongs to
    uint16_t format = 0;        // NumberFormat
    uint32_t flags = 0;         // for the host; the upper 8 bits are the other control of a pair

    static constexpr uint16_t kNotStored = 16;
    short pairedControl() const { return short(flags >> 24); }
};

// How a value is written: bits 0 to 2 are its decimals.
enum NumberFormat : uint16_t { kDecimals = 7, kPlus = 8, kPlusMinus = 16 };

}  // namespace kxaudioengine
constexpr uint32_t kControlMovesNoFader = 0x100;

extern const std::array<SamplerControlInfo, kNumSamplerControls> gSamplerControl;

constexpr bool isSamplerControl(int control) { return control >= 1 && control < kNumSamplerControls; }
// Where a slot's control belongs; false for any other control.
bool isSlotControl(int control, int& slot, SlotControl& kind);
// True for the ids of controls that are never stored.
bool IsRuntimeControl(int id);
// True when a stored control need not be stored, as it has the value that it always had.
bool IsDefaultValue(int control, Long value);
