// What the scripts of connected controllers say about them: which controls a device has, how to interpret their values,
// and where its displays are. See docs/controller-scripts.md.
//
// Not real-time safe, but never blocks on a script. The results change just before MIDIConfChangedNotification is
// posted.
#pragma once

#include <QVariantMap>
#include <cstdint>
#include <optional>

#include "platform/base/NotificationName.h"
#include "platform/midi/WsMIDIPortReference.h"

class WsController;

// Posted on the main thread, without a sender, when a controller is played without its script from now on.
struct ControllerScriptFailure {
    QString controller;
    QString reason;
};
inline constexpr NotificationName<ControllerScriptFailure> controllerScriptFailedNotification {
    "Controller Script Failed Notification"};

// Posted in the same way when a script begins.
struct ControllerScriptStart {
    QString controller;
    QString script;  // the path of the file
};
inline constexpr NotificationName<ControllerScriptStart> controllerScriptStartedNotification {
    "Controller Script Started Notification"};

// 0 while no controller with a script is connected.
int32_t WsMIDIScriptedInputState();

// The description of the controller that is connected to an input. For the port `all()`, `index` counts all such
// controllers, and the result is empty after the last. It has at least these keys, and "preset_name" if the script
// names one:
//
//     "manufacturer"     QString
//     "model"            QString
//     "items"            QVariantList of a QVariantMap for each control:
//         "midiType"     QString      see WsController::controllerTypeByString()
//         "midi"         QVariantList of the bytes that it sends, see WsController::controllerFromMIDI()
//         "inport"       qlonglong    see WsMIDIGetPortReference()
//         "outport"      qlonglong    the same; "None" when it shows no value
//         "objectType"   QString      the kind of screen control that it belongs to
//         "label"        QString
std::optional<QVariantMap> WsMIDIPortControllerInfo(WsMIDIPortReference port, int32_t index);

// Returns the controller's type according to the script of its port, and sets its range. If the script does not
// describe the controller, returns WsController::Invalid and leaves the range unchanged.
int32_t WsMIDIFindScriptItemForController(
    const WsController& controller, int32_t* steps, int32_t* minValue, int32_t* maxValue);

// The port that receives feedback for this controller, as the script of its input says; else "None".
WsMIDIPortReference WsMIDIScriptOutputPortForController(WsMIDIPortReference inputPort, const WsController& controller);

// True if notes from this port are not keys: keyboards on the screen do not show them.
bool WsMIDIPortIgnoresNotes(WsMIDIPortReference port);
