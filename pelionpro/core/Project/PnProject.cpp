#include "pelionpro/core/Project/PnProject.h"

#include <algorithm>
#include <set>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Tuning/SamplerTuning.h"
#include "platform/base/Clock.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"

using namespace pelion;

PnProject::PnProject() : m_soloRouting(engineAccess::passes()) { PnRuntime::shared().projects.push_back(this); }

PnProject::~PnProject()
{
    setActiveProject(false);
    clear();
    auto& runtime = PnRuntime::shared();
    std::erase(runtime.projects, this);
    if (runtime.activeProject == this)
        runtime.activeProject = nullptr;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

namespace {

// The values of a strip's own sound while another one is compared: those that were moved since are the moved ones.
StripValues ownValues(const Strip& strip)
{
    StripValues own = strip.own->data.values;
    const StripValues &before = strip.own->valuesToCompare, now = strip.live.valuesToSave();
    const auto follow = [&](auto& value, const auto& valueBefore, const auto& valueNow,
                            std::initializer_list<int32_t> indices) {
        const auto wasSet = [&](int32_t index) { return strip.live.wasSet(index); };
        if (valueNow != valueBefore || std::ranges::any_of(indices, wasSet))
            value = valueNow;
    };
    follow(own.volume, before.volume, now.volume, {kPnVolume});
    follow(own.pan, before.pan, now.pan, {kPnPan});
    follow(own.expression, before.expression, now.expression, {kPnExpression});
    for (size_t send = 0; send < own.sends.size(); ++send) {
        if (strip.settings.sends[send].bus == strip.own->data.settings.sends[send].bus)
            follow(own.sends[send], before.sends[send], now.sends[send],
                {kPnSendVolume + int32_t(send), kPnSendMute + int32_t(send)});
    }
    uint32_t switched = before.bypassed ^ now.bypassed;
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        if (strip.live.wasSet(kPnBypass + int32_t(slot)))
            switched |= 1U << slot;
        if (!strip.comparesPlugIn(slot))
            switched &= ~(1U << slot);
    }
    own.bypassed = (own.bypassed & ~switched) | (now.bypassed & switched);
    own.isMuted = now.isMuted;
    own.isSoloed = now.isSoloed;
    return own;
}

}  // namespace

StripData PnProject::dataOf(const Strip& strip) const
{
    if (!strip.own)
        return heardDataOf(strip);
    StripData data = strip.own->data;
    data.settings.name = strip.settings.name;
    data.settings.icon = strip.settings.icon;
    data.settings.input = strip.settings.input;
    data.settings.output = strip.settings.output;
    data.settings.isInputBypassed = strip.settings.isInputBypassed;
    data.values = ownValues(strip);
    return data;
}

StripData PnProject::heardDataOf(const Strip& strip) const
{
    const std::lock_guard lock(PnRuntime::shared().streamLock);
    StripData data {strip.instance, strip.settings, strip.live.valuesToSave(), {}, strip.unknown};
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        if (strip.slots[slot])
            data.slots[slot] = strip.slots[slot]->data();
    }
    return data;
}

std::string PnProject::storedPath(const std::string& file) const
{
    const auto known = copies.find(file);
    if (known == copies.end())
        return presentPath(file);
    const auto& copy = known->second.path;
    if (copy.starts_with(path + '/'))
        return copy;  // in the concert itself, which may just be being written
    const auto folderOfCopies = std::filesystem::path(copy).parent_path();
    std::error_code error;
    const bool isCopyThere = isThere(copy);
    // The folder of another project may be inside this concert's folder.
    if (isCopyThere && std::filesystem::equivalent(folderOfCopies.parent_path(), ProjectFolder(path).path, error))
        return copy;
    const auto original = presentPath(file);
    return isCopyThere && !isThere(original) ? copy : original;
}

ProjectData PnProject::data() const
{
    PnRuntime::shared().lv2PlugIns.concertFolder = path;
    ProjectData data {song, {}, m_unknown, interfaceSettings, {}};
    data.song.meter = transport.meter;
    data.song.tuning = tuning.get();
    for (const auto& [instance, strip] : m_strips)
        data.strips.push_back(dataOf(*strip));
    return data;
}

