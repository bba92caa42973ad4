/*
 * Walks a tree of nodes depth-first, each folder before its children, to find the nearest match
 * after or before a given node. Both directions share one search loop, which gets a step function
 * and the place to go on from when the steps run out.
 */
#include "corvina/Source/Engine/NodeOrder.h"

#include "corvina/Source/Engine/WsFolderEngine.h"

namespace {

using Node = std::shared_ptr<WsNodeEngine>;

Node rootOf(Node node)
{
    while (const auto parent = node->parent())
        node = parent;
    return node;
}

NodeEngines childrenOf(const Node& node)
{
    const auto folder = std::dynamic_pointer_cast<WsFolderEngine>(node);
    return folder ? folder->children() : NodeEngines();
}

Node lastNodeIn(Node node)
{
    for (auto children = childrenOf(node); !children.isEmpty(); children = childrenOf(node))
        node = children.constLast();
    return node;
}

// Null after the tree's last node.
Node following(Node node)
{
    if (const auto children = childrenOf(node); !children.isEmpty())
        return children.first();
    // Climbs until a node has a next sibling: in R(A(a1, a2), B), a2 has none, so A is tried and B
    // follows.
    while (const auto parent = node->parent()) {
        const auto siblings = parent->children();
        const auto next = siblings.indexOf(node) + 1;
        if (next < siblings.size())
            return siblings[next];
        node = parent;
    }
    return nullptr;
}

// Null before the tree's first node.
Node preceding(const Node& node)
{
    const auto parent = node->parent();
    if (!parent)
        return nullptr;
    const auto siblings = parent->children();
    const auto index = siblings.indexOf(node);
    // In R(A(a1, a2), B), B is preceded by a2, the last node inside A, and A, at index 0, by R.
    return index > 0 ? lastNodeIn(siblings[index - 1]) : parent;
}

// Wraps around once. If the tree changes meanwhile, the search might never get back to `start`.
template <typename Step, typename FarEnd>
Node find(const Node& start, const NodeTest& matches, Step step, FarEnd farEnd)
{
    bool hasWrapped = false;
    Node node = start;
    while (node) {
        node = step(node);
        // When the steps run out a second time, `node` stays null, which ends the loop.
        if (!node && !hasWrapped) {
            hasWrapped = true;
            node = farEnd(rootOf(start));
        }
        // Tested before the comparison with `start`, so `start` itself comes last and is returned
        // if it alone matches.
        if (node && matches(*node))
            return node;
        if (node == start)
            return nullptr;
    }
    return nullptr;
}

}  // namespace

std::shared_ptr<WsNodeEngine> nodeAfter(const std::shared_ptr<WsNodeEngine>& start, const NodeTest& matches)
{
    return find(start, matches, following, [](const Node& root) { return root; });
}

std::shared_ptr<WsNodeEngine> nodeBefore(const std::shared_ptr<WsNodeEngine>& start, const NodeTest& matches)
{
    return find(start, matches, preceding, lastNodeIn);
}
