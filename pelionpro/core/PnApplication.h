// Starts, drives and stops the audio engine. It runs from PnApplicationInit to PnApplicationExit, on the chosen devices
// or on a null device. Requires AudioDevices::current(). Main thread only.
#pragma once

#include <functional>
#include <string>

#include "pelionpro/core/PnTypes.h"

struct PnStartup {
    std::string programName;
    std::string outputDriver = "System Default";
    std::string inputDriver = "System Default";  // or "None"
    int32_t latencyStep = 0;                     // block size = 512 frames * 2^latencyStep; can be negative
    bool hasSafetyBuffer = false;                // adds one block of latency, against dropouts
};

// Returns 0, or an error code; the program cannot run then.
int32_t PnApplicationInit(const PnStartup& startup);
// Returns false if a plug-in or the audio server hangs: the program must then exit without joining its threads and
// without closing its connection to the server.
bool PnApplicationExit();

// Call it 25 times a second, even without a document: applies routing changes, reads meters, reconnects devices and
// calls callbacks. Returns true if a document may have changes to display.
bool PnApplicationIdle(PNDOCUMENT document);
// Waits until all sampler instruments have been loaded or have failed. Calls PnApplicationIdle meanwhile, which reports
// progress. (Instruments are loaded on a background thread; their samplers are silent until then.) Returns false as
// soon as `isCancelled` returns true.
bool PnApplicationWaitForInstruments(const std::function<bool()>& isCancelled = {});

// In live mode no alert may block: alerts are answered with their default.
void PnApplicationSetLiveMode(bool isLive);
void PnApplicationSavePreferences();

// Whether another program's audio runs through this one, so that it must not quit. Always false on this platform.
bool PnApplicationRewireIsActive();
// Whether an audio interface is connected for which PnApplicationOpenApogeeDialog() has a setup panel.
bool PnApplicationIsApogeeAvailable();

// The number of CPU cores that process audio, and the load of each in percent. Thread-safe.
int PnApplicationCPUCount();
float PnApplicationLoadOfCPU(int index);