void PnProject::setData(ProjectData data)
{
    clear();
    song = data.song;
    if (!PnIsTempo(song.tempo))
        song.tempo = SongData().tempo;
    transport.tempo = song.tempo;
    transport.meter = PnIsMeter(song.meter) ? song.meter : PnMeter();
    applyTempo();
    tuning.set(song.tuning);
    m_unknown = std::move(data.unknown);
    interfaceSettings = std::move(data.interfaceSettings);
    originals = std::move(data.originals);
    for (auto& strip : data.strips) {
        if (Strip* made = create(PnTypeOfInstance(strip.instance), PnIndexOfInstance(strip.instance)))
            fill(*made, std::move(strip));
    }
    updateSolo();
}

void PnProject::clear()
{
    const bool wasActive = m_isActive;
    setActiveProject(false);
    while (!m_strips.empty())
        remove(m_strips.begin()->first);
    song = {};
    copies.clear();
    originals.clear();
    knownFiles = {};
    transport.tempo = song.tempo;
    transport.meter = song.meter;
    m_unknown.clear();
    interfaceSettings.clear();
    setActiveProject(wasActive);
}

// ---- Strips --------------------------------------------------------------------------------------------------------

namespace {

// Closes the plug-ins' own windows, which can take some time.
void closeWindows(const Strip& strip)
{
    for (const auto& slot : strip.slots) {
        if (slot && slot->editing())
            slot->editing()->closeWindow();
    }
}

}  // namespace

Strip* PnProject::find(int32_t instance) const
{
    const auto found = m_strips.find(instance);
    return found == m_strips.end() ? nullptr : found->second.get();
}

PlugInSlot* pelion::slotAt(PNDOCUMENT document, int32_t instance, int32_t slot)
{
    const Strip* strip = document ? document->find(instance) : nullptr;
    return strip && slot >= 0 && slot < kPnNumSlots ? strip->slots[size_t(slot)].get() : nullptr;
}

LiveStrip* PnProject::live(int32_t instance) const
{
    const auto type = size_t(PnTypeOfInstance(instance));
    const auto index = size_t(PnIndexOfInstance(instance));
    return type < m_live.size() && index < kMostStrips ? m_live[type][index].load() : nullptr;
}

Strip* PnProject::create(int32_t type, int32_t index)
{
    if (index < 0 || index >= PnStripLimit(type) || find(PnInstance(type, index)))
        return nullptr;
    const auto hearsSource = [](const auto& entry) { return entry.second->hearsSource(); };
    const int32_t instance = PnInstance(type, index);
    auto& live = m_live[size_t(type)][size_t(index)];
    if (!live) {
        m_liveStrips.push_back(std::make_unique<LiveStrip>(type));
        live = m_liveStrips.back().get();
    }
    auto strip = std::make_unique<Strip>(instance, *live);
    if (strip->hearsSource() && std::ranges::count_if(m_strips, hearsSource) >= PnStripLimit(type))
        return nullptr;
    strip->live.forgetEvents();
    strip->live.setValues({});
    strip->live.panLaw = song.panLaw;
    strip->live.isActive = true;
    strip->live.setCutOff(false, nullptr);
    strip->live.numChannels = strip->settings.numChannels;
    strip->live.exists = true;
    if (strip->isSource() && type != kPnTunerStrip)
        strip->settings.output = { PnStripOutput::Outputs, 0 };

    const MidiLock lock;
    Strip& made = *(m_strips[instance] = std::move(strip));
    if (m_sound)
        m_sound->add(made);
    updateSolo();
    if (made.isInput())
        updateFeedbackWatches();
    return &made;
}

void PnProject::remove(int32_t instance)
{
    Strip* strip = find(instance);
    if (!strip)
        return;
    closeWindows(*strip);
    const MidiLock lock;
    m_feedbackWatches.erase(instance);
    if (m_sound)
        m_sound->remove(*strip);
    for (size_t slot = 0; slot < strip->slots.size(); ++slot)
        take(*strip, slot);
    strip->live.exists = false;
    const bool wasProtected = strip->isFeedbackProtected;
    if (strip->isInstrument())
        SamplerTuning::shared().keys.clear(PnIndexOfInstance(instance));
    m_strips.erase(instance);
    updateSolo();
    if (wasProtected)
        updateFeedbackWatches();
}

