/*
 * Plays an instrument as a plug-in of the host, which sets controls on one thread while real-time
 * threads call Process. Control values go into m_values, where the real-time side reads them, and
 * didSetControl then performs side effects such as changing the instrument. To replace an
 * instrument, m_instrument is cleared, passes in progress are waited for, and then the old one is
 * released; Process picks up the follow-up work through m_mustReset and m_hasNewInstrument. Load
 * must create m_player before Process can play. With an extension, MIDI events wait in
 * m_extensionEvents and reach the player through VSLReturn.
 */
#include "kxaudioengine/Sampler/MDSampler.h"

#include <algorithm>
#include <new>
#include <utility>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/PlugIns/WorkAside.h"
#include "kxaudioengine/Sampler/Controls/TextEntry.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/MDSamplerPrefs.h"
#include "kxaudioengine/Sampler/MDSamplerViewCallbacks.h"
#include "kxaudioengine/Sampler/VSL.h"

namespace {

// Categories 1 to 10 of the constructor become m_category 7 to 16, and this offset is subtracted
// again to index the names.
constexpr Long kFirstCategory = 7;
constexpr const char* kCategoryNames[] = { "Piano", "Strings", "Voice", "Tuned Percussion", "Horns",
                                           "Woodwind", "Guitar", "Bass", "Drum Kits", "Sound Effects" };
constexpr short kShortName = 9;  // buffers up to this size get short names
constexpr short kShortValue = 13;
// Load reserves this room, so that MidiEvent can add events without making the queue grow.
constexpr size_t kMostExtensionEvents = 512;
constexpr float kSoftExpression = 0.502201F;

// All samplers, and the highest value of their instrument control. Host thread.
std::vector<MDSampler*> s_samplers;
Long s_lastInstrument = -1;

MDSamplerInstManager* instruments() { return CMDPelionInterface::GetMDSamplerInstManager(); }

struct Default {
    int control;
    // The control's own value, not its position counted from the minimum.
    Long value;
};
// By default, velocity selects samples, and the modulation wheel controls vibrato.
constexpr Default kDefaults[] = {
    { slotControl(0, kSlotDestination), kDestSampleSelect },
    { slotControl(0, kSlotSource), kSourceVelocity },
    { slotControl(0, kSlotAmount), 1000 },
    { slotControl(0, kSlotAmountVia), 1000 },
    { slotControl(1, kSlotDestination), kDestPitch },
    { slotControl(1, kSlotSource), kSourceLFO1 },
    { slotControl(1, kSlotVia), 1 },
    { slotControl(1, kSlotAmountVia), 343 },
};

// The instrument for samplers without one: 440 Hz at key 69.
const CSamplerInst* makeSineInstrument()
{
    auto* sine = new CSamplerInst(false);
    auto* file = sine->AddObject(std::make_unique<CSamplerFile>());
    file->SetSineWave();
    auto* zone = sine->AddObject(std::make_unique<CSamplerZone>(0));
    zone->file = file;
    zone->data.rootKey = 69;
    zone->data.volume = -3;
    zone->data.sampleEnd = file->data.length;
    zone->data.loopEnd = file->data.length;
    zone->data.loopFlags = kLoopOn;
    // This reference is never given back, which keeps the instrument alive for the samplers that
    // share it.
    sine->IncRefCount(false);
    return sine;
}

// created when the first sampler is loaded, and never destroyed
const CSamplerInst* s_sineInstrument = nullptr;

}  // namespace

MDPlug* NewSampler(int isSideChainReserved, int category)
{
    return new (std::nothrow) MDSampler(isSideChainReserved, category);
}

MDSampler::MDSampler(int isSideChainReserved, int category, Long variant)
    : m_hasSideChain(!isSideChainReserved), m_category(category < 1 ? 0 : category - 1 + kFirstCategory),
      m_variant(variant), m_reader(ZoneMatrix::players())
{
    typeCode = bytes::fourCC("SAM1");
    makerCode = bytes::fourCC("TRVA");
    controlCount = isCategory() ? kNumSamplerControls : kNumSamplerControls - 1;
    isGenerator = 1;
    // Added in front, so a search for a sampler that plays a given instrument finds the newest one
    // first.
    s_samplers.insert(s_samplers.begin(), this);
    m_values.set(kControlInstrument, -1);
    setDefaults();
}

