// A connected controller with its script, which runs on its own thread. The script describes the controls, changes what
// they send, and writes on the displays. See docs/controller-scripts.md.
//
// If a script fails in any way, it is not called again, and the controller is played without it.
#pragma once

#include <QStringList>
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "corvina/Source/Engine/Scripts/ControllerDescription.h"
#include "corvina/Source/Engine/Scripts/ScriptRoute.h"
#include "platform/base/RealTimeThread.h"
#include "platform/model/scripting/ScriptInterpreter.h"
#include "platform/model/values/Guarded.h"

// What a controller's display shows of a screen control.
struct ShownValue {
    WsController controller;  // with its value
    QString text;
    int32_t red = 0, green = 0, blue = 0;  // the control's colour, from 0 to 255
    CEv message;                           // to send if the script does not show the value

    bool isSameAs(const ShownValue& other) const;
};

struct ShownPatch {
    QString patch;
    QString set;  // empty outside of sets
    QString concert;
    int32_t program = -1;  // the number that selects it; -1 for none

    bool operator==(const ShownPatch&) const = default;
};

class ScriptedDevice {
public:
    struct Setup {
        WsMIDIPortReference input;
        WsMIDIPortReference output = WsMIDIPortReference::none();
        QString script;     // the paths of the files
        QString preScript;  // run before `script`; empty for none

        QStringList files() const
        {
            return preScript.isEmpty() ? QStringList {script} : QStringList {preScript, script};
        }
        bool operator==(const Setup&) const = default;
    };
    // Called on the script's thread.
    struct Outputs {
        std::function<void()> hasResults;  // there are results on the route
        std::function<void()> hasFailed;
    };
    ScriptedDevice(Setup setup, Outputs outputs);
    // Calls device_close() in the script.
    ~ScriptedDevice();

    const Setup& setup() const { return m_setup; }
    // Blocks until the script has described the controller. False if it has failed.
    bool waitUntilReady();
    bool isRunning() const { return !m_route.hasFailed(); }
    // Valid once waitUntilReady() has returned.
    const std::shared_ptr<const ControllerDescription>& description() const { return m_description; }
    // Null if the script does not process input.
    ScriptRoute* route() { return m_receives ? &m_route : nullptr; }

    // Have the script show something, unless it is already shown. The second returns false if the script leaves the
    // value to the program.
    void show(const ShownPatch& patch);
    bool show(const ShownValue& value);
    bool showsValues() const { return m_showsValues && isRunning(); }

private:
    struct Value {
        ShownValue value;
        bool isShown = false;
    };

    void run();
    bool start();
    void work();
    bool receive();
    // Call after each result. True if the script has been too slow several times in a row.
    bool countDelay(uint64_t arrival, uint64_t start);
    bool showWhatIsNew();
    bool showValue(const ShownValue& value);
    // Calls the script's function of that name, if it exists. Returns false if it has failed.
    bool call(const char* function, const QVariantList& arguments, QVariant* result);
    bool callAndSend(const char* function, const QVariantList& arguments = {});
    bool sendResult(const char* function, const QVariant& result);
    void send(const std::vector<uint8_t>& message) const;
    bool fail(const QString& why);
    bool failIn(const char* function, const QString& why);

    const Setup m_setup;
    const Outputs m_outputs;
    ScriptRoute m_route;
    ScriptInterpreter m_interpreter;
    std::shared_ptr<const ControllerDescription> m_description;
    bool m_receives = false;
    bool m_showsValues = false;
    bool m_hasTick = false;
    int m_numLate = 0;  // messages in a row
    int m_numSlow = 0;  // calls during which keys had to wait long, in the minute that began then:
    uint64_t m_slowSince = 0;
    Semaphore m_isReady;

    std::atomic<bool> m_ends = false;
    Guarded<std::optional<ShownPatch>> m_newPatch;
    std::optional<ShownPatch> m_patch;  // script's thread only
    Guarded<std::vector<Value>> m_values;

    RealTimeThread m_thread;  // last, as the thread uses the other members
};
