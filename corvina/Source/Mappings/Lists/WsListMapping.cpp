/*
 * Compares list entries by value and posts a list's two notifications. Equality descends through
 * the children, so two trees match only with the same entries in the same order.
 */
#include "corvina/Source/Mappings/Lists/WsListMapping.h"

#include "platform/model/observing/NotificationCenter.h"

bool WsListEntry::operator==(const WsListEntry& other) const
{
    return label == other.label && isLeaf == other.isLeaf && uniqueValue == other.uniqueValue
        && std::equal(children.begin(), children.end(), other.children.begin(), other.children.end());
}

void WsListMapping::nodesUpdated() { NotificationCenter::defaultCenter().post(updatedNotification, this); }

void WsListMapping::nodeChanged() { NotificationCenter::defaultCenter().post(changedNotification, this); }
