/*
 * Turns calls that name a strip by instance number into changes and queries on the project
 * document. Changes mostly look up the Strip, test the arguments against its type and limits, and
 * only then hand over to the document, so a refused call leaves the strip as it was. Names and
 * routing are read from the Strip; channel counts, parameters and levels come from its LiveStrip,
 * whose `exists` is tested first. Stored settings pass settingFor before document->fill. While
 * `own` is set, another sound is being compared: PnStripBeginCompare sets it, and
 * PnStripEndCompare, PnStripSetData and PnStripReset clear it.
 */
#include "pelionpro/core/Strips/PnStrip.h"

#include <algorithm>

#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"

using namespace pelion;

namespace {

// Covers a null document and an unknown instance with one result, so callers need to test only the
// strip.
Strip* find(PNDOCUMENT document, int32_t instance) { return document ? document->find(instance) : nullptr; }

// Has to hold before a send index is cast to size_t, as a negative one would become a huge array
// index.
bool isSend(int32_t send) { return send >= 0 && send < kPnNumSends; }

// Empty slots and plug-ins without an instrument file add nothing; a file that two plug-ins use is
// listed twice.
std::vector<std::string> instrumentPaths(const StripData& strip)
{
    std::vector<std::string> paths;
    for (const auto& plugIn : strip.plugInSlots) {
        if (plugIn && !plugIn->instrumentPath.empty())
            paths.push_back(plugIn->instrumentPath);
    }
    return paths;
}

}  // namespace

// Callers here use the limit as an exclusive bound: with 64 buses, index 63 is the last one
// accepted. An unknown type gives 0, which leaves no valid index.
int32_t PnStripLimit(int32_t type)
{
    constexpr int32_t most = 255;
    constexpr int32_t mostBuses = 64;
    switch (type) {
    case kPnAudioStrip:
    case kPnTunerStrip:
    case kPnInstStrip:
    case kPnAuxStrip:
    case kPnExtInstStrip:
    // The device has fewer channels, but a project may come from a larger device.
    case kPnInputStrip:
    case kPnOtherInputStrip:
    case kPnOutputStrip: return most;
    case kPnBusStrip: return mostBuses;
    case kPnMasterStrip: return 1;
    default: return 0;
    }
}

// A null document and a refusal by document->create both end as -1.
int32_t PnStripCreate(PNDOCUMENT document, int32_t type, int32_t index)
{
    const Strip* strip = document ? document->create(type, index) : nullptr;
    return strip ? strip->instance : -1;
}

// The lookup comes first so that the result tells whether there was a strip to remove.
bool PnStripDelete(PNDOCUMENT document, int32_t instance)
{
    if (!find(document, instance))
        return false;
    document->remove(instance);
    return true;
}

bool PnStripExists(PNDOCUMENT document, int32_t instance) { return find(document, instance) != nullptr; }

std::vector<int32_t> PnStripInstances(PNDOCUMENT document)
{
    std::vector<int32_t> instances;
    if (document) {
        for (const auto& [instance, strip] : document->strips())
            instances.push_back(instance);
    }
    return instances;
}

std::string PnStripGetName(PNDOCUMENT document, int32_t instance)
{
    const Strip* strip = find(document, instance);
    return strip ? strip->settings.name : std::string();
}

bool PnStripSetName(PNDOCUMENT document, int32_t instance, const std::string& name)
{
    if (Strip* strip = find(document, instance)) {
        strip->settings.name = name;
        return true;
    }
    return false;
}

bool PnStripSetIcon(PNDOCUMENT document, int32_t instance, int32_t icon)
{
    if (Strip* strip = find(document, instance)) {
        strip->settings.icon = icon;
        return true;
    }
    return false;
}

// Reads the live count, not settings.numChannels. A LiveStrip can be found for an instance without
// a strip, hence the test of `exists`, which gives 0 then.
int32_t PnStripGetNumChannels(PNDOCUMENT document, int32_t instance)
{
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    return strip && strip->exists ? strip->numChannels.get() : 0;
}

bool PnStripSetNumChannels(PNDOCUMENT document, int32_t instance, int32_t count)
{
    constexpr int32_t most = 5;
    // The upper bound depends on the strip: 3 channels are refused for an aux strip, which hears a
    // source, but accepted for an instrument strip. 0 and negative counts are refused for both.
    Strip* strip = find(document, instance);
    if (!strip || count < 1 || count > (strip->hearsSource() ? 2 : most))
        return false;
    document->setNumChannels(*strip, count);
    return true;
}

