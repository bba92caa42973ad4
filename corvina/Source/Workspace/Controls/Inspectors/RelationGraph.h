// When a screen control gets a further target, that starts to follow the first one from where both stand now. This
// makes the transform graph which does so.
#pragma once

#include <optional>

#include "corvina/Source/Mixer/Models/TransformGraph.h"

// The values are those of the preference "DefaultMappingRelationType".
enum class MappingRelation : int {
    Offset = 0,        // keeps its distance from the first target
    Proportional = 1,  // keeps its ratio to the first target
    Meeting = 2,       // goes from end to end, by way of the present values
};

// `first` and `other` are the targets' present values, from 0 to 1, and `graph` is that of the first target. Other
// relations have no points. None for a graph with curves, which cannot be kept at a distance.
std::optional<TransformGraph> relationGraph(
    MappingRelation relation, float first, float other, const TransformGraph& graph);
