/*
 * Answers questions about modulation sources and destinations from two tables, searched by number.
 * MIDI controllers have no rows: isSlotSource accepts them by range, and modSourceName builds
 * their names from the number. A destination without a row leads to a dash, false or -1, not to an
 * error.
 */
#include "kxaudioengine/Sampler/Controls/ModulationNames.h"

#include <algorithm>

#include "kxaudioengine/Sampler/Controls/SamplerControls.h"
#include "platform/midi/Midi.h"

namespace {

// A row that leaves out control keeps -1, which ModDest2ControlIndex passes on as no control.
struct Name {
    Long number;
    const char* name;
    const char* shortName;
    int control = -1;
};
constexpr Name kSources[] = {
    { kSourceSideChain, "Side Chain", "Side Chain" },
    { kSourceMaximum, "Maximum", "Maximum" },
    { kSourceEnv1, "Env1", "Env1" },
    { kSourceEnv2, "Env2 (Amp)", "Env2" },
    { kSourceLFO1, "LFO 1", "LFO 1" },
    { kSourceLFO2, "LFO 2", "LFO 2" },
    { kSourceLFO3, "LFO 3", "LFO 3" },
    { kSourceReleaseVelocity, "Release Velocity", "Rel.Veloc." },
    { kSourcePressure, "Pressure", "Pressure" },
    { kSourcePitchBend, "Pitch Bend", "Pitch Bend" },
    { kSourceKey, "Key", "Key" },
    { kSourceVelocity, "Velocity", "Velocity" },
    { kSourceNone, "---", "" },
};
// The slot amounts and kDestLevel have no rows, so they get a dash as their name and no control.
constexpr Name kDestinations[] = {
    { kDestNone, "---", "" },
    { kDestSampleSelect, "Sample Select", "S.Select" },
    { kDestSampleStart, "Sample Start", "S.Start" },
    { kDestGlideTime, "Glide Time", "Glide Time", kControlGlideTime },
    { kDestPitch, "Pitch", "Pitch" },
    { kDestDrive, "Filter Drive", "Flt Drive", kControlDrive },
    { kDestCutoff, "Filter Cutoff", "Flt Cutoff", kControlCutoff },
    { kDestResonance, "Filter Resonance", "Flt Reson.", kControlResonance },
    { kDestVolume, "Volume", "Volume" },
    { kDestPan, "Pan", "Pan" },
    { kDestRelativeVolume, "Relative Volume", "Rel.Volume" },
    { kDestRelativeVolumeAdjusted, "Relative Volume (auto adjust)", "Rel.Vol AA" },
    { kDestLFO1Delay, "LFO1 Dcy./Dly", "LFO1 Dcy./Dly", kControlLFO1Delay },
    { kDestLFO1Speed, "LFO1 Speed", "LFO1 Spd" },
    { kDestLFO2Speed, "LFO2 Speed", "LFO2 Spd" },
    { kDestLFO3Speed, "LFO3 Speed", "LFO3 Spd" },
    { kDestEnv1Attack, "Env1 Attack", "Env1 Attck", kControlEnv1Attack },
    { kDestEnv1Decay, "Env1 Decay", "Env1 Dcy", kControlEnv1Decay },
    { kDestEnv1Release, "Env1 Release", "Env1 Rel", kControlEnv1Release },
    { kDestTime, "Time", "Time", kControlTimeKey },
    { kDestEnv2Attack, "Env2 Attack (Amp)", "Env2 Attck", kControlEnv2Attack },
    { kDestEnv2Decay, "Env2 Decay (Amp)", "Env2 Dcy", kControlEnv2Decay },
    { kDestEnv2Release, "Env2 Release (Amp)", "Env2 Rel", kControlEnv2Release },
    { kDestHold, "Hold", "Hold" },
    { kDestPitcher, "-", "-", kControlPitcherVelocity },
};

template <size_t Size>
const Name* find(const Name (&names)[Size], Long number)
{
    const auto* found = std::ranges::find(names, number, &Name::number);
    return found == std::end(names) ? nullptr : found;
}

}  // namespace

// kSourceNone has a row and is accepted. Gaps in the numbers, such as -15 and -2, are refused, and
// so is 0.
bool isSlotSource(Long source) { return find(kSources, source) || (source >= 1 && source <= 120); }

// The limit keeps out kDestPitcher, which has a row for its control but is no choice for a slot.
bool isSlotDestination(Long destination) { return destination <= kDestHold && find(kDestinations, destination); }

std::string modSourceName(Long source, bool isShort, bool hasSideChain)
{
    // This is tested first because the table has a row for the side chain, which would be found
    // otherwise.
    if (source == kSourceSideChain && !hasSideChain)
        return "(reserved)";
    if (const auto* name = find(kSources, source))
        return isShort ? name->shortName : name->name;
    if (source < 1)
        return "-";
    const bool movesStrip = source == midi::Volume || source == midi::Pan;
    // The long name of controller 7 is "Ctrl #7 (Not available)", although isSlotSource accepts
    // it; the short one is "Ctrl #7".
    const char* remark = movesStrip ? " (Not available)" : source == midi::Expression ? " (Expression)" : "";
    return "Ctrl #" + std::to_string(source) + (isShort ? "" : remark);
}

std::string modDestinationName(Long destination, bool isShort)
{
    const auto* name = find(kDestinations, destination);
    return !name ? "-" : isShort ? name->shortName : name->name;
}

int ModDest2ControlIndex(Long destination)
{
    const auto* name = find(kDestinations, destination);
    return name ? name->control : -1;
}