// ---- Values --------------------------------------------------------------------------------------------------------

int32_t PnStripGetParam(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index)
{
    // Made before the lookup and held until the return, so that one pass covers both finding the
    // strip and reading its plug-in.
    const EnginePass pass;
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    if (!strip || !strip->exists)
        return 0;
    // Stays 0 for an empty slot, a slot past the last one or an index that is refused below, so
    // callers cannot tell these from a real value of 0.
    int32_t value = 0;
    // Any negative slot means the strip itself, not just -1.
    if (slot < 0) {
        strip->get(index, value);
    } else if (slot < kPnNumSlots) {
        // The slot's range is known here, so the cast is valid; the pointer may still be null.
        // Parameter 0 is never read, and the index must lie within isLive. On threads other than
        // the main one, parameters that are not marked live give 0 instead of their value.
        LivePlugIn* plugIn = strip->plugIns[size_t(slot)];
        if (plugIn && index > 0 && size_t(index) < plugIn->isLive.size()
            && (plugIn->isLive[size_t(index)] || PnRuntime::shared().isMainThread()))
            value = plugIn->node.GetControlValue(short(index));
    }
    return value;
}

bool PnStripSetParam(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, int32_t value)
{
    // Slot and index are not checked here; document->setParam judges them, and its answer is
    // passed on.
    Strip* strip = find(document, instance);
    return strip && document->setParam(*strip, slot, index, value);
}

// ---- Routing -------------------------------------------------------------------------------------------------------

PnStripInput PnStripGetInput(PNDOCUMENT document, int32_t instance)
{
    const Strip* strip = find(document, instance);
    return strip ? strip->settings.input : PnStripInput();
}

bool PnStripSetInput(PNDOCUMENT document, int32_t instance, const PnStripInput& input)
{
    Strip* strip = find(document, instance);
    // Instruments, buses and outputs are refused as they do not hear a source. The sign test
    // covers outputBus for the other kinds of input, too.
    if (!strip || !strip->hearsSource() || input.index < 0 || input.outputBus < 0)
        return false;
    // For Instrument the index is an instance number, so no strip limit applies. Otherwise bus 64
    // is refused while device input 64 passes, as that limit is 255. None is held to the device
    // limit as well.
    if (input.kind != PnStripInput::Instrument
        && input.index >= PnStripLimit(input.kind == PnStripInput::Bus ? kPnBusStrip : kPnInputStrip))
        return false;
    document->setInput(*strip, input);
    return true;
}

bool PnStripSetInputBypassed(PNDOCUMENT document, int32_t instance, bool isBypassed)
{
    Strip* strip = find(document, instance);
    if (!strip || !strip->hearsSource())
        return false;
    document->setInputBypassed(*strip, isBypassed);
    return true;
}

bool PnStripSetInputCut(PNDOCUMENT document, int32_t instance, bool isCut)
{
    Strip* strip = find(document, instance);
    if (!strip || !strip->hearsSource())
        return false;
    document->setInputCut(*strip, isCut);
    return true;
}

PnStripOutput PnStripGetOutput(PNDOCUMENT document, int32_t instance)
{
    const Strip* strip = find(document, instance);
    return strip ? strip->settings.output : PnStripOutput();
}

bool PnStripSetOutput(PNDOCUMENT document, int32_t instance, const PnStripOutput& output)
{
    Strip* strip = find(document, instance);
    // Input, output and master strips cannot be routed. The index is tested even for None, against
    // the limit of output strips, so clearing an output needs a valid index such as the default 0.
    if (!strip || strip->isInput() || strip->type() == kPnOutputStrip || strip->type() == kPnMasterStrip
        || output.index < 0
        || output.index >= PnStripLimit(output.kind == PnStripOutput::Bus ? kPnBusStrip : kPnOutputStrip))
        return false;
    document->setOutput(*strip, output);
    return true;
}

PnSend PnSendGet(PNDOCUMENT document, int32_t instance, int32_t send)
{
    const Strip* strip = find(document, instance);
    return strip && isSend(send) ? strip->settings.sends[size_t(send)] : PnSend();
}