MDSampler::~MDSampler()
{
    UnLoad();
    std::erase(s_samplers, this);
}

// ---- all samplers

int MDSampler::IsInstrumentInUse(const CSamplerInst* instrument)
{
    return int(std::ranges::count(s_samplers, instrument, &MDSampler::instrument));
}

bool MDSampler::DetachInstrumentAndReloadLater(const CSamplerInst* instrument)
{
    bool isDetached = false;
    for (auto* sampler : s_samplers) {
        // A null instrument would otherwise match the samplers that have none.
        if (!instrument || sampler->instrument() != instrument)
            continue;
        const Long index = sampler->ownControl(kControlInstrument);
        sampler->setOwnControl(kControlInstrument, 0);
        // Must follow the line above, because changeInstrument sets m_reloadIndex to 0. A positive
        // value is the position to restore, which LoadFrozenInstruments or Idle does.
        sampler->m_reloadIndex = index;
        isDetached = true;
    }
    return isDetached;
}

void MDSampler::LoadFrozenInstruments()
{
    for (auto* sampler : s_samplers) {
        // m_reloadIndex is still set while the instrument is replaced, which tells
        // replaceInstrument to keep the sampler's controls instead of taking those of the
        // instrument.
        if (sampler->m_reloadIndex > 0)
            sampler->setOwnControl(kControlInstrument, sampler->m_reloadIndex);
    }
}

void MDSampler::UpdateNumInstruments()
{
    if (auto* manager = instruments())
        s_lastInstrument = std::max(manager->GetInstrumentCount() - 1, -1);
}

void MDSampler::RecallDefaultSettingsForInstrument(const CSamplerInst* instrument)
{
    auto* manager = instruments();
    const Long index = manager ? manager->GetInstrumentIndex(const_cast<CSamplerInst*>(instrument), 1) + 1 : 0;
    for (auto* sampler : s_samplers) {
        // Includes samplers that wait to reload the instrument. Index 0 is excluded, because
        // m_reloadIndex is also 0 in samplers that wait for nothing.
        if (sampler->instrument() == instrument || (index > 0 && sampler->m_reloadIndex == index))
            sampler->RecallParamFromInstrument(instrument);
    }
}

// ---- names and facts

Long MDSampler::PlugName(short size, char* name)
{
    copyText(isCategory() ? kCategoryNames[m_category - kFirstCategory] : "OVT24", size, name);
    return 0;
}

Long MDSampler::PlugMenuName(short size, char* name)
{
    if (isCategory())
        return PlugName(size, name);
    copyText("OVT24  (Sampler)", size, name);
    return 0;
}

Long MDSampler::PlugInfo(short selector)
{
    constexpr short kIsSampler = 527, kCategory = 530;
    switch (selector) {
    case kInfoHasEditor: return m_view != nullptr;
    case kInfoIsInstrument:
    case kIsSampler: return 1;
    case kCategory: return m_category;
    case kInfoSoftExpression: return hasSoftExpression();
    case kInfoNumConfigurations: return isPlain() ? 9 : 1;
    case kInfoNumVoices: return m_player ? m_player->numVoicesRendered.get() : 0;
    default: return MDPlug::PlugInfo(selector);
    }
}

std::string MDSampler::PlugInfoText(short selector)
{
    if (selector != kInfoFileName)
        return MDPlug::PlugInfoText(selector);
    if (const auto* played = instrument())
        return played->GetFileName();
    return m_reloadIndex > 0 ? m_missingName : std::string();
}

