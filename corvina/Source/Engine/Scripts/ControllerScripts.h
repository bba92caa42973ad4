// Gives each connected controller its script. The file "config.lua" lists the controllers that have one: see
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

    // Whether a script may write to devices: one of the program, or one that the user has been told of. It may have
    // come with a library that somebody has sent, and could overwrite the sounds of a synthesizer. Any thread.
    static bool isKnown(const QString& script);
    static void userWasToldOf(const QString& script);

    struct Outputs {
        // Sends the port's input through `route` from now on; null means directly to the program. When this returns,
        // the previous route is no longer used.
        std::function<void(WsMIDIPortReference port, ScriptRoute* route)> setRoute;
        // A route has results.
        std::function<void()> hasResults;
        // All descriptions match the ports that are connected now.
        std::function<void(bool haveChanged)> isUpToDate;
    };
    // The outputs are called on this object's own thread, or on those of the scripts.
    explicit ControllerScripts(Outputs outputs);
    // Calls device_close() in all scripts.
    ~ControllerScripts();
    ControllerScripts(const ControllerScripts&) = delete;
    ControllerScripts& operator=(const ControllerScripts&) = delete;

    // ---- Not real-time safe

    // Ports have come or gone. Returns at once; isUpToDate() follows.
    void portsDidChange();
    // Shows the played patch, also on controllers that are connected later.
    void show(const ShownPatch& patch);
    // Has the script of the controller at that output display a value. False if the script does not handle it.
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
    Guarded<Devices> m_devices;  // changed only by this object's own thread
    ControllerDescriptions m_descriptions;  // as last set by that thread
    Guarded<std::optional<ShownPatch>> m_patch;
    Semaphore m_wake;
    std::atomic<bool> m_ends = false;
    std::thread m_thread;
};
