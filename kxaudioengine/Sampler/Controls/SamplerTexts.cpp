/*
 * Turns a control's value into the text shown for it, and finds the matching unit.
 * samplerValueText first separates the controls of modulation slots from the others; a slot's
 * amount is then formatted according to the slot's destination, which can lead back to
 * samplerValueText for the control that is modulated. samplerUnit looks at the same destination,
 * so changes to one of the two usually need a change to the other. Numbers are passed as integers
 * that include their decimals, and the control's format tells how many there are.
 */
#include "kxaudioengine/Sampler/Controls/SamplerTexts.h"

#include <cstdlib>

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Sampler/Controls/ModulationNames.h"
#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"

namespace {

constexpr size_t kLongestNumber = 6;

// Builds the sign first and then the number, which alone is subject to the length limit. Zero and
// negative values get no sign here.
std::string numberText(Long value, uint16_t format)
{
    std::string text;
    if (value > 0 && (format & (kPlus | kPlusMinus)))
        text = "+";
    // The blank is dropped from 100 on, so that "+/- 50" and "+/-100" are equally long.
    if (value > 0 && (format & kPlusMinus))
        text += value <= 99 ? "/- " : "/-";
    char number[16];
    MDFixedToString(number, value, format & kDecimals);
    // The cut can fall right behind the decimal point: "12345.67" becomes "12345.", whose point is
    // then removed.
    text += std::string(number).substr(0, kLongestNumber);
    if (text.ends_with('.'))
        text.pop_back();
    return text;
}

uint16_t formatOf(int control) { return gSamplerControl[size_t(control)].format; }

// The array's size is deduced from the list at the call, so a list can grow without other changes.
// Values outside it give an empty text.
template <size_t Size>
std::string oneOf(const char* const (&texts)[Size], Long value)
{
    return value >= 0 && value < Long(Size) ? texts[value] : "";
}

// Shows note values by name and frequencies in Hz with five digits at most.
std::string lfoRateText(Long position)
{
    if (position < kNumNoteRates)
        return noteRateName(position);
    const Long rate = milliHertz(position);
    if (rate == 0)
        return "DC";
    // Adding 100000 and dropping the leading 1 pads the rate to five digits. 125 becomes "00125"
    // and then "0.125"; 12250 becomes "12.25". This works for rates below 100000.
    const auto digits = std::to_string(rate + 100000).substr(1);
    if (digits[0] == '0')
        return digits.substr(1, 1) + "." + digits.substr(2);
    return digits.substr(0, 2) + "." + digits.substr(2, 2);
}

// Each name and each octave takes two characters. Key 61 has the remainder 1 and the quotient 5,
// which gives "C#" and " 3". Negative keys must be handled by the caller.
std::string keyText(Long key)
{
    return std::string("C C#D D#E F F#G G#A A#B ").substr(size_t(key % 12) * 2, 2)
        + std::string("-2-1 0 1 2 3 4 5 6 7 8 ").substr(size_t(key / 12) * 2, 2);
}

// Has the same curve as CalcVolumeADRFrames, but with a factor a thousand times larger: position
// 64 gives 644918 here and 644 there. The additional digits keep short times distinguishable.
std::string envelopeTimeText(Long position, int control)
{
    const double part = position / 127.0;
    return numberText(Long(part * part * part * part * 1e7), formatOf(control));
}

// Formats an amount in the unit of the modulation's destination.
std::string amountText(const SamplerValues& values, Long destination, Long amount, int control, SamplerTextStyle style)
{
    const uint16_t format = formatOf(control);
    // Negative if the destination does not correspond to a control; the cases below that use it as
    // an index rely on a destination that does.
    const int moved = ModDest2ControlIndex(destination);
    switch (destination) {
    case kDestSampleStart: {
        // The cube makes small amounts finer: 500 gives an eighth of the full value.
        const double part = amount / 1000.0;
        return numberText(Long((part * part * part * 1e9 + 555) / 1000), 4);
    }
    case kDestGlideTime:
    case kDestEnv1Attack:
    case kDestEnv1Decay:
    case kDestEnv1Release:
    case kDestEnv2Attack:
    case kDestEnv2Decay:
    case kDestEnv2Release: {
        // Converts the amount to a distance on the modulated control and shows the text of that
        // position with a sign. With a maximum of 127, an amount of -500 gives position 63 with
        // "-" in front, and amounts from -7 to 7 give a plain "0".
        const Long position = std::abs(amount) * gSamplerControl[size_t(moved)].maximum / 1000;
        return position == 0 ? "0" : (amount < 0 ? "-" : "+") + samplerValueText(values, moved, position, style);
    }
    case kDestPitch: return numberText(CalcPitchMod(amount, 1000), 0);
    case kDestRelativeVolume:
    // The full amount of 1000 corresponds to 48, and the integer division turns amounts below 21
    // into 0.
    case kDestRelativeVolumeAdjusted: return numberText(amount * 48 / 1000, formatOf(kControlVolume));
    case kDestLFO1Delay: {
        // Keeps the sign, because negative delays are fade-outs with a text of their own. Zero is
        // handled here, as samplerValueText would show it as "OFF".
        const Long delay = amount * gSamplerControl[size_t(moved)].maximum / 1000;
        return delay == 0 ? "0" : samplerValueText(values, moved, delay, style);
    }
    case kDestLFO1Speed:
    case kDestLFO2Speed:
    // Upward amounts are doubled and downward ones halved: 1000 is shown from 2000, -1000 from
    // -500. The shift rounds down, so -1 stays -1.
    case kDestLFO3Speed: return numberText(amount < 0 ? amount >> 1 : amount * 2, format);
    default: return numberText(amount, format);
    }
}

std::string slotText(const SamplerValues& values, int slot, SlotControl kind, Long value, SamplerTextStyle style)
{
    switch (kind) {
    case kSlotDestination: return modDestinationName(value, style.isShort);
    case kSlotSource:
    case kSlotVia: return modSourceName(value, style.isShort, style.hasSideChain);
    case kSlotAmount:
    case kSlotAmountVia:
        // The destination is the one currently set in `values`, whereas the amount is the argument
        // and need not be the current one.
        return amountText(values, values.ofSlot(slot, kSlotDestination), value, slotControl(slot, kind), style);
    case kSlotInvert:
    case kSlotInvertVia:
    case kSlotBypass: return value ? "On" : "OFF";
    default: return numberText(value, 0);
    }
}

}  // namespace

