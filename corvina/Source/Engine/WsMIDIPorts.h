// The program's table of MIDI ports. A port keeps its slot for the whole run, even if it is unplugged and plugged in
// again. Slot 0 stands for all inputs together. A missing port that a concert refers to has a slot, too, and is offline
// until it appears. So the table only grows and has no gaps:
//
//     WsMIDIPortReference port;
//     for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot)
//         if (WsMIDIPortIsSource(port))
//             menu.add(WsMIDIPortDisplayName(port));
//
// Not real-time safe. Before WsMIDIStartup() there is only slot 0. To look up a port that is stored as two numbers,
// call WsMIDIPortDisplayName({type, index}).
#pragma once

#include <QList>
#include <QString>
#include <QVariantMap>
#include <cstdint>

#include "platform/base/NotificationName.h"
#include "platform/midi/WsMIDIPortReference.h"

// Posted on the main thread, without a sender: MIDIObjectRemovedNotification when inputs have gone, then
// MIDIConfChangedNotification after any change.
struct MIDIInputsRemoved {
    QList<WsMIDIPortReference> ports;
};
inline constexpr NotificationName<MIDIInputsRemoved> MIDIObjectRemovedNotification {"kCoreMIDIMsgObjectRemoved"};
inline constexpr NotificationName<> MIDIConfChangedNotification {"kMIDIMsgConfChanged"};

// False past the last slot.
bool WsMIDIGetPortAtIndex(int32_t slot, WsMIDIPortReference* port = nullptr);

// Properties of a port. "None" and "Unknown" are neither source nor offline, and have no texts. A reference to a slot
// that does not exist counts as offline, and is logged.
bool WsMIDIPortIsSource(WsMIDIPortReference port);
bool WsMIDIPortIsOffline(WsMIDIPortReference port);
bool WsMIDIPortIsEmbedded(WsMIDIPortReference port);
// How often the port has come online since the program started.
int32_t WsMIDIPortNumConnections(WsMIDIPortReference port);
// Stays the same between runs; 0 if there is none.
int32_t WsMIDIPortUniqueID(WsMIDIPortReference port);
QString WsMIDIPortName(WsMIDIPortReference port);
QString WsMIDIPortManufacturer(WsMIDIPortReference port);
QString WsMIDIPortModel(WsMIDIPortReference port);
QString WsMIDIPortSerialNumber(WsMIDIPortReference port);
// As shown to the user.
QString WsMIDIPortDisplayName(WsMIDIPortReference port);
// Like WsMIDIPortDisplayName(), but "All", "None" or "Unknown" for references that are not a single port.
QString WsMIDIPortLocalizedName(WsMIDIPortReference port);
// For logs.
QString WsMIDIPortIdentifierString(WsMIDIPortReference port);

// The port's own name for a MIDI channel from 1 to 16; null if it has none.
QString WsMIDIChannelNameForPort(WsMIDIPortReference port, int32_t channel);

// Ports as single numbers, for menu tags: 0 for all inputs, -1 for none, -2 for unknown, else the slot. Missing ports
// are logged: WsMIDIPortToIndex() returns their index unchanged, WsMIDIPortFromIndex() returns "Unknown".
int32_t WsMIDIPortToIndex(WsMIDIPortReference port);
WsMIDIPortReference WsMIDIPortFromIndex(int32_t index);

// Makes a reference from a number as scripts use it, with the type in the upper 32 bits and the index in the lower
// ones. Invalid numbers are logged and give "Unknown".
WsMIDIPortReference WsMIDIGetPortReference(const QVariant& number);

// Ports in archives. They are found again by unique id, or else by name and direction. A missing port gets a slot, to
// be used when it appears. Of equal devices, the one with the serial number or location gets the port: see MidiPorts.h.
QVariantMap WsMIDIPortToDictionary(WsMIDIPortReference port);
WsMIDIPortReference WsMIDIPortFromDictionary(const QVariantMap& dictionary);
// `type` is that of WsMIDIPortReference. For an internal port the unique id is its index.
WsMIDIPortReference WsMIDIFindOrCreatePort(int32_t type, bool isSource, int32_t uniqueID, const QString& name,
    const QString& model = {}, const QString& manufacturer = {}, const QString& serialNumber = {},
    const QString& location = {});

// From now on, the port belongs to the device that is connected: the user has chosen it, or pressed its key.
void WsMIDIPortKeepDevice(WsMIDIPortReference port);

class MidiPorts;

// The ports behind the table, from WsMIDIStartup() to WsMIDIShutdown(); else null.
MidiPorts* WsMIDIPorts();
void WsMIDISetPorts(MidiPorts* ports);

// ---- Offered: Corvina does not call these ----

inline bool WsMIDIPortEqual(WsMIDIPortReference a, WsMIDIPortReference b) { return a == b; }
