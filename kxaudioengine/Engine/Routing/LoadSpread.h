// Spreads the work of the levels below the live one over the processors, by the time that the streams took lately.
// Streams keep their order: each level hands its last streams to the next one. Host's thread.
#pragma once

#include "kxaudioengine/Engine/Routing/PlanWriter.h"

// With `rebalance`, streams only move to later levels than in the running plan, so that two plans do not take turns.
void spreadLoad(const EngineParts& parts, RoutingLevels& levels, bool rebalance);

// True when one level of the running plan has so much to do that another spread would help.
bool isUnbalanced(const EngineParts& parts);