// A foot controller opens and closes some of the instrument's groups.
bool MDSampler::hasSoftExpression() const
{
    constexpr int8_t kFootController = 4;
    const auto* played = instrument();
    if (!played || (played->fileContext == 0 && !(played->header.flags & kInstSoftExpression)))
        return false;
    return std::ranges::any_of(played->all<CSamplerGroup>(), [](const CSamplerGroup& group) {
        // The shift binds tighter than the bit test: the group must be selected by a controller,
        // and that controller must be number 4.
        return (group.selectMask & 1U << kSelectByController) && group.data.selectController == kFootController;
    });
}

Long MDSampler::GetNumBuses(Long configuration, Long ofInput)
{
    if (!isPlain())
        return ofInput ? 0 : 1;
    constexpr Long kMultiOutput = 2;
    // A plain sampler has two inputs, of which Process uses bus 1 as side chain. The multi-output
    // configuration has 5 stereo and 6 mono outputs, which makes 11.
    return ofInput ? 2 : configuration == kMultiOutput ? 11 : 1;
}

// Configurations: mono, stereo, five stereo and six mono outputs, then the surround formats.
Long MDSampler::GetBusFormat(Long configuration, Long ofInput, Long bus)
{
    if (!isPlain())
        return ofInput ? kBusUnknown : kBusStereo;
    if (ofInput)
        return bus == 0 ? kBusUnknown : configuration == 0 ? kBusMono : kBusStereo;
    switch (configuration) {
    case 0: return kBusMono;
    case 1: return kBusStereo;
    case 2: return bus < kNumStereoOutputs ? kBusStereo : kBusMono;
    // From 3 on, the number of a configuration is also the number of its surround format.
    default: return configuration > 2 && configuration < kNumBusFormats ? configuration : Long(kBusUnknown);
    }
}

// ---- controls

std::string MDSampler::GetControlNameConstPtr(int control, bool isShort) const
{
    if (!isSamplerControl(control))
        return {};
    if (isCategory()) {
        switch (control) {
        case kControlInstrument: return "Instrument";
        case kControlVolume: return "Volume";
        case kControlEnv2Attack: return "Attack";
        case kControlEnv2Release: return "Release";
        case kControlCutoffOnOff: return "Cutoff";
        default: break;
        }
    }
    const auto& info = gSamplerControl[size_t(control)];
    return isShort ? info.shortName : info.name;
}

Long MDSampler::GetControlName(short control, short size, char* name)
{
    copyText(GetControlNameConstPtr(control, size <= kShortName), size, name);
    return 0;
}

Long MDSampler::GetControlPath(short control, short size, char* path)
{
    copyText(isSamplerControl(control) && !isCategory() ? gSamplerControl[size_t(control)].path : "", size, path);
    return 0;
}

Long MDSampler::GetControlUnit(short control, short size, char* unit)
{
    copyText(isSamplerControl(control) ? samplerUnit(m_values, control) : "", size, unit);
    return 0;
}

Long MDSampler::GetControlFlags(short control)
{
    return isCategory() && m_view ? m_view->GetFaderFlags(control) : GetControlFlagsSub(control);
}

Long MDSampler::GetControlFlagsSub(short control)
{
    constexpr uint32_t kOnlyForCategories = ControlFlag::Hidden | ControlFlag::Unavailable;
    if (!isSamplerControl(control))
        return 0;
    const bool isHidden = control == kControlCutoffOnOff && isPlain();
    return Long(gSamplerControl[size_t(control)].flags + (isHidden ? kOnlyForCategories : 0));
}

Long MDSampler::GetControlValueLimit(short control)
{
    if (!isSamplerControl(control))
        return 0;
    const auto& info = gSamplerControl[size_t(control)];
    if (control == kControlInstrument) {
        // The list may have grown since the last call. With 20 instruments the last index is 19,
        // and with a minimum of -1 for no instrument the highest position is 20.
        UpdateNumInstruments();
        return s_lastInstrument - info.minimum;
    }
    if (control == kControlOptions)
        return instruments() ? std::max(instruments()->GetOptionCount(), 0) : info.maximum;
    return info.maximum - info.minimum;
}

