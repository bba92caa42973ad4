/*
 * Chooses drag steps: fixed ones for tap tempo, fractions of a large maximum, or else the
 * defaults.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/ValueIncrements.h"

#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"

ValueIncrements ValueIncrements::of(const WsParameterMapping& mapping)
{
    constexpr int largestPlainRange = 1000;
    if (mapping.kind() == WsMapping::Kind::Action && mapping.index() == int(WsAction::TapTempo))
        return {50000, 10000, 5000};
    const double max = mapping.maxLongValue();
    // A maximum of 15000 gives 1000, 100 and 1.
    return max > largestPlainRange ? ValueIncrements {max / 15, max / 150, max / 15000} : ValueIncrements();
}