void PnProject::fill(Strip& strip, StripData data)
{
    strip.unknown = std::move(data.unknown);
    strip.live.takeValues(data.values);
    setNumChannels(strip, data.settings.numChannels);
    strip.settings = data.settings;
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        auto& plugIn = data.slots[slot];
        if (plugIn && strip.plugIn(slot) && strip.slots[slot]->takeOver(*plugIn)) {
            addFilesOf(*plugIn, knownFiles);
            strip.plugIn(slot)->SetControlValue(0, strip.isBypassed(slot));
        } else if (plugIn || strip.slots[slot]) {
            setPlugIn(strip, slot, std::move(plugIn));
        }
    }
    for (size_t send = 0; send < strip.settings.sends.size(); ++send)
        setSend(strip, send, strip.settings.sends[send]);
    setInput(strip, strip.settings.input);
    setOutput(strip, strip.settings.output);
    if (m_sound)
        strip.live.applyLevels(*PnRuntime::shared().audio.engine());
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void PnProject::setNumChannels(Strip& strip, int32_t count)
{
    if (strip.settings.numChannels == count)
        return;
    NewPlugIns fitting;
    makeFitting(strip, std::min(count, 2), fitting);
    strip.settings.numChannels = count;
    strip.live.numChannels = count;
    const MidiLock lock;
    replace(strip, std::move(fitting));
    if (m_sound) {
        m_sound->updateChannels(strip);
        m_sound->updateInput(strip);
    }
    updateSolo();  // a stereo strip hears other inputs of the device
}

void PnProject::setInput(Strip& strip, const PnStripInput& input)
{
    strip.settings.input = input;
    const MidiLock lock;
    if (m_sound)
        m_sound->updateInput(strip);
    updateSolo();
    if (strip.isFeedbackProtected)
        updateFeedbackWatches();
}

void PnProject::setInputBypassed(Strip& strip, bool isBypassed)
{
    strip.settings.isInputBypassed = isBypassed;
    if (m_sound)
        m_sound->updateInputBypass(strip);
}

void PnProject::setInputCut(Strip& strip, bool isCut)
{
    strip.isInputCut = isCut;
    if (m_sound)
        m_sound->updateInputBypass(strip);
}

void PnProject::setOutput(Strip& strip, const PnStripOutput& output)
{
    strip.settings.output = output;
    const MidiLock lock;
    if (m_sound)
        m_sound->updateOutput(strip);
    updateSolo();
}

void PnProject::setSend(Strip& strip, size_t send, const PnSend& value)
{
    strip.settings.sends[send] = value;
    strip.live.sendModes[send] = value.mode;
    const MidiLock lock;
    if (m_sound)
        m_sound->updateSend(strip, send);
    updateSolo();
}

void PnProject::setPanLaw(int32_t law)
{
    song.panLaw = law;
    for (const auto& [instance, strip] : m_strips) {
        strip->live.panLaw = law;
        if (m_sound)
            strip->live.applyLevels(*PnRuntime::shared().audio.engine());
    }
}

void PnProject::setTempo(double bpm)
{
    const bool isNew = song.tempo != bpm;
    transport.setTempo(song.tempo = bpm);
    applyTempo();
    if (isNew && callbacks.tempo)
        callbacks.tempo(bpm);
}

void PnProject::applyTempo()
{
    const std::lock_guard lock(PnRuntime::shared().streamLock);
    if (m_sound)
        PnRuntime::shared().audio.engine()->SetTempo(float(song.tempo));
}

void PnProject::setMetronome(const MetronomeSettings& settings)
{
    const MidiLock lock;
    if (settings.isOn != m_metronomeSettings.isOn)
        transport.setMetronomeOn(settings.isOn);
    m_metronomeSettings = settings;
    if (m_metronome)
        m_metronome->apply(settings);
}

void PnProject::setTuner(const TunerSettings& settings)
{
    if (settings == std::exchange(m_tunerSettings, settings))
        return;
    m_tuner = nullptr;
    updateTuner();
}

void PnProject::updateTuner()
{
    const MidiLock lock;
    if (!m_sound || !m_tunerSettings.isOn)
        m_tuner = nullptr;
    else if (!m_tuner)
        m_tuner = std::make_unique<Tuner>(*PnRuntime::shared().audio.engine(), m_tunerSettings, tunedFrequency);
}

