/*
 * Builds an index from target parameters to the nodes whose own mappings drive them. The
 * constructor fills it once, in the order in which the nodes are given, and of() only looks
 * targets up, so the caller's order decides which driver comes first.
 */
#include "corvina/Source/Engine/Mapping/Drivers.h"

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"

namespace mapping {

Drivers::Drivers(const std::vector<std::shared_ptr<WsNodeEngine>>& nodes)
{
    for (const auto& node : nodes) {
        const auto mappings = node->parameterMappingMap();
        for (const auto& identity : mappings->allKeys()) {
            std::shared_ptr<WsNodeEngine> owner;
            const auto inForce = objectsIn<WsMapping>(mappings->effectiveObjectsForKeyReturnedOwner(identity, owner));
            // The effective objects can come from a surrounding node, which is then the owner.
            // Skipping them keeps a folder's mapping from counting again for a node inside it.
            if (owner != node)
                continue;
            for (const auto& mapping : inForce) {
                const auto parameter = mapping->parameterMapping();
                const auto target = parameter ? Target::of(*parameter) : Target();
                if (target.kind != Target::Kind::Parameter)
                    continue;
                auto& drivers = m_drivers[target];
                if (drivers.empty() || drivers.back().owner != node)
                    drivers.push_back({node, identity, parameter});
            }
        }
    }
}

const std::vector<Drivers::Driver>& Drivers::of(const Target& target) const
{
    static const std::vector<Driver> none;
    const auto found = m_drivers.find(target);
    return found == m_drivers.end() ? none : found->second;
}

}  // namespace mapping