bool PnSendSet(PNDOCUMENT document, int32_t instance, int32_t send, const PnSend& value)
{
    Strip* strip = find(document, instance);
    // Only sources have sends. Bus -1 is valid and means no send; with a limit of 64, the accepted
    // range is -1 to 63.
    if (!strip || !strip->isSource() || !isSend(send) || value.bus < -1 || value.bus >= PnStripLimit(kPnBusStrip))
        return false;
    document->setSend(*strip, size_t(send), value);
    return true;
}

// ---- Patches -------------------------------------------------------------------------------------------------------

bool PnStripSetActive(PNDOCUMENT document, int32_t instance, bool isActive, int32_t milliseconds)
{
    Strip* strip = find(document, instance);
    if (!strip)
        return false;
    document->setActive(*strip, isActive, milliseconds);
    return true;
}

void PnStripsHoldOutside(PNDOCUMENT document, bool isHolding)
{
    if (document)
        document->holdsOutside = isHolding;
}

bool PnStripSilence(PNDOCUMENT document, int32_t instance, bool endsSongs)
{
    Strip* strip = find(document, instance);
    // An active strip is refused, so the caller has to deactivate it first.
    if (!strip || strip->live.isActive)
        return false;
    {
        // The inner scope ends this pass before the loop below, where PnStripGetParam makes passes
        // of its own.
        const EnginePass pass;
        strip->live.setCutOff(true, pass.engine());
    }
    // A song that nobody hears would go on leading the tempo, and be heard again when its patch comes back.
    for (int32_t slot = 0; endsSongs && slot < kPnNumSlots; ++slot) {
        // Only plug-ins that take audio files are asked for LoopPlugIn::Play, as the same number
        // may be another parameter elsewhere. Those that are not playing are left alone.
        const auto& plugIn = strip->plugInSlots[size_t(slot)];
        if (plugIn && plugIn->takesAudioFiles() && PnStripGetParam(document, instance, slot, LoopPlugIn::Play) > 0)
            PnStripSetParam(document, instance, slot, LoopPlugIn::Play, 0);
    }
    return true;
}

bool PnStripIsSilencedBySolo(PNDOCUMENT document, int32_t instance)
{
    const Strip* strip = find(document, instance);
    return strip && strip->live.isSilencedBySolo();
}

void PnStripsWake(PNDOCUMENT document, std::span<const int32_t> instances)
{
    if (document)
        document->wakeAhead(instances);
}

void PnStripsKeepTempo(PNDOCUMENT document, std::span<const int32_t> instances, bool keep)
{
    // One pass spans the whole loop, so it is not made anew for each strip. Instances without a
    // strip are skipped, and a null document makes the call do nothing.
    const EnginePass pass;
    for (const int32_t instance : instances) {
        LiveStrip* strip = document ? document->live(instance) : nullptr;
        if (strip && strip->exists && PnTypeOfInstance(instance) != kPnAuxStrip)
            strip->keepTempo(keep);
    }
}

// ---- Meters --------------------------------------------------------------------------------------------------------

PnLevels PnStripGetLevels(PNDOCUMENT document, int32_t instance, PnMeterPoint point)
{
    // Starts with count 0, which is also what a strip that does not exist returns.
    PnLevels levels;
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    if (!strip || !strip->exists)
        return levels;
    // The enum value is the array index: Input is 0 and Output is 1.
    const auto& meter = strip->meters[size_t(point)];
    levels.count = meter.count;
    // Copies the whole arrays, also past the channels in use; readers have to go by `count`.
    for (size_t channel = 0; channel < levels.level.size(); ++channel) {
        levels.level[channel] = meter.level[channel];
        levels.peak[channel] = meter.peak[channel];
    }
    return levels;
}

void PnStripClearLevels(PNDOCUMENT document, int32_t instance)
{
    Strip* strip = find(document, instance);
    if (!strip)
        return;
    // Peaks are held twice: in the main thread's MeterFall state and in the live meters that
    // PnStripGetLevels reads. Both are reset, and the current levels with them; the channel count
    // stays.
    strip->meters = {};
    for (auto& meter : strip->live.meters) {
        for (size_t channel = 0; channel < meter.peak.size(); ++channel)
            meter.level[channel] = meter.peak[channel] = 0;
    }
}