void PnProject::updateFeedbackWatches()
{
    std::set<int32_t> wanted;
    for (const auto& [instance, strip] : m_strips) {
        const int32_t numChannels = std::min(strip->settings.numChannels, 2);
        const auto& input = strip->settings.input;
        if (!m_sound || !strip->isFeedbackProtected || input.kind != PnStripInput::DeviceInputs)
            continue;
        // Each input strip is a pair of device inputs.
        if (const auto pair = PnInstance(kPnInputStrip, input.index * numChannels / 2); find(pair))
            wanted.insert(pair);
    }
    const MidiLock lock;
    std::erase_if(m_feedbackWatches, [&](const auto& watch) { return !wanted.contains(watch.first); });
    for (const int32_t input : wanted) {
        if (!m_feedbackWatches.contains(input))
            m_feedbackWatches[input] = m_sound->watchForFeedback(*find(input));
    }
}

void PnProject::feedbackCame(Strip& input) const
{
    input.hasFeedback = true;
    if (callbacks.feedbackDetected)
        callbacks.feedbackDetected();
}

void PnProject::setActive(Strip& strip, bool isActive, int32_t milliseconds)
{
    const std::lock_guard lock(PnRuntime::shared().streamLock);
    CDriver* engine = m_sound ? PnRuntime::shared().audio.engine() : nullptr;
    strip.live.isActive = isActive;
    strip.fallsAsleepAt = isActive ? 0 : microsecondsNow() + uint64_t(std::max(milliseconds, 0)) * 1000;
    if (strip.live.values().isSoloed)
        applySolo(engine);
    if (isActive)
        strip.live.setCutOff(false, engine);
    if (isActive && m_sound)
        m_sound->wake(strip);
}

void PnProject::wakeAhead(std::span<const int32_t> instances)
{
    bool hasSleepers = false;
    for (const int32_t instance : instances) {
        const EnginePass pass;
        if (LiveStrip* strip = live(instance); strip && strip->exists && !strip->isActive) {
            strip->setCutOff(false, pass.engine());
            strip->begin();
            hasSleepers = hasSleepers || !strip->isAwake;
        }
    }
    if (!hasSleepers)
        return;
    const std::unique_lock lock(PnRuntime::shared().streamLock, std::chrono::milliseconds(20));
    if (!lock || !m_sound)
        return;
    // The patch may already be inactive again before the main thread is notified.
    constexpr uint64_t staysAwake = 60'000'000;
    for (const int32_t instance : instances) {
        if (Strip* strip = find(instance); strip && !strip->live.isActive) {
            strip->fallsAsleepAt = microsecondsNow() + staysAwake;
            m_sound->wake(*strip);
        }
    }
    m_sound->compile();
}

bool PnProject::setParam(Strip& strip, int32_t slot, int32_t index, int32_t value)
{
    if (slot >= 0) {
        CPlugIn* plugIn = slot < kPnNumSlots ? strip.plugIn(size_t(slot)) : nullptr;
        return plugIn && index > 0 && index <= INT16_MAX && plugIn->SetControlValue(short(index), value) == 0;
    }
    if (!strip.live.set(index, value, m_sound ? PnRuntime::shared().audio.engine() : nullptr))
        return false;
    if (index >= kPnBypass && index < kPnBypass + kPnNumSlots) {
        const std::lock_guard lock(PnRuntime::shared().streamLock);
        if (CPlugIn* plugIn = strip.plugIn(size_t(index - kPnBypass)))
            plugIn->SetControlValue(0, value != 0);
    }
    if (index == kPnSolo)
        applySolo(m_sound ? PnRuntime::shared().audio.engine() : nullptr);
    return true;
}

void PnProject::updateSolo()
{
    m_soloRouting.publish(std::make_unique<SoloRouting>(m_strips));
    applySolo(m_sound ? PnRuntime::shared().audio.engine() : nullptr);
}

void PnProject::applySolo(CDriver* engine) const
{
    if (const auto* routing = m_soloRouting.get())
        routing->apply(engine);
}

// ---- Plug-ins ------------------------------------------------------------------------------------------------------

