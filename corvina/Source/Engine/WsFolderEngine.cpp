#include "corvina/Source/Engine/WsFolderEngine.h"

#include <algorithm>
#include <mutex>

NodeEngines WsFolderEngine::children() const
{
    const std::shared_lock lock(m_childrenLock);
    return m_children;
}

void WsFolderEngine::insertChildrenAtIndex(const NodeEngines& children, size_t index)
{
    for (const auto& child : children)
        child->setParent(self(this));
    const std::unique_lock lock(m_childrenLock);
    auto place = qsizetype(std::min(index, size_t(m_children.size())));
    for (const auto& child : children)
        m_children.insert(place++, child);
}

void WsFolderEngine::removeChildren(const NodeEngines& children)
{
    const std::unique_lock lock(m_childrenLock);
    for (const auto& child : children)
        if (m_children.removeOne(child))
            child->setParent(nullptr);
}