Long MDSampler::GetControlValueDefault(short control)
{
    if (!isSamplerControl(control))
        return 0;
    return gSamplerControl[size_t(control)].defaultValue - gSamplerControl[size_t(control)].minimum;
}

Long MDSampler::GetControlValue(short control)
{
    updateVelocityCurve();
    if (!isSamplerControl(control))
        return MDPlug::GetControlValue(control);
    // The manager's list can change, so the index is looked up again and the stored value
    // corrected. During a change instrument() is null for a while, and the stored value, which is
    // already the new one, is used instead.
    if (control == kControlInstrument && !m_isChangingInstrument) {
        auto* manager = instruments();
        const Long index = manager && instrument() ? manager->GetInstrumentIndex(instrument(), 1) : -1;
        if (index != m_values[control]) {
            m_values.set(control, index);
            UpdateNumInstruments();
        }
        return index + 1;
    }
    const auto& info = gSamplerControl[size_t(control)];
    return std::clamp<Long>(m_values[control], info.minimum, std::max<Long>(info.minimum, info.maximum)) - info.minimum;
}

void MDSampler::updateVelocityCurve()
{
    auto* preferences = CMDPelionInterface::GetMDSamplerPrefs();
    const Long curve = preferences ? preferences->GetVelocityCurve() : m_values.velocityCurve.get();
    if (curve == m_values.velocityCurve)
        return;
    m_values.velocityCurve = curve;
    m_values.didChange();
}

Long MDSampler::SetControlValue(short control, Long position)
{
    return SetControlValueSub(control, position, m_view.get());
}

Long MDSampler::setOwnControl(short control, Long position)
{
    // The qualified call takes the number as one of the sampler's own controls, even where a
    // derived class numbers its controls differently.
    return MDSampler::SetControlValueSub(control, position, m_view.get());
}

// `position` counts from 0, and adding the control's minimum gives the stored value. The order
// matters: the partner in a pair is adjusted, then the value is stored, and then side effects run,
// which may put the control back to its default. The fader moves last.
Long MDSampler::SetControlValueSub(short control, Long position, CSamplerView* view)
{
    if (!isSamplerControl(control))
        return MDPlug::SetControlValue(control, position);
    const auto& info = gSamplerControl[size_t(control)];
    Long highest = info.maximum;
    if (control == kControlInstrument)
        highest = s_lastInstrument;
    else if (control == kControlOptions)
        highest = MDSampler::GetControlValueLimit(control);
    // 64 bits keep a position near the limit of Long from overflowing, so that the test below sees
    // the true sum.
    const int64_t wanted = int64_t(position) + info.minimum;
    if (wanted < info.minimum || wanted > highest)
        return kParamErr;

    const auto value = Long(wanted);
    int slot = 0;
    SlotControl kind {};
    const bool isOfSlot = isSlotControl(control, slot, kind);
    const bool isSource = control == kControlHoldVia || (isOfSlot && (kind == kSlotSource || kind == kSlotVia));
    const bool isDestination = isOfSlot && kind == kSlotDestination;
    if ((isSource && !isSlotSource(value)) || (isDestination && !isSlotDestination(value)))
        return 0;  // gaps in the list
    // Done before the value is stored, so that a real-time reader doesn't meet the pair in the
    // wrong order: with 20 and 50, setting the first to 60 raises the second to 60 beforehand.
    keepPairInOrder(control, value);
    m_values.set(control, value);
    didSetControl(control, value);
    if (view && !(info.flags & kControlMovesNoFader))
        view->SetFaderPos(control, editorPositionOf(control, position));
    return 0;
}

// The value of a pair's first control never exceeds that of the second.
void MDSampler::keepPairInOrder(int control, Long value)
{
    // 0 means that the control has no partner. A higher number for the partner means that
    // `control` is the first of the pair. The partner is changed here without its side effects or
    // a fader movement.
    const int other = gSamplerControl[size_t(control)].pairedControl();
    if (other != 0 && (other > control ? m_values[other] < value : m_values[other] > value))
        m_values.set(other, value);
}

