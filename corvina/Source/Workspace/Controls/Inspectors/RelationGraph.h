// When a screen control gets another target, that target follows the first one, starting from the current values of
// both. This computes the transform graph for it.
#pragma once

#include <optional>

#include "corvina/Source/Mixer/Models/TransformGraph.h"

// The values are stored in the preference "DefaultMappingRelationType".
enum class MappingRelation : int {
    Offset = 0,        // keeps its distance from the first target
    Proportional = 1,  // keeps its ratio to the first target
    Meeting = 2,       // covers the full range, and passes through the current values
};

// `first` and `other` are the targets' current values, from 0 to 1, and `graph` is the first target's graph. For any
// other relation the result has no points. Returns nullopt if `graph` has curves, because a constant distance from a
// curve cannot be kept.
std::optional<TransformGraph> relationGraph(
    MappingRelation relation, float first, float other, const TransformGraph& graph);
