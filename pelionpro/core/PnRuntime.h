// What there is once in the program: the engine, the projects, the plug-ins to choose from. Made on first use, and kept
// until the program ends. Main thread.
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

    bool isLive = false;    // nothing may wait for the user
    bool isIdling = false;  // within PnApplicationIdle
    std::function<std::string(const std::string&)> alertText;
    std::function<void()> lockMidi = [] {};
    std::function<void()> unlockMidi = [] {};

    // Held by the main thread while it works on the engine's streams, for the one thing that another thread does there:
    // see PnStripsWake(). After the MIDI lock.
    std::recursive_timed_mutex streamLock;

    // Offers what the scan has found, and loads what concerts have missed.
    void takeLv2PlugIns();

    bool isMainThread() const { return std::this_thread::get_id() == m_mainThread; }

private:
    PnRuntime();
    pelion::AudioHost::Client makeClient();

    const std::thread::id m_mainThread = std::this_thread::get_id();
};

// Keeps other threads' editors away while strips, plug-ins or routings change.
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
