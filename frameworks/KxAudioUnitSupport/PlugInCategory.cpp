// The categories of plug-ins in menus.
#include <lv2/core/lv2.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <string_view>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"

namespace lv2 {

namespace {

using Category = std::pair<std::string_view, const char*>;

// A plug-in can have several classes. The first of this list counts.
constexpr Category kClasses[] = {
    {LV2_CORE__ReverbPlugin, "Reverb"},
    {LV2_CORE__DelayPlugin, "Delay"},
    {LV2_CORE__ChorusPlugin, "Modulation"},
    {LV2_CORE__FlangerPlugin, "Modulation"},
    {LV2_CORE__PhaserPlugin, "Modulation"},
    {LV2_CORE__ModulatorPlugin, "Modulation"},
    {LV2_CORE__EQPlugin, "Equaliser"},
    {LV2_CORE__ParaEQPlugin, "Equaliser"},
    {LV2_CORE__MultiEQPlugin, "Equaliser"},
    {LV2_CORE__CompressorPlugin, "Dynamics"},
    {LV2_CORE__LimiterPlugin, "Dynamics"},
    {LV2_CORE__GatePlugin, "Dynamics"},
    {LV2_CORE__ExpanderPlugin, "Dynamics"},
    {LV2_CORE__EnvelopePlugin, "Dynamics"},
    {LV2_CORE__SimulatorPlugin, "Amplifier and Speaker"},
    {LV2_CORE__DistortionPlugin, "Distortion"},
    {LV2_CORE__WaveshaperPlugin, "Distortion"},
    {LV2_CORE__PitchPlugin, "Pitch"},
    {LV2_CORE__FilterPlugin, "Filter"},
    {LV2_CORE__LowpassPlugin, "Filter"},
    {LV2_CORE__HighpassPlugin, "Filter"},
    {LV2_CORE__BandpassPlugin, "Filter"},
    {LV2_CORE__AllpassPlugin, "Filter"},
    {LV2_CORE__CombPlugin, "Filter"},
    {LV2_CORE__SpatialPlugin, "Stereo"},
    {LV2_CORE__AnalyserPlugin, "Meter"},
    {LV2_CORE__AmplifierPlugin, "Utility"},
    {LV2_CORE__MixerPlugin, "Utility"},
    {LV2_CORE__ConverterPlugin, "Utility"},
    {LV2_CORE__FunctionPlugin, "Utility"},
    {LV2_CORE__DynamicsPlugin, "Dynamics"},
    {LV2_CORE__UtilityPlugin, "Utility"},
};

// Parts of names, in lower case. Many effects have no class, such as those of other formats that a bridge offers.
constexpr Category kEffectNames[] = {
    {"verb", "Reverb"},
    {"delay", "Delay"},
    {"echo", "Delay"},
    {"chorus", "Modulation"},
    {"flanger", "Modulation"},
    {"phaser", "Modulation"},
    {"tremolo", "Modulation"},
    {"vibrato", "Modulation"},
    {"equali", "Equaliser"},
    {"compressor", "Dynamics"},
    {"limiter", "Dynamics"},
    {"distortion", "Distortion"},
    {"overdrive", "Distortion"},
    {"pitch", "Pitch"},
    {"filter", "Filter"},
};

// LV2 has only one class for all instruments.
constexpr Category kInstrumentNames[] = {
    {"piano", "Piano"},
    {"organ", "Organ"},
    {"drum", "Drums"},
    {"sampler", "Sampler"},
};

std::string inLowerCase(std::string text)
{
    // The letter is taken as unsigned char because std::tolower() is undefined for negative
    // values, which bytes of UTF-8 text can have where char is signed.
    std::ranges::transform(text, text.begin(), [](unsigned char letter) { return char(std::tolower(letter)); });
    return text;
}

}  // namespace

// Instruments are sorted by name alone, with "Synthesiser" if no word fits. For effects a listed
// class takes precedence over the name: "Echo Filter" with the class FilterPlugin is a "Filter",
// and only without a listed class does its name make it a "Delay". An effect that fits nothing is
// "Other".
std::string PlugIn::category() const
{
    const auto lowerName = inLowerCase(name);
    const auto isInName = [&](const Category& category) { return lowerName.find(category.first) != std::string::npos; };
    if (kind() == Kind::Instrument) {
        const auto* found = std::ranges::find_if(kInstrumentNames, isInName);
        return found != std::end(kInstrumentNames) ? found->second : "Synthesiser";
    }
    // The search goes through the table and not through the plug-in's classes, so the order of the
    // table decides. With DynamicsPlugin and DistortionPlugin the result is "Distortion", in
    // whatever order the plug-in names them, as DynamicsPlugin is near the end.
    const auto isClass = [&](const Category& category) { return std::ranges::count(classes, category.first) > 0; };
    if (const auto* found = std::ranges::find_if(kClasses, isClass); found != std::end(kClasses))
        return found->second;
    // Here too the first entry in the table wins, not the first word in the name: "Pitch Delay" is
    // a "Delay".
    const auto* found = std::ranges::find_if(kEffectNames, isInName);
    return found != std::end(kEffectNames) ? found->second : "Other";
}

// True for a reverb or delay without a control that seems to blend in the dry sound. Instruments
// never qualify, since none of their categories is "Reverb" or "Delay".
bool PlugIn::isForSends() const
{
    const auto mixesDrySound = [](const Port& port) {
        // Only controls that can be set matter; an audio port or an output named "Wet Left" does
        // not exclude the plug-in.
        if (port.kind != Port::Kind::Control || !port.isInput())
            return false;
        // Words are found anywhere in the name and in any case: "Dry/Wet" becomes "dry/wet" and
        // matches.
        const auto portName = inLowerCase(port.name);
        return std::ranges::any_of(std::array {"mix", "dry", "wet", "blend"},
            [&](const char* word) { return portName.find(word) != std::string::npos; });
    };
    const auto purpose = category();
    // These texts must equal those in the tables above; if a category is renamed there, it has to
    // be renamed here as well.
    return (purpose == "Reverb" || purpose == "Delay") && std::ranges::none_of(ports, mixesDrySound);
}

}  // namespace lv2
