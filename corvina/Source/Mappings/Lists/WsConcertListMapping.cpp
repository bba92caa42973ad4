/*
 * Turns the concert's tree of nodes into list entries and keeps them as a snapshot, which stays as
 * it is until nodesUpdated() reads the engine again. List events decide when that happens. A
 * choice goes the other way, from a node handle to the engine's current node. The engine is held
 * weakly, so it is locked before use, and its absence gives an empty list or a null handle.
 */
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"

#include <algorithm>

#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/EngineOfCoder.h"
#include "corvina/Source/Mappings/MappingEvents.h"

namespace {

// A disabled folder is skipped before its children are visited, so its whole subtree disappears.
// An enabled folder without enabled children still gets an entry, with isLeaf false.
WsListEntries nodeDisplayHierarchyForNodes(const NodeEngines& nodes)
{
    WsListEntries entries;
    for (const auto& node : nodes) {
        if (node->disabled())
            continue;
        const auto* folder = dynamic_cast<const WsFolderEngine*>(node.get());
        entries.append({.label = titleOf(*node),
            .isLeaf = !folder,
            .uniqueValue = WsNodeHandle {node},
            .children = folder ? nodeDisplayHierarchyForNodes(folder->children()) : WsListEntries()});
    }
    return entries;
}

// Climbs the parents until it meets the folder. A node is not below itself, and a null folder
// contains nothing.
bool isBelow(const WsNodeEngine& node, const std::shared_ptr<WsFolderEngine>& folder)
{
    const auto parent = node.parent();
    return parent && (parent == folder || isBelow(*parent, folder));
}

// Goes down one level only: if the first enabled child is itself a folder, that folder is
// returned.
std::shared_ptr<WsNodeEngine> nodeToSelectFor(const std::shared_ptr<WsNodeEngine>& node)
{
    const auto* folder = dynamic_cast<const WsFolderEngine*>(node.get());
    const auto children = folder ? folder->children() : NodeEngines();
    const auto first = std::ranges::find_if(children, [](const auto& child) { return !child->disabled(); });
    return first == children.end() ? node : *first;
}

}  // namespace

std::shared_ptr<WsConcertListMapping> WsConcertListMapping::mappingWithEngine(
    const std::shared_ptr<WsCorvinaEngine>& engine)
{
    auto mapping = make<WsConcertListMapping>();
    mapping->setCorvinaEngine(engine);
    return mapping;
}

void WsConcertListMapping::setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine)
{
    // Compares with the previous engine, so setting the same one again does not rebuild the list.
    if (m_corvinaEngine.exchange(engine).lock() != engine)
        nodesUpdated();
}

WsListEntries WsConcertListMapping::entriesOfConcert() const
{
    const auto engine = corvinaEngine();
    const auto concert = engine ? engine->concertNode() : nullptr;
    return concert ? nodeDisplayHierarchyForNodes(concert->children()) : WsListEntries();
}

void WsConcertListMapping::nodesUpdated()
{
    // Must precede the base class's call, so that whoever is told of the update reads the new
    // entries.
    m_allNodes = entriesOfConcert();
    WsListMapping::nodesUpdated();
}

WsListValue WsConcertListMapping::currentNode() const
{
    const auto engine = corvinaEngine();
    return WsNodeHandle {engine ? engine->currentNode() : nullptr};
}

void WsConcertListMapping::setCurrentNode(const WsListValue& value)
{
    const auto* handle = std::get_if<WsNodeHandle>(&value);
    const auto node = handle ? handle->node.lock() : nullptr;
    const auto engine = corvinaEngine();
    if (node && engine && isBelow(*node, engine->concertNode()))
        engine->setCurrentNode(nodeToSelectFor(node));
}

void WsConcertListMapping::activateListEvent(const QString& event)
{
    if (event == ListEvent::blockReconfigurationStart) {
        m_isInBlockReconfigure = true;
    } else if (event == ListEvent::blockReconfigurationEnd) {
        m_isInBlockReconfigure = false;
        // The entries come first, so that the new current node can be found among them.
        nodesUpdated();
        nodeChanged();
    } else if (event == ListEvent::updated && !m_isInBlockReconfigure) {
        nodesUpdated();
    } else if (event == ListEvent::nodeChanged && !m_isInBlockReconfigure) {
        // A patch's mapping is not notified of edits while another patch is played.
        if (entriesOfConcert() != allNodes())
            nodesUpdated();
        nodeChanged();
    }
}

std::shared_ptr<Object> WsConcertListMapping::initWithCoder(Coder& coder)
{
    auto decoded = WsListMapping::initWithCoder(coder);
    setCorvinaEngine(engineOfCoder(coder));
    return decoded;
}