bool PnProject::make(const Strip& strip, int32_t channels, PlugInSlot& plugIn)
{
    CDriver* engine = PnRuntime::shared().audio.engine();
    PnRuntime::shared().lv2PlugIns.concertFolder = path;
    if (!engine)
        return false;
    if (!plugIn.load(*engine, channels, strip.mayWiden())) {
        plugIn.playOn(transport);
        return false;
    }
    if (auto* node = dynamic_cast<Lv2Node*>(plugIn.plugIn()))
        node->transport = &transport;
    if (auto* node = dynamic_cast<MDPlugTovel*>(plugIn.plugIn()))
        node->songClock = &transport;
    plugIn.playOn(transport);
    return true;
}

void PnProject::makeFitting(const Strip& strip, int32_t channels, NewPlugIns& plugIns)
{
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        const auto isNew = plugIns.find(slot);
        const PlugInSlot* held = isNew == plugIns.end() ? strip.slots[slot].get() : isNew->second.get();
        if (!held || !held->plugIn())
            continue;
        const bool fits =
            held->inputChannels() == channels && (held->outputChannels() == channels || strip.mayWiden());
        if (isNew == plugIns.end() && !fits) {
            auto fitting = std::make_unique<PlugInSlot>(held->data());
            make(strip, channels, *fitting);
            held = (plugIns[slot] = std::move(fitting)).get();
        }
        if (held->plugIn())
            channels = held->outputChannels();
    }
}

void PnProject::replace(Strip& strip, NewPlugIns plugIns)
{
    for (auto& [slot, plugIn] : plugIns) {
        take(strip, slot);
        strip.slots[slot] = std::move(plugIn);
        if (strip.plugIn(slot))
            play(strip, slot);
    }
}

void PnProject::fitPlugIns(Strip& strip)
{
    NewPlugIns fitting;
    makeFitting(strip, strip.channelsAt(0), fitting);
    const MidiLock lock;
    replace(strip, std::move(fitting));
}

void PnProject::loadMissing()
{
    bool hasNews = false;
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->slots.size(); ++slot) {
            if (!strip->slots[slot] || strip->plugIn(slot)
                || !make(*strip, strip->channelsAt(slot), *strip->slots[slot]))
                continue;
            NewPlugIns fitting;
            makeFitting(*strip, strip->channelsAt(0), fitting);
            const MidiLock lock;
            play(*strip, slot);
            replace(*strip, std::move(fitting));
            hasNews = true;
        }
    }
    if (hasNews && callbacks.plugInsReloaded)
        callbacks.plugInsReloaded();
}

void PnProject::play(Strip& strip, size_t slot)
{
    strip.live.plugIns[slot] = strip.slots[slot]->live();
    if (m_sound)
        m_sound->insert(strip, slot);
}

// Removes the plug-in from the engine, once no thread uses it any more.
void PnProject::take(Strip& strip, size_t slot)
{
    if (!strip.plugIn(slot))
        return;
    strip.live.plugIns[slot] = nullptr;
    engineAccess::waitForOthers();
    if (m_sound)
        m_sound->take(strip, slot);
}

bool PnProject::setPlugIn(Strip& strip, size_t slot, std::optional<PlugInData> plugIn)
{
    if (plugIn)
        addFilesOf(*plugIn, knownFiles);
    auto next = plugIn ? std::make_unique<PlugInSlot>(std::move(*plugIn)) : nullptr;
    if (next)
        make(strip, strip.channelsAt(slot), *next);
    NewPlugIns plugIns;
    plugIns[slot] = std::move(next);
    makeFitting(strip, strip.channelsAt(0), plugIns);
    for (const auto& [replaced, with] : plugIns) {
        if (const auto& old = strip.slots[replaced]; old && old->editing())
            old->editing()->closeWindow();
    }
    const MidiLock lock;
    replace(strip, std::move(plugIns));
    return !strip.slots[slot] || strip.plugIn(slot);
}

// Only the first move can change the order: all others merely make room.
bool PnProject::changesOrder(std::span<const PnSlotMove> moves) const
{
    const auto& [from, to] = moves.front();
    if (from.instance != to.instance)
        return true;
    for (int32_t slot = 0; slot < kPnNumSlots; ++slot) {
        const auto move = std::ranges::find(moves, PnSlot {from.instance, slot}, &PnSlotMove::from);
        const int32_t after = move == moves.end() ? slot : move->to.slot;
        if (find(from.instance)->plugIn(size_t(slot)) && (slot < from.slot) != (after < to.slot))
            return true;
    }
    return false;
}

