// Gives each connected controller its script. The file "config.lua" says which controllers have one: see
// docs/controller-scripts.md. It is read again whenever ports come or go.
#pragma once

#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "corvina/Source/Engine/Scripts/ScriptedDevice.h"

class ControllerScripts {
public:
    static constexpr const char* folderName = "Controller Scripts";

    struct Outputs {
        // From now on what comes in at the port goes that way; with null none does, and none is used any more when this
        // returns.
        std::function<void(WsMIDIPortReference port, ScriptRoute* route)> setRoute;
        // Something has come back on a route.
        std::function<void()> hasResults;
        // The descriptions belong to the ports that are there now.
        std::function<void(bool haveChanged)> isUpToDate;
    };
    // The outputs are called on threads of its own, or of the scripts.
    explicit ControllerScripts(Outputs outputs);
    // Lets all scripts say good-bye.
    ~ControllerScripts();
    ControllerScripts(const ControllerScripts&) = delete;
    ControllerScripts& operator=(const ControllerScripts&) = delete;

    // ---- From any thread but those that play

    // Ports have come or gone. Returns at once; isUpToDate() follows.
    void portsDidChange();
    // The patch that is played. Controllers that come later are shown it, too.
    void show(const ShownPatch& patch);
    // Has the script of the controller at that output show a value. False when no script wants to.
    bool show(WsMIDIPortReference output, const ShownValue& value);
    bool hasDisplay(WsMIDIPortReference output) const;

private:
    using Devices = std::vector<std::shared_ptr<ScriptedDevice>>;

    void run();
    void update();
    void connect(ScriptedDevice& device) const;
    void disconnect(ScriptedDevice& device) const;
    std::shared_ptr<ScriptedDevice> deviceAt(WsMIDIPortReference output) const;

    const Outputs m_outputs;
    Guarded<Devices> m_devices;  // changed by its thread only
    ControllerDescriptions m_descriptions;  // that its thread has set last
    Guarded<std::optional<ShownPatch>> m_patch;
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;
    std::thread m_thread;
};
