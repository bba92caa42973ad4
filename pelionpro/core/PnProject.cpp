/*
 * Keeps a project's strips and has the engine follow them. A setter stores the new value in the
 * strip first and then, if m_sound exists, has ProjectSound take it over; otherwise the value
 * waits in the strip until a sound is built from m_strips. m_sound needs both an active project
 * and an engine, so setActiveProject(), engineDidStart() and engineWillStop() decide when it comes
 * and goes. Other threads leave their wishes in m_wanted and in the LiveStrips, and idle() deals
 * with them on the main thread.
 */
#include "pelionpro/core/PnProject.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "pelionpro/core/EngineAccess.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Solo.h"
#include "platform/base/Clock.h"

using namespace pelion;

PnProject::PnProject() { PnRuntime::shared().projects.push_back(this); }

PnProject::~PnProject()
{
    // Without this, clear() would find the project still active and build a new sound at its end.
    setActiveProject(false);
    clear();
    auto& runtime = PnRuntime::shared();
    std::erase(runtime.projects, this);
    if (runtime.activeProject == this)
        runtime.activeProject = nullptr;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

StripData PnProject::dataOf(const Strip& strip) const
{
    StripData data { strip.instance, strip.settings, strip.live.values(), {}, strip.unknown };
    // A slot without a plug-in stays empty in the data, and setPlugIn() makes it null again when
    // fill() reads it back.
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        if (strip.slots[slot])
            data.slots[slot] = strip.slots[slot]->data();
    }
    return data;
}

ProjectData PnProject::data() const
{
    ProjectData data { song, {}, m_unknown };
    for (const auto& [instance, strip] : m_strips)
        data.strips.push_back(dataOf(*strip));
    return data;
}

void PnProject::setData(ProjectData data)
{
    clear();
    // Comes before the strips are made, because create() copies the pan law from the song.
    song = data.song;
    m_unknown = std::move(data.unknown);
    for (auto& strip : data.strips) {
        // A strip whose number is out of range or already taken is dropped without notice, so of
        // two with the same number the first stays.
        if (Strip* made = create(PnTypeOfInstance(strip.instance), PnIndexOfInstance(strip.instance)))
            fill(*made, std::move(strip));
    }
    updateSolo();
}

void PnProject::clear()
{
    const bool wasActive = m_isActive;
    // With the sound gone first, the strips below are not taken out of a running engine one by
    // one.
    setActiveProject(false);
    // remove() erases the entry, so begin() is asked for anew each time.
    while (!m_strips.empty())
        remove(m_strips.begin()->first);
    song = {};
    m_unknown.clear();
    // Comes last, so that a new sound starts without strips and with the default tempo.
    setActiveProject(wasActive);
}

// ---- Strips --------------------------------------------------------------------------------------------------------

Strip* PnProject::find(int32_t instance) const
{
    const auto found = m_strips.find(instance);
    return found == m_strips.end() ? nullptr : found->second.get();
}

LiveStrip* PnProject::live(int32_t instance) const
{
    // A negative number becomes a huge one as size_t, so one comparison covers both ends of the
    // range. The pointer stays valid as long as the project, because remove() leaves the LiveStrip
    // in m_liveStrips.
    const auto type = size_t(PnTypeOfInstance(instance));
    const auto index = size_t(PnIndexOfInstance(instance));
    return type < m_live.size() && index < kMostStrips ? m_live[type][index].load() : nullptr;
}

Strip* PnProject::create(int32_t type, int32_t index)
{
    if (index < 0 || index >= PnStripLimit(type) || find(PnInstance(type, index)))
        return nullptr;
    // Strips that hear a source share one limit: they are counted across all types, not just the
    // one being made.
    const auto hearsSource = [](const auto& entry) { return entry.second->hearsSource(); };
    const int32_t instance = PnInstance(type, index);
    auto& live = m_live[size_t(type)][size_t(index)];
    // A LiveStrip is made once for each number and used again when a strip of that number returns,
    // because other threads may still hold the pointer.
    if (!live) {
        m_liveStrips.push_back(std::make_unique<LiveStrip>(type));
        live = m_liveStrips.back().get();
    }
    auto strip = std::make_unique<Strip>(instance, *live);
    if (strip->hearsSource() && std::ranges::count_if(m_strips, hearsSource) >= PnStripLimit(type))
        return nullptr;
    // The LiveStrip may carry the values of an earlier strip.
    strip->live.setValues({});
    strip->live.panLaw = song.panLaw;
    strip->live.exists = true;
    if (strip->isSource() && type != kPnTunerStrip)
        strip->settings.output = { PnStripOutput::Outputs, 0 };

    const MidiLock lock;
    Strip& made = *(m_strips[instance] = std::move(strip));
    if (m_sound)
        m_sound->add(made);
    return &made;
}

