// The performance engine of a concert.
#pragma once

#include <memory>
#include <mutex>

#include "corvina/Source/Engine/WsNodeEngine.h"

class WsCorvinaEngine : public Object {
public:
    // The node that holds the layout's own settings. From any thread.
    std::shared_ptr<WsNodeEngine> defaultsNode() const;
    void setDefaultsNode(const std::shared_ptr<WsNodeEngine>& node);

private:
    mutable std::mutex m_nodeLock;
    std::shared_ptr<WsNodeEngine> m_defaultsNode;
};