// Handles side effects of a control change. The real-time thread reads values by itself.
void MDSampler::didSetControl(int control, Long value)
{
    const auto setOther = [&](SamplerControl other, Long otherValue) { SetAbsControlValue(other, otherValue); };
    // Controls that act as buttons fall back to their default. The value is stored directly, so
    // this doesn't lead back into didSetControl.
    const auto backToDefault = [&] { m_values.set(control, gSamplerControl[size_t(control)].defaultValue); };
    switch (control) {
    case kControlInstrument: return changeInstrument(instruments() ? instruments()->GetInstrumentAt(value) : nullptr);
    case kControlEdit:
        if (value == 1 && instruments() && instrument())
            instruments()->OpenInstrumentEditor(instrument());
        return backToDefault();
    case kControlOptions:
        if (instruments())
            instruments()->PerformOption(value, this);
        return backToDefault();
    // This just notes the direction in the player; Idle changes the instrument later.
    case kControlPrevInstrument:
    case kControlNextInstrument:
        if (value == 1 && m_player)
            m_player->instrumentStep = control == kControlPrevInstrument ? -1 : 1;
        return backToDefault();
    case kControlLevelFixed:
    case kControlLevelVelocity: return updateVelocityCurve();
    default: break;
    }
    if (isPlain())
        return;
    // One control follows another here: kControlCutoffOnOff sets the cutoff, and the cutoff turns
    // the filter on if it is below its maximum, or off at full cutoff. The chain ends there, as
    // the filter has no follower.
    const Long fullCutoff = gSamplerControl[kControlCutoff].maximum;
    if (control == kControlEnv2Attack)
        setOther(kControlEnv2AttackVelocity, value);
    else if (control == kControlCutoff)
        setOther(kControlFilter, value < fullCutoff);
    else if (control == kControlCutoffOnOff)
        setOther(kControlCutoff, value);
}

void MDSampler::SetAbsControlValue(int control, Long value)
{
    // Instrument and options are excluded, because setting them would load an instrument or
    // perform an option. Other values out of range are silently ignored below.
    if (!isSamplerControl(control) || control == kControlInstrument || control == kControlOptions)
        return;
    const auto& info = gSamplerControl[size_t(control)];
    if (value >= info.minimum && value <= info.maximum)
        setOwnControl(short(control), value - info.minimum);
}

void MDSampler::setDefaults()
{
    for (int control = kControlInstrument + 1; control < kNumSamplerControls; ++control) {
        const auto* own = std::ranges::find(kDefaults, control, &Default::control);
        const Long usual = gSamplerControl[size_t(control)].defaultValue;
        // Goes through the normal path, so the rules for pairs and dependent controls also hold
        // for defaults.
        SetAbsControlValue(control, own != std::end(kDefaults) ? own->value : usual);
    }
}

std::string MDSampler::instrumentText(Long value) const
{
    auto name = instruments() ? instruments()->GetInstrumentName(value) : std::string();
    if (name.empty() && m_missingName.empty())
        return "---";
    // An instrument that was detached and is to be reloaded isn't reported as missing.
    if (name.empty())
        name = (m_reloadIndex > 0 ? "" : "MISSING: ") + m_missingName;
    name.resize(withoutInstrumentExtension(name).size());
    return name;
}

std::string MDSampler::valueText(int control, Long value, bool isShort) const
{
    if (control == kControlInstrument)
        return instrumentText(value);
    if (control == kControlOptions)
        return instruments() ? instruments()->GetOptionName(value) : std::string();
    return samplerValueText(m_values, control, value, { isShort, m_hasSideChain });
}

Long MDSampler::GetControlValueString(short control, Long position, short size, char* text)
{
    if (!isSamplerControl(control))
        return MDPlug::GetControlValueString(control, position, size, text);
    const auto& info = gSamplerControl[size_t(control)];
    // The table's maximum doesn't apply to the instrument and the options, whose number depends on
    // the manager.
    const Long highest = control == kControlInstrument || control == kControlOptions ? INT32_MAX : info.maximum;
    const auto value = Long(std::clamp<int64_t>(int64_t(position) + info.minimum, info.minimum, highest));
    copyText(valueText(control, value, size <= kShortValue), size, text);
    return 0;
}

