// The names of controllers, notes and commands for a MIDI port and channel, as the user sees them. Lists are indexed by
// the number of the message; entries that begin with "-" cannot be chosen. Not real-time safe.
//
// Channels run from 1 to 16; 0 means any and -1 none. For other channels and for missing ports the lists are empty.
#pragma once

#include <QStringList>
#include <cstdint>

#include "platform/midi/WsMIDIPortReference.h"

// "7 (Volume)"
QStringList WsMIDIControllerNames(WsMIDIPortReference port, int32_t channel);
// Names of drums on the channel of the user's setting "DefaultMIDIDrumChannel"; else names such as "C3".
QStringList WsMIDINoteNames(WsMIDIPortReference port, int32_t channel);
// The parameters of a channel strip.
QStringList WsMIDIBaseplateControllerNames(WsMIDIPortReference port, int32_t channel);
// The commands of MIDI Machine Control; an empty entry is no command.
QStringList WsMIDIMMCControllerNames(WsMIDIPortReference port, int32_t channel);
