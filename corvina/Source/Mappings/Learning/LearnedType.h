// Finds out from its messages what kind of hardware control sends a controller: a button, a knob or fader, or a
// relative encoder. One or two messages often fit several kinds, so a type stays uncertain until a message rules the
// others out. Used both while a control is learned and while it is played: see mapping::takeMessage().
#pragma once

#include <cstdint>

struct LearnedType {
    enum : int32_t { Guessed = 1, Certain = 4 };

    int32_t type = 0;            // a WsController::Type
    int32_t evidence = Certain;  // that no message changes it any more; also if the user has chosen it

    bool isCertain() const { return evidence >= Certain; }

    bool operator==(const LearnedType&) const = default;
};

// The value of a control change, from 0 to 127, and what came before it.
struct ControllerValue {
    int32_t value = 0;
    int32_t before = -1;  // of the same controller; -1 if unknown
    uint64_t gap = 0;     // time since then, in microseconds
    uint64_t gapBefore = 0;  // the gap of the message before; 0 if unknown
};

// Returns the type after this message. Start with WsController::Invalid, guessed. A type changes only if it is unlikely
// to have sent the message, and is certain after a few movements. Real-time safe.
LearnedType typeAfterMessage(LearnedType known, const ControllerValue& message);
