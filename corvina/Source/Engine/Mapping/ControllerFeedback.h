// Shows the value of a screen control on its output controller: a motor fader, a ring of lights, a lit button.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingTable.h"

class WsCorvinaEngine;

namespace mapping {

// Whether the player's hand is still on the controller at `now`, in microseconds.
bool isBeingMoved(const Control& control, uint64_t now);

// Sends the control's position unless the hardware already has it. While the controller is being moved, the feedback is
// marked as due, and the caller has to try again; only buttons get it at once, too. Sends nothing for a concert in the
// background. Any thread but the MIDI thread.
void sendFeedback(const WsCorvinaEngine& engine, const Control& control, uint64_t now);

}  // namespace mapping