Long MDSampler::GetControlValueFromString(short control, const std::string& text, Long& position)
{
    position = 0;
    if (!isSamplerControl(control))
        return -1;
    const Long minimum = gSamplerControl[size_t(control)].minimum;
    const auto found = positionOfText(text, GetControlValueLimit(control),
                                      [&](Long at) { return valueText(control, at + minimum, false); });
    position = found.value_or(0);
    return found ? 0 : -1;
}

void MDSampler::setPresetController(SamplerValues::PresetController controller)
{
    m_values.presetController = controller;
    m_values.didChange();
}

// ---- the editor

void* MDSampler::MakeEditorNSView(Long kind, TGroupID) { return m_view ? m_view->MakeEditorNSView(kind) : nullptr; }

void MDSampler::CloseEditor()
{
    if (m_view)
        m_view->CloseEditor();
}

void MDSampler::SetAutomationCallBack(AutomationCallback callback, void* refCon)
{
    m_automationListener = { callback, refCon };
}

// ---- the extension. It has one client for each instrument; other samplers play that instrument without it

void MDSampler::VSLModeChangedForInstrument(const CSamplerInst* instrument)
{
    // The newest sampler with this instrument becomes the client. Null is excluded below, because
    // it would match samplers without an instrument.
    const auto found = std::ranges::find(s_samplers, instrument, &MDSampler::instrument);
    if (instrument && found != s_samplers.end())
        (*found)->attachToExtension(*instrument);
}

void MDSampler::attachToExtension(const CSamplerInst& played)
{
    if (played.vslHandle)
        gVSL_Interface.load()->VSLSetClient(played.vslHandle, this, m_sampleRate, &VSLReturn);
}

// Detaches the sampler from an instrument.
void MDSampler::releaseInstrument(CSamplerInst& played)
{
    // m_instrument must already have been cleared. Passes that began before may still use the
    // instrument, and this returns once they have ended; without it the last reference could go
    // while a voice reads samples. It must not be called within a pass, which would wait for
    // itself.
    ZoneMatrix::players().wait();
    if (const auto* vsl = gVSL_Interface.load(); played.vslHandle && vsl->VSLGetClient(played.vslHandle) == this) {
        // The client is removed first, and then another sampler with the same instrument can take
        // over. This sampler isn't found again, as its m_instrument is null.
        vsl->VSLSetClient(played.vslHandle, nullptr, kVSLRateWithoutClient, &VSLReturnNothing);
        VSLModeChangedForInstrument(&played);
    }
    // Comes last, since the instrument may be gone afterwards.
    played.DecRefCount();
}

void MDSampler::VSLReturn(void* sampler, const OVTMidiEvent* event)
{
    if (sampler && event) {
        static_cast<MDSampler*>(sampler)->m_player->addEvent(
            { .time = event->time, .status = event->status, .data1 = event->data1, .data2 = event->data2 });
    }
}

void MDSampler::playExtension(const CSamplerInst* played, Long position, Long frames)
{
    const auto* vsl = gVSL_Interface.load();
    // Null unless this sampler is the instrument's client. Waiting events then go to the player,
    // so nothing stays in the queue when the extension is lost.
    void* handle = played && played->vslHandle && vsl->VSLGetClient(played->vslHandle) == this ? played->vslHandle
                                                                                               : nullptr;
    std::erase_if(m_extensionEvents, [&](const MidiRegion& event) {
        if (!handle || event.kind() == midi::EngineCommand) {
            m_player->addEvent(event);
            return true;
        }
        // Late events are due at once. With blocks of 512 frames, an event 600 frames away stays
        // in the queue and is sent in the next block at frame 88.
        const Long wait = std::max(framesUntil(event.time, position), 0);
        const OVTMidiEvent due {advanced(position, wait), event.status, event.data1, event.data2};
        if (wait < frames)
            vsl->VSLEvent(handle, &due);
        return wait < frames;
    });
    // Comes after the events, so that the extension has them when it computes this block.
    if (handle)
        vsl->VSLProcess(handle, position, frames);
}

