// The order in which the nodes of a concert follow one another: a folder comes before its children, and the first node
// after the last.
#pragma once

#include <functional>
#include <memory>

class WsNodeEngine;

using NodeTest = std::function<bool(const WsNodeEngine& node)>;

// The first node after `start`, or before it, that passes the test. `start` itself is the last to be asked. Null when
// no node passes. From any thread, while others may change the tree.
std::shared_ptr<WsNodeEngine> nodeAfter(const std::shared_ptr<WsNodeEngine>& start, const NodeTest& matches);
std::shared_ptr<WsNodeEngine> nodeBefore(const std::shared_ptr<WsNodeEngine>& start, const NodeTest& matches);
