// Shows the value of a screen control on its output controller: a motor fader, a ring of lights, a lit button.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingTable.h"

namespace mapping {

// Whether the player's hand is still on the controller at `now`, in microseconds.
bool isBeingMoved(const Control& control, uint64_t now);

// Sends the control's position unless the hardware has it already. While the controller is being moved it only becomes
// due, and the caller tries again. Any thread but the MIDI thread.
void sendFeedback(const Control& control, uint64_t now);

}  // namespace mapping
