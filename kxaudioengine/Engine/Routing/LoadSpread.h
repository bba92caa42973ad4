// Balances the load of the levels below the live level across CPU cores, based on recent processing times of the
// streams. Streams keep their order: each level passes its last streams to the next one. Host thread.
#pragma once

#include "kxaudioengine/Engine/Routing/PlanWriter.h"

// With `rebalance`, streams only move to later levels than in the running plan, to avoid oscillating between two plans.
void spreadLoad(const EngineParts& parts, RoutingLevels& levels, bool rebalance);

// Returns true if one level of the running plan is so busy that redistributing streams would help.
bool isUnbalanced(const EngineParts& parts);