int32_t PnStripGetDelay(PNDOCUMENT document, int32_t instance)
{
    const Strip* strip = find(document, instance);
    int32_t frames = 0;
    // Adds the latencies, as the signal passes the slots one after another: 64 and 128 frames make
    // 192. Empty slots and plug-ins that are not loaded add nothing. Whether a plug-in is bypassed
    // is not considered here.
    for (size_t slot = 0; strip && slot < strip->plugInSlots.size(); ++slot) {
        if (CPlugIn* plugIn = strip->plugIn(slot))
            frames += plugIn->PlugInfo(kInfoLatency);
    }
    return frames;
}

// ---- Strip settings ------------------------------------------------------------------------------------------------

namespace {

// Takes the data by value, so clearing the input changes only what is written, not the strip.
// Device and bus inputs are kept.
std::vector<uint8_t> settingOf(StripData data, const std::string& category)
{
    // Where the setting is loaded, this instrument strip may not exist.
    if (auto& input = data.settings.input; input.kind == PnStripInput::Instrument)
        input = {};
    return writeStripSetting({std::move(data), category});
}

// Returns the setting in a form that fits the strip; nullopt if it is damaged or for another kind of strip.
std::optional<StripData> settingFor(const Strip* strip, std::span<const uint8_t> data, bool withRouting)
{
    // A null strip gives nullopt without reading the data, so callers may pass the result of
    // find() unchecked.
    auto setting = strip ? readStripSetting(data) : std::nullopt;
    // Instrument settings fit only instrument strips and the other way round. Other types may be
    // mixed: the setting of an audio strip can be loaded into an aux strip.
    if (!setting || (PnTypeOfInstance(setting->strip.instance) == kPnInstStrip) != strip->isInstrument())
        return std::nullopt;
    auto& settings = setting->strip.settings;
    settings.name = strip->settings.name;
    // Index 2 on a mono strip starts at device input 2. If a stereo setting made that strip
    // stereo, the same index would start at input 4, so the strip would hear another source.
    if (!withRouting) {
        settings.input = strip->settings.input;
        settings.output = strip->settings.output;
        // Keep the number of channels, too, as device inputs are counted in steps of it.
        if (settings.input.kind != PnStripInput::None)
            settings.numChannels = strip->settings.numChannels;
    }
    // The strip is only a member of the local optional, so it would be copied without an explicit
    // move.
    return std::move(setting->strip);
}

}  // namespace

std::vector<uint8_t> PnStripGetData(PNDOCUMENT document, int32_t instance, const std::string& category)
{
    // During a comparison, dataOf still gives the strip's own settings; heardDataOf below gives
    // those that are playing.
    const Strip* strip = find(document, instance);
    return strip ? settingOf(document->dataOf(*strip), category) : std::vector<uint8_t>();
}

std::vector<uint8_t> PnStripGetHeardData(PNDOCUMENT document, int32_t instance, const std::string& category)
{
    const Strip* strip = find(document, instance);
    return strip ? settingOf(document->heardDataOf(*strip), category) : std::vector<uint8_t>();
}

bool PnStripSetData(PNDOCUMENT document, int32_t instance, std::span<const uint8_t> data, bool withRouting)
{
    Strip* strip = find(document, instance);
    // Everything that can be refused is refused here, before the comparison is dropped or the
    // strip is touched.
    auto setting = settingFor(strip, data, withRouting);
    if (!setting)
        return false;
    // Ends a running comparison without restoring its saved sound, which would be outdated after
    // this. PnStripEndCompare then returns false.
    strip->own = nullptr;
    strip->live.forgetLoans();  // another sound is another one in all patches
    document->fill(*strip, std::move(*setting));
    return true;
}

bool PnStripReset(PNDOCUMENT document, int32_t instance)
{
    Strip* strip = find(document, instance);
    if (!strip)
        return false;
    // Name, icon, channels, input and output are carried over; plug-ins, sends and values start
    // out empty or at their defaults.
    StripData empty { instance, {}, {}, {}, {} };
    empty.settings.name = strip->settings.name;
    empty.settings.icon = strip->settings.icon;
    empty.settings.numChannels = strip->settings.numChannels;
    empty.settings.input = strip->settings.input;
    empty.settings.output = strip->settings.output;
    strip->own = nullptr;
    strip->live.forgetLoans();
    document->fill(*strip, std::move(empty));
    return true;
}

