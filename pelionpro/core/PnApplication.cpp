/*
 * Runs the framework's shared runtime. PnApplicationInit() sets up XStream and the audio; after
 * that, PnApplicationIdle() takes over the results of background work, gives each project its turn
 * and then shows the alerts this has raised. PnApplicationWaitForInstruments() repeats that same
 * idle call. The runtime's `isIdling` flag ties these together: it keeps nested idle calls from
 * doing the work twice, makes alerts wait, and ends the wait for instruments.
 */
#include "pelionpro/core/PnApplication.h"

#include <filesystem>
#include <utility>

#include "frameworks/KxAudioUnitSupport/Instance.h"
#include "kxapogeesupport/core/SimulatedApogee.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Sampler/Samples/SampleOnDisk.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/Engine/EngineMessages.h"
#include "pelionpro/core/Engine/PnApogee.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Tuning/SamplerTuning.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Clock.h"

using namespace pelion;

int32_t PnApplicationInit(const PnStartup& startup)
{
    if (const OSStatus status = XStreamInitialize(0))
        return status;
    AudioHost::Choice choice;
    choice.drivers = { startup.outputDriver, startup.inputDriver };
    choice.latencyStep = startup.latencyStep;
    choice.hasSafetyBuffer = startup.hasSafetyBuffer;
    auto& runtime = PnRuntime::shared();
    if (auto* devices = AudioDevices::current())
        apogee::addSimulatedDevices(*devices);
    MDInitDDS();
    SamplerTuning::shared();  // create it before real-time threads use it
    return runtime.audio.start(choice);
}

bool PnApplicationExit()
{
    auto& runtime = PnRuntime::shared();
    const std::lock_guard lock(runtime.streamLock);
    // If the audio cannot be stopped, only the recording is completed. Loading and scanning are
    // stopped in both cases, but XStream then stays open and false is returned.
    const bool canStop = runtime.audio.canStop();
    if (canStop)
        runtime.audio.stop();
    else
        runtime.recorder.engineWillStop();  // completes the recording
    runtime.instruments.stopLoading();
    runtime.lv2PlugIns.scanner.stop();
    const bool haveEnded = lv2::Instance::endOthers();
    if (!canStop)
        return false;
    XStreamFinalize();
    return haveEnded;
}

namespace {

void takeInstruments(PnRuntime& runtime)
{
    runtime.instruments.idle([&](const std::string& path) {
        bool mustTell = false;
        // The call stands before the `||` so that each project hears of the file, even after one
        // has asked for the alert.
        for (PnProject* project : runtime.projects)
            mustTell = project->instrumentCame(path) || mustTell;
        // In live mode the alert may wait so long that the file has been loaded or is no longer
        // used. The condition is therefore tested again then, with its own copy of the path.
        if (mustTell)
            showAlertAbout(path, "The instrument file \"%@\" is missing or damaged.",
                {std::filesystem::path(path).filename()},
                [&runtime, path] { return isInUse(path) && !runtime.instruments.indexOf(path); });
    });
}

}  // namespace

bool PnApplicationIdle(PNDOCUMENT document)
{
    auto& runtime = PnRuntime::shared();
    // Evaluated anew at each use, so a change of the active project during the work below counts.
    const auto isActive = [&] { return document != nullptr && document == runtime.activeProject; };
    // Timers continue while an alert is open. So alerts are postponed until this work is done, except for questions.
    if (!std::exchange(runtime.isIdling, true)) {
        {
            const MidiLock lock;
            runtime.audio.idle();
            takeInstruments(runtime);
            pelion::SlotEditing::passOnReports();
        }
        runtime.audio.watchPlugIns();
        lv2::Instance::endOthers();
        runtime.takeLv2PlugIns();
        apogeeIdle();
        // Loops over a copy, so a change of the list meanwhile leaves the loop's iterators valid.
        for (PnProject* project : std::vector(runtime.projects))
            project->idle();
        runtime.audition.idle(runtime.transport());
        showWaitingMessages();
        // Cleared before the next three calls, since these can show messages: idle calls made by
        // timers meanwhile must do the full work.
        runtime.isIdling = false;
        runtime.audio.watchOverload(microsecondsNow());  // can show a message, during which the engine must go on
        runtime.recorder.idle();  // can show an alert about why a recording has ended
        showPostponedAlerts(isActive());
    }
    return isActive();
}

bool PnApplicationWaitForInstruments(const std::function<bool()>& isCancelled)
{
    auto& runtime = PnRuntime::shared();
    // While an idle call shows a question, no instruments can be added: do not wait for them.
    while (!runtime.isIdling && runtime.instruments.progress().numWaiting != 0) {
        // Asked before each pause of 5 ms. The result is also true if an idle call is already
        // running, so it does not prove that the instruments are loaded.
        if (isCancelled && isCancelled())
            return false;
        sleepMicroseconds(5'000);
        PnApplicationIdle(nullptr);
    }
    return true;
}

void PnApplicationSetLiveMode(bool isLive)
{
    // When live mode ends, the alerts it held back are not shown here but by a later
    // PnApplicationIdle().
    PnRuntime::shared().isLive = isLive;
    PnRuntime::shared().lv2PlugIns.scanner.setResting(isLive);
}

// Settings are saved immediately when they change.
void PnApplicationSavePreferences() {}

bool PnApplicationRewireIsActive() { return false; }
bool PnApplicationIsApogeeAvailable() { return PnApogeeModel() != apogee::Model::None; }

int PnApplicationCPUCount() { return gCPU2InUseDisplay; }

float PnApplicationLoadOfCPU(int index)
{
    // A load of 120 counts as 100 percent, so 60 gives 50.
    constexpr float wholeProcessor = 120;
    return float(MDGetCPULoad(index, 0)) * 100 / wholeProcessor;
}
