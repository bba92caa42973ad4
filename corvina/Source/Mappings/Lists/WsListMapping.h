// A list from which the user chooses on a screen control: a tree of entries, one of which is current. The performance
// engine updates it on the calculate thread; it can be read on any thread that is not a real-time thread.
#pragma once

#include <QList>
#include <variant>

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/base/NotificationName.h"

class WsNodeEngine;

// Refers to a node without keeping it alive. Never compares equal to a node that is created later.
struct WsNodeHandle {
    std::weak_ptr<WsNodeEngine> node;

    bool operator==(const WsNodeHandle& other) const
    {
        return !node.owner_before(other.node) && !other.node.owner_before(node);
    }
};

// Identifies an entry: nothing, a node of the concert, or the position of a marker.
using WsListValue = std::variant<std::monostate, WsNodeHandle, double>;

struct WsListEntry {
    QString label;
    bool isLeaf = true;  // false for a set, also for one that shows no children
    WsListValue uniqueValue;
    QList<WsListEntry> children {};

    bool operator==(const WsListEntry& other) const;
};
using WsListEntries = QList<WsListEntry>;

class WsListMapping : public WsMapping {
public:
    // Posted on the default centre, on the thread that made the change, with the mapping as sender: the entries have
    // changed, or another one is current.
    static constexpr NotificationName<> updatedNotification {"WsListMappingUpdatedNotification"};
    static constexpr NotificationName<> changedNotification {"WsListMappingChangedNotification"};

    int32_t index() const override { return 0; }

    virtual WsListEntries allNodes() const = 0;
    virtual WsListValue currentNode() const = 0;
    // Chooses the entry that has this value.
    virtual void setCurrentNode(const WsListValue& value) = 0;

    // Post the two notifications.
    virtual void nodesUpdated();
    void nodeChanged();
};
