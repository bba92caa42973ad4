// Creates the RoutingPlan for the real-time threads from the finished routing graph.
#pragma once

#include "kxaudioengine/Engine/Routing/RoutingGraph.h"

using RoutingLevels = std::array<std::vector<RoutingNode*>, kNumLevels>;

std::unique_ptr<RoutingPlan> writePlan(const EngineParts& parts, RoutingGraph& graph, const RoutingLevels& levels);
