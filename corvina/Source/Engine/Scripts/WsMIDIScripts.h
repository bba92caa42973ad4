// What the scripts of the connected controllers say about them: which controls a device has, how their values are to be
// read, and where their displays are. See docs/controller-scripts.md.
//
// From any thread but those that play; nothing waits for a script. The answers change just before
// MIDIConfChangedNotification is posted.
#pragma once

#include <QVariantMap>
#include <cstdint>
#include <optional>

#include "platform/midi/WsMIDIPortReference.h"

class WsController;

// 0 while no controller with a script is connected.
int32_t WsMIDIScriptedInputState();

// The description of the controller that is connected to an input; of `all()` that of the index-th of all such
// controllers, and none after the last. It has at least these keys, and "preset_name" when the script names one:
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

// The type that the script of the controller's port gives it, with its range; WsController::Invalid, and the range left
// as it was, when the script does not describe it.
int32_t WsMIDIFindScriptItemForController(
    const WsController& controller, int32_t* steps, int32_t* minValue, int32_t* maxValue);

// Where the value of a controller is sent back to, as the script of its input says; else "None".
WsMIDIPortReference WsMIDIScriptOutputPortForController(WsMIDIPortReference inputPort, const WsController& controller);

// The notes that come in here are no keys: keyboards on the screen do not show them.
bool WsMIDIPortIgnoresNotes(WsMIDIPortReference port);
