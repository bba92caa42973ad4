/*
 * Turns one macro position into positions of several controls of the base sampler. A change
 * reaches SetControlValueSub, which clamps it and stores it in m_macros; drive() then computes the
 * control positions, which set() hands to MDSampler. Selecting an instrument can overwrite those
 * controls, so applyAllMacros sets the variant's defaults again and replays the stored macros on
 * top. Saved settings hold the macros and the instrument's name rather than the resulting
 * controls, so loading them selects the instrument first and applies the macros afterwards.
 */
#include "kxaudioengine/Sampler/MDHybridSampler.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "frameworks/KxDSP/CSamplerView.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Sampler/Controls/TextEntry.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "platform/base/Bytes.h"

namespace {

using enum MDHybridSampler::Variant;
using enum MDHybridSampler::Macro;

struct MacroInfo {
    uint32_t id;  // id in saved settings
    Long maximum;
    Long defaultValue;
    const char* unit;
    const char* name;
    const char* shortName;
    Long flags;
    Long variants;
};
constexpr Long kAll = kBasic | kMorph | kOrgan;
// Indexed by Macro, so the rows must stay in the order of the enum. The ids need not ascend:
// cutoff and resonance have 274 and 275, because 261 and 262 in saved settings mean their former
// range, which modernised() converts. An id that has been saved must keep its meaning. Row 0 fills
// the unused number.
constexpr MacroInfo kMacros[kNumMacros] = {
    {0, 0, 0, "", "", "", 0, 0},
    {257, 0, 0, "", "Waveform", "Wave", ControlFlag::NotAutomatable, kAll},
    {258, 60, 54, "dB", "Volume", "Volume", 0, kAll},
    {259, 127, 0, "", "Glide", "Glide", 0, kBasic},
    {260, 5, 0, "", "Cutoff Type", "CutType", 0, kBasic | kMorph},
    {274, 1000, 1000, "%", "Cutoff", "Cutoff", 0, kAll},
    {275, 1000, 0, "%", "Resonance", "Resonance", 0, kBasic | kMorph},
    {263, 127, 0, "", "Attack", "Attack", 0, kMorph},
    {264, 127, 0, "", "Cutoff Attack", "CutAttack", 0, kBasic},
    {265, 127, 0, "", "Attack", "Attack", 0, kBasic | kOrgan},
    {266, 127, 0, "", "Decay", "Decay", 0, kBasic | kMorph},
    {267, 127, 0, "", "Sustain", "Sustain", 0, kBasic | kMorph},
    {268, 127, 0, "", "Release", "Release", 0, kAll},
    {269, 127, 0, "", "Cutoff Envelope", "CutEnv", 0, kBasic | kMorph},
    {270, 127, 0, "", "Morph Envelope", "MrphEnv", 0, kMorph},
    {271, 127, 0, "", "Morph", "Morph", 0, kMorph},
    {272, 127, 0, "", "Wheel to Cutoff", "Whl2Cut", 0, kBasic},
    {273, 127, 0, "", "Wheel to Vibrato", "Whl2Vib", 0, kBasic},
    {276, 2, 0, "", "Bass", "Bass", 0, kOrgan},
    {277, 63, 15, "", "Voices", "Voices", ControlFlag::Unavailable, kAll},
};

// Indexed by the macro's position, 0 to 5. The positions of kControlFilterType have another order:
// macro position 0 selects 3, and position 5 selects 4.
const struct {
    const char* name;
    const char* shortName;
    Long filterType;
} kCutoffTypes[] = {{"Treble Reduction 1", "TrebRed 1", 3}, {"Treble Reduction 2", "TrebRed 2", 0},
    {"Treble Reduction 3", "TrebRed 3", 1}, {"Treble Reduction 4", "TrebRed 4", 2}, {"Bass Reduction", "BassRed", 5},
    {"Mid Pass", "MidPass", 4}};
constexpr const char* kBassNames[] = {"Off", "Bass 1", "Bass 2"};

// Positions of sampler controls, in the order in which they must be set.
using Positions = std::initializer_list<std::pair<short, Long>>;
constexpr short slot(int number, SlotControl control) { return slotControl(number - 1, control); }
const Positions kSynthesizerDefaults = {{kControlVoices, 15}, {kControlKeyScale, 22}, {kControlFilter, 1},
    {kControlFilterFat, 1}, {slot(1, kSlotDestination), 8}, {slot(1, kSlotVia), 14}, {slot(1, kSlotSource), 3}};
const Positions kOrganDefaults = {
    {kControlLevelFixed, 96}, {kControlLevelVelocity, 96}, {slot(2, kSlotAmountVia), 1000}, {kControlFilter, 1}};
const Positions kBasicDefaults = {{kControlDrive, 0}, {kControlFilterKey, 200}, {kControlLevelFixed, 76},
    {kControlLFO1Rate, 96}, {slot(2, kSlotDestination), 8}, {slot(2, kSlotVia), 16}, {slot(2, kSlotSource), 18},
    {slot(3, kSlotDestination), 6}, {slot(3, kSlotVia), 18}, {slot(3, kSlotSource), 5}, {slot(3, kSlotAmountVia), 1000},
    {slot(4, kSlotDestination), 16}, {slot(4, kSlotVia), 18}, {slot(4, kSlotSource), 1},
    {slot(4, kSlotAmountVia), 1000}};
const Positions kMorphDefaults = {{kControlDrive, 5}, {kControlFilterKey, 140}, {kControlLevelFixed, 78},
    {kControlVelocityXFade, 64}, {slot(2, kSlotDestination), 2}, {slot(2, kSlotVia), 16}, {slot(2, kSlotSource), 3},
    {slot(3, kSlotDestination), 2}, {slot(3, kSlotVia), 16}, {slot(3, kSlotSource), 1}, {slot(4, kSlotDestination), 2},
    {slot(4, kSlotVia), 16}, {slot(4, kSlotSource), 18}};

// ---- Settings: a header, the instrument's name, and a pair of id and value for each macro number

constexpr Long kSettingsSize = 248;
constexpr uint16_t kSettingsVersion = 2;
constexpr size_t kNameSize = 64;
// Offsets in what GetSettings writes. The header takes 24 bytes, the name 64 and the 20 pairs of 8
// bytes 160, which makes the 248 of kSettingsSize.
enum SettingsField : size_t { kAtVersion = 4, kAtByteOrder = 6, kAtMaker = 12, kAtType = 20, kAtName = 24 };

// GetSettings writes zero at kAtByteOrder; another value there makes the reader take numbers as
// little-endian. These two bytes are read before the size is looked at, so the settings must have
// at least 8 bytes.
ByteReader settingsReader(const void* settings, size_t size)
{
    const auto* data = static_cast<const uint8_t*>(settings);
    const bool isSwapped = bytes::loadBig<uint16_t>(data + kAtByteOrder) != 0;
    return ByteReader({data, size}, isSwapped ? ByteOrder::Little : ByteOrder::Big);
}

// Converts older settings, in which cutoff and resonance had other ids and ranged from 0 to 127.
std::pair<uint32_t, Long> modernised(uint32_t id, Long value)
{
    constexpr uint32_t kOldCutoff = 261, kOldResonance = 262;
    if (id != kOldCutoff && id != kOldResonance)
        return {id, value};
    // 127 * 7.875 is 1000.125, truncated to 1000, the present maximum; 64 becomes 504. Clamping
    // first keeps a stored value outside the old range from leaving the new one.
    return {kMacros[id == kOldCutoff ? kCutoff : kResonance].id, Long(std::clamp(value, 0, 127) * 7.875)};
}

// Scope guard that suspends redrawing of the editor.
class ShellBlock {
public:
    explicit ShellBlock(CSamplerView* view) : m_view(view)
    {
        if (m_view)
            m_view->SetShellBlock(true);
    }
    ~ShellBlock()
    {
        if (m_view)
            m_view->SetShellBlock(false);
    }
    ShellBlock(const ShellBlock&) = delete;
    ShellBlock& operator=(const ShellBlock&) = delete;

private:
    CSamplerView* const m_view;
};

}  // namespace

