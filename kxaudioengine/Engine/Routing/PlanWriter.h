// Writes down what the real-time threads need to know, once the routing is decided.
#pragma once

#include "kxaudioengine/Engine/Routing/RoutingGraph.h"

using RoutingLevels = std::array<std::vector<RoutingNode*>, kNumLevels>;

std::unique_ptr<RoutingPlan> writePlan(const EngineParts& parts, RoutingGraph& graph, const RoutingLevels& levels);
