// Gives a screen control a list to show and to choose from: a tree of entries, one of which is the current one. The
// performance engine keeps it up to date on the calculate thread; it can be read on any thread but those that play.
#pragma once

#include <QList>
#include <variant>

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/base/NotificationName.h"

class WsNodeEngine;

// Names a node without keeping it alive, and is never taken for a later node.
struct WsNodeHandle {
    std::weak_ptr<WsNodeEngine> node;

    bool operator==(const WsNodeHandle& other) const
    {
        return !node.owner_before(other.node) && !other.node.owner_before(node);
    }
};

// What tells an entry from the others: nothing, a node of the concert, or the position of a marker.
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
    // On the default centre and the thread that made the change, with the mapping as sender: there are other entries,
    // and another one is current.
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
