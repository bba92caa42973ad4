// Changes the settings and values of a project's strips and song, and has the engine follow.
#include "pelionpro/core/Project/PnProject.h"

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PnRuntime.h"
#include "platform/base/Clock.h"

using namespace pelion;

// The plug-ins are loaded before MidiLock is taken, which is then held only for the exchange and
// the updates. Plug-ins process two channels at most: with a count of 6 they are fitted for 2,
// while the settings keep 6.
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
    // The solo routes are built from inputs, outputs and sends, so they are renewed after any of
    // these has changed.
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

// Separate from the saved bypass of the input. Either one silences the input, so lifting one
// leaves the other in force.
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

// Activates a strip at once, but only schedules the sleep of one that is left. With 2000
// milliseconds, fallsAsleepAt lies 2,000,000 microseconds ahead, and ProjectSound::idle() acts on
// it later. Zero stands for no planned sleep, and negative times count as 0.
void PnProject::setActive(Strip& strip, bool isActive, int32_t milliseconds)
{
    const std::lock_guard lock(PnRuntime::shared().streamLock);
    CDriver* engine = m_sound ? PnRuntime::shared().audio.engine() : nullptr;
    strip.live.isActive = isActive;
    {
        const EnginePass pass;
        strip.live.tellPlugIns(isActive);
    }
    strip.ringsOutFor = uint64_t(std::max(milliseconds, 0)) * 1000;
    strip.fallsAsleepAt = isActive ? 0 : microsecondsNow() + strip.ringsOutFor;
    if (strip.live.values().isSoloed)
        applySolo(engine);
    // Lifts the cut-off that ProjectSound::idle() may have set because the strip was howling.
    if (isActive)
        strip.live.setCutOff(false, engine);
    if (isActive && m_sound)
        m_sound->wake(strip);
}

// Prepares inactive strips for notes before the main thread activates them. The first loop gets by
// without streamLock and finds out whether a strip is asleep at all.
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
    // Waits no more than 20 milliseconds for the lock. If that fails, the strips stay asleep until
    // setActive() wakes them.
    const std::unique_lock lock(PnRuntime::shared().streamLock, std::chrono::milliseconds(20));
    if (!lock || !m_sound)
        return;
    // The patch may already be inactive again before the main thread is notified.
    constexpr uint64_t staysAwake = 60'000'000;
    for (const int32_t instance : instances) {
        if (Strip* strip = find(instance); strip && !strip->live.isActive) {
            // Gives the main thread a minute to activate the strip. Otherwise idle() may put it to
            // sleep again.
            strip->fallsAsleepAt = microsecondsNow() + staysAwake;
            m_sound->wake(*strip);
        }
    }
    m_sound->compile();
}

// A slot of 0 or more addresses a parameter of a plug-in, a negative one a value of the strip.
// Parameter 0 is refused here, because the bypass is set through kPnBypass. The upper limit keeps
// the conversion to short from changing the index.
bool PnProject::setParam(Strip& strip, int32_t slot, int32_t index, int32_t value)
{
    if (slot >= 0) {
        CPlugIn* plugIn = slot < kPnNumSlots ? strip.plugIn(size_t(slot)) : nullptr;
        return plugIn && index > 0 && index <= INT16_MAX && plugIn->SetControlValue(short(index), value) == 0;
    }
    if (!strip.live.set(index, value, m_sound ? PnRuntime::shared().audio.engine() : nullptr))
        return false;
    // The strip holds the bypass, and the plug-in has to follow. Index kPnBypass + 2 with value 5
    // sets parameter 0 of the plug-in in slot 2 to 1.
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
    // A complete new routing is published instead of changing the present one in place. Changes of
    // solo or of active strips need only applySolo().
    m_soloRouting.publish(std::make_unique<SoloRouting>(m_strips));
    applySolo(m_sound ? PnRuntime::shared().audio.engine() : nullptr);
}

void PnProject::applySolo(CDriver* engine) const
{
    if (const auto* routing = m_soloRouting.get())
        routing->apply(engine);
}

void PnProject::setPanLaw(int32_t law)
{
    song.panLaw = law;
    for (const auto& [instance, strip] : m_strips) {
        strip->live.panLaw = law;
        // Without a sound there is nothing to apply yet, as ProjectSound::add() applies the levels
        // later.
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
    // The transport is told only when the switch itself changes, so other settings leave its state
    // alone.
    if (settings.isOn != m_metronomeSettings.isOn)
        transport.setMetronomeOn(settings.isOn);
    m_metronomeSettings = settings;
    if (m_metronome)
        m_metronome->apply(settings);
}