void PnProject::rearrange(std::span<const PnSlotMove> moves)
{
    const auto& [from, to] = moves.front();
    Strip& origin = *find(from.instance);
    Strip& target = *find(to.instance);
    // Plug-ins' own windows are embedded in the window of the old slot, so close them.
    for (const auto& [place, ignored] : moves) {
        if (auto* editing = find(place.instance)->slots[size_t(place.slot)]->editing())
            editing->closeWindow();
    }
    {
        const MidiLock lock;
        move(moves, origin, target);
    }
    fitPlugIns(origin);
    fitPlugIns(target);
}

void PnProject::move(std::span<const PnSlotMove> moves, Strip& origin, Strip& target)
{
    const auto& [from, to] = moves.front();
    const bool travels = m_sound && changesOrder(moves);
    if (travels)
        m_sound->take(origin, size_t(from.slot));

    std::vector<std::pair<std::unique_ptr<PlugInSlot>, bool>> lifted;
    for (const auto& move : moves) {
        Strip& strip = *find(move.from.instance);
        const auto slot = size_t(move.from.slot);
        lifted.emplace_back(std::move(strip.slots[slot]), strip.isBypassed(slot));
        strip.live.plugIns[slot] = nullptr;
        strip.live.set(kPnBypass + move.from.slot, 0, nullptr);
    }
    for (size_t i = 0; i < moves.size(); ++i) {
        Strip& strip = *find(moves[i].to.instance);
        const auto slot = size_t(moves[i].to.slot);
        strip.slots[slot] = std::move(lifted[i].first);
        strip.live.set(kPnBypass + moves[i].to.slot, lifted[i].second, nullptr);
        strip.live.plugIns[slot] = strip.slots[slot]->live();
    }

    if (travels) {
        m_sound->insert(target, size_t(to.slot));
        if (origin.isInstrument() && from.slot == 0)
            m_sound->updateFedStrips(origin);
    }
}

// ---- The engine ----------------------------------------------------------------------------------------------------

void PnProject::updateSound()
{
    CDriver* engine = PnRuntime::shared().audio.engine();
    const MidiLock lock;
    if (!m_isActive || !engine) {
        endListening();
        m_metronome = nullptr;
        m_sound = nullptr;
    } else if (!m_sound) {
        m_sound = std::make_unique<ProjectSound>(*engine, m_strips);
        m_metronome = std::make_unique<Metronome>(*engine, transport);
        m_metronome->apply(m_metronomeSettings);
    }
    applyTempo();
    updateTuner();
    updateFeedbackWatches();
}

void PnProject::endListening()
{
    m_tuner = nullptr;
    m_feedbackWatches.clear();
}

void PnProject::setActiveProject(bool isActive)
{
    if (m_isActive != isActive)
        PnRuntime::shared().audition.stop();  // auditions follow the transport of the active project
    m_isActive = isActive;
    tuning.setActive(isActive);
    updateSound();
}

void PnProject::engineDidStart()
{
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->slots.size(); ++slot) {
            if (strip->slots[slot] && make(*strip, strip->channelsAt(slot), *strip->slots[slot]))
                play(*strip, slot);
        }
    }
    updateSound();
    if (callbacks.plugInsReloaded)
        callbacks.plugInsReloaded();
}

void PnProject::engineWillStop()
{
    endListening();
    m_metronome = nullptr;
    m_sound = nullptr;
    transport.forgetRequests();
    for (const auto& [instance, strip] : m_strips) {
        strip->live.keepHeldNotes();
        for (size_t slot = 0; slot < strip->slots.size(); ++slot) {
            take(*strip, slot);
            if (strip->slots[slot])
                strip->slots[slot]->unload();
        }
    }
}

// Held notes and controllers must be sent again.
void PnProject::engineDidReset()
{
    for (const auto& [instance, strip] : m_strips) {
        strip->live.keepHeldNotes();
        strip->mustResume = strip->isInstrument() && strip->live.isAwake;
    }
}

