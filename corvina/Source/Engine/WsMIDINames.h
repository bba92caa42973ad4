// What the user calls controllers, notes and commands of a MIDI port and channel. Each list goes by the number of the
// message; an entry that begins with "-" cannot be chosen. From any thread but those that play.
//
// A channel is one from 1 to 16, 0 for any or -1 for none. For others, and for a port that is not there, a list is
// empty.
#pragma once

#include <QStringList>
#include <cstdint>

#include "platform/midi/WsMIDIPortReference.h"

// "7 (Volume)"
QStringList WsMIDIControllerNames(WsMIDIPortReference port, int32_t channel);
// Drums on the channel that the user's setting "DefaultMIDIDrumChannel" names; else "C3".
QStringList WsMIDINoteNames(WsMIDIPortReference port, int32_t channel);
// The parameters of a channel strip.
QStringList WsMIDIBaseplateControllerNames(WsMIDIPortReference port, int32_t channel);
// The commands of MIDI Machine Control; an empty entry is no command.
QStringList WsMIDIMMCControllerNames(WsMIDIPortReference port, int32_t channel);