// ---- the instrument

void MDSampler::changeInstrument(CSamplerInst* next)
{
    auto* before = instrument();
    if (next != before) {
        // If workAside doesn't take the change, it runs right here. The lambda refers to local
        // variables, so it must have run by the time this method returns.
        const auto change = [&] { replaceInstrument(before, next); };
        if (!workAside(*this, change))
            change();
        needsControllers = true;
        if (instruments())
            instruments()->InstrumentSwitched(before, instrument(), this);
    }
    // Cleared last, because replaceInstrument uses it to recognise a reload. It is also cleared if
    // the instrument stays the same.
    m_reloadIndex = 0;
}

void MDSampler::replaceInstrument(CSamplerInst* before, CSamplerInst* next)
{
    // Set before m_instrument is cleared, so that Process doesn't play the sine between two
    // instruments. If no instrument follows, it stays false and the sine takes over.
    m_isChangingInstrument = next != nullptr;
    m_instrument = nullptr;
    m_mustReset = true;
    m_firstExpression = 1.0F;
    m_hasNewInstrument = true;
    if (before)
        releaseInstrument(*before);
    if (next && next->IncRefCount(true)) {
        const bool isReloaded = m_reloadIndex > 0;
        m_missingName.clear();
        attachToExtension(*next);
        // From here on real-time threads can play the instrument, so its reference and the
        // extension must be ready.
        m_instrument = next;
        if (!isReloaded)
            RecallParamFromInstrument(next);
        if (hasSoftExpression()) {
            // hasSoftExpression looks at the current instrument, so it can't be asked earlier.
            // Process may have used up the first request with an expression of 1, hence the flag
            // is set again, after the value.
            m_firstExpression = kSoftExpression;
            m_hasNewInstrument = true;
        }
    }
    m_isChangingInstrument = false;
}

Long MDSampler::Idle()
{
    // Carries out the step that didSetControl left in the player. It is reset before the change; a
    // step beyond the first or last instrument is rejected by SetControlValueSub and has no
    // effect.
    if (const Long step = m_player ? m_player->instrumentStep.get() : 0; step != 0) {
        m_player->instrumentStep = 0;
        setOwnControl(kControlInstrument, ownControl(kControlInstrument) + step);
    }
    if (m_reloadIndex > 0 && flags == 0)
        setOwnControl(kControlInstrument, m_reloadIndex);
    // The instrument may have been renamed.
    if (auto* played = instrument(); played && std::exchange(played->wasMoved, false) && m_view)
        m_view->SetFaderPos(kControlInstrument, ownControl(kControlInstrument));
    return 0;
}

// ---- playing

Long MDSampler::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    UpdateNumInstruments();
    if (!s_sineInstrument)
        s_sineInstrument = makeSineInstrument();
    if (outputBusFormat[0] < kBusMono || outputBusFormat[0] >= kNumBusFormats)
        return kParamErr;
    const bool isSurround = outputBusFormat[0] > kBusStereo;
    try {
        // Sized for the larger of the two block sizes. Surround output gets the full number of
        // channel slots, since Process passes that many for such a bus.
        m_player = std::make_unique<SamplerPlayer>(m_values, sampleRate, std::max(blockSize, largestBlock),
                                                   isSurround ? kNumChannelSlots : outputChannels, isSurround);
    } catch (const std::bad_alloc&) {
        UnLoad();
        return kMemFullErr;
    }
    m_sampleRate = sampleRate;
    // A capacity above 0 later tells MidiEvent and WaitsForEvent that there is an extension.
    if (gVSL_Interface)
        m_extensionEvents.reserve(kMostExtensionEvents);
    // The view is made once and outlives UnLoad, so a reload keeps it.
    if (!m_view && !CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        m_view = std::make_unique<CSamplerView>(&MakeSamplerViewCallbacks, this, m_category, m_variant);
    setDefaults();
    return 0;
}