void PnProject::remove(int32_t instance)
{
    Strip* strip = find(instance);
    if (!strip)
        return;
    const MidiLock lock;
    if (m_sound)
        m_sound->remove(*strip);
    // The plug-ins go while the strip still exists, since unload() needs both its slots and its
    // LiveStrip. After the erase below, pointers to the Strip are dangling.
    for (size_t slot = 0; slot < strip->slots.size(); ++slot)
        unload(*strip, slot);
    strip->live.exists = false;
    m_strips.erase(instance);
    updateSolo();
}

void PnProject::fill(Strip& strip, StripData data)
{
    strip.unknown = std::move(data.unknown);
    strip.live.setValues(data.values);
    // Must come before the settings are copied. With 2 channels in the strip and 1 in the data,
    // copying first would make the counts equal, and setNumChannels() would return without telling
    // the engine.
    setNumChannels(strip, data.settings.numChannels);
    strip.settings = data.settings;
    for (size_t slot = 0; slot < strip.slots.size(); ++slot)
        setPlugIn(strip, slot, std::move(data.slots[slot]));
    // The settings already hold these values. They go through the setters once more so that the
    // live send modes and the engine get them too.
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
    // Stored before the plug-ins are made again, because load() reads the count from here.
    strip.settings.numChannels = count;
    const MidiLock lock;
    // Plug-ins are made for a number of channels.
    for (size_t slot = 0; slot < strip.slots.size(); ++slot) {
        if (strip.slots[slot])
            setPlugIn(strip, slot, strip.slots[slot]->data());
    }
    if (m_sound) {
        m_sound->updateChannels(strip);
        m_sound->updateInput(strip);
    }
}

void PnProject::setInput(Strip& strip, const PnStripInput& input)
{
    strip.settings.input = input;
    const MidiLock lock;
    if (m_sound)
        m_sound->updateInput(strip);
    updateSolo();
}

void PnProject::setInputBypassed(Strip& strip, bool isBypassed)
{
    strip.settings.isInputBypassed = isBypassed;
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
    // The index is not checked, so it must be below the size of sends.
    strip.settings.sends[send] = value;
    strip.live.sendModes[send] = value.mode;
    const MidiLock lock;
    if (m_sound)
        m_sound->updateSend(strip, send);
    updateSolo();
}

void PnProject::setPanLaw(int32_t law)
{
    // Kept in the song as well, for strips that create() makes later.
    song.panLaw = law;
    for (const auto& [instance, strip] : m_strips) {
        strip->live.panLaw = law;
        if (m_sound)
            strip->live.applyLevels(*PnRuntime::shared().audio.engine());
    }
}

void PnProject::setTempo(double bpm)
{
    // The engine is told even when the tempo is the same, the program only when it differs. A
    // callback that sets the same tempo again therefore does not go round in circles.
    const bool isNew = song.tempo != bpm;
    song.tempo = bpm;
    if (m_sound)
        PnRuntime::shared().audio.engine()->SetTempo(float(bpm));
    if (isNew && callbacks.tempo)
        callbacks.tempo(bpm);
}

void PnProject::setActive(Strip& strip, bool isActive, int32_t milliseconds)
{
    strip.isActive = isActive;
    // A delay of 250 gives a time 250,000 microseconds from now. Negative delays count as 0 before
    // the cast, which would otherwise turn them into huge ones.
    strip.fallsAsleepAt = isActive ? 0 : microsecondsNow() + uint64_t(std::max(milliseconds, 0)) * 1000;
    if (isActive && m_sound)
        m_sound->wake(strip);
}

bool PnProject::setParam(Strip& strip, int32_t slot, int32_t index, int32_t value)
{
    // A slot from 0 up means a plug-in's parameter, a negative one the strip's own. Index 0 is
    // refused here because it is the plug-in's bypass, which is set through the strip; indexes
    // above INT16_MAX would not survive the cast to short.
    if (slot >= 0) {
        CPlugIn* plugIn = slot < kPnNumSlots ? strip.plugIn(size_t(slot)) : nullptr;
        return plugIn && index > 0 && index <= INT16_MAX && plugIn->SetControlValue(short(index), value) == 0;
    }
    if (!strip.live.set(index, value, m_sound ? PnRuntime::shared().audio.engine() : nullptr))
        return false;
    // For example, kPnBypass + 2 sets control 0 of the plug-in in slot 2, to 1 for any value but
    // 0.
    if (index >= kPnBypass && index < kPnBypass + kPnNumSlots) {
        if (CPlugIn* plugIn = strip.plugIn(size_t(index - kPnBypass)))
            plugIn->SetControlValue(0, value != 0);
    }
    if (index == kPnSolo)
        updateSolo();
    return true;
}

void PnProject::updateSolo()
{
    // Worked out anew for all strips, as one solo or connection can affect others. Only strips
    // whose state differs have their levels applied again.
    const auto silenced = silencedBySolo(m_strips);
    for (const auto& [instance, strip] : m_strips) {
        const bool isSilenced = silenced.contains(instance);
        if (strip->live.isSilenced == isSilenced)
            continue;
        strip->live.isSilenced = isSilenced;
        if (m_sound)
            strip->live.applyLevels(*PnRuntime::shared().audio.engine());
    }
}

