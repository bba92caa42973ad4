// Changes the routing of a playing engine without a click. Host's thread.
#pragma once

#include "kxaudioengine/Engine/EngineParts.h"

// Puts a plan in force. Ways of the signal that it no longer has fade out before, which takes as long as the host's
// ramps; new ones fade in.
void changePlan(EngineParts& parts, std::unique_ptr<const RoutingPlan> next);

// Waits until `isDone` for as long as a fade may take; not at all while nothing plays, nor on a real-time thread.
void waitForFade(const EngineParts& parts, const std::function<bool()>& isDone);