std::string samplerValueText(const SamplerValues& values, int control, Long value, SamplerTextStyle style)
{
    int slot = 0;
    SlotControl kind {};
    // Must come first, since the switch below has no cases for slots and would show their values
    // as plain numbers.
    if (isSlotControl(control, slot, kind))
        return slotText(values, slot, kind, value, style);

    const uint16_t format = formatOf(control);
    switch (control) {
    case kControlEdit: return value == 1 ? "Open" : "-";
    case kControlBendDown:
        if (value == -1)
            return "Linked";
        // Whole octaves are added in brackets: 24 becomes "24(2)", while 0 and 7 stay plain.
        return std::to_string(value) + (value > 0 && value % 12 == 0 ? "(" + std::to_string(value / 12) + ")" : "");
    case kControlMonoMode: return oneOf({ "Off", "On", "Legato" }, value);
    case kControlGlideTime: return numberText(glideTime(value, 127), format);
    case kControlPitcher:
    case kControlPitcherVelocity: return value == 0 ? "Porta" : numberText(value, format);
    case kControlFilter: return value ? "On" : "Off";
    case kControlFilterType: return oneOf({ "12 dB", "18 dB", "24 dB", "6 dB", "BP", "HP" }, value);
    case kControlFilterFat:
    case kControlUnison: return value ? "On" : "OFF";
    case kControlLevelFixed:
    // Units of 0.5 dB become tenths: -7 gives -35, which is -3.5 dB.
    case kControlLevelVelocity: return numberText(value * 5, format);
    // A fade-out stays negative in the text: position -9999 is shown from -1, the shortest one.
    case kControlLFO1Delay: return value == 0 ? "OFF" : numberText(lfoDelay(value), format);
    case kControlLFO1Rate:
    case kControlLFO2Rate:
    case kControlLFO3Rate: return lfoRateText(value);
    case kControlLFO1Waveform:
    case kControlLFO2Waveform:
        return oneOf({ "Triangle", "Saw Dn", "Saw Up", "Squ Up", "Squ Dn", "Random", "Rand 2" }, value);
    case kControlEnv1Attack:
    case kControlEnv1AttackVelocity:
    case kControlEnv1Decay:
    case kControlEnv1Release:
    case kControlEnv2Attack:
    case kControlEnv2AttackVelocity:
    case kControlEnv2Decay:
    case kControlEnv2Release: return envelopeTimeText(value, control);
    case kControlEnv1Sustain:
    // Scaled to ten-thousandths to keep decimals of the percentage: position 64 gives 2539.
    case kControlEnv2Sustain: return numberText(Long(sustainLevel(value) * 10000), format);
    case kControlRandomDetune: return value == 0 ? "OFF" : numberText(value, format);
    case kControlXFadeType: return oneOf({ "dB lin", "linear", "Eq.Pow" }, value);
    case kControlCoarseTuneRemote: return value < 0 ? "OFF" : keyText(value);
    case kControlHoldVia: return modSourceName(value, style.isShort, style.hasSideChain);
    case kControlPrevInstrument: return value == 1 ? "Prev" : "-";
    case kControlNextInstrument: return value == 1 ? "Next" : "-";
    default: return numberText(value, format);
    }
}

std::string samplerUnit(const SamplerValues& values, int control)
{
    const auto& unit = gSamplerControl[size_t(control)].unit;
    int slot = 0;
    SlotControl kind {};
    // Everything but the two amounts of a slot has a fixed unit.
    if (!isSlotControl(control, slot, kind) || (kind != kSlotAmount && kind != kSlotAmountVia))
        return unit;
    const Long destination = values.ofSlot(slot, kSlotDestination);
    // An amount that moves another control is shown in that control's unit, as its text is too.
    if (const int moved = ModDest2ControlIndex(destination); moved >= 0)
        return gSamplerControl[size_t(moved)].unit;
    switch (destination) {
    case kDestRelativeVolume:
    case kDestRelativeVolumeAdjusted: return "dB";
    case kDestPitch: return "cent";
    default: return unit;
    }
}
