// The order of the nodes in a concert: a folder comes before its children, and the first node follows the last.
#pragma once

#include <functional>
#include <memory>

class WsNodeEngine;

using NodeTest = std::function<bool(const WsNodeEngine& node)>;

// Return the nearest node after or before `start` that passes the test; `start` itself is tested last. Null if no node
// passes. Any thread, even while the tree is being edited.
std::shared_ptr<WsNodeEngine> nodeAfter(const std::shared_ptr<WsNodeEngine>& start, const NodeTest& matches);
std::shared_ptr<WsNodeEngine> nodeBefore(const std::shared_ptr<WsNodeEngine>& start, const NodeTest& matches);
