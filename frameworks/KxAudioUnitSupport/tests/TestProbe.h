// What testplugins.cpp tells a test, and does for it.
#pragma once

#include <atomic>

struct TestProbe {
    // The plug-in "busy".
    std::atomic<bool> holdsWork = false;  // until this is false again, work does not end
    std::atomic<int> numWorking = 0;
    std::atomic<int> numRestored = 0;
    std::atomic<int> numSaved = 0;
    std::atomic<int> numOverlaps = 0;  // of its work with what must not overlap it
    enum Call { Nowhere, Make, Run, Work, Save, Restore };
    std::atomic<Call> throwsIn = Nowhere;
    // All.
    std::atomic<int> numEnded = 0;
    // The window.
    std::atomic<bool> refusesWindow = false;
    std::atomic<int> numOpenings = 0;
    std::atomic<int> numWindowCalls = 0;  // of all its other functions
    std::atomic<int> numKeys = 0;         // that were pressed in it
};

extern "C" __attribute__((visibility("default"))) TestProbe testProbe;
