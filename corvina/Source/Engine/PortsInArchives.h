// Reads the MIDI ports that archives name. Each of them gets a slot in the program's table, which stays until the
// program ends, also if the port is never there. So a concert can name largest::portsInConcert different ones.
#pragma once

#include <QString>
#include <QVariantMap>

#include "platform/midi/WsMIDIPortReference.h"

class Coder;

// The port that was encoded for the key as WsMIDIPortToDictionary() describes it. Main thread only, like the next one.
WsMIDIPortReference decodePort(Coder& coder, const QString& key);
// The port with this description. "Unknown" for a further one than the concert can have, which is logged.
WsMIDIPortReference portNamedInArchive(const Coder& coder, const QVariantMap& description);
// Called when the program's table of ports is exchanged.
void forgetPortsInArchives();