MDPlug* NewHybridSampler(int index) { return new (std::nothrow) MDHybridSampler(MDHybridSampler::Variant(1 << index)); }

// The base constructor has already entered the sampler in the list of samplers and set its
// defaults; this one replaces the type code and the number of controls. The type code differs per
// variant, so SettingsCompatible rejects settings of another variant.
MDHybridSampler::MDHybridSampler(Variant variant) : MDSampler(0, 0, variant)
{
    typeCode = variant == kBasic ? bytes::fourCC("SAX2")
        : variant == kMorph      ? bytes::fourCC("SAX3")
                                 : bytes::fourCC("SAX4");
    controlCount = kNumMacros;
    for (int macro = kVolume; macro < kNumMacros; ++macro)
        m_macros[size_t(macro)] = has(macro) ? kMacros[macro].defaultValue : 0;
    applyAllMacros();
}

// The name also identifies the variant's instruments to the instrument manager, in Load and
// selectStoredInstrument, so changing it changes which ones are found.
const char* MDHybridSampler::variantName() const
{
    return variant() == kBasic ? "Zozavi Varur" : variant() == kMorph ? "Zevezi Didir" : "Divude Rirad";
}

Long MDHybridSampler::PlugName(short size, char* name)
{
    copyText(variantName(), size, name);
    return 0;
}

