// Translates controller messages and mouse actions into moves of a screen control, with the same rules for both.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingTable.h"

namespace mapping {

// Moves a knob or fader to a position.
Move moveTo(const ControlState& state, Position position);
// A button is pressed. The control toggles; but if the button reports its release, momentary mappings are held until
// then, with `strength` as their value.
Move press(const ControlState& state, Position strength, bool tellsRelease);
constexpr Move release {.held = 0};

// Evaluates a message of the control's controller that arrived at `now`, in microseconds. Its meaning depends on the
// controller's type and, for an absolute controller, on the behaviour that the user has chosen. Returns nullopt if
// nothing moves: the controller has not picked up the value yet, a press that was ignored ends, or the message is an
// echo of feedback or a copy of the press before. MIDI thread.
std::optional<Move> takeMessage(const Control& control, const WsController& message, uint64_t now);

// Several positions can lead to one value, so the mapping stores the last one, also in its file. Returns nullopt if
// that position leads to another value.
std::optional<Position> lastPosition(const Record& record, int32_t value);
// The position that gives the record's target this value, or the value nearest to it.
Position positionOfValue(const Record& record, int32_t value);

}  // namespace mapping
