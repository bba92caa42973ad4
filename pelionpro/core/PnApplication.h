// The audio engine's life. It plays from PnApplicationInit to PnApplicationExit, on the chosen devices or, without one,
// on a clock. The devices are those of AudioDevices::current(), which has to be there. Main thread.
#pragma once

#include <string>

#include "pelionpro/core/PnTypes.h"

struct PnStartup {
    std::string programName;
    std::string outputDriver = "System Default";
    std::string inputDriver = "System Default";  // or "None"
    int32_t latencyStep = 0;                     // the device's block is 512 frames shifted left by it; below 0: right
    bool hasSafetyBuffer = false;                // one block more, for machines that would drop out
};

// 0, or an error with which the program cannot go on.
int32_t PnApplicationInit(const PnStartup& startup);
// False when a plug-in never comes back from what it does: then the program must end without ending its threads.
bool PnApplicationExit();

// To be called 25 times a second, also without a document: applies changed routing, reads the meters, brings lost
// devices back and calls the callbacks. Answers true when a document may have something new to show.
bool PnApplicationIdle(PNDOCUMENT document);
// Sampler instruments are read on a thread of their own, and their samplers are silent so long. This makes idle calls,
// which report the progress, until all have arrived or failed.
void PnApplicationWaitForInstruments();

// On stage nothing may wait for an answer: alerts take their default.
void PnApplicationSetLiveMode(bool isLive);
void PnApplicationSavePreferences();

// Whether another program's audio runs through this one, so that it must not quit now. Never here.
bool PnApplicationRewireIsActive();
// Whether there is an audio interface with settings of its own, for which PnApplicationOpenApogeeDialog() has a panel.
bool PnApplicationIsApogeeAvailable();

// Processors that play, and the part of its time, in per cent, that each needs. Any thread.
int PnApplicationCPUCount();
float PnApplicationLoadOfCPU(int index);
