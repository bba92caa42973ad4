// Changes the routing of a running engine without clicks. Host thread.
#pragma once

#include "kxaudioengine/Engine/EngineParts.h"

// Publishes a plan. Signal paths that it no longer contains are faded out first, which takes as long as the host's
// volume ramps; new ones fade in.
void changePlan(EngineParts& parts, std::unique_ptr<const RoutingPlan> next);

// Waits until `isDone` returns true, at most for the duration of a fade. Returns at once if the engine is not
// processing, and on real-time threads.
void waitForFade(const EngineParts& parts, const std::function<bool()>& isDone);
