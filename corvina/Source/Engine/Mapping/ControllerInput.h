// How the messages of a controller move its screen control: by the controller's type, and for an absolute one by the
// behaviour that the user has chosen. On the MIDI thread.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingTable.h"

namespace mapping {

// Takes a message of the control's controller, which has come at `now`, in microseconds. None when it moves nothing: it
// has not picked the value up yet, ends a press that does not count, or is the echo of feedback.
std::optional<Move> takeMessage(const Control& control, const WsController& message, uint64_t now);

}  // namespace mapping
