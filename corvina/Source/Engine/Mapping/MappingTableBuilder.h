// Builds the table of active mappings for a node. Not on the MIDI thread.
#pragma once

#include <map>

#include "corvina/Source/Engine/Mapping/MappingTable.h"

class WsHardwareSetup;
class WsNodeEngine;

namespace mapping {

// Build only one table with each object.
class TableBuilder {
public:
    // `setup` may be null. Screen controls take over their state from `before`. `numParts`: of the node's performance.
    TableBuilder(WsNodeEngine& node, const WsHardwareSetup* setup, const Table& before, size_t numParts = 0);

    // Makes one group for each screen control that has a controller or mappings.
    std::shared_ptr<const Table> updateMappingsByController();

    // Makes the record of a single mapping, as when the mouse moves it.
    static Record createCorvinaMappingForMappingLink(const WsParameterMappingLink& link);

private:
    using Curves = std::map<std::pair<int64_t, bool>, std::shared_ptr<const Curve>>;

    std::shared_ptr<const Control> makeControl(
        const Key& identity, const std::optional<WsController>& controller, uint32_t group);
    void addRecords(Control& control, uint32_t group);
    std::shared_ptr<ControlState> stateFor(const Control& control) const;
    // Lets the messages of the control correct an uncertain type.
    void findTypeFurther(Control& control) const;
    static Record createCorvinaMappingForMappingLinkController(
        const WsParameterMappingLink& link, const std::optional<WsController>& controller, Curves& defaultCurves);

    WsNodeEngine& m_node;
    const WsHardwareSetup* m_setup;
    const Table& m_before;
    const ControllerBehavior m_preferredBehavior;
    Curves m_defaultCurves;  // by the width of the range and whether it is flipped
    const size_t m_mostToParts;
    std::map<int32_t, size_t> m_numToParts;  // by controller number: records that send messages to the parts
};

}  // namespace mapping