std::optional<PnStripDataInfo> PnGetStripDataInfo(std::span<const uint8_t> data)
{
    // No path gets into the result, so the paths are kept as stored.
    const auto setting = readStripSetting(data, StoredPaths::Keep);
    if (!setting)
        return std::nullopt;
    const auto& settings = setting->strip.settings;
    PnStripDataInfo info { PnTypeOfInstance(setting->strip.instance), settings.numChannels, settings.isInputBypassed,
        {}, setting->category };
    // Unused sends are left out, and the others keep their order without being merged: buses 3,
    // none and 3 give 3, 3.
    for (const auto& send : settings.sends) {
        if (send.bus >= 0)
            info.sendBuses.push_back(send.bus);
    }
    return info;
}

std::optional<int32_t> PnGetStripDataType(std::span<const uint8_t> start)
{
    const auto instance = instanceInStripSetting(start);
    return instance ? std::optional(PnTypeOfInstance(*instance)) : std::nullopt;
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

bool PnStripBeginCompare(PNDOCUMENT document, int32_t instance, std::span<const uint8_t> data)
{
    Strip* strip = find(document, instance);
    // A second comparison is refused while one is running, as it would take the place of the saved
    // own sound.
    auto setting = strip && !strip->own ? settingFor(strip, data, false) : std::nullopt;
    if (!setting)
        return false;
    // Has to be read before fill() replaces the sound, or the strip's own settings would be lost.
    auto own = std::make_unique<Strip::OwnSound>(document->dataOf(*strip));
    // The token keeps the own sound's instruments loaded while the other one plays, so that going
    // back need not wait for them.
    own->instruments = PnRuntime::shared().instruments.keep(instrumentPaths(own->data));
    // Copied first, because the setting is moved away in the next step.
    own->valuesToCompare = setting->values;
    document->fill(*strip, std::move(*setting));
    // Attached only after the fill, so the strip does not count as comparing until the other sound
    // is in place.
    strip->own = std::move(own);
    strip->live.forgetSets();
    return true;
}

bool PnStripEndCompare(PNDOCUMENT document, int32_t instance)
{
    Strip* strip = find(document, instance);
    if (!strip || !strip->own)
        return false;
    // The moves are collected and the own data read while `own` is still set, as both depend on
    // it.
    document->takeMoves(*strip);
    auto data = document->dataOf(*strip);
    const auto own = std::move(strip->own);  // keeps its instruments loaded until they are in use again
    document->fill(*strip, std::move(data));
    // Applied after the fill, which would otherwise overwrite them. The key holds slot and
    // parameter: an entry (2, 5) with value 40 sets parameter 5 of slot 2 to 40.
    for (const auto& [place, value] : own->movedParams)
        document->setParam(*strip, place.first, place.second, value);
    return true;
}

bool PnInsertIsOnlyCompared(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    // `own` is tested before comparesPlugIn, which dereferences it. True if the slot is filled now
    // but was empty, or held a different plug-in, in the strip's own sound.
    const Strip* strip = find(document, instance);
    return strip && strip->own && slot >= 0 && slot < kPnNumSlots && strip->plugInSlots[size_t(slot)]
        && !strip->comparesPlugIn(size_t(slot));
}

std::pair<std::vector<uint8_t>, bool> PnInsertTakeCompared(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    // Also ensures that the strip, its `own` and the plug-in in the slot are there, so the lines
    // below use them unchecked.
    if (!PnInsertIsOnlyCompared(document, instance, slot))
        return {};
    const Strip& strip = *find(document, instance);
    StripData& own = strip.own->data;
    // Puts the heard plug-in's data into the own sound and hands back what was there, which is
    // null for an empty slot and then gives empty bytes.
    const auto former = std::exchange(own.plugInSlots[size_t(slot)], strip.plugInSlots[size_t(slot)]->data());
    const uint32_t bit = 1U << slot;
    // Has to be read before the bit is replaced. For slot 3 the bit is 8: with own bits 1010 and
    // heard bits 0000, the result is true and the own bits become 0010, so the other slots keep
    // their state.
    const bool wasBypassed = own.values.bypassed & bit;
    own.values.bypassed = (own.values.bypassed & ~bit) | (strip.live.values().bypassed & bit);
    return {former ? writePlugInSetting(*former) : std::vector<uint8_t>(), wasBypassed};
}

std::shared_ptr<void> PnKeepInstruments(std::span<const uint8_t> data)
{
    // Data that cannot be read give a null token, which keeps nothing loaded.
    const auto setting = readStripSetting(data);
    return setting ? PnRuntime::shared().instruments.keep(instrumentPaths(setting->strip)) : nullptr;
}