Long MDHybridSampler::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    UpdateNumInstruments();
    Long first = 0;
    Long count = 0;
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        manager->GetInstrumentRange(variantName(), first, count);
    // Positions of the sampler's instrument control are one above the manager's index, as 0 means
    // no instrument. A range that begins at index 10 and has 4 instruments gives 11 as first
    // position and 3 as the macro's limit. An empty range leaves both members as they are.
    if (count > 0) {
        m_firstInstrument = first + 1;
        m_instrumentLimit = count - 1;
    }
    // The macros survive a reload in m_macros. After a successful load, setting the waveform
    // selects the instrument and thereby replays the other macros.
    if (const Long error = MDSampler::Load(blockSize, sampleRate, largestBlock))
        return error;
    // Load has reset the sampler's own controls.
    return SetControlValue(kWaveform, m_macros[kWaveform]);
}

// ---- The macros as controls

bool MDHybridSampler::has(int macro) const
{
    return macro > 0 && macro < kNumMacros && (kMacros[macro].variants & variant());
}

std::string MDHybridSampler::GetControlNameConstPtr(int macro, bool isShort) const
{
    if (!has(macro))
        return {};
    if (macro == kWaveform && variant() == kOrgan)
        return "Registration";
    return isShort ? kMacros[macro].shortName : kMacros[macro].name;
}

// Without this override, the base class would take the macro's number for that of one of its own
// controls.
Long MDHybridSampler::GetControlPath(short, short size, char* path)
{
    copyText("", size, path);
    return 0;
}

Long MDHybridSampler::GetControlUnit(short macro, short size, char* unit)
{
    copyText(has(macro) ? kMacros[macro].unit : "", size, unit);
    return 0;
}

Long MDHybridSampler::GetControlFlagsSub(short macro) { return has(macro) ? kMacros[macro].flags : 0; }
Long MDHybridSampler::GetControlValueDefault(short macro) { return has(macro) ? kMacros[macro].defaultValue : 0; }

Long MDHybridSampler::GetControlValueLimit(short macro)
{
    return macro == kWaveform ? m_instrumentLimit : has(macro) ? kMacros[macro].maximum : 0;
}

Long MDHybridSampler::GetControlValue(short macro)
{
    return has(macro) ? m_macros[size_t(macro)].get() : MDPlug::GetControlValue(macro);
}

