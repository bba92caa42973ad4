// Has a project played while it is active and the engine is running.
#include "pelionpro/core/Project/PnProject.h"

#include <algorithm>

#include "pelionpro/core/PnRuntime.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"

using namespace pelion;

// Keeps m_sound and m_metronome in step with two conditions, an active project and a running
// engine. A repeated call keeps a sound that exists. updateTuner() and updateFeedbackWatches()
// take MidiLock again within this one, so the lock must allow nesting.
void PnProject::updateSound()
{
    CDriver* engine = PnRuntime::shared().audio.engine();
    const MidiLock lock;
    if (!m_isActive || !engine) {
        // The tuner and the watches go first, as they depend on the sound and the engine.
        endListening();
        m_metronome = nullptr;
        m_sound = nullptr;
    } else if (!m_sound) {
        m_sound = std::make_unique<ProjectSound>(*engine, m_strips);
        m_metronome = std::make_unique<Metronome>(*engine, transport);
        m_metronome->apply(m_metronomeSettings);
    }
    // This must follow the creation of the sound, since applyTempo() does nothing without one.
    applyTempo();
    updateTuner();
    updateFeedbackWatches();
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
    // The user can have deleted songs of which the project has copies.
    const auto present = [this](const std::string& file) {
        return copies.contains(file) && !isThere(presentPath(file)) ? storedPath(file) : file;
    };
    // Fills the slots that engineWillStop() has kept. findSounds() comes before make(), so that
    // loading already sees the replaced paths. A slot that fails to load keeps its data, and
    // loadMissing() can try again.
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->plugInSlots.size(); ++slot) {
            if (strip->plugInSlots[slot])
                strip->plugInSlots[slot]->findSounds(present);
            if (strip->plugInSlots[slot] && make(*strip, strip->channelsAt(slot), *strip->plugInSlots[slot]))
                play(*strip, slot);
        }
    }
    // This comes last because a new ProjectSound inserts the plug-ins that it finds loaded.
    updateSound();
    if (callbacks.plugInsReloaded)
        callbacks.plugInsReloaded();
}

void PnProject::engineWillStop()
{
    // The sound must go before the plug-ins, since its destructor still takes them out of their
    // streams. With m_sound gone, take() below only withdraws them from the live strip and waits
    // for other threads.
    endListening();
    m_metronome = nullptr;
    m_sound = nullptr;
    transport.forgetRequests();
    for (const auto& [instance, strip] : m_strips) {
        strip->live.keepHeldNotes();
        for (size_t slot = 0; slot < strip->plugInSlots.size(); ++slot) {
            take(*strip, slot);
            if (strip->plugInSlots[slot])
                strip->plugInSlots[slot]->unload();
        }
    }
}

// Held notes and controllers must be sent again.
void PnProject::engineDidReset()
{
    for (const auto& [instance, strip] : m_strips) {
        strip->live.keepHeldNotes();
        // A sleeping instrument needs no mark here, because ProjectSound::wake() sets it.
        strip->mustResume = strip->isInstrument() && strip->live.isAwake;
    }
}

bool PnProject::isPlaying() const
{
    return std::ranges::any_of(m_strips, [](const auto& entry) { return entry.second->isPlaying(); });
}
