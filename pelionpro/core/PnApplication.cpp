#include "pelionpro/core/PnApplication.h"

#include <utility>

#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "pelionpro/core/EngineAccess.h"
#include "pelionpro/core/EngineMessages.h"
#include "pelionpro/core/PnProject.h"
#include "pelionpro/core/PnRuntime.h"

using namespace pelion;

int32_t PnApplicationInit(const PnStartup& startup)
{
    AudioHost::Choice choice;
    choice.drivers = { startup.outputDriver, startup.inputDriver };
    choice.latencyStep = startup.latencyStep;
    choice.hasSafetyBuffer = startup.hasSafetyBuffer;
    return PnRuntime::shared().audio.start(choice);
}

void PnApplicationExit()
{
    PnRuntime::shared().audio.stop();
    PnRuntime::shared().instruments.stopLoading();
}

bool PnApplicationIdle(PNDOCUMENT document)
{
    auto& runtime = PnRuntime::shared();
    // An alert that is shown from within keeps the program's timers going.
    static bool isBusy = false;
    if (std::exchange(isBusy, true))
        return false;
    runtime.audio.idle();
    runtime.instruments.idle([&](const std::string& path) {
        for (PnProject* project : runtime.projects)
            project->instrumentCame(path);
    });
    for (PnProject* project : std::vector(runtime.projects))
        project->idle();
    showWaitingMessages();
    isBusy = false;
    return document != nullptr && document == runtime.activeProject;
}

void PnApplicationSetLiveMode(bool isLive) { PnRuntime::shared().isLive = isLive; }

// Settings are stored as they are made.
void PnApplicationSavePreferences() {}

bool PnApplicationRewireIsActive() { return false; }
bool PnApplicationIsApogeeAvailable() { return false; }

int PnApplicationCPUCount() { return gCPU2InUseDisplay; }

float PnApplicationLoadOfCPU(int index)
{
    constexpr float wholeProcessor = 120;
    return float(MDGetCPULoad(index, 0)) * 100 / wholeProcessor;
}
