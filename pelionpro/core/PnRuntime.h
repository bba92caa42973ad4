// The framework's global state: engine, projects, plug-in catalogue. Created on first use and never destroyed. Main
// thread only.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "pelionpro/core/Audition/Audition.h"
#include "pelionpro/core/Engine/AudioHost.h"
#include "pelionpro/core/Engine/Recorder.h"
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"
#include "pelionpro/core/PlugIns/PlugInCatalogue.h"
#include "pelionpro/core/PlugIns/SamplerInstruments.h"
#include "pelionpro/core/PnTypes.h"

class PnLoopsOfSave;

class PnRuntime {
public:
    static PnRuntime& shared();

    pelion::AudioHost audio;
    pelion::PlugInCatalogue catalogue;
    pelion::Lv2PlugIns lv2PlugIns;
    pelion::SamplerInstruments instruments;
    pelion::Recorder recorder;
    pelion::Audition audition;

    std::vector<PNDOCUMENT> projects;
    PNDOCUMENT activeProject = nullptr;
    const pelion::Transport* transport() const;  // the active project's; null without one

    PnLoopsOfSave* loopsOfSave = nullptr;  // of the save that runs
    bool isLive = false;    // alerts must not block
    bool isIdling = false;  // within PnApplicationIdle
    std::function<std::string(const std::string&)> alertText;
    // True while a plug-in may be waiting, in the code of its own window, for its dialog or menu to close. The engine
    // does not restart then, as this would delete the plug-in.
    std::function<bool()> isPlugInWaiting = [] { return false; };
    std::function<void()> lockMidi = [] {};
    std::function<void()> unlockMidi = [] {};

    // Held by the main thread while it changes the engine's streams, because PnStripsWake() does so on other threads.
    // Locked after the MIDI lock.
    std::recursive_timed_mutex streamLock;

    // Adds newly scanned plug-ins to the catalogue, and loads them where concerts were missing them.
    void takeLv2PlugIns();

    bool isMainThread() const { return std::this_thread::get_id() == m_mainThread; }

private:
    PnRuntime();
    pelion::AudioHost::Client makeClient();

    const std::thread::id m_mainThread = std::this_thread::get_id();
};

// Scope guard for the MIDI lock: prevents concurrent edits while strips, plug-ins or routing change.
class MidiLock {
public:
    MidiLock()
    {
        PnRuntime::shared().lockMidi();
        PnRuntime::shared().streamLock.lock();
    }
    ~MidiLock()
    {
        PnRuntime::shared().streamLock.unlock();
        PnRuntime::shared().unlockMidi();
    }
    MidiLock(const MidiLock&) = delete;
    MidiLock& operator=(const MidiLock&) = delete;
};