// ---- Plug-ins ------------------------------------------------------------------------------------------------------

void PnProject::load(Strip& strip, size_t slot)
{
    CDriver* engine = PnRuntime::shared().audio.engine();
    // Plug-ins get at most two channels: a count of 1 stays 1, and 6 becomes 2. If loading fails
    // or there is no engine, the PlugInSlot stays, so that engineDidStart() can try again.
    if (!strip.slots[slot] || !engine || !strip.slots[slot]->load(*engine, std::min(strip.settings.numChannels, 2)))
        return;
    strip.live.plugIns[slot] = strip.slots[slot]->live();
    if (m_sound)
        m_sound->insert(strip, slot);
}

void PnProject::unload(Strip& strip, size_t slot)
{
    if (!strip.plugIn(slot))
        return;
    // The order matters: first no other thread can find the plug-in any more, then those still
    // using it are waited for, and only then is it taken out and unloaded.
    strip.live.plugIns[slot] = nullptr;
    engineAccess::waitForOthers();
    if (m_sound)
        m_sound->take(strip, slot);
    strip.slots[slot]->unload();
}

bool PnProject::setPlugIn(Strip& strip, size_t slot, std::optional<PlugInData> plugIn)
{
    // Callers such as setNumChannels() already hold this lock, so lockMidi and unlockMidi must
    // bear nesting, as the recursive streamLock does.
    const MidiLock lock;
    unload(strip, slot);
    strip.slots[slot] = plugIn ? std::make_unique<PlugInSlot>(std::move(*plugIn)) : nullptr;
    load(strip, slot);
    // Emptying a slot counts as success. Without an engine the result is false for a plug-in,
    // though its data is kept.
    return !strip.slots[slot] || strip.plugIn(slot);
}

// ---- The engine ----------------------------------------------------------------------------------------------------

void PnProject::updateSound()
{
    CDriver* engine = PnRuntime::shared().audio.engine();
    const MidiLock lock;
    if (!m_isActive || !engine)
        m_sound = nullptr;
    else if (!m_sound)
        m_sound = std::make_unique<ProjectSound>(*engine, m_strips);
    if (m_sound)
        engine->SetTempo(float(song.tempo));
}

void PnProject::setActiveProject(bool isActive)
{
    m_isActive = isActive;
    updateSound();
}

void PnProject::engineDidStart()
{
    // Plug-ins are loaded first, so that the new ProjectSound finds them in the strips.
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->slots.size(); ++slot)
            load(*strip, slot);
    }
    updateSound();
}

void PnProject::engineWillStop()
{
    // Dropped first, so unload() has no sound to take plug-ins from. m_isActive stays as it is,
    // which lets engineDidStart() build the sound again.
    m_sound = nullptr;
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->slots.size(); ++slot)
            unload(*strip, slot);
    }
}

// What the player holds is to be told again.
void PnProject::engineDidReset()
{
    for (const auto& [instance, strip] : m_strips)
        strip->mustResume = strip->isInstrument() && strip->live.isAwake;
}

void PnProject::idle()
{
    reportChanges();
    if (m_sound)
        m_sound->idle();
    showProgress();
}

bool PnProject::instrumentCame(const std::string& file)
{
    bool isNewFailure = false;
    for (const auto& [instance, strip] : m_strips) {
        // Does not stop at the first hit, since several slots may wait for the same file.
        for (const auto& slot : strip->slots) {
            if (slot && slot->instrumentCame(file))
                isNewFailure = true;
        }
    }
    return isNewFailure;
}

void PnProject::showProgress()
{
    // At most one report every 50 milliseconds while files wait. m_progressShown is also the sign
    // that something was shown: when nothing waits any more, one last report of 100 goes out and
    // it returns to 0, which ends the reports. A share of 0.4 is reported as 40.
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

// Does what events have left to the main thread, and tells the program what they changed.
void PnProject::reportChanges()
{
    std::vector<PnStripChange> changes;
    // Wishes for strips that are gone by now, or that setParam() refuses, are dropped and not
    // reported.
    while (const auto wanted = m_wanted.take()) {
        Strip* strip = find(wanted->where.instance);
        if (strip && setParam(*strip, wanted->where.slot, wanted->where.index, wanted->value))
            changes.push_back(wanted->where);
    }
    for (const auto& [instance, strip] : m_strips) {
        strip->live.takeChanges([&](int32_t slot, int32_t index) {
            changes.push_back({ instance, slot, index });
            int32_t value = 0;
            // The live value has already changed, but solo and bypass have effects beyond it.
            // Passing the value through setParam() updates the other strips or the plug-in.
            if (slot < 0 && (index == kPnSolo || index >= kPnBypass) && strip->live.get(index, value))
                setParam(*strip, -1, index, value);
        });
    }
    // Called once for the whole batch and after the loop, so the callback may add or remove
    // strips. The span it gets is valid only during the call.
    if (!changes.empty() && callbacks.stripChange)
        callbacks.stripChange(changes);
}