Long MDHybridSampler::GetControlValueString(short macro, Long value, short size, char* text)
{
    if (macro == 0)
        return MDPlug::GetControlValueString(macro, value, size, text);
    copyText("", size, text);
    if (!has(macro))
        return 0;
    // The value indexes kCutoffTypes and kBassNames below, so it must be in range.
    value = std::clamp(value, 0, macro == kWaveform ? INT16_MAX : kMacros[macro].maximum);
    switch (macro) {
    case kWaveform: return MDSampler::GetControlValueString(kControlInstrument, value + m_firstInstrument, size, text);
    case kVolume: return MDSampler::GetControlValueString(kControlVolume, value, size, text);
    case kCutoff: return MDSampler::GetControlValueString(kControlCutoff, value, size, text);
    case kResonance: return MDSampler::GetControlValueString(kControlResonance, value, size, text);
    case kVoices: return MDSampler::GetControlValueString(kControlVoices, value, size, text);
    case kCutoffType: {
        const auto& type = kCutoffTypes[value];
        // The full name needs room for its terminator: "Treble Reduction 1" has 18 characters and
        // needs a size of 19; a smaller size gets "TrebRed 1".
        copyText(Long(std::strlen(type.name)) < size ? type.name : type.shortName, size, text);
        return 0;
    }
    case kBass: copyText(m_hasRegistrations ? kBassNames[value] : "Disabled", size, text); return 0;
    case kMorphEnvelope:
    case kWheelToCutoff: value -= 64; break;
    default: break;
    }
    // Pads 1 to 99 with a blank: 7 becomes " 7", while 0, -5 and 100 stay as they are.
    // GetControlValueFromString removes the blank again.
    copyText((value >= 1 && value <= 99 ? " " : "") + std::to_string(value), size, text);
    return 0;
}

Long MDHybridSampler::GetControlValueFromString(short macro, const std::string& entry, Long& value)
{
    // Gives positionOfText the text of a position as GetControlValueString shows it, but without
    // the padding, so that a typed "7" matches.
    const auto textOf = [&](Long at) {
        const auto text = textWrittenBy([&](short size, char* to) { GetControlValueString(macro, at, size, to); });
        return text.starts_with(' ') ? text.substr(1) : text;
    };
    const auto found = has(macro) ? positionOfText(entry, GetControlValueLimit(macro), textOf) : std::nullopt;
    value = found.value_or(0);
    return found ? 0 : -1;
}

Long MDHybridSampler::SetControlValueSub(short macro, Long value, CSamplerView* view)
{
    if (macro == 0)
        return MDPlug::SetControlValue(macro, value);
    if (has(macro)) {
        value = std::clamp(value, 0, macro == kWaveform ? INT16_MAX : kMacros[macro].maximum);
        // Without registrations the bass macro is forced to 0. As applyAllMacros passes through
        // here, changing to such an instrument also discards the stored bass position.
        if (macro == kBass && !m_hasRegistrations)
            value = 0;
        m_macros[size_t(macro)] = value;
        const ShellBlock block(editorView());
        drive(Macro(macro), value);
    }
    if (view && (has(macro) || macro >= kNumMacros))
        view->SetFaderPos(macro, value);
    return 0;
}

// ---- What the macros do

// The position is truncated.
void MDHybridSampler::set(std::initializer_list<short> controls, double position)
{
    // The qualified call is needed: the virtual one would come back to this class and take the
    // control for a macro.
    for (const short control : controls)
        MDSampler::SetControlValueSub(control, Long(position), nullptr);
}

