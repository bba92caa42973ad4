/*
 * Builds the table of the sampler's controls at program start and answers questions about it. The
 * place in the table is the control number, used as an index; the first value of an entry is its
 * id, which settings use. The fixed entries come first, then a block for each modulation slot,
 * then four more at the end. isSlotControl turns a control number back into slot and kind.
 * IsRuntimeControl expects an id, but IsDefaultValue a control number.
 */
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CPlugIn.h"

using namespace ControlFlag;

namespace {

// The partner's number is in the top byte of the flags, so it has to be below 256, and the other
// flags below bit 24. For 17, that is 0x11000000.
constexpr uint32_t pairedWith(int control) { return uint32_t(control) << 24; }

// An entry's place counts: Pitcher is number 16, Pitcher via Vel is number 17, and each names the
// other. A new entry before them would shift both and break the pair. Hidden entries hold their
// places and share id 16, so that id does not identify a control.
const SamplerControlInfo kFirstControls[] = {
    {},
    { 1, -1, -1, -1, "", "Instrument", "Inst", "", 0, Stepped | NotAutomatable },
    { 65, 0, 1, 0, "", "Edit", "Edit", "", 0, Stepped | NotAutomatable | Momentary },
    { 66, 0, 0, 0, "", "Options", "Options", "", 0, NotAutomatable | Momentary },
    { 7, -60, 0, -6, "dB", "Output Volume", "Out Vol", "OutVolume", kPlus, 0 },
    { 8, -24, 24, 0, "dB", "Key Scale +/-", "KeyScale", "OutVolume", kPlus, 0 },
    { 3, 0, 12, 2, "", "Pitch Bend (Up)", "Bend(Up)", "Pitch", 0, Stepped },
    { 4, -1, 36, -1, "", "Pitch Bend Down", "Bend Dn", "Pitch", 0, Stepped },
    { 10, 0, 2, 0, "", "Mono Mode", "MonoMode", "Global", 0, Stepped },
    { 5, 1, 64, 16, "", "Voices", "Voices", "Global", 0, 0 },
    { 16, 0, 127, 0, "%", "(Start Fixed)", "---", "", 4, Hidden },
    { 16, 0, 127, 0, "%", "(Start via Vel)", "---", "", 4, Hidden },
    { 45, -24, 24, 0, "", "Transpose", "Transpos", "Pitch", kPlus, OfSong },
    { 14, -24, 24, 0, "", "Coarse Tune", "C.Tune", "Pitch", kPlus, OfSong },
    { 15, -50, 50, 0, "cent", "Fine Tune", "F.Tune", "Pitch", kPlus, 0 },
    { 20, 0, 127, 0, "ms", "Glide Time", "Glide", "Pitch", 0, 0 },
    { 72, -12, 12, 0, "", "Pitcher", "Pitcher", "Pitch", kPlus, pairedWith(17) },
    { 73, -12, 12, 0, "", "Pitcher via Vel", "PitchVel", "Pitch", kPlus, pairedWith(16) },
    { 16, 0, 1, 0, "", "(Pitch Mod. LFO)", "---", "", 0, Hidden },
    { 16, 0, 127, 0, "cent", "(Pitch Mod. Fixed)", "---", "", 0, Hidden },
    { 16, 0, 127, 44, "cent", "(Pitch Mod. Wheel)", "---", "", 0, Hidden },
    { 44, 0, 1, 0, "", "Filter", "Filter", "Filter", 0, Stepped },
    { 243, 0, 5, 0, "", "Filter Type", "Type", "Filter", 0, Stepped },
    { 170, 0, 1, 0, "", "Filter Fat", "Filt.Fat", "Filter", 0, Stepped },
    { 16, 0, 128, 0, "", "(Filter Mod. Fixed)", "---", "Filter", 0, Hidden },
    { 16, 0, 128, 0, "", "(Filter Mod. Wheel)", "---", "Filter", 0, Hidden },
    { 30, 0, 1000, 1000, "%", "Filter Cutoff", "Cutoff", "Filter", 1, 0 },
    { 29, 0, 1000, 0, "%", "Filter Resonance", "Resonan.", "Filter", 1, 0 },
    { 75, 0, 1000, 100, "%", "Filter Drive", "Drive", "Filter", 1, 0 },
    { 46, 0, 1000, 0, "%", "Filter via Key", "via Key", "Filter", 1, 0 },
    { 16, 0, 1000, 0, "%", "(Filter via Vel)", "---", "Filter", 1, Hidden },
    { 16, -100, 100, 0, "%", "(Filter ADSR Fixed)", "---", "Filter", 0, Hidden },
    { 16, -100, 100, 0, "%", "(Filter ADSR via Vel)", "---", "Filter", 0, Hidden },
    { 90, -96, 0, -60, "dB", "Level Fixed", "Levl Fix", "OutVolume", 1, pairedWith(34) },
    { 89, -96, 0, 0, "dB", "Level via Vel", "Levl Vel", "OutVolume", 1, pairedWith(33) },
    { 16, 0, 1, 1, "", "(Tremolo/Pan LFO)", "---", "", 0, Hidden },
    { 16, -100, 100, 0, "", "(Pan Modulation)", "---", "", 0, Hidden },
    { 16, -100, 100, 0, "", "(Tremolo)", "---", "", 0, Hidden },
    { 60, -9999, 9999, 0, "ms", "LFO 1 Dec./Delay", "LFO1 Dec", "LFOs", 0, 0 },
    { 61, 0, 127, 98, "Hz", "LFO 1 Rate", "LFO1 Rat", "LFOs", 0, 0 },
    { 62, 0, 6, 0, "", "LFO 1 Waveform", "LFO1 Wav", "LFOs", 0, Stepped },
    { 64, 0, 6, 0, "", "LFO 2 Waveform", "LFO2 Wav", "LFOs", 0, Stepped },
    { 63, 0, 127, 34, "Hz", "LFO 2 Rate", "LFO2 Rat", "LFOs", 0, 0 },
    { 76, 0, 127, 0, "ms", "Env1 Attack", "F.Attack", "Envelopes", 3, pairedWith(44) },
    { 77, 0, 127, 0, "ms", "Env1 Att. via Vel", "F.At Vel", "Envelopes", 3, pairedWith(43) },
    { 78, 0, 127, 0, "ms", "Env1 Decay", "F.Decay", "Envelopes", 3, 0 },
    { 79, 0, 127, 0, "%", "Env1 Sustain", "F.Sustai", "Envelopes", 2, 0 },
    { 80, 0, 127, 0, "ms", "Env1 Release", "F.Releas", "Envelopes", 3, 0 },
    { 92, 0, 100, 0, "%", "Time via Key", "Tm v.Key", "Envelopes", 0, 0 },
    { 91, -99, 99, 0, "", "Attack Curve", "At Curve", "Envelopes", kPlus, 0 },
    { 82, 0, 127, 0, "ms", "Env2 (Amp) Attack", "Amp Atck", "Envelopes", 3, pairedWith(51) },
    { 83, 0, 127, 0, "ms", "Env2 Att. via Vel", "AmpAtVel", "Envelopes", 3, pairedWith(50) },
    { 84, 0, 127, 0, "ms", "Env2 (Amp) Decay", "Amp Dcy", "Envelopes", 3, 0 },
    { 81, 0, 127, 127, "%", "Env2 (Amp) Sustain", "Amp Sus", "Envelopes", 2, 0 },
    { 85, 0, 127, 0, "ms", "Env2 (Amp) Release", "Amp Rel", "Envelopes", 3, 0 },
    { 95, -127, 127, 0, "", "Velocity Offset", "VelOffset", "Crossfade", kPlus, 0 },
    { 98, 0, 50, 0, "cent", "Random Detune", "RndDeTune", "Pitch", kPlusMinus, 0 },
    { 97, 0, 127, 0, "", "Velocity X-Fade", "VelXFade", "Crossfade", kPlusMinus, 0 },
    { 165, 0, 2, 1, "", "Vel X-Fade Type", "XFadeTyp", "Crossfade", 0, Stepped },
    { 171, 0, 1, 0, "", "Unison", "Unison", "Global", 0, Stepped },
    { 167, 0, 127, 98, "Hz", "LFO 3 Rate", "LFO3 Rat", "LFOs", 0, 0 },
    { 166, -1, 127, -1, "", "Coarse Tune Remote", "C.Tune R", "Pitch", 0, 0 },
    { 172, -17, 120, 64, "", "Hold via", "Hold via", "Global", 0, Stepped },
};
const SamplerControlInfo kLastControls[] = {
    { 16, 0, 0, 0, "", "", "", "", 0, Hidden | NotAutomatable },
    { 168, 0, 1, 0, "", "Prev. Inst.", "Pv.Inst.", "", 0, Stepped | NotAutomatable | Momentary },
    { 169, 0, 1, 0, "", "Next. Inst.", "Nx.Inst.", "", 0, Stepped | NotAutomatable | Momentary },
    { 254, 0, 1000, 1000, "", "Cutoff (On/Off)", "Cutoff2", "", 1, NotAutomatable },
};

// Most names of slot 10 have no space, to fit the maximum length.
void addSlot(SamplerControlInfo* controls, int slot)
{
    const auto number = std::to_string(slot + 1);
    const auto end = (slot < 9 ? " " : "") + number;
    const auto path = "Modulation " + number;
    // Six ids for each slot: slot 0 has 173 to 178, slot 9 has 227 to 232. The inverts follow with
    // 233 to 242 and the bypasses with 244 to 253, around the filter type's 243. An eleventh slot
    // would take ids that are in use.
    const auto id = uint16_t(173 + 6 * slot);
    // A pair needs the number in the whole table, not the place in this slot's block, hence
    // slotControl.
    const auto pair = [&](SlotControl other) { return pairedWith(slotControl(slot, other)); };
    controls[kSlotHeader] = { 16, 0, 0, 0, "", "", "", path, 0, Hidden | NotAutomatable };
    // The limits match the modulation numbers: destinations end at kDestHold, 28, and sources go
    // from kSourceSideChain, -17, to controller 120. Their default of -1 is kSourceNone.
    controls[kSlotDestination] = { id, 0, 28, 0, "", "Destination" + end, "Dest. " + number, path, 0, Stepped };
    controls[kSlotSource] = { uint16_t(id + 1), -17, 120, -1, "", "Source" + end, "Source" + end, path, 0,
        Stepped };
    controls[kSlotVia] = { uint16_t(id + 2), -17, 120, -1, "", "Via" + end, "Via " + number, path, 0, Stepped };
    controls[kSlotAmount] = { uint16_t(id + 3), -1000, 1000, 0, "%", "Amount" + end, "Amount" + end, path, 1 | kPlus,
                              pair(kSlotAmountVia) };
    controls[kSlotAmountVia] = { uint16_t(id + 4), -1000, 1000, 0, "%", "Amount" + end + " Via",
                                 "Amt." + number + " Via", path, 1 | kPlus, pair(kSlotAmount) };
    controls[kSlotInvert] = { uint16_t(233 + slot), 0, 1, 0, "", "Invert" + end, "Invert" + end, path, 0,
        Stepped };
    controls[kSlotInvertVia] = { uint16_t(id + 5), 0, 1, 0, "", "Invert" + end + " Via", "Invert" + end + "v", path, 0,
                                 Stepped };
    controls[kSlotBypass] = { uint16_t(244 + slot), 0, 1, 0, "", "Bypass" + end, "Bypass" + end, path, 0,
        Stepped };
}

}  // namespace

