// The parameters that the screen controls of a node and of the folders around it drive, also where the node uses a
// folder's control otherwise: a table has one meaning for each control.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "corvina/Source/Engine/Mapping/MappingTable.h"

class WsNodeEngine;

namespace mapping {

class Drivers {
public:
    struct Driver {
        std::shared_ptr<WsNodeEngine> owner;
        Key identity;  // of the screen control
        std::shared_ptr<WsParameterMapping> parameter;
    };

    // The innermost node first.
    explicit Drivers(const std::vector<std::shared_ptr<WsNodeEngine>>& nodes);

    // One for each node that has any, the innermost first.
    const std::vector<Driver>& of(const Target& target) const;
    const auto& all() const { return m_drivers; }

private:
    std::unordered_map<Target, std::vector<Driver>, Target::Hash> m_drivers;
};

}  // namespace mapping