// Maps a macro position to control positions. `v` must already be in the macro's range, because it
// indexes kCutoffTypes and the curves assume it.
void MDHybridSampler::drive(Macro macro, Long v)
{
    // 127 * 15.75 gives 2000 after truncation, and 64 * 15.75 gives 1008, just above the middle.
    constexpr double kAmountStep = 15.75;  // converts from 0...127 to positions of an amount
    const Long half = v / 2;
    const auto filterAttack = {short(kControlEnv1Attack), short(kControlEnv1AttackVelocity)};
    const auto attack = {short(kControlEnv2Attack), short(kControlEnv2AttackVelocity)};
    switch (macro) {
    // The new instrument may have changed controls that the macros set, so they are replayed. This
    // doesn't recurse, since applyAllMacros starts at the volume.
    case kWaveform: set({kControlInstrument}, v + m_firstInstrument); return applyAllMacros();
    case kVolume: return set({kControlVolume}, v);
    // The time follows v up to 64, falls to 12 at 65, reaches 22 at 75, then goes from 26 at 76 up
    // to 127. The pitcher controls stay at 12 up to 64 and then shrink to 0 at 96.
    case kGlide:
        set({kControlGlideTime}, v <= 64 ? v : v <= 75 ? v - 53 : v < 127 ? (v - 63) * 2 : 127);
        return set({kControlPitcher, kControlPitcherVelocity}, v <= 64 ? 12 : v <= 97 ? 36 - 0.375 * v : 0);
    case kCutoffType: return set({kControlFilterType}, kCutoffTypes[v].filterType);
    case kCutoff: return set({kControlCutoffOnOff}, v);
    case kResonance: return set({kControlResonance}, v);
    case kMorphAttack:
        set(filterAttack, v <= 68 ? 0 : v <= 86 ? (v - 68) * 4 : v == 87 ? 74 : v - 2);
        // The pieces join without a jump: 26 gives 26, 72 gives 72, 73 gives 36 + 37 = 73, and 127
        // gives 100.
        return set(attack, v <= 26 ? 0.616 * v + 10 : v <= 72 ? v : half + 37);
    case kCutoffAttack: return set(filterAttack, 0.925 * v + 10);
    case kAttack: return set(attack, 0.925 * v + 10);
    // The inner truncation keeps the second envelope exactly 12 above the first: 0 gives 12 and
    // 24, 127 gives 114 and 126.
    case kDecay: set({kControlEnv1Decay}, 0.805 * v + 12); return set({kControlEnv2Decay}, Long(0.805 * v + 12) + 12);
    case kSustain: set({kControlEnv1Sustain}, v); return set({kControlEnv2Sustain}, v >= 124 ? 127 : 0.3 * v + 90);
    case kRelease:
        if (variant() != kOrgan)
            set({kControlEnv1Release}, v >= 114 ? 127 : half + 70);
        return set({kControlEnv2Release}, 0.67 * v + 16);
    case kCutoffEnvelope:
        set({slot(1, kSlotAmount)}, kAmountStep * (v > 63 ? 95 : half + 64));
        return set({slot(1, kSlotAmountVia)}, kAmountStep * (half + 64));
    case kMorphEnvelope:
    case kWheelToCutoff: return set({slot(2, kSlotAmount)}, kAmountStep * v);
    case kMorphAmount:
        set({slot(3, kSlotAmount)}, kAmountStep * (half + 64));
        // Falls from 2000 at 0 to 1512 at 63, drops to 504 at 64 and falls on towards 0. 127 needs
        // its own case, since half is then 63 and would leave 15.
        return set({slot(4, kSlotAmount)}, v == 127 ? 0 : kAmountStep * (half < 32 ? 127 - half : 64 - half));
    case kWheelToVibrato:
        set({slot(3, kSlotAmountVia)}, v == 0 ? 1000 : kAmountStep * (v <= 8 ? v + 64 : Long(0.35 * v + 69.8)));
        return set({slot(4, kSlotAmountVia)}, 4.33 * v + 1000);
    case kBass: {
        constexpr uint8_t kRegistrationController = 63;
        if (m_hasRegistrations)
            setPresetController({kRegistrationController, uint8_t(v == 0 ? 0 : 125 + v)});
        return;
    }
    case kVoices: return set({kControlVoices}, v);
    case kNumMacros: return;
    }
}

void MDHybridSampler::applyVariantDefaults()
{
    const auto apply = [this](Positions positions) {
        for (const auto& [control, position] : positions)
            set({control}, position);
    };
    RecallDefaultParam(false);
    if (variant() == kOrgan)
        return apply(kOrganDefaults);
    apply(kSynthesizerDefaults);
    apply(variant() == kBasic ? kBasicDefaults : kMorphDefaults);
}

// Call it after changing the instrument, which may contain control values.
void MDHybridSampler::applyAllMacros()
{
    const ShellBlock block(editorView());
    applyVariantDefaults();
    // Must be known before the loop below, since SetControlValueSub forces the bass macro to 0
    // without it.
    m_hasRegistrations = variant() == kOrgan && instrument() && instrument()->FindObject(kSamplerGroup, 1);
    if (!m_hasRegistrations)
        setPresetController({});
    // Starts after the waveform, which would select an instrument and call this method again.
    for (short macro = kVolume; macro < kNumMacros; ++macro)
        MDHybridSampler::SetControlValueSub(macro, m_macros[size_t(macro)], nullptr);
}

