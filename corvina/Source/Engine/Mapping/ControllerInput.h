// How a controller or the mouse moves a screen control. What a press means is decided here for both.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingTable.h"

namespace mapping {

// A knob or fader comes to that position.
Move moveTo(const ControlState& state, Position position);
// A button is pressed: the control toggles. Momentary mappings are held instead, as hard as `strength`, if the button
// tells of its release.
Move press(const ControlState& state, Position strength, bool tellsRelease);
constexpr Move release {.held = 0};

// Takes a message of the control's controller, which has come at `now`, in microseconds. The type of the controller
// decides what it means, and for an absolute one the behaviour that the user has chosen. Returns nullopt when it moves
// nothing: it has not picked the value up yet, ends a press that does not count, or is the echo of feedback. On the
// MIDI thread.
std::optional<Move> takeMessage(const Control& control, const WsController& message, uint64_t now);

}  // namespace mapping
