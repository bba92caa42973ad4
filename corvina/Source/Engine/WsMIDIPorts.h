// The program's table of MIDI ports. A port keeps its slot for the whole run: pulled out and plugged in again, it comes
// back to it. Slot 0 stands for all inputs together. A port that a concert names and that is not there has a slot, too,
// and is offline until it comes. So the table only grows and has no holes:
//
//     WsMIDIPortReference port;
//     for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot)
//         if (WsMIDIPortIsSource(port))
//             menu.add(WsMIDIPortDisplayName(port));
//
// From any thread but those that play. Before WsMIDIStartup() there is only slot 0. Who has a port as two numbers calls
// WsMIDIPortDisplayName({type, index}).
#pragma once

#include <QList>
#include <QString>
#include <QVariantMap>
#include <cstdint>

#include "platform/base/NotificationName.h"
#include "platform/midi/WsMIDIPortReference.h"

// Posted on the main thread, without a sender: the first when inputs went away, then the second after any change.
struct MIDIInputsRemoved {
    QList<WsMIDIPortReference> ports;
};
inline constexpr NotificationName<MIDIInputsRemoved> MIDIObjectRemovedNotification {"kCoreMIDIMsgObjectRemoved"};
inline constexpr NotificationName<> MIDIConfChangedNotification {"kMIDIMsgConfChanged"};

// False past the last slot.
bool WsMIDIGetPortAtIndex(int32_t slot, WsMIDIPortReference* port = nullptr);

inline bool WsMIDIPortEqual(WsMIDIPortReference a, WsMIDIPortReference b) { return a == b; }

// What the port is. "None" and "Unknown" are neither source nor offline and have no texts; a reference to a slot that
// is not there is offline, and logged.
bool WsMIDIPortIsSource(WsMIDIPortReference port);
bool WsMIDIPortIsOffline(WsMIDIPortReference port);
bool WsMIDIPortIsEmbedded(WsMIDIPortReference port);
// The same in every run; 0 when there is none.
int32_t WsMIDIPortUniqueID(WsMIDIPortReference port);
QString WsMIDIPortName(WsMIDIPortReference port);
QString WsMIDIPortManufacturer(WsMIDIPortReference port);
QString WsMIDIPortModel(WsMIDIPortReference port);
QString WsMIDIPortSerialNumber(WsMIDIPortReference port);
// For the user.
QString WsMIDIPortDisplayName(WsMIDIPortReference port);
// The same, but "All", "None" and "Unknown" for the references that are no single port.
QString WsMIDIPortLocalizedName(WsMIDIPortReference port);
// For logs.
QString WsMIDIPortIdentifierString(WsMIDIPortReference port);

// A port's name of a MIDI channel from 1 to 16; null when it has none of its own.
QString WsMIDIChannelNameForPort(WsMIDIPortReference port, int32_t channel);

// Ports as one number, for menu tags: 0 all inputs, -1 none, -2 unknown, else the slot. What is not there is logged;
// its index stays as it is, and its reference is "Unknown".
int32_t WsMIDIPortToIndex(WsMIDIPortReference port);
WsMIDIPortReference WsMIDIPortFromIndex(int32_t index);

// A reference from a number with the type in its upper 32 bits and the index in the lower ones, as scripts have it.
// What is no such number is logged and gives "Unknown".
WsMIDIPortReference WsMIDIGetPortReference(const QVariant& number);

// Ports in archives, where they are found again by unique id, or else by name and direction. One that is not there gets
// a slot for when it comes.
QVariantMap WsMIDIPortToDictionary(WsMIDIPortReference port);
WsMIDIPortReference WsMIDIPortFromDictionary(const QVariantMap& dictionary);
// `type` is that of WsMIDIPortReference. For an internal port the unique id is its index.
WsMIDIPortReference WsMIDIFindOrCreatePort(int32_t type, bool isSource, int32_t uniqueID, const QString& name,
    const QString& model = {}, const QString& manufacturer = {}, const QString& serialNumber = {});

class MidiPorts;

// The table's ports, from WsMIDIStartup() to WsMIDIShutdown(); else null.
MidiPorts* WsMIDIPorts();
void WsMIDISetPorts(MidiPorts* ports);
