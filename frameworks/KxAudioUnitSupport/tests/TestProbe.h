// Lets tests observe and control the plug-ins in testplugins.cpp.
#pragma once

#include <atomic>
#include <cstdint>

struct TestProbe {
    // For the plug-in "busy".
    std::atomic<bool> holdsWork = false;  // while true, work does not finish
    std::atomic<int> numWorking = 0;
    std::atomic<int> numRestored = 0;
    std::atomic<int> numSaved = 0;
    std::atomic<int> state = 0;        // what it saves; no control shows it
    std::atomic<int> numOverlaps = 0;  // how often its work has overlapped with calls that it must not overlap
    std::atomic<uint32_t> shortestRun = 0;  // in frames
    std::atomic<bool> loadsFile = false;  // its state is the path of a file, which it loads
    std::atomic<uint32_t> fileKey = 1;    // URID of that path's key
    std::atomic<bool> writesFile = false;  // writes to it instead
    std::atomic<int> numLoaded = 0;
    enum Call { Nowhere, Make, Run, Work, Save, Restore };
    std::atomic<Call> throwsIn = Nowhere;
    // For all plug-ins.
    std::atomic<int> numEnded = 0;
    // For the plug-in window.
    std::atomic<bool> refusesWindow = false;
    std::atomic<int> numOpenings = 0;
    std::atomic<int> numWindowCalls = 0;  // calls of the window's other functions
    std::atomic<int> numKeys = 0;         // key presses in the window
};

extern "C" __attribute__((visibility("default"))) TestProbe testProbe;
