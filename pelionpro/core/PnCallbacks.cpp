/*
 * Stores the program's callbacks; none of them is called here. Those for the whole program go into
 * the shared runtime, the others into the `callbacks` of their document, where a new one replaces
 * the one before; a null document is ignored. Parameter changes come from the other side:
 * PnPlugInDidChangeParameter() puts them into the document's queue.
 */
#include "pelionpro/core/PnCallbacks.h"

#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"

void PnApplicationRegisterAlertCallback(std::function<std::string(const std::string& key)> alert)
{
    // If this is empty, alerts show their keys as text.
    PnRuntime::shared().alertText = std::move(alert);
}

void PnApplicationRegisterMIDILocks(std::function<void()> lock, std::function<void()> unlock)
{
    auto& runtime = PnRuntime::shared();
    // Both or neither: a lock without its unlock would stay held. This is worked out before the
    // moves below, which may leave the functions empty. Functions that do nothing take the place
    // of missing ones, as calling an empty std::function throws.
    const bool areBoth = lock && unlock;
    runtime.lockMidi = areBoth ? std::move(lock) : [] {};
    runtime.unlockMidi = areBoth ? std::move(unlock) : [] {};
}

void PnApplicationRegisterPluginWindowTitleCallback(PNDOCUMENT document, PnNameCallback title)
{
    if (document)
        document->callbacks.pluginWindowTitle = std::move(title);
}

void PnApplicationRegisterChannelStripNameCallback(PNDOCUMENT document, PnNameCallback name)
{
    if (document)
        document->callbacks.channelStripName = std::move(name);
}

void PnApplicationRegisterDocumentStartupTextCallback(
    PNDOCUMENT document, std::function<void(const PnProgress& progress)> show)
{
    if (document)
        document->callbacks.startupText = std::move(show);
}

void PnApplicationRegisterProgressCallback(
    PNDOCUMENT document, std::function<void(const PnProgress& progress)> show)
{
    if (document)
        document->callbacks.progress = std::move(show);
}

void PnApplicationRegisterAudioDeviceAddedCallback(PNDOCUMENT document, std::function<void()> added)
{
    if (document)
        document->callbacks.audioDeviceAdded = std::move(added);
}

void PnApplicationRegisterAudioDeviceRemovedCallback(PNDOCUMENT document, std::function<void()> removed)
{
    if (document)
        document->callbacks.audioDeviceRemoved = std::move(removed);
}

void PnApplicationRegisterPlugInsReloadedCallback(PNDOCUMENT document, std::function<void()> reloaded)
{
    if (document)
        document->callbacks.plugInsReloaded = std::move(reloaded);
}

void PnApplicationRegisterTempoCallback(PNDOCUMENT document, std::function<void(double bpm)> changed)
{
    if (document)
        document->callbacks.tempo = std::move(changed);
}

void PnApplicationRegisterPlayStopCallback(PNDOCUMENT document, std::function<void(bool isPlaying)> changed)
{
    if (document)
        document->callbacks.playStop = std::move(changed);
}

void PnApplicationRegisterPluginUIParameterchangeCallback(
    PNDOCUMENT document, std::function<void(const PnParameterChange& change)> changed)
{
    if (document)
        document->callbacks.parameterChange = std::move(changed);
}

void PnPlugInDidChangeParameter(PNDOCUMENT document, const PnParameterChange& change)
{
    // Only queues the change, as editors may call this on other threads while callbacks belong to
    // the main thread. The result of tryAdd() is ignored, so the caller does not learn whether the
    // change was taken.
    if (document)
        (void)document->parameterChanges.tryAdd(change);
}

void PnApplicationRegisterStripChangeCallback(
    PNDOCUMENT document, std::function<void(std::span<const PnStripChange> changes)> changed)
{
    if (document)
        document->callbacks.stripChange = std::move(changed);
}

// The header only declares PnProgress, so the program reads it through these two functions.
double PnApplication_GetProgressValue(const PnProgress& progress) { return progress.value; }
std::string PnApplication_GetProgressText(const PnProgress& progress) { return progress.text; }