Long MDSampler::UnLoad()
{
    // The player goes first and without a wait, so the host must have stopped calling Process.
    m_player = nullptr;
    if (auto* played = m_instrument.exchange(nullptr))
        releaseInstrument(*played);
    return 0;
}

void MDSampler::SetIO(Long, Long outputs, Long configuration)
{
    MDPlug::SetIO(0, outputs, configuration);
    inPlace = 0;
}

void MDSampler::SetTempo(float tempo)
{
    m_values.tempo = tempo;
    m_values.didChange();
}

Long MDSampler::Prime()
{
    // This is a request: Process performs the reset at its next call, so the player's voices stay
    // with the thread that plays them.
    m_mustReset = true;
    m_extensionEvents.clear();
    if (m_player)
        m_player->dropEvents();
    if (const auto* played = instrument()) {
        for (auto& voices : played->playing.voicesOfKey)
            voices = 0;
    }
    return 0;
}

void MDSampler::TouchMemory()
{
    if (const auto* played = instrument())
        played->TouchSampleMemory();
}

bool MDSampler::WaitsForEvent() const
{
    const bool hasExtension = m_extensionEvents.capacity() > 0;  // the extension may play notes without an event
    // A pending reset or new instrument needs a call of Process even without events.
    return m_player && !hasExtension && !m_mustReset && !m_hasNewInstrument && m_player->waitsForEvent();
}

void MDSampler::MidiEvent(const MidiRegion* event, bool)
{
    // Without an extension the capacity is 0 and events go straight to the player. The same
    // happens when the queue is full, so the queue never grows, but such an event passes by the
    // extension.
    if (m_extensionEvents.size() < m_extensionEvents.capacity())
        m_extensionEvents.push_back(*event);
    else if (m_player)
        m_player->addEvent(*event);
}

void MDSampler::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position,
                        Long frames, Long, const float* centOffsets, eProcessLevel)
{
    if (!m_player || !outputs)
        return;
    // Keeps releaseInstrument waiting until this call has ended. m_instrument must therefore be
    // read inside the pass.
    const Pass pass(m_reader);
    // The plain test avoids a write in ordinary blocks. The flag is cleared before the reset, so a
    // request that arrives meanwhile is kept for the next block.
    if (m_mustReset && m_mustReset.exchange(false))
        m_player->reset();
    if (m_hasNewInstrument && m_hasNewInstrument.exchange(false))
        m_player->beginInstrument(m_firstExpression);
    const CSamplerInst* played = m_instrument.load();
    if (!played && !m_isChangingInstrument)
        played = s_sineInstrument;
    // Runs before the player, since it hands over events that may be due in this block.
    playExtension(played, position, frames);

    SamplerPlayer::Block block { .position = position, .frames = frames, .outputs = {}, .tuning = centOffsets };
    block.outputs.clearMask = ~uint64_t(0);
    size_t channel = 0;
    for (Long bus = 0; bus < outputs->numBuses; ++bus) {
        const auto& [format, channels] = outputs->buses[size_t(bus)];
        // Up to stereo, the number of the format is also its number of channels. Surround buses
        // have the full set of slots.
        const int numSlots = format <= kBusStereo ? int(format) : kNumChannelSlots;
        for (int slot = 0; slot < numSlots; ++slot) {
            // Buses lie one after another: with multiple outputs the five stereo buses take
            // channels 0 to 9 and the mono ones 10 to 15. Channels beyond the array are left out.
            if (channel < block.outputs.channels.size())
                block.outputs.channels[channel++] = channels[slot];
        }
    }
    if (inputs && inputs->numBuses > 1 && inputs->buses[1].channels)
        block.sideChain = inputs->buses[1].channels[0];
    extraOutputMask = m_player->process(block, played);
    hasProcessed = 1;
}
