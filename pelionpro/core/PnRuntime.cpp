/*
 * Makes the one PnRuntime and connects the engine's life to the projects. The AudioHost calls the
 * functions from makeClient() around a stop, start or reset of the engine, and these pass the
 * event on to each project, active or not.
 */
#include "pelionpro/core/PnRuntime.h"

#include "frameworks/KxAudioUnitSupport/Settings.h"
#include "kxfiles/Source/SoundInMemory.h"
#include "pelionpro/core/Project/PnProject.h"

using namespace pelion;

// Never destroyed, as it may still be called during program exit.
PnRuntime& PnRuntime::shared()
{
    // The first call must come from the main thread, as m_mainThread takes the id of the thread
    // that makes the object.
    static auto& instance = *new PnRuntime;
    return instance;
}

// audio is the first member, so makeClient() runs before the others exist. Its functions only
// capture this, and must not be called until the constructor is done.
PnRuntime::PnRuntime() : audio(makeClient())
{
    CMDPelionInterface::SetCSongGetTempoCB(
        [this] { return float(activeProject ? activeProject->song.tempo : SongData().tempo); });
    CMDPelionInterface::SetGetLocalizedStringForkTxMonoCB([] { return "Mono"; });  // an option of the Gainer
    lv2::setSizeInMemory(&sizeOfSoundInMemory);
}

const Transport* PnRuntime::transport() const { return activeProject ? &activeProject->transport : nullptr; }

void PnRuntime::takeLv2PlugIns()
{
    // update() runs even without an engine. Its result is then lost, but didStart refreshes the
    // catalogue in any case.
    if (!lv2PlugIns.update() || !audio.engine())
        return;
    catalogue.update(*audio.engine());
    for (PnProject* project : projects)
        project->loadMissing();
}

AudioHost::Client PnRuntime::makeClient()
{
    return {
        .willStop =
            [this] {
                recorder.engineWillStop();
                audition.stop();
                for (PnProject* project : projects)
                    project->engineWillStop();
            },
        .didStart =
            [this] {
                lv2PlugIns.update();
                // Comes before the projects, whose plug-ins are loaded next.
                catalogue.update(*audio.engine());
                for (PnProject* project : projects)
                    project->engineDidStart();
                recorder.engineDidStart(audio.engine());
            },
        .didReset =
            [this] {
                for (PnProject* project : projects)
                    project->engineDidReset();
            },
        .devicesChanged =
            [this] {
                for (const PnProject* project : projects) {
                    if (project->callbacks.audioDeviceAdded)
                        project->callbacks.audioDeviceAdded();
                }
            },
        .canLosePlugIns = [this] { return !isPlugInWaiting(); },
        .isPlaying = [this] { return std::ranges::any_of(projects, &PnProject::isPlaying); },
    };
}