bool PnProject::isPlaying() const
{
    return std::ranges::any_of(m_strips, [](const auto& entry) { return entry.second->isPlaying(); });
}

void PnProject::idle()
{
    reportChanges();
    reportTime();
    reportFeedback();
    if (const std::lock_guard lock(PnRuntime::shared().streamLock); m_sound)
        m_sound->idle();
    showProgress();
}

bool PnProject::instrumentCame(const std::string& file)
{
    bool isNewFailure = false;
    for (const auto& [instance, strip] : m_strips) {
        for (const auto& slot : strip->slots) {
            if (slot && slot->instrumentCame(file))
                isNewFailure = true;
        }
    }
    return isNewFailure;
}

void PnProject::showProgress()
{
    constexpr uint64_t interval = 50'000;
    const auto loading = PnRuntime::shared().instruments.progress();
    if (!callbacks.startupText || (loading.numWaiting == 0 && m_progressShown == 0))
        return;
    const uint64_t now = microsecondsNow();
    if (loading.numWaiting != 0 && now - m_progressShown < interval)
        return;
    m_progressShown = loading.numWaiting != 0 ? now : 0;
    callbacks.startupText({ loading.numWaiting != 0 ? 100 * loading.share : 100, loading.name });
}

namespace {

// While another sound is compared, the strip's own sound gets the parameter, too.
void moveOwnSound(Strip& strip, int32_t slot, int32_t index)
{
    constexpr int32_t triggers = ControlFlag::Momentary | ControlFlag::NotSaved;
    CPlugIn* plugIn = strip.own && slot >= 0 ? strip.plugIn(size_t(slot)) : nullptr;
    if (plugIn && index > 0 && strip.comparesPlugIn(size_t(slot))
        && !(plugIn->GetControlFlags(short(index)) & triggers))
        strip.own->movedParams[{slot, index}] = plugIn->GetControlValue(short(index));
}

}  // namespace

void PnProject::takeMoves(Strip& strip) const
{
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        const LivePlugIn* plugIn = strip.live.plugIns[slot];
        for (size_t index = 1; plugIn && index < plugIn->wasSet.size(); ++index) {
            if (plugIn->wasSet[index])
                moveOwnSound(strip, int32_t(slot), int32_t(index));
        }
    }
}

// Performs changes that events have left to the main thread, and reports all changes to the program.
void PnProject::reportChanges()
{
    std::vector<PnStripChange> changes;
    for (const auto& [instance, strip] : m_strips) {
        if (const int32_t delay = PnStripGetDelay(this, instance); std::exchange(strip->reportedDelay, delay) != delay)
            changes.push_back({instance, -1, kPnDelayChanged});
        strip->live.takeChanges([&](int32_t slot, int32_t index) {
            if (slot >= 0) {
                LivePlugIn& plugIn = *strip->live.plugIns[size_t(slot)].load();
                const int32_t value = plugIn.wanted[size_t(index)].exchange(LivePlugIn::kNothingWanted);
                if (value != LivePlugIn::kNothingWanted && !plugIn.setParam(index, value))
                    return;
            }
            changes.push_back({instance, slot, index});
            moveOwnSound(*strip, slot, index);
        });
    }
    if (!changes.empty() && callbacks.stripChange)
        callbacks.stripChange(changes);
    while (const auto change = parameterChanges.take()) {
        if (Strip* strip = find(change->instance); strip && change->hint == PnParameterChange::Touched)
            moveOwnSound(*strip, change->slot, change->index);
        if (callbacks.parameterChange)
            callbacks.parameterChange(*change);
    }
}

void PnProject::reportFeedback()
{
    std::vector<int32_t> inputs;
    for (const auto& [input, watch] : m_feedbackWatches) {
        if (watch && watch->takeFeedback())
            inputs.push_back(input);
    }
    for (const int32_t input : inputs)
        feedbackCame(*find(input));
}

void PnProject::reportTime()
{
    if (const double tempo = transport.tempo; std::exchange(song.tempo, tempo) != tempo)
        applyTempo();
    const bool isPlaying = transport.isPlaying();
    if (std::exchange(m_wasPlaying, isPlaying) != isPlaying && callbacks.playStop)
        callbacks.playStop(isPlaying);
}