// ---- Settings

Long MDHybridSampler::GetSettings(void* settings)
{
    if (!settings)
        return kSettingsSize;
    ByteWriter writer;
    writer.write<Long>(kSettingsSize);
    writer.write<uint16_t>(kSettingsVersion);
    writer.write<uint16_t>(0);
    writer.write<uint32_t>(kNumMacros);
    writer.write<uint32_t>(makerCode);
    writer.writeText("SAMP");
    writer.write<uint32_t>(typeCode);
    char name[kNameSize] = {};
    copyText(instrumentName(), kNameSize, name);
    writer.writeText({name, kNameSize});
    for (size_t macro = 0; macro < kNumMacros; ++macro) {
        // The first two pairs are zero, as the instrument is saved by name; its position would
        // depend on the instruments present. Macros that the variant lacks are written with their
        // id and 0.
        writer.write<uint32_t>(macro < kVolume ? 0 : kMacros[macro].id);
        writer.write<Long>(macro < kVolume ? 0 : m_macros[macro].get());
    }
    std::memcpy(settings, writer.data().data(), writer.size());
    return kSettingsSize;
}

Long MDHybridSampler::SettingsCompatible(const void* settings)
{
    auto reader = settingsReader(settings, kAtName);
    reader.seek(kAtVersion);
    const auto version = reader.read<uint16_t>();
    reader.seek(kAtMaker);
    const auto maker = reader.read<uint32_t>();
    reader.seek(kAtType);
    return version == kSettingsVersion && maker == makerCode && reader.read<uint32_t>() == typeCode;
}

// If the instrument is missing, its name is kept and saved again.
void MDHybridSampler::selectStoredInstrument(const std::string& name)
{
    const std::string stem(withoutInstrumentExtension(name));
    const auto otherSpelling = stem != name ? stem : name + std::string(kInstrumentExtension);
    auto* manager = CMDPelionInterface::GetMDSamplerInstManager();
    auto* found = manager && !name.empty() ? manager->FindInstrument(variantName(), name, otherSpelling) : nullptr;
    const Long position = found ? manager->GetInstrumentIndex(found, 1) + 1 : 0;

    UpdateNumInstruments();
    // The macro counts from the variant's first instrument: position 14 with first 11 gives 3. The
    // control below gets `position` itself, so that a missing instrument selects none instead of
    // the variant's first.
    m_macros[kWaveform] = std::max(position - m_firstInstrument, 0);
    set({kControlInstrument}, position);
    setMissingName(found ? std::string() : name);
}

Long MDHybridSampler::SetSettings(const void* settings, Long size, Long)
{
    // The size is tested first, because SettingsCompatible reads the header without knowing it.
    if (size < Long(kAtName + kNameSize) || !SettingsCompatible(settings))
        return kParamErr;
    auto reader = settingsReader(settings, size_t(std::min(size, kSettingsSize)));
    reader.seek(kAtName);
    const auto name = reader.readBytes(kNameSize);
    selectStoredInstrument({name.begin(), std::ranges::find(name, 0)});
    // Comes after the instrument and before the pairs, so macros that the settings don't contain
    // keep their present value.
    applyAllMacros();

    while (reader.left() >= 2 * sizeof(Long)) {
        // Read in a statement of its own, as the order in which function arguments are evaluated
        // isn't fixed.
        const auto storedID = reader.read<uint32_t>();
        const auto [id, value] = modernised(storedID, reader.read<Long>());
        // Matched by id, so the order of the pairs doesn't matter. Unknown ids give kNumMacros,
        // and ids 0 and 257 give less than kVolume; such pairs are skipped.
        const auto macro = std::ranges::find(kMacros, id, &MacroInfo::id) - kMacros;
        if (macro >= kVolume && macro < kNumMacros)
            SetControlValue(short(macro), value);
    }
    if (auto* view = editorView())
        view->SetFaderPos(kWaveform, m_macros[kWaveform]);
    return 0;
}