// The function runs once to fill the const table. Globals in other files must not read it while
// they are initialised, as the order between files is not fixed.
const std::array<SamplerControlInfo, kNumSamplerControls> gSamplerControl = [] {
    std::array<SamplerControlInfo, kNumSamplerControls> controls;
    std::ranges::copy(kFirstControls, controls.begin());
    // addSlot gets the address of the slot's header and writes the block from there, so
    // kSlotHeader has to be the first kind.
    for (int slot = 0; slot < kNumSlots; ++slot)
        addSlot(&controls[size_t(slotControl(slot, kSlotHeader))], slot);
    // Counted from the end. Fixed entries, slot blocks and these have to add up to
    // kNumSamplerControls: a smaller sum would leave a gap before these, and a larger one would
    // overwrite the last slot.
    std::ranges::copy(kLastControls, controls.end() - std::size(kLastControls));
    return controls;
}();

bool isSlotControl(int control, int& slot, SlotControl& kind)
{
    // slot and kind are written in any case, but are valid only if the result is true. place needs
    // its own test since division rounds towards zero: a place of -1 gives slot 0, which would
    // pass.
    const int place = control - kControlFirstSlot;
    slot = place / kNumSlotControls;
    kind = SlotControl(place % kNumSlotControls);
    return place >= 0 && slot < kNumSlots;
}

bool IsRuntimeControl(int id)
{
    // Instrument is 1, Edit and Options are 65 and 66, and the buttons for the previous and next
    // instrument are 168 and 169. 16 stands for the hidden entries and 0 for the empty first one.
    constexpr int kRuntimeIDs[] = { 0, 1, 16, 65, 66, 168, 169 };
    return std::ranges::find(kRuntimeIDs, id) != std::end(kRuntimeIDs);
}

// False does not mean that the value differs from the default: many controls give false whatever
// the value is, for example a cutoff of 1000.
bool IsDefaultValue(int control, Long value)
{
    int slot = 0;
    SlotControl kind {};
    // This uses the order of SlotControl: kinds from kSlotInvert on are compared, while those
    // before it reach the default below and give false.
    if (isSlotControl(control, slot, kind) && kind >= kSlotInvert)
        return value == gSamplerControl[size_t(control)].defaultValue;
    switch (control) {
    case kControlMonoMode:
    case kControlFilter:
    case kControlFilterFat:
    case kControlUnison:
        return value == gSamplerControl[size_t(control)].defaultValue;
    case kControlTranspose:
    case kControlCoarseTune:
    case kControlFineTune:
        return value == 0;
    default: return false;
    }
}
