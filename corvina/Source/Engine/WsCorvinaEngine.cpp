#include "corvina/Source/Engine/WsCorvinaEngine.h"

std::shared_ptr<WsNodeEngine> WsCorvinaEngine::defaultsNode() const
{
    const std::lock_guard lock(m_nodeLock);
    return m_defaultsNode;
}

void WsCorvinaEngine::setDefaultsNode(const std::shared_ptr<WsNodeEngine>& node)
{
    const std::lock_guard lock(m_nodeLock);
    m_defaultsNode = node;
}
