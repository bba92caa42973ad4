// The engine's side of a set or of the concert.
#pragma once

#include <QList>

#include "corvina/Source/Engine/WsNodeEngine.h"

// Shares its members with its copies, so that lists are handed out without copying them.
using NodeEngines = QList<std::shared_ptr<WsNodeEngine>>;

class WsFolderEngine : public WsNodeEngine {
public:
    NodeEngines children() const;
    // An index past the end appends.
    void insertChildrenAtIndex(const NodeEngines& children, size_t index);
    void removeChildren(const NodeEngines& children);

private:
    mutable std::shared_mutex m_childrenLock;
    NodeEngines m_children;
};
