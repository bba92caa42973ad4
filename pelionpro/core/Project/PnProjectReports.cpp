// Tells the program what has changed in a project. Called while the main thread is idle.
#include "pelionpro/core/Project/PnProject.h"

#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Clock.h"

using namespace pelion;

void PnProject::idle()
{
    // This comes before reportTime(), which uses up the m_hasSongMoved that is set here.
    reportChanges();
    reportTime();
    reportFeedback();
    if (const std::lock_guard lock(PnRuntime::shared().streamLock); m_sound)
        m_sound->idle(holdsOutside);
    showProgress();
}

// While instruments load, the text is renewed at most once in 50 milliseconds. When none is
// waiting any more, 100 percent is shown once. m_progressShown then becomes 0, which means that no
// progress is on display.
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
    callbacks.startupText({loading.numWaiting != 0 ? 100 * loading.share : 100, loading.name});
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
                // Events may leave a value here for the main thread. The exchange takes it exactly
                // once; kNone means that there is nothing left to set, only to report. A value
                // that the plug-in refuses is not reported.
                const int32_t value = plugIn.wanted[size_t(index)].exchange(LivePlugIn::kNone);
                if (value != LivePlugIn::kNone && !plugIn.setParam(index, value))
                    return;
            }
            changes.push_back({instance, slot, index});
            moveOwnSound(*strip, slot, index);
        });
    }
    // Called once for all strips, after the loop over them has ended.
    if (!changes.empty() && callbacks.stripChange)
        callbacks.stripChange(changes);
    while (const auto change = parameterChanges.take()) {
        Strip* strip = find(change->instance);
        if (strip && change->hint == PnParameterChange::Touched)
            moveOwnSound(*strip, change->slot, change->index);
        const auto* plugIn = strip ? strip->plugInSlots[size_t(change->slot)].get() : nullptr;
        m_hasSongMoved |= plugIn && plugIn->takesAudioFiles() && change->index == LoopPlugIn::Play;
        if (callbacks.parameterChange)
            callbacks.parameterChange(*change);
    }
}

void PnProject::reportTime()
{
    if (transport.takeSwitchedOff() && callbacks.parameterChange)
        callbacks.parameterChange({.instance = -1, .slot = -1, .index = HostRequest::MetronomeOff});
    // The transport can change its tempo by itself. setTempo() writes song.tempo first, so that
    // its own changes are not mistaken for this.
    if (const double tempo = transport.tempo; std::exchange(song.tempo, tempo) != tempo)
        applyTempo();
    const Playing playing {transport.isPlaying(), PnSongsArePlaying(this)};
    // A song whose file is missing stops before it is seen to play.
    const bool isNew = std::exchange(m_reportedPlaying, playing) != playing;
    if ((std::exchange(m_hasSongMoved, false) || isNew) && callbacks.playStop)
        callbacks.playStop(playing.transport);
}
